#pragma once

#include <new>

#include "foundation/failure.h"

// Runs the work. When memory runs out, an event says so on its way up.
template <class Work>
decltype(auto) xamlWithMemory(const char* location, Work&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        cmnErrorLog::Add(cmnAboutMemory, cmnNoMemory, cmnRecord, location,
                         "Out of memory for a geometry");
        throw;
    }
}
