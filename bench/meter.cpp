// What a step of the page's meter takes, for each kind of work and on each kind of printer: pages
// that do little else are printed, and the time of an empty page is taken off. All should lie
// between 0.4 and 2.4 nanoseconds, so that the allowance of a page is 20 seconds at least and two
// minutes at most; those that don't are marked.
//
// Words on the command line choose formats ("cmyk4") and kinds, by a part of the name ("images").

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <span>

#include "host/heap.h"
#include "measure.h"
#include "opentype/test_fonts.h"
#include "tests/heavy_pages.h"

namespace {

// In units of 1/96 inch this is an A3 sheet: 1123 / 96 = 11.7 inches by 1587 / 96 = 16.5. The
// blank in front lets it follow an attribute or the bare name of an element directly.
const std::string kWhole = " Data='M 0,0 H 1123 V 1587 H 0 Z'";
// Ends in a blank, as visual() and picture() append their boxes without one.
const std::string kAbsolute = "ViewboxUnits='Absolute' ViewportUnits='Absolute' ";
const std::string kSquare = "<Path Fill='#336699' Data='M 0,0 h 9 v 9 h -9 Z'/>";
// An alpha of 0x80 is 128 / 255, about half, so what lies beneath has to be blended in. It is put
// together from kWhole while the program starts, so it has to stay below it.
const std::string kGlass = "<Path Fill='#80336699'" + kWhole + "/>";

std::string filled(const std::string& brush) {
    return "<Path" + kWhole + "><Path.Fill>" + brush + "</Path.Fill></Path>";
}

// The fill is opaque, so whatever transparency the path gets comes from the alpha of `brush`.
std::string masked(const std::string& brush) {
    return "<Path Fill='#336699'" + kWhole + "><Path.OpacityMask>" + brush +
           "</Path.OpacityMask></Path>";
}

// Turns by atan(0.3 / 0.9) = 18.4 degrees and scales by sqrt(0.81 + 0.09) = 0.95, so that rows of
// the content no longer run along rows of the page.
std::string slanted(const std::string& content) {
    return "<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" + content + "</Canvas>";
}

// `kind` is "Linear" or "Radial" and completes the names of the elements; `place` holds the
// attributes that say where the gradient lies. `end` may bring an alpha of its own, as "#100000FF"
// does, which fades to 16 / 255.
std::string gradient(const std::string& kind, const std::string& place,
                     const std::string& end = "#0000FF") {
    return "<" + kind + "GradientBrush MappingMode='Absolute' " + place + "><" + kind +
           "GradientBrush.GradientStops><GradientStop Offset='0' Color='#FF0000'/>"
           "<GradientStop Offset='1' Color='" +
           end + "'/></" + kind + "GradientBrush.GradientStops></" + kind + "GradientBrush>";
}

// `boxes` has to bring the Viewport and the Viewbox, and may add other attributes of the brush,
// such as TileMode or Opacity. `content` has to be a single element, since the property takes no
// more: kinds() wraps its 10,000 squares in a Canvas for that reason.
std::string visual(const std::string& boxes, const std::string& content) {
    return filled("<VisualBrush " + kAbsolute + boxes + "><VisualBrush.Visual>" + content +
                  "</VisualBrush.Visual></VisualBrush>");
}

// By default as large as the page.
std::string picture(const std::string& boxes = "Viewbox='0,0,999,999' Viewport='0,0,1100,1500'") {
    // The source is fixed, so a page that uses this brush has to come with a file named "a.tif".
    return "<ImageBrush ImageSource='/a.tif' " + kAbsolute + boxes + "/>";
}

// `count` points all over the page.
std::string scattered(int count, const std::string& before = "") {
    // `before` is put in front of each point, so that "Q 9,9 " yields a curve for each one and "A
    // 500,400 20 0 1 " an arc. The blank at its end is needed, as the point follows at once.
    std::string text;
    // A fixed start gives the same points in each run, which keeps times comparable.
    uint32_t random = 1;
    for (int i = 0; i < count; ++i) {
        text += before;
        for (const uint32_t size : {1123u, 1587u}) {
            // Wraps at 32 bits, which is the modulus of the generator.
            random = random * 1664525 + 1013904223;
            // The low 8 bits are dropped, as they repeat after short periods with a modulus that
            // is a power of two. The first x is 1,015,568,748 >> 8 = 3,967,065, and that % 1123 =
            // 629. A comma follows x and a blank follows y, told apart by the size.
            text += std::to_string((random >> 8) % size) + (size == 1123 ? "," : " ");
        }
    }
    return text;
}

// Lines of small letters, each line a little larger than the one before.
std::string text(int lines, int letters, double growth = 0) {
    // The line runs backwards through the alphabet and ends in "a", because `letters` has already
    // been lowered when it is used: of 360 letters the first is 359 % 26 = 21, a "v".
    std::string all, line;
    while (letters-- > 0)
        line += static_cast<char>('a' + letters % 26);
    // Baselines are spread over 1500 units in whole numbers: of 790 lines the last lies at 789 *
    // 1500 / 790 + 20 = 1518. With 3000 lines two share each baseline, and a growth of 0.01 takes
    // the size from 5 to 34.99.
    for (int i = 0; i < lines; ++i)
        all += "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='" + number(5 + i * growth) +
               "' Fill='#000000' OriginX='20' OriginY='" + std::to_string(i * 1500 / lines + 20) +
               "' UnicodeString='" + line + "'/>";
    return all;
}

// Letters, all of them different ones, whose programs call others 12 levels deep to draw lines.
MeteredPage nestedPrograms() {
    // These two and the ten of the loop below, for 33 to 42, make twelve subroutines. Their order
    // matters, since programs call subroutines by number.
    std::vector<std::string> subroutines{repeated("\x8C\x8D\5", 200), repeated("\x20\x1D", 20)};
    for (char call = 33; call < 43; ++call)
        subroutines.push_back({call, '\x1D'});
    // The programs are the same bytes, but each glyph has an index of its own, which is what makes
    // the letters different ones.
    const std::vector<std::string> glyphs(3'000, "\x8B\x16\x2B\x1D\x0E");
    // Becomes "0,9;1,9;2" and so on up to 2999: a glyph, then its advance in hundredths of the
    // font size. At size 5 an advance of 9 is 0.45 units, so the letters stand closely side by
    // side.
    std::string indices = "0";
    for (size_t glyph = 1; glyph < glyphs.size(); ++glyph)
        indices += ",9;" + std::to_string(glyph);
    return {
        "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='5' Fill='#000000' OriginX='9' "
        "OriginY='99' Indices='" +
            indices + "'/>",
        {{"f.ttf", testPrograms(glyphs, subroutines)}}};
}

// The closure holds copies of both arguments, so it can outlive the strings that kinds() builds
// them from. The markup exists from then on; what waits for the call is the MeteredPage.
std::function<MeteredPage()> page(const std::string& content, const Contents& files = {}) {
    return [=] { return MeteredPage{content, files}; };
}

// The second of two letters, in sizes that grow.
std::function<MeteredPage()> letters(int count, double size, double growth,
                                     const std::string& program) {
    // No two letters have the same size: 100 of them from 180 with a growth of 0.1 reach 189.9,
    // and 50 from 280 with 0.01 reach 280.49. Both glyphs of the font get the same program, and
    // Indices picks the second.
    std::string all;
    for (int i = 0; i < count; ++i)
        all += "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='" + number(size + i * growth) +
               "' Fill='#000000' OriginX='9' OriginY='999' Indices='1'/>";
    return page(all, {{"f.ttf", testPrograms({program, program}, {})}});
}

// Goes up and down 45 times, across itself.
const std::string kZigzag =
    "\x8B\x16" + repeated("\x1C\x01\xF4\x1C\x03\xE8\5\x1C\xFE\x16\x1C\xFC\x18\5", 45) + "\x0E";
// A curved stroke, thirty times as high as other letters.
const std::string kStroke =
    "\x8B\x16\x8D\x1C\x27\x10\x8F\x1C\x27\x10\x8D\x1C\x27\x10\x08\x8F\x8B\5"
    "\x89\x1C\xD8\xF0\x87\x1C\xD8\xF0\x89\x1C\xD8\xF0\x08\x0E";
// The same behind a zigzag with more edges side by side than are drawn.
const std::string kGivenUp = "\x8B\x16" + repeated("\x8F\x8C\5\x87\x8C\5", 125) + kStroke;

// Corners of two bars each, one within the other: their boxes overlap, the bars don't. `before` and
// `after` stand around the data of each bar.
std::string corners(int count, double width, bool innermostFirst, const std::string& before,
                    const std::string& after) {
    // With a count of 2 and a width of 1, the outer corner is a bar from 0,0 to 2,0.95 and one
    // from 0,1 to 0.95,2; the inner one starts at 1,1. A gap of 5% of the width remains between
    // neighbours. The upright bar of the innermost corner has no height, as `next` equals `end`
    // there.
    std::string bars;
    const std::string end = number(count * width), thickness = number(width * 0.95);
    for (int i = 0; i < count; ++i) {
        // A larger offset means a smaller corner further in, so counting down puts the innermost
        // one first.
        const double corner = (innermostFirst ? count - 1 - i : i) * width;
        const std::string at = number(corner), next = number(corner + width);
        // With an empty `before` and a blank as `after`, the bars become figures of a single path;
        // with the start and end of an element, each bar becomes a path of its own, which is
        // painted separately.
        bars += before + "M " + at + "," + at + " H " + end + " v " + thickness + " H " + at +
                " Z" + after;
        bars += before + "M " + at + "," + next + " V " + end + " h " + thickness + " V " + next +
                " Z" + after;
    }
    return bars;
}

// A picture of one bit a pixel, which shows nothing.
MeteredPage interlaced(uint32_t width, uint32_t height) {
    const TestFolder folder;
    // Rows of a PBM file are padded to whole bytes: 16,000 pixels take 2,000 bytes, and a single
    // pixel takes one. The product is formed as size_t.
    folder.write("a.pbm", "P4\n" + std::to_string(width) + " " + std::to_string(height) + "\n" +
                              std::string(size_t{(width + 7) / 8} * height, '\0'));
    // The messages of the tool go to a file and the one printed here goes to stderr, which keeps
    // both out of the table on stdout.
    if (!folder.run("pnmtopng -interlace a.pbm > a.png 2> log"))
        std::fprintf(stderr, "pnmtopng failed\n");
    // The brush shows just a small part at the top, but an interlaced PNG holds odd rows in the
    // last of its seven passes, so even these rows are complete only after the earlier passes of
    // the whole picture have been read.
    return {filled("<ImageBrush ImageSource='/a.png' " + kAbsolute +
                   "Viewbox='0,0,1,99' Viewport='0,0,9,9'/>"),
            {{"a.png", folder.read("a.png")}}};
}

// Most kinds give just the name and the page. The fields are set by position, so one that needs a
// later field has to spell out those before it, as in "300, {}, false".
struct Kind {
    const char* name;
    // A function, so that a kind can leave large pictures unmade until main() has chosen it.
    std::function<MeteredPage()> page;
    int resolution = 300;
    cfgSettings settings = {};
    bool isPainted = true;  // else it is the same in all formats
};

// Sets the filter for enlarging and for shrinking alike, so it holds whichever of the two a page
// leads to. In kinds(), 1 goes with bilinear and 2 with bicubic; kinds without it keep the
// default.
cfgSettings filter(uint32_t kind) {
    cfgSettings settings;
    settings.imageTransformUpscale = settings.imageTransformDownscale = kind;
    return settings;
}

// For the four kinds whose letters come from programs written here; the two that print DejaVu keep
// the default rasterizer.
cfgSettings systemFonts() {
    cfgSettings settings;
    settings.glyphRasterizer = 1;
    return settings;
}

// The order here is that of the lines printed. Names are searched for parts, so the word "images"
// chooses the kinds that hold it, but not "the same, slanted", which refers to the line above it.
std::vector<Kind> kinds() {
    // The names of the files have to match the sources in the markup: "a.tif" for picture(),
    // "f.ttf" for text().
    const Contents photograph{{"a.tif", pictureTiff(1000, 1000)}}, spot{{"a.tif", spotTiff(1000)}},
        font{{"f.ttf", testFont(testDejaVu)}};
    // The narrow gradient repeats every sqrt(3 * 3 + 2 * 2) = 3.6 units, about 11 pixels at 300
    // dpi, and (1123 * 3 + 1587 * 2) / 13 = 503 times from corner to corner. The rings, 5 by 4
    // units, repeat some 254 times between their centre and the lower right corner of the page.
    const std::string diagonal = "StartPoint='0,0' EndPoint='900,900'",
                      linear = gradient("Linear", diagonal),
                      fading = gradient("Linear", diagonal, "#100000FF"),
                      radial = gradient("Radial",
                                        "Center='500,700' GradientOrigin='400,700' RadiusX='500' "
                                        "RadiusY='700'"),
                      narrow = gradient("Linear",
                                        "SpreadMethod='Repeat' StartPoint='0,0' EndPoint='3,2'"),
                      rings = gradient("Radial",
                                       "SpreadMethod='Repeat' Center='500,700' "
                                       "GradientOrigin='500,700' RadiusX='5' RadiusY='4'");
    return {
        {"elements", page(repeated(kSquare, 200'000))},
        {"users of a resource",
         page(visual("Viewport='0,0,300,400' Viewbox='0,0,300,400' TileMode='Tile'",
                     "<Canvas>" + repeated(kSquare, 10'000) + "</Canvas>"))},

        {"dashes",
         page(repeated("<Path Stroke='#000000' StrokeThickness='2' StrokeDashArray='0.5 0.5' "
                       "Data='M 0,9 H 1123'/>",
                       1500))},
        {"curves", page("<Path Fill='#000000' Data='M 0,0 " + scattered(6'000, "Q 9,9 ") + "'/>")},
        {"arcs",
         page("<Path Fill='#000000' Data='M 0,0 " + scattered(6'000, "A 500,400 20 0 1 ") + "'/>")},
        {"joins",
         page("<Path Stroke='#000000' StrokeThickness='3' StrokeLineJoin='Round' Data='M 0,0 L " +
              scattered(6'000) + "'/>")},
        {"edges", page("<Path Fill='#000000' Data='M 0,0 L " + scattered(10'000) + "'/>")},
        {"hairlines", page("<Path Stroke='#000000' StrokeThickness='0.1' Data='M 0,0 L " +
                           scattered(40'000) + "'/>")},
        {"triangles",
         page(repeated("<Path Fill='#336699' Data='M 0,0 L 1123,800 0,1587 Z'/>", 800))},

        {"joined corners",
         page(repeated(
             "<Path Fill='#336699' Data='" + corners(49'000, 0.002, true, "", " ") + "'/>", 10))},
        {"corners, transparent",
         page(corners(20'000, 0.02, false, "<Path Fill='#80336699' Data='", "'/>"))},

        {"solid pages", page(solidPages(800))},
        {"clips",
         page(repeated("<Canvas Clip='M 0,0 L 1123,800 L 0,1587 Z'>" + solidPages(1) + "</Canvas>",
                       300))},
        {"stripes of a pixel", page(striped(1, 1, solidPages(100)))},
        {"stripes of 8 in 24", page(striped(8, 16, solidPages(200)))},
        {"transparent pages", page(repeated(kGlass, 60))},
        {"striped, transparent", page(striped(1, 1, repeated(kGlass, 30)))},
        {"groups",
         page(repeated("<Canvas Opacity='0.9'>" + kSquare + solidPages(1) + "</Canvas>", 20))},
        {"faint lines",
         page(repeated("<Canvas Opacity='0.2'><Path Stroke='#336699' Data='M 9,9 L 1100,1500'/>"
                       "</Canvas>",
                       20)),
         1200},

        {"linear gradients", page(repeated(filled(linear), 20))},
        {"radial gradients", page(repeated(filled(radial), 20))},
        {"narrow gradients", page(repeated(filled(narrow), 10))},
        {"narrow rings", page(repeated(filled(rings), 10))},
        {"hatched gradients", page(striped(8, 16, repeated(filled(linear), 20)))},
        {"transparent gradients", page(glows(20, 1500))},
        {"glows", page(glows(500, 100))},
        {"gradients as masks", page(repeated(masked(fading), 20))},

        {"visuals", page(repeated(visual("Opacity='0.5' Viewport='0,0,1100,1500' "
                                         "Viewbox='0,0,1100,1500'",
                                         solidPages(1)),
                                  20))},
        {"visuals of a line",
         page(repeated(visual("Viewport='0,0,1100,1500' Viewbox='0,0,1100,1500'",
                              "<Path Stroke='#336699' Data='M 9,9 L 1100,1500'/>"),
                       500))},
        {"tiles",
         page(repeated(visual("Viewport='0,0,3,3' Viewbox='0,0,9,9' TileMode='Tile'", kSquare),
                       10))},
        {"tiles, slanted",
         page(slanted(repeated(
             visual("Viewport='0,0,9,9' Viewbox='0,0,9,9' TileMode='FlipXY'", kSquare), 10)))},
        {"tiles, mostly clear",
         page(repeated(visual("Viewport='0,0,30,30' Viewbox='0,0,90,90' TileMode='Tile'", kSquare),
                       20))},
        {"tiles within tiles",
         page(repeated(
             visual("Viewport='0,0,300,300' Viewbox='0,0,300,300' TileMode='Tile'",
                    visual("Viewport='0,0,9,9' Viewbox='0,0,30,30' TileMode='Tile'", kSquare)),
             5))},
        {"large tiles",
         page(repeated(visual("Viewport='0,0,550,750' Viewbox='0,0,1100,1500' TileMode='Tile'",
                              solidPages(1)),
                       10))},

        {"images", page(repeated(filled(picture()), 20), photograph)},
        {"images, slanted", page(slanted(repeated(filled(picture()), 10)), photograph)},
        {"images, bilinear, slanted", page(slanted(repeated(filled(picture()), 5)), photograph),
         300, filter(1)},
        {"images, bicubic", page(repeated(filled(picture()), 10), photograph), 300, filter(2)},
        {"images, bicubic, slanted", page(slanted(repeated(filled(picture()), 5)), photograph), 300,
         filter(2)},
        {"images, striped", page(striped(1, 1, repeated(filled(picture()), 10)), photograph)},
        {"images, mostly clear", page(repeated(filled(picture()), 40), spot)},
        {"the same, slanted", page(slanted(repeated(filled(picture()), 10)), spot)},
        {"images as masks", page(repeated(masked(picture()), 30), spot)},
        {"images as tiles",
         page(
             repeated(filled(picture("Viewbox='0,0,999,999' Viewport='0,0,40,50' TileMode='Tile'")),
                      10),
             photograph)},
        {"images, small",
         page(repeated(filled(picture("Viewbox='0,0,99,99' Viewport='0,0,5,5'")), 20'000),
              photograph)},
        {"images, shrunk",
         [] {
             // Made inside the function, so the 16 million pixels exist only if the kind is
             // measured. The box of 3999 units is shrunk 13.3 times to one of 300.
             return MeteredPage{
                 repeated(filled(picture("Viewbox='0,0,3999,3999' Viewport='0,0,300,300'")), 200),
                 {{"a.tif", pictureTiff(4000, 4000)}}};
         }},
        {"the same on their side",
         [] {
             // The matrix takes x,y to 1123 - y,x: the corner 0,0 goes to 1123,0 and 300,300 to
             // 823,300. Without the shift by 1123 the turned pictures would lie to the left of the
             // page.
             return MeteredPage{
                 "<Canvas RenderTransform='0,1,-1,0,1123,0'>" +
                     repeated(filled(picture("Viewbox='0,0,3999,3999' Viewport='0,0,300,300'")),
                              100) +
                     "</Canvas>",
                 {{"a.tif", pictureTiff(4000, 4000)}}};
         }},

        {"letters", page(text(790, 360), font)},
        {"letters of many sizes", page(text(3000, 26, 0.01), font)},
        {"nested programs", nestedPrograms, 300, systemFonts(), false},
        {"zigzag letters", letters(100, 180, 0.1, kZigzag), 300, systemFonts(), false},
        {"tall letters", letters(50, 280, 0.01, kStroke), 300, systemFonts(), false},
        {"letters given up", letters(50, 280, 0.01, kGivenUp), 300, systemFonts(), false},
        {"inflating",
         [] {
             // Offsets in a TIFF file count from its start, so the picture is the one of 9 by 9.
             // The large one behind it just makes the file longer.
             return MeteredPage{filled(picture("Viewbox='0,0,9,9' Viewport='0,0,9,9'")),
                                {{"a.tif", pictureTiff(9, 9) + pictureTiff(9000, 9000)}}};
         },
         300,
         {},
         false},
        {"interlaced PNG", [] { return interlaced(16'000, 16'000); }, 300, {}, false},
        {"interlaced, narrow", [] { return interlaced(1, 1'000'000); }, 300, {}, false},
        {"wide JPEG XR", [] { return widePictures(4); }, 300, {}, false},
        {"wider than the budget", [] { return widePictures(6); }, 300, {}, false},
    };
}

// Prints the page on a printer of the format, and tells what it took beyond an empty one.
void measure(const Kind& kind, const std::string& document, const std::string& format) {
    // Kept between calls, so that the empty page is printed once for each pair of format and
    // resolution, not once for each kind.
    static std::map<std::string, MeteredJob> emptyPages;
    const std::string recorder =
        "format=" + format + ";resolution=" + std::to_string(kind.resolution);
    // The job is constructed, and so printed, only if the key is new. A reference into a std::map
    // stays valid when others are added. The empty page runs with default settings, as the key
    // doesn't tell the settings of kinds apart.
    const MeteredJob& empty =
        emptyPages.try_emplace(recorder, documentOf({}), recorder).first->second;
    // The allowance is that for a size of 0, however long the markup is; bench/pages passes the
    // real size.
    const MeteredJob job(document, recorder, cmnAllowance::ofPage(0), kind.settings);
    const double seconds = job.seconds - empty.seconds;
    // The empty page is taken off the time and the steps alike, otherwise its share would distort
    // the quotient. Four seconds more for 2.5 billion steps more are 1.6 ns a step.
    const double step = 1e9 * seconds / static_cast<double>(job.steps - empty.steps);
    if (job.printed)
        std::printf("%7.2f s %5.2f ns%c", seconds, step, step < 0.4 || step > 2.4 ? '!' : ' ');
    else
        std::printf("%18s", "NOT PRINTED!");
    // The line is ended only when the next kind starts, so without this a terminal would show
    // nothing until all formats are done.
    std::fflush(stdout);
}

}  // namespace

int main(int count, char** words) {
    hostPrepareHeap();
    std::vector<std::string> formats{"rgb24", "gray1", "cmyk32", "cmyk4", "cmyk12"}, chosen, parts;
    // A word that is exactly the name of a format chooses it; whatever else is given counts as
    // part of the name of a kind. Thus "cmyk4 images" prints the images in one format, while
    // "cmyk" is no format and matches no kind.
    for (const std::string word : std::span(words, static_cast<size_t>(count)).subspan(1))
        (std::ranges::count(formats, word) ? chosen : parts).push_back(word);
    // The columns then follow the order of the words.
    if (!chosen.empty())
        formats = chosen;
    // As wide as the names below, so that the formats stand above their columns.
    std::printf("%-26s", "");
    for (const std::string& format : formats)
        std::printf("%17s ", format.c_str());
    for (const Kind& kind : kinds()) {
        const std::string_view name = kind.name;
        // Without such words all kinds are measured; with several, one that matches is enough.
        if (!parts.empty() && std::ranges::none_of(parts, [&](const std::string& part) {
                return name.find(part) != name.npos;
            }))
            continue;
        std::printf("\n%-26s", kind.name);
        // Built once for all formats, and outside of what the job times.
        const std::string document = documentOf(kind.page());
        // A kind that isn't painted would give the same figures again, so it is measured in the
        // first of the formats chosen and its other columns stay empty.
        for (const std::string& format :
             std::span(formats).first(kind.isPainted ? formats.size() : 1))
            measure(kind, document, format);
    }
    std::printf("\n");
}
