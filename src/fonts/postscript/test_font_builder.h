/*
 * Turns readable text into the bytes of charstrings, dictionaries and whole CFF fonts, and has an
 * engine to draw them. The text is split into words, and each becomes an operator, a number or a
 * raw byte. CffBuilder joins such pieces with the indexes and offsets of a font file, and
 * PostScriptEngine can write a drawn glyph back as text for comparison. Whole numbers have a fixed
 * length whatever their value, which lets the builder find its offsets in one pass and fill them
 * in during a second. A misspelt operator is taken for a number, and the conversion then throws.
 */
#pragma once

#include <cstdint>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "fonts/postscript/technology.h"
#include "fonts/truetype/test_truetype.h"

// For tests: charstrings and CFF fonts written as text, and an engine that draws them.

// Numbers, names of operators, and bytes as "#E0".
inline FontFile charString(const std::string& program, bool isType1) {
    // Two-byte operators have the escape 12 in their high byte: 0xC23 is written as 12, 35. Both
    // kinds of charstring share the table, so the caller must use names that fit the kind; "blend"
    // and "lineto" are both 16.
    static const std::map<std::string, int> operators = {
        {"hstem", 1},
        {"vstem", 3},
        {"vmoveto", 4},
        {"rlineto", 5},
        {"hlineto", 6},
        {"vlineto", 7},
        {"rrcurveto", 8},
        {"callsubr", 10},
        {"return", 11},
        {"endchar", 14},
        {"blend", 16},
        {"hstemhm", 18},
        {"hintmask", 19},
        {"cntrmask", 20},
        {"rmoveto", 21},
        {"hmoveto", 22},
        {"vstemhm", 23},
        {"rcurveline", 24},
        {"rlinecurve", 25},
        {"vvcurveto", 26},
        {"hhcurveto", 27},
        {"callgsubr", 29},
        {"vhcurveto", 30},
        {"hvcurveto", 31},
        {"and", 0xC03},
        {"or", 0xC04},
        {"not", 0xC05},
        {"store", 0xC08},
        {"abs", 0xC09},
        {"add", 0xC0A},
        {"sub", 0xC0B},
        {"div", 0xC0C},
        {"load", 0xC0D},
        {"neg", 0xC0E},
        {"eq", 0xC0F},
        {"drop", 0xC12},
        {"put", 0xC14},
        {"get", 0xC15},
        {"ifelse", 0xC16},
        {"mul", 0xC18},
        {"sqrt", 0xC1A},
        {"dup", 0xC1B},
        {"exch", 0xC1C},
        {"index", 0xC1D},
        {"roll", 0xC1E},
        {"hflex", 0xC22},
        {"flex", 0xC23},
        {"hflex1", 0xC24},
        {"flex1", 0xC25},
        // Type 1 only.
        {"closepath", 9},
        {"hsbw", 13},
        {"moveto", 15},
        {"lineto", 16},
        {"curveto", 17},
        {"dotsection", 0xC00},
        {"vstem3", 0xC01},
        {"hstem3", 0xC02},
        {"seac", 0xC06},
        {"sbw", 0xC07},
        {"callothersubr", 0xC10},
        {"pop", 0xC11},
        {"setcurrentpoint", 0xC21},
    };
    FontFile bytes;
    const auto add = [&bytes](int value) { bytes.push_back(static_cast<std::uint8_t>(value)); };
    std::istringstream words(program);
    for (std::string word; words >> word;) {
        if (const auto found = operators.find(word); found != operators.end()) {
            if (found->second > 255)
                add(found->second >> 8);
            add(found->second);
        } else if (word[0] == '#') {
            add(std::stoi(word.substr(1), nullptr, 16));
        } else if (isType1 || word.find('.') != std::string::npos) {
            // The prefix 255 means a 32-bit integer in Type 1, but 16.16 in Type 2. There 0.5
            // becomes 32768 and is written as 255, 0, 0, 128, 0. In Type 1 a fraction is cut off.
            const int value = static_cast<int>(std::stod(word) * (isType1 ? 1 : 65536));
            add(255);
            for (const int shift : {24, 16, 8, 0})
                add(value >> shift);
        } else {
            // The prefix 28 has two bytes behind it: -107 becomes 28, 255, 149. Values must fit in
            // 16 signed bits, as higher bits are lost.
            const int value = std::stoi(word);
            add(28);
            add(value >> 8);
            add(value);
        }
    }
    return bytes;
}

inline FontFile type2(const std::string& program) {
    return charString(program, false);
}

inline FontFile type1(const std::string& program) {
    return charString(program, true);
}

// Behind four bytes that mean nothing; with the key of charstrings, or another.
inline FontFile encrypted(FontFile bytes, std::uint16_t key = 4330) {
    bytes.insert(bytes.begin(), 4, 0);
    for (std::uint8_t& byte : bytes) {
        // The next key is made from the encrypted byte, so the byte has to be changed first. With
        // the default key the first zero becomes 16.
        byte ^= key >> 8;
        // The unsigned factor matters: the product can reach about 3.5 billion, too much for a
        // signed int.
        key = static_cast<std::uint16_t>((byte + key) * 52845u + 22719);
    }
    return bytes;
}

