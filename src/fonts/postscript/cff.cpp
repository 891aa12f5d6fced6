#include "fonts/postscript/cff.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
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

constexpr std::uint16_t encodingCodes = 0x8100;  // symbol sets of stand-alone fonts
constexpr std::uint16_t glyphCodes = 0x8200;

constexpr std::uint32_t boldString = 384;

enum FontFlag : std::uint16_t { flagBold = 1, flagItalic = 4, flagFixedPitch = 8 };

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
                if (operands[0] == 4)
                    throw FzenFailure{fzenErrorNotSupported};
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

using Matrix = double[4];

void setMatrix(FzenFont& font, const Matrix& matrix) {
    std::copy(std::begin(matrix), std::end(matrix), font.fontMatrix);
    font.unitsPerEm =
        matrix[0] == 0 ? 0 : static_cast<std::uint16_t>(fzenRoundToShort(1 / std::fabs(matrix[0])));
}

// A font dictionary's matrix comes before that of the Top DICT.
void setDictionaryMatrix(FzenFont& font, const FzenCffOperands& m) {
    const FzenPsFont& ps = *font.postscript;
    if (!ps.hasTopMatrix)
        return setMatrix(font, {m[0], m[1], m[2], m[3]});
    const Matrix& t = ps.topMatrix;
    setMatrix(font, {m[0] * t[0] + m[1] * t[2], m[0] * t[1] + m[1] * t[3],
                     m[2] * t[0] + m[3] * t[2], m[2] * t[1] + m[3] * t[3]});
}

void readFontDict(FzenContext& context, FzenFont& font, const FzenPsBytes& bytes) {
    FzenCffDict dict(context, *font.postscript, bytes);
    FzenCffOperands operands;
    for (int op; (op = dict.next(operands)) >= 0;) {
        if (op == cffEscape + 7)
            setDictionaryMatrix(font, operands);
        else if (op == 18)
            readPrivate(context, *font.postscript, operands);
    }
}

// A synthetic font changes entries of another one, which is read first.
void readTopDict(FzenContext& context, FzenFont& font, std::uint32_t element, bool isBase) {
    FzenPsFont& ps = *font.postscript;
    FzenCffDict dict(context, ps, fzenCffIndexGet(ps.topDicts, element));
    FzenCffOperands operands;
    for (int op; (op = dict.next(operands)) >= 0;) {
        switch (op) {
            case 4:  // Weight
                if (operands[0] == boldString)
                    font.fontFlags |= flagBold;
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
                    font.fontFlags |= flagFixedPitch;
                }
                break;
            case cffEscape + 2:  // ItalicAngle
                if (std::fabs(operands[0]) >= 1)
                    font.fontFlags |= flagItalic;
                break;
            case cffEscape + 6:  // CharstringType
                if (operands[0] != 2)
                    throw FzenFailure{fzenErrorNotSupported};
                break;
            case cffEscape + 7:  // FontMatrix
                for (int i = 0; i < 4; ++i)
                    ps.topMatrix[i] = operands[i];
                ps.hasTopMatrix = true;
                break;
            case cffEscape + 20:  // SyntheticBase
                if (isBase || !(operands[0] >= 0 && operands[0] < ps.topDicts.count))
                    throw FzenFailure{fzenPsErrorSyntheticBase};
                readTopDict(context, font, static_cast<std::uint32_t>(operands[0]), true);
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
    ps.dictionary = fzenCffNoDictionary;
    ps.dictionaryChanged = true;
    ps.values = {};
    setMatrix(font, ps.topMatrix);
    readFontDict(context, font, fzenCffIndexGet(ps.fontDicts, dictionary));
    ps.dictionary = dictionary;
}

// By the font's own encoding.
std::uint32_t encodedGlyph(const FzenPsFont& font, std::uint32_t code) {
    if (font.encoding <= fzenCffExpertEncoding) {
        const auto encoding = static_cast<FzenCffEncoding>(font.encoding);
        const std::uint16_t name = fzenCffEncodedName(encoding, code);
        return name ? fzenCffNamedGlyph(font, name) : 0;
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

std::uint32_t glyphOf(FzenContext& context, FzenFont& font, std::uint32_t code) {
    if (font.parent) {
        FzenFont& parent = *font.parent;
        if (const std::uint16_t error = parent.tech->selectChar(context, parent, code))
            throw FzenFailure{error};
        return parent.glyphIndex;
    }
    const std::uint16_t symbolSet = context.selected.symbolSet;
    if (symbolSet == glyphCodes || symbolSet == fzenSymbolSetGlyphs)
        return code;
    if (symbolSet != encodingCodes)
        throw FzenFailure{fzenPsErrorNoNumber};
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

void fzenCffOpen(FzenContext& context, FzenFont& font) {
    FzenPsFont& ps = *font.postscript;
    std::uint64_t position = ps.cff.u8(2);
    ps.names = fzenCffIndexHeader(ps.cff, position);
    ps.topDicts = fzenCffIndexHeader(ps.cff, position);
    ps.strings = fzenCffIndexHeader(ps.cff, position);
    ps.globalSubrs = fzenCffIndexHeader(ps.cff, position);

    ps.dictionary = fzenCffNoDictionary;
    ps.topMatrix[0] = ps.topMatrix[3] = 0.001;
    ps.fontIndex = font.parent ? 0 : requestedFont(context, ps.names);
    if (ps.fontIndex >= ps.names.count)
        throw FzenFailure{fzenPsErrorFontName};
    readTopDict(context, font, ps.fontIndex, false);
    setMatrix(font, ps.topMatrix);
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

std::uint32_t fzenCffNamedGlyph(const FzenPsFont& font, std::uint32_t name) {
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
