// How an image gets onto the device.
//
//   layout     which pixels of the image are shown, and the device pixels that they cover
//   spans      the covered columns of each row of the part that is asked for
//   source     the pixels of the image that these need, decoded and perhaps converted
//   transfer   from those to device pixels, plane by plane
//
// Colours are converted before the transfer or after it, wherever there are fewer pixels. Nothing
// of all this depends on the part that is asked for, so that bands fit together.

#include "raster/image_transformed.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "bitmap/encoding.h"
#include "config/config.h"
#include "foundation/failure.h"
#include "geometry/geometry.h"
#include "geometry/mask_rows.h"
#include "raster/draw_context.h"
#include "raster/image.h"
#include "raster/image_aligned.h"
#include "raster/image_cache.h"
#include "raster/image_converted.h"
#include "raster/resample.h"

namespace {

cmnRectInt moved(const cmnRectInt& r, int32_t x, int32_t y) {
    return {r.x0 + x, r.y0 + y, r.x1 + x, r.y1 + y};
}

int64_t areaOf(const cmnRectInt& r) {
    return (int64_t{r.x1} - r.x0) * (int64_t{r.y1} - r.y0);
}

pntFilter filterFor(const pntImageLayout& layout, const cfgBase& configuration) {
    const float deviceArea = cmnRectWidth(layout.bounds) * cmnRectHeight(layout.bounds);
    const uint32_t setting = layout.viewArea > deviceArea ? configuration.imageTransformDownscale()
                                                          : configuration.imageTransformUpscale();
    return setting == 1   ? pntFilter::Bilinear
           : setting == 2 ? pntFilter::Bicubic
                          : pntFilter::Nearest;
}

// Of the part that is asked for, what the image covers. Where that is cut from a tile, the pixel
// beyond the cut takes the place of an edge to be added, and the edge is dropped.
cmnRectInt shownPart(const cmnRectInt& part, const cmnRectInt& rect, pntTileEdges& edges) {
    const auto cut = [](int32_t from, int32_t end, int32_t& first, int32_t& last, bool& before,
                        bool& after) {
        if (first >= last || first > end - !after || last < from + !before) {
            last = first;
            return;
        }
        // A part that has no more than an edge still needs the pixels beside it.
        if (before && last == from)
            ++last;
        if (after && first == end)
            --first;
        if (first <= from) {
            first = from;
        } else if (before) {
            --first;
            before = false;
        }
        if (last >= end) {
            last = end;
        } else if (after) {
            ++last;
            after = false;
        }
    };
    cmnRectInt shown = part;
    cut(rect.x0, rect.x1, shown.x0, shown.x1, edges.left, edges.right);
    cut(rect.y0, rect.y1, shown.y0, shown.y1, edges.top, edges.bottom);
    return shown;
}

// The covered columns of each row of a part. An image is convex: a row has one span.
pntSpans outlineSpans(const pntImageLayout& layout, const cmnRectInt& part, ScanContext& context) {
    xamlShape shape;
    shape.figures.push_back({xamlFigureClosed | xamlFigureFilled, 0, 1});
    shape.segments.push_back({xamlSegmentLine, 0, 0, 4, 0});
    shape.points.assign(std::begin(layout.corners), std::end(layout.corners));
    pntSpans spans(static_cast<size_t>(part.y1 - part.y0), pntSpan_t{0, 0});
    if (!xamlGeometry(std::move(shape)).scanConvert(part, context))
        return spans;
    uint32_t begin = 0;
    for (size_t row = 0; row < spans.size(); begin = context.rowEnds[row++])
        if (context.rowEnds[row] - begin >= 2)
            spans[row] = {context.runs[begin], context.runs[begin + 1]};
    return spans;
}

// The box around the spans; empty when there are none.
cmnRectInt boxOf(const pntSpans& spans) {
    cmnRectInt box = cmnRectIntEmpty;
    for (size_t row = 0; row < spans.size(); ++row) {
        const auto y = static_cast<int32_t>(row);
        if (!spans[row].isEmpty())
            box = cmnRectUnion(box, {spans[row].start, y, spans[row].end, y + 1});
    }
    return box;
}

void cover(pntBitmap& mask, const pntSpans& spans) {
    const auto width = static_cast<int32_t>(mask.width);
    if (std::all_of(spans.begin(), spans.end(), [width](const pntSpan_t& span) {
            return span.start == 0 && span.end == width;
        })) {
        mask.planes[0].setBlack();
        return;
    }
    mask.clear();
    mask.beginWrite();
    MaskRows rows(mask);
    for (size_t row = 0; row < spans.size(); ++row)
        rows.setRow(static_cast<int32_t>(row), spans[row].start, spans[row].end);
}

// Takes the holes of an image out of its coverage.
void coverByAlpha(pntBitmap& mask, const pntBitmap& pixels) {
    const int index = pixels.alphaPlaneIndex();
    if (index < 0)
        return;
    const pntPlaneFormat_t& maskFormat = mask.format->planes[0];
    const cmnRectInt whole = pntBitmap::planeRect(mask.planes[0]);
    pntPlaneFormat_t format = maskFormat;
    format.flags = pntPlaneAlpha | pntPlaneBlackOnes;
    pntPlane_t bits;
    bits.width = whole.x1;
    bits.height = whole.y1;
    pixels.planes[index].convert(pixels.format->planes[index], bits, format);
    mask.planes[0].ropPlane(maskFormat, bits, whole, whole, pntRopAnd);
    bits.freeLocalStorage();
}

void addPlane(pntFormat_t& format, uint32_t flags) {
    if (format.planeCount == pntPlanesMax) {
        cmnErrorLog::Add(7, 6, cmnRecordAndThrow, "pntImageTransformed::prepare",
                         "No room for a coverage plane; planes: %u", format.planeCount);
    }
    pntPlaneFormat_t& plane = format.planes[format.planeCount++];
    plane = {};
    plane.flags = static_cast<uint16_t>(flags);
    plane.bits = plane.channels = 1;
    plane.xRes = format.xRes;
    plane.yRes = format.yRes;
}

}  // namespace

