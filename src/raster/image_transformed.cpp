// How an image gets onto the device.
//
//   layout     which pixels of the image are shown, and the device pixels that they cover
//   spans      the covered columns of each row of the part that is asked for
//   source     the pixels of the image that these need, decoded and perhaps converted
//   transfer   from those to device pixels, plane by plane
//
// Colours are converted before the transfer or after it, wherever there are fewer pixels; those
// that are mixed by their alpha always before it. Nothing of all this depends on the part that is
// asked for, so that bands fit together. A part whose source is too much for the memory budget is
// drawn in pieces.

#include "raster/image_transformed.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <vector>

#include "bitmap/encoding.h"
#include "config/config.h"
#include "foundation/failure.h"
#include "foundation/meter.h"
#include "geometry/geometry.h"
#include "geometry/mask_rows.h"
#include "raster/draw_context.h"
#include "raster/image.h"
#include "raster/image_aligned.h"
#include "raster/image_cache.h"
#include "raster/image_converted.h"
#include "raster/image_window.h"
#include "raster/resample.h"

namespace {

cmnRectInt moved(const cmnRectInt& r, int32_t x, int32_t y) {
    return {r.x0 + x, r.y0 + y, r.x1 + x, r.y1 + y};
}

int64_t areaOf(const cmnRectInt& r) {
    return (int64_t{r.x1} - r.x0) * (int64_t{r.y1} - r.y0);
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

// Where the bitmaps of a rendering lie. Rectangles are in device pixels and count from the corner
// of the layout's rectangle, as those of the transfers do.
struct Frame {
    cmnRectInt shown;    // what the image fills of the part that is asked for
    cmnRectInt bitmaps;  // the same with the edges around it
    pntTileEdges edges;  // to be copied from the pixels beside them
    bool isSpanning;     // the image is shown from one side to the other, across or down

    Frame(const cmnRectInt& part, const cmnRectInt& rect, const pntTileEdges& asked)
        : edges(asked) {
        shown = shownPart(part, rect, edges);
        isSpanning = (shown.x0 == rect.x0 && shown.x1 == rect.x1) ||
                     (shown.y0 == rect.y0 && shown.y1 == rect.y1);
        shown = cmnRectIsEmpty(shown) ? cmnRectInt{} : moved(shown, -rect.x0, -rect.y0);
        bitmaps = {shown.x0 - edges.left, shown.y0 - edges.top, shown.x1 + edges.right,
                   shown.y1 + edges.bottom};
        // The rows of a turned tile end in many places, also where the part was cut from it.
        edges.left = asked.left;
        edges.right = asked.right;
    }
    uint32_t width() const { return static_cast<uint32_t>(bitmaps.x1 - bitmaps.x0); }
    uint32_t height() const { return static_cast<uint32_t>(bitmaps.y1 - bitmaps.y0); }
    // A rectangle in the pixels of the bitmaps.
    cmnRectInt inBitmaps(const cmnRectInt& r) const { return moved(r, -bitmaps.x0, -bitmaps.y0); }
};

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

// What of the spans lies in a rectangle.
pntSpans spansWithin(pntSpans spans, const cmnRectInt& rect) {
    for (int32_t y = 0; pntSpan_t & span : spans) {
        span = {std::max(span.start, rect.x0), std::min(span.end, rect.x1)};
        if (span.isEmpty() || y < rect.y0 || y >= rect.y1)
            span = {0, 0};
        ++y;
    }
    return spans;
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
    const pntPlaneFormat_t &maskFormat = mask.format->planes[0],
                           &alphaFormat = pixels.format->planes[index];
    const cmnRectInt whole = pntBitmap::planeRect(mask.planes[0]);
    const auto coverBy = [&](const pntPlane_t& bits) {
        mask.planes[0].ropPlane(maskFormat, bits, whole, whole, pntRopAnd);
    };
    if (alphaFormat.storedBits() == 1 && alphaFormat.flags & pntPlaneBlackOnes)
        return coverBy(pixels.planes[index]);
    pntPlaneFormat_t format = maskFormat;
    format.flags = pntPlaneAlpha | pntPlaneBlackOnes;
    pntPlane_t bits;
    bits.width = whole.x1;
    bits.height = whole.y1;
    cmnMeter::charge(cmnCost::encodedPixel, cmnRectArea(whole));
    pixels.planes[index].convert(alphaFormat, bits, format);
    coverBy(bits);
    bits.freeLocalStorage();
}

void addPlane(pntFormat_t& format, uint32_t flags) {
    if (format.planeCount == pntPlanesMax) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow,
                         "pntImageTransformed::prepare", "No room for a coverage plane; planes: %u",
                         format.planeCount);
    }
    pntPlaneFormat_t& plane = format.planes[format.planeCount++];
    plane = {};
    plane.flags = static_cast<uint16_t>(flags);
    plane.bits = plane.channels = 1;
    plane.xRes = format.xRes;
    plane.yRes = format.yRes;
}

