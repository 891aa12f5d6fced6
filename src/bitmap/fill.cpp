#include "bitmap/fill.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "bitmap/band.h"
#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "bitmap/kernels/arithmetic.h"
#include "bitmap/kernels/composite_weights.h"
#include "bitmap/matching_alpha.h"
#include "bitmap/paint_cost.h"
#include "device/imo.h"
#include "foundation/failure.h"
#include "foundation/meter.h"

// Drawing a texture through a coverage mask: replacing the covered pixels, or compositing over them
// (source-over, premultiplied).
//
// With M the largest sample and R the rounded product, a pixel's weight is w = R(m o) for the
// opacity-mask sample m and the opacity o. Colour c becomes R(c' w) + R(c (M - t)), alpha A becomes
// t + R(A (M - t)), where c' is the texture's colour and t = R(a w) its weighted alpha. That rule
// is the same however the mask lies and whether it covers all or part of an area: a page must not
// change with the height and the place of its bands. Three-sample planes go through the fast pixel
// kernels, other ones through the plain loops here.

namespace {

// A plane as compositing reads it: rows from the area's first pixel on, or one value for all.
template <class Sample>
struct Source {
    pntRows_t<const Sample> rows;
    const Sample* value = nullptr;

    bool isThere() const { return rows.data || value; }
    const Sample* at(int64_t row, int64_t sample) const {
        return rows.data ? rowOf(rows, row) + sample : value;
    }
};

template <class Sample>
struct Layer {
    uint32_t width = 0;
    uint32_t height = 0;
    pntRows_t<const uint8_t> coverage;  // absent: all
    pntPoint_t coverageOrigin{};
    Source<Sample> colour;
    Source<Sample> alpha;        // absent: opaque
    Source<Sample> opacityMask;  // absent: opaque
    pntRows_t<Sample> dst;
    pntRows_t<Sample> dstAlpha;  // absent: opaque, and stays so
    float opacity = 1;
    bool premultiplied = false;

    static constexpr uint32_t kLargest = Sample(~Sample(0));
    uint32_t scaledOpacity() const {
        return static_cast<uint32_t>(opacity * static_cast<float>(kLargest) + 0.5f);
    }

