/*
 * Checks the halftone textures against a slow form that works out each level on its own. The
 * Halftone fixture keeps the screens and the output that it loads into the library object, makes
 * textures with itself as the host, and compares whole planes, padding and record included, with
 * what level gives for the same place. Later cases look at the tiles of colours, at memory given
 * back after a failure, at the sources of a screen file and at damaged files. A texture that was
 * made has to be released before its variable is used for the next.
 */
#include <doctest/doctest.h>

#include <fstream>
#include <functional>
#include <numeric>

#include "imaging/test_module.h"

namespace {

struct Halftone : TestHost {
    ~Halftone() override { ImxHalftoneDestroy(object); }
    void load(const std::vector<TestScreen>& given, const ImxOutputConfig& output) {
        screens = given;
        config = output;
        REQUIRE(testLoad(object, testMemory(testScreenFile(screens)), config) == 0);
    }

    // The plain form of a pixel's level.
    uint32_t level(uint32_t channel, uint32_t value, int64_t x, int64_t y) const {
        const TestScreen& screen = screens[channel];
        // The added multiple of the width keeps places left of the origin from going negative: -5
        // on a screen 16 wide becomes 15995, which is column 11.
        const size_t column = (x + 1000 * screen.width) % screen.width;
        const size_t row = (y + 1000 * screen.height) % screen.height;
        const uint8_t* const first =
            &screen.thresholds[(row * screen.width + column) * screen.perPixel];
        const ImxOutputChannel& output = config.channels[channel];
        // With equal depths a level is the number of thresholds reached. Otherwise the first
        // threshold of the place is stretched over the levels by the formula at the end.
        if (screen.bits == output.bits)
            return uint32_t(std::count_if(first, first + screen.perPixel,
                                          [&](uint8_t threshold) { return value >= threshold; }));
        const uint32_t top = (1u << output.bits) - 1;
        const uint32_t highest =
            output.highestLevel ? std::min<uint32_t>(output.highestLevel, top) : top;
        // The threshold decides to which side value * highest / 255 is rounded. Value 128 with
        // highest 15 is 7.53, which thresholds up to 134 raise to 8 and higher ones leave at 7.
        return (256 * value * highest + 255 * (255 - *first)) / 65280;
    }

    // All of a plane's bytes, which hold `pixels` levels a row, and its record.
    void check(const IMO_TEXTURE& texture, uint32_t channel, uint32_t pixels,
               const std::function<uint32_t(uint32_t x, uint32_t y)>& valueAt) const {
        const IMO_PLANE& plane = texture.planes[channel];
        const uint32_t bits = config.channels[channel].bits;
        REQUIRE(plane.stride == (plane.width * bits + 31) / 32 * 4);
        TestBytes expected(plane.stride * plane.height);
        for (uint32_t y = 0; y < plane.height; ++y) {
            // Here at counts bits, the highest of a byte first. What follows the last level of a
            // row stays 0 in expected, so the padding is compared too.
            for (uint32_t x = 0, at = y * plane.stride * 8; x < pixels; ++x) {
                const uint32_t value =
                    level(channel, valueAt(x, y), int64_t{texture.x} + x, int64_t{texture.y} + y);
                for (uint32_t bit = bits; bit-- > 0; ++at)
                    expected[at / 8] |= uint8_t((value >> bit & 1) << (7 - at % 8));
            }
        }
        CHECK(std::memcmp(plane.data, expected.data(), expected.size()) == 0);
        CHECK(plane.content == std::accumulate(expected.begin(), expected.end(), 0u));
        CHECK(plane.bitsPerPixel == bits);
        CHECK(plane.zero0 == 100 + channel);
    }

