// What the readers of PPD and GPD files have in common: containers, and small steps through 8-bit
// text.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/memory.h"
#include "foundation/text.h"

// How deep a description may nest macros, blocks, switches and expressions.
inline constexpr uint32_t cfgMaxNesting = 64;

// Descriptions hold thousands of short names, for which this takes no block of its own.
using cfgText = std::basic_string<char, std::char_traits<char>, cmnAllocator<char>>;
template <class T>
using cfgVector = std::vector<T, cmnAllocator<T>>;
template <class T>
using cfgList = std::list<T, cmnAllocator<T>>;
// By name. A tree, which no choice of names makes slow and whose values never move.
template <class T>
using cfgMap = std::map<cfgText, T, std::less<>, cmnAllocator<std::pair<const cfgText, T>>>;

// The value under a name; null when there is none.
template <class Map>
auto* cfgFind(Map& map, std::string_view name) {
    const auto found = map.find(name);
    return found == map.end() ? nullptr : &found->second;
}

// The row of that `name` in a table that is sorted by it; null when there is none.
template <class Row, size_t count>
constexpr const Row* cfgRowFind(const Row (&table)[count], std::string_view name) {
    const Row* const found = std::lower_bound(
        table, table + count, name, [](const Row& row, auto wanted) { return row.name < wanted; });
    return found != table + count && found->name == name ? found : nullptr;
}
template <class Row, size_t count>
constexpr bool cfgRowsSorted(const Row (&table)[count]) {
    return std::is_sorted(table, table + count,
                          [](const Row& a, const Row& b) { return a.name < b.name; });
}

constexpr bool cfgIsDigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool cfgIsLetter(char c) {
    return cmnLower(c) >= 'a' && cmnLower(c) <= 'z';
}
// -1 for what is no hexadecimal digit.
constexpr int cfgHexDigit(char c) {
    const char lower = cmnLower(c);
    return cfgIsDigit(c) ? c - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

// Each of these takes something from the front of `text`.
// The characters that pass the test.
template <class Test>
constexpr std::string_view cfgTakeWhile(std::string_view& text, Test&& test) {
    const std::string_view run =
        text.substr(0, std::find_if_not(text.begin(), text.end(), test) - text.begin());
    text.remove_prefix(run.size());
    return run;
}
constexpr void cfgSkipSpace(std::string_view& text) {
    cfgTakeWhile(text, [](char c) { return cmnIsSpace(c); });
}
// What stands between white space.
constexpr std::string_view cfgTakeWord(std::string_view& text) {
    cfgSkipSpace(text);
    return cfgTakeWhile(text, [](char c) { return !cmnIsSpace(c); });
}
// What stands before the first `end`, which goes as well; all of it when there is none.
constexpr std::string_view cfgTakeUntil(std::string_view& text, char end) {
    const std::string_view run = text.substr(0, text.find(end));
    text.remove_prefix(std::min(run.size() + 1, text.size()));
    return run;
}
// Exactly this; false when the text begins otherwise.
constexpr bool cfgTake(std::string_view& text, std::string_view start) {
    const bool found = text.starts_with(start);
    if (found)
        text.remove_prefix(start.size());
    return found;
}

// One character for each byte.
inline cmnString cfgWiden(std::string_view text) {
    cmnString wide;
    wide.reserve(uint32_t(text.size()));
    for (const char c : text)
        wide.appendChar(uint8_t(c));
    return wide;
}
