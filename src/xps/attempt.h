#pragma once

#include <exception>

#include "foundation/failure.h"

// Runs a step and answers what it answers. Whatever it throws makes the answer false; exceptions
// that are not the system's own leave an event.
template <class Step>
bool xpsAttempt(const char* location, Step&& step) {
    try {
        return step();
    } catch (const cmnException&) {
    } catch (const std::exception& e) {
        cmnErrorLog::Add(0, 6, cmnRecord, location, "Exception - %s", e.what());
    }
    return false;
}
