/*
 * Turns character codes into glyph indices of a TrueType font, and glyphs into their vertical
 * forms. fzenCmapRequestResolve has to run first for a request: it settles platform and encoding
 * and leaves in the font's charmap a lookup function together with the bytes that function reads.
 * fzenTtGlyphIndexGet then takes each code through the caller's symbol table if the set needs it,
 * through that lookup, and through the 'GSUB' table when substitution is asked for. Glyph 0 stands
 * for a missing character all along the way.
 */
#include "fonts/truetype/charmap.h"

#include <algorithm>

#include "fonts/core/context.h"
#include "fonts/truetype/font.h"
#include "fonts/truetype/glyph.h"

// 'cmap' holds character maps for several platforms and encodings, each in one of several formats.
// Symbol sets from 0xFF00 on name one of them; lower ones reach the font through the caller's
// tables, which give the codes that a map understands.

namespace {

// Marks a font that is used without a map. Selecting then succeeds with no lookup, and the next
// equal request counts as settled.
constexpr std::uint16_t platformNone = 0xFFFF;

constexpr std::uint16_t setUnicode = 0xFFFC;
constexpr std::uint16_t setUnicodeFull = 0xFF12;
constexpr std::uint16_t setSimplified = 0xFFFB;

// The table is read both ways: fzenCmapChoose goes from symbol set to encoding, fzenCmapCodeCheck
// from encoding back to symbol set. Neither loop stops at a match, so a value entered twice in
// either column would let the last entry win.
struct PreferredMap {
    std::uint16_t symbolSet, encoding;
};

// All on platform 3; any other set means Unicode, encoding 1.
constexpr PreferredMap preferredMaps[] = {
    {setUnicodeFull, 10}, {0xFFF2, 0}, {0xFFF3, 6},        {0xFFF4, 5},
    {0xFFF9, 4},          {0xFFFE, 2}, {setSimplified, 3},
};

bool isTraditionalChinese(std::uint16_t language) {
    return language == 0x0404 || language == 0x0C04;
}

// The language of the first name for a platform and encoding.
std::uint16_t fzenNameLanguageFind(const FzenTtBytes& name, std::uint16_t platform,
                                   std::uint16_t encoding) {
    // Records of 12 bytes follow a header of 6. The count comes from the font, so each record is
    // also checked against the table's end; with no match the language is 0.
    const unsigned count = name.has(0, 6) ? name.u16(2) : 0;
    for (unsigned i = 0; i < count && name.has(6 + 12 * i, 12); ++i)
        if (name.u16(6 + 12 * i) == platform && name.u16(8 + 12 * i) == encoding)
            return name.u16(10 + 12 * i);
    return 0;
}

// ----- The formats of a map -------------------------------------------------------------------
//
// Each lookup gets the map behind its header: format, length and language.

std::uint16_t wordAt(const FzenTtBytes& map, std::uint64_t offset) {
    // Past the end of the map a word reads as 0, so the lookups can follow offsets found in the
    // font without checking each one.
    return map.has(offset, 2) ? fzenBig16(map.data + offset) : 0;
}

// Glyph 0 must stay 0, or a missing character would turn into some other glyph. The sum wraps at
// 16 bits: glyph 10 with delta 65530 gives 4.
std::uint16_t moved(std::uint16_t glyph, std::uint16_t delta) {
    return glyph ? static_cast<std::uint16_t>(glyph + delta) : 0;
}

// A byte a code.
std::uint16_t fzenCmapFormat0(const FzenTtBytes& map, std::uint32_t code) {
    return code < 256 && map.has(code, 1) ? map.data[code] : 0;
}

// Codes of one and two bytes: 256 keys by the first byte lead to a list for the second.
std::uint16_t fzenCmapFormat2(const FzenTtBytes& map, std::uint32_t code) {
    const std::uint32_t high = code >> 8 & 255;
    const std::uint16_t key = wordAt(map, 2 * high);
    if (code > 0xFFFF || (code > 255 && key == 0))
        return 0;
    // Keys are byte offsets from the end of the 512 bytes of keys. A list starts with first code,
    // count, delta and an offset that counts from its own place at list + 6. With key 8, first
    // code 0x40 and offset 20, code 0x8141 has index 1 and its glyph is read at 520 + 6 + 20 + 2 =
    // 548.
    const std::uint64_t list = 512 + std::uint64_t{key};
    // A second byte below the first code wraps to a huge index and fails the count check.
    const std::uint32_t index = (code & 255) - wordAt(map, list);
    if (index >= wordAt(map, list + 2))
        return 0;
    return moved(wordAt(map, list + 6 + wordAt(map, list + 6) + 2 * std::uint64_t{index}),
                 wordAt(map, list + 4));
}

// The first of `count` segments that does not end before the code.
std::uint32_t fzenCmapSegmentFind(const FzenTtBytes& map, std::uint32_t count, std::uint32_t code) {
    // The answer lies between low and high, both included, and is `count` when every segment ends
    // before the code. With ends 0x7F, 0xFF and 0xFFFF, code 0x80 tries 0xFF, then 0x7F, and gives
    // segment 1.
    std::uint32_t low = 0;
    for (std::uint32_t high = count; low < high;) {
        const std::uint32_t middle = (low + high) / 2;
        if (wordAt(map, 8 + 2 * middle) < code)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

// Segments of codes in ascending order, as four arrays: ends, starts, deltas, and offsets into a
// list of glyphs.
std::uint16_t fzenCmapFormat4(const FzenTtBytes& map, std::uint32_t code) {
    code &= 0xFFFF;
    // The font stores twice the number of segments, which is the size in bytes of each array. The
    // ends begin at 8, and an unused word parts them from the starts, hence the 10. With three
    // segments, segment 1 has its start at 18, its delta at 24 and its offset at 30.
    const std::uint32_t bytes = wordAt(map, 0) & ~1u;
    const std::uint32_t segment = fzenCmapSegmentFind(map, bytes / 2, code);
    const std::uint64_t start = 10 + bytes + 2 * segment;
    const std::uint64_t delta = start + bytes;
    const std::uint64_t offset = delta + bytes;
    // The search finds only a segment that ends late enough; the code may still lie in the gap
    // before its start.
    if (2 * segment >= bytes || code < wordAt(map, start))
        return 0;
    if (wordAt(map, offset) == 0)
        return static_cast<std::uint16_t>(code + wordAt(map, delta));
    // The offset counts from its own place in the array, not from the start of the map.
    return moved(wordAt(map, offset + wordAt(map, offset) + 2 * (code - wordAt(map, start))),
                 wordAt(map, delta));
}

// One run of codes.
std::uint16_t fzenCmapFormat6(const FzenTtBytes& map, std::uint32_t code) {
    // A code just below the first wraps to the top of the 16-bit range: 0x1F with first code 0x20
    // gives 65535, which no count exceeds.
    const auto index = static_cast<std::uint16_t>(code - wordAt(map, 0));
    return index < wordAt(map, 2) ? wordAt(map, 4 + 2 * std::uint64_t{index}) : 0;
}

// Runs of 32-bit codes in ascending order: first code, last code, first glyph.
std::uint16_t findGroup(const FzenTtBytes& map, std::uint64_t offset, std::uint32_t code) {
    if (!map.has(offset, 4))
        return 0;
    const std::uint32_t count = map.u32(offset);
    offset += 4;
    for (std::uint32_t i = 0; i < count && map.has(offset, 12); ++i, offset += 12) {
        const std::uint32_t first = map.u32(offset);
        // Groups ascend, so once one starts beyond the code no later one can hold it. A group from
        // 0x20 to 0x7E with first glyph 3 gives code 0x41 the glyph 3 + 33 = 36.
        if (first > code)
            return 0;
        if (code <= map.u32(offset + 4))
            return static_cast<std::uint16_t>(map.u32(offset + 8) + (code - first));
    }
    return 0;
}

std::uint16_t fzenCmapFormat8(const FzenTtBytes& map, std::uint32_t code) {
    // Skips the 8192 bytes of flags that precede the groups in this format; they are not
    // consulted.
    return findGroup(map, 8192, code);
}

std::uint16_t fzenCmapFormat12(const FzenTtBytes& map, std::uint32_t code) {
    return findGroup(map, 0, code);
}

// Ties a format number to its reader. `header` must match what the reader expects, since its
// offsets count from behind the header: 6 bytes where the fields have 16 bits, 12 where length and
// language have 32.
struct Format {
    std::uint16_t format;
    std::uint16_t header;  // bytes
    decltype(FzenTtCharmap::lookup) lookup;
};

constexpr Format formats[] = {
    {0, 6, fzenCmapFormat0}, {2, 6, fzenCmapFormat2},  {4, 6, fzenCmapFormat4},
    {6, 6, fzenCmapFormat6}, {8, 12, fzenCmapFormat8}, {12, 12, fzenCmapFormat12},
};

// ----- Choosing a map -------------------------------------------------------------------------

// The map that the symbol set prefers; without it the first or second of the font that is not the
// Macintosh one.
void fzenCmapChoose(const FzenTtTables& tables, FzenTtCharmap& map) {
    map.platform = 3;
    map.encoding = 1;
    for (const PreferredMap& preferred : preferredMaps)
        if (preferred.symbolSet == map.symbolSet)
            map.encoding = preferred.encoding;
    // Without a 'name' table no fallback is sought: the preferred pair stands as it is, and
    // fzenCmapSelect reports an error if the font lacks it.
    const FzenTtBytes& cmap = tables[fzenTtCmap];
    const FzenTtBytes& name = tables[fzenTtName];
    if (!cmap || !name)
        return;

    // A font whose name is in traditional Chinese may answer a request for the simplified set with
    // encoding 4. Whichever of encodings 3 and 4 the font lists first is taken.
    const bool isTraditional =
        map.symbolSet == setSimplified && isTraditionalChinese(fzenNameLanguageFind(name, 3, 4));
    std::uint16_t fallback[2] = {0, 0};
    const unsigned count = cmap.has(0, 4) ? cmap.u16(2) : 0;
    for (unsigned i = 0; i < count && cmap.has(4 + 8 * i, 8); ++i) {
        const std::uint16_t platform = cmap.u16(4 + 8 * i);
        const std::uint16_t encoding = cmap.u16(6 + 8 * i);
        if (platform == map.platform &&
            (encoding == map.encoding || (isTraditional && encoding == 4))) {
            map.encoding = encoding;
            return;
        }
        // Only the first two records can become the fallback, and if both qualify the second
        // replaces the first. If neither does, the pair stays 0, 0 and fzenCmapSelect looks for
        // that.
        if (i < 2 && !(platform == 1 && encoding == 0)) {
            fallback[0] = platform;
            fallback[1] = encoding;
        }
    }
    map.platform = fallback[0];
    map.encoding = fallback[1];
}

std::uint16_t fzenCmapSelect(const FzenTtTables& tables, FzenTtCharmap& map) {
    if (map.platform == platformNone)
        return fzenOk;
    const FzenTtBytes& cmap = tables.need(fzenTtCmap);
    if (cmap.u16(0) != 0)
        return fzenTtErrorCharmap;
    const unsigned count = cmap.u16(2);
    for (unsigned i = 0; i < count; ++i) {
        if (cmap.u16(4 + 8 * i) != map.platform || cmap.u16(6 + 8 * i) != map.encoding)
            continue;
        const FzenTtBytes subtable = cmap.from(cmap.u32(8 + 8 * i));
        const std::uint16_t number = subtable.u16(0);
        // The first record with the right platform and encoding decides. If its format is unknown,
        // later records are not tried, and the lookup stays null so that the next request resolves
        // again.
        for (const Format& format : formats) {
            if (format.format != number)
                continue;
            map.subtable = subtable.from(format.header);
            map.lookup = format.lookup;
            return fzenOk;
        }
        return fzenTtErrorCharmapFormat;
    }
    return fzenTtErrorCharmap;
}

// Whether codes of the symbol set are codes of the chosen map.
std::uint16_t fzenCmapCodeCheck(const FzenTtCharmap& map) {
    if (map.symbolSet == fzenSymbolSetExplicit)
        return fzenOk;
    std::uint16_t own = setUnicode;
    if (map.platform == 3)
        for (const PreferredMap& preferred : preferredMaps)
            if (preferred.encoding == map.encoding)
                own = preferred.symbolSet;
    if (map.platform == 1 && map.encoding == 1)
        own = 0xFFFE;
    // Agreement alone is not enough, as only the two Unicode sets pass. A request for
    // setUnicodeFull that ended at encoding 1 is refused, because that encoding stands for
    // setUnicode.
    const bool agree = own == map.symbolSet && (own == setUnicode || own == setUnicodeFull);
    return agree ? fzenOk : fzenErrorSymbolSet;
}

// The character code as the map has it.
std::uint16_t mappedCode(const FzenContext& context, const FzenTtCharmap& map,
                         std::uint32_t& code) {
    if (map.symbolSet >= 0xFF00)
        return fzenCmapCodeCheck(map);
    if (!(context.selected.flags & fzenFlagGlyphCodes)) {
        const FzenSymbols& symbols = context.symbols;
        if (code < symbols.firstCode || code > symbols.lastCode || !symbols.mapping)
            return fzenErrorNotFound;
        // The caller's table holds two big-endian bytes a code, beginning at firstCode: with
        // firstCode 32, code 65 is read at byte 66. An entry of 0 means that the map has no such
        // character.
        code = fzenBig16(symbols.mapping + 2 * (code - symbols.firstCode));
    }
    return code ? fzenOk : fzenErrorNotFound;
}

// ----- Vertical forms --------------------------------------------------------------------------

// No font comes near these numbers; they keep a hostile one from searching for ever.
constexpr unsigned mostLookups = 64;
// Together the two limits allow 64 * 64 = 4096 coverage searches for one glyph.
constexpr unsigned mostSubtables = 64;

// The position of a glyph in a coverage table, or -1. Its glyphs, or ranges of glyphs, ascend.
std::int32_t coverageIndex(const FzenTtBytes& coverage, std::uint16_t glyph) {
    const unsigned format = coverage.u16(0);
    if (format != 1 && format != 2)
        return -1;
    // One search serves both formats: a plain glyph takes 2 bytes and is its own last glyph, a
    // range takes 6 and has its last glyph at byte 2.
    const unsigned size = format == 1 ? 2 : 6;
    const unsigned toLast = format == 1 ? 0 : 2;
    unsigned low = 0;
    unsigned high = coverage.u16(2);
    while (low < high) {
        const unsigned middle = (low + high) / 2;
        if (coverage.u16(4 + size * middle + toLast) < glyph)
            low = middle + 1;
        else
            high = middle;
    }
    const std::uint64_t entry = 4 + size * low;
    if (low >= coverage.u16(2) || coverage.u16(entry) > glyph)
        return -1;
    // A range also holds the index of its first glyph: in a range from 100 that starts at index 5,
    // glyph 103 has index 8.
    return format == 1 ? static_cast<std::int32_t>(low)
                       : coverage.u16(entry + 4) + glyph - coverage.u16(entry);
}

// What a subtable of single substitutions makes of a glyph; 0 = nothing.
std::uint16_t substituteIn(const FzenTtBytes& subtable, std::uint16_t glyph) {
    const std::int32_t index = coverageIndex(subtable.from(subtable.u16(2)), glyph);
    if (index < 0)
        return 0;
    if (subtable.u16(0) == 1)
        return static_cast<std::uint16_t>(glyph + subtable.u16(4));
    // Coverage and substitutes have separate counts in the font, so the index is checked against
    // this one as well.
    return index < subtable.u16(4) ? subtable.u16(6 + 2 * std::uint64_t(index)) : 0;
}

std::uint16_t substituteByLookup(const FzenTtBytes& lookup, std::uint16_t glyph) {
    constexpr std::uint16_t single = 1;
    constexpr std::uint16_t extension = 7;
    for (unsigned i = 0; i < std::min<unsigned>(lookup.u16(4), mostSubtables); ++i) {
        FzenTtBytes subtable = lookup.from(lookup.u16(6 + 2 * i));
        std::uint16_t type = lookup.u16(0);
        // An extension only wraps another subtable: it names the real type and a 32-bit offset,
        // counted from itself.
        if (type == extension) {
            type = subtable.u16(2);
            subtable = subtable.from(subtable.u32(4));
        }
        if (type != single)
            continue;
        if (const std::uint16_t form = substituteIn(subtable, glyph))
            return form;
    }
    return 0;
}

}  // namespace

std::uint16_t fzenCmapRequestResolve(FzenContext& context, FzenTtFont& font) {
    const FzenFontRequest& request = context.selected;
    FzenTtCharmap& map = font.charmap;
    FzenTtCharmap wanted{};
    wanted.symbolSet = request.symbolSet;
    if (request.symbolSet == fzenSymbolSetExplicit) {
        wanted.askedPlatform = request.platformId;
        wanted.askedEncoding = request.encodingId;
    } else if (request.symbolSet < 0xFF00) {
        wanted.askedPlatform = context.symbols.platform;
        wanted.askedEncoding = context.symbols.encoding;
    }
    // Compares what was asked for, not the platform and encoding in use, because fzenCmapChoose
    // may have replaced those. A null lookup without platformNone is left from a failed attempt
    // and is tried again.
    if ((map.lookup || map.platform == platformNone) && map.symbolSet == wanted.symbolSet &&
        map.askedPlatform == wanted.askedPlatform && map.askedEncoding == wanted.askedEncoding)
        return fzenOk;

    map = wanted;
    map.platform = wanted.askedPlatform;
    map.encoding = wanted.askedEncoding;
    const bool unmapped = request.symbolSet == fzenSymbolSetGlyphs || request.symbolSet == 0x8100 ||
                          request.symbolSet == 0x8200;
    // Only sets from 0xFF00 on, other than the explicit one, get a preference and a fallback. The
    // rest must find exactly the pair they asked for.
    if (unmapped || !font.tables[fzenTtCmap])
        map.platform = platformNone;
    else if (request.symbolSet >= 0xFF00 && request.symbolSet != fzenSymbolSetExplicit)
        fzenCmapChoose(font.tables, map);
    return fzenCmapSelect(font.tables, map);
}

std::uint16_t fzenTtGlyphIndexGet(FzenContext& context, const FzenTtFont& font, std::uint32_t code,
                                  std::uint32_t& glyph) {
    const std::uint32_t flags = context.selected.flags;
    const FzenTtCharmap& map = font.charmap;
    const bool mapped = font.tables[fzenTtCmap] && map.symbolSet != fzenSymbolSetGlyphs;
    glyph = code;
    // With an alternate lookup the font's map is passed over; glyph 0 then ends as not found,
    // unless fzenFlagAlternate lets it through.
    if (mapped && context.symbols.alternateLookup) {
        glyph = 0;
    } else if (mapped) {
        if (const std::uint16_t error = mappedCode(context, map, code))
            return error;
        glyph = map.lookup ? map.lookup(map.subtable, code) : 0;
    }
    if (glyph >= font.glyphCount)
        return fzenTtErrorGlyphIndex;

    bool turned = false;
    if (flags & fzenFlagSubstitute) {
        const std::uint32_t form =
            fzenTtVerticalForm(font.tables, static_cast<std::uint16_t>(glyph));
        turned = form != glyph;
        glyph = form;
        // The form comes from the font's own table and may lie beyond its glyphs, so the range is
        // checked a second time.
        if (glyph >= font.glyphCount)
            return fzenTtErrorGlyphIndex;
    }
    // Full-width characters stand upright in vertical text; their device matrix is turned.
    if (flags & fzenFlagVertical)
        turned = fzenTtHMetrics(font, glyph).advance == font.unitsPerEm;
    // For vertical text the advance width alone has decided this, replacing what the substitution
    // said. It is set even when the result below is an error.
    context.glyph.quarterTurn = turned;
    return glyph == 0 && mapped && !(flags & fzenFlagAlternate) ? fzenErrorNotFound : fzenOk;
}

std::uint16_t fzenTtVerticalForm(const FzenTtTables& tables, std::uint16_t glyph) {
    const FzenTtBytes& gsub = tables[fzenTtGsub];
    if (!gsub)
        return glyph;
    // A read that fails anywhere in the table ends the search, and the glyph keeps its usual form.
    try {
        const FzenTtBytes features = gsub.from(gsub.u16(6));
        const FzenTtBytes lookups = gsub.from(gsub.u16(8));
        for (unsigned i = 0; i < features.u16(0); ++i) {
            if (features.u32(2 + 6 * i) != 0x76657274)  // 'vert'
                continue;
            const FzenTtBytes feature = features.from(features.u16(6 + 6 * i));
            for (unsigned k = 0; k < std::min<unsigned>(feature.u16(2), mostLookups); ++k) {
                const unsigned lookup = feature.u16(4 + 2 * k);
                // The lookup number comes from the feature and may exceed the list; such an entry
                // is passed over and the next one tried.
                if (lookup >= lookups.u16(0))
                    continue;
                if (const std::uint16_t form =
                        substituteByLookup(lookups.from(lookups.u16(2 + 2 * lookup)), glyph))
                    return form;
            }
            // Only the first 'vert' feature counts, even if it has no form for this glyph. Scripts
            // and languages are not consulted.
            break;
        }
    } catch (const FzenFailure&) {
        // A broken table has no vertical forms.
    }
    return glyph;
}
