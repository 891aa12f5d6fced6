/*
 * Reads the private dictionary of a Type 1 font, or that of one font dictionary of a CID-keyed
 * font, and afterwards finds glyphs and subroutines by what was read. Reader goes through the
 * tokens once, gathers hinting values aside and turns them into zones and widths at the end, even
 * after a fault. Glyph names, charstrings and subroutines of the tables are kept as offsets into
 * the font's data. In a CID-keyed font a glyph must be selected before its subroutines are asked
 * for, because that choice sets the dictionary whose map they come from.
 */
#include "fonts/postscript/type1_private.h"

#include <algorithm>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/predefined.h"
#include "fonts/postscript/type1_tokens.h"

// The dictionary holds the values for hinting, then the subroutines, then the glyphs:
//
//     /Subrs 43 array                        /CharStrings 229 dict dup begin
//     dup 0 15 RD <15 bytes> NP              /A 93 RD <93 bytes> ND
//     ... ND                                 ... end
//
// A multiple-master font says its hinting values a second time, each as an array with one number
// for every master.
//
// A CID-keyed font has two maps in its binary data instead. One has the font dictionary and the
// offset of each glyph, the other, of a font dictionary, the offset of each subroutine. Each string
// ends where the next begins.

namespace {

using Token = FzenT1Token;

// Both tables get their room from the count the font states, before an entry has been read, so the
// count needs a bound.
constexpr std::uint32_t mostEntries = 0xFFFF;

bool fzenT1IsRD(const Token& token) {
    return token.is("RD") || token.is("-|") || token.is("XD") || token.is("VD");
}

bool fzenT1IsND(const Token& token) {
    return token.is("ND") || token.is("|-");
}

bool fzenT1IsNP(const Token& token) {
    return token.is("NP") || token.is("|");
}

// ----- Values for hinting -----------------------------------------------------------------------

enum HintIndex { blueValues, otherBlues, stdHW, stdVW, stemSnapH, stemSnapV, hintCount };

// `most` limits the plain form by failing and the blended form by cutting off the rest.
struct HintKey {
    std::string_view name;
    std::int32_t most;                    // values
    std::uint16_t error, perMasterError;  // when either form is malformed
    // Without this the form with one array for every master is still read and checked, but its
    // numbers are dropped.
    bool isBlended;
};

// In the order of HintIndex: readEntry takes the position of a key here as its index in `hints`.
constexpr HintKey hintKeys[hintCount] = {
    {"BlueValues", 27, 307, 307, true}, {"OtherBlues", 19, 308, 308, true},
    {"StdHW", 1, 306, 341, true},       {"StdVW", 1, 305, 340, true},
    {"StemSnapH", 12, 337, 337, false}, {"StemSnapV", 12, 338, 338, false},
};

// Entries that take no part in hinting: a number or a truth value, or one for every master.
struct CheckedKey {
    std::string_view name;
    bool isTruth;
    std::uint16_t error, perMasterError;
};

// These are checked for form and stored nowhere, but a malformed one ends the reading like any
// other fault.
constexpr CheckedKey checkedKeys[] = {
    {"BlueScale", false, 309, 356},
    {"BlueShift", false, 310, 358},
    {"ForceBoldThreshold", false, 1302, 1302},
    {"ForceBold", true, 1303, 1305},
};

struct HintValues {
    // Has to hold the greatest `most` in hintKeys, the 27 of BlueValues.
    std::int32_t values[27];
    std::int32_t count;
    // Once set, a plain form that comes later no longer replaces the values.
    bool isBlended;
};

// Takes the weighted sum of every row of one value a master.
void fzenPsMmInstance(const FzenPsMasters& masters, const FzenT1Numbers& rows, std::int32_t most,
                      HintValues& hint) {
    // Numbers that do not fill whole rows, such as 14 for 4 masters, leave the hint as it was,
    // without a fault.
    if (masters.axes == 0 || masters.count == 0 || rows.count % masters.count)
        return;
    hint.isBlended = true;
    hint.count = std::min(rows.count / masters.count, most);
    for (std::int32_t i = 0; i < hint.count; ++i) {
        double sum = 0;
        // The numbers for one value lie side by side and the weights are 16.16. With weights of
        // 0x4000 and 0xC000 the row 40, 60 sums to 3604480, which gives 55.
        for (std::int32_t master = 0; master < masters.count; ++master)
            sum += rows.values[i * masters.count + master] * masters.weights[master];
        hint.values[i] = fzenRoundToShort(sum / 65536);
    }
}

// Snap widths replace the standard width altogether. If both are absent, the count is 0.
FzenPsWidths widthsOf(const HintValues& snap, const HintValues& standard) {
    const HintValues& given = snap.count ? snap : standard;
    FzenPsWidths widths{given.count, {}};
    std::copy_n(given.values, given.count, widths.values);
    return widths;
}

// ----- The dictionary ---------------------------------------------------------------------------

class Reader {
  public:
    // `dictionary`: null unless the font is CID-keyed.
    Reader(FzenContext& context, FzenPsFont& font, FzenT1Tokens& tokens,
           FzenCidDictionary* dictionary)
        : context(context),
          font(font),
          type1(font.type1),
          tokens(tokens),
          dictionary(dictionary),
          values(dictionary ? dictionary->values : font.values) {}