// What is to be drawn, and on what.
struct Task {
    pntImage& image;
    xpsProfile* const profile;  // as in the placement
    const pntImageLayout& layout;
    const Frame& frame;
    const pntFormat_t& drawnFormat;  // that asked for, with a transparency for the image's holes
    const bool hasHoles;
    pntDrawContext& context;
    const uint32_t hints;

    // The memory for a region of the image: decoded, and perhaps converted as well.
    uint64_t bytesFor(const cmnRectInt& region, bool converted) const {
        const bool isCopied = converted && pntFormatNeedsConversion(image, drawnFormat, profile);
        return pntBytesOf(image.nativeFormat(), region) +
               (isCopied ? pntBytesOf(drawnFormat, region) : 0);
    }
    pntImageClrCnvrted& convertedCopy(bool isWeighted) const {
        return image.getClrCnvrted(drawnFormat, profile, layout.step, isWeighted);
    }
};

// How it is drawn.
struct Way {
    pntFilter filter;
    bool isOffered;   // to the device module
    bool isWeighted;  // colours are mixed by their alpha, else clear pixels would leave a rim
    bool convertsFirst;
    std::optional<pntAlignedTransfer> aligned;  // else the mapping counts
    pntImageMapping mapping;
    pntSpans spans;  // covered columns of the bitmaps' rows
};

bool convertsFirst(const Task& task, pntFilter filter, bool isOffered) {
    pntImage& image = task.image;
    const pntImageLayout& layout = task.layout;
    const bool interpolates = filter != pntFilter::Nearest;
    if (!pntFormatNeedsConversion(image, task.drawnFormat, task.profile))
        return false;
    if (isOffered || (interpolates && !pntCanInterpolate(image.nativeFormat().planes[0])))
        return true;
    if (image.isIndexedOrLowDepth() || areaOf(layout.view) >= areaOf(layout.rect))
        return false;
    // A band across an image at a slant shows little of a large part. Converting that pays only
    // once for all bands; the nearest pixels are the same either way.
    return interpolates || layout.isAligned ||
           task.convertedCopy(false).takesWhole(layout.view, true);
}

Way chooseWay(const Task& task) {
    const pntImageLayout& layout = task.layout;
    const Frame& frame = task.frame;
    Way way{};
    way.filter = task.hasHoles ? pntFilter::Nearest : layout.filter;
    way.isOffered = task.context.output.hasImageDraw() &&
                    task.bytesFor(layout.view, true) <= task.image.manager.limit();
    way.isWeighted = way.filter != pntFilter::Nearest && !way.isOffered &&
                     (task.image.isAlpha() || task.image.hasHoles());
    way.convertsFirst = way.isWeighted || convertsFirst(task, way.filter, way.isOffered);

    const pntFormat_t& format = way.convertsFirst ? task.drawnFormat : task.image.nativeFormat();
    const bool isFast = std::all_of(format.planes, format.planes + format.planeCount,
                                    pntAlignedTransfer::fastDepth);
    const cmnRectInt inner = frame.inBitmaps(frame.shown);
    const cmnVec2 size{cmnRectWidth(layout.bounds), cmnRectHeight(layout.bounds)};
    pntSpans shown;
    if (way.filter == pntFilter::Nearest && layout.isAligned && isFast && !way.isOffered) {
        way.aligned.emplace(layout);
        shown.assign(static_cast<size_t>(inner.y1 - inner.y0), {0, inner.x1 - inner.x0});
    } else if (way.mapping.set(layout.matrix, size, layout.view.x1 - layout.view.x0,
                               layout.view.y1 - layout.view.y0)) {
        shown =
            outlineSpans(layout, moved(frame.shown, layout.rect.x0, layout.rect.y0), task.context);
    }
    way.spans.assign(frame.height(), {0, 0});
    auto row = way.spans.begin() + inner.y0;
    for (const pntSpan_t& span : shown) {
        *row++ = span.isEmpty() ? pntSpan_t{0, 0}
                                : pntSpan_t{span.start + inner.x0, span.end + inner.x0};
    }
    return way;
}

