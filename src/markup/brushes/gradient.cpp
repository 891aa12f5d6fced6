/*
 * Keeps the stops that linear and radial gradients share, cuts a gradient into strips and paints
 * these. An optimizing pass calls xamlGradientToTexture for an element, which swaps a brush that
 * still has stops for the copy that fillTexture makes; there the subclass's flatten has filled the
 * strips, and the stops are gone. Later draw asks the subclass's rows where the strips lie and
 * paints them, so the cut must come first. Stops hold their profiles while they are in a brush:
 * copying and _allocStops take the holds, _allocStops and the destructor give them back.
 */
#include "markup/brushes/gradient.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "config/config.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/profile_use.h"
#include "markup/brushes/ramp.h"
#include "markup/brushes/tile_paint.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"
#include "markup/optimize.h"

namespace {

// Goes stop by stop, so two stops with the same profile hold it twice; dropProfiles over the same
// list undoes just that.
void holdProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        xamlHoldProfile(stop.color.profile);
}

void dropProfiles(const xamlGradientStops& stops) {
    for (const xamlGradientStop_t& stop : stops)
        xamlDropProfile(stop.color.profile);
}

cmnRef<xamlMatrix> cloneTransform(const xamlMatrix* transform, xamlStClone& walker,
                                  const char* location) {
    return xamlResolveAgain(transform, walker, xamlResourceClass::Matrix, location,
                            "Failed to resolve matrix resource");
}

// Colours are mixed by patterns there, which narrow strips would cut to pieces.
bool hasFewColors(const pntFormat_t& format) {
    // One colour plane with fewer than 4 stored bits is enough to say yes. Alpha and tag planes
    // are passed over, as they carry no colour.
    return std::any_of(
        format.planes, format.planes + format.planeCount, [](const pntPlaneFormat_t& plane) {
            return plane.storedBits() < 4 && !(plane.flags & (pntPlaneAlpha | pntPlaneTag));
        });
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
      scRgbInterpolation_(other.scRgbInterpolation_),
      strips_(other.strips_) {
    // The stops were copied with their profile pointers, and both brushes will drop them when they
    // die, so the copy needs holds of its own.
    holdProfiles(stops_);
}

xamlGradientBrush::xamlGradientBrush(const xamlGradientBrush& other, xamlStClone& walker)
    : xamlBrush(other),
      opacity_(other.opacity_),
      spread_(other.spread_),
      scRgbInterpolation_(other.scRgbInterpolation_),
      strips_(other.strips_) {
    transform_ =
        cloneTransform(other.transform_.get(), walker, "xamlGradientBrush::xamlGradientBrush");
    // Passes a copy of the list. This brush has no stops yet, so nothing is dropped.
    _allocStops(other.stops_);
}

xamlGradientBrush::~xamlGradientBrush() {
    dropProfiles(stops_);
}

void xamlGradientBrush::_allocStops(xamlGradientStops stops) {
    // Holds come before drops: a profile that is in both lists might otherwise lose its last hold
    // in between.
    holdProfiles(stops);
    dropProfiles(stops_);
    stops_ = std::move(stops);
}

uint32_t xamlGradientBrush::gradientFeatureBits(uint32_t own) const {
    if (isInStrips()) {
        uint32_t bits = 0;
        for (const cmnRef<xamlSolidColorBrush>& color : strips_.colors)
            bits |= color->featureBits();
        return bits;
    }
    const bool transparent =
        opacity_ != 1.0f || std::any_of(stops_.begin(), stops_.end(), [](const auto& stop) {
            // Alpha is allowed a rounding error, while the opacity above must be exactly 1 to
            // count as opaque.
            return std::fabs(stop.color.value.alpha - 1.0f) >= FLT_EPSILON;
        });
    return own | xamlFeatureColor | (transparent ? uint32_t{xamlFeatureTransparency} : 0);
}

bool xamlGradientBrush::isClear() const {
    // The test for strips is needed because a cut brush has no stops, and all_of is true for an
    // empty list: without it, such a brush would pass for clear.
    return opacity_ == 0 ||
           (!isInStrips() && std::all_of(stops_.begin(), stops_.end(), [](const auto& stop) {
               return stop.color.value.alpha == 0;
           }));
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
        transform_ = cloneTransform(transform_.get(), walker, "xamlGradientBrush::rescope");
}

void xamlGradientBrush::applyTransform(const cmnMatrix& matrix) {
    // Makes a new matrix instead of changing the old one, which may be a resource that other
    // brushes use. Identity is stored as null, which means no transform throughout the class.
    const cmnMatrix all = xamlTransformUnder(transform_.get(), matrix);
    transform_ = all.identity ? nullptr : cmnMake<xamlMatrix>(all);
}

// Takes a further hold for each stop, on top of the brush's own. releaseParts gives it back, so
// the stops must be the same in both calls.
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
    // From the brush's units through its own transform and the element's matrix to the page, then
    // to device pixels. The bounds are in page units already and need the last step alone.
    cmnMatrix toDevice = xamlTransformUnder(transform_.get(), matrix);
    toDevice.multiply(walker.deviceMatrix);
    cmnRect device = bounds;
    walker.deviceMatrix.transformRect(&device);
    const bool radial = kind() == xamlKindRadialGradientBrush;
    const uint32_t tolerance = xamlToleranceFromGranularity(
        walker.configuration.flattenGranularity(radial), std::min(walker.xRes, walker.yRes));
    // The original keeps its stops, so that another element with the same brush can have it cut
    // for its own place and size.
    cmnRef<xamlGradientBrush> brush = xamlCopy(*this);
    flatten(ramp, toDevice, cmnRectRoundOut(device), tolerance, brush->strips_);
    brush->_allocStops({});
    return brush;
}

