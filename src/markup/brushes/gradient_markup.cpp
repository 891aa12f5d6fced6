// Gradient brushes as elements: how they are read and written.

#include "config/config.h"
#include "foundation/xml_writer.h"
#include "markup/brushes/linear.h"
#include "markup/brushes/radial.h"
#include "tree/attributes.h"

namespace {

// Offsets are read as plain numbers, without a check for 0 to 1: the tests have stops at -1 and 3,
// which the ramp then deals with.
constexpr xmlAttributeRow kStopRows[] = {
    xamlRow<&xamlGradientStop_t::color, xamlColor_t::ParseColor>(u"Color", xmlNsNone, xmlRequired),
    xamlRow<&xamlGradientStop_t::offset, xamlAttribute_t::ParseDouble>(u"Offset", xmlNsNone,
                                                                       xmlRequired),
};
// Built at compile time, like the two brush schemas below, and used for each GradientStop that is
// read.
constexpr xamlAttributes_t kStopSchema(kStopRows);

// Of both kinds; start and end are a radial gradient's centre and origin.
struct GradientRecord : xamlGradientBrush::Properties {
    // A view and no copy: the text it points to must last until the brush has been made from the
    // record.
    std::u16string_view key;
    cmnVec2 start;
    cmnVec2 end;
    // The radii stay 0 for a linear gradient, whose rows don't mention them.
    float radiusX = 0;
    float radiusY = 0;
    // Gives the MappingMode row a field to point to. ParseMappingMode never writes it, so it stays
    // false and says nothing about the attribute.
    bool mapped = false;
};

// Saves repeating the namespace and the flag in rows that must be present.
template <auto Field, auto Parse>
constexpr xmlAttributeRow required(const char16_t* name) {
    return xamlRow<Field, Parse>(name, xmlNsNone, xmlRequired);
}

// A macro, since an array's initializer can't take in the elements of another array. The last row
// has no comma after it; whoever uses the macro adds one.
#define COMMON_ROWS                                                                              \
    xamlRow<&GradientRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),                \
        xamlRow<&GradientRecord::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),        \
        xamlRow<&GradientRecord::scRgbInterpolation, xamlGradientBrush::ParseClrIntMode>(        \
            u"ColorInterpolationMode"),                                                          \
        xamlRow<&GradientRecord::spread, xamlGradientBrush::ParseSpreadMethod>(u"SpreadMethod"), \
        required<&GradientRecord::mapped, xamlGradientBrush::ParseMappingMode>(u"MappingMode"),  \
        xamlRow<&GradientRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey)

constexpr xmlAttributeRow kLinearRows[] = {
    COMMON_ROWS,
    required<&GradientRecord::start, xamlAttribute_t::ParsePoint>(u"StartPoint"),
    required<&GradientRecord::end, xamlAttribute_t::ParsePoint>(u"EndPoint"),
};
// A radius of 0 is accepted here and a negative one is not. What a gradient without extent looks
// like is settled when it is cut and drawn.
constexpr xmlAttributeRow kRadialRows[] = {
    COMMON_ROWS,
    required<&GradientRecord::start, xamlAttribute_t::ParsePoint>(u"Center"),
    required<&GradientRecord::end, xamlAttribute_t::ParsePoint>(u"GradientOrigin"),
    required<&GradientRecord::radiusX, xamlAttribute_t::ParseGEZero>(u"RadiusX"),
    required<&GradientRecord::radiusY, xamlAttribute_t::ParseGEZero>(u"RadiusY"),
};
#undef COMMON_ROWS
constexpr xamlAttributes_t kLinearSchema(kLinearRows);
constexpr xamlAttributes_t kRadialSchema(kRadialRows);

void parse(xamlStParse& walker, const xamlAttributes_t& schema, const xmlAttributes& attributes,
           const char* location, std::u16string_view element, bool asResource,
           GradientRecord& record) {
    schema.read(walker, attributes, &record, location);
    // Must come after the read, which fills in the key. The check is told whether the brush stands
    // among resources or directly in a property.
    xamlCheckKey(walker, location, element, asResource, record.key, false, "");
}