// Numbers, operators as "op17" and two-byte ones as "esc7", bytes as "#E0". Whole numbers take five
// bytes, so that offsets can be filled in later.
inline FontFile dict(const std::string& entries) {
    FontFile bytes;
    const auto add = [&bytes](int value) { bytes.push_back(static_cast<std::uint8_t>(value)); };
    std::istringstream words(entries);
    for (std::string word; words >> word;) {
        if (word.compare(0, 2, "op") == 0) {
            add(std::stoi(word.substr(2)));
        } else if (word.compare(0, 3, "esc") == 0) {
            add(12);
            add(std::stoi(word.substr(3)));
        } else if (word[0] == '#') {
            add(std::stoi(word.substr(1), nullptr, 16));
        } else if (word.find('.') != std::string::npos) {
            // Real numbers are written as half bytes: digits as themselves, a for the point, e for
            // the minus sign, b for the exponent and f for the end. "-0.5" becomes e0 a5 ff. Only
            // a word with a point gets here.
            add(30);
            std::string halves;
            for (const char c : word)
                halves += c == '.' ? 'a' : c == '-' ? 'e' : c == 'E' ? 'b' : c;
            // One or two f, whichever fills the last byte.
            halves += halves.size() % 2 ? "f" : "ff";
            for (std::size_t i = 0; i < halves.size(); i += 2)
                add(std::stoi(halves.substr(i, 2), nullptr, 16));
        } else {
            const int value = std::stoi(word);
            // The prefix 29 and four bytes, even for 0. A shorter form for small numbers would
            // move the offsets between the two passes of pack().
            add(29);
            for (const int shift : {24, 16, 8, 0})
                add(value >> shift);
        }
    }
    return bytes;
}

// Fill in the fields and call pack(), which leaves them unchanged, so a test can alter one and
// pack again.
struct CffBuilder {
    struct FontDict {
        std::string entries, privateEntries;
    };

    std::vector<std::string> names = {"First"};
    std::vector<std::string> tops = {""};  // entries of each font's Top DICT
    std::vector<FontFile> strings, globalSubrs, subrs, glyphs;
    std::string privateEntries;
    // Both are raw table bytes. When empty, the Top DICT does not mention them.
    FontFile charset, encoding;

    // With font dictionaries the font is CID-keyed.
    std::vector<FontDict> fontDicts;
    // Raw bytes too, which have to assign the glyphs to the entries of fontDicts.
    FontFile fontDictSelect;

    // The first pass writes zeros for the offsets, and the second has the real ones. Both give
    // files of the same length, so the places found first still hold.
    FontFile pack() const {
        Places places;
        write(places);  // finds the places
        return write(places);
    }

  private:
    struct Places {
        std::size_t charset = 0, encoding = 0, glyphs = 0, select = 0, dicts = 0;
        // Room for the private dictionaries of up to eight font dictionaries.
        std::vector<std::size_t> privates = std::vector<std::size_t>(8);
    };

    static void add(FontFile& to, const FontFile& from) {
        to.insert(to.end(), from.begin(), from.end());
    }

    // An index has its count, the size of an offset, one offset more than it has elements, and
    // then the data. Offsets start at 1: elements of 3 and 2 bytes have 1, 4 and 6. An empty index
    // is the count alone.
    static FontFile index(const std::vector<FontFile>& elements) {
        FontFile bytes = {static_cast<std::uint8_t>(elements.size() >> 8),
                          static_cast<std::uint8_t>(elements.size())};
        if (elements.empty())
            return bytes;
        bytes.push_back(4);
        FontFile data;
        // Writes where the next element will start, judged by the data so far. It is therefore
        // called before each element and once more for the end.
        const auto offset = [&] {
            for (const int shift : {24, 16, 8, 0})
                bytes.push_back(static_cast<std::uint8_t>((data.size() + 1) >> shift));
        };
        for (const FontFile& element : elements) {
            offset();
            add(data, element);
        }
        offset();
        add(bytes, data);
        return bytes;
    }

    FontFile privateDict(const std::string& entries) const {
        FontFile bytes = dict(entries);
        // The offset of the subroutines counts from the start of this dictionary. The entry itself
        // takes 6 bytes, five for the number and one for the operator, so 10 bytes of other
        // entries give 16, just behind the dictionary.
        if (!subrs.empty())
            add(bytes, dict(std::to_string(bytes.size() + 6) + " op19"));
        return bytes;
    }

    static std::string at(std::size_t place, const char* op) {
        return " " + std::to_string(place) + " " + op;
    }

