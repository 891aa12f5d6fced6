#pragma once

#include <cstdint>
#include <string_view>

#include "platform/errors.h"

class platformPrinter;
struct platformUser;

// A value that someone stored for the printer: the user's own one where his settings have it (the
// printer's value "QDX" names their key), else the printer's. The results are those of
// platformPrinterData; the user's settings are read as the user, and a failure to do so is a
// result, too. Without a printer there is no value.
platformError cmnPrinterDataGet(platformPrinter* printer, const platformUser* user,
                                std::u16string_view name, void* buffer, uint32_t size,
                                uint32_t& needed);
