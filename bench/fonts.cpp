#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H

#include "fonts/core/character.h"
#include "fonts/core/engine.h"
#include "fonts/postscript/technology.h"
#include "fonts/truetype/technology.h"
#include "measure.h"

// Making glyphs of 12 points at 600 dpi, against the system's font library, and fetching them from
// the cache.

namespace {

constexpr int pixelsPerEm = 100;
constexpr std::uint32_t glyphCount = 60;

using FontFile = std::vector<std::uint8_t>;

FontFile readFont(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

FzenFontRequest makeRequest(const FontFile& font) {
    FzenFontRequest request{};
    request.fontData = font.data();
    request.fontDataSize = font.size();
    request.transformForm = 2;
    request.matrix[0] = request.matrix[3] = 0x10000;
    request.matrixFractionBits = request.sizeFractionBits = 16;
    request.sizeX = request.sizeY = pixelsPerEm << 16;
    request.scaleX = request.scaleY = 0x10000;
    request.symbolSet = fzenSymbolSetGlyphs;
    request.typeBits = fzenTrueType | fzenTypeInMemory | fzenTypeNonZero;
    return request;
}

// Calls `work` for some glyphs; the seconds of one call.
template <class Work>
double secondsPerGlyph(std::uint32_t first, Work work) {
    return bestSeconds([&] {
               for (std::uint32_t i = 0; i < glyphCount; ++i)
                   work(first + i);
           }) /
           glyphCount;
}

double systemSeconds(const std::string& path, std::uint32_t first) {
    FT_Library library;
    FT_Face face;
    if (FT_Init_FreeType(&library) || FT_New_Face(library, path.c_str(), 0, &face))
        return 0;
    FT_Set_Pixel_Sizes(face, pixelsPerEm, pixelsPerEm);
    const double seconds = secondsPerGlyph(first, [face](std::uint32_t glyph) {
        FT_Load_Glyph(face, glyph, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO);
    });
    FT_Done_FreeType(library);
    return seconds;
}

void measure(const std::string& path, std::uint32_t first) {
    const FontFile font = readFont(path);
    if (font.empty())
        return;
    FzenContext context{};
    fzenInit(context);
    fzenTechnologyAdd(context, fzenTrueTypeTechnology);
    fzenTechnologyAdd(context, fzenPostScriptTechnology);
    fzenEnter(context);
    FzenFontRequest request = makeRequest(font);
    fzenFontSelect(context, request);

    int failures = 0;
    const double making = secondsPerGlyph(first, [&](std::uint32_t glyph) {
        FzenChar* character;
        failures += fzenCharMake(context, glyph, 0, character) != fzenOk;
        fzenBlockFree(context, character);
    });
    const double fetching = secondsPerGlyph(first, [&](std::uint32_t glyph) {
        FzenChar* character;
        failures += fzenCharGet(context, glyph, character, 0) != fzenOk;
    });
    const std::string name = path.substr(path.rfind('/') + 1);
    if (failures)
        std::printf("%s: %d glyphs failed\n", name.c_str(), failures);
    report((name + ", made").c_str(), 1e-3 / making, "glyphs/ms",
           systemSeconds(path, first) / making, "system library");
    report((name + ", fetched").c_str(), 1e9 * fetching, "ns", making / fetching, "making");

    fzenCachePurge(context);
    fzenScratchRelease(context);
    fzenFontsRelease(context);
    fzenFontListRelease(context);
}

}  // namespace

int main() {
    const std::string fonts = "/usr/share/fonts/";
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
}