    void checkImage(uint32_t width, uint32_t height, int32_t x, int32_t y) {
        const uint32_t channels = config.channelCount;
        TestImage image(width, height, 8 * channels);
        image.bytes = testNoise(image.bytes.size(), width);
        image.whole.x = x;
        image.whole.y = y;
        const IMO_BITMAP source = image.all();
        IMO_TEXTURE texture;
        REQUIRE(ImxHalftoneTextureImage(object, this, &source, &texture) == 0);
        CHECK((texture.format == 7 && texture.x == x && texture.y == y));
        CHECK(texture.planeCount == channels);
        for (uint32_t c = 0; c < channels; ++c) {
            const IMO_PLANE& plane = texture.planes[c];
            CHECK((plane.width == width && plane.height == height && plane.flags == 0));
            check(texture, c, width,
                  [&](auto i, auto j) { return image.row(j)[i * channels + c]; });
        }
        release(texture);
    }

    // One object goes through many loads in a case, so each load has to replace the screens of the
    // one before.
    ImxHalftone* const object = ImxHalftoneCreate();
    std::vector<TestScreen> screens;
    ImxOutputConfig config{};
};

// Of widths below, at and above a group's; every second one is stretched.
std::vector<TestScreen> screensFor(const std::vector<uint32_t>& bits, uint32_t variant) {
    constexpr uint32_t widths[] = {8, 16, 100, 13, 1, 17};
    std::vector<TestScreen> screens;
    // A one-bit screen for a channel of more bits is the stretched case. Heights differ by
    // channel, so a mix-up of screens or rows shows.
    for (uint32_t c = 0; c < bits.size(); ++c)
        screens.emplace_back(c, (c + variant) % 2 ? 1 : bits[c], widths[(c + variant) % 6], 3 + c);
    return screens;
}

}  // namespace

TEST_CASE("every pixel of an image has the level of its place on the side") {
    // One to five channels reach each way of picking samples in the kernel, and depths from 1 to 4
    // each way of packing levels.
    const std::vector<uint32_t> shapes[] = {
        {1},       {2},          {3},          {4},          {1, 3},
        {1, 4, 2}, {1, 1, 1, 1}, {2, 2, 2, 1}, {3, 4, 4, 3}, {4, 3, 2, 1, 2}};
    Halftone halftone;
    for (const auto& bits : shapes) {
        for (uint32_t variant = 0; variant < 6; ++variant) {
            INFO(bits.size(), " channels, ", bits[0], " bits, variant ", variant);
            halftone.load(screensFor(bits, variant), testOutput(bits));
            // Ten pixels are less than a group, 64 are four full ones, and 243 are fifteen and 3
            // more. The last place is left of the origin and above it.
            halftone.checkImage(10, 2, 0, 0);
            halftone.checkImage(64, 4, 4999, 64);
            halftone.checkImage(243, 7, -5, -2);
        }
    }
    // These 4410000 samples are just more than one part takes; a square of 2048 would still be
    // done in one.
    halftone.load(screensFor({1}, 3), testOutput({1}));
    halftone.checkImage(2100, 2100, 1, 1);  // on two threads
}

TEST_CASE("a stretched screen keeps a flat tone, with any highest level") {
    TestScreen ramp(0, 1, 16, 16);
    // Each threshold from 0 to 255 occurs once, so the roundings over the tile add up to the exact
    // sum checked below.
    std::iota(ramp.thresholds.begin(), ramp.thresholds.end(), 0);
    Halftone halftone;
    // 16 is beyond what four bits hold and has to act as 15.
    for (uint32_t highest = 1; highest <= 16; ++highest) {
        ImxOutputConfig config = testOutput({4});
        config.channels[0].highestLevel = uint8_t(highest);
        halftone.load({ramp}, config);
        // Starts at 1, as 0 is no ink and its tile would have no bytes to add up.
        for (uint32_t value = 1; value <= 255; ++value) {
            const auto color = uint8_t(value);
            IMO_TEXTURE tile;
            REQUIRE(ImxHalftoneTextureColor(halftone.object, &halftone, &color, &tile) == 0);
            const auto* const bytes = static_cast<const uint8_t*>(tile.planes[0].data);
            uint32_t levels = 0;
            for (int i = 0; i < 128; ++i)
                levels += bytes[i] / 16 + bytes[i] % 16;
            // For value 128 and highest 15, 135 pixels get 8 and 121 get 7, together 1927, which
            // is 491520 / 255 rounded down.
            REQUIRE(levels == 256 * value * std::min(highest, 15u) / 255);
            halftone.release(tile);
        }
    }
}

