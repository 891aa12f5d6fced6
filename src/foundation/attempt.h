// Where exceptions end and results begin: every false result has its event.
//
// A false result may make a caller fall back on something else. That covers what is wrong with the
// document, and nothing else. What the process itself lacks, be it memory or descriptors, is a
// std::bad_alloc and goes on up to the job, as do a cancel and the end of a page's allowance.
#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <string_view>

#include "foundation/failure.h"
#include "foundation/meter.h"

// Records an event and answers false.
template <class... Args>
bool cmnFail(cmnEventCategory category, cmnEventCode code, const char* location,
             std::string_view format, const Args&... args) {
    cmnErrorLog::Add(category, code, cmnRecord, location, format, args...);
    return false;
}

// For an exception that ends a job, or the event of one; answers false. It becomes an event, unless
// it has one: as it is when it is one of the system's own, else in the given category.
inline bool cmnReport(const char* location, const std::exception& failure,
                      cmnEventCategory category = cmnAboutParts) noexcept {
    cmnErrorLog* const log = cmnErrorLog::active();
    const auto* own = dynamic_cast<const cmnException*>(&failure);
    if (log && !own)
        log->addEvent(category, cmnFailed, cmnRecord, location, "Exception - %s", failure.what());
    else if (log && !own->isRecorded())
        log->addEvent(cmnAboutJob, cmnInvalid, cmnRecord, own->location(), "%s", own->message());
    return false;
}

// In a handler anywhere below: throws on what is no fault of the document.
inline void cmnPassOn(const std::exception& failure) {
    if (dynamic_cast<const std::bad_alloc*>(&failure))
        throw;
    cmnMeter::charge(0);
}

// The same for one that goes no further; any other becomes an event as above, and false.
inline bool cmnCaught(const char* location, const std::exception& failure,
                      cmnEventCategory category = cmnAboutParts) {
    cmnPassOn(failure);
    return cmnReport(location, failure, category);
}

// Runs a step and answers what it answers; whatever it throws is caught as above.
template <class Step>
bool cmnAttempt(const char* location, Step&& step, cmnEventCategory category = cmnAboutParts) {
    try {
        return step();
    } catch (const std::exception& failure) {
        return cmnCaught(location, failure, category);
    }
}
