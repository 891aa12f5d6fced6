#pragma once

#include <cstdint>
#include <string_view>

#include "platform/errors.h"
#include "platform/printer.h"

// Reads of stored values into a caller's buffer. `size` and `needed` count bytes. The results:
//   ERROR_SUCCESS         the value is in the buffer, needed is its size
//   ERROR_MORE_DATA       there is a value, but the buffer (which may be null with size 0) is too
//                         small; needed is its size and nothing was written
//   ERROR_FILE_NOT_FOUND  there is no such value; needed is 0

// A printer data value.
platformError platformPrinterData(platformPrinter* printer, std::u16string_view name, void* buffer,
                                  uint32_t size, uint32_t& needed);

// A value from the settings of the user who prints.
platformError platformUserData(platformPrinter* printer, std::u16string_view key,
                               std::u16string_view name, void* buffer, uint32_t size,
                               uint32_t& needed);

// A value from the machine's settings, which are those that this process has set.
platformError platformMachineData(std::u16string_view key, std::u16string_view name, void* buffer,
                                  uint32_t size, uint32_t& needed);
// An empty value removes it. Keys and names ignore the case of ASCII letters.
void platformMachineDataSet(std::u16string_view key, std::u16string_view name, const void* data,
                            uint32_t size);
