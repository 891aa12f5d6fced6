// Matrices of three rows; the inverse is that of Cramer's rule, in double precision.
#include <algorithm>
#include <cmath>

#include "color/core/scratch.h"
#include "color/core/stage.h"

CmmMatrixStage::CmmMatrixStage(uint32_t inputs, uint32_t columns,
                               std::span<const float> coefficients)
    : CmmStage(inputs, 3), columns_(columns), coefficients_(3 * size_t(columns)) {
    if (coefficients.empty()) {
        // Without coefficients the last three columns form an identity. Four columns put the ones
        // at indices 1, 6 and 11, so output r is input r + 1. There must be at least three
        // columns, as columns - 3 is unsigned.
        for (uint32_t r = 0; r < 3; r++)
            coefficients_[r * columns + r + columns - 3] = 1.0f;
    } else {
        CmmCopyValues(coefficients, coefficients_);
    }
}

void CmmMatrixStage::evaluate(uint32_t, std::span<const float> in, std::span<float> out) const {
    // Columns without an input read 255, full scale, which turns them into offsets: a coefficient
    // of 0.1 adds 25.5.
    const size_t given = std::min({in.size(), size_t(inputs_), size_t(columns_)});
    const float* row = coefficients_.data();
    for (size_t r = 0; r < std::min<size_t>(out.size(), 3); r++, row += columns_) {
        float sum = 0.0f;
        for (size_t c = 0; c < columns_; c++)
            sum += row[c] * (c < given ? in[c] : 255.0f);
        out[r] = sum;
    }
    if (out.size() > 3)
        std::fill(out.begin() + 3, out.end(), 0.0f);
}

// Works in place: for y = Ax + b the result holds A's inverse and, as offsets, minus that inverse
// times b. On failure the matrix is unchanged.
CmmStatus CmmMatrix3Invert(CmmMatrixStage& stage) {
    const uint32_t columns = stage.columns();
    if (columns < 3)
        return CMM_UNSUPPORTED;
    const std::span<float> m = stage.coefficients();
    const auto at = [&](int r, int c) { return double(m[size_t(r % 3) * columns + c % 3]); };
    // The cofactor at (r, c), by the cyclic rule that needs no signs.
    const auto cofactor = [&](int r, int c) {
        return at(r + 1, c + 1) * at(r + 2, c + 2) - at(r + 1, c + 2) * at(r + 2, c + 1);
    };
    const double determinant =
        at(0, 0) * cofactor(0, 0) + at(0, 1) * cofactor(0, 1) + at(0, 2) * cofactor(0, 2);
    // The negated test also refuses a determinant that is NaN, since comparisons with NaN are
    // false.
    if (!(std::abs(determinant) >= 1e-6))
        return CMM_SINGULAR;
    double inverse[3][3];
    for (int r = 0; r < 3; r++) {
        // The indices are swapped because the inverse takes the transposed cofactors.
        for (int c = 0; c < 3; c++)
            inverse[r][c] = cofactor(c, r) / determinant;
    }
    // Each new offset depends on all three old ones, so the column is copied out before it is
    // overwritten.
    for (uint32_t c = 3; c < columns; c++) {
        const double offset[3] = {m[c], m[columns + c], m[2 * columns + c]};
        for (int r = 0; r < 3; r++)
            m[size_t(r) * columns + c] = float(-(
                inverse[r][0] * offset[0] + inverse[r][1] * offset[1] + inverse[r][2] * offset[2]));
    }
    for (int r = 0; r < 3; r++) {
        for (int c = 0; c < 3; c++)
            m[size_t(r) * columns + size_t(c)] = float(inverse[r][c]);
    }
    return CMM_OK;
}
