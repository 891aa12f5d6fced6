/*
 * Runs profiles through memory streams and checks that they come back byte for byte, that false
 * sizes and tables get their proper status, and that IDs, channel counts and conversions between
 * spaces hold. The file cases start from one sample of 176 bytes and overwrite single words at
 * fixed offsets, so they depend on its layout. The conversion cases send a colour to another space
 * and back and compare the result with the start.
 */
#include "color/transform/profile_object.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>

static std::vector<uint8_t> written(const CmmProfile& profile) {
    // The stream has room for exactly size() bytes, so reaching its end proves that size() and the
    // writer agree.
    CmmMemStream stream(profile.size());
    REQUIRE(CmmProfileWrite(profile, stream) == CMM_OK);
    CHECK(stream.atEnd());
    return {stream.bytes().begin(), stream.bytes().end()};
}

static CmmStatus read(CmmProfile& profile, const std::vector<uint8_t>& bytes) {
    CmmMemStream stream{std::span<const uint8_t>(bytes)};
    return CmmProfileRead(profile, stream);
}

// A profile of two tags with every header field set.
static std::vector<uint8_t> sample() {
    // Header and tag count, two table entries, then data from 156 on. Each byte is its index plus
    // one, so no two are alike and swapped fields would show.
    std::vector<uint8_t> bytes(132 + 24 + 20);
    for (size_t i = 0; i < bytes.size(); i++)
        bytes[i] = uint8_t(i + 1);
    const auto word = [&](size_t at, uint32_t value) {
        for (int i = 0; i < 4; i++)
            bytes[at + i] = uint8_t(value >> (24 - 8 * i));
    };
    word(0, uint32_t(bytes.size()));
    word(36, CmmSignature("acsp"));
    word(128, 2);
    // Only the first tag gets a real place, the first 10 bytes of the data. The second keeps its
    // pattern, with offset 0x95969798 far outside the profile, which reading has to accept.
    word(132 + 4, 156);
    word(132 + 8, 10);
    return bytes;
}

TEST_CASE("a profile is written as it was read") {
    const std::vector<uint8_t> bytes = sample();
    CmmProfile profile;
    REQUIRE(read(profile, bytes) == CMM_OK);
    // The intent lies at byte 64, where the pattern runs 65, 66, 67, 68.
    CHECK(profile.header.intent == 0x41424344);
    CHECK(profile.tags[0].offset == 156);
    CHECK(profile.tags[0].size == 10);
    CHECK(profile.data.size() == 20);
    CHECK(written(profile) == bytes);
    CHECK(written(CmmProfileCreate()).size() == 132);
}

TEST_CASE("profiles that contradict themselves are refused without taking their word") {
    struct Case {
        const char* what;
        size_t at;
        uint32_t value;
        CmmStatus status;
    };
    // Each case replaces one word of the sample. Four tags need 132 + 48 = 180 bytes, more than
    // the 176 declared. With 4 GB declared, the second tag's offset falls inside the profile but
    // behind the data, so it counts as lost.
    static const Case kCases[] = {
        {"no signature", 36, 0x41435350, CMM_NOT_A_PROFILE},
        {"smaller than a header", 0, 100, CMM_INVALID},
        {"a table that wraps around", 128, 0x15555556, CMM_INVALID},
        {"a table larger than the profile", 128, 4, CMM_INVALID},
        {"4 GB, with tags in what is not there", 0, 0xFFFFFFFF, CMM_READ_FAILED},
    };
    for (const Case& c : kCases) {
        CAPTURE(c.what);
        std::vector<uint8_t> bytes = sample();
        for (int i = 0; i < 4; i++)
            bytes[c.at + i] = uint8_t(c.value >> (24 - 8 * i));
        CmmProfile profile;
        CHECK(read(profile, bytes) == c.status);
        // Whatever the file claimed, no more may be held than it had.
        CHECK(profile.size() <= bytes.size());
    }
    std::vector<uint8_t> bytes = sample();
    CmmProfile profile;
    // The size is now 0xFF0000B0 and, with the next line, the tag count 0. The 24 bytes of the
    // former table become data, and the size is corrected to 176.
    bytes[0] = 0xFF;
    bytes[131] = 0;  // no tag is lost: the profile is what there is
    CHECK(read(profile, bytes) == CMM_OK);
    CHECK(profile.header.size == bytes.size());
    // 0x10000000 tags take 0xC0000000 bytes, more than the declared 0x100000B0. With 0xFF in front
    // the size does cover the table, and reading it fails for want of data.
    bytes[0] = bytes[128] = 0x10;  // a table that the data do not hold
    CHECK(read(profile, bytes) == CMM_INVALID);
    bytes[0] = 0xFF;
    CHECK(read(profile, bytes) == CMM_READ_FAILED);
    // The signature at 36 is still there but the header is cut, so this is a failed read and not
    // foreign data.
    bytes.resize(100);
    CHECK(read(profile, bytes) == CMM_READ_FAILED);
}

