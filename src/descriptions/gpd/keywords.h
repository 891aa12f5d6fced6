// The vocabulary of GPD files: the keywords that are read, and the features and options that every
// file names alike.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "descriptions/gpd/values.h"

// In the order of their names.
enum gpdStandardFeature : uint8_t {
    gpdCollate,
    gpdColorMode,
    gpdDuplex,
    gpdHalftone,
    gpdInputBin,
    gpdMediaType,
    gpdMemory,
    gpdOrientation,
    gpdOutputBin,
    gpdPageProtect,
    gpdPaperSize,
    gpdResDll,
    gpdResolution,
    gpdStapling,
    gpdOtherFeature,
};

// What an entry is, and so what may stand inside it.
enum class gpdScope : uint8_t {
    Root,
    Feature,
    Option,
    Attribute,
    Command,
    Switch,
    Case,
    Cmd,
    Order,
    FontMap,
    FontName,
    // The blocks of this system's own settings.
    Filter,
    General,
    Features,
    Options,
    Rendering,
    Ignored,
};

constexpr uint32_t gpdBit(gpdScope scope) {
    return 1u << uint32_t(scope);
}

struct gpdKeyword {
    std::string_view name;
    gpdScope opens;
    uint32_t allowedIn;  // gpdBit of scopes
    // Of attributes.
    cfgGPD::Value::Type type = cfgGPD::Value::Symbol;
    gpdStandardFeature feature = gpdOtherFeature;  // the only one that it may stand in, if any
    bool cfgSettings::*flag = nullptr;             // that it sets
};

std::span<const gpdKeyword> gpdKeywords();

// What tickets call a standard feature, and one of its options; empty when they have no name for
// it.
std::u16string_view gpdNameInTicket(gpdStandardFeature feature);
std::u16string_view gpdNameInTicket(gpdStandardFeature feature, std::string_view option);
// The position in ptStandardMediaSizes of an option of PaperSize; 0 for one that is no standard
// paper.
uint32_t gpdPaperNumber(std::string_view option);
