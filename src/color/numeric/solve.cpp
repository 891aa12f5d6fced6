// The LU decomposition works on a panel of columns at a time, so that the bulk of the work, the
// update of what lies right of and below the panel, runs from the cache. Every entry still loses
// its products in the order of the columns: the factors are those of Crout's method, bit for bit.
//
// The singular value decomposition is Hestenes': pairs of columns are rotated until all are
// orthogonal. Their lengths are then the singular values, and the rotations the right vectors.
#include "color/numeric/solve.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "color/core/workers.h"
#include "foundation/avx2.h"

// ---- LU

namespace {

constexpr size_t kPanel = 48;  // columns that are eliminated together
constexpr size_t kStrip = 32;  // columns of a row that are updated in registers
constexpr double kSmallestPivot = 0x1p-23;

void subtractMultiple(std::span<double> from, double factor, const double* values) {
    for (size_t i = 0; i < from.size(); i++)
        from[i] -= factor * values[i];
}

// Takes from a strip of one row the same strip of each of the panel's rows, times its factor.
template <class Lanes>
[[gnu::always_inline]] inline void updateStrip(double* strip, const double* factors,
                                               const double* panel) {
    constexpr size_t kWidth = sizeof(Lanes) / sizeof(double), kRegisters = 8;
    for (size_t first = 0; first < kStrip; first += kWidth * kRegisters) {
        Lanes sums[kRegisters];
        std::memcpy(sums, strip + first, sizeof sums);
        for (size_t k = 0; k < kPanel; k++) {
#pragma GCC unroll 8
            for (size_t r = 0; r < kRegisters; r++) {
                Lanes values;
                std::memcpy(&values, panel + k * kStrip + first + r * kWidth, sizeof values);
                sums[r] -= factors[k] * values;
            }
        }
        std::memcpy(strip + first, sums, sizeof sums);
    }
}

using TwoLanes = double __attribute__((vector_size(16)));
using FourLanes = double __attribute__((vector_size(32)));

void updateStripNarrow(double* strip, const double* factors, const double* panel) {
    updateStrip<TwoLanes>(strip, factors, panel);
}

CMN_AVX2_BEGIN
void updateStripWide(double* strip, const double* factors, const double* panel) {
    updateStrip<FourLanes>(strip, factors, panel);
}
CMN_AVX2_END

}  // namespace

CmmLu::CmmLu(size_t order) : order_(order), matrix_(order * order), pivots_(order) {}

CmmStatus CmmLu::decompose() {
    CmmSpend(matrix_.size() * (CmmCost::matrixEntry + order_ / CmmCost::matrixProducts));
    std::vector<double> scales(order_);
    for (size_t i = 0; i < order_; i++) {
        double largest = 0;
        for (const double value : row(i))
            largest = std::max(largest, std::abs(value));
        if (largest == 0)
            return CMM_SINGULAR;
        scales[i] = 1 / largest;
    }
    for (size_t first = 0; first < order_; first += kPanel) {
        eliminatePanel(first, std::min(first + kPanel, order_), scales);
        if (first + kPanel < order_) {
            updateBeyondPanel(first);
            CmmTellSteps();
        }
    }
    return CMM_OK;
}

void CmmLu::eliminatePanel(size_t first, size_t end, std::span<double> scales) {
    for (size_t j = first; j < end; j++) {
        size_t pivot = j;
        double best = 0;
        for (size_t i = j; i < order_; i++) {
            if (const double weight = scales[i] * std::abs(row(i)[j]); weight >= best) {
                best = weight;
                pivot = i;
            }
        }
        pivots_[j] = pivot;
        if (pivot != j) {
            std::ranges::swap_ranges(row(j), row(pivot));
            scales[pivot] = scales[j];
        }
        double& diagonal = row(j)[j];
        if (std::abs(diagonal) < kSmallestPivot)
            diagonal = kSmallestPivot;
        for (size_t i = j + 1; i < order_; i++) {
            const double factor = row(i)[j] /= diagonal;
            subtractMultiple(row(i).subspan(j + 1, end - j - 1), factor, &diagonal + 1);
        }
    }
}

