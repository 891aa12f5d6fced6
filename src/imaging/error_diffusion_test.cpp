/*
 * Runs error diffusion through its C interface and compares the dots with a row-by-row reference,
 * a dot count or an expected error code. Images go through dotsOf, which hands one object a band
 * after another, so the error carried between rows has to survive from call to call, and
 * configuring again starts afresh. The last case takes its object from this very program: the
 * exported factory is looked up through a library handle, and externalCalls records which of its
 * functions were called.
 */
#include <dlfcn.h>
#include <doctest/doctest.h>

#include <bit>
#include <functional>
#include <memory>

#include "imaging/test_module.h"

namespace {

using Diffusion = std::unique_ptr<ImxErrDiff, decltype(&ImxErrDiffDestroy)>;

// The parentheses matter: std::vector(3, 1) is three channels of one bit each, while braces would
// give two entries, 3 and 1.
ImxErrDiffConfig configOf(uint32_t channels, uint32_t lineWidth, uint32_t bits = 1) {
    return {lineWidth, testOutput(std::vector(channels, bits))};
}

// Null when the configuration is refused, and unique_ptr then calls no deleter. Some callers pass
// a temporary that dies before the object does.
Diffusion builtIn(const ImxErrDiffConfig& config) {
    return {ImxErrDiffCreate(IMX_ERRDIFF_BUILTIN, nullptr, &config), ImxErrDiffDestroy};
}

TestBytes dotsOf(ImxErrDiff* object, TestImage& image, uint32_t bandRows) {
    TestImage dots(image.whole.width, image.whole.height, 1, image.whole.planeCount);
    for (uint32_t y = 0; y < image.whole.height; y += bandRows) {
        const uint32_t rows = std::min(bandRows, image.whole.height - y);
        IMO_BITMAP from = image.band(y, rows), to = dots.band(y, rows);
        REQUIRE(ImxErrDiffImage(object, &from, &to, nullptr) == 0);
    }
    return dots.bytes;
}

std::string externalCalls;

}  // namespace

TEST_CASE("the dots are those of the plain form, in any bands") {
    for (const uint32_t channels : {1, 3, 4, 6}) {
        const ImxErrDiffConfig config = configOf(channels, 1501);
        const Diffusion object = builtIn(config);
        for (const uint32_t bandRows : {1, 4, 23}) {
            // The object is reused for each band size while plain starts anew, so this call has to
            // drop the error left by earlier images.
            REQUIRE(ImxErrDiffConfigure(object.get(), &config) == 0);
            std::vector<TestDiffusion> plain;
            for (uint32_t c = 0; c < channels; ++c)
                plain.emplace_back(c, config.lineWidth);
            // The widths follow one another without a new configuration, so error left by one
            // image has to reach the next just as it does in plain.
            for (const uint32_t width : {1501, 1, 64, 7, 1500}) {
                INFO(channels, " channels, width ", width, ", bands of ", bandRows);
                TestImage image(width, 23, 8, channels), expected(width, 23, 1, channels);
                image.bytes = testNoise(image.bytes.size(), width);
                image.whole.y = int32_t(width % 3);
                for (uint32_t c = 0; c < channels; ++c) {
                    for (uint32_t y = 0; y < 23; ++y)
                        plain[c].addRow(image.row(y, c), width, y + width % 3, expected.row(y, c));
                }
                CHECK(dotsOf(object.get(), image, bandRows) == expected.bytes);
            }
        }
    }
}

TEST_CASE("a flat tone keeps its value") {
    for (const int sample : {0, 3, 64, 128, 200, 250, 255}) {
        TestImage image(256, 512, 8);
        std::fill(image.bytes.begin(), image.bytes.end(), sample);
        double ink = 0;
        // A dot counts as 255 spread over 131072 pixels. Sample 64 should give 191, about three
        // dots in four.
        for (const uint8_t byte : dotsOf(builtIn(configOf(1, 256)).get(), image, 100))
            ink += std::popcount(byte) * 255.0 / double(image.bytes.size());
        // One dot weighs about 0.002, so 1e-6 allows not a single wrong dot for 0 and 255, while
        // 0.5 leaves the tones between them some 257 dots.
        CHECK(std::abs(ink - (255 - sample)) < (sample % 255 == 0 ? 1e-6 : 0.5));
    }
}

