/*
 * Builds small pages from blocks named by one letter, groups them and writes the tree out as a
 * string, so that order, nesting, copies and moved elements can be compared with a result worked
 * out by hand. The rectangle index that finds the overlaps is compared with a plain loop. Large
 * pages then bound the time and the number of copies. Grouping changes the tree, so a page serves
 * for one call.
 */
#include <doctest/doctest.h>

#include <chrono>
#include <random>

#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/opacity_anchor.h"
#include "markup/factory.h"
#include "markup/rect_index.h"
#include "markup/test_drawing.h"
#include "markup/test_page.h"

namespace {

// Blocks are named by their colour.
cmnRef<xamlElement> block(uint32_t name, const cmnRect& rect, float opacity = 1) {
    return cmnMake<TestBlock>(rect, name, opacity);
}

// Canvases in (), anchors in [], members with a star.
std::string describe(const xamlElement& parent) {
    std::string all;
    for (xamlElement* at = parent.firstChild(); at; at = at->nextSibling()) {
        if (at->kind() == xamlKindAnchor)
            all += "[" + describe(*at) + "]";
        else if (at->kind() == xamlKindCanvas)
            all += "(" + describe(*at) + ")";
        else
            all += static_cast<char>(static_cast<TestBlock*>(at)->rgb);
        // The star marks an element that was moved; a copy bears none. So [ab*] means that a was
        // copied beneath b, while its original still stands elsewhere.
        if (at->isAnchored())
            all += "*";
    }
    return all;
}

struct Page {
    cmnRef<xamlFixedPage> root = xamlFactory::makeFixedPage(100, 100);

    xamlCanvas& canvas(xamlParent& parent) {
        auto made = cmnMake<xamlCanvas>();
        made->setDeviceBounds({0, 0, 1000, 1000});
        xamlCanvas& canvas = *made;
        parent.appendChild(std::move(made));
        return canvas;
    }
    std::string grouped(bool collectInsets = false) {
        cfgSettings settings;
        settings.collectInsetsEnabled = collectInsets;
        root->groupTransparency(TestConfiguration(settings));
        return describe(*root);
    }
};

}  // namespace

// Groups are made from the top. f takes c along, as they share 40 to 45, with copies of a and e,
// which overlap c. d forms a group of its own without b, which ends at 70 before d starts at 80.
TEST_CASE("transparent elements that overlap become one group") {
    Page page;
    page.root->appendChild(block('a', {0, 0, 50, 50}));
    page.root->appendChild(block('b', {60, 0, 70, 50}));
    page.root->appendChild(block('c', {40, 0, 55, 50}, 0.5f));
    page.root->appendChild(block('d', {80, 0, 90, 50}, 0.5f));
    page.root->appendChild(block('e', {50, 0, 52, 50}));
    page.root->appendChild(block('f', {10, 0, 45, 50}, 0.5f));
    page.root->appendChild(block('g', {0, 0, 90, 50}));
    // c and f overlap each other, d touches nothing but g, which is above.
    CHECK(page.grouped() == "ab[d*]e[ac*ef*]g");
}

// d is grouped first: e and f move into copies of the canvases behind its anchor, which gets a
// copy of a. Then b takes its turn and c is split off likewise. The inner canvas is empty by then
// and goes, which leaves (a).
TEST_CASE("what follows a transparent element in its canvases stays above it") {
    Page page;
    xamlCanvas& outer = page.canvas(*page.root);
    outer.appendChild(block('a', {0, 0, 50, 50}));
    xamlCanvas& inner = page.canvas(outer);
    inner.appendChild(block('b', {0, 0, 9, 9}, 0.5f));
    inner.appendChild(block('c', {0, 0, 9, 9}));
    inner.appendChild(block('d', {20, 0, 29, 9}, 0.5f));
    inner.appendChild(block('e', {0, 0, 9, 9}));
    outer.appendChild(block('f', {0, 0, 9, 9}));
    CHECK(page.grouped() == "(a)[(a(b*))]((c))[(a(d*))]((e)f)");
}

