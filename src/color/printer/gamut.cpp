// The cube of device values is cut into small cubes, and each of those into five tetrahedra: one in
// the middle and four at corners. Neighbouring cubes are cut as each other's mirror images, so that
// their faces meet. The corners' colours make this a mesh in 'Jab ', whose surface are the faces
// with a colorant at 0 or at full. A table of the largest chroma by lightness and hue is taken from
// that surface; gamut_clip.cpp has the way from a colour to device values.
#include "color/printer/gamut.h"

#include <numbers>

#include "color/core/numbers.h"
#include "color/core/workers.h"

namespace {

// For cubes of even and of odd place. Bits 4, 2 and 1 of a corner are a step in the first, second
// and third colorant.
constexpr uint32_t kCuts[2][5][4] = {
    {{0, 3, 5, 6}, {3, 5, 6, 7}, {0, 4, 5, 6}, {0, 2, 3, 6}, {0, 1, 3, 5}},
    {{1, 2, 4, 7}, {2, 4, 6, 7}, {1, 4, 5, 7}, {1, 2, 3, 7}, {0, 1, 2, 4}},
};

// In whole tenths, a tetrahedron is either exactly flat or far from it.
double toTenths(float value, int origin) {
    constexpr double kFarthest = 10000;  // beyond any colour, and small enough for that to hold
    return (CmmToInteger<int32_t>(std::clamp(value / 0.1 + 0.5, -kFarthest, kFarthest)) -
            10 * origin) /
           10.0;
}

// What lies of a triangle within a range of lightness: five corners at most.
struct Polygon {
    std::array<CmmVector, 6> corners;
    size_t count = 0;

    // The part on one side of a lightness: above for the sign 1, below for -1.
    Polygon cut(double j, double sign) const {
        Polygon part;
        for (size_t i = 0; i < count && part.count + 2 <= corners.size(); i++) {
            const CmmVector &from = corners[i], &to = corners[(i + 1) % count];
            const bool inside = sign * (from.j - j) >= 0;
            if (inside)
                part.corners[part.count++] = from;
            if (inside != (sign * (to.j - j) >= 0))
                part.corners[part.count++] = from + (to - from) * ((j - from.j) / (to.j - from.j));
        }
        return part;
    }
};

// Enters lines of the a, b plane into one level of the chroma table.
template <int kHues>
class HueSweep {
  public:
    explicit HueSweep(std::array<float, kHues>& level) : level_(level) {}

    // The line is taken in pieces, one for each step of hue that it passes.
    void add(CmmVector from, CmmVector to) {
        if (from.cross(to).j < 0)
            std::swap(from, to);
        const CmmVector along = to - from;
        const int first = stepOf(from), turn = (stepOf(to) - first + kHues) % kHues;
        // A line turns by half a circle at most; more is a rounding error about no turn at all.
        const int steps = turn <= kHues / 2 + 1 ? turn : 0;
        double start = from.chroma();
        for (int i = 0; i < steps; i++) {
            const CmmVector& border = directions()[size_t((first + i + 1) % kHues)];
            const double share = from.cross(border).j / border.cross(along).j;
            const double end = (from + along * (share > 0 ? std::min(share, 1.0) : 0)).chroma();
            raise(first + i, start, end);
            start = end;
        }
        raise(first + steps, start, to.chroma());
    }

    // So near the axis, a point counts for every hue.
    void finish() {
        for (float& entry : level_)
            entry = nearAxis_ >= 0 ? std::max(entry, float(nearAxis_)) : entry;
    }

  private:
    static int stepOf(const CmmVector& v) { return int(v.hue() * kHues / 360) % kHues; }

    static const std::array<CmmVector, kHues>& directions() {
        static const auto table = [] {
            std::array<CmmVector, kHues> made;
            for (size_t i = 0; i < made.size(); i++) {
                const double angle = 2 * std::numbers::pi * double(i) / kHues;
                made[i] = {0, std::cos(angle), std::sin(angle)};
            }
            return made;
        }();
        return table;
    }

    void raise(int step, double start, double end) {
        float& own = level_[size_t(step % kHues)];
        float& opposite = level_[size_t((step + kHues / 2) % kHues)];
        const auto [least, most] = std::minmax(start, end);
        own = std::max(own, float(most));
        opposite = std::max(opposite, float(-least));
        if (least < 1)
            nearAxis_ = std::max(nearAxis_, most < 1 ? most : least);
    }

    std::array<float, kHues>& level_;
    double nearAxis_ = -1;
};

}  // namespace

CmmGamutBoundary::CmmGamutBoundary(const Model& model, uint32_t resolution)
    : resolution_(resolution) {
    samplePoints(model);
    for (uint32_t cube = 0; cube < resolution * resolution * resolution; cube++)
        addCube(
            {cube / resolution / resolution, cube / resolution % resolution, cube % resolution});
    for (size_t colorant = 0; colorant < 3; colorant++) {
        addFace(colorant, false);
        addFace(colorant, true);
    }
    CmmSpend(tetrahedra_.size() * CmmCost::tetrahedron);
    indexCubes();
    indexSurface();
    chromaTable_.resize(kLevels);
    CmmWorkersForEach(kLevels,
                      [&](uint32_t level) { chromaTable_[level] = largestChromas(int(level)); });
    fillHullTable();
}

