#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/truetype/errors.h"

struct FzenFont;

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

// Where the tables of one face lie.
struct FzenTtTables {
    FzenTtBytes entries[fzenTtTableCount];
    bool isOutside[fzenTtTableCount];  // listed, but not within the file

    // An optional table: without data when absent or outside the file.
    const FzenTtBytes& operator[](FzenTtTableIndex index) const { return entries[index]; }
    // A required one: fails when there is none.
    const FzenTtBytes& need(FzenTtTableIndex index) const {
        if (!entries[index])
            throw FzenFailure{isOutside[index] ? fzenTtErrorOutside : fzenTtErrorMissing};
        return entries[index];
    }
};

// Reads the directory of the font's face, in a plain font file or a collection.
FzenTtTables fzenTtTablesRead(const FzenFont& font);

// Bold, sans serif, italic and pitch as FzenFont::fontFlags has them.
std::uint16_t fzenTtAttributes(const FzenTtTables& tables);
