/*
 * Checks whole conversions from outside: profiles are loaded or built in memory, chained into a
 * world, and single colours or images are sent through it. Colour values are floats on the 8-bit
 * scale, whatever the space, so L 100 is 255 and a neutral a or b is 128. Expected numbers come
 * from the device values themselves, from a way there and back, or from small synthetic tables
 * whose effect can be worked out by hand. Chains that must not be built are tried for their status
 * alone. The last case feeds damaged profiles to the loader and asks for an answer within a time
 * limit.
 */
#include "color/profiles/link.h"

#include <algorithm>
#include <chrono>

#include "color/profiles/test_profiles.h"
#include "color/wcs/test_documents.h"

constexpr uint32_t kLab = CmmSignature("Lab "), kXyz = CmmSignature("XYZ "),
                   kRgb = CmmSignature("RGB "), kCmyk = CmmSignature("CMYK"),
                   kGray = CmmSignature("GRAY");
// 1.0 in the signed 15.16 fixed-point numbers of profile tags.
constexpr uint32_t kOne = 0x10000;

// For chains that are expected to fail: it hands back the status and drops the world, where a test
// that needs the world uses makeWorld.
static CmmStatus tryWorld(std::vector<CmmProfilePtr> profiles, uint32_t flags = 0) {
    CmmWorldPtr world;
    return CmmWorldCreate(world, profiles, {}, flags);
}

// How far an 8-bit image is from the exact conversion: the mean and the 99th percentile.
struct Accuracy {
    // Both are in steps of the 8-bit scale.
    double mean, high;
};

// Sends the same random pixels through the image path and, one by one, through the float
// conversion. The seed is fixed, so each call with the same number of inputs sees the same pixels.
static Accuracy measure(const CmmWorld& world) {
    constexpr uint32_t kPixels = 5000;
    std::vector<uint8_t> in(kPixels * world.inputs), out(kPixels * world.outputs);
    uint32_t random = 1;
    // The top byte is taken because the low bits of such a generator repeat after short periods.
    for (uint8_t& sample : in)
        sample = uint8_t((random = random * 1664525 + 1013904223) >> 24);
    CmmPixelBuffer from, to;
    REQUIRE(CmmImageBufferCreate(from, false, world.inputs, kPixels, 1, world.inputs, 0) == 0);
    REQUIRE(CmmImageBufferCreate(to, false, world.outputs, kPixels, 1, world.outputs, 0) == 0);
    REQUIRE(CmmPixelBufferSetData(from, 1, in.data()) == CMM_OK);
    REQUIRE(CmmPixelBufferSetData(to, 1, out.data()) == CMM_OK);
    CmmContext context(1);
    REQUIRE(CmmWorldApplyImage(context, world, from, to) == 0);
    std::vector<double> gaps;
    for (uint32_t p = 0; p < kPixels; p++) {
        // The exact values may lie outside 0 to 255, which a byte cannot hold, so they are clamped
        // before they are compared.
        const std::vector<float> exact =
            convert(world, {in.begin() + p * world.inputs, in.begin() + (p + 1) * world.inputs});
        for (uint32_t o = 0; o < world.outputs; o++)
            gaps.push_back(
                std::abs(std::clamp(exact[o], 0.0f, 255.0f) - out[p * world.outputs + o]));
    }
    // Sorting serves the percentile: with three outputs there are 15000 gaps, and the one at index
    // 14850 has 149 after it.
    std::sort(gaps.begin(), gaps.end());
    double sum = 0;
    for (const double gap : gaps)
        sum += gap;
    return {sum / double(gaps.size()), gaps[gaps.size() * 99 / 100]};
}

