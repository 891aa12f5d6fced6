/*
 * Checks how images are decoded, averaged, colour converted and drawn, mostly under a tight memory
 * budget. Small images are built in memory, as raw pixels or as hand-made TIFF files; larger ones
 * are JPEG files in a class that counts the openings of its stream. TestScene supplies the
 * colours, context, log and budget. One helper draws an image in a single go, the other goes down
 * a page of 500 rows in bands, and the tests then compare decoder starts and memory held with
 * their limits. Most limits on starts are upper bounds, so fewer starts pass as well.
 */
#include "raster/image.h"

#include <doctest/doctest.h>

#include <list>

#include "foundation/meter.h"
#include "foundation/progress.h"
#include "raster/test_scene.h"

namespace {

// Gives the lowest byte first and drops what doesn't fit: 0x0102 in two bytes becomes 02 01.
std::string littleEndian(uint64_t value, int bytes) {
    std::string text;
    for (; bytes--; value >>= 8)
        text += static_cast<char>(value);
    return text;
}

struct TiffKind {
    uint32_t photometric, bits, samples;
    uint32_t sampleFormat = 1;  // 3: floating
    uint32_t extraSample = 0;   // 1: premultiplied alpha
    std::vector<uint16_t> colorMap{};
};

// A TIFF image whose pixels are all the same, 8 x 8.
std::string makeTiff(const TiffKind& kind, const std::string& row) {
    // The row has to hold eight packed pixels, which isn't checked: one byte for bilevel, 48 bytes
    // for RGB of 16 bits.
    std::string entries, values;
    // Ten tags are written for each kind, the other two on demand. The count must agree with the
    // calls of add below, because the offsets of the values are derived from it.
    const uint32_t count = 10 + (kind.extraSample != 0) + !kind.colorMap.empty();
    // Header, entry count, entries of 12 bytes and the offset of a next directory: 134 for ten
    // entries.
    const uint32_t valuesAt = 8 + 2 + 12 * count + 4;
    // Adds a directory entry of 16-bit numbers. Up to four bytes stand in the entry itself; longer
    // data goes behind the directory and the entry holds its offset. Three sample depths are 6
    // bytes, padded to 8 and stored outside. TIFF wants the tags in ascending order, so the calls
    // must keep theirs.
    const auto add = [&](uint32_t tag, const std::vector<uint16_t>& shorts) {
        std::string data;
        for (const uint16_t value : shorts)
            data += littleEndian(value, 2);
        data.resize((data.size() + 3) / 4 * 4);
        entries += littleEndian(tag, 2) + littleEndian(3, 2) + littleEndian(shorts.size(), 4);
        entries += data.size() <= 4 ? data : littleEndian(valuesAt + values.size(), 4);
        if (data.size() > 4)
            values += data;
    };
    add(256, {8});
    add(257, {8});
    add(258, std::vector<uint16_t>(kind.samples, static_cast<uint16_t>(kind.bits)));
    add(259, {1});
    add(262, {static_cast<uint16_t>(kind.photometric)});
    // The pixels come after the values, whose size isn't known yet, so the entry is remembered and
    // gets a zero for now.
    const size_t stripEntry = entries.size();
    add(273, {0});
    add(277, {static_cast<uint16_t>(kind.samples)});
    add(278, {8});
    add(279, {static_cast<uint16_t>(8 * row.size())});
    if (!kind.colorMap.empty())
        add(320, kind.colorMap);
    if (kind.extraSample)
        add(338, {static_cast<uint16_t>(kind.extraSample)});
    add(339, std::vector<uint16_t>(kind.samples, static_cast<uint16_t>(kind.sampleFormat)));
    // Tag, type and count take 8 bytes, then comes the offset. A reader takes two bytes of it, as
    // the type is a 16-bit number; that is enough, since even with a palette the pixels start at
    // 146 + 1536 = 1682.
    entries.replace(stripEntry + 8, 4, littleEndian(valuesAt + values.size(), 4));
    // The zero after the asterisk is added separately, because it would end a string literal.
    std::string text = "II*" + littleEndian(0, 1) + littleEndian(8, 4) + littleEndian(count, 2) +
                       entries + littleEndian(0, 4) + values;
    for (int i = 0; i < 8; ++i)
        text += row;
    return text;
}

std::string repeat(const std::string& pixel) {
    std::string row;
    for (int i = 0; i < 8; ++i)
        row += pixel;
    return row;
}

// With the whole image as viewbox and a viewport of 8 x 8, an image of that size lands on the
// device pixel for pixel.
cmnRef<pntImageTransformed> drawWhole(TestScene& scene, pntImage& image,
                                      const pntFormat_t& format) {
    pntImagePlacement placement;
    REQUIRE(image.sizeInDips(placement.viewbox.x1, placement.viewbox.y1));
    placement.viewport = {0, 0, 8, 8};
    return image.getTransformed(placement, format, {0, 0, 8, 8}, 8, scene.context);
}

constexpr xpsPixelFormat kGray8{xpsPixelGray, 1, 8, 8, 0};

}  // namespace

