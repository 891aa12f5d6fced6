/*
 * Runs walks over small pieces of markup and checks what handlers see and what tree they leave
 * behind. The fixture parses a piece into a page, registers the given handlers, walks the page and
 * clears the handlers again, so that one walker can serve another pass. Handlers written here are
 * lambdas without captures, since the walker takes plain function pointers; what they count or
 * record goes through the context pointer. After the walk the tests read the remaining tree by
 * opacity, kind, flags or brushes.
 */
#include "markup/optimize.h"

#include <doctest/doctest.h>

#include "config/test_configuration.h"
#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/path/path.h"
#include "markup/test_page.h"
#include "raster/color_manager.h"
#include "raster/test_output.h"

namespace {

// The order of the members matters: the color manager is built from output, configuration and
// memory, and the walker from configuration, colors and memory, so each has to be declared before
// its users.
struct Walk : TestMarkup {
    TestOutput output;
    TestConfiguration configuration;
    pntMemMgr memory{1 << 20};
    pntColorMgr colors{configuration, output, memory};
    xamlStOptimize walker{configuration, colors, memory, nullptr, nullptr, {}};
    cmnRef<xamlFixedPage> root;

    void load(std::string_view content) {
        root = parse(content);
        // Shown by doctest only when the check below fails, and then tells why the markup was
        // refused.
        INFO(events());
        REQUIRE(root);
    }
    void run(std::initializer_list<xamlStOptimize::Handler> handlers, void* context = nullptr) {
        // All of them go to level 0, so they run in the order of the list, and all get the same
        // context.
        for (const auto handler : handlers)
            walker.registerHandler(handler, 0, context);
        walker.walk(*root);
        // Otherwise the next run would call these handlers again, with a context that may be gone
        // by then.
        walker.handlersClear();
    }
};

// Ten units of the visual fill twenty of the page, so the visual is drawn at scale 2.
const std::string kBox =
    " Viewbox='0,0,10,10' Viewport='0,0,20,20' ViewboxUnits='Absolute' ViewportUnits='Absolute'";

// Counts from 0. The parent must have more than index children, as the steps do not look for the
// end.
xamlElement& child(xamlElement& parent, int index) {
    xamlElement* at = parent.firstChild();
    while (index-- > 0)
        at = at->nextSibling();
    return *at;
}

}  // namespace

TEST_CASE("the walk knows transforms and resources of where it is") {
    Walk page;
    page.load(
        "<FixedPage.Resources><ResourceDictionary><SolidColorBrush x:Key='k' Color='#111111'/>"
        "</ResourceDictionary></FixedPage.Resources>"
        "<Canvas RenderTransform='2,0,0,2,0,0'><Canvas.Resources><ResourceDictionary>"
        "<SolidColorBrush x:Key='k' Color='#222222'/></ResourceDictionary></Canvas.Resources>"
        "<Path RenderTransform='1,0,0,1,5,0'><Path.Fill><VisualBrush" +
        kBox +
        "><VisualBrush.Visual><Path/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>"
        "</Canvas><Path/>");
    struct Seen {
        std::string order;
        const xamlNode* inner = nullptr;
    } seen;
    // An entry holds kind, scale, offset and whether the key leads to the canvas's brush (i) or
    // the page's (o). The path in the canvas has scale 2 and offset 5 * 2 = 10, and its visual 2 *
    // 2 = 4 with the same offset. The canvas comes after its content and still finds its own
    // dictionary.
    page.run({[](xamlStOptimize& walker, xamlStOptimize::iterator& at, void* context) {
                 auto& seen = *static_cast<Seen*>(context);
                 const cmnMatrix& m = at.matrix();
                 const xamlNode* found = walker.findResource(u"k");
                 // The first element visited lies in the canvas, so this is the inner brush, which
                 // hides the page's brush of the same key.
                 if (seen.order.empty())
                     seen.inner = found;
                 seen.order += std::to_string(at.current()->kind()) + ":" +
                               std::to_string(int(m.m11)) + "," + std::to_string(int(m.dx)) +
                               (found == seen.inner ? "i " : "o ");
             }},
             &seen);
    // The visual got a canvas around it. The viewport is twice the viewbox.
    CHECK(seen.order == "7:2,10i 7:4,10i 2:4,10i 2:2,0i 7:1,0o 0:1,0o ");
}

TEST_CASE("invisible content goes, and every handler sees what follows it") {
    Walk page;
    const std::string hidden = "<Path.Fill><VisualBrush" + kBox +
                               "><VisualBrush.Visual><Path Opacity='0'/></VisualBrush.Visual>"
                               "</VisualBrush></Path.Fill>";
    // Six paths stand on the page and two more in visuals. For the mask, the 11 characters of the
    // Path.Fill start tag and the 12 of its end tag are cut off, 23 in all, which leaves the bare
    // brush.
    page.load("<Path Opacity='0'/><Path Stroke='#000000' Data='M 0,0 L 9,9'>" + hidden +
              "</Path><Canvas><Canvas Opacity='0'><Path/></Canvas></Canvas>"
              "<Canvas RenderTransform='1,1,1,1,0,0'><Path/></Canvas>"
              "<Path><Path.OpacityMask>" +
              hidden.substr(11, hidden.size() - 23) +
              "</Path.OpacityMask></Path><Path Fill='#000000' Stroke='#00FF0000' Data='M 0,0 L 9,0 "
              "9,9'/>");
    int seen = 0;
    // The counter comes first and so meets an element before the second handler can remove it.
    // Paths in the visuals are not in the expected count: brushes are walked after their element's
    // handlers, when these have already dropped them.
    page.run({[](xamlStOptimize&, xamlStOptimize::iterator& at, void* seen) {
                  *static_cast<int*>(seen) += at.current()->kind() == xamlKindPath;
              },
              xamlStOptimize::OptiRemoveInvisible},
             &seen);
    REQUIRE(page.root->firstChild());
    const auto& stroked = static_cast<xamlPath&>(*page.root->firstChild());
    CHECK(stroked.stroke());
    CHECK(!stroked.fill());
    // Nothing may be left between the two, neither the canvases nor the path that had only a mask.
    REQUIRE(stroked.nextSibling() == page.root->lastChild());
    const auto& filled = static_cast<xamlPath&>(*page.root->lastChild());
    CHECK(filled.fill());
    CHECK(!filled.stroke());
    CHECK(seen == 6);  // each path of the page once
}

