#pragma once

#include "foundation/failure.h"

class platformPrinter;

// The error log of a job: the thread's active one as long as it lives. The printer's host hears of
// each event, even when the event is that memory has run out.
class rovJobLog : public cmnErrorLog {
  public:
    // Both may be null.
    rovJobLog(platformPrinter* printer, ImxLog* trace);
    ~rovJobLog() { setActive(before_); }

  private:
    void tell(uint32_t category, uint32_t code, const char* text) noexcept;

    cmnErrorLog* const before_;
    platformPrinter* const printer_;
    cmnBlock<char[]> reserve_;  // let go while the host is told
};

// Binds a trace log to the calling thread for the length of a block.
class rovTraceScope {
  public:
    explicit rovTraceScope(ImxLog* log);
    ~rovTraceScope();
    rovTraceScope(const rovTraceScope&) = delete;
    rovTraceScope& operator=(const rovTraceScope&) = delete;

  private:
    ImxLog* const before_;
};