void CmmGamutBoundary::samplePoints(const Model& model) {
    const uint32_t side = resolution_ + 1;
    points_.assign(side * side * side, CmmGamutPoint(CmmVector{}));
    CmmWorkersForEach(side, [&](uint32_t plane) {
        for (uint32_t point = plane * side * side; point < (plane + 1) * side * side; point++) {
            const CmmTriple jab = model(deviceOf(point));
            points_[point] = CmmGamutPoint(
                CmmVector{toTenths(jab[0], 0), toTenths(jab[1], 128), toTenths(jab[2], 128)});
        }
    });
    for (const CmmGamutPoint& point : points_)
        lightness_.add(point.j);
}

uint32_t CmmGamutBoundary::coordinateOf(uint32_t point, size_t colorant) const {
    for (size_t later = colorant + 1; later < 3; later++)
        point /= resolution_ + 1;
    return point % (resolution_ + 1);
}

CmmTriple CmmGamutBoundary::deviceOf(uint32_t point) const {
    CmmTriple device;
    for (size_t c = 0; c < 3; c++)
        device[c] = float(coordinateOf(point, c)) * 255.0f / float(resolution_);
    return device;
}

void CmmGamutBoundary::addCube(const std::array<uint32_t, 3>& place) {
    const uint32_t side = resolution_ + 1;
    for (const auto& corners : kCuts[(place[0] + place[1] + place[2]) % 2]) {
        std::ranges::transform(corners, tetrahedra_.emplace_back().begin(), [&](uint32_t corner) {
            return ((place[0] + (corner >> 2)) * side + place[1] + (corner >> 1 & 1)) * side +
                   place[2] + (corner & 1);
        });
    }
}

// Adds the triangles in which a colorant is 0, or full.
void CmmGamutBoundary::addFace(size_t colorant, bool full) {
    for (uint32_t index = 0; index < tetrahedra_.size(); index++) {
        Tetrahedron onFace;
        const auto end = std::ranges::copy_if(tetrahedra_[index], onFace.begin(), [&](uint32_t p) {
                             return coordinateOf(p, colorant) == (full ? resolution_ : 0);
                         }).out;
        if (end - onFace.begin() == 3)
            surface_.push_back({{onFace[0], onFace[1], onFace[2]}, index});
    }
}

CmmGamutTetrahedron CmmGamutBoundary::shapeOf(size_t tetrahedron) const {
    const auto [p0, p1, p2, p3] = tetrahedra_[tetrahedron];
    return {points_[p0], points_[p1], points_[p2], points_[p3]};
}

CmmGamutExtent CmmGamutBoundary::extentOf(size_t tetrahedron) const {
    CmmGamutExtent extent;
    for (const uint32_t point : tetrahedra_[tetrahedron])
        extent.add(points_[point]);
    if (extent.chroma.high < 0.001)
        extent.hue = {0, 360};
    else if (extent.hue.high - extent.hue.low > 180)
        std::swap(extent.hue.low, extent.hue.high);
    return extent;
}

// Flat tetrahedra are of no use to any search.
void CmmGamutBoundary::indexCubes() {
    std::vector<CmmGamutExtent> extents(tetrahedra_.size() / kPerCube);
    for (size_t index = 0; index < tetrahedra_.size(); index++) {
        if (const double volume = shapeOf(index).volume(); volume > 0) {
            volume_ += volume;
            extents[index / kPerCube].add(extentOf(index));
        }
    }
    cubeTree_ = CmmExtentTree(std::move(extents));
}

void CmmGamutBoundary::indexSurface() {
    std::vector<CmmGamutExtent> extents(surface_.size());
    for (size_t index = 0; index < surface_.size(); index++) {
        for (const uint32_t point : surface_[index].points)
            extents[index].add(points_[point]);
    }
    surfaceTree_ = CmmExtentTree(std::move(extents));
}

// The whole thickness of the level counts, so that no colour of the gamut is beyond its entry.
std::array<float, CmmGamutBoundary::kHues> CmmGamutBoundary::largestChromas(int level) const {
    const double width = (lightness_.high - lightness_.low) / (kLevels - 1);
    const double bottom = std::min(lightness_.low + level * width, lightness_.high);
    std::array<float, kHues> entries;
    entries.fill(kNoBoundary);
    CmmSpend(surface_.size() * CmmCost::shape);
    HueSweep<kHues> sweep(entries);
    for (const Triangle& triangle : surface_) {
        const auto [p0, p1, p2] = triangle.points;
        const Polygon whole{{points_[p0], points_[p1], points_[p2]}, 3};
        const Polygon part = whole.cut(bottom, 1).cut(bottom + width, -1);
        for (size_t i = 0; i < part.count; i++)
            sweep.add(part.corners[i], part.corners[(i + 1) % part.count]);
    }
    sweep.finish();
    // A hue in which no surface lies takes the entry of the next one below it that has any.
    for (size_t i = 1; i < 2 * kHues; i++) {
        if (entries[i % kHues] == kNoBoundary)
            entries[i % kHues] = entries[(i - 1) % kHues];
    }
    return entries;
}
