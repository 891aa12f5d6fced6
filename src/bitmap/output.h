#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "bitmap/format.h"
#include "device/imo.h"
#include "foundation/rect.h"

class pntBand;
class pntBitmap;
class pntTexture;
class xpsProfile;

// Why the last operation of the output failed; 0 after one that succeeded.
enum pntOutStatus : uint32_t {
    pntOutSuccess = 0,
    pntOutUnspecified = 1,
    pntOutOutOfMemory = 3,
    pntOutInvalidParam = 4,
    pntOutBufferTooSmall = 5,
    pntOutWriteFailure = 6,
    pntOutBadFile = 7,
    pntOutBadPrinter = 8,
    pntOutColorSystem = 9,
    pntOutUnsupported = 10,
    pntOutConversion = 13,  // the profiles of the colours allow none
    pntOutIncompatible = 15,
    pntOutCancelled = 16,
    pntOutRedrive = 17,  // the device asks for the document or job to be driven again
};

// The sheet being printed, as the device answered it. Lengths in device pixels.
struct pntMedia {
    uint32_t xRes = 0;
    uint32_t yRes = 0;
    int32_t width = 0;
    int32_t height = 0;
    cmnRectInt printable;
    uint16_t inputBin = 0;
    char mediaType[32] = {};
    uint32_t duplex = IMO_DUPLEX_NONE;
    bool landscape = false;
    bool mirrored = false;
    bool rotate180 = false;
    bool backSideFlip = false;
    bool rotateArea = false;
    // Pixels as the device's colours are computed, and the planes that bands and textures have.
    // When the device has only colour or only gray, the other pair is a copy.
    pntFormat_t colorDevice;
    pntFormat_t grayDevice;
    pntFormat_t colorBand;
    pntFormat_t grayBand;
};

// The job's consumer as drawing and device modules know it: it keeps the caches.
class pntConsumer {
  public:
    // IMX_CACHE_* bits. A device module may ask for it on any thread and while the caches are in
    // use: the purge waits for purgeNow, which the job's thread calls before it draws a band.
    virtual void purgeCaches(uint32_t mask) = 0;
    virtual void purgeNow() = 0;

  protected:
    ~pntConsumer() = default;
};

// What the rasterizer draws on; of documents it knows nothing. Bool results are true on success,
// the reason of a failure is in `status`; questions about the device leave their out values alone
// when they answer false.
//
// The bodies here are those of an output without a device: conversions and textures are
// unsupported, and no capability is there.
class pntOut {
  public:
    uint32_t status = pntOutSuccess;
    pntMedia media;

    pntOut() = default;
    pntOut(const pntOut&) = delete;
    pntOut& operator=(const pntOut&) = delete;
    virtual ~pntOut() = default;

    // Bands of a side, from top to bottom. outputBand takes the band's memory when it can use it.
    // alignment is a power of two: 4 for multiples of 16 bytes.
    virtual bool renderBegin() { return succeed(); }
    virtual bool renderEnd() { return succeed(); }
    virtual bool outputBand(pntBand& band) = 0;
    virtual void* bandAlloc(uint64_t size, uint32_t alignment) = 0;
    virtual void bandFree(void* memory) = 0;

