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

// What the layout asks of the device that the job goes to. The bodies here are those of one that
// leaves all to the system. Answers may change with the begin of the job and of each document.
class xpsDevice {
  public:
    // The device makes copies of a document, or of a sheet, itself.
    virtual bool hasRepeatDoc() { return false; }
    virtual bool hasRepeatSheet() { return false; }
    virtual bool hasSmartCollate() { return false; }
    // A two-sided document of one page may go out without a blank back.
    virtual bool hasCapsBit20() { return false; }
    // Lets the device put the sheets into another order, repeat, drop or add some.
    virtual bool wantsSideOrder() { return false; }
    virtual bool querySideOrder(xpsPackage& /*package*/, ptTicket* /*ticket*/,
                                xpsSheetQueue& /*sheets*/) {
        return false;
    }
    // Somebody turns the stack of fronts. The bin, left alone after false, is that of the backs.
    virtual bool hasManualDuplex() { return false; }
    virtual bool getManualDuplexBin(uint32_t& /*bin*/) { return false; }
    virtual bool manualDuplexReverseBacks() { return false; }
    virtual bool manualDuplexReverseFronts() { return false; }

  protected:
    ~xpsDevice() = default;
};

// Receives a job from the package: its documents and, one by one, its pages in printing order. Bool
// results of the events are true on success.
class xpsConsumer {
  public:
    // The device must outlive the consumer.
    explicit xpsConsumer(xpsDevice& device) : device(device) {}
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

    // The device asked for the document or job to be driven again.
    virtual bool isRedrive() { return false; }
    // Page markup may be loaded as late as the page is delivered. Named for its place.
    virtual bool reserved16() { return true; }

    xpsDevice& device;
};
