/*
 * Provides a stand-alone output device for tests of colours, textures and images. Conversions
 * encode the source in the format of the destination and then complement its bytes, so a converted
 * value can be told from one that was merely copied. Counters record the calls that succeeded, and
 * public fields let a test make the device refuse, use tags or report textures of a chosen size.
 * Textures made for solid colours count how many of them are alive, which shows whether their
 * owner has let go of them.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <set>

#include "bitmap/output.h"
#include "bitmap/test_formats.h"
#include "foundation/memory.h"
#include "raster/color_encode.h"
#include "raster/texture.h"
#include "resource_parts/profile.h"

// A texture as a device makes it: one byte for each pixel of a small tile.
struct TestDeviceTexture : pntTexture {
    // The texture keeps its own copy of the colour, so keyColor stays valid as long as the texture
    // does.
    TestDeviceTexture(const pntFormat_t& format, uint32_t hints, uint32_t space,
                      const pntColor_t& color, uint64_t size)
        : pntTexture(format, 8, 1, hints), space(space), color(color), size(size) {
        planes[0].setSolid(color.samples);
        ++alive;
    }
    ~TestDeviceTexture() override { --alive; }
    const pntColor_t* keyColor() const override { return &color; }
    uint32_t keyFormat() const override { return space; }
    // The size that the test chose, not what the tile really takes, so a few textures can fill a
    // budget.
    uint64_t memorySize() const override { return size; }
    bool isCacheExempt() const override { return exempt; }

    const uint32_t space;
    const pntColor_t color;
    const uint64_t size;
    // A test may change this while the texture is in use.
    bool exempt = false;
    // Shared by all textures of this type in the program, so it has to be compared with its value
    // before the test, unless that was 0.
    static inline int alive = 0;
};

// An output whose colour conversion turns every sample into its complement. By default its device
// is sRGB, 24 bits a pixel. `Output` is pntOut or what a higher floor makes of it.
template <class Output>
struct TestOutputOf : Output {
    using Output::fail, Output::media, Output::succeed;

    // Device and band formats have the same pixel layouts and colour spaces, so going from one to
    // the other changes no samples.
    TestOutputOf() {
        media.xRes = media.yRes = 600;
        const pntPlaneFormat_t pixel = testPlane(24, 3, pntPlaneWhiteOnes | pntPlaneReversed);
        media.colorDevice = testFormat(pntFormatDeviceColor, {pixel});
        media.grayDevice = testFormat(pntFormatDeviceGray, {testPlane(8, 1, pntPlaneWhiteOnes)});
        media.colorBand = testFormat(pntFormatBandColor, {pixel});
        media.grayBand = testFormat(pntFormatBandGray, {testPlane(8, 1, pntPlaneWhiteOnes)});
        media.colorDevice.colorSpace = media.colorBand.colorSpace = pntSpaceDevice;
        media.grayDevice.colorSpace = media.grayBand.colorSpace = pntSpaceDeviceGray;
    }

    bool refuses = false;  // all conversions, textures and profiles
    uint32_t tagBits = 0;  // 0: no tags
    // Read when a solid texture is made; later changes don't affect textures that exist.
    uint64_t textureSize = 100;
    // Refused calls return before they are counted, here and in the counters below.
    int colors = 0;  // conversions made
    int images = 0;
    int textures = 0;
    // Colour spaces of the profiles added. Two profiles of one space are two entries.
    std::multiset<uint32_t> profiles;

    // The band is accepted and its pixels are ignored.
    bool outputBand(pntBand&) override { return succeed(); }
    void* bandAlloc(uint64_t size, uint32_t) override { return ImxMemAlloc(size); }
    void bandFree(void* memory) override { ImxMemFree(memory); }
    void* memAlloc(size_t size) override { return ImxMemAlloc(size); }
    void memFree(void* memory) override { ImxMemFree(memory); }
    // Without tags `bits` keeps the value that the caller gave it.
    bool getTagDepth(uint32_t& bits) override {
        if (tagBits)
            bits = tagBits;
        return tagBits != 0;
    }
    bool isProfileCompatible(xpsProfile&) override { return true; }
    bool profileAdd(xpsProfile& profile) override {
        if (refuses)
            return fail(pntOutColorSystem);
        profiles.insert(profile.colorSpace());
        return succeed();
    }
    void profileRemove(xpsProfile& profile) override { profiles.erase(profile.colorSpace()); }

    bool convertColor(uint32_t, const pntColor_t& source, uint32_t, pntColor_t& destination,
                      const cmnRect&, uint32_t& hints) override {
        if (refuses)
            return fail(pntOutConversion);
        ++colors;
        hints = 0;
        // The encoding has to come first, since the complement is taken in the destination's
        // format: a sample of 0x12 ends up as 0xED. For samples of two bytes, complementing each
        // byte complements the whole value.
        rovColorEncode(source, destination);
        for (uint32_t i = 0; i < pntColorSize(destination); ++i)
            destination.samples[i] = static_cast<uint8_t>(~destination.samples[i]);
        return succeed();
    }
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect&,
                      uint32_t&) override {
        if (refuses)
            return fail(pntOutConversion);
        // Counts plain copies too, which end at the comparison of colour spaces below.
        ++images;
        source.convertInto(destination);
        // With equal colour spaces only the layout changes, and the samples keep their values.
        if (source.format->colorSpace == destination.format->colorSpace)
            return succeed();
        // Only the first plane is complemented, so alpha in a plane of its own stays as it was.
        pntPlane_t& plane = destination.planes[0];
        plane.settle(destination.format->planes[0]);
        // Leaves out the padding at the end of a row: 10 pixels of 24 bits are 30 bytes, whatever
        // the stride.
        const int32_t bytes = plane.width * destination.format->planes[0].storedBits() / 8;
        for (int32_t y = 0; y < plane.height; ++y)
            std::for_each_n(plane.data + y * plane.stride, bytes,
                            [](uint8_t& sample) { sample = static_cast<uint8_t>(~sample); });
        return succeed();
    }
    bool solidTexture(uint32_t space, const pntColor_t& color, uint32_t& hints,
                      const pntFormat_t& format, const cmnRect&,
                      std::unique_ptr<pntTexture>& texture) override {
        if (refuses)
            return fail(pntOutUnsupported);
        ++textures;
        // The texture takes the hints before they are cleared for the caller; the other order
        // would lose them.
        texture = std::make_unique<TestDeviceTexture>(format, hints, space, color, textureSize);
        hints = 0;
        return succeed();
    }
    bool imageTexture(const pntBitmap& image, uint32_t& hints, const pntFormat_t& format,
                      const cmnRect&, std::unique_ptr<pntTexture>& texture) override {
        if (refuses)
            return fail(pntOutUnsupported);
        ++textures;
        // Unlike in solidTexture, the hints go back to the caller unchanged.
        texture = std::make_unique<pntTextureStaticImage>(format, image, hints);
        return succeed();
    }
};
using TestOutput = TestOutputOf<pntOut>;

// Each byte counts as one channel, so this suits 8-bit samples, and the list must fit into
// `samples`.
inline pntColor_t testColor(std::initializer_list<uint8_t> samples, uint32_t flags = pntColor8Bit) {
    pntColor_t color;
    color.channels = static_cast<uint8_t>(samples.size());
    color.flags = static_cast<uint16_t>(flags);
    std::copy(samples.begin(), samples.end(), color.samples);
    return color;
}
