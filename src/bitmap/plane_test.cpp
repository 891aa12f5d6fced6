/*
 * Runs random drawing operations on a plane and on an array with one number per pixel, then
 * compares the two. A Model holds both sides: chooseState puts the plane into a random state and
 * fills the array to agree, step applies one operation to each, and matches reads the plane's
 * pixels back from a settled copy. The plane goes from step to step as it is, so operations also
 * meet what earlier ones left behind. All rolls share one generator, so adding or removing one
 * changes the cases that follow.
 */
#include "bitmap/plane.h"

#include <doctest/doctest.h>

#include <random>
#include <vector>

#include "bitmap/kernels/test_plane.h"

// Planes against a plain model: every pixel as a number, every operation pixel by pixel. Both start
// from any state, on memory that holds anything.

namespace {

std::mt19937 dice(1);

int32_t rolled(int low, int high) {
    return static_cast<int32_t>(roll(dice, low, high));
}

// One in four covers the plane exactly. Others may stick out, be empty or miss the plane: with a
// width of 10, x0 runs from -5 to 10 and x1 lies up to 19 further on.
cmnRectInt rolledRect(int32_t width, int32_t height) {
    if (rolled(0, 3) == 0)
        return {0, 0, width, height};
    const int32_t x = rolled(-5, width), y = rolled(-2, height);
    return {x, y, x + rolled(0, width + 9), y + rolled(0, height + 2)};
}

pntPlaneFormat_t rolledFormat(uint32_t bits) {
    pntPlaneFormat_t format;
    format.bits = static_cast<uint16_t>(bits);
    format.channels = 1;
    format.flags = rolled(0, 1) ? pntPlaneWhiteOnes : pntPlaneBlackOnes;
    if (bits >= 8 && rolled(0, 2) == 0) {
        format.flags = pntPlaneWhiteValue | pntPlaneBlackValue;
        // Each byte gets a value of its own, 200 to 207 for white and 0 to 70 for black, so bytes
        // in the wrong order show up as a difference.
        for (uint8_t i = 0; i < 8; ++i) {
            format.white.samples[i] = static_cast<uint8_t>(200 + i);
            format.black.samples[i] = static_cast<uint8_t>(10 * i);
        }
    }
    return format;
}

struct Model {
    pntPlaneFormat_t format;
    pntPlane_t plane;
    std::vector<uint8_t> memory;
    std::vector<uint64_t> pixels;

    Model(const pntPlaneFormat_t& format, int32_t width, int32_t height) : format(format) {
        plane.width = width;
        plane.height = height;
        plane.stride = format.strideOf(static_cast<uint64_t>(width));
        memory.resize(plane.memorySize());
        for (uint8_t& byte : memory)
            byte = static_cast<uint8_t>(dice());
        // One plane in five starts without pixel memory, and chooseState then picks from its first
        // three states only.
        if (rolled(0, 4) != 0)
            plane.data = memory.data();
        pixels.resize(static_cast<size_t>(width * height));
        chooseState();
    }
    ~Model() { plane.freeLocalStorage(); }

    uint64_t valueOf(const uint8_t* bytes) const {
        uint64_t value = 0;
        for (uint32_t i = 0; i < format.bits; ++i)
            value = value << 1 | (bytes[i / 8] >> (7 - i % 8) & 1);
        return value;
    }
    uint64_t colour(bool white) const {
        pntPlane_t one;
        white ? one.setWhite() : one.setBlack();
        return valueOf(one.pixelSource(format));
    }
    // Goes bit by bit because a pixel may cross a byte: at 3 bits, x = 2 takes bits 6 to 8, the
    // last two of one byte and the first of the next. Needs plane.data.
    uint64_t get(int32_t x, int32_t y) const {
        uint64_t value = 0;
        const uint8_t* row = plane.data + y * plane.stride;
        for (uint32_t bit = x * format.bits; bit < (x + 1u) * format.bits; ++bit)
            value = value << 1 | (row[bit / 8] >> (7 - bit % 8) & 1);
        return value;
    }
    uint64_t& at(int32_t x, int32_t y) { return pixels[static_cast<size_t>(y * plane.width + x)]; }

    void chooseState() {
        // The ownership bit has to survive, since a model's state can be rolled again, as step
        // does until one suits it.
        plane.flags &= pntPlaneOwn;
        plane.writes = 1;
        const int state = rolled(0, plane.data ? 4 : 2);
        if (state == 0)
            plane.setWhite();
        if (state == 1)
            plane.setBlack();
        // solidValue reads the first pixel alone, so the pixels within the byte have to agree. At
        // 4 bits, 10 becomes 170, which is 1010 twice; at 3 bits, 5 * 73 >> 1 is 182, or 10110110:
        // two pixels of 5 and the start of a third.
        if (state == 2) {
            uint8_t byte = static_cast<uint8_t>(dice());
            if (format.bits == 3)  // like pixels
                byte = static_cast<uint8_t>(byte % 8 * 0b001001001 >> 1);
            else if (format.bits < 8)
                byte = static_cast<uint8_t>(format.bits == 4 ? byte % 16 * 17 : byte % 2 * 255);
            plane.setSolid(std::vector<uint8_t>(24, byte).data(), 24);
        }
        if (state == 3)
            plane.erase(format);
        // States 0 and 3 both count as white. Only state 4 takes over what the memory holds, and
        // it is rolled only when there is memory.
        for (int32_t y = 0; y < plane.height; ++y) {
            for (int32_t x = 0; x < plane.width; ++x)
                at(x, y) = state == 2 ? solidValue() : state == 4 ? get(x, y) : colour(state != 1);
        }
    }
    uint64_t solidValue() const { return valueOf(plane.solid); }

