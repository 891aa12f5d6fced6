/*
 * Draws an image of 24 numbered pixels through getTransformedCached and compares the blue channel
 * of what lands on a canvas, so that an expected value names the source pixel that must show
 * there. The cases go from copied outer pixels, straight and turned, to the identity of tiles,
 * their return after a purge, the order in which they leave memory, and premultiplied alpha. Each
 * case builds a scene of its own, whose memory and colours the tiles use, so its counts start
 * afresh.
 */
#include "raster/image_cache.h"

#include <doctest/doctest.h>

#include "raster/test_scene.h"

namespace {

// 6 x 4 pixels that tell their place.
std::unique_ptr<pntImage> numbered(TestScene& scene, const xpsPixelFormat& format = kRgb8) {
    std::vector<uint8_t> pixels;
    // Row y, column x holds 6y + x + 1, so the last row is 19 to 24. Counting from 1 leaves 0 to
    // mean that nothing was drawn. A fourth channel is alpha, about half.
    for (uint8_t i = 0; i < 24; ++i)
        for (uint32_t c = 0; c < format.channels; ++c)
            pixels.push_back(c == 3 ? 128 : static_cast<uint8_t>(i + 1));
    return scene.image(6, 4, format, pixels);
}

pntImagePlacement tile(pntImage& image, const cmnMatrix& matrix = {}) {
    pntImagePlacement placement;
    CHECK(image.sizeInDips(placement.viewbox.x1, placement.viewbox.y1));
    // The viewport measures 6 x 4 like the image, so without a matrix a source pixel covers one
    // pixel of the canvas.
    placement.viewport = {0, 0, 6, 4};
    placement.transform = matrix;
    return placement;
}

constexpr pntTileEdges kAll{true, true, true, true};
constexpr cmnRectInt kWhole{0, 0, 6, 4};

std::vector<uint32_t> blues(pntImageTransformed& drawn, const cmnRectInt& area) {
    Canvas canvas(area);
    canvas.put(drawn);
    // One byte is enough, as the colours of a numbered pixel are all equal.
    for (uint32_t& pixel : canvas.pixels)
        pixel &= 0xFF;
    return canvas.pixels;
}

}  // namespace

TEST_CASE("tiles get copies of their outer pixels where they end") {
    TestScene scene;
    const auto image = numbered(scene);
    const auto draw = [&](const cmnRectInt& part, const pntTileEdges& edges) {
        auto drawn = image->getTransformedCached(tile(*image), scene.colors.workFormat, part, edges,
                                                 8, scene.context);
        REQUIRE(drawn);
        return drawn;
    };
    // The rows are y = -1 and y = 0: the first is a copy of the second, and columns -1 and 6
    // repeat the pixels 1 and 6.
    CHECK(blues(*draw(kWhole, kAll), {-2, -1, 8, 1}) ==
          std::vector<uint32_t>{0, 1, 1, 2, 3, 4, 5, 6, 6, 0, 0, 1, 1, 2, 3, 4, 5, 6, 6, 0});
    CHECK(blues(*draw(kWhole, {false, false, true, true}), {-1, 3, 7, 5}) ==
          std::vector<uint32_t>{0, 19, 20, 21, 22, 23, 24, 24, 0, 19, 20, 21, 22, 23, 24, 24});
    // Cut, it gets the pixels that are there.
    CHECK(blues(*draw({2, 1, 4, 3}, kAll), {0, 1, 6, 2}) ==
          std::vector<uint32_t>{0, 8, 9, 10, 11, 0});
    // Nothing but an edge.
    CHECK(blues(*draw({6, 0, 9, 4}, kAll), {5, 0, 8, 1}) == std::vector<uint32_t>{6, 6, 0});
    // Copies of the last column stand at x = 6, so a part that starts at 7 has no pixels at all.
    CHECK(draw({7, 0, 9, 4}, kAll)->pixels().width == 0);
}

TEST_CASE("turned tiles are wider by a pixel in every row") {
    TestScene scene;
    const auto image = numbered(scene);
    cmnMatrix matrix(4, 2, -2, 4, 100, 200);
    const cmnRectInt area{-5, -5, 50, 50};
    const auto draw = [&](const pntTileEdges& edges, const cmnRectInt& part = {-5, -5, 50, 50}) {
        return image->getTransformedCached(tile(*image, matrix), scene.colors.workFormat, part,
                                           edges, 8, scene.context);
    };
    const auto plain = blues(*draw({}), area), wide = blues(*draw(kAll), area);
    int wrong = 0, grown = 0;
    // The canvas is 55 wide: 56 skips the first row and keeps both neighbours of i within the
    // array.
    for (size_t i = 56; i + 56 < plain.size(); ++i) {
        const bool beside = plain[i - 1] || plain[i + 1];
        // A pixel of the plain tile must stay as it is. An empty one with a neighbour in its row
        // must be filled: false < true counts as wrong. Other empty ones may be filled too, by the
        // rows copied up and down.
        wrong += plain[i] ? wide[i] != plain[i] : (wide[i] != 0) < beside;
        grown += (wide[i] != 0) - (plain[i] != 0);
    }
    CHECK(wrong == 0);
    CHECK(grown > 50);

    // Also where only a part of the tile is drawn.
    const cmnRectInt part{3, 12, 21, 24};
    const auto some = blues(*draw(kAll, part), part);
    // The part is 18 wide, the whole 55 and starting at -5: the first pixel of the part, (3, 12),
    // is compared with number 17 * 55 + 8 = 943 of the whole.
    for (int32_t y = part.y0; y < part.y1; ++y)
        for (int32_t x = part.x0; x < part.x1; ++x)
            wrong += some[static_cast<size_t>((y - part.y0) * 18 + x - part.x0)] !=
                     wide[static_cast<size_t>((y + 5) * 55 + x + 5)];
    CHECK(wrong == 0);
}

