/*
 * Keeps a plane's flags, its memory and its count of writes in agreement, so that uniform planes
 * can do without pixels until something is drawn. Erasing sets a flag or makes the memory white
 * again, and a count of 0 then vouches for white memory. Fills in one colour go through
 * fillSolid(), which calls prepare() before it paints. That order matters: prepare() fetches
 * missing memory, spreads the old colour and drops the flags that would hide the new pixels.
 */
#include "bitmap/plane.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/memory.h"

// States of a plane. White, black and solid planes are told by their flags alone, and their memory
// may hold anything, but for a white plane that was not written since it was erased. Before part of
// such a plane is drawn, prepare() writes its colour into the rest.

namespace {

constexpr size_t kValueBytes = sizeof pntPlane_t::solid;
// prepare() drops these once the memory holds the pixels; a flag left over would make readers
// ignore what is drawn.
constexpr uint32_t kStates = pntPlaneTile | pntPlaneWhite | pntPlaneBlack | pntPlaneSolid;

struct Value {
    uint8_t bytes[kValueBytes];
};
constexpr Value kZeros{};
constexpr Value kOnes = [] {
    Value ones{};
    for (uint8_t& byte : ones.bytes)
        byte = 0xFF;
    return ones;
}();

// 0 in each sample, as premultiplied colour is where alpha is 0.
const uint8_t* noColour(const pntPlaneFormat_t& format) {
    // Each table has 24 bytes, enough for the 20 that setSolid() takes by default. In 16-bit scRGB
    // the value 0 is stored as 4096.
    static const uint16_t kZeros[12] = {};
    static const uint16_t kBiasedZeros[12] = {4096, 4096, 4096, 4096, 4096, 4096,
                                              4096, 4096, 4096, 4096, 4096, 4096};
    constexpr uint32_t kOthers =
        pntPlaneHalf | pntPlaneFloat | pntPlaneFixed | pntPlaneSharedExponent;
    const bool biased = (format.flags & pntPlaneScrgb) && !(format.flags & kOthers);
    return reinterpret_cast<const uint8_t*>(biased ? kBiasedZeros : kZeros);
}

}  // namespace

void pntPlane_t::setSolid(const void* value, uint32_t bytes) {
    setUniform(pntPlaneSolid);
    std::memset(solid, 0, sizeof solid);
    std::memcpy(solid, value, std::min<size_t>(bytes, sizeof solid));
}

uint64_t pntPlane_t::memorySize() const {
    const uint64_t rows = static_cast<uint64_t>(std::max(height, 0));
    // Two bytes a position and four a row end, rounded up to a multiple of 4: 5 positions in 3
    // rows take 22 bytes, so 24.
    if (flags & pntPlaneRuns)
        return (2 * (stride + 2 * rows) + 3) & ~uint64_t{3};
    return rows * stride;
}

void pntPlane_t::getLocalStorage(const pntPlaneFormat_t& format) {
    if (flags & pntPlaneOwn)
        return;
    if (!(flags & pntPlaneRuns))
        stride = format.strideOf(static_cast<uint64_t>(std::max(width, 0)));
    const uint64_t size = memorySize();
    // At least one byte, so that a plane without rows gets a pointer too and is not taken for one
    // without memory.
    data = static_cast<uint8_t*>(ImxMemAlloc(std::max<uint64_t>(size, 1)));
    if (!data) {
        cmnErrorLog::Add(cmnAboutImages, cmnNoMemory, cmnRecord,
                         "pntBitmap::Plane_t::getLocalStorage", "could not allocate %u bytes",
                         size);
        throw std::bad_alloc();
    }
    flags = (flags | pntPlaneOwn) & ~pntPlaneForeign;
    // New memory is undefined, and a count of 0 would pass it off as white.
    writes = std::max(writes, 1u);
}

void pntPlane_t::freeOwnMemory() {
    ImxMemFree(data);
    data = nullptr;
    flags &= ~pntPlaneOwn;
}