TEST_CASE("a colour gives tiles, and no memory for channels without ink") {
    const std::vector<uint32_t> bits = {1, 3, 2, 4, 1};
    ImxOutputConfig config = testOutput(bits);
    config.channels[4].format = IMO_FORMAT_PLANE_WHITE_HI;
    Halftone halftone;
    halftone.load(screensFor(bits, 0), config);
    // No ink is 0 for the fourth channel but 255 for the last, where high means white. The third
    // has 255 as well and still needs a tile.
    const uint8_t color[] = {130, 77, 255, 0, 255};
    IMO_TEXTURE texture;
    REQUIRE(ImxHalftoneTextureColor(halftone.object, &halftone, color, &texture) == 0);
    CHECK((texture.format == 7 && texture.planeCount == 5));
    for (uint32_t c = 0; c < 3; ++c) {
        const IMO_PLANE& plane = texture.planes[c];
        // The first screen is 8 wide and its tile repeats it three times, while the others keep
        // their own widths.
        CHECK(plane.width == std::array{24u, 16u, 100u}[c]);
        CHECK((plane.height == 3 + c && plane.flags == IMO_PLANE_COLOR));
        // Passes the levels of the padded row and not the width, as a tile's pattern runs on into
        // the padding.
        halftone.check(texture, c, plane.stride * 8 / bits[c],
                       [&](auto, auto) { return color[c]; });
    }
    for (uint32_t c = 3; c < 5; ++c) {
        const IMO_PLANE& plane = texture.planes[c];
        CHECK((plane.flags == IMO_PLANE_WHITENESS && !plane.data && plane.bitsPerPixel == bits[c]));
    }
    halftone.release(texture);

    const uint8_t fullInk[] = {0, 0, 0, 0, 0};
    REQUIRE(ImxHalftoneTextureColor(halftone.object, &halftone, fullInk, &texture) == 0);
    CHECK(texture.planes[4].content == 1);  // all zeros, and yet not the background
    halftone.release(texture);
}

TEST_CASE("a texture that can't be made leaves no memory behind") {
    Halftone halftone;
    halftone.load(screensFor({1, 1, 1}, 0), testOutput({1, 1, 1}));
    TestImage image(5, 5, 24);
    IMO_TEXTURE texture;
    const auto fails = [&](const std::function<void(IMO_PLANE&)>& change, int32_t expected) {
        IMO_BITMAP source = image.all();
        change(source.planes[0]);
        CHECK(ImxHalftoneTextureImage(halftone.object, &halftone, &source, &texture) == expected);
        // With three planes and two blocks the third allocation fails, and 2 is left again only if
        // both blocks came back.
        CHECK((halftone.blocksLeft == 2 && !texture.planes[0].data));
    };
    halftone.blocksLeft = 2;
    fails([](IMO_PLANE&) {}, IMX_ERR_OUTOFMEMORY);
    fails([](IMO_PLANE& plane) { plane.bitsPerPixel = 8; }, IMX_ERR_BADFORMAT);
    fails([](IMO_PLANE& plane) { plane.flags = IMO_PLANE_16BIT; }, IMX_ERR_BADFORMAT);
    fails([](IMO_PLANE& plane) { plane.data = nullptr; }, IMX_ERR_BADFORMAT);
    // None of these is 0, since a channel without ink takes no block and two would then be enough.
    const uint8_t color[] = {1, 2, 3};
    CHECK(ImxHalftoneTextureColor(halftone.object, &halftone, color, &texture) ==
          IMX_ERR_OUTOFMEMORY);
    CHECK((halftone.blocksLeft == 2 && !texture.planes[0].data));
}

