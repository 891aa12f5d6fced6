/*
 * Checks runs of text on the way from markup to pixels. TextPage puts a font part beside the page
 * of TestRender and fills in attributes that a test leaves out; loadGlyphs parses one run, and
 * rewrite sends the page through chosen handlers. The tests compare glyph places with numbers,
 * refused markup with logged events, written markup with what it parses to, and pictures with each
 * other: bands against a whole page, outlines against text, an altered font against a good one.
 * Where rewritten pages are drawn, the calls are load, rewrite, optimize and draw, in this order.
 */
#include <doctest/doctest.h>

#include <cmath>

#include "markup/brushes/solid.h"
#include "markup/brushes/visual.h"
#include "markup/elements/glyphs.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "markup/test_render.h"
#include "opentype/test_fonts.h"
#include "raster/glyphs/font_memory.h"

namespace {

// Pages that have a font to name, "/font.ttf".
struct TextPage : TestRender {
    // stream needs data, and the font needs rip and stream, so the order of the declarations below
    // counts, for building and for taking apart.
    explicit TextPage(uint32_t width = 10, uint32_t height = 10,
                      const std::string& file = testFont(testDejaVu),
                      const cfgSettings& settings = {})
        : TestRender(width, height, settings),
          rip(pntFontRip::create(memory, configuration, nullptr)),
          data(file),
          stream(cmnMake<cmnStreamMem>(std::string_view(data))),
          font(*rip, u"/font.ttf", opcKindFont, &package.package, stream.get()) {
        // Without a use, parsing refuses the font, as it does "/unrelated.ttf" below.
        font.addUse();  // the page is related to it
    }
    // The page belongs to the base and would outlive the font, to which its runs hold references.
    ~TextPage() { page.reset(); }

    static std::string glyphs(const std::string& attributes) {
        const auto unless = [&](const char* name, const char* value) {
            // Looks for the bare name anywhere in the string, so a value that contains it also
            // keeps the default away.
            return attributes.find(name) == std::string::npos
                       ? std::string(" ") + name + "='" + value + "'"
                       : std::string();
        };
        return "<Glyphs " + attributes + unless("FontUri", "font.ttf") +
               unless("FontRenderingEmSize", "100") + unless("OriginX", "0") +
               unless("OriginY", "0") + unless("Fill", "#000000") + "/>";
    }
    xamlGlyphs& loadGlyphs(const std::string& attributes) {
        load(glyphs(attributes));
        return first();
    }
    xamlGlyphs& first() { return static_cast<xamlGlyphs&>(*page->firstChild()); }

    // Runs handlers of the glyph pass.
    void rewrite(std::initializer_list<xamlStOptimize::Handler> handlers,
                 const cfgSettings& settings = {}) {
        const TestConfiguration wanted(settings);
        xamlStOptimize walker(wanted, colors, memory, nullptr, nullptr, side);
        walker.deviceMatrix = device;
        for (const xamlStOptimize::Handler handler : handlers)
            walker.registerHandler(handler);
        walker.walk(*page);
    }

    std::unique_ptr<pntFontRip> rip;
    const std::string data;
    const cmnRef<cmnStream> stream;
    pntFont font;
};

// Glyphs and where they stand, in thousandths: "43@10000,0 72@85195,0"
std::string placesOf(xamlGlyphs& run) {
    // Parsing places nothing, so glyphs() could still be empty. Rounding to thousandths keeps
    // float noise out of the comparison.
    run.glyphsFlatten();
    std::string all;
    for (const xamlGlyphs::Placed& placed : run.glyphs())
        all += (all.empty() ? "" : " ") + std::to_string(placed.glyph) + "@" +
               std::to_string(std::lround(placed.origin.x * 1000)) + "," +
               std::to_string(std::lround(placed.origin.y * 1000));
    return all;
}

}  // namespace

