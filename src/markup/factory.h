#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "foundation/vector.h"
#include "geometry/geometry.h"
#include "markup/brushes/tiled.h"
#include "markup/elements/glyphs.h"

class opcPart;
class xamlAnchor;
class xamlCanvas;
class xamlDictionaryPart;
class xamlFixedPage;
class xamlImageBrush;
class xamlPath;
class xamlResourceDictionary;
class xamlSolidColorBrush;
class xamlVisualBrush;
class xmlReader;
class xpsFont;
class xpsImage;
class xpsProfile;
struct xamlColor_t;

// Reads page markup into trees, and makes single nodes for everything else that changes pages.
//
// The factory has no state: an object of it only says where its operations come from. What they
// make is never null; they throw what the nodes' constructors throw.
class xamlFactory {
  public:
    // How deep a page may be. Beyond it the parse fails with an event, so that the passes over
    // trees, which are recursive, have room on the stack. How much it may hold is its allowance's
    // matter.
    static constexpr uint32_t maxDepth = 1000;     // elements inside each other, counted into
                                                   // the visuals of brushes
    static constexpr uint32_t maxBrushDepth = 64;  // visual brushes inside each other

    // The page that the reader's document holds; with headerOnly just its FixedPage element's
    // attributes. Null after an event. The parts that the page refers to must be known.
    static cmnRef<xamlFixedPage> parseFixedPage(xmlReader& reader, opcPart& page, bool headerOnly);
    static cmnRef<xamlResourceDictionary> parseResourceDictionary(xmlReader& reader,
                                                                  xamlDictionaryPart& part);

    // Containers.
    static cmnRef<xamlFixedPage> makeFixedPage(float width, float height);
    static cmnRef<xamlCanvas> makeCanvas(const cmnMatrix& transform = {},
                                         const cmnRect* clip = nullptr, float opacity = 1);
    static cmnRef<xamlAnchor> makeAnchor(std::span<xamlElement* const> members);
    static cmnRef<xamlResourceDictionary> makeResourceDictionary(
        xamlDictionaryPart* part = nullptr);
    static cmnRef<xamlMatrix> makeMatrix(const cmnMatrix& matrix) {
        return cmnMake<xamlMatrix>(matrix);
    }

    // Geometries.
    static cmnRef<xamlGeometry> makeGeometry() { return cmnMake<xamlGeometry>(); }
    static cmnRef<xamlGeometry> makeGeometryFromPoints(xamlShape shape, xamlFillRule fillRule) {
        return cmnMake<xamlGeometry>(std::move(shape), fillRule);
    }
    static cmnRef<xamlGeometry> makeGeometryFromRects(std::span<const cmnRect> rects,
                                                      xamlFillRule fillRule) {
        return cmnMake<xamlGeometry>(rects, fillRule);
    }
    static cmnRef<xamlGeometry> makeGeometryFromRect(const cmnRect& rect) {
        return cmnMake<xamlGeometry>(rect);
    }

    // Brushes.
    static cmnRef<xamlSolidColorBrush> makeSolidColorBrush(const xamlColor_t& color,
                                                           float opacity = 1);
    static cmnRef<xamlImageBrush> makeImageBrush(const cmnRect& viewbox, const cmnRect& viewport,
                                                 xpsImage& image, xpsProfile* profile,
                                                 xamlTileMode tileMode,
                                                 const cmnMatrix& transform = {},
                                                 float opacity = 1);
    // Without a visual, which is set later. With a key it is a resource.
    static cmnRef<xamlVisualBrush> makeVisualBrush(const cmnRect& viewbox, const cmnRect& viewport,
                                                   xamlTileMode tileMode,
                                                   const cmnMatrix& transform = {},
                                                   float opacity = 1, std::u16string_view key = {});

    // Paths. Brushes, colours and masks may be null.
    static cmnRef<xamlPath> makePathWithBrushes(cmnRef<xamlGeometry> data, cmnRef<xamlBrush> fill,
                                                cmnRef<xamlBrush> stroke, float thickness,
                                                float opacity = 1, const cmnMatrix& transform = {});
    static cmnRef<xamlPath> makeRectPathWithBrushes(const cmnRect& rect, cmnRef<xamlBrush> fill,
                                                    cmnRef<xamlBrush> stroke, float thickness,
                                                    float opacity = 1,
                                                    const cmnMatrix& transform = {});
    static cmnRef<xamlPath> makePathWithColors(cmnRef<xamlGeometry> data, const xamlColor_t* fill,
                                               const xamlColor_t* stroke, float thickness,
                                               float opacity = 1, const cmnMatrix& transform = {},
                                               float dashOffset = 0,
                                               std::span<const float> dashes = {});
    static cmnRef<xamlPath> makeRectPathWithColors(const cmnRect& rect, const xamlColor_t* fill,
                                                   const xamlColor_t* stroke, float thickness,
                                                   float opacity = 1,
                                                   const cmnMatrix& transform = {},
                                                   float dashOffset = 0,
                                                   std::span<const float> dashes = {});
    static cmnRef<xamlPath> makeMaskedPath(cmnRef<xamlGeometry> data, cmnRef<xamlBrush> fill,
                                           cmnRef<xamlGeometry> clip, cmnRef<xamlBrush> mask,
                                           float opacity, cmnRef<xamlMatrix> transform);
    // With the model's opacity and pen, and copies of the rest; null data gives an empty geometry.
    static cmnRef<xamlPath> makePathLike(const xamlPath& model, const xamlGeometry* data,
                                         const xamlBrush* fill, const xamlBrush* stroke);
    // With the model's opacity, and its geometry or an empty one; without brushes.
    static cmnRef<xamlPath> makePathFromPath(const xamlPath& model, bool keepGeometry);

    // Text.
    static cmnRef<xamlGlyphs> makeGlyphs(const xamlGlyphsRun& run, cmnRef<xamlBrush> fill,
                                         float opacity = 1, const cmnMatrix& transform = {});
    static cmnRef<xamlGlyphs> makeGlyphsWithColor(const xamlGlyphsRun& run,
                                                  const xamlColor_t& color, float opacity = 1,
                                                  const cmnMatrix& transform = {});
    // Outlined. Bold simulation is left out, since the pen widens the glyphs already.
    static cmnRef<xamlGlyphs> makeGlyphsStroked(xamlGlyphsRun run, const xamlColor_t& color,
                                                float thickness, float opacity = 1,
                                                const cmnMatrix& transform = {});
};
