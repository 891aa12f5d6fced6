/*
 * Checks the filter on a device with two inks whose numbers are small enough to work out by hand.
 * The first test pins the two things a sampler holds, since the expected values of the second are
 * computed from that 134. The second draws 5 x 5 pictures as text, runs each through a fresh run
 * in one band and in place, and compares the middle pixel. The middle is the only pixel looked at.
 */
#include "color/transform/edge_filter.h"

#include <doctest/doctest.h>

#include "color/transform/test_inks.h"

namespace {

using Pixel = std::array<uint8_t, 2>;
using Picture = std::vector<std::string>;

CmmChannelSampler twoInks() {
    CmmChannelSampler sampler;
    REQUIRE(CmmSamplerCreate(sampler, inkProfile(2)) == CMM_OK);
    return sampler;
}

// The buffer refers to the caller's pixels, which are overwritten in place and read back
// afterwards, so they must outlive it.
CmmPixelBuffer bufferOf(const Pixel* pixels, size_t width, size_t height) {
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(buffer, {2, uint32_t(width), uint32_t(height), 1}, pixels) ==
            CMM_OK);
    return buffer;
}

// What becomes of the middle of 5 x 5 pixels: # full ink, o half of it, a and b one of the two
// inks.
Pixel middleOf(const CmmChannelSampler& sampler, const Picture& picture) {
    std::vector<Pixel> pixels;
    for (const std::string& row : picture) {
        for (const char sign : row) {
            const auto ink = [&](char own) {
                return uint8_t(sign == '#' || sign == own ? 255 : sign == 'o' ? 128 : 0);
            };
            pixels.push_back({ink('a'), ink('b')});
        }
    }
    const CmmPixelBuffer image = bufferOf(pixels.data(), 5, 5);
    // One last band, so the rows held back come out in the same call and all five are written.
    REQUIRE(CmmEdgeRun(sampler, 5).apply(image, image, true) == CMM_OK);
    return pixels[12];
}

Picture turned(const Picture& picture) {
    Picture result = picture;
    for (int y = 0; y < 5; ++y) {
        // Row y becomes the old column y read upwards, a quarter turn clockwise; the middle stays
        // where it is.
        for (int x = 0; x < 5; ++x)
            result[y][x] = picture[4 - x][y];
    }
    return result;
}

}  // namespace

TEST_CASE("the sampler knows how much less of each ink is 26 lighter") {
    const CmmChannelSampler sampler = twoInks();
    CHECK(sampler.lightness == std::vector{134, 134});
    // 26 of 60 are 110.5 of 255. The last colour is lighter than 229.
    std::vector<Pixel> colors = {{255, 255}, {255, 64}, {48, 32}};
    const CmmPixelBuffer image = bufferOf(colors.data(), 3, 1);
    REQUIRE(sampler.lightening.apply(0, image, image) == CMM_OK);
    // Only 144 and 145 pass.
    for (const uint8_t value : {colors[0][0], colors[0][1], colors[1][0]})
        CHECK(std::abs(value - 144.5) < 1.5);
    CHECK(colors[1][1] == 0);
    CHECK(colors[2] == Pixel{0, 0});
}

TEST_CASE("a pixel on an edge gains ink, however the edge is turned; others stay") {
    const CmmChannelSampler sampler = twoInks();
    // The factors 5, 7 and 6 of 7281 count the full pixels among the eight around the middle:
    // "straight" has three above and two beside it. An expected 128 means that the middle was left
    // alone.
    const struct {
        const char* what;
        Picture picture;
        uint8_t expected;
    } cases[] = {
        {"flat", {"ooooo", "ooooo", "ooooo", "ooooo", "ooooo"}, 128},
        // (255 x (5 x 7281 - 27 x 134) + 128 x (7287 - 9 x 134)) / 65536
        {"straight", {"#####", "#####", "##o##", ".....", "....."}, 139},
        {"never lighter", {"#####", "#####", "#####", ".....", "....."}, 255},
        {"a dark pixel beyond", {"#####", "#####", "##o##", ".....", "..#.."}, 128},
        {"a light pixel behind", {"##.##", "#####", "##o##", ".....", "....."}, 128},
        {"light neighbours unlike", {"#####", "#####", "##o##", ".aab.", "....."}, 128},
        {"a light ring unlike", {"#####", "#####", "##o##", ".....", "..a.."}, 128},
        // (255 x (7 x 7281 - 9 x 134) + 128 x (7287 - 9 x 134)) / 65536
        {"a notch", {"#####", "#####", "##o##", "##.##", "##.##"}, 205},
        // (255 x (6 x 7281 - 18 x 134) + 128 x (7287 - 6 x 134)) / 65536
        {"a step", {"#####", "#####", "##o##", "##...", "....."}, 173},
    };
    for (const auto& each : cases) {
        Picture picture = each.picture;
        for (int turns = 0; turns < 8; ++turns, picture = turned(picture)) {
            INFO(std::string(each.what), ", turned ", turns);
            // Four turns have restored the picture, so mirroring it here makes the eight rounds
            // cover every turn and reflection.
            if (turns == 4)
                std::reverse(picture.begin(), picture.end());
            const Pixel middle = middleOf(sampler, picture);
            CHECK((middle[0] == each.expected && middle[1] == each.expected));
        }
    }
}
