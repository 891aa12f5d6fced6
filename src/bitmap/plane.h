#pragma once

#include <cstdint>
#include <string_view>

#include "bitmap/format.h"
#include "bitmap/kernels/surface.h"
#include "foundation/rect.h"

class cmnColorPalette;

// What a plane is. Uniform planes, which are white, black or solid, are told by their flags: their
// memory is not read, and they may have none.
enum pntPlaneFlag : uint32_t {
    // `data` is a tile of width x height pixels that is laid over an area. Rows of packed tiles are
    // 32-bit words in the machine's byte order, first pixel in the top bits; of a tile with bytes
    // for pixels only the first pixel counts.
    pntPlaneTile = 0x1,
    pntPlaneForeign = 0x2,  // the memory is someone else's
    pntPlaneWhite = 0x4,
    pntPlaneBlack = 0x8,
    pntPlaneSolid = 0x20,          // every pixel is `solid`
    pntPlaneRuns = 0x40,           // coverage as runs, see below
    pntPlanePremultiplied = 0x80,  // colour samples are multiplied by alpha
    pntPlaneAbsent = 0x100,        // no memory; takes no part in layout, clearing or drawing
    pntPlaneOwn = 0x200,           // the memory was allocated for this plane alone
};

// Raster operations of copies.
enum pntRop : uint32_t {
    pntRopCopy = 0xCC,
    pntRopInvert = 0x33,  // NOT source
    pntRopAnd = 0x88,
    pntRopAndNot = 0x22,  // destination AND NOT source
    pntRopOr = 0xEE,
    pntRopXor = 0x66,
};

struct pntPlane_t;

// Which pixels of a rectangle are drawn: those whose bit is set in the mask, or all when there is
// no mask. The mask's pixel (x, y) lies on the rectangle's corner. A mask of runs only where the
// source says that it fillsRuns().
struct pntCover_t {
    const pntPlane_t* mask = nullptr;
    int32_t x = 0;
    int32_t y = 0;
};

// One plane of a bitmap. Rectangles are in its own pixels and are cut to its extent.
//
// With pntPlaneRuns the memory holds `height` u32 row ends and then `stride` u16 positions. The
// positions of a row end at its row end and begin at that of the row above. They are pairs, the
// first covered and the next uncovered x, in rising order, and close with one position that is the
// width, unless the last pair ends there already.
//
// Whatever draws into a plane gives a uniform one its pixels first, with memory of its own when it
// has none. Drawing a whole plane in one colour may change its flags only.
struct pntPlane_t {
    uint32_t flags = 0;  // pntPlaneFlag
    uint8_t* data = nullptr;
    uint64_t stride = 0;  // bytes per row; with pntPlaneRuns the number of positions
    int32_t width = 0;
    int32_t height = 0;
    uint32_t writes = 0;  // drawing operations since the plane was erased; 0 = its memory is white
    const cmnColorPalette* palette = nullptr;
    // With pntPlaneSolid: one pixel, or a byte full of packed ones, the first in its top bits.
    alignas(8) uint8_t solid[24] = {};

    bool isWhite() const { return (flags & pntPlaneWhite) != 0; }
    bool isBlack() const { return (flags & pntPlaneBlack) != 0; }
    bool isSolid() const { return (flags & pntPlaneSolid) != 0; }
    // Of one colour.
    bool isUniform() const {
        return (flags & (pntPlaneWhite | pntPlaneBlack | pntPlaneSolid)) != 0;
    }
    // Filled with rather than copied from: uniform, or a tile.
    bool isEndless() const { return isUniform() || (flags & pntPlaneTile) != 0; }
    bool isEmpty() const { return data == nullptr && !isEndless(); }

    void setWhite() { setUniform(pntPlaneWhite); }
    void setBlack() { setUniform(pntPlaneBlack); }
    // The first 20 bytes of `value` when `bytes` is left out.
    void setSolid(const void* value, uint32_t bytes = 20);

    // Bytes of the plane's memory: rows, or row ends and positions.
    uint64_t memorySize() const;
    // Memory for this plane alone, its content undefined; throws without memory.
    void getLocalStorage(const pntPlaneFormat_t& format);
    // Gives back memory from getLocalStorage().
    void freeLocalStorage() {
        if (flags & pntPlaneOwn)
            freeOwnMemory();
    }

