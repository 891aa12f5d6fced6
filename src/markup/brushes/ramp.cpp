// Stops may come in any order and at any offset. Where several share one offset, the first and the
// last of them count: the colours on either side of a sharp step.

#include "markup/brushes/ramp.h"

#include <algorithm>
#include <cmath>

#include "device/imo.h"
#include "raster/color_encode.h"
#include "raster/color_manager.h"

namespace {

// Large enough for any gradient, small enough to calculate with.
constexpr float kFarthest = 1e9f;

// The sort is stable, so stops that share an offset keep the order in which they came, and the
// first and the last of them can be told apart.
void sortStops(xamlGradientStops& stops) {
    // NaN would break the order that the sort relies on, and infinite offsets would make the
    // fractions in cutToUnit NaN.
    for (xamlGradientStop_t& stop : stops)
        stop.offset = std::isnan(stop.offset) ? 0 : std::clamp(stop.offset, -kFarthest, kFarthest);
    std::stable_sort(stops.begin(), stops.end(),
                     [](const auto& a, const auto& b) { return a.offset < b.offset; });
    xamlGradientStops kept;
    for (const xamlGradientStop_t& stop : stops) {
        const size_t count = kept.size();
        // Two with this offset are kept already, so the later one takes the second place: of A, B
        // and C at 0.5, A and C remain.
        if (count >= 2 && kept[count - 2].offset == stop.offset)
            kept.back() = stop;
        else
            kept.push_back(stop);
    }
    stops = std::move(kept);
}

}  // namespace

xamlGradientRamp::xamlGradientRamp(const xamlGradientBrush& brush, pntColorMgr& colors,
                                   const cmnRect& bounds)
    : stops_(brush.stops()), spread_(brush.spread()) {
    // What follows reads the last stop without asking whether there is one.
    if (stops_.empty())
        throw cmnException("xamlGradientRamp::xamlGradientRamp", "Gradient brush has no stops");
    cmnMeter::charge(cmnCost::stop, stops_.size());
    sortStops(stops_);
    // Comes before cutToUnit, which mixes neighbouring stops and so needs them in one colour
    // space.
    convert(colors, brush.scRgbInterpolation(), bounds);
    cutToUnit();
}

// Into sRGB or scRGB, as the brush wants. Where neither the page nor any stop has to do with them,
// into the space that the page is composited in.
void xamlGradientRamp::convert(pntColorMgr& colors, bool scRgb, const cmnRect& bounds) {
    constexpr const char* location = "xamlGradientRamp::convert";
    // A stop or page without a profile counts as RGB.
    const auto isRgb = [](const xpsProfile* profile) {
        return !profile || profile->colorSpace() == pntSpaceSrgb ||
               profile->colorSpace() == pntSpaceScrgb;
    };
    xamlColor_t wanted;
    wanted.value.channels = 3;
    if (!isRgb(colors.profileBlend()) &&
        std::none_of(stops_.begin(), stops_.end(),
                     [&](const auto& stop) { return isRgb(stop.color.profile); })) {
        wanted.profile = colors.profileBlend();
        pntColorShapeFor(colors.workFormat.planes[0], wanted.value);
    } else if (scRgb) {
        wanted.profile = colors.profileBuiltIn(pntSpaceScrgb);
        wanted.value.flags = pntColor16Bit | pntColorBiased;
        if (!wanted.profile)
            throw cmnException(location, "No profile for scRGB");
    } else {
        wanted.profile = colors.profileBuiltIn(pntSpaceSrgb);
        wanted.value.flags = pntColor8Bit | pntColorReversed;
    }
    const uint32_t to = colors.addProfile(wanted.profile);
    for (xamlGradientStop_t& stop : stops_) {
        xamlColor_t color = wanted;
        uint32_t hints = IMO_HINT_TYPE_GRAPHICS;
        const uint32_t from = colors.addProfile(stop.color.profile);
        if (from == pntSpaceNone || to == pntSpaceNone ||
            !colors.convertColor(from, stop.color.value, to, color.value, bounds, hints))
            throw cmnException(location, "Failed to convert color");
        // wanted knows nothing of the stop's alpha, so it is carried over unconverted.
        color.value.alpha = stop.color.value.alpha;
        stop.color = color;
    }
}

// Makes the first stop lie at 0 and the last one at 1.
void xamlGradientRamp::cutToUnit() {
    // Needs a.offset < b.offset. Both calls below pass stops on either side of `at`, so the
    // divisor is positive. With stops at -1 and 3, the colour at 0 is a quarter of the way and the
    // one at 1 is half of it.
    const auto between = [](const xamlGradientStop_t& a, const xamlGradientStop_t& b, float at) {
        const float t = (at - a.offset) / (b.offset - a.offset);
        return xamlGradientStop_t{xamlColor_t::interpolate(t, a.color, b.color), at};
    };
    const auto first = std::find_if(stops_.begin(), stops_.end(),
                                    [](const auto& stop) { return stop.offset >= 0; });
    const auto beyond =
        std::find_if(first, stops_.end(), [](const auto& stop) { return stop.offset > 1; });
    xamlGradientStops unit;
    // All stops lie below 0: the last colour holds throughout.
    if (first == stops_.end())
        unit.push_back({stops_.back().color, 0});
    else if (first->offset > 0)
        unit.push_back(first == stops_.begin() ? xamlGradientStop_t{first->color, 0}
                                               : between(first[-1], *first, 0));
    unit.insert(unit.end(), first, beyond);
    if (unit.back().offset != 1) {
        // No stop lies beyond 1, or all of them do. Either way there is nothing to mix with, and
        // the last colour goes on to 1.
        if (beyond == stops_.end() || beyond == stops_.begin())
            unit.push_back({unit.back().color, 1});
        else
            unit.push_back(between(beyond[-1], *beyond, 1));
    }
    // At least two stops remain now, which the readers below rely on when they look at stops_[1]
    // and stops_[count - 2].
    stops_ = std::move(unit);
}

