// A colour finds its device values in four steps. The chroma table brings it near the gamut. The
// line from the neutral axis through it meets the surface, and if that happens before it gets to
// the colour, or only after it, the colour moves there. Otherwise a tetrahedron contains it or,
// failing that, one is nearest. The device values of that tetrahedron's corners are then mixed.
#include <numbers>
#include <optional>

#include "color/core/model_stage.h"
#include "color/core/numbers.h"
#include "color/printer/gamut.h"

namespace {

constexpr double kNeutral = 0.001;  // a chroma without a hue

// Where the line from the neutral axis through a colour, which is at 1, meets a triangle.
std::optional<double> intersection(const CmmVector& color, const CmmVector& v0, const CmmVector& v1,
                                   const CmmVector& v2) {
    const CmmVector direction{0, color.a, color.b}, e1 = v1 - v0, e2 = v2 - v0;
    const CmmVector p = direction.cross(e2);
    const double determinant = e1.dot(p);
    if (std::abs(determinant) <= 1e-6)
        return std::nullopt;
    const CmmVector start = CmmVector{color.j, 0, 0} - v0, q = start.cross(e1);
    const double u = start.dot(p) / determinant, v = direction.dot(q) / determinant;
    // A line through an edge must not slip between the two triangles by rounding.
    if (std::min({u, v, 1 - u - v}) < -1e-9)
        return std::nullopt;
    return e2.dot(q) / determinant;
}

// Whether that line may pass through the extent: its corners do not all lie on one side.
bool crosses(const CmmVector& color, const CmmGamutExtent& extent) {
    if (!extent.j.holds(color.j))
        return false;
    CmmRange first, second;
    first.add(color.a * extent.b.low);
    first.add(color.a * extent.b.high);
    second.add(color.b * extent.a.low);
    second.add(color.b * extent.a.high);
    return first.low <= second.high && second.low <= first.high;
}

}  // namespace

class CmmGamutBoundary::Lookup {
  public:
    Lookup(const CmmGamutBoundary& gamut, const CmmTriple& jab)
        : gamut_(gamut),
          asked_(jab[0]),
          color_{gamut.lightness_.nearest(jab[0]), centred(jab[1]), centred(jab[2])} {}

    Match run() {
        const CmmVector wanted{asked_, color_.a, color_.b};
        limitChroma();
        const bool nearlyNeutral = color_.chroma() < kNearlyNeutral;
        std::optional<size_t> found = clipToSurface();
        if (!found)
            found = containing();
        const bool inside = found && color_ == wanted;
        if (!found)
            found = nearest(!nearlyNeutral);
        CmmTriple device = found ? mix(*found) : CmmTriple{};
        // At the ends of the gamut, and beyond them, white paper gets no stray ink.
        const auto [low, high] = gamut_.lightness_;
        const bool atEnd = asked_ < low + 0.1 || asked_ > high - 0.1;
        if (nearlyNeutral && atEnd && (device[0] < 3 || device[0] > 252))
            device.fill(device[0] < 3 ? 0 : 255);
        return {device, {asked_, float(color_.a + 128), float(color_.b + 128)}, inside};
    }

  private:
    static double centred(float value) { return std::isfinite(value) ? value - 128.0 : 0; }

    void scaleChroma(double factor) {
        color_.a *= factor;
        color_.b *= factor;
    }

    // A neutral colour takes the given hue.
    void setChroma(double chroma, double hue) {
        if (color_.chroma() >= kNeutral)
            return scaleChroma(chroma / color_.chroma());
        color_.a = chroma * std::cos(hue * std::numbers::pi / 180);
        color_.b = chroma * std::sin(hue * std::numbers::pi / 180);
    }

    void limitChroma() {
        const auto [low, high] = gamut_.lightness_;
        const double t = high > low ? (color_.j - low) / (high - low) : 0, hue = color_.hue();
        const size_t step = hueStep(color_);
        // A level without entries borrows from those towards the middle.
        const int towardsMiddle = t > 0.5 ? -1 : 1;
        for (int level = int(t * (kLevels - 1)); level >= 0 && level < kLevels;
             level += towardsMiddle) {
            const float largest = gamut_.chromaTable_[size_t(level)][step];
            if (largest == kNoBoundary)
                continue;
            if (largest < color_.chroma())
                setChroma(largest, hue);
            return;
        }
    }