// One rendering, from the image to bitmaps of device pixels.
struct pntImageTransformed::Work {
    pntImage& image;
    const Request& request;
    pntDrawContext& context;
    const uint32_t hints;
    const pntImageLayout& layout;
    const pntFormat_t& drawnFormat;  // that asked for, with a transparency for the image's holes
    const bool hasHoles;
    // These count from the corner of the layout's rectangle.
    const cmnRectInt target;
    const cmnRectInt shown;  // in the target; around it are edges to be copied
    const pntTileEdges edges;

    pntFilter filter = pntFilter::Nearest;
    std::optional<pntAlignedTransfer> aligned{};
    pntImageMapping mapping{};
    pntSpans spans{};  // covered columns of the target's rows

    void run(pntBitmap& drawn, pntBitmap& mask);
    bool convertsFirst() const;
    bool chooseTransfer(const pntFormat_t& format);
    cmnRectInt sourceRegion() const;
    cmnRectInt regionToConvert() const;
    void transfer(const pntBitmap& source, pntBitmap& drawn);
    void transferPlane(const pntBitmap& source, uint32_t index, pntBitmap& drawn) const;
    bool drawOnDevice(const pntBitmap& source, uint32_t index, pntBitmap& drawn) const;
    void finish(pntBitmap& pixels, pntBitmap& mask);
};

bool pntImageTransformed::Work::convertsFirst() const {
    const pntFormat_t& native = image.nativeFormat();
    if (context.output.hasImageDraw())
        return true;
    if (filter != pntFilter::Nearest) {
        if (!pntCanInterpolate(native.planes[0]) || hasHoles)
            return true;
        // Interpolated with their alpha, colours don't fray.
        if (image.isPremultiplied())
            return false;
    }
    return !image.isIndexedOrLowDepth() && areaOf(layout.view) < areaOf(layout.rect);
}

