#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

#include "bitmap/kernels/surface.h"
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

    // `transform` leads from the viewport to the device. `content` is the part of each tile that
    // holds something; (0, 0, 1, 1) is all of it.
    xamlTiler(const cmnMatrix& transform, const cmnRect& viewport, xamlTileMode mode,
              const cmnRect& content = {0, 0, 1, 1});

    // False when the tiles have no area, or no place that numbers can tell. The operations below
    // need a true answer.
    explicit operator bool() const noexcept { return good_; }

    // In which directions a tile is mirrored.
    static constexpr uint32_t flipsX = 1;
    static constexpr uint32_t flipsY = 2;
    uint32_t flips(const Cell& cell) const {
        return (across_.mirrors && cell.across & 1 ? flipsX : 0u) |
               (down_.mirrors && cell.down & 1 ? flipsY : 0u);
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
    // Too large to count its pixels from its corner: position and box don't apply.
    bool isHuge() const { return std::max(size_.x, size_.y) >= 1 << 24; }

    // The device pixel on which that corner is laid.
    pntPoint_t position(const Cell& cell) const {
        const Corner corner = cornerOf(cell);
        return {cmnRoundToPixel(corner.x), cmnRoundToPixel(corner.y)};
    }
    // The pixels of a tile, counted from its position, and some around it.
    const cmnRectInt& box() const { return box_; }

    // Calls draw(y, x0, x1, cell) for the pixels x0 to x1 - 1 of each row that belong to the
    // content of one tile.
    template <class Draw>
    void eachRun(const cmnRectInt& rect, Draw&& draw) const {
        eachRunOf(across_, down_, {0, 0}, rect, draw);
    }
    // The same for one tile with the given flips, whose corner lies exactly at (0, 0), and without
    // the pixels whose centre lies on its edge, as far as rounding can tell: calls draw(y, x0, x1).
    template <class Draw>
    void eachInnerRun(uint32_t flips, const cmnRectInt& rect, Draw&& draw) const {
        const Cell own{flips & flipsX ? 1 : 0, flips & flipsY ? 1 : 0};
        eachRunOf(across_.inner(), down_.inner(), cornerOf(own), rect,
                  [&](int32_t y, int32_t x0, int32_t x1, const Cell& cell) {
                      if (cell == own)
                          draw(y, x0, x1);
                  });
    }

    // A tile's pixels in a rectangle, or those in some of its rows.
    struct Visible {
        Cell cell;
        cmnRectInt rect;               // around them
        std::vector<cmnRectInt> runs;  // of one row each
    };
    // A thin slanted tile comes in several parts, so that their rectangles hold little else.
    void eachVisible(const cmnRectInt& rect,
                     const std::function<void(const Visible&)>& visit) const;

    // For upright tiles: calls draw(cell, pixels) for each one that meets the rectangle, with all
    // of its pixels. Edges lie at the nearest whole pixel, so that sizes differ by one.
    template <class Draw>
    void eachBlock(const cmnRectInt& rect, Draw&& draw) const {
        const auto edge = [](double corner, double size, double i) {
            return cmnRoundToPixel(corner + i * size);
        };
        const double left = std::floor((rect.x0 - corner_.x) / size_.x);
        for (double row = std::floor((rect.y0 - corner_.y) / size_.y);
             edge(corner_.y, size_.y, row) < rect.y1; ++row) {
            const int32_t y0 = edge(corner_.y, size_.y, row),
                          y1 = edge(corner_.y, size_.y, row + 1);
            int32_t x0 = edge(corner_.x, size_.x, left), x1;
            for (double column = left; x0 < rect.x1; ++column, x0 = x1) {
                x1 = edge(corner_.x, size_.x, column + 1);
                cmnMeter::charge(cmnCost::tile);
                const cmnRectInt pixels{x0, y0, x1, y1};
                const double x = corner_.x + (column + 0.5) * size_.x,
                             y = corner_.y + (row + 0.5) * size_.y;
                if (!cmnRectIsEmpty(cmnRectIntersectTo(pixels, rect)))
                    draw(Cell{across_.at(x, y).cell, down_.at(x, y).cell}, pixels);
            }
        }
    }

  private:
    struct Place {
        int64_t cell;
        bool isInside;
        double run;  // pixels up to the next change
    };
    // One coordinate of the lattice, whose integers are the edges between tiles.
    struct Axis {
        double x = 0;  // its change from pixel to pixel
        double y = 0;
        double start = 0;
        double low = 0;  // of the content
        double high = 1;
        bool mirrors = false;

        Axis inner() const {
            const double margin = (std::fabs(x) + std::fabs(y)) / 64;
            Axis inner = *this;
            inner.low += margin;
            inner.high -= margin;
            return inner;
        }
        Place at(double px, double py) const {
            const double value = start + px * x + py * y;
            const double whole = std::floor(value), part = value - whole;
            const auto cell = static_cast<int64_t>(whole);
            const bool mirrored = mirrors && cell & 1;
            const double from = mirrored ? 1 - high : low, to = mirrored ? 1 - low : high;
            double run = 1e9;
            if (x > 0)
                run = std::ceil(((part < from ? from : part < to ? to : 1) - part) / x);
            else if (x < 0)
                run = std::floor((part - (part >= to ? to : part >= from ? from : 0)) / -x) + 1;
            return {cell, part >= from && part < to, run};
        }
    };
    template <class Draw>
    static void eachRunOf(const Axis& acrossAxis, const Axis& downAxis, Corner origin,
                          const cmnRectInt& rect, Draw&& draw) {
        for (int32_t y = rect.y0; y < rect.y1; ++y) {
            uint64_t runs = 0;
            for (int32_t x = rect.x0; x < rect.x1; ++runs) {
                const double px = x + origin.x + 0.5, py = y + origin.y + 0.5;
                const Place across = acrossAxis.at(px, py), down = downAxis.at(px, py);
                const double run = std::clamp(std::min(across.run, down.run), 1.0,
                                              static_cast<double>(rect.x1) - x);
                const int32_t end = x + static_cast<int32_t>(run);
                if (across.isInside && down.isInside)
                    draw(y, x, end, Cell{across.cell, down.cell});
                x = end;
            }
            cmnMeter::charge(cmnCost::tile, runs);
        }
    }

    bool good_ = false;
    bool isUpright_ = false;
    Axis across_;
    Axis down_;
    Corner right_{};  // from tile to tile
    Corner below_{};
    Corner corner_{};  // of the box around the viewport's own tile
    Corner size_{};
    cmnRectInt box_;
};
