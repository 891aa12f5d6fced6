/*
 * Finds fonts in a directory held by the context and makes their characters, offered to the rest
 * of the program through the technology table at the end. Opening a font reads its index and
 * segments into a face; selecting a character resolves it, directly or as a composite, into the
 * font's current character. Width and outline are then taken from that current character, so a
 * successful selection has to come first. A font with a technology code other than 0 is opened
 * from a header alone and supplies just a style and the widths of spaces. A glyph that cannot be
 * decoded is fetched from a companion font in the same directory.
 */
#include "fonts/own/directory_format.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <span>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/core/symbol_sets.h"
#include "fonts/own/directory_curves.h"

// The directory: a 16-bit count, and from byte 8 an entry of 24 bytes a font:
//   0 number   4 where its index lies in its data   8 where its data lie   18 flags
// A font's index: where its segment directory lies (32 bits), a word, then entries of a code, where
// the glyph lies (32 bits) and perhaps one more word. The segment directory: 6 bytes, then entries
// of code, offset from its own start, a word, size. Both lists end with the code 0xFFFF.
//
// A character is made part by part: decoded (directory_glyph.h), fitted and mapped to the device
// (directory_fitting.h), and written out as the request's kind of curves (directory_curves.h).

namespace {

constexpr std::uint16_t endOfList = 0xFFFF;

enum Segment { glyphMetrics = 104, fontMetrics = 105, composites = 108, fontHeader = 109 };

// The first two share their bits with the family bits that styleOfHeader sets. The last lies above
// the bits that fallbackStyleOf looks at.
enum FontFlags : std::uint16_t { flagTrio = 16, flagSecondSet = 32, flagSynthesised = 0x400 };

// ----- The directory --------------------------------------------------------------------------

struct FzenFontDirectory {
    FzenOwnBytes bytes;

    explicit FzenFontDirectory(const FzenContext& context)
        : bytes{context.fontDirectory, context.fontDirectorySize} {}