TEST_CASE("pixels of all encodings become colours of the page") {
    std::vector<uint16_t> colorMap(3 * 256);
    // A TIFF palette lists its reds, then its greens, then its blues, 256 of each in 16 bits.
    // Index 7 thus becomes 0x112233 in 8 bits.
    colorMap[7] = 0x1111, colorMap[256 + 7] = 0x2222, colorMap[512 + 7] = 0x3333;
    const std::string half = littleEndian(0x3800, 2), one = littleEndian(0x3F800000, 4);
    // The bilevel rows are half black and half white, with the white half on the left, where the
    // pixel is checked. In the RGB row of 16 bits the second byte of each pair is the high one: 12
    // 34 is 0x3412 and leaves 0x34.
    const struct {
        const char* name;
        TiffKind kind;
        std::string row;
        // For the premultiplied case the alpha is divided out: red is 200 * 255 / 128 = 398 and
        // stops at 0xFF, green is 127.5 and becomes 0x7F, blue is 31.9 and becomes 0x1F.
        uint32_t wanted;  // 0xAARRGGBB
    } cases[] = {
        {"bilevel, 0 is white", {0, 1, 1}, "\x0F", 0xFFFFFFFF},
        {"bilevel, 0 is black", {1, 1, 1}, "\xF0", 0xFFFFFFFF},
        {"gray, 4 bits", {1, 4, 1}, std::string(4, '\x33'), 0xFF333333},
        {"gray", {1, 8, 1}, repeat("\x47"), 0xFF474747},
        {"palette", {3, 8, 1, 1, 0, colorMap}, repeat("\x07"), 0xFF112233},
        {"RGB", {2, 8, 3}, repeat("\x11\x22\x33"), 0xFF112233},
        {"RGB, 16 bits", {2, 16, 3}, repeat("\x12\x34\x56\x78\x9A\xBC"), 0xFF3478BC},
        {"RGBA", {2, 8, 4, 1, 2}, repeat("\x11\x22\x33\x80"), 0x80112233},
        // The red is above the alpha.
        {"premultiplied", {2, 8, 4, 1, 1}, repeat("\xC8\x40\x10\x80"), 0x80FF7F1F},
    };
    TestScene scene;
    for (const auto& c : cases) {
        INFO(std::string(c.name));
        const auto image = scene.image(opcKindTiff, makeTiff(c.kind, c.row));
        const auto drawn = drawWhole(scene, *image, scene.colors.workAlphaFormat);
        for (const auto& event : scene.log)
            INFO(std::string(event.text.get()));
        REQUIRE(drawn);
        Canvas canvas({0, 0, 8, 8});
        canvas.put(*drawn);
        CHECK(canvas.at(0, 0) == c.wanted);
    }
    CHECK(scene.log.empty());
}

