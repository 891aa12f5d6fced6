/*
 * Changes profiles in memory and checks after the steps that tags still give their own bytes and
 * that the total size has no leftovers. One case works on a sound profile built from nothing,
 * another on a table whose sizes and offsets are wrong. The last compares encoded tags with
 * expected lengths and first bytes.
 */
#include "color/profiles/icc.h"

#include <algorithm>

#include "color/profiles/test_profiles.h"

static std::vector<uint8_t> tagData(const CmmProfile& profile, uint32_t signature) {
    std::vector<uint8_t> data;
    const CmmTagEntry* tag = CmmProfileTagFind(profile, signature);
    if (tag)
        REQUIRE(CmmProfileTagRead(profile, *tag, data) == CMM_OK);
    return data;
}

TEST_CASE("tags are added, replaced, shared and deleted without disturbing the others") {
    constexpr uint32_t a = 'a', b = 'b', c = 'c', d = 'd';
    const std::vector<uint8_t> five{1, 2, 3, 4, 5}, nine(9, 7), four(4, 8);
    CmmProfile profile = CmmProfileCreate();
    REQUIRE(CmmProfileTagSet(profile, a, five) == CMM_OK);
    REQUIRE(CmmProfileTagSet(profile, b, nine) == CMM_OK);
    // An empty profile has 132 bytes and each entry adds 12; the data of 5 and 9 bytes are padded
    // to 8 and 12.
    CHECK(profile.size() == 132 + 24 + 8 + 12);
    CHECK(profile.header.size == profile.size());
    REQUIRE(CmmProfileTagLink(profile, c, a) == CMM_OK);
    CHECK(CmmProfileTagLink(profile, d, 'x') == CMM_TAG_MISSING);
    // Sharing costs one entry and no data, and the failed link to 'x' has left no entry behind.
    CHECK(profile.size() == 132 + 36 + 8 + 12);

    // The other owner of shared data keeps them, whether a tag gets new data or goes.
    REQUIRE(CmmProfileTagSet(profile, c, four) == CMM_OK);
    CHECK(tagData(profile, a) == five);
    CHECK(tagData(profile, c) == four);
    REQUIRE(CmmProfileTagLink(profile, c, a) == CMM_OK);
    // The four bytes that belonged to c alone are gone again, while a's data were kept for both.
    CHECK(profile.size() == 132 + 36 + 8 + 12);
    REQUIRE(CmmProfileTagSet(profile, a, {}) == CMM_OK);
    CHECK(CmmProfileTagFind(profile, a) == nullptr);
    CHECK(tagData(profile, b) == nine);
    CHECK(tagData(profile, c) == five);
    REQUIRE(CmmProfileTagSet(profile, c, {}) == CMM_OK);
    REQUIRE(CmmProfileTagSet(profile, c, {}) == CMM_OK);
    CHECK(tagData(profile, b) == nine);
    CHECK(profile.size() == 132 + 12 + 12);
    CHECK(profile.header.size == profile.size());
}

TEST_CASE("tags outside the profile give zeros and can be replaced") {
    CmmProfile profile = CmmProfileCreate();
    profile.data = {1, 2, 3, 4, 5, 6};
    // Fields are signature, size and offset. Four entries end at 132 + 48 = 180, and six bytes of
    // data follow. So 'a' starts at the fifth byte and finds two of its four; 'b' lies behind the
    // end, 'c' is larger than the profile, and 'd' points into the header.
    profile.tags = {
        {'a', 4, 132 + 48 + 4}, {'b', 8, 0xFFFFFFF0}, {'c', 0xFFFFFFFF, 0}, {'d', 8, 0}};
    CHECK(tagData(profile, 'a') == std::vector<uint8_t>{5, 6, 0, 0});
    CHECK(tagData(profile, 'b') == std::vector<uint8_t>(8));
    CHECK(tagData(profile, 'd') == std::vector<uint8_t>(8));
    std::vector<uint8_t> data;
    CHECK(CmmProfileTagRead(profile, profile.tags[2], data) == CMM_TAG_TOO_SMALL);
    // Each tag is set and deleted while those still waiting have bad ranges, so the offsets must
    // survive a table that grows and shrinks.
    for (const uint32_t signature : {'c', 'b', 'a', 'd'}) {
        REQUIRE(CmmProfileTagSet(profile, signature, std::vector<uint8_t>(5, 9)) == CMM_OK);
        CHECK(tagData(profile, signature) == std::vector<uint8_t>(5, 9));
        REQUIRE(CmmProfileTagSet(profile, signature, {}) == CMM_OK);
    }
    CHECK(profile.tags.empty());
}

TEST_CASE("written tags have their types' layout") {
    const std::vector<uint8_t> document(1000, 1), other(500, 2);
    struct Case {
        CmmTagType tag;
        size_t size;
        std::vector<uint8_t> head;  // behind the type and its reserved word
    };
    // Size 0 means that the tag cannot be encoded, as with two parameters. In the container, five
    // pairs of offset and size follow the first 8 bytes, so data start at 48; an empty part gets
    // the current offset and size 0.
    const Case cases[] = {
        {CmmDescriptionTag{"sRGB"}, 95, {0, 0, 0, 5, 's', 'R', 'G', 'B', 0, 0}},
        {CmmTextTag{"ab"}, 11, {'a', 'b', 0}},
        {CmmXyzTag{{63189, 65536, -2}}, 20, Bytes().u32({63189, 65536, 0xFFFFFFFE}).data},
        {CmmCurveTag{std::vector<uint16_t>(1025, 258)}, 2062, {0, 0, 4, 1, 1, 2, 1, 2}},
        {CmmCurveTag{}, 12, {0, 0, 0, 0}},
        {CmmParametricTag{{1, 2, 3, 4, 5}}, 32, {0, 3, 0, 0, 0, 0, 0, 1}},
        {CmmParametricTag{{1, 2}}, 0, {}},
        {CmmWcsTag{{document, {}, other, {}, {}}}, 1548,
         Bytes().u32({48, 1000, 1048, 0, 1048, 500, 1548, 0, 1548, 0, 0x01010101}).data},
        {CmmRawTag{0x61626364, {1, 2}}, 10, {1, 2}},
    };
    for (const Case& c : cases) {
        const std::vector<uint8_t> bytes = CmmTagTypeWrite(c.tag);
        CAPTURE(c.size);
        // Stops here on a wrong length, since the comparison below reads from byte 8 on without
        // checking the end.
        REQUIRE(bytes.size() == c.size);
        if (c.size != 0)
            CHECK(std::equal(c.head.begin(), c.head.end(), bytes.begin() + 8));
    }
}
