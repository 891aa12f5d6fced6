// The method of Levenberg and Marquardt within a box. Each iteration takes the slopes of the model
// by forward differences and tries the damped Gauss-Newton step, cut back to the box. Where that
// does not lower the error enough, a shorter step in the same direction is looked for, and at last
// one along the gradient. The model works in floats, the search in doubles.
#include "color/numeric/bounded_inverse.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "color/core/work.h"
#include "color/numeric/solve.h"

namespace {

using Vector = std::vector<double>;

double dot(const Vector& a, const Vector& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

// a + factor b
Vector moved(Vector a, double factor, const Vector& b) {
    for (size_t i = 0; i < a.size(); i++)
        a[i] += factor * b[i];
    return a;
}

std::vector<float> toFloats(const Vector& values) {
    return {values.begin(), values.end()};
}

struct Point {
    Vector x;
    Vector residuals;  // targets minus outputs
    double error;      // the sum of their squares
};

// Half the error along a line, less its value and slope at the start: a trial of the line search.
struct Trial {
    double length, excess;
};

// Where the parabola through one trial, or the cubic through two, is lowest. May be not-a-number.
double nextLength(double slope, const Trial& last, const std::optional<Trial>& before) {
    if (!before)
        return -last.length * slope / (2 * (last.excess + (last.length - 1) * slope));
    const double first = last.excess / (last.length * last.length);
    const double second = before->excess / (before->length * before->length);
    const double gap = last.length - before->length;
    const double a = 3 * (first - second) / gap;
    const double b = (second * last.length - first * before->length) / gap;
    return a == 0 ? NAN : (std::sqrt(b * b - a * slope) - b) / a;
}

class Search {
  public:
    Search(const CmmLmInverse& inverse, std::span<const float> targets, const Vector& start)
        : inverse_(inverse), limits_(inverse.tolerances), targets_(targets), at_(inBox(start)) {
        damping_ = limits_.damping * 0.5 * at_.error;
    }

    const Vector& run() {
        // An iteration that goes well asks the model a few times, one that does not some hundred.
        constexpr int kIterations = 1000, kCalls = 20000;
        for (int k = 0; k < kIterations && calls_ < kCalls; k++) {
            if (!(at_.error > limits_.residual) || !iterate())
                break;
        }
        return at_.x;
    }

  private:
    Point evaluate(Vector x) const {
        CmmSpend(inverse_.targets * CmmCost::fittedValue);
        std::vector<float> outputs(inverse_.targets);
        inverse_.model(toFloats(x), outputs);
        calls_++;
        Vector residuals(outputs.size());
        for (size_t k = 0; k < outputs.size(); k++)
            residuals[k] = double(targets_[k]) - outputs[k];
        const double error = dot(residuals, residuals);
        return {std::move(x), std::move(residuals), error};
    }

    Point inBox(Vector x) const {
        for (size_t i = 0; i < x.size(); i++)
            x[i] = std::max(inverse_.lower[i], std::min(inverse_.upper[i], x[i]));
        return evaluate(std::move(x));
    }

    // For each input the slopes of all outputs.
    std::vector<Vector> CmmLmJacobian() const {
        constexpr double kSmallestDifference = 0.1;
        std::vector<Vector> slopes;
        for (size_t i = 0; i < at_.x.size(); i++) {
            const double h = std::max(std::abs(at_.x[i] * 0.0001), kSmallestDifference);
            Vector x = at_.x;
            x[i] += h;
            slopes.push_back(moved(at_.residuals, -1, evaluate(x).residuals));
            for (double& slope : slopes.back())
                slope *= 1 / h;
        }
        return slopes;
    }

    // Whether an input is at a bound, and the direction leads beyond it.
    bool blocked(size_t i, const Vector& direction) const {
        return (at_.x[i] == inverse_.upper[i] && direction[i] > 0) ||
               (at_.x[i] == inverse_.lower[i] && direction[i] < 0);
    }

    bool stationary(const Vector& descent) const {
        for (size_t i = 0; i < descent.size(); i++) {
            if (!blocked(i, descent) && std::abs(descent[i]) > limits_.gradient)
                return false;
        }
        return true;
    }

    // Blocked inputs are held one after the other, and the rest make up for them: a step that
    // counted on their moving would only creep along the bound.
    std::optional<Vector> stepAlongBounds(std::vector<Vector> slopes, Vector descent) {
        std::optional<Vector> step = descent;
        for (bool solved = false; step;) {
            size_t i = 0;
            while (i < descent.size() && !blocked(i, *step))
                i++;
            if (i < descent.size()) {
                std::ranges::fill(slopes[i], 0.0);
                descent[i] = (*step)[i] = 0;
                solved = false;
            } else if (!std::exchange(solved, true)) {
                step = dampedStep(slopes, descent);
            } else {
                break;
            }
        }
        return step;
    }

    // The damping grows ever faster until the system can be solved. None when it never can.
    std::optional<Vector> dampedStep(const std::vector<Vector>& slopes, Vector descent) {
        CmmLu system(slopes.size());
        for (double growth = 2; growth <= 0x1p30; growth *= 2) {
            for (size_t i = 0; i < slopes.size(); i++) {
                for (size_t j = 0; j < slopes.size(); j++)
                    system.row(i)[j] = dot(slopes[i], slopes[j]) + (i == j ? damping_ : 0);
            }
            if (system.decompose() == CMM_OK) {
                system.solve(descent);
                return descent;
            }
            damping_ *= growth;
        }
        return std::nullopt;
    }

    bool negligible(const Vector& step) const {
        return dot(step, step) <= limits_.step * limits_.step * dot(at_.x, at_.x);
    }

    // False when the search is over.
    bool iterate() {
        const std::vector<Vector> slopes = CmmLmJacobian();
        Vector descent;
        for (const Vector& column : slopes)
            descent.push_back(dot(column, at_.residuals));
        if (stationary(descent))
            return false;
        const std::optional<Vector> whole = stepAlongBounds(slopes, descent);
        if (!whole)
            return false;
        Point next = inBox(moved(at_.x, 1, *whole));
        const Vector step = moved(next.x, -1, at_.x);
        if (negligible(step) || dot(step, step) >= (dot(at_.x, at_.x) + limits_.step) * 0x1p104)
            return false;
        if (!(next.error <= 0.9999000025 * at_.error))
            return fallBack(step, descent);

        const double expected = dot(step, moved(descent, damping_, step));
        const double gain = 2 * (at_.error - next.error) / expected - 1;
        damping_ = expected > 0 ? damping_ * std::max(1 - gain * gain * gain, 0.3333333334)
                                : std::min(damping_, next.error);
        at_ = std::move(next);
        keptLength_.reset();
        return true;
    }

    bool fallBack(const Vector& step, const Vector& descent) {
        std::optional<Point> next;
        if (dot(step, descent) >= 1e-8 * std::pow(dot(step, step), 1.05))
            next = CmmLmLineSearch(step, descent);
        if (next)
            keptLength_.reset();
        else
            next = gradientSearch(descent);
        // From a point that the model cannot tell from this one, all would happen again.
        if (!next || negligible(moved(next->x, -1, at_.x)) || toFloats(next->x) == toFloats(at_.x))
            return false;
        at_ = std::move(*next);
        return true;
    }

    std::optional<Point> CmmLmLineSearch(Vector step, const Vector& descent) const {
        constexpr double kSufficient = 0.0001, kTolerance = 0.001;
        const double longest = 1000 * std::max(1.0, std::sqrt(dot(at_.x, at_.x)));
        const double shrink = std::min(1.0, longest / std::sqrt(dot(step, step)));
        double relative = 0;
        for (size_t i = 0; i < step.size(); i++) {
            step[i] *= shrink;
            relative = std::max(relative, std::abs(step[i]) / std::max(std::abs(at_.x[i]), 1.0));
        }
        const double slope = -dot(descent, step);
        std::optional<Trial> before;
        for (double length = 1;;) {
            Point next = inBox(moved(at_.x, length, step));
            const double change = (next.error - at_.error) / 2;
            if (change <= kSufficient * length * slope)
                return next;
            if (!(length * relative >= kTolerance))
                return std::nullopt;
            const Trial last{length, change - length * slope};
            const double proposed = nextLength(slope, last, before);
            before = std::isfinite(change) ? std::optional(last) : std::nullopt;
            length = proposed > 0.1 * length ? std::min(proposed, 0.5 * length) : 0.1 * length;
        }
    }

    // Goes on with the length of the search before; when that proves too timid, starts over once.
    std::optional<Point> gradientSearch(const Vector& descent) {
        const double initial = std::min(1.0, 100 / (std::sqrt(dot(descent, descent)) + 1));
        bool kept = keptLength_.has_value();
        for (double length = keptLength_.value_or(initial); length > 1e-18; length *= 0.9) {
            Point next = inBox(moved(at_.x, length, descent));
            const double slope = -dot(descent, moved(next.x, -1, at_.x));
            if (kept && next.error <= at_.error + 1.99998 * slope) {
                length = initial;
                kept = false;
            } else if (next.error <= at_.error + 0.0002 * slope) {
                keptLength_ = length;
                return next;
            }
        }
        return std::nullopt;
    }

    const CmmLmInverse& inverse_;
    const CmmLmTolerances& limits_;
    std::span<const float> targets_;
    mutable int calls_ = 0;
    Point at_;
    double damping_;
    std::optional<double> keptLength_;
};

}  // namespace

CmmStatus CmmLmInverseCreate(CmmLmInverse& inverse, CmmLmInverse::Model model, size_t targets,
                             std::span<const float> lower, std::span<const float> upper,
                             const CmmLmTolerances& tolerances) {
    if (!std::ranges::equal(lower, upper, std::less_equal()))
        return CMM_INVALID;
    inverse = {std::move(model), targets, Vector(lower.begin(), lower.end()),
               Vector(upper.begin(), upper.end()), tolerances};
    return CMM_OK;
}

std::vector<float> CmmLmInverseEval(const CmmLmInverse& inverse, std::span<const float> targets,
                                    std::span<const float> start) {
    return toFloats(Search(inverse, targets, Vector(start.begin(), start.end())).run());
}