// How pixels of that format get to the device, and which are covered. False when none are.
bool pntImageTransformed::Work::chooseTransfer(const pntFormat_t& format) {
    const bool drawable =
        std::all_of(format.planes, format.planes + format.planeCount, pntAlignedTransfer::canDraw);
    pntSpans shownSpans;
    if (filter == pntFilter::Nearest && layout.isAligned && drawable &&
        !context.output.hasImageDraw()) {
        aligned.emplace(layout);
        shownSpans.assign(static_cast<size_t>(shown.y1 - shown.y0), {0, shown.x1 - shown.x0});
    } else {
        const cmnVec2 size{cmnRectWidth(layout.bounds), cmnRectHeight(layout.bounds)};
        if (!mapping.set(layout.matrix, size, layout.view.x1 - layout.view.x0,
                         layout.view.y1 - layout.view.y0))
            return false;
        shownSpans = outlineSpans(layout, moved(shown, layout.rect.x0, layout.rect.y0), context);
    }
    spans.assign(static_cast<size_t>(target.y1 - target.y0), {0, 0});
    const int32_t left = shown.x0 - target.x0;
    auto row = spans.begin() + (shown.y0 - target.y0);
    for (const pntSpan_t& span : shownSpans)
        *row++ = span.isEmpty() ? pntSpan_t{0, 0} : pntSpan_t{span.start + left, span.end + left};
    return !cmnRectIsEmpty(boxOf(spans));
}

// The pixels of the image that the covered ones need.
cmnRectInt pntImageTransformed::Work::sourceRegion() const {
    if (context.output.hasImageDraw())
        return layout.view;
    const cmnRectInt region = aligned ? aligned->sourceOf(shown)
                                      : mapping.sourceOf(moved(boxOf(spans), target.x0, target.y0));
    return moved(region, layout.view.x0, layout.view.y0);
}

// Small images are converted as a whole, for the next who draws them, and so are those of which
// most bands need much.
cmnRectInt pntImageTransformed::Work::regionToConvert() const {
    const cmnRectInt region = sourceRegion();
    const uint64_t bytes = static_cast<uint64_t>(areaOf(layout.view)) * 4;
    const uint64_t limit = image.manager.limit();
    const bool isMuch = 4 * areaOf(region) > areaOf(layout.view);
    return bytes < limit / 64 || (isMuch && bytes < limit / 2) ? layout.view : region;
}

void pntImageTransformed::Work::run(pntBitmap& drawn, pntBitmap& mask) {
    xpsProfile* const profile = request.placement.profile;
    filter = filterFor(layout, context.configuration);
    const bool first = convertsFirst();
    const pntFormat_t& format = first ? drawnFormat : image.nativeFormat();
    if (!chooseTransfer(format)) {
        drawn.clear();
        mask.clear();
        return;
    }
    if (first) {
        const pntLockedBitmap source =
            image.getClrCnvrted(drawnFormat, profile).getBitmap(regionToConvert(), context, hints);
        transfer(*source, drawn);
        finish(drawn, mask);
        return;
    }
    pntLockedBitmap source = image.loadNative(sourceRegion());
    if (pntImageIsDrawable(*source, drawnFormat, profile)) {
        transfer(*source, drawn);
        finish(drawn, mask);
        return;
    }
    pntBitmapFeral between(format, target);
    between.alloc();
    transfer(*source, between);
    source.reset();
    finish(between, mask);
    pntImageConvert(between, drawn, profile, context, hints);
}

void pntImageTransformed::Work::finish(pntBitmap& pixels, pntBitmap& mask) {
    pntExtendCoveredSpans(pixels, spans, edges);
    cover(mask, spans);
    if (hasHoles)
        coverByAlpha(mask, pixels);
}

void pntImageTransformed::Work::transfer(const pntBitmap& source, pntBitmap& drawn) {
    // What isn't covered mustn't depend on what the memory held before.
    if (!aligned)
        drawn.clear();
    for (uint32_t i = 0; i < drawn.planeCount(); ++i)
        transferPlane(source, i, drawn);
}