    // 0, or the fault of the font that ended the reading.
    std::uint16_t read() {
        // These hold when the dictionary has no lenIV, so they must be set before the entries are
        // read.
        values.isEncrypted = true;
        values.lenIV = 4;
        std::uint16_t error = fzenOk;
        try {
            readEntries();
        } catch (const FzenFailure& failure) {
            error = failure.error;
        }
        // The font is whole; it only has to wait for room.
        if (error == fzenErrorNoFontMemory)
            throw FzenFailure{error};
        // This runs after a fault too, with whatever was read before it. A hint never reached has
        // a count of 0.
        fzenPsSetBlueZones(values.zones, hints[blueValues].values, hints[blueValues].count);
        fzenPsAddOtherBlues(values.zones, hints[otherBlues].values, hints[otherBlues].count);
        values.stemSnapH = widthsOf(hints[stemSnapH], hints[stdHW]);
        values.stemSnapV = widthsOf(hints[stemSnapV], hints[stdVW]);
        return error;
    }

  private:
    FzenContext& context;
    FzenPsFont& font;
    FzenT1Font& type1;
    FzenT1Tokens& tokens;
    FzenCidDictionary* const dictionary;
    FzenPsPrivate& values;
    HintValues hints[hintCount]{};

    Token next() { return tokens.fzenT1Token(); }

    void readEntries() {
        // `before` lets a word such as RD find the length that stood in front of it.
        for (Token before{}, token; !(token = next()).isEnd(); before = token) {
            // Names in the body of a procedure are part of its code, not keys of the dictionary.
            if (token.type != Token::name || tokens.isInProcedure())
                continue;
            // Bytes that no entry has claimed, such as those of a second Subrs array, are stepped
            // over here. Read as tokens, they could look like keys or brackets.
            if (before.type == Token::integer && fzenT1IsRD(token))
                tokens.binary(static_cast<std::uint64_t>(std::max(before.value, 0.0)),
                              fzenPsErrorSubrs);
            else if (token.is("CharStrings") && !dictionary)
                return readCharStrings();
            else
                readEntry(token.text);
        }
    }

    // The first Subrs table stands and later ones are passed over. What follows an unknown key is
    // simply read as the next tokens.
    void readEntry(std::string_view key) {
        if (const HintKey* hint = std::ranges::find(hintKeys, key, &HintKey::name);
            hint != std::end(hintKeys))
            readHint(*hint, hints[hint - hintKeys]);
        else if (const CheckedKey* checked = std::ranges::find(checkedKeys, key, &CheckedKey::name);
                 checked != std::end(checkedKeys))
            check(*checked);
        else if (key == "lenIV")
            readLenIV();
        else if (key == "Subrs" && !dictionary && !type1.subrs)
            fzenT1ReadSubrs();
        else if (key == "SubrMapOffset" && dictionary)
            dictionary->subrMapOffset = tokens.count(fzenPsErrorSubrs);
        else if (key == "SDBytes" && dictionary)
            dictionary->sdBytes = tokens.count(fzenPsErrorSubrs);
        else if (key == "SubrCount" && dictionary)
            dictionary->subrCount = tokens.count(fzenPsErrorSubrs);
    }

