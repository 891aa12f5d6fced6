/*
 * Builds an FzenCocFont from the records of a collection, by font number. load allocates the font
 * and readFont walks its header, calling load again for a companion and, through the derivation,
 * for a base font. Tables must be read in file order, since one cursor moves along them and later
 * sizes depend on earlier counts. Errors travel as FzenFailure: load frees its own unfinished font
 * and throws on, so that a failure deep in a chain unwinds level by level.
 */
#include "fonts/own/collection.h"

#include <algorithm>
#include <bit>

#include "fonts/core/memory.h"
#include "fonts/core/sizing.h"

// A font: a header with the table that it chooses for each class of curve shapes; perhaps what it
// is derived from; its zones; its metrics; its own code table, the advances and part offsets of its
// compound glyphs; its glyphs. The codes that many fonts have stand in a character directory.

namespace {

// Bounds the recursion when fonts derive from each other in a circle: the font asked for has depth
// 0, and one at depth 8 may not have a base any more.
constexpr int deepestDerivation = 8;
constexpr std::uint16_t noCompanion = 0xFFFF;

// A companion is read like any font, but its own companion and its zones are left alone.
enum class Role { drawing, companion };

// Declared ahead because derivations and companions call it recursively. depth grows by one for
// either.
FzenCocFont* load(FzenContext& context, const FzenCocCollection& collection, std::uint32_t number,
                  Role role, int depth);

// The cursor is a reference, so a count read from it in a caller's argument is consumed before the
// table itself is taken.
FzenCocCodeTable readCodeTable(FzenCocCursor& cursor, unsigned count, unsigned entrySize) {
    return {cursor.take(count * entrySize), count, entrySize};
}

unsigned entrySizeOf(const FzenCocCollection& collection) {
    return collection.wideEntries ? 6 : 4;
}

// choices has one byte a class. classInfo holds a shape size for each class in one byte, then the
// number of the class's first table in two. With 4 classes, class 2 finds that number at byte 4 +
// 2 * 2 = 8; if it is 10, choice 3 means table 13.
void readClasses(FzenCocFont& font, const FzenCocBytes& choices) {
    constexpr std::uint8_t noTable = 255;
    const FzenCocCollection& collection = *font.collection;
    for (std::uint64_t i = 0; i < choices.size; ++i) {
        if (choices.u8(i) == noTable)
            continue;
        const FzenCocBytes info = collection.zoneData.from(collection.classInfoOffset);
        const std::uint64_t table = choices.u8(i) + info.little16(choices.size + 2 * i);
        const FzenCocBytes starts = collection.data.from(collection.classOffsetTable + 2 * table);
        // A table ends where the next one starts. The last has no successor in the offset table,
        // so its end comes from classEnd.
        const std::uint64_t start = starts.u16(0);
        const std::uint64_t end =
            table + 1 == collection.classTableCount ? collection.classEnd : starts.u16(2);
        if (!collection.data.has(collection.classBase + start, end - start)) {
            // Recorded besides being thrown: fzenCocSeek refuses a collection that has an error,
            // so later loads from it fail, too.
            collection.error = FzenCocCollection::errorClassTable;
            throw FzenFailure{fzenCocErrorData};
        }
        const std::uint8_t size = info.u8(i);
        // The last field is the number of bits that an index of a shape takes: 20 bytes of 4-byte
        // shapes are 5 shapes, and bit_width(4) is 3; a single shape takes 0 bits. The condition
        // rules out a division by zero and a count of 0, whose count - 1 would wrap.
        if (i < FzenCocFont::shapeClasses && size != 0 && end - start >= size)
            font.classes[i] = {collection.data.part(collection.classBase + start, end - start),
                               size,
                               static_cast<std::uint8_t>(std::bit_width((end - start) / size - 1))};
    }
}

void fzenCocDerivationLoad(FzenContext& context, FzenCocFont& font, FzenCocCursor cursor,
                           int depth) {
    // Which fields are present depends on those before: the scale on the collection's version, the
    // x offset and the count of exempt codes on a slant other than 0. Reading one too many would
    // shift all that follows.
    FzenCocDerivation& derivation = font.derivation;
    const std::uint16_t base = cursor.u16();
    derivation.slant = cursor.s16();
    derivation.scale = font.collection->version >= 19 ? cursor.u16() : FzenCocDerivation::fullScale;
    derivation.xOffset = derivation.slant ? cursor.s16() : 0;
    const unsigned adjustments = cursor.u16();
    const unsigned exempt = derivation.slant ? cursor.u16() : 0;
    derivation.adjustments = readCodeTable(cursor, adjustments, 4);
    derivation.exempt = readCodeTable(cursor, exempt, 2);
    if (depth >= deepestDerivation || derivation.scale == 0)
        throw FzenFailure{fzenCocErrorBase};
    derivation.base = load(context, *font.collection, base, Role::drawing, depth + 1);
}

// ----- Zones ----------------------------------------------------------------------------------

// An entry's descriptor says what its value is most likely like: nothing, the default, or an
// earlier entry; and how many bits its difference from that takes.
void decodeZoneValues(const FzenCocCollection& collection, FzenCocCursor& cursor,
                      std::uint8_t* values, std::uint64_t count) {
    // The coding stands in bits 3 and 4 of the descriptor; bits 0 to 2 hold the width of the
    // difference less one.
    enum Coding { plain = 0, neverDefault = 8, nearDefault = 16, nearEarlier = 24 };
    // Past the two 16-bit starts of every zone class come the descriptors, one byte an entry, and
    // then as many bytes with the default value or the distance back to the earlier entry.
    const FzenCocBytes descriptors =
        collection.zoneData.part(4ull * collection.zoneClassCount, 2 * count);
    FzenBitCursor<fzenCocErrorData> bits{cursor.bytes.from(cursor.offset)};
    for (std::uint64_t i = 0; i < count; ++i) {
        const int coding = descriptors.u8(i) & 24;
        const std::uint8_t given = descriptors.u8(count + i);
        // Distance 0 means the entry just before. The view ends at i, so it covers only values
        // that are decoded already.
        const auto like = [&] {
            return coding == nearEarlier ? FzenCocBytes{values, i}.u8(i - 1 - given) : given;
        };
        // With descriptor 18 (near the default, 3 bits) and default 100, the bits 0 0 give 0, 0 1
        // give 100, and 1 1 101 give 100 - 5 = 95.
        if (!bits.take(1)) {
            values[i] = coding >= nearDefault && bits.take(1) ? like() : 0;
        } else if (coding == plain) {
            values[i] = static_cast<std::uint8_t>(bits.take(8));
        } else {
            const bool negative = bits.take(1);
            const std::uint32_t difference = bits.take((descriptors.u8(i) & 7) + 1);
            values[i] =
                static_cast<std::uint8_t>(negative ? like() - difference : like() + difference);
        }
    }
    // The bits were read from a view of their own; this moves the caller's cursor to the first
    // whole byte after them, where the flag lists begin.
    cursor.take(bits.bytesUsed());
}

// Sets a flag of `count` entries, each named by its class and its place in that.
void readZoneFlags(const FzenCocCollection& collection, FzenCocCursor& cursor, unsigned count,
                   bool x, std::uint8_t flag, std::uint8_t* flags) {
    for (; count > 0; --count) {
        const std::uint64_t zoneClass = cursor.u8();
        // The starts of the classes for y come first, then those for x: with 10 classes, class 2
        // in x reads its start at byte 2 * (2 + 10) = 24.
        const std::uint32_t entry =
            cursor.u8() +
            collection.zoneData.little16(2 * (zoneClass + (x ? collection.zoneClassCount : 0)));
        if (zoneClass >= collection.zoneClassCount ||
            entry >= (x ? collection.zoneXCount : collection.zoneYCount))
            throw FzenFailure{fzenCocErrorData};
        // Flags are joined by or, since an entry may be named in several lists. Entries for x
        // follow all those for y, as in the values.
        flags[entry + (x ? collection.zoneYCount : 0)] |= flag;
    }
}

void fzenCocZonesLoad(FzenContext& context, const FzenCocCollection& collection,
                      FzenCocCursor cursor, FzenCocZones& zones) {
    // The places in the head of the counts of flagged entries: y, then x, for each of three flags.
    constexpr int flagCounts[] = {7, 8, 12, 13, 9, 10};
    const FzenCocBytes head = cursor.take(18);
    zones.y.height = head.s16(0);
    zones.x.height = head.s16(2);
    zones.slant = head.s16(4);
    zones.y.stem = head.s16(14);
    zones.x.stem = head.s16(16);
    zones.y.classStems = cursor.take(2 * head.u8(11));
    zones.x.classStems = cursor.take(2 * head.u8(11));
    zones.references = cursor.take(head.u8(6));

    const std::uint64_t count = std::uint64_t{collection.zoneYCount} + collection.zoneXCount;
    // The first half receives the values, the second the flags. Nothing here clears the flags, so
    // the block has to come zeroed. It is stored in zones at once, so that fzenCocFontFree finds
    // it if decoding throws.
    zones.entries = fzenRecords<std::uint8_t>(context, 2 * count, FzenBudget::font);
    if (!zones.entries)
        throw FzenFailure{fzenCocErrorZoneMemory};
    decodeZoneValues(collection, cursor, zones.entries, count);
    // Odd rounds are for x, and i / 2 picks the flag: round 3 reads its count at byte 13 of the
    // head and sets flag 2 in x entries.
    for (int i = 0; i < 6; ++i)
        readZoneFlags(collection, cursor, head.u8(flagCounts[i]), i % 2, 1 << i / 2,
                      zones.entries + count);
}

// Needs font.metrics to be filled already. The product is formed in 64 bits, and the division
// rounds down.
void takeReferenceMetrics(FzenCocFont& font) {
    const auto converted = [&font](int index) {
        return static_cast<std::uint16_t>(std::uint64_t{font.collection->referenceMetrics[index]} *
                                          font.metrics.unitsPerEm / fzenOwnUnitsPerEm);
    };
    font.zones.y.otherHeight = converted(3);
    font.zones.y.otherStem = converted(2);
    font.zones.x.otherHeight = converted(1);
    font.zones.x.otherStem = converted(0);
}

// ----- Metrics and tables ---------------------------------------------------------------------

// `block` begins with its size.
FzenCocMetrics fzenCocMetricsLoad(const FzenCocCollection& collection, const FzenCocBytes& block) {
    if (!collection.metricsPresent || block.u16(0) == 0)
        throw FzenFailure{fzenCocErrorMetrics};
    return {.unitsPerEm = block.u16(2),
            .spaceWidths = {block.u16(4), block.u16(6), block.u16(8), block.u16(10)},
            .dropoutThreshold = block.u16(63),
            .hintBounds = {block.u16(65), block.u16(67)},
            .style = block.u16(77)};
}

// The scale counts 32768ths, and adding 16384 rounds to the nearest: a width of 501 at scale 16384
// is 250.5 and becomes 251. Even the largest product fits 32 bits. The units per em stay those of
// the base.
FzenCocMetrics scaledMetrics(const FzenCocDerivation& derivation) {
    FzenCocMetrics metrics = derivation.base->metrics;
    for (std::uint16_t& width : metrics.spaceWidths)
        width = static_cast<std::uint16_t>((std::uint32_t{width} * derivation.scale + 16384) >> 15);
    return metrics;
}

// Two words, then five tables with a count each. The lists have one entry more, where the parts of
// the last one end.
void fzenCocCharDirLoad(FzenCocFont& font, std::uint32_t number) try {
    const FzenCocCollection& collection = *font.collection;
    const unsigned entrySize = entrySizeOf(collection);
    FzenCocCursor cursor{
        fzenCocSeek(collection, collection.charDirs, number, fzenCocErrorDirectory), 8};
    font.shared = readCodeTable(cursor, cursor.u16(), entrySize);
    font.pairs = readCodeTable(cursor, cursor.u16(), entrySize);
    font.pairParts = cursor.take(4 * cursor.u16());
    font.lists = readCodeTable(cursor, cursor.u16() + 1, entrySize);
    // Takes the closing entry out of the count, while its bytes stay in the table: for 3 lists 4
    // entries are read, and the fourth tells where the third one's parts end.
    --font.lists.count;
    font.listParts = cursor.take(2 * cursor.u16());
} catch (const FzenFailure&) {
    // Whatever went wrong inside is reported as an error of the directory.
    throw FzenFailure{fzenCocErrorDirectory};
}

// Must follow fzenCocCharDirLoad: the advances are counted by the directory's lists, the offsets
// by their parts.
void readOwnTables(FzenCocFont& font, FzenCocCursor cursor) {
    font.own = readCodeTable(cursor, cursor.u16(), entrySizeOf(*font.collection));
    font.listAdvances = cursor.take(2 * font.lists.count);
    // Each part is a word of two bytes and has two offsets, so the size in bytes is also the
    // number of values. Only values whose mask bit is set are stored: 5 parts have 10 values and 2
    // mask bytes, and with 3 bits set, 6 bytes of offsets follow.
    const std::uint64_t values = font.listParts.size;  // x and y for each word
    font.offsetMask = cursor.take((values + 7) / 8);
    std::uint64_t stored = 0;
    for (std::uint64_t i = 0; i < values; ++i)
        stored += font.offsetMask.bits(i, 1);
    font.offsets = cursor.take(2 * stored);
    font.glyphs = cursor.bytes.from(cursor.offset);
}

void readFont(FzenContext& context, FzenCocFont& font, std::uint32_t number, Role role, int depth) {
    const FzenCocCollection& collection = *font.collection;
    FzenCocCursor cursor{fzenCocSeek(collection, collection.fonts, number, fzenCocErrorData)};
    const std::uint32_t withoutMetrics = cursor.u32();  // the offset that stands for none
    cursor.take(1);
    const std::uint16_t metricsOffset = cursor.u16();
    const std::uint16_t directory = cursor.u16();
    // The number is consumed for a companion as well, to keep the cursor in step; it is merely not
    // followed, which ends the recursion there.
    if (const std::uint16_t companion = cursor.u16();
        companion != noCompanion && role != Role::companion)
        font.companion = load(context, collection, companion, Role::companion, depth + 1);
    readClasses(font, cursor.take(collection.classCount));
    // The size includes its own two bytes, and 0 means that the font is not derived.
    if (const std::uint64_t size = cursor.u16())
        fzenCocDerivationLoad(context, font, {cursor.take(size - 2)}, depth);
    if (font.derivation.isScaled() && metricsOffset == withoutMetrics) {
        font.metrics = scaledMetrics(font.derivation);
        return;
    }
    // The offset counts from the start of the font's record, not from the cursor.
    const FzenCocBytes metrics = cursor.bytes.from(metricsOffset);
    font.metrics = fzenCocMetricsLoad(collection, metrics);
    // A scaled font reads no further, so its zones and tables stay as load made them.
    if (font.derivation.isScaled())
        return;
    if (role != Role::companion) {
        // The cursor goes by value and stands right after the derivation, where the zones begin.
        fzenCocZonesLoad(context, collection, cursor, font.zones);
        takeReferenceMetrics(font);
    }
    fzenCocCharDirLoad(font, directory);
    // The font's own tables start where the metrics block ends, hence its size as the offset.
    readOwnTables(font, {metrics, metrics.u16(0)});
}

FzenCocFont* load(FzenContext& context, const FzenCocCollection& collection, std::uint32_t number,
                  Role role, int depth) {
    auto* font = fzenRecords<FzenCocFont>(context, 1, FzenBudget::font);
    if (!font)
        throw FzenFailure{depth && role == Role::drawing ? fzenCocErrorBase
                                                         : fzenCocErrorFontMemory};
    // readFont and all below it reach the collection through this pointer, so it is set first.
    font->collection = &collection;
    try {
        readFont(context, *font, number, role, depth);
    } catch (const FzenFailure&) {
        fzenCocFontFree(context, font);
        throw;
    }
    return font;
}

}  // namespace

