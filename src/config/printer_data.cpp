#include "config/printer_data.h"

#include <string>

#include "platform/spooler.h"
#include "platform/user.h"

namespace {

// The key of the user's settings for this printer; empty when there is none.
std::u16string userKey(platformPrinter* printer) {
    uint32_t bytes = 0;
    if (platformPrinterData(printer, u"QDX", nullptr, 0, bytes) != ERROR_MORE_DATA)
        return {};
    std::u16string key((uint64_t{bytes} + 1) / 2, u'\0');
    if (platformPrinterData(printer, u"QDX", key.data(), bytes, bytes) != ERROR_SUCCESS)
        return {};
    key.resize(std::min(key.find(u'\0'), key.size()));
    return key;
}

}  // namespace

platformError cmnPrinterDataGet(platformPrinter* printer, const platformUser* user,
                                std::u16string_view name, void* buffer, uint32_t size,
                                uint32_t& needed) {
    needed = 0;
    if (!printer)
        return ERROR_FILE_NOT_FOUND;
    if (const std::u16string key = userKey(printer); !key.empty()) {
        const platformImpersonation as(user);
        const platformError error =
            as.error() != ERROR_SUCCESS
                ? as.error()
                : platformUserData(printer, key, name, buffer, size, needed);
        if (error != ERROR_FILE_NOT_FOUND)
            return error;
    }
    return platformPrinterData(printer, name, buffer, size, needed);
}