    // op18 takes the size first and then the offset from the start of the file.
    std::string privateEntry(const std::string& entries, std::size_t place) const {
        return " " + std::to_string(privateDict(entries).size()) + at(place, "op18");
    }

    FontFile topDict(const std::string& entries, const Places& places) const {
        // A CID-keyed font has to say so with the first operator of its Top DICT. 391 and 392 are
        // the first two of the strings field.
        std::string all = fontDicts.empty() ? "" : "391 392 0 esc30 ";
        all += entries + at(places.glyphs, "op17");
        if (!charset.empty())
            all += at(places.charset, "op15");
        if (!encoding.empty())
            all += at(places.encoding, "op16");
        // A CID-keyed font has its private dictionaries in the font dictionaries, so the Top DICT
        // points to those and to the selection instead.
        if (fontDicts.empty())
            all += privateEntry(privateEntries, places.privates[0]);
        else
            all += at(places.dicts, "esc36") + at(places.select, "esc37");
        return dict(all);
    }

    FontFile write(Places& places) const {
        // Version 1.0, a header of 4 bytes and offsets of 4 bytes.
        FontFile file = {1, 0, 4, 4};
        std::vector<FontFile> elements;
        for (const std::string& name : names)
            elements.emplace_back(name.begin(), name.end());
        // The indexes of names, Top DICTs, strings and global subroutines have to follow the
        // header in this order, as no offset leads to them.
        add(file, index(elements));
        elements.clear();
        for (const std::string& top : tops)
            elements.push_back(topDict(top, places));
        add(file, index(elements));
        add(file, index(strings));
        add(file, index(globalSubrs));

        // Notes the place before the part is added. From here on the parts are found through
        // offsets, so their order is free.
        const auto place = [&file](std::size_t& at, const FontFile& part) {
            at = file.size();
            add(file, part);
        };
        place(places.charset, charset);
        place(places.encoding, encoding);
        place(places.glyphs, index(glyphs));
        place(places.select, fontDictSelect);
        // The subroutines must follow at once, because privateDict() has given their offset as its
        // own length.
        const auto placePrivate = [&](std::size_t& at, const std::string& entries) {
            place(at, privateDict(entries));
            if (!subrs.empty())
                add(file, index(subrs));
        };
        elements.clear();
        for (std::size_t i = 0; i < fontDicts.size(); ++i) {
            const FontDict& d = fontDicts[i];
            // Placed before its font dictionary is built, which therefore has the right offset
            // even in the first pass.
            placePrivate(places.privates[i], d.privateEntries);
            elements.push_back(
                dict(d.entries + privateEntry(d.privateEntries, places.privates[i])));
        }
        if (fontDicts.empty())
            placePrivate(places.privates[0], privateEntries);
        // Without font dictionaries this is an empty index of two bytes that no entry points to.
        place(places.dicts, index(elements));
        return file;
    }
};

// An engine that draws CFF fonts, alone and in OpenType fonts.
struct PostScriptEngine : TrueTypeEngine {
    // The engine is released and entered again, so that entering covers the added technology as
    // well.
    PostScriptEngine() {
        release();
        fzenTechnologyAdd(context, fzenPostScriptTechnology);
        fzenEnter(context);
    }

    // For bare CFF data and Type 1 programs. Fonts in an OpenType file use the inherited
    // request().
    static FzenFontRequest cffRequest(const FontFile& font, double pixelsPerEm,
                                      std::uint16_t kind = fzenKindBitmap) {
        FzenFontRequest request = TrueTypeEngine::request(font, pixelsPerEm, kind);
        request.typeBits = (request.typeBits & ~fzenTypeTechnology) | fzenPostScript;
        return request;
    }

    // The glyph's contours in font units, as the font has them: "m 0 0 l 10 0 c 1 2 3 4 5 6 ...".
    // An error gives its number.
    std::string outline(FzenFontRequest request, std::uint32_t code) {
        // At 1000 pixels to the em, a font of 1000 units has one unit to the pixel, and dividing
        // the points by 16 below gives its own coordinates back. The request is a copy, so the
        // caller's stays as it was.
        request.sizeX = request.sizeY = 1000 << 16;
        request.typeBits = (request.typeBits & ~fzenKindMask) | fzenKindCubic;
        request.flags = fzenFlagUnhinted;
        FzenChar* character;
        if (const std::uint16_t error = get(request, code, character))
            return std::to_string(error);
        std::ostringstream text;
        const FzenPoint* point = character->points();
        for (std::uint32_t i = 0; i < character->segmentCount; ++i) {
            const std::uint8_t code = character->segments()[i];
            // The segment's code picks its letter. A cubic takes three points and the others here
            // one, so points and segments have to advance separately.
            text << (i ? " " : "") << "mlqc"[code];
            for (int p = 0; p < (code == fzenSegmentCubic ? 3 : 1); ++p, ++point)
                text << ' ' << point->x / 16.0 << ' ' << point->y / 16.0;
        }
        return text.str();
    }
};
