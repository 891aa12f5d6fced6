/*
 * Feeds small pieces of page markup to the parser and checks the tree, the event text and the
 * rewritten markup that come out. TestMarkup is the way in: parse wraps its argument in a page,
 * parseWhole takes a complete document, and events tells what was reported. The exact comparisons
 * of events need the messages of earlier pages to be gone by then. The string helpers build the
 * markup, from single brushes up to resources whose cost multiplies at each level. The later cases
 * write a tree and read it again, or copy it, and compare the results.
 */
#include <doctest/doctest.h>

#include "markup/elements/canvas.h"
#include "markup/path/path.h"
#include "markup/test_page.h"

namespace {

// A closed triangle of three points, the count that the tree test expects of it.
const std::string kGeometry = "<PathGeometry Figures='M 0,0 L 9,0 9,9 Z'/>";
// The tree test cuts this text after 17 characters, just behind "<SolidColorBrush ", to slip a key
// in. A change to the start of the tag must move that cut.
const std::string kSolid = "<SolidColorBrush Color='#102030'/>";
// Both boxes are equal, so the brush shows its visual at its own size. There is no space at either
// end; the users of this text add their own.
const std::string kBrushBox =
    "Viewbox='0,0,9,9' Viewport='0,0,9,9' ViewboxUnits='Absolute' ViewportUnits='Absolute'";

// The owner's name goes into the property element: "Canvas" gives Canvas.Resources. It must match
// the element around it, so content of a canvas can't use the default.
std::string resources(const std::string& content, const std::string& owner = "FixedPage") {
    return "<" + owner + ".Resources><ResourceDictionary>" + content + "</ResourceDictionary></" +
           owner + ".Resources>";
}

// A count of zero gives an empty string.
std::string repeated(const std::string& text, int count) {
    std::string all;
    for (int i = 0; i < count; ++i)
        all += text;
    return all;
}

}  // namespace

// Covers both ways of giving a property, as attribute and as element, and the lookup of a key that
// is defined twice.
TEST_CASE("page markup becomes a tree") {
    TestMarkup markup;
    // Key b exists in the page and again in the canvas. One path inside the canvas and one behind
    // it ask for b, so the two must end up with different brushes.
    const auto page = markup.parse(
        resources("<PathGeometry x:Key='g'><PathFigure StartPoint='1,2' IsClosed='true'>"
                  "<PolyLineSegment Points='3,4 5,6'/></PathFigure>"
                  "<PathFigure StartPoint='1,2'/></PathGeometry>" +
                  kSolid.substr(0, 17) + "x:Key='b' " + kSolid.substr(17)) +
        "<Canvas RenderTransform='2,0,0,2,0,0'>" +
        resources("<SolidColorBrush x:Key='b' Color='#ff0000'/>", "Canvas") +
        "<Path Data='{StaticResource g}' Fill='{StaticResource b}'/></Canvas>"
        "<Path><Path.Fill>" +
        kSolid + "</Path.Fill><Path.Data>" + kGeometry +
        "</Path.Data></Path>"
        "<Path Fill='{StaticResource b}'/>");
    CHECK(markup.events() == "");
    // Ends the test when there is no page, since everything below dereferences it.
    REQUIRE(page);

    const auto& canvas = static_cast<xamlCanvas&>(*page->firstChild());
    REQUIRE(canvas.kind() == xamlKindCanvas);
    const auto& inner = static_cast<xamlPath&>(*canvas.firstChild());
    CHECK(inner.data->shape.figures.size() == 1);  // a figure without segments is dropped
    // The start point 1,2 counts along with 3,4 and 5,6 of the segment.
    CHECK(inner.data->shape.points.size() == 3);
    // This path has its brush and geometry as child elements, which must become properties and not
    // children of the path.
    const auto& second = static_cast<xamlPath&>(*canvas.nextSibling());
    CHECK(second.data->shape.points.size() == 3);
    CHECK(second.fill()->kind() == xamlKindSolidColorBrush);
    // The canvas's resource hides the page's one inside the canvas only.
    const auto& third = static_cast<xamlPath&>(*page->lastChild());
    CHECK(inner.fill().get() != third.fill().get());
    // The path refers to the very object in the page's dictionary, not to an equal copy of it.
    CHECK(page->resources->find(u"b") == third.fill().get());
}

