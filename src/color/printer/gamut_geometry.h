// The shapes of which a gamut is made, in J, a, b with a and b around 0.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "color/core/work.h"

struct CmmVector {
    double j, a, b;

    bool operator==(const CmmVector&) const = default;
    CmmVector operator+(const CmmVector& v) const { return {j + v.j, a + v.a, b + v.b}; }
    CmmVector operator-(const CmmVector& v) const { return {j - v.j, a - v.a, b - v.b}; }
    CmmVector operator*(double factor) const { return {j * factor, a * factor, b * factor}; }
    double dot(const CmmVector& v) const { return j * v.j + a * v.a + b * v.b; }
    CmmVector cross(const CmmVector& v) const {
        return {a * v.b - b * v.a, b * v.j - j * v.b, j * v.a - a * v.j};
    }

    double chroma() const { return std::sqrt(a * a + b * b); }
    double hue() const;  // in degrees, 0 to 360
};

// A colour with its polar coordinates at hand.
struct CmmGamutPoint : CmmVector {
    explicit CmmGamutPoint(const CmmVector& v) : CmmVector(v), radius(chroma()), angle(hue()) {}
    double radius, angle;
};

// At first empty.
struct CmmRange {
    double low = INFINITY, high = -INFINITY;

    void add(double value) { add({value, value}); }
    void add(const CmmRange& other) {
        low = std::min(low, other.low);
        high = std::max(high, other.high);
    }
    bool holds(double value) const { return value >= low && value <= high; }
    double nearest(double value) const { return std::max(low, std::min(value, high)); }
};

// What some points span. A range of hues whose low end is above its high end runs through 0.
struct CmmGamutExtent {
    CmmRange j, a, b, chroma, hue;

    void add(const CmmGamutPoint& point);
    void add(const CmmGamutExtent& other);

    // The square of a distance in lightness (which counts five times), chroma and hue. Any result
    // above `limit` stands for all that are.
    double distanceSquared(const CmmGamutPoint& point, double limit) const;
};

class CmmGamutTetrahedron {
  public:
    CmmGamutTetrahedron(const CmmVector& v0, const CmmVector& v1, const CmmVector& v2,
                        const CmmVector& v3);

    double volume() const { return flat() ? 0 : std::abs(determinant_) / 6; }
    bool flat() const { return std::abs(determinant_) <= 1e-6; }
    bool contains(const CmmVector& point) const;
    // The share of each vertex in the point, which may lie outside. Requires that it is not flat.
    std::array<double, 4> weights(const CmmVector& point) const;

  private:
    CmmVector origin_;
    std::array<CmmVector, 3> normals_;  // of the faces opposite the other vertices
    double determinant_;
};

// Finds things by their extents. Neighbours in their order should be neighbours in space.
class CmmExtentTree {
  public:
    CmmExtentTree() = default;
    explicit CmmExtentTree(std::vector<CmmGamutExtent> extents);

    // Calls `visit` with the index of each thing whose extent `matters`, in their order, until it
    // returns false. What matters for an extent has to for every extent around it.
    template <class Matters, class Visit>
    void search(const Matters& matters, const Visit& visit) const {
        size_t visits = 0;
        searchBelow(levels_.size() - 1, 0, matters, visit, visits);
    }

  private:
    static constexpr size_t kBranches = 4;
    // No search visits more: a real device needs a few hundred at most, and a made-up one whose
    // colours all overlap must not take hours.
    static constexpr size_t kMostVisits = 2048;

    template <class Matters, class Visit>
    bool searchBelow(size_t level, size_t first, const Matters& matters, const Visit& visit,
                     size_t& visits) const {
        const std::vector<CmmGamutExtent>& extents = levels_[level];
        CmmSpend(kBranches * CmmCost::shape);
        for (size_t i = first; i < std::min(first + kBranches, extents.size()); i++) {
            if (!matters(extents[i]))
                continue;
            if (level > 0 ? !searchBelow(level - 1, i * kBranches, matters, visit, visits)
                          : !visit(i) || ++visits == kMostVisits)
                return false;
        }
        return true;
    }

    // The things, then their groups, then the groups of those, up to a single group.
    std::vector<std::vector<CmmGamutExtent>> levels_{1};
};
