/*
 * Runs small colours through stages and compares the results with numbers worked out by hand. The
 * helper `eval` wraps a single evaluation, `scale` builds a stage whose output is easy to predict,
 * and `curve` does both for one channel of a curve. The cases cover lists, evaluation in place,
 * tables, matrices, and sampled and parametric curves with their inverses. Channel values run from
 * 0 to 255, so expected values given from 0 to 1 are multiplied by 255 first.
 */
#include "color/core/stage.h"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>

using Values = std::vector<float>;

// The outputs start at -1, so a value that a stage leaves unwritten shows up instead of passing
// for a zero.
static Values eval(const CmmStage& stage, const Values& in, size_t outputs) {
    Values out(outputs, -1.0f);
    stage.eval(0, in, out);
    return out;
}

static CmmStagePtr scale(uint32_t inputs, uint32_t outputs, float factor) {
    // Output i is the sum of the inputs times factor, plus i.
    struct Parameters {
        uint32_t inputs, outputs;
        float factor;
    } parameters{inputs, outputs, factor};
    // The lambda captures nothing, which lets it become a plain function pointer, so its numbers
    // have to come through `p`. The block is a local variable and is gone when the stage runs; the
    // stage depends on its own copy.
    return CmmParamStageCreate(
        [](const float* in, float* out, const void* p) {
            const Parameters& parameters = *static_cast<const Parameters*>(p);
            for (uint32_t o = 0; o < parameters.outputs; o++) {
                out[o] = float(o);
                for (uint32_t i = 0; i < parameters.inputs; i++)
                    out[o] += in[i] * parameters.factor;
            }
        },
        inputs, outputs, &parameters, sizeof parameters);
}

TEST_CASE("serial lists carry what their elements do not take") {
    CmmObjectList list;
    // An empty list hands its values through, and the output without an input becomes 0.
    CHECK(eval(list, {1, 2, 3}, 4) == Values{1, 2, 3, 0});
    list.append(scale(3, 3, 1));
    // The stage takes three values, 1 + 2 + 3 = 6, and gives 6, 7, 8; the 9 behind them is
    // carried.
    CHECK(eval(list, {1, 2, 3, 9}, 4) == Values{6, 7, 8, 9});

    CmmObjectList chain;
    chain.append(scale(3, 4, 1));
    chain.append(scale(4, 1, 1));
    CHECK(chain.inputs() == 3);
    CHECK(chain.outputs() == 1);
    // The first stage turns 1, 0, 0 into 1, 2, 3, 4 and the second adds these up to 10. The 7 was
    // taken by neither and ends up behind that one result.
    CHECK(eval(chain, {1, 0, 0, 7}, 3) == Values{10, 7, 0});

    // A colour carried along for a stage at the end.
    CmmObjectList carrying;
    carrying.append(CmmDataBufferCreate(2, 4));
    carrying.append(scale(2, 1, 1));
    carrying.append(scale(3, 1, 1));
    // The colour becomes 10, 20, 10, 20. The second stage sums the first two to 30 and carries 10,
    // 20, which the third adds to make 60.
    CHECK(eval(carrying, {10, 20}, 1) == Values{60});

    // Many more values than the usual few.
    Values wide(150);
    wide[149] = 5;
    // The first stage takes three values and gives four, the second takes four and gives one, so a
    // carried value moves from index 149 to 150 and then to 147.
    CHECK(eval(chain, wide, 148)[147] == 5);
}

TEST_CASE("parallel lists hand out their inputs in turn") {
    CmmObjectList list(true);
    list.append(scale(2, 1, 1));
    list.append(scale(1, 2, 10));
    CHECK(list.inputs() == 3);
    CHECK(list.outputs() == 3);
    // The first stage takes 1 and 2 and gives 3; the second takes 3 and gives 30 and 31. The
    // fourth output belongs to no stage and is 0.
    CHECK(eval(list, {1, 2, 3}, 4) == Values{3, 30, 31, 0});
    // Position 0 puts the new stage in front, so it takes the first input and the others move on
    // by one: 1 * 2, then 2 + 3, then 4 * 10 and 4 * 10 + 1.
    list.append({{scale(1, 1, 2)}}, 0);
    CHECK(eval(list, {1, 2, 3, 4}, 4) == Values{2, 5, 40, 41});
}

