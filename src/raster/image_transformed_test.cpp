/*
 * Draws images through pntImage::getTransformed and compares the result pixel by pixel. A test
 * makes a scene, an image in it and a placement; `draw` then asks for an area part by part and
 * puts the parts on one canvas. Canvas pixels read as 0xAARRGGBB, and 0 stands for a place that
 * the image leaves uncovered, so counting zeros tells how much was drawn. An image is drawn with
 * the context of the scene that made it, whose budget and log thus belong to that image alone.
 */
#include <doctest/doctest.h>

#include <functional>

#include "raster/test_scene.h"

namespace {

// 165 by 127 pixels. It begins left of the origin, so parts with negative coordinates are drawn
// too.
const cmnRectInt kArea{-5, 3, 160, 130};

// A pixel format, and how its samples are spread. makeImage heeds `steps` when it is 2: samples
// are then 0 or 255, which makes alpha either clear or full.
struct Kind {
    const char* name;
    xpsPixelFormat format;
    uint32_t steps = 256;  // of each sample, over the whole range
};
const Kind kKinds[] = {
    {"RGB", kRgb8},
    {"RGBA", kRgba8},
    {"RGBA with holes", kRgba8, 2},
    {"gray", {xpsPixelGray, 1, 8, 8, 0}},
    {"gray, 4 bits", {xpsPixelGray, 1, 4, 4, 0}},
    {"gray, 1 bit", {xpsPixelGray, 1, 1, 1, 0}},
    {"RGBA 16", {xpsPixelRgb | xpsPixelAlpha, 4, 64, 16, 0}},
};

// Fills the rows with a pattern that changes in both directions, so that a shifted or repeated row
// shows up. Here x counts bytes, not pixels: the channels of a pixel differ, and alpha varies as
// well. At x = 9, y = 2 the value is 63 + 10 + 2 = 75, which becomes 0 when there are two steps.
std::unique_ptr<pntImage> makeImage(TestScene& scene, const Kind& kind, uint32_t width,
                                    uint32_t height) {
    std::vector<uint8_t> pixels(kind.format.rowBytes(width) * height);
    const uint64_t row = kind.format.rowBytes(width);
    for (size_t i = 0; i < pixels.size(); ++i) {
        const auto x = static_cast<uint32_t>(i % row), y = static_cast<uint32_t>(i / row);
        const uint32_t value = (x * 7 + y * 5 + x * y / 9) & 255;
        pixels[i] = static_cast<uint8_t>(kind.steps == 2 ? (value > 90 ? 255 : 0) : value);
    }
    return scene.image(width, height, kind.format, pixels);
}

// Draws an area in parts of the given size.
Canvas draw(TestScene& scene, pntImage& image, const pntImagePlacement& placement,
            const pntFormat_t& format, int32_t width, int32_t height,
            const cmnRectInt& area = kArea) {
    Canvas canvas(area);
    // Counted over all parts and checked once, so a part without a result gives one failure for
    // the whole drawing and is not dereferenced.
    int missing = 0;
    for (int32_t y = area.y0; y < area.y1; y += height)
        for (int32_t x = area.x0; x < area.x1; x += width) {
            // The last part of a row or column is cut at the area's edge. With kArea and a width
            // of 13, the thirteenth part runs from 151 to 160, not to 164.
            const cmnRectInt part{x, y, std::min(x + width, area.x1),
                                  std::min(y + height, area.y1)};
            const auto drawn = image.getTransformed(placement, format, part, 8, scene.context);
            if (drawn)
                canvas.put(*drawn);
            missing += !drawn;
        }
    CHECK(missing == 0);
    return canvas;
}

// Shows the whole image, with a viewport of one unit for each image pixel. The numbers in `turn`
// are therefore device pixels per image pixel, whatever the image's resolution: 2 makes 50 columns
// 100 pixels wide.
pntImagePlacement place(pntImage& image, const std::function<void(cmnMatrix&)>& turn) {
    pntImagePlacement placement;
    float width = 0, height = 0;
    CHECK(image.sizeInDips(width, height));
    placement.viewbox = {0, 0, width, height};
    const xpsImageInfo& info = *image.info();
    placement.viewport = {0, 0, float(info.width), float(info.height)};
    turn(placement.transform);
    return placement;
}

// The reference points into the scene, which has to outlive it.
const pntFormat_t& formatOf(const TestScene& scene, bool alpha) {
    return alpha ? scene.colors.workAlphaFormat : scene.colors.workFormat;
}

// Each entry sets a matrix in place. Between them they scale up and down, mirror, swap the axes
// and slant, with offsets that leave part of the image inside kArea.
const struct {
    const char* name;
    std::function<void(cmnMatrix&)> turn;
} kTurns[] = {
    {"enlarged", [](cmnMatrix& m) { m.set(2.3f, 0, 0, 3.7f, 4.4f, 7.5f); }},
    {"reduced", [](cmnMatrix& m) { m.set(0.7f, 0, 0, 0.45f, 20, 7); }},
    {"mirrored", [](cmnMatrix& m) { m.set(-1.7f, 0, 0, 1.3f, 130.5f, 11); }},
    {"quarter turn", [](cmnMatrix& m) { m.set(0, 1.9f, -2.1f, 0, 140, 10); }},
    {"turned", [](cmnMatrix& m) { m.set(1.5f, 0.9f, -0.8f, 1.3f, 50, 7); }},
};

}  // namespace