// The content is an unknown element that is never closed, so reading any further than the page's
// own start tag would fail. The width is known by then, and no child has been made.
TEST_CASE("the header of a page can be read alone") {
    TestMarkup markup;
    const auto page = markup.parseWhole(TestMarkup::page("<Nonsense>"), true);
    REQUIRE(page);
    CHECK(page->width == 800);
    CHECK(!page->firstChild());
}

// The event is searched for as a part of the text, so the table holds just the telling piece of
// each message and needs no prefix or line end.
TEST_CASE("markup outside of the grammar is refused with its reason") {
    const struct {
        std::string content;
        const char* event;
    } cases[] = {
        {"<Stroke/>", "Unexpected element; nm: Stroke"},
        {"<Path.Fill/>", "Unexpected element; nm: Path.Fill"},
        {"<Canvas><ResourceDictionary/></Canvas>", "Unexpected element; nm: ResourceDictionary"},
        {"<a:b xmlns:a='urn:a'/>", "Unrecognized namespace for element; ns: urn:a, nm: b"},
        {"<Path Fill='#123456'><Path.Fill>" + kSolid + "</Path.Fill></Path>",
         "Path already contains Path.Fill property"},
        {"<Canvas><Canvas.Clip>" + kGeometry + "</Canvas.Clip><Canvas.Clip>" + kGeometry +
             "</Canvas.Clip></Canvas>",
         "Canvas already contains Canvas.Clip property"},
        {"<Path><Path.Fill Name='a'/></Path>", "Unexpected element attributes; nm: Path.Fill"},
        // One value each: an empty property would take its owner for a brush.
        {"<Path><Path.Fill/></Path>", "Path.Fill has no content"},
        {"<Path><Path.Fill>" + kSolid + kSolid + "</Path.Fill></Path>",
         "Path.Fill takes one element only; nm: SolidColorBrush"},
        {"<Canvas><Canvas.Clip>" + kSolid + "</Canvas.Clip></Canvas>",
         "Unexpected element; nm: SolidColorBrush"},
        {"<Canvas><Canvas.RenderTransform><MatrixTransform Matrix='1,0,0,1,0,0'><MatrixTransform/>"
         "</MatrixTransform></Canvas.RenderTransform></Canvas>",
         "MatrixTransform cannot have a subelement; nm: MatrixTransform"},
        {"<Path><Path.Data><PathGeometry Figures='M 0,0 L 1,1'><PathFigure StartPoint='0,0'/>"
         "</PathGeometry></Path.Data></Path>",
         "Geometry already has figure data"},
        {resources(kSolid), "SolidColorBrush missing resource Key attribute"},
        {resources("<Canvas x:Key='a' Name='n'/>"), "may not have a Name attribute [M9.10]"},
        {"<Canvas x:Key='a'/>", "cannot have a Key outside a resource dictionary [M3.20]"},
        {resources("<Canvas x:Key='a'/><Canvas x:Key='a'/>"),
         "/page(1): Failed to add resource to dictionary"},
        {"<Path Fill='{StaticResource b}'/>", "Failed to resolve named brush; nm: b"},
        // An entry sees only those before it.
        {resources("<Path x:Key='a' Fill='{StaticResource b}'/>"), "b"},
        {resources("<Canvas x:Key='a'/>") + "<Canvas OpacityMask='{StaticResource a}'/>", "a"},
        {"<Canvas RenderOptions.EdgeMode='aliased'/>",
         "Unrecognized edge mode value; val: aliased"},
        {"<Canvas>", "/page"},
    };
    // One object serves all the cases, so a refused page must leave nothing behind that changes
    // the outcome of the next.
    TestMarkup markup;
    for (const auto& test : cases) {
        // A failed check then shows the markup it failed on.
        CAPTURE(test.content);
        CHECK(!markup.parse(test.content));
        CHECK(markup.events().find(test.event) != std::string::npos);
    }
    // A dictionary is known to the grammar but can't be the root. This needs parseWhole, as parse
    // would put a page around it.
    CHECK(!markup.parseWhole(
        "<ResourceDictionary xmlns='http://schemas.microsoft.com/xps/2005/06'/>"));
    CHECK(markup.events() == "/page[1]: Unexpected element; nm: ResourceDictionary\n");
}

