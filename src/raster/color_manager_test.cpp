/*
 * Runs the colour manager against a test output that counts conversions and can be told to refuse.
 * The cases compare those counts and the ids before and after a call, which shows whether a cache
 * answered, whether a profile was handed over twice and whether an image had to be converted.
 * Converted samples come back as complements, so 50 turns into 205 and the result tells which way
 * a colour went.
 */
#include "raster/color_manager.h"

#include <doctest/doctest.h>

#include <optional>

#include "bitmap/palette.h"
#include "config/test_configuration.h"
#include "package/test_package.h"
#include "raster/test_output.h"

namespace {

// Sets up a manager with both built-in profiles added, as setProfileBlend(nullptr) picks one of
// them: scRGB for a blendSpace of 1, otherwise sRGB.
struct Manager {
    explicit Manager(uint32_t blendSpace = 0) : configuration(settings(blendSpace)) {
        log.activate();
        srgb.setBuiltIn(pntSpaceSrgb, xpsSignature("sRGB"), 3);
        scrgb.setBuiltIn(pntSpaceScrgb, xpsSignature("RGBd"), 3);
        CHECK(colors.addProfile(&srgb) == pntSpaceSrgb);
        CHECK(colors.addProfile(&scrgb) == pntSpaceScrgb);
        CHECK(colors.setProfileBlend(nullptr));
    }
    static cfgSettings settings(uint32_t blendSpace) {
        cfgSettings settings;
        settings.blendColorSpace = blendSpace;
        return settings;
    }

    // The order of these members matters. The manager comes last and so is destroyed first, while
    // the profiles that it has to release and the output that it refers to still exist; the
    // profiles in turn come after their package.
    TestPackage package{Contents{{"a", ""}}};
    cmnErrorLog log;
    TestOutput output;
    TestConfiguration configuration;
    pntMemMgr memory{1 << 24};
    xpsProfile srgb{u"/srgb.icc", &package.package}, scrgb{u"/scrgb.icc", &package.package};
    pntColorMgr colors{configuration, output, memory};
    uint32_t hints = 0;
};

// A destination whose encoding and three channels say what is wanted; its samples are there to be
// overwritten.
pntColor_t wanted(uint32_t flags = pntColor8Bit) {
    return testColor({0, 0, 0}, flags);
}

uint8_t firstSample(const pntTexture& texture) {
    return texture.planes[0].pixelSource(texture.format->planes[0])[0];
}

}  // namespace

TEST_CASE("profiles get their ids and the output once") {
    Manager m;
    xpsProfile a(u"/a.icc", &m.package.package), b(u"/b.icc", &m.package.package);
    std::optional<xpsProfile> c(std::in_place, u"/c.icc", &m.package.package);
    CHECK(m.colors.addProfile(nullptr) == pntSpaceSrgb);
    // Ids for added profiles start at 7, after the fixed ones.
    CHECK(m.colors.addProfile(&a) == 7);
    m.output.refuses = true;
    CHECK(m.colors.addProfile(&b) == 0);
    CHECK(m.colors.addProfile(&b) == 0);
    // Both refusals are logged, and this is the second.
    CHECK(std::string_view(m.log[1].text.get()) ==
          "Failed to register profile with output module; uri: /b.icc, err: 9");
    m.output.refuses = false;
    // The refusals used up no id, so 8 follows 7.
    CHECK(m.colors.addProfile(&b) == 8);
    CHECK(m.colors.addProfile(&a) == 7);
    CHECK(m.colors.addProfile(&*c) == 9);
    // A multiset would show a profile that was added twice.
    CHECK(m.output.profiles == std::multiset<uint32_t>{1, 2, 7, 8, 9});

    CHECK(m.colors.setProfileBlend(&*c));
    m.colors.pageBegin();
    CHECK(m.colors.workFormat.colorSpace == 9);
    // Destroying the profile calls profileGone, which takes it from the output and clears the
    // blend space. The next page falls back to sRGB.
    c.reset();
    CHECK(m.output.profiles == std::multiset<uint32_t>{1, 2, 7, 8});
    m.colors.pageBegin();
    CHECK(m.colors.workFormat.colorSpace == pntSpaceSrgb);
}

