/*
 * Reads stored values of the printer, the user and the machine, all through one last step that
 * tells the size and copies what fits. Printer and user values are asked of the host's object at
 * each call, while machine values live in a map of this process behind a mutex. A caller may ask
 * for the size first and then come with a buffer, but the value can change in between, so the
 * second call may also answer ERROR_MORE_DATA.
 */
#include "platform/spooler.h"

#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace {

platformError deliver(const std::vector<uint8_t>& value, void* buffer, uint32_t size,
                      uint32_t& needed) {
    needed = uint32_t(value.size());
    if (needed > size)
        return ERROR_MORE_DATA;
    // An empty value may meet a null buffer, which memcpy must not be given even for zero bytes.
    if (needed > 0)
        memcpy(buffer, value.data(), needed);
    return ERROR_SUCCESS;
}

std::u16string machineName(std::u16string_view key, std::u16string_view name) {
    // Key "Soft\Ab" with name "X" becomes "soft\ab\x", and so does key "Soft" with name "Ab\X":
    // both mean the same value.
    std::u16string whole = std::u16string(key) + u'\\' + std::u16string(name);
    for (char16_t& unit : whole) {
        if (unit >= u'A' && unit <= u'Z')
            unit = char16_t(unit + 0x20);
    }
    return whole;
}

std::mutex machineMutex;
std::map<std::u16string, std::vector<uint8_t>> machineValues;

}  // namespace

platformError platformPrinterData(platformPrinter* printer, std::u16string_view name, void* buffer,
                                  uint32_t size, uint32_t& needed) {
    needed = 0;
    std::vector<uint8_t> value;
    if (!printer || !printer->dataValue(name, value))
        return ERROR_FILE_NOT_FOUND;
    return deliver(value, buffer, size, needed);
}

platformError platformUserData(platformPrinter* printer, std::u16string_view key,
                               std::u16string_view name, void* buffer, uint32_t size,
                               uint32_t& needed) {
    needed = 0;
    std::vector<uint8_t> value;
    if (!printer || !printer->userValue(key, name, value))
        return ERROR_FILE_NOT_FOUND;
    return deliver(value, buffer, size, needed);
}

platformError platformMachineData(std::u16string_view key, std::u16string_view name, void* buffer,
                                  uint32_t size, uint32_t& needed) {
    needed = 0;
    const std::lock_guard guard(machineMutex);
    const auto value = machineValues.find(machineName(key, name));
    if (value == machineValues.end())
        return ERROR_FILE_NOT_FOUND;
    // Copied while the lock is held, since a set or removal by another thread could free these
    // bytes.
    return deliver(value->second, buffer, size, needed);
}

void platformMachineDataSet(std::u16string_view key, std::u16string_view name, const void* data,
                            uint32_t size) {
    const std::lock_guard guard(machineMutex);
    const auto* bytes = static_cast<const uint8_t*>(data);
    // With size 0 `data` is not read and may be null; otherwise the new bytes replace the old
    // value whole.
    if (size > 0)
        machineValues[machineName(key, name)].assign(bytes, bytes + size);
    else
        machineValues.erase(machineName(key, name));
}
