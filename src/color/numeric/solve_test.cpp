/*
 * Solves systems with known solutions by both decompositions. Helpers copy rows of literals into a
 * system, which is then decomposed and solved, in that order. Small cases cover the choice of
 * pivots and the rank, random ones the block sizes of the LU code, and the rest the error codes.
 */
#include "color/numeric/solve.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

using Rows = std::vector<std::vector<double>>;

CmmLu systemOf(const Rows& rows) {
    CmmLu system(rows.size());
    for (size_t i = 0; i < rows.size(); i++)
        std::ranges::copy(rows[i], system.row(i).begin());
    return system;
}

CmmSvd fitOf(const Rows& rows) {
    CmmSvd fit(rows.size(), rows[0].size());
    for (size_t i = 0; i < rows.size(); i++) {
        for (size_t j = 0; j < rows[i].size(); j++)
            fit.at(i, j) = rows[i][j];
    }
    return fit;
}

}  // namespace

// The second matrix has a zero on its diagonal and needs its rows exchanged. In the third, -1e-9
// is smaller than 2^-23 and is replaced by it, sign included, so 1 / 2^-23 gives 2^23.
TEST_CASE("square systems are solved, those without a usable pivot too") {
    const struct {
        Rows matrix;
        std::vector<double> values, solution;
    } cases[] = {
        {{{2, 1}, {1, 3}}, {3, 5}, {0.8, 1.4}},
        {{{0, 1}, {1, 0}}, {1, 2}, {2, 1}},
        {{{1, 0}, {0, -1e-9}}, {0, 1}, {0, 0x1p23}},
    };
    // Copies, since solving overwrites `values` with the solution.
    for (auto [matrix, values, solution] : cases) {
        CmmLu system = systemOf(matrix);
        REQUIRE(system.decompose() == CMM_OK);
        system.solve(values);
        CHECK(values[0] == doctest::Approx(solution[0]));
        CHECK(values[1] == doctest::Approx(solution[1]));
    }
    CHECK(systemOf({{1, 2}, {0, 0}}).decompose() == CMM_SINGULAR);
}

TEST_CASE("large systems are solved, wherever their panels and strips end") {
    std::minstd_rand random;
    // With panels of 48 and strips of 32, 48 is one whole panel, 49 leaves a column that fills no
    // strip, 80 leaves exactly one strip, and 211 leaves 163 columns: five strips and three more.
    for (const size_t order : {47, 48, 49, 80, 96, 211}) {
        CAPTURE(order);
        CmmLu system(order);
        std::vector<double> values(order);
        for (size_t i = 0; i < order * order; i++) {
            system.row(i / order)[i % order] = double(random() % 2001) - 1000;
            // The right-hand side for the solution x[j] = j, summed while filling because the
            // decomposition overwrites the matrix.
            values[i / order] += system.row(i / order)[i % order] * double(i % order);
        }
        REQUIRE(system.decompose() == CMM_OK);
        system.solve(values);
        double worst = 0;
        for (size_t i = 0; i < order; i++)
            worst += std::abs(values[i] - double(i));
        CHECK(worst < 1e-6);
    }
}

// The third matrix has parallel columns: every x + 2y = 5 fits, and (1, 2) is the shortest. In the
// fourth, the column of zeros gets 0 and the other the mean, 3.
TEST_CASE("least squares give the best and, among those, the shortest solution") {
    const struct {
        Rows matrix;
        std::vector<float> targets, solution;
    } cases[] = {
        {{{1, 0}, {1, 1}, {1, 2}, {1, 3}}, {1, 3, 5, 7}, {1, 2}},
        {{{1, 0}, {1, 1}, {1, 2}}, {0, 3, 0}, {1, 0}},
        {{{1, 2}, {2, 4}, {3, 6}}, {5, 10, 15}, {1, 2}},
        {{{0, 1}, {0, 1}}, {2, 4}, {0, 3}},
    };
    for (const auto& [matrix, targets, solution] : cases) {
        CmmSvd fit = fitOf(matrix);
        REQUIRE(fit.decompose() == CMM_OK);
        float x[2];
        fit.solve(targets, x);
        CHECK(x[0] == doctest::Approx(solution[0]));
        CHECK(x[1] == doctest::Approx(solution[1]));
    }
    CHECK(fitOf({{1, 2}}).decompose() == CMM_FIT_UNDERDETERMINED);
    // The NaN makes the noise limit NaN, which ends the decomposition in its first sweep.
    CHECK(fitOf({{1, NAN}, {2, 1}}).decompose() == CMM_NO_CONVERGENCE);
}