TEST_CASE("embedded profiles count when they fit the pixels, page defaults when they change") {
    TestScene scene;
    xpsProfile other(u"/other.icc", &scene.package), cmyk(u"/cmyk.icc", &scene.package);
    const auto rgb = scene.image(8, 8, kRgb8, std::vector<uint8_t>(8 * 8 * 3, 50));
    CHECK(rgb->nativeFormat().colorSpace == pntSpaceSrgb);
    // Asking twice mustn't give a new id; a change of the page's profile must, as checked further
    // down.
    const uint32_t id = rgb->nativeFormat().id;
    CHECK(rgb->nativeFormat().id == id);
    CHECK(drawWhole(scene, *rgb, scene.colors.workFormat));
    // The count stays 0 while the pixels have the default sRGB, and goes up by one for each
    // drawing below, where a profile has been replaced.
    CHECK(scene.output.images == 0);

    // The image exists already, so its native format has to follow defaults that are set later.
    scene.colors.setProfileRgb(&other);
    scene.colors.setProfileCmyk(&cmyk);
    CHECK(rgb->nativeFormat().colorSpace == other.colorSpace());
    CHECK(rgb->nativeFormat().id != id);
    CHECK(drawWhole(scene, *rgb, scene.colors.workFormat));
    CHECK(scene.output.images == 1);

    // Photometric 5 stands for separated inks in TIFF, here with four samples.
    const auto inks = scene.image(opcKindTiff, makeTiff({5, 8, 4}, repeat("\x11\x22\x33\x44")));
    CHECK(inks->nativeFormat().colorSpace == cmyk.colorSpace());
    CHECK(drawWhole(scene, *inks, scene.colors.workFormat));
    CHECK(scene.output.images == 2);
}

TEST_CASE("viewboxes in pixels of the image") {
    TestScene scene;
    const auto image = scene.image(200, 100, kGray8, std::vector<uint8_t>(200 * 100));
    float dots = 0, other = 0;
    REQUIRE(image->resolution(dots, other));
    // Viewboxes are in units of 1/96 inch, so the size of a pixel depends on the resolution.
    const float unit = 96 / dots;  // one pixel
    cmnRect pixels, inside;
    // The image is 200 pixels wide. The box in pixels keeps the 300 that were asked for, the inner
    // one is cut to the image, and false tells that they differ.
    CHECK_FALSE(image->viewboxPixels({0, 0, 300 * unit, 50 * unit}, pixels, inside));
    CHECK(pixels.x1 == doctest::Approx(300));
    CHECK(inside == cmnRect{0, 0, 200, pixels.y1});
    // Rounded as markup has it.
    CHECK(image->viewboxPixels({0, 0, 200 * unit + 0.01f, 100 * unit - 0.01f}, pixels, inside));
    CHECK(pixels == cmnRect{0, 0, 200, 100});
    // Edges go outwards to whole pixels, so a sliver from 3.1 to 3.2 still gets column 3, and one
    // at the far edge gets the last column, 199.
    CHECK(image->wholePixels({3.1f, 99.9f, 3.2f, 100}) == cmnRectInt{3, 99, 4, 100});
    CHECK(image->wholePixels({199.9f, 0, 200, 0.2f}) == cmnRectInt{199, 0, 200, 1});
}

TEST_CASE("mean colours") {
    // The gray image takes 1200 bytes and the other 4800, so the mean has to be gathered from
    // parts.
    TestScene scene(0, 0, 500);  // no room for the whole image
    const int32_t width = 40, height = 30;
    std::vector<uint8_t> gray, rgba;
    for (int32_t i = 0; i < width * height; ++i) {
        const bool right = i % width >= width / 2;
        gray.push_back(right ? 200 : 100);
        // Opaque and clear columns alternate, and either half has as many of each: red averages
        // (30 + 10) / 2 = 20, and alpha about a half.
        rgba.insert(rgba.end(), {uint8_t(right ? 10 : 30), 40, 50, uint8_t(i % 2 ? 255 : 0)});
    }
    const auto opaque = scene.image(width, height, kGray8, gray);
    const auto mixed = scene.image(width, height, kRgba8, rgba);
    float w = 0, h = 0;
    REQUIRE(opaque->sizeInDips(w, h));
    xamlColor_t color;
    CHECK(opaque->getAvgColor(color, {0, 0, w, h}, nullptr));
    CHECK(color.value.samples[0] == 150);
    CHECK(color.value.alpha == 1);
    // What lies outside lowers the alpha and leaves the colour alone: the right half gives 200,
    // not 100.
    CHECK(opaque->getAvgColor(color, {w / 2, 0, w * 3 / 2, h}, nullptr));  // half is outside
    CHECK(color.value.samples[0] == 200);
    CHECK(color.value.alpha == doctest::Approx(0.5));
    // A tiny viewbox still finds the colour of the place where it lies.
    CHECK(opaque->getAvgColor(color, {0.1f, 0.1f, 0.2f, 0.2f}, nullptr));
    CHECK(color.value.samples[0] == 100);
    // Wholly outside is no failure, but a clear colour. False is kept for images that can't be
    // decoded, as below.
    CHECK(opaque->getAvgColor(color, {w, 0, w * 2, h}, nullptr));
    CHECK(color.value.alpha == 0);
    CHECK(mixed->getAvgColor(color, {0, 0, w, h}, &scene.srgb));
    CHECK(color.profile == &scene.srgb);
    CHECK(color.value.samples[0] == 20);
    CHECK(color.value.samples[2] == 50);
    CHECK(color.value.alpha == doctest::Approx(0.5).epsilon(0.01));

    const auto broken = scene.image(opcKindPng, "no image");
    CHECK_FALSE(broken->getAvgColor(color, {0, 0, w, h}, nullptr));
    CHECK_FALSE(scene.log.empty());
}

