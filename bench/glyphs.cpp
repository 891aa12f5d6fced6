// An A4 page of text at 600 dpi, drawn line by line into coverage masks: with both glyph
// rasterizers, the fonts' glyphs already made once.

#define BUILD_DIR "."  // where test helpers would put pictures

#include "measure.h"
#include "raster/glyphs/test_text.h"

namespace {

constexpr int32_t pageWidth = 4961;
constexpr int32_t lineHeight = 100;
constexpr int lines = 70;

// The glyphs of a page of one line repeated.
int drawPage(pntFont& font, std::u16string_view text) {
    TestLine line;
    line.text = text;
    line.size = 13.3f;  // 10 points
    line.matrix.set(6.25f, 0, 0, 6.25f, 0, 0);
    line.position = {10, 12};
    int glyphs = 0;
    for (int i = 0; i < lines; ++i) {
        const cmnRectInt rect{0, 0, pageWidth, lineHeight};
        pntBitmapFeral mask(maskFormat(), rect);
        mask.alloc();
        glyphs += drawLine(font, line, mask, rect);
    }
    return glyphs;
}

}  // namespace

int main() {
    // To compare with: writing the same masks.
    std::vector<uint8_t> mask(pageWidth / 8 * lineHeight);
    const double clear = bestSeconds([&] {
        for (int i = 0; i < lines; ++i) {
            std::fill(mask.begin(), mask.end(), static_cast<uint8_t>(i));
            asm volatile("" ::"r"(mask.data()) : "memory");
        }
    });
    struct Case {
        const char* name;
        const char* font;
        std::u16string_view text;
    };
    const Case cases[] = {
        {"TrueType", testDejaVu,
         u"The quick brown fox jumps over the lazy dog, and the dog, being lazy, lets it pass."},
        {"CFF, Japanese", testNoto,
         u"吾輩は猫である。名前はまだ無い。どこで生れたかとんと見当がつかぬ。"},
    };
    for (const Case& one : cases) {
        const std::string file = testFont(one.font);
        for (const bool system : {false, true}) {
            TestText text(system);
            const auto font = text.font(file);
            int glyphs = 0;
            const double seconds = bestSeconds([&] { glyphs = drawPage(*font, one.text); });
            const std::string name =
                std::string("page, ") + (system ? "system, " : "engine, ") + one.name;
            report(name.c_str(), glyphs / seconds / 1e6, "Mglyphs/s", seconds / clear,
                   "the time to fill the masks");
        }
    }
}
