#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <variant>

#include "descriptions/gpd/gpd.h"

// Across and down the upright paper.
struct gpdPair {
    int32_t x = 0;
    int32_t y = 0;
};

struct gpdResourceId {
    cfgText library;  // an option of the feature RESDLL; empty for the file's main library
    int32_t number = 0;
};
using gpdResourceIds = cfgVector<gpdResourceId>;

// What an attribute says. Its keyword decides the type.
struct cfgGPD::Value {
    enum Type : uint8_t {
        Symbol,       // printable characters
        String,       // "text"
        Number,       // 12, -0x1F, or * for the largest
        Boolean,      // TRUE, FALSE
        Pair,         // PAIR(1,2)
        ResourceIds,  // LIST(1,RESDLL.fonts.2)
    };
    static constexpr size_t maxElements = 0xFFFF;

    // False for a text that is no value of the type.
    bool parse(Type type, std::string_view text);

    // Symbols and strings are both texts.
    std::variant<cfgText, int32_t, bool, gpdPair, gpdResourceIds> data;
};

// The position of a name that begins with `start` in a sorted table: the first that bisection
// meets. Files abbreviate the names of sections and variables.
template <class Row, size_t count>
constexpr std::optional<size_t> gpdAbbreviated(const Row (&table)[count], std::string_view start) {
    for (size_t low = 0, high = count; low < high;) {
        const size_t middle = (low + high - 1) / 2;
        const int order = start.compare(table[middle].name.substr(0, start.size()));
        if (order == 0)
            return middle;
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return std::nullopt;
}