TEST_CASE("canvases that only group are dissolved") {
    Walk page;
    page.load(
        "<Canvas><Path Opacity='0.1'/><Canvas><Path Opacity='0.2'/></Canvas></Canvas>"
        "<Canvas Opacity='0.5'><Path Opacity='0.3'/></Canvas><Canvas Clip='M 0,0 L 1,1'/>"
        "<Path Opacity='0.4'/>");
    // The nested canvases give way to their paths, 1 and 2. The canvas with an opacity stays as 5
    // and keeps its path, which the loop over the page's children does not reach. The empty one
    // with a clip goes, and 4 is last.
    page.run({xamlCanvas::OptiFlattenCanvas});
    std::string order;
    // Adding a half rounds, as 0.1f * 10 and the like need not be exact.
    for (xamlElement* at = page.root->firstChild(); at; at = at->nextSibling())
        order += std::to_string(int(at->opacity() * 10 + 0.5f));
    CHECK(order == "1254");
}

TEST_CASE("handlers may replace elements and put canvases around them") {
    Walk page;
    page.load("<Canvas RenderTransform='2,0,0,2,0,0'><Path Opacity='0.5'/><Path/></Canvas>");
    int seen = 0;
    page.run({[](xamlStOptimize&, xamlStOptimize::iterator& at, void* context) {
                 // The comparison counts as 1 for the page, which lies outside the scaled canvas,
                 // so 1 is expected there and 2 elsewhere.
                 CHECK(at.matrix().m11 == 2 - (at.current()->kind() == xamlKindFixedPage));
                 ++*static_cast<int*>(context);
                 if (at.current()->kind() != xamlKindPath)
                     return;
                 if (at.current()->opacity() == 0.5f) {
                     // The handler runs again for the new path, which no longer has the opacity
                     // and takes the branch below.
                     at.replaceCurrent(cmnMake<xamlPath>(nullptr));
                 } else if (!at.current()->parent()->nextSibling() &&
                            at.current()->parent()->parent()->kind() == xamlKindFixedPage) {
                     auto around = cmnMake<xamlCanvas>();
                     xamlCanvas& canvas = *around;
                     // The canvas goes in while the path still marks the place; only then is the
                     // path moved into it. Its parent's parent is now the outer canvas, not the
                     // page, so it is not wrapped a second time.
                     at.current()->parent()->insertChildBefore(*at.current(), std::move(around));
                     canvas.appendChild(at.current()->unlink());
                 }
             }},
             &seen);
    CHECK(seen == 7);  // the old path, two paths, a canvas around each, the canvas, the page
    CHECK(child(*page.root->firstChild(), 1).kind() == xamlKindCanvas);
}

TEST_CASE("shared visuals become private before bounds change them") {
    Walk page;
    const std::string use = "<Path Fill='{StaticResource b}' Data='M 0,0 L 9,0 9,9 Z'/>";
    page.load(
        "<FixedPage.Resources><ResourceDictionary><Canvas x:Key='v'><Path Fill='#ff0000' "
        "Data='M 0,0 L 9,0 9,9 Z'/></Canvas><VisualBrush x:Key='b' Visual='{StaticResource "
        "v}'" +
        kBox + "/></ResourceDictionary></FixedPage.Resources>" + use + use);
    xamlPrivatizeVisuals(*page.root);
    // The pointer is borrowed from the path's brush, so it is good only while path and brush keep
    // the visual.
    const auto visualOf = [](xamlElement& path) {
        return static_cast<xamlVisualBrush&>(*static_cast<xamlPath&>(path).fill()).visual.get();
    };
    xamlElement* first = visualOf(*page.root->firstChild());
    xamlElement* second = visualOf(*page.root->lastChild());
    CHECK(first != second);
    CHECK(!first->isShared());
    // Emptying one copy must change neither the other path's copy nor the original in the
    // dictionary.
    first->firstChild()->unlink();
    CHECK(second->firstChild());
    CHECK(static_cast<xamlCanvas*>(page.root->resources->find(u"v"))->firstChild());
}

TEST_CASE("strokes beyond the device's limits are marked") {
    Walk page;
    page.load(
        "<Canvas RenderTransform='3,0,0,3,0,0'><Path Stroke='#000000'/><Path/></Canvas>"
        "<Path Stroke='#000000'/>");
    // The limits are in device pixels. A stroke of the default width 1 gets 1 * 3 * 2 = 6 in the
    // canvas, above 5, but only 1 * 2 = 2 outside of it.
    xamlStOptimize::LargeObjectLimits limits{100, 5};
    page.walker.deviceMatrix.scale(2, 2);
    page.run({xamlStOptimize::OptiMarkLargeObjects}, &limits);
    const xamlElement& canvas = *page.root->firstChild();
    CHECK(canvas.firstChild()->has(xamlLargeObject));
    CHECK(!canvas.lastChild()->has(xamlLargeObject));
    CHECK(!page.root->lastChild()->has(xamlLargeObject));
}
