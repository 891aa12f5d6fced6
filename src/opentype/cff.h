#pragma once

#include <cstdint>
#include <vector>

#include "foundation/memory.h"
#include "opentype/table.h"

// A list of byte strings, as a 'CFF ' table has many.
class cmnCFFIndex {
  public:
    cmnCFFIndex() = default;
    // At the beginning of `table`, which may go on behind it.
    explicit cmnCFFIndex(otfTable table);

    uint32_t count() const { return count_; }
    // Empty for an item that the list lacks or whose offsets make no sense.
    otfTable indexItem(uint32_t i) const;
    // Bytes from the beginning of the list to its end; 0 when there is no list.
    uint64_t size() const { return size_; }
    // Else the system's font library may find other items than indexItem().
    bool isOrdered() const { return isOrdered_; }

  private:
    uint32_t offset(uint32_t i) const;

    otfTable table_;
    uint64_t size_ = 0;
    uint32_t count_ = 0;
    uint8_t offsetSize_ = 0;
    bool isOrdered_ = true;
};

// What the 'CFF ' table of an OpenType font tells of its glyphs, without drawing them. Reads the
// table in place.
class cmnCFF : public cmnHeapObject {
  public:
    // Throws when the table lacks a part that no font goes without.
    explicit cmnCFF(otfTable table);

    // Whether there is anything to draw.
    bool hasGlyph(uint32_t glyph) const { return bool(charStrings_.indexItem(glyph)); }
    // The highest y of the outline's points, in font units; 0 when none lies above the baseline.
    int32_t yMax(uint32_t glyph) { return followed(glyph).yMax; }
    // What drawing the glyph takes the system's font library, in bytes of ordinary program, or
    // `endless` when the program is longer than in any font, or can't be followed.
    uint32_t work(uint32_t glyph);
    static constexpr uint32_t endless = 0xFFFFFFFF;

  private:
    // What following a glyph's program tells. Done once a glyph.
    struct Followed {
        int32_t yMax;
        uint32_t work;  // without that of its parts
        bool hasParts;
        bool isDone;
    };
    const Followed& followed(uint32_t glyph);
    // The subroutines that a Top or font dictionary's glyphs have for themselves.
    cmnCFFIndex localSubrs(otfTable dictionary) const;
    uint32_t fontDictOf(uint32_t glyph) const;

    otfTable table_;
    cmnCFFIndex globalSubrs_;
    cmnCFFIndex charStrings_;
    // One entry for each font dictionary of a CID-keyed font; any other font has one.
    std::vector<cmnCFFIndex, cmnAllocator<cmnCFFIndex>> localSubrs_;
    otfTable fontDictSelect_;  // which font dictionary serves a glyph
    std::vector<Followed, cmnAllocator<Followed>> followed_;  // by glyph; empty until needed
    uint32_t mostWork_ = 0;                                   // of a glyph, once it is asked for
};