TEST_CASE("bands, parts and little memory give the same pixels") {
    // Each filter gets two scenes that differ in their budget. At three bytes a pixel, 61 by 43
    // pixels take 7869 bytes, more than the 6000 of `poor`, so such an image can't be held whole
    // there.
    for (uint32_t filter = 0; filter < 3; ++filter) {
        TestScene scene(filter, filter), poor(filter, filter, 6000);
        for (const Kind& kind : kKinds) {
            const auto image = makeImage(scene, kind, 61, 43),
                       other = makeImage(poor, kind, 61, 43);
            for (const auto& [name, turn] : kTurns) {
                const pntImagePlacement placement = place(*image, turn);
                for (const bool alpha : {false, true}) {
                    CAPTURE(filter);
                    CAPTURE(std::string(kind.name));
                    CAPTURE(std::string(name));
                    const pntFormat_t& rich = formatOf(scene, alpha);
                    const pntFormat_t& cheap = formatOf(poor, alpha);
                    const Canvas whole = draw(scene, *image, placement, rich, 500, 500);
                    // At least 211 of the 20955 pixels must be drawn. Without this, empty canvases
                    // would equal each other and the comparisons below would prove nothing.
                    CHECK(std::count(whole.pixels.begin(), whole.pixels.end(), 0u) <
                          std::ssize(whole.pixels) * 99 / 100);
                    // Nineteen bands, the last of them one row high.
                    CHECK(draw(scene, *image, placement, rich, 500, 7) == whole);
                    CHECK(draw(scene, *image, placement, rich, 13, 40) == whole);
                    // `other` has the same pixels but was made in `poor`, so its memory counts
                    // against the small budget.
                    CHECK(draw(poor, *other, placement, cheap, 500, 7) == whole);
                }
            }
        }
        // Running short of memory must not be reported as an error either.
        CHECK(scene.log.empty());
        CHECK(poor.log.empty());
    }
}