// With insets collected, b moves, since 10 to 12 lies within c's 5 to 20. a reaches beyond c and
// is copied, so it appears twice.
TEST_CASE("elements within transparent ones can move instead of being copied") {
    Page page;
    page.root->appendChild(block('a', {0, 0, 50, 50}));
    page.root->appendChild(block('b', {10, 10, 12, 12}));
    page.root->appendChild(block('c', {5, 5, 20, 20}, 0.5f));
    CHECK(page.grouped(true) == "a[ab*c*]");
}

TEST_CASE("an index of rectangles finds what a plain search finds") {
    std::minstd_rand random(5);
    const auto side = [&] { return static_cast<float>(random() % 100); };
    std::vector<cmnRect> rects;
    for (int i = 0; i < 500; ++i) {
        const float x = side(), y = side();
        rects.push_back({x, y, x + 1 + side() / 8, y + 1 + side() / 8});
    }
    RectIndex index(rects);
    std::vector<bool> in(rects.size(), true);
    int wrong = 0;
    for (int round = 0; round < 300; ++round) {
        const float x = side(), y = side();
        const cmnRect wanted{x, y, x + 1 + side() / 20, y + 1 + side() / 20};
        std::vector<uint32_t> found;
        index.take(wanted, found);
        bool holds = false;
        for (uint32_t i = 0; i < rects.size(); ++i) {
            const cmnRect& r = rects[i];
            const bool overlaps = !cmnRectIsEmpty(cmnRectIntersectTo(r, wanted));
            // Counts a rectangle that should be found but is missing or found twice, and one found
            // once that does not overlap or had left the index.
            wrong += (overlaps && in[i]) != (std::count(found.begin(), found.end(), i) == 1);
            // Removed rectangles count here, too, since in is not asked: makeGroup() calls
            // anyHolds() after the group's members have left the index.
            holds = holds || cmnRectIntersectTo(r, wanted) == wanted;
        }
        wrong += holds != index.anyHolds(wanted);
        for (const uint32_t i : found) {
            if (random() % 2)
                index.restore(i);
            else
                in[i] = false;
        }
    }
    CHECK(wrong == 0);
}

TEST_CASE("grouping stays fast for large pages") {
    constexpr int kCount = 20'000;
    // Blocks are 10 wide: a step of 20 keeps them apart, 8 chains each to the next, 0 piles them
    // up. With 1000 backdrops the copies run out: at weight 1 the room is at most 10,000 + 2 *
    // 21,000 = 52,000 and a group takes about 1000, so after some 50 groups the rest becomes one.
    const struct {
        const char* name;
        float step;     // between the transparent blocks
        bool mixed;     // opaque blocks between them
        int backdrops;  // that lie under all
    } cases[] = {
        {"apart", 20, false, 1},
        {"in a pile", 0, false, 1},
        {"in a chain", 8, false, 1},
        {"mixed", 20, true, 1},
        {"over many others", 20, false, 1000},
    };
    for (const auto& test : cases) {
        Page page;
        xamlCanvas& canvas = page.canvas(*page.root);
        for (int i = 0; i < test.backdrops; ++i)
            canvas.appendChild(block('a', {0, 0, 1e6f, 10}));
        for (int i = 0; i < kCount; ++i) {
            const float x = test.step * static_cast<float>(i);
            canvas.appendChild(block('b', {x, 0, x + 10, 10}, 0.5f));
            if (test.mixed)
                canvas.appendChild(block('c', {x, 0, x + 10, 10}));
        }
        const auto start = std::chrono::steady_clock::now();
        const std::string all = page.grouped();
        const auto time = std::chrono::steady_clock::now() - start;
        CAPTURE(test.name);
        CHECK(std::count(all.begin(), all.end(), '*') == kCount);
        // Limits the copies: 20,000 groups with 1000 backdrops each would give 20 million letters,
        // while 400,000 are allowed.
        CHECK(all.size() < 20 * kCount);
        CHECK(std::chrono::duration<double>(time).count() < 5);
    }
}
