// What the builders of a world pass from profile to profile (profiles/link.h).
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "color/core/object.h"
#include "color/core/stage.h"
#include "color/transform/profile_object.h"

constexpr uint32_t CMM_INTENT_PERCEPTUAL = 0;
constexpr uint32_t CMM_INTENT_RELATIVE = 1;
constexpr uint32_t CMM_INTENT_SATURATION = 2;
constexpr uint32_t CMM_INTENT_ABSOLUTE = 3;
constexpr uint32_t CMM_INTENT_DEFAULT = 0xFFFFFFFF;  // the profile's own

enum CmmWorldFlags : uint32_t {
    CMM_FLAG_DESATURATE = 0x0001,
    CMM_FLAG_PRESERVE_K = 0x0002,
    CMM_FLAG_KEEPBLACK = 0x0004,
    CMM_FLAG_PUREPRIMARIES = 0x0010,
    CMM_FLAG_RELATIVEBLACKCOLORIMETRIC = 0x0020,
    CMM_FLAG_IGNOREWCS = 0x0040,
    CMM_FLAG_WCS = 0x0080,  // use the WCS models that a profile carries
    CMM_FLAG_KONIG = 0x0100,
    CMM_FLAG_BRADFORD = 0x0200,
    CMM_FLAG_CIECAM97S = 0x0400,
    CMM_FLAG_WHOLE_RANGE = 0x0800,    // sample all input values, not just those the space reaches
    CMM_FLAG_FAST = 0x4000,           // quality 4
    CMM_FLAG_KEEP_PIPELINE = 0x8000,  // keep the stages in the finished world
};
constexpr uint32_t CmmWorldQuality(uint32_t flags) {
    return flags >> 12 & 7;
}

struct CmmTagRecord {
    uint32_t signature = 0;
    std::vector<uint8_t> data;
};

// One profile's share in the world's 'pseq' and 'desc'.
struct CmmProfileNote {
    uint32_t manufacturer = 0;
    uint32_t model = 0;
    std::array<uint32_t, 2> attributes{};
    uint32_t technology = 0;
    std::vector<uint8_t> description;              // 'desc' tag
    std::vector<uint8_t> manufacturerDescription;  // 'dmnd' tag
    std::vector<uint8_t> modelDescription;         // 'dmdd' tag
};

// The only way by which a profile gets at another file. The name is the profile's word, and may say
// anything. False when there is no such file to be had.
using CmmFileReader = std::function<bool(std::string_view name, std::vector<uint8_t>& data)>;

struct CmmLinkState {
    CmmFileReader files;  // may be empty
    uint32_t profileCount = 0;
    uint32_t inputSpace = 0;
    uint32_t currentSpace = 0;  // in which the pipeline ends so far
    uint32_t intent = CMM_INTENT_DEFAULT;
    uint32_t profilesAdded = 0;
    CmmListPtr pipeline;     // null before the first link
    bool hasModels = false;  // some of its stages are WCS models, which are slow
    std::vector<CmmProfileNote> notes;
    std::vector<CmmTagRecord> tags;  // the world's own: 'pseq', 'desc', 'cprt'
};