TEST_CASE("images come out as the profiles say") {
    const CmmProfilePtr profiles[] = {
        loadProfile(kSystem, "sRGB.icc"),      loadProfile(kSystem, "colord/AdobeRGB1998.icc"),
        loadProfile(kSystem, "LStar-RGB.icc"), loadProfile(kSystem, "ghostscript/default_cmyk.icc"),
        loadProfile(kSystem, "Gray.icc"),      loadProfile(kBuiltIn, "sRGB.icm"),
        loadProfile(kBuiltIn, "swop.icm"),     loadProfile(kBuiltIn, "sGray.icm"),
    };
    for (const CmmProfilePtr& from : profiles) {
        for (const CmmProfilePtr& to : profiles) {
            // From inks to inks the grid is large, so that two presses are enough.
            const bool inks = from->header.colorSpace == kCmyk && to->header.colorSpace == kCmyk;
            // profiles[6] is the built-in press, so only pairs of inks that start from it are
            // measured.
            if (inks && from != profiles[6])
                continue;
            // Both loop variables refer to array elements, so the difference is the profile's
            // index, which names the pair when a check fails.
            CAPTURE(&from - profiles);
            CAPTURE(&to - profiles);
            const Accuracy accuracy = measure(*makeWorld({from, to}));
            // The same RGB profile on both sides should return whole numbers, so rounding to bytes
            // costs nothing and the limit can be tight. Elsewhere the exact values fall between
            // the codes, and rounding alone gives a mean of about 0.25.
            CHECK(accuracy.mean < (from == to && from->header.colorSpace == kRgb ? 0.01 : 0.5));
            CHECK(accuracy.high < 3.0);
        }
    }
}

TEST_CASE("sRGB to sRGB keeps colours") {
    // Not all makers of profiles agree on the fourth digit of the colorants.
    const CmmProfilePtr profiles[] = {
        loadProfile(kBuiltIn, "sRGB.icm"), loadProfile(kSystem, "sRGB.icc"),
        loadProfile(kSystem, "colord/sRGB.icc"), loadProfile(kSystem, "ghostscript/srgb.icc"),
        spaceProfile(CmmSignature("sRGB"))};
    for (const CmmProfilePtr& from : profiles) {
        for (const CmmProfilePtr& to : profiles) {
            const CmmWorldPtr world = makeWorld({from, to});
            double worst = 0;
            // The factors are odd, so each channel visits all 256 codes, and because they differ
            // the channels do not run in step.
            for (int i = 0; i < 1000; i++) {
                const std::vector<float> color{float(i * 7 % 256), float(i * 31 % 256),
                                               float(i * 101 % 256)};
                worst = std::max(worst, largestGap(convert(*world, color), color));
            }
            CAPTURE(&from - profiles);
            CAPTURE(&to - profiles);
            // The comparison is of pointers: only a profile paired with itself gets the strict
            // limit.
            CHECK(worst < (from == to ? 0.1 : 2.0));
        }
    }
}

TEST_CASE("the primaries of the screen get full, clean inks on the built-in press") {
    const CmmWorldPtr world =
        makeWorld({loadProfile(kBuiltIn, "sRGB.icm"), loadProfile(kBuiltIn, "swop.icm")});
    // Inks are in the order cyan, magenta, yellow, black. The 178 and 217 are coverages of about
    // 70 and 85 percent.
    const std::vector<float> kCases[][2] = {{{255, 0, 0}, {0, 255, 255, 0}},
                                            {{255, 255, 0}, {0, 0, 255, 0}},
                                            {{0, 255, 0}, {178, 0, 255, 0}},
                                            {{0, 0, 255}, {255, 217, 0, 0}}};
    for (const auto& [color, inks] : kCases)
        CHECK(largestGap(convert(*world, color), inks) < 4);
}

