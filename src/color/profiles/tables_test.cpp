/*
 * Builds lookup-table and curve tags byte by byte, has them turned into stages, and runs colours
 * through these. Table tags take the way through a fresh profile, as CmmLutStagesAdd reads them
 * from there; curves are read directly from a stream. The expected numbers can be worked out by
 * hand on the scale from 0 to 255. Several cases also count the stages, because elements that
 * change nothing must leave none, and the last test checks that a refused tag adds nothing to the
 * list.
 */
#include "color/profiles/tables.h"

#include "color/profiles/test_profiles.h"

constexpr uint32_t kRgb = CmmSignature("RGB "), kLab = CmmSignature("Lab "),
                   kCmyk = CmmSignature("CMYK"), kXyz = CmmSignature("XYZ "),
                   kTag = CmmSignature("A2B0");
// 1.0 as a fixed-point number with 16 fractional bits.
constexpr uint32_t kOne = 0x10000;

static CmmStatus addTable(CmmObjectList& list, const std::vector<uint8_t>& data, uint32_t from,
                          uint32_t to) {
    CmmProfile profile = CmmProfileCreate();
    REQUIRE(CmmProfileTagSet(profile, kTag, data) == CMM_OK);
    return CmmLutStagesAdd(list, profile, profile.tags[0], from, to);
}

static std::vector<float> run(const CmmStage& stage, std::vector<float> in) {
    std::vector<float> out(stage.outputs());
    stage.eval(0, in, out);
    return out;
}

// The 12 bytes that the table types have in common in size. In 'mAB ' and 'mBA ' the last two are
// padding, so `grid` means nothing there.
static Bytes head(const char (&type)[5], int inputs, int outputs, int grid) {
    return Bytes().u32({CmmSignature(type), 0}).u8({inputs, outputs, grid, 0});
}

// Adds the identity matrix, 36 bytes, which the reader is expected to drop or, with other than
// three inputs, to pass over.
static Bytes matrixHead(const char (&type)[5], int inputs, int outputs, int grid) {
    return head(type, inputs, outputs, grid).u32({kOne, 0, 0, 0, kOne, 0, 0, 0, kOne});
}

TEST_CASE("curve elements become their function or its inverse") {
    struct Case {
        std::vector<uint8_t> data;
        float in, out;  // from 0 to 1
    };
    const uint32_t curv = CmmSignature("curv"), para = CmmSignature("para");
    const auto fixed = [](double value) { return uint32_t(int32_t(std::lround(value * 65536))); };
    // The table of three entries is read halfway between 0 and 0x4000, which gives 0.125 for 0.25.
    // In the last case 3 << 16 puts the function type into the upper half of the word, and the
    // five parameters are those of the sRGB curve.
    const Case cases[] = {
        {Bytes().u32({curv, 0, 0}).data, 0.3f, 0.3f},
        {Bytes().u32({curv, 0, 1}).u16({0x0233}).data, 0.5f, std::pow(0.5f, 2.19921875f)},
        {Bytes().u32({curv, 0, 3}).u16({0, 0x4000, 0xFFFF}).data, 0.25f, 0.125f},
        {Bytes().u32({para, 0, 0, fixed(3)}).data, 0.5f, 0.125f},
        {Bytes()
             .u32({para, 0, 3 << 16, fixed(2.4), fixed(1 / 1.055), fixed(0.055 / 1.055),
                   fixed(1 / 12.92), fixed(0.04045)})
             .data,
         0.5f, 0.21404f},
    };
    for (const Case& c : cases) {
        CAPTURE(c.out);
        for (const auto direction : {CmmDirection::ToPcs, CmmDirection::FromPcs}) {
            CmmMemStream stream{std::span<const uint8_t>(c.data)};
            CmmStagePtr stage;
            REQUIRE(CmmCurveRead(stage, stream, direction) == CMM_OK);
            const bool forward = direction == CmmDirection::ToPcs;
            // The inverse is tested with the same pair, the other way round.
            const float result = run(*stage, {255 * (forward ? c.in : c.out)})[0];
            CHECK(result / 255 == doctest::Approx(forward ? c.out : c.in).epsilon(0.001));
        }
    }
    const std::vector<uint8_t> bad[] = {Bytes().u32({kTag, 0, 0}).data,
                                        Bytes().u32({para, 0, 5 << 16, 1}).data,
                                        Bytes().u32({curv, 0, 0x80000001}).u16({1}).data};
    // An unknown element type, a function type beyond the last one, and a count far larger than
    // the data.
    const CmmStatus expected[] = {CMM_BAD_CURVE, CMM_BAD_CURVE, CMM_READ_FAILED};
    for (size_t i = 0; i < std::size(bad); i++) {
        CmmMemStream stream{std::span<const uint8_t>(bad[i])};
        CmmStagePtr stage;
        CHECK(CmmCurveRead(stage, stream, CmmDirection::ToPcs) == expected[i]);
    }
}

