/*
 * Lets tests draw into memory, with simple nodes in place of those that markup gives. TestBlock
 * paints its rectangle through a clip, a mask and a TestBrush made on the spot. The bands that
 * come out go to TestSide, which records them and puts their pixels together to a whole side.
 * TestDrawing owns the output and what a walker needs, and sets up a single sRGB profile.
 */
#pragma once

#include <vector>

#include "config/test_configuration.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"
#include "markup/elements/visual.h"
#include "package/test_package.h"
#include "raster/test_output.h"

// One colour, given as the pixels hold it.
struct TestBrush : xamlBrush {
    explicit TestBrush(uint32_t rgb) : xamlBrush(xamlKindSolidColorBrush), rgb(rgb) {}
    const uint32_t rgb;

    cmnRef<xamlNode> copy() const override { return cmnMake<TestBrush>(rgb); }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    uint32_t featureBits(bool) override { return xamlFeatureColor; }
    void draw(const cmnRectInt& rect, xamlStDraw&, pntBitmap* coverage, pntBitmap* opacityMask,
              float opacity, pntBitmap& target, uint32_t& hints) override {
        // The lowest byte is the first component, just as TestSide puts the first byte of a pixel
        // lowest, so a test can compare both numbers directly.
        pntColor_t color = testColor({uint8_t(rgb), uint8_t(rgb >> 8), uint8_t(rgb >> 16)});
        pntTextureStaticSolid texture(*target.format, color, hints);
        target.fillTexture(*coverage, texture, rect, opacity, opacityMask);
    }
    bool writeAsValue(xamlStWrite&, xmlAttributes&, std::u16string_view) override { return false; }
    bool writeAttributes(xamlStWrite&) override { return false; }
};

// A rectangle of device pixels in one colour.
struct TestBlock : xamlVisualOf<xamlElement> {
    TestBlock(const cmnRect& rect, uint32_t rgb, float opacity = 1)
        : xamlVisualOf(xamlKindGlyphs, {}), rgb(rgb) {
        setOpacity(opacity);
        // The bounds are set directly in device pixels, so a block can be drawn without passes
        // that would compute them.
        setDeviceBounds(rect);
    }
    const uint32_t rgb;

    cmnRef<xamlNode> copy() const override {
        // Made from the values of the moment, so a later change of opacity or bounds is carried
        // over.
        return cmnMake<TestBlock>(deviceBounds(), rgb, opacity());
    }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    uint32_t computeFeatureBits() override { return visualFeatureBits() | xamlFeatureColor; }
    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override {
        // The scope must last until the painting is done. From here on only its rectangle counts,
        // and an empty one ends the drawing before a mask is allocated.
        const xamlClipScope clip(*this, walker, target, rect);
        if (cmnRectIsEmpty(clip.rect()))
            return;
        pntBitmapFeral mask(*walker.maskFormat, xamlAlignLeft(clip.rect(), target));
        mask.alloc();
        mask.clearRect(clip.rect());
        // Lives only as long as this call, so nothing may keep hold of it afterwards.
        TestBrush brush(rgb);
        xamlPaint(*this, brush, mask, clip.rect(), walker, coverage, target, 0);
    }
    bool writeAttributes(xamlStWrite&) override { return false; }
};

// Collects the bands of a side as pixels.
struct TestSide : TestOutput {
    // Numbers in a row of pixels. It must fit their size, as outputBand() and at() compute places
    // with it; TestDrawing sets both.
    uint32_t width = 0;
    uint32_t bandRows = 16;
    bool skips = false;
    // In the order of their arrival; formats has the entry for the same band at the same place.
    // Nothing here empties them, so a second drawing adds to both.
    std::vector<cmnRectInt> bands;
    std::vector<uint32_t> formats;
    // 0xRRGGBB, white where no band was. Emptied by who only wants the page drawn.
    std::vector<uint32_t> pixels;

    bool getBandHeight(uint32_t& rows) override {
        rows = bandRows;
        return true;
    }
    bool hasBandSkip() override { return skips; }
    bool convertColor(uint32_t, const pntColor_t& source, uint32_t, pntColor_t& destination,
                      const cmnRect&, uint32_t& hints) override {
        ++colors;
        hints = 0;
        rovColorEncode(source, destination);
        return succeed();
    }
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect&,
                      uint32_t&) override {
        source.convertInto(destination);
        return succeed();
    }
    bool outputBand(pntBand& band) override {
        band.settle();
        bands.push_back(band.rect());
        formats.push_back(band.format->id);
        // Rectangle and format are recorded even when no pixels are wanted.
        if (pixels.empty())
            return succeed();
        // The format is part of the condition, so a band in another format copies nothing and
        // leaves its area as it was.
        for (int32_t y = 0; band.format->id == pntFormatBandColor && y < int32_t(band.height); ++y)
            for (int32_t x = 0; x < int32_t(band.width); ++x) {
                // Three bytes to a pixel, in rows that are a stride apart. Bytes 1, 2, 3 become
                // 0x030201. The band's own place is added, so it must lie within the side.
                const uint8_t* p = band.planes[0].data + y * band.planes[0].stride + x * 3;
                pixels[(band.y + y) * width + band.x + x] = p[0] | p[1] << 8 | p[2] << 16;
            }
        return succeed();
    }
    // Without a check of the range; pixels must not have been emptied.
    uint32_t at(uint32_t x, uint32_t y) const { return pixels[y * width + x]; }
};

// Draws pages without colour management.
struct TestDrawing {
    TestDrawing(uint32_t width, uint32_t height, const cfgSettings& settings = {})
        : configuration(settings), side{0, 0, int32_t(width), int32_t(height)} {
        log.activate();
        srgb.setBuiltIn(pntSpaceSrgb, xpsSignature("sRGB"), 3);
        colors.addProfile(&srgb);
        colors.setProfileBlend(nullptr);
        output.width = width;
        output.pixels.assign(size_t{width} * height, 0xFFFFFF);
        colors.pageBegin();
    }

    // The order matters, as members are built from the top down: the profile takes the package,
    // and the colour manager takes the configuration, the output and the memory.
    TestPackage package{Contents{{"a", ""}}};
    cmnErrorLog log;
    TestSide output;
    TestConfiguration configuration;
    pntMemMgr memory{1 << 24};
    xpsProfile srgb{u"/srgb.icc", &package.package};
    pntColorMgr colors{configuration, output, memory};
    const cmnRectInt side;
};