TEST_CASE("transparency is told from the pixels") {
    // Holes are pixels with an alpha of 0 among opaque ones; a single step below 255 already makes
    // an image partly transparent.
    const struct {
        const char* name;
        uint8_t first, last;  // alpha of the first pixel and of the others
        bool alpha, holes;
    } cases[] = {{"opaque", 255, 255, false, false},
                 {"holes", 255, 0, false, true},
                 {"partly transparent", 255, 254, true, false}};
    // The pixels take 1600 bytes: the first budget holds them at once, the second only two rows
    // and a half.
    for (const uint64_t budget : {uint64_t{1} << 20, uint64_t{200}}) {
        TestScene scene(0, 0, budget);
        for (const auto& c : cases) {
            INFO(std::string(c.name));
            std::vector<uint8_t> pixels(20 * 20 * 4, c.last);
            pixels[3] = c.first;
            const auto image = scene.image(20, 20, kRgba8, pixels);
            CHECK(image->isAlpha() == c.alpha);
            CHECK(image->hasHoles() == c.holes);
            // Asked again, because the question about holes in between mustn't change the answer.
            CHECK(image->isAlpha() == c.alpha);
        }
    }
}

namespace {

// A photograph of 300 x 400 pixels that counts how often its decoder starts.
struct CountedImage : pntImage {
    // Decoded size at three bytes a pixel, 360000. The budgets below are given as multiples or
    // fractions of it.
    static constexpr uint64_t kBytes = 300 * 400 * 3;

    CountedImage(TestScene& scene, const std::string& file)
        : pntImage(u"/image", opcKindJpeg, &scene.package, scene.colors,
                   cmnMake<cmnStreamMem>(std::string_view(file)).get()) {
        REQUIRE(sizeInDips(placement.viewbox.x1, placement.viewbox.y1));
        placement.viewport = {0, 0, 500, 500};
        // Finding the size may open the stream, which isn't to count as a start for drawing.
        starts = 0;
    }
    // Needs cjpeg on the path. With 1x1 the colours keep their full resolution. A progressive file
    // makes its decoder hold the coefficients of the whole image, which a plain one doesn't need.
    static std::string file(const std::string& options) {
        TestFolder folder;
        folder.write("in.pnm", writePixmap(testPixmap(300, 400, 3, 255)));
        REQUIRE(folder.run("cjpeg -sample 1x1 " + options + " in.pnm > a.jpg"));
        return folder.read("a.jpg");
    }
    cmnRef<cmnStream> openStream(uint32_t mode) override {
        ++starts;
        return pntImage::openStream(mode);
    }

