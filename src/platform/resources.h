#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/errors.h"

// A file that was built into a module. Modules have a table of them, whose last entry has no type.
struct platformResource {
    const char* type;
    const char* name;
    const void* data;
    uint64_t size;
};

// Finds a file in a module's table, by type ("Profiles", "ErrorPages") and name
// ("errorPage_enus.xps"), ignoring the case of ASCII letters in both; else one that has the name in
// double quotes. Null stands for this program's own table. The data is valid as long as the module
// is loaded.
platformError ImxResourceLoad(std::u16string_view type, std::u16string_view name,
                              std::span<const uint8_t>& data,
                              const platformResource* module = nullptr);
