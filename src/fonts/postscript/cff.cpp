#include "fonts/postscript/cff.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/core/symbol_sets.h"
#include "fonts/postscript/dict.h"
#include "fonts/postscript/masters.h"
#include "fonts/postscript/predefined.h"

// A font set: a header, then INDEXes of the fonts' names, their Top DICTs, strings and global
// subroutines. A Top DICT says where the font's charstrings, charset, encoding and Private DICT
// lie. A CID-keyed font has an INDEX of font dictionaries in its place, each with a Private DICT of
// its own. All offsets count from the start of the set.
//
// Every DICT is read by its own function, which knows only the entries of its kind: no DICT can
// lead back to itself.

namespace {

constexpr std::uint32_t boldString = 384;

void setStandardWidth(FzenPsWidths& snap, const FzenCffOperands& operands) {
    if (snap.count == 0 && operands.count)
        snap = {1, {operands.rounded(0)}};
}

void readPrivate(FzenContext& context, FzenPsFont& font, const FzenCffOperands& place) {
    const std::uint64_t size = place.offset(0, fzenPsErrorOutside);
    const std::uint64_t offset = place.offset(1, fzenPsErrorOutside);
    FzenCffDict dict(context, font, font.cff.part(offset, size));
    FzenPsPrivate& values = font.values;
    FzenCffOperands operands, stdHW{}, stdVW{};
    std::int32_t blues[24];
    for (int op; (op = dict.next(operands)) >= 0;) {
        switch (op) {
            case 6:  // BlueValues
                fzenPsSetBlueZones(values.zones, blues, operands.deltas(blues, 24));
                break;
            case 7:  // OtherBlues
                fzenPsAddOtherBlues(values.zones, blues, operands.deltas(blues, 24));
                break;
            case 10:
                stdHW = operands;
                break;
            case 11:
                stdVW = operands;
                break;
            case cffEscape + 12:
                values.stemSnapH.count = operands.deltas(values.stemSnapH.values, 12);
                break;
            case cffEscape + 13:
                values.stemSnapV.count = operands.deltas(values.stemSnapV.values, 12);
                break;
            case cffEscape + 16:  // lenIV: 4 means encrypted charstrings
                values.isEncrypted = operands[0] == 4;
                values.lenIV = 4;
                break;
            case 19: {  // Subrs
                std::uint64_t position = offset + operands.offset(0, fzenPsErrorOutside);
                values.subrs = fzenCffIndexHeader(font.cff, position);
                break;
            }
            case 20:
                values.defaultWidth = fzenRoundToLong(operands[0] * 65536);
                break;
            case 21:
                values.nominalWidth = fzenRoundToLong(operands[0] * 65536);
                break;
            default:
                break;
        }
    }
    setStandardWidth(values.stemSnapH, stdHW);
    setStandardWidth(values.stemSnapV, stdVW);
}

void readFontDict(FzenContext& context, FzenFont& font, const FzenPsBytes& bytes) {
    FzenCffDict dict(context, *font.postscript, bytes);
    FzenCffOperands operands;
    for (int op; (op = dict.next(operands)) >= 0;) {
        if (op == cffEscape + 7)
            fzenPsMatrixSet(font,
                            std::array{operands[0], operands[1], operands[2], operands[3]}.data());
        else if (op == 18)
            readPrivate(context, *font.postscript, operands);
    }
}

// A synthetic font changes entries of another one, which is read first.
void fzenCffReadTopDict(FzenContext& context, FzenFont& font, std::uint32_t element, bool isBase) {
    FzenPsFont& ps = *font.postscript;
    FzenCffDict dict(context, ps, fzenCffIndexGet(ps.topDicts, element));
    FzenCffOperands operands;
    for (int op; (op = dict.next(operands)) >= 0;) {
        switch (op) {
            case 4:  // Weight
                if (operands[0] == boldString)
                    font.fontFlags |= fzenPsBold;
                break;
            case 15:
                ps.charset = operands.offset(0, fzenPsErrorCharset);
                break;
            case 16:
                ps.encoding = operands.offset(0, fzenPsErrorEncoding);
                break;
            case 17: {  // CharStrings
                std::uint64_t position = operands.offset(0, fzenPsErrorCharStrings);
                if (position)
                    ps.charStrings = fzenCffIndexHeader(ps.cff, position);
                break;
            }
            case 18:
                readPrivate(context, ps, operands);
                break;
            case cffEscape + 1:
                if (operands[0] != 0) {
                    ps.isFixedPitch = true;
                    font.fontFlags |= fzenPsFixedPitch;
                }
                break;
            case cffEscape + 2:  // ItalicAngle
                if (std::fabs(operands[0]) >= 1)
                    font.fontFlags |= fzenPsItalic;
                break;
            case cffEscape + 6:  // CharstringType
                ps.hasType1CharStrings = operands[0] != 2;
                break;
            case cffEscape + 7:  // FontMatrix
                for (int i = 0; i < 4; ++i)
                    ps.topMatrix[i] = operands[i];
                ps.hasTopMatrix = true;
                break;
            case cffEscape + 20:  // SyntheticBase
                if (isBase || !(operands[0] >= 0 && operands[0] < ps.topDicts.count))
                    throw FzenFailure{fzenPsErrorSyntheticBase};
                fzenCffReadTopDict(context, font, static_cast<std::uint32_t>(operands[0]), true);
                break;
            case cffEscape + 24:
                fzenCffMmDesign(context, ps, operands);
                break;
            case cffEscape + 30:  // ROS
                ps.isCid = true;
                break;
            case cffEscape + 36: {  // FDArray
                std::uint64_t position = operands.offset(0, fzenPsErrorOutside);
                ps.fontDicts = fzenCffIndexHeader(ps.cff, position);
                break;
            }
            case cffEscape + 37:  // FDSelect
                ps.fontDictSelect = operands.offset(0, fzenPsErrorOutside);
                break;
            case cffEscape + 39:
                throw FzenFailure{fzenPsErrorDict};
            default:
                break;
        }
    }
}

// The font that the request names; the first one when it names none, `count` when there is none of
// that name. 64 characters count.
std::uint32_t requestedFont(const FzenContext& context, const FzenCffIndex& names) {
    const std::array<char, 72>& asked = context.selected.fontName;
    const auto length = std::find(asked.begin(), asked.begin() + 64, 0) - asked.begin();
    if (length == 0)
        return 0;
    for (std::uint32_t i = 0; i < names.count; ++i) {
        const FzenPsBytes name = fzenCffIndexGet(names, i);
        if (std::equal(asked.begin(), asked.begin() + length, name.data,
                       name.data + std::min<std::uint64_t>(name.size, 64)))
            return i;
    }
    return names.count;
}

std::uint32_t fontDictOf(const FzenPsFont& font, std::uint32_t glyph) {
    const FzenPsBytes select = font.cff.from(font.fontDictSelect);
    if (select.u8(0) == 0)
        return select.u8(1 + std::uint64_t{glyph});
    if (select.u8(0) != 3)
        throw FzenFailure{fzenPsErrorSelect};
    // Ranges of a first glyph and a dictionary; the last one that starts at or before the glyph.
    const std::uint32_t count = select.u16(1);
    const std::uint8_t* ranges = select.at(3, count * 3);
    std::uint32_t first = 0;
    for (std::uint32_t last = count; last - first > 1;) {
        const std::uint32_t middle = (first + last) / 2;
        (fzenBig16(ranges + 3 * middle) <= glyph ? first : last) = middle;
    }
    if (count == 0)
        throw FzenFailure{fzenPsErrorSelect};
    return ranges[3 * first + 2];
}

// Makes the glyph's font dictionary current. What it leaves out has its default, not the value of
// the dictionary before.
void selectDictionary(FzenContext& context, FzenFont& font, std::uint32_t dictionary) {
    FzenPsFont& ps = *font.postscript;
    if (ps.dictionary == dictionary)
        return;
    ps.dictionary = fzenPsNoDictionary;
    ps.dictionaryChanged = true;
    ps.values = {};
    fzenPsMatrixSet(font);
    readFontDict(context, font, fzenCffIndexGet(ps.fontDicts, dictionary));
    ps.dictionary = dictionary;
}

// The glyph with a standard name; 0 when there is none.
std::uint32_t namedGlyph(const FzenPsFont& font, std::uint32_t name) {
    const std::uint32_t count = font.charStrings.count;
    if (font.charset <= fzenCffExpertSubset) {
        const auto charset = static_cast<FzenCffCharset>(font.charset);
        const std::uint32_t glyph = fzenCffCharsetGlyph(charset, name);
        return glyph < count ? glyph : 0;
    }
    // Names of glyphs 1 and on, singly or as ranges of a first name and the number that follow.
    const FzenPsBytes stored = font.cff.from(font.charset);
    const std::uint8_t format = stored.u8(0);
    if (format > 2)
        throw FzenFailure{fzenPsErrorOutside};
    std::uint64_t position = 1;
    for (std::uint32_t glyph = 1; glyph < count;) {
        const std::uint32_t first = stored.u16(position);
        position += 2;
        const std::uint32_t more = format == 0   ? 0
                                   : format == 1 ? stored.u8(position)
                                                 : stored.u16(position);
        position += format;
        if (name >= first && name <= first + more)
            return glyph + name - first < count ? glyph + name - first : 0;
        glyph += more + 1;
    }
    return 0;
}

// By the font's own encoding.
std::uint32_t encodedGlyph(const FzenPsFont& font, std::uint32_t code) {
    if (font.encoding <= fzenCffExpertEncoding) {
        const auto encoding = static_cast<FzenCffEncoding>(font.encoding);
        const std::uint16_t name = fzenCffEncodedName(encoding, code);
        return name ? namedGlyph(font, name) : 0;
    }
    // Codes of glyphs 1 and on, singly or as ranges of a first code and the number that follow.
    const FzenPsBytes stored = font.cff.from(font.encoding);
    const bool hasRanges = stored.u8(0) & 1;
    std::uint32_t glyph = 1;
    for (std::uint32_t i = 0; i < stored.u8(1); ++i) {
        const std::uint32_t first = stored.u8(2 + (hasRanges ? 2 * i : i));
        const std::uint32_t more = hasRanges ? stored.u8(3 + 2 * i) : 0;
        if (code >= first && code <= first + more)
            return glyph + code - first;
        glyph += more + 1;
    }
    return 0;
}

// The standard name for a code of one of the caller's symbol sets, which lead to the engine's own
// numbers for characters. Of those, only t, o and h are known.
std::uint32_t nameOfNumber(const FzenContext& context, std::uint32_t code) {
    static constexpr std::uint16_t names[] = {85, 80, 73};
    const std::uint32_t number = fzenSymbolMap(context, fzenPostScript, code);
    if (number == 0)
        throw FzenFailure{fzenPsErrorUnmapped};
    if (number > std::size(names))
        throw FzenFailure{fzenPsErrorNoNumber};
    return names[number - 1];
}

std::uint32_t glyphOf(FzenContext& context, FzenFont& font, std::uint32_t code) {
    if (!font.parent && context.selected.symbolSet < fzenSymbolSetNone) {
        if (const std::uint32_t glyph = namedGlyph(*font.postscript, nameOfNumber(context, code)))
            return glyph;
        throw FzenFailure{fzenErrorNoCharacter};
    }
    if (const auto glyph = fzenPsGlyphNumber(context, font, code))
        return *glyph;
    if (const std::uint32_t glyph = encodedGlyph(*font.postscript, code))
        return glyph;
    throw FzenFailure{fzenErrorNoCharacter};
}

}  // namespace

