// Profiles in memory, and the colour spaces that the engine converts without one.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "color/core/object.h"
#include "color/core/stage.h"
#include "color/core/stream.h"

struct CmmIccHeader {
    uint32_t size = 0;  // of the whole profile
    uint32_t cmmType = 0;
    uint32_t version = 0;  // 0x04000000 and above: version 4
    uint32_t deviceClass = 0;
    uint32_t colorSpace = 0;
    uint32_t pcs = 0;
    std::array<uint16_t, 6> date{};
    uint32_t magic = 0;  // 'acsp', or 'wcsp' for a profile made of a WCS document
    uint32_t platform = 0;
    uint32_t flags = 0;
    uint32_t manufacturer = 0;
    uint32_t model = 0;
    std::array<uint32_t, 2> attributes{};  // high word first
    uint32_t intent = 0;
    std::array<int32_t, 3> illuminant{};  // s15Fixed16 numbers
    uint32_t creator = 0;
    std::array<uint8_t, 16> id{};
    std::array<uint8_t, 28> reserved{};
};

struct CmmTagEntry {
    uint32_t signature = 0;
    uint32_t size = 0;
    uint32_t offset = 0;  // from the profile's first byte
};

constexpr uint32_t CMM_ICC_HEADER_BYTES = 128;

// The profile as its file has it: header, table of tags, and the bytes behind the table. The tags'
// sizes and offsets are what the file says and may point anywhere; profiles/icc.h has the
// operations that read and change tags safely. Shared profiles are constant; copy one to change it.
struct CmmProfile {
    CmmIccHeader header;
    std::vector<CmmTagEntry> tags;
    std::vector<uint8_t> data;

    // The offset of data[0].
    uint64_t dataStart() const { return CMM_ICC_HEADER_BYTES + 4 + 12 * uint64_t(tags.size()); }
    // What header.size has to be.
    uint64_t size() const { return dataStart() + data.size(); }
};

using CmmProfilePtr = std::shared_ptr<const CmmProfile>;

// Reads the 128 bytes of a header. CMM_NOT_A_PROFILE when the signature is missing.
CmmStatus CmmIccHeaderRead(CmmStream& stream, CmmIccHeader& header);

// An empty profile: no tags, 132 bytes.
CmmProfile CmmProfileCreate();

// Reads the ICC profile that starts at the stream's position, or the WCS document that fills the
// rest of it (wcs/profile.h). CMM_NOT_A_PROFILE for other data, CMM_INVALID when a profile's size
// and its table of tags contradict each other, CMM_READ_FAILED when the data end before that size
// and a tag reaches into what is lost. Guarded.
CmmStatus CmmProfileRead(CmmProfile& profile, CmmStream& stream);
CmmStatus CmmProfileWrite(const CmmProfile& profile, CmmStream& stream);

// Sets the profile ID in the header: the digest of the profile without its intent, flags and ID.
CmmStatus CmmProfileIdCompute(CmmProfile& profile);

// The profile that stands for a colour space by itself. CMM_INVALID unless it is built in.
CmmStatus CmmSpaceProfileCreate(CmmProfile& profile, uint32_t space);

// Whether the engine converts the colour space by formula.
bool CmmSpaceIsBuiltIn(uint32_t space);
uint32_t CmmSpaceChannels(uint32_t space);
// The n of 'nCLR', 1 to 15; 0 for any other space.
uint32_t CmmSpaceInks(uint32_t space);

// Appends the stages that convert between two built-in spaces; a null pipeline is created. On
// failure the pipeline stays as it was: CMM_INVALID when no way leads from one to the other.
CmmStatus CmmSpaceStagesAdd(CmmListPtr& pipeline, uint32_t from, uint32_t to);
