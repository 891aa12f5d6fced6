// Blits, quarter turns and plane kernels on planes of about 100 MB, against memcpy.

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "bitmap/kernels/byte_planes.h"
#include "bitmap/kernels/packed_planes.h"
#include "bitmap/kernels/palette.h"
#include "bitmap/kernels/rotate.h"
#include "bitmap/kernels/samples.h"
#include "bitmap/kernels/samples_opacity.h"
#include "bitmap/kernels/stretch_blit.h"
#include "measure.h"

namespace {

// A buffer of noise and a surface that points into it. The members are initialized in the order of
// their declaration, and each needs the one before. A copy's surface would still point into the
// original's buffer, so planes are passed by their parts.
struct Plane {
    Plane(uint32_t bits, int32_t side) : Plane(bits, side, side) {}
    // Rows are rounded up to whole groups of 4 bytes: 28000 pixels of 1 bit take 3500 bytes, and
    // 7000 take 876, not 875.
    Plane(uint32_t bits, int32_t width, int32_t height)
        : stride((int64_t{width} * bits + 31) / 32 * 4),
          bytes(static_cast<size_t>(stride * height)),
          surface{bytes.data(), stride, 0, 0, width, height, bits, nullptr} {
        // A small generator whose highest byte is used; its overflow is well defined as the state
        // is unsigned. It always starts at 1, so planes of the same shape begin with the same
        // contents.
        uint32_t state = 1;
        for (uint8_t& byte : bytes)
            byte = static_cast<uint8_t>((state = state * 69069 + 1) >> 24);
    }