    // Calls draw(x, y) for each covered pixel.
    template <class Draw>
    void eachPixel(const Draw& draw) const {
        for (int64_t y = 0; y < height; ++y) {
            const uint8_t* bits = rowOf(coverage, coverageOrigin.y + y);
            for (int64_t x = 0; x < width; ++x) {
                const int64_t bit = coverageOrigin.x + x;
                if (!bits || (bits[bit >> 3] >> (7 - (bit & 7)) & 1))
                    draw(x, y);
            }
        }
    }
};

constexpr uint32_t product(uint8_t, uint32_t a, uint32_t b) {
    return div255(a * b);
}
constexpr uint32_t product(uint16_t, uint32_t a, uint32_t b) {
    return div65535(a * b);
}

// Colour planes of three samples, those of 16 bits with their zero level at 4096.
template <class Sample>
void compositeThree(const Layer<Sample>& layer) {
    CompositeJob<Sample> job;
    job.width = layer.width;
    job.height = layer.height;
    job.setCoverage(layer.coverage, layer.coverageOrigin);
    if (layer.colour.rows.data)
        job.src = layer.colour.rows;
    else
        std::copy_n(layer.colour.value, 3, job.colour);
    job.alpha = layer.alpha.rows;
    job.uniformAlpha = layer.alpha.value ? *layer.alpha.value : Sample(~Sample(0));
    job.mask = layer.opacityMask.rows;
    job.dst = layer.dst;
    job.dstAlpha = layer.dstAlpha;
    job.opacity = static_cast<Sample>(layer.scaledOpacity());
    const bool unweighted = job.opacity == layer.kLargest && !job.mask.data;
    job.weighing = !layer.premultiplied ? Weighing::straightMaskFirst
                   : unweighted         ? Weighing::raw
                                        : Weighing::premultiplied;
    composite(job);
}

// Colour planes with any other number of samples; 0 is their zero level.
template <class Sample>
void compositeAny(const Layer<Sample>& layer, uint32_t channels) {
    constexpr uint32_t kLargest = Layer<Sample>::kLargest;
    const auto times = [](uint32_t a, uint32_t b) { return product(Sample{}, a, b); };
    const uint32_t opacity = layer.scaledOpacity();
    layer.eachPixel([&](int64_t x, int64_t y) {
        const uint32_t mask = layer.opacityMask.isThere() ? *layer.opacityMask.at(y, x) : kLargest;
        const uint32_t alpha = layer.alpha.isThere() ? *layer.alpha.at(y, x) : kLargest;
        const uint32_t weight = times(mask, opacity);
        const uint32_t effective = times(alpha, weight);
        if (effective == 0)
            return;
        const uint32_t factor = layer.premultiplied ? weight : effective;
        uint32_t rest = kLargest - effective;
        if (layer.dstAlpha.data) {
            Sample& old = rowOf(layer.dstAlpha, y)[x];
            const uint32_t kept = old ? rest : 0;
            old = static_cast<Sample>(effective + times(old, rest));
            rest = kept;
        }
        const Sample* from = layer.colour.at(y, x * channels);
        Sample* to = rowOf(layer.dst, y) + x * channels;
        for (uint32_t c = 0; c < channels; ++c) {
            to[c] = static_cast<Sample>(
                std::min(times(from[c], factor) + times(to[c], rest), kLargest));
        }
    });
}

// Planes that hold nothing but alpha: `colour` is the alpha that is laid over `dst`.
template <class Sample>
void compositeAlpha(const Layer<Sample>& layer) {
    constexpr uint32_t kLargest = Layer<Sample>::kLargest;
    const auto times = [](uint32_t a, uint32_t b) { return product(Sample{}, a, b); };
    const uint32_t opacity = layer.scaledOpacity();
    const bool solid = !layer.colour.rows.data;
    const uint32_t weighted =
        solid
            ? static_cast<uint32_t>(static_cast<float>(*layer.colour.value) * layer.opacity + 0.5f)
            : 0;
    layer.eachPixel([&](int64_t x, int64_t y) {
        const bool masked = layer.opacityMask.isThere();
        const uint32_t mask = masked ? *layer.opacityMask.at(y, x) : kLargest;
        uint32_t value;
        if (solid)
            value = times(mask, weighted);
        else if (sizeof(Sample) == 1 && masked)
            value = div65025(*layer.colour.at(y, x) * mask * opacity);
        else
            value = times(times(*layer.colour.at(y, x), opacity), mask);
        Sample& old = rowOf(layer.dst, y)[x];
        old = static_cast<Sample>(times(old, kLargest - value) + value);
    });
}

constexpr bool isOpaque(float opacity) {
    return opacity >= 1.0f - 1.1920929e-7f;
}

bool isAllOnes(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    const uint32_t bytes = std::max(format.storedBits() / 8, 1u);
    return plane.isSolid() &&
           std::all_of(plane.solid, plane.solid + bytes, [](uint8_t byte) { return byte == 0xFF; });
}

bool isOpaque(const pntBitmap& texture) {
    const int alpha = texture.alphaPlaneIndex();
    return alpha < 0 || texture.planes[alpha].isBlack() ||
           isAllOnes(texture.planes[alpha], texture.format->planes[alpha]);
}

pntPoint_t offset(const cmnRectInt& rect, const pntBitmap& bitmap) {
    return {rect.x0 - bitmap.x, rect.y0 - bitmap.y};
}

// A mask of runs as one of bits, unless it may stay so; any other as it is.
class MaskOfBits {
  public:
    explicit MaskOfBits(const pntBitmap& mask, bool keepRuns = false) : mask_(mask) {
        if (!keepRuns && mask.planes[0].flags & pntPlaneRuns) {
            cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(mask.rect()));
            bits_ = std::make_unique<pntBitmapFeral>(*mask.format, mask.rect());
            bits_->alloc();
            bits_->copyRect(mask, mask.rect(), mask.rect(), pntRopCopy);
        }
    }
    const pntBitmap& get() const { return bits_ ? *bits_ : mask_; }

