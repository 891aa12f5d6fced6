#include "markup/brushes/gradient.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "config/config.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/profile_use.h"
#include "markup/brushes/strips.h"

namespace {

void holdProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        xamlHoldProfile(stop.color.profile);
}

void dropProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        xamlDropProfile(stop.color.profile);
}

cmnRef<xamlMatrix> cloneTransform(const xamlMatrix& transform, xamlStClone& walker,
                                  const char* location) {
    return cmnRef<xamlMatrix>::adopt(
        static_cast<xamlMatrix*>(xamlResolveAgain(transform, walker, xamlResourceClass::Matrix,
                                                  location, "Failed to resolve matrix resource")
                                     .detach()));
}

}  // namespace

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
        transform_ =
            cloneTransform(*other.transform_, walker, "xamlGradientBrush::xamlGradientBrush");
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

void xamlGradientBrush::instantiateShared(uint32_t mask) {
    if (mask == xamlFeatureAll && transform_ && transform_->isShared())
        transform_ = xamlCopy(*transform_);
}

void xamlGradientBrush::trackResources(xamlTrackSet& used) {
    if (transform_ && transform_->isShared())
        used.insert(transform_.get());
}

void xamlGradientBrush::rescope(xamlStClone& walker) {
    if (transform_ && transform_->isShared())
        transform_ = cloneTransform(*transform_, walker, "xamlGradientBrush::rescope");
}

void xamlGradientBrush::applyTransform(const cmnMatrix& matrix) {
    const cmnMatrix all = xamlTransformUnder(transform_.get(), matrix);
    transform_ = all.identity ? nullptr : cmnMake<xamlMatrix>(all);
}

void xamlGradientBrush::addRefParts() {
    holdProfiles(stops_);
}

void xamlGradientBrush::releaseParts() {
    dropProfiles(stops_);
}

bool xamlGradientBrush::collectPendingParts(std::vector<opcPart*>& parts) {
    for (const xamlGradientStop_t& stop : stops_)
        xamlCollectPending(stop.color.profile, parts);
    return true;
}

void xamlGradientBrush::collectParts(xamlStWrite& walker) {
    for (const xamlGradientStop_t& stop : stops_)
        xamlCountProfile(stop.color.profile, walker);
}

cmnRef<xamlBrush> xamlGradientBrush::fillTexture(xamlStOptimize& walker, const cmnMatrix& matrix,
                                                 const cmnRect& bounds) const {
    const xamlGradientRamp ramp(*this, walker.colors, bounds);
    xamlGradientStrips strips(walker, matrix, bounds, opacity_);
    const bool radial = kind() == xamlKindRadialGradientBrush;
    const uint32_t tolerance = xamlToleranceFromGranularity(
        walker.configuration.flattenGranularity(radial), std::min(walker.xRes, walker.yRes));
    flatten(ramp, xamlTransformUnder(transform_.get(), strips.toDevice()), tolerance, strips);
    return strips.toBrush();
}

void xamlGradientToTexture(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    xamlElement& element = *at.current();
    const auto isGradient = [](const xamlUse<xamlBrush>& use) {
        return use && xamlIsGradient(use->kind());
    };
    const std::span<xamlUse<xamlBrush>> brushes = element.brushes();
    if (std::none_of(brushes.begin(), brushes.end(), isGradient))
        return;
    // Anew, since other handlers may have moved the element.
    const cmnRect bounds = element.localBounds(at.outerMatrix(), at.visibleBounds());
    for (xamlUse<xamlBrush>& use : brushes)
        if (isGradient(use))
            use = static_cast<xamlGradientBrush&>(*use).fillTexture(walker, at.matrix(), bounds);
}
