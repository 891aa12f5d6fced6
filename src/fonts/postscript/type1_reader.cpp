#include "fonts/postscript/type1_reader.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/charstring.h"
#include "fonts/postscript/masters.h"
#include "fonts/postscript/type1_private.h"
#include "fonts/postscript/type1_tokens.h"

// A Type 1 font is a PostScript program that builds a dictionary. It is not run: the reader looks
// for the keys that it knows and takes what follows them. Behind the word eexec the program goes on
// encrypted, with the Private dictionary and the glyphs. A file may cut all that into segments,
// each behind 6 bytes: 128, its kind, and its length with the lowest byte first.
//
// A CID-keyed font is plain text up to StartData and binary from there on. Its FDArray is a row of
// font dictionaries, each with a matrix and a Private dictionary, and each ended by put.

namespace {

using Token = FzenT1Token;

constexpr std::uint8_t segmentMark = 128, binarySegment = 2;
constexpr std::uint64_t segmentHeader = 6;

// Room for more hexadecimal digits than the font budget could take decrypted. A font may be opened
// again and again, so what lies beyond is not read as text.
constexpr std::uint64_t longestText = 3 << 20;

// ----- The plain part ---------------------------------------------------------------------------

struct Top {
    FzenContext& context;
    FzenFont& font;
    FzenT1Tokens tokens;

    FzenPsFont& ps = *font.postscript;
    FzenT1Font& type1 = ps.type1;
    std::uint32_t dictionariesEnded = 0;
    FzenT1Numbers designMap{}, designPositions{};

    FzenT1Numbers numbers(std::uint16_t error) {
        return tokens.numbers(tokens.fzenT1Token(), error, error);
    }

    // The font dictionary that the text is in; null outside FDArray.
    FzenCidDictionary* dictionary() const {
        return dictionariesEnded < type1.dictionaryCount ? type1.dictionaries + dictionariesEnded
                                                         : nullptr;
    }

