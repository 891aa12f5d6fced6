#include "raster/image_aligned.h"

#include <algorithm>
#include <cmath>

#include "bitmap/kernels/rotate.h"
#include "bitmap/kernels/stretch_blit.h"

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

bool pntAlignedTransfer::canDraw(const pntPlaneFormat_t& format) {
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

void pntAlignedTransfer::draw(const pntPlaneFormat_t& format, const pntPlane_t& source, int32_t x,
                              int32_t y, const cmnRectInt& part, pntPlane_t& destination,
                              int32_t toX, int32_t toY) const {
    const uint32_t bits = format.storedBits();
    destination.settle(format);
    ++destination.writes;
    pntSurface_t from{
        source.data, static_cast<int64_t>(source.stride), -x, -y, viewWidth_, viewHeight_, bits,
        nullptr};
    pntPlane_t upright;
    if (turned_) {
        // The part alone, from a whole byte on.
        cmnRectInt area = sourceOf(part);
        area = {area.x0 - x, area.y0 - y, area.x1 - x, area.y1 - y};
        if (bits < 8)
            area.x0 &= ~7;
        upright.width = area.y1 - area.y0;
        upright.height = area.x1 - area.x0;
        upright.getLocalStorage(format);
        const pntSurface_t piece{source.data + area.y0 * static_cast<int64_t>(source.stride) +
                                     int64_t{area.x0} * bits / 8,
                                 from.stride,
                                 0,
                                 0,
                                 area.x1 - area.x0,
                                 area.y1 - area.y0,
                                 bits,
                                 nullptr};
        const pntSurface_t to{upright.data, static_cast<int64_t>(upright.stride), 0, 0, 0, 0, bits,
                              nullptr};
        pntRotate(to, piece, 90);
        from = {upright.data,   to.stride,   -(viewHeight_ - (area.y1 + y)),
                -(area.x0 + x), viewHeight_, viewWidth_,
                bits,           nullptr};
    }

    // Columns of a mirrored blit count from the right.
    cmnRectInt clip = part;
    if (mirrored_) {
        clip.x0 = width_ - part.x1;
        clip.x1 = width_ - part.x0;
    }
    const pntSurface_t to{destination.data + toY * static_cast<int64_t>(destination.stride),
                          static_cast<int64_t>(destination.stride),
                          clip.x0 - toX,
                          clip.y0,
                          0,
                          0,
                          bits,
                          nullptr};
    const pntRect_t whole{mirrored_ ? width_ : 0, upsideDown_ ? height_ : 0, mirrored_ ? 0 : width_,
                          upsideDown_ ? 0 : height_};
    pntRopStretchBlt(to, from, whole, {clip.x0, clip.y0, clip.x1, clip.y1}, pntRopCopy);
    upright.freeLocalStorage();
}