TEST_CASE("every kind of stage gives the same colour in place") {
    const uint32_t grid[] = {3, 4, 5};
    CmmClutPtr clut;
    REQUIRE(CmmClutCreate(clut, 3, 4, grid) == CMM_OK);
    for (size_t i = 0; i < clut->samples().size(); i++)
        clut->samples()[i] = float(i * 97 % 256);
    // The squares rise from 0 to about 245, so the sampled curves have an inverse.
    Values ramp(3 * 16);
    for (size_t i = 0; i < ramp.size(); i++)
        ramp[i] = float(i * i) / 9;
    const float gamma[] = {2.2f, 1.8f, 3, 0.9f, 0.8f, 0.7f, 0.1f, 0.2f, 0.3f};
    std::vector<CmmStagePtr> stages{
        clut, scale(3, 5, 0.5f), CmmDataBufferCreate(3, 7),
        std::make_shared<CmmMatrixStage>(3, 3, Values{.1f, .5f, .2f, .3f, .1f, 1, .7f, .4f, .3f})};
    for (const CmmCurveKind kind : {CmmCurveKind::Sampled, CmmCurveKind::SampledInverse})
        REQUIRE(CmmChannelStageCreate(stages.emplace_back(), kind, 3, ramp) == CMM_OK);
    for (const CmmCurveKind kind : {CmmCurveKind::Parametric, CmmCurveKind::ParametricInverse})
        REQUIRE(CmmChannelStageCreate(stages.emplace_back(), kind, 3, gamma) == CMM_OK);
    auto serial = std::make_shared<CmmObjectList>(),
         parallel = std::make_shared<CmmObjectList>(true);
    // Filled before the lists join `stages`, so the serial list holds the eight plain stages and
    // not itself.
    serial->append(stages);
    parallel->append({{scale(1, 3, 2), scale(1, 1, 3), scale(1, 1, 4)}});
    stages.push_back(serial);
    stages.push_back(parallel);

    for (size_t s = 0; s < stages.size(); s++) {
        CAPTURE(s);
        // The result with separate memory is the measure for the overlapping evaluations and the
        // clone below.
        const Values in{40, 120, 200}, apart = eval(*stages[s], in, 5);
        Values both = in;
        both.resize(5);
        // Input and output start at the same float here.
        stages[s]->eval(0, std::span<const float>(both).first(3), both);
        CHECK(both == apart);
        Values shifted(6);
        std::copy(in.begin(), in.end(), shifted.begin() + 1);
        // The input starts one float behind the output, so writing output 1 destroys input 0. A
        // stage that wrote its results before it had read everything would go wrong here.
        stages[s]->eval(0, std::span<const float>(shifted).subspan(1, 3),
                        std::span<float>(shifted).first(5));
        shifted.resize(5);
        CHECK(shifted == apart);
        CHECK(eval(*stages[s]->clone(), in, 5) == apart);
    }
}

TEST_CASE("sampled tables interpolate and clamp") {
    const uint32_t grid[] = {2, 17, 2};
    CmmClutPtr table;
    REQUIRE(CmmClutCreate(table, 3, 3, grid) == CMM_OK);
    // The new table is an identity, which interpolation reproduces whatever the number of points.
    const Values out = eval(*table, {10, 100, 250}, 3);
    CHECK(out[0] == doctest::Approx(10));
    CHECK(out[1] == doctest::Approx(100));
    CHECK(out[2] == doctest::Approx(250));
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // 300 is clamped to 255, while -5 and NaN count as 0. The fourth output lies beyond the
    // table's three.
    CHECK(eval(*table, {300, -5, nan}, 4) == Values{255, 0, 0, 0});
    // Inputs that are not given stay at their first node, as if they were 0.
    CHECK(eval(*table, {255}, 3) == Values{255, 0, 0});

    // 17 points: 16 cells over 255, or over 256 when asked for.
    CmmClutPtr exact;
    REQUIRE(CmmClutCreate(exact, 1, 1, std::span(grid).subspan(1), CMM_CLUT_POWER_OF_TWO) ==
            CMM_OK);
    // 16 * 16 / 256 is node 1 exactly, whose coordinate is 255 / 16 = 15.94; over 255 the result
    // would be 16.
    CHECK(eval(*exact, {16}, 1)[0] == doctest::Approx(255.0 / 16));

    const uint32_t single[] = {1, 2};
    CmmClutPtr flat;
    float values[] = {7, 9};
    REQUIRE(CmmClutCreate(flat, 2, 1, single, CmmFloatSamples(values, 1, 2)) == CMM_OK);
    // The first input has a single point and cannot step; the second reaches its last node, which
    // holds 9.
    CHECK(eval(*flat, {255, 255}, 1) == Values{9});

    CmmClutSample(*table, *scale(3, 3, 0.5f));
    // Output 1 is (100 + 255 + 0) * 0.5 + 1 = 178.5. The function is linear, so the table loses
    // nothing between its nodes.
    CHECK(eval(*table, {100, 255, 0}, 3)[1] == doctest::Approx(178.5));
}

