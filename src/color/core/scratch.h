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
