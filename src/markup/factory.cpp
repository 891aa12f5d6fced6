/*
 * Makes nodes from plain values, mostly by filling a property record and handing it to the node's
 * constructor. The variants for colours and rectangles first turn these into brushes and
 * geometries and then call the general function, so that pens are set up in one place. Functions
 * that take references move them into the new node, while those that take a model or plain
 * pointers copy.
 */
#include "markup/factory.h"

#include "markup/brushes/image.h"
#include "markup/brushes/solid.h"
#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/opacity_anchor.h"
#include "markup/path/path.h"

namespace {

// The identity needs no node.
cmnRef<xamlMatrix> transformNode(const cmnMatrix& matrix) {
    // Null makes xamlVisualOf write no RenderTransform at all.
    return matrix.identity ? nullptr : cmnMake<xamlMatrix>(matrix);
}

// Clip, mask and key keep their defaults; callers that want a clip set it afterwards.
xamlVisualProperties visual(float opacity, const cmnMatrix& transform) {
    xamlVisualProperties properties;
    properties.opacity = opacity;
    properties.renderTransform = transformNode(transform);
    return properties;
}

xamlTiledBrush::Properties tiled(const cmnRect& viewbox, const cmnRect& viewport,
                                 xamlTileMode tileMode, const cmnMatrix& transform, float opacity) {
    // The values follow the order of the record's members. Viewbox and viewport have the same
    // type, so the compiler wouldn't notice if they were swapped.
    return {opacity, transformNode(transform), viewbox, viewport, tileMode};
}

// Null stands for "no fill" or "no stroke" and gives a null brush, which the path functions
// accept.
cmnRef<xamlBrush> brushOf(const xamlColor_t* color) {
    return color ? cmnMake<xamlSolidColorBrush>(*color) : nullptr;
}

}  // namespace

cmnRef<xamlFixedPage> xamlFactory::makeFixedPage(float width, float height) {
    return cmnMake<xamlFixedPage>(width, height);
}

cmnRef<xamlCanvas> xamlFactory::makeCanvas(const cmnMatrix& transform, const cmnRect* clip,
                                           float opacity) {
    xamlVisualProperties properties = visual(opacity, transform);
    // Without a rectangle the clip stays null, which leaves the canvas unclipped; an empty
    // rectangle would still become a clip geometry.
    if (clip)
        properties.clip = makeGeometryFromRect(*clip);
    return cmnMake<xamlCanvas>(std::move(properties));
}

cmnRef<xamlAnchor> xamlFactory::makeAnchor(std::span<xamlElement* const> members) {
    return cmnMake<xamlAnchor>(members);
}

cmnRef<xamlResourceDictionary> xamlFactory::makeResourceDictionary(xamlDictionaryPart* part) {
    return cmnMake<xamlResourceDictionary>(part);
}

cmnRef<xamlSolidColorBrush> xamlFactory::makeSolidColorBrush(const xamlColor_t& color,
                                                             float opacity) {
    return cmnMake<xamlSolidColorBrush>(color, opacity);
}

cmnRef<xamlImageBrush> xamlFactory::makeImageBrush(const cmnRect& viewbox, const cmnRect& viewport,
                                                   xpsImage& image, xpsProfile* profile,
                                                   xamlTileMode tileMode,
                                                   const cmnMatrix& transform, float opacity) {
    return cmnMake<xamlImageBrush>(tiled(viewbox, viewport, tileMode, transform, opacity), image,
                                   profile);
}

cmnRef<xamlVisualBrush> xamlFactory::makeVisualBrush(const cmnRect& viewbox,
                                                     const cmnRect& viewport, xamlTileMode tileMode,
                                                     const cmnMatrix& transform, float opacity,
                                                     std::u16string_view key) {
    auto properties = tiled(viewbox, viewport, tileMode, transform, opacity);
    // The pointer decides, not the length: the default argument has null data and gives an
    // ordinary brush, while any view that points somewhere gives a resource.
    if (key.data())
        return cmnMake<xamlVisualBrushRsc>(key, std::move(properties));
    return cmnMake<xamlVisualBrush>(std::move(properties));
}

// A pen is made only together with a stroke. Without one the thickness is ignored and the path's
// pen stays null, so code that uses the pen must test for it.
cmnRef<xamlPath> xamlFactory::makePathWithBrushes(cmnRef<xamlGeometry> data, cmnRef<xamlBrush> fill,
                                                  cmnRef<xamlBrush> stroke, float thickness,
                                                  float opacity, const cmnMatrix& transform) {
    auto path = cmnMake<xamlPath>(std::move(data), visual(opacity, transform));
    path->fill() = std::move(fill);
    if (stroke) {
        path->stroke() = std::move(stroke);
        path->pen = std::make_unique<xamlPen_t>();
        path->pen->thickness = thickness;
    }
    return path;
}

cmnRef<xamlPath> xamlFactory::makeRectPathWithBrushes(const cmnRect& rect, cmnRef<xamlBrush> fill,
                                                      cmnRef<xamlBrush> stroke, float thickness,
                                                      float opacity, const cmnMatrix& transform) {
    return makePathWithBrushes(makeGeometryFromRect(rect), std::move(fill), std::move(stroke),
                               thickness, opacity, transform);
}

