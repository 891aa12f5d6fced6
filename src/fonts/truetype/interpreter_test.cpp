/*
 * Drives the byte-code interpreter with small hand-assembled programs and checks what they leave
 * behind. A test builds a machine that owns the stack, storage, control values and two point
 * zones, joins opcodes and pushed words into a program, runs it, then reads the stack, storage or
 * points directly. Work areas outlive a run, so one run can define functions or set state that a
 * later run or a direct call of the rounding functions uses. Tests of stroke fonts extend the same
 * machine with a private mode, a pen and several contours. Most expected numbers are 26.6 pixels,
 * so 64 is one pixel.
 */
#include "fonts/truetype/interpreter.h"

#include <doctest/doctest.h>

#include <initializer_list>
#include <string>
#include <vector>

#include "fonts/truetype/exec.h"

namespace {

using Code = std::vector<int>;
using Values = std::vector<std::int32_t>;
using Points = std::vector<FzenTtVector>;

// The interpreter with small work areas. The glyph is a list of points in font units, one contour,
// with four phantom points behind it; two font units are a pixel.
struct Machine {
    static constexpr int twilightPoints = 4;

    // The globals get raw pointers into these vectors and the zones get pointers into the stores.
    // A copied machine would therefore still work on the original's memory, so each test builds
    // its machine in place.
    Values stack = Values(32), storage = Values(8), cvt{0, 100, 200, 64, -70};
    std::vector<FzenTtCode> functions = std::vector<FzenTtCode>(4), definitions = functions;
    std::vector<std::uint8_t> definitionCodes = std::vector<std::uint8_t>(2);
    // Keeps the bytes of each run for the machine's whole life, because a function definition is a
    // pointer into the program that made it. When the outer vector grows it moves the inner ones,
    // whose buffers stay where they are.
    std::vector<std::vector<std::uint8_t>> programs;
    // The six coordinate arrays stand in the order of the zone's first six members: x, y, ox, oy,
    // oox, ooy. The single end serves as the whole array of contour ends, which is enough for one
    // contour.
    struct Store {
        Values coordinates[6];
        std::vector<std::uint8_t> onCurve, touch;
        std::uint16_t end;
    } stores[2];
    FzenTtZone zones[2];
    FzenTtGlobals globals{};
    FzenMeter meter{};

    // The sizes given to the globals repeat the lengths of the vectors above, so both have to
    // change together. Tests of a full stack or of missing entries depend on these small numbers.
    explicit Machine(const Points& outline = {}) {
        globals.stack = stack.data();
        globals.storage = storage.data();
        globals.cvt = cvt.data();
        globals.functions = functions.data();
        globals.instructions = definitions.data();
        globals.instructionCodes = definitionCodes.data();
        globals.stackSize = 32;
        globals.storageCount = 8;
        globals.cvtCount = 5;
        globals.functionCount = 4;
        globals.instructionRoom = 2;
        globals.ppem = globals.pointSize = 12;
        globals.ppem16 = 12 << 16;
        // A shift by 1 stands for 64 / 2, that is 32 units of 26.6 to a font unit. The loop below
        // scales the outline by the same 32, so a point at 3 font units lies at 96, or 1.5 pixels.
        globals.scale = {FzenTtScale::shift, 1, 0, 64, 2};
        globals.uniform = true;
        globals.stretchX = globals.stretchY = 0x10000;
        globals.meter = &meter;
        meter.begin();
        makeZone(0, twilightPoints, twilightPoints);
        const int count = static_cast<int>(outline.size());
        makeZone(1, count + 4, count);
        // Fills all three forms of each outline point, current and scaled ones alike, as if no
        // program had run yet. The four phantom points keep the 0 that makeZone gave them.
        for (int i = 0; i < count; ++i) {
            zones[1].oox[i] = outline[i].x;
            zones[1].ooy[i] = outline[i].y;
            zones[1].x[i] = zones[1].ox[i] = outline[i].x * 32;
            zones[1].y[i] = zones[1].oy[i] = outline[i].y * 32;
        }
    }

    // Pointers are taken only after the vectors have their final size, since assigning may move
    // their buffers. With no outline points the end wraps to 65535, but the contour count is then
    // 0 and the start of contour 0 is 0 without a look at the ends.
    void makeZone(int number, int points, int outlinePoints) {
        Store& s = stores[number];
        for (Values& coordinates : s.coordinates)
            coordinates.assign(points, 0);
        s.onCurve.assign(points, 1);
        s.touch.assign(points, 0);
        s.end = static_cast<std::uint16_t>(outlinePoints - 1);
        Values* c = s.coordinates;
        zones[number] = {c[0].data(),       c[1].data(),    c[2].data(),
                         c[3].data(),       c[4].data(),    c[5].data(),
                         s.onCurve.data(),  s.touch.data(), &s.end,
                         outlinePoints > 0, points};
    }

