/*
 * Builds the stages of a measured press and of computed filter printers in both directions, then
 * checks printed colours and ink amounts against each other. Device values go through the forward
 * stages to XYZ, are turned into 'Jab ', and go through the backward stages to inks again. The ink
 * limit is also tested by itself, as are the counting of work on threads and the refusal of
 * unusable samples.
 */
#include "color/printer/stages.h"

#include <doctest/doctest.h>

#include <numeric>
#include <utility>

#include "color/core/test_meter.h"
#include "color/printer/test_charts.h"
#include "color/printer/three_inks.h"
#include "color/transform/curves.h"
#include "color/transform/sampling.h"

namespace {

using Inks = std::array<float, 8>;

CmmObjectList stagesOf(const CmmWcsDevice& device, CmmDirection direction) {
    CmmObjectList pipeline;
    // No `gamut` is passed, so the way back includes the darkening of colours too light for their
    // chroma.
    REQUIRE(CmmPrinterStagesAdd(pipeline, device, direction, 0) == CMM_OK);
    return pipeline;
}

struct Printer {
    CmmObjectList forward, back;

    explicit Printer(const CmmWcsDevice& device)
        : forward(stagesOf(device, CmmDirection::ToPcs)),
          back(stagesOf(device, CmmDirection::FromPcs)) {}

    CmmTriple print(const Inks& inks) const { return CmmApply(forward, inks); }
    // The result has eight places whatever the printer has. Comparisons with `Inks{}` need the
    // unused ones to be 0.
    Inks separate(const CmmTriple& jab) const { return CmmApply<8>(back, jab); }
    Inks match(const Inks& inks) const { return separate(CmmJabOf(print(inks))); }
    // Compares colours and not amounts, since with four or more inks different mixtures can print
    // the same colour.
    double roundTrip(const Inks& inks) const { return deltaE(print(match(inks)), print(inks)); }
};

float sumOf(std::span<const float> inks) {
    return std::accumulate(inks.begin(), inks.end(), 0.0f);
}

// Straight lines from 0 to `end` over 0 to 255.
CmmStagePtr lines(uint32_t channels, float end) {
    // The numbers lie point by point, first the inputs of all channels and then their outputs.
    // Three channels with an end of 127.5 give six zeros, three times 255 and three times 127.5.
    std::vector<float> points(2 * channels, 0);
    points.insert(points.end(), channels, 255);
    points.insert(points.end(), channels, end);
    CmmStagePtr curves;
    REQUIRE(CmmCurveCreate(curves, CmmCurveKind::Bezier, {channels, points}) == CMM_OK);
    return curves;
}

// The chart's rows of a few levels only, which is quicker.
CmmWcsDevice smallPress() {
    CmmWcsDevice device = offsetPress();
    const CmmSampleSet all = std::exchange(device.samples, CmmSampleSet(4, 0));
    // These are 0, 40, 70 and 100 percent, which the chart's conversion yields exactly, so == is
    // enough. Only the first three inks are filtered; black keeps all its levels.
    const auto common = [](float v) { return v == 0 || v == 102 || v == 178.5f || v == 255; };
    for (size_t row = 0; row < all.rows(); row++) {
        if (std::ranges::all_of(all.device(row).first(3), common))
            addSample(device.samples, all.device(row),
                      {all.xyz(row)[0], all.xyz(row)[1], all.xyz(row)[2]});
    }
    return device;
}

constexpr CmmTriple kWhite = {255, 128, 128}, kBlack = {0, 128, 128}, kDarkGray = {80, 128, 128};

}  // namespace

TEST_CASE("the ink limit compresses smoothly, and can be undone") {
    CHECK(CmmInkLimit(600, {255, 255, 255})[0] == doctest::Approx(200));
    // The sum of 384 is below the budget, yet the inks are compressed: what counts is the sum of
    // this proportion at full strength, 765. In the next line that sum is only 455, so nothing
    // changes.
    CHECK(CmmInkLimit(600, {128, 128, 128})[2] == doctest::Approx(112.725));
    CHECK(CmmInkLimit(600, {255, 200, 0}) == CmmTriple{255, 200, 0});
    // With equal inks, 382.5 is a ratio of 0.5, where the exponent of the curve would be 0 and its
    // inverse could not be formed. Compression then takes 0.5001, and the round trip must still
    // hold.
    for (const double budget : {600.0, 382.5, 200.0}) {
        for (const CmmTriple& inks : {CmmTriple{}, {128, 128, 128}, {255, 240, 170}, {9, 3, 9}}) {
            const CmmTriple limited = CmmInkLimit(budget, inks);
            CHECK(sumOf(limited) <= budget + 0.001);
            for (size_t c = 0; c < 3; c++)
                CHECK(std::abs(CmmInkUnlimit(budget, limited)[c] - inks[c]) < 0.002);
        }
    }
    // Amounts above the budget are first cut to it, here to 200 each, and 200 widens to the full
    // 255.
    CHECK(CmmInkUnlimit(600, {255, 255, 255})[1] == doctest::Approx(255));
    CHECK(CmmInkLimit(-30, {90, 90, 90}) == CmmTriple{});
    CHECK(CmmInkUnlimit(0, {90, 90, 90}) == CmmTriple{});
}

