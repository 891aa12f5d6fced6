/*
 * Turns the attributes of a Path element into a xamlPath and makes copies of such paths. Parse has
 * the table of rows fill a record, checks the key and then moves the record's parts into a new
 * path, or into a resource. Caps, joins and dashes have parsers of their own here, which report
 * bad values through the walker. A plain copy duplicates the geometry, while a clone resolves it
 * again through its walker, as rescope does later for a geometry that is shared.
 */
#include "markup/path/path.h"

#include <algorithm>

#include "markup/brushes/solid.h"
#include "tree/attributes.h"

namespace {

// Holds the attributes until there is a path to take them. Its initial values are what missing
// attributes mean.
struct xamlPathAttrs_t : xamlVisualProperties {
    cmnRef<xamlGeometry> data;
    cmnRef<xamlBrush> fill;
    cmnRef<xamlBrush> stroke;
    xamlPen_t pen;
    bool snapsToDevicePixels = false;
};

// A row leads to a member of the record, but the values of a pen lie one level deeper. So all pen
// rows lead to the whole pen, and this function hands the parser the one field it was made for.
template <auto Field, auto Parse>
void penField(xamlStParse& walker, std::u16string_view value, xamlPen_t& pen) {
    Parse(walker, value, pen.*Field);
}
template <auto Field, auto Parse>
constexpr xmlAttributeRow penRow(const char16_t* name) {
    return xamlRow<&xamlPathAttrs_t::pen, penField<Field, Parse>>(name);
}

constexpr uint32_t kNameSeen = 1;
// Bits 1 to 8, for the eight pen rows that follow Name, whose bit is 0. A row that is added or
// moved among these nine needs both masks adapted.
constexpr uint32_t kPenSeen = 0x1FE;
constexpr xmlAttributeRow kRows[] = {
    {u"Name", xmlNsNone, 0, nullptr},
    penRow<&xamlPen_t::dashes, xamlPath::ParseDashes>(u"StrokeDashArray"),
    penRow<&xamlPen_t::dashCap, xamlPath::ParseLineCap>(u"StrokeDashCap"),
    penRow<&xamlPen_t::dashOffset, xamlAttribute_t::ParseDouble>(u"StrokeDashOffset"),
    penRow<&xamlPen_t::endCap, xamlPath::ParseLineCap>(u"StrokeEndLineCap"),
    penRow<&xamlPen_t::startCap, xamlPath::ParseLineCap>(u"StrokeStartLineCap"),
    penRow<&xamlPen_t::lineJoin, xamlPath::ParseLineJoin>(u"StrokeLineJoin"),
    penRow<&xamlPen_t::miterLimit, xamlAttribute_t::ParseGEOne>(u"StrokeMiterLimit"),
    penRow<&xamlPen_t::thickness, xamlAttribute_t::ParseGEZero>(u"StrokeThickness"),
    xamlRow<&xamlPathAttrs_t::data, xamlGeometry::ParseRscRefAbbrGeomF>(u"Data"),
    xamlRow<&xamlPathAttrs_t::fill, xamlSolidColorBrush::ParseRscRefColor>(u"Fill"),
    xamlRow<&xamlPathAttrs_t::stroke, xamlSolidColorBrush::ParseRscRefColor>(u"Stroke"),
    xamlRow<&xamlPathAttrs_t::renderTransform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    xamlRow<&xamlPathAttrs_t::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    xamlRow<&xamlPathAttrs_t::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&xamlPathAttrs_t::opacityMask, xamlParseRscRef<xamlBrush, xamlResourceClass::Brush>>(
        u"OpacityMask"),
    xamlRow<&xamlPathAttrs_t::snapsToDevicePixels, xamlAttribute_t::ParseBoolean>(
        u"SnapsToDevicePixels"),
    xamlRow<&xamlPathAttrs_t::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
    xamlRow<&xamlPathAttrs_t::language, xamlAttribute_t::ParseLang>(u"lang", xmlNsXml),
    {u"FixedPage.NavigateUri", xmlNsNone, xmlIgnored, nullptr},
    {u"AutomationProperties.Name", xmlNsNone, xmlIgnored, nullptr},
    {u"AutomationProperties.HelpText", xmlNsNone, xmlIgnored, nullptr},
};
constexpr xamlAttributes_t kSchema(kRows);

// The position of the value in a list of names; their count when it is none of them.
template <size_t Count>
size_t indexOf(std::u16string_view value, const std::u16string_view (&names)[Count]) {
    return static_cast<size_t>(std::find(names, names + Count, value) - names);
}

// The location only tells an error message which caller failed.
cmnRef<xamlGeometry> cloneData(const xamlPath& path, xamlStClone& walker, const char* location) {
    return xamlResolveAgain(path.data.get(), walker, xamlResourceClass::Geometry, location,
                            "Failed to resolve geometry resource");
}

}  // namespace

xamlPath::xamlPath(cmnRef<xamlGeometry> data, xamlVisualProperties properties)
    : xamlVisualOf(xamlKindPath, std::move(properties)), data(std::move(data)) {}

