#include "filter/job_log.h"

#include "foundation/trace_log.h"
#include "platform/path.h"
#include "platform/printer.h"

namespace {
constexpr size_t kReserve = 32 << 10;  // for the longest text and what the host makes of it
}

rovJobLog::rovJobLog(platformPrinter* printer, ImxLog* trace)
    : cmnErrorLog(16, trace),
      before_(active()),
      printer_(printer),
      reserve_(cmnAllocArray<char>(kReserve)) {
    const Listener listener = [](void* log, uint32_t category, uint32_t code, const char* text) {
        static_cast<rovJobLog*>(log)->tell(category, code, text);
    };
    if (printer)
        setListener(listener, this);
    activate();
}

void rovJobLog::tell(uint32_t category, uint32_t code, const char* text) noexcept {
    reserve_.reset();
    try {
        printer_->logged(category, code, platformWide(text));
    } catch (const std::exception&) {  // the host has no memory for it either
    }
    reserve_.reset(cmnAllocArray<char>(kReserve));
}

rovTraceScope::rovTraceScope(ImxLog* log) : before_(ImxLogCurrent()) {
    ImxLogSetCurrent(log);
}

rovTraceScope::~rovTraceScope() {
    ImxLogSetCurrent(before_);
}