TEST_CASE("a device profile takes the device's id, and its colours go with it") {
    Manager m;
    xpsProfile a(u"/a.icc", &m.package.package), b(u"/b.icc", &m.package.package);
    CHECK(m.colors.addProfile(&a) == 7);
    // Answers how many colours the output has converted so far. A count that stays the same means
    // that the cache had the colour.
    const auto convert = [&] {
        pntColor_t out = wanted();
        CHECK(m.colors.convertColor(1, testColor({1, 2, 3}), pntSpaceDevice, out, {}, m.hints));
        return m.output.colors;
    };
    CHECK(convert() == 1);
    CHECK(convert() == 1);
    // The profile gives up 7 for the device's id, 5, and the colour cached for the device before
    // is void, so the count rises to 2.
    CHECK(m.colors.setProfileDev(&a, false));
    CHECK(a.colorSpace() == pntSpaceDevice);
    CHECK(m.output.profiles == std::multiset<uint32_t>{1, 2, 5});
    CHECK(convert() == 2);
    // The same profile again changes nothing, and the cached colour is still good.
    CHECK(m.colors.setProfileDev(&a, false));
    CHECK(convert() == 2);
    // An unregistered profile takes the place without going to the output, which is left with the
    // two built-in ones.
    CHECK(m.colors.setProfileDev(&b, true));
    CHECK(m.output.profiles == std::multiset<uint32_t>{1, 2});
    CHECK(a.colorSpace() == pntSpaceNone);
    CHECK(convert() == 3);
    CHECK(m.colors.setProfileDev(nullptr, false));
    CHECK(b.colorSpace() == pntSpaceNone);
    // The profile is free again but doesn't get its old id back: 7 was used once, so it becomes 8.
    CHECK(m.colors.addProfile(&a) == 8);

    // A built-in profile keeps its id and so can't take the device's.
    CHECK_FALSE(m.colors.setProfileDev(&m.srgb, false));
    CHECK(m.srgb.colorSpace() == pntSpaceSrgb);
}

TEST_CASE("page formats follow the blend space and the output's tags") {
    const struct {
        uint32_t blend, tagBits;
        uint32_t work, workAlpha, alpha, sampleBits;
        uint32_t tagged, deviceTagged;
    } cases[] = {
        {0, 0, 4, 5, 14, 8, 5, 8},
        {1, 0, 6, 7, 15, 16, 7, 8},
        {0, 2, 4, 5, 14, 8, 100, 9},
        {1, 24, 4, 5, 14, 8, 100, 9},  // 24 bits of tags go with 24 bits of colour
    };
    for (const auto& c : cases) {
        // A new manager for each case, so that ids of made-up formats start at 100 again. The work
        // format with alpha gets its tag plane first, hence 100.
        Manager m(c.blend);
        m.output.tagBits = c.tagBits;
        m.colors.pageBegin();
        const pntFormat_t& tagged = m.colors.workAlphaFormatTagged;
        CHECK(m.colors.workFormat.id == c.work);
        CHECK(m.colors.workAlphaFormat.id == c.workAlpha);
        CHECK(m.colors.workAlphaFormat.planes[0].bits == 3 * c.sampleBits);
        CHECK(m.colors.workAlphaFormat.planes[1].bits == c.sampleBits);
        CHECK(m.colors.alphaFormat.id == c.alpha);
        CHECK(tagged.id == c.tagged);
        CHECK(tagged.planeCount == (c.tagBits ? 3 : 2));
        // Without tags there are two planes, and the unused third one has 0 bits.
        CHECK(tagged.planes[2].bits == c.tagBits);
        CHECK(m.colors.deviceFormatTagged.id == c.deviceTagged);
        CHECK(m.colors.maskFormat.id == pntFormatMask);
        CHECK(m.colors.maskFormat.xRes == 600);
    }
}

TEST_CASE("colours of one space only change their encoding; floats become what the output takes") {
    Manager m;
    pntColor_t half;
    half.channels = 3;
    half.flags = pntColorFloat;
    half.samplesFloat[0] = half.samplesFloat[1] = half.samplesFloat[2] = 0.5f;
    pntColor_t out = wanted(pntColor16Bit | pntColorBiased);
    CHECK(m.colors.convertColor(2, half, 2, out, {}, m.hints));
    // 0.5 is 4096 + 0.5 * 8192 = 8192, and the output had no part in it.
    CHECK(out.samples16[0] == 8192);
    CHECK(m.output.colors == 0);
    out = wanted();
    CHECK(m.colors.convertColor(2, half, 1, out, {}, m.hints));
    // The float goes to the output as a biased 8192, which is 127 in 8 bits, and 255 - 127 = 128.
    CHECK(out.samples[0] == 128);  // the complement of 127
    // One channel more than a colour has room for is refused with a single event.
    half.channels = 9;
    CHECK_FALSE(m.colors.convertColor(2, half, 1, out, {}, m.hints));
    CHECK(m.log.count() == 1);
}

