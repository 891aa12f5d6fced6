// Honest pages that need much work: they print, and leave most of a page's allowance unused. On a
// printer of one bit a pixel, whose bands are tall, they need about the same.

#include <doctest/doctest.h>

#include "color/printer/test_charts.h"
#include "color/profiles/test_profiles.h"
#include "color/wcs/profile.h"
#include "opentype/test_fonts.h"
#include "tests/heavy_pages.h"
#include "tests/metered_job.h"

namespace {

// The sanitizers, which need twenty times as long, see the same pages with fewer pixels.
#if defined(__SANITIZE_ADDRESS__)
constexpr int kResolution = 60;
#else
// Five times the resolution above, thus 25 times as many pixels on the same page.
constexpr int kResolution = 300;
#endif

// With times = 4 this gives resolution=1200, or 240 under the sanitizer. Further settings are
// appended after a semicolon.
std::string resolution(int times = 1) {
    return "resolution=" + std::to_string(kResolution * times);
}

// Of the kind that a page of Chinese or Japanese has, each glyph another one.
std::string manyGlyphs() {
    std::string text;
    for (int y = 0; y < 80; ++y) {
        text +=
            "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='13' Fill='#000000' OriginX='30' "
            "OriginY='" +
            number(30 + y * 19) + "' Indices='";
        // Row y starts where the row before ended, so no index repeats: 80 rows of 70 run from 100
        // to 100 + 79 * 70 + 69 = 5699. The last one closes the attribute and the element instead
        // of adding a semicolon.
        for (int x = 0; x < 70; ++x)
            text += std::to_string(100 + y * 70 + x) + (x < 69 ? ";" : "'/>");
    }
    return text;
}

// A picture as large as the page.
std::string imagePage() {
    // The viewbox of 100 by 100 is stretched over all of the 1123 by 1587 page. Whoever uses this
    // has to supply the part a.tif.
    return "<Path Data='M 0,0 H 1123 V 1587 H 0 Z'><Path.Fill><ImageBrush ImageSource='/a.tif' "
           "ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,100,100' "
           "Viewport='0,0,1123,1587'/></Path.Fill></Path>";
}

// Of a press that is described by 1617 measured colours.
std::string measuredPress() {
    const auto profile =
        emptyProfile(CmmSignature("prtr"), CmmSignature("CMYK"), CmmSignature("Lab "));
    const std::string document = cmykDocument(offsetPress().samples);
    CmmWcsTag models;
    // The tag is given a pointer into document, so that string stays in scope until the profile
    // has been written.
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
        {"glows", {glows(500, 100), {}}, 0.05},
        {"nested groups", {nestedGroups(), {}}, 0.1},
        {"masked photographs", {maskedPhotographs(), photograph}, 0.3},
        {"layers with a spot on each",
         {repeated(imagePage(), 100), {{"a.tif", spotTiff(100)}}},
         0.07},
        {"different glyphs", {manyGlyphs(), {{"f.ttf", testFont(testDroid)}}}, 0.1},
        {"colours of a measured press",
         {"<Path Fill='ContextColor /p.icc 1,0.2,0.8,0.5,0' Data='M 9,9 H 99 V 99 Z'/>",
          {{"p.icc", measuredPress()}}},
         0.05},
    };
    // Nine pages in two formats make 18 jobs, and both formats have to keep to the same share.
    for (const auto& [name, page, share] : cases)
        for (const char* format : {"rgb24", "gray1"}) {
            CAPTURE(std::string(name));
            CAPTURE(std::string(format));
            const MeteredJob job(documentOf(page), resolution() + ";format=" + format);
            CHECK(job.events == "");
            // Checked apart from the share, since a job that gave up early could have used little
            // of its allowance too.
            CHECK(job.printed);
            CHECK(job.share < share);
            MESSAGE(std::string(name), " ", std::string(format), " ", job.share, " ", job.seconds);
        }
}

TEST_CASE("painting is charged by the planes of the device, and by the runs of what is covered") {
    const auto steps = [](const std::string& content, const std::string& format) {
        const std::string recorder = "resolution=300;format=" + format;
        // The same job without content is measured as well and subtracted, which leaves the steps
        // of the painting itself.
        const MeteredJob job(documentOf({content, {}}), recorder), empty(documentOf({}), recorder);
        CHECK(job.printed);
        return job.steps - empty.steps;
    };
    CHECK(steps(solidPages(100), "cmyk12") > 2 * steps(solidPages(100), "gray1"));
    // The format is the same on both sides here, so the difference comes from the stripes, which
    // break what is covered into many short runs.
    CHECK(steps(striped(1, 1, solidPages(100)), "cmyk32") > 2 * steps(solidPages(100), "cmyk32"));
}

TEST_CASE("images are charged by the way in which their pixels are made") {
    const auto steps = [](const char* matrix, uint32_t filter) {
        cfgSettings settings;
        // Both directions get the same filter, so it applies whether the picture is enlarged or
        // reduced.
        settings.imageTransformUpscale = settings.imageTransformDownscale = filter;
        const std::string content = std::string("<Canvas RenderTransform='") + matrix + "'>" +
                                    repeated(imagePage(), 10) + "</Canvas>";
        const MeteredJob job(documentOf({content, {{"a.tif", pictureTiff(100, 100)}}}),
                             resolution(), cmnAllowance::ofPage(0), settings);
        CHECK(job.printed);
        // No empty page is subtracted here. Fixed work on both sides only makes "more than twice"
        // harder to reach, so the comparisons below stay meaningful.
        return job.steps;
    };
    // The first matrix changes nothing. The second turns by about 18 degrees, as 0.3 / 0.9 is the
    // tangent, so rows of the picture no longer run along rows of the page.
    const char *const straight = "1,0,0,1,0,0", *const slanted = "0.9,0.3,-0.3,0.9,200,-100";
    CHECK(steps(slanted, 0) > steps(straight, 0));
    CHECK(steps(slanted, 2) > 2 * steps(slanted, 0));
    CHECK(steps(slanted, 2) > 2 * steps(straight, 2));
}

TEST_CASE("shapes at four times the resolution need less than ten times the work") {
    // They have 16 times as many bands there.
    for (const std::string& shapes :
         {randomLines(500), traces(50, 1'000), scatteredSquares(20'000)}) {
        const std::string document = documentOf({shapes, {}});
        const MeteredJob coarse(document, resolution()), fine(document, resolution(4));
        CHECK(fine.printed);
        // At four times the resolution an outline is 4 times as long in pixels and an area 16
        // times as large. A bound of ten leaves room for the former and catches work that grows
        // with the latter.
        CHECK(fine.steps < 10 * coarse.steps);
        MESSAGE(coarse.steps, " ", fine.steps);
    }
}

TEST_CASE("groups within each other print where a band of one bit a pixel is wide and low") {
    // At 1200 dots per inch a unit of 1/96 inch is 12.5 pixels, so the clip is about 14038 pixels
    // wide but only 588 high.
    const std::string document =
        documentOf({"<Canvas Clip='M 0,0 H 1123 V 47 H 0 Z'>" + nestedGroups() + "</Canvas>", {}});
    const MeteredJob job(document, resolution(4) + ";format=gray1");
    CHECK(job.events == "");
    CHECK(job.printed);
}