TEST_CASE("turned and mirrored images show each pixel in its place") {
    TestScene scene;
    // Colours tell where a pixel comes from.
    const int32_t width = 19, height = 11, scale = 3;
    // Red holds the column and green the row, both counted from 1.
    std::vector<uint8_t> pixels;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            pixels.insert(pixels.end(), {uint8_t(x + 1), uint8_t(y + 1), 9});
    const auto image = scene.image(width, height, kRgb8, pixels);
    for (const float slip : {0.0f, 0.004f}) {  // less than half a degree counts as none
        // The bits of `turn` give all eight upright positions: 1 mirrors the columns, 2 mirrors
        // the rows, 4 lays the image on its side. Enlarged it is 57 by 33 pixels, and from (70,
        // 60) it just fits: on its side and mirrored it reaches up to 60 - 57 = 3, the top of
        // kArea.
        for (int turn = 0; turn < 8; ++turn) {
            const float across = turn & 1 ? -scale : scale, down = turn & 2 ? -scale : scale;
            const cmnMatrix matrix =
                turn & 4 ? cmnMatrix(-slip * across, across, down, slip * down, 70, 60)
                         : cmnMatrix(across, slip * across, -slip * down, down, 70, 60);
            const pntImagePlacement placement = place(*image, [&](cmnMatrix& m) { m = matrix; });
            Canvas canvas = draw(scene, *image, placement, scene.colors.workFormat, 37, 23);
            int wrong = 0;
            for (int32_t y = 0; y < height; ++y)
                for (int32_t x = 0; x < width; ++x) {
                    // Looks at the centre of each enlarged pixel, away from its edges. For turn 0
                    // without slip, pixel (0, 0) lands at (71.5, 61.5), so canvas pixel (71, 61)
                    // must be 0xFF010109.
                    const cmnVec2 at = matrix.transformPoint({float(x) + 0.5f, float(y) + 0.5f});
                    const uint32_t wanted =
                        0xFF000009 | uint32_t(x + 1) << 16 | uint32_t(y + 1) << 8;
                    wrong += canvas.at(cmnFloorToInt(at.x), cmnFloorToInt(at.y)) != wanted;
                }
            CAPTURE(turn);
            CAPTURE(slip);
            CHECK(wrong == 0);
            // Exactly 19 * 11 * 9 = 1881 pixels are drawn. The slip may neither add a pixel along
            // an edge nor lose one.
            CHECK(std::count(canvas.pixels.begin(), canvas.pixels.end(), 0u) ==
                  std::ssize(canvas.pixels) - width * height * scale * scale);
        }
    }
}

TEST_CASE("holes come out of the coverage, with and without alpha in the format") {
    TestScene scene;
    const std::vector<uint8_t> pixels{10, 20, 30, 255, 40, 50, 60, 0, 70, 80, 90, 255};
    const auto image = scene.image(3, 1, kRgba8, pixels);
    // An alpha of nothing but 0 and 255 counts as holes, not as alpha.
    CHECK_FALSE(image->isAlpha());
    CHECK(image->hasHoles());
    const pntImagePlacement placement =
        place(*image, [](cmnMatrix& m) { m.set(2, 0, 0, 1, 0, 5); });
    for (const pntFormat_t* format : {&scene.colors.workFormat, &scene.colors.workAlphaFormat}) {
        // Each image pixel fills two device pixels. The clear one must leave 0 in both formats, so
        // its colour 40, 50, 60 may not show even where the format has no alpha to hide it.
        Canvas canvas = draw(scene, *image, placement, *format, 500, 500, {0, 5, 6, 6});
        CHECK(canvas.pixels ==
              std::vector<uint32_t>{0xFF0A141E, 0xFF0A141E, 0, 0, 0xFF46505A, 0xFF46505A});
    }
}

