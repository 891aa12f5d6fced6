/*
 * Measures cmnOtf against FreeType on installed fonts, then on files whose bytes are altered,
 * built by hand or damaged at random. Many cases take a font apart with TestFontTables, or write a
 * 'CFF ' table with testPrograms, put the file together and open it through reader(). A Log is
 * declared before the reader where events matter, so that what opening says can be compared or
 * shown to be absent. Work is measured separately, by a meter around chargeOutline().
 */
#include "opentype/font_file.h"

#include <doctest/doctest.h>
#include <ft2build.h>

#include <random>

#include "foundation/file_streams.h"
#include "foundation/meter.h"
#include "opentype/test_fonts.h"

#include FT_FREETYPE_H
#include FT_OUTLINE_H

namespace {

struct Log : cmnErrorLog {
    Log() { activate(); }
    std::string last() const { return count() ? (*this)[count() - 1].text.get() : ""; }
};

// The bytes stay in the caller's string, which must therefore outlive the reader. Returning by
// value needs no copy constructor, as the object is built in the caller's place.
cmnOtf reader(const std::string& file, uint32_t face = 0) {
    return cmnOtf(u"/font", reinterpret_cast<const uint8_t*>(file.data()), file.size(), face);
}

// What opening a font says; empty when it succeeds.
std::string refusal(const std::string& file, uint32_t face = 0) {
    Log log;
    try {
        reader(file, face);
        return {};
    } catch (const cmnException& e) {
        // The exception must carry the text of the last event, so throwing without one shows up
        // here too.
        CHECK(log.last() == e.message());
        return log.last();
    }
}

// The same font read by the system's font library.
struct SystemFace {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    // FreeType goes on reading from the string while the face is open, so the string must outlive
    // this object. If opening fails, face stays null.
    SystemFace(const std::string& file, int index) {
        FT_Init_FreeType(&library);
        FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(file.data()),
                           static_cast<FT_Long>(file.size()), index, &face);
        FT_Select_Charmap(face, FT_ENCODING_UNICODE);
    }
    ~SystemFace() { FT_Done_FreeType(library); }
};

}  // namespace

TEST_CASE("characters, advances and heights agree with the system's font library") {
    struct Case {
        const char* name;
        uint32_t face;
        uint32_t step;  // of the glyphs looked at
    };
    for (const Case& font :
         {Case{testDejaVu, 0, 1}, Case{testNimbus, 0, 1}, Case{testNoto, 0, 17},
          Case{testNoto, 3, 1001}, Case{"truetype/droid/DroidSansFallbackFull.ttf", 0, 17}}) {
        CAPTURE(font.name);
        Log log;
        const std::string file = testFont(font.name);
        const cmnOtf own = reader(file, font.face);
        const SystemFace system(file, static_cast<int>(font.face));
        REQUIRE(system.face);
        CHECK(own.glyphCount() == static_cast<uint32_t>(system.face->num_glyphs));
        CHECK(own.unitsPerEm() == system.face->units_per_EM);

        uint32_t wrongGlyphs = 0;
        for (char32_t c = 1; c < 0x30000; ++c)
            wrongGlyphs += own.charToGlyph(c) != FT_Get_Char_Index(system.face, c);
        CHECK(wrongGlyphs == 0);

        uint32_t wrongAdvances = 0;
        uint32_t wrongBoxes = 0;
        uint32_t wrongHeights = 0;
        uint32_t wrongInk = 0;
        std::unique_ptr<cmnCFF> cff;
        if (!own.hasTrueTypeOutlines()) {
            const otfTable data(reinterpret_cast<const uint8_t*>(file.data()), file.size());
            // cmnCFF takes the bare table, so the directory is walked by hand. A collection lists
            // the directory offsets of its faces from byte 12: that of face 3 stands at 12 + 3 * 4
            // = 24.
            const uint32_t directory = own.isCollection() ? data.u32(12 + font.face * 4) : 0;
            for (uint32_t at = directory + 12;; at += 16)
                if (file.substr(at, 4) == "CFF ") {
                    cff = std::make_unique<cmnCFF>(data.from(data.u32(at + 8), data.u32(at + 12)));
                    break;
                }
        }
        for (uint32_t glyph = 0; glyph < own.glyphCount(); glyph += font.step) {
            if (FT_Load_Glyph(system.face, glyph, FT_LOAD_NO_SCALE))
                continue;
            const FT_GlyphSlot slot = system.face->glyph;
            wrongAdvances += own.advance(glyph, false, false) != slot->metrics.horiAdvance;
            FT_BBox box;
            FT_Outline_Get_CBox(&slot->outline, &box);
            const bool ink = slot->outline.n_points > 0;
            // Checked one way only: a glyph with points must be drawable and countable, one
            // without points may answer anything.
            wrongInk += ink && !(own.hasGlyph(glyph) && own.chargeOutline(glyph));
            if (cff) {
                // yMax() is expected not to go below the baseline: for a glyph whose top lies at
                // -50 it must answer 0.
                wrongHeights += cff->yMax(glyph) != std::max<FT_Pos>(box.yMax, 0);
            } else if (ink) {
                const cmnRect mine = own.glyphBox(glyph);
                const float em = own.unitsPerEm();
                // The reader's box is in em units and is scaled back to font units, with a
                // tolerance of 2. y0 is the top, hence its pairing with yMax.
                wrongBoxes += std::abs(mine.x0 * em - box.xMin) > 2 ||
                              std::abs(mine.x1 * em - box.xMax) > 2 ||
                              std::abs(mine.y0 * em - box.yMax) > 2 ||
                              std::abs(mine.y1 * em - box.yMin) > 2;
            }
        }
        CHECK(wrongAdvances == 0);
        CHECK(wrongBoxes == 0);
        CHECK(wrongHeights == 0);
        CHECK(wrongInk == 0);
        CHECK(log.empty());
    }
}

