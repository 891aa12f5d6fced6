#pragma once

#include <cstdint>
#include <deque>

#include "foundation/ref.h"

class ptTicket;
class xpsDocument;
class xpsDocumentSeq;
class xpsPackage;
class xpsPage;

// A sheet on its way to the device. The back is null where only the front is printed.
struct xpsSheet {
    cmnRef<xpsPage> front;
    cmnRef<xpsPage> back;
};
// The next one first.
using xpsSheetQueue = std::deque<xpsSheet>;

// Receives a job from the package: its documents and, one by one, its pages in printing order. Bool
// results of the events are true on success. The questions are about the output device; the bodies
// here are those of a consumer without one.
class xpsConsumer {
  public:
    xpsConsumer() = default;
    xpsConsumer(const xpsConsumer&) = delete;
    xpsConsumer& operator=(const xpsConsumer&) = delete;
    virtual ~xpsConsumer() = default;

    // After a failed run over the package, and after a successful one.
    virtual int32_t reset() = 0;
    virtual bool prepare() = 0;

    // Sequence and document are copies that carry the ticket meant for the device; a document's is
    // merged with the job's. `copies`: what the device has to make of the document, or of the sheet
    // that the page is on.
    virtual bool jobBegin(cmnRef<xpsDocumentSeq> job) = 0;
    virtual bool jobEnd() = 0;
    virtual bool documentBegin(cmnRef<xpsDocument> document, uint32_t copies) = 0;
    virtual bool documentEnd() = 0;
    virtual bool deliverPage(cmnRef<xpsPage> page, uint32_t copies) = 0;
    // IMO_NOTIFY_*
    virtual bool notify(uint32_t code) = 0;

    // IMX_CACHE_* bits. A device module may ask for it on any thread and while the caches are in
    // use: the purge waits for purgeNow, which the job's thread calls before it draws a band.
    virtual void purgeCaches(uint32_t /*mask*/) {}
    virtual void purgeNow() {}

    // The device makes copies of a document, or of a sheet, itself.
    virtual bool hasRepeatDoc() { return false; }
    virtual bool hasRepeatSheet() { return false; }
    virtual bool hasManualDuplex() { return false; }
    virtual bool hasSmartCollate() { return false; }
    // A two-sided document of one page may go out without a blank back.
    virtual bool hasCapsBit20() { return false; }
    virtual bool wantsSideOrder() { return false; }
    virtual bool querySideOrder(xpsPackage& /*package*/, ptTicket* /*ticket*/,
                                xpsSheetQueue& /*sheets*/) {
        return false;
    }
    virtual bool getManualDuplexBin(uint32_t& /*bin*/) { return false; }
    virtual bool manualDuplexReverseBacks() { return false; }
    virtual bool manualDuplexReverseFronts() { return false; }
    virtual bool getTagDepth(uint32_t& /*bits*/) { return false; }
    // The device asked for the document or job to be driven again.
    virtual bool isRedrive() { return false; }
    // Page markup may be loaded as late as the page is delivered. Named for its place.
    virtual bool reserved16() { return true; }
};