    pntImagePlacement placement;
    int starts = 0;
};

// Draws the images band by band. Answers the most memory that was held, by the budget's blocks and
// by all decoders but one.
uint64_t drawBands(pntDrawContext& context, const std::vector<CountedImage*>& images,
                   int32_t rows) {
    uint64_t most = 0;
    // Bands of 20 rows make 25 of them. Each band visits the images in the same order, as a page
    // with several pictures would.
    for (int32_t y = 0; y < 500; y += rows) {
        context.colors.manager.nextBand();
        for (CountedImage* image : images) {
            image->getTransformed(image->placement, context.colors.deviceFormat,
                                  {0, y, 500, y + rows}, 8, context);
            uint64_t decoders = 0, largest = 0;
            for (const CountedImage* other : images) {
                decoders += other->decoderMemory();
                largest = std::max(largest, other->decoderMemory());
            }
            // The largest decoder is left out of the sum. With a single image that leaves 0, and
            // the blocks of the budget alone count.
            most = std::max({most, image->manager.used(), decoders - largest});
        }
    }
    return most;
}

}  // namespace

TEST_CASE("an image is decoded once when it fits the budget, else as seldom as the budget allows") {
    const struct {
        const char* name;
        cmnMatrix transform;
        // Upright and mirrored images need their rows from the top, as the decoder gives them, so
        // one start is enough even here. Upside down the bands begin with the last rows, and on
        // its side each band crosses many rows, so the decoder has to start again. At a scale of
        // 0.03 the 500 units shrink to 15 rows, which the first band of 20 holds entirely.
        int starts;  // with a budget of a third
    } cases[] = {
        {"upright", {}, 1},
        {"mirrored", {-1, 0, 0, 1, 500, 0}, 1},
        {"upside down", {1, 0, 0, -1, 0, 500}, 6},
        {"on its right side", {0, 1, -1, 0, 500, 0}, 6},
        {"on its left side", {0, -1, 1, 0, 0, 500}, 6},
        {"all in one band", {0.03f, 0, 0, 0.03f, 0, 0}, 1},
        {"all in one band, upside down", {0.03f, 0, 0, -0.03f, 0, 15}, 1},
        {"all in one band, on its side", {0, 0.03f, -0.03f, 0, 15, 0}, 1},
    };
    for (const char* options : {"", "-progressive"}) {
        const std::string file = CountedImage::file(options);
        for (const auto& c : cases) {
            for (const bool fits : {true, false}) {
                INFO(std::string(c.name), std::string(options), fits ? 1 : 0);
                // Room for three whole images, or for a third of one.
                TestScene scene(0, 0, CountedImage::kBytes * (fits ? 9 : 1) / 3);
                CountedImage image(scene, file);
                image.placement.transform = c.transform;
                CHECK(drawBands(scene.context, {&image}, 20) <= scene.memory.limit());
                CHECK(image.starts <= (fits ? 1 : c.starts));
                // Once the pixels are all kept, the decoder must have been given up.
                if (fits)
                    CHECK(image.decoderMemory() == 0);
            }
        }
    }
}

TEST_CASE("a large image that is shown small is decoded once for all its places") {
    for (const char* options : {"", "-progressive"}) {
        const std::string file = CountedImage::file(options);
        // The full image is three times the budget, but at half its width and height it takes
        // 90000 bytes and fits into the 120000.
        TestScene scene(0, 0, CountedImage::kBytes / 3);
        CountedImage image(scene, file);
        for (const cmnMatrix& transform :
             {cmnMatrix{0.3f, 0, 0, 0.3f, 0, 0}, cmnMatrix{0.2f, 0, 0, 0.2f, 30, 40},
              cmnMatrix{0, -0.25f, 0.25f, 0, 0, 500}, cmnMatrix{0.2f, 0.2f, -0.2f, 0.2f, 200, 0}}) {
            image.placement.transform = transform;
            CHECK(drawBands(scene.context, {&image}, 20) <= 2 * scene.memory.limit());
        }
        // Counted over all four places, though their scales and angles differ: what the first one
        // decoded has to serve the others.
        CHECK(image.starts == 1);
    }
}