TEST_CASE("colours are mixed by what their pixels cover") {
    // Yellow, but black where it is clear; with and without a soft edge.
    for (const uint8_t edge : {255, 100}) {
        for (uint32_t filter = 1; filter < 3; ++filter) {
            TestScene scene(filter, filter);
            const std::vector<uint8_t> pixels{255, 255, 0, 255, 255, 255, 0, edge,
                                              0,   0,   0, 0,   0,   0,   0, 0};
            const auto image = scene.image(4, 1, kRgba8, pixels);
            CHECK((image->isAlpha() || image->hasHoles()));
            const pntImagePlacement placement =
                place(*image, [](cmnMatrix& m) { m.set(3, 0, 0, 1, 0, 5); });
            const Canvas canvas = draw(scene, *image, placement, scene.colors.workAlphaFormat, 500,
                                       500, {0, 5, 12, 6});
            int seen = 0;
            for (const uint32_t pixel : canvas.pixels) {
                // Pixels with an alpha below 40 are not judged by their colour.
                if (pixel >> 24 < 40)
                    continue;
                ++seen;
                // A plain average of yellow and clear black would give about 127 halfway. Weighted
                // by alpha, the black adds nothing and red and green stay near 255.
                CHECK((pixel >> 16 & 255) >= 250);
                CHECK((pixel >> 8 & 255) >= 250);
                CHECK((pixel & 255) == 0);
            }
            // Keeps the loop from passing on a canvas with hardly anything on it.
            CHECK(seen >= 5);
        }
    }
}

TEST_CASE("a part of an image, and a viewbox beyond it") {
    TestScene scene;
    std::vector<uint8_t> pixels;
    // Each pixel holds its own index, x + 8 * y, in all three channels.
    for (uint8_t i = 0; i < 8 * 4; ++i)
        pixels.insert(pixels.end(), {i, i, i});
    const auto image = scene.image(8, 4, kRgb8, pixels);
    pntImagePlacement placement;
    placement.viewbox = {2, 1, 5, 3};
    placement.viewport = {10, 20, 13, 22};
    const cmnRectInt area{8, 18, 16, 24};
    // Parts of 3 by 2 pixels from (8, 18) split the viewport between columns 10 and 11, so this
    // also checks that the pieces join.
    Canvas canvas = draw(scene, *image, placement, scene.colors.workFormat, 3, 2, area);
    // Holds the canvas by reference, so it reads the second drawing once `canvas` is assigned
    // again.
    const auto at = [&](int32_t x, int32_t y) { return canvas.at(x, y) & 0xFF; };
    // The viewbox starts at pixel (2, 1), whose index is 2 + 8 = 10. The last pixel it shows is
    // (4, 2), with 4 + 16 = 20.
    CHECK(at(10, 20) == 10);
    CHECK(at(12, 21) == 20);
    CHECK(std::count(canvas.pixels.begin(), canvas.pixels.end(), 0u) ==
          std::ssize(canvas.pixels) - 6);

    placement.viewbox = {-1, 2, 2, 6};  // one column to the left, two rows below
    placement.viewport = {10, 20, 13, 24};
    canvas = draw(scene, *image, placement, scene.colors.workFormat, 500, 500, area);
    CHECK(canvas.at(10, 20) == 0);
    // The viewbox starts one column before the image, so x = 11 shows column 0: 0 + 8 * 2 = 16.
    // One pixel on and one row down is 1 + 8 * 3 = 25.
    CHECK(at(11, 20) == 16);
    CHECK(at(12, 21) == 25);
    CHECK(std::count(canvas.pixels.begin(), canvas.pixels.end(), 0u) ==
          std::ssize(canvas.pixels) - 4);

    // Beyond the right edge, without any area, and not a number: each must give a result with
    // empty bitmaps, neither null nor an exception.
    for (const cmnRect& viewbox :
         {cmnRect{9, 0, 12, 4}, cmnRect{1, 1, 1, 1}, cmnRect{NAN, 0, 2, 2}}) {
        placement.viewbox = viewbox;
        const auto drawn =
            image->getTransformed(placement, scene.colors.workFormat, area, 8, scene.context);
        REQUIRE(drawn);
        CHECK(drawn->pixels().width == 0);
        CHECK(drawn->coverage().width == 0);
    }
}

