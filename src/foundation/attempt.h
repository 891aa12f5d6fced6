// Where exceptions end and results begin: every false result has its event.
#pragma once

#include <cstdint>
#include <exception>
#include <string_view>

#include "foundation/failure.h"

// Records an event and answers false.
template <class... Args>
bool cmnFail(uint32_t category, uint32_t code, const char* location, std::string_view format,
             const Args&... args) {
    cmnErrorLog::Add(category, code, cmnRecord, location, format, args...);
    return false;
}

// For an exception that goes no further; answers false. One of the system's own has as a rule been
// recorded where it was thrown, and becomes an event only while the log names no cause. Any other
// always does, in the given category.
inline bool cmnCaught(const char* location, const std::exception& failure,
                      uint32_t category = 0) noexcept {
    cmnErrorLog* const log = cmnErrorLog::active();
    const auto* own = dynamic_cast<const cmnException*>(&failure);
    if (log && !own)
        log->addEvent(category, 6, cmnRecord, location, "Exception - %s", failure.what());
    else if (log && log->empty())
        log->addEvent(6, 1, cmnRecord, own->location(), "%s", own->message());
    return false;
}

// Runs a step and answers what it answers; whatever it throws is caught as above.
template <class Step>
bool cmnAttempt(const char* location, Step&& step) {
    try {
        return step();
    } catch (const std::exception& failure) {
        return cmnCaught(location, failure);
    }
}