  private:
    const pntBitmap& mask_;
    std::unique_ptr<pntBitmapFeral> bits_;
};

bool hasOwnResolution(const pntPlaneFormat_t& plane, const pntFormat_t& format) {
    return (plane.xRes && plane.xRes != format.xRes) || (plane.yRes && plane.yRes != format.yRes);
}

// Whether compositing finds a whole sample for each device pixel in the planes.
bool holdsMixtures(const pntFormat_t& format) {
    return std::all_of(format.planes, format.planes + format.planeCount, [&](const auto& plane) {
        return plane.flags & pntPlaneTag || (!plane.isPacked() && !hasOwnResolution(plane, format));
    });
}

// A mask of bits within a rectangle, for planes that have a resolution of their own. Each of their
// pixels takes the bit of one device pixel, the same whatever the rectangle: shapes that share an
// edge leave no hole between them.
class ScaledMask {
  public:
    ScaledMask(const pntBitmap& target, const pntBitmap& mask, const cmnRectInt& rect)
        : target_(target), mask_(mask), rect_(rect) {}

    // For the rectangle in a plane's pixels, where that is not empty. Valid until the next call.
    pntCover_t coverFor(uint32_t index) {
        const pntPlaneFormat_t& plane = target_.format->planes[index];
        const cmnRectInt area = target_.toPlane(
            index, cmnRectIntersectTo(cmnRectIntersectTo(rect_, mask_.rect()), target_.rect()));
        if (!made_ || made_->xRes != plane.xRes || made_->yRes != plane.yRes)
            make(plane, area);
        made_ = &plane;
        const cmnRectInt whole = target_.toPlane(index, rect_);
        return {&bits_->planes[0], whole.x0 - area.x0, whole.y0 - area.y0};
    }

  private:
    // The last device pixel that begins before the middle of a plane's pixel. pntBitmap::toPlane()
    // counts the plane's pixel to a rectangle exactly when that holds this one.
    static int64_t devicePixel(int64_t pixel, int64_t planeRes, int64_t deviceRes) {
        return planeRes ? ((2 * pixel + 1) * deviceRes - 1) / (2 * planeRes) : pixel;
    }

    void make(const pntPlaneFormat_t& plane, const cmnRectInt& area) {
        bits_ = std::make_unique<pntBitmapFeral>(
            *mask_.format, cmnRectInt{0, 0, area.x1 - area.x0, area.y1 - area.y0});
        bits_->alloc();
        const pntPlane_t& from = mask_.planes[0];
        pntPlane_t& to = bits_->planes[0];
        if (from.isBlack() || cmnRectIsEmpty(area)) {
            to.setBlack();
            return;
        }
        bits_->beginWrite();
        cmnMeter::charge(cmnRectArea(area));  // each pixel is looked up
        std::vector<int64_t> columns;
        for (int32_t x = area.x0; x < area.x1; ++x)
            columns.push_back(devicePixel(x, plane.xRes, target_.format->xRes) + target_.x -
                              mask_.x);
        for (int32_t y = 0; y < to.height; ++y) {
            const int64_t row =
                devicePixel(area.y0 + y, plane.yRes, target_.format->yRes) + target_.y - mask_.y;
            const uint8_t* source = from.data + row * static_cast<int64_t>(from.stride);
            uint8_t* bits = to.data + y * static_cast<int64_t>(to.stride);
            for (size_t x = 0; x < columns.size(); ++x) {
                if (source[columns[x] >> 3] & 128 >> (columns[x] & 7))
                    bits[x >> 3] = static_cast<uint8_t>(bits[x >> 3] | 128 >> (x & 7));
            }
        }
    }