    void readHint(const HintKey& key, HintValues& hint) {
        const FzenT1Numbers numbers = tokens.numbers(next(), key.error, key.perMasterError);
        if (numbers.isNested) {
            if (key.isBlended)
                fzenPsMmInstance(font.masters, numbers, key.most, hint);
        } else if (numbers.count > key.most) {
            throw FzenFailure{key.error};
        } else if (!hint.isBlended) {
            // Of several plain forms the last one counts, but none displaces a blended one,
            // whichever comes first.
            hint.count = numbers.count;
            std::ranges::transform(numbers.all(), hint.values, fzenRoundToShort);
        }
    }

    void check(const CheckedKey& key) {
        const auto isValue = [&key](const Token& token) {
            return key.isTruth ? token.is("true") || token.is("false") : token.isNumber();
        };
        Token token = next();
        if (isValue(token))
            return;
        if (token.type != Token::open)
            throw FzenFailure{key.error};
        // An empty array passes, and the number of values is not compared with that of the
        // masters. For BlueScale, a `true` among the numbers ends the loop and fails with 356.
        while (isValue(token = next()))
            continue;
        if (token.type != Token::close)
            throw FzenFailure{key.perMasterError};
    }

    void readLenIV() {
        const Token length = next();
        if (length.type != Token::integer || length.value > 0x7FFF)
            throw FzenFailure{fzenPsErrorLenIV};
        // A negative length means that the strings are not encrypted: -1 gives false and a lenIV
        // of 0, while 0 means encrypted with a lenIV of 0.
        values.isEncrypted = length.value >= 0;
        values.lenIV = static_cast<std::uint16_t>(std::max(length.value, 0.0));
    }

    // `start` must point into type1.data, as the place is counted from there. The callers are
    // reached for fonts without a CID dictionary, whose tokens come from that data.
    FzenT1String placeOf(const void* start, std::uint64_t length) const {
        return {
            static_cast<std::uint32_t>(static_cast<const std::uint8_t*>(start) - type1.data.data),
            static_cast<std::uint32_t>(length)};
    }

    // A length, a word that announces bytes, and these.
    FzenT1String readBinary(Token& word, std::uint16_t error) {
        const std::uint32_t length = tokens.count(error);
        if (!fzenT1IsRD(word = next()))
            throw FzenFailure{error};
        return placeOf(tokens.binary(length, error).data, length);
    }

    void fzenT1ReadSubrs() {
        const std::uint32_t count = tokens.count(fzenPsErrorSubrs, mostEntries);
        if (!next().is("array"))
            throw FzenFailure{fzenPsErrorSubrs};
        type1.subrs = fzenRecords<FzenT1String>(context, count, FzenBudget::font);
        if (!type1.subrs)
            throw FzenFailure{fzenErrorNoFontMemory};
        type1.subrCount = count;

        Token token = next();
        // The first token that is not `dup` ends the array and is used up. Numbers may come in any
        // order or be left out, and a repeated one takes the later string.
        for (token = token.is("noaccess") ? next() : token; token.is("dup"); token = next()) {
            const std::uint32_t number = tokens.count(fzenPsErrorSubrs);
            if (number >= count)
                throw FzenFailure{fzenPsErrorSubrNumber};
            Token word;
            type1.subrs[number] = readBinary(word, fzenPsErrorSubrs);
            // After these words the next token is already that of the next entry, so none may be
            // taken as a closing word.
            if (word.is("XD") || word.is("VD"))
                continue;
            word = next();
            if (!fzenT1IsNP(word) && !(word.is("noaccess") && next().is("put")))
                throw FzenFailure{fzenPsErrorSubrs};
        }
    }

