/*
 * Worlds are made from colour space profiles, and the tests look at their tables and header and at
 * the colours they give. The profiles come from space; CmmWorldCreate turns a list of them into a
 * world, which is then applied to single colours or an image through a CmmContext. Applied colours
 * may differ by a level or two, because they come from sampled tables and not from the stages
 * themselves.
 */
#include "color/transform/world.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>

#include "color/core/entry.h"

// The 77 marks the profile, so that a test can see whether the first profile's manufacturer
// reaches the world's header.
static CmmProfilePtr space(uint32_t signature, uint32_t intent = 0) {
    auto profile = std::make_shared<CmmProfile>();
    REQUIRE(CmmSpaceProfileCreate(*profile, signature) == CMM_OK);
    profile->header.intent = intent;
    profile->header.manufacturer = 77;
    return profile;
}

TEST_CASE("a world of colour spaces converts between them and says so") {
    const CmmProfilePtr profiles[] = {space(CmmSignature("YCbr")), space(CmmSignature("sRGB"))};
    // Two profiles make one link, so only the first intent counts, and the header must report that
    // one.
    const uint32_t intents[] = {CMM_INTENT_SATURATION, 0, 0};
    CmmWorldPtr world;
    REQUIRE(CmmWorldCreate(world, profiles, intents, CMM_FLAG_FAST) == CMM_OK);
    CHECK(world->inputs == 3);
    CHECK(world->outputs == 3);
    CHECK(world->pair.table8.gridPoints == 9);
    CHECK(!world->pipeline);
    const CmmIccHeader& header = world->link.header;
    CHECK(header.deviceClass == CmmSignature("link"));
    CHECK(header.colorSpace == CmmSignature("YCbr"));
    CHECK(header.pcs == CmmSignature("sRGB"));
    CHECK(header.intent == CMM_INTENT_SATURATION);
    CHECK(header.manufacturer == 77);
    // The size field has to keep step with the tags that were set on the link.
    CHECK(header.size == world->link.size());

    // Grey stays grey; a single colour and an image agree.
    CmmContext context(2);
    // Chroma of 128 is neutral, so luma 100 must come out as RGB 100, 100, 100. The fourth output
    // byte is a sentinel for writes past the third channel.
    uint8_t in[] = {100, 128, 128}, out[] = {0, 0, 0, 9};
    REQUIRE(CmmWorldApplyColor(context, *world, in, 3, out) == 0);
    for (int c = 0; c < 3; c++)
        CHECK(std::abs(out[c] - 100) <= 1);
    CHECK(out[3] == 9);
    // Two channels for a world of three inputs are refused. The output must keep its colour, since
    // it is compared again below.
    CHECK(CmmWorldApplyColor(context, *world, in, 2, out) == 9);
    // Byte offsets of the channels within an 8-byte pixel: the first goes to wide[2], the last to
    // wide[0]. No channel claims wide[3], so its 9 must survive.
    const uint32_t reversed[] = {4, 2, 0};
    uint16_t wide[4] = {0, 0, 0, 9};
    REQUIRE(CmmWorldApplyColorEx(context, *world, {3, 3}, in, {3, 8, reversed}, wide) == 0);
    CHECK(std::abs(wide[2] / 257 - out[0]) <= 1);
    CHECK(wide[3] == 9);

    // As a device link profile the world gives the same colours.
    const auto link = std::make_shared<CmmProfile>();
    REQUIRE(CmmWorldLinkProfile(*world, *link) == CMM_OK);
    const CmmProfilePtr links[] = {link};
    // One profile and no intents: the link alone makes a world, here with the default grid instead
    // of the fast one.
    REQUIRE(CmmWorldCreate(world, links, {}, 0) == CMM_OK);
    uint8_t again[3];
    REQUIRE(CmmWorldApplyColor(context, *world, in, 3, again) == 0);
    for (int c = 0; c < 3; c++)
        CHECK(std::abs(again[c] - out[c]) <= 1);
}

TEST_CASE("a space to itself is the identity") {
    const CmmProfilePtr profiles[] = {space(CmmSignature("sRGB")), space(CmmSignature("sRGB"))};
    CmmWorldPtr world;
    REQUIRE(CmmWorldCreate(world, profiles, {}, CMM_FLAG_KEEP_PIPELINE) == CMM_OK);
    // The stages stay only on request; without the flag, the first test finds none.
    CHECK(world->pipeline);
    std::vector<uint8_t> in(3 * 4096), out(in.size());
    for (size_t i = 0; i < in.size(); i++)
        in[i] = uint8_t(i * i / 3 + i * 5);
    CmmPixelBuffer from, to;
    REQUIRE(CmmImageBufferCreate(from, false, 3, 64, 64, 3, 0) == 0);
    REQUIRE(CmmImageBufferCreate(to, false, 3, 64, 64, 3, 0) == 0);
    REQUIRE(CmmPixelBufferSetData(from, 64, in.data()) == CMM_OK);
    REQUIRE(CmmPixelBufferSetData(to, 64, out.data()) == CMM_OK);
    CmmContext context;
    REQUIRE(CmmWorldApplyImage(context, *world, from, to) == 0);
    int worst = 0;
    for (size_t i = 0; i < in.size(); i++)
        worst = std::max(worst, std::abs(in[i] - out[i]));
    CHECK(worst <= 1);
}