TEST_CASE("decoding is the page's work, and hears the cancel") {
    for (const char* options : {"", "-progressive"}) {
        const std::string file = CountedImage::file(options);
        TestScene scene;
        CountedImage image(scene, file);
        cmnProgress progress;
        // Cancelled before the decoding begins, so the first charge that notices it has to throw.
        progress.cancel();
        {
            const cmnMeter job(progress);
            CHECK_THROWS_WITH(image.loadNative(image.allPixels()),
                              "cmnMeter::charge: Cancel detected");
        }
        // A cancel is no fault of the image and leaves no entry, whereas running out of the
        // allowance below leaves one.
        CHECK(scene.log.empty());
        // Half of the decoded size, so that loading the whole image must exceed it.
        cmnAllowance allowance{1 << 30, CountedImage::kBytes / 2};
        {
            const cmnMeter page(allowance);
            CHECK_THROWS_AS(image.loadNative(image.allPixels()), cmnException);
        }
        CHECK(scene.log.count() == 1);
        // Neither failure may stick to the image: without those meters it loads after all.
        image.loadNative(image.allPixels());
    }
}

TEST_CASE("images side by side and their decoders share the budget") {
    const struct {
        const char* options;
        // With room for seven, each of the six is decoded once. Starting anew for each of the 25
        // bands would take 150 starts; the limits for tighter budgets stay below that, and are
        // higher for progressive files, whose decoders need more memory themselves.
        uint64_t budget;  // in images
        int starts;       // of all six
    } cases[] = {
        {"-progressive", 7, 6}, {"", 4, 12}, {"-progressive", 4, 30}, {"-progressive", 2, 110}};
    for (const auto& c : cases) {
        INFO(std::string(c.options), c.budget);
        const std::string file = CountedImage::file(c.options);
        TestScene scene(0, 0, c.budget * CountedImage::kBytes);
        // A list, because the pointers taken below must stay valid while it grows.
        std::list<CountedImage> owned;
        std::vector<CountedImage*> images;
        while (images.size() < 6)
            images.push_back(&owned.emplace_back(scene, file));
        CHECK(drawBands(scene.context, images, 20) <= scene.memory.limit());
        int starts = 0;
        for (const CountedImage* image : images)
            starts += image->starts;
        CHECK(starts <= c.starts);
    }
}

TEST_CASE("overlapping photographs at a slant are not decoded for each band") {
    const std::string file = CountedImage::file("");
    TestScene scene(0, 0, 5 * CountedImage::kBytes);
    scene.colors.setProfileRgb(nullptr);  // their colours have to be converted
    std::list<CountedImage> owned;
    std::vector<CountedImage*> images;
    for (int i = 0; i < 12; ++i) {
        images.push_back(&owned.emplace_back(scene, file));
        images.back()->placement.viewport = {0, 0, 300, 420};
        // Each image lies 33 rows below the one before and is over 400 rows high, so many of them
        // meet in one band, more than the five that the budget has room for.
        images.back()->placement.transform = {1, 0.1f, -0.1f, 1, 50, float(i * 33)};
    }
    CHECK(drawBands(scene.context, images, 5) <= scene.memory.limit());
    int starts = 0;
    for (const CountedImage* image : images)
        starts += image->starts;
    // Five starts per image on average, over 100 bands of 5 rows.
    CHECK(starts <= 60);
}

TEST_CASE("an image beyond the budget is not offered to a module that draws images") {
    // Accepts the role of a module that draws images, then refuses each one, so that the image is
    // drawn in the ordinary way and the offers can be counted.
    struct DrawingOutput : PlainOutput {
        bool hasImageDraw() override { return true; }
        bool drawImage(const IMO_DRAWMATRIX&, const IMO_DRAWPIXEL&, const IMO_DRAWSOURCE&,
                       const IMO_DRAWTARGET&, const IMO_DRAWSIZE&) override {
            ++offers;
            return fail(pntOutUnsupported);
        }
        int offers = 0;
    };
    const std::string file = CountedImage::file("");
    for (const bool fits : {true, false}) {
        DrawingOutput output;
        TestScene scene(0, 0, CountedImage::kBytes * (fits ? 9 : 1) / 3);
        // The scene's own context has another output, so the test needs one with the counting
        // module.
        pntDrawContext context(scene.colors, output, scene.configuration);
        CountedImage image(scene, file);
        CHECK(drawBands(context, {&image}, 20) <= scene.memory.limit());
        // One offer for each of the 25 bands when the whole image fits the budget. Otherwise the
        // module isn't asked, since it would have to get all shown pixels at once.
        CHECK(output.offers == (fits ? 25 : 0));
    }
}