TEST_CASE("the built-in press profile") {
    const CmmProfilePtr press = loadProfile(kBuiltIn, "swop.icm");
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    for (const uint32_t intent : {0, 1, 2, 3}) {
        CAPTURE(intent);
        const CmmWorldPtr there = makeWorld({srgb, press}, intent);
        const CmmWorldPtr back = makeWorld({press, srgb}, intent);
        float most = 0;
        // The three base-16 digits of i are the channels, each times 17 to span 0 to 255 in 16
        // levels. For i = 291, or 0x123, the colour is 51, 34, 17.
        for (int i = 0; i < 4096; i++) {
            const std::vector<float> inks =
                convert(*there, {float(i % 16 * 17), float(i / 16 % 16 * 17), float(i / 256 * 17)});
            most = std::max(most, inks[0] + inks[1] + inks[2] + inks[3]);
        }
        // The total of the four inks is limited to 300 percent, with 255 as 100 percent of one
        // ink.
        CHECK(most <= 3 * 255);
        if (intent == CMM_INTENT_ABSOLUTE)
            continue;  // the screen's white is not the paper's
        CHECK(largestGap(convert(*there, {255, 255, 255}), {0, 0, 0, 0}) < 0.4);
        CHECK(largestGap(convert(*back, {0, 0, 0, 0}), {255, 255, 255}) < 0.4);
        // Black text is black, and so is text in black ink alone.
        CHECK(convert(*there, {0, 0, 0})[3] > 250);
        for (const float channel : convert(*back, {0, 0, 0, 255}))
            CHECK(channel < 55);
        // Colours that the press can print come back.
        const CmmWorldPtr both = makeWorld({srgb, press, srgb}, intent);
        for (const std::vector<float>& color :
             {std::vector<float>{60, 60, 60}, {128, 128, 128}, {230, 180, 150}, {90, 120, 100}}) {
            // The first channel is enough to tell the four colours apart.
            CAPTURE(color[0]);
            CHECK(largestGap(convert(*both, color), color) < 3);
        }
    }
}

TEST_CASE("linear spaces hold 0 and 1 at their 16-bit codes") {
    // A 16-bit code divided by 257 is on the 8-bit scale, since 65535 / 257 = 255. So 0 lies at
    // about 15.94 and 1 at about 47.81.
    const float zero = 4096 / 257.0f, one = 12288 / 257.0f;
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const CmmProfilePtr gray = loadProfile(kBuiltIn, "scGray.icm");
    const CmmProfilePtr linear = loadProfile(kBuiltIn, "scRGB.icm");
    CHECK(largestGap(convert(*makeWorld({srgb, linear}), {0, 255, 0}), {zero, one, zero}) < 0.2);
    CHECK(largestGap(convert(*makeWorld({linear, srgb}), {one, zero, zero}), {255, 0, 0}) < 1);
    CHECK(largestGap(convert(*makeWorld({srgb, gray}), {0, 0, 0}), {zero}) < 0.01);
    CHECK(largestGap(convert(*makeWorld({srgb, gray}), {255, 255, 255}), {one}) < 0.01);
    CHECK(largestGap(convert(*makeWorld({gray, srgb}), {one}), {255, 255, 255}) < 0.1);
    // A value in between, here (25 - 15.94) / 31.88 or about 0.28, must come out as three equal
    // parts, still linear.
    CHECK(largestGap(convert(*makeWorld({gray, linear}), {25}), {25, 25, 25}) < 0.1);
}

TEST_CASE("colours survive the way to Lab and back") {
    const CmmProfilePtr lab = spaceProfile(kLab);
    const CmmProfilePtr rgb = loadProfile(kSystem, "colord/AdobeRGB1998.icc");
    CHECK(largestGap(convert(*makeWorld({rgb, lab, rgb}), {20, 128, 250}), {20, 128, 250}) < 0.1);
    // The table of the press, within its gamut.
    const CmmProfilePtr press = loadProfile(kBuiltIn, "swop.icm");
    const CmmWorldPtr both = makeWorld({lab, press, lab}, CMM_INTENT_RELATIVE);
    double worst = 0;
    // This runs from L 29 to L 80. The hues go round in steps of 30 degrees (0.5236 radians) at a
    // chroma of 12, low enough to stay printable.
    for (float lightness = 75; lightness < 210; lightness += 10) {
        for (int turn = 0; turn < 12; turn++) {
            const std::vector<float> color{lightness, 128 + 12 * float(std::cos(turn * 0.5236)),
                                           128 + 12 * float(std::sin(turn * 0.5236))};
            worst = std::max(worst, largestGap(convert(*both, color), color));
        }
    }
    CHECK(worst < 3);
}

