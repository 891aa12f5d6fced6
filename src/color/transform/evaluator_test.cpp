/*
 * Checks the layout of the tables without running a kernel. The tests go from the number of grid
 * points to the addresses derived from it, then to the limits, the curves of one input, restricted
 * domains and at last the written tags. Two templated helpers repeat the addressing and tag checks
 * for both sample widths, and expected numbers are mostly written out so that a change of layout
 * shows up.
 */
#include "color/transform/evaluator.h"

#include <doctest/doctest.h>

#include <cmath>

TEST_CASE("the grid follows from the quality and the number of inputs") {
    struct Case {
        uint32_t inputs, quality, points;
    };
    // Seven inputs of quality 8 go from 129 through 65, 33 and 17 to 9. Fifteen of quality 7 reach
    // 5 at the seventh input and stay there.
    static const Case kCases[] = {{1, 6, 0}, {3, 0, 33}, {3, 4, 9}, {3, 8, 129}, {3, 9, 33},
                                  {2, 1, 2}, {4, 0, 17}, {5, 0, 9}, {6, 0, 5},   {7, 0, 5},
                                  {7, 8, 9}, {9, 1, 2},  {9, 0, 5}, {10, 0, 5},  {15, 7, 5}};
    for (const Case& c : kCases) {
        CAPTURE(c.inputs);
        CAPTURE(c.quality);
        CHECK(CmmGridPoints(c.inputs, c.quality) == c.points);
    }
}

// What every kernel relies on: cell and fraction lead from a value to its place between two nodes.
template <class Sample>
static void checkAddressing(uint32_t inputs, uint32_t quality) {
    CAPTURE(inputs);
    CAPTURE(quality);
    CmmTableEvaluator<Sample> table;
    REQUIRE(CmmTableCreate(table, inputs, 3, quality) == CMM_OK);
    const uint32_t top = (1u << table.kBits) - 1, cells = table.gridPoints - 1;
    // The stride of the second input, whose cells are checked below: the outputs times the points
    // of each input behind it.
    const uint32_t stride = 3 * uint32_t(std::pow(table.gridPoints, inputs - 2));
    int wrong = 0;
    for (uint32_t v = 0; v <= top; v++) {
        const uint32_t entry = table.kBits == 8 ? v : v >> 4;
        const uint32_t cell = table.cell(1)[entry] / stride;
        const double place = cell + table.fraction(v) / double(top);
        // The tolerance is about one input code, measured in cells. Failures are counted, so that
        // a broken table gives one message and not thousands.
        wrong += cell >= cells || std::abs(place - v * double(cells) / top) > 1.001 / (top / cells);
    }
    CHECK(wrong == 0);
    CHECK(table.fraction(0) == 0);
    CHECK(table.fraction(top) == top);
    CHECK(table.cell(1)[table.kCurveEntries - 1] == (cells - 1) * stride);
}

TEST_CASE("values find their cell and their place in it") {
    for (const uint32_t inputs : {2u, 3u, 4u}) {
        for (const uint32_t quality : {1u, 3u, 5u, 6u}) {
            checkAddressing<uint8_t>(inputs, quality);
            checkAddressing<uint16_t>(inputs, quality);
        }
    }
    CmmTable8 table;
    REQUIRE(CmmTable8Create(table, 3, 3, 0) == CMM_OK);
    // 8 is the first value of cell 1, and the cell's number repeated in the low bits gives 1. The
    // place 1 + 1/255 is exactly 8 * 32 / 255.
    CHECK(table.fraction(8) == 1);
    CHECK(table.vertexOffsets == std::vector<uint32_t>{0, 3267, 99, 3366, 3, 3270, 102, 3369});
    REQUIRE(CmmTable8Create(table, 5, 3, 0) == CMM_OK);
    CHECK(table.vertexOffsets == std::vector<uint32_t>{19683, 2187, 243, 27, 3});
}

