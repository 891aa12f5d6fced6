#include "fonts/own/collection_lookup.h"

#include <bit>
#include <span>

#include "fonts/core/context.h"
#include "fonts/core/symbol_sets.h"

// A code stands in one of four tables. Those of the shared and of the font's own glyphs give the
// number of a program, and the place in the table that of the glyph's data. The table of pairs
// gives two codes, a letter and its accent; that of lists a range of parts.

namespace {

// A compound counts twice as much as a base, so that a chain of bases leaves room for its parts.
constexpr int deepestNesting = 8;
constexpr int mostLookups = 1024;  // for one character

// A program has several variants, each with a head byte. A variant may be another one with other
// signs.
FzenCocProgram fzenCocProgramLoad(const FzenCocCollection& collection, std::uint32_t number,
                                  unsigned variant) {
    const FzenCocBytes entry =
        fzenCocSeek(collection, collection.programs, number, fzenCocErrorData);
    // The length of a variant counts its head, yet as many bytes behind that are read.
    const auto bytesOf = [&entry](unsigned index, unsigned head) {
        if (index >= entry.u8(1))
            throw FzenFailure{fzenCocErrorData};
        const std::uint16_t start = entry.u16(2 + 2 * index);
        return entry.upTo(start,
                          head + static_cast<std::uint16_t>(entry.u16(4 + 2 * index) - start));
    };
    FzenCocProgram program{};
    if (const FzenCocBytes signs = bytesOf(variant, 1); signs.u8(0) & 128) {
        program.signs = signs.from(1);
        variant = signs.u8(0) & 127;
    }
    const FzenCocBytes bytes = bytesOf(variant, 2);
    program.zoneClass = entry.u8(0);
    program.contourCount = bytes.u8(0) & 63;
    program.followsSlant = bytes.u8(0) & 64;
    program.pointCount = bytes.u8(1);
    program.bytes = bytes.from(2);
    return program;
}

// A size byte of 255 says that the size leads the data as a word. Like a program, the data reach
// beyond their size by their head: the advance and the program's variant.
FzenCocBytes glyphBytes(const FzenCocFont& font, std::uint32_t index) {
    FzenCocCursor cursor{font.glyphs, font.shared.count + font.own.count};
    for (std::uint32_t i = 0;; ++i) {
        const unsigned size = font.glyphs.u8(i) == 255 ? cursor.u16() : font.glyphs.u8(i);
        if (i == index)
            return font.glyphs.upTo(cursor.offset, size + 3);
        cursor.offset += size;
    }
}

std::int16_t partOffset(const FzenCocFont& font, std::uint32_t index) {
    if (!font.offsetMask.bits(index, 1))
        return 0;
    unsigned before = std::popcount(font.offsetMask.bits(index & ~7u, index % 8));
    for (std::uint32_t byte = 0; byte < index / 8; ++byte)
        before += std::popcount(font.offsetMask.u8(byte));
    return font.offsets.s16(2 * before);
}

// One search for a character, with all its parts.
class Finder {
  public:
    explicit Finder(FzenContext& context) : context_(context) {}

    void find(const FzenCocFont& font, std::uint16_t code, bool nested, int depth,
              FzenCocGlyph& glyph) {
        endless_ |= depth > 2 * deepestNesting || ++lookups_ > mostLookups;
        if (endless_)
            throw FzenFailure{fzenCocErrorPart};
        glyph.font = &font;
        glyph.code = code;
        glyph.nested = nested;
        if (!font.derivation.isScaled())
            return fzenCocCodeSearch(depth, glyph);
        findInBase(depth, glyph);
        glyph.advance = static_cast<std::int32_t>(
            (std::int64_t{font.derivation.scale} * glyph.advance + 16384) / 32768);
    }

  private:
    void fzenCocCodeSearch(int depth, FzenCocGlyph& glyph) {
        const FzenCocFont& font = *glyph.font;
        if (const std::int32_t i = font.shared.find(glyph.code); i >= 0)
            return readSimple(font.shared.value(i), i, depth, glyph);
        if (const std::int32_t i = font.own.find(glyph.code); i >= 0)
            return readSimple(font.own.value(i), font.shared.count + i, depth, glyph);
        if (const std::int32_t i = font.pairs.find(glyph.code); i >= 0)
            return readPair(font.pairs.value(i), depth, glyph);
        if (const std::int32_t i = font.lists.find(glyph.code); i >= 0)
            return readList(i, depth, glyph);
        throw FzenFailure{fzenErrorNoCharacter};
    }

    void findInBase(int depth, FzenCocGlyph& glyph) {
        const FzenCocFont* base = glyph.font->derivation.base;
        if (!base)
            throw FzenFailure{fzenCocErrorEntry};
        find(*base, glyph.code, true, depth + 1, glyph);
        glyph.baseAdvance = glyph.advance;
    }

    // Takes the word of advance and source. False when the glyph is the base's, and found there.
    bool takeAdvance(std::uint16_t word, int depth, FzenCocGlyph& glyph) {
        glyph.source = FzenCocGlyph::Source(word >> 14);
        const bool own = glyph.source != FzenCocGlyph::fromBase;
        if (!own)
            findInBase(depth, glyph);
        glyph.advance = word & 0x3FFF;
        return own;
    }

    void readSimple(std::uint16_t program, std::uint32_t index, int depth, FzenCocGlyph& glyph) {
        const FzenCocBytes bytes = glyphBytes(*glyph.font, index);
        if (!takeAdvance(bytes.u16(0), depth, glyph))
            return;
        glyph.ownAdvance = static_cast<std::uint16_t>(glyph.advance);
        glyph.program = fzenCocProgramLoad(*glyph.font->collection, program, bytes.u8(2));
        glyph.data = bytes.from(3);
    }