    int64_t stride;
    std::vector<uint8_t> bytes;
    pntSurface_t surface;
};

// Set by main before the first measurement, since measure divides by it.
double copySpeed;  // bytes a second

// Times the work and reports it in gigabytes a second. The caller says which bytes count, so the
// figure can stand for the source or the destination.
template <class Work>
void measure(const char* what, size_t bytes, Work work) {
    const double speed = static_cast<double>(bytes) / bestSeconds(work, 0.2);
    report(what, speed / 1e9, "GB/s", speed / copySpeed, "memcpy");
}

// The sides are chosen so that each plane has 96 to 100 MB whatever its depth: 28000 rows of 3500
// bytes, for instance, or 4000 rows of 24000. As the planes are square, the turned picture fits a
// target of the same shape.
void turns() {
    struct Case {
        const char* name;
        uint32_t bits;
        int32_t side;
    };
    const Case cases[] = {{"quarter turn, 1 bit", 1, 28000},   {"quarter turn, 4 bits", 4, 14000},
                          {"quarter turn, 8 bits", 8, 10000},  {"quarter turn, 24 bits", 24, 5700},
                          {"quarter turn, 32 bits", 32, 5000}, {"quarter turn, 48 bits", 48, 4000}};
    for (const Case& each : cases) {
        Plane from(each.bits, each.side), to(each.bits, each.side);
        measure(each.name, from.bytes.size(), [&] { pntRotate(to.surface, from.surface, 90); });
    }
    Plane from(1, 28000), to(1, 28000);
    // The same turn with nothing but zeros, to show what blank paper costs next to noise.
    std::fill(from.bytes.begin(), from.bytes.end(), 0);
    measure("quarter turn, 1 bit, blank", from.bytes.size(),
            [&] { pntRotate(to.surface, from.surface, 90); });
}

void blits() {
    const int32_t side = 5700;
    Plane from(24, side), to(24, side);
    const pntRect_t all{0, 0, side, side};
    // The source surface is taken by value, so callers can change its size or palette first. The
    // codes are raster operations: 0xCC copies the source and 0xEE combines it with the
    // destination by OR.
    const auto blit = [&](const char* name, pntSurface_t source, uint32_t code) {
        measure(name, to.bytes.size(),
                [&] { pntRopStretchBlt(to.surface, source, all, all, code); });
    };
    blit("blit 1:1, 24 bits", from.surface, 0xCC);
    blit("blit 1:1, 24 bits, OR", from.surface, 0xEE);
    // The top left 1900 x 1900 pixels, still with the stride of the whole plane, are stretched
    // over all 5700 x 5700.
    pntSurface_t part = from.surface;
    part.width = part.height = side / 3;
    blit("blit 3:1 enlarged, 24 bits", part, 0xCC);

    // All 256 entries are there because the indices are noise and can have any value. The list has
    // to outlive the blit, as the surface only points to it.
    const std::vector<uint64_t> palette(256, 0x123456);
    Plane indices(8, side);
    indices.surface.palette = palette.data();
    blit("blit 1:1, 8-bit indices to 24 bits", indices.surface, 0xCC);

    const int32_t wide = 28000;
    Plane bits(1, wide), dest(1, wide);
    // The target begins at pixel 5 and the source is made 5 pixels narrower, so the scale stays
    // 1:1 while source and target bits lie differently within their bytes. That makes the copy
    // shift.
    const pntRect_t most{5, 0, wide, wide};
    bits.surface.width = wide - 5;
    measure("blit 1:1, 1 bit, shifted", bits.bytes.size(),
            [&] { pntRopStretchBlt(dest.surface, bits.surface, most, most, 0xCC); });
    // The target rectangle still starts at 5, so 14000 pixels go onto 27995 across and onto 28000
    // down.
    bits.surface.width = bits.surface.height = wide / 2;
    measure("blit 2:1 enlarged, 1 bit", bits.bytes.size(),
            [&] { pntRopStretchBlt(dest.surface, bits.surface, most, most, 0xCC); });
}

// One colour through masks of stripes, on a band as large as a page's.
void maskedFills() {
    const struct {
        const char* name;
        int32_t covered, period;
    } stripes[] = {{"clear", 0, 1},
                   {"1 in 2", 1, 2},
                   {"8 in 24", 8, 24},
                   {"100 in 300", 100, 300},
                   {"full", 1, 1}};
    const int32_t width = 7000;
    for (const uint32_t bits : {1u, 3u, 8u, 24u}) {
        // About a megabyte whatever the depth: 1142 rows at 1 bit, 47 rows at 24 bits. The memcpy
        // it is compared with runs over 100 MB.
        const auto height = static_cast<int32_t>(8'000'000 / bits / width);
        Plane to(bits, width, height), mask(1, width, height);
        for (const auto& [name, covered, period] : stripes) {
            // Sets or clears each bit, because the mask starts as noise or as the stripes before.
            // The leftmost pixel is the highest bit; for "8 in 24", columns 0 to 7 are set and 8
            // to 23 cleared, and so on.
            for (int32_t x = 0; x < width; ++x) {
                const int bit = 128 >> x % 8;
                for (int32_t y = 0; y < height; ++y) {
                    uint8_t& byte = mask.bytes[static_cast<size_t>(y * mask.stride + x / 8)];
                    byte = static_cast<uint8_t>(x % period < covered ? byte | bit : byte & ~bit);
                }
            }
            const pntRect_t all{0, 0, width, height};
            const uint8_t colour[] = {1, 2, 3};
            const pntSurface_t pixels{nullptr, 0x49249249, 0, 0, 0, 0, 0, nullptr};
            const std::string what =
                "colour through a mask, " + std::to_string(bits) + " bits, " + name;
            measure(what.c_str(), to.bytes.size(), [&] {
                // Depths of 8 and 24 bits have kernels of their own; 1 and 3 bits go through the
                // packed one, which takes its colour from the "pixels" surface.
                if (bits == 8)
                    pntPlaneFillMaskedOffset8(mask.bytes.data(), mask.stride, to.bytes.data(),
                                              to.stride, all, colour, {0, 0});
                else if (bits == 24)
                    pntPlaneFillMaskedOffset24(mask.bytes.data(), mask.stride, to.bytes.data(),
                                               to.stride, all, colour, {0, 0});
                else
                    pntPackedBltMasked(to.surface, mask.surface, pixels, 0, 0, false, 0, 0, false,
                                       0, 0);
            });
        }
    }
}

void planes() {
    const int32_t side = 5700;
    Plane from(24, side), to(24, side), mask(1, side), alpha(8, side);
    const pntRect_t all{0, 0, side, side};
    const uint8_t colour[] = {1, 2, 3};
    // The mask starts as noise, so it is filled to let every pixel through.
    std::memset(mask.bytes.data(), 255, mask.bytes.size());
    measure("masked copy, 24 bits, full", to.bytes.size(), [&] {
        pntPlaneCopyMasked24(mask.bytes.data(), mask.stride, from.bytes.data(), from.stride,
                             to.bytes.data(), to.stride, all);
    });

    // This kernel and the next two work in place, so each run starts from the results of the run
    // before, and the division by alpha from what this multiplication left.
    measure("colour times alpha, 24 bits", to.bytes.size(), [&] {
        pntAlphaMultiply8x3(side, side, to.bytes.data(), to.stride, alpha.bytes.data(),
                            alpha.stride);
    });
    measure("colour by alpha, 24 bits", to.bytes.size(), [&] {
        pntUnpremultiply24Plane(side, side, to.bytes.data(), to.stride, alpha.bytes.data(),
                                alpha.stride);
    });
    // A factor just under 1 lets the pixels fade only slowly over repeated runs.
    measure("opacity, 24 bits", to.bytes.size(),
            [&] { pntOpacityScale8(side, side, to.bytes.data(), to.stride, 0.99f, 3); });

    const int32_t wide = 28000;
    // The tile is 64 x 64 pixels, 8 bytes a row, and is repeated over a plane of 98 MB; in the
    // masked case the mask is noise.
    Plane bits(1, wide), cover(1, wide), tile(1, 64);
    const auto size = static_cast<uint32_t>(wide);
    measure("tile fill, 1 bit", bits.bytes.size(), [&] {
        pntPackedTileFill1Any(bits.surface, tile.surface, 0, 0, size, size, 3, 0, 40, 64);
    });
    measure("masked tile fill, 1 bit, noise", bits.bytes.size(), [&] {
        pntPackedTileFillMasked1Any(bits.surface, cover.surface, tile.surface, 3, 0, 40, 64);
    });
    const void* entries[] = {colour, colour + 2};
    Plane indices(1, side);
    // The rate counts the 97 MB written, not the 4 MB of indices that are read.
    measure("palette, 1 bit to 24 bits", to.bytes.size(),
            [&] { pntPaletteExpand1To8x3(indices.surface, to.surface, entries); });
}

// Splits pixels with alpha into a colour plane and an alpha plane. Here the bytes read are
// counted, which are as many as those written: 64 bits become 48 and 16, and 32 become 24 and 8.
void samples() {
    const int32_t side = 3500;
    Plane from(64, side), to(48, side), alpha(16, side);
    measure("half floats to 16 bits, with alpha", from.bytes.size(), [&] {
        pntSplitAlphaHalfToSc16(from.bytes.data(), from.stride, {side, side}, to.bytes.data(),
                                to.stride, alpha.bytes.data(), alpha.stride);
    });
    Plane pixels(32, 5000), colours(24, 5000), alphas(8, 5000);
    measure("alpha apart, 8 bits", pixels.bytes.size(), [&] {
        pntSplitAlpha8(pixels.bytes.data(), pixels.stride, {5000, 5000}, colours.bytes.data(),
                       colours.stride, alphas.bytes.data(), alphas.stride);
    });
}

}  // namespace

int main() {
    // Filled before the timing; their size is the 1e8 of the next line, and the two have to change
    // together.
    std::vector<uint8_t> from(100'000'000, 1), to(100'000'000, 2);
    copySpeed = 1e8 / bestSeconds([&] { std::memcpy(to.data(), from.data(), from.size()); });
    report("memcpy", copySpeed / 1e9, "GB/s", 1, "memcpy");
    blits();
    turns();
    maskedFills();
    planes();
    samples();
}
