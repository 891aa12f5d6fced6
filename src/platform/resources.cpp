// The files below resources/ stand in a table that the build makes (cmake/resources.cmake): the
// folder's name is the type, the file's name the name.

#include "platform/resources.h"

#include <string>

// The size is not known here, so a search can stop only at the entry without a type.
extern "C" const platformResource platformResources[];

namespace {

char16_t lower(char16_t unit) {
    return unit >= u'A' && unit <= u'Z' ? char16_t(unit + 0x20) : unit;
}

bool equals(const char* narrow, std::u16string_view wide) {
    for (const char16_t unit : wide) {
        // The end is tested before the byte is read. Without the cast, a byte such as 0xE4 would
        // become 0xFFE4 where char is signed.
        if (*narrow == 0 || lower(uint8_t(*narrow++)) != lower(unit))
            return false;
    }
    // Both must end together, or "error" would match an entry named "errorPage".
    return *narrow == 0;
}

const platformResource* find(const platformResource* table, std::u16string_view type,
                             std::u16string_view name) {
    // The first match wins when a table holds the same type and name twice.
    for (const platformResource* entry = table; entry->type; ++entry) {
        if (equals(entry->type, type) && equals(entry->name, name))
            return entry;
    }
    return nullptr;
}

}  // namespace

platformError ImxResourceLoad(std::u16string_view type, std::u16string_view name,
                              std::span<const uint8_t>& data, const platformResource* module) {
    const platformResource* const table = module ? module : platformResources;
    const platformResource* entry = find(table, type, name);
    // The quoted form is tried second, so a bare entry goes before a quoted one of the same name.
    if (!entry)
        entry = find(table, type, u'"' + std::u16string(name) + u'"');
    if (!entry)
        return ERROR_RESOURCE_NAME_NOT_FOUND;
    // Points at the table's own bytes without a copy; after a failure `data` is as the caller left
    // it.
    data = {static_cast<const uint8_t*>(entry->data), entry->size};
    return ERROR_SUCCESS;
}
