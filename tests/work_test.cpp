// Honest pages that need much work: they print, and leave most of a page's allowance unused. On a
// printer of one bit a pixel, whose bands are tall, they need about the same.

#include <doctest/doctest.h>

#include "color/printer/test_charts.h"
#include "color/profiles/test_profiles.h"
#include "color/wcs/profile.h"
#include "opentype/test_fonts.h"
#include "tests/metered_job.h"

namespace {

std::string number(double value) {
    return std::to_string(value);
}

std::string transparentStrokes() {
    std::string lines;
    for (int i = 0; i < 250; ++i) {
        lines += "<Canvas Opacity='0.2'><Path Stroke='#1F77B4' Data='M 0,";
        lines += number(i * 6) + " L 220,99 440," + number(1500 - i * 6) + " 660,300 880," +
                 number(i * 5) + " 1120,1500'/></Canvas>";
    }
    return lines;
}

// Each a curve across A4 with a gradient along it.
std::string curvedEdges() {
    std::string edges;
    for (int i = 0; i < 2000; ++i) {
        const std::string from = number(i % 700 + 20), to = number(i * 37 % 700 + 20);
        edges += "<Path StrokeThickness='1' Data='M " + from + ",20 C " + from + ",500 " + to +
                 ",500 " + to +
                 ",1100'><Path.Stroke><LinearGradientBrush MappingMode='Absolute' "
                 "StartPoint='" +
                 from + ",20' EndPoint='" + to +
                 ",1100'><LinearGradientBrush.GradientStops><GradientStop Offset='0' "
                 "Color='#1F77B4'/><GradientStop Offset='1' Color='#FF7F0E'/>"
                 "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Stroke></Path>";
    }
    return edges;
}

// As some programs write photographs.
std::string stripsOfOneRow() {
    std::string strips = "<Canvas RenderTransform='0.87,0.5,-0.5,0.87,400,0'>";
    for (int y = 0; y < 1200; ++y) {
        const std::string top = number(y * 0.5), box = "0," + top + ",800,0.5";
        strips += "<Path Data='M 0," + top +
                  " h 800 v 0.5 h -800 Z'><Path.Fill><ImageBrush "
                  "ImageSource='/a.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
                  "Viewbox='0," +
                  number(y) + ",1600,1' Viewport='" + box + "'/></Path.Fill></Path>";
    }
    return strips + "</Canvas>";
}

std::string nestedGroups() {
    const int depth = 38;
    return repeated("<Canvas Opacity='0.9'><Path Fill='#1F77B4' Data='M 0,0 H 1123 V 1587 H 0 Z'/>",
                    depth) +
           repeated("</Canvas>", depth);
}

std::string maskedPhotographs() {
    const std::string brush =
        "<ImageBrush ImageSource='/a.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
        "Viewbox='0,0,1600,1200' Viewport='0,0,1123,1587'/>";
    return repeated("<Path Data='M 0,0 H 1123 V 1587 H 0 Z'><Path.Fill>" + brush +
                        "</Path.Fill><Path.OpacityMask>" + brush + "</Path.OpacityMask></Path>",
                    24);
}

// Of the kind that a page of Chinese or Japanese has, each glyph another one.
std::string manyGlyphs() {
    std::string text;
    for (int y = 0; y < 80; ++y) {
        text +=
            "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='13' Fill='#000000' OriginX='30' "
            "OriginY='" +
            number(30 + y * 19) + "' Indices='";
        for (int x = 0; x < 70; ++x)
            text += std::to_string(100 + y * 70 + x) + (x < 69 ? ";" : "'/>");
    }
    return text;
}

// Of a press that is described by 1617 measured colours.
std::string measuredPress() {
    const auto profile =
        emptyProfile(CmmSignature("prtr"), CmmSignature("CMYK"), CmmSignature("Lab "));
    const std::string document = cmykDocument(offsetPress().samples);
    CmmWcsTag models;
    models.documents[CMM_SLOT_DEVICE] = {reinterpret_cast<const uint8_t*>(document.data()),
                                         document.size()};
    setTag(*profile, CMM_WCS_TAG, models);
    CmmMemStream stream(profile->size());
    REQUIRE(CmmProfileWrite(*profile, stream) == CMM_OK);
    return {stream.bytes().begin(), stream.bytes().end()};
}

}  // namespace

TEST_CASE("heavy honest pages leave most of the allowance") {
    const Contents photograph{{"a.tif", pictureTiff(1600, 1200)}};
    const struct {
        const char* name;
        MeteredPage page;
        double share;  // of the allowance, at most
    } cases[] = {
        {"transparent strokes", {transparentStrokes(), {}}, 0.1},
        {"curved edges with gradients", {curvedEdges(), {}, 794, 1123}, 0.1},
        {"a photograph in strips", {stripsOfOneRow(), photograph}, 0.1},
        {"nested groups", {nestedGroups(), {}}, 0.1},
        {"masked photographs", {maskedPhotographs(), photograph}, 0.3},
        {"different glyphs", {manyGlyphs(), {{"f.ttf", testFont(testDroid)}}}, 0.1},
        {"colours of a measured press",
         {"<Path Fill='ContextColor /p.icc 1,0.2,0.8,0.5,0' Data='M 9,9 H 99 V 99 Z'/>",
          {{"p.icc", measuredPress()}}},
         0.05},
    };
    for (const auto& [name, page, share] : cases)
        for (const char* format : {"rgb24", "gray1"}) {
            CAPTURE(std::string(name));
            CAPTURE(std::string(format));
            const MeteredJob job(documentOf(page), std::string("format=") + format);
            CHECK(job.events == "");
            CHECK(job.printed);
            const double used =
                static_cast<double>(job.steps) / static_cast<double>(cmnAllowance::ofPage(0).work);
            CHECK(used < share);
            MESSAGE(name, " ", format, " ", used, " ", job.seconds);
        }
}