TEST_CASE("glyphs stand where text, indices and the font's widths say") {
    // In DejaVu Sans "A" and "a" are glyphs 36 and 68, 68.408 and 61.279 wide at 100 units per em.
    const struct {
        const char* attributes;
        const char* places;
    } cases[] = {
        {"UnicodeString='Hello' OriginX='10'",
         "43@10000,0 72@85195,0 79@146719,0 79@174502,0 82@202285,0"},
        {"UnicodeString='{}{a' OriginY='7'", "94@0,7000 68@63623,7000"},
        // An entry without a glyph maps its character, text behind the entries maps itself.
        {"UnicodeString='aAa' Indices=';7'", "68@0,0 7@61279,0 68@124902,0"},
        {"UnicodeString='AAA' Indices='(2:2)10,50;11,20'", "10@0,0 11@50000,0 36@70000,0"},
        // Without text the last glyph again.
        {"Indices='5;;'", "5@0,0 5@45996,0"},
        {"Indices='5,50,10,20;5,50' FontRenderingEmSize='20'", "5@2000,-4000 5@10000,0"},
        {"Indices='5,50,10,20;5,50;5' FontRenderingEmSize='20' BidiLevel='1'",
         "5@-11199,-4000 5@-19199,0 5@-29199,0"},
        {"UnicodeString='Aa' BidiLevel='3'", "36@-68408,0 68@-129688,0"},
        // Beyond U+FFFF two units are one character.
        {"UnicodeString='&#x1D538;a'", "5495@0,0 68@74072,0"},
        {"UnicodeString='&#x1D538;a' Indices=';,50;7'", "5495@0,0 7@124072,0"},
        {"UnicodeString='A' FontRenderingEmSize='0'", ""},
    };
    TextPage text;
    for (const auto& test : cases) {
        CAPTURE(test.attributes);
        CHECK(placesOf(text.loadGlyphs(test.attributes)) == test.places);
    }

    // The last glyph of the font, and one beyond it.
    const uint32_t count = text.font.refFace(0)->glyphCount();
    const auto only = [](uint32_t glyph) { return "Indices='" + std::to_string(glyph) + "'"; };
    CHECK(placesOf(text.loadGlyphs(only(count - 1))) == std::to_string(count - 1) + "@0,0");
    // The range is checked while glyphs are placed, and the event is recorded before the
    // exception, so it can be read afterwards.
    CHECK_THROWS_AS(placesOf(text.loadGlyphs(only(count))), cmnException);
    CHECK(text.markup.events().find("[M5.4]: Glyph index") != std::string::npos);

    // Taken straight to pixels without being placed first; a run that had its places would return
    // quietly from glyphsFlatten instead of throwing.
    xamlGlyphs& moved = text.loadGlyphs("UnicodeString='A'");
    moved.applyTransform({});
    CHECK_THROWS_AS(moved.glyphsFlatten(), cmnException);
}

