#pragma once

#include <cstdint>
#include <string_view>

#include "bitmap/format.h"
#include "bitmap/plane.h"
#include "foundation/memory.h"
#include "foundation/rect.h"

// Up to eight planes of pixels over one rectangle of device space. Where the planes' memory comes
// from is the matter of the derived classes (band.h).
//
// Rectangles are in device pixels, as the origin is; what lies outside a bitmap is cut off. Whoever
// draws into or reads from a bitmap calls lock() before and unlock() after; only managed bitmaps do
// anything there.
class pntBitmap : public cmnHeapObject {
  public:
    using Plane_t = pntPlane_t;
    using Format_t = pntFormat_t;
    using PlaneFormat_t = pntPlaneFormat_t;

    // Only the first format->planeCount count.
    pntPlane_t planes[pntPlanesMax];
    // Device position of pixel (0, 0). May be moved at any time.
    int32_t x = 0;
    int32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    // Not owned; outlives the bitmap, or is replaced by an equal one. Changed by setFormat().
    const pntFormat_t* format;

    // A coverage mask (pntFormatMask) begins white: nothing covered.
    pntBitmap(const pntFormat_t& format, uint32_t width, uint32_t height);
    pntBitmap(const pntFormat_t& format, const cmnRectInt& rect);
    pntBitmap(const pntBitmap&) = delete;
    pntBitmap& operator=(const pntBitmap&) = delete;
    virtual ~pntBitmap() { freeLocalStorage(); }

    cmnRectInt rect() const;
    uint32_t planeCount() const { return format->planeCount; }
    // The first alpha or object-tag plane, or -1.
    int alphaPlaneIndex() const;
    int tagPlaneIndex() const;
    // A rectangle of the bitmap, and the whole, in a plane's own pixels.
    cmnRectInt toPlane(uint32_t index, const cmnRectInt& rect) const;
    static cmnRectInt planeRect(const pntPlane_t& plane) {
        return {0, 0, plane.width, plane.height};
    }

    // To background. In a format with alpha that is transparent, or opaque white when asked for.
    virtual void clear(bool opaque = false);
    virtual void load() {}
    virtual void lock() {}
    // The pixels are lost, also by a change of format.
    virtual void resize(uint32_t width, uint32_t height) = 0;
    virtual void setFormat(const pntFormat_t& newFormat) { format = &newFormat; }
    // Makes every pixel of a plane the given one (at most 20 bytes of it are read).
    virtual void setPlane(uint32_t /*index*/, const void* /*value*/) {}
    // How soon the memory may be taken while unlocked: 0, 256 or 512, the highest first.
    virtual void setPriority(uint32_t /*priorityClass*/) {}
    virtual void unload() {}
    virtual void unlock() {}

    // Some plane holds something else than white.
    bool isDirty() const;
    // The part of a rectangle that the bitmap covers: of a mask the box around its covered pixels,
    // of pixels with alpha the one around those that aren't clear.
    cmnRectInt contentBounds(const cmnRectInt& rect) const;

    // Give every plane its pixels (pntPlane_t::settle): before the memory is read by others, and,
    // counting a write, before pixels are written through `data`.
    void settle();
    void beginWrite();

    void clearRect(const cmnRectInt& rect);  // black, in a mask: covered
    // Outside of the rectangle: transparent, or without alpha white.
    void clearOutside(const cmnRectInt& rect);
    // Combines a rectangle of a bitmap of the same format with one of this, stretching it.
    void copyRect(const pntBitmap& source, const cmnRectInt& sourceRect, const cmnRectInt& rect,
                  uint32_t rop);

    // Drawing through a coverage mask, within a rectangle. The texture is in this bitmap's format.
    // Its pixel (0, 0) lies on the rectangle's corner, whatever its origin is; that tells which
    // pixel of an endless tile lies there.
    //
    // Replaces the covered pixels.
    void stencilAny(const pntBitmap& mask, const pntBitmap& texture, const cmnRectInt& rect);
    // Composites, weighted by an opacity of 0 to 1 and by an opacity mask: a bitmap with one 8- or
    // 16-bit sample a pixel, which covers the rectangle. Packed planes and those with a resolution
    // of their own hold no mixtures: they take what is opaque; anything else throws.
    void fillTexture(const pntBitmap& mask, const pntBitmap& texture, const cmnRectInt& rect,
                     float opacity, const pntBitmap* opacityMask = nullptr);

    // The format to draw an image of format `native` in, colours unchanged. False when it can be
    // drawn as it is, and when there is none (the latter is an event).
    static bool workingFormat(const pntFormat_t& native, pntFormat_t& working);
    // Converts the pixels plane by plane; both have the same size.
    void convertInto(pntBitmap& destination, bool alphaOnly = false) const;
    // Colour times alpha, and back; nothing when the planes are so already.
    void premultiply();
    void undoPreMultAlpha();
    // The mean colour, in the encoding of the bitmap's first plane, and the mean opacity below a
    // mask of the bitmap's size. Opacity 0 when that covers nothing.
    void averageColor(pntColor_t& color, const pntBitmap& mask) const;

    // Writes BMP files named after `name`, one a plane; see bmp_file.cpp.
    bool write(std::u16string_view name) const;

  protected:
    // Lays the planes out one after the other in the buffer and returns the bytes they take; with
    // a null buffer it only computes that. Solid planes keep their state.
    uint64_t layoutPlanes(uint8_t* buffer);
    static uint64_t layoutSize(const pntFormat_t& format, uint32_t width, uint32_t height);
    // Size and stride of a plane, from the bitmap's size.
    void shapePlane(uint32_t index);
    // Back to planes without content and memory, as after construction.
    void resetPlanes();
    void freeLocalStorage();
};