TEST_CASE("an input space that reaches a part of its range gets the whole grid there") {
    CmmLinkState state;
    state.inputSpace = CmmSignature("RGBd");
    state.currentSpace = CmmSignature("sRGB");
    // Leaving linear RGB for another space restricts the grid to 0 to 1.
    CHECK(CmmWorldInputRange(state).high[2] == 47.813229f);
    state.currentSpace = state.inputSpace;
    // With the same space on both sides, values beyond 0 to 1 have to pass, so the range is whole.
    CHECK(CmmWorldInputRange(state).high[2] == 255);

    const CmmProfilePtr profiles[] = {space(CmmSignature("XYZ ")), space(CmmSignature("Lab "))};
    CmmWorldPtr world;
    REQUIRE(CmmWorldCreate(world, profiles, {}, CMM_FLAG_FAST) == CMM_OK);
    // Y ends at 127.5, and 127.5 x 257 = 32767.5 is rounded up to stay inside the domain.
    CHECK(world->pair.table16.domain[1].high == 32768);
    REQUIRE(CmmWorldCreate(world, profiles, {}, CMM_FLAG_FAST | CMM_FLAG_WHOLE_RANGE) == CMM_OK);
    CHECK(world->pair.table16.domain[1].whole());
}

// The way back is the hard one: sRGB level 1 is about 0.0003 in linear light, under 3 of the 8192
// codes between 0 and 1. Evenly spaced nodes would leave very few of them for the dark greys.
TEST_CASE("dark colours keep their lightness on the way out of linear light") {
    const CmmProfilePtr there[] = {space(CmmSignature("sRGB")), space(CmmSignature("RGBd"))};
    const CmmProfilePtr back[] = {there[1], there[0]};
    CmmWorldPtr out, in;
    REQUIRE(CmmWorldCreate(out, there, {}, 0) == CMM_OK);
    REQUIRE(CmmWorldCreate(in, back, {}, 0) == CMM_OK);
    CmmContext context(1);
    int worst = 0;
    for (int v = 0; v < 256; v++) {
        const uint8_t gray[3] = {uint8_t(v), uint8_t(v), uint8_t(v)};
        // The linear values stay in 16 bits, 6 bytes a pixel; in 8 bits many dark greys would fall
        // together.
        uint16_t linear[3];
        uint8_t again[3];
        REQUIRE(CmmWorldApplyColorEx(context, *out, {3, 3}, gray, {3, 6}, linear) == 0);
        REQUIRE(CmmWorldApplyColorEx(context, *in, {3, 6}, linear, {3, 3}, again) == 0);
        worst = std::max(worst, std::abs(again[1] - v));
    }
    CHECK(worst <= 2);
}

TEST_CASE("worlds that cannot be built leave nothing behind") {
    // Starts out as a real world, to show that a failed call clears it.
    CmmWorldPtr world = std::make_shared<CmmWorld>();
    CHECK(CmmWorldCreate(world, {}, {}, 0) == CMM_INVALID);
    CHECK(!world);
    const CmmProfilePtr missing[] = {space(CmmSignature("sRGB")), nullptr};
    CHECK(CmmWorldCreate(world, missing, {}, 0) == CMM_INVALID);
    // A fresh profile without tags is not null, so it passes the first check and fails later.
    const CmmProfilePtr empty[] = {std::make_shared<CmmProfile>(CmmProfileCreate())};
    CHECK(CmmWorldLoad(world, empty, {}, 0) == 7);
    CHECK(!world);

    CmmProfilePtr profile;
    // The rest of the array is zeros. At 200 bytes it is longer than the 128-byte ICC header, so
    // size alone does not rule it out.
    const uint8_t text[200] = "<?xml version=\"1.0\"?>";
    CHECK(CmmProfileLoadMemory(profile, {text, {}}) == 7);
    // A path that cannot be opened gives a code of its own, different from the one for unusable
    // contents.
    CHECK(CmmProfileLoadMemory(profile, {{}, "/nowhere/at/all"}) == 3);
    CHECK(!profile);
}
