// Runs of text that are drawn as something else.

#include "config/config.h"
#include "markup/brushes/solid.h"
#include "markup/elements/glyphs.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "raster/glyphs/font_memory.h"

// A path with all that the run paints with.
cmnRef<xamlPath> xamlGlyphs::pathOf(cmnRef<xamlGeometry> data) const {
    // The geometry has to be in the run's own units, because the path gets a copy of the run's
    // render transform.
    cmnRef<xamlPath> path = xamlFactory::makeMaskedPath(
        std::move(data), fill().ref(), clip_, brushes_[xamlRoleMask].ref(), opacity(),
        renderTransform_ ? xamlCopy(*renderTransform_) : nullptr);
    path->setDeviceBounds(deviceBounds());
    path->set(xamlOverlay, has(xamlOverlay));
    path->set(xamlLargeObject, has(xamlLargeObject));
    return path;
}

// Reads the boxes, which are in the run's units just until applyTransform, so it has to run before
// that. A blank gets no rectangle.
cmnRef<xamlPath> xamlGlyphs::greek() {
    glyphsFlatten();
    const pntFontFaceUse face = pntFont::of(*font_).refFace(run_.face);
    std::vector<cmnRect> boxes;
    for (const Placed& placed : glyphs_)
        if (face->hasGlyph(placed.glyph))
            boxes.push_back(placed.box);
    return pathOf(xamlFactory::makeGeometryFromRects(boxes, xamlNonZero));
}

cmnRef<xamlPath> xamlGlyphs::vectorize() {
    glyphsFlatten();
    // The run's own size may be tiny, with a transform that enlarges it. Outlines come in parts of
    // a pixel, so they are made at a size where that is fine enough for all.
    constexpr float size = 2048;
    // For an em of 100 the scale is about 0.049: an outline point at 1024 lands 50 units from the
    // glyph's origin.
    const float scale = run_.emSize / size;
    const pntFontFaceUse face = pntFont::of(*font_).refFace(run_.face);
    // rightToLeft stays unset: the places already hold the effect of the direction.
    const pntFontStrike strike(*face, {}, size,
                               {.style = run_.style, .sideways = run_.sideways, .outlines = true});
    xamlShape shape;
    for (const Placed& placed : glyphs_) {
        cmnMeter::charge(cmnCost::glyph);
        pntFontGlyph* const glyph = strike.getGlyph(placed.glyph);
        if (!glyph)
            continue;
        // writeGeom appends to one common shape, so the loop below starts at the first new point;
        // earlier ones are scaled and moved already.
        const size_t first = shape.points.size();
        if (!glyph->writeGeom({}, shape))
            throw cmnException("xamlGlyphs::vectorize", "Failed to vectorize glyphs");
        for (size_t i = first; i < shape.points.size(); ++i)
            shape.points[i] = cmnVec2Add(cmnVec2Scale(shape.points[i], scale), placed.origin);
    }
    return pathOf(xamlFactory::makeGeometryFromPoints(std::move(shape), xamlNonZero));
}

void xamlGlyphsStroked::OptiConvertStrokedGlyphs(xamlStOptimize&, xamlStOptimize::iterator& at,
                                                 void*) {
    // Asks for the class, since xamlGlyphsStroked declares no kind of its own. This has to come
    // before OptiGreekVectorize, which would make a filled path of the run and lose its thickness.
    auto* const run = dynamic_cast<xamlGlyphsStroked*>(at.current());
    if (!run)
        return;
    if (!run->fill() || run->fill()->kind() != xamlKindSolidColorBrush) {
        throw cmnException("xamlGlyphsStroked::OptiConvertStrokedGlyphs",
                           "Vectorized glyphs have non-solidcolor brush fill");
    }
    cmnRef<xamlPath> path = run->vectorize();
    // Moving the fill leaves the path without one, so just the outline gets painted.
    path->stroke() = std::move(path->fill());
    path->pen = std::make_unique<xamlPen_t>();
    path->pen->thickness = run->thickness;
    at.replaceCurrent(std::move(path));
}

void xamlGlyphs::OptiBlackText(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    if (walker.insideMask || at.current()->kind() != xamlKindGlyphs)
        return;
    xamlColor_t black;  // without a profile: sRGB
    black.value.channels = 3;
    black.value.flags = pntColor8Bit | pntColorReversed;
    auto& run = static_cast<xamlGlyphs&>(*at.current());
    run.fill() = cmnRef<xamlBrush>(xamlFactory::makeSolidColorBrush(black));
    // The run may hold feature bits that were computed with its old fill.
    run.forgetFeatureBits();
}

void xamlGlyphs::OptiGreekVectorize(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    if (at.current()->kind() != xamlKindGlyphs || !at.canReplace())
        return;
    const cfgBase& configuration = walker.configuration;
    auto& run = static_cast<xamlGlyphs&>(*at.current());
    cmnMatrix toDevice = at.matrix();
    toDevice.multiply(walker.deviceMatrix);
    // Measured in device pixels, so the same run can be replaced at one resolution and stay text
    // at another. The rectangles are tried first and win where both thresholds match.
    const float size = run.deviceEmSize(toDevice);
    if (configuration.glyphsGreekEnabled() && size <= configuration.glyphsGreekThreshold())
        at.replaceCurrent(run.greek());
    else if (configuration.glyphsVectorizeEnabled() &&
             size >= configuration.glyphsVectorizeThreshold())
        at.replaceCurrent(run.vectorize());
}