    template <class Pixel>
    void draw(const cmnRectInt& rect, const Pixel& pixel) {
        // Clips for all callers, so the callbacks see only coordinates inside the plane; an empty
        // rectangle calls nothing.
        for (int32_t y = std::max(rect.y0, 0); y < std::min(rect.y1, plane.height); ++y) {
            for (int32_t x = std::max(rect.x0, 0); x < std::min(rect.x1, plane.width); ++x)
                pixel(at(x, y), x, y);
        }
    }

    bool matches() {
        // Looking must not change the state that the next operation meets.
        pntPlane_t look = plane;
        // Both copies point to the same memory, which settle may write to, so its bytes are saved
        // first. Without data the range is empty.
        const std::vector<uint8_t> before(plane.data,
                                          plane.data + (plane.data ? plane.memorySize() : 0));
        look.settle(format);
        std::swap(look, plane);
        bool equal = true;
        for (int32_t y = 0; y < plane.height; ++y) {
            for (int32_t x = 0; x < plane.width; ++x)
                equal = equal && get(x, y) == at(x, y);
        }
        // A different pointer means that settle took other storage, which is released here;
        // otherwise it worked in the shared memory, and the saved bytes go back.
        std::swap(look, plane);
        if (look.data != plane.data)
            look.freeLocalStorage();
        else
            std::copy(before.begin(), before.end(), plane.data);
        return equal;
    }
};

// The mask cuts off what ~ sets above the pixel: at 3 bits it is 7, so inverting 5 gives 2. bits
// must be 1 to 64, as a shift by 64 is undefined.
uint64_t combined(uint64_t source, uint64_t old, uint32_t rop, uint32_t bits) {
    const uint64_t mask = ~uint64_t{0} >> (64 - bits);
    switch (rop) {
        case pntRopInvert:
            return ~source & mask;
        case pntRopAnd:
            return source & old;
        case pntRopAndNot:
            return old & ~source & mask;
        case pntRopOr:
            return source | old;
        case pntRopXor:
            return source ^ old;
        default:
            return source;
    }
}

// One operation on both; its name.
const char* step(Model& target) {
    // An empty name means that the rolled operation is left out at this depth, with both sides
    // unchanged.
    const uint32_t bits = target.format.bits;
    pntPlane_t& plane = target.plane;
    const cmnRectInt rect = rolledRect(plane.width, plane.height);

    pntPlaneFormat_t maskFormat = rolledFormat(1);
    maskFormat.flags = pntPlaneBlackOnes;
    Model mask(maskFormat, plane.width + 40, plane.height + 4);
    while (mask.plane.isSolid())
        mask.chooseState();
    const bool masked = rolled(0, 1);
    const pntCover_t cover{masked ? &mask.plane : nullptr, rolled(0, 40), rolled(0, 3)};
    // The cover's offset belongs to the rectangle's corner, even when that lies off the plane:
    // with rect.x0 = -5 and cover.x = 3, pixel 0 looks at mask column 8. Places beyond the mask
    // count as uncovered.
    const auto covered = [&](int32_t x, int32_t y) {
        const int32_t mx = x - rect.x0 + cover.x, my = y - rect.y0 + cover.y;
        return !masked || (mx >= 0 && my >= 0 && mx < mask.plane.width && my < mask.plane.height &&
                           mask.at(mx, my));
    };

    switch (rolled(0, 7)) {
        case 0:
            plane.clearRect(target.format, rect);
            target.draw(rect, [&](uint64_t& p, int, int) { p = target.colour(false); });
            return "clearRect";
        case 1:
            plane.fillRect(target.format, rect);
            target.draw(rect, [&](uint64_t& p, int, int) { p = target.colour(true); });
            return "fillRect";
        case 2: {
            plane.whiteOutside(target.format, rect);
            target.draw({0, 0, plane.width, plane.height}, [&](uint64_t& p, int x, int y) {
                if (x < rect.x0 || y < rect.y0 || x >= rect.x1 || y >= rect.y1)
                    p = target.colour(true);
            });
            return "whiteOutside";
        }
        case 3:
            plane.erase(target.format);
            target.draw({0, 0, plane.width, plane.height},
                        [&](uint64_t& p, int, int) { p = target.colour(true); });
            return "erase";
        case 4: {  // a uniform source
            Model source(target.format, plane.width, plane.height);
            while (!source.plane.isUniform())
                source.chooseState();
            const bool solid = source.plane.isSolid(), white = source.plane.isWhite();
            plane.fillSolid(target.format, source.plane, rect, {}, cover);
            target.draw(rect, [&](uint64_t& p, int x, int y) {
                if (covered(x, y))
                    p = solid ? source.solidValue() : target.colour(white);
            });
            return "fill";
        }
        case 5: {  // a tile, its words in the machine's order
            if (bits >= 8)
                return "";
            const int32_t width = rolled(1, 70), height = rolled(1, 3);
            TestPlane tile = TestPlane::random(dice, static_cast<int>(bits), width, height);
            std::vector<uint8_t> swapped = tile.bytes;
            // i ^ 3 reverses each four-byte word, so the byte count must be a multiple of four.
            // The model reads the unswapped tile.
            for (size_t i = 0; i < swapped.size(); ++i)
                swapped[i] = tile.bytes[i ^ 3];
            pntPlane_t source;
            source.flags = pntPlaneTile;
            source.data = swapped.data();
            source.stride = static_cast<uint64_t>(tile.stride);
            source.width = width;
            source.height = height;
            const pntPoint_t phase{rolled(-100, 100), rolled(-9, 9)};
            plane.fillSolid(target.format, source, rect, phase, cover);
            target.draw(rect, [&](uint64_t& p, int x, int y) {
                // % keeps the sign of its left side, so a negative remainder needs one more
                // period: with a width of 7, -10 gives -3 and thus column 4.
                const int tx = (x - rect.x0 + phase.x) % width,
                          ty = (y - rect.y0 + phase.y) % height;
                if (covered(x, y))
                    p = tile.get(tx < 0 ? tx + width : tx, ty < 0 ? ty + height : ty);
            });
            return "tile";
        }
        case 6: {
            const TestPlane from =
                TestPlane::random(dice, static_cast<int>(bits), rolled(1, 99), 7);
            // The plane gets a copy, so the model reads pixels that the operation cannot reach.
            TestPlane pixels = from;
            pntPlane_t source;
            source.data = pixels.bytes.data();
            source.stride = static_cast<uint64_t>(pixels.stride);
            source.width = static_cast<int32_t>(pixels.width);
            source.height = static_cast<int32_t>(pixels.height);
            plane.copy(target.format, source, rect, cover);
            target.draw(rect, [&](uint64_t& p, int x, int y) {
                // Where the source is smaller than the rectangle, the old pixels have to stay.
                const int sx = x - rect.x0, sy = y - rect.y0;
                if (covered(x, y) && sx < source.width && sy < source.height)
                    p = from.get(sx, sy);
            });
            return "copy";
        }
        default: {
            if (bits == 3 || bits == 64)
                return "";
            Model source(target.format, plane.width + 5, plane.height + 5);
            constexpr uint32_t kRops[] = {pntRopCopy,   pntRopInvert, pntRopAnd,
                                          pntRopAndNot, pntRopOr,     pntRopXor};
            const uint32_t rop = kRops[rolled(0, 5)];
            const int32_t dx = rolled(-3, 3), dy = rolled(-3, 3);
            const cmnRectInt from{rect.x0 + dx, rect.y0 + dy, rect.x1 + dx, rect.y1 + dy};
            // A source of one colour has no edges and reaches the whole rectangle, while one with
            // pixels leaves alone what lies beyond it.
            const bool endless = source.plane.isUniform();
            plane.ropPlane(target.format, source.plane, from, rect, rop);
            target.draw(rect, [&](uint64_t& p, int x, int y) {
                const int sx = x + dx, sy = y + dy;
                const bool there =
                    sx >= 0 && sy >= 0 && sx < source.plane.width && sy < source.plane.height;
                if (endless)
                    p = combined(source.plane.isSolid() ? source.solidValue() : source.pixels[0], p,
                                 rop, bits);
                else if (there)
                    p = combined(source.at(sx, sy), p, rop, bits);
            });
            return "ropPlane";
        }
    }
}

}  // namespace

TEST_CASE("Planes of every depth and state draw what the plain model draws") {
    for (const uint32_t bits : {1u, 2u, 3u, 4u, 8u, 16u, 24u, 32u, 48u, 64u}) {
        CAPTURE(bits);
        for (int round = 0; round < 150; ++round) {
            Model target(rolledFormat(bits), rolled(1, 80), rolled(1, 6));
            std::string steps;
            // Steps build on each other, so the message lists the names so far, and the round ends
            // at the first difference: later steps would start from a plane that is already wrong.
            for (int i = 0; i < 6; ++i) {
                steps += step(target);
                steps += ' ';
                if (!target.matches()) {
                    FAIL_CHECK("round " << round << ": " << steps << "state "
                                        << target.plane.flags);
                    break;
                }
            }
        }
    }
}