const uint8_t* pntPlane_t::pixelSource(const pntPlaneFormat_t& format) const {
    if (isWhite()) {
        return format.flags & pntPlaneWhiteValue  ? format.white.samples
               : format.flags & pntPlaneWhiteOnes ? kOnes.bytes
                                                  : kZeros.bytes;
    }
    if (isBlack()) {
        return format.flags & pntPlaneBlackValue  ? format.black.samples
               : format.flags & pntPlaneBlackOnes ? kOnes.bytes
                                                  : kZeros.bytes;
    }
    return isSolid() ? solid : data;
}

void pntPlane_t::erase(const pntPlaneFormat_t& format) {
    if (isUniform() || !data)
        setWhite();
    if (!data || writes == 0 || flags & pntPlaneRuns)
        return;
    pntPlane_t white;
    white.setWhite();
    const uint8_t* value = white.pixelSource(format);
    if (!(flags & pntPlaneForeign)) {
        // With the ends of the rows, which go to the device, too.
        std::memset(data, value[0], memorySize());
    }
    // Foreign memory is painted within the plane's width, and its row ends are left alone. Own
    // memory is painted over when the bytes of the white value differ, which comparing each with
    // its neighbour shows, since memset() can repeat just one byte.
    if (flags & pntPlaneForeign || !std::equal(value, value + kValueBytes - 1, value + 1))
        paint(format, {0, 0, width, height}, value);
    writes = 0;
}

void pntPlane_t::eraseColour(const pntPlaneFormat_t& format) {
    pntPlane_t none;
    none.setSolid(noColour(format));
    fillSolid(format, none, {0, 0, width, height}, {});
}

void pntPlane_t::prepare(const pntPlaneFormat_t& format, const cmnRectInt& rect) {
    if (flags & (pntPlaneRuns | pntPlaneAbsent))
        return;
    if (!data) {
        getLocalStorage(format);
        if (!isUniform())
            setWhite();
    }
    // The memory lacks the colour, unless the plane is white and was not written since it was
    // erased. Memory fetched just above has a count of at least 1, so it is painted.
    const bool stale = isUniform() && (!isWhite() || writes != 0);
    if (stale)
        paintOutside(format, rect, pixelSource(format));
    flags &= ~kStates;
}

void pntPlane_t::clearRect(const pntPlaneFormat_t& format, const cmnRectInt& rect) {
    pntPlane_t black;
    black.setBlack();
    fillSolid(format, black, rect, {});
}

void pntPlane_t::fillRect(const pntPlaneFormat_t& format, const cmnRectInt& rect) {
    pntPlane_t white;
    white.setWhite();
    fillSolid(format, white, rect, {});
}

// The four strips around a rectangle.
template <class Draw>
static void eachStripOutside(const pntPlane_t& plane, const cmnRectInt& rect, const Draw& draw) {
    const cmnRectInt whole{0, 0, plane.width, plane.height};
    const cmnRectInt hole = cmnRectIntersectTo(rect, whole);
    if (cmnRectIsEmpty(hole)) {
        draw(whole);
        return;
    }
    // In a plane of 10 x 10 around {2, 3, 6, 8} these are {0, 0, 10, 3}, {0, 3, 2, 8}, {6, 3, 10,
    // 8} and {0, 8, 10, 10}, with no overlap.
    for (const cmnRectInt& strip :
         {cmnRectInt{0, 0, plane.width, hole.y0}, cmnRectInt{0, hole.y0, hole.x0, hole.y1},
          cmnRectInt{hole.x1, hole.y0, plane.width, hole.y1},
          cmnRectInt{0, hole.y1, plane.width, plane.height}}) {
        if (!cmnRectIsEmpty(strip))
            draw(strip);
    }
}

void pntPlane_t::paintOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect,
                              const uint8_t* value) {
    eachStripOutside(*this, rect, [&](const cmnRectInt& strip) { paint(format, strip, value); });
}

void pntPlane_t::blackOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect) {
    // Goes through fillSolid(), so that flags and writes follow, unlike paintOutside().
    eachStripOutside(*this, rect, [&](const cmnRectInt& strip) { clearRect(format, strip); });
}

void pntPlane_t::whiteOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect) {
    eachStripOutside(*this, rect, [&](const cmnRectInt& strip) { fillRect(format, strip); });
}