    // Returns the interpreter's error code and resets nothing, neither before nor after. Stack
    // words, storage, control values and graphics state can thus be examined when it is done, and
    // points stay moved for the next run.
    int run(const Code& code, FzenTtProgram program = FzenTtProgram::glyph) {
        programs.emplace_back(code.begin(), code.end());
        const std::vector<std::uint8_t>& bytes = programs.back();
        return fzenTtExecute(zones, {bytes.data(), static_cast<std::uint32_t>(bytes.size())},
                             program, globals);
    }

    // Leaves out the four phantom points, so the result can be compared with an outline as it was
    // given.
    Points points() const {
        Points all;
        for (int i = 0; i < zones[1].pointCount - 4; ++i)
            all.push_back(zones[1].current(i));
        return all;
    }
};

// Opcodes used again and again.
enum {
    toY = 0x00,
    toX = 0x01,
    PUSHB = 0xB0,  // and the number of bytes less one
    PUSHW = 0xB8,
    WS = 0x42,
    ENDF = 0x2D,
};

Code operator+(Code a, const Code& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Pushes words, the last on top.
Code push(std::initializer_list<int> values) {
    // Each value becomes two bytes, high byte first, and is read back as a signed word: -2 turns
    // into 255, 254. The count has one byte, so a call can push at most 255 values, and a value
    // has to fit in 16 bits.
    Code code{0x41, static_cast<int>(values.size())};
    for (const int value : values) {
        code.push_back(value >> 8 & 255);
        code.push_back(value & 255);
    }
    return code;
}

}  // namespace

TEST_CASE("stack, arithmetic and questions") {
    constexpr std::int32_t most = 0x7FFFFFFF;
    struct Case {
        const char* name;
        Code code;
        Values left;  // the stack from its bottom
    };
    // Products and quotients are of 26.6 numbers: 96 times -128 is 1.5 times -2, so -192. Division
    // cuts toward 0: 28 * 64 / 1024 is 1.75 and gives 1, and -28 gives -1. ODD and EVEN round
    // first: 95 becomes 64, one pixel, and 96 becomes 128, two pixels. WCVTF scales its operand,
    // so 3 font units are read back as 96.
    const Case cases[] = {
        {"SWAP", push({1, 2}) + Code{0x23}, {2, 1}},
        {"CINDEX", push({7, 8, 9, 3}) + Code{0x25}, {7, 8, 9, 7}},
        {"MINDEX", push({7, 8, 9, 3}) + Code{0x26}, {8, 9, 7}},
        {"ROLL", push({1, 2, 3}) + Code{0x8A}, {2, 3, 1}},
        {"DEPTH", push({5, 5}) + Code{0x24}, {5, 5, 2}},
        {"DUP POP", push({4, 6}) + Code{0x21, 0x20}, {4, 4}},
        {"SUB", push({5, 7}) + Code{0x61}, {-2}},
        {"DIV", push({64, 128}) + Code{0x62}, {32}},
        {"DIV cuts", push({28, 1024}) + Code{0x62} + push({-28, 1024}) + Code{0x62}, {1, -1}},
        {"DIV by 0", push({1, 0}) + Code{0x62}, {most}},
        {"DIV 0 by 0", push({0, 0}) + Code{0x62}, {-most}},
        {"MUL", push({96, -128}) + Code{0x63}, {-192}},
        {"FLOOR CEILING", push({-1}) + Code{0x66} + push({65}) + Code{0x67}, {-64, 128}},
        {"LT GTEQ", push({1, 2}) + Code{0x50} + push({1, 2}) + Code{0x53}, {1, 0}},
        {"AND OR NOT", push({0, 4}) + Code{0x5A} + push({0, 4}) + Code{0x5B, 0x5C}, {0, 0}},
        {"MAX MIN", push({-3, 2}) + Code{0x8B} + push({-3, 2}) + Code{0x8C}, {2, -3}},
        {"ODD EVEN", push({95}) + Code{0x56} + push({96}) + Code{0x57}, {1, 1}},
        {"MPPEM MPS", {0x4B, 0x4C}, {12, 12}},
        {"GETINFO", push({7}) + Code{0x88}, {1}},
        {"RCVT", push({2}) + Code{0x45}, {200}},
        {"WS RS", push({3, 77}) + Code{WS} + push({3}) + Code{0x43}, {77}},
        {"WCVTF", push({1, 3}) + Code{0x70} + push({1}) + Code{0x45}, {96}},
        {"what is not there reads as 0", push({99}) + Code{0x43} + push({99}) + Code{0x45}, {0, 0}},
        {"PUSHB PUSHW NPUSHB", {PUSHB + 1, 1, 255, PUSHW, 255, 254, 0x40, 1, 9}, {1, 255, -2, 9}},
        {"GPV", push({0x2D41, 0x2D41}) + Code{0x0A, 0x0C}, {0x2D41, 0x2D41}},
    };
    for (const Case& c : cases) {
        CAPTURE(c.name);
        Machine machine;
        CHECK(machine.run(c.code + Code{0x24}) == 0);
        // The program ends with DEPTH, whose answer lies just above the expected values. It is
        // what shows that nothing else was left: the vector always has 32 words, and old ones stay
        // in it after they are popped.
        CHECK(machine.stack[c.left.size()] == static_cast<std::int32_t>(c.left.size()));
        CHECK(Values(machine.stack.begin(), machine.stack.begin() + c.left.size()) == c.left);
    }
}

TEST_CASE("control flow") {
    const auto result = [](const Code& code) {
        Machine machine;
        CHECK(machine.run(code) == 0);
        return machine.storage[0];
    };
    const auto store = [](int value) { return push({0, value}) + Code{WS}; };
    // The inner IF and an ELSE inside push data must not end the skipping.
    const Code inner = push({1}) + Code{0x58, PUSHB, 0x1B, 0x21, 0x59};
    for (const int condition : {0, 1})
        CHECK(result(push({condition}) + Code{0x58} + inner + store(5) + Code{0x1B} + inner +
                     store(6) + Code{0x59}) == (condition ? 5 : 6));
    // Jumps count from the jump instruction itself, so 4 passes it and the three bytes behind it.
    // Those are no instructions: landing on one would end the run with an error instead of
    // reaching the store.
    CHECK(result(push({4}) + Code{0x1C, 0x7B, 0x7B, 0x7B} + store(1)) == 1);
    // The condition is on top and the offset below it. With 0 the jump on true falls through to
    // the store, while the jump on false in the next check passes over the one bad byte.
    CHECK(result(push({2, 0}) + Code{0x78} + store(1)) == 1);
    CHECK(result(push({2, 0}) + Code{0x79, 0x7B} + store(1)) == 1);

    // A function that adds 1 to storage 0; its data holds an ENDF.
    Machine machine;
    // The first 0 stays on the stack as the index for WS while the second is used up by the read.
    // The last two instructions push the byte of ENDF as data and drop it, so a definition must
    // not end there.
    const Code addOne = Code{PUSHB, 0, PUSHB, 0, 0x43, PUSHB, 1, 0x60, WS, PUSHB, ENDF, 0x21};
    // Defines function 2 with one addition and opcode 0x90 with two. Nothing is called yet, so
    // storage 0 is still 0 after this run.
    CHECK(machine.run(push({2}) + Code{0x2C} + addOne + Code{ENDF} + push({0x90}) + Code{0x89} +
                          addOne + addOne + Code{ENDF},
                      FzenTtProgram::font) == 0);
    // One plain call and a loop of 5 make 6; the loop count of -1 must call nothing. The opcode
    // defined in the earlier run then adds 2, which gives the 8 below.
    CHECK(machine.run(push({2}) + Code{0x2B} + push({5, 2}) + Code{0x2A} + push({-1, 2}) +
                      Code{0x2A}) == 0);
    CHECK(machine.storage[0] == 6);
    CHECK(machine.run({0x90}) == 0);
    CHECK(machine.storage[0] == 8);
}

TEST_CASE("what ends a program") {
    const Code push40 = push({1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
                              1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1});
    // Each program is one way to fail. The empty function called 32767 times shows that calls use
    // up the allowed work even when the function does nothing, and the function that calls itself
    // shows that nesting has an end as well.
    const Code programs[] = {
        {ENDF},                                            // outside a definition
        {0x7B},                                            // no instruction
        {0x90},                                            // not defined
        push({3}) + Code{0x2B},                            // no such function
        {0x58, 0x59 - 1},                                  // IF without an end
        {0x40, 9, 1},                                      // push data missing
        push({-100}) + Code{0x1C},                         // jump out of the program
        push40,                                            // stack full
        push({5}) + Code{0x60},                            // one number to add
        push({-3}) + Code{0x1C},                           // for ever
        push({0}) + Code{0x2C, ENDF} + push({32767, 0}) +  // nearly for ever
            Code{0x20, 0x60, 0x2A} + Code{PUSHB, 0, 0x2B, PUSHB, 0, 0x2B},
        push({0}) + Code{0x2C, PUSHB, 0, 0x2B, ENDF, PUSHB, 0, 0x2B},  // calls itself
    };
    int number = 0;
    for (const Code& program : programs) {
        CAPTURE(number++);
        Machine machine;
        machine.meter.most = 80'000;
        // The word is stored before the faulty part begins, so the check after this one shows that
        // an error ends the run without taking back what was already done.
        CHECK(machine.run(push({7, 1}) + Code{WS} + program) == fzenTtErrorProgram);
        CHECK(machine.storage[7] == 1);
    }
}

TEST_CASE("rounding") {
    FzenTtGraphicsState state;
    // Changes only the rounding mode of the shared state. Period, phase and threshold stay 0, so
    // this helper suits the plain modes; the super modes are tested with the state that a program
    // has set.
    const auto rounded = [&state](FzenTtRound round, int value, int compensation = 0) {
        state.round = round;
        return fzenTtRoundValue(state, value, compensation);
    };
    struct Case {
        FzenTtRound round;
        int value, expected;
    };
    // Rounding works on the size of a distance and puts the sign back: -32 goes to -64 just as 32
    // would go to 64, and -63 rounded down is 0. The double grid has steps of 32, with the border
    // at 48 between 32 and 64.
    const Case cases[] = {
        {FzenTtRound::toGrid, 31, 0},        {FzenTtRound::toGrid, -32, -64},
        {FzenTtRound::toHalfGrid, 64, 96},   {FzenTtRound::toHalfGrid, -1, -32},
        {FzenTtRound::toDoubleGrid, 47, 32}, {FzenTtRound::toDoubleGrid, 48, 64},
        {FzenTtRound::down, -63, 0},         {FzenTtRound::up, -1, -64},
        {FzenTtRound::off, 17, 17},
    };
    for (const Case& c : cases)
        CHECK(rounded(c.round, c.value) == c.expected);
    // Compensation does not carry a distance over 0.
    CHECK(rounded(FzenTtRound::toHalfGrid, 10, -100) == 32);
    CHECK(rounded(FzenTtRound::toGrid, -10, -100) == 0);
    CHECK(fzenTtCompensate(-10, -100) == 0);

    // Super rounding with the grid's own numbers is rounding to the grid.
    Machine machine;
    // 0x48 selects a period of one pixel, phase 0 and a threshold of half the period, which is the
    // 32 checked next. The loop then compares 8193 values of both signs with plain rounding.
    CHECK(machine.run(push({0x48}) + Code{0x76}) == 0);
    CHECK(machine.globals.state.threshold == 32);
    int different = 0;
    for (int value = -4096; value <= 4096; ++value)
        different += fzenTtRoundValue(machine.globals.state, value, 0) !=
                     rounded(FzenTtRound::toGrid, value);
    CHECK(different == 0);

    // The period is half a diagonal, 45.25, kept as 45. With phase 23 and a threshold of half a
    // period, 70 comes to one whole period, and 45 + 23 is 68.
    CHECK(machine.run(push({0x68}) + Code{0x77}) == 0);
    CHECK(machine.globals.state.period == 45);
    // Half a diagonal, from a phase of 23: 23, 68, 113...
    CHECK(fzenTtRoundValue(machine.globals.state, 70, 0) == 68);
}

TEST_CASE("square roots and unit vectors") {
    // Arguments and results are 2.30, so 0x40000000 is 1 and its own root. The smallest argument,
    // 1, is 2 to the power -30; its root, 2 to the power -15, is 32768 in that form.
    CHECK(fzenTtSqrt(0) == 0);
    CHECK(fzenTtSqrt(1) == 32768);
    CHECK(fzenTtSqrt(0x40000000) == 0x40000000);
    CHECK(fzenTtSqrt(0x7FFFFFFF) == 1518500250);
    // A vector without length becomes the x axis, so there is always a direction. 300, 400 has
    // length 500 and gives 0.6 and 0.8 of 0x4000. The last check uses the one 32-bit number whose
    // negative does not fit in 32 bits.
    CHECK(fzenTtVectorNormalize({0, 0}) == FzenTtVector{0x4000, 0});
    CHECK(fzenTtVectorNormalize({-5, 0}) == FzenTtVector{-0x4000, 0});
    CHECK(fzenTtVectorNormalize({300, 400}) == FzenTtVector{9830, 13107});
    CHECK(fzenTtVectorNormalize({-0x7FFFFFFF - 1, 0}) == FzenTtVector{-0x4000, 0});
}

TEST_CASE("moving points") {
    // Font units; in pixels x = 0, 1.5, 4.5, 6; y = 0, 0, 3.5, 3.5.
    const Points outline{{0, 0}, {3, 0}, {9, 7}, {12, 7}};
    const Points before{{0, 0}, {96, 0}, {288, 224}, {384, 224}};
    struct Case {
        const char* name;
        Code code;
        int point;
        FzenTtVector after;
    };
    // Operands are popped from the end of a list. For IP, 64 and 3 move point 3 from 384 to 448,
    // then 0 and 3 become reference points, and point 1 goes to 96 * 448 / 384 = 112. In the
    // deltas the high digit is the size above 9, so 0x37 and 0x38 apply at 12 pixels an em and
    // 0x48 at 13. The low digits 7 and 8 are one step of 8 down and up, which takes 224 to 216 or
    // 232.
    const Case cases[] = {
        {"MDAP[r] y", Code{toY} + push({2}) + Code{0x2F}, 2, {288, 256}},
        {"MIAP[r] takes the near control value",
         Code{toX} + push({1, 1}) + Code{0x3F},
         1,
         {128, 0}},
        {"MIAP[r] not the far one", Code{toX} + push({1, 2}) + Code{0x3F}, 1, {128, 0}},
        {"MIAP[]", Code{toX} + push({1, 1}) + Code{0x3E}, 1, {100, 0}},
        {"MDRP[r]", Code{toX} + push({1, 0}) + Code{0x10, 0xC4}, 1, {128, 0}},
        {"MDRP[m] keeps a pixel", Code{toY} + push({1, 0}) + Code{0x10, 0xC8}, 1, {96, 64}},
        {"MIRP[r]", Code{toX} + push({1, 3, 0}) + Code{0x10, 0xE4}, 1, {64, 0}},
        {"MIRP[] flips the control value",
         Code{toX} + push({1, 4, 0}) + Code{0x10, 0xE0},
         1,
         {70, 0}},
        {"MSIRP", Code{toX} + push({1, 77, 0}) + Code{0x10, 0x3A}, 1, {77, 0}},
        {"ALIGNRP", Code{toX} + push({3, 1, 0, 2}) + Code{0x17, 0x10, 0x3C}, 3, {0, 224}},
        {"ALIGNPTS", Code{toY} + push({0, 2}) + Code{0x27}, 0, {0, 112}},
        {"IP",
         Code{toX} + push({1, 3, 0, 3, 64}) + Code{0x38} + Code{0x11, 0x12, 0x39},
         1,
         {112, 0}},
        {"SHP", Code{toX} + push({1, 0, 0, 32}) + Code{0x38, 0x12, 0x32}, 1, {128, 0}},
        {"SHC", Code{toX} + push({0, 0, 0, 32}) + Code{0x38, 0x12, 0x34}, 3, {416, 224}},
        {"SHZ", Code{toX} + push({1, 0, 0, 32}) + Code{0x38, 0x12, 0x36}, 3, {416, 224}},
        {"SCFS", Code{toY} + push({2, 10}) + Code{0x48}, 2, {288, 10}},
        {"ISECT", push({0, 0, 3, 1, 2}) + Code{0x0F}, 0, {192, 112}},
        {"DELTAP1 -1/8 pixel", Code{toY} + push({0x37, 2, 1}) + Code{0x5D}, 2, {288, 216}},
        {"DELTAP1 +1/8 pixel", Code{toY} + push({0x38, 2, 1}) + Code{0x5D}, 2, {288, 232}},
        {"DELTAP1 another size", Code{toY} + push({0x48, 2, 1}) + Code{0x5D}, 2, {288, 224}},
        {"DELTAC1",
         Code{toX} + push({0x38, 1, 1}) + Code{0x73} + push({1, 1}) + Code{0x3E},
         1,
         {108, 0}},
        {"freedom square to the projection",
         Code{toY, 0x05} + push({2}) + Code{0x2F},
         2,
         {320, 224}},
        {"along a diagonal",
         push({0, 64}) + Code{0x21} + push({2, 1}) + Code{0x08} + push({1, 64}) + Code{0x38},
         1,
         {138, 49}},
        {"a point that is not there", Code{toX} + push({200, 0}) + Code{0x10, 0xC4}, 1, {96, 0}},
    };
    for (const Case& c : cases) {
        CAPTURE(c.name);
        Machine machine(outline);
        // Makes sure that the scaled outline is the expected one before the program runs;
        // otherwise a wrong start would look like a wrong instruction.
        REQUIRE(machine.points() == before);
        CHECK(machine.run(c.code) == 0);
        CHECK(machine.points()[c.point].x == c.after.x);
        CHECK(machine.points()[c.point].y == c.after.y);
    }
}

TEST_CASE("untouched points follow the touched ones") {
    const Points outline{{0, 0}, {4, 0}, {10, 0}, {20, 0}, {30, 0}};
    // Runs the moves along x and then interpolates the untouched points along x in the same
    // program, since the answer depends on which points the moves have touched.
    const auto x = [&outline](const Code& moves) {
        Machine machine(outline);
        CHECK(machine.run(Code{toX} + moves + Code{0x31}) == 0);
        Values all;
        for (const FzenTtVector point : machine.points())
            all.push_back(point.x);
        return all;
    };
    // One touched point takes all along.
    CHECK(x(push({2, 10}) + Code{0x38}) == Values{10, 138, 330, 650, 970});
    // Between two they spread, beyond them they keep their distance.
    CHECK(x(push({1, 64, 3, -64}) + Code{0x38, 0x38}) == Values{64, 192, 336, 576, 896});
    CHECK(x({}) == Values{0, 128, 320, 640, 960});
}

TEST_CASE("twilight points") {
    Machine machine({{0, 0}, {10, 0}});
    // A twilight point at control value 2, another 96 beyond it, a glyph point aligned with that.
    CHECK(machine.run(Code{toX} + push({0}) + Code{0x16} + push({1, 2}) + Code{0x3E} +
                      push({2, 96}) + Code{0x3A} + push({1}) + Code{0x14} + push({2}) + Code{0x10} +
                      push({1}) + Code{0x3C}) == 0);
    CHECK(machine.zones[0].current(1).x == 200);
    // The scaled position is set too, not just the current one: twilight points have no outline to
    // take it from, and later distances are measured from it.
    CHECK(machine.zones[0].scaled(2).x == 296);
    CHECK(machine.points()[1].x == 296);
}

TEST_CASE("sizes that differ on the two axes") {
    Machine machine;
    machine.globals.uniform = false;
    machine.globals.stretchX = 0x8000;
    machine.globals.rotated = true;
    // Along x everything is halved: control value 200 reads as 100 and 12 pixels an em as 6. A
    // value written along x must read back there as the same 50, so writing has to undo the
    // stretch that reading applies. The final 0x101 is version 1 with the bit for rotation.
    CHECK(machine.run(Code{toX} + push({2}) + Code{0x45, 0x4B, toY} + push({2}) +
                      Code{0x45, 0x4B, toX} + push({1, 50}) + Code{0x44} + push({1}) + Code{0x45} +
                      push({3}) + Code{0x88}) == 0);
    CHECK(Values(machine.stack.begin(), machine.stack.begin() + 6) ==
          Values{100, 6, 200, 12, 50, 0x101});

    // A pixel an em, or less, is not hinted; the font program runs at any size.
    machine.globals.stretchX = 0x10000 / 12;
    CHECK(machine.run({0x7B}) == 0);
    machine.globals.uniform = true;
    machine.globals.ppem = 1;
    CHECK(machine.run({0x7B}) == 0);
    CHECK(machine.run({0x7B}, FzenTtProgram::font) == fzenTtErrorProgram);
}

TEST_CASE("instruction control belongs to the control-value program") {
    Machine machine;
    CHECK(machine.run(push({1, 1}) + Code{0x8E}) == 0);
    CHECK(machine.globals.instructionControl == 0);
    // The later pair is popped first: selector 2 with value 2 sets bit 1, then selector 1 with
    // value 1 sets bit 0, together 3. The same instruction in a glyph program has left the control
    // at 0.
    CHECK(machine.run(push({1, 1, 2, 2}) + Code{0x8E, 0x8E}, FzenTtProgram::controlValues) == 0);
    CHECK(machine.globals.instructionControl == 3);
}

// ----- The instructions of stroke fonts
// -----------------------------------------------------------

namespace {

// A machine in the private mode, with points in 26.6.
struct StrokeMachine : Machine {
    std::vector<std::uint16_t> ends;

