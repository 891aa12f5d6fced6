#pragma once

#include <cstdint>

#include "foundation/rect.h"
#include "raster/recent.h"
#include "tree/color.h"

class cfgBase;
class pntOut;

// Remembers the solid colours that the output has converted: pages use few colours often.
class pntColorCache {
  public:
    pntColorCache(pntOut& output, const cfgBase& configuration);

    // The destination's encoding and channel count say what is wanted. `bounds` and `hints` are
    // those of pntOut::convertColor; no hint is lost. False after an event.
    bool convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                      pntColor_t& destination, const cmnRect& bounds, uint32_t& hints);

    // Off, every colour is converted anew. It stays off when it has no room at all.
    void enable(bool on) { enabled_ = on && capacity_ > 0; }
    void clear() { entries_.clear(); }

    uint32_t count() const { return entries_.count(); }
    uint32_t hits() const { return hits_; }

  private:
    struct ColorMap {
        uint32_t sourceSpace;
        uint32_t destinationSpace;
        uint32_t hints;
        uint16_t wantedFlags;
        uint8_t wantedChannels;
        xamlColor_t source;  // without profile
        pntColor_t result;
    };

    pntOut& output_;
    const uint32_t capacity_;
    bool enabled_;
    uint32_t hits_ = 0;
    pntRecent<ColorMap> entries_;
};