    // Without a directory there are no entries, so a search simply finds no font.
    unsigned count() const { return bytes ? bytes.little16(0) : 0; }
    FzenOwnBytes entry(unsigned index) const { return bytes.part(8 + 24 * index, 24); }
};

// The bit for a number's place in a group; 0 when it has none.
unsigned memberBit(std::span<const std::uint32_t> group, std::uint32_t number) {
    const auto found = std::ranges::find(group, number);
    // The third number of a group gives 4. A number that occurs twice sets the same bit again, so
    // duplicates do not add to the count of fonts.
    return found == group.end() ? 0 : 1u << (found - group.begin());
}

// Sorts the directory's fonts into three masks and compares them with the sets that are allowed.
// Fonts that belong to no group leave no trace in the masks.
std::uint16_t checkFontSet(const FzenFontDirectory& directory, const FzenOwnFontSet& set) {
    unsigned trio = 0, second = 0, listed = 0;
    for (unsigned i = 0; i < directory.count(); ++i) {
        const std::uint32_t number = directory.entry(i).little32(0);
        const std::uint16_t flags = directory.entry(i).little16(18);
        if (flags & flagTrio)
            trio |= memberBit(set.trio, number);
        else if (flags & flagSecondSet)
            second |= memberBit(set.secondSet, number);
        else
            listed |= memberBit(set.listed, number);
    }
    // These have 0, 3, 5, 7 and 15 bits, all different, so the number of listed fonts picks at
    // most one of them. A mask of 0x0007 has three bits like 0x4300 but is the wrong three, which
    // is a directory error; four fonts match no selection and are a count error.
    for (const unsigned selection : {0x0000u, 0x4300u, 0x4F00u, 0x7F00u, 0x7FFFu}) {
        if (std::popcount(selection) != std::popcount(listed))
            continue;
        // The two groups of three have to be there whole or not at all.
        const bool complete =
            listed == selection && (trio == 0 || trio == 7) && (second == 0 || second == 7);
        return complete ? 0 : fzenOwnErrorDirectory;
    }
    return fzenOwnErrorFontCount;
}

std::uint16_t fzenFontDirRead(FzenContext& context) {
    const FzenFontDirectory directory(context);
    // A context without a directory passes. Otherwise the first 8 bytes are tested before the
    // count is read from them, and all entries before checkFontSet goes through them.
    if (directory.bytes &&
        !(directory.bytes.has(0, 8) && directory.bytes.has(8, 24 * directory.count())))
        return fzenOwnErrorDirectory;
    if (const std::uint16_t error = context.fontSet ? checkFontSet(directory, *context.fontSet) : 0)
        return error;
    // Cleared only after every check, so a refused directory does not count as entered.
    context.stateFlags &= ~fzenNoDirectory;
    return fzenOk;
}

void leave(FzenContext& context) {
    context.stateFlags |= fzenNoDirectory;
}

// ----- Opening a font -------------------------------------------------------------------------

void readSegments(FzenOwnFace& face, const FzenOwnBytes& list) {
    for (std::uint64_t entry = 6; list.little16(entry) != endOfList; entry += 8) {
        // The difference is unsigned: a code below the first segment wraps to a huge index, and
        // the one comparison below drops unknown codes on both sides.
        const unsigned index = list.little16(entry) - FzenOwnFace::firstSegment;
        if (index >= FzenOwnFace::segmentCount)
            continue;
        // The first and last kinds of segment start with their content; the others have 6 bytes in
        // front of it, which are cut off here.
        const bool hasHead = index != 0 && index != FzenOwnFace::segmentCount - 1;
        face.segments[index] =
            list.part(list.little16(entry + 2), list.little16(entry + 6)).from(hasHead ? 6 : 0);
    }
}

FzenOwnFace readFace(const FzenContext& context, std::uint32_t number) {
    const FzenFontDirectory directory(context);
    unsigned place = 0;
    // Of several entries with the same number the first is used.
    while (place < directory.count() && directory.entry(place).little32(0) != number)
        ++place;
    if (place == directory.count())
        throw FzenFailure{fzenOwnErrorNoFont};
    const FzenOwnBytes entry = directory.entry(place);
    FzenOwnFace face{};
    face.flags = entry.little16(18);
    face.data = directory.bytes.from(entry.little32(8));
    const FzenOwnBytes index = face.data.from(entry.little32(4));
    face.index = index.from(6);
    // No count is stored, so the entries are counted up to the end code. The product is formed in
    // 64 bits to keep it from wrapping.
    while (face.index.little16(std::uint64_t{face.glyphCount} * face.entrySize()) != endOfList)
        ++face.glyphCount;
    readSegments(face, face.data.from(index.little32(0)));
    // Refused here because opening a font reads its design unit and resolution from this segment.
    if (!face.segment(fontHeader))
        throw FzenFailure{fzenOwnErrorData};
    return face;
}

void setDesignSpace(FzenFont& font, std::uint16_t designUnit, std::uint16_t resolution) {
    font.designEm = fzenDesignEm(designUnit, resolution);
    font.unitsPerEm = fzenRoundToShort(font.designEm);
}

void openListed(const FzenContext& context, FzenFont& font, FzenOwnFont& own) {
    own.face = readFace(context, font.fontNumber);
    font.fontFlags = own.face.flags;
    const FzenOwnBytes& header = own.face.segment(fontHeader);
    setDesignSpace(font, header.little16(46), header.little16(56));
    // 60 bytes reach just past the blank's width at 58. With a shorter segment hasSpaceWidths
    // stays false, and spaceMake refuses the font's spaces.
    if (const FzenOwnBytes& metrics = own.face.segment(fontMetrics); metrics.has(0, 60)) {
        own.hasSpaceWidths = true;
        for (int kind = 0; kind < 3; ++kind)
            own.spaceWidths[kind] = metrics.little16(6 + 2 * kind);
        own.blankWidth = metrics.little16(58);
    }
}

// The font flags that come nearest to what a header says of weight, posture and serifs.
std::uint16_t styleOfHeader(const FzenOwnBytes& header, const FzenOwnFontSet* set) {
    static constexpr int weightClasses[15] = {1, 1, 1, 1, 2, 2, 3, 3, 3, 4, 4, 5, 5, 5, 5};
    // The byte is signed: 0xFD is -3 and picks place 4, class 2, while 3 picks place 10, class 4,
    // the first that counts as bold below.
    const int weight =
        weightClasses[std::clamp<int>(static_cast<std::int8_t>(header.u8(24)), -7, 7) + 7];
    const int serifs = header.u8(27) >> 6;
    // The four classes differ in weight, 3 or 4, and in serifs, 2 or 1.
    std::uint16_t style = (weight > 3 ? 1 : 0) | (serifs < 2 ? 2 : 0) | (header.u8(23) & 1 ? 4 : 0);
    // Only these headers get a family bit. Without a font set, or with a family it does not name,
    // that is bit 3, which fallbackStyleOf turns into fzenStyleNoFallback.
    if (header.u8(13) == 0) {
        const std::uint16_t family = header.little16(16);
        style |= set && family == set->families[0]   ? 32
                 : set && family == set->families[1] ? 16
                                                     : 8;
    }
    return style;
}

// A header has no glyphs. It stands for a style, which chooses the fallback fonts, and for the
// width of its spaces.
void synthesise(const FzenContext& context, FzenFont& font, FzenOwnFont& own) {
    const FzenOwnBytes header{font.fontData, font.fontDataSize};
    // Other kinds of header cannot be read by the offsets used here.
    if (header.u8(2) != 10 && header.u8(2) != 11)
        throw FzenFailure{fzenOwnErrorNoGlyph};
    font.fontFlags = styleOfHeader(header, context.fontSet) | flagSynthesised;
    setDesignSpace(font, 2000, 2540);
    own.hasSpaceWidths = true;
    own.blankWidth = header.little16(16);
    // A header has one width, so the three kinds of space share it.
    std::ranges::fill(own.spaceWidths, own.blankWidth);
}

std::uint16_t fallbackStyleOf(std::uint16_t flags) {
    static constexpr std::uint16_t styleOfFlag[] = {4,     2,     1,     fzenStyleNoFallback,
                                                    0x100, 0x200, 0x4000};
    std::uint16_t style = 0;
    // Each of the seven lowest flags is swapped for the style at its place: flags 3 give 4 | 2 =
    // 6. Higher flags are ignored.
    for (unsigned bit = 0; bit < std::size(styleOfFlag); ++bit)
        style |= flags >> bit & 1 ? styleOfFlag[bit] : 0;
    return style;
}

void fzenOwnOpen(FzenContext& context, FzenFont& font) {
    // Filled as a local first. The record is allocated once reading has succeeded, so a failure on
    // bad data leaves nothing to release.
    FzenOwnFont own{};
    if (font.technologyCode == 0)
        openListed(context, font, own);
    else
        synthesise(context, font, own);
    font.own = fzenRecords<FzenOwnFont>(context, 1, FzenBudget::font);
    if (!font.own)
        throw FzenFailure{fzenErrorNoFontMemory};
    *font.own = own;
    font.dropoutThreshold = 210;
    font.fallbackStyle = fallbackStyleOf(font.fontFlags);
}

void fzenOwnClose(FzenContext& context, FzenFont& font) {
    fzenRelease(context, font.own);
}

// ----- Finding a character --------------------------------------------------------------------

std::int32_t fzenOwnGlyphIndex(const FzenOwnFace& face, std::uint32_t code) {
    // The result is negative for a code that the font does not have, and callers test that before
    // they use it as a place.
    return fzenSearch(face.glyphCount, code, [&face](std::uint64_t i) {
        return face.index.little16(i * face.entrySize());
    });
}

FzenOwnBytes fzenOwnGlyphData(const FzenOwnFace& face, std::uint64_t glyph) {
    // The location follows the 16-bit code of the entry. No length is stored, so the bytes run on
    // to the end of the font's data. `glyph` must be a place that was found.
    return face.data.from(face.index.little32(glyph * face.entrySize() + 2));
}

std::uint16_t readComponents(const FzenOwnFace& face, FzenOwnCursor cursor, unsigned count,
                             unsigned mirror, FzenOwnCharacter& character) {
    // The count comes from the font and can be as high as 0x7FF, so it is checked before the
    // components are filled.
    if (count > fzenMostParts)
        return fzenOwnErrorComponentCount;
    character.count = count;
    for (FzenOwnComponent& component : std::span(character.components, count)) {
        component.code = cursor.little16();
        // Offsets are signed: 0xFFF6 is -10, or 10 when the mirror code has bit 1 set. Bit 2 does
        // the same for y.
        component.offset.x = static_cast<std::int16_t>(cursor.little16()) * (mirror & 2 ? -1 : 1);
        component.offset.y = static_cast<std::int16_t>(cursor.little16()) * (mirror & 4 ? -1 : 1);
        component.glyph = fzenOwnGlyphIndex(face, component.code);
        // One missing component refuses the whole composite.
        if (component.glyph < 0)
            return fzenOwnErrorComponent;
    }
    return fzenOk;
}

// The table of composites has a count, and for each its code, escapement, perhaps another word, a
// word of mirror code and count, and its components: code, x and y.
std::uint16_t fzenOwnCharLookup(const FzenOwnFace& face, std::uint32_t code,
                                FzenOwnCharacter& character) {
    const std::int32_t glyph = fzenOwnGlyphIndex(face, code);
    // Starts out as a single part without offset. If the code is found nowhere, that part keeps
    // its negative glyph, so after an error the character must not be made.
    character = {{{static_cast<std::uint16_t>(code), glyph, {}}}, 1, glyph < 0, 0};
    if (glyph >= 0)
        return fzenOk;
    FzenOwnCursor cursor{face.segment(composites)};
    if (!cursor.bytes)
        return fzenErrorNoCharacter;
    for (unsigned left = cursor.little16(); left > 0; --left) {
        const std::uint16_t found = cursor.little16();
        character.escapement = cursor.little16();
        cursor.take(face.isNarrow() ? 0 : 2);
        // The low 11 bits are the count, bits 12 to 14 the mirror code: 0x2003 means three
        // components with x mirrored, 18 bytes in all.
        const std::uint16_t word = cursor.little16();
        if (found == code)
            return readComponents(face, cursor, word & 0x7FF, word >> 12 & 7, character);
        // Steps over the components of a composite that was not asked for, to the code of the
        // next.
        cursor.take(6 * (word & 0x7FF));
    }
    return fzenOwnErrorNoGlyph;
}

// The number by which the fonts know a character of the request; 0 for none.
std::uint32_t mappedCode(const FzenContext& context, std::uint32_t code) {
    return context.selected.flags & fzenFlagGlyphCodes
               ? code
               : fzenSymbolMap(context, fzenOwnFormat, code);
}

std::uint32_t mappedHeaderCode(const FzenContext& context, std::uint32_t code) {
    // Pairs of a requested code and the font's number for it, in ascending order of the code. They
    // serve only requests with neither a symbol set nor glyph codes; a code that is not here
    // becomes 0.
    static constexpr std::uint16_t withoutSet[][2] = {
        {21, 1595},  {55, 38},   {56, 48},    {86, 1},      {124, 1700}, {125, 1725},
        {127, 1703}, {148, 172}, {182, 1675}, {1001, 1622}, {1090, 175}, {1091, 173}};
    if (context.selected.symbolSet != fzenSymbolSetNone ||
        (context.selected.flags & fzenFlagGlyphCodes))
        return mappedCode(context, code);
    const std::int32_t found =
        fzenSearch(std::size(withoutSet), code, [](unsigned i) { return withoutSet[i][0]; });
    return found < 0 ? 0 : withoutSet[found][1];
}

std::uint16_t selectChar(FzenContext& context, FzenFont& font, std::uint32_t code) {
    // Such a font was opened from a header and has no face to search.
    if (font.technologyCode != 0)
        return fzenErrorNoCharacter;
    if (context.selected.symbolSet == fzenSymbolSetNone &&
        !(context.selected.flags & fzenFlagGlyphCodes))
        return fzenErrorNotFound;
    // Despite the member's name this is the font's number for the character, not its place in the
    // index; that is kept in the current character's component.
    font.glyphIndex = mappedCode(context, code);
    const std::uint16_t error =
        fzenOwnCharLookup(font.own->face, font.glyphIndex, font.own->current);
    if (!error)
        context.glyph.symmetry = font.own->hints.symmetry;
    return error;
}

// Each of the three kinds of space has two numbers; one of them is the font's plain blank.
std::uint16_t spaceMake(FzenContext& context, FzenFont& font, std::uint32_t code) {
    constexpr std::uint32_t blanks = 812, spaces = 1751;
    const bool glyphCodes = context.selected.flags & fzenFlagGlyphCodes;
    // With glyph codes the context's substitution code decides, and `code` is not looked at.
    const std::uint32_t number = glyphCodes ? context.substitutionCode : mappedCode(context, code);
    if (number == 0 && !glyphCodes)
        return fzenOk;
    // 813 gives kind 1 and 1753 gives kind 2. A number below 812 wraps to a huge value and 900
    // gives 88, so the test for more than 2 refuses both.
    const std::uint32_t kind = number - (number >= spaces ? spaces : blanks);
    const FzenOwnFont& own = *font.own;
    if (kind > 2 || !own.hasSpaceWidths)
        return fzenErrorNoCharacter;
    // Only 812 itself takes the blank's width; 1751 is also kind 0 but takes the first of the
    // space widths.
    context.glyph.escapement = number == blanks ? own.blankWidth : own.spaceWidths[kind];
    context.glyph.unitsPerEmX = context.glyph.unitsPerEmY = font.unitsPerEm;
    // This is the outcome when a space was made: the escapement is set and there is nothing to
    // draw.
    return fzenErrorBlank;
}

// ----- Making it ------------------------------------------------------------------------------

std::uint16_t fzenOwnGlyphWidth(FzenContext&, FzenFont& font) {
    const FzenOwnCharacter& character = font.own->current;
    // A composite has no entry in the metrics segment; its width was read along with its
    // components.
    if (character.isComposite)
        return character.escapement;
    const FzenOwnBytes& metrics = font.own->face.segment(glyphMetrics);
    // Four bytes a glyph, with the width in the first two. Glyph 3 has its width at byte 12; where
    // the segment ends before that, the width is 0.
    const std::uint64_t entry = 4ull * character.components[0].glyph;
    return metrics.has(entry, 2) ? metrics.little16(entry) : 0;
}

// A glyph of a level that cannot be decoded is taken from the companion font.
void loadComponent(const FzenContext& context, const FzenOwnFace& face,
                   const FzenOwnComponent& component, FzenOwnGlyph& glyph) {
    if (fzenFmt0000GlyphLoad(fzenOwnGlyphData(face, component.glyph), context.size.quality, glyph))
        return;
    FzenOwnBytes data;
    // Looked up by code, because the glyph's place in this font's index means nothing in the
    // companion's.
    if (const std::uint16_t error = fzenOwnGlyphFind(context, component.code, data))
        throw FzenFailure{error};
    // There is no third source: if the companion's glyph cannot be decoded either, the character
    // fails.
    if (!fzenFmt0000GlyphLoad(data, context.size.quality, glyph))
        throw FzenFailure{fzenOwnErrorLevel};
}

// Parts lie whole pixels apart, so that each keeps its fit. In units of the grid.
FzenPoint fzenPartOrigin(const FzenSize& size, FzenPoint offset) {
    const int unit = 1 << size.gridShift;
    // With a grid shift of 4, an offset of 2.6 pixels becomes 3 pixels, or 48 units.
    return {fzenRoundToShort(size.a * offset.x + size.c * offset.y) * unit,
            fzenRoundToShort(size.b * offset.x + size.d * offset.y) * unit};
}

void fzenOwnGlyphMake(FzenContext& context, FzenFont& font, FzenGlyph& glyph) {
    const FzenOwnFont& own = *font.own;
    FzenOwnOutline outline(context, glyph);
    FzenOwnGlyph part;
    // Every part is loaded into the same glyph, so it has to be fitted and written out before the
    // next one replaces it.
    for (unsigned i = 0; i < own.current.count; ++i) {
        const FzenOwnComponent& component = own.current.components[i];
        loadComponent(context, own.face, component, part);
        fzenFmt0000GlyphFit(context.size, own.hints, fzenPartOrigin(context.size, component.offset),
                            part);
        fzenOwnContoursWrite(part, fzenOutputKind(context.selected), context.size.quality, outline);
        // The running total of contours marks where a part ends: parts of two contours and one
        // contour end at 2 and 3.
        glyph.partEnds[i] = static_cast<std::uint16_t>(glyph.contours);
    }
    glyph.partCount = static_cast<std::uint8_t>(own.current.count);
    glyph.escapement = fzenOwnGlyphWidth(context, font);
    glyph.unitsPerEmX = glyph.unitsPerEmY = font.unitsPerEm;
}

}  // namespace

