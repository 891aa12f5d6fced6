#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Numbers read from text without the locale, at 32 bits whatever the platform's `long` is.
// All skip leading white space and take a sign. `used` (may be null) gets the number of units
// consumed, 0 when there was no number; what follows the number is not looked at.

// As the C library reads an unsigned 32-bit number: base 0 takes "0x" and "0" prefixes, 2 to 36
// are fixed bases (16 accepts "0x"); too large gives 0xFFFFFFFF, "-1" gives 0xFFFFFFFF.
uint32_t parseU32(std::string_view text, int base = 10, size_t* used = nullptr) noexcept;
uint32_t parseU32(std::u16string_view text, int base = 10, size_t* used = nullptr) noexcept;

// The same for a signed number; saturates at both ends.
int32_t parseI32(std::string_view text, int base = 10, size_t* used = nullptr) noexcept;
int32_t parseI32(std::u16string_view text, int base = 10, size_t* used = nullptr) noexcept;

// Decimal fraction with optional exponent; no "inf", "nan" or hexadecimal forms. Beyond the range
// the result is infinite with the right sign, or 0.
double parseDouble(std::string_view text, size_t* used = nullptr);
double parseDouble(std::u16string_view text, size_t* used = nullptr);

// The whole text, white space at both ends aside, is one number: false otherwise, and for integers
// also when the value does not fit. `value` is changed only on success.
bool parseWhole(std::string_view text, uint32_t& value) noexcept;
bool parseWhole(std::u16string_view text, uint32_t& value) noexcept;
bool parseWhole(std::string_view text, int32_t& value) noexcept;
bool parseWhole(std::u16string_view text, int32_t& value) noexcept;
bool parseWhole(std::string_view text, double& value);
bool parseWhole(std::u16string_view text, double& value);
bool parseWhole(std::string_view text, float& value);
bool parseWhole(std::u16string_view text, float& value);

// Text of a number at `at`, which has room for 32 units; returns the end. No NUL is written.
char* writeI32(char* at, int32_t value) noexcept;
char16_t* writeI32(char16_t* at, int32_t value) noexcept;
char* writeU32(char* at, uint32_t value, int base = 10) noexcept;
char16_t* writeU32(char16_t* at, uint32_t value, int base = 10) noexcept;
// As "%.{digits}g" with a point; digits from 1 to 17.
char* writeDouble(char* at, double value, int digits = 6) noexcept;
char16_t* writeDouble(char16_t* at, double value, int digits = 6) noexcept;