// A printer of version 2 or 4 whose tables keep Lab, told apart by their output for 0.
static std::shared_ptr<CmmProfile> printer(uint32_t version, std::initializer_list<int> tables) {
    // Three inks, so that L, a and b can pass straight through to one device value each.
    auto profile = emptyProfile(CmmSignature("prtr"), CmmSignature("3CLR"), kLab);
    profile->header.version = version;
    for (const int table : tables) {
        // The five numbers after the channel counts are offsets of the tag's parts, with 0 for a
        // part that is absent. Only the matrix is there, at 32, right behind this header.
        Bytes tag = Bytes().u32({CmmSignature("mBA "), 0}).u8({3, 3, 0, 0}).u32({0, 32, 0, 0, 0});
        // An identity matrix, then its offsets: a tenth of the table's number is added to the
        // first channel. That is 0, 25.5 or 51 on the 8-bit scale.
        tag.u32({kOne, 0, 0, 0, kOne, 0, 0, 0, kOne, uint32_t(table) * kOne / 10, 0, 0});
        // The last character of the signature is its lowest byte, so adding the number gives B2A0,
        // B2A1 or B2A2.
        REQUIRE(CmmProfileTagSet(*profile, CmmSignature("B2A0") + uint32_t(table), tag.data) ==
                CMM_OK);
    }
    return profile;
}

TEST_CASE("the intent chooses the table, the white and the black") {
    const CmmProfilePtr lab = spaceProfile(kLab);
    // The first device value is the lightness plus the offset of the chosen table, which shows
    // which table was used.
    const auto first = [](const CmmWorldPtr& world, float lightness) {
        return convert(*world, {lightness, 128, 128})[0];
    };
    const auto three = printer(0x02000000, {0, 1, 2}), one = printer(0x02000000, {0});
    // By intent, for an input of 100. The absolute intent shares table 1 with the relative one,
    // hence 125.5 twice.
    const float expected[] = {100, 125.5, 151, 125.5};
    for (const uint32_t intent : {0, 1, 2, 3}) {
        CHECK(std::abs(first(makeWorld({lab, three}, intent), 100) - expected[intent]) < 0.1);
        // With a single table, B2A0 has to serve for all intents.
        CHECK(std::abs(first(makeWorld({lab, one}, intent), 100) - 100) < 0.1);
    }
    // If the second profile's header were asked, its saturation table would give 151.
    three->header.intent = CMM_INTENT_SATURATION;
    CHECK(std::abs(first(makeWorld({lab, three}), 100) - 100) < 0.1);  // the first profile's

    // Absolute: white paper of half the luminance is as light as L 76 of the source.
    const int32_t half[] = {int32_t(0.4821 * kOne), kOne / 2, int32_t(0.41245 * kOne)};
    setTag(*one, CmmSignature("wtpt"), CmmXyzTag{{half[0], half[1], half[2]}});
    // L is 116 * cbrt(0.5) - 16 = 76.07 for half the luminance. Under the absolute intent this is
    // bare paper and becomes 255, while the relative intent leaves it at 76.07 * 2.55 = 194.
    CHECK(std::abs(first(makeWorld({lab, one}, 3), 76.07f * 2.55f) - 255) < 0.2);
    CHECK(std::abs(first(makeWorld({lab, one}, 1), 76.07f * 2.55f) - 194) < 0.2);
    // For a screen the white tag is not applied, even under the absolute intent.
    one->header.deviceClass = CmmSignature("mntr");
    CHECK(std::abs(first(makeWorld({lab, one}, 3), 76.07f * 2.55f) - 194) < 0.2);

    // Black compensation: 0 goes to the printer's black, here a hundredth.
    setTag(*one, CmmSignature("bkpt"), CmmXyzTag{{632, 655, 541}});
    CHECK(std::abs(first(makeWorld({lab, one}, 1), 0)) < 0.1);
    // A luminance of 0.01 is L 8.99. The compensation happens only with the flag, as the check
    // before shows.
    CHECK(first(makeWorld({lab, one}, 1, CMM_FLAG_RELATIVEBLACKCOLORIMETRIC), 0) ==
          doctest::Approx(8.99 * 2.55).epsilon(0.01));

    // Perceptual tables of version 4 have another black than everything else.
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const auto black = [&](const CmmProfilePtr& to) {
        return convert(*makeWorld({srgb, to}, 0), {0, 0, 0})[0];
    };
    CHECK(black(printer(0x02000000, {0})) == doctest::Approx(0).epsilon(0.01));
    // The black of version 4 has L 3.14, about 8 on this scale, and version 2 keeps 0.
    CHECK(black(printer(0x04000000, {0})) == doctest::Approx(3.14 * 2.55).epsilon(0.01));
    CHECK(std::abs(black(loadProfile(kSystem, "colord/sRGB.icc"))) < 0.01);
    // Printers and colour spaces must be treated alike here.
    for (const uint32_t deviceClass : {CmmSignature("prtr"), CmmSignature("spac")}) {
        const auto lifted = printer(0x04000000, {0});
        lifted->header.deviceClass = deviceClass;
        // One identity table serves in both directions.
        REQUIRE(CmmProfileTagLink(*lifted, CmmSignature("A2B0"), CmmSignature("B2A0")) == CMM_OK);
        const std::vector<float> darkest = {3.14f * 2.55f, 128, 128};
        CHECK(largestGap(convert(*makeWorld({lifted, srgb}, 0), darkest), {0, 0, 0}) < 0.5);
        // A destination that is built from WCS models has 0 as its black too, so the lifted black
        // must also be taken out on that path.
        const CmmProfilePtr models = withDocuments(*srgb, {virtualSrgb()});
        CHECK(largestGap(convert(*makeWorld({lifted, models}, 0, CMM_FLAG_WCS), darkest),
                         {0, 0, 0}) < 0.5);
        // Both sides have the same black, so nothing may be shifted.
        CHECK(largestGap(convert(*makeWorld({lifted, lifted}, 0), darkest), darkest) < 0.1);
    }
}