std::uint16_t fzenOwnGlyphFind(const FzenContext& context, std::uint32_t code, FzenOwnBytes& data) {
    // For these requests the code is still the caller's and has to be turned into the fonts'
    // number first.
    if (context.selected.typeBits & fzenTypeHeader) {
        code = mappedHeaderCode(context, code);
        if (code == 0)
            return fzenErrorNotFound;
    }
    try {
        // The companion is listed under the negated font number, modulo 2^32: font 5 has its
        // companion at 0xFFFFFFFB.
        const FzenOwnFace companion = readFace(context, 0 - context.selected.fontNumber);
        const std::int32_t glyph = fzenOwnGlyphIndex(companion, code);
        if (glyph < 0)
            return fzenOwnErrorLevel;
        data = fzenOwnGlyphData(companion, glyph);
        return fzenOk;
    } catch (const FzenFailure& failure) {
        // readFace throws, while callers of this function expect an error code. `data` is set only
        // on success.
        return failure.error;
    }
}

// Opening and making a glyph have no return value and report trouble by throwing FzenFailure, so
// they are entered through fzenGuarded.
const FzenTechTable fzenOwnTechnology = {
    .technology = fzenOwnFormat,
    .enter = fzenFontDirRead,
    .leave = leave,
    .open = fzenGuarded<fzenOwnOpen>,
    .close = fzenOwnClose,
    .setTransform = nullptr,
    .selectChar = fzenGuarded<selectChar, std::uint32_t>,
    .makeGlyph = fzenGuarded<fzenOwnGlyphMake, FzenGlyph&>,
    .glyphOutline = fzenOwnGlyphOutline,
    .glyphWidth = fzenOwnGlyphWidth,
    .nameMatch = nullptr,
    .reselect = nullptr,
    .strikeFind = nullptr,
    .strikeDraw = nullptr,
    .spaceMake = spaceMake,
};