TEST_CASE("images that can't be read or converted never show old memory") {
    TestScene scene;
    const auto good = makeImage(scene, kKinds[0], 50, 40);
    std::string data;
    {
        const auto stream = good->openStream(opcOpenRead);
        char byte;
        // Reads byte by byte until a read fails or gives nothing; `got` starts at 1 but is set by
        // each read before it is tested.
        for (uint32_t got = 1; stream->read(&byte, 1, &got) && got;)
            data += byte;
    }
    const auto cut = scene.image(opcKindPng, data.substr(0, data.size() / 2));
    // Taken from the intact image, so that placing needs nothing from the damaged one.
    const pntImagePlacement placement = place(*good, [](cmnMatrix&) {});
    const cmnRectInt area{0, 0, 50, 40};
    // The second attempt must throw and log again. A bitmap left over from the first may not pass
    // for a decoded one.
    for (int i = 0; i < 2; ++i) {
        const uint32_t events = scene.log.count();
        CHECK_THROWS_AS(
            cut->getTransformed(placement, scene.colors.workFormat, area, 8, scene.context),
            cmnException);
        CHECK(scene.log.count() > events);
    }
    // Sets how the output answers conversions, then makes a new image, so that nothing kept from
    // an earlier call can stand in for the result. The answer stays set until the next call.
    const auto convert = [&](uint32_t refusal) {
        scene.output.refusal = refusal;
        const auto image = makeImage(scene, kKinds[0], 50, 40);
        return draw(scene, *image, placement, scene.colors.deviceFormat, 500, 500, area);
    };
    const Canvas refused = convert(pntOutConversion);  // a profile that is of no use
    // A refused profile still gives a drawing, with all 2000 pixels white, while running out of
    // memory throws.
    CHECK(std::count(refused.pixels.begin(), refused.pixels.end(), 0xFFFFFFFF) == 50 * 40);
    CHECK_THROWS_AS(convert(pntOutOutOfMemory), cmnException);
    const Canvas drawn = convert(pntOutSuccess);
    CHECK(std::count(drawn.pixels.begin(), drawn.pixels.end(), 0xFFFFFFFF) < 50);
}

TEST_CASE("an image beyond the budget that is shown small looks the same") {
    constexpr uint32_t kWidth = 400, kHeight = 300;
    for (const Kind& kind : kKinds) {
        const xpsPixelFormat& format = kind.format;
        // The ramp below sets each sample with a write to one byte, so samples may have at most 8
        // bits.
        if (format.bitsPerChannel > 8)
            continue;
        INFO(std::string(kind.name));
        // A ramp from corner to corner.
        std::vector<uint8_t> pixels(format.rowBytes(kWidth) * kHeight);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                for (uint32_t c = 0; c < format.channels; ++c) {
                    // Runs from 0 in the first corner to the largest sample in the last: x + y
                    // reaches 698, which gives 255 for 8 bits and 15 for 4.
                    const uint32_t bits = format.bitsPerChannel,
                                   value = (x + y) * ((1u << bits) - 1) / (kWidth + kHeight - 2);
                    // Counts bits from the start of the row, the highest bit of a byte first. With
                    // 4 bits, x = 0 is shifted by 4 and x = 1 by 0, so both share byte 0; hence
                    // the `|=` into zeroed memory.
                    const uint64_t at = uint64_t{x} * format.bitsPerPixel + c * bits;
                    pixels[y * format.rowBytes(kWidth) + at / 8] |=
                        static_cast<uint8_t>(value << (8 - bits - at % 8));
                }
        // First column of a matrix that scales and turns without distortion: upright, a quarter
        // turn, and a slant of about 27 degrees.
        for (const auto& [x, y] : {std::pair{0.21f, 0.0f}, {0.0f, 0.21f}, {0.2f, 0.1f}}) {
            Canvas canvases[] = {Canvas(kArea), Canvas(kArea)};
            for (const bool isLarge : {false, true}) {
                // The large case has room for half of the image's bytes, the other for far more
                // than all of them. The canvases are indexed by this flag: 0 is the roomy one, to
                // compare against.
                TestScene scene(0, 0, isLarge ? pixels.size() / 2 : 64 << 20);
                const auto image = scene.image(kWidth, kHeight, format, pixels);
                const pntImagePlacement placement =
                    place(*image, [&](cmnMatrix& m) { m.set(x, y, -y, x, 70, 0); });
                canvases[isLarge] =
                    draw(scene, *image, placement, scene.colors.workFormat, 500, 20);
            }
            int differing = 0, drawn = 0;
            for (size_t i = 0; i < canvases[0].pixels.size(); ++i) {
                // One channel is enough, as the ramp is the same in all of them.
                const auto blue = [&](int canvas) {
                    return static_cast<int>(canvases[canvas].pixels[i] & 255);
                };
                drawn += canvases[0].pixels[i] != 0;
                differing += std::abs(blue(0) - blue(1)) > 8;
            }
            CHECK(drawn > 1000);
            // Upright, the image covers about 84 by 63 pixels, so some 660 of them may differ by
            // more than 8.
            CHECK(differing < drawn / 8);  // an edge moves by a part of a pixel
        }
    }
}