    // Makes the table; the number of glyphs that it has room for.
    std::uint32_t fzenT1ReadCharStringsHead() {
        Token count;
        // Skips to the first integer, the 229 in the example above.
        while (!(count = next()).isEnd() && count.type != Token::integer)
            continue;
        if (count.isEnd() || count.value < 0 || count.value > mostEntries ||
            !tokens.fzenT1SeekKey("begin"))
            throw FzenFailure{fzenPsErrorGlyphData};
        const auto room = static_cast<std::uint32_t>(count.value);
        type1.glyphs = fzenRecords<FzenPsGlyph>(context, room, FzenBudget::font);
        if (!type1.glyphs)
            throw FzenFailure{fzenErrorNoFontMemory};
        return room;
    }

    void readCharStrings() {
        const std::uint32_t room = fzenT1ReadCharStringsHead();
        // The end of the text closes the table just as `end` does, so glyphs of a font that breaks
        // off between two entries stay usable.
        for (Token name; (name = next()).type != Token::end && !name.is("end");) {
            // Fewer glyphs than announced are accepted. One more would be written past the table.
            if (type1.glyphCount == room)
                throw FzenFailure{fzenPsErrorGlyphNumber};
            if (name.type != Token::name)
                throw FzenFailure{fzenPsErrorGlyphData};
            Token word;
            const FzenT1String charString = readBinary(word, fzenPsErrorGlyphData);
            if (!word.is("VD") && !fzenT1IsND(next()))
                throw FzenFailure{fzenPsErrorGlyphData};
            // The count grows when name and string are both complete, so a fault in a later entry
            // leaves the earlier glyphs in order.
            type1.glyphs[type1.glyphCount++] = {placeOf(name.text.data(), name.text.size()),
                                                charString};
        }
    }
};

// ----- Glyphs and subroutines -------------------------------------------------------------------

const FzenPsGlyph* fzenT1LoadGlyphByName(const FzenT1Font& font, std::string_view name) {
    const char* const text = reinterpret_cast<const char*>(font.data.data);
    // If a name occurs twice, the first glyph is found.
    for (const FzenPsGlyph& glyph : std::span(font.glyphs, font.glyphCount))
        if (std::string_view(text + glyph.name.offset, glyph.name.length) == name)
            return &glyph;
    return nullptr;
}

std::uint32_t fzenCidBytesToInt(const FzenPsBytes& data, std::uint64_t offset, std::uint32_t size,
                                std::uint16_t error) {
    // More than 4 bytes would not fit the result.
    if (size > 4 || !data.has(offset, size))
        throw FzenFailure{error};
    return data.bits(8 * offset, 8 * size);
}

// The string between the offsets of `size` bytes that stand at two places of a map.
FzenPsBytes mappedString(const FzenPsBytes& data, std::uint64_t place, std::uint64_t nextPlace,
                         std::uint32_t size, std::uint16_t error) {
    // Offsets 100 and 140 give the 40 bytes from 100 on, and equal ones an empty string. The last
    // string of a map thus needs one more offset after it.
    const std::uint32_t start = fzenCidBytesToInt(data, place, size, error);
    const std::uint32_t end = fzenCidBytesToInt(data, nextPlace, size, error);
    if (end < start || end > data.size)
        throw FzenFailure{error};
    return data.part(start, end - start);
}

void fzenCidLoadGlyph(FzenFont& font, std::uint32_t cid) {
    FzenPsFont& ps = *font.postscript;
    const FzenT1Font& type1 = ps.type1;
    const std::uint64_t entrySize = std::uint64_t{type1.fdBytes} + type1.gdBytes;
    // With a map at 1000, fdBytes 1 and gdBytes 3, cid 5 has its entry at 1020: the dictionary
    // number there, its offset at 1021 and the next glyph's at 1025.
    const std::uint64_t entry = type1.cidMapOffset + cid * entrySize;
    const std::uint32_t number =
        fzenCidBytesToInt(type1.data, entry, type1.fdBytes, fzenPsErrorGlyphNumber);
    if (cid >= type1.cidCount || number >= type1.dictionaryCount)
        throw FzenFailure{fzenPsErrorGlyphNumber};
    const std::uint64_t place = entry + type1.fdBytes;
    ps.charString =
        mappedString(type1.data, place, place + entrySize, type1.gdBytes, fzenPsErrorGlyphNumber);
    font.glyphIndex = cid;
    // The values and the matrix of this dictionary are already in place. Otherwise all of them
    // must change together, as hints and subroutines would else belong to another dictionary than
    // the glyph.
    if (ps.dictionary == number)
        return;
    const FzenCidDictionary& dictionary = type1.dictionaries[number];
    ps.dictionary = number;
    ps.dictionaryChanged = true;
    ps.values = dictionary.values;
    fzenPsMatrixSet(font, dictionary.hasMatrix ? dictionary.matrix : nullptr);
}

FzenPsBytes fzenCidReadSubrMap(const FzenPsFont& font, std::uint32_t number) {
    const FzenCidDictionary& dictionary = font.type1.dictionaries[font.dictionary];
    if (number >= dictionary.subrCount)
        throw FzenFailure{fzenPsErrorSubrNumber};
    // With a map at 500 and sdBytes 2, subroutine 7 has its offset at 514 and ends where the one
    // at 516 begins.
    const std::uint64_t place =
        dictionary.subrMapOffset + std::uint64_t{number} * dictionary.sdBytes;
    return mappedString(font.type1.data, place, place + dictionary.sdBytes, dictionary.sdBytes,
                        fzenPsErrorCidSubrs);
}

}  // namespace

