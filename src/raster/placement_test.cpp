/*
 * Tests pntPageMatrixBuild() by where it sends two points of a page: the top left corner, and one
 * 96 units, an inch, to its right. sheet() makes the device; place() boils the matrix down to a
 * corner in pixels and one of four directions, which the cases compare. The two resolutions
 * differ, so that swapped axes show in the numbers.
 */
#include "raster/placement.h"

#include <doctest/doctest.h>

#include "bitmap/output.h"

namespace {

constexpr cmnVec2 kLetter{816, 1056}, kSquare{960, 960};

// A sheet of that size at 600 x 300 dots per inch, as it runs through the printer.
pntMedia sheet(cmnVec2 size, bool landscape = false) {
    pntMedia media;
    media.xRes = 600;
    media.yRes = 300;
    media.width = static_cast<int32_t>(size.x / 96 * 600);
    media.height = static_cast<int32_t>(size.y / 96 * 300);
    // The margins differ, so that a half turn within the printable area lands elsewhere than one
    // within the sheet. For kLetter, 5100 x 3300 pixels, x0 + x1 is 100 + 4800 = 4900 and y0 + y1
    // is 50 + 2950 = 3000.
    media.printable = {100, 50, media.width - 300, media.height - 350};
    media.landscape = landscape;
    return media;
}

// Where the page's top left corner comes to lie, and the way to its right edge: 0 to the right,
// 90 down.
struct Placed {
    int x, y, direction;
    bool operator==(const Placed&) const = default;
};
Placed place(const pntMedia& media, const pntPagePlacement& page) {
    const cmnMatrix matrix = pntPageMatrixBuild(media, page);
    const cmnVec2 corner = matrix.transformPoint({0, 0}), right = matrix.transformPoint({96, 0});
    const float dx = right.x - corner.x, dy = right.y - corner.y;
    // An inch is an inch either way.
    CHECK(std::abs(std::abs(dx) / 600 + std::abs(dy) / 300 - 1) < 1e-4f);
    return {cmnRoundToInt(corner.x), cmnRoundToInt(corner.y),
            std::abs(dx) > std::abs(dy) ? (dx > 0 ? 0 : 180) : (dy > 0 ? 90 : 270)};
}

}  // namespace

TEST_CASE("pages are turned to the sheet's orientation and their own") {
    const pntMedia upright = sheet(kLetter), wide = sheet({1056, 816}, true);
    const Placed topLeft{0, 0, 0}, turned{0, 3300, 270}, half{5100, 3300, 180};
    CHECK(place(upright, {kLetter, 0}) == topLeft);
    CHECK(place(upright, {kLetter, 1}) == turned);
    CHECK(place(upright, {kLetter, 2}) == half);
    CHECK(place(upright, {kLetter, 3}) == Placed{5100, 0, 90});
    CHECK(place(wide, {kLetter, 1}) == topLeft);
    CHECK(place(wide, {kLetter, 0}) == Placed{0, 2550, 270});

    // Equal sides don't tell the orientation, so the page's own decides: an odd one counts as
    // wide.
    CHECK(place(sheet(kSquare), {kSquare, 0}).direction == 0);
    CHECK(place(sheet(kSquare), {kSquare, 1}).direction == 270);
    CHECK(place(sheet(kSquare, true), {kSquare, 1}).direction == 0);
    CHECK(place(sheet(kSquare, true), {kSquare, 0}).direction == 270);
}

TEST_CASE("half turns cancel each other; backs and mirrors") {
    pntMedia media = sheet(kLetter);
    media.rotate180 = true;
    CHECK(place(media, {kLetter, 0}) == Placed{5100, 3300, 180});
    CHECK(place(media, {kLetter, 2}) == Placed{0, 0, 0});
    CHECK(place(media, {kLetter, 0, true}) == Placed{0, 0, 0});
    media.rotateArea = true;
    CHECK(place(media, {kLetter, 0}) == Placed{4900, 3000, 180});

    media = sheet(kLetter);
    // Backs turn for short-edge duplex on an upright sheet and for long-edge duplex on a landscape
    // one; backSideFlip turns them once more, which cancels that.
    media.duplex = IMO_DUPLEX_SHORT;
    CHECK(place(media, {kLetter, 0, false, false}).direction == 0);
    CHECK(place(media, {kLetter, 0, false, true}).direction == 180);
    media.backSideFlip = true;
    CHECK(place(media, {kLetter, 0, false, true}).direction == 0);
    media = sheet({1056, 816}, true);
    media.duplex = IMO_DUPLEX_LONG;
    CHECK(place(media, {kLetter, 1, false, true}).direction == 180);

    media = sheet(kLetter);
    media.mirrored = true;
    CHECK(place(media, {kLetter, 0}) == Placed{5100, 0, 180});
    // The direction alone would suit a half turn too; a negative determinant proves a reflection.
    CHECK(pntPageMatrixBuild(media, {kLetter, 0}).determinant() < 0);
}