void pntImageTransformed::Work::transferPlane(const pntBitmap& source, uint32_t index,
                                              pntBitmap& drawn) const {
    const pntPlane_t& from = source.planes[index];
    const pntPlaneFormat_t& format = source.format->planes[index];
    pntPlane_t& to = drawn.planes[index];
    to.palette = from.palette;
    to.flags |= from.flags & pntPlanePremultiplied;
    const int32_t x = source.x - layout.view.x0, y = source.y - layout.view.y0;
    if (from.isUniform()) {
        if (from.isWhite())
            to.setWhite();
        else if (from.isBlack())
            to.setBlack();
        else
            to.setSolid(from.solid, sizeof from.solid);
        ++to.writes;
    } else if (drawOnDevice(source, index, drawn)) {
        ++to.writes;
    } else if (aligned) {
        aligned->draw(format, from, x, y, shown, to, shown.x0 - target.x0, shown.y0 - target.y0);
    } else {
        // An interpolated hole would have a rim.
        const bool sharp = hasHoles && index > 0 && format.flags & pntPlaneAlpha;
        pntResample(sharp ? pntFilter::Nearest : filter, mapping, format, {from, x, y}, to,
                    target.x0, target.y0, spans);
        if (filter != pntFilter::Nearest && from.flags & pntPlanePremultiplied)
            pntLimitToAlpha(format, to, 0, to.height);
    }
}

// A device module may transform images itself.
bool pntImageTransformed::Work::drawOnDevice(const pntBitmap& source, uint32_t index,
                                             pntBitmap& drawn) const {
    if (!context.output.hasImageDraw())
        return false;
    const pntPlaneFormat_t& format = source.format->planes[index];
    pntPlane_t& to = drawn.planes[index];
    const pntBitmapStatic view(source, layout.view);
    const pntPlane_t& from = view.planes[index];

    std::vector<uint32_t> ends;
    std::vector<uint16_t> runs;
    for (const pntSpan_t& span : spans) {
        if (!span.isEmpty()) {
            runs.push_back(static_cast<uint16_t>(span.start));
            runs.push_back(static_cast<uint16_t>(span.end));
        }
        if (span.isEmpty() || span.end != to.width)
            runs.push_back(static_cast<uint16_t>(to.width));
        ends.push_back(static_cast<uint32_t>(runs.size()));
    }
    const size_t tableBytes = ends.size() * sizeof(uint32_t);
    std::vector<uint32_t> coverage(ends.size() + (runs.size() + 1) / 2);
    std::memcpy(coverage.data(), ends.data(), tableBytes);
    std::memcpy(coverage.data() + ends.size(), runs.data(), runs.size() * sizeof(uint16_t));

    to.settle(format);
    const cmnMatrix& m = layout.matrix;
    const IMO_DRAWMATRIX matrix =
        m.identity ? IMO_DRAWMATRIX{1, 0, 0, 1} : IMO_DRAWMATRIX{m.m11, m.m12, m.m21, m.m22};
    const uint32_t flags = format.flags;
    const IMO_DRAWPIXEL pixel{format.storedBits(), format.channels, pntSampleBits(format),
                              flags & (pntPlaneHalf | pntPlaneFloat) ? 2u
                              : flags & pntPlaneFixed                ? 3u
                              : flags & pntPlaneSharedExponent       ? 4u
                              : flags & pntPlaneScrgb                ? 1u
                                                                     : 0u,
                              source.format->colorSpace};
    return context.output.drawImage(
        matrix, pixel, {from.data, static_cast<uint32_t>(from.stride), view.width, view.height},
        {to.data,
         static_cast<uint32_t>(to.stride),
         {target.x0, target.y0, target.x1, target.y1},
         coverage.data()},
        {cmnRoundToInt(cmnRectWidth(layout.bounds)), cmnRoundToInt(cmnRectHeight(layout.bounds))});
}

// ------------------------------------------------------------------------------- the object itself

void pntImageTransformed::release() noexcept {
    if (--references_ == 0)
        delete this;
}

