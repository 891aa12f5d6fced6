#pragma once

#include <cstdint>

#include "tree/brush.h"
#include "tree/resource.h"
#include "tree/transform.h"

class xamlStParse;

enum xamlTileMode : uint32_t {
    xamlTileNone = 0,
    xamlTilePlain = 1,
    xamlTileFlipX = 2,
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

    static void ParseTileMode(xamlStParse& walker, std::u16string_view value, xamlTileMode& out);
    // Only "Absolute" passes.
    static void ParseViewUnits(xamlStParse& walker, std::u16string_view value);

    float opacity() const override { return opacity_; }
    xamlMatrix* renderTransform() const override { return transform_.get(); }
    void setRenderTransform(cmnRef<xamlMatrix> transform) { transform_ = std::move(transform); }
    const cmnRect& deviceBounds() const override { return bounds_; }
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;

    const cmnRect& viewbox() const noexcept { return viewbox_; }
    const cmnRect& viewport() const noexcept { return viewport_; }
    xamlTileMode tileMode() const noexcept { return tileMode_; }

    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) override;

  protected:
    xamlTiledBrush(xamlKind kind, Properties properties);
    xamlTiledBrush(const xamlTiledBrush& other);
    xamlTiledBrush(const xamlTiledBrush& other, xamlStClone& walker);

    cmnRef<xamlMatrix> transform_;
    cmnRect bounds_{0, 0, 0, 0};
    cmnRect viewbox_;
    cmnRect viewport_;
    float opacity_;
    xamlTileMode tileMode_;
};
