#pragma once

#include <cstdint>

// Names a trace log file and carries a trace mask, bound to the thread that works for it. Nothing
// writes events into it, so the file is never created.
struct ImxLog {
    const char* path;  // UTF-8, lives as long as the log
    uint32_t traceMask;
};

// The path is made of the machine's configured output directory, else of `directory`, else of
// "C:\Temp", and the file name ("palLog.txt" when null). The new log becomes the calling thread's
// current one. Null when memory runs out or the path passes 259 characters.
ImxLog* ImxLogCreate(const char* directory, const char* fileName) noexcept;
// Null is accepted. The calling thread has no current log afterwards, when it was this one.
void ImxLogDestroy(ImxLog* log) noexcept;

ImxLog* ImxLogCurrent() noexcept;
void ImxLogSetCurrent(ImxLog* log) noexcept;
// Sets the current log's mask and returns the one before; 0 without a current log.
uint32_t ImxLogSetTrace(uint32_t mask) noexcept;