// Here the whole event text is compared, so a second message for the same mistake, or a missing
// one, fails the case.
TEST_CASE("a mistake is told once, in its own words") {
    const auto fill = [](const std::string& brush) {
        return "<Path><Path.Fill>" + brush + "</Path.Fill></Path>";
    };
    // An attribute whose value can't be used gets a second line that names it. For Data the text
    // is the reason, a line break, then "/page[1]: Attribute parse failed; nm: Data".
    const auto attribute = [](const std::string& name) {
        return "\n/page[1]: Attribute parse failed; nm: " + name;
    };
    // The texts lack the first "/page[1]: " and the last line break, which the loop adds. Colors
    // of three and of four components have messages of their own, and 5000000000 is a component
    // that doesn't fit in 32 bits.
    const struct {
        std::string content;
        std::string events;
    } cases[] = {
        {"<Path a='1'/>", "Unexpected attribute; nm: a"},
        {"<Canvas a='1'/>", "Unexpected attribute; nm: a"},
        {"<Glyphs a='1'/>", "Unexpected attribute; nm: a"},
        {resources("<PathGeometry a='1'/>"), "Unexpected attribute; nm: a"},
        {resources("<MatrixTransform/>"), "Required attribute missing; atr: Matrix"},
        {fill("<SolidColorBrush/>"), "Required attribute missing; atr: Color"},
        {fill("<ImageBrush/>"), "Required attribute missing; atr: Viewbox"},
        {fill("<VisualBrush/>"), "Required attribute missing; atr: Viewbox"},
        {fill("<RadialGradientBrush/>"), "Required attribute missing; atr: MappingMode"},
        {"<Path x:Key='a'/>", "Path cannot have a Key outside a resource dictionary [M4.1]"},
        {"<Path Data='{StaticResource g}'/>",
         "Failed to resolve named geometry; nm: g" + attribute("Data")},
        {"<Path Fill='sc#1,1,x'/>",
         "Failed to parse color component; val: sc#1,1,x" + attribute("Fill")},
        {"<Path Fill='sc#1,1,1,x'/>",
         "Unable to parse color component; val: sc#1,1,1,x" + attribute("Fill")},
        {"<Path Fill='sc#5000000000,1,1'/>",
         "Failed to parse color component; val: sc#5000000000,1,1" + attribute("Fill")},
    };
    TestMarkup markup;
    for (const auto& test : cases) {
        CAPTURE(test.content);
        CHECK(!markup.parse(test.content));
        CHECK(markup.events() == "/page[1]: " + test.events + "\n");
    }

    // These don't end the page.
    CHECK(
        markup.parse(fill("<VisualBrush Viewbox='0,0,9,9' Viewport='0,0,9,9' TileMode='tile' "
                          "ViewboxUnits='Absolute' ViewportUnits='Inch'/>")));
    // Names of values are case sensitive: "tile" is unknown although "Tile" is a mode. The
    // messages follow the order of the attributes in the markup.
    CHECK(markup.events() ==
          "/page[1]: Unrecognized tile mode; val: tile\n"
          "/page[1]: Unrecognized view units; val: Inch\n");
}

// An empty Resources element is accepted for the page and for a canvas, unlike an empty Path.Fill,
// which is an error.
TEST_CASE("resources may be missing from their property element") {
    TestMarkup markup;
    CHECK(markup.parse("<FixedPage.Resources/><Canvas><Canvas.Resources/><Path/></Canvas>"));
    CHECK(markup.events() == "");
}

TEST_CASE("page sizes and boxes") {
    TestMarkup markup;
    // Makes a page without children, so that just the attributes of the root decide the result.
    const auto parse = [&](const std::string& attributes) {
        return markup.parseWhole(
            "<FixedPage xmlns='http://schemas.microsoft.com/xps/2005/06' "
            "xml:lang='en' " +
            attributes + "/>");
    };
    auto page = parse("Width='816' Height='1056' BleedBox='10,10,700,900'");
    REQUIRE(page);
    // A bleed box that doesn't cover the page is replaced by the page's own size, without refusing
    // the page.
    CHECK(page->bleedBox == cmnRect{0, 0, 816, 1056});
    page = parse("Width='816' Height='1056' ContentBox='0,0,816,1056' BleedBox='-9,-9,900,1100'");
    REQUIRE(page);
    // The markup gives position and size, the tree holds edges: -9 + 900 is 891 and -9 + 1100 is
    // 1091.
    CHECK(page->bleedBox == cmnRect{-9, -9, 891, 1091});
    // Edges on the page's, but for rounding.
    page = parse("Width='300' Height='832.66' ContentBox='0.00,79.39,300,753.27'");
    // Shown if the page is refused, to tell which box was at fault.
    INFO(markup.events());
    REQUIRE(page);
    // 79.39 + 753.27 is exactly the height on paper, but may exceed it slightly as a float. The
    // edge is set to the page's own.
    CHECK(page->contentBox == cmnRect{0, 79.39f, 300, 832.66f});
    page = parse("Width='300' Height='794.29' BleedBox='-9,0.005,309,794.28'");
    REQUIRE(page);
    // Small gaps close as well: the top at 0.005 becomes 0, and the bottom at 0.005 + 794.28 =
    // 794.285 becomes 794.29. The left edge at -9 is a real bleed and stays.
    CHECK(page->bleedBox == cmnRect{-9, 0, 300, 794.29f});
    // The right edge would be 1 + 816 = 817, beyond the width of 816. A content box that leaves
    // the page is an error, and the event repeats the numbers as written.
    CHECK(!parse("Width='816' Height='1056' ContentBox='1,1,816,1056'"));
    CHECK(markup.events() == "/page[1]: Invalid content box; box: (1, 1, 816, 1056)\n");
    CHECK(!parse("Width='0.5' Height='1056'"));
}

