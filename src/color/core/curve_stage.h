// The stage that applies one curve to each channel, for those who define kinds of curves.
#pragma once

#include <algorithm>
#include <vector>

#include "color/core/stage.h"

class CmmCurveStage : public CmmStage {
  public:
    virtual CmmStagePtr inverse() const = 0;

  protected:
    explicit CmmCurveStage(uint32_t channels) : CmmStage(channels, channels) {}
};

// A `Curve` is a function of one channel's value, which is never not-a-number; its inverse() is
// another such curve.
template <class Curve>
CmmStagePtr CmmCurveStageOf(std::vector<Curve> curves);

template <class Curve>
class CmmCurvesOfKind final : public CmmCurveStage {
  public:
    explicit CmmCurvesOfKind(std::vector<Curve> curves)
        : CmmCurveStage(uint32_t(curves.size())), curves_(std::move(curves)) {}
    CmmStagePtr clone() const override { return std::make_shared<CmmCurvesOfKind>(*this); }

    CmmStagePtr inverse() const override {
        std::vector<decltype(curves_[0].inverse())> inverses;
        for (const Curve& curve : curves_)
            inverses.push_back(curve.inverse());
        return CmmCurveStageOf(std::move(inverses));
    }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        const size_t n = std::min(out.size(), curves_.size());
        for (size_t c = 0; c < n; c++) {
            const float x = c < in.size() ? in[c] : 0.0f;
            out[c] = curves_[c](x == x ? x : 0.0f);
        }
        std::fill(out.begin() + ptrdiff_t(n), out.end(), 0.0f);
    }

  private:
    std::vector<Curve> curves_;
};

template <class Curve>
CmmStagePtr CmmCurveStageOf(std::vector<Curve> curves) {
    return std::make_shared<CmmCurvesOfKind<Curve>>(std::move(curves));
}
