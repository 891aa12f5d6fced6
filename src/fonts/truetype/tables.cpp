/*
 * Finds the tables of one face and makes their bytes readable, from a plain font file or a
 * compressed container. Both ways share `readDirectory`, which checks each range against the size
 * before it has the bytes copied. Entries of a plain file point into the caller's bytes, which
 * must outlive them; those of a container are decoded into blocks that live until
 * `fzenTtContainerClose`. Glyph data and embedded bitmaps of a container are decoded piece by
 * piece through `FzenTtBlock`, which must go before its container does. Errors are thrown as
 * `FzenFailure`.
 */
#include "fonts/truetype/tables.h"

#include <algorithm>

#include "fonts/own/packed_font.h"

// A font file opens with a directory: a 12-byte header with the number of tables at offset 4, then
// 16-byte records of tag, checksum, offset and length. A collection, 'ttcf', has the number of its
// faces at offset 8 and from offset 12 the place of each face's directory. All offsets count from
// the start of the file.

struct FzenTtContainer {
    // Kept because closing, and the end of an `FzenTtBlock`, have no other way to the context.
    FzenContext* context;
    FzenHandleTable handles;  // all blocks of the container, the decoded tables among them
    const FzenRacDecoder* decoder;
};

namespace {

// 'head' gives 0x68656164. The array of 5 counts the closing null, so a name that is not four
// characters long does not compile.
constexpr std::uint32_t tagOf(const char (&name)[5]) {
    return std::uint32_t{static_cast<std::uint8_t>(name[0])} << 24 |
           static_cast<std::uint8_t>(name[1]) << 16 | static_cast<std::uint8_t>(name[2]) << 8 |
           static_cast<std::uint8_t>(name[3]);
}

// In the order of `FzenTtTableIndex`: the position found here is used as the table's index.
constexpr std::uint32_t tags[fzenTtTableCount] = {
    tagOf("head"), tagOf("hhea"), tagOf("loca"), tagOf("maxp"), tagOf("cvt "), tagOf("prep"),
    tagOf("hmtx"), tagOf("cmap"), tagOf("fpgm"), tagOf("OS/2"), tagOf("post"), tagOf("PCLT"),
    tagOf("name"), tagOf("vhea"), tagOf("vmtx"), tagOf("glyf"), tagOf("CFF "), tagOf("GSUB"),
    tagOf("EBLC"), tagOf("EBDT"), tagOf("nstk"),
};

// The directory of a file of `size` bytes, of which `read` copies a range.
template <class Read>
FzenTtTables readDirectory(std::uint64_t size, std::uint16_t face, Read read) {
    std::uint8_t bytes[16];
    // Sums are in 64 bits, so a large offset cannot wrap round to a small one. At most 16 bytes
    // may be asked for, and they replace the previous ones.
    const auto fetch = [&](std::uint64_t offset, std::uint64_t length, std::uint16_t error) {
        if (offset + length > size)
            throw FzenFailure{error};
        read(offset, length, bytes);
    };
    fetch(0, 12, fzenTtErrorDirectory);
    std::uint64_t directory = 0;
    // For a collection the header of the face's own directory ends up in `bytes`, so the count
    // below is read alike in both cases. In a plain file `face` is ignored.
    if (fzenBig32(bytes) == tagOf("ttcf")) {
        if (face >= fzenBig32(bytes + 8))
            throw FzenFailure{fzenTtErrorFace};
        fetch(12 + 4 * face, 4, fzenTtErrorOutside);
        directory = fzenBig32(bytes);
        fetch(directory, 12, fzenTtErrorDirectory);
    }
    const unsigned count = fzenBig16(bytes + 4);
    if (count == 0)
        throw FzenFailure{fzenTtErrorNoGlyphs};

    FzenTtTables tables{};
    tables.listed = count;
    // Backwards, so that the first of two tables with one name counts.
    for (unsigned i = count; i-- > 0;) {
        fetch(directory + 12 + 16 * i, 16, fzenTtErrorDirectory);
        // An unknown tag gives `fzenTtTableCount`, the end of the list.
        const auto index = std::ranges::find(tags, fzenBig32(bytes)) - tags;
        if (index == fzenTtTableCount)
            continue;
        const FzenTtPlace place{fzenBig32(bytes + 8), fzenBig32(bytes + 12), true};
        // With 1000 bytes, a table of 200 at offset 900 is outside: its place is cleared, but
        // `need` can still tell it from a missing one. A first record of this kind also wipes out
        // a later good one of the same name.
        tables.isOutside[index] = std::uint64_t{place.offset} + place.length > size;
        tables.places[index] = tables.isOutside[index] ? FzenTtPlace{} : place;
    }
    return tables;
}

FzenTtTables unpackTables(FzenTtContainer& container, std::uint16_t face) {
    const FzenRacDecoder& decoder = *container.decoder;
    FzenTtTables tables = readDirectory(
        decoder.reach(), face, [&](auto... range) { fzenRacRangeRead(decoder, range...); });
    tables.container = &container;
    // A container's 'CFF ' counts as absent.
    tables.places[fzenTtCff] = {};
    for (int index = 0; index < fzenTtTableCount; ++index) {
        const FzenTtPlace& place = tables.places[index];
        if (!place.isThere || index == fzenTtGlyf || index == fzenTtEblc || index == fzenTtEbdt)
            continue;
        // The extra byte gives an empty table a block too, and `1ull` keeps a length of 0xFFFFFFFF
        // from wrapping to 0.
        auto* bytes = static_cast<std::uint8_t*>(fzenHandleAdd(
            *container.context, container.handles, place.length + 1ull, FzenBudget::font));
        if (!bytes)
            throw FzenFailure{fzenErrorNoFontMemory};
        fzenRacRangeRead(decoder, place.offset, place.length, bytes);
        tables.entries[index] = {bytes, place.length};
    }
    return tables;
}

// Serif style, weight and slope out of the two tables that may hold them.
std::uint16_t styleOf(const FzenTtTables& tables) {
    std::uint16_t flags = 0;
    // 'PCLT' is asked only when 'OS/2' is missing or too short. Bits 5 and 0 of the selection at
    // offset 62 are bold and italic; family class 8 is sans serif.
    if (const FzenTtBytes& os2 = tables[fzenTtOs2]; os2.has(0, 64)) {
        const std::uint16_t selection = os2.u16(62);
        const std::uint16_t family = os2.u16(30);
        flags |= selection & 0x20 ? 1 : 0;
        flags |= family >> 8 == 8 || family == 8 ? 2 : 0;
        flags |= selection & 1 ? 4 : 0;
    } else if (const FzenTtBytes& pclt = tables[fzenTtPclt]; pclt.has(0, 54)) {
        flags = fzenTtStyleFlags(pclt.u8(52), pclt.u8(50), pclt.u8(13));
    }
    return flags;
}

// The first width that is not 0, leaving out the three glyphs that have none in many fonts.
unsigned fixedAdvance(const FzenTtTables& tables) {
    const FzenTtBytes& hmtx = tables[fzenTtHmtx];
    const unsigned count = tables[fzenTtHhea].has(0, 36) ? tables[fzenTtHhea].u16(34) : 0;
    // A pair of advance and bearing takes 4 bytes; the loop also stops where 'hmtx' ends before
    // the count in 'hhea' is reached.
    for (unsigned glyph = 3; glyph < count && hmtx.has(4 * glyph, 2); ++glyph)
        if (const unsigned advance = hmtx.u16(4 * glyph))
            return advance;
    return 0;
}

}  // namespace

