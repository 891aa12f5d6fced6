#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "foundation/memory.h"
#include "foundation/rect.h"
#include "foundation/vector.h"

// A paper with the margins that the printer leaves on it, all in tenths of a millimetre.
struct cfgMediaSizeRecord {
    float width = 0;
    float height = 0;
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;
};

// The printer's margins, by paper: from the records of its description, else from the list stored
// with the printer.
class cfgMargins {
  public:
    void add(const cfgMediaSizeRecord& record) { records_.push_back(record); }

    // The stored list, packed and little-endian: records of 54 bytes with the number of the
    // margins' units per inch and a bit set of the standard papers that they are for. The record
    // with tag 0 is the last one and serves all papers that no other names.
    void setStored(std::span<const uint8_t> list) { stored_.assign(list.begin(), list.end()); }

    // Where the printer can print on a page of this size, both in 1/96 inch; nothing when the
    // margins are not known.
    std::optional<cmnRect> area(const cmnVec2& size) const;

  private:
    std::optional<cmnRect> storedArea(const cmnVec2& size, uint32_t paper) const;

    std::vector<cfgMediaSizeRecord, cmnAllocator<cfgMediaSizeRecord>> records_;
    std::vector<uint8_t, cmnAllocator<uint8_t>> stored_;
};