// A few lines of resources can stand for an enormous tree. Each part below runs into a different
// limit: memory, nesting of brushes, work, and nesting of elements.
TEST_CASE("limits hold for resources as often as they are used") {
    TestMarkup markup;
    // Each canvas holds the one before ten times, through brushes.
    std::string bomb = "<Path x:Key='k0' Fill='#ff0000'/>";
    // Both texts start with the path k0; bomb grows in width at each level, chain in depth alone.
    std::string chain = bomb;
    for (int i = 1; i < 70; ++i) {
        const std::string before = std::to_string(i - 1), key = std::to_string(i);
        const std::string brush = "<Path><Path.Fill><VisualBrush " + kBrushBox +
                                  " Visual='{StaticResource k" + before + "}'/></Path.Fill></Path>";
        // Ends at k8, which stands for 10 to the power of 8 uses of k0 while nesting just eight
        // brushes, so memory runs out before depth can.
        if (i < 9)
            bomb += "<Canvas x:Key='k" + key + "'>" + repeated(brush, 10) + "</Canvas>";
        // Goes on to k69, that is 69 brushes inside each other against a limit of 64, with a
        // single use per level.
        chain += "<Canvas x:Key='k" + key + "'>" + brush + "</Canvas>";
    }
    CHECK(!markup.parse(resources(bomb)));
    CHECK(markup.events().find("more memory than a page may") != std::string::npos);
    CHECK(!markup.parse(resources(chain)));
    CHECK(markup.events().find("Visual brushes are nested too deeply; limit: 64") !=
          std::string::npos);

    // Dictionaries of canvases are never copied, but walked for their parts at every use.
    std::string doubling = "<SolidColorBrush x:Key='0' Color='#000000'/>";
    // Both paths of entry i use brush i - 1, so a walk from the last one, 99, would pass 2 to the
    // power of 99 paths.
    for (int i = 1; i < 100; ++i) {
        // Starts with the quote that closes the key, so "<Path x:Key='a" + use is a whole element.
        const std::string use = "' Fill='{StaticResource " + std::to_string(i - 1) + "}'/>";
        doubling += "<VisualBrush x:Key='" + std::to_string(i) + "' " + kBrushBox +
                    "><VisualBrush.Visual><Canvas>" +
                    resources("<Path x:Key='a" + use + "<Path x:Key='b" + use, "Canvas") +
                    "</Canvas></VisualBrush.Visual></VisualBrush>";
    }
    CHECK(!markup.parse(resources(doubling)));
    // The work limit has to be the first thing reported.
    CHECK(markup.events().starts_with("Page is too complex; it takes more work than a page may"));

    // Deep nesting below the limit of 1000 is still a good page.
    CHECK(markup.parse(repeated("<Canvas>", 900) + repeated("</Canvas>", 900)));
    // Neither the page nor the brush reaches 1000 by itself, but the brush hangs below 600
    // canvases and brings 600 more. The depth has to be counted through the reference.
    const std::string half = repeated("<Canvas>", 600) + "<Path Fill='{StaticResource b}'/>" +
                             repeated("</Canvas>", 600);
    const std::string brush = "<VisualBrush x:Key='b' " + kBrushBox + "><VisualBrush.Visual>" +
                              repeated("<Canvas>", 600) + repeated("</Canvas>", 600) +
                              "</VisualBrush.Visual></VisualBrush>";
    CHECK(!markup.parse(resources(brush) + half));
    CHECK(markup.events().find("Elements are nested too deeply; limit: 1000") != std::string::npos);
}

