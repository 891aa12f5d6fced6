/*
 * Reads, copies, measures and writes a brush whose picture is the element held in `visual`.
 * Parse() fills a record through the attribute table and moves its parts into a new brush. The
 * passes over resources and parts are then handed down to the visual, and a null one is skipped.
 * visualMatrix() fits the viewbox to the viewport, and contentMatrix() goes on to the device or to
 * a tile. localBounds() asks settled_ whether that matrix is already in the visual, so flag and
 * visual must change together.
 */
#include "markup/brushes/visual.h"

#include "foundation/xml_writer.h"
#include "markup/elements/visual.h"
#include "tree/attributes.h"

namespace {

struct VisualRecord : xamlTiledBrush::Properties {
    cmnRef<xamlElement> visual;
    std::u16string_view key;
    bool units = false;
};

// Has the value checked and stores nothing; `units` merely gives the two rows a member to name.
void parseUnits(xamlStParse& walker, std::u16string_view value, bool&) {
    xamlTiledBrush::ParseViewUnits(walker, value);
}

constexpr xmlAttributeRow kRows[] = {
    xamlRow<&VisualRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&VisualRecord::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
    xamlRow<&VisualRecord::viewbox, xamlAttribute_t::ParseBox>(u"Viewbox", xmlNsNone, xmlRequired),
    xamlRow<&VisualRecord::viewport, xamlAttribute_t::ParseBox>(u"Viewport", xmlNsNone,
                                                                xmlRequired),
    xamlRow<&VisualRecord::tileMode, xamlTiledBrush::ParseTileMode>(u"TileMode"),
    xamlRow<&VisualRecord::units, parseUnits>(u"ViewboxUnits", xmlNsNone, xmlRequired),
    xamlRow<&VisualRecord::units, parseUnits>(u"ViewportUnits", xmlNsNone, xmlRequired),
    xamlRow<&VisualRecord::visual, xamlParseRscRef<xamlElement, xamlResourceClass::Visual>>(
        u"Visual"),
    xamlRow<&VisualRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
};
constexpr xamlAttributes_t kSchema(kRows);

}  // namespace

// The three flags describe the state of the visual and must go with it: a copy that lost settled_
// would apply contentMatrix() a second time. placed_ starts empty.
xamlVisualBrush::xamlVisualBrush(const xamlVisualBrush& other)
    : xamlTiledBrush(other),
      visual(other.visual.copy()),
      unfolded_(other.unfolded_),
      tiny_(other.tiny_),
      settled_(other.settled_) {}

xamlVisualBrush::xamlVisualBrush(const xamlVisualBrush& other, xamlStClone& walker)
    : xamlTiledBrush(other, walker),
      visual(xamlResolveAgain(other.visual.get(), walker, xamlResourceClass::Visual,
                              "xamlVisualBrush::xamlVisualBrush",
                              "Failed to resolve visual resource")),
      unfolded_(other.unfolded_),
      tiny_(other.tiny_),
      settled_(other.settled_) {}

cmnRef<xamlVisualBrush> xamlVisualBrush::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                               bool asResource) {
    constexpr const char* location = "xamlVisualBrush::Parse";
    VisualRecord record;
    if (!kSchema.parse(walker, attributes, &record))
        throw cmnException(location, "Failed to parse element attributes");
    xamlCheckKey(walker, location, u"VisualBrush", asResource, record.key, false, "");
    // Narrows the record to its base, so that the move below leaves key and visual to be passed on
    // their own.
    Properties& properties = record;
    if (asResource)
        return cmnMake<xamlVisualBrushRsc>(record.key, std::move(properties),
                                           std::move(record.visual));
    return cmnMake<xamlVisualBrush>(std::move(properties), std::move(record.visual));
}

void xamlVisualBrush::rescope(xamlStClone& walker) {
    xamlTiledBrush::rescope(walker);
    if (!visual)
        return;
    // A shared visual is looked up anew in the walker's scope, since changing it in place would
    // reach its other users.
    if (visual->isShared())
        visual = xamlResolveAgain(visual.get(), walker, xamlResourceClass::Visual,
                                  "xamlVisualBrush::rescope", "Failed to resolve visual");
    else
        visual->rescope(walker);
}

void xamlVisualBrush::instantiateShared(uint32_t mask) {
    xamlTiledBrush::instantiateShared(mask);
    if (!visual)
        return;
    // A shared visual without a feature from the mask stays shared; one that the brush owns is
    // searched further down.
    if (visual->isShared() && visual->featureBits() & mask)
        visual.instantiate();
    else if (!visual->isShared())
        visual->instantiateShared(mask);
}

void xamlVisualBrush::trackResources(xamlTrackSet& used) {
    xamlTiledBrush::trackResources(used);
    // insert() reports false for a shared visual seen before, so two brushes with the same one
    // descend into it once.
    if (visual && (!visual->isShared() || used.insert(visual.get()).second))
        visual->trackResources(used);
}

