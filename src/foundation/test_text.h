/*
 * Converts UTF-16 text to 8-bit text for doctest's messages. One specialization for views does the
 * work, and those for strings, pointers and arrays inherit from it, directly or through the
 * pointer version.
 */
#pragma once

#include <doctest/doctest.h>

#include <string>
#include <string_view>

#include "foundation/text.h"

// Lets doctest print wide text in failed checks. For tests only.
namespace doctest {
template <>
struct StringMaker<std::u16string_view> {
    static String convert(std::u16string_view text) {
        return String(("u\"" + platformNarrow(text) + "\"").c_str());
    }
};
template <>
struct StringMaker<std::u16string> : StringMaker<std::u16string_view> {};
template <>
struct StringMaker<cmnString> : StringMaker<std::u16string_view> {};
template <>
struct StringMaker<const char16_t*> {
    static String convert(const char16_t* text) {
        // Null is caught first, since making a view of it would read through the pointer.
        return text ? StringMaker<std::u16string_view>::convert(text) : String("(null)");
    }
};
template <>
struct StringMaker<char16_t*> : StringMaker<const char16_t*> {};
// The array is passed on as a pointer, so printing ends at the first NUL and not after N units.
template <size_t N>
struct StringMaker<char16_t[N]> : StringMaker<const char16_t*> {};
template <size_t N>
struct StringMaker<const char16_t[N]> : StringMaker<const char16_t*> {};
template <>
struct StringMaker<cmnStringA> {
    static String convert(const cmnStringA& text) { return String(text.c_str()); }
};
}  // namespace doctest