TEST_CASE("configurations and bitmaps that don't fit are refused, and nothing is written") {
    CHECK(!builtIn(configOf(2, 16)));
    CHECK(!builtIn(configOf(4, 16, 2)));
    const Diffusion object = builtIn(configOf(3, 16));
    // wide is one pixel beyond the line width. Zero samples print as full ink, so a row written in
    // spite of an error would show up as set bits.
    TestImage black(16, 4, 8, 3), wide(17, 4, 8, 3), dots(24, 4, 1, 3);
    const auto result = [&](const std::function<void(IMO_BITMAP & from, IMO_BITMAP & to)>& change) {
        IMO_BITMAP from = black.all(), to = dots.all();
        change(from, to);
        const int32_t answer = ImxErrDiffImage(object.get(), &from, &to, nullptr);
        CHECK(dots.bytes == TestBytes(dots.bytes.size()));
        return answer;
    };
    CHECK(result([](auto& from, auto&) { from.width = 0; }) == 0);
    CHECK(result([&](auto& from, auto&) { from = wide.all(); }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto& from, auto&) { from.planeCount = 1; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto& from, auto&) { from.planes[2].bitsPerPixel = 1; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto& from, auto&) { from.planes[2].data = nullptr; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto& from, auto&) { from.planes[2].height = 2; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto&, auto& to) { to.format = 8; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto&, auto& to) { to.width = 15; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto&, auto& to) { to.height = 3; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto&, auto& to) { to.planes[1].bitsPerPixel = 2; }) == IMX_ERR_BADFORMAT);
    CHECK(result([](auto&, auto& to) { to.planes[1].stride = 1; }) == IMX_ERR_BADFORMAT);

    const ImxErrDiffConfig refused = configOf(5, 16);
    CHECK(ImxErrDiffConfigure(object.get(), nullptr) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxErrDiffConfigure(object.get(), &refused) == IMX_ERR_UNSUPPORTED);
    // These bitmaps fit, but after a failed configuration the object doesn't go on with its
    // earlier one.
    CHECK(result([](auto&, auto&) {}) == IMX_ERR_UNSUPPORTED);
    CHECK(ImxErrDiffLoadConfig(object.get(), nullptr, nullptr) == IMX_ERR_UNSUPPORTED);
}

extern "C" IMO_EXPORT ImxErrDiff* ImxErrDiffQMBCreate(uint32_t) {
    static ImxErrDiff object;
    object.configure = [](ImxErrDiff* self, const ImxErrDiffConfig*) -> int32_t {
        externalCalls += "configure ";
        // Looks at self->output and not at the argument, so the channels have to be in the object
        // before configure is called.
        return self->output.channelCount == 2 ? 0 : -1;
    };
    object.destroy = [](ImxErrDiff*) { externalCalls += "destroy "; };
    object.image = [](ImxErrDiff*, const IMO_BITMAP*, IMO_BITMAP*, void* argument) {
        return *static_cast<int32_t*>(argument);
    };
    object.loadConfig = [](void* first, void*) { return -*static_cast<int32_t*>(first); };
    return &object;
}

TEST_CASE("a library may supply the object") {
    void* const library = dlopen(nullptr, RTLD_NOW);
    const ImxErrDiffConfig taken = configOf(2, 16), refused = configOf(1, 16);
    CHECK(!ImxErrDiffCreate(IMX_ERRDIFF_EXTERNAL, nullptr, &taken));
    CHECK(!ImxErrDiffCreate(2, library, &taken));
    CHECK(!ImxErrDiffCreate(IMX_ERRDIFF_EXTERNAL, library, &refused));
    ImxErrDiff* const object = ImxErrDiffCreate(IMX_ERRDIFF_EXTERNAL, library, &taken);
    int32_t argument = 42;
    CHECK(ImxErrDiffImage(object, nullptr, nullptr, &argument) == 42);
    CHECK(ImxErrDiffLoadConfig(object, &argument, nullptr) == -42);
    ImxErrDiffDestroy(object);
    // The first pair comes from the refused configuration, whose object has to be destroyed again,
    // the second from the object used here. The two creations before them must leave no trace.
    CHECK(externalCalls == "configure destroy configure destroy ");
    dlclose(library);
}
