#include "filter/job_log.h"

#include <new>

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

void rovJobLog::addReason(const std::exception& failure) {
    cmnErrorLog* const log = active();
    if (!log || !log->empty())
        return;
    if (const auto* own = dynamic_cast<const cmnException*>(&failure))
        log->addEvent(6, 1, cmnRecord, own->location(), "%s", own->message());
    else if (dynamic_cast<const std::bad_alloc*>(&failure))
        log->addEvent(6, 5, cmnRecord, "XpsProcess", "Out of memory");
    else
        log->addEvent(6, 6, cmnRecord, "XpsProcess", "Exception - %s", failure.what());
}

rovTraceScope::rovTraceScope(ImxLog* log) : before_(ImxLogCurrent()) {
    ImxLogSetCurrent(log);
}

rovTraceScope::~rovTraceScope() {
    ImxLogSetCurrent(before_);
}
