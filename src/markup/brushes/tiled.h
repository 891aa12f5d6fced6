#pragma once

#include <cstdint>
#include <memory>

#include "tree/brush.h"
#include "tree/resource.h"
#include "tree/transform.h"

class pntColorMgr;
class xamlStParse;
class xamlTile;
class xamlTiler;
struct pntFormat_t;
struct xamlBrushJob;

enum xamlTileMode : uint32_t {
    xamlTileNone = 0,
    xamlTilePlain = 1,
    xamlTileFlipX = 2,  // every other tile is mirrored
    xamlTileFlipY = 3,
    xamlTileFlipXY = 4,
};

// Base of the image and the visual brush: content out of a viewbox fills a viewport, which may be
// repeated in all directions.
class xamlTiledBrush : public xamlBrush {
  public:
    struct Properties {
        float opacity = 1;
        cmnRef<xamlMatrix> transform;
        cmnRect viewbox;
        cmnRect viewport;
        xamlTileMode tileMode = xamlTileNone;
    };

    // Both record an event for a value that they don't know, and let the parse go on without it.
    static void ParseTileMode(xamlStParse& walker, std::u16string_view value, xamlTileMode& out);
    // Only "Absolute" is known.
    static void ParseViewUnits(xamlStParse& walker, std::u16string_view value);

    float opacity() const override { return opacity_; }
    xamlMatrix* renderTransform() const override { return transform_.get(); }
    void setRenderTransform(cmnRef<xamlMatrix> transform) { transform_ = std::move(transform); }
    const cmnRect& deviceBounds() const override { return bounds_; }
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    void applyTransform(const cmnMatrix& matrix) override;

    const cmnRect& viewbox() const noexcept { return viewbox_; }
    const cmnRect& viewport() const noexcept { return viewport_; }
    xamlTileMode tileMode() const noexcept { return tileMode_; }
    // From the viewport to wherever the matrix leads.
    cmnMatrix transformUnder(const cmnMatrix& matrix) const {
        return xamlTransformUnder(transform_.get(), matrix);
    }
    // Viewbox and viewport have an area.
    bool hasArea() const { return !cmnRectIsEmpty(viewbox_) && !cmnRectIsEmpty(viewport_); }

    // Whether tiles are too small to be seen under a matrix: less than a pixel across, or one edge
    // or diagonal (with allEdges: both edges or both diagonals) shorter than the threshold of its
    // direction.
    bool isTinyTile(const cmnMatrix& matrix, cmnVec2 thresholds, bool allEdges) const;

    void rescope(xamlStClone& walker) override;
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) override;

    // The format in which content is rendered that goes into a bitmap of another one.
    static const pntFormat_t& _renderFormat(const pntFormat_t& target, const pntColorMgr& colors,
                                            bool tagged);

  protected:
    xamlTiledBrush(xamlKind kind, Properties properties);
    xamlTiledBrush(const xamlTiledBrush& other);
    xamlTiledBrush(const xamlTiledBrush& other, xamlStClone& walker);
    ~xamlTiledBrush() override;

    void writeTileAttributes(xamlStWrite& walker, xmlAttributes& attributes) const;

    // Drawing, see tile_paint.h.

    xamlTiler tiler() const;
    // Paints all tiles that lie in the job's rectangle, in a format from the one above. They are
    // not huge. With `whole` they are rendered once, else only what is seen of each.
    void drawTiles(const xamlBrushJob& job, const xamlTiler& tiler, const pntFormat_t& format,
                   bool whole);
    // The tile that is kept from band to band under a number below keptTiles; a new one when that
    // has another format or part.
    static constexpr uint32_t keptTiles = 16;
    xamlTile& keptTile(uint32_t number, const pntFormat_t& format, const cmnRectInt& part,
                       xamlStDraw& walker);
    // Draws a part of one tile into two transparent bitmaps that begin at the part's corner. It is
    // counted from the corner of the box around the tile. An upright tile fills a `block` of whole
    // pixels there, in which each row and column of its content shows that is a pixel wide.
    virtual void renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt* block,
                            const cmnRectInt& part, pntBitmap& pixels, pntBitmap& coverage) = 0;

    cmnRef<xamlMatrix> transform_;
    cmnRect bounds_{0, 0, 0, 0};
    cmnRect viewbox_;
    cmnRect viewport_;
    float opacity_;
    xamlTileMode tileMode_;

  private:
    std::unique_ptr<xamlTile> tiles_[keptTiles];
};