TEST_CASE("device links and abstract profiles lead forward") {
    const auto identity = [](uint32_t from, uint32_t to, uint32_t deviceClass) {
        auto profile = emptyProfile(deviceClass, from, to);
        const int inputs = int(CmmSpaceChannels(from)), outputs = int(CmmSpaceChannels(to));
        // There are no grid points, and further down no curve entries, so the values pass
        // unchanged. Where outputs outnumber inputs they start again from the first: 200, 100, 50
        // becomes 200, 100, 50, 200.
        Bytes tag = Bytes().u32({CmmSignature("mft2"), 0}).u8({inputs, outputs, 0, 0});
        tag.u32({kOne, 0, 0, 0, kOne, 0, 0, 0, kOne}).u16({0, 0});
        REQUIRE(CmmProfileTagSet(*profile, CmmSignature("A2B0"), tag.data) == CMM_OK);
        return profile;
    };
    const uint32_t link = CmmSignature("link"), abstract = CmmSignature("abst");
    const CmmProfilePtr toInks = identity(kRgb, kCmyk, link), inks = identity(kCmyk, kCmyk, link);
    const CmmProfilePtr lab = identity(kLab, kLab, abstract);
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const CmmProfilePtr press = loadProfile(kBuiltIn, "swop.icm");
    const std::vector<float> color{200, 100, 50};

    // The press profile behind a link only names its inks; a link goes on from device values.
    CHECK(convert(*makeWorld({toInks, inks}), color) == std::vector<float>{200, 100, 50, 200});
    CHECK(convert(*makeWorld({toInks, press}), color) == std::vector<float>{200, 100, 50, 200});
    const std::vector<float> plain = convert(*makeWorld({srgb, press}), color);
    CHECK(largestGap(convert(*makeWorld({srgb, press, inks}), color), plain) < 0.01);
    CHECK(largestGap(convert(*makeWorld({srgb, lab, press}), color), plain) < 0.1);
    // A device link is a complete conversion and needs no second profile.
    CHECK(makeWorld({toInks})->outputs == 4);

    // An abstract profile has no device side to begin with.
    CHECK(tryWorld({lab, press}) == CMM_CANNOT_JOIN);
    // The chain has reached CMYK here, as it has after the link in the next check, but toInks
    // starts from RGB.
    CHECK(tryWorld({srgb, press, toInks}) == CMM_CANNOT_JOIN);
    CHECK(tryWorld({inks, toInks}) == CMM_CANNOT_JOIN);
    CHECK(tryWorld({srgb, emptyProfile(link, kLab, kLab)}) == CMM_TAG_MISSING);
}