TEST_CASE("16-bit tables") {
    // Inputs inverted by their tables, a grid of two points that keeps them, outputs halved.
    Bytes table = matrixHead("mft2", 3, 3, 2).u16({2, 2});
    for (int c = 0; c < 3; c++)
        table.u16({0xFFFF, 0});
    // The first input varies slowest: it is the bit of value 4 in the node's number.
    for (int node = 0; node < 8; node++)
        table.u16({node & 4 ? 0xFFFF : 0, node & 2 ? 0xFFFF : 0, node & 1 ? 0xFFFF : 0});
    for (int c = 0; c < 3; c++)
        table.u16({0, 0x8000});
    CmmObjectList plain;
    REQUIRE(addTable(plain, table.data, kRgb, kXyz) == CMM_OK);
    // Input tables, grid and output tables; the identity matrix has left no stage.
    CHECK(plain.elements().size() == 3);
    // Inverted this is {0, 200, 255}, and the output tables halve it.
    CHECK(largestGap(run(plain, {255, 55, 0}), {0, 100, 127.5}) < 0.01);

    // The same with Lab on one side or both: full scale there is 0xFF00.
    const float full = 255 * 65280.0f / 65535;
    CmmObjectList toLab, fromLab;
    REQUIRE(addTable(toLab, table.data, kRgb, kLab) == CMM_OK);
    // The halves come out of the tables as 0x8000, and 0x8000 / 0xFF00 of 255 is exactly 128, the
    // neutral value of a and b.
    CHECK(largestGap(run(toLab, {255, 0, 0}), {0, 128, 128}) < 0.01);
    REQUIRE(addTable(fromLab, table.data, kLab, kXyz) == CMM_OK);
    // On the way in, 255 shrinks to about 254.01, so inverting it leaves 0.99 and halving 0.5,
    // where plain numbers would give 0.
    CHECK(largestGap(run(fromLab, {255, 0, 0}), {(255 - full) / 2, 127.5, 127.5}) < 0.01);

    // Without a grid the inputs go round.
    CmmObjectList cycle;
    const std::vector<uint8_t> none = matrixHead("mft2", 3, 4, 0).u16({0, 0}).data;
    REQUIRE(addTable(cycle, none, kRgb, kCmyk) == CMM_OK);
    CHECK(run(cycle, {1, 2, 3}) == std::vector<float>{1, 2, 3, 1});
}

TEST_CASE("8-bit tables leave out what changes nothing") {
    // The input table and the three output tables are straight ramps, so only the grid between
    // them remains.
    Bytes table = matrixHead("mft1", 1, 3, 2);
    for (int i = 0; i < 256; i++)
        table.u8({i});
    table.u8({255, 0, 10, 0, 255, 20});
    for (int i = 0; i < 768; i++)
        table.u8({i});
    CmmObjectList list;
    REQUIRE(addTable(list, table.data, CmmSignature("GRAY"), kLab) == CMM_OK);
    CHECK(list.elements().size() == 1);
    // 51 is a fifth of the way from the first node to the second: 255 - 51 = 204, then 51, then 10
    // + 10 / 5 = 12.
    CHECK(largestGap(run(list, {51}), {204, 51, 12}) < 0.01);
}

// An 'mAB ' or 'mBA ' tag with a matrix that swaps two channels and adds a tenth to the third, and
// curves around it.
static std::vector<uint8_t> swapTag(const char (&type)[5]) {
    // Header and offsets take 32 bytes, where the B curves start; three empty curves of 12 bytes
    // each put the matrix at 68.
    Bytes tag = head(type, 3, 3, 0).u32({32, 68, 0, 0, 0});
    for (int c = 0; c < 3; c++)
        tag.u32({CmmSignature("curv"), 0, 0});
    return tag.u32({0, kOne, 0, kOne, 0, 0, 0, 0, kOne, 0, 0, kOne / 10}).data;
}