    // The base constructor has scaled the outline as font units, so the current and scaled forms
    // are written again, as given. The zone must point at the member that now owns the contour
    // ends, not at the moved-from parameter. The pen is given in whole pixels and stored in 26.6.
    StrokeMachine(const Points& outline, std::vector<std::uint16_t> contourEnds, int pen)
        : Machine(outline), ends(std::move(contourEnds)) {
        FzenTtZone& zone = zones[1];
        for (std::size_t i = 0; i < outline.size(); ++i) {
            zone.x[i] = zone.ox[i] = outline[i].x;
            zone.y[i] = zone.oy[i] = outline[i].y;
        }
        zone.contourEnds = ends.data();
        zone.contourCount = static_cast<std::int32_t>(ends.size());
        globals.isStrokeFont = true;
        globals.penFraction = 3277;
        globals.penPpem = 12;
        storage[fzenTtSlotPenX] = storage[fzenTtSlotPenY] = 64 * pen;
        storage[fzenTtSlotMode] = fzenTtSlotOn;
    }

    // Assigning may move the vector's buffer and change its length, so the pointer and the count
    // in the globals have to be renewed with it.
    void setControlValues(const Values& values) {
        cvt = values;
        globals.cvt = cvt.data();
        globals.cvtCount = static_cast<std::uint32_t>(cvt.size());
    }
};

constexpr int AA = 0x7F;

// Pushes the bits, and what a compressed list of exceptions begins with.
Code deltaStream(std::string bits, int start, int shortCut = 0) {
    std::erase(bits, ' ');
    // Fills the last word with 0 bits. The stream of the first compressed case has 14 bits and
    // gets two more, which makes one word.
    bits.resize((bits.size() + 15) / 16 * 16, '0');
    Values words{253, 8, -8, start, shortCut};
    for (std::size_t i = 0; i < bits.size(); i += 16)
        words.push_back(std::stoi(bits.substr(i, 16), nullptr, 2));
    Code code{0x41, static_cast<int>(words.size())};
    // Words are pushed from last to first, so 253 ends on top and the bits lie below the header in
    // reading order.
    for (auto word = words.rbegin(); word != words.rend(); ++word)
        code.insert(code.end(), {*word >> 8 & 0xFF, *word & 0xFF});
    code.push_back(AA);
    return code;
}

}  // namespace

TEST_CASE("strokes are fitted to pixel centres or edges, by the pen") {
    // A stem, then a slanted stroke through a point half way.
    const Points outline{{100, 10}, {100, 300}, {200, 155}, {300, 10}};
    // The optional change is applied after the machine is ready and before the run. It lets the
    // checks below switch off one condition at a time and expect the outline back unchanged.
    const auto fitted = [&outline](int pen, void (*change)(StrokeMachine&) = nullptr) {
        StrokeMachine m(outline, {3}, pen);
        if (change)
            change(m);
        CHECK(m.run({PUSHB, 0, AA}) == 0);
        return m.points();
    };
    // With a pen of 3 pixels 100 goes to 96, the centre of a pixel, and with a pen of 2 to 128, an
    // edge. The third point is half way between its neighbours and stays so: (96 + 288) / 2 is
    // 192, and (128 + 320) / 2 is 224.
    CHECK(fitted(3) == Points{{96, 32}, {96, 288}, {192, 160}, {288, 32}});
    CHECK(fitted(2) == Points{{128, 0}, {128, 320}, {224, 160}, {320, 0}});
    CHECK(fitted(2, [](StrokeMachine& m) { m.globals.isStrokeFont = false; }) == outline);
    CHECK(fitted(2, [](StrokeMachine& m) { m.storage[fzenTtSlotMode] = 0; }) == outline);
    CHECK(fitted(2, [](StrokeMachine& m) { m.storage[fzenTtSlotDisabled] = 2; }) == outline);
    CHECK(fitted(2, [](StrokeMachine& m) { m.zones[1].touch[0] = fzenTtFilled; }) == outline);

    // More level segments than there is room for keys: the rest follows the last key.
    Points steps;
    for (int i = 0; i < 80; ++i)
        steps.push_back({i / 2 * 100 + 10, 0});
    StrokeMachine many(steps, {79}, 2);
    CHECK(many.run({PUSHB, 0, AA}) == 0);
    // Point 62 goes from 3110 to 3136, which is 49 whole pixels. Point 70 moves by the same 26,
    // from 3510 to 3536, and so lands on no pixel edge: it was shifted, not fitted.
    CHECK(many.points()[62].x == 3136);
    CHECK(many.points()[70].x == 3536);
}

TEST_CASE("strokes are fitted to the font's zones and spacing") {
    // From the base line's overshoot up to that of capitals, and a tick near the height of small
    // letters.
    const Points outline{{70, -70}, {70, 712}, {250, 600}, {270, 600}};
    const Values values{712, 640, 610, 620, 0, -70, 40, 60, 0, 0, 0, 0};
    StrokeMachine plain(outline, {1, 3}, 2);
    plain.setControlValues(values);
    CHECK(plain.run({PUSHB, 3, AA}) == 0);
    // The tick stays a pixel below the capitals, and is too short to be more than a dot.
    CHECK(plain.points() == Points{{64, -64}, {64, 704}, {256, 576}, {256, 576}});

    StrokeMachine spaced(outline, {1, 3}, 2);
    spaced.setControlValues(values);
    // Index 5 is the second phantom point behind the four of the outline. Both forms are set so
    // that it does not count as moved before the run.
    spaced.zones[1].x[5] = spaced.zones[1].ox[5] = 400;
    spaced.globals.penFraction = 3277 + 11000;  // two pixels more, of which the advance gets one
    // The value that 0x28 leaves is stored before the points are fitted, so storage 0 keeps 400
    // although the phantom point ends at 448.
    CHECK(spaced.run({PUSHB, 0, 0x28, WS, PUSHB, 1, AA}) == 0);
    CHECK(spaced.storage[0] == 400);
    CHECK(spaced.points() == Points{{64, -64}, {64, 704}, {256, 576}, {256, 576}});
    CHECK(spaced.zones[1].x[5] == 192 + 192 - 64 + 64 + 64);

    // Too few control values, and no points.
    for (const int selector : {0, 1, 3}) {
        // The default machine has only five control values. Neither that nor an empty outline may
        // end the program with an error, whichever selector is pushed.
        CHECK(StrokeMachine(outline, {1, 3}, 1).run({PUSHB, selector, AA}) == 0);
        CHECK(StrokeMachine({}, {}, 1).run({PUSHB, selector, AA}) == 0);
    }
}

TEST_CASE("exceptions for contours, runs, edges and compressed ones") {
    const Points outline{{0, 0}, {0, 64}, {64, 64}, {0, 128}, {128, 0}, {0, 256}};
    // At 12 pixels an em 0x3F is a pixel; 0x20 is for another size.
    const struct {
        const char* name;
        Code code;
        Values moved;
    } cases[] = {
        {"contour", {PUSHB + 4, 0x20, 0x3F, 2, 5, 1, 0xA7}, {0, 0, 0, 0, 64, 64}},
        {"contour of another range", {PUSHB + 3, 0x3F, 1, 5, 1, 0xA8}, {0, 0, 0, 0, 0, 0}},
        {"contour, out of order", {PUSHB + 4, 0x40, 0x3F, 2, 5, 1, 0xA7}, {0, 0, 0, 0, 0, 0}},
        {"contour, count too high", {PUSHB + 3, 0x3F, 99, 5, 1, 0xA7}, {0, 0, 0, 0, 64, 64}},
        {"run", {PUSHB + 2, 0x3F, 1, 1, 0xAA}, {64, 64, 0, 0, 0, 0}},
        {"edge", {PUSHB + 2, 0x3F, 1, 1, 0xAD}, {64, 64, 0, 64, 0, 64}},
        {"edge off the curve", {PUSHB + 3, 0x3F, 1, 1, 1, 0x80, 0xAD}, {0, 0, 0, 0, 0, 0}},
        {"two points", deltaStream("01 10  01 111  00100", 12), {8, 0, 0, 8, 0, 0}},
        {"a run, with the next amount",
         deltaStream("111  10 001 010  01 10  00100", 12),
         {0, 0, -8, -8, 0, -8}},
        {"five sizes on",
         deltaStream("01 10  00101 00 110  01 001  110  01 10", 7),
         {0, 0, 0, 0, 8, 0}},
        {"short cut",
         deltaStream("0010000000000000 000 01 111  00100", 3 << 9 | 5, 12 << 10 | 1),
         {0, 8, 0, 0, 0, 0}},
        {"beyond points and stack", deltaStream("0011 01 10", 12), {0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        INFO(std::string(c.name));
        StrokeMachine m(outline, {3, 5}, 1);
        Code code = c.code;
        // DEPTH comes first, so it counts only what the exceptions left behind; the swap puts the
        // index below the depth, as WS wants it. The depth must be 0, even where a list is cut
        // short or names points beyond the outline.
        code.insert(code.end(), {0x24, PUSHB, 7, 0x23, WS});  // the depth of the stack
        CHECK(m.run(code) == 0);
        CHECK(m.storage[7] == 0);
        Values moved;
        for (std::size_t i = 0; i < outline.size(); ++i)
            moved.push_back(m.points()[i].x - outline[i].x);
        CHECK(moved == c.moved);
    }
    // In a font without strokes the same opcode is undefined and ends the program.
    CHECK(Machine(outline).run({0xA7}) == fzenTtErrorProgram);
}

TEST_CASE("only stroke fonts have the private stretch") {
    for (const bool isStrokeFont : {false, true}) {
        StrokeMachine m({}, {}, 1);
        m.globals.isStrokeFont = isStrokeFont;
        m.globals.uniform = false;
        m.globals.stretchX = m.globals.relScaleX = 0x10000;
        m.globals.stretchY = m.globals.relScaleY = 0x4000;
        // Control value 2, 200, along the diagonal.
        CHECK(m.run({PUSHW + 1, 0x2D, 0x41, 0x2D, 0x41, 0x0A, PUSHB + 1, 7, 2, 0x45, WS}) == 0);
        // Both components of the vector are 0.707, with stretches 1 and 0.25. 125 is 200 times
        // 0.625, the stretches weighted by the squares of the components. 146 is 200 times 0.729,
        // the length of the vector after its components are stretched.
        CHECK(m.storage[7] == (isStrokeFont ? 146 : 125));
    }
}
