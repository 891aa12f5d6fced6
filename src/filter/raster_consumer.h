#pragma once

#include <atomic>
#include <cstdint>

#include "filter/job_output.h"
#include "foundation/ref.h"
#include "ticket/ticket.h"
#include "xps/page.h"

class cfgBase;
class cmnProgress;
class pntColorMgr;
class pntMemMgr;

// Turns the pages of a job into sheets and sides of the output: draws each side, and leaves blank
// ones to the device. xpsPageHasBack says which sides share a sheet. Lives for one package; all
// that it is given outlives it.
class rovConsumer final : public xpsConsumer, public pntConsumer {
  public:
    rovConsumer(rovJobOut& output, uint32_t jobId, pntColorMgr& colors, cfgBase& configuration,
                pntMemMgr& memory, cmnProgress& progress);
    ~rovConsumer() override { output_.setConsumer(nullptr); }

    int32_t reset() override;
    bool prepare() override;

    bool jobBegin(cmnRef<xpsDocumentSeq> job) override;
    bool jobEnd() override;
    bool documentBegin(cmnRef<xpsDocument> document, uint32_t copies) override;
    bool documentEnd() override;
    bool deliverPage(cmnRef<xpsPage> page, uint32_t copies) override;
    bool notify(uint32_t code) override;
    bool isRedrive() override { return redrive_; }

    void purgeCaches(uint32_t mask) override { purge_ |= mask; }
    void purgeNow() override;

  private:
    // A side on its way: the page, and the ticket that holds for it, which may be null.
    struct Side {
        cmnRef<xpsPage> page;
        cmnRef<ptTicket> ticket;
        uint32_t copies = 1;  // of the sheet, for the device
        explicit operator bool() const { return static_cast<bool>(page); }
    };

    void clear();
    bool sendPrinterAddress(const ptTicket* ticket);
    // The output's answer to an event after which the device may want to start anew.
    bool allowRedrive(bool answer);
    // An answer of the output, whose refusal becomes an event: the message ends with the reason.
    bool tell(bool answer, const char* location, const char* message);

    // These throw when the output refuses.
    void sheetBegin(const Side& side);
    void sheetEnd();
    void blankSheet(const Side& side);
    void sideBlank(Side side);
    void sideDone(const Side& side);

    void print(Side side);
    void setUpColors(const Side& side);

    rovJobOut& output_;
    const uint32_t jobId_;
    pntColorMgr& colors_;
    cfgBase& configuration_;
    pntMemMgr& memory_;
    cmnProgress& progress_;

    cmnRef<ptTicket> documentTicket_;
    // A blank front, whose media was asked for already. The sheet begins with the back, or is
    // blank.
    Side held_;
    bool sheetOpen_ = false;
    bool backPending_ = false;  // the sheet's front is done, its back is to come
    bool duplexFlip_ = false;   // the backs of a manually turned stack
    bool redrive_ = false;      // everything is dropped until the device gets the job again
    std::atomic<uint32_t> purge_ = 0;
};
