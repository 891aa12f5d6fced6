// XML for tests.
#pragma once

#include <doctest/doctest.h>

#include <string>

#include "color/xml/reader.h"

// The span borrows the characters, so the text must outlive it; a temporary lasts until the call
// it is passed to returns.
inline std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

inline CmmXmlElement parsed(std::string_view text) {
    CmmXmlElement document;
    REQUIRE(CmmXmlParse(document, bytesOf(text)) == CMM_OK);
    return document;
}

inline std::string repeated(std::string_view text, size_t times) {
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

// The blank stays when there are no attributes: "a" and "x" give "<a >x</a>", which the reader
// accepts.
inline std::string element(const std::string& name, const std::string& content,
                           const std::string& attributes = "") {
    return "<" + name + " " + attributes + ">" + content + "</" + name + ">";
}

// ASCII text in 16-bit units, low byte first, without a byte-order mark.
inline std::string widened(std::string_view text) {
    std::string units;
    // The zero is the high byte: "<a" becomes 3C 00 61 00.
    for (const char c : text)
        units += {c, '\0'};
    return units;
}
