#pragma once

#include <string>
#include <string_view>

// Paths keep the form in which they arrive ("C:\dir\file", "/dir/file") in all other folders.

// The system's own name for a path: UTF-8, backslashes as slashes, a drive letter dropped.
// Empty when the path is empty or holds a NUL.
std::string platformNativePath(std::u16string_view path);

// UTF-16 text of UTF-8 text; bytes that are not UTF-8 become U+FFFD.
std::u16string platformWide(std::string_view text);

// UTF-8 text of UTF-16 text; lone surrogates become U+FFFD.
std::string platformNarrow(std::u16string_view text);

// True when a value is a path rather than a bare file name: it holds a backslash or a slash.
constexpr bool platformIsPath(std::u16string_view value) {
    return value.find_first_of(u"\\/") != std::u16string_view::npos;
}