FzenCffIndex fzenCffIndexHeader(const FzenPsBytes& cff, std::uint64_t& position) {
    FzenCffIndex index{};
    index.count = cff.u16(position);
    position += 2;
    if (index.count == 0)
        return index;
    index.offsetSize = cff.u8(position++);
    if (index.offsetSize < 1 || index.offsetSize > 4)
        throw FzenFailure{fzenPsErrorIndex};
    index.offsets = cff.part(position, (index.count + std::uint64_t{1}) * index.offsetSize);
    position += index.offsets.size;
    index.elements = cff.from(position);

    // The end of the last element is the end of the INDEX.
    const FzenPsBytes last = fzenCffIndexGet(index, index.count - 1);
    position = static_cast<std::uint64_t>(last.data + last.size - cff.data);
    return index;
}

FzenPsBytes fzenCffIndexGet(const FzenCffIndex& index, std::uint32_t i) {
    if (i >= index.count)
        throw FzenFailure{fzenPsErrorElement};
    const auto offset = [&index](std::uint32_t element) {
        const std::uint8_t* bytes = index.offsets.data + std::size_t{element} * index.offsetSize;
        std::uint32_t value = 0;
        for (int byte = 0; byte < index.offsetSize; ++byte)
            value = value << 8 | bytes[byte];
        return value;
    };
    // Offsets count from the byte before the elements.
    const std::uint32_t start = offset(i), end = offset(i + 1);
    if (start < 1 || end < start)
        throw FzenFailure{fzenPsErrorOutside};
    return index.elements.part(start - 1, end - start);
}

