#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/errors.h"

// Finds a file that was built into the program, by type ("Profiles", "ErrorPages") and name
// ("errorPage_enus.xps"), ignoring the case of ASCII letters in both. The data is valid as long as
// the module is loaded.
platformError ImxResourceLoad(std::u16string_view type, std::u16string_view name,
                              std::span<const uint8_t>& data);