    void makeParts(FzenCocGlyph::Kind kind, std::uint32_t count, FzenCocGlyph& glyph) {
        glyph.parts = fzenRecords<FzenCocGlyph>(context_, count, FzenBudget::work);
        if (!glyph.parts)
            throw FzenFailure{fzenCocErrorPart};
        glyph.kind = kind;
        glyph.partCount = count;
    }

    // The two codes stand in the directory when the top bit is set, else in the collection.
    void readPair(std::uint16_t value, int depth, FzenCocGlyph& glyph) {
        const FzenCocFont& font = *glyph.font;
        const FzenCocCollection& collection = *font.collection;
        const FzenCocBytes& table = value & 0x8000 ? font.pairParts : collection.data;
        const std::uint64_t entry =
            4ull * (value & 0x7FFF) + (value & 0x8000 ? 0 : collection.pairTableOffset);
        if (collection.pairMarker == FzenCocCollection::noPairs || !table.has(entry, 4))
            throw FzenFailure{fzenCocErrorEntry};
        makeParts(FzenCocGlyph::pair, 2, glyph);
        for (int i = 0; i < 2; ++i)
            find(font, table.u16(entry + 2 * i), false, depth + 2, glyph.parts[i]);
        glyph.advance = glyph.parts[0].advance;
        glyph.baseAdvance = glyph.parts[0].baseAdvance;
        glyph.nested |= glyph.parts[0].nested;
    }

    void readList(std::uint32_t index, int depth, FzenCocGlyph& glyph) {
        const FzenCocFont& font = *glyph.font;
        if (!takeAdvance(font.listAdvances.u16(2 * index), depth, glyph))
            return;
        const std::uint32_t start = font.lists.value(index) & 0xFFF;
        makeParts(FzenCocGlyph::list, (font.lists.value(index + 1) & 0xFFF) - start, glyph);
        for (std::uint32_t i = 0; i < glyph.partCount; ++i) {
            FzenCocGlyph& part = glyph.parts[i];
            findPart(font, font.listParts.u16(2 * (start + i)), glyph.nested, depth + 2, part);
            part.offset = {partOffset(font, 2 * (start + i)),
                           partOffset(font, 2 * (start + i) + 1)};
            part.partFlags = font.lists.value(index) >> 12;
        }
    }

    bool tryToFind(const FzenCocFont& font, std::uint16_t code, bool nested, int depth,
                   FzenCocGlyph& part) {
        try {
            find(font, code, nested, depth, part);
            return true;
        } catch (const FzenFailure&) {
            fzenCocGlyphFree(context_, part);
            part = {};
            return false;
        }
    }

    // A part that the font lacks is looked for in the fallback fonts.
    void findPart(const FzenCocFont& font, std::uint16_t code, bool nested, int depth,
                  FzenCocGlyph& part) {
        if (tryToFind(font, code, nested, depth, part))
            return;
        const FzenCollections& collections = context_.collections;
        const std::uint32_t count =
            collections.noFallbackForParts || endless_ ? 0 : context_.fallback.count;
        try {
            for (const std::uint8_t number : std::span(context_.fallback.fonts, count)) {
                part.fallback = fzenCocFontLoad(context_, *collections.fallbackFonts, number);
                if (tryToFind(*part.fallback, code, nested, depth, part))
                    return;
            }
        } catch (const FzenFailure&) {
            // A fallback font that cannot be opened ends the search.
        }
        throw FzenFailure{fzenCocErrorPart};
    }

    FzenContext& context_;
    int lookups_ = 0;
    bool endless_ = false;  // a limit was reached: no other font is tried
};

std::uint16_t substitutedCode(std::uint16_t pending) {
    constexpr std::uint16_t first = 0x1CA0;
    static constexpr std::uint16_t codes[] = {0xF16C, 0xF16D, 0xF16D, 0xF167, 0xF168, 0xF169,
                                              0xF16A, 0xF16B, 0xF164, 0xF165, 0xF15F, 0xF160,
                                              0xF166, 0xF163, 0xF161, 0xF173, 0xF16C};
    const unsigned index = pending - first;
    return index < std::size(codes) ? codes[index] : 0xFFFF;
}

}  // namespace

void fzenCocGlyphFind(FzenContext& context, const FzenCocFont& font, std::uint16_t code,
                      FzenCocGlyph& glyph) {
    Finder(context).find(font, code, false, 0, glyph);
}

void fzenCocGlyphFree(FzenContext& context, FzenCocGlyph& glyph) {
    for (FzenCocGlyph& part : std::span(glyph.parts, glyph.partCount))
        fzenCocGlyphFree(context, part);
    fzenRelease(context, glyph.parts);
    glyph.partCount = 0;
    fzenCocFontFree(context, glyph.fallback);
    glyph.fallback = nullptr;
}

std::uint16_t fzenCocCodeOf(const FzenContext& context, const FzenCocFont& font,
                            std::uint32_t code) {
    constexpr std::uint16_t missingSign = 0xF491, space = 32, noBreakSpace = 160;
    if (context.substitution.code != fzenNoSubstitution)
        return substitutedCode(context.substitution.code);
    if (context.symbols.alternateLookup)
        return missingSign;
    // Fonts with the usual em number their characters as TrueType fonts do.
    if (!(context.selected.flags & fzenFlagGlyphCodes))
        code = fzenSymbolMap(
            context, font.metrics.unitsPerEm == fzenOwnUnitsPerEm ? fzenTrueType : fzenOwnFormat,
            code);
    return code == noBreakSpace ? space : code > 0xFFFF ? 0 : static_cast<std::uint16_t>(code);
}