TEST_CASE("a device module can transform images itself") {
    // Checks what it is handed and then paints a flat colour that the image doesn't have, so the
    // test can tell whose pixels it sees.
    struct DrawingOutput : PlainOutput {
        bool hasImageDraw() override { return true; }
        bool drawImage(const IMO_DRAWMATRIX& matrix, const IMO_DRAWPIXEL& pixel,
                       const IMO_DRAWSOURCE& source, const IMO_DRAWTARGET& target,
                       const IMO_DRAWSIZE& size) override {
            ++drawn;
            CHECK(matrix.m11 == 2);
            CHECK(pixel.bitsPerPixel == 24);
            CHECK(source.width == 50);
            CHECK(size.width == 100);
            CHECK(target.band.top == 10);
            // The coverage starts with one 32-bit entry for each row of the band; the 16-bit runs
            // of all rows follow. The first row has two of these, and the second is the band's
            // full width.
            const auto* ends = static_cast<const uint32_t*>(target.coverage);
            const auto* runs =
                reinterpret_cast<const uint16_t*>(ends + (target.band.bottom - target.band.top));
            CHECK(ends[0] == 2);
            CHECK(runs[1] == target.band.right - target.band.left);
            // Refuses after counting the call, so a refused attempt shows in `drawn` too.
            if (refusesImages)
                return fail(pntOutUnsupported);
            // Three bytes for each pixel, at 24 bits. The offset is computed in 64 bits, row by
            // row, since the stride may exceed the bytes filled.
            for (int32_t y = 0; y < target.band.bottom - target.band.top; ++y)
                std::fill_n(static_cast<uint8_t*>(target.data) + int64_t{y} * target.stride,
                            3 * runs[1], uint8_t{7});
            return succeed();
        }
        int drawn = 0;
        bool refusesImages = false;
    } output;
    TestScene scene;
    // Shares the scene's colours and configuration but has its own output, so that drawing reaches
    // the module above.
    pntDrawContext context(scene.colors, output, scene.configuration);
    const auto image = makeImage(scene, kKinds[0], 50, 40);
    const pntImagePlacement placement =
        place(*image, [](cmnMatrix& m) { m.set(2, 0, 0, 2, 0, 0); });
    for (const bool refuses : {false, true}) {
        output.refusesImages = refuses;
        const auto drawn =
            image->getTransformed(placement, scene.colors.workFormat, {0, 10, 100, 30}, 8, context);
        REQUIRE(drawn);
        Canvas canvas({0, 10, 100, 30});
        canvas.put(*drawn);
        // The module's 7s must show when it accepts and must not when it refuses. The image's
        // first byte there, at pixel (25, 10), is 146, so its own pixels can't be mistaken for
        // them.
        CHECK((canvas.at(50, 20) == 0xFF070707) == !refuses);
        // The last pixel of the part is covered in both cases: a refusal leads to the image being
        // drawn another way.
        CHECK(canvas.at(99, 29) != 0);
    }
    // One call for each drawing: a refusal is not tried again.
    CHECK(output.drawn == 2);
}
