#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/memory.h"
#include "opentype/table.h"

// A list of byte strings, as a 'CFF ' table has many.
struct cmnCFFIndex {
    otfTable table;  // from its beginning to the end of the 'CFF ' table
    uint32_t count = 0;
    uint8_t offsetSize = 0;

    // Empty for an element that the list lacks or whose offsets make no sense.
    otfTable item(uint32_t i) const;
    // Where the list ends, from its beginning on; 0 when it is damaged.
    uint64_t end() const;
};

// What the 'CFF ' table of an OpenType font tells of its glyphs, without drawing them. Reads the
// table in place.
class cmnCFF : public cmnHeapObject {
  public:
    // Throws when the table lacks a part that no font goes without.
    explicit cmnCFF(otfTable table);

    // Whether there is anything to draw.
    bool hasGlyph(uint32_t glyph) const { return bool(charStrings_.item(glyph)); }
    // The highest y of the outline's points, in font units; 0 when nothing lies above the baseline.
    // Computed once a glyph.
    int32_t yMax(uint32_t glyph);

  private:
    // The subroutines of one Private dictionary.
    cmnCFFIndex localSubrs(otfTable fontDict) const;
    uint32_t fontDictOf(uint32_t glyph) const;

    otfTable table_;
    cmnCFFIndex globalSubrs_;
    cmnCFFIndex charStrings_;
    otfTable fontDictSelect_;  // CID-keyed fonts: which font dictionary serves a glyph
    // One entry a font dictionary, just one unless the font is CID-keyed.
    std::vector<cmnCFFIndex, cmnAllocator<cmnCFFIndex>> localSubrs_;
    bool type2_ = true;
    std::vector<int32_t, cmnAllocator<int32_t>> yMax_;  // by glyph; empty until the first is asked
};
