#include "raster/image_aligned.h"

#include <algorithm>
#include <cmath>

#include "bitmap/kernels/rotate.h"
#include "bitmap/kernels/stretch_blit.h"
#include "foundation/meter.h"

namespace {

struct Range {
    int32_t first;
    int32_t end;
};

// Of `size` source pixels those that device pixels `part` of `deviceSize` show.
Range shownBy(Range part, int32_t deviceSize, int32_t size, bool reversed) {
    if (reversed)
        part = {deviceSize - part.end, deviceSize - part.first};
    const auto at = [&](int64_t pixel) { return static_cast<int32_t>(pixel * size / deviceSize); };
    return {at(part.first), at(part.end - 1) + 1};
}

// A plane's memory from a pixel on that begins a byte; as yet without a place and a size.
pntSurface_t surfaceFrom(const pntPlane_t& plane, const pntPlaneFormat_t& format,
                         pntPoint_t first = {}) {
    pntSurface_t surface{};
    surface.stride = static_cast<int64_t>(plane.stride);
    surface.bpp = format.storedBits();
    surface.data = plane.data + first.y * surface.stride + int64_t{first.x} * surface.bpp / 8;
    return surface;
}

}  // namespace

// A quarter turn takes the image's x axis down and its y axis to the left.
pntAlignedTransfer::pntAlignedTransfer(const pntImageLayout& layout)
    : viewWidth_(layout.view.x1 - layout.view.x0),
      viewHeight_(layout.view.y1 - layout.view.y0),
      width_(layout.rect.x1 - layout.rect.x0),
      height_(layout.rect.y1 - layout.rect.y0) {
    const cmnMatrix& m = layout.matrix;
    turned_ = !m.identity && std::fabs(m.m12) > std::fabs(m.m11);
    mirrored_ = !m.identity && (turned_ ? m.m21 > 0 : m.m11 < 0);
    upsideDown_ = !m.identity && (turned_ ? m.m12 < 0 : m.m22 < 0);
}

bool pntAlignedTransfer::fastDepth(const pntPlaneFormat_t& format) {
    constexpr uint32_t kDepths[] = {1, 2, 4, 8, 16, 24, 32, 48};
    return std::find(std::begin(kDepths), std::end(kDepths), format.storedBits()) !=
           std::end(kDepths);
}

cmnRectInt pntAlignedTransfer::sourceOf(const cmnRectInt& part) const {
    const Range across{part.x0, part.x1}, down{part.y0, part.y1};
    if (!turned_) {
        const Range columns = shownBy(across, width_, viewWidth_, mirrored_);
        const Range rows = shownBy(down, height_, viewHeight_, upsideDown_);
        return {columns.first, rows.first, columns.end, rows.end};
    }
    // The turn alone reverses the rows.
    const Range columns = shownBy(down, height_, viewWidth_, upsideDown_);
    const Range rows = shownBy(across, width_, viewHeight_, mirrored_);
    return {columns.first, viewHeight_ - rows.end, columns.end, viewHeight_ - rows.first};
}

// Each row is stretched once, and copied to where the device shows it again.
void pntAlignedTransfer::charge(const pntPlaneFormat_t& format, const cmnRectInt& part) const {
    const cmnRectInt shown = sourceOf(part);
    const int32_t rows = turned_ ? shown.x1 - shown.x0 : shown.y1 - shown.y0;
    const uint64_t bits = format.storedBits();
    if (turned_)
        cmnMeter::charge(cmnCost::turnedBytes, cmnRectArea(shown) * bits / 8);
    if (mirrored_ || width_ != (turned_ ? viewHeight_ : viewWidth_))
        cmnMeter::charge(
            cmnCost::stretchedPixels,
            cmnRectArea({part.x0, part.y0, part.x1, std::min(part.y0 + rows, part.y1)}));
    cmnMeter::charge(cmnCost::filledBytes, cmnRectArea(part) * bits / 8);
}

// Turns what a part shows of a plane, from a whole byte on, into `turned`, which gets memory of its
// own. Answers where that lies in the turned view.
pntPoint_t pntAlignedTransfer::turn(const pntPlaneFormat_t& format, const pntPlane_t& source,
                                    pntPoint_t at, const cmnRectInt& part,
                                    pntPlane_t& turned) const {
    const cmnRectInt shown = sourceOf(part);
    cmnRectInt area{shown.x0 - at.x, shown.y0 - at.y, shown.x1 - at.x, shown.y1 - at.y};
    if (format.isPacked())
        area.x0 &= ~7;
    turned.width = area.y1 - area.y0;
    turned.height = area.x1 - area.x0;
    turned.getLocalStorage(format);
    pntSurface_t piece = surfaceFrom(source, format, {area.x0, area.y0});
    piece.width = area.x1 - area.x0;
    piece.height = area.y1 - area.y0;
    pntRotate(surfaceFrom(turned, format), piece, 90);
    return {viewHeight_ - shown.y1, area.x0 + at.x};
}

void pntAlignedTransfer::draw(const pntPlaneFormat_t& format, const pntPlane_t& source,
                              pntPoint_t at, const cmnRectInt& part, pntPlane_t& destination,
                              pntPoint_t to) const {
    charge(format, part);
    destination.settle(format);
    ++destination.writes;
    pntPlane_t turned;
    if (turned_)
        at = turn(format, source, at, part, turned);
    pntSurface_t view = surfaceFrom(turned_ ? turned : source, format);
    view.x = -at.x;
    view.y = -at.y;
    view.width = turned_ ? viewHeight_ : viewWidth_;
    view.height = turned_ ? viewWidth_ : viewHeight_;

    // Columns of a mirrored blit count from the right.
    const pntRect_t clip{mirrored_ ? width_ - part.x1 : part.x0, part.y0,
                         mirrored_ ? width_ - part.x0 : part.x1, part.y1};
    pntSurface_t rows = surfaceFrom(destination, format, {0, to.y});
    rows.x = clip.x0 - to.x;
    rows.y = clip.y0;
    const pntRect_t whole{mirrored_ ? width_ : 0, upsideDown_ ? height_ : 0, mirrored_ ? 0 : width_,
                          upsideDown_ ? 0 : height_};
    pntRopStretchBlt(rows, view, whole, clip, pntRopCopy);
    turned.freeLocalStorage();
}
