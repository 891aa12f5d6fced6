// A tag's data take their size rounded up to four bytes. The offsets in the table count from the
// profile's first byte, so that they move whenever the table changes its length or data are removed
// before them. New data go to the end.
#include "color/profiles/icc.h"

#include <algorithm>

namespace {

uint64_t padded(uint64_t size) {
    return (size + 3) / 4 * 4;
}

// Moves the tags that begin at `first` or behind it.
void moveTags(CmmProfile& profile, uint64_t first, int64_t distance) {
    for (CmmTagEntry& tag : profile.tags) {
        if (tag.offset >= first)
            tag.offset = uint32_t(tag.offset + distance);
    }
}

// Removes a tag's data, unless another tag uses any of them or they lie outside.
void dropData(CmmProfile& profile, const CmmTagEntry& tag) {
    const uint64_t start = profile.dataStart();
    // The end is clamped because the last tag's padding may be missing from the profile.
    const uint64_t begin = tag.offset, end = std::min(begin + padded(tag.size), profile.size());
    if (begin < start || begin >= end)
        return;
    // The tag itself is recognised by its address, so dropData needs the entry in the table, not a
    // copy. An empty tag counts as one byte, which protects the place it points to.
    const auto used = [&](const CmmTagEntry& other) {
        return &other != &tag && other.offset < end &&
               uint64_t(other.offset) + std::max(other.size, 1u) > begin;
    };
    if (std::any_of(profile.tags.begin(), profile.tags.end(), used))
        return;
    profile.data.erase(profile.data.begin() + ptrdiff_t(begin - start),
                       profile.data.begin() + ptrdiff_t(end - start));
    // The dropped tag's own offset is not corrected; callers overwrite or erase the entry next.
    moveTags(profile, end, int64_t(begin) - int64_t(end));
}

CmmTagEntry* find(CmmProfile& profile, uint32_t signature) {
    return const_cast<CmmTagEntry*>(CmmProfileTagFind(profile, signature));
}

CmmTagEntry& addEntry(CmmProfile& profile, uint32_t signature) {
    // An entry takes 12 bytes of the table. The others move before the new one is added, while
    // dataStart() still tells where the data began.
    moveTags(profile, profile.dataStart(), 12);
    return profile.tags.emplace_back(CmmTagEntry{signature, 0, 0});
}

void CmmProfileTagDelete(CmmProfile& profile, CmmTagEntry* tag) {
    dropData(profile, *tag);
    // Taken before the entry is erased, since the offsets still refer to the longer table.
    const uint64_t start = profile.dataStart();
    profile.tags.erase(profile.tags.begin() + (tag - profile.tags.data()));
    moveTags(profile, start, -12);
}

}  // namespace

const CmmTagEntry* CmmProfileTagFind(const CmmProfile& profile, uint32_t signature) {
    for (const CmmTagEntry& tag : profile.tags) {
        if (tag.signature == signature)
            return &tag;
    }
    return nullptr;
}

CmmStatus CmmProfileTagRead(const CmmProfile& profile, const CmmTagEntry& tag,
                            std::vector<uint8_t>& data) {
    if (tag.size > profile.size())
        return CMM_TAG_TOO_SMALL;
    // Zeros first, so that a tag partly or wholly outside needs no further filling. The size check
    // above also bounds this allocation by the profile's size.
    data.assign(tag.size, 0);
    const uint64_t start = profile.dataStart();
    if (tag.offset < start || tag.offset >= profile.size())
        return CMM_OK;
    const uint64_t from = tag.offset - start;
    std::copy_n(profile.data.begin() + ptrdiff_t(from),
                std::min<uint64_t>(tag.size, profile.data.size() - from), data.begin());
    return CMM_OK;
}

// The new bytes must not lie in profile.data, which is erased and resized before they are copied.
CmmStatus CmmProfileTagSet(CmmProfile& profile, uint32_t signature, std::span<const uint8_t> data) {
    CmmTagEntry* tag = find(profile, signature);
    if (data.empty()) {
        if (tag)
            CmmProfileTagDelete(profile, tag);
    } else {
        // The 16 bytes leave room for a new table entry of 12 and up to 3 of padding behind the
        // old data.
        if (profile.size() + padded(data.size()) + 16 > UINT32_MAX)
            return CMM_TOO_LARGE;
        if (tag)
            dropData(profile, *tag);
        else
            tag = &addEntry(profile, signature);
        profile.data.resize(padded(profile.data.size()));
        tag->size = uint32_t(data.size());
        // Read after the padding and before the insertion, when the profile's end is where the new
        // data begin.
        tag->offset = uint32_t(profile.size());
        profile.data.insert(profile.data.end(), data.begin(), data.end());
        profile.data.resize(padded(profile.data.size()));
    }
    profile.header.size = uint32_t(profile.size());
    return CMM_OK;
}

CmmStatus CmmProfileTagLink(CmmProfile& profile, uint32_t signature, uint32_t other) {
    if (!find(profile, other))
        return CMM_TAG_MISSING;
    if (signature == other)
        return CMM_OK;
    CmmTagEntry* tag = find(profile, signature);
    if (tag)
        dropData(profile, *tag);
    else
        tag = &addEntry(profile, signature);
    // Looked up only now, because addEntry may reallocate the table and dropData may move the
    // offsets.
    const CmmTagEntry* shared = find(profile, other);
    tag->size = shared->size;
    tag->offset = shared->offset;
    profile.header.size = uint32_t(profile.size());
    return CMM_OK;
}
