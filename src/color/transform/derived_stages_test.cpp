/*
 * Checks the searches on a small model whose answers can be worked out by hand, and the grid
 * functions on tables filled from formulas. The model counts its cost calls and rounds in its last
 * step, so that most results of a search can be compared exactly. The formulas are chosen so that
 * each mode should reproduce them without interpolation error.
 */
#include "color/transform/derived_stages.h"

#include <doctest/doctest.h>

#include <cmath>

#include "color/core/model_stage.h"

namespace {

// Each target is the mean of two neighbouring inputs, the last one the last input; the sign of the
// first input does not count. What is found is rounded to tenths.
class Means final : public CmmSearchModel {
  public:
    explicit Means(uint32_t size) : size_(size) {}
    uint32_t inputs() const override { return size_; }
    uint32_t targets() const override { return size_; }
    float cost(std::span<const float> target, std::span<const float> x) const override {
        calls++;
        float sum = 0;
        for (size_t i = 0; i < size_; i++) {
            const float mean =
                ((i ? x[i] : std::abs(x[0])) + x[std::min<size_t>(i + 1, size_ - 1)]) / 2;
            sum += (mean - target[i]) * (mean - target[i]);
        }
        return sum;
    }
    void finish(std::span<const float>, std::span<float> result) const override {
        for (float& value : result)
            value = std::round(value * 10) / 10;
    }
    mutable int calls = 0;

  private:
    uint32_t size_;
};

// A table of two inputs whose first output has the function's values at the nodes.
template <class Function>
CmmSampledFunctionPtr tableOf(CmmSampledMode mode, Function function) {
    CmmSampledFunctionPtr table;
    REQUIRE(CmmSampledFunctionCreate(table, std::array{4u, 6u}, mode) == CMM_OK);
    // The last input varies fastest, so node 8 has the indices 1 and 2 and stands for (85, 102).
    // The steps are 255 / 3 and 255 / 5.
    for (size_t node = 0; node < table->nodes(); node++)
        table->node(node)[0] = function(float(node / 6) * 85, float(node % 6) * 51);
    return table;
}

float at(const CmmSampledFunctionPtr& table, float x, float y) {
    return CmmApply(*table, std::array{x, y})[0];
}

}  // namespace

TEST_CASE("a grid search tries nine levels of each input") {
    const auto model = std::make_shared<Means>(3);
    CmmStagePtr search;
    REQUIRE(CmmGridSearchCreate(search, model) == CMM_OK);
    CHECK(CmmApply(*search, CmmTriple{190, 65, 2}) == CmmTriple{255, 127.5f, 0});
    // The search's start, all zeros, costs one call and the grid skips that point, so 1 + 728
    // calls make 729.
    CHECK(model->calls == 9 * 9 * 9);
    CHECK(CmmGridSearchCreate(search, std::make_shared<Means>(6)) == CMM_INVALID);
}

TEST_CASE("the inverse of a model starts from the grid, or from a seed") {
    CmmStagePtr inverse;
    REQUIRE(CmmInverseCreate(inverse, std::make_shared<Means>(3)) == CMM_OK);
    CHECK(CmmApply(*inverse, CmmTriple{120, 110, 20}) == CmmTriple{40, 200, 20});
    // Three targets, then the seed. Both 40 and -40 fit the first input equally well; the negative
    // seed decides for -40, which the grid cannot offer.
    const float seeded[] = {120, 110, 20, -90, 150, 0};
    CmmTriple found;
    inverse->eval(CMM_SEARCH_SEEDED, seeded, found);
    CHECK(found == CmmTriple{-40, 200, 20});

    CHECK(CmmInverseCreate(inverse, std::make_shared<Means>(6)) == CMM_INVALID);
    REQUIRE(CmmInverseCreate(inverse, std::make_shared<Means>(6), true) == CMM_OK);
    // The targets are the means of 10, 20, ... 60, with 60 itself last; the other six values are
    // the seed.
    const float six[] = {15, 25, 35, 45, 55, 60, 50, 50, 50, 50, 50, 50};
    for (size_t i = 0; i < 6; i++)
        CHECK(std::abs(CmmApply<6>(*inverse, six)[i] - 10 * float(i + 1)) < 0.25);
}

TEST_CASE("functions on a grid are exact for what their kind can express") {
    const auto product = [](float x, float y) { return x * y / 255 + y; };
    const CmmSampledFunctionPtr multilinear = tableOf(CmmSampledMode::Multilinear, product);
    CHECK(at(multilinear, 100, 30) == doctest::Approx(product(100, 30)));
    CHECK(at(multilinear, 255, 900) == 510);
    CHECK(at(multilinear, -4, NAN) == 0);

    // Slopes from both neighbours are those of a parabola, those at the ends of a line.
    const auto bowl = [](float x, float y) { return x * x / 255 + y; };
    const CmmSampledFunctionPtr hermite = tableOf(CmmSampledMode::Hermite, bowl);
    // At x = 100 both surrounding nodes, 85 and 170, have two neighbours, which the parabola
    // needs. Along y the function is a line, so the end cells, reached by 10 and 250, are exact
    // too.
    for (const float y : {10.0f, 25.5f, 140.0f, 250.0f})
        CHECK(at(hermite, 100, y) == doctest::Approx(bowl(100, y)));

    // Here the node positions only pick indices: 170 is index 2 and 51 index 1, so 3 is the
    // coefficient of x² y.
    const CmmSampledFunctionPtr polynomial = tableOf(
        CmmSampledMode::Polynomial, [](float x, float y) { return x == 170 && y == 51 ? 3.f : 0; });
    polynomial->node(0)[0] = 1;
    CHECK(at(polynomial, -2, 0.5f) == 1 + 3 * 4 * 0.5f);

    CmmSampledFunctionPtr table;
    CHECK(CmmSampledFunctionCreate(table, std::array{2u, 0u}, {}) == CMM_INVALID);
    // The product is 2 to the power of 128, which would wrap to 0 in 64-bit integers and pass a
    // limit check.
    CHECK(CmmSampledFunctionCreate(table, std::vector(8, 65536u), {}) == CMM_TOO_LARGE);
}