FzenTtTables fzenTtTablesRead(const FzenTtBytes& file, std::uint16_t face) {
    FzenTtTables tables = readDirectory(
        file.size, face, [&](std::uint64_t offset, std::uint64_t length, std::uint8_t* to) {
            std::copy_n(file.data + offset, length, to);
        });
    for (int index = 0; index < fzenTtTableCount; ++index)
        if (const FzenTtPlace& place = tables.places[index]; place.isThere)
            tables.entries[index] = file.part(place.offset, place.length);
    return tables;
}

FzenTtTables fzenTtContainerRead(FzenContext& context, const FzenTtBytes& data,
                                 std::uint16_t face) {
    auto* container = fzenRecords<FzenTtContainer>(context, 1, FzenBudget::font);
    if (!container)
        throw FzenFailure{fzenTtErrorContainerMemory};
    // Set before anything can fail, since closing needs it.
    container->context = &context;
    try {
        container->decoder = &fzenRacOpen(context, container->handles, {data.data, data.size});
        return unpackTables(*container, face);
    } catch (const FzenFailure&) {
        // Also frees the tables decoded before the failure, as they hang on the container's
        // handles.
        fzenTtContainerClose(container);
        throw;
    }
}

void fzenTtContainerClose(FzenTtContainer* container) {
    if (!container)
        return;
    FzenContext& context = *container->context;
    // The handle table is part of the container, so its blocks go first.
    fzenTablesFree(context, container->handles);
    fzenBlockFree(context, container);
}

FzenTtBlock::FzenTtBlock(const FzenTtTables& tables, FzenTtTableIndex index, std::uint64_t offset,
                         std::uint64_t length, Contents contents)
    : container_(tables.container), packedSize_(length) {
    // An empty stretch succeeds without a look at the table, even if there is none.
    if (length == 0)
        return;
    if (!container_) {
        bytes_ = tables.need(index).part(offset, length);
        return;
    }
    const FzenTtPlace& place = tables.places[index];
    // Checked against the place, because 'glyf' has no entry here. An absent table has length 0
    // and fails too.
    if (offset + length > place.length)
        throw FzenFailure{fzenTtErrorOutside};
    FzenContext& context = *container_->context;
    const FzenRacDecoder& decoder = *container_->decoder;
    offset += place.offset;
    bytes_.data = contents == glyph
                      ? fzenRacBlockGet(context, decoder, offset, length, FzenBudget::work)
                      : fzenRacRangeGet(context, decoder, offset, length, FzenBudget::work);
    bytes_.size = length;
}

// Bytes of a plain file belong to the caller and are left alone.
FzenTtBlock::~FzenTtBlock() {
    if (container_)
        fzenHandleFree(*container_->context, container_->handles,
                       const_cast<std::uint8_t*>(bytes_.data));
}

// The former block passes to `other` and is freed with it.
FzenTtBlock& FzenTtBlock::operator=(FzenTtBlock&& other) noexcept {
    std::swap(container_, other.container_);
    std::swap(bytes_, other.bytes_);
    std::swap(packedSize_, other.packedSize_);
    return *this;
}

std::uint16_t fzenTtAttributes(const FzenTtTables& tables) {
    std::uint16_t flags = styleOf(tables);
    const FzenTtBytes& post = tables[fzenTtPost];
    if (!post.has(0, 16) || post.u32(12) == 0)
        return flags;
    const unsigned advance = fixedAdvance(tables);
    const unsigned unitsPerEm = tables[fzenTtHead].has(0, 54) ? tables[fzenTtHead].u16(18) : 0;
    // 1000 units an em and an advance of 600 give (12000 + 600) / 1200, cut to 10 characters an
    // inch, flag 16; an advance of 500 gives 12, flag 32. Without any advance the flag is 8.
    return flags | (advance ? fzenTtPitchFlag(unitsPerEm, advance) : 8);
}