TEST_CASE("palettes are converted as one image") {
    Manager m;
    m.colors.pageBegin();
    pntPalette from(200), to(200);
    from.profileId = 1;
    to.profileId = pntSpaceDevice;
    for (uint32_t i = 0; i < from.count(); ++i) {
        from[i] = testColor({static_cast<uint8_t>(i), 2, 3});
        from[i].alpha = 0.5f;
    }
    // The first entry alone says what is wanted, and the others must take it over. As the order is
    // reversed, the source's first channel, i, ends in sample 2 as 255 - i, and its last, 3, in
    // sample 0 as 255 - 3 = 252.
    to[0] = wanted(pntColor8Bit | pntColorReversed);
    CHECK(m.colors.convertPalette(from, to, {}, m.hints));
    CHECK(m.output.images == 1);
    // Counted in one number, so that 200 entries need a single check.
    int wrong = 0;
    for (uint32_t i = 0; i < to.count(); ++i)
        wrong += to[i].samples[2] != 255 - i || to[i].samples[0] != 252 || to[i].alpha != 0.5f ||
                 to[i].flags != to[0].flags;
    CHECK(wrong == 0);
    m.output.refuses = true;
    CHECK_FALSE(m.colors.convertPalette(from, to, {}, m.hints));
}

TEST_CASE("solid textures are in the format that is drawn into") {
    Manager m;
    m.colors.pageBegin();
    const pntColor_t red = testColor({200, 10, 20});
    // Source and work format are both sRGB, so the samples are merely put in reversed order.
    const auto work = m.colors._textureColor(1, red, m.colors.workFormat, {}, m.hints);
    REQUIRE(work);
    CHECK(firstSample(*work) == 20);  // blue first
    const auto band = m.colors._textureColor(1, red, m.colors.bandFormat, {}, m.hints);
    REQUIRE(band);
    // The blue of 20 again, now converted for the device: 255 - 20 = 235.
    CHECK(firstSample(*band) == 235);
    CHECK(m.output.textures == 1);
    m.output.refuses = true;
    // Needs a colour not used before, since the cache could answer for red without asking the
    // output.
    CHECK_FALSE(m.colors._textureColor(1, testColor({1, 1, 1}), m.colors.bandFormat, {}, m.hints));
    CHECK(m.log.count() == 2);
}

TEST_CASE("images become textures, through the device's colours when they have to") {
    Manager m;
    m.output.tagBits = 2;
    // One manager serves both rounds, so that anything left from a device pixel of 24 bits would
    // show when pixels have 32.
    for (const uint32_t samples : {3, 4}) {  // the next sheet's device has one ink more
        for (pntFormat_t* format : {&m.output.media.colorDevice, &m.output.media.colorBand})
            format->planes[0] = testPlane(8 * samples, samples, pntPlaneWhiteOnes);
        m.colors.pageBegin();
        pntColorMgr& colors = m.colors;
        const auto texture = [&](const pntFormat_t& from, const pntFormat_t& to) {
            // The rectangle is 50 pixels wide and 20 high and doesn't start at 0, so a lost
            // position would show as well.
            pntBitmapFeral image(from, {3, 4, 53, 24});
            image.alloc();
            image.clear();
            image.beginWrite();
            std::fill_n(image.planes[0].data, image.planes[0].memorySize(), 50);
            const int before = m.output.images;
            const auto made = colors.textureImage(image, to, {}, m.hints);
            REQUIRE(made);
            CHECK(made->rect() == image.rect());
            CHECK(made->planes[0].stride >= 50 * to.planes[0].bits / 8);
            // The last pixel, row 19 and column 49, proves that the whole image arrived. With 24
            // bits it starts 49 * 3 = 147 bytes into its row.
            const uint8_t last =
                made->planes[0].data[19 * made->planes[0].stride + 49 * to.planes[0].bits / 8];
            // While this one views the manager's bitmap, there can be no other.
            const bool converted = m.output.images != before;
            // The first texture is still held here. If it was converted it keeps the scratch
            // bitmap locked and the second request gets null; if it views the image itself, the
            // second one succeeds.
            CHECK((colors.textureImage(image, to, {}, m.hints) == nullptr) == converted);
            return std::pair(converted, static_cast<int>(last));
        };
        CHECK(texture(colors.deviceFormat, colors.bandFormat) == std::pair(false, 50));
        CHECK(texture(colors.deviceFormatTagged, colors.bandFormat) == std::pair(false, 50));
        // An image without tags can serve where tags are wanted, but the reverse, tagged work
        // pixels for the plain work format, takes a conversion.
        CHECK(texture(colors.deviceFormat, colors.deviceFormatTagged) == std::pair(false, 50));
        CHECK(texture(colors.workFormat, colors.workFormatTagged) == std::pair(false, 50));
        CHECK(texture(colors.workAlphaFormat, colors.workAlphaFormat) == std::pair(false, 50));
        CHECK(texture(colors.workFormatTagged, colors.workFormat) == std::pair(true, 50));
        CHECK(texture(colors.workFormat, colors.deviceGrayFormat).first);
        CHECK(texture(colors.workFormat, colors.bandFormat) == std::pair(true, 205));
        CHECK(texture(colors.workAlphaFormatTagged, colors.bandFormat) == std::pair(true, 205));
    }
}