// Gives both coordinates in one attribute, in the form that ParsePoint reads: the point (3, 4)
// becomes 3,4.
void writePoint(xmlAttributes& attributes, std::u16string_view name, cmnVec2 point) {
    cmnString text;
    text.appendPoint(point.x, point.y);
    attributes.add(name, nullptr, text.view(), true);
}

}  // namespace

bool xamlGradientStop_t::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                               xamlGradientStop_t& out) {
    return kStopSchema.parse(walker, attributes, &out);
}

bool xamlGradientStop_t::writeAttributes(xamlStWrite& walker) const {
    xmlAttributes attributes(4);
    xamlAttribute_t::writeFloat(attributes, u"Offset", offset);
    color.writeAsAttribute(walker, attributes, u"Color");
    // There may be no configuration at all, hence the test of the pointer first.
    if (walker.configuration && walker.configuration->rutLastRefEnabled())
        walker.writeLastRef(attributes);
    // The end is written only if the beginning succeeded, and either failure comes back as false.
    return walker.writer.beginElement(u"GradientStop", walker.xps(), &attributes) &&
           walker.writer.endElement(u"GradientStop", walker.xps());
}

// Words must match in full, capitals included: Pad is taken, pad is an error. A bad word leaves
// the output as it was, and without the attribute the record keeps its default, xamlSpreadPad.
void xamlGradientBrush::ParseSpreadMethod(xamlStParse& walker, std::u16string_view value,
                                          uint32_t& out) {
    if (value == u"Pad")
        out = xamlSpreadPad;
    else if (value == u"Reflect")
        out = xamlSpreadReflect;
    else if (value == u"Repeat")
        out = xamlSpreadRepeat;
    else
        walker.fail("xamlGradientBrush::ParseSpreadMethod",
                    "%ls[%u]: Unrecognized spread method type; val: %ls", value);
}

void xamlGradientBrush::ParseClrIntMode(xamlStParse& walker, std::u16string_view value,
                                        bool& scRgb) {
    // Set before the check, so an unknown word leaves false, the same as sRGB, besides being
    // reported.
    scRgb = value == u"ScRgbLinearInterpolation";
    if (!scRgb && value != u"SRgbLinearInterpolation")
        walker.fail("xamlGradientBrush::ParseClrIntMode",
                    "%ls[%u]: Unrecognized interpolation mode; val: %ls", value);
}

void xamlGradientBrush::ParseMappingMode(xamlStParse& walker, std::u16string_view value, bool&) {
    // Leaves its output alone. A missing attribute is not seen here but by the schema, where the
    // row is marked as required.
    if (value != u"Absolute")
        walker.fail("xamlGradientBrush::ParseMappingMode",
                    "%ls[%u]: Unrecognized mapping mode; val: %ls", value);
}

bool xamlGradientBrush::writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                                     std::u16string_view name) {
    // Only a resource can be named by reference. False means that nothing has been added to the
    // attributes, and the brush has to be written as an element of its own.
    if (!isShared())
        return false;
    xamlAttribute_t::writeRscRef(attributes, name, *this);
    // A reference doesn't visit the stops, so on a page their colour profiles are counted here.
    if (walker.pageMode)
        collectParts(walker);
    return true;
}

// Leaves out what reading would fill in by itself: Pad, sRGB interpolation, no transform, opacity
// 1. MappingMode is written regardless, since reading requires it.
void xamlGradientBrush::writeGradientAttributes(xamlStWrite& walker,
                                                xmlAttributes& attributes) const {
    if (spread_ != xamlSpreadPad)
        attributes.add(u"SpreadMethod", nullptr,
                       spread_ == xamlSpreadReflect ? u"Reflect" : u"Repeat");
    attributes.add(u"MappingMode", nullptr, u"Absolute");
    if (scRgbInterpolation_)
        attributes.add(u"ColorInterpolationMode", nullptr, u"ScRgbLinearInterpolation");
    if (transform_)
        transform_->writeAsAttribute(walker, attributes, u"Transform");
    if (opacity_ != 1.0f)
        xamlAttribute_t::writeFloat(attributes, u"Opacity", opacity_);
    // The key goes with resources alone; a brush inside a property has none.
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
}