// Offsets count from 0 in the value of Indices: in "(2:2)10;;" the second glyph of the cluster is
// missing where the second semicolon stands, at 8. Parsing reports these errors by its result and
// an event, not by an exception.
TEST_CASE("text that breaks a rule is refused with its reason") {
    const struct {
        const char* attributes;
        const char* event;
    } cases[] = {
        {"", "Glyphs: [M5.2]: Neither UnicodeString nor Indices are present"},
        {"UnicodeString=''", "[M5.2]: UnicodeString is empty, but Indices are not present"},
        {"UnicodeString='{}'", "[M5.2]: UnicodeString is empty"},
        {"UnicodeString='{a'", "Glyphs UnicodeString has un-escaped { character"},
        {"UnicodeString='{}a' Indices='1;2'",
         "[M5.4]: Indices map 2 code units but UnicodeString only has 1 code units"},
        {"UnicodeString='a' BidiLevel='1' IsSideways='true'", "[M5.15]"},
        {"UnicodeString='a' x:Key='k'", "Glyphs: cannot have a Key outside a resource dictionary"},
        {"UnicodeString='a' FontUri='font.ttf#1x'", "Invalid face number; val: 1x"},
        {"UnicodeString='a' FontUri='other.ttf'",
         "Failed to find referenced font part; uri: /other.ttf"},
        {"UnicodeString='a' FontUri='unrelated.ttf' Fill='#112233' Clip='M 0,0 L 9,0 9,9 Z'",
         "Referenced font does not have relation to page; uri: /unrelated.ttf"},
        {"UnicodeString='a' FontUri='picture.png'",
         "Referenced part is not a font; uri: /picture.png, type: 14"},
        {"UnicodeString='a' StyleSimulations='Bold'", "Unrecognized simulation style; val: Bold"},
        {"Indices='(2:2)10;;'", "missing glyph index; offset: 8; indices: (2:2)10;;"},
        {"Indices='(2:2)10;(1)'", "nested cluster map; offset: 8"},
        {"Indices='()'", "missing code unit count; offset: 1"},
        {"Indices='(2:)'", "missing glyph count; offset: 3"},
        {"Indices='(2:2'", "missing close-paren; offset: 4"},
        {"Indices='1,-5'", "negative advance; offset: 2"},
        {"Indices=',5,2,'", "missing v-offset; offset: 5;  indices: ,5,2,"},
        {"Indices='1 2'", "expected semicolon; offset: 1;  indices: 1 2"},
    };
    TextPage text;
    // Both parts lie in the package, so the lookup finds them: one lacks a use by the page, the
    // other has the wrong kind.
    pntFont unrelated(*text.rip, u"/unrelated.ttf", opcKindFont, &text.package.package,
                      text.stream.get());
    opcPartManaged picture(u"/picture.png", opcKindPng, &text.package.package);
    for (const auto& test : cases) {
        CAPTURE(test.attributes);
        CHECK(!text.markup.parse(TextPage::glyphs(test.attributes)));
        CHECK(text.markup.events().find(test.event) != std::string::npos);
    }
    // Parsing may have taken hold of a font before it met the error; a refused run has to let go
    // of it.
    CHECK(unrelated.references() == 0);
    CHECK(text.font.references() == 0);

    const std::string resource = "<FixedPage.Resources><ResourceDictionary>" +
                                 TextPage::glyphs("UnicodeString='a'") +
                                 "</ResourceDictionary></FixedPage.Resources>";
    CHECK(!text.markup.parse(resource));
    CHECK(text.markup.events().find("Glyphs: [M5.3]: missing resource Key attribute") !=
          std::string::npos);
}

TEST_CASE("runs are written as they were read") {
    TextPage text;
    const char* const runs[] = {
        "UnicodeString='{}{a' FontUri='font.ttf#0x0' BidiLevel='2' IsSideways='true'",
        "Indices='(2:2)10,50;11;,5,,1;(3)7;,,-2.5;0;' StyleSimulations='BoldItalicSimulation'",
        "UnicodeString='PAY' Indices='53;24;;'",
        "UnicodeString='a' Opacity='0.5' Clip='M 0,0 L 9,0 9,9 Z' RenderTransform='2,0,0,2,0,0'",
    };
    for (const char* const run : runs) {
        text.loadGlyphs(run);
        // The input itself is no measure, since writing can change it, for example by dropping a
        // last semicolon. What is written has to parse to the same places and be written the same
        // again.
        const std::string written = text.markup.write(*text.page);
        CAPTURE(written);
        const auto again = text.markup.parseWhole(written);
        REQUIRE(again);
        CHECK(text.markup.write(*again) == written);
        CHECK(placesOf(static_cast<xamlGlyphs&>(*again->firstChild())) == placesOf(text.first()));
    }
    text.loadGlyphs(runs[0]);
    // Text that starts with a brace needs the "{}" again, or it could not be read back.
    CHECK(text.markup.write(*text.page).find("UnicodeString=\"{}{a\"") != std::string::npos);
    text.loadGlyphs(runs[1]);
    // Empty fields stay empty and a given 0 stays 0, since an entry remembers which fields were
    // given: ",5,,1" has no horizontal offset, while glyph 0 is a choice.
    CHECK(text.markup.write(*text.page).find("\"(2:2)10,50;11;,5,,1;(3)7;,,-2.5;0\"") !=
          std::string::npos);
}