    // The tetrahedron to whose face the colour has moved, if it has and that one is of use.
    std::optional<size_t> clipToSurface() {
        if (color_.chroma() <= kNeutral)
            return std::nullopt;
        CmmRange hits;
        size_t inner = 0, outer = 0;
        const auto meet = [&](size_t index) {
            const auto& [corners, tetrahedron] = gamut_.surface_[index];
            const auto& points = gamut_.points_;
            if (const std::optional<double> t = intersection(
                    color_, points[corners[0]], points[corners[1]], points[corners[2]])) {
                inner = *t < hits.low ? tetrahedron : inner;
                outer = *t > hits.high ? tetrahedron : outer;
                hits.add(*t);
            }
            return true;
        };
        gamut_.surfaceTree_.search([&](const auto& extent) { return crosses(color_, extent); },
                                   meet);
        const bool tooPale = hits.low > 1.001;
        if (hits.low > hits.high || (!tooPale && hits.high >= 0.999))
            return std::nullopt;
        scaleChroma(tooPale ? hits.low : std::max(hits.high, 0.0));
        const size_t carrier = tooPale ? inner : outer;
        if (hits.high <= 0 || gamut_.shapeOf(carrier).flat())
            return std::nullopt;
        return carrier;
    }

    std::optional<size_t> containing() const {
        std::optional<size_t> found;
        const auto holds = [&](const CmmGamutExtent& extent) {
            return extent.j.holds(color_.j) && extent.a.holds(color_.a) && extent.b.holds(color_.b);
        };
        gamut_.cubeTree_.search(holds, [&](size_t cube) {
            CmmSpend(kPerCube * CmmCost::shape);
            for (size_t i = cube * kPerCube; i < (cube + 1) * kPerCube && !found; i++) {
                if (gamut_.shapeOf(i).contains(color_))
                    found = i;
            }
            return !found;
        });
        return found;
    }

    // Among the tetrahedra that reach into the colour's fiftieth of the scale of lightness, unless
    // there are none. With `pull` a colour far from it moves to its lightness and chroma.
    std::optional<size_t> nearest(bool pull) {
        constexpr double kBins = 50, kBinWidth = 255 / kBins, kFar = 50;
        const CmmGamutPoint point(color_);
        const double bin = std::floor(color_.j / kBinWidth);
        Nearest best = nearestWithin(point, {bin * kBinWidth, (bin + 1) * kBinWidth});
        if (!best.tetrahedron)
            best = nearestWithin(point, {-INFINITY, INFINITY});
        if (best.tetrahedron && pull && best.distanceSquared > kFar * kFar) {
            const CmmGamutExtent extent = gamut_.extentOf(*best.tetrahedron);
            color_.j = extent.j.nearest(color_.j);
            setChroma(extent.chroma.nearest(point.radius), (extent.hue.low + extent.hue.high) / 2);
        }
        return best.tetrahedron;
    }

    struct Nearest {
        std::optional<size_t> tetrahedron;
        double distanceSquared = INFINITY;
    };

    Nearest nearestWithin(const CmmGamutPoint& point, const CmmRange& lightness) const {
        Nearest best;
        const auto distanceOf = [&](const CmmGamutExtent& extent) {
            const bool within = extent.j.low < lightness.high && extent.j.high >= lightness.low;
            return within ? extent.distanceSquared(point, best.distanceSquared) : INFINITY;
        };
        const auto visit = [&](size_t cube) {
            CmmSpend(2 * kPerCube * CmmCost::shape);
            for (size_t i = cube * kPerCube; i < (cube + 1) * kPerCube; i++) {
                const double distance = distanceOf(gamut_.extentOf(i));
                if (distance < best.distanceSquared && !gamut_.shapeOf(i).flat())
                    best = {i, distance};
            }
            return true;
        };
        gamut_.cubeTree_.search(
            [&](const auto& extent) { return distanceOf(extent) < best.distanceSquared; }, visit);
        return best;
    }

    CmmTriple mix(size_t tetrahedron) const {
        const std::array<double, 4> weights = gamut_.shapeOf(tetrahedron).weights(color_);
        std::array<double, 3> sums{};
        for (size_t k = 0; k < 4; k++) {
            const CmmTriple device = gamut_.deviceOf(gamut_.tetrahedra_[tetrahedron][k]);
            for (size_t c = 0; c < 3; c++)
                sums[c] += weights[k] * device[c];
        }
        return {CmmClampChannel(float(sums[0])), CmmClampChannel(float(sums[1])),
                CmmClampChannel(float(sums[2]))};
    }

    const CmmGamutBoundary& gamut_;
    float asked_;  // lightness
    CmmVector color_;
};

CmmGamutBoundary::Match CmmGamutBoundary::lookUp(const CmmTriple& jab) const {
    CmmSpend(CmmCost::lookup);
    return Lookup(*this, jab).run();
}

size_t CmmGamutBoundary::hueStep(const CmmVector& color) {
    return CmmToInteger<size_t>(color.hue() * kHues / 360) % kHues;
}

CmmStagePtr CmmGamutClipStageCreate(CmmGamutBoundaryPtr boundary) {
    return CmmModelStageCreate<3, 3>([boundary](const CmmTriple& color) {
        const CmmTriple jab = boundary->lookUp({color[0], color[1] + 128, color[2] + 128}).clipped;
        return CmmTriple{jab[0], jab[1] - 128, jab[2] - 128};
    });
}
