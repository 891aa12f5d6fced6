#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "markup/brushes/tiled.h"

// Where the tiles of a brush lie on the device: parallelograms without gaps, of which each pixel
// belongs to exactly one.
class xamlTiler {
  public:
    // The number of a tile from the viewport's own, along the viewport's edges.
    struct Cell {
        int64_t across = 0;
        int64_t down = 0;
        auto operator<=>(const Cell&) const = default;
    };
    // In device pixels.
    struct Corner {
        double x;
        double y;
    };

    // `transform` leads from the viewport to the device.
    xamlTiler(const cmnMatrix& transform, const cmnRect& viewport, xamlTileMode mode);

    // False when the tiles have no area, or no place that numbers can tell. The operations below
    // need a true answer.
    explicit operator bool() const noexcept { return good_; }

    // In which directions a tile is mirrored.
    static constexpr uint32_t flipsX = 1;
    static constexpr uint32_t flipsY = 2;
    uint32_t flips(const Cell& cell) const {
        return (mirrorsX_ && cell.across & 1 ? flipsX : 0u) |
               (mirrorsY_ && cell.down & 1 ? flipsY : 0u);
    }
    // Of the box around a tile: its top left corner, and from there to the opposite one.
    Corner cornerOf(const Cell& cell) const {
        const auto across = static_cast<double>(cell.across), down = static_cast<double>(cell.down);
        return {corner_.x + across * right_.x + down * below_.x,
                corner_.y + across * right_.y + down * below_.y};
    }
    const Corner& size() const { return size_; }
    // Edges run along the device's axes.
    bool isUpright() const { return isUpright_; }
    // Too large to count its pixels from its corner.
    bool isHuge() const { return std::max(size_.x, size_.y) >= 1 << 24; }

    // Some pixels of a tile.
    struct Part {
        Cell cell;
        cmnRectInt pixels;
        // The box around the tile, laid on whole pixels. An upright tile has all pixels of its box:
        // sizes differ by one then. Those of slanted tiles are equal.
        cmnRectInt box;
    };
    // Calls draw(part) until each pixel of the rectangle had its turn once: in blocks for upright
    // tiles, in runs of one row for others.
    template <class Draw>
    void eachPart(const cmnRectInt& rect, Draw&& draw) const {
        const std::vector<Strip> columns = columnsIn(rect);
        for (int32_t y = rect.y0, bottom = y; y < rect.y1; y = bottom) {
            const Strip row = isUpright_ ? stripOf(y, corner_.y, size_.y) : Strip{};
            size_t parts = 0;
            for (int32_t x = rect.x0; x < rect.x1; ++parts) {
                Part part = isUpright_ ? blockFrom(x, y, columns[parts], row) : runFrom(x, y);
                part.pixels.x1 = x = std::min(part.pixels.x1, rect.x1);
                part.pixels.y1 = bottom = std::min(part.pixels.y1, rect.y1);
                draw(std::as_const(part));
            }
            cmnMeter::charge(cmnCost::tile, parts);
        }
    }

    struct Visible {
        Part all;  // its pixels: the rectangle around the parts
        std::vector<cmnRectInt> parts;
    };
    // The same tile by tile. A thin slanted one comes in several pieces, so that the rectangles
    // around these hold little else.
    void eachVisible(const cmnRectInt& rect,
                     const std::function<void(const Visible&)>& visit) const;

    // Some pixels of a row, counted from a given one.
    struct Span {
        int32_t start = 0;
        int32_t end = 0;
        // The edge there goes rather down than across.
        bool steepStart = false;
        bool steepEnd = false;
        bool isEmpty() const { return start >= end; }
    };
    // Of `width` pixels from (x, y) on, in a slanted tile whose box begins at (0, 0): those whose
    // middle lies inside, and not on an edge as far as rounding can tell.
    Span innerSpan(int32_t x, int32_t y, int32_t width) const;

  private:
    // One coordinate of the lattice, whose integers are the edges between tiles.
    struct Axis {
        double x = 0;  // its change from pixel to pixel
        double y = 0;
        double start = 0;

        double at(Corner p) const { return start + p.x * x + p.y * y; }
    };
    // The row or column of upright tiles that a pixel belongs to.
    struct Strip {
        double number = 0;  // from the viewport's own tile, down or to the right
        int32_t from = 0;
        int32_t to = 0;
    };
    static Strip stripOf(int32_t pixel, double corner, double size);
    std::vector<Strip> columnsIn(const cmnRectInt& rect) const;
    // Pixels of one tile that begin with this one and go on to the right, or also downwards.
    Part blockFrom(int32_t x, int32_t y, const Strip& column, const Strip& row) const;
    Part runFrom(int32_t x, int32_t y) const;

    bool good_ = false;
    bool isUpright_ = false;
    bool mirrorsX_;
    bool mirrorsY_;
    Axis across_;
    Axis down_;
    Corner right_{};  // from tile to tile
    Corner below_{};
    Corner corner_{};  // of the box around the viewport's own tile
    Corner size_{};
};