TEST_CASE("profiles without the tags they need") {
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const uint32_t screen = CmmSignature("mntr");
    // The three spaces depend on different tags: a grey curve, colorants with curves, or a lookup
    // table. Each must be missed on the input side and on the output side.
    for (const uint32_t space : {kGray, kRgb, kCmyk}) {
        CHECK(tryWorld({emptyProfile(screen, space, kXyz), srgb}) == CMM_TAG_MISSING);
        CHECK(tryWorld({srgb, emptyProfile(screen, space, kXyz)}) == CMM_TAG_MISSING);
    }
    // Colorants without blue light.
    CmmProfile flat = *srgb;
    // The Z components add up to 0, so there is no factor that could bring white to D50. The
    // change is made to a copy, and srgb stays usable as the partner.
    for (const uint32_t tag : {CmmSignature("rXYZ"), CmmSignature("gXYZ"), CmmSignature("bXYZ")})
        setTag(flat, tag, CmmXyzTag{{kOne / 3, kOne / 3, 0}});
    CHECK(tryWorld({std::make_shared<CmmProfile>(flat), srgb}) == CMM_SINGULAR);
}

TEST_CASE("damaged profiles give a status, and soon") {
    const char* names[] = {"colord/sRGB.icc", "ghostscript/default_cmyk.icc", "Gray.icc",
                           "colord/x11-colors.icc", "CineLogCurve.icc"};
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    uint32_t random = 7;
    const auto next = [&](size_t below) {
        // The product's upper half lies in 0 to below - 1, which makes it usable as an index.
        random = random * 1664525 + 1013904223;
        return size_t((uint64_t(random) * below) >> 32);
    };
    const auto begin = std::chrono::steady_clock::now();
    int built = 0, refused = 0;
    for (const char* name : names) {
        const CmmProfilePtr whole = loadProfile(kSystem, name);
        CmmMemStream stream(whole->size());
        REQUIRE(CmmProfileWrite(*whole, stream) == CMM_OK);
        const std::vector<uint8_t> bytes(stream.bytes().begin(), stream.bytes().end());
        for (int round = 0; round < 40; round++) {
            std::vector<uint8_t> damaged = bytes;
            // Mostly where sizes, offsets and counts are.
            const size_t tag = 132 + 12 * next(whole->tags.size());
            // One place in the header or the count, one in a tag entry, and one near the start of
            // a tag's data, held inside the file.
            const size_t places[] = {
                next(132), tag + next(12),
                std::min<size_t>(whole->tags[next(whole->tags.size())].offset + next(64),
                                 bytes.size() - 1)};
            // A third of the bytes become 0xFF, which turns sizes and counts into huge or negative
            // numbers.
            for (const size_t place : places)
                damaged[place] = uint8_t(next(3) == 0 ? 0xFF : next(256));
            // Five of the 40 rounds also cut the file short, possibly to nothing. This comes after
            // the bytes are changed, so that the places are still inside.
            if (round % 8 == 0)
                damaged.resize(next(damaged.size()));
            CmmProfilePtr profile;
            if (CmmProfileLoadMemory(profile, {damaged, {}}) != 0) {
                refused++;
                continue;
            }
            CmmWorldPtr world;
            // The damaged profile is tried as source and as destination, so one that loads counts
            // twice. Either outcome is accepted.
            for (const auto& profiles : {std::vector{profile, srgb}, std::vector{srgb, profile}})
                (CmmWorldLoad(world, profiles, {}, CMM_FLAG_FAST) == 0 ? built : refused)++;
        }
    }
    // These two keep the test meaningful: some damage must get as far as a working world, and some
    // must be noticed.
    CHECK(built > 20);
    CHECK(refused > 20);
    // A damaged count must not lead to endless work.
    CHECK(std::chrono::steady_clock::now() - begin < std::chrono::seconds(60));
}