TEST_CASE("screens come from memory, files and resources") {
    Halftone halftone;
    const TestBytes file = testScreenFile({{0, 2, 4, 4}});
    const std::string path = BUILD_DIR "/halftone_test.screens";
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is loaded.
    std::ofstream(path) << std::string(file.begin(), file.end());
    const ImxResource resources[] = {{"Screens", "#5", file.data(), file.size()}, {}};
    const auto load = [&](uint32_t kind, const void* location, uint32_t id = 0) {
        return testLoad(halftone.object, {kind, location, 0, "Screens", {id}}, testOutput({2}));
    };
    CHECK(load(IMX_SOURCE_MEMORY, file.data()) == 0);
    CHECK(load(IMX_SOURCE_FILE, path.c_str()) == 0);
    CHECK(load(IMX_SOURCE_FILE, (path + ".none").c_str()) > 0);
    CHECK(load(IMX_SOURCE_RESOURCE_ID, resources, 5) == 0);
    CHECK(load(IMX_SOURCE_RESOURCE_ID, resources, 6) == IMX_ERR_READFAILURE);
    for (const uint32_t kind : {3, 5, 6})
        CHECK(load(kind, resources) == IMX_ERR_INVALIDPARAM);
}

TEST_CASE("screens that don't serve are refused, and so are textures after that") {
    const TestBytes good = testScreenFile({{0, 2, 4, 4}});
    const auto with = [&](size_t at, uint8_t byte) {
        TestBytes file = good;
        file[at] = byte;
        return file;
    };
    Halftone halftone;
    const auto fails = [&](const TestBytes& file, const std::vector<uint32_t>& bits) {
        // A good load comes first, so the refused texture shows that a failed load drops the
        // earlier screens too.
        REQUIRE(testLoad(halftone.object, testMemory(good), testOutput({2})) == 0);
        const int32_t result = testLoad(halftone.object, testMemory(file), testOutput(bits));
        IMO_TEXTURE texture;
        CHECK(ImxHalftoneTextureColor(halftone.object, &halftone, good.data(), &texture) ==
              IMX_ERR_INVALIDPARAM);
        return result;
    };
    CHECK(fails(with(0, 'T'), {2}) == IMX_ERR_INVALIDFORMAT);
    CHECK(fails(with(5, 1), {2}) == IMX_ERR_INVALIDFORMAT);      // entries
    CHECK(fails(with(15, 0xFF), {2}) == IMX_ERR_INVALIDFORMAT);  // offset
    CHECK(fails(with(20, 0), {2}) == IMX_ERR_INVALIDFORMAT);     // width
    CHECK(fails(with(22, 0), {2}) == IMX_ERR_INVALIDFORMAT);     // height
    for (size_t size = 1; size < good.size(); ++size)
        CHECK(fails({good.begin(), good.begin() + size}, {2}) == IMX_ERR_INVALIDFORMAT);
    // Two bits have levels up to 3, which a count over 1 or 2 thresholds can't reach.
    CHECK(fails(with(24, 1), {2}) == IMX_ERR_UNSUPPORTED);  // thresholds a pixel
    CHECK(fails(with(24, 2), {2}) == IMX_ERR_UNSUPPORTED);
    CHECK(fails(with(10, 5), {5}) == IMX_ERR_UNSUPPORTED);  // bits
    // The file has a single screen, of two bits for channel 0, so neither a one-bit output nor a
    // second channel finds its own.
    CHECK(fails(good, {1}) == IMX_ERR_FILENOTFOUND);
    CHECK(fails(good, {2, 2}) == IMX_ERR_FILENOTFOUND);
    CHECK(fails(good, {2, 2, 2, 2, 2, 2}) == IMX_ERR_INVALIDPARAM);

    // Byte 8 now has the number 5 that the requests below name first.
    const TestBytes sixth = with(8, 5);
    const ImxSource source = testMemory(sixth);
    const ImxOutputConfig config = testOutput({2});
    const ImxScreenRequest requests[] = {{5, 2}, {5, 1}};
    CHECK(ImxHalftoneLoad(halftone.object, &source, &config, 1, requests) == IMX_ERR_UNSUPPORTED);
    CHECK(ImxHalftoneLoad(halftone.object, &source, &config, 2, requests) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxHalftoneLoad(halftone.object, &source, &config, 1, requests + 1) ==
          IMX_ERR_INVALIDPARAM);
}
