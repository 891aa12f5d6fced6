#include "markup/brushes/gradient.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "markup/brushes/linear.h"
#include "markup/brushes/radial.h"
#include "tree/attributes.h"
#include "xps/parts/profile.h"

namespace {

constexpr xmlAttributeRow kStopRows[] = {
    xamlRow<&xamlGradientStop_t::color, xamlColor_t::ParseColor>(u"Color", xmlNsNone, xmlRequired),
    xamlRow<&xamlGradientStop_t::offset, xamlAttribute_t::ParseDouble>(u"Offset", xmlNsNone,
                                                                       xmlRequired),
};
constexpr xamlAttributes_t kStopSchema(kStopRows);

void holdProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        if (stop.color.profile)
            stop.color.profile->addRef();
}

void dropProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        if (stop.color.profile)
            stop.color.profile->release();
}

}  // namespace

bool xamlGradientStop_t::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                               xamlGradientStop_t& out) {
    return kStopSchema.parse(walker, attributes, &out);
}

xamlGradientBrush::xamlGradientBrush(xamlKind kind, Properties properties)
    : xamlBrush(kind),
      transform_(std::move(properties.transform)),
      opacity_(properties.opacity),
      spread_(properties.spread),
      scRgbInterpolation_(properties.scRgbInterpolation) {}

xamlGradientBrush::xamlGradientBrush(const xamlGradientBrush& other)
    : xamlBrush(other),
      stops_(other.stops_),
      transform_(other.transform_ ? xamlCopy(*other.transform_) : nullptr),
      opacity_(other.opacity_),
      spread_(other.spread_),
      scRgbInterpolation_(other.scRgbInterpolation_) {
    holdProfiles(stops_);
}

xamlGradientBrush::xamlGradientBrush(const xamlGradientBrush& other, xamlStClone& walker)
    : xamlBrush(other),
      opacity_(other.opacity_),
      spread_(other.spread_),
      scRgbInterpolation_(other.scRgbInterpolation_) {
    if (other.transform_)
        transform_ = cmnRef<xamlMatrix>::adopt(static_cast<xamlMatrix*>(
            xamlResolveAgain(*other.transform_, walker, xamlResourceClass::Matrix,
                             "xamlGradientBrush::xamlGradientBrush",
                             "Failed to resolve matrix resource")
                .detach()));
    setStops(other.stops_);
}

xamlGradientBrush::~xamlGradientBrush() {
    dropProfiles(stops_);
}

void xamlGradientBrush::setStops(xamlGradientStops stops) {
    holdProfiles(stops);
    dropProfiles(stops_);
    stops_ = std::move(stops);
}

uint32_t xamlGradientBrush::gradientFeatureBits() const {
    const bool transparent =
        opacity_ != 1.0f || std::any_of(stops_.begin(), stops_.end(), [](const auto& stop) {
            return std::fabs(stop.color.value.alpha - 1.0f) >= FLT_EPSILON;
        });
    return xamlFeatureColor | (transparent ? uint32_t{xamlFeatureTransparency} : 0);
}

bool xamlGradientBrush::writeAsValue(xamlStWrite&, xmlAttributes& attributes,
                                     std::u16string_view name) {
    if (!isShared())
        return false;
    xamlAttribute_t::writeRscRef(attributes, name, *this);
    return true;
}

cmnRef<xamlLinearGradientBrush> xamlLinearGradientBrush::Parse(xamlStParse& walker,
                                                               const xmlAttributes&, bool) {
    walker.fail("xamlLinearGradientBrush::Parse", "%ls[%u]: Gradients cannot be read yet");
}

bool xamlLinearGradientBrush::writeAttributes(xamlStWrite&) {
    return false;
}

cmnRef<xamlRadialGradientBrush> xamlRadialGradientBrush::Parse(xamlStParse& walker,
                                                               const xmlAttributes&, bool) {
    walker.fail("xamlRadialGradientBrush::Parse", "%ls[%u]: Gradients cannot be read yet");
}

bool xamlRadialGradientBrush::writeAttributes(xamlStWrite&) {
    return false;
}
