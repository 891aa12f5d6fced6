// Strips are painted row by row, all of them at once, into a texture of some rows, which then goes
// through the coverage mask. Each strip needs one pixel value a plane for that. Where it has none,
// on devices that mix colours by patterns, each is painted as a shape of its own. Only the strips
// that lie in the rectangle get a texture: the device may be asked for each one. Clear strips are
// left out of the mask, and cost next to nothing.

#include <algorithm>
#include <cstring>

#include "device/imo.h"
#include "geometry/mask_rows.h"
#include "markup/brushes/strips.h"
#include "markup/brushes/tile_paint.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"

namespace {

// One plane of the texture. A run is painted in whole blocks, which may reach beyond it: what lies
// there is painted later.
class Layer {
  public:
    Layer(const pntPlaneFormat_t& format, const cmnRectInt& rect, int32_t rows, uint32_t firstStrip,
          size_t strips)
        : bytes_(format.storedBits() / 8), firstStrip_(firstStrip) {
        values_.reserve(strips);
        record_.width = rect.x1 - rect.x0;
        record_.height = rows;
        record_.stride = format.strideOf(static_cast<uint64_t>(record_.width));
        memory_.resize(record_.stride * static_cast<uint64_t>(rows) + sizeof(Block));
        record_.data = memory_.data();
        record_.writes = 1;
    }

    // The pixel of the next strip.
    void addValue(const uint8_t* value) {
        Block& block = values_.emplace_back();
        std::memcpy(block.bytes, value, bytes_);
        for (size_t done = bytes_; done < sizeof block; done *= 2)
            std::memcpy(block.bytes + done, block.bytes, std::min(done, sizeof block - done));
    }
    void paint(int32_t row, std::span<const xamlStripRows::Run> runs) {
        uint8_t* const start = record_.data + record_.stride * static_cast<uint64_t>(row);
        const auto lastStrip = static_cast<uint32_t>(firstStrip_ + values_.size() - 1);
        uint8_t* at = start;
        for (const xamlStripRows::Run& run : runs) {
            uint8_t* const end = start + static_cast<uint64_t>(run.end) * bytes_;
            const Block& value =
                values_[std::clamp(run.strip, firstStrip_, lastStrip) - firstStrip_];
            for (; at < end; at += sizeof value)
                std::memcpy(at, &value, sizeof value);
            at = end;
        }
    }
    const pntPlane_t& record() const { return record_; }

  private:
    struct Block {
        uint8_t bytes[48];  // whole pixels of every size
    };

    const uint32_t bytes_;
    const uint32_t firstStrip_;  // that has a value
    pntPlane_t record_;
    std::vector<uint8_t> memory_;
    std::vector<Block> values_;
};

bool isSame(const pntPlane_t& a, const pntPlane_t& b) {
    return a.flags == b.flags && a.data == b.data &&
           std::memcmp(a.solid, b.solid, sizeof a.solid) == 0;
}

// Strips are graphics, whatever they fill.
uint32_t hintsOf(xamlSolidColorBrush& color, const xamlBrushJob& job) {
    return IMO_HINT_TYPE_GRAPHICS | xamlInfoHints(color.featureBits()) |
           (job.hints & IMO_HINT_INFO_APPDATA);
}

bool isClear(const cmnRef<xamlSolidColorBrush>& color) {
    return color->color().value.alpha == 0;
}

class StripPainter {
  public:
    StripPainter(const xamlGradientStrips& strips, xamlStripRows& rows, const xamlBrushJob& job)
        : strips_(strips), rows_(rows), job_(job) {}

    void paint() {
        constexpr int32_t pixels = 1 << 17;  // of a texture
        const cmnRectInt& r = job_.rect;
        if (cmnRectIsEmpty(r))
            return;
        const int32_t rows = std::clamp(pixels / (r.x1 - r.x0), 1, r.y1 - r.y0);
        findStrips();
        cmnMeter::charge(cmnCost::color, colors_.size());
        cmnMeter::charge(cmnCost::compare, strips_.colors.size());
        cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(r));
        const bool hasPixels = makeLayers(rows);
        for (int32_t y = r.y0, end; y < r.y1; y = end) {
            end = y + std::min(rows, r.y1 - y);
            if (hasPixels)
                paintPixels({r.x0, y, r.x1, end});
            else
                paintShapes({r.x0, y, r.x1, end});
        }
    }