    const pntBitmap& target_;
    const pntBitmap& mask_;
    const cmnRectInt rect_;
    std::unique_ptr<pntBitmapFeral> bits_;
    const pntPlaneFormat_t* made_ = nullptr;  // has the resolution of the bits
};

// One call of fillTexture, cut to the area that all bitmaps cover.
struct Fill {
    pntBitmap& target;
    const pntBitmap& mask;
    const pntBitmap& texture;
    const pntMatchingAlpha* opacityMask;  // absent: opaque
    pntPoint_t opacityOrigin;             // its pixel on the area's corner
    cmnRectInt area;                      // device pixels
    pntPoint_t moved;                     // from the wanted rectangle's corner to the area's
    float opacity;

    template <class Sample>
    Source<Sample> source(const pntPlane_t& plane, const pntPlaneFormat_t& format, pntPoint_t from,
                          uint32_t samples) const {
        if (plane.isEndless())
            return {{}, reinterpret_cast<const Sample*>(plane.pixelSource(format))};
        const pntRows_t<const Sample> rows{reinterpret_cast<const Sample*>(plane.data),
                                           static_cast<int64_t>(plane.stride)};
        return {movedBy(rows, int64_t{from.x} * samples, from.y), nullptr};
    }

    template <class Sample>
    pntRows_t<Sample> destination(uint32_t index, uint32_t samples) const {
        pntPlane_t& plane = target.planes[index];
        plane.settle(target.format->planes[index]);
        ++plane.writes;
        const pntPoint_t at = offset(area, target);
        const pntRows_t<Sample> rows{reinterpret_cast<Sample*>(plane.data),
                                     static_cast<int64_t>(plane.stride)};
        return movedBy(rows, int64_t{at.x} * samples, at.y);
    }

    template <class Sample>
    void composite(uint32_t index, bool premultiplied, bool keepsAlpha) const {
        const pntFormat_t& format = *target.format;
        const pntPlaneFormat_t& planeFormat = format.planes[index];
        const uint32_t channels = planeFormat.storedBits() / (8 * sizeof(Sample));
        const int alpha = texture.alphaPlaneIndex();
        Layer<Sample> layer;
        layer.width = static_cast<uint32_t>(area.x1 - area.x0);
        layer.height = static_cast<uint32_t>(area.y1 - area.y0);
        if (!mask.planes[0].isBlack()) {
            layer.coverage = {mask.planes[0].data, static_cast<int64_t>(mask.planes[0].stride)};
            layer.coverageOrigin = offset(area, mask);
        }
        layer.opacity = opacity;
        layer.premultiplied = premultiplied;
        layer.colour = source<Sample>(texture.planes[index], planeFormat, moved, channels);
        if (opacityMask) {
            layer.opacityMask =
                source<Sample>(opacityMask->plane(), opacityMask->format(), opacityOrigin, 1);
        }
        if (alpha >= 0 && static_cast<uint32_t>(alpha) != index)
            layer.alpha = source<Sample>(texture.planes[alpha], format.planes[alpha], moved, 1);
        if (!layer.colour.isThere())
            return;
        layer.dst = destination<Sample>(index, channels);
        if (keepsAlpha && !target.planes[alpha].isBlack())
            layer.dstAlpha = destination<Sample>(static_cast<uint32_t>(alpha), 1);

        const bool biased = (planeFormat.flags & pntPlaneScrgb) != 0;
        if (planeFormat.flags & pntPlaneAlpha)
            compositeAlpha(layer);
        else if (channels == 3 && (sizeof(Sample) == 1 || biased))
            compositeThree(layer);
        else
            compositeAny(layer, channels);
    }

