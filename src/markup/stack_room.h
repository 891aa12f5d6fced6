#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/thread.h"

// How deep a tree may be for the calling thread's stack to hold its rewriting, drawing and freeing,
// which are recursive. A level of opacity was measured at 2.3 KB and a tiled brush at 10 KB, with
// the sanitizers at 3.3 and 17.
class xamlStackRoom {
  public:
    // With that many visual brushes among the levels.
    uint32_t depth(uint32_t brushes = 0) const {
        const size_t taken = kReserve + brushes * kBrush;
        const size_t levels = (std::max(left_, taken) - taken) / kLevel;
        return static_cast<uint32_t>(std::min<size_t>(levels, UINT32_MAX));
    }

  private:
    static constexpr size_t kLevel = 6 << 10;
    static constexpr size_t kBrush = 24 << 10;     // beyond its level
    static constexpr size_t kReserve = 256 << 10;  // for decoders, kernels and the device module

    const size_t left_ = platformStackLeft();
};