  private:
    void findStrips();
    // False when the strips have no pixel values.
    bool makeLayers(int32_t rows);
    bool makeWeights(int32_t rows);
    void paintPixels(const cmnRectInt& part);
    void paintShapes(const cmnRectInt& part);
    void fill(const cmnRectInt& part, const pntBitmap& coverage);
    // Calls visit(strip, pixels) for what of a row is not clear.
    template <class Visit>
    void eachPiece(const cmnRectInt& part, int32_t y, std::span<const xamlStripRows::Run> runs,
                   const Visit& visit) const;

    const xamlGradientStrips& strips_;
    xamlStripRows& rows_;
    const xamlBrushJob& job_;

    uint32_t first_ = 0;                                   // of the strips in the rectangle
    std::span<const cmnRef<xamlSolidColorBrush>> colors_;  // of those
    std::vector<cmnRef<pntTexture>> textures_;             // the same
    pntPlane_t planes_[pntPlanesMax];                      // of the texture that is painted
    std::vector<Layer> layers_;                            // those planes in which strips differ
    float opacity_ = 1;
    bool weighted_ = false;  // the last layer is the strips' alpha
    bool hasClear_ = false;  // some strips are
};

// All strips up to any one make a convex shape, so that the top and the bottom row tell.
void StripPainter::findStrips() {
    const int32_t top = job_.rect.y0, bottom = job_.rect.y1 - 1;
    first_ = rows_.beginsBetween(top, bottom) ? 0 : UINT32_MAX;
    uint32_t last = 0;
    for (const int32_t y : {top, bottom}) {
        for (const xamlStripRows::Run& run : rows_.at(y)) {
            first_ = std::min(first_, run.strip);
            last = std::max(last, run.strip);
        }
    }
    colors_ = std::span(strips_.colors).subspan(first_, last - first_ + 1);
    hasClear_ = std::any_of(colors_.begin(), colors_.end(), isClear);
}

bool StripPainter::makeLayers(int32_t rows) {
    const pntFormat_t& format = *job_.target.format;
    for (const cmnRef<xamlSolidColorBrush>& color : colors_) {
        uint32_t hints = hintsOf(*color, job_);
        textures_.push_back(color->texture(job_.walker, format, hints));
    }
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const pntPlaneFormat_t& own = format.planes[i];
        planes_[i] = textures_[0]->planes[i];
        if (std::all_of(textures_.begin(), textures_.end(), [&](const auto& texture) {
                return isSame(texture->planes[i], planes_[i]);
            }))
            continue;
        if ((own.xRes && own.xRes != format.xRes) || (own.yRes && own.yRes != format.yRes))
            return false;
        Layer& layer = layers_.emplace_back(own, job_.rect, rows, first_, colors_.size());
        for (const cmnRef<pntTexture>& texture : textures_) {
            if (!texture->planes[i].fillsRuns(own))
                return false;
            layer.addValue(texture->planes[i].pixelSource(own));
        }
        planes_[i] = layer.record();
    }
    return makeWeights(rows);
}

// Where alpha differs from strip to strip, it becomes an opacity mask. There may be one already.
bool StripPainter::makeWeights(int32_t rows) {
    const auto alphaOf = [](const auto& color) { return color->color().value.alpha; };
    const float first = alphaOf(strips_.colors[0]);
    if (std::all_of(strips_.colors.begin(), strips_.colors.end(),
                    [&](const auto& color) { return alphaOf(color) == first; })) {
        opacity_ = job_.opacity * first;
        return true;
    }
    if (job_.opacityMask)
        return false;
    const pntPlaneFormat_t& format = job_.walker.colors.alphaFormat.planes[0];
    const uint32_t largest = format.storedBits() == 16 ? 65535 : 255;
    Layer& layer = layers_.emplace_back(format, job_.rect, rows, first_, colors_.size());
    for (const cmnRef<xamlSolidColorBrush>& color : colors_) {
        const auto value =
            static_cast<uint16_t>(alphaOf(color) * static_cast<float>(largest) + 0.5f);
        layer.addValue(reinterpret_cast<const uint8_t*>(&value));
    }
    opacity_ = job_.opacity;
    weighted_ = true;
    return true;
}

template <class Visit>
void StripPainter::eachPiece(const cmnRectInt& part, int32_t y,
                             std::span<const xamlStripRows::Run> runs, const Visit& visit) const {
    int32_t from = 0;
    for (const xamlStripRows::Run& run : runs) {
        if (from < run.end && !isClear(strips_.colors[run.strip]))
            visit(run.strip, cmnRectInt{part.x0 + from, y, part.x0 + run.end, y + 1});
        from = run.end;
    }
}