TEST_CASE("impossible tables are refused before anything is allocated") {
    CmmClutPtr table;
    const std::vector<uint32_t> nine(16, 9), none(3, 0);
    // Sixteen inputs are over the limit. Fifteen are allowed, but nine points along each would
    // make about 2 * 10^14 nodes.
    CHECK(CmmClutCreate(table, 16, 3, nine) == CMM_INVALID);
    CHECK(CmmClutCreate(table, 15, 3, nine) == CMM_TOO_LARGE);
    CHECK(CmmClutCreate(table, 3, 3, none) == CMM_INVALID);
    CHECK(CmmClutCreate(table, 0, 3, nine) == CMM_INVALID);
    float few[10] = {};
    // A grid of 9 by 9 needs 81 samples and only 10 are given.
    CHECK(CmmClutCreate(table, 2, 1, nine, CmmFloatSamples(few, 1, 10)) == CMM_INVALID);
    // None of the refusals has set the pointer.
    CHECK(!table);
}

TEST_CASE("matrices take missing inputs as offsets, and invert") {
    // x + 2y + 3z + 0.1 and so on.
    CmmMatrixStage matrix(3, 4, Values{1, 2, 3, 0.1f, 0, 1, 4, 0, 5, 6, 0, -0.5f});
    const Values in{10, 20, 30}, out = eval(matrix, in, 3);
    // The fourth column has no input and reads 255, so 0.1 adds 25.5 here and -0.5 takes 127.5
    // away from output 2.
    CHECK(out[0] == doctest::Approx(10 + 40 + 90 + 25.5));
    CHECK(out[2] == doctest::Approx(50 + 120 - 127.5));
    REQUIRE(CmmMatrix3Invert(matrix) == CMM_OK);
    // The determinant is 1, so the way back is well conditioned; it also undoes the offsets.
    const Values back = eval(matrix, out, 3);
    for (int i = 0; i < 3; i++)
        CHECK(back[i] == doctest::Approx(in[i]).epsilon(1e-4));

    // The second row is twice the first, which makes the determinant 0. The coefficients must
    // survive the refusal.
    CmmMatrixStage flat(3, 3, Values{1, 2, 3, 2, 4, 6, 0, 0, 1});
    CHECK(CmmMatrix3Invert(flat) == CMM_SINGULAR);
    CHECK(flat.coefficients()[1] == 2);
    // The default matrix for four columns ignores the first input and passes on the other three.
    CHECK(eval(CmmMatrixStage(4, 4), {1, 2, 3, 4}, 3) == Values{2, 3, 4});
}

static float curve(CmmCurveKind kind, const Values& table, float x) {
    CmmStagePtr stage;
    REQUIRE(CmmChannelStageCreate(stage, kind, 1, table) == CMM_OK);
    return eval(*stage, {x}, 1)[0];
}