TEST_CASE("the printer's own font stands for one that gives the same glyphs") {
    // Claims one built-in font and offers "Plain" for whatever font it is asked about, so the
    // package and the glyph numbers decide the outcome.
    struct Printer : TestConfiguration {
        using TestConfiguration::TestConfiguration;
        uint32_t deviceFontCount() const override { return 1; }
        std::u16string_view fontSubstitute(std::u16string_view) const override { return u"Plain"; }
    };
    cfgSettings settings;
    settings.xpsProcessFlag = 0;
    Printer printer(settings);
    TextPage text;
    opcPackage package(text.package.archive, &printer, text.package.table, text.package.namespaces,
                       nullptr, nullptr);
    pntFont font(*text.rip, u"/own.ttf", opcKindFont, &package, text.stream.get());
    REQUIRE(font.load());
    std::optional<opcPartManaged> device;
    TestMarkup markup(&package);
    const auto written = [&](const char* indices) {
        font.resetUses();
        font.addUse();
        const auto page = markup.parse(TextPage::glyphs(
            std::string("FontUri='/own.ttf' UnicodeString='Aa' Indices='") + indices + "'"));
        return page ? markup.write(*page) : markup.events();
    };
    const auto has = [](const std::string& markup, const char* part) {
        return markup.find(part) != std::string::npos;
    };
    CHECK(has(written("36,50"), "FontUri=\"/own.ttf\""));  // the package lacks that font
    device.emplace(u"/devFont.otf", opcKindFont, &package);
    const std::string replaced = written("36,50");
    CHECK(has(replaced, "DeviceFontName=\"Plain\" FontUri=\"/devFont.otf\""));
    // 36 is what the font maps "A" to anyway, so the number is left out and its advance stays.
    CHECK(has(replaced, "Indices=\",50\""));
    // 37 is not the glyph of "A". A font that goes by characters would draw something else, so the
    // page keeps its own.
    CHECK(has(written("37,50"), "FontUri=\"/own.ttf\""));
    CHECK(device->references() == 1);  // the page's
}

namespace {

std::vector<uint32_t> pixelsOf(TextPage& text, const std::string& content) {
    text.render(content);
    return text.output.pixels;
}

// Pixels of b that a has neither there nor next to it.
int farPixels(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b, int width) {
    int far = 0;
    const int size = static_cast<int>(a.size());
    // The bounds keep the neighbours of i inside the vectors: with a width of 200 the first i is
    // 201 and looks at 0 to 2, 200 to 202 and 400 to 402. Just b's pixels are judged; ones of a
    // that b lacks do not count.
    for (int i = width + 1; i < size - width - 1; ++i) {
        bool near = false;
        for (const int row : {i - width, i, i + width})
            near |= a[row - 1] == b[i] || a[row] == b[i] || a[row + 1] == b[i];
        far += !near;
    }
    return far;
}

}  // namespace

// At 150 rows the page is one band, at 7 it is 22, the last of them 3 rows high, so letters are
// cut at several rows. Both have to give the same pixels.
TEST_CASE("text is drawn alike in any bands, and as its outlines are") {
    const char* const runs[] = {
        "UnicodeString='Hallo' OriginX='5' OriginY='60' FontRenderingEmSize='60'",
        "UnicodeString='Hallo' RenderTransform='0.7,0.7,-0.7,0.7,30,20' OriginX='5' OriginY='40' "
        "FontRenderingEmSize='50'",
        "UnicodeString='Hal' IsSideways='true' OriginX='20' OriginY='80' FontRenderingEmSize='50' "
        "StyleSimulations='ItalicSimulation'",
        "UnicodeString='olla' BidiLevel='1' OriginX='180' OriginY='70' FontRenderingEmSize='60' "
        "StyleSimulations='BoldSimulation'",
        // Tiny units under a large transform.
        "UnicodeString='Hallo' OriginX='0.05' OriginY='0.6' FontRenderingEmSize='0.6' "
        "RenderTransform='100,0,0,100,0,0'",
    };
    TextPage text(200, 150);
    for (const char* const run : runs) {
        CAPTURE(run);
        text.output.bandRows = 150;
        const auto whole = pixelsOf(text, TextPage::glyphs(run));
        const int ink = text.count(0);
        // Guards against two empty pages that agree.
        CHECK(ink > 900);
        text.output.bandRows = 7;
        CHECK((pixelsOf(text, TextPage::glyphs(run)) == whole));

        cfgSettings settings;
        // Low enough to make paths of all these runs, the tiny one too: its em of 0.6 grows to 60
        // under its transform.
        settings.glyphsVectorizeThreshold = 1;
        text.load(TextPage::glyphs(run));
        text.rewrite({xamlGlyphs::OptiGreekVectorize}, settings);
        REQUIRE(text.page->firstChild()->kind() == xamlKindPath);
        text.optimize();
        text.draw();
        // Edges may fall otherwise for outlines than for glyphs: the count of black pixels may
        // differ by less than a tenth, and no pixel may lie more than one step from its like.
        CHECK(std::abs(text.count(0) - ink) < ink / 10);
        CHECK(farPixels(whole, text.output.pixels, 200) == 0);
    }
}

