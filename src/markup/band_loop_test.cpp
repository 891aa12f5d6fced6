/*
 * Draws small pages of solid blocks through xamlDrawBands and compares the pixels and band
 * rectangles that the output kept. A case fills a Page, calls group() after the last block where
 * transparency matters, and then draw(). Drawing takes the elements out of the page, so each page
 * here is drawn once and the cases check that it ends up empty where that counts.
 */
#include "markup/band_loop.h"

#include <doctest/doctest.h>

#include "foundation/progress.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/opacity_anchor.h"
#include "markup/factory.h"
#include "markup/test_drawing.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kRed = 0xFF0000, kBlue = 0x0000FF;

struct Page : TestDrawing {
    Page(uint32_t width, uint32_t height) : TestDrawing(width, height) {}

    template <class Element = xamlElement>
    Element& add(xamlParent& parent, cmnRef<Element> element) {
        // Taken before the move, which leaves `element` empty; it is valid as long as the parent
        // keeps the child.
        Element& added = *element;
        parent.appendChild(std::move(element));
        return added;
    }
    void block(xamlParent& parent, const cmnRect& rect, uint32_t rgb, float opacity = 1) {
        add(parent, cmnMake<TestBlock>(rect, rgb, opacity));
    }
    void draw(bool fullColor = true) {
        root->setDeviceBounds({0, 0, float(side.x1), float(side.y1)});
        xamlStDraw walker(colors, memory, output, configuration, nullptr, nullptr);
        xamlDrawBands(*root, side, walker, fullColor);
    }
    void group() { root->groupTransparency(configuration); }

    cmnRef<xamlFixedPage> root = xamlFactory::makeFixedPage(100, 100);
};

// Compares each of the three channels by itself and allows a difference of 2 for the rounding of
// mixed colours: 0x7F007F passes for 0x800080.
bool isNear(uint32_t a, uint32_t b) {
    for (int shift = 0; shift < 24; shift += 8)
        if (std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 2)
            return false;
    return true;
}

}  // namespace

TEST_CASE("a band costs nothing for what lies below it, and the order of drawing stays") {
    constexpr int count = 1000, height = 4000;
    for (const float opacity : {1.0f, 0.99f}) {
        CAPTURE(opacity);
        Page page(8, height);
        page.output.skips = true;
        // Blocks on top of each other at the foot; every hundredth one begins a band earlier than
        // the one before.
        page.block(*page.root, {0, 0, 2, height}, kBlue, opacity);
        for (int i = 0; i < count; ++i) {
            // Block 1 begins at 3996, block 100 at 3976 and block 900 at 3816, so the hundredth
            // ones return to the page earlier and must still find their places among the others.
            const float top = static_cast<float>(height - 4 - (i % 100 ? 0 : i / 5));
            page.block(*page.root, {1, top, 5, height}, i == count - 1 ? kBlue : kRed, opacity);
        }
        page.root->setDeviceBounds({0, 0, 8, height});
        page.group();
        // Five element steps a block: the allowance grows with the number of blocks, not with
        // blocks times bands, so drawing runs out of it if every band pays for all blocks.
        page.root->allowance.work = count * 5 * cmnCost::element.steps;
        page.draw();
        // One value serves both opacities: opaque blue is 0x0000FF, and blue at 0.99 over red
        // about 0x0300FC, each within 2 of it.
        CHECK(isNear(page.output.at(3, height - 1), 0x0100FE));
        // Row 3900 is reached by the hundredth blocks from 500 on, which are all red; the blue one
        // on top begins at 3996.
        CHECK(isNear(page.output.at(3, height - 100), kRed));
        CHECK(!page.root->firstChild());
    }
}