void pntImageTransformed::moveTo(int32_t x, int32_t y) noexcept {
    pixels_->x = coverage_->x = left_ + x;
    pixels_->y = coverage_->y = top_ + y;
}

std::unique_ptr<pntBitmap> pntImageTransformed::makeTarget(const pntFormat_t& format,
                                                           uint32_t width, uint32_t height) {
    auto target = std::make_unique<pntBitmapFeral>(
        format, cmnRectInt{0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)});
    target->alloc();
    return target;
}

void pntImageTransformed::render(pntDrawContext& context, uint32_t hints) {
    target_.reset();
    maskFormat_ = *context.maskFormat;
    pixels_.emplace(request_.format, 0, 0);
    coverage_.emplace(maskFormat_, 0, 0);

    pntImageLayout layout;
    pntTileEdges edges = request_.edges;
    if (!layout.set(image_, request_.placement, request_.isTile))
        return;
    cmnRectInt shown = shownPart(request_.part, layout.rect, edges);
    if (cmnRectIsEmpty(shown))
        return;
    isSpanning_ = (shown.x0 == layout.rect.x0 && shown.x1 == layout.rect.x1) ||
                  (shown.y0 == layout.rect.y0 && shown.y1 == layout.rect.y1);
    const cmnRectInt target{shown.x0 - edges.left, shown.y0 - edges.top, shown.x1 + edges.right,
                            shown.y1 + edges.bottom};
    const auto width = static_cast<uint32_t>(target.x1 - target.x0);
    const auto height = static_cast<uint32_t>(target.y1 - target.y0);

    pntFormat_t drawnFormat = request_.format;
    const bool hasHoles = image_.hasHoles();
    if (hasHoles && !drawnFormat.hasAlpha()) {
        addPlane(drawnFormat, pntPlaneAlpha | pntPlaneBlackOnes);
        drawnFormat.flags |= pntFormatHasAlpha;
    }
    targetFormat_ = drawnFormat;
    targetFormat_.id = pntFormatNone;
    targetFormat_.flags &= ~pntFormatHasAlpha;  // all pixels are written, or cleared, below
    addPlane(targetFormat_, pntPlaneBlackOnes);
    target_ = makeTarget(targetFormat_, width, height);

    pntBitmapStatic drawn(drawnFormat, width, height, target_->planes);
    coverage_.emplace(maskFormat_, width, height, &target_->planes[drawnFormat.planeCount]);

    const cmnRectInt& rect = layout.rect;
    // The rows of a turned tile end in many places, also where the part was cut from it.
    const pntTileEdges rowEdges{request_.edges.left, edges.top, request_.edges.right, edges.bottom};
    Work work{image_,
              request_,
              context,
              hints,
              layout,
              drawnFormat,
              hasHoles,
              moved(target, -rect.x0, -rect.y0),
              moved(shown, -rect.x0, -rect.y0),
              rowEdges};
    work.run(drawn, *coverage_);

    pixels_.emplace(request_.format, width, height, drawn.planes);
    if (const int alpha = pixels_->alphaPlaneIndex(); alpha >= 0) {
        if (hasHoles)  // the coverage has them
            pixels_->planes[alpha].setBlack();
        if (request_.edges.any())
            pixels_->premultiply();
    }
    left_ = target.x0;
    top_ = target.y0;
    moveTo(0, 0);
}

cmnRef<pntImageTransformed> pntImage::getTransformed(const pntImagePlacement& placement,
                                                     const pntFormat_t& format,
                                                     const cmnRectInt& rect, uint32_t hints,
                                                     pntDrawContext& context) try {
    const auto image = cmnRef<pntImageTransformed>::adopt(
        new pntImageTransformed(*this, {placement, format, rect, false, {}}));
    image->render(context, hints);
    return image;
} catch (const cmnException&) {
    return {};  // an event already
} catch (const std::exception& failure) {
    cmnErrorLog::Add(7, 6, cmnRecord, "pntImage::getTransformed", "Exception - %s", failure.what());
    return {};
}