TEST_CASE("the profile ID does not depend on itself, the intent or the flags") {
    CmmProfile profile;
    REQUIRE(read(profile, sample()) == CMM_OK);
    REQUIRE(CmmProfileIdCompute(profile) == CMM_OK);
    const auto id = profile.header.id;
    // Computing clears the intent for a while and has to restore it.
    CHECK(profile.header.intent == 0x41424344);
    profile.header.intent = 1;
    profile.header.flags = 2;
    // The header holds the first ID by now, so an equal result also shows that the old ID does not
    // count.
    REQUIRE(CmmProfileIdCompute(profile) == CMM_OK);
    CHECK(profile.header.id == id);
    profile.data[0]++;
    REQUIRE(CmmProfileIdCompute(profile) == CMM_OK);
    CHECK(profile.header.id != id);
}

TEST_CASE("colour spaces have their channels") {
    struct Case {
        uint32_t space, channels;
    };
    // 'GCLR' is one letter past the last valid count and falls back to 3, as does 0.
    static const Case kCases[] = {{CmmSignature("RGB "), 3},  {CmmSignature("GRAY"), 1},
                                  {CmmSignature("CMYK"), 4},  {CmmSignature("1CLR"), 1},
                                  {CmmSignature("9CLR"), 9},  {CmmSignature("ACLR"), 10},
                                  {CmmSignature("FCLR"), 15}, {CmmSignature(":CLR"), 10},
                                  {CmmSignature("?CLR"), 15}, {CmmSignature("MCH6"), 6},
                                  {CmmSignature("MCHA"), 10}, {CmmSignature("SPTR"), 36},
                                  {CmmSignature("GCLR"), 3},  {0, 3}};
    for (const Case& c : kCases) {
        CAPTURE(c.space);
        CHECK(CmmSpaceChannels(c.space) == c.channels);
    }
    CmmProfile profile;
    // A space may have a channel count and still no formula.
    CHECK(CmmSpaceProfileCreate(profile, CmmSignature("GRAY")) == CMM_INVALID);
    REQUIRE(CmmSpaceProfileCreate(profile, CmmSignature("sRGB")) == CMM_OK);
    CHECK(profile.header.deviceClass == CmmSignature("spac"));
    CHECK(profile.header.id != decltype(profile.header.id){});
}

TEST_CASE("a way leads between all spaces that have conversions, and back") {
    static const uint32_t kSpaces[] = {
        CmmSignature("XYZ "), CmmSignature("Lab "), CmmSignature("Luv "), CmmSignature("Lch "),
        CmmSignature("Lchu"), CmmSignature("Yxy "), CmmSignature("YCbr"), CmmSignature("HLS "),
        CmmSignature("sRGB"), CmmSignature("Jab "), CmmSignature("Jch ")};
    const std::vector<float> color{180, 90, 60};
    for (const uint32_t from : kSpaces) {
        CmmListPtr start;
        REQUIRE(CmmSpaceStagesAdd(start, CmmSignature("sRGB"), from) == CMM_OK);
        std::vector<float> in(3);
        // Gives a colour that really occurs in the space, where arbitrary numbers might not
        // survive the way back.
        start->eval(0, color, in);
        for (const uint32_t to : kSpaces) {
            CAPTURE(from);
            CAPTURE(to);
            CmmListPtr both;
            REQUIRE(CmmSpaceStagesAdd(both, from, to) == CMM_OK);
            // Appended to the same list, which makes it a round trip. The error is measured in
            // units of the starting space.
            REQUIRE(CmmSpaceStagesAdd(both, to, from) == CMM_OK);
            std::vector<float> out(3);
            both->eval(0, in, out);
            double worst = 0;
            for (int c = 0; c < 3; c++)
                worst = std::max(worst, double(std::abs(out[c] - in[c])));
            CHECK(worst < 1.0);
        }
    }
    // Spectra have 36 channels and do not fit the vectors of three above.
    CmmListPtr spectral;
    REQUIRE(CmmSpaceStagesAdd(spectral, CmmSignature("sRGB"), CmmSignature("SPTR")) == CMM_OK);
    CHECK(spectral->outputs() == 36);
    REQUIRE(CmmSpaceStagesAdd(spectral, CmmSignature("SPTR"), CmmSignature("sRGB")) == CMM_OK);
    std::vector<float> back(3);
    spectral->eval(0, color, back);
    for (int c = 0; c < 3; c++)
        CHECK(std::abs(back[c] - color[c]) < 0.01);

    CmmListPtr list;
    REQUIRE(CmmSpaceStagesAdd(list, CmmSignature("XYZ "), CmmSignature("Lch ")) == CMM_OK);
    CHECK(list->elements().size() == 2);
    // Lab finds a step to XYZ before the way ends, so the count below shows that a half-built way
    // is not appended. CMYK has no first step at all.
    CHECK(CmmSpaceStagesAdd(list, CmmSignature("Lab "), CmmSignature("CMYK")) == CMM_INVALID);
    CHECK(CmmSpaceStagesAdd(list, CmmSignature("CMYK"), CmmSignature("Lab ")) == CMM_INVALID);
    CHECK(list->elements().size() == 2);
}
