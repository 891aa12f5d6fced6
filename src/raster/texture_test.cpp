/*
 * Checks the textures and their cache against a test output that counts the textures it makes and
 * those still alive. Cache bundles output, configuration and cache, so a request that leaves the
 * output's count unchanged was a hit. The page's own textures are checked through their plane
 * records and by painting them over black and reading back one pixel.
 */
#include "raster/texture.h"

#include <doctest/doctest.h>

#include "config/test_configuration.h"
#include "device/imo.h"
#include "raster/test_output.h"

namespace {

// The order of the members matters: the cache is built from the output and the configuration, so
// both are declared before it.
struct Cache {
    Cache(uint32_t bytes, uint32_t count) : configuration(settings(bytes, count)) {
        cache.setFormats(output.media.colorBand, output.media.grayBand);
    }
    static cfgSettings settings(uint32_t bytes, uint32_t count) {
        cfgSettings settings;
        settings.texturePoolSize = bytes;
        settings.textureNodeCount = count;
        return settings;
    }

    // The hints are a copy, so what the cache writes back to them is lost here.
    cmnRef<pntTexture> solid(uint8_t sample, uint32_t hints = 0) {
        return cache.solidTexture(5, testColor({sample, 2, 3}), output.media.colorBand, {}, hints);
    }

    TestOutput output;
    TestConfiguration configuration;
    pntTextureCache cache{output, configuration};
};

// One pixel after drawing a texture over black.
std::vector<uint8_t> drawn(const pntFormat_t& format, const pntTexture& texture) {
    pntBitmapFeral target(format, {0, 0, 40, 2}), all(kMaskFormat, {0, 0, 40, 2});
    target.alloc();
    target.clear(true);
    target.clearRect(target.rect());
    all.clearRect(all.rect());
    target.fillTexture(all, texture, target.rect(), 1.0f);
    target.settle();
    // Pixel 33 of the first row lies beyond the first 32 pixels, so drawing has to get past one
    // full word of the mask. At 24 bits a pixel it starts at byte 99.
    const uint8_t* pixel = target.planes[0].data + 33 * format.planes[0].storedBits() / 8;
    return {pixel, pixel + format.planes[0].storedBits() / 8};
}

}  // namespace

TEST_CASE("device textures are kept within the limits, the ones used last") {
    {
        Cache two(1000, 2);
        // The second request for 1 is a hit and makes it the most recent, so 3 pushes out 2. Three
        // textures are made for four requests.
        two.solid(1), two.solid(2), two.solid(1), two.solid(3);  // 2 goes
        CHECK(two.output.textures == 3);
        two.solid(1);
        CHECK(two.output.textures == 3);
        // This pushes out 3, since 1 was used after it, and leaves two textures of 100 bytes each.
        const auto held = two.solid(2);
        CHECK(two.output.textures == 4);
        CHECK(two.cache.bytesUsed() == 200);

        // With 1001 bytes against a limit of 1000, making room drops every entry without success.
        // The two textures alive afterwards are those held by this block.
        two.output.textureSize = 1001;  // too large for the cache, not for its user
        const auto large = two.solid(9);
        CHECK(large->planes[0].solid[0] == 9);
        CHECK(two.cache.count() == 0);
        CHECK(held->planes[0].solid[0] == 2);
        CHECK(TestDeviceTexture::alive == 2);
    }
    CHECK(TestDeviceTexture::alive == 0);

    // A count of 0 sets no limit on the number, so 250 bytes decide and two textures stay. A byte
    // limit of 0 turns the cache off, and the same colour is made five times.
    Cache bytes(250, 0), none(0, 10);
    for (uint8_t i = 0; i < 5; ++i)
        bytes.solid(i), none.solid(1);
    CHECK(bytes.cache.count() == 2);
    CHECK(none.output.textures == 5);
    CHECK(none.cache.count() == 0);
}

TEST_CASE("kept textures serve as long as hints and formats fit") {
    Cache cache(10000, 0);
    cache.solid(1, IMO_HINT_TYPE_TEXT | IMO_HINT_TYPE_IMAGE);
    cache.solid(1, IMO_HINT_TYPE_TEXT);
    CHECK(cache.output.textures == 1);
    // Graphics is not among the hints of the kept texture, so a second one of the same colour is
    // stored beside it.
    cache.solid(1, IMO_HINT_TYPE_GRAPHICS);
    CHECK(cache.output.textures == 2);

    pntMedia& media = cache.output.media;
    CHECK_FALSE(cache.cache.setFormats(media.colorBand, media.grayBand));
    CHECK(cache.cache.count() == 2);
    // Changing a flag alone must count as a new format, which a comparison of ids would miss.
    media.colorBand.planes[0].flags ^= pntPlaneReversed;  // with the same id
    CHECK(cache.cache.setFormats(media.colorBand, media.grayBand));
    CHECK(cache.cache.count() == 0);
}

TEST_CASE("the page's own textures need no output") {
    pntColor_t half = testColor({100, 150, 200});
    half.alpha = 0.5f;
    // Without an alpha plane the alpha is dropped and the colour comes out whole. With one, 0.5
    // over black halves each sample.
    CHECK(drawn(kRgb, pntTextureStaticSolid(kRgb, half, 0)) == std::vector<uint8_t>{100, 150, 200});
    CHECK(drawn(kRgbAlpha, pntTextureStaticSolid(kRgbAlpha, half, 0)) ==
          std::vector<uint8_t>{50, 75, 100});
    CHECK(pntTextureStaticSolid(kAlpha8, half, 0).planes[0].solid[0] == 128);
    // 0.5 becomes 0x8000, whose high byte is the second one in memory.
    CHECK(pntTextureStaticSolid(kAlpha16, half, 0).planes[0].solid[1] == 0x80);

    pntBitmapFeral image(kRgb, {5, 6, 45, 8});
    image.alloc();
    image.clear();
    image.beginWrite();
    std::fill_n(image.planes[0].data, image.planes[0].memorySize(), 77);
    const pntTextureStaticImage view(kRgbAlphaTag, image, IMO_HINT_TYPE_TEXT);
    CHECK(view.rect() == image.rect());
    // The same address shows that the view copies no pixels. The image has neither alpha nor tags,
    // so the view supplies both: black for alpha, and tags from the hints.
    CHECK(view.planes[0].data == image.planes[0].data);
    CHECK(view.planes[1].isBlack());
    CHECK(view.planes[2].data[0] == 0x55);
    CHECK(drawn(kRgbAlpha, pntTextureStaticImage(kRgbAlpha, image, 0)) ==
          std::vector<uint8_t>{77, 77, 77});
}

TEST_CASE("packed tiles come in bytes and are drawn in words") {
    struct Tile : pntTexture {
        Tile(uint8_t* bytes, uint32_t flags) : pntTexture(kCmyk, 64, 1, 0) {
            planes[0].flags = flags;
            planes[0].data = bytes;
        }
    };
    uint8_t own[8] = {1, 2, 3, 4, 5, 6, 7, 8}, foreign[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    // Each group of four bytes is reversed on its own, and the two groups keep their places.
    // Foreign memory must come through unchanged.
    Tile(own, pntPlaneTile).swapPackedWords();
    Tile(foreign, pntPlaneTile | pntPlaneForeign).swapPackedWords();
    CHECK(std::vector(own, own + 8) == std::vector<uint8_t>{4, 3, 2, 1, 8, 7, 6, 5});
    CHECK(foreign[0] == 1);
}
