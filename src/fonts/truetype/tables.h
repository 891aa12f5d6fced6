#pragma once

#include <cstdint>
#include <utility>

#include "fonts/core/bytes.h"
#include "fonts/truetype/errors.h"

struct FzenContext;
struct FzenFont;
struct FzenTtContainer;

using FzenTtBytes = FzenBytes<fzenTtErrorOutside>;

enum FzenTtTableIndex {
    fzenTtHead,
    fzenTtHhea,
    fzenTtLoca,
    fzenTtMaxp,
    fzenTtCvt,
    fzenTtPrep,
    fzenTtHmtx,
    fzenTtCmap,
    fzenTtFpgm,
    fzenTtOs2,
    fzenTtPost,
    fzenTtPclt,
    fzenTtName,
    fzenTtVhea,
    fzenTtVmtx,
    fzenTtGlyf,
    fzenTtCff,
    fzenTtGsub,
    fzenTtEblc,
    fzenTtEbdt,
    fzenTtNstk,
    fzenTtTableCount
};

struct FzenTtPlace {
    std::uint32_t offset, length;
    bool isThere;
};

// Where the tables of one face lie. 'glyf', 'EBLC' and 'EBDT' are read through FzenTtBlock only:
// those of a compressed container have no entry.
struct FzenTtTables {
    FzenTtContainer* container;            // null for a plain font file
    FzenTtPlace places[fzenTtTableCount];  // in the font file
    FzenTtBytes entries[fzenTtTableCount];
    bool isOutside[fzenTtTableCount];  // listed, but not within the file
    std::uint32_t listed;              // tables in the directory, known or not

    // An optional table: without data when absent or outside the file.
    const FzenTtBytes& operator[](FzenTtTableIndex index) const { return entries[index]; }
    // A required one: fails when there is none.
    const FzenTtBytes& need(FzenTtTableIndex index) const {
        if (!entries[index])
            throw FzenFailure{isOutside[index] ? fzenTtErrorOutside : fzenTtErrorMissing};
        return entries[index];
    }
    bool has(FzenTtTableIndex index) const { return places[index].isThere; }
};

// A stretch of a table: in place, or decoded from the container for as long as this lives.
class FzenTtBlock {
  public:
    enum Contents { plain, glyph };  // a glyph of a container is expanded to its 'glyf' record

    // Fails when the stretch does not lie within the table.
    FzenTtBlock(const FzenTtTables& tables, FzenTtTableIndex index, std::uint64_t offset,
                std::uint64_t length, Contents contents = plain);
    FzenTtBlock() = default;
    ~FzenTtBlock();

    FzenTtBlock(FzenTtBlock&& other) noexcept { *this = std::move(other); }
    FzenTtBlock& operator=(FzenTtBlock&& other) noexcept;

    // Without data when empty.
    const FzenTtBytes& bytes() const { return bytes_; }
    // How many bytes of the table it was made from.
    std::uint64_t packedSize() const { return packedSize_; }

  private:
    FzenTtContainer* container_ = nullptr;
    FzenTtBytes bytes_{};
    std::uint64_t packedSize_ = 0;
};

// Reads the directory of a face, in a plain font file or a collection.
FzenTtTables fzenTtTablesRead(const FzenTtBytes& file, std::uint16_t face);

// The same for a file in a compressed container; the small tables are decoded now. The container
// stays open until fzenTtContainerClose.
FzenTtTables fzenTtContainerRead(FzenContext& context, const FzenTtBytes& data, std::uint16_t face);
void fzenTtContainerClose(FzenTtContainer* container);

// Bold, sans serif and italic from a record of serif style, stroke weight and posture.
constexpr std::uint16_t fzenTtStyleFlags(int serifStyle, bool bold, int posture) {
    const int serif = serifStyle & 63;
    return (bold ? 1 : 0) | (serif < 2 || serif == 9 ? 2 : 0) | (posture & 3 ? 4 : 0);
}

// The flag for a fixed pitch of 10 or 12 characters an inch, at 12 points; 0 for any other.
constexpr std::uint16_t fzenTtPitchFlag(unsigned unitsPerEm, unsigned advance) {
    const unsigned pitch = advance ? (12 * unitsPerEm + advance) / (2 * advance) : 0;
    return pitch == 10 ? 16 : pitch == 12 ? 32 : 0;
}

// Bold, sans serif, italic and pitch as FzenFont::fontFlags has them.
std::uint16_t fzenTtAttributes(const FzenTtTables& tables);
