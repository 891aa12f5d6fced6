#pragma once

#include "foundation/failure.h"

class platformPrinter;

// The error log of a job: the thread's active one as long as it lives. The printer's host hears of
// each event.
class rovJobLog : public cmnErrorLog {
  public:
    // Both may be null.
    rovJobLog(platformPrinter* printer, ImxLog* trace);
    ~rovJobLog() { setActive(before_); }

  private:
    cmnErrorLog* const before_;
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