cmnRef<xamlPath> xamlFactory::makePathWithColors(cmnRef<xamlGeometry> data, const xamlColor_t* fill,
                                                 const xamlColor_t* stroke, float thickness,
                                                 float opacity, const cmnMatrix& transform,
                                                 float dashOffset, std::span<const float> dashes) {
    auto path = makePathWithBrushes(std::move(data), brushOf(fill), brushOf(stroke), thickness,
                                    opacity, transform);
    // brushOf gives a brush exactly when there is a colour, so the pen is sure to exist here.
    // Without a stroke, the dash values are ignored like the thickness.
    if (stroke) {
        path->pen->dashOffset = dashOffset;
        // With an empty span the pen keeps the dashes it was constructed with; otherwise they are
        // copied, and the caller's array may go.
        if (!dashes.empty())
            path->pen->dashes.emplace(dashes.begin(), dashes.end());
    }
    return path;
}

cmnRef<xamlPath> xamlFactory::makeRectPathWithColors(const cmnRect& rect, const xamlColor_t* fill,
                                                     const xamlColor_t* stroke, float thickness,
                                                     float opacity, const cmnMatrix& transform,
                                                     float dashOffset,
                                                     std::span<const float> dashes) {
    return makePathWithColors(makeGeometryFromRect(rect), fill, stroke, thickness, opacity,
                              transform, dashOffset, dashes);
}

// Takes the transform as a node, not as a matrix, and uses it as it is: an identity is not dropped
// here, and null means none. The path gets neither stroke nor pen.
cmnRef<xamlPath> xamlFactory::makeMaskedPath(cmnRef<xamlGeometry> data, cmnRef<xamlBrush> fill,
                                             cmnRef<xamlGeometry> clip, cmnRef<xamlBrush> mask,
                                             float opacity, cmnRef<xamlMatrix> transform) {
    xamlVisualProperties properties;
    properties.opacity = opacity;
    properties.opacityMask = std::move(mask);
    properties.renderTransform = std::move(transform);
    properties.clip = std::move(clip);
    auto path = cmnMake<xamlPath>(std::move(data), std::move(properties));
    path->fill() = std::move(fill);
    return path;
}

// Of the model, only opacity and pen are used; its transform, clip and opacity mask are not
// carried over. Geometry and brushes come from the arguments, so a caller who wants the model's
// own must pass them.
cmnRef<xamlPath> xamlFactory::makePathLike(const xamlPath& model, const xamlGeometry* data,
                                           const xamlBrush* fill, const xamlBrush* stroke) {
    xamlVisualProperties properties;
    properties.opacity = model.opacity();
    auto path = cmnMake<xamlPath>(data ? xamlCopy(*data) : makeGeometry(), std::move(properties));
    if (fill)
        path->fill() = xamlCopy(*fill);
    if (stroke)
        path->stroke() = xamlCopy(*stroke);
    // The pen is copied by value, so that later changes to one path don't reach the other. This
    // happens even when no stroke is given.
    if (model.pen)
        path->pen = std::make_unique<xamlPen_t>(*model.pen);
    return path;
}

cmnRef<xamlPath> xamlFactory::makePathFromPath(const xamlPath& model, bool keepGeometry) {
    xamlVisualProperties properties;
    properties.opacity = model.opacity();
    // The condition is keepGeometry and a model that has data. In all other cases the path gets an
    // empty geometry, so its data is never null.
    auto path = cmnMake<xamlPath>(
        keepGeometry && model.data ? xamlCopy(*model.data) : makeGeometry(), std::move(properties));
    // Copied here, but not by makePathLike.
    path->snapsToDevicePixels = model.snapsToDevicePixels;
    return path;
}

cmnRef<xamlGlyphs> xamlFactory::makeGlyphs(const xamlGlyphsRun& run, cmnRef<xamlBrush> fill,
                                           float opacity, const cmnMatrix& transform) {
    return cmnMake<xamlGlyphs>(run, std::move(fill), visual(opacity, transform));
}

cmnRef<xamlGlyphs> xamlFactory::makeGlyphsWithColor(const xamlGlyphsRun& run,
                                                    const xamlColor_t& color, float opacity,
                                                    const cmnMatrix& transform) {
    // The address of a reference is never null, so the text always has a fill.
    return makeGlyphs(run, brushOf(&color), opacity, transform);
}

// The run is taken by value, so changing its style doesn't touch the caller's.
cmnRef<xamlGlyphs> xamlFactory::makeGlyphsStroked(xamlGlyphsRun run, const xamlColor_t& color,
                                                  float thickness, float opacity,
                                                  const cmnMatrix& transform) {
    // Only the bold part goes: bold becomes none and bold italic becomes italic. Other styles stay
    // as they are.
    if (run.style == xamlStyleBold)
        run.style = xamlStyleNone;
    else if (run.style == xamlStyleBoldItalic)
        run.style = xamlStyleItalic;
    return cmnMake<xamlGlyphsStroked>(run, brushOf(&color), thickness, visual(opacity, transform));
}