    // True when the next token is of the type, and part of the text.
    bool isPartOf(Token::Type type, std::initializer_list<std::string_view> texts) {
        const Token token = tokens.fzenT1Token();
        return token.type == type && std::ranges::any_of(texts, [&token](std::string_view text) {
                   return text.find(token.text) != text.npos;
               });
    }
};

void fzenT1ReadFontMatrix(Top& top) {
    const FzenT1Numbers matrix = top.numbers(fzenPsErrorToken);
    if (matrix.count != 6)
        throw FzenFailure{fzenPsErrorToken};
    FzenCidDictionary* const dictionary = top.dictionary();
    std::copy_n(matrix.values, 4, dictionary ? dictionary->matrix : top.ps.topMatrix);
    (dictionary ? dictionary->hasMatrix : top.ps.hasTopMatrix) = true;
}

// Hints go by the box of each glyph, so the font's is only checked.
void fzenT1ReadFontBBox(Top& top) {
    if (top.numbers(fzenPsErrorFontBox).count < 4)
        throw FzenFailure{fzenPsErrorFontBox};
}

void fzenT1ReadWeight(Top& top) {
    if (top.isPartOf(Token::string, {"Bold"}))
        top.font.fontFlags |= fzenPsBold;
}

void fzenT1ReadFixedPitch(Top& top) {
    top.ps.isFixedPitch = top.isPartOf(Token::name, {"true"});
    if (top.ps.isFixedPitch)
        top.font.fontFlags |= fzenPsFixedPitch;
}

void fzenT1ReadFamilyName(Top& top) {
    if (top.isPartOf(Token::string, {"Sans Serif", "Gothic"}))
        top.font.fontFlags |= fzenPsFamily;
}

void readItalicAngle(Top& top) {
    const Token angle = top.tokens.fzenT1Token();
    if (angle.type == Token::integer && angle.value != 0)
        top.font.fontFlags |= fzenPsItalic;
}

void markCid(Top& top) {
    top.ps.isCid = true;
}

template <std::uint32_t FzenT1Font::*field>
void readCount(Top& top) {
    top.type1.*field = top.tokens.count(fzenPsErrorToken);
}

void readCidCount(Top& top) {
    markCid(top);
    readCount<&FzenT1Font::cidCount>(top);
}

void readFdArray(Top& top) {
    const std::uint32_t count = top.tokens.count(fzenPsErrorToken, 256);
    top.type1.dictionaries = fzenRecords<FzenCidDictionary>(top.context, count, FzenBudget::font);
    if (!top.type1.dictionaries)
        throw FzenFailure{fzenErrorNoFontMemory};
    top.type1.dictionaryCount = count;
}

void beginPrivate(Top& top) {
    if (FzenCidDictionary* dictionary = top.dictionary(); dictionary && !dictionary->privateText)
        dictionary->privateText = top.tokens.rest();
}

void endDictionary(Top& top) {
    FzenCidDictionary* const dictionary = top.dictionary();
    if (!dictionary || !dictionary->privateText)
        return;
    dictionary->privateText.size -= top.tokens.rest().size;
    ++top.dictionariesEnded;
}

void readWeightVector(Top& top) {
    FzenPsMasters& masters = top.ps.masters;
    const FzenT1Numbers weights = top.numbers(fzenPsErrorWeights);
    if (weights.count > std::ssize(masters.weights) ||
        (masters.axes && weights.count != 1 << masters.axes))
        throw FzenFailure{fzenPsErrorWeights};
    masters.count = weights.count;
    for (std::int32_t i = 0; i < weights.count; ++i)
        masters.weights[i] = fzenRoundToLong(weights.values[i] * 65536);
}

void readAxisTypes(Top& top) {
    FzenPsMasters& masters = top.ps.masters;
    if (top.tokens.fzenT1Token().type != Token::open)
        throw FzenFailure{fzenPsErrorAxes};
    while (top.tokens.fzenT1Token().type == Token::name)
        if (++masters.axes > std::ssize(masters.requested))
            throw FzenFailure{fzenPsErrorAxes};
}

struct Key {
    std::string_view name;
    void (*read)(Top&);
    bool isFirstOnly;
};

constexpr Key keys[] = {
    {"FontMatrix", fzenT1ReadFontMatrix, false},
    {"FontBBox", fzenT1ReadFontBBox, false},
    {"Weight", fzenT1ReadWeight, true},
    {"isFixedPitch", fzenT1ReadFixedPitch, true},
    {"FamilyName", fzenT1ReadFamilyName, true},
    {"ItalicAngle", readItalicAngle, true},
    {"CIDInit", markCid, false},
    {"CIDCount", readCidCount, false},
    {"CIDMapOffset", readCount<&FzenT1Font::cidMapOffset>, false},
    {"FDBytes", readCount<&FzenT1Font::fdBytes>, false},
    {"GDBytes", readCount<&FzenT1Font::gdBytes>, false},
    {"FDArray", readFdArray, true},
    {"Private", beginPrivate, false},
    {"put", endDictionary, false},
    {"WeightVector", readWeightVector, true},
    {"BlendAxisTypes", readAxisTypes, true},
    {"BlendDesignMap", [](Top& top) { top.designMap = top.numbers(fzenPsErrorMapSyntax); }, false},
    {"BlendDesignPositions",
     [](Top& top) { top.designPositions = top.numbers(fzenPsErrorDesignMap); }, false},
};

void readKeys(Top& top) {
    bool isSeen[std::size(keys)]{};
    for (Token token; (token = top.tokens.fzenT1Token()).type != Token::end;) {
        if (token.type == Token::malformed)
            throw FzenFailure{fzenPsErrorToken};
        if (token.type != Token::name || top.tokens.isInProcedure())
            continue;
        if (token.is("eexec") || token.is("StartData"))
            return;
        const Key* const key = std::ranges::find(keys, token.text, &Key::name);
        if (key != std::end(keys) && !(std::exchange(isSeen[key - keys], true) && key->isFirstOnly))
            key->read(top);
    }
}

// ----- The encrypted part -----------------------------------------------------------------------

bool isSegment(const FzenPsBytes& bytes) {
    return bytes.size >= segmentHeader && bytes.data[0] == segmentMark;
}

// Calls `take` with each encrypted byte, in whichever of the three forms they are stored.
template <class Take>
void fzenT1FillInput(FzenPsBytes stored, bool hasSegments, Take take) {
    const std::uint8_t* const end = stored.data + stored.size;
    const auto isHex = [](std::uint8_t byte) { return fzenT1Digit(byte) < 16; };
    if (hasSegments) {
        while (isSegment(stored) && stored.data[1] == binarySegment) {
            const std::uint64_t length = std::min<std::uint64_t>(__builtin_bswap32(stored.u32(2)),
                                                                 stored.size - segmentHeader);
            std::for_each_n(stored.data + segmentHeader, length, take);
            stored = stored.from(segmentHeader + length);
        }
    } else if (stored.size >= 4 && std::all_of(stored.data, stored.data + 4, isHex)) {
        int high = -1;
        for (const std::uint8_t* at = stored.data; at < end && *at != 0xFF; ++at) {
            if (isHex(*at) && high < 0)
                high = fzenT1Digit(*at);
            else if (isHex(*at))
                take(static_cast<std::uint8_t>(std::exchange(high, -1) << 4 | fzenT1Digit(*at)));
        }
    } else {
        std::for_each(stored.data, end, take);
    }
}

// Decrypts all that follows eexec into a block of the font's.
void fzenT1EexecStart(FzenContext& context, FzenT1Font& type1, FzenPsBytes stored,
                      bool hasSegments) {
    // No encrypted part begins with white space. Its first four bytes mean nothing.
    constexpr std::string_view spaces = " \t\r\n";
    constexpr std::uint64_t padding = 4;
    while (stored.size && spaces.find(static_cast<char>(stored.data[0])) != spaces.npos)
        stored = stored.from(1);
    context.meter.add(stored.size * fzenCost::eexecByte);
    std::uint64_t size = 0;
    fzenT1FillInput(stored, hasSegments, [&size](std::uint8_t) { ++size; });
    if (size < padding)
        throw FzenFailure{fzenPsErrorNoPrivate};
    std::uint8_t* to = type1.decrypted = fzenRecords<std::uint8_t>(context, size, FzenBudget::font);
    if (!to)
        throw FzenFailure{fzenErrorNoFontMemory};
    type1.data = {to + padding, size - padding};
    std::uint16_t key = 55665;
    fzenT1FillInput(stored, hasSegments,
                    [&](std::uint8_t byte) { *to++ = fzenT1Decrypt(byte, key); });
}

}  // namespace