bool xamlGradientBrush::writeGradientStops(xamlStWrite& walker,
                                           std::u16string_view property) const {
    if (!walker.writer.beginElement(property, walker.xps()))
        return false;
    // Needs the stops, so a brush has to be written before it is cut into strips: the cut copy
    // would give an empty list. The first failure ends the writing and leaves the element open,
    // and the callers then stop too.
    for (const xamlGradientStop_t& stop : stops_)
        if (!stop.writeAttributes(walker))
            return false;
    return walker.writer.endElement(property, walker.xps());
}

cmnRef<xamlLinearGradientBrush> xamlLinearGradientBrush::Parse(xamlStParse& walker,
                                                               const xmlAttributes& attributes,
                                                               bool asResource) {
    GradientRecord record;
    parse(walker, kLinearSchema, attributes, "xamlLinearGradientBrush::Parse",
          u"LinearGradientBrush", asResource, record);
    // Names the base part alone, so that the move below takes the opacity, transform, spread and
    // interpolation, while key and points can still be read from the record in the same call.
    Properties& properties = record;
    if (asResource)
        return cmnMake<xamlLinearGradientBrushRsc>(record.key, std::move(properties), record.start,
                                                   record.end);
    return cmnMake<xamlLinearGradientBrush>(std::move(properties), record.start, record.end);
}

// The try covers the whole body: an exception while the attributes are gathered or written turns
// into false, so a caller has one kind of failure to check.
bool xamlLinearGradientBrush::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    writeGradientAttributes(walker, attributes);
    writePoint(attributes, u"StartPoint", start_);
    writePoint(attributes, u"EndPoint", end_);
    return walker.writer.beginElement(u"LinearGradientBrush", walker.xps(), &attributes) &&
           writeGradientStops(walker, u"LinearGradientBrush.GradientStops") &&
           walker.writer.endElement(u"LinearGradientBrush", walker.xps());
} catch (const std::exception&) {
    return false;
}

cmnRef<xamlRadialGradientBrush> xamlRadialGradientBrush::Parse(xamlStParse& walker,
                                                               const xmlAttributes& attributes,
                                                               bool asResource) {
    GradientRecord record;
    parse(walker, kRadialSchema, attributes, "xamlRadialGradientBrush::Parse",
          u"RadialGradientBrush", asResource, record);
    // Both radii travel as one vector, x for RadiusX and y for RadiusY; writeAttributes takes them
    // apart again.
    const cmnVec2 radii{record.radiusX, record.radiusY};
    Properties& properties = record;
    if (asResource)
        return cmnMake<xamlRadialGradientBrushRsc>(record.key, std::move(properties), record.start,
                                                   record.end, radii);
    return cmnMake<xamlRadialGradientBrush>(std::move(properties), record.start, record.end, radii);
}

bool xamlRadialGradientBrush::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    writeGradientAttributes(walker, attributes);
    // These four names must stay the same as in kRadialRows. All of them are required there, so a
    // brush written without one could not be read back.
    writePoint(attributes, u"Center", center_);
    writePoint(attributes, u"GradientOrigin", origin_);
    xamlAttribute_t::writeFloat(attributes, u"RadiusX", radii_.x);
    xamlAttribute_t::writeFloat(attributes, u"RadiusY", radii_.y);
    return walker.writer.beginElement(u"RadialGradientBrush", walker.xps(), &attributes) &&
           writeGradientStops(walker, u"RadialGradientBrush.GradientStops") &&
           walker.writer.endElement(u"RadialGradientBrush", walker.xps());
} catch (const std::exception&) {
    return false;
}