    // White everywhere and not written since.
    void erase(const pntPlaneFormat_t& format);
    // Colour as it is below transparent pixels: 0 in each sample.
    void eraseColour(const pntPlaneFormat_t& format);
    // Makes the memory hold the pixels that the flags tell. Whoever writes through `data` calls
    // this first, and counts a write; whoever hands the memory to others, too.
    void settle(const pntPlaneFormat_t& format) { prepare(format, {}); }
    // The pixel that a uniform plane stands for; of any other its first one. 24 bytes.
    const uint8_t* pixelSource(const pntPlaneFormat_t& format) const;

    // In black and in white.
    void clearRect(const pntPlaneFormat_t& format, const cmnRectInt& rect);
    void fillRect(const pntPlaneFormat_t& format, const cmnRectInt& rect);
    void blackOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect);
    void whiteOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect);

    // From an endless source. `phase` is the pixel of a tile on the rectangle's corner; the tile
    // repeats without end.
    void fillSolid(const pntPlaneFormat_t& format, const pntPlane_t& source, const cmnRectInt& rect,
                   pntPoint_t phase, const pntCover_t& cover = {});
    // Whether fillSolid() takes masks of runs when this is the source: one colour, in whole bytes.
    bool fillsRuns(const pntPlaneFormat_t& format) const;
    // From a source with pixels of the same depth, its pixel (0, 0) on the rectangle's corner.
    void copy(const pntPlaneFormat_t& format, const pntPlane_t& source, const cmnRectInt& rect,
              const pntCover_t& cover = {});
    // Stretches a rectangle of the source over one of this plane, combining the two with a
    // pntRop. Both have the same depth. A source of runs is not stretched.
    void ropPlane(const pntPlaneFormat_t& format, const pntPlane_t& source,
                  const cmnRectInt& sourceRect, const cmnRectInt& rect, uint32_t rop);

    // Converts the pixels into another plane's format; that plane has the same size. Into a plane
    // of one alpha channel go the last samples of the pixels.
    void convert(const pntPlaneFormat_t& format, pntPlane_t& destination,
                 const pntPlaneFormat_t& destinationFormat) const;
    // The same for pixels that hold colour and, as their last sample, alpha.
    void splitAlpha(const pntPlaneFormat_t& format, pntPlane_t& colour,
                    const pntPlaneFormat_t& colourFormat, pntPlane_t& alpha,
                    const pntPlaneFormat_t& alphaFormat) const;
    // Looks at each pixel's last sample. True when all are either opaque or transparent.
    bool scanAlpha(const pntPlaneFormat_t& format, bool& allOpaque) const;
    // Colour times alpha; once, as pntPlanePremultiplied tells.
    void premultiply(const pntPlaneFormat_t& format, const pntPlane_t& alpha,
                     const pntPlaneFormat_t& alphaFormat);

    // Writes one BMP file. Sizes are those of the bitmap, for planes without pixels. A failure is
    // an event in the log.
    bool write(const pntPlaneFormat_t& format, std::u16string_view name, uint32_t bitmapWidth,
               uint32_t bitmapHeight) const;

  private:
    void freeOwnMemory();
    void setUniform(uint32_t state) {
        flags = (flags & ~(pntPlaneTile | pntPlaneWhite | pntPlaneBlack | pntPlaneSolid)) | state;
    }
    // settle(), but for a rectangle that is about to be overwritten.
    void prepare(const pntPlaneFormat_t& format, const cmnRectInt& rect);
    // Writes one pixel value into the memory, whatever the flags say.
    void paint(const pntPlaneFormat_t& format, const cmnRectInt& rect, const uint8_t* value,
               const pntCover_t& cover = {});
    void paintOutside(const pntPlaneFormat_t& format, const cmnRectInt& rect, const uint8_t* value);
    void fillBits(const pntPlaneFormat_t& format, const cmnRectInt& rect, bool ones);
    void ropBlt(const pntPlaneFormat_t& format, const pntPlane_t& source,
                const cmnRectInt& sourceRect, const cmnRectInt& rect, const cmnRectInt& clip,
                uint32_t rop);
};
