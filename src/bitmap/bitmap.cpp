/*
 * Derives the geometry of a bitmap's planes, places them in memory, and carries whole-bitmap
 * operations over to each plane. Sizes and rectangles are given in the bitmap's pixels and
 * converted for planes of another resolution. A plane may be uniform by its flags alone, without
 * pixels in memory to match; settle() writes them out, and beginWrite() does so before direct
 * access. The functions that lay out planes depend on width, height and format being current.
 */
#include "bitmap/bitmap.h"

#include <algorithm>
#include <bit>

#include "bitmap/kernels/packed_bits.h"
#include "foundation/numbers.h"

namespace {

// Of a plane, whose resolution may be another than the bitmap's.
uint32_t planeSize(uint32_t size, uint32_t planeRes, uint32_t formatRes) {
    // A resolution of 0 is one that isn't told, and the plane then has the bitmap's size.
    if (planeRes == formatRes || planeRes == 0 || formatRes == 0)
        return size;
    // Rounds down, so 5 pixels at half the resolution become 2. The cap is there because planes
    // store their size as int32_t.
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{planeRes} * size / formatRes,
                                                    static_cast<uint64_t>(cmnIntMax)));
}

// To the nearest, halves upwards: floor(position * planeRes / formatRes + 1/2).
int32_t scaled(int32_t position, uint32_t planeRes, uint32_t formatRes) {
    if (planeRes == formatRes || planeRes == 0 || formatRes == 0)
        return position;
    // Division truncates towards zero, so a negative remainder takes one more off to get the
    // floor. Position -1 from 600 to 400: -400 + 300 = -100, quotient 0, remainder negative,
    // result -1.
    const int64_t raised = int64_t{position} * planeRes + formatRes / 2;
    return cmnSaturate<int32_t>(raised / formatRes - (raised % formatRes < 0));
}

bool isColour(const pntPlaneFormat_t& format) {
    return (format.flags & (pntPlaneAlpha | pntPlaneTag)) == 0;
}

}  // namespace

pntBitmap::pntBitmap(const pntFormat_t& format, uint32_t width, uint32_t height)
    : width(width), height(height), format(&format) {
    resetPlanes();
}

pntBitmap::pntBitmap(const pntFormat_t& format, const cmnRectInt& rect)
    : pntBitmap(format,
                cmnRectIsEmpty(rect) ? 0 : static_cast<uint32_t>(int64_t{rect.x1} - rect.x0),
                cmnRectIsEmpty(rect) ? 0 : static_cast<uint32_t>(int64_t{rect.y1} - rect.y0)) {
    // Kept for an empty rectangle as well, which gives a bitmap of 0 x 0 at that place.
    x = rect.x0;
    y = rect.y0;
}

cmnRectInt pntBitmap::rect() const {
    // The far edges may exceed 32 bits and are clamped instead of wrapping round.
    return {x, y, cmnSaturate<int32_t>(int64_t{x} + width),
            cmnSaturate<int32_t>(int64_t{y} + height)};
}

static int firstPlane(const pntFormat_t& format, uint32_t flag) {
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        if (format.planes[i].flags & flag)
            return static_cast<int>(i);
    }
    return -1;
}

int pntBitmap::alphaPlaneIndex() const {
    return firstPlane(*format, pntPlaneAlpha);
}

int pntBitmap::tagPlaneIndex() const {
    return firstPlane(*format, pntPlaneTag);
}

// ------------------------------------------------------------------------------------- layout

void pntBitmap::shapePlane(uint32_t index) {
    const pntPlaneFormat_t& planeFormat = format->planes[index];
    pntPlane_t& plane = planes[index];
    plane.width = static_cast<int32_t>(planeSize(width, planeFormat.xRes, format->xRes));
    plane.height = static_cast<int32_t>(planeSize(height, planeFormat.yRes, format->yRes));
    // For runs the stride is the number of entries, which can't be derived from the width.
    if (!(plane.flags & pntPlaneRuns))
        plane.stride = planeFormat.strideOf(static_cast<uint64_t>(plane.width));
}

void pntBitmap::resetPlanes() {
    freeLocalStorage();
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        // Absence survives a reset; pixels, solid values and the other flags do not.
        const uint32_t kept = planes[i].flags & pntPlaneAbsent;
        planes[i] = {};
        planes[i].flags = kept;
        shapePlane(i);
    }
    if (format->id == pntFormatMask)
        planes[0].setWhite();
}