void xamlGradientBrush::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* given,
                             pntBitmap* opacityMask, float opacity, pntBitmap& target,
                             uint32_t& hints) {
    if (!isInStrips())
        throw cmnException("xamlGradientBrush::draw", "Gradient has not been cut into strips");
    walker.collectHints(hints);
    const xamlBrushCoverage coverage(given, *walker.maskFormat, rect);
    const xamlBrushJob job{rect, walker, coverage, opacityMask, opacity, target, hints};
    // Nothing but the brush's own transform is used here, so by now it must lead all the way to
    // device pixels. A single colour needs no rows.
    const std::unique_ptr<xamlStripRows> rows =
        strips_.colors.size() > 1
            ? this->rows(xamlTransformUnder(transform_.get(), {}), rect.x0, rect.x1)
            : nullptr;
    if (!rows)
        return xamlPaintStrip(*strips_.colors.back(), job);
    if (strips_.fine && hasFewColors(*target.format)) {
        xamlScratchBitmap pixels(xamlTiledBrush::_renderFormat(*target.format, walker.colors, true),
                                 rect, walker);
        pntBitmapFeral all(*walker.maskFormat, rect);
        all.planes[0].setBlack();
        // Strips go into a bitmap of their own first, with full coverage, no mask and opacity 1.
        // The real coverage, mask and opacity come in once, when job paints the result.
        xamlPaintStrips(strips_, *rows, {rect, walker, all, nullptr, 1, pixels, hints});
        job.paint(pixels, all, xamlVisualFailure);
    } else {
        xamlPaintStrips(strips_, *rows, job);
    }
}

void xamlGradientToTexture(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    xamlElement& element = *at.current();
    // Brushes already in strips don't count, so a second visit to the element changes nothing.
    const auto isWhole = [](const xamlUse<xamlBrush>& use) {
        return use && xamlIsGradient(use->kind()) &&
               !static_cast<xamlGradientBrush&>(*use).isInStrips();
    };
    const std::span<xamlUse<xamlBrush>> brushes = element.brushes();
    if (std::none_of(brushes.begin(), brushes.end(), isWhole))
        return;
    // Anew, since other handlers may have moved the element.
    const cmnRect bounds = element.localBounds(at.outerMatrix(), at.visibleBounds());
    for (xamlUse<xamlBrush>& use : brushes)
        if (isWhole(use))
            use = static_cast<xamlGradientBrush&>(*use).fillTexture(walker, at.matrix(), bounds);
}
