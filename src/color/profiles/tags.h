// The bytes of ICC tags that the engine writes into profiles of its own.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// 'desc': a text of ASCII characters.
struct CmmDescriptionTag {
    std::string text;
};

// 'text'
struct CmmTextTag {
    std::string text;
};

// 'XYZ ': s15Fixed16 numbers.
struct CmmXyzTag {
    std::array<int32_t, 3> xyz;
};

// 'curv': no entries for the identity, one for a gamma in 256ths, else function values.
struct CmmCurveTag {
    std::vector<uint16_t> entries;
};

// 'para': s15Fixed16 numbers g, a, b, c, d, e, f; 1, 3, 4, 5 or 7 of them.
struct CmmParametricTag {
    std::vector<int32_t> parameters;
};

// 'MS10': the documents of a WCS profile, in their fixed order; absent ones are empty.
struct CmmWcsTag {
    std::array<std::span<const uint8_t>, 5> documents;
};

// Any other type, with the data behind its first eight bytes.
struct CmmRawTag {
    uint32_t signature;
    std::vector<uint8_t> data;
};

using CmmTagType = std::variant<CmmDescriptionTag, CmmTextTag, CmmXyzTag, CmmCurveTag,
                                CmmParametricTag, CmmWcsTag, CmmRawTag>;

// The tag as a profile holds it (CmmProfileTagSet). Empty for an impossible number of parameters.
std::vector<uint8_t> CmmTagTypeWrite(const CmmTagType& tag);