// The pen is copied as well, never shared: the conversion of strokes writes a thickness in device
// pixels or a nib into it, which holds for one path in one place only.
xamlPath::xamlPath(const xamlPath& other)
    : xamlVisualOf(other),
      data(other.data ? xamlCopy(*other.data) : nullptr),
      pen(other.pen ? std::make_unique<xamlPen_t>(*other.pen) : nullptr),
      snapsToDevicePixels(other.snapsToDevicePixels) {}

xamlPath::xamlPath(const xamlPath& other, xamlStClone& walker)
    : xamlVisualOf(other, walker, "xamlPath::xamlPath"),
      data(cloneData(other, walker, "xamlPath::xamlPath")),
      pen(other.pen ? std::make_unique<xamlPen_t>(*other.pen) : nullptr),
      snapsToDevicePixels(other.snapsToDevicePixels) {}

cmnRef<xamlPath> xamlPath::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                 bool asResource) {
    constexpr const char* location = "xamlPath::Parse";
    xamlPathAttrs_t record;
    const uint32_t seen = kSchema.read(walker, attributes, &record, location);
    xamlCheckKey(walker, location, u"Path", asResource, record.key, seen & kNameSeen, " [M4.1]");
    const std::u16string_view key = record.key;
    // Only the base part of the record moves with this reference. The brushes and the pen are
    // still there to be taken below.
    xamlVisualProperties& properties = record;
    cmnRef<xamlPath> path;
    if (asResource)
        path = cmnMake<xamlPathRsc>(key, std::move(record.data), std::move(properties));
    else
        path = cmnMake<xamlPath>(std::move(record.data), std::move(properties));
    path->fill() = std::move(record.fill);
    path->stroke() = std::move(record.stroke);
    // The stroke brush may come as an element.
    if (seen & kPenSeen)
        path->pen = std::make_unique<xamlPen_t>(std::move(record.pen));
    path->snapsToDevicePixels = record.snapsToDevicePixels;
    return path;
}

// All paths without a pen get the same constant one. Whoever wants to change a pen has to create
// it first, as StrokeConversion does. The reference is good only until the path's pen is replaced
// or reset.
const xamlPen_t& xamlPath::penInForce() const noexcept {
    static const xamlPen_t usual;
    return pen ? *pen : usual;
}

void xamlPath::ParseDashes(xamlStParse& walker, std::u16string_view value,
                           std::optional<xamlPen_t::Dashes>& out) {
    constexpr const char* location = "xamlPath::ParseDashes";
    xamlPen_t::Dashes dashes;
    // Each round takes one number off the front and trims the space behind it: "2 1" gives 2, then
    // 1.
    for (std::u16string_view rest = cmnTrim(value); !rest.empty(); rest = cmnTrim(rest)) {
        float length;
        size_t used;
        if (!xamlParseFloat(rest, length, used))
            walker.fail(location, "%ls[%u]: Bad dash array format; val: %ls", value);
        dashes.push_back(length);
        rest.remove_prefix(used);
    }
    // Dashes and gaps take turns, so they come in pairs. An empty value passes, as 0 is even, and
    // leaves an empty list in the pen rather than none.
    if (dashes.size() % 2)
        walker.fail(location, "%ls[%u]: Dash array must have even number of entries; cnt: %u",
                    static_cast<uint32_t>(dashes.size()));
    out = std::move(dashes);
}

void xamlPath::ParseLineCap(xamlStParse& walker, std::u16string_view value, xamlCap& out) {
    // The position becomes the enum's value, so the names have to stand in the order of xamlCap.
    constexpr std::u16string_view names[] = {u"Flat", u"Round", u"Square", u"Triangle"};
    const size_t index = indexOf(value, names);
    // This relies on fail not to return. Otherwise the cast below would make a cap with the value
    // 4, for which writeCap has no name.
    if (index == std::size(names))
        walker.fail("xamlPath::ParseLineCap", "%ls[%u]: Unrecognized cap type; val: %ls", value);
    out = static_cast<xamlCap>(index);
}

void xamlPath::ParseLineJoin(xamlStParse& walker, std::u16string_view value, xamlJoin& out) {
    // In the order of xamlJoin, for the same reason as the caps.
    constexpr std::u16string_view names[] = {u"Miter", u"Bevel", u"Round"};
    const size_t index = indexOf(value, names);
    if (index == std::size(names))
        walker.fail("xamlPath::ParseLineJoin", "%ls[%u]: Unrecognized line join type; val: %ls",
                    value);
    out = static_cast<xamlJoin>(index);
}

void xamlPath::rescope(xamlStClone& walker) {
    xamlVisualOf::rescope(walker);
    // A geometry that belongs to this path alone stays as it is. A shared one is looked up again,
    // so that the path uses what its new surroundings provide.
    if (data && data->isShared())
        data = cloneData(*this, walker, "xamlPath::rescope");
}