void CmmLu::updateBeyondPanel(size_t first) {
    const size_t end = first + kPanel;
    // The panel's own rows, and the columns that fill no strip.
    const size_t stripsEnd = order_ - (order_ - end) % kStrip;
    for (size_t i = first + 1; i < order_; i++) {
        const size_t column = i < end ? end : stripsEnd;
        for (size_t k = first; k < std::min(i, end); k++)
            subtractMultiple(row(i).subspan(column), row(i)[k], row(k).data() + column);
    }
    const auto update = __builtin_cpu_supports("avx2") ? updateStripWide : updateStripNarrow;
    const size_t width = stripsEnd - end;
    std::vector<double> strips(kPanel * width);
    for (size_t column = 0; column < width; column += kStrip) {
        for (size_t k = 0; k < kPanel; k++)
            std::copy_n(&row(first + k)[end + column], kStrip,
                        &strips[column * kPanel + k * kStrip]);
    }
    constexpr size_t kRows = 16;  // that use a strip of the panel while it is in the nearest cache
    constexpr size_t kShare = 8 * kRows;  // that are worth a thread
    CmmWorkersForEach(uint32_t((order_ - end + kShare - 1) / kShare), [&](uint32_t part) {
        const size_t begin = end + part * kShare;
        for (size_t top = begin; top < std::min(begin + kShare, order_); top += kRows) {
            for (size_t column = 0; column < width; column += kStrip) {
                for (size_t i = top; i < std::min(top + kRows, order_); i++)
                    update(&row(i)[end + column], &row(i)[first], &strips[column * kPanel]);
            }
        }
    });
}

void CmmLu::solve(std::span<double> values) const {
    for (size_t i = 0; i < order_; i++) {
        std::swap(values[i], values[pivots_[i]]);
        for (size_t k = 0; k < i; k++)
            values[i] -= matrix_[i * order_ + k] * values[k];
    }
    for (size_t i = order_; i-- > 0;) {
        for (size_t k = i + 1; k < order_; k++)
            values[i] -= matrix_[i * order_ + k] * values[k];
        values[i] /= matrix_[i * order_ + i];
    }
}

// ---- Singular values

namespace {

double dot(const double* a, const double* b, size_t count) {
    return std::inner_product(a, a + count, b, 0.0);
}

void turn(double* a, double* b, size_t count, double cosine, double sine) {
    for (size_t i = 0; i < count; i++) {
        const double first = a[i];
        a[i] = cosine * first - sine * b[i];
        b[i] = sine * first + cosine * b[i];
    }
}

}  // namespace

CmmSvd::CmmSvd(size_t rows, size_t columns, double threshold)
    : rows_(rows), columns_(columns), threshold_(threshold), u_(rows * columns) {}

// False when the columns are orthogonal already, or one of them is mere rounding noise.
bool CmmSvd::rotate(size_t first, size_t second, double noise) {
    double *a = &u_[first * rows_], *b = &u_[second * rows_];
    const double aa = dot(a, a, rows_), bb = dot(b, b, rows_), ab = dot(a, b, rows_);
    if (std::abs(ab) <= 1e-14 * std::sqrt(aa * bb) || std::min(aa, bb) < noise)
        return false;
    const double cotangent = (bb - aa) / (2 * ab);  // of twice the angle
    const double tangent =
        std::copysign(1.0, cotangent) / (std::abs(cotangent) + std::hypot(1.0, cotangent));
    const double cosine = 1 / std::hypot(1.0, tangent);
    turn(a, b, rows_, cosine, cosine * tangent);
    turn(&v_[first * columns_], &v_[second * columns_], columns_, cosine, cosine * tangent);
    return true;
}

CmmStatus CmmSvd::decompose() {
    constexpr int kSweeps = 30;
    if (rows_ < columns_)
        return CMM_FIT_UNDERDETERMINED;
    v_.assign(columns_ * columns_, 0);
    for (size_t j = 0; j < columns_; j++)
        v_[j * columns_ + j] = 1;
    const double noise = 1e-30 * dot(u_.data(), u_.data(), u_.size());
    bool moved = true;
    for (int sweep = 0; moved; sweep++) {
        if (sweep == kSweeps || !std::isfinite(noise))
            return CMM_NO_CONVERGENCE;
        moved = false;
        for (size_t j = 1; j < columns_; j++) {
            for (size_t i = 0; i < j; i++)
                moved |= rotate(i, j, noise);
        }
    }
    singular_.resize(columns_);
    double largest = 0;
    for (size_t j = 0; j < columns_; j++) {
        singular_[j] = std::sqrt(dot(&u_[j * rows_], &u_[j * rows_], rows_));
        largest = std::max(largest, singular_[j]);
    }
    std::ranges::replace_if(
        singular_, [&](double s) { return s < threshold_ * largest; }, 0.0);
    return CMM_OK;
}

void CmmSvd::solve(std::span<const float> targets, std::span<float> x) const {
    std::vector<double> sums(columns_);
    for (size_t j = 0; j < columns_; j++) {
        if (singular_[j] == 0)
            continue;
        // The columns still have their lengths.
        const double along =
            std::inner_product(targets.begin(), targets.end(), &u_[j * rows_], 0.0);
        subtractMultiple(sums, -along / (singular_[j] * singular_[j]), &v_[j * columns_]);
    }
    std::ranges::transform(sums, x.begin(), [](double sum) { return float(sum); });
}