void fzenCffOpen(FzenContext& context, FzenFont& font, FzenPsBytes cff) {
    FzenPsFont& ps = *font.postscript;
    ps.cff = cff;
    std::uint64_t position = ps.cff.u8(2);
    ps.names = fzenCffIndexHeader(ps.cff, position);
    ps.topDicts = fzenCffIndexHeader(ps.cff, position);
    ps.strings = fzenCffIndexHeader(ps.cff, position);
    ps.globalSubrs = fzenCffIndexHeader(ps.cff, position);

    ps.fontIndex = font.parent ? 0 : requestedFont(context, ps.names);
    if (ps.fontIndex >= ps.names.count)
        throw FzenFailure{fzenPsErrorFontName};
    fzenCffReadTopDict(context, font, ps.fontIndex, false);
    fzenPsMatrixSet(font);
    if (ps.charStrings.count == 0)
        throw FzenFailure{fzenPsErrorNoCharStrings};
}

bool fzenCffIsRequested(const FzenContext& context, const FzenPsFont& font) {
    return requestedFont(context, font.names) == font.fontIndex;
}

void fzenCffGlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code) {
    FzenPsFont& ps = *font.postscript;
    const std::uint32_t glyph = glyphOf(context, font, code);
    const FzenPsBytes charString = fzenCffIndexGet(ps.charStrings, glyph);
    if (charString.size == 0)
        throw FzenFailure{fzenPsErrorEmptyElement};
    if (ps.isCid)
        selectDictionary(context, font, fontDictOf(ps, glyph));
    ps.charString = charString;
    font.glyphIndex = glyph;
}

FzenPsBytes fzenCffStandardGlyph(const FzenPsFont& font, std::int32_t code) {
    const std::uint16_t name =
        fzenCffEncodedName(fzenCffStandardEncoding, static_cast<std::uint32_t>(code));
    const std::uint32_t glyph = name ? namedGlyph(font, name) : 0;
    return glyph ? fzenCffIndexGet(font.charStrings, glyph) : FzenPsBytes{};
}
