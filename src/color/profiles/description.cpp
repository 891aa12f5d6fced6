// A world describes itself as a device link profile does: 'pseq' lists the profiles it was made of,
// 'desc' names the first and the last of them.
#include "color/profiles/description.h"

#include <algorithm>
#include <string>

#include "color/profiles/icc.h"
#include "color/profiles/tags.h"

namespace {

constexpr char kCopyright[] = "Made from the profiles it lists; their copyrights apply.";

// A missing tag and one that cannot be read both come back as no bytes, so callers test for
// emptiness alone.
std::vector<uint8_t> readTag(const CmmProfile& profile, uint32_t signature) {
    const CmmTagEntry* tag = CmmProfileTagFind(profile, signature);
    std::vector<uint8_t> data;
    if (!tag || CmmProfileTagRead(profile, *tag, data) != CMM_OK)
        data.clear();
    return data;
}

// The text of a 'desc' tag, or the first one of an 'mluc' tag as far as it is ASCII.
std::string descriptionText(const std::vector<uint8_t>& tag) {
    std::string text;
    if (tag.size() < 12)
        return text;
    const uint32_t type = CmmBigEndian32(tag.data());
    if (type == CmmSignature("desc")) {
        // The count is compared with the bytes left behind it, with nothing added to it, so that
        // 0xFFFFFFFF cannot wrap around; a count that is too large leaves the text empty.
        const uint32_t count = CmmBigEndian32(&tag[8]);
        if (count <= tag.size() - 12)
            text.assign(tag.begin() + 12, tag.begin() + 12 + count);
    } else if (type == CmmSignature("mluc") && tag.size() >= 28 && CmmBigEndian32(&tag[8]) != 0) {
        // These are the first record's fields; its offset counts from the start of the tag. In 64
        // bits the sum below cannot overflow.
        const uint64_t length = CmmBigEndian32(&tag[20]), offset = CmmBigEndian32(&tag[24]);
        // A unit takes two bytes, so i + 1 has to be inside as well, and an odd last byte is left
        // out. The bytes 00 73 give 's'.
        for (uint64_t i = offset; i + 1 < std::min<uint64_t>(offset + length, tag.size()); i += 2) {
            const uint16_t unit = CmmBigEndian16(&tag[i]);
            text.push_back(unit < 0x80 ? char(unit) : '?');
        }
    }
    return text.substr(0, text.find('\0'));
}

void put32(std::vector<uint8_t>& bytes, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8)
        bytes.push_back(uint8_t(value >> shift));
}

// Behind 12 bytes of type, reserved word and count, each note gives five 32-bit values and two
// whole description tags. Entries carry no length, so a reader reaches the next one by measuring
// these tags; an empty description therefore replaces a missing one.
std::vector<uint8_t> sequenceTag(const CmmLinkState& state) {
    const std::vector<uint8_t> none = CmmTagTypeWrite(CmmDescriptionTag{});
    std::vector<uint8_t> bytes;
    put32(bytes, CmmSignature("pseq"));
    put32(bytes, 0);
    put32(bytes, uint32_t(state.notes.size()));
    for (const CmmProfileNote& note : state.notes) {
        for (const uint32_t value : {note.manufacturer, note.model, note.attributes[0],
                                     note.attributes[1], note.technology})
            put32(bytes, value);
        for (const auto* text : {&note.manufacturerDescription, &note.modelDescription}) {
            const std::vector<uint8_t>& tag = text->empty() ? none : *text;
            bytes.insert(bytes.end(), tag.begin(), tag.end());
        }
    }
    return bytes;
}

}  // namespace

CmmStatus CmmWorldProfileInfo(CmmLinkState& state, const CmmProfile& profile) {
    // A single profile hands over its own tags and leaves no note, which keeps CmmWorldDescribe
    // from adding a second 'desc'. So profileCount must be set before the first call.
    if (state.profileCount == 1) {
        for (const uint32_t signature : {CmmSignature("pseq"), CmmSignature("desc")}) {
            if (std::vector<uint8_t> data = readTag(profile, signature); !data.empty())
                state.tags.push_back({signature, std::move(data)});
        }
        return CMM_OK;
    }
    CmmProfileNote& note = state.notes.emplace_back();
    note.manufacturer = profile.header.manufacturer;
    note.model = profile.header.model;
    note.attributes = profile.header.attributes;
    const std::vector<uint8_t> technology = readTag(profile, CmmSignature("tech"));
    if (technology.size() >= 12)
        note.technology = CmmBigEndian32(&technology[8]);
    note.description = readTag(profile, CmmSignature("desc"));
    note.manufacturerDescription = readTag(profile, CmmSignature("dmnd"));
    note.modelDescription = readTag(profile, CmmSignature("dmdd"));
    return CMM_OK;
}

CmmStatus CmmWorldDescribe(CmmLinkState& state) {
    if (state.notes.size() > 1) {
        const std::string first = descriptionText(state.notes.front().description);
        const std::string last = descriptionText(state.notes.back().description);
        // "A" and "B" give "A - B". Without a last name the separator goes too; an unnamed first
        // profile leaves it in front.
        const std::string text = last.empty() ? first : first + " - " + last;
        state.tags.push_back({CmmSignature("pseq"), sequenceTag(state)});
        state.tags.push_back({CmmSignature("desc"), CmmTagTypeWrite(CmmDescriptionTag{text})});
    }
    state.tags.push_back({CmmSignature("cprt"), CmmTagTypeWrite(CmmTextTag{kCopyright})});
    return CMM_OK;
}
