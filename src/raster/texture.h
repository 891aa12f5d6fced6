#pragma once

#include <cstdint>
#include <utility>

#include "bitmap/band.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "raster/recent.h"

class cfgBase;
class pntOut;

// What a brush paints with: one colour, or the pixels of an image, in the format of the bitmap that
// is drawn into. Counted, since the texture cache may hold it, too.
class pntTexture : public pntBitmapStatic {
  public:
    pntTexture(const pntFormat_t& format, uint32_t width, uint32_t height, uint32_t hints)
        : pntBitmapStatic(format, width, height), hints(hints) {}
    ~pntTexture() override;

    void addRef() noexcept { ++references_; }
    void release() noexcept {
        if (--references_ == 0)
            delete this;
    }

    const uint32_t hints;  // IMO_HINT_*, that it was made for

    // Textures of one colour can be found again by it: the colour, in the encoding of the format,
    // and its space. Null for all others.
    virtual const pntColor_t* keyColor() const { return nullptr; }
    virtual uint32_t keyFormat() const { return pntSpaceNone; }
    // What the texture counts in the cache.
    virtual uint64_t memorySize() const { return 472; }
    // Refers to memory that may change or go.
    virtual bool isCacheExempt() const { return true; }

    // Unlocks the bitmap when the texture goes.
    void keepLocked(pntBitmap& viewed) noexcept { viewed_ = &viewed; }

    // Tiles of less than 8 bits a pixel come from the device as bytes, in the order of the pixels;
    // drawing takes words (pntPlane_t). Tiles in foreign memory are used as they are.
    void swapPackedWords();

  private:
    uint32_t references_ = 1;
    pntBitmap* viewed_ = nullptr;
};

// One colour, kept in the plane records.
class pntTextureStaticSolid : public pntTexture {
  public:
    pntTextureStaticSolid(const pntFormat_t& format, const pntColor_t& color, uint32_t hints);
};

// Views the planes of an image, which stays as it is and where it is as long as the texture.
class pntTextureStaticImage : public pntTexture {
  public:
    pntTextureStaticImage(const pntFormat_t& format, const pntBitmap& image, uint32_t hints);
};

// Makes textures: in the page's own formats itself, in those of bands through the output. Of the
// latter it keeps those of one colour, up to a number of bytes and of textures, the most recently
// used ones.
class pntTextureCache {
  public:
    pntTextureCache(pntOut& output, const cfgBase& configuration);

    // The colour is in the encoding of the format. Null, after an event, when there is none.
    cmnRef<pntTexture> solidTexture(uint32_t space, const pntColor_t& color,
                                    const pntFormat_t& format, const cmnRect& bounds,
                                    uint32_t& hints);
    cmnRef<pntTexture> imageTexture(const pntBitmap& image, const pntFormat_t& format,
                                    const cmnRect& bounds, uint32_t& hints);

    // The formats of the page's bands; true when they are new ones, which empties the cache.
    bool setFormats(const pntFormat_t& color, const pntFormat_t& gray);
    // Off, it neither finds nor keeps textures. It stays off when it has no room at all.
    void enable(bool on) { enabled_ = on && byteLimit_ > 0; }
    void clear();

    uint32_t count() const { return textures_.count(); }
    uint64_t bytesUsed() const { return bytesUsed_; }
    uint32_t hits() const { return hits_; }

  private:
    void insert(uint32_t hash, cmnRef<pntTexture> texture);
    bool makeRoom(uint64_t bytes);

    pntOut& output_;
    const uint64_t byteLimit_;
    const uint32_t countLimit_;  // 0: none
    bool enabled_;
    uint64_t bytesUsed_ = 0;
    uint32_t hits_ = 0;
    pntFormat_t formats_[2];  // of bands, in colour and in gray
    pntRecent<cmnRef<pntTexture>> textures_;
};
