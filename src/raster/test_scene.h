/*
 * Sets up what drawing an image takes: settings, an output, a memory budget, colour management
 * with sRGB as its profile, and a context to draw in. A test makes a TestScene, gets images from
 * encoded data or raw samples, draws them, and collects the results on a Canvas. The output leaves
 * colours as they are, so a Canvas can be compared with the pixels that went in. Two ways of
 * drawing can also be compared by putting each on a Canvas of its own.
 */
#pragma once

#include "config/test_configuration.h"
#include "raster/draw_context.h"
#include "raster/image.h"
#include "raster/test_output.h"
#include "resource_parts/test_images.h"

// An output whose device has the colours of the images.
struct PlainOutput : TestOutput {
    // Skips the complement that TestOutput takes. Here `refusal` decides about failure, not
    // `refuses`, and its value is the error that callers see.
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect&,
                      uint32_t&) override {
        if (refusal)
            return fail(refusal);
        ++images;
        source.convertInto(destination);
        return succeed();
    }
    uint32_t refusal = pntOutSuccess;  // why images aren't converted
};

// A page to draw images on.
struct TestScene : TestImages {
    // The default budget is 64 * 2^20 bytes, or 64 MiB. The profile is set up before it is handed
    // to the colour manager, and the page begins once the profiles are chosen.
    explicit TestScene(uint32_t upscale = 0, uint32_t downscale = 0, uint64_t budget = 64 << 20)
        : configuration(settings(upscale, downscale)), memory(budget) {
        log.activate();
        srgb.setBuiltIn(pntSpaceSrgb, xpsSignature("sRGB"), 3);
        colors.addProfile(&srgb);
        colors.setProfileRgb(&srgb);
        colors.setProfileBlend(nullptr);
        colors.pageBegin();
    }
    static cfgSettings settings(uint32_t upscale, uint32_t downscale) {
        cfgSettings settings;
        settings.imageTransformUpscale = upscale;
        settings.imageTransformDownscale = downscale;
        return settings;
    }

    // `data` is a complete encoded file of the given kind and is written to the stream as it is.
    std::unique_ptr<pntImage> image(uint32_t kind, const std::string& data) {
        const auto stream = cmnMake<cmnStreamMemGrow>();
        stream->writeAll(data.data(), data.size());
        return std::make_unique<pntImage>(u"/image", kind, &package, colors, stream.get());
    }
    // Rows of samples without gaps, as a PNG image.
    std::unique_ptr<pntImage> image(uint32_t width, uint32_t height, const xpsPixelFormat& format,
                                    const std::vector<uint8_t>& pixels) {
        const auto stream = cmnMake<cmnStreamMemGrow>();
        auto made =
            std::make_unique<pntImage>(u"/image", opcKindPng, &package, colors, stream.get());
        xpsImageInfo info;
        info.width = width;
        info.height = height;
        info.format = format;
        // `pixels` is const, but the encoder is given a pointer through which it could write.
        std::vector<uint8_t> copy = pixels;
        // A failure is recorded and the image is returned all the same.
        CHECK(made->encode(info, {copy.data(), copy.size(), 0}));
        return made;
    }

    // The order matters: `colors` is built from the three members above it and holds the address
    // of `srgb`, and `context` refers to `colors`. Members are destroyed in reverse, so users go
    // before what they use.
    PlainOutput output;
    TestConfiguration configuration;
    pntMemMgr memory;
    xpsProfile srgb{u"/srgb.icc", &package};
    pntColorMgr colors{configuration, output, memory};
    pntDrawContext context{colors, output, configuration};
};

inline constexpr xpsPixelFormat kRgb8{xpsPixelRgb, 3, 24, 8, 0};
inline constexpr xpsPixelFormat kRgba8{xpsPixelRgb | xpsPixelAlpha, 4, 32, 8, 0};

// What was drawn on an area: colour and alpha of covered pixels, 0 elsewhere.
struct Canvas {
    explicit Canvas(const cmnRectInt& area)
        : area(area), pixels(static_cast<size_t>((area.x1 - area.x0) * (area.y1 - area.y0))) {}

    // The vector checks the index, not the column: on an area 10 wide from 0, at(10, 0) is the
    // pixel at (0, 1).
    uint32_t& at(int32_t x, int32_t y) {
        return pixels.at(static_cast<size_t>((y - area.y0) * (area.x1 - area.x0) + x - area.x0));
    }
    // Pixels as 0xAARRGGBB, where the image covers them.
    void put(pntImageTransformed& drawn) {
        // Uncovered pixels are left alone, so several pieces can be put on one canvas, later ones
        // replacing earlier ones where they overlap.
        pntBitmap &image = drawn.pixels(), &mask = drawn.coverage();
        image.settle();
        mask.settle();
        const pntPlaneFormat_t& format = image.format->planes[0];
        const cmnRectInt rect = cmnRectIntersectTo(image.rect(), area);
        for (int32_t y = rect.y0; y < rect.y1; ++y)
            for (int32_t x = rect.x0; x < rect.x1; ++x) {
                // Rows and columns count from the corner of the image, and the mask is read at the
                // same ones, one bit for each pixel.
                const uint64_t row = static_cast<uint64_t>(y - image.y);
                const uint32_t column = static_cast<uint32_t>(x - image.x);
                if (!bitsAt(mask.planes[0].data + row * mask.planes[0].stride, column, 1))
                    continue;
                const uint8_t* pixel = image.planes[0].data + row * image.planes[0].stride +
                                       column * format.storedBits() / 8;
                // The first byte is blue and the last red: 0x10, 0x20, 0x30 without alpha become
                // 0xFF302010. With one channel all three indices are 0, which gives gray.
                const uint32_t last = format.channels - 1;
                uint32_t alpha = 255;
                // A second plane holds alpha, one byte for each pixel. Without it, covered pixels
                // are opaque.
                if (image.planeCount() > 1)
                    alpha = image.planes[1].data[row * image.planes[1].stride + column];
                at(x, y) = alpha << 24 | pixel[last] << 16 | pixel[last / 2] << 8 | pixel[0];
            }
    }
    // Areas aren't compared, so both canvases should be made for the same one.
    bool operator==(const Canvas& other) const { return pixels == other.pixels; }

    cmnRectInt area;
    std::vector<uint32_t> pixels;
};