// A band draws a glyph when its box reaches into the band. If boxes came from the font instead of
// findPixels, an edge that hints moved across a band's border would be missing there. The
// fractional size and origin keep the letters off the pixel grid.
TEST_CASE("a band has what hinted glyphs draw beyond their boxes") {
    TextPage text(200, 150);
    const std::string run = TextPage::glyphs(
        "UnicodeString='Hajyt' OriginX='2.7' OriginY='59.9' FontRenderingEmSize='43.3' "
        "StyleSimulations='BoldSimulation'");
    text.output.bandRows = 150;
    const auto whole = pixelsOf(text, run);
    text.output.bandRows = 7;
    CHECK((pixelsOf(text, run) == whole));
}

TEST_CASE("letters are whole where they are larger than their font says") {
    const std::string good = testFont(testDejaVu);
    TestFontTables small(good);
    const otfTable loca(reinterpret_cast<const uint8_t*>(small.tables["loca"].data()),
                        small.tables["loca"].size());
    // loca holds four-byte offsets into glyf, and equal neighbours mean a glyph without a record,
    // which has no box to change. The end of a record is the next entry, hence at + 4 in the
    // bound.
    for (uint64_t at = 0; loca.holds(at + 4, 4); at += 4) {
        const uint32_t glyph = loca.u32(at);
        if (glyph == loca.u32(at + 4))
            continue;
        const otfTable record(reinterpret_cast<const uint8_t*>(&small.tables["glyf"][glyph]), 10);
        // The record starts with a contour count, then xMin, yMin, xMax and yMax. From xMin 100
        // and xMax 1100 this makes xMax 600; the points of the outline stay.
        small.put16("glyf", glyph + 6, (record.i16(2) + record.i16(6)) / 2);  // half the width
        small.put16("glyf", glyph + 8, (record.i16(4) + record.i16(8)) / 2);  // and height
    }
    // The upper corner of the box for the whole font shrinks too, so that box cannot make up for
    // the small ones.
    small.put16("head", 40, 1);
    small.put16("head", 42, 1);
    const std::string text =
        TextPage::glyphs("UnicodeString='Hajyt' OriginX='7' OriginY='60' FontRenderingEmSize='50'");
    // The brush shows the text at its own size and place, but as the content of a brush, where
    // bounds that are too small could cut it as well.
    const std::string asBrush =
        "<Path Data='M 0,0 H 200 V 150 H 0 Z'><Path.Fill><VisualBrush ViewboxUnits='Absolute' "
        "ViewportUnits='Absolute' Viewbox='0,0,200,150' Viewport='0,0,200,150'>"
        "<VisualBrush.Visual>" +
        text + "</VisualBrush.Visual></VisualBrush></Path.Fill></Path>";
    for (const bool system : {false, true}) {
        cfgSettings settings;
        settings.glyphRasterizer = system;
        TextPage wanted(200, 150, good, settings), page(200, 150, small.file(), settings);
        for (const std::string& content : {text, asBrush}) {
            const auto whole = pixelsOf(wanted, content);
            CHECK(wanted.count(0) > 900);
            for (const uint32_t rows : {150, 7}) {
                page.output.bandRows = rows;
                CHECK((pixelsOf(page, content) == whole));
            }
        }
    }
}

