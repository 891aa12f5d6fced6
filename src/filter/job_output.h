#pragma once

#include <cstdint>

#include "bitmap/output.h"
#include "xps/consumer.h"

// Where a job goes: what its sides are drawn on, and what hears of its documents, sheets and sides.
// Tickets may be null. `color` tells whether the document or side has colour.
//
// The bodies here are those of an output without a device, whose events succeed.
class rovJobOut : public pntOut, public xpsDevice {
  public:
    virtual int32_t reset() { return succeed(), 0; }

    virtual bool jobBegin(ptTicket* /*ticket*/, uint32_t /*jobId*/, uint32_t /*IMO_JOBINFO_*/) {
        return succeed();
    }
    virtual bool jobEnd() { return succeed(); }
    virtual bool notify(uint32_t /*IMO_NOTIFY_*/) { return succeed(); }
    virtual bool documentBegin(ptTicket* /*ticket*/, bool /*color*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool documentEnd(ptTicket* /*ticket*/) { return succeed(); }

    // These two fill in `media`: before each sheet and, when the device wants it, for a side.
    virtual bool queryMediaFormat(xpsPage& /*page*/, ptTicket* /*ticket*/) { return succeed(); }
    virtual bool wantsSideMediaOverride() { return false; }
    virtual bool querySideMediaOverride(xpsPage& /*page*/, ptTicket* /*ticket*/) { return true; }

    virtual bool sheetBegin(xpsPage& /*page*/, ptTicket* /*ticket*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool blankSheet(xpsPage& /*page*/, ptTicket* /*ticket*/, uint32_t /*copies*/) {
        return succeed();
    }
    virtual bool sheetEnd() { return succeed(); }

    // Per-page questions to the device; before the bands of a page.
    virtual void pageSetup() {}
    // Comes with the rectangle of the side's content and gives the rectangle to draw.
    virtual bool sideBegin(xpsPage& /*page*/, ptTicket* /*ticket*/, bool /*color*/,
                           cmnRectInt& /*rect*/) {
        return succeed();
    }
    virtual bool blankSide(xpsPage& /*page*/, ptTicket* /*ticket*/) { return succeed(); }
    virtual bool sideEnd() { return succeed(); }
};
