// The weights of a point in a tetrahedron are ratios of volumes, by Cramer's rule. The tree is
// built from the bottom, without sorting: its things come in the order of a grid.
#include "color/printer/gamut_geometry.h"

#include <numbers>

namespace {

constexpr double kDegree = std::numbers::pi / 180;

double square(double value) {
    return value * value;
}

// By how many degrees a hue misses a range, the shorter way round.
double hueExcess(const CmmRange& range, double hue) {
    // A range from 350 to 10 runs through 0 and holds both 355 and 5, so either end suffices
    // there.
    if (range.low <= range.high ? range.holds(hue) : hue >= range.low || hue <= range.high)
        return 0;
    // Between 350 and 10 the plain difference is 340, and this folds it to 20.
    const auto apart = [&](double end) { return 180 - std::abs(180 - std::abs(hue - end)); };
    return std::min(apart(range.low), apart(range.high));
}

}  // namespace

double CmmVector::hue() const {
    // The sign bit also catches a b of -0, where atan2 gives -180 for a negative a; a test for b <
    // 0 would leave that below 0.
    return std::atan2(b, a) / kDegree + (std::signbit(b) ? 360 : 0);
}

void CmmGamutExtent::add(const CmmGamutPoint& point) {
    j.add(point.j);
    a.add(point.a);
    b.add(point.b);
    chroma.add(point.radius);
    hue.add(point.angle);
}

void CmmGamutExtent::add(const CmmGamutExtent& other) {
    // An empty extent must be skipped: its hue has low above high, and would be taken below for a
    // range through 0 that widens the hue to the full circle.
    if (other.j.low > other.j.high)
        return;
    j.add(other.j);
    a.add(other.a);
    b.add(other.b);
    chroma.add(other.chroma);
    // Lowest and highest cannot join a range that runs through 0, so it counts as the whole
    // circle. That is too wide at worst, and no hue is lost.
    hue.add(other.hue.low <= other.hue.high ? other.hue : CmmRange{0, 360});
}

double CmmGamutExtent::distanceSquared(const CmmGamutPoint& point, double limit) const {
    const double sum = 25 * square(point.j - j.nearest(point.j)) +
                       square(point.radius - chroma.nearest(point.radius));
    // The hue can only add to the sum, so one above the limit is final. Next to the neutral axis a
    // hue means nothing.
    if (sum > limit || point.radius <= 0.001)
        return sum;
    // The chord between two hues at the point's own chroma: 60 degrees at chroma 50 give 2 * 50 *
    // sin 30 = 50.
    return sum + square(2 * point.radius * std::sin(hueExcess(hue, point.angle) / 2 * kDegree));
}

CmmGamutTetrahedron::CmmGamutTetrahedron(const CmmVector& v0, const CmmVector& v1,
                                         const CmmVector& v2, const CmmVector& v3)
    : origin_(v0) {
    const CmmVector e1 = v1 - v0, e2 = v2 - v0, e3 = v3 - v0;
    normals_ = {e2.cross(e3), e3.cross(e1), e1.cross(e2)};
    determinant_ = e1.dot(normals_[0]);
}

bool CmmGamutTetrahedron::contains(const CmmVector& point) const {
    // Flatness comes first, as the weights divide by the determinant. A point on a face counts as
    // inside.
    return !flat() && std::ranges::all_of(weights(point), [](double w) { return w >= 0; });
}

std::array<double, 4> CmmGamutTetrahedron::weights(const CmmVector& point) const {
    std::array<double, 4> shares = {1};
    for (size_t k = 1; k < 4; k++)
        shares[0] -= shares[k] = (point - origin_).dot(normals_[k - 1]) / determinant_;
    return shares;
}

CmmExtentTree::CmmExtentTree(std::vector<CmmGamutExtent> extents) {
    levels_.back() = std::move(extents);
    // 100 things get levels of 25, 7 and 2 groups. Group i holds the four from 4 * i on, which is
    // where the search looks for them.
    while (levels_.back().size() > kBranches) {
        const std::vector<CmmGamutExtent>& below = levels_.back();
        std::vector<CmmGamutExtent> groups((below.size() + kBranches - 1) / kBranches);
        for (size_t i = 0; i < below.size(); i++)
            groups[i / kBranches].add(below[i]);
        levels_.push_back(std::move(groups));
    }
}