// One rendering, from the image to bitmaps of device pixels.
class Drawing : Task {
  public:
    explicit Drawing(const Task& task) : Task(task), way_(chooseWay(task)) {}

    // Both bitmaps are of the frame's size.
    void run(pntBitmap& drawn, pntBitmap& mask) const;

  private:
    cmnRectInt sourceRegion(const cmnRectInt& piece) const;
    cmnRectInt regionToConvert(const cmnRectInt& region) const;
    void transfer(const cmnRectInt& piece, pntBitmap& drawn) const;
    void transferPlane(const pntBitmap& source, uint32_t index, const cmnRectInt& piece,
                       pntBitmap& drawn) const;
    bool drawOnDevice(const pntBitmap& source, uint32_t index, pntBitmap& drawn) const;
    void draw(pntBitmap& pixels, pntBitmap& mask) const;

    const Way way_;
};

// The pixels of the image that a piece of the frame needs. A device module gets all that are shown.
cmnRectInt Drawing::sourceRegion(const cmnRectInt& piece) const {
    if (way_.isOffered)
        return layout.view;
    return moved(way_.aligned ? way_.aligned->sourceOf(piece) : way_.mapping.sourceOf(piece),
                 layout.view.x0, layout.view.y0);
}

cmnRectInt Drawing::regionToConvert(const cmnRectInt& region) const {
    const bool isMuch = !layout.isAligned || 4 * areaOf(region) > areaOf(layout.view);
    return convertedCopy(way_.isWeighted).takesWhole(layout.view, isMuch) ? layout.view : region;
}

void Drawing::run(pntBitmap& drawn, pntBitmap& mask) const {
    if (cmnRectIsEmpty(boxOf(way_.spans))) {
        drawn.clear();
        mask.clear();
    } else if (way_.convertsFirst || !pntFormatNeedsConversion(image, drawnFormat, profile)) {
        draw(drawn, mask);
    } else {
        pntBitmapFeral between(image.nativeFormat(), frame.bitmaps);
        between.alloc();
        draw(between, mask);
        pntImageConvert(image, between, drawn, profile, context, hints);
    }
}

void Drawing::draw(pntBitmap& pixels, pntBitmap& mask) const {
    // What isn't covered mustn't depend on what the memory held before.
    if (!way_.aligned)
        pixels.clear();
    transfer(moved(boxOf(way_.spans), frame.bitmaps.x0, frame.bitmaps.y0), pixels);
    if (way_.isWeighted)
        pixels.undoPreMultAlpha();
    pntSpans spans = way_.spans;
    pntExtendCoveredSpans(pixels, spans, frame.edges);
    cover(mask, spans);
    if (hasHoles)
        coverByAlpha(mask, pixels);
}

// Draws a piece of the frame. One that needs much of the budget is cut between rows of the image,
// and the upper ones come first, as its decoder gives them.
void Drawing::transfer(const cmnRectInt& piece, pntBitmap& drawn) const {
    constexpr int32_t kFewestRows = 16;        // filters need some on either side of a cut
    constexpr uint64_t kMostTurned = 8 << 20;  // the turned copy is outside the budget
    const cmnMatrix& m = layout.matrix;
    const bool isTurned = !m.identity && std::fabs(m.m12) > std::fabs(m.m11);
    const uint64_t half = image.manager.limit() / 2;
    const uint64_t most = way_.aligned && isTurned ? std::min(half, kMostTurned) : half;
    const cmnRectInt region = sourceRegion(piece);
    if (layout.isAligned && !way_.isOffered && region.y1 - region.y0 > kFewestRows &&
        bytesFor(region, way_.convertsFirst) > most) {
        cmnRectInt first = piece, second = piece;
        if (isTurned)
            first.x1 = second.x0 = std::midpoint(piece.x0, piece.x1);
        else
            first.y1 = second.y0 = std::midpoint(piece.y0, piece.y1);
        if (!cmnRectIsEmpty(first)) {
            if (sourceRegion(second).y0 < sourceRegion(first).y0)
                std::swap(first, second);
            transfer(first, drawn);
            transfer(second, drawn);
            return;
        }
    }
    const pntLockedBitmap source =
        way_.convertsFirst
            ? convertedCopy(way_.isWeighted).getBitmap(regionToConvert(region), context, hints)
            : image.loadNative(region, layout.step);
    for (uint32_t i = 0; i < drawn.planeCount(); ++i)
        transferPlane(*source, i, piece, drawn);
}