    void plane(uint32_t index, bool premultiplied, bool keepsAlpha) const {
        const pntPlaneFormat_t& format = target.format->planes[index];
        if (pntSampleBits(format) == 16) {
            composite<uint16_t>(index, premultiplied, keepsAlpha);
        } else {
            composite<uint8_t>(index, premultiplied, keepsAlpha);
        }
    }
};

}  // namespace

// ------------------------------------------------------------------------------------ replacing

void pntBitmap::stencilAny(const pntBitmap& givenMask, const pntBitmap& texture,
                           const cmnRectInt& r) {
    if (givenMask.planes[0].isWhite())
        return;
    bool inRuns = true;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        const pntPlaneFormat_t& own = format->planes[i];
        inRuns = inRuns && texture.planes[i].fillsRuns(own) && !hasOwnResolution(own, *format);
    }
    const MaskOfBits bits(givenMask, inRuns);
    const pntBitmap& mask = bits.get();
    const pntPoint_t at = offset(r, mask);
    const pntPaintCost cost(mask, r);

    ScaledMask scaled(*this, mask, r);
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        const pntPlane_t& source = texture.planes[i];
        const pntPlaneFormat_t& planeFormat = format->planes[i];
        const cmnRectInt area = toPlane(i, r);
        if (source.isEmpty() || planes[i].flags & pntPlaneAbsent || cmnRectIsEmpty(area))
            continue;
        pntCover_t cover{&mask.planes[0], at.x, at.y};
        pntPoint_t phase{texture.x, texture.y};
        if (hasOwnResolution(planeFormat, *format)) {
            cover = scaled.coverFor(i);
            // A pattern counts the plane's pixels from where it begins.
            const cmnRectInt pattern = toPlane(i, {r.x0 - texture.x, r.y0 - texture.y, r.x1, r.y1});
            phase = {area.x0 - pattern.x0, area.y0 - pattern.y0};
        }
        if (source.isEndless()) {
            cmnMeter::charge(cost.ofFilling(planeFormat));
            planes[i].fillSolid(planeFormat, source, area, phase, cover);
        } else {
            cmnMeter::charge(cost.ofCopying(planeFormat));
            planes[i].copy(planeFormat, source, area, cover);
        }
        planes[i].flags |= source.flags & pntPlanePremultiplied;
    }
}

// ---------------------------------------------------------------------------------- compositing