// Without a visual the brush paints nothing, so even an opacity of 0.5 doesn't count as
// transparency.
uint32_t xamlVisualBrush::featureBits(bool recompute) {
    if (!visual)
        return 0;
    return visual->featureBits(recompute) |
           (opacity_ != 1.0f ? uint32_t{xamlFeatureTransparency} : 0) |
           (tiny_ ? uint32_t{xamlFeatureMarkedVisual} : 0);
}

void xamlVisualBrush::addRefParts() {
    if (visual)
        visual->addRefParts();
}

void xamlVisualBrush::releaseParts() {
    if (visual)
        visual->releaseParts();
}

bool xamlVisualBrush::collectPendingParts(std::vector<opcPart*>& parts) {
    return !visual || visual->collectPendingParts(parts);
}

void xamlVisualBrush::collectParts(xamlStWrite& walker) {
    if (visual)
        visual->collectParts(walker);
}

bool xamlVisualBrush::prepareTextures(xamlStDraw& walker) {
    return !visual || visual->prepareTextures(walker);
}

// ------------------------------------------------------------------------------------- geometry

cmnMatrix xamlVisualBrush::visualMatrix() const {
    // Collapses everything into the origin, and returns before the divisions by the size of the
    // viewbox.
    if (!hasArea())
        return {0, 0, 0, 0, 0, 0};
    cmnMatrix matrix;
    // With a viewbox from 10 to 30 and a viewport from 100 to 200 across, x = 20 becomes 10, then
    // 50 by the factor 5, then 150.
    matrix.translate(-viewbox_.x0, -viewbox_.y0);
    matrix.scale(cmnRectWidth(viewport_) / cmnRectWidth(viewbox_),
                 cmnRectHeight(viewport_) / cmnRectHeight(viewbox_));
    matrix.translate(viewport_.x0, viewport_.y0);
    return matrix;
}

// From the visual's units to where it is drawn: to its place on the device, or, as a tile, to
// pixels counted from the corner of the box around the tile. Tiles that lie far away, too, are
// drawn exactly then.
cmnMatrix xamlVisualBrush::contentMatrix(const cmnMatrix& toDevice) const {
    cmnMatrix matrix = visualMatrix();
    if (!isTiled() || !hasArea()) {
        matrix.multiply(toDevice);
        return matrix;
    }
    // The device transform without its shift: the place of a tile is added later, in tileMatrix().
    cmnMatrix linear;
    if (!toDevice.identity)
        linear.set(toDevice.m11, toDevice.m12, toDevice.m21, toDevice.m22, 0, 0);
    // Turned by 90 degrees, a viewport of 100 by 50 spans -50 to 0 across and 0 to 100 down; the
    // last translation then moves it by 50, so that its box begins at (0, 0).
    cmnRect box{0, 0, cmnRectWidth(viewport_), cmnRectHeight(viewport_)};
    linear.transformRect(&box);
    // Starts over, because visualMatrix() has added the viewport's position, which must not be
    // part of a tile.
    matrix = cmnMatrix();
    matrix.translate(-viewbox_.x0, -viewbox_.y0);
    matrix.scale(cmnRectWidth(viewport_) / cmnRectWidth(viewbox_),
                 cmnRectHeight(viewport_) / cmnRectHeight(viewbox_));
    matrix.multiply(linear);
    matrix.translate(-box.x0, -box.y0);
    return matrix;
}

cmnRect xamlVisualBrush::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    if (!visual || !hasArea())
        return bounds_ = cmnRectEmpty;
    const cmnMatrix toDevice = transformUnder(transform);
    const cmnMatrix content = settled_ ? transform : contentMatrix(toDevice);
    if (tileMode_ != xamlTileNone) {
        // Measured without a clip, as the content lies at a tile's corner and not at its place on
        // the device. If there is anything to paint, repetition may bring it anywhere in the clip.
        const cmnRect all = visual->localBounds(content, cmnRectUnbounded);
        return bounds_ = cmnRectIsEmpty(all) ? cmnRectEmpty : clip;
    }
    cmnRect area = viewport_;
    toDevice.transformRect(&area);
    cmnRectIntersect(&area, clip);
    // Cut once more, since the visual's answer need not stay within the area it was given.
    return bounds_ = cmnRectIntersectTo(visual->localBounds(content, area), area);
}

void xamlVisualBrush::applyTransform(const cmnMatrix& matrix) {
    // The base takes the matrix in either state, as the viewport is still placed through it.
    // Before settling the visual must not get it too: contentMatrix() will bring it along.
    xamlTiledBrush::applyTransform(matrix);
    if (settled_ && visual)
        visual->applyTransform(matrix);
}

// --------------------------------------------------------------------------------------- writing

bool xamlVisualBrush::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    writeTileAttributes(walker, attributes);
    xamlPropertyWriter out(walker, attributes);
    if (visual && visual->isShared()) {
        // A shared visual is written as a reference, and in page mode its parts are collected
        // here, because its content isn't written in this place.
        xamlAttribute_t::writeRscRef(attributes, u"Visual", *visual);
        if (walker.pageMode)
            visual->collectParts(walker);
    } else {
        out.addElement(u"Visual", visual.get());
    }
    return out.begin(u"VisualBrush") && walker.writer.endElement(u"VisualBrush", walker.xps());
} catch (const std::exception&) {
    return false;
}
