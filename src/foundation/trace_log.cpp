#include "foundation/trace_log.h"

#include <cstring>
#include <string>

#include "foundation/memory.h"
#include "platform/path.h"
#include "platform/spooler.h"

namespace {

thread_local ImxLog* currentLog = nullptr;

constexpr size_t longestPath = 259;

// The machine's setting, or an empty text.
std::string outputDirectory() {
    char16_t value[260];
    uint32_t bytes;
    if (platformMachineData(u"SOFTWARE\\Lumidrax", u"OutputDir", value, sizeof value, bytes))
        return {};
    const std::u16string_view text(value, bytes / 2);
    return platformNarrow(text.substr(0, text.find(u'\0')));
}

}  // namespace

ImxLog* ImxLogCreate(const char* directory, const char* fileName) noexcept try {
    std::string path = outputDirectory();
    if (path.empty())
        path = directory ? directory : "C:\\Temp";
    if (path.empty() || path.back() != '\\')
        path += '\\';
    path += fileName ? fileName : "palLog.txt";
    if (path.size() > longestPath)
        return nullptr;
    void* block = ImxMemAlloc(sizeof(ImxLog) + path.size() + 1);
    if (!block)
        return nullptr;
    char* copy = static_cast<char*>(block) + sizeof(ImxLog);
    std::memcpy(copy, path.c_str(), path.size() + 1);
    return currentLog = new (block) ImxLog{copy, 0};
} catch (const std::exception&) {
    return nullptr;
}

void ImxLogDestroy(ImxLog* log) noexcept {
    if (currentLog == log)
        currentLog = nullptr;
    ImxMemFree(log);
}

ImxLog* ImxLogCurrent() noexcept {
    return currentLog;
}
void ImxLogSetCurrent(ImxLog* log) noexcept {
    currentLog = log;
}

uint32_t ImxLogSetTrace(uint32_t mask) noexcept {
    if (!currentLog)
        return 0;
    const uint32_t before = currentLog->traceMask;
    currentLog->traceMask = mask;
    return before;
}
