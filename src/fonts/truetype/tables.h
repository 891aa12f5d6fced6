#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/truetype/errors.h"

struct FzenFont;

// A stretch of font data. Reads outside it fail with fzenTtErrorOutside.
struct FzenTtBytes {
    const std::uint8_t* data;
    std::uint64_t size;

    explicit operator bool() const { return data; }

    bool has(std::uint64_t offset, std::uint64_t length) const {
        return offset <= size && length <= size - offset;
    }
    const std::uint8_t* at(std::uint64_t offset, std::uint64_t length) const {
        if (!has(offset, length))
            throw FzenTtFailure{fzenTtErrorOutside};
        return data + offset;
    }
    std::uint8_t u8(std::uint64_t offset) const { return *at(offset, 1); }
    std::uint16_t u16(std::uint64_t offset) const { return fzenBig16(at(offset, 2)); }
    std::int16_t s16(std::uint64_t offset) const { return fzenBigSigned16(at(offset, 2)); }
    std::uint32_t u32(std::uint64_t offset) const { return fzenBig32(at(offset, 4)); }

    FzenTtBytes part(std::uint64_t offset, std::uint64_t length) const {
        return {at(offset, length), length};
    }
    FzenTtBytes from(std::uint64_t offset) const { return {at(offset, 0), size - offset}; }
};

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
            throw FzenTtFailure{isOutside[index] ? fzenTtErrorOutside : fzenTtErrorMissing};
        return entries[index];
    }
};

// Reads the directory of the font's face, in a plain font file or a collection.
FzenTtTables fzenTtTablesRead(const FzenFont& font);

// Bold, sans serif, italic and pitch as FzenFont::fontFlags has them.
std::uint16_t fzenTtAttributes(const FzenTtTables& tables);
