// A world: the complete transform from the first to the last of a list of profiles.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "color/core/object.h"
#include "color/transform/link_state.h"
#include "color/transform/sampling.h"

struct CmmWorld {
    uint32_t inputs = 0;
    uint32_t outputs = 0;
    CmmTablePair pair;  // what applying the world runs
    // Describes the world as a device link, but without its table: the colour space is the world's
    // input, the PCS its output.
    CmmProfile link;
    CmmListPtr pipeline;  // the stages, when they were asked for
};

// Shared worlds never change.
using CmmWorldPtr = std::shared_ptr<const CmmWorld>;

// Builds the world from the profiles in order. Each link takes the next intent, or the profile's
// own when there are no more. Flags: CmmWorldFlags. `files` serves gamut mappings that stand in
// files of their own. Guarded; on failure `world` is null.
CmmStatus CmmWorldCreate(CmmWorldPtr& world, std::span<const CmmProfilePtr> profiles,
                         std::span<const uint32_t> intents, uint32_t flags,
                         const CmmFileReader& files = {});

// The world as a device link profile, complete with the 16-bit table. Guarded.
CmmStatus CmmWorldLinkProfile(const CmmWorld& world, CmmProfile& profile);

// The input values that the world's input space reaches.
CmmInputRange CmmWorldInputRange(const CmmLinkState& state);
