// Evaluation works on the caller's stack: a colour has few channels, so that small fixed arrays
// serve nearly always.
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "color/core/object.h"

// A few floats, not initialised: on the stack, unless there are very many.
class CmmScratch {
  public:
    explicit CmmScratch(size_t size) : size_(size) {
        if (size > small_.size())
            large_.resize(size);
    }
    std::span<float> all() { return {large_.empty() ? small_.data() : large_.data(), size_}; }

  private:
    std::array<float, CMM_MAX_CHANNELS> small_;
    std::vector<float> large_;
    size_t size_;
};

// Copies what there is and sets the rest to 0.
inline void CmmCopyValues(std::span<const float> from, std::span<float> to) {
    const size_t n = std::min(from.size(), to.size());
    std::copy_n(from.begin(), n, to.begin());
    std::fill(to.begin() + ptrdiff_t(n), to.end(), 0.0f);
}

// Sends values through elements in turn: each takes the first of them, as many as it has inputs,
// and the others travel on behind its outputs. `widest`: no more than so many ever travel.
// evaluate(element, in, out) does an element's work. Answers how many values passed elements by.
template <class Elements, class Evaluate>
uint64_t CmmEvaluateSerial(const Elements& elements, size_t widest, std::span<const float> in,
                           std::span<float> out, Evaluate&& evaluate) {
    CmmScratch first(widest), second(widest);
    std::span<float> from = first.all(), to = second.all();
    size_t held = std::min(in.size(), widest);
    std::copy_n(in.begin(), held, from.begin());
    uint64_t passed = 0;
    for (const auto& element : elements) {
        const size_t taken = std::min<size_t>(held, element.inputs());
        const std::span<float> rest = from.first(held).subspan(taken);
        evaluate(element, from.first(taken), to.first(element.outputs()));
        std::copy(rest.begin(), rest.end(), to.begin() + element.outputs());
        passed += rest.size();
        held = element.outputs() + rest.size();
        std::swap(from, to);
    }
    CmmCopyValues(from.first(held), out);
    return passed;
}
