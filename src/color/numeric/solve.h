// Dense linear systems and linear least squares, in double precision. An object serves one thread
// at a time while it is filled and decomposed; a decomposition serves any number of solutions.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "color/core/object.h"

// A square system, solved by LU decomposition with scaled partial pivoting.
class CmmLu {
  public:
    explicit CmmLu(size_t order);

    // The matrix, at first zero, to be filled before each decomposition; then its two factors.
    std::span<double> row(size_t index) { return {&matrix_[index * order_], order_}; }

    // CMM_SINGULAR only for a row of zeros, with the matrix unchanged: a pivot that is nearly 0
    // becomes 2^-23.
    CmmStatus decompose();

    // Replaces a right-hand side by its solution. Requires a decomposition.
    void solve(std::span<double> values) const;

  private:
    void eliminatePanel(size_t first, size_t end, std::span<double> scales);
    void updateBeyondPanel(size_t first);

    size_t order_;
    std::vector<double> matrix_;
    std::vector<size_t> pivots_;  // the row that was exchanged with each
};

// A system of at least as many equations as unknowns, solved by singular value decomposition.
class CmmSvd {
  public:
    // Singular values below `threshold` times the largest one count as 0.
    CmmSvd(size_t rows, size_t columns, double threshold = 1e-10);

    // The design matrix, at first zero, to be filled before each decomposition.
    double& at(size_t row, size_t column) { return u_[column * rows_ + row]; }

    // CMM_FIT_UNDERDETERMINED for fewer rows than columns, CMM_NO_CONVERGENCE for a matrix that
    // does not settle (one that is not finite).
    CmmStatus decompose();

    // The shortest `x` among those of the least squared error. Requires a decomposition.
    void solve(std::span<const float> targets, std::span<float> x) const;

  private:
    bool rotate(size_t first, size_t second, double noise);

    size_t rows_, columns_;
    double threshold_;
    std::vector<double> u_, v_;  // column after column
    std::vector<double> singular_;
};
