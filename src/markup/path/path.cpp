#include "markup/path/path.h"

#include "foundation/xml_writer.h"
#include "markup/brushes/solid.h"
#include "tree/attributes.h"

namespace {

struct PathRecord : xamlVisualProperties {
    cmnRef<xamlGeometry> data;
    cmnRef<xamlBrush> fill;
    cmnRef<xamlBrush> stroke;
};

constexpr uint32_t kNameSeen = 1;
constexpr xmlAttributeRow kRows[] = {
    {u"Name", xmlNsNone, 0, nullptr},
    xamlRow<&PathRecord::data, xamlGeometry::ParseRscRefAbbrGeomF>(u"Data"),
    xamlRow<&PathRecord::fill, xamlSolidColorBrush::ParseRscRefColor>(u"Fill"),
    xamlRow<&PathRecord::stroke, xamlSolidColorBrush::ParseRscRefColor>(u"Stroke"),
    xamlRow<&PathRecord::renderTransform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    xamlRow<&PathRecord::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    xamlRow<&PathRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&PathRecord::opacityMask, xamlParseRscRef<xamlBrush, xamlResourceClass::Brush>>(
        u"OpacityMask"),
    xamlRow<&PathRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
    xamlRow<&PathRecord::language, xamlAttribute_t::ParseLang>(u"lang", xmlNsXml),
};
constexpr xamlAttributes_t kSchema(kRows);

}  // namespace

xamlPath::xamlPath(cmnRef<xamlGeometry> data, xamlVisualProperties properties)
    : xamlVisualOf(xamlKindPath, std::move(properties)), data(std::move(data)) {}

xamlPath::xamlPath(const xamlPath& other)
    : xamlVisualOf(other),
      data(other.data ? xamlCopy(*other.data) : nullptr),
      pen(other.pen ? std::make_unique<xamlPen_t>(*other.pen) : nullptr),
      snapsToDevicePixels(other.snapsToDevicePixels) {}

xamlPath::xamlPath(const xamlPath& other, xamlStClone& walker)
    : xamlVisualOf(other, walker, "xamlPath::xamlPath"),
      pen(other.pen ? std::make_unique<xamlPen_t>(*other.pen) : nullptr),
      snapsToDevicePixels(other.snapsToDevicePixels) {
    if (other.data)
        data = cmnRef<xamlGeometry>::adopt(static_cast<xamlGeometry*>(
            xamlResolveAgain(*other.data, walker, xamlResourceClass::Geometry, "xamlPath::xamlPath",
                             "Failed to resolve geometry resource")
                .detach()));
}

cmnRef<xamlPath> xamlPath::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                 bool asResource) {
    constexpr const char* location = "xamlPath::Parse";
    PathRecord record;
    uint32_t seen = 0;
    if (!kSchema.parse(walker, attributes, &record, &seen))
        walker.fail(location, "%ls[%u]: Failed to parse element attributes");
    xamlCheckKey(walker, location, u"Path", asResource, record.key, seen & kNameSeen, " [M4.1]");
    const std::u16string_view key = record.key;
    xamlVisualProperties& properties = record;
    cmnRef<xamlPath> path;
    if (asResource)
        path = cmnMake<xamlPathRsc>(key, std::move(record.data), std::move(properties));
    else
        path = cmnMake<xamlPath>(std::move(record.data), std::move(properties));
    path->fill() = std::move(record.fill);
    path->stroke() = std::move(record.stroke);
    return path;
}

uint32_t xamlPath::computeFeatureBits() {
    uint32_t bits = visualFeatureBits() | (data ? data->featureBits() : 0);
    if (fill() && fill()->kind() == xamlKindSolidColorBrush)
        bits |= xamlFeatureSolidFill;
    if (stroke())
        bits |= xamlFeatureStroke;
    return has(xamlOverlay) ? bits : bits | xamlFeatureAppContent;
}

void xamlPath::draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap&) {
    throw cmnException("xamlPath::draw", "Paths cannot be drawn yet");
}

bool xamlPath::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    xamlPropertyWriter out(walker, attributes);
    addVisual(out);
    out.add(u"Fill", fill().get());
    out.add(u"Stroke", stroke().get());
    out.add(u"Data", data.get());
    return out.begin(u"Path") && walker.writer.endElement(u"Path", walker.xps());
} catch (const std::exception&) {
    return false;
}