TEST_CASE("three inks: limit and linearisation stand around the model in both directions") {
    CmmWcsDevice device = filterPrinter(CmmDeviceKind::Printer3, 3, 6);
    const Printer plain(device);
    CHECK(deltaE(plain.print({70, 190, 30}), filteredPaper(CmmTriple{70, 190, 30})) < 1);
    CHECK(plain.roundTrip({70, 190, 30}) < 0.3);
    CHECK(plain.separate(kWhite) == Inks{});

    device.totalInk = 600;
    device.linearization = lines(3, 127.5f);
    const Printer limited(device);
    // Black asks for 255 of each ink. The limit makes that 200 each and the curve halves it to
    // 100, so the sum is 300. Printing 100 each undoes both steps and must match full ink on the
    // plain printer.
    CHECK(sumOf(limited.separate(kBlack)) == doctest::Approx(300).epsilon(0.001));
    CHECK(deltaE(limited.print({100, 100, 100}), plain.print({255, 255, 255})) < 0.1);
    CHECK(limited.roundTrip({60, 80, 70}) < 0.3);
}

TEST_CASE("four inks: without a rule for black only dark colours get any") {
    const Printer press(smallPress());
    CHECK(press.separate(kWhite) == Inks{});
    CHECK(press.match({120, 100, 60})[3] == 0);
    const Inks dark = press.match({230, 200, 140, 30});
    // Black sets in where the other three pass 382.5, half of their 765, and is a growing share of
    // the third ink: at a sum of 510 it would be a third of it.
    CHECK(dark[3] == doctest::Approx((sumOf({dark.data(), 3}) - 382.5) / 382.5 * dark[2]));
}

TEST_CASE("four inks: the rule for black shapes the separation, and the colour stays") {
    const auto printer = [](CmmBlackMethod method, float start, float most, float total) {
        CmmWcsDevice device = smallPress();
        device.blackReplacement = lines(2, 255);
        device.blackMethod = method;
        device.startBlack = start;
        device.maximumBlack = most;
        device.totalInk = total;
        return Printer(device);
    };
    const CmmTriple tinted = {120, 166, 128}, light = {150, 131, 128};
    const Printer gcr = printer(CmmBlackMethod::Gcr, 0, 255, 765);
    CHECK(gcr.separate(kDarkGray)[3] > gcr.separate(kDarkGray)[0]);
    CHECK(gcr.separate(light)[3] > 0);
    CHECK(sumOf(gcr.separate(kBlack)) == doctest::Approx(765).epsilon(0.001));
    CHECK(std::abs(CmmJabOf(gcr.print(gcr.separate(tinted)))[0] - tinted[0]) < 5);

    // The light colour that got some black above gets none with this method and start, and the
    // darkest gets exactly the maximum of 204.
    const Printer ucr = printer(CmmBlackMethod::Ucr, 100, 204, 1020);
    CHECK(ucr.separate(light)[3] == 0);
    CHECK(ucr.separate(kBlack)[3] == doctest::Approx(204));

    // Its black alone uses up the limit.
    const Printer skeleton = printer(CmmBlackMethod::Skeleton, 0, 255, 200);
    // The limit of 200 takes away the other three inks altogether but does not cut the black
    // itself, which stays at 255.
    CHECK(skeleton.separate(kBlack) == Inks{0, 0, 0, 255});
}

