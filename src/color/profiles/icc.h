// The tags of a profile in memory: found, read and changed. Sizes and offsets in a profile's table
// may say anything; no operation here follows them out of the data.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "color/transform/profile_object.h"

// The first tag with the signature, or null. Valid until the tags change.
const CmmTagEntry* CmmProfileTagFind(const CmmProfile& profile, uint32_t signature);

// Copies a tag's data. What lies beyond the profile's end is zero; CMM_TAG_TOO_SMALL when the tag
// says that it is larger than the whole profile.
CmmStatus CmmProfileTagRead(const CmmProfile& profile, const CmmTagEntry& tag,
                            std::vector<uint8_t>& data);

// Adds the tag or replaces its data; no data delete it. Other tags that share the old data keep
// them. CMM_TOO_LARGE, with nothing changed, when the profile would grow beyond 4 GB.
CmmStatus CmmProfileTagSet(CmmProfile& profile, uint32_t signature, std::span<const uint8_t> data);

// Makes a tag share the data of another one. CMM_TAG_MISSING when there is no such tag.
CmmStatus CmmProfileTagLink(CmmProfile& profile, uint32_t signature, uint32_t other);