TEST_CASE("drawing a glyph counts all that it reads") {
    using namespace std::string_literals;
    const auto workOf = [](const cmnOtf& font, uint32_t glyph) {
        cmnAllowance allowance{1 << 30, 1 << 30};
        const int64_t given = allowance.work;
        {
            // The block ends the meter before the rest of the allowance is read. A refusal gives
            // -1, which no count can be.
            const cmnMeter meter(allowance);
            if (!font.chargeOutline(glyph))
                return int64_t{-1};
        }
        return given - allowance.work;
    };
    // Each glyph holds the one before twice; glyph 1 is an outline.
    TestFontTables tables(testFont(testDejaVu));
    const std::string header(10, '\0');
    std::string &glyf = tables.tables["glyf"], &loca = tables.tables["loca"];
    glyf = header;
    loca = std::string(12, '\0');
    // The offsets are now 0, 0, 10: glyph 0 is empty, and glyph 1 is the bare header with 0
    // contours.
    TestFontTables::put(loca, 8, 10, 4);
    for (char glyph = 2; glyph < 20; ++glyph) {
        std::string composite = header + std::string("\0\x20\0\0\0\0\0\0\0\0\0\0", 12);
        // A contour count of -1 marks a composite. Two records of six bytes follow the header,
        // with the low bytes of their glyph numbers at 13 and 19, so glyph 5 refers twice to glyph
        // 4.
        composite[0] = composite[1] = '\xFF';
        composite[13] = composite[19] = static_cast<char>(glyph - 1);
        glyf += composite;
        loca += std::string(4, '\0');
        TestFontTables::put(loca, loca.size() - 4, static_cast<uint32_t>(glyf.size()), 4);
    }
    // The offsets above take four bytes each, so 'head' must announce the long form of 'loca'.
    tables.put16("head", 50, 1);
    tables.put16("maxp", 4, 20);
    const std::string file = tables.file();
    const cmnOtf font = reader(file);
    CHECK(workOf(font, 1) > 0);
    // Ten doublings lie between glyphs 1 and 11, which makes 1024 outlines: work must follow what
    // is drawn, not the bytes stored.
    CHECK(workOf(font, 11) > 1000 * workOf(font, 1));
    CHECK(workOf(font, 17) > 0);
    CHECK(workOf(font, 18) == -1);

    const std::string programs = testFont(testNimbus);
    const cmnOtf letters = reader(programs);
    CHECK(workOf(letters, letters.charToGlyph(u'B')) > workOf(letters, letters.charToGlyph(u'l')));

    // Subroutine 0 draws 2,000 lines, each further one calls the one before.
    const auto repeated = [](int count, const std::string& text) {
        std::string all;
        while (count-- > 0)
            all += text;
        return all;
    };
    std::vector<std::string> subroutines{repeated(2000, "\x8C\x8D\5")};
    // An operand byte b stands for b - 139, and with so few subroutines a call adds 107. Byte 32
    // therefore calls number 32 - 139 + 107 = 0, and it stands in subroutine 1.
    for (char number = 32; number < 49; ++number)
        subroutines.push_back({number, '\x1D'});
    // A mask has one bit for each stem, so its length depends on the stems counted before it. In
    // the case with a dot the mask bytes are 0x0E, which as an operator would end the glyph, so
    // the lines behind them count only if the masks are skipped correctly. Where numbers stand
    // before a mask behind a move or a line, the next byte 0x20 could be the mask or the start of
    // a call, and the glyph must be refused.
    const struct {
        const char* name;
        // 0x20 with 0x1D calls subroutine 0. 0x2F calls number 15 and so passes 16 levels, 0x30
        // one more. Two hundred calls of the 6,000 bytes of lines read 1,200,000 bytes, though the
        // program has only 400.
        std::string program;
        // 2,000 lines must cost at least 48,000, or 24 each, and 1,000 one-byte masks at least 100
        // each. Both bounds are -1 where workOf() has to report a refusal.
        int64_t least, most;  // work
    } cases[] = {
        {"empty", "", 0, 100},
        {"lines", "\x20\x1D", 48'000, 100'000},
        {"16 levels", "\x2F\x1D", 48'000, 100'000},
        {"17 levels", "\x30\x1D", -1, -1},
        {"more than a megabyte", repeated(200, "\x20\x1D"), -1, -1},
        {"masks for 8 stems", repeated(16, "\x95") + "\x12" + repeated(1000, "\x14\xFF"), 100'000,
         200'000},
        {"stems, a dot, masks for one stem more, a mask between lines",
         "\x8C\x8C\x8C\1\x0C\0\x8C\x8C\x14\x0E\x13\x0E\x8C\x16\x13\x0E\x20\x1D"s, 48'000, 100'000},
        {"stems behind a move", "\x8C\x16\x8C\x8C\x12\x20\x1D", -1, -1},
        {"a mask for one stem more behind a move", "\x8C\x16\x8C\x8C\x13\x20\x1D", -1, -1},
        {"a sum, then lines", "\x8B\x8B\x0C\x0A\x20\x1D", -1, -1},
        {"a choice calls", "\x20\x20\x0C\x04\x1D", -1, -1},
        {"a call of nothing", "\x8B\x1D\x20\x1D", -1, -1},
        {"a mask, or a call", "\x8C\x8C\7\x8B\x8B\x13\x20\x1D", -1, -1},
    };
    std::vector<std::string> glyphs;
    for (const auto& each : cases)
        glyphs.push_back(each.program + '\x0E');
    const std::string nested = testPrograms(glyphs, subroutines);
    const cmnOtf deep = reader(nested);
    for (uint32_t glyph = 0; glyph < glyphs.size(); ++glyph) {
        CAPTURE(std::string(cases[glyph].name));
        const int64_t work = workOf(deep, glyph);
        CHECK(work >= cases[glyph].least);
        CHECK(work <= cases[glyph].most);
    }

    // A letter with an accent: the places of two other glyphs.
    const std::string accented =
        testPrograms({"\x20\x1D\x0E", "\x8B\x8B\x8B\x8B\x0E"}, subroutines);
    // Glyph 1 ends with four zeros: the accent's place and two character codes. Code 0 leads to
    // glyph 0 for letter and accent alike, so its lines count twice: 2 * 48,000 = 96,000.
    CHECK(workOf(reader(accented), 1) > 96'000);

    // Programs that are said to be of Type 1.
    const std::string type1 = testPrograms({"\x8C\x8D\5\x0E"}, {}, "\x8C\x0C\6");
    // The extra dictionary entry sets the type of the programs to 1. The program itself is an
    // ordinary line, so the refusal must come from that entry.
    CHECK(workOf(reader(type1), 0) == -1);

    // The system's font library would find another program.
    for (const char end : {'\0', '\x7F'}) {
        std::string disorder = testPrograms({"\x20\x1D\x0E", "\x0E"}, {"\x0B", "\x0B", "\x0B"});
        // The search finds the low byte of the second offset, where subroutine 0 ends. As 0 it
        // lies before the start at 1, as 0x7F behind the next offset, 3. Only glyph 0 calls that
        // subroutine, so glyph 1 must stay countable.
        disorder[disorder.find("\2\0\0\0\3\0\0\0\4\x0B"s)] = end;
        CHECK(workOf(reader(disorder), 0) == -1);
        CHECK(workOf(reader(disorder), 1) >= 0);
        disorder = testPrograms({"\x0E", "\x0E"}, {});
        disorder[disorder.find("\2\0\0\0\3\x0E"s)] = end;
        CHECK(workOf(reader(disorder), 0) == -1);
    }
}

TEST_CASE("a font that breaks the rules is refused with the reason") {
    const TestFontTables good(testFont(testDejaVu));
    const auto altered = [&](auto&& change) {
        TestFontTables tables = good;
        change(tables);
        return refusal(tables.file());
    };
    CHECK(altered([](auto&) {}) == "");
    CHECK(altered([](auto& t) { t.put16("OS/2", 0, 5); }) == "");
    CHECK(altered([](auto& t) { t.put16("OS/2", 0, 6); }) ==
          "/font: [M2.39]: Invalid 'OS/2' table; version: 0006");
    CHECK(altered([](auto& t) { t.tables.erase("hmtx"); }) ==
          "/font: [M2.39]: Missing 'hmtx' table.");
    // 20 bytes still include unitsPerEm at 18, yet a 'head' cut short must be reported as missing.
    CHECK(altered([](auto& t) { t.tables["head"].resize(20); }) ==
          "/font: [M2.39]: Missing 'head' table.");
    CHECK(altered([](auto& t) { t.version = "OTTO"; }) == "/font: [M2.39]: Missing 'CFF' table.");
    CHECK(altered([](auto& t) { t.version = "true"; }) ==
          "/font: [M2.39]: Invalid font; sfntVersion: 7472.7565");
    CHECK(altered([](auto& t) { t.put16("head", 18, 0); }) ==
          "/font: [M2.39]: Invalid 'head' table; unitsPerEm: 0");
    CHECK(altered([](auto& t) { t.put16("maxp", 2, 1); }) ==
          "/font: [M2.39]: Invalid 'maxp' table; tableVersion: 0001.0001");
    CHECK(altered([](auto& t) { t.put16("cmap", 2, 0); }) ==
          "/font: [M2.55]: No valid 'cmap' subtable is present.");

    std::string file = good.file();
    // Exchanges the first two 16-byte records of the directory. The tables stay where they are, so
    // only the order of the tags is wrong.
    std::swap_ranges(&file[12], &file[28], &file[28]);
    CHECK(refusal(file).find("/font: [M2.39]: Tables out of order; tag #0") == 0);
    CHECK(refusal(good.file().substr(0, 100)).find("directory is cut off") != std::string::npos);
    CHECK(refusal(testFont(testNoto), 1000) ==
          "/font: [M2.38]: Invalid face selection; face: 1000");
}

TEST_CASE("a font opens with wrong numbers that nothing depends on, and an event tells of them") {
    const auto remark = [](const std::string& file) {
        Log log;
        CHECK(reader(file).charToGlyph(u'A'));
        CHECK(log.count() == 1);
        return log.last();
    };
    TestFontTables font(testFont(testDejaVu));
    std::string file = font.file();
    // The first "glyf" in the file is the tag of its directory record, and byte 7 of the record is
    // the last of the checksum.
    file[file.find("glyf") + 7] ^= 1;
    CHECK(remark(file).starts_with("/font: [M2.39]: Invalid checksum; table: glyf; expected: 0x"));
    TestFontTables other = font;
    other.put16("post", 0, 4);
    CHECK(remark(other.file()) == "/font: [M2.39]: Invalid 'post' table; formatType: 0004.0000");
    // A copy of 'hhea' serves as 'vhea', so the minor version set next is the one thing to report.
    font.tables["vhea"] = font.tables["hhea"];
    font.put16("vhea", 2, 2);
    CHECK(remark(font.file()) == "/font: [M2.39]: Invalid 'vhea' table; version: 0001.0002");
}

TEST_CASE("a 'CFF ' table that isn't CID-keyed needs a Private dictionary, be it empty") {
    using namespace std::string_literals;
    const auto withTopOperator = [](char last) {
        TestFontTables tables(testFont(testNimbus));
        // The glyph list begins behind a header of 4 bytes, names of 6, a dictionary of 12 and two
        // empty lists of 2 each, at 26. Byte 0xA5 gives 165 - 139 = 26, while 0xF6 gives 107,
        // beyond the table's 32 bytes: the font opens only if the later entry counts.
        tables.tables["CFF "] = "\1\0\4\1"s +     // header
                                "\0\1\1\1\2A"s +  // names
                                // Glyphs at 107, no, at 26; 0 0 `last`.
                                "\0\1\1\1\x08\xF6\x11\xA5\x11\x8B\x8B"s + last +
                                "\0\0\0\0"s +       // no strings, no subroutines
                                "\0\1\1\1\2\x0E"s;  // one glyph
        return refusal(tables.file());
    };
    // Operator 18 makes the two zeros the size and offset of a Private dictionary. With 14 they
    // belong to another entry, and the dictionary is missing.
    CHECK(withTopOperator(18) == "");
    CHECK(withTopOperator(14).ends_with("CFF Font has no Private Dict."));
}

TEST_CASE("symbol fonts, code pages, names") {
    Log log;
    TestFontTables tables(testFont(testDejaVu));
    // One map of 256 glyphs: 'A' is glyph 7.
    const auto map = [&](uint32_t platform, uint32_t encoding) {
        // A header of 4 bytes and one record of 8, then at 12 a format 0 subtable: 6 bytes and 256
        // glyph numbers of one byte, indexed by code.
        std::string cmap(12 + 262, '\0');
        TestFontTables::put(cmap, 2, 1, 2);
        TestFontTables::put(cmap, 4, platform, 2);
        TestFontTables::put(cmap, 6, encoding, 2);
        TestFontTables::put(cmap, 8, 12, 4);
        cmap[12 + 6 + 'A'] = 7;
        cmap[12 + 6 + 0x8A] = 9;  // a with diaeresis in the Macintosh set
        tables.tables["cmap"] = cmap;
    };
    map(1, 0);
    std::string file = tables.file();
    CHECK(reader(file).charToGlyph(u'A') == 7);
    CHECK(reader(file).charToGlyph(u'\u00E4') == 9);
    CHECK(reader(file).charToGlyph(u'\u4E00') == 0);
    CHECK(reader(file).getFaceInfo().encoding == "macintosh");

    // A segment map of the characters from 0xF020 to 0xF0FE; glyphs begin at 3.
    std::string cmap = {0, 0, 0, 1, 0, 3, 0, 0, 0, 0, 0, 12, 0, 4, 0, 32, 0, 0, 0, 4};
    // The first segment's delta is added modulo 65536: 0xF020 + 0x0FE3 = 0x10003, so glyph 3. 'A'
    // is kept at 0xF041 and gives 0x24 = 3 + 0x21. The second segment, 0xFFFF alone, closes the
    // list.
    cmap += std::string(6, '\0') + std::string("\xF0\xFE\xFF\xFF\0\0\xF0\x20\xFF\xFF", 10) +
            std::string("\x0F\xE3\0\1\0\0\0\0", 8);
    tables.tables["cmap"] = cmap;
    // Cut-down fonts state the smallest character that they were left.
    for (const uint32_t smallest : {0xF020, 0xF030}) {
        // The stated smallest character must not shift the codes: counting from it as if it were
        // the blank, the second round would look for 'A' at 0xF030 + 0x21 = 0xF051.
        tables.put16("OS/2", 64, smallest);
        file = tables.file();
        CHECK(reader(file).charToGlyph(u'A') == 3 + 0x21);
        CHECK(reader(file).charToGlyph(u'\x10') == 0);
        CHECK(reader(file).charToGlyph(u'A', false) == 0);
        CHECK(reader(file).charToGlyph(0xF041, false) == 3 + 0x21);
    }

    const std::string bold = testFont("truetype/liberation/LiberationSerif-BoldItalic.ttf");
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(bold));
    const cmnOtf face(u"/font", stream.get());
    const cmnFaceInfo info = face.getFaceInfo();
    CHECK(info.family == u"Liberation Serif");
    CHECK(info.postScriptName == u"LiberationSerif-BoldItalic");
    CHECK(info.bold);
    CHECK(info.italic);
    CHECK(info.encoding == "utf-16");
    cmnOtf::Names names;
    CHECK(face.getName(names, 4, 3, 1, 1033));
    CHECK(names.size() == 1);
    CHECK_FALSE(face.getName(names, 4, 3, 1, 1034));
    CHECK(log.empty());
    CHECK_THROWS_AS(cmnOtf(u"/font", nullptr), cmnException);
    CHECK(log.last() == "/font: Failed to read font data");
    CHECK_THROWS_AS(face.glyphGet(face.glyphCount()), cmnException);
}

TEST_CASE("a line takes whole words") {
    Log log;
    const std::string file = testFont("truetype/dejavu/DejaVuSansMono.ttf");
    const cmnOtf mono = reader(file);
    const float em = 1 / (mono.advance(3, false, false) / mono.unitsPerEm());  // one unit a glyph
    const std::u16string text = u"ab cd ef";
    CHECK(mono.textFit(text, 100, em) == 8);
    // Seven characters fit, but the line is cut at the last blank among them, index 5, which is
    // itself not counted.
    CHECK(mono.textFit(text, 7.5f, em) == 5);
    CHECK(mono.textFit(text, 5.5f, em) == 2);  // the blank itself doesn't fit
    CHECK(mono.textFit(text, 1.5f, em) == 0);
    CHECK(mono.textFit({}, 1, em) == 0);
}

TEST_CASE("sideways metrics") {
    Log log;
    const std::string noto = testFont(testNoto);
    const cmnOtf japanese = reader(noto);
    const uint16_t kana = japanese.charToGlyph(u'\u3042');
    CHECK(japanese.advance(kana, true, false) == 1000);
    CHECK(japanese.originX(kana, true, false) == 500);
    CHECK(japanese.originY(kana, true) == 880);
    // In text that runs to the left, the origin lies one full advance to the left of the pen.
    CHECK(japanese.originX(kana, false, true) == -1000);
    // Without vertical metrics: typographic ascender and descender.
    const std::string dejaVu = testFont(testDejaVu);
    const cmnOtf latin = reader(dejaVu);
    CHECK(latin.originY(40, true) == 1556);
    CHECK(latin.advance(40, true, false) == 1556 + 492);
}

TEST_CASE("no damage makes the reader leave its memory or hang") {
    std::mt19937 random(5);
    TestFontTables tables(testFont(testNimbus));
    for (const char* needless : {"GPOS", "GSUB", "DSIG", "FFTM", "GDEF"})
        tables.tables.erase(needless);
    TestFontTables trueType(testFont(testDejaVu));
    for (const char* needless : {"GPOS", "GSUB", "fpgm", "prep", "cvt ", "kern"})
        trueType.tables.erase(needless);
    trueType.tables["glyf"].resize(3000);
    uint32_t opened = 0;
    for (const TestFontTables* font : {&tables, &trueType}) {
        const std::string good = font->file();
        for (int round = 0; round < 400; ++round) {
            // Exactly as large as needed, so that a sanitizer sees every read beyond.
            std::vector<uint8_t> file(good.begin(), good.end());
            for (int i = 0; i < 6; ++i) {
                // Mostly where tables begin: there are the numbers that others depend on.
                const uint32_t table = random() % font->tables.size();
                // The directory is damaged last, when i is 5, so the offsets read in the rounds
                // before are still good.
                const size_t begin = otfTable(file.data(), file.size()).u32(12 + table * 16 + 8);
                const size_t at = i == 5 ? 12 + random() % 200 : begin + random() % 80;
                if (at < file.size())
                    file[at] = static_cast<uint8_t>(random() % 3 ? random() : 0xFF);
            }
            Log log;
            try {
                const cmnOtf face(u"/font", file.data(), file.size());
                ++opened;
                float sum = 0;
                for (uint32_t i = 0; i < 300; ++i) {
                    const uint32_t glyph = face.charToGlyph(static_cast<char16_t>(i * 211));
                    // Drawn without regard to glyphCount(), so that the metrics also meet numbers
                    // that no glyph has.
                    const uint32_t other = random() % 65536;
                    sum += face.advance(glyph, true, false) + face.advance(other, false, true);
                    sum += face.originY(other, true) + face.glyphBox(other).x1;
                    sum += face.hasGlyph(other);
                }
                face.getFaceInfo();
                CHECK(std::isfinite(sum));
            } catch (const cmnException&) {
                CHECK(log.count() > 0);
            }
        }
    }
    // Enough of the 800 files must open, or the loop would hardly reach the lookups after opening.
    CHECK(opened > 100);
}
