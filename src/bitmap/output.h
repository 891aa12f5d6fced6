#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "bitmap/consumer.h"
#include "bitmap/format.h"
#include "device/imo.h"
#include "foundation/rect.h"

class pntBand;
class pntBitmap;
class pntTexture;
class ptTicket;
class xpsPackage;
class xpsPage;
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

// Where the rasterizer's work goes. Bool results are true on success, the reason of a failure is in
// `status`; questions about the device leave their out values alone when they answer false.
//
// The bodies here are those of an output without a device: events succeed, conversions and textures
// are unsupported, and no capability is there.
class pntOut {
  public:
    uint32_t status = pntOutSuccess;
    pntMedia media;

    pntOut() = default;
    pntOut(const pntOut&) = delete;
    pntOut& operator=(const pntOut&) = delete;
    virtual ~pntOut() = default;

    virtual int32_t reset() { return succeed(), 0; }

    // Bands of a side, from top to bottom. outputBand takes the band's memory when it can use it.
    // alignment is a power of two: 4 for multiples of 16 bytes.
    virtual bool renderBegin() { return succeed(); }
    virtual bool renderEnd() { return succeed(); }
    virtual bool outputBand(pntBand& band) = 0;
    virtual void* bandAlloc(uint64_t size, uint32_t alignment) = 0;
    virtual void bandFree(void* memory) = 0;

    // Capabilities and options of the device.
    virtual bool hasHeteroBanding() { return false; }
    virtual bool hasManualDuplex() { return false; }
    virtual bool hasOptimizeBw() { return false; }
    virtual bool hasOptimizeGray() { return false; }
    virtual bool hasRepeatDoc() { return false; }
    virtual bool hasRepeatSheet() { return false; }
    virtual bool hasBandSkip() { return false; }
    virtual bool hasSmartCollate() { return false; }
    virtual bool hasCapsBit20() { return false; }  // a lone side needs no blank back
    virtual bool hasImageDraw() { return false; }
    virtual bool trimsToContent() { return false; }
    virtual bool wantsSideOrder() { return false; }
    virtual bool wantsAppDataHints() { return false; }
    virtual bool wantsSideMediaOverride() { return false; }
    virtual bool wantsObjectInfo() { return false; }
    virtual bool wantsImageHints() { return false; }
    virtual bool wantsPrintTickets() { return false; }
    virtual bool getBandHeight(uint32_t& /*rows*/) { return false; }
    virtual bool getBandHeightMultiple(uint32_t& /*rows*/) { return false; }
    virtual bool getBandSizeMax(uint64_t& /*bytes*/) { return false; }
    virtual bool getBrushScaleDpi(uint32_t& /*resolution*/) { return false; }
    virtual bool getPenScaleDpi(uint32_t& /*resolution*/) { return false; }
    virtual bool getLargeObjectLimits(uint32_t& /*first*/, uint32_t& /*second*/) { return false; }
    virtual bool getManualDuplexBin(uint32_t& /*bin*/) { return false; }
    virtual bool manualDuplexReverseBacks() { return false; }
    virtual bool manualDuplexReverseFronts() { return false; }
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

    // Events. Tickets may be null. `color` tells whether the document or side has colour.
    virtual bool jobBegin(ptTicket* /*ticket*/, uint32_t /*jobId*/, uint32_t /*IMO_JOBINFO_*/) {
        return succeed();
    }
    virtual bool jobEnd() { return succeed(); }
    // Printer data into the job's output; null or 0 bytes flush it.
    virtual bool jobDataWrite(const void* /*data*/, uint32_t /*size*/) {
        return fail(pntOutUnsupported);
    }
    virtual bool notify(uint32_t /*IMO_NOTIFY_*/) { return succeed(); }
    virtual bool documentBegin(ptTicket* /*ticket*/, bool /*color*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool documentEnd(ptTicket* /*ticket*/) { return succeed(); }
    // These two fill in `media`.
    virtual bool queryMediaFormat(xpsPage& /*page*/, ptTicket* /*ticket*/) { return succeed(); }
    virtual bool querySideMediaOverride(xpsPage& /*page*/, ptTicket* /*ticket*/) { return true; }
    // Lets the device put the sides into another order, repeat, drop or add some.
    virtual bool querySideOrder(xpsPackage& /*package*/, ptTicket* /*ticket*/,
                                xpsSheetQueue& /*sheets*/) {
        return false;
    }
    virtual bool sheetBegin(xpsPage& /*page*/, ptTicket* /*ticket*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool blankSheet(xpsPage& /*page*/, ptTicket* /*ticket*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool sheetEnd() { return succeed(); }
    // Comes with the rectangle of the side's content and gives the rectangle to draw.
    virtual bool sideBegin(xpsPage& /*page*/, ptTicket* /*ticket*/, bool /*color*/,
                           cmnRectInt& /*rect*/) {
        return succeed();
    }
    virtual bool blankSide(xpsPage& /*page*/, ptTicket* /*ticket*/) { return succeed(); }
    virtual bool sideEnd() { return succeed(); }
    // Per-page questions to the device; before the bands of a page.
    virtual void pageSetup() {}
    // Trims the rectangle of a band or side to its content, as far as the device wants it.
    virtual void trimRect(const cmnRectInt& /*content*/, cmnRectInt& /*rect*/) {}

    // The job's consumer, for cache purges that the device asks for. Not owned; may be null.
    virtual xpsConsumer* getConsumer() { return nullptr; }
    virtual void setConsumer(xpsConsumer* /*consumer*/) {}

  protected:
    bool succeed() {
        status = pntOutSuccess;
        return true;
    }
    bool fail(uint32_t reason) {
        status = reason;
        return false;
    }
};
