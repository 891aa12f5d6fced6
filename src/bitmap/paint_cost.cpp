// The kernels look at masks in words of 64 pixels. Those that are clear take nothing, those that
// are full are painted at the speed of the memory; each that is covered in part takes a little
// more, by its runs or as a whole. The numbers below make a step of each about a nanosecond long,
// as bench/meter prints.

#include "bitmap/paint_cost.h"

#include <algorithm>
#include <bit>
#include <span>

#include "bitmap/kernels/packed_bits.h"

namespace {

// How many bytes are not zero.
uint64_t usedBytes(uint64_t word) {
    constexpr uint64_t low = 0x7F7F7F7F7F7F7F7F, ones = 0x0101010101010101;
    return ((((word & low) + low) | word) >> 7 & ones) * ones >> 56;
}

}  // namespace

pntPaintCost::pntPaintCost(const pntBitmap& mask, const cmnRectInt& rect) {
    const pntPlane_t& plane = mask.planes[0];
    const cmnRectInt part = mask.toPlane(0, cmnRectIntersectTo(rect, mask.rect()));
    if (cmnRectIsEmpty(part) || plane.isWhite())
        return;
    if (plane.isBlack()) {
        pixels_ = cmnRectArea(part);
        runs_ = edges_ = static_cast<uint64_t>(part.y1 - part.y0);
    } else if (plane.flags & pntPlaneRuns) {
        addRuns(plane, part);
    } else {
        addBits(plane, part);
    }
}

void pntPaintCost::addRuns(const pntPlane_t& mask, const cmnRectInt& part) {
    const auto* rowEnds = reinterpret_cast<const uint32_t*>(mask.data);
    const auto* positions = reinterpret_cast<const uint16_t*>(rowEnds + mask.height);
    for (int32_t y = part.y0; y < part.y1; ++y) {
        const uint16_t* run = positions + (y ? rowEnds[y - 1] : 0);
        // A last position without a partner closes the row.
        for (const uint16_t* end = positions + rowEnds[y]; run + 1 < end; run += 2) {
            pixels_ += static_cast<uint16_t>(run[1] - run[0]);
            ++runs_;
        }
    }
    edges_ = runs_;
}

void pntPaintCost::addBits(const pntPlane_t& mask, const cmnRectInt& part) {
    for (int32_t y = part.y0; y < part.y1; ++y) {
        const BitRow row(mask.data + y * static_cast<int64_t>(mask.stride), part.x1);
        uint64_t before = 0;  // whether the pixel to the left is covered
        for (int64_t x = part.x0; x < part.x1; x += 64) {
            const uint64_t bits = row.read64(x);
            const bool isFull = bits == ~uint64_t{0};
            if (bits && !isFull) {
                pixels_ += 8 * usedBytes(bits);
                runs_ += static_cast<uint64_t>(std::popcount(bits & ~(bits >> 1 | before << 63)));
                ++edges_;
            } else {
                const int64_t more = row.equalBits(x + 64, isFull);
                if (isFull) {
                    pixels_ += static_cast<uint64_t>(64 + more);
                    runs_ += !before;
                }
                x += more;
            }
            before = bits & 1;
        }
    }
}

uint64_t pntPaintCost::ofFilling(const pntPlaneFormat_t& plane) const {
    const uint64_t bits = plane.storedBits();
    return pixels_ * bits / 512 + edges_ * (plane.isPacked() ? 6 : 2 + bits / 8);
}

uint64_t pntPaintCost::ofCopying(const pntPlaneFormat_t& plane) const {
    const uint64_t bits = plane.storedBits();
    return pixels_ * bits / (plane.isPacked() ? 24 : 256) + runs_ * 3;
}

uint64_t pntPaintCost::ofMixing(const pntPlaneFormat_t& plane, bool hasOpacityMask) const {
    return pixels_ * plane.storedBits() / (hasOpacityMask ? 32 : 64);
}

uint64_t pntPaintCost::ofTexture(const pntFormat_t& format, uint64_t pixels) {
    uint64_t steps = 0;
    for (const pntPlaneFormat_t& plane : std::span(format.planes, format.planeCount))
        steps += pixels * (plane.isPacked() ? 2 : 1);  // they are halftoned
    return steps;
}