TEST_CASE("many inks: overprints mix by coverage, and three inks serve each colour") {
    for (const uint32_t inks : {4, 6, 8}) {
        CAPTURE(inks);
        const Printer printer(filterPrinter(CmmDeviceKind::PrinterN, inks, 2));
        CHECK(printer.forward.inputs() == inks);
        CHECK(printer.back.outputs() == inks);
        const Inks mixed = {40, 0, 130, 90, 20, 60, 0, 10};
        CHECK(deltaE(printer.print(mixed), filteredPaper({mixed.data(), inks})) < 2.5);
        CHECK(printer.separate(kWhite) == Inks{});
        CHECK(printer.roundTrip({90, 140, 60}) < 1);
        CHECK(printer.match({90, 140, 60})[3] == 0);
        // Far outside all gamuts, a blue stays blue.
        const Inks blue = printer.separate({55, 110, 30});
        CHECK(CmmJabOf(printer.print(blue))[2] < 100);
        // At most three of the eight places may be in use, and unused places count as 0 too.
        CHECK(std::ranges::count(blue, 0.0f) >= 5);
        CHECK(printer.separate(kBlack)[inks - 1] == 0);
        // With four inks the fourth is the last one, which no separation uses, so only larger sets
        // can be expected to answer with it.
        if (inks > 4)
            CHECK(printer.match({0, 20, 20, 230})[3] > 200);
    }
}

TEST_CASE("light, strong colours keep their colour at the cost of lightness, and without a leap") {
    const auto inksOf = [](const Printer& printer, const CmmTriple& rgb) {
        CmmTriple xyz;
        CmmSrgbToXyz(rgb.data(), xyz.data(), nullptr);
        return printer.separate(CmmJabOf(xyz));
    };
    for (const CmmWcsDevice& device : {smallPress(), filterPrinter(CmmDeviceKind::Printer3, 3, 6),
                                       filterPrinter(CmmDeviceKind::PrinterN, 6, 2)}) {
        CAPTURE(device.samples.inputs);
        const Printer printer(device);
        const Inks yellow = inksOf(printer, {255, 255, 0});
        CHECK(yellow[2] > 200);
        CHECK(sumOf(yellow) - yellow[2] < 25);
        CHECK(sumOf(inksOf(printer, {0, 255, 0})) > 200);
        CHECK(inksOf(printer, {255, 254, 252}) == Inks{});
        double leap = 0;
        // Walks from white to pure blue in steps of one and keeps the largest difference between
        // neighbours, so that a sudden change of separation shows.
        for (float v = 255; v > 0; v--) {
            leap = std::max(leap, deltaE(printer.print(inksOf(printer, {v, v, 255})),
                                         printer.print(inksOf(printer, {v - 1, v - 1, 255}))));
        }
        CHECK((leap < 4 || device.kind == CmmDeviceKind::PrinterN));  // which changes its inks
    }
}

TEST_CASE("the searches of a printer are counted, on one thread or on many") {
    const auto back = std::make_shared<CmmObjectList>(
        stagesOf(filterPrinter(CmmDeviceKind::PrinterN, 3, 6), CmmDirection::FromPcs));
    CmmTablePair pair;
    REQUIRE(CmmTablePairCreate(pair, 3, 3, 4) == CMM_OK);
    const auto fill = [&](TestMeter& caller, bool onThreads) {
        return caller.run([&] { return CmmTablePairFill(pair, back, nullptr, onThreads); });
    };
    TestMeter one, many;
    CHECK(fill(one, false) == CMM_OK);
    CHECK(fill(many, true) == CMM_OK);
    // Equal counts mean that steps done on other threads are charged to the caller as well.
    CHECK(one.steps == many.steps);
}

TEST_CASE("printers from which no model follows are refused") {
    CmmWcsDevice empty = filterPrinter(CmmDeviceKind::Printer4, 4, 2), allBlack = empty;
    empty.samples = CmmSampleSet(4, 0);
    // With at least 9 of black in each row, no sample is left at black 0, from which the three
    // other inks could be modelled.
    for (size_t row = 0; row < allBlack.samples.rows(); row++)
        allBlack.samples.device(row)[3] = std::max(allBlack.samples.device(row)[3], 9.0f);
    // The copies are made before `flat` loses its colours. One colour for all amounts spans no
    // gamut, and nine inks are one more than the models take.
    CmmWcsDevice flat = filterPrinter(CmmDeviceKind::PrinterN, 3, 2), nine = flat, blank = flat;
    std::ranges::fill(flat.samples.colors, 50.0f);
    nine.samples = CmmSampleSet(9, 20);
    blank.samples = CmmSampleSet(3, 20);
    for (const CmmWcsDevice& device :
         {empty, allBlack, flat, nine, blank, filterPrinter(CmmDeviceKind::PrinterN, 2, 2)}) {
        CmmObjectList pipeline;
        CHECK(CmmPrinterStagesAdd(pipeline, device, CmmDirection::FromPcs, 0) == CMM_INVALID);
        // A refusal must not leave some of the stages behind.
        CHECK(pipeline.empty());
    }
}