// Without a buffer it just measures, though it reshapes the planes even then. With one, it places
// them one after another in plane order, and the buffer must hold what the measuring call
// returned. Local storage has to be freed before, since pointers and flags are overwritten.
uint64_t pntBitmap::layoutPlanes(uint8_t* buffer) {
    uint64_t total = 0;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        shapePlane(i);
        pntPlane_t& plane = planes[i];
        // Solid planes take no bytes. A pointer into an earlier buffer is dropped, but storage of
        // the plane's own stays.
        if (plane.isSolid()) {
            if (buffer && !(plane.flags & pntPlaneOwn))
                plane.data = nullptr;
            continue;
        }
        const uint64_t size = plane.flags & pntPlaneAbsent ? 0 : plane.memorySize();
        if (buffer) {
            plane.flags &= pntPlaneRuns | pntPlaneAbsent;
            // Memory that has just been assigned has unknown content, so the plane counts as
            // written unless it is marked uniform below.
            plane.writes = 1;
            plane.data = size ? buffer + total : nullptr;
            // Runs are left out because their content is copied in after the layout.
            if (format->id == pntFormatMask && !(plane.flags & pntPlaneRuns))
                plane.setWhite();
            else if (format->hasAlpha() && isColour(format->planes[i]))
                plane.eraseColour(format->planes[i]);
        }
        total += size;
    }
    return total;
}

// The same sum without a bitmap, with no plane taken as solid, absent or made of runs. pntBand
// sizes its memory by it, so it must round as shapePlane() does.
uint64_t pntBitmap::layoutSize(const pntFormat_t& format, uint32_t width, uint32_t height) {
    uint64_t total = 0;
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const pntPlaneFormat_t& plane = format.planes[i];
        total += plane.strideOf(planeSize(width, plane.xRes, format.xRes)) *
                 planeSize(height, plane.yRes, format.yRes);
    }
    return total;
}

void pntBitmap::freeLocalStorage() {
    // Goes over the whole array, not just the current format's planes: callers may already have
    // switched to a format with fewer planes.
    for (pntPlane_t& plane : planes)
        plane.freeLocalStorage();
}

// -------------------------------------------------------------------------------------- states

void pntBitmap::clear(bool opaque) {
    // Three outcomes: transparent erases the colour and sets alpha to 0, opaque whitens the colour
    // and fills alpha, and without alpha the planes are simply erased.
    const bool transparent = format->hasAlpha() && !opaque;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        pntPlane_t& plane = planes[i];
        const pntPlaneFormat_t& planeFormat = format->planes[i];
        if (plane.flags & pntPlaneAbsent)
            continue;
        if (transparent && isColour(planeFormat)) {
            plane.eraseColour(planeFormat);
        } else if (!transparent && (planeFormat.flags & pntPlaneAlpha)) {
            // Clearing a rectangle makes alpha opaque, whereas erase() would make it transparent.
            plane.clearRect(planeFormat, planeRect(plane));
        } else {
            plane.erase(planeFormat);
            if (format->id == pntFormatMask)
                plane.setWhite();
        }
        plane.flags &= ~pntPlanePremultiplied;
    }
}

bool pntBitmap::isDirty() const {
    return std::any_of(planes, planes + format->planeCount, [](const pntPlane_t& plane) {
        // The counter isn't about content: a plane that was written counts as dirty even if its
        // pixels are white.
        return plane.isUniform() ? !plane.isWhite() : plane.writes != 0;
    });
}

void pntBitmap::settle() {
    for (uint32_t i = 0; i < format->planeCount; ++i)
        planes[i].settle(format->planes[i]);
}

void pntBitmap::beginWrite() {
    // Must come before the caller touches memory, as a plane that is uniform by its flags may hold
    // stale bytes there.
    settle();
    for (uint32_t i = 0; i < format->planeCount; ++i)
        ++planes[i].writes;
}

// The bounding box of a mask's runs, in its own pixels.
static cmnRectInt runBounds(const pntPlane_t& plane) {
    cmnRectInt bounds = cmnRectIntEmpty;
    const auto* rowEnds = reinterpret_cast<const uint32_t*>(plane.data);
    // The entries begin right behind one table value per row.
    const auto* runs = reinterpret_cast<const uint16_t*>(rowEnds + plane.height);
    for (int32_t row = 0; row < plane.height; ++row) {
        // Row ends count entries from the start of the mask, so each row begins where the one
        // before ended.
        const uint32_t begin = row ? rowEnds[row - 1] : 0;
        // Without the closing position; a row of that alone is empty.
        const uint32_t pairs = (rowEnds[row] - begin) / 2;
        if (pairs == 0)
            continue;
        // Takes the first start and the last end of the row, which relies on runs in ascending
        // order. Entries 3, 10, 40 make one pair and the box from 3 to 10.
        bounds = cmnRectUnion(bounds, {runs[begin], row, runs[begin + 2 * pairs - 1], row + 1});
    }
    return bounds;
}