TEST_CASE("tables by offsets run their elements in the direction's order") {
    for (const auto& data : {swapTag("mAB "), swapTag("mBA ")}) {
        CmmObjectList list;
        REQUIRE(addTable(list, data, kRgb, kLab) == CMM_OK);
        CHECK(list.elements().size() == 1);
        CHECK(largestGap(run(list, {10, 20, 30}), {20, 10, 55.5}) < 0.01);
    }
    // A gamma in front of the swap (B of 'mBA ') or behind it (B of 'mAB ').
    for (const bool toPcs : {true, false}) {
        std::vector<uint8_t> data = toPcs ? swapTag("mAB ") : swapTag("mBA ");
        const std::vector<uint8_t> gamma = Bytes().u32({CmmSignature("para"), 0, 0, 2 * kOne}).data;
        for (int c = 0; c < 3; c++)
            data.insert(data.end(), gamma.begin(), gamma.end());
        // The low byte of the first offset. It moves B from the empty curves to the gammas just
        // appended, which start at 68 + 48 = 116.
        data[15] = 116;
        CmmObjectList list;
        REQUIRE(addTable(list, data, kRgb, kLab) == CMM_OK);
        // Only the third channel tells the order apart: (0.5 + 0.1) squared is 0.36, while 0.5
        // squared plus 0.1 is 0.35.
        const float third = toPcs ? 0.36f : 0.35f;
        CHECK(largestGap(run(list, {127.5, 255, 127.5}), {255, 63.75, third * 255}) < 0.01);
    }
}

TEST_CASE("a grid by offset holds bytes, 16-bit numbers or floats") {
    const auto grid = [](int precision) {
        // The grid starts at 32 with 16 bytes of points, of which just the first is valid for one
        // input; the precision therefore lies at 48 and the samples at 52.
        Bytes tag = head("mAB ", 1, 3, 0).u32({0, 0, 0, 32, 0}).u8({2});
        tag.data.resize(48, 7);  // the points of inputs that are not there
        return tag.u8({precision, 0, 0, 0});
    };
    // The same two nodes, {0, 255, 51} and {255, 0, 51}, in three notations. 0x437F0000 is the
    // float 255 and 0x424C0000 is 51: floats are not scaled.
    const std::vector<uint8_t> tags[] = {
        grid(1).u8({0, 255, 51, 255, 0, 51}).data,
        grid(2).u16({0, 0xFFFF, 0x3333, 0xFFFF, 0, 0x3333}).data,
        grid(3).u32({0, 0x437F0000, 0x424C0000, 0x437F0000, 0, 0x424C0000}).data,
    };
    for (const std::vector<uint8_t>& tag : tags) {
        CmmObjectList list;
        REQUIRE(addTable(list, tag, CmmSignature("GRAY"), kLab) == CMM_OK);
        CHECK(largestGap(run(list, {51}), {51, 204, 51}) < 0.01);
    }
}

TEST_CASE("tables that contradict themselves or the profile are refused") {
    struct Case {
        std::vector<uint8_t> data;
        uint32_t from, to;
        CmmStatus status;
    };
    // The data ends right behind the precision, so a grid of 255 points a side has no samples at
    // all.
    Bytes grid = head("mAB ", 3, 3, 0).u32({0, 0, 0, 32, 0}).u8({255, 255, 255});
    grid.data.resize(52);
    // Nothing in this tag could turn four channels into three.
    Bytes dropped = head("mAB ", 4, 3, 0).u32({0, 0, 0, 0, 0});
    Bytes beyond = head("mAB ", 3, 3, 0).u32({0xFFFFFFF0, 0, 0, 0, 0});
    Bytes matrix = head("mAB ", 3, 4, 0).u32({0, 32, 0, 0, 0});
    // Long enough for the matrix to be read, so that the refusal comes from the three channels
    // that do not become four.
    matrix.data.resize(200);
    const Case cases[] = {
        {Bytes().u32({CmmSignature("curv"), 0, 0}).data, kRgb, kLab, CMM_BAD_TABLE},
        {matrixHead("mft2", 4, 3, 9).u16({2, 2}).data, kRgb, kLab, CMM_INVALID},
        {matrixHead("mft2", 3, 15, 9).u16({2, 2}).data, kRgb, kLab, CMM_INVALID},
        {matrixHead("mft2", 3, 3, 255).u16({0, 0}).data, kRgb, kLab, CMM_READ_FAILED},
        {matrixHead("mft2", 3, 3, 2).u16({0xFFFF, 2}).data, kRgb, kLab, CMM_READ_FAILED},
        {matrixHead("mft1", 15, 15, 255).data, CmmSignature("FCLR"), CmmSignature("FCLR"),
         CMM_READ_FAILED},
        {grid.data, kRgb, kLab, CMM_READ_FAILED},
        {dropped.data, kCmyk, kLab, CMM_INVALID},
        {beyond.data, kRgb, kLab, CMM_READ_FAILED},
        {matrix.data, kRgb, kCmyk, CMM_INVALID},
        {{'m', 'f'}, kRgb, kLab, CMM_READ_FAILED},
    };
    for (const Case& c : cases) {
        CmmObjectList list;
        CAPTURE(&c - cases);
        CHECK(addTable(list, c.data, c.from, c.to) == c.status);
        // Stages read before the failure must not have reached the list either.
        CHECK(list.empty());
    }
}
