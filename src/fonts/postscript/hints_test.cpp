#include "fonts/postscript/hints.h"

#include <doctest/doctest.h>

#include <vector>

namespace {

// 2 device units a font unit: 8 font units are a pixel.
FzenPsHints makeHints() {
    FzenPsHints hints{};
    hints.x.scale = hints.y.scale = 2 * 2048;
    fzenPsResetHints(hints, {0, 100, 0, 100});
    return hints;
}

// Where font coordinates go.
std::vector<int> through(FzenPsHints& hints, FzenPsEdgeTable& table, std::vector<int> values) {
    fzenPsPrepareEdges(hints);
    for (int& value : values)
        value = fzenPsThroughEdges(table, value);
    return values;
}

using Values = std::vector<int>;

}  // namespace

TEST_CASE("stem widths") {
    const FzenPsWidths snap{2, {20, 45}};
    CHECK(fzenPsSnapStem(3, {}) == 16);
    CHECK(fzenPsSnapStem(-3, {}) == -16);
    CHECK(fzenPsSnapStem(24, {}) == 32);
    CHECK(fzenPsSnapStem(24, snap) == 16);    // 20 in its place
    CHECK(fzenPsSnapStem(-52, snap) == -48);  // 45
    CHECK(fzenPsSnapStem(53, snap) == 48);    // too far from 45
    // Of two in reach the nearer one counts, the first where both are as near.
    CHECK(fzenPsSnapStem(28, {2, {22, 29}}) == 32);
    CHECK(fzenPsSnapStem(24, {2, {22, 26}}) == 16);
}

TEST_CASE("stems") {
    FzenPsHints hints = makeHints();
    CHECK(through(hints, hints.x, {-100, 50, 200, 210}) == Values{-192, 112, 416, 436});

    // 21..29 is 42..58: 48 and a pixel on. Points outside move with their neighbours.
    fzenPsVStem(hints, 21, 29);
    CHECK(through(hints, hints.x, {21, 25, 29}) == Values{48, 56, 64});
    // The next one shares an edge and starts from there; a second time it changes nothing.
    fzenPsVStem(hints, 29, 40);
    fzenPsVStem(hints, 40, 29);
    CHECK(through(hints, hints.x, {29, 40}) == Values{64, 80});
    // One edge alone.
    fzenPsVStem(hints, 60, 60);
    CHECK(through(hints, hints.x, {60}) == Values{128});
    CHECK(hints.y.count == 2);

    for (int i = 0; i < 200; ++i)
        fzenPsVStem(hints, 1000 + 50 * i, 1010 + 50 * i);
    CHECK(hints.x.count == 96);
    fzenPsResetHints(hints, {0, 100, 0, 100});
    CHECK(hints.x.count == 2);
}

TEST_CASE("alignment zones") {
    const std::int32_t blues[] = {-6, 0, 100, 106, 103, 110, 140, 146};
    const std::int32_t others[] = {-40, -36, -3, -2};
    FzenPsZones zones{};
    fzenPsSetBlueZones(zones, blues, 8);
    fzenPsAddOtherBlues(zones, others, 4);
    REQUIRE(zones.count == 4);  // without those that touch others
    CHECK(zones.zones[1].round == 106);
    CHECK(zones.zones[3].flat == -36);

    // Device units: bottom -12..0, top 200..212.
    const auto fitted = [](int e1, int e2) {
        FzenPsHints hints = makeHints();
        hints.zones = {2, {{-12, 0}, {212, 200}}};
        fzenPsHStem(hints, e1, e2);
        return through(hints, hints.y, {e1, e2});
    };
    CHECK(fitted(-3, 8) == Values{0, 16});       // rises out of the bottom zone
    CHECK(fitted(-6, 8) == Values{-16, 16});     // overshoot of more than half a pixel
    CHECK(fitted(92, 103) == Values{192, 208});  // hangs from the top zone
    CHECK(fitted(103, 92) == Values{208, 192});
    CHECK(fitted(50, 61) == Values{96, 112});  // in no zone
}

TEST_CASE("triple stems") {
    FzenPsHints hints = makeHints();
    fzenPsVStem3(hints, {50, 8, 10, 8, 30, 9});
    CHECK(hints.x.count == 2);  // outer widths differ
    fzenPsVStem3(hints, {51, 8, 11, 8, 31, 9});
    CHECK(hints.x.count == 2);  // distances differ
    fzenPsVStem3(hints, {52, 9, 10, 9, 31, 9});
    CHECK(through(hints, hints.x, {10, 19, 31, 40, 52, 61}) == Values{16, 32, 64, 80, 112, 128});
}