TEST_CASE("letters of one line stand on the same row, however each is placed") {
    TextPage text(100, 150);
    text.resolution(300);
    const auto letter = [](int x, double y) {
        return TextPage::glyphs("UnicodeString='H' FontRenderingEmSize='9' OriginX='" +
                                std::to_string(x) + "' OriginY='" + std::to_string(y) + "'");
    };
    int apart = 0;
    for (int i = 0; i < 40; ++i) {
        const double y = 0.32 * (50 + i) + 0.16;  // in the middle of a pixel
        text.render(letter(0, y) + "<Canvas RenderTransform='1,0,0,1,0,-7.3'>" +
                    letter(15, y + 7.3) + "</Canvas>");
        for (uint32_t row = 0; row < 150; ++row) {
            bool ink[2]{};
            for (uint32_t x = 0; x < 100; ++x)
                ink[x / 45 > 0] |= text.at(x, row) == 0;
            apart += ink[0] != ink[1];
        }
    }
    CHECK(apart == 0);
}

TEST_CASE("clips, opacity and missing fills of text") {
    TextPage text(100, 60);
    const std::string run = "UnicodeString='&#x2588;' OriginY='50' FontRenderingEmSize='60' ";
    text.render(TextPage::glyphs(run + "Fill='#FF0000' Clip='M 0,0 L 20,0 20,60 0,60 Z'"));
    CHECK(text.at(10, 30) == 0xFF0000);
    // The next picture has a tone at this pixel, so it is the clip that keeps it white here.
    CHECK(text.at(25, 30) == 0xFFFFFF);
    text.render(TextPage::glyphs(run + "Opacity='0.5'"));
    CHECK((text.at(25, 30) & 255) == 127);
    text.render("<Canvas Clip='M 70,0 L 90,0 90,60 70,60 Z'>" + TextPage::glyphs(run) +
                "</Canvas>" + "<Canvas>" + TextPage::glyphs(run + "Fill='#00000000'") +
                "</Canvas>");
    CHECK(text.count(0xFFFFFF) == 100 * 60);
}

// A tile is 0.02 units wide, 0.08 under the fourfold transforms, so many tiles share a pixel and
// the red quarter of each has to become one even tone. A path that covers the same place gives the
// tone to expect.
TEST_CASE("a pattern too fine to be seen gives text the tone that it gives shapes") {
    TextPage text(100, 100);
    const auto part = [](const std::string& name, const std::string& content) {
        return "<" + name + ">" + content + "</" + name + ">";
    };
    const auto pattern = [&](const std::string& visual) {
        return "<VisualBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,20,20' "
               "Viewport='0,0,0.02,0.02' TileMode='Tile'>" +
               part("VisualBrush.Visual", visual) + "</VisualBrush>";
    };
    const std::string stripe = pattern("<Path Fill='#FF0000' Data='M 0,0 H 5 V 20 H 0 Z'/>");
    const auto element = [&](bool isText, const std::string& role, const std::string& brush) {
        const std::string name = isText ? "Glyphs" : "Path";
        return "<" + name +
               (isText ? " FontUri='font.ttf' UnicodeString='&#x2588;' FontRenderingEmSize='60' "
                         "OriginX='-9' OriginY='30'"
                       : " Data='M -9,-15 H 37 V 37 H -9 Z'") +
               (role == "Fill" ? ">" : " Fill='#0000FF'>") + part(name + "." + role, brush) + "</" +
               name + ">";
    };
    // These transforms all put the shape over the point 50,50: the first shows the unit 12.5,12.5
    // there, the second 17.5,5 and the third, a quarter turn, 15,10.
    for (const char* const place : {"4,0,0,4,0,0", "4,0,0,4,-20,30", "0,4,-4,0,90,-10"})
        for (const char* const role : {"Fill", "OpacityMask"})
            for (const bool nested : {false, true}) {
                CAPTURE(place);
                CAPTURE(role);
                CAPTURE(nested);
                const auto tone = [&](bool isText) {
                    std::string content = element(isText, role, stripe);
                    if (nested)
                        content = element(isText, "Fill", pattern(content));
                    text.render("<Canvas RenderTransform='" + std::string(place) + "'>" + content +
                                "</Canvas>");
                    return text.at(50, 50);
                };
                // Without this, a pattern lost in both would pass for agreement.
                CHECK(tone(false) != 0xFFFFFF);
                CHECK(tone(true) == tone(false));
            }
}