    // Capabilities and options of the device. It answers anew with the begin of each document and,
    // for the heights of bands and for scales, with each page: before that an answer means nothing,
    // and none is kept beyond it.
    virtual bool hasHeteroBanding() { return false; }
    virtual bool hasOptimizeBw() { return false; }
    virtual bool hasOptimizeGray() { return false; }
    virtual bool hasBandSkip() { return false; }
    virtual bool hasImageDraw() { return false; }
    // Trims the rectangle of a band or side to its content, as far as the device wants it.
    virtual bool trimsToContent() { return false; }
    virtual void trimRect(const cmnRectInt& /*content*/, cmnRectInt& /*rect*/) {}
    virtual bool wantsAppDataHints() { return false; }
    virtual bool wantsObjectInfo() { return false; }
    virtual bool wantsImageHints() { return false; }
    virtual bool getBandHeight(uint32_t& /*rows*/) { return false; }
    virtual bool getBandHeightMultiple(uint32_t& /*rows*/) { return false; }
    virtual bool getBandSizeMax(uint64_t& /*bytes*/) { return false; }
    virtual bool getBrushScaleDpi(uint32_t& /*resolution*/) { return false; }
    virtual bool getPenScaleDpi(uint32_t& /*resolution*/) { return false; }
    virtual bool getLargeObjectLimits(uint32_t& /*first*/, uint32_t& /*second*/) { return false; }
    virtual bool getOverstrike(float& /*factor*/) { return false; }
    virtual bool getTagDepth(uint32_t& /*bits*/) { return false; }  // 2, 4 or 24
    virtual bool getThinLineWidth(uint32_t& /*width*/) { return false; }
    virtual bool getAlignedTrimRect(cmnRectInt& /*rect*/) { return false; }

    // Colours. `bounds` is the object being drawn, `hints` are IMO_HINT_* and come back changed.
    // The destination's encoding and channel count say what is wanted.
    virtual bool convertColor(uint32_t /*sourceSpace*/, const pntColor_t& /*source*/,
                              uint32_t /*destinationSpace*/, pntColor_t& /*destination*/,
                              const cmnRect& /*bounds*/, uint32_t& /*hints*/) {
        return fail(pntOutUnsupported);
    }
    virtual bool convertImage(const pntBitmap& /*source*/, pntBitmap& /*destination*/,
                              const cmnRect& /*bounds*/, uint32_t& /*hints*/) {
        return fail(pntOutUnsupported);
    }
    // After a failed conversion: whether other profiles may do better. Device modules refuse one in
    // the name of their colour system.
    bool hasRefusedProfile() const {
        return status == pntOutConversion || status == pntOutColorSystem;
    }
    // Makes the hints free of contradictions, and of what the device doesn't ask for.
    virtual void filterHints(uint32_t& /*hints*/) {}
    virtual bool isProfileCompatible(xpsProfile& /*profile*/) { return false; }
    virtual bool profileAdd(xpsProfile& profile) = 0;
    virtual void profileRemove(xpsProfile& profile) = 0;

    // Textures in a band's format. A null texture after true: out of memory.
    virtual bool solidTexture(uint32_t /*space*/, const pntColor_t& /*color*/, uint32_t& /*hints*/,
                              const pntFormat_t& /*format*/, const cmnRect& /*bounds*/,
                              std::unique_ptr<pntTexture>& /*texture*/) {
        return fail(pntOutUnsupported);
    }
    virtual bool imageTexture(const pntBitmap& /*image*/, uint32_t& /*hints*/,
                              const pntFormat_t& /*format*/, const cmnRect& /*bounds*/,
                              std::unique_ptr<pntTexture>& /*texture*/) {
        return fail(pntOutUnsupported);
    }
    // True when the device drew the plane; otherwise the caller does.
    virtual bool drawImage(const IMO_DRAWMATRIX& /*matrix*/, const IMO_DRAWPIXEL& /*pixel*/,
                           const IMO_DRAWSOURCE& /*source*/, const IMO_DRAWTARGET& /*target*/,
                           const IMO_DRAWSIZE& /*size*/) {
        return fail(pntOutUnsupported);
    }
    // Plain memory, for the planes of textures.
    virtual void* memAlloc(size_t size) = 0;
    virtual void memFree(void* memory) = 0;

    // Printer data into the job's output; null or 0 bytes flush it.
    virtual bool jobDataWrite(const void* /*data*/, uint32_t /*size*/) {
        return fail(pntOutUnsupported);
    }

    // Not owned; null when there is none.
    pntConsumer* getConsumer() const { return consumer_; }
    void setConsumer(pntConsumer* consumer) { consumer_ = consumer; }

  protected:
    bool succeed() {
        status = pntOutSuccess;
        return true;
    }
    bool fail(uint32_t reason) {
        status = reason;
        return false;
    }

  private:
    pntConsumer* consumer_ = nullptr;
};