TEST_CASE("tables too large are refused before they are made") {
    CmmTable8 table;
    CHECK(CmmTable8Create(table, 36, 3, 0) == CMM_INVALID);
    CHECK(CmmTable8Create(table, 0, 3, 0) == CMM_INVALID);
    CHECK(CmmTable8Create(table, 3, 0, 0) == CMM_INVALID);
    // These counts are valid, but four inputs still get 65 points each, almost 18 million nodes,
    // and eleven with 5 points need over 48 million.
    CHECK(CmmTable8Create(table, 4, 3, 8) == CMM_TOO_LARGE);
    CHECK(CmmTable8Create(table, 11, 3, 0) == CMM_TOO_LARGE);
}

TEST_CASE("one input gives curves that saturate") {
    // The outputs fall below 0, rise above 255, run backwards and are no number at all; the last
    // must be stored as 0.
    const CmmStagePtr source = CmmParamStageCreate(
        [](const float* in, float* out, const void*) {
            out[0] = in[0] - 0.9f;
            out[1] = in[0] + 0.002f;
            out[2] = 255 - in[0];
            out[3] = NAN;
        },
        1, 4);
    CmmTable8 table8;
    CmmTable16 table16;
    REQUIRE(CmmTable8Create(table8, 1, 4, 0) == CMM_OK);
    REQUIRE(CmmTable16Create(table16, 1, 4, 0) == CMM_OK);
    table8.setCurves(*source);
    table16.setCurves(*source);
    CHECK(table8.cell(0)[0] == 0);
    CHECK(table8.cell(1)[255] == 255);
    CHECK(table8.cell(2)[100] == 155);
    CHECK(table8.cell(3)[100] == 0);
    CHECK(table16.cell(0)[0] == 0);
    CHECK(table16.cell(1)[4096] == 65535);
    // Entry 2048 stands for 127.5, which is 32767.5 of 65535 and is rounded up.
    CHECK(table16.cell(2)[2048] == 32768);
}

TEST_CASE("a restricted input range is stretched over the grid") {
    CmmTable8 table8;
    CmmTable16 table16;
    REQUIRE(CmmTable8Create(table8, 3, 3, 4) == CMM_OK);
    REQUIRE(CmmTable16Create(table16, 3, 3, 4) == CMM_OK);
    table8.setDomain(1, {0, 32768, 32768});
    table16.setDomain(1, {0, 32768, 32768});
    // 126 * 257 is 32382, and 32382 * 65535 / 32768 is 64763, whose upper byte is 252. 128 * 257
    // lies beyond the domain's end and gives the maximum.
    CHECK(table16.inputMap[3 * 126 + 1] == 64763);
    CHECK(table8.inputMap[3 * 126 + 1] == 252);
    CHECK(table8.inputMap[3 * 127 + 1] == 254);
    CHECK(table8.inputMap[3 * 128 + 1] == 255);
    CHECK(table8.inputMap[3 * 128] == 128);
}

template <class Sample>
static void checkTag(uint32_t inputs, uint32_t outputs, uint64_t size) {
    CAPTURE(inputs);
    CmmTableEvaluator<Sample> table;
    REQUIRE(CmmTableCreate(table, inputs, outputs, 0) == CMM_OK);
    CHECK(table.tagSize() == size);
    // The stream has just the padded size, so reaching its end shows that the writer and tagSize()
    // agree.
    CmmMemStream stream((size + 3) / 4 * 4);
    REQUIRE(CmmTableWrite(table, stream) == CMM_OK);
    CHECK(stream.atEnd());
    CHECK(stream.bytes()[8] == inputs);
    CHECK(stream.bytes()[9] == outputs);
}

TEST_CASE("tables are written as lut tags of the size they announce") {
    // 48 for the header, 768 each for the input and output tables, and 3 * 33^3 = 107811 for the
    // grid.
    checkTag<uint8_t>(3, 3, 109395);
    checkTag<uint8_t>(1, 4, 48 + 256 + 256 * 4);
    checkTag<uint16_t>(3, 4, 52 + 8192 * 3 + 2 * 35937 * 4 + 4 * 4);
    checkTag<uint16_t>(1, 3, 56 + 8194 * 3);
}
