#pragma once

#include <cstdint>

#include "bitmap/bitmap.h"
#include "bitmap/memory_budget.h"
#include "foundation/memory.h"

class cfgBase;
class pntOut;

// A bitmap that owns one buffer for all its planes: scratch bitmaps, masks, targets.
class pntBitmapFeral : public pntBitmap {
  public:
    // Without memory; alloc() gets it. Uniform planes need none.
    pntBitmapFeral(const pntFormat_t& format, const cmnRectInt& rect) : pntBitmap(format, rect) {}
    // A coverage mask of runs, laid out as pntPlane_t tells and copied from the caller. At most
    // 65535 pixels wide; throws when it is wider.
    pntBitmapFeral(const pntFormat_t& format, const cmnRectInt& rect, const uint32_t* rowEnds,
                   const uint16_t* runs, uint32_t runCount);

    // Throws without memory. The content is undefined until clear(), but for masks, which are
    // white, and for the colour of formats with alpha, which is 0.
    void alloc();
    void resize(uint32_t width, uint32_t height) override;
    // Like a resize when there is memory.
    void setFormat(const pntFormat_t& newFormat) override;

  private:
    cmnBlock<uint8_t[]> buffer_;
    uint64_t capacity_ = 0;
};

// A bitmap over planes that somebody else owns and keeps alive.
class pntBitmapStatic : public pntBitmap {
  public:
    // `planeRecords`: as many as the format has planes, or null.
    pntBitmapStatic(const pntFormat_t& format, uint32_t width, uint32_t height,
                    const pntPlane_t* planeRecords = nullptr);
    pntBitmapStatic(const pntFormat_t& format, const cmnRectInt& rect,
                    const pntPlane_t* planeRecords = nullptr);
    // A part of another bitmap, in its format, for reading: of a packed plane whose part doesn't
    // begin on a byte it is a copy. Not for masks of runs.
    pntBitmapStatic(const pntBitmap& source, const cmnRectInt& part);

    void setPlaneRecord(uint32_t index, const pntPlane_t& record);
    void resize(uint32_t width, uint32_t height) override;
    void setPlane(uint32_t index, const void* value) override;
};

// A bitmap within the memory budget: while unlocked, its pixels may be lost.
class pntBitmapManaged : public pntBitmap, public pntMemBlk {
  public:
    // Loads at once, unless the size is 0.
    pntBitmapManaged(const pntFormat_t& format, uint32_t width, uint32_t height, pntMemUser& owner,
                     uint8_t priority);
    pntBitmapManaged(const pntFormat_t& format, const cmnRectInt& rect, pntMemUser& owner,
                     uint8_t priority);

    // Nothing when the format's id and the size are the same.
    void setFormatAndSize(const pntFormat_t& newFormat, uint32_t width, uint32_t height);
    // A locked bitmap stays locked. An unlocked one is loaded again after a change of format, not
    // after a mere change of size.
    void resize(uint32_t width, uint32_t height) override;
    void setFormat(const pntFormat_t& newFormat) override;
    // When all planes are solid, the bitmap needs no memory and is unlocked.
    void setPlane(uint32_t index, const void* value) override;
    void setPriority(uint32_t priorityClass) override;

    void load() override { pntMemBlk::load(); }
    void lock() override { pntMemBlk::lock(); }
    void unlock() override { pntMemBlk::unlock(); }
    // The pixels are void; the memory stays for the next load, or until others need it.
    void unload() override { forget(); }

  protected:
    void loadNotify() override;
    uint64_t dataSize() override { return layoutPlanes(nullptr); }

  private:
    void change(const pntFormat_t& newFormat, uint32_t newWidth, uint32_t newHeight);
};

// The band of the side that is being drawn. Its memory comes from the output and serves all bands
// of the side, in either of two formats.
class pntBand : public pntBitmap {
  public:
    // Begins in the colour format, 0 x 0 pixels large and without memory. `area` is what the bands
    // cover together; throws when that has no width.
    pntBand(const pntFormat_t& color, const pntFormat_t& gray, const cmnRectInt& area,
            const cfgBase& configuration, pntOut& output);
    ~pntBand() override;

    uint32_t maxWidth() const { return maxWidth_; }
    uint32_t maxHeight() const { return maxHeight_; }  // rows of all bands but the last
    const cmnRectInt& area() const { return area_; }
    const pntFormat_t& colorFormat() const { return color_; }
    const pntFormat_t& grayFormat() const { return gray_; }

    // Up to the largest size; throws beyond it. The first one that isn't empty gets the memory.
    void resize(uint32_t width, uint32_t height) override;
    // One of the two formats above, or a format of the same id.
    void setFormat(const pntFormat_t& newFormat) override;

    // The memory, where the planes lie from the first on; null before the first resize. Whoever
    // reads it calls settle() first.
    uint8_t* memory() const { return memory_; }
    // Leaves the memory to the caller. The next resize gets fresh memory.
    uint8_t* takeMemory();

  private:
    void layout();

    pntFormat_t color_;
    pntFormat_t gray_;
    cmnRectInt area_;
    pntOut& output_;
    uint8_t* memory_ = nullptr;
    uint64_t memorySize_ = 0;
    uint32_t maxWidth_ = 0;
    uint32_t maxHeight_ = 0;
};
