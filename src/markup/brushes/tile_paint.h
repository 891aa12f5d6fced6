#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "bitmap/band.h"
#include "bitmap/kernels/surface.h"
#include "bitmap/memory_budget.h"
#include "markup/brushes/tiled.h"
#include "markup/elements/paint.h"

class xamlStDraw;

// What is thrown when rendered pixels don't become a texture.
struct xamlTextureFailure {
    const char* location;
    const char* text;
};
constexpr xamlTextureFailure xamlImageOrTileFailure{"xamlImageBrush::draw",
                                                    "Texture creation failed"};
constexpr xamlTextureFailure xamlVisualFailure{"xamlVisualBrush::draw",
                                               "Texture creation failed UTOOM"};

// What xamlBrush::draw gets.
struct xamlBrushJob {
    const cmnRectInt& rect;
    xamlStDraw& walker;
    pntBitmap& coverage;
    pntBitmap* opacityMask;
    float opacity;
    pntBitmap& target;
    uint32_t& hints;

    // Paints rendered pixels, of which those in `painted` count. The coverage keeps what they
    // cover. Both bitmaps lie where they are painted.
    void paint(const pntBitmap& pixels, const pntBitmap& painted,
               const xamlTextureFailure& failure = xamlImageOrTileFailure) const;
    void paintNothing() const { coverage.clear(); }
};

// The coverage that a brush was given, or all of the rectangle when it got none.
class xamlBrushCoverage {
  public:
    xamlBrushCoverage(pntBitmap* given, const pntFormat_t& format, const cmnRectInt& rect) {
        if (!given) {
            given = &whole_.emplace(format, rect);
            given->planes[0].setBlack();
        }
        coverage_ = given;
    }
    operator pntBitmap&() const { return *coverage_; }

  private:
    std::optional<pntBitmapFeral> whole_;
    pntBitmap* coverage_;
};

// Gives a mask its memory and covers these pixels of it.
void xamlMaskOfParts(std::span<const cmnRectInt> parts, pntBitmapFeral& mask);

// Rows of pixels and of their coverage, which are copied together. Columns and rows count from the
// corner of the bitmaps, which stay locked and have the same place and size.
class xamlTileRows {
  public:
    xamlTileRows(pntBitmap& pixels, pntBitmap& coverage);
    // Inside of one bitmap, ranges must not overlap.
    void copy(const xamlTileRows& from, int32_t fromX, int32_t fromY, int32_t x, int32_t y,
              int32_t count);

  private:
    struct Plane {
        uint8_t* data;
        uint64_t stride;
        uint32_t bits;  // per pixel
    };
    Plane planes_[pntPlanesMax + 1];
    uint32_t count_ = 0;
};

// A rendered tile, or a part of one. The edge of a slanted one is repeated outwards: it lies
// between pixels and is copied to the nearest ones, and then needs up to one pixel beyond its
// shape.
class xamlTile : public pntMemUser, public cmnHeapObject {
  public:
    // The part counts from the corner of the tile's box.
    xamlTile(const pntFormat_t& format, const pntFormat_t& maskFormat, const cmnRectInt& part,
             pntMemMgr& memory);

    const cmnRectInt part;
    const pntFormat_t& format() const { return format_; }

    // Loads the bitmaps. True when the memory had been taken: they are transparent then and wait
    // for being rendered.
    bool lock();
    void unlock();
    void repeatEdges(const xamlTiler& tiler);

    pntBitmap& pixels() { return pixels_; }
    pntBitmap& coverage() { return coverage_; }

    void memoryReleased(pntMemBlk&) override { isRendered_ = false; }

  private:
    const pntFormat_t format_;
    const pntFormat_t maskFormat_;
    pntBitmapManaged pixels_;
    pntBitmapManaged coverage_;
    bool isRendered_ = false;
};

// Holds a tile's memory, and has it rendered before.
class xamlTileInUse {
  public:
    template <class Render>
    xamlTileInUse(xamlTile& tile, const Render& render) : tile(tile) {
        if (tile.lock())
            render();
        rows_.emplace(tile.pixels(), tile.coverage());
    }
    ~xamlTileInUse() { tile.unlock(); }
    xamlTileInUse(const xamlTileInUse&) = delete;
    xamlTileInUse& operator=(const xamlTileInUse&) = delete;

    xamlTile& tile;
    const xamlTileRows& rows() const { return *rows_; }

  private:
    std::optional<xamlTileRows> rows_;
};

// The rectangle of a job, transparent at first, in which tiles are laid side by side.
class xamlTileSheet {
  public:
    xamlTileSheet(const xamlBrushJob& job, const pntFormat_t& format);

    // Copies pixels of the sheet from a tile whose part holds them.
    void copy(const xamlTileInUse& from, const cmnRectInt& box, const cmnRectInt& pixels);
    void paint() { job_.paint(pixels_, painted_); }

  private:
    const xamlBrushJob& job_;
    xamlScratchBitmap pixels_;
    pntBitmapFeral painted_;
    std::optional<xamlTileRows> rows_;
};