void fzenT1ParseTop(FzenContext& context, FzenFont& font, FzenPsBytes program) {
    const bool hasSegments = isSegment(program);
    program = program.from(hasSegments ? segmentHeader : 0);
    Top top{context, font,
            FzenT1Tokens(context.meter, program.part(0, std::min(program.size, longestText)))};
    readKeys(top);
    FzenPsFont& ps = top.ps;
    fzenPsMatrixSet(font);
    fzenPsMmWeightVector(context, ps.masters, top.designMap.all(), top.designPositions.all());

    if (ps.isCid) {
        if (top.dictionariesEnded == 0)
            throw FzenFailure{fzenPsErrorNoPrivate};
        ps.type1.data =
            program.from(static_cast<std::uint64_t>(top.tokens.rest().data - program.data));
        ps.type1.dictionaryCount = top.dictionariesEnded;
        for (FzenCidDictionary& dictionary :
             std::span(ps.type1.dictionaries, top.dictionariesEnded))
            fzenCidParsePrivate(context, ps, dictionary);
        return;
    }
    fzenT1EexecStart(context, ps.type1, top.tokens.rest(), hasSegments);
    FzenT1Tokens tokens(context.meter, ps.type1.data);
    if (!tokens.fzenT1SeekKey("Private"))
        throw FzenFailure{fzenPsErrorNoPrivate};
    fzenT1ParsePrivate(context, ps, tokens);
}
