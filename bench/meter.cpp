// What a step of the page's meter takes, for each kind of work and on each kind of printer: pages
// that do little else are printed, and the time of an empty page is taken off. All should lie
// between 0.4 and 2.4 nanoseconds, so that the allowance of a page is 20 seconds at least and two
// minutes at most; those that don't are marked.
//
// Words on the command line choose formats ("cmyk4") and kinds, by a part of the name ("images").

#include <algorithm>
#include <cstdio>
#include <map>
#include <set>
#include <span>

#include "measure.h"
#include "opentype/test_fonts.h"
#include "tests/heavy_pages.h"

namespace {

const std::string kWhole = " Data='M 0,0 H 1123 V 1587 H 0 Z'";

std::string brush(const std::string& kind, const std::string& attributes,
                  const std::string& content) {
    return "<Path" + kWhole + "><Path.Fill><" + kind + " " + attributes + ">" + content + "</" +
           kind + "></Path.Fill></Path>";
}

std::string gradient(const std::string& kind, const std::string& attributes) {
    return brush(kind, "MappingMode='Absolute' " + attributes,
                 "<" + kind + ".GradientStops><GradientStop Offset='0' Color='#FF0000'/>" +
                     "<GradientStop Offset='1' Color='#0000FF'/></" + kind + ".GradientStops>");
}

std::string tiles(const std::string& attributes, const std::string& visual) {
    return brush("VisualBrush", "ViewboxUnits='Absolute' ViewportUnits='Absolute' " + attributes,
                 "<VisualBrush.Visual>" + visual + "</VisualBrush.Visual>");
}

std::string image(const std::string& attributes) {
    return brush(
        "ImageBrush",
        "ImageSource='/a.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' " + attributes, "");
}

// `count` points all over the page.
std::string scattered(int count, const std::string& before = "") {
    std::string text;
    uint32_t random = 1;
    for (int i = 0; i < count; ++i) {
        text += before;
        for (const uint32_t size : {1123u, 1587u}) {
            random = random * 1664525 + 1013904223;
            text += std::to_string((random >> 8) % size) + (size == 1123 ? "," : " ");
        }
    }
    return text;
}

struct Kind {
    const char* name;
    MeteredPage page;
    int resolution = 300;
    cfgSettings settings = {};
    bool isPainted = true;  // else it is the same in all formats
};

cfgSettings filter(uint32_t kind) {
    cfgSettings settings;
    settings.imageTransformUpscale = settings.imageTransformDownscale = kind;
    return settings;
}

cfgSettings systemFonts() {
    cfgSettings settings;
    settings.glyphRasterizer = 1;
    return settings;
}

// Letters, all of them different ones, whose programs call others 12 levels deep to draw lines.
MeteredPage nestedPrograms() {
    std::vector<std::string> subroutines{repeated("\x8C\x8D\5", 200), repeated("\x20\x1D", 20)};
    for (char call = 33; call < 43; ++call)
        subroutines.push_back({call, '\x1D'});
    const std::vector<std::string> glyphs(3'000, "\x8B\x16\x2B\x1D\x0E");
    std::string indices = "0";
    for (size_t glyph = 1; glyph < glyphs.size(); ++glyph)
        indices += ",9;" + std::to_string(glyph);
    return {
        "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='5' Fill='#000000' OriginX='9' "
        "OriginY='99' Indices='" +
            indices + "'/>",
        {{"f.ttf", testPrograms(glyphs, subroutines)}}};
}

std::vector<Kind> kinds() {
    const std::string square = "<Path Fill='#336699' Data='M 0,0 h 9 v 9 h -9 Z'/>";
    const Contents picture{{"a.tif", pictureTiff(1000, 1000)}};
    const Contents font{{"f.ttf", testFont(testDejaVu)}};
    std::string text;
    for (int y = 0; y < 1580; y += 2)
        text +=
            "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='5' Fill='#000000' OriginX='20' "
            "OriginY='" +
            std::to_string(y) + "' UnicodeString='" + repeated("abcdefgh ", 40) + "'/>";
    return {
        {"elements", {repeated(square, 200'000), {}}},
        {"users of a resource",
         {tiles("Viewport='0,0,300,400' Viewbox='0,0,300,400' TileMode='Tile'",
                "<Canvas>" + repeated(square, 5'000) + "</Canvas>"),
          {}}},
        {"dashes",
         {repeated("<Path Stroke='#000000' StrokeThickness='2' StrokeDashArray='0.5 0.5' Data='M "
                   "0,9 H 1123'/>",
                   1500),
          {}}},
        {"curves", {"<Path Fill='#000000' Data='M 0,0 " + scattered(6'000, "Q 9,9 ") + "'/>", {}}},
        {"arcs",
         {"<Path Fill='#000000' Data='M 0,0 " + scattered(3'000, "A 500,400 20 0 1 ") + "'/>", {}}},
        {"joins",
         {"<Path Stroke='#000000' StrokeThickness='3' StrokeLineJoin='Round' Data='M 0,0 L " +
              scattered(6'000) + "'/>",
          {}}},
        {"edges", {"<Path Fill='#000000' Data='M 0,0 L " + scattered(10'000) + "'/>", {}}},
        {"hairlines",
         {"<Path Stroke='#000000' StrokeThickness='0.1' Data='M 0,0 L " + scattered(20'000) + "'/>",
          {}}},
        {"solid pixels", {solidPages(800), {}}},
        {"blended pixels", {repeated("<Path Fill='#80336699'" + kWhole + "/>", 60), {}}},
        {"groups",
         {repeated(
              "<Canvas Opacity='0.9'>" + square + "<Path Fill='#336699'" + kWhole + "/></Canvas>",
              40),
          {}}},
        {"masked pixels",
         {repeated("<Path Fill='#336699'" + kWhole +
                       "><Path.OpacityMask><LinearGradientBrush MappingMode='Absolute' "
                       "StartPoint='0,0' EndPoint='900,900'><LinearGradientBrush.GradientStops>"
                       "<GradientStop Offset='0' Color='#FF000000'/><GradientStop Offset='1' "
                       "Color='#10000000'/>"
                       "</LinearGradientBrush.GradientStops></LinearGradientBrush></"
                       "Path.OpacityMask></Path>",
                   20),
          {}}},
        {"clips",
         {repeated("<Canvas Clip='M 0,0 L 1123,800 L 0,1587 Z'><Path Fill='#336699'" + kWhole +
                       "/></Canvas>",
                   300),
          {}}},
        {"stripes of a pixel", {stripedPages(1, 1, 50), {}}},
        {"stripes of 8 in 24", {stripedPages(8, 16, 50), {}}},
        {"triangles",
         {repeated("<Path Fill='#336699' Data='M 0,0 L 1123,800 L 0,1587 Z'/>", 200), {}}},
        {"faint lines",
         {repeated("<Canvas Opacity='0.2'><Path Stroke='#336699' Data='M 9,9 L 1100,1500'/>"
                   "</Canvas>",
                   20),
          {}},
         1200},
        {"linear gradients",
         {repeated(gradient("LinearGradientBrush", "StartPoint='0,0' EndPoint='900,900'"), 50),
          {}}},
        {"narrow gradients",
         {repeated(gradient("LinearGradientBrush",
                            "SpreadMethod='Repeat' StartPoint='0,0' EndPoint='3,2'"),
                   20),
          {}}},
        {"radial gradients",
         {repeated(
              gradient("RadialGradientBrush",
                       "Center='500,700' GradientOrigin='400,700' RadiusX='500' RadiusY='700'"),
              50),
          {}}},
        {"transparent gradients", {glows(50, 1500), {}}},
        {"glows", {glows(500, 100), {}}},
        {"narrow rings",
         {repeated(gradient("RadialGradientBrush",
                            "SpreadMethod='Repeat' Center='500,700' GradientOrigin='500,700' "
                            "RadiusX='5' RadiusY='4'"),
                   10),
          {}}},
        {"tiles",
         {repeated(tiles("Viewport='0,0,3,3' Viewbox='0,0,9,9' TileMode='Tile'", square), 20), {}}},
        {"tiles at a slant",
         {repeated("<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" +
                       tiles("Viewport='0,0,9,9' Viewbox='0,0,9,9' TileMode='FlipXY'", square) +
                       "</Canvas>",
                   5),
          {}}},
        {"images",
         {repeated(image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'"), 20), picture}},
        {"images at a slant",
         {repeated("<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" +
                       image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'") + "</Canvas>",
                   10),
          picture}},
        {"bicubic images",
         {repeated(image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'"), 5), picture},
         300,
         filter(2)},
        {"bicubic at a slant",
         {repeated("<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" +
                       image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'") + "</Canvas>",
                   3),
          picture},
         300,
         filter(2)},
        {"bilinear at a slant",
         {repeated("<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" +
                       image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'") + "</Canvas>",
                   3),
          picture},
         300,
         filter(1)},
        {"shrunk images",
         {repeated(image("Viewbox='0,0,3999,3999' Viewport='0,0,300,300'"), 200),
          {{"a.tif", pictureTiff(4000, 4000)}}}},
        {"shrunk on their side",
         {"<Canvas RenderTransform='0,1,-1,0,1123,0'>" +
              repeated(image("Viewbox='0,0,3999,3999' Viewport='0,0,300,300'"), 100) + "</Canvas>",
          {{"a.tif", pictureTiff(4000, 4000)}}}},
        {"clear images",
         {repeated(image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'"), 20),
          {{"a.tif", spotTiff(1000)}}}},
        {"clear at a slant",
         {repeated("<Canvas RenderTransform='0.9,0.3,-0.3,0.9,0,0'>" +
                       image("Viewbox='0,0,999,999' Viewport='0,0,1100,1500'") + "</Canvas>",
                   10),
          {{"a.tif", spotTiff(1000)}}}},
        {"small images",
         {repeated(image("Viewbox='0,0,99,99' Viewport='0,0,5,5'"), 20'000), picture}},
        {"wide JPEG XR", widePictures(4), 300, {}, false},
        {"wider than the budget", widePictures(6), 300, {}, false},
        {"glyphs", {text, font}},
        {"nested programs", nestedPrograms(), 300, systemFonts(), false},
        {"inflating",
         {image("Viewbox='0,0,9,9' Viewport='0,0,9,9'"),
          {{"a.tif", pictureTiff(9, 9) + pictureTiff(9000, 9000)}}},
         300,
         {},
         false},
    };
}

}  // namespace

int main(int count, char** words) {
    const std::vector<std::string> formats{"rgb24", "gray1", "cmyk32", "cmyk4", "cmyk12"};
    std::set<std::string> chosenFormats, chosenKinds;
    for (const std::string word : std::span(words + 1, static_cast<size_t>(count - 1)))
        (std::ranges::count(formats, word) ? chosenFormats : chosenKinds).insert(word);
    const std::vector<Kind> all = kinds();
    useHeapOfJobs();
    std::set<std::string> measured;
    for (const std::string& format : formats) {
        if (!chosenFormats.empty() && !chosenFormats.contains(format))
            continue;
        std::map<int, MeteredJob> emptyPages;  // by resolution
        for (const auto& [name, page, resolution, settings, isPainted] : all) {
            const std::string kind = name;
            if ((!isPainted && !measured.insert(kind).second) ||
                (!chosenKinds.empty() &&
                 std::ranges::none_of(chosenKinds, [&](const std::string& word) {
                     return kind.find(word) != std::string::npos;
                 })))
                continue;
            const std::string recorder =
                "format=" + format + ";resolution=" + std::to_string(resolution);
            const MeteredJob& empty =
                emptyPages.try_emplace(resolution, documentOf({}), recorder).first->second;
            const MeteredJob job(documentOf(page), recorder, cmnAllowance::ofPage(0), settings);
            const double seconds = job.seconds - empty.seconds;
            const double steps = static_cast<double>(job.steps - std::min(job.steps, empty.steps));
            const double step = seconds / steps * 1e9;
            std::printf("%-22s %-6s %8.2f s %8.3f G steps %6.2f ns a step%s%s\n", name,
                        format.c_str(), seconds, steps / 1e9, step,
                        step < 0.4   ? "  SHORT"
                        : step > 2.4 ? "  LONG"
                                     : "",
                        job.printed ? "" : "  NOT PRINTED");
            std::fflush(stdout);
        }
    }
}