TEST_CASE("sampled curves and their inverses") {
    using enum CmmCurveKind;
    // Six points lie 51 apart and five lie 63.75 apart. `rising` is flat up to 51 and from 204 on,
    // `falling` from 191.25 on.
    const Values rising{0, 0, 10, 100, 255, 255}, falling{200, 100, 50, 0, 0};
    CHECK(curve(Sampled, rising, -1) == 0);
    CHECK(curve(Sampled, rising, 255) == 255);
    // Halfway between the samples 10 and 100.
    CHECK(curve(Sampled, rising, 2.5f * 51) == doctest::Approx(55));
    // These places lie where the curve climbs; on its flat ends many x share one y and no inverse
    // could lead back.
    for (const float x : {60.f, 102.f, 130.f, 180.f, 204.f})
        CHECK(curve(SampledInverse, rising, curve(Sampled, rising, x)) == doctest::Approx(x));
    for (const float x : {0.f, 30.f, 100.f, 191.25f})
        CHECK(curve(SampledInverse, falling, curve(Sampled, falling, x)) ==
              doctest::Approx(x).epsilon(1e-4));
    // Where a flat end is met, the inverse is the place where the curve leaves it.
    CHECK(curve(SampledInverse, rising, 0) == doctest::Approx(51));
    CHECK(curve(SampledInverse, rising, 300) == doctest::Approx(204));
    CHECK(curve(SampledInverse, falling, -3) == doctest::Approx(191.25));

    // A constant curve has no slope to invert and its inverse gives 0. An empty table leaves the
    // value as it is.
    CHECK(curve(SampledInverse, {7, 7, 7}, 7) == 0);
    CHECK(curve(SampledInverse, {7}, 7) == 0);
    CHECK(curve(Sampled, {7}, 200) == 7);
    CHECK(curve(Sampled, {}, 200) == 200);
    CHECK(curve(Sampled, rising, std::numeric_limits<float>::quiet_NaN()) == 0);

    // Positions beyond 16 bits.
    Values large(60000);
    for (size_t i = 0; i < large.size(); i++)
        large[i] = 255.0f * float(i) / float(large.size() - 1);
    CHECK(curve(Sampled, large, 200) == doctest::Approx(200));
    CHECK(curve(SampledInverse, large, 200) == doctest::Approx(200));
}

TEST_CASE("parametric curves follow the ICC formulas, and their inverses lead back") {
    struct Case {
        Values parameters;
        float x, y;  // from 0 to 1
        // False where several x share one y, so that only the forward value is compared.
        bool inverts = true;
    };
    // With the seven parameters 2, 1, 0, 0.5, 0.4, 0.3, 0.05, an x of 0.5 is above the limit 0.4
    // and gives 0.5 * 0.5 + 0.3 = 0.55. An x of 0.2 is below it and gives 0.5 * 0.2 + 0.05 = 0.15.
    static const Case kCases[] = {
        {{2}, 0.5f, 0.25f},
        {{2, 2, -0.5f}, 0.5f, 0.25f},
        {{2, 2, -0.5f}, 0.2f, 0, false},  // below -b / a
        {{2, 2, -0.5f, 0.1f}, 0.5f, 0.35f},
        {{2, 2, -0.5f, 0.1f}, 0.2f, 0.1f, false},
        {{2.4f, 1 / 1.055f, 0.055f / 1.055f, 1 / 12.92f, 0.04045f}, 0.5f, 0.214041f},
        {{2.4f, 1 / 1.055f, 0.055f / 1.055f, 1 / 12.92f, 0.04045f}, 0.02f, 0.02f / 12.92f},
        {{2, 1, 0, 0.5f, 0.4f, 0.3f, 0.05f}, 0.5f, 0.55f},
        {{2, 1, 0, 0.5f, 0.4f, 0.3f, 0.05f}, 0.2f, 0.15f},
        {{1.5f, -1, 0.5f, 0.25f, 0.1f}, 0.9f, 0, false},  // a negative base
    };
    for (const Case& c : kCases) {
        CAPTURE(c.parameters.size());
        CAPTURE(c.x);
        const float y = curve(CmmCurveKind::Parametric, c.parameters, 255 * c.x);
        CHECK(y == doctest::Approx(255 * c.y).epsilon(1e-4));
        const float x = curve(CmmCurveKind::ParametricInverse, c.parameters, y);
        // Must hold even where the curve cannot be inverted.
        CHECK(std::isfinite(x));
        if (c.inverts)
            CHECK(x == doctest::Approx(255 * c.x).epsilon(1e-3));
    }
    // Zero exponents and zero slopes invite divisions by zero; only finite results are asked for.
    for (const Values& degenerate :
         {Values{0}, {0, 0, 0}, {1, 0, 0, 0.5f}, {0, 0, 0, 0, 0.5f}, {1, 0, 1, 0, 0, 0, 0}}) {
        for (const float x : {0.0f, 100.0f, 255.0f}) {
            CHECK(std::isfinite(curve(CmmCurveKind::Parametric, degenerate, x)));
            CHECK(std::isfinite(curve(CmmCurveKind::ParametricInverse, degenerate, x)));
        }
    }
    CmmStagePtr stage;
    // Eight parameters are one more than the longest ICC form has.
    CHECK(CmmChannelStageCreate(stage, CmmCurveKind::Parametric, 1, Values(8)) == CMM_INVALID);
}