void pntBitmap::fillTexture(const pntBitmap& givenMask, const pntBitmap& texture,
                            const cmnRectInt& r, float opacity, const pntBitmap* opacityMask) {
    if (opacityMask) {
        const pntPlane_t& plane = opacityMask->planes[0];
        if (plane.isWhite())
            return;
        if (plane.isBlack())
            opacityMask = nullptr;
    }
    if (!(opacity > 0) || givenMask.planes[0].isWhite())
        return;
    opacity = std::min(opacity, 1.0f);
    const bool onlyAlpha = (format->planes[0].flags & pntPlaneAlpha) != 0;
    if (isOpaque(opacity) && !opacityMask && isOpaque(texture)) {
        stencilAny(givenMask, texture, r);
        return;
    }

    cmnRectInt area = cmnRectIntersectTo(cmnRectIntersectTo(r, rect()), givenMask.rect());
    if (opacityMask)
        area = opacityMask->contentBounds(area);
    const bool pixels = std::any_of(texture.planes, texture.planes + format->planeCount,
                                    [](const pntPlane_t& p) { return p.data && !p.isEndless(); });
    if (pixels) {
        area.x1 = cmnSaturate<int32_t>(std::min<int64_t>(area.x1, int64_t{r.x0} + texture.width));
        area.y1 = cmnSaturate<int32_t>(std::min<int64_t>(area.y1, int64_t{r.y0} + texture.height));
    }
    if (cmnRectIsEmpty(area))
        return;
    if (!holdsMixtures(*format)) {
        cmnErrorLog::Add(cmnAboutImages, cmnNotSupported, cmnRecordAndThrow,
                         "pntBitmap::fillTexture",
                         "Planes of format %u can't be drawn with an opacity", format->id);
    }
    std::optional<pntMatchingAlpha> weights;
    if (opacityMask) {
        weights.emplace(opacityMask->planes[0], opacityMask->format->planes[0],
                        pntSampleBits(format->planes[0]));
        if (weights->plane().isUniform()) {
            opacity *= static_cast<float>(weights->value()) /
                       (pntSampleBits(format->planes[0]) == 16 ? 65535.0f : 255.0f);
            weights.reset();
        }
    }
    const MaskOfBits bits(givenMask);
    const pntPaintCost cost(bits.get(), area);
    for (uint32_t i = 0; i < format->planeCount; ++i)
        cmnMeter::charge(cost.ofMixing(format->planes[i], weights.has_value()));
    const Fill fill{*this,
                    bits.get(),
                    texture,
                    weights ? &*weights : nullptr,
                    opacityMask ? offset(area, *opacityMask) : pntPoint_t{},
                    area,
                    {area.x0 - r.x0, area.y0 - r.y0},
                    opacity};

    const int alpha = alphaPlaneIndex(), tag = tagPlaneIndex();
    const bool premultiplied = (texture.planes[0].flags & pntPlanePremultiplied) != 0;
    // The tag first, since compositing colour changes nothing that it needs.
    if (tag >= 0) {
        const auto index = static_cast<uint32_t>(tag);
        const pntPlane_t& source = texture.planes[tag];
        if (format->planes[tag].storedBits() == 24) {
            // A solid tag beside one alpha is weighted by that alpha already.
            const bool weighted = alpha >= 0 && texture.planes[alpha].isUniform();
            fill.plane(index, source.isSolid() ? weighted : premultiplied, false);
        } else {
            const pntBitmap& mask = bits.get();
            const pntPoint_t at = offset(r, mask);
            const pntCover_t cover{&mask.planes[0], at.x, at.y};
            if (source.isEndless())
                planes[tag].fillSolid(format->planes[tag], source, toPlane(index, r),
                                      {texture.x, texture.y}, cover);
            else
                planes[tag].copy(format->planes[tag], source, toPlane(index, r), cover);
        }
    }
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        if (static_cast<int>(i) == tag || (static_cast<int>(i) == alpha && !onlyAlpha))
            continue;
        fill.plane(i, premultiplied, alpha >= 0 && !onlyAlpha);
        if (alpha >= 0)
            break;
    }
    if (!onlyAlpha)
        planes[0].flags |= pntPlanePremultiplied;
}

// -------------------------------------------------------------------------------- object classes

void pntTagFillInit(uint32_t hints, const pntPlaneFormat_t& tagFormat, pntPlane_t& record,
                    const pntPlaneFormat_t* alphaFormat, const pntPlane_t* alpha) {
    // Text, graphics, image.
    const int kind = hints & IMO_HINT_TYPE_IMAGE ? 2 : hints & IMO_HINT_TYPE_TEXT ? 0 : 1;
    static const uint32_t kPatterns2[] = {0x55555555, 0xAAAAAAAA, 0xFFFFFFFF};
    static const uint32_t kPatterns4[] = {0x11111111, 0x22222222, 0x33333333};

    record = {};
    const uint32_t bits = tagFormat.storedBits();
    if (bits == 2 || bits == 4) {
        const uint32_t* pattern = &(bits == 2 ? kPatterns2 : kPatterns4)[kind];
        record.flags = pntPlaneTile | pntPlaneForeign;
        record.data = reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(pattern));
        record.stride = 4;
        record.width = static_cast<int32_t>(32 / bits);
        record.height = 1;
        record.writes = 1;
        return;
    }
    uint8_t value[3] = {};
    value[kind] = 255;
    if (alphaFormat && alpha && alpha->isUniform())
        value[kind] = static_cast<uint8_t>(pntMatchingAlpha(*alpha, *alphaFormat, 8).value());
    record.setSolid(value, sizeof value);
}