void Drawing::transferPlane(const pntBitmap& source, uint32_t index, const cmnRectInt& piece,
                            pntBitmap& drawn) const {
    const pntPlane_t& from = source.planes[index];
    const pntPlaneFormat_t& format = source.format->planes[index];
    pntPlane_t& to = drawn.planes[index];
    to.palette = from.palette;
    to.flags |= from.flags & pntPlanePremultiplied;
    const pntPoint_t inView{source.x - layout.view.x0, source.y - layout.view.y0};
    const cmnRectInt inBitmaps = frame.inBitmaps(piece);
    if (from.isUniform()) {
        if (from.isWhite())
            to.setWhite();
        else if (from.isBlack())
            to.setBlack();
        else
            to.setSolid(from.solid, sizeof from.solid);
        ++to.writes;
    } else if (way_.isOffered && drawOnDevice(source, index, drawn)) {
        ++to.writes;
    } else if (way_.aligned) {
        way_.aligned->draw(format, from, inView, piece, to, {inBitmaps.x0, inBitmaps.y0});
    } else {
        pntResample(way_.filter, way_.mapping, format, {from, inView.x, inView.y}, to,
                    frame.bitmaps.x0, frame.bitmaps.y0, spansWithin(way_.spans, inBitmaps));
    }
}

// A device module may transform images itself.
bool Drawing::drawOnDevice(const pntBitmap& source, uint32_t index, pntBitmap& drawn) const {
    const pntPlaneFormat_t& format = source.format->planes[index];
    pntPlane_t& to = drawn.planes[index];
    const pntBitmapStatic view(source, layout.view);
    const pntPlane_t& from = view.planes[index];

    std::vector<uint32_t> ends;
    std::vector<uint16_t> runs;
    for (const pntSpan_t& span : way_.spans) {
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

    cmnMeter::charge(cmnCost::devicePixel, cmnRectArea(frame.bitmaps));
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
         {frame.bitmaps.x0, frame.bitmaps.y0, frame.bitmaps.x1, frame.bitmaps.y1},
         coverage.data()},
        {cmnRoundToInt(cmnRectWidth(layout.bounds)), cmnRoundToInt(cmnRectHeight(layout.bounds))});
}

}  // namespace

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
    if (!layout.set(image_, request_.placement, request_.isTile))
        return;
    const Frame frame(request_.part, layout.rect, request_.edges);
    if (cmnRectIsEmpty(frame.shown))
        return;
    isSpanning_ = frame.isSpanning;
    const uint32_t width = frame.width(), height = frame.height();

    pntFormat_t drawnFormat = request_.format;
    // Mixing softens their edges, which only a format with alpha can hold.
    const bool hasHoles =
        image_.hasHoles() && (!drawnFormat.hasAlpha() || layout.filter == pntFilter::Nearest);
    if (hasHoles && !drawnFormat.hasAlpha()) {
        addPlane(drawnFormat, pntPlaneAlpha | pntPlaneBlackOnes);
        drawnFormat.flags |= pntFormatHasAlpha;
    }
    targetFormat_ = drawnFormat;
    targetFormat_.id = pntFormatNone;
    targetFormat_.flags &= ~pntFormatHasAlpha;  // all pixels are written, or cleared, below
    addPlane(targetFormat_, pntPlaneBlackOnes);
    cmnMeter::charge(cmnCost::filledBytes, pntBytesOf(targetFormat_, frame.bitmaps));
    target_ = makeTarget(targetFormat_, width, height);

    pntBitmapStatic drawn(drawnFormat, width, height, target_->planes);
    coverage_.emplace(maskFormat_, width, height, &target_->planes[drawnFormat.planeCount]);

    Drawing(
        {image_, request_.placement.profile, layout, frame, drawnFormat, hasHoles, context, hints})
        .run(drawn, *coverage_);

    pixels_.emplace(request_.format, width, height, drawn.planes);
    if (const int alpha = pixels_->alphaPlaneIndex(); alpha >= 0) {
        if (hasHoles)  // the coverage has them
            pixels_->planes[alpha].setBlack();
        if (request_.edges.any())
            pixels_->premultiply();
    }
    left_ = layout.rect.x0 + frame.bitmaps.x0;
    top_ = layout.rect.y0 + frame.bitmaps.y0;
    moveTo(0, 0);
}

cmnRef<pntImageTransformed> pntImage::getTransformed(const pntImagePlacement& placement,
                                                     const pntFormat_t& format,
                                                     const cmnRectInt& rect, uint32_t hints,
                                                     pntDrawContext& context) {
    const auto image = cmnRef<pntImageTransformed>::adopt(
        new pntImageTransformed(*this, {placement, format, rect, false, {}}));
    image->render(context, hints);
    return image;
}