// The same of pixels of so many bits that are not all clear, within a rectangle.
static cmnRectInt bitBounds(const pntPlane_t& plane, int64_t bitsPerPixel, const cmnRectInt& rect) {
    const int64_t left = rect.x0 * bitsPerPixel, right = rect.x1 * bitsPerPixel;
    // Begins inside out, so that the first row with content sets the bounds, and top stays below
    // bottom when there is none.
    int64_t firstBit = right, endBit = left;
    int32_t top = rect.y1, bottom = rect.y0;
    for (int32_t y = rect.y0; y < rect.y1; ++y) {
        const BitRow row(plane.data + y * static_cast<int64_t>(plane.stride), right);
        int64_t first = left, end = right;
        uint64_t bits = 0;
        // When 64 bits are clear, the clear ones behind them are skipped too: with 100 more, first
        // moves by 100 and then by 64, to the next set bit.
        for (; first < end && !(bits = row.read64(first)); first += 64)
            first += row.equalBits(first + 64, false);
        if (first >= end)
            continue;
        first += std::countl_zero(bits);
        // This ends because the row has a set bit at or after first. The window may reach left of
        // the rectangle, which doesn't matter, as the rightmost set bit is what counts.
        while (!(bits = row.read64(end - 64)))
            end -= 64;
        firstBit = std::min(firstBit, first);
        endBit = std::max(endBit, end - std::countr_zero(bits));
        top = std::min(top, y);
        bottom = y + 1;
    }
    if (top >= bottom)
        return cmnRectIntEmpty;
    // A pixel counts as a whole when one of its bits is set: at 24 bits per pixel, an end at bit
    // 25 gives 24 / 24 + 1 = 2 columns.
    return {static_cast<int32_t>(firstBit / bitsPerPixel), top,
            static_cast<int32_t>((endBit - 1) / bitsPerPixel) + 1, bottom};
}

cmnRectInt pntBitmap::contentBounds(const cmnRectInt& wanted) const {
    const cmnRectInt within = cmnRectIntersectTo(wanted, rect());
    // Coverage is read from the mask itself or from alpha. A format with neither can't tell, so
    // the whole wanted area counts as content.
    const int index = format->id == pntFormatMask ? 0 : alphaPlaneIndex();
    if (index < 0 || cmnRectIsEmpty(within))
        return within;
    const pntPlane_t& plane = planes[index];
    if (plane.isWhite())
        return cmnRectIntEmpty;
    // Uniform but not white means covered everywhere, and without data there is nothing to search.
    if (plane.isUniform() || !plane.data)
        return within;
    const auto at = static_cast<uint32_t>(index);
    const cmnRectInt covered =
        plane.flags & pntPlaneRuns
            ? runBounds(plane)
            : bitBounds(plane, format->planes[at].storedBits(), toPlane(at, within));
    if (cmnRectIsEmpty(covered))
        return cmnRectIntEmpty;
    // The box of runs spans the whole mask, so it still has to be cut to the wanted area.
    return cmnRectIntersectTo(within,
                              {x + covered.x0, y + covered.y0, x + covered.x1, y + covered.y1});
}

// -------------------------------------------------------------------------- simple operations

cmnRectInt pntBitmap::toPlane(uint32_t index, const cmnRectInt& r) const {
    // Edges are scaled one by one, so neighbouring rectangles meet in the same column with neither
    // gap nor overlap. At a lower resolution a thin one may vanish: columns 5 to 6 at half
    // resolution become 3 to 3.
    const pntPlaneFormat_t& plane = format->planes[index];
    const auto column = [&](int32_t at) {
        return scaled(cmnSaturate<int32_t>(int64_t{at} - x), plane.xRes, format->xRes);
    };
    const auto row = [&](int32_t at) {
        return scaled(cmnSaturate<int32_t>(int64_t{at} - y), plane.yRes, format->yRes);
    };
    return {column(r.x0), row(r.y0), column(r.x1), row(r.y1)};
}

void pntBitmap::clearRect(const cmnRectInt& r) {
    for (uint32_t i = 0; i < format->planeCount; ++i)
        planes[i].clearRect(format->planes[i], toPlane(i, r));
}

void pntBitmap::clearOutside(const cmnRectInt& r) {
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        const pntPlaneFormat_t& planeFormat = format->planes[i];
        const bool alpha = (planeFormat.flags & pntPlaneAlpha) != 0;
        // With alpha, making the outside transparent is enough, and the colour below stays as it
        // is.
        if (planes[i].isEmpty() || (format->hasAlpha() && !alpha))
            continue;
        // An alpha plane in a format that doesn't count as having alpha is filled outside, not
        // emptied.
        if (alpha && !format->hasAlpha())
            planes[i].blackOutside(planeFormat, toPlane(i, r));
        else
            planes[i].whiteOutside(planeFormat, toPlane(i, r));
    }
}

void pntBitmap::copyRect(const pntBitmap& source, const cmnRectInt& sourceRect, const cmnRectInt& r,
                         uint32_t rop) {
    // Planes are paired by index and handled in the target's plane format, so the source's must
    // match it. Surplus planes of either side are left alone.
    const uint32_t count = std::min(format->planeCount, source.format->planeCount);
    for (uint32_t i = 0; i < count; ++i) {
        planes[i].ropPlane(format->planes[i], source.planes[i], source.toPlane(i, sourceRect),
                           toPlane(i, r), rop);
    }
}
