#include "fonts/truetype/tables.h"

#include "fonts/core/font.h"

// A font file opens with a directory: a 12-byte header with the number of tables at offset 4, then
// 16-byte records of tag, checksum, offset and length. A collection, 'ttcf', has the number of its
// faces at offset 8 and from offset 12 the place of each face's directory. All offsets count from
// the start of the file.

namespace {

constexpr std::uint32_t tagOf(const char (&name)[5]) {
    return std::uint32_t{static_cast<std::uint8_t>(name[0])} << 24 |
           static_cast<std::uint8_t>(name[1]) << 16 | static_cast<std::uint8_t>(name[2]) << 8 |
           static_cast<std::uint8_t>(name[3]);
}

constexpr std::uint32_t tags[fzenTtTableCount] = {
    tagOf("head"), tagOf("hhea"), tagOf("loca"), tagOf("maxp"), tagOf("cvt "), tagOf("prep"),
    tagOf("hmtx"), tagOf("cmap"), tagOf("fpgm"), tagOf("OS/2"), tagOf("post"), tagOf("PCLT"),
    tagOf("name"), tagOf("vhea"), tagOf("vmtx"), tagOf("glyf"), tagOf("CFF "), tagOf("GSUB"),
    tagOf("EBLC"), tagOf("EBDT"), tagOf("nstk"),
};

std::uint32_t directoryOffset(const FzenTtBytes& file, std::uint16_t face) {
    if (file.size < 12)
        throw FzenFailure{fzenTtErrorDirectory};
    if (file.u32(0) != tagOf("ttcf"))
        return 0;
    if (face >= file.u32(8))
        throw FzenFailure{fzenTtErrorFace};
    return file.u32(12 + 4ull * face);
}

// Serif style, weight and slope out of the two tables that may hold them.
std::uint16_t styleOf(const FzenTtTables& tables) {
    std::uint16_t flags = 0;
    if (const FzenTtBytes& os2 = tables[fzenTtOs2]; os2.has(0, 64)) {
        const std::uint16_t selection = os2.u16(62);
        const std::uint16_t family = os2.u16(30);
        flags |= selection & 0x20 ? 1 : 0;
        flags |= family >> 8 == 8 || family == 8 ? 2 : 0;
        flags |= selection & 1 ? 4 : 0;
    } else if (const FzenTtBytes& pclt = tables[fzenTtPclt]; pclt.has(0, 54)) {
        const int serif = pclt.u8(52) & 63;
        flags |= pclt.u8(50) ? 1 : 0;
        flags |= serif < 2 || serif == 9 ? 2 : 0;
        flags |= pclt.u8(13) & 3 ? 4 : 0;
    }
    return flags;
}

// The first width that is not 0, leaving out the three glyphs that have none in many fonts.
unsigned fixedAdvance(const FzenTtTables& tables) {
    const FzenTtBytes& hmtx = tables[fzenTtHmtx];
    const unsigned count = tables[fzenTtHhea].has(0, 36) ? tables[fzenTtHhea].u16(34) : 0;
    for (unsigned glyph = 3; glyph < count && hmtx.has(4 * glyph, 2); ++glyph)
        if (const unsigned advance = hmtx.u16(4 * glyph))
            return advance;
    return 0;
}

}  // namespace

FzenTtTables fzenTtTablesRead(const FzenFont& font) {
    if (!font.fontData)
        throw FzenFailure{fzenTtErrorNoFile};
    const FzenTtBytes file{font.fontData, font.fontDataSize};
    const std::uint32_t directory = directoryOffset(file, font.faceIndex);
    if (!file.has(directory, 12))
        throw FzenFailure{fzenTtErrorDirectory};
    const unsigned count = file.u16(directory + 4ull);
    if (count == 0)
        throw FzenFailure{fzenTtErrorNoGlyphs};
    if (!file.has(directory + 12ull, 16ull * count))
        throw FzenFailure{fzenTtErrorDirectory};

    FzenTtTables tables{};
    // Backwards, so that the first of two tables with one name counts.
    for (unsigned i = count; i-- > 0;) {
        const std::uint8_t* record = file.data + directory + 12 + 16 * std::size_t{i};
        const std::uint32_t offset = fzenBig32(record + 8);
        const std::uint32_t length = fzenBig32(record + 12);
        for (int index = 0; index < fzenTtTableCount; ++index) {
            if (fzenBig32(record) != tags[index])
                continue;
            const bool inside = file.has(offset, length);
            tables.entries[index] =
                inside ? FzenTtBytes{file.data + offset, length} : FzenTtBytes{};
            tables.isOutside[index] = !inside;
        }
    }
    return tables;
}

std::uint16_t fzenTtAttributes(const FzenTtTables& tables) {
    std::uint16_t flags = styleOf(tables);
    const FzenTtBytes& post = tables[fzenTtPost];
    if (!post.has(0, 16) || post.u32(12) == 0)
        return flags;
    const unsigned advance = fixedAdvance(tables);
    const unsigned unitsPerEm = tables[fzenTtHead].has(0, 54) ? tables[fzenTtHead].u16(18) : 0;
    const unsigned pitch = advance ? (12 * unitsPerEm + advance) / (2 * advance) : 0;
    if (advance == 0)
        flags |= 8;
    else if (pitch == 10)
        flags |= 16;
    else if (pitch == 12)
        flags |= 32;
    return flags;
}