// Compares texts instead of trees: what is written, read and written again must not change.
TEST_CASE("a page written and read again is the same") {
    TestMarkup markup;
    const auto page = markup.parse(
        resources("<SolidColorBrush x:Key='b' Color='#80ff0000'/>"
                  "<PathGeometry x:Key='g' Figures='M 0,0 L 9,0 9,9 Z'/>") +
        "<Canvas Opacity='0.5' Clip='M 1,1 L 5,5 1,5 Z' RenderTransform='1,2,3,4,5,6' "
        "RenderOptions.EdgeMode='Aliased' OpacityMask='{StaticResource b}'>" +
        resources("<SolidColorBrush x:Key='c' Color='#010203'/>", "Canvas") +
        "<Path Data='{StaticResource g}' Fill='{StaticResource c}' Opacity='0.99999994'/></Canvas>"
        "<Canvas><Canvas.OpacityMask>" +
        kSolid +
        "</Canvas.OpacityMask><Path><Path.Data>"
        "<PathGeometry Transform='2,0,0,2,0,0' Figures='M 0,0 L 9,0 9,9 Z'/>"
        "</Path.Data></Path></Canvas><Path Clip='M 5,5' Data='M 0,0 L "
        "9,9'><Path.Fill><VisualBrush " +
        kBrushBox +
        "><VisualBrush.Visual><Path/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>");
    REQUIRE(page);
    const std::string first = markup.write(*page);
    // The written text has its own root, so it must not be wrapped in another page.
    const auto again = markup.parseWhole(first);
    CHECK(markup.events() == "");
    REQUIRE(again);
    CHECK(markup.write(*again) == first);
    // 0.99999994 is the float just below one, and must not turn up in the text as an opacity of
    // its own.
    CHECK(first.find("Opacity=\"0.9999") == std::string::npos);
    // References must still be references, and values given as elements must still be there.
    // Without this, a writer that drops a property would pass the comparison above.
    for (const char* part :
         {"Opacity=\"0.5\"", "EdgeMode=\"Aliased\"", "{StaticResource c}",
          "OpacityMask=\"{StaticResource b}\"", "<Canvas.OpacityMask>", "<Path.Data>",
          "<Path.Clip>", "RenderTransform=\"1,2,3,4,5,6\"", "lang=\"en\""})
        CHECK_MESSAGE(first.find(part) != std::string::npos, part);

    // A copy stands on its own.
    const auto copy = xamlCopy(*page);
    // Takes the children out of the original. A copy that shared them would now be written without
    // them.
    while (page->firstChild())
        page->firstChild()->unlink();
    CHECK(markup.write(*copy) == first);
}

// Key k means the page's brush outside the canvas's dictionary and a path inside it, so a lookup
// in the wrong scope finds an object of the wrong kind.
TEST_CASE("copies find resources of hidden keys again") {
    TestMarkup markup;
    // Inside the canvas, k is a path in the colour of the outer k, and so is its mask.
    const std::string text = resources("<SolidColorBrush x:Key='k' Color='#80ff0000'/>") +
                             "<Canvas OpacityMask='{StaticResource k}'>" +
                             resources(
                                 "<Path x:Key='k' Fill='{StaticResource k}'/>"
                                 "<VisualBrush x:Key='v' " +
                                     kBrushBox + " Visual='{StaticResource k}'/>",
                                 "Canvas") +
                             "<Path Fill='{StaticResource v}'/></Canvas>";
    const auto page = markup.parse(text);
    REQUIRE(page);
    const auto copy = xamlCopy(*page);
    xamlStClone walker;
    // Opens the copied page's dictionary for lookups. It must be in force before rescope, which
    // starts at the canvas and wouldn't see the page's keys otherwise.
    const xamlScope scope(walker, copy->resources.get());
    copy->firstChild()->rescope(walker);
    auto& canvas = static_cast<xamlCanvas&>(*copy->firstChild());
    // The mask belongs to the canvas itself, so it is looked up outside the canvas's own
    // dictionary, even though that has a k too.
    CHECK(canvas.opacityMask() == copy->resources->find(u"k"));
    const auto& inner = static_cast<xamlPath&>(*canvas.resources->find(u"k"));
    // An entry doesn't see itself: the path named k gets its fill from the outer k.
    CHECK(inner.fill().get() == copy->resources->find(u"k"));
    CHECK(static_cast<xamlPath&>(*canvas.firstChild()).fill().get() ==
          canvas.resources->find(u"v"));
}