// The segment is the index of the stop that ends the stretch around t. The cutter compares it from
// step to step to see that a stop was passed.
xamlGradientRamp::Sample xamlGradientRamp::colorAt(double t) const {
    const auto last = static_cast<uint32_t>(stops_.size() - 1);
    if (spread_ == xamlSpreadPad) {
        // Written this way round so that NaN ends here too.
        if (!(t >= 0))
            return {stops_.front().color, 0};
        if (t >= 1)
            return {stops_.back().color, last};
    } else if (!std::isfinite(t)) {
        t = 0;
    } else if (spread_ == xamlSpreadRepeat) {
        // -0.25 becomes 0.75.
        t -= std::floor(t);
    } else {
        // The remainder lies from -1 to 1, and its size runs back and forth: 1.25 gives -0.75 and
        // so 0.75, while 2.5 gives 0.5.
        t = std::fabs(std::remainder(t, 2));
    }
    // Of two stops at 0 the second one counts.
    const uint32_t begin = last >= 2 && stops_[1].offset == 0 ? 2 : 1;
    const auto at = static_cast<float>(t);
    // Always finds a stop, since the last one is at 1 and `at` is no more than that. The stop
    // before it lies at a smaller offset, so the division is sound. With stops at 0, 0.5, 0.5 and
    // 1, 0.5 gives the colour of the first one at 0.5, and 0.75 lies halfway between the last two,
    // in segment 3.
    const auto next =
        std::lower_bound(stops_.begin() + begin, stops_.end(), at,
                         [](const auto& stop, float value) { return stop.offset < value; });
    const xamlGradientStop_t& a = next[-1];
    return {
        xamlColor_t::interpolate((at - a.offset) / (next->offset - a.offset), a.color, next->color),
        static_cast<uint32_t>(next - stops_.begin())};
}

// Of two stops at 1, the second one shows only with pad. In the other spreads colorAt never gets
// past the first one, so that is the colour at the far end.
const xamlColor_t& xamlGradientRamp::outerColor() const {
    const size_t count = stops_.size();
    const bool step = spread_ != xamlSpreadPad && stops_[count - 2].offset == 1;
    return stops_[count - (step ? 2 : 1)].color;
}

// Leaves out the first of two stops at 0 and the second of two at 1, which take up no room between
// 0 and 1.
bool xamlGradientRamp::isUniform() const {
    const size_t from = stops_[1].offset == 0 ? 1 : 0;
    const size_t to = stops_[stops_.size() - 2].offset == 1 ? stops_.size() - 1 : stops_.size();
    for (size_t i = from + 1; i < to; ++i)
        if (!xamlColor_t::equals(stops_[from].color, stops_[i].color))
            return false;
    return true;
}

// -------------------------------------------------------------------------------------- cutting

// The alpha that pixels hold, which changes less often than the exact one.
static float stepOf(const pntColor_t& color) {
    // With 8 bits, an alpha of 0.5 becomes 128 / 255. Colours whose alphas round alike can then
    // compare as equal and share a strip.
    const float steps = color.flags & pntColor8Bit ? 255 : 65535;
    return std::floor(color.alpha * steps + 0.5f) / steps;
}

// Takes the colour in the middle of the step from at_ to t. A strip keeps the colour of its first
// step. With a tolerance of 4 and steps of one pixel, the fifth step is the first that may end it,
// unless a stop comes sooner.
void xamlStripCutter::follow(double t, double pixels) {
    cmnMeter::charge(cmnCost::rampColor);
    xamlGradientRamp::Sample next = ramp_.colorAt((at_ + t) / 2);
    next.color.value.alpha = stepOf(next.color.value);
    const bool atStop = next.segment != segment_;
    if (!begun_) {
        begun_ = true;
        current_ = next;
    } else if ((atStop || width_ >= tolerance_) &&
               !xamlColor_t::equals(next.color, current_.color)) {
        // The strip ends where this step began, because `next` is the colour of the step itself.
        strips_.ends.push_back(at_);
        add(current_.color);
        current_ = next;
        width_ = 0;
    }
    // Noted even when no strip ended: a stop with the same colour on both sides doesn't force a
    // cut later on.
    segment_ = next.segment;
    width_ += pixels;
    at_ = t;
}

// Leaves one more colour than ends, as the last strip has no end. At least one follow must have
// come before, or current_ holds no sampled colour.
void xamlStripCutter::finish(const xamlColor_t& rest) {
    strips_.ends.push_back(at_);
    add(current_.color);
    add(rest);
}

void xamlStripCutter::fill(const xamlColor_t& color) {
    strips_ = {};
    add(color);
}

// Takes a copy, so that current_ stays free of the opacity and can still be compared with what
// colorAt returns.
void xamlStripCutter::add(xamlColor_t color) {
    color.value.alpha *= opacity_;
    strips_.colors.push_back(cmnMake<xamlSolidColorBrush>(color));
}
