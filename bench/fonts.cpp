/*
 * Times the making of glyph bitmaps and their fetching from the cache for a set of installed
 * fonts, then the nanoseconds that one counted step of the meter takes. For the first part, one
 * context is set up for each font, a request is selected in it, and the same range of glyph
 * numbers goes through the engine and through FreeType. For the second, an engine with an empty
 * cache makes glyphs while the meter's count is read before and after. Real fonts are followed by
 * small built ones, each of which stresses one kind of work.
 */
#include <cstdio>
#include <string>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H

#include "fonts/core/character.h"
#include "fonts/core/engine.h"
#include "fonts/postscript/test_font_builder.h"
#include "fonts/truetype/test_font_builder.h"
#include "measure.h"

// Making glyphs of 12 points at 600 dpi, against the system's font library, and fetching them from
// the cache. Then what a step of the engine's meter takes, for glyphs that do little else than one
// kind of work: all should lie between 0.4 and 2.4 nanoseconds.

namespace {

// 12 points are 12 / 72 inch, and 600 / 6 = 100 pixels.
constexpr int pixelsPerEm = 100;
constexpr std::uint32_t glyphCount = 60;

// The request refers to the bytes of `font`, which has to outlive it. Fields that are not set here
// are zero.
FzenFontRequest makeRequest(const FontFile& font) {
    FzenFontRequest request{};
    request.fontData = font.data();
    request.fontDataSize = font.size();
    request.transformForm = 2;
    // 0x10000 is 1.0 with 16 fraction bits; the other entries are zero, so the matrix is the
    // identity.
    request.matrix[0] = request.matrix[3] = 0x10000;
    request.matrixFractionBits = request.sizeFractionBits = 16;
    // 100 pixels with 16 fraction bits: 100 * 65536 = 6553600.
    request.sizeX = request.sizeY = pixelsPerEm << 16;
    request.scaleX = request.scaleY = 0x10000;
    // Characters are asked for by glyph index, the same numbers that FT_Load_Glyph takes, so both
    // libraries make the same glyphs.
    request.symbolSet = fzenSymbolSetGlyphs;
    request.typeBits = fzenTrueType | fzenTypeInMemory | fzenTypeNonZero;
    return request;
}

// Calls `work` for some glyphs; the seconds of one call.
template <class Work>
double secondsPerGlyph(std::uint32_t first, Work work) {
    // Times a round of 60 glyphs as a whole, since a single one may be too short for the clock,
    // and divides afterwards.
    return bestSeconds([&] {
               for (std::uint32_t i = 0; i < glyphCount; ++i)
                   work(first + i);
           }) /
           glyphCount;
}

// Gives 0 if FreeType cannot open the font; the ratio in the report is then 0 as well.
double systemSeconds(const std::string& path, std::uint32_t first) {
    FT_Library library;
    FT_Face face;
    if (FT_Init_FreeType(&library) || FT_New_Face(library, path.c_str(), 0, &face))
        return 0;
    FT_Set_Pixel_Sizes(face, pixelsPerEm, pixelsPerEm);
    // The flags have the outline loaded and rendered to a bitmap of one bit a pixel, not merely
    // scaled.
    const double seconds = secondsPerGlyph(first, [face](std::uint32_t glyph) {
        FT_Load_Glyph(face, glyph, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO);
    });
    // This also releases the face, which belongs to the library.
    FT_Done_FreeType(library);
    return seconds;
}

// A font that cannot be read, or is empty, is passed over without a message.
void measure(const std::string& path, std::uint32_t first) {
    const FontFile font = readFont(path);
    if (font.empty())
        return;
    FzenContext context{};
    fzenInit(context);
    // Both technologies are added before a font is selected, because the list in main() holds
    // TrueType as well as PostScript outlines.
    fzenTechnologyAdd(context, fzenTrueTypeTechnology);
    fzenTechnologyAdd(context, fzenPostScriptTechnology);
    fzenEnter(context);
    FzenFontRequest request = makeRequest(font);
    fzenFontSelect(context, request);

    // Summed over all rounds of both timings, so it can exceed the 60 glyphs of one round.
    int failures = 0;
    // Each character is made anew and freed at once; the freeing is part of the time.
    const double making = secondsPerGlyph(first, [&](std::uint32_t glyph) {
        FzenChar* character;
        failures += fzenCharMake(context, glyph, 0, character) != fzenOk;
        fzenBlockFree(context, character);
    });
    // The characters are not freed here, so those made in the first round can be found in the
    // later ones, and the best round shows the fetching alone.
    const double fetching = secondsPerGlyph(first, [&](std::uint32_t glyph) {
        FzenChar* character;
        failures += fzenCharGet(context, glyph, character, 0) != fzenOk;
    });
    // Without a slash, rfind gives npos, and npos + 1 is 0: the whole path serves as the name.
    const std::string name = path.substr(path.rfind('/') + 1);
    if (failures)
        std::printf("%s: %d glyphs failed\n", name.c_str(), failures);
    // Seconds for a glyph become glyphs a millisecond: 20 microseconds give 1e-3 / 2e-5 = 50.
    report((name + ", made").c_str(), 1e-3 / making, "glyphs/ms",
           systemSeconds(path, first) / making, "system library");
    report((name + ", fetched").c_str(), 1e9 * fetching, "ns", making / fetching, "making");

    fzenCachePurge(context);
    fzenScratchRelease(context);
    fzenFontsRelease(context);
    fzenFontListRelease(context);
}

// ----- Steps -----------------------------------------------------------------------------------

void measureStep(const std::string& name, const FzenFontRequest& request, std::uint32_t first,
                 std::uint32_t count = 1) {
    PostScriptEngine engine;
    FzenMeter& meter = engine.context.meter;
    std::uint64_t steps = 0;
    const double seconds = bestSeconds([&] {
        // Without this the later rounds would find the glyphs in the cache, and hardly a step
        // would be left to divide by.
        fzenCachePurge(engine.context);
        // Holds the count at the start and, after the loop, the difference. The last round's value
        // remains; it suits the best round because all rounds do the same work.
        steps = meter.done;
        FzenChar* character;
        for (std::uint32_t i = 0; i < count; ++i)
            engine.get(request, first + i, character);
        steps = meter.done - steps;
    });
    std::printf("%-44s %10.2f ns a step\n", name.c_str(),
                seconds * 1e9 / static_cast<double>(steps));
}

// A count of zero or less gives an empty string.
std::string repeated(int count, const std::string& text) {
    std::string result;
    while (count-- > 0)
        result += text;
    return result;
}

// A font with one glyph of so many points, and its program.
FontFile programFont(int points, const FontBytes& program) {
    FontBuilder builder;
    std::vector<DesignPoint> outline;
    // The points jump from side to side and through three heights, so that the outline crosses
    // itself over and over: point 5 lies at 505, 600.
    for (int i = 0; i < points; ++i)
        outline.push_back({i % 2 * 500 + i % 7, i % 3 * 300});
    // Offset 6 of this table is the largest number of points in a simple glyph, which has to cover
    // the outline.
    builder.tables["maxp"].set16(6, points);
    builder.addGlyph(outline, program);
    return builder.build();
}

// Glyph 2 is 100 composites of 100 empty glyphs.
FontFile compositeFont() {
    FontBuilder builder;
    // Glyph 0 is empty. The first composite becomes glyph 1 and repeats glyph 0; the second
    // becomes glyph 2 and repeats glyph 1, which makes 100 * 100 = 10000 parts.
    builder.glyphs.emplace_back();
    for (const int glyph : {0, 1}) {
        FontBytes components;
        // `left` runs from 99 to 0 in the body. The flag 0x20 announces a further component, so
        // the last one must lack it; the flag 2 makes the zero word an offset.
        for (int left = 100; left-- > 0;)
            components.words({2 | (left ? 0x20 : 0), glyph, 0});
        builder.addComposite(components);
    }
    return builder.build();
}

// Calls a subroutine a thousand times.
FontFile subroutineFont(const std::string& program) {
    CffBuilder builder;
    // With so few subroutines, Type 2 charstrings add 107 to the operand: -107 calls the first,
    // -106 the second, -105 the third. So the program runs 40 * 25 = 1000 times.
    builder.subrs = {type2(repeated(40, " -106 callsubr")), type2(repeated(25, " -105 callsubr")),
                     type2(program)};
    builder.glyphs = {type2("0 hmoveto -107 callsubr endchar")};
    return builder.pack();
}

void measureSteps() {
    const std::string text = "%!\n" + repeated(500'000, "a ");
    const struct {
        const char* name;
        FontFile font;
        std::uint32_t glyph;
        bool isPostScript;
    } cases[] = {
        {"a program that only jumps", programFont(4, {0xB8, 0xFF, 0xFD, 0x1C}), 0, false},
        {"one that moves all points", programFont(5000, {0xB0, 1, 0x37, 0xB8, 0xFF, 0xFA, 0x1C}), 0,
         false},
        {"one that moves points at a slant",
         programFont(9, {0xB1, 1, 2, 0x87, 0xB1, 1, 1, 0xFF, 0xB8, 0xFF, 0xF5, 0x1C}), 0, false},
        {"a composite of nothing", compositeFont(), 2, false},
        {"an outline that goes up and down", programFont(5000, {}), 0, false},
        {"long numbers", subroutineFont(repeated(47, " 1.5") + " rmoveto"), 0, true},
        {"short numbers", subroutineFont(repeated(47, " #8C") + " rmoveto"), 0, true},
        {"the text of a font program", {text.begin(), text.end()}, 0, true},
    };
    // The two kinds of font need different requests; size and glyph come from the same row.
    for (const auto& c : cases)
        measureStep(c.name,
                    c.isPostScript ? PostScriptEngine::cffRequest(c.font, 30)
                                   : TrueTypeEngine::request(c.font, 30),
                    c.glyph);
}

}  // namespace

int main() {
    const std::string fonts = "/usr/share/fonts/";
    // The first glyph indices: 60 glyphs from here on, so 36 to 95 and 13000 to 13059.
    constexpr std::uint32_t letters = 36, ideographs = 13000;
    for (const char* name :
         {"truetype/dejavu/DejaVuSans.ttf", "truetype/dejavu/DejaVuSerif-Bold.ttf",
          "truetype/liberation/LiberationSans-Regular.ttf",
          "truetype/liberation/LiberationSerif-Italic.ttf",
          "opentype/urw-base35/NimbusSans-Regular.otf", "opentype/urw-base35/C059-BdIta.otf"})
        measure(fonts + name, letters);
    for (const char* name :
         {"opentype/noto/NotoSansCJK-Regular.ttc", "opentype/noto/NotoSerifCJK-Bold.ttc"})
        measure(fonts + name, ideographs);

    // Small and large sizes shift the work between outline and bitmap, while the time of a step
    // should stay within the same limits.
    for (const char* name :
         {"truetype/dejavu/DejaVuSans.ttf", "opentype/urw-base35/NimbusSans-Regular.otf"})
        for (const int size : {10, 100, 400}) {
            const FontFile font = readFont(fonts + name);
            measureStep(std::string(name).substr(std::string(name).rfind('/') + 1) + ", " +
                            std::to_string(size) + " pixels",
                        TrueTypeEngine::request(font, size), letters, glyphCount);
        }
    measureSteps();
}
