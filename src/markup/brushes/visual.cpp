#include "markup/brushes/visual.h"

#include "tree/attributes.h"

namespace {

struct VisualRecord : xamlTiledBrush::Properties {
    cmnRef<xamlElement> visual;
    std::u16string_view key;
    bool units = false;
};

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

xamlVisualBrush::xamlVisualBrush(const xamlVisualBrush& other)
    : xamlTiledBrush(other), visual(other.visual.copy()) {}

xamlVisualBrush::xamlVisualBrush(const xamlVisualBrush& other, xamlStClone& walker)
    : xamlTiledBrush(other, walker) {
    if (other.visual)
        visual = cmnRef<xamlElement>::adopt(static_cast<xamlElement*>(
            xamlResolveAgain(*other.visual, walker, xamlResourceClass::Visual,
                             "xamlVisualBrush::xamlVisualBrush",
                             "Failed to resolve visual resource")
                .detach()));
}

cmnRef<xamlVisualBrush> xamlVisualBrush::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                               bool asResource) {
    constexpr const char* location = "xamlVisualBrush::Parse";
    VisualRecord record;
    if (!kSchema.parse(walker, attributes, &record))
        throw cmnException(location, "Failed to parse element attributes");
    xamlCheckKey(walker, location, u"VisualBrush", asResource, record.key, false, "");
    Properties& properties = record;
    if (asResource)
        return cmnMake<xamlVisualBrushRsc>(record.key, std::move(properties),
                                           std::move(record.visual));
    return cmnMake<xamlVisualBrush>(std::move(properties), std::move(record.visual));
}

cmnMatrix xamlVisualBrush::visualMatrix() const {
    cmnMatrix matrix;
    matrix.translate(-viewbox_.x0, -viewbox_.y0);
    matrix.scale(cmnRectWidth(viewport_) / cmnRectWidth(viewbox_),
                 cmnRectHeight(viewport_) / cmnRectHeight(viewbox_));
    matrix.translate(viewport_.x0, viewport_.y0);
    return matrix;
}

uint32_t xamlVisualBrush::featureBits(bool) {
    return visual ? visual->featureBits() | (opacity() != 1.0f ? uint32_t{xamlFeatureTransparency} : 0) : 0;
}

void xamlVisualBrush::draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap*, float,
                           pntBitmap&, uint32_t&) {
    throw cmnException("xamlVisualBrush::draw", "Brushes cannot paint yet");
}

bool xamlVisualBrush::writeAttributes(xamlStWrite&) {
    return false;
}
