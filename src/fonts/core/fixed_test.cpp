/*
 * Checks the 32-bit fixed-point functions against the same sums done in 128 bits, which hold the
 * products and shifted values without overflow. Random triples and a grid of edge values go
 * through one comparison, and the mismatches are counted. Zero divisors and conversions from
 * double have their results written out instead.
 */
#include "fonts/core/fixed.h"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <random>

using std::int32_t;

namespace {

// sign * floor((|numerator| + |denominator| / 2) / |denominator|), saturated.
int32_t rounded(__int128 numerator, __int128 denominator) {
    const bool negative = (numerator < 0) != (denominator < 0);
    if (numerator < 0)
        numerator = -numerator;
    if (denominator < 0)
        denominator = -denominator;
    // Both are non-negative by now, so adding half the divisor rounds halves away from zero: -5 /
    // 2 gives (5 + 1) / 2 = 3, and the sign makes it -3.
    const __int128 quotient = (numerator + denominator / 2) / denominator;
    // The limit is the same on both sides, so the negation cannot overflow.
    const int32_t size = quotient > 0x7FFFFFFF ? 0x7FFFFFFF : static_cast<int32_t>(quotient);
    return negative ? -size : size;
}

bool agrees(int32_t a, int32_t b, int32_t c, unsigned bits) {
    bool right = cmnFixMul(a, b, bits) == rounded(__int128{a} * b, __int128{1} << bits);
    // The wide division is undefined for a zero divisor, so that case is left out here.
    if (b != 0)
        right &= cmnFixDiv(a, b, bits) == rounded(__int128{a} << bits, b);
    if (c != 0)
        right &= cmnFixMulDiv(a, b, c) == rounded(__int128{a} * b, c);
    return right;
}

}  // namespace

TEST_CASE("fixed-point arithmetic agrees with wide integers") {
    std::mt19937 random(1);
    int wrong = 0;
    for (int i = 0; i < 1000000; ++i) {
        // Shifting by 0 to 30 bits keeps the sign and mixes small operands with large ones.
        const auto draw = [&random] { return static_cast<int32_t>(random()) >> random() % 31; };
        wrong += !agrees(draw(), draw(), draw(), 1 + random() % 31);
    }
    constexpr int32_t edges[] = {0,          1,           -1,
                                 0x7FFFFFFF, -0x7FFFFFFF, std::numeric_limits<int32_t>::min()};
    for (const int32_t a : edges)
        for (const int32_t b : edges)
            for (const int32_t c : edges)
                for (unsigned bits = 1; bits < 32; ++bits)
                    wrong += !agrees(a, b, c, bits);
    CHECK(wrong == 0);
}

TEST_CASE("fixed-point division by zero") {
    CHECK(cmnFixDiv(1, 0, 16) == 0x7FFFFFFF);
    CHECK(cmnFixDiv(-1, 0, 16) == -0x7FFFFFFF);
    // Zero over zero takes the negative limit here, while cmnFixMulDiv gives 0.
    CHECK(cmnFixDiv(0, 0, 16) == -0x7FFFFFFF);
    CHECK(cmnFixMulDiv(0, 7, 0) == 0);
    CHECK(cmnFixMulDiv(5, 7, 0) == 0x7FFFFFFF);
    CHECK(cmnFixMulDiv(-5, 7, 0) == -0x7FFFFFFF);
}

TEST_CASE("doubles round away from zero and stay in range") {
    CHECK(fzenRoundToShort(-2.5) == -3);
    CHECK(fzenRoundToShort(2.49) == 2);
    CHECK(fzenRoundToShort(40000) == 32767);
    CHECK(fzenRoundToShort(-40000) == -32767);
    CHECK(fzenRoundToLong(1e300) == 2147483647);
    CHECK(fzenRoundToLong(-1e300) == -2147483647);
    CHECK(fzenRoundToLong(std::nan("")) == 0);
}
