#include "filter/job_log.h"

#include "foundation/trace_log.h"
#include "platform/path.h"
#include "platform/printer.h"

rovJobLog::rovJobLog(platformPrinter* printer, ImxLog* trace)
    : cmnErrorLog(16, trace), before_(active()) {
    const Listener tell = [](void* context, uint32_t category, uint32_t code, const char* text) {
        try {
            static_cast<platformPrinter*>(context)->logged(category, code, platformWide(text));
        } catch (const std::exception&) {  // no memory for the text: the event stays in the log
        }
    };
    if (printer)
        setListener(tell, printer);
    activate();
}

rovTraceScope::rovTraceScope(ImxLog* log) : before_(ImxLogCurrent()) {
    ImxLogSetCurrent(log);
}

rovTraceScope::~rovTraceScope() {
    ImxLogSetCurrent(before_);
}