TEST_CASE("the same tile is made once, and again when its memory was taken") {
    TestScene scene;
    scene.colors.setProfileRgb(nullptr);
    const auto image = numbered(scene);
    const pntFormat_t& format = scene.colors.deviceFormat;  // which takes a conversion
    const auto get = [&](const pntImagePlacement& placement, const pntTileEdges& edges = kAll,
                         const cmnRectInt& part = kWhole) {
        return image->getTransformedCached(placement, format, part, edges, 8, scene.context);
    };
    {
        // Held to the end of the block, so that the lookups below meet a living tile; the purge
        // further down needs it released.
        const auto first = get(tile(*image));
        REQUIRE(first);
        // The offset doesn't matter.
        CHECK(get(tile(*image, {1, 0, 0, 1, 70, 80})) == first);
        CHECK_FALSE(get(tile(*image, {1, 0, 0, 2, 0, 0})) == first);
        CHECK_FALSE(get(tile(*image), {true, false, false, false}) == first);
        CHECK_FALSE(get(tile(*image), kAll, {0, 0, 5, 4}) == first);
        first->moveTo(100, 50);
        // With its edges the tile spans -1 to 7 and -1 to 5, here moved by 100 and 50.
        CHECK(first->pixels().rect() == cmnRectInt{99, 49, 107, 55});
        CHECK(first->coverage().rect() == first->pixels().rect());
    }
    const auto wanted = blues(*get(tile(*image)), {-1, -1, 7, 5});
    scene.memory.purge(scene.memory.limit());
    CHECK(scene.memory.used() == 0);
    CHECK(blues(*get(tile(*image)), {-1, -1, 7, 5}) == wanted);

    // Those without edges go when they are released.
    const uint64_t used = scene.memory.used();
    for (int i = 0; i < 3; ++i)
        CHECK(get(tile(*image), {}, {0, i, 6, i + 1}));
    CHECK(scene.memory.used() == used);

    const auto broken = scene.image(opcKindPng, "no image");
    CHECK_THROWS(broken->getTransformedCached({{0, 0, 6, 4}, {0, 0, 6, 4}, {}, nullptr}, format,
                                              kWhole, kAll, 8, scene.context));
}

TEST_CASE("of many tiles those are kept that were used last") {
    TestScene scene;
    scene.colors.setProfileRgb(nullptr);
    const auto image = numbered(scene);
    const auto use = [&](int first, int last) {
        const int conversions = scene.output.images;
        // The shear differs with i, and so does the tile. One that is found again adds no
        // conversion.
        for (int i = first; i < last; ++i)
            image->getTransformedCached(tile(*image, {0.6f, 0, float(i) / 5000, 0.6f, 0, 0}),
                                        scene.colors.deviceFormat, {0, 0, 4, 3}, kAll, 8,
                                        scene.context);
        return scene.output.images - conversions;
    };
    use(0, 200);
    // The 200 tiles must already fill the budget: 800 more may not change what is used, so new
    // ones have to push out older ones.
    const uint64_t used = scene.memory.used();
    CHECK(use(200, 1000) == 800);
    CHECK(scene.memory.used() == used);
    CHECK(use(950, 1000) == 0);
    CHECK(use(0, 50) == 50);
}

TEST_CASE("tiles with alpha are premultiplied when they are kept") {
    TestScene scene;
    const auto image = numbered(scene, kRgba8);
    for (const bool kept : {true, false}) {
        const auto drawn =
            image->getTransformedCached(tile(*image), scene.colors.workAlphaFormat, kWhole,
                                        kept ? kAll : pntTileEdges{}, 8, scene.context);
        REQUIRE(drawn);
        CHECK(bool(drawn->pixels().planes[0].flags & pntPlanePremultiplied) == kept);
        // 24 * 128 / 255 is 12; the tile that isn't kept leaves the colour at 24 beside its alpha.
        CHECK(blues(*drawn, {5, 3, 6, 4})[0] == (kept ? 12 : 24));
    }
}