void StripPainter::paintPixels(const cmnRectInt& part) {
    std::vector<cmnRectInt> seen;  // unless that is all
    for (int32_t y = part.y0; y < part.y1; ++y) {
        const std::span<const xamlStripRows::Run> runs = rows_.at(y);
        cmnMeter::charge(cmnCost::crossing, runs.size() + 4);
        if (hasClear_) {
            eachPiece(part, y, runs, [&](uint32_t, const cmnRectInt& piece) {
                if (!seen.empty() && seen.back().y0 == y && seen.back().x1 == piece.x0)
                    seen.back().x1 = piece.x1;
                else
                    seen.push_back(piece);
            });
        }
        for (Layer& layer : layers_) {
            cmnMeter::charge(cmnCost::filledBytes, layer.record().stride);
            layer.paint(y - part.y0, runs);
        }
    }
    if (!hasClear_)
        return fill(part, job_.coverage);
    if (seen.empty())
        return;
    pntBitmapFeral mask(*job_.walker.maskFormat, xamlAlignLeft(part, job_.target));
    xamlMaskOfParts(seen, mask);
    mask.copyRect(job_.coverage, part, part, pntRopAnd);
    fill(part, mask);
}

void StripPainter::fill(const cmnRectInt& part, const pntBitmap& coverage) {
    pntBitmapStatic texture(*job_.target.format, part, planes_);
    // Patterns of the device keep their place on the side.
    texture.x = part.x0 - job_.target.x + job_.walker.originX;
    texture.y = part.y0 - job_.target.y + job_.walker.originY;
    if (weighted_) {
        const pntBitmapStatic weights(job_.walker.colors.alphaFormat, part,
                                      &layers_.back().record());
        job_.target.fillTexture(coverage, texture, part, opacity_, &weights);
    } else {
        job_.target.fillTexture(coverage, texture, part, opacity_, job_.opacityMask);
    }
}

void StripPainter::paintShapes(const cmnRectInt& part) {
    struct Piece {
        uint32_t strip;
        cmnRectInt rect;
    };
    std::vector<Piece> pieces;
    for (int32_t y = part.y0; y < part.y1; ++y) {
        const std::span<const xamlStripRows::Run> runs = rows_.at(y);
        cmnMeter::charge(cmnCost::color, runs.size());
        eachPiece(part, y, runs, [&](uint32_t strip, const cmnRectInt& rect) {
            pieces.push_back({strip, rect});
        });
    }
    std::stable_sort(pieces.begin(), pieces.end(),
                     [](const Piece& a, const Piece& b) { return a.strip < b.strip; });
    for (auto at = pieces.begin(); at != pieces.end();) {
        const auto end = std::find_if(at, pieces.end(),
                                      [&](const Piece& piece) { return piece.strip != at->strip; });
        cmnRectInt bounds = at->rect;
        for (auto piece = at; piece != end; ++piece)
            bounds = cmnRectUnion(bounds, piece->rect);
        cmnMeter::charge(cmnCost::element);
        cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(bounds));
        pntBitmapFeral mask(*job_.walker.maskFormat, xamlAlignLeft(bounds, job_.target));
        mask.alloc();
        mask.beginWrite();
        MaskRows bits(mask);
        xamlSolidColorBrush& color = *strips_.colors[at->strip];
        for (; at != end; ++at)
            bits.setRow(at->rect.y0, at->rect.x0, at->rect.x1);
        mask.copyRect(job_.coverage, bounds, bounds, pntRopAnd);
        uint32_t hints = hintsOf(color, job_);
        color.draw(bounds, job_.walker, &mask, job_.opacityMask, job_.opacity, job_.target, hints);
    }
}

}  // namespace

uint32_t xamlGradientStrips::at(double t) const {
    return static_cast<uint32_t>(std::upper_bound(ends.begin(), ends.end(), t) - ends.begin());
}

void xamlPaintStrips(const xamlGradientStrips& strips, xamlStripRows& rows,
                     const xamlBrushJob& job) {
    StripPainter(strips, rows, job).paint();
}

void xamlPaintStrip(xamlSolidColorBrush& color, const xamlBrushJob& job) {
    uint32_t hints = hintsOf(color, job);
    color.draw(job.rect, job.walker, &job.coverage, job.opacityMask, job.opacity, job.target,
               hints);
}