FzenCocBytes fzenCocSeek(const FzenCocCollection& collection, const FzenCocIndex& index,
                         std::uint32_t number, std::uint16_t error) {
    // The index may lie in the data of another reader, but the offsets that it yields are places
    // in this collection's data.
    const FzenCocCollection& reader = index.reader ? *index.reader : collection;
    const std::uint64_t entry = index.offset + 4ull * number;
    if (std::int64_t{number} >= index.count || reader.error || collection.error ||
        !reader.data.has(entry, 4))
        throw FzenFailure{error};
    // Summed in 64 bits, so that a large base cannot wrap round to a small offset. One equal to
    // the size is refused, too, as no byte would be left to read.
    const std::uint64_t offset = std::uint64_t{index.base} + reader.data.u32(entry);
    if (offset >= collection.data.size)
        throw FzenFailure{error};
    return collection.data.from(offset);
}

// The font keeps a pointer to the collection, which therefore has to outlive it. The caller owns
// the result and gives it back with fzenCocFontFree.
FzenCocFont* fzenCocFontLoad(FzenContext& context, const FzenCocCollection& collection,
                             std::uint32_t number) {
    return load(context, collection, number, Role::drawing, 0);
}

// Takes null and fonts that were only partly loaded. load makes a new record for each companion
// and base, even for a number already in use, so nothing is shared and no block is freed twice.
void fzenCocFontFree(FzenContext& context, FzenCocFont* font) {
    if (!font)
        return;
    fzenCocFontFree(context, font->companion);
    fzenCocFontFree(context, font->derivation.base);
    fzenBlockFree(context, font->zones.entries);
    fzenBlockFree(context, font);
}