// Values near the end of float's range overflow along the way: with an em of 100 the last run
// moves the pen to 3e38 and then past the largest float, so glyph 3 stands at infinity. What gets
// drawn does not matter, just that text and paths get through without an exception.
TEST_CASE("text of sizes and places beyond all bounds") {
    TextPage text(100, 60);
    cfgSettings settings;
    settings.glyphsVectorizeThreshold = 1;
    for (const char* const run : {"FontRenderingEmSize='3e38'", "OriginX='3e38' OriginY='-3e38'",
                                  "OriginY='50' RenderTransform='1e30,1e30,-1e30,1e30,0,0'",
                                  "RenderTransform='1e30,0,0,1e30,0,0' FontRenderingEmSize='1e20'",
                                  "RenderTransform='0,0,0,0,0,0'", "FontRenderingEmSize='1e-30'",
                                  "Indices='1,3e38,3e38,3e38;2,3e38;3'"}) {
        CAPTURE(run);
        const std::string content = TextPage::glyphs(std::string("UnicodeString='abc' ") + run);
        CHECK_NOTHROW(text.render(content));
        text.load(content);
        CHECK_NOTHROW(text.rewrite({xamlGlyphs::OptiGreekVectorize}, settings));
        CHECK_NOTHROW(text.optimize());
        CHECK_NOTHROW(text.draw());
    }
}

// At 48 dpi a unit is half a pixel, so the sizes are 5, 5.25, 49.5 and 50 pixels against limits of
// 5 and 50, which both belong to the replacements. The letter gives one rectangle, or two figures
// as an outline with a hole; the blank adds none.
TEST_CASE("small text becomes rectangles, large text outlines, and what lies between stays") {
    TextPage text;
    text.resolution(48);
    cfgSettings settings;
    settings.glyphsGreekEnabled = true;
    settings.glyphsGreekThreshold = 5;
    settings.glyphsVectorizeThreshold = 50;
    const struct {
        const char* size;
        size_t figures;  // 0: text
    } cases[] = {{"10", 1}, {"10.5", 0}, {"99", 0}, {"100", 2}};
    for (const auto& test : cases) {
        CAPTURE(test.size);
        text.load(TextPage::glyphs(std::string("UnicodeString='a ' FontRenderingEmSize='") +
                                   test.size + "'"));
        text.rewrite({xamlGlyphs::OptiGreekVectorize}, settings);
        const xamlElement& element = *text.page->firstChild();
        REQUIRE(element.kind() == (test.figures ? xamlKindPath : xamlKindGlyphs));
        if (test.figures)
            CHECK(static_cast<const xamlPath&>(element).data->shape.figures.size() == test.figures);
    }
}

TEST_CASE("outlined text and black text") {
    TextPage text(100, 100);
    text.load("");
    xamlGlyphsRun run;
    run.text = u"O";
    run.font = &text.font;
    run.emSize = 100;
    run.origin = {10, 90};
    const xamlColor_t green{nullptr, testColor({0, 255, 0})};
    text.page->appendChild(xamlFactory::makeGlyphsStroked(run, green, 1));
    text.page->appendChild(xamlFactory::makeGlyphsWithColor(run, green));
    // The stroked run turns into a path before OptiBlackText looks at it, which is why its stroke
    // stays green while the other run becomes black.
    text.rewrite({xamlGlyphsStroked::OptiConvertStrokedGlyphs, xamlGlyphs::OptiBlackText});
    auto& path = static_cast<xamlPath&>(*text.page->firstChild());
    REQUIRE(path.kind() == xamlKindPath);
    CHECK(!path.fill());
    CHECK(xamlColor_t::equals(static_cast<xamlSolidColorBrush&>(*path.stroke()).color(), green));
    CHECK(path.pen->thickness == 1);
    auto& filled = static_cast<xamlGlyphs&>(*text.page->lastChild());
    CHECK(filled.fill()->featureBits() == xamlFeatureBw);

    text.load("");
    // The conversion to a pen takes solid colours alone, so a run filled with a visual brush stops
    // the pass.
    text.page->appendChild(
        cmnMake<xamlGlyphsStroked>(run, xamlFactory::makeVisualBrush({}, {}, xamlTileNone), 1.0f));
    CHECK_THROWS_AS(text.rewrite({xamlGlyphsStroked::OptiConvertStrokedGlyphs}), cmnException);
}
