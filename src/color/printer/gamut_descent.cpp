// A gamut narrows towards the paper, and clipping at constant lightness leaves little of a light,
// strong colour, or nothing. Such a colour is first taken down to the lightness of the nearest one
// that prints. Its hue may turn by no more than that way is long: yellow ink is lighter than any
// mixture next to it, and a display's yellow is better off there than as a dark lime.
//
// What is searched is the convex hull of the gamut's outline at a hue. In front of a hollow, the
// nearest colour would leap from one side to the other, and a gradient would show an edge.
#include <numbers>

#include "color/core/model_stage.h"
#include "color/printer/gamut.h"

namespace {

// So much of 'Jab ' lightness counts as one unit of chroma.
constexpr double kLightnessUnit = 2.55;
constexpr double kWidestTurn = 10 * std::numbers::pi / 180;

CmmVector turned(const CmmVector& color, double angle) {
    const double cosine = std::cos(angle), sine = std::sin(angle);
    return {color.j, color.a * cosine - color.b * sine, color.a * sine + color.b * cosine};
}

// `best` is the descent at the colour's own hue. The turn is found in steps that halve.
CmmVector descendAnyHue(const CmmGamutBoundary& gamut, const CmmVector& color,
                        CmmGamutBoundary::Descent best) {
    constexpr int kHalvings = 5;
    const double chroma = color.chroma();
    double turn = 0, step = std::min((color.j - best.j) / kLightnessUnit / chroma, kWidestTurn);
    for (int i = 0; i < kHalvings; i++) {
        step /= 2;
        for (const double angle : {turn - step, turn + step}) {
            CmmGamutBoundary::Descent other = gamut.descend(turned(color, angle));
            other.distanceSquared += angle * angle * chroma * chroma;
            if (other.distanceSquared < best.distanceSquared) {
                best = other;
                turn = angle;
            }
        }
    }
    return turned({best.j, color.a, color.b}, turn);
}

}  // namespace

// For each hue the levels at which the outline is bent outwards are kept, and joined by lines.
void CmmGamutBoundary::fillHullTable() {
    hullTable_ = chromaTable_;
    for (size_t hue = 0; hue < kHues; hue++) {
        const auto slope = [&](size_t from, size_t to) {
            return (chromaTable_[to][hue] - chromaTable_[from][hue]) / float(to - from);
        };
        std::vector<size_t> kept;
        for (size_t level = 0; level < kLevels; level++) {
            while (kept.size() > 1 &&
                   slope(kept.end()[-2], kept.back()) <= slope(kept.back(), level))
                kept.pop_back();
            kept.push_back(level);
        }
        for (size_t i = 1; i < kept.size(); i++) {
            for (size_t level = kept[i - 1] + 1; level < kept[i]; level++)
                hullTable_[level][hue] = hullTable_[level - 1][hue] + slope(kept[i - 1], kept[i]);
        }
    }
}

// In the plane of the colour's hue the hull is a line of straight pieces. Here that plane
// has the colour at its origin, lightness for j and chroma for a.
CmmGamutBoundary::Descent CmmGamutBoundary::descend(const CmmVector& color) const {
    const double chroma = color.chroma() - kNearlyNeutral;
    const double width = (lightness_.high - lightness_.low) / (kLevels - 1);
    if (!(chroma > 0 && width > 0 && color.j > lightness_.low))
        return {color.j, chroma > 0 ? INFINITY : 0};
    const size_t step = hueStep(color);
    const auto corner = [&](size_t level) {
        return CmmVector{(lightness_.low + double(level) * width - color.j) / kLightnessUnit,
                         hullTable_[level][step] - chroma, 0};
    };
    Descent best{color.j, INFINITY};
    const double above = std::ceil((color.j - lightness_.low) / width);
    for (size_t level = size_t(std::min(above, kLevels - 1.0)); level > 0; level--) {
        const CmmVector lower = corner(level - 1);
        CmmVector upper = corner(level);
        if (upper.j >= 0) {
            upper = upper + (lower - upper) * (upper.j / (upper.j - lower.j));
            if (upper.a >= 0)
                return {color.j, 0};
        }
        if (upper.j * upper.j >= best.distanceSquared)
            break;
        const CmmVector along = lower - upper;
        const CmmVector point =
            upper + along * std::clamp(-upper.dot(along) / along.dot(along), 0.0, 1.0);
        if (point.dot(point) < best.distanceSquared)
            best = {color.j + point.j * kLightnessUnit, point.dot(point)};
        CmmSpend(CmmCost::shape);
    }
    return best;
}

CmmStagePtr CmmGamutDescentStageCreate(std::vector<CmmGamutBoundaryPtr> boundaries) {
    return CmmModelStageCreate<3, 3>([boundaries = std::move(boundaries)](const CmmTriple& jab) {
        const CmmVector color{jab[0], jab[1] - 128.0, jab[2] - 128.0};
        CmmGamutBoundary::Descent best{color.j, INFINITY};
        size_t nearest = 0;
        for (size_t i = 0; i < boundaries.size() && best.distanceSquared > 0; i++) {
            const CmmGamutBoundary::Descent descent = boundaries[i]->descend(color);
            if (descent.distanceSquared < best.distanceSquared) {
                best = descent;
                nearest = i;
            }
        }
        if (!(best.j < color.j))
            return jab;
        const CmmVector moved = descendAnyHue(*boundaries[nearest], color, best);
        return CmmTriple{float(moved.j), float(moved.a + 128), float(moved.b + 128)};
    });
}
