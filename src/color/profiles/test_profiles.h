// Profiles for tests: those of the system, the built-in ones, and small ones made on the spot.
#pragma once

#include <doctest/doctest.h>

#include <cmath>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "color/core/entry.h"
#include "color/profiles/icc.h"
#include "color/profiles/tags.h"

constexpr char kSystem[] = "/usr/share/color/icc/";
constexpr char kBuiltIn[] = SOURCE_DIR "/resources/Profiles/";

// Folder and name are joined as they stand, so the folder has to end in a slash, as kSystem and
// kBuiltIn do.
inline CmmProfilePtr loadProfile(const std::string& folder, const std::string& name) {
    // Makes a failure of the REQUIRE below report which profile it was.
    CAPTURE(name);
    CmmProfilePtr profile;
    REQUIRE(CmmProfileLoadMemory(profile, {{}, folder + name}) == 0);
    return profile;
}

inline CmmProfilePtr spaceProfile(uint32_t space) {
    auto profile = std::make_shared<CmmProfile>();
    REQUIRE(CmmSpaceProfileCreate(*profile, space) == CMM_OK);
    return profile;
}

// An empty profile of version 2.
inline std::shared_ptr<CmmProfile> emptyProfile(uint32_t deviceClass, uint32_t space,
                                                uint32_t pcs) {
    auto profile = std::make_shared<CmmProfile>(CmmProfileCreate());
    profile->header.version = 0x02000000;
    profile->header.deviceClass = deviceClass;
    profile->header.colorSpace = space;
    profile->header.pcs = pcs;
    return profile;
}

inline void setTag(CmmProfile& profile, uint32_t signature, const CmmTagType& tag) {
    REQUIRE(CmmProfileTagSet(profile, signature, CmmTagTypeWrite(tag)) == CMM_OK);
}

// Big-endian bytes.
struct Bytes {
    std::vector<uint8_t> data;
    // The adders return the object itself, so that calls can be chained. A value is cut to its low
    // byte: -1 is stored as 0xFF.
    Bytes& u8(std::initializer_list<int> values) {
        for (const int value : values)
            data.push_back(uint8_t(value));
        return *this;
    }
    Bytes& u16(std::initializer_list<int> values) {
        // The high byte goes first, and u8 drops what lies above it: 0x1234 is stored as 12 34.
        // u32 relies on this for both of its halves.
        for (const int value : values)
            u8({value >> 8, value});
        return *this;
    }
    Bytes& u32(std::initializer_list<uint32_t> values) {
        for (const uint32_t value : values)
            u16({int(value >> 16), int(value & 0xFFFF)});
        return *this;
    }
};

inline CmmWorldPtr makeWorld(std::initializer_list<CmmProfilePtr> profiles,
                             uint32_t intent = CMM_INTENT_DEFAULT, uint32_t flags = 0) {
    // One entry for each profile, so the same intent holds along the whole chain.
    const std::vector<uint32_t> intents(profiles.size(), intent);
    CmmWorldPtr world;
    // The flag joins those of the caller because convert sends its colours through world.pipeline.
    REQUIRE(CmmWorldCreate(world, std::vector(profiles), intents, flags | CMM_FLAG_KEEP_PIPELINE) ==
            CMM_OK);
    return world;
}

// A colour through the world's stages.
inline std::vector<float> convert(const CmmWorld& world, const std::vector<float>& color) {
    std::vector<float> out(world.outputs);
    world.pipeline->eval(0, color, out);
    return out;
}

// Vectors of different lengths are infinitely far apart; two empty ones have a gap of 0.
inline double largestGap(const std::vector<float>& a, const std::vector<float>& b) {
    double worst = a.size() == b.size() ? 0 : INFINITY;
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) {
        const double gap = std::abs(a[i] - b[i]);
        // std::max would keep the old value when compared with a NaN and so hide it. As an
        // infinity it exceeds whatever finite tolerance a test sets.
        worst = std::max(worst, std::isnan(gap) ? INFINITY : gap);
    }
    return worst;
}