void fzenT1ParsePrivate(FzenContext& context, FzenPsFont& font, FzenT1Tokens& tokens) {
    // The fault is kept, not thrown, so glyphs read before it can still be selected. Lack of
    // memory does throw.
    font.type1.error = Reader(context, font, tokens, nullptr).read();
}

void fzenCidParsePrivate(FzenContext& context, FzenPsFont& font, FzenCidDictionary& dictionary) {
    FzenT1Tokens tokens(context.meter, dictionary.privateText);
    // The results go to the dictionary's own values, and fzenCidLoadGlyph copies them to the font
    // when a glyph needs them.
    Reader(context, font, tokens, &dictionary).read();
}

void fzenT1GlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code) {
    FzenPsFont& ps = *font.postscript;
    const FzenT1Font& type1 = ps.type1;
    const std::optional<std::uint32_t> number = fzenPsGlyphNumber(context, font, code);
    if (ps.isCid && number)
        return fzenCidLoadGlyph(font, *number);
    // A code without a glyph number is looked up by its standard name.
    const FzenPsGlyph* const glyph =
        !number                      ? fzenT1FindStdGlyph(type1, static_cast<std::int32_t>(code))
        : *number < type1.glyphCount ? type1.glyphs + *number
                                     : nullptr;
    // A glyph may be missing because the reading broke off, so that fault is reported first.
    if (!glyph)
        throw FzenFailure{type1.error ? type1.error : std::uint16_t{fzenErrorNotFound}};
    ps.charString = type1.bytesOf(glyph->charString);
    font.glyphIndex = static_cast<std::uint32_t>(glyph - type1.glyphs);
}

const FzenPsGlyph* fzenT1FindStdGlyph(const FzenT1Font& font, std::int32_t code) {
    const std::string_view name = fzenPsStandardName(code);
    // An empty name must not reach the search, where it would match a glyph whose name has no
    // characters.
    return name.empty() ? nullptr : fzenT1LoadGlyphByName(font, name);
}

FzenPsBytes fzenT1Subr(const FzenPsFont& font, std::uint32_t number) {
    if (font.isCid)
        return fzenCidReadSubrMap(font, number);
    const FzenT1Font& type1 = font.type1;
    if (!type1.subrs)
        throw FzenFailure{fzenPsErrorNoSubrs};
    // An offset of 0 marks a number that the array did not fill.
    if (number >= type1.subrCount || type1.subrs[number].offset == 0)
        throw FzenFailure{fzenPsErrorSubrNumber};
    return type1.bytesOf(type1.subrs[number]);
}