TEST_CASE("a side goes out band by band, and the page shrinks with it") {
    Page page(40, 40);
    page.block(*page.root, {2, 2, 10, 10}, kRed);
    page.block(*page.root, {4, 4, 20, 38}, kBlue);
    page.draw();
    CHECK(page.output.bands ==
          std::vector<cmnRectInt>{{0, 0, 40, 16}, {0, 16, 40, 32}, {0, 32, 40, 40}});
    CHECK(page.output.at(2, 2) == kRed);
    // Both blocks cover this pixel, and the later one wins. At (20, 37) below, white shows that a
    // block's right edge is exclusive.
    CHECK(page.output.at(5, 5) == kBlue);
    CHECK(page.output.at(19, 37) == kBlue);
    CHECK(page.output.at(20, 37) == kWhite);
    CHECK(!page.root->firstChild());

    Page skipping(40, 40);
    skipping.output.skips = true;
    skipping.block(*skipping.root, {2, 20, 10, 22}, kRed);
    skipping.draw();
    // The block's rows 20 to 22 lie in the middle band, so the first and the last have no content
    // and aren't delivered.
    CHECK(skipping.output.bands == std::vector<cmnRectInt>{{0, 16, 40, 32}});

    Page cancelled(40, 40);
    cmnProgress progress;
    const cmnMeter meter(progress);
    // Cancelled before drawing starts, so the loop's first charge throws and no band reaches the
    // output.
    progress.cancel();
    CHECK_THROWS_WITH(cancelled.draw(), "cmnMeter::charge: Cancel detected");
    CHECK(cancelled.output.bands.empty());
}

TEST_CASE("a canvas that clips a whole band away leaves the rest of the band alone") {
    Page page(40, 16);
    xamlVisualProperties clipped;
    // Far smaller than a pixel, so the red block must not show anywhere, while the blue one, drawn
    // after the canvas, must not suffer from its clip.
    clipped.clip = xamlFactory::makeGeometryFromRect({30, 4, 30.2f, 4.2f});
    auto& canvas = page.add(*page.root, cmnMake<xamlCanvas>(std::move(clipped)));
    canvas.setDeviceBounds({0, 0, 40, 16});
    page.block(canvas, {0, 0, 40, 16}, kRed);
    page.block(*page.root, {1, 1, 5, 5}, kBlue);
    page.draw();
    CHECK(page.output.at(2, 2) == kBlue);
    CHECK(page.output.at(10, 2) == kWhite);
}

TEST_CASE("transparent content meets what lies beneath it") {
    // 5 rows cut the 40 of the side into eight bands, 64 take them in one; the pixels have to
    // agree, so mixing can't depend on where a band ends.
    for (const uint32_t rows : {5u, 64u}) {
        Page page(80, 40);
        page.output.bandRows = rows;
        page.block(*page.root, {0, 0, 60, 20}, kBlue);
        // A group at half opacity: where its children overlap, the upper one shows alone.
        auto& canvas = page.add(*page.root, xamlFactory::makeCanvas({}, nullptr, 0.5f));
        canvas.setDeviceBounds({35, 10, 70, 30});
        page.block(canvas, {35, 10, 70, 30}, kRed);
        page.block(canvas, {45, 10, 50, 30}, kWhite);
        page.block(*page.root, {52, 0, 54, 40}, 0x00FF00);  // above all
        // Wraps the canvas in an anchor together with a copy of what lies beneath it. The green
        // block comes later in the order and isn't part of that.
        page.group();
        const auto& anchor = static_cast<xamlAnchor&>(*canvas.parent());
        REQUIRE(anchor.kind() == xamlKindAnchor);
        CHECK(anchor.members().size() == 1);
        CHECK(anchor.firstChild() != &canvas);  // a copy of the blue block
        page.draw();
        // Half red gives 0x800080 over blue and 0xFF8080 over white. At x = 47 the white child
        // hides the red one before the group is mixed, hence 0x8080FF over blue and plain white
        // below it.
        const struct {
            uint32_t x, y, rgb;
        } expected[] = {{10, 15, kBlue},    {36, 15, 0x800080}, {36, 25, 0xFF8080},
                        {47, 15, 0x8080FF}, {47, 25, kWhite},   {53, 15, 0x00FF00},
                        {65, 15, 0xFF8080}, {75, 15, kWhite}};
        for (const auto& [x, y, rgb] : expected) {
            CAPTURE(rows);
            CAPTURE(x);
            CAPTURE(y);
            CAPTURE(page.output.at(x, y));
            CHECK(isNear(page.output.at(x, y), rgb));
        }
    }
}
