// Shapes into coverage masks, and gradients into pixels, on a page of 600 dots per inch.

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "geometry/flatten.h"
#include "geometry/geometry.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"
#include "geometry/stroke.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/linear.h"
#include "markup/brushes/radial.h"
#include "markup/brushes/solid.h"
#include "markup/elements/fixed_page.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "markup/test_drawing.h"
#include "measure.h"

namespace {

constexpr cmnRectInt kPage{0, 0, 5100, 6600};
// A start and three points for each of the four curves make the 13 points that main() asks for.
constexpr uint32_t kBlobs = 25000;  // of four curves each

// One plane with one channel of one bit: a pixel is covered or not.
pntFormat_t maskFormat() {
    pntFormat_t format;
    format.id = pntFormatMask;
    format.planeCount = 1;
    format.planes[0].bits = 1;
    format.planes[0].channels = 1;
    format.planes[0].flags = pntPlaneBlackOnes;
    return format;
}

// Closed figures all over the page, each of `points` points around a centre.
xamlShape figures(uint32_t count, uint32_t points, xamlSegmentKind kind, float radius) {
    // The seed is fixed, so equal arguments give equal shapes in every run.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> x(0, kPage.x1), y(0, kPage.y1);
    // Offsets fill a square around the centre, so figures near the edge reach beyond the page.
    std::uniform_real_distribution<float> off(-radius, radius);
    xamlShape shape;
    for (uint32_t i = 0; i < count; ++i) {
        const cmnVec2 center{x(random), y(random)};
        // Figure i owns segment i alone, and that segment owns `points` points from i * points on:
        // with triangles, figure 2 has points 6 to 8. The three lists have to grow in step for
        // these indices to hold.
        shape.figures.push_back({xamlFigureClosed | xamlFigureFilled, i, 1});
        shape.segments.push_back({kind, xamlSegmentStroked, i * points, points, 0});
        for (uint32_t k = 0; k < points; ++k)
            shape.points.push_back({center.x + off(random), center.y + off(random)});
    }
    return shape;
}

// A page-wide rectangle, made ready and then drawn band by band.
class FilledPage {
  public:
    FilledPage() : drawing_(kPage.x1, kPage.y1) {}

    // The time covers everything from building the tree to the last band. The tree is built anew
    // in each round, because the walk and the transform change it.
    double seconds(const cmnRef<xamlBrush>& fill) {
        const cmnRect page{0, 0, 816, 1056}, device{0, 0, float(kPage.x1), float(kPage.y1)};
        return bestSeconds([&] {
            const auto root = xamlFactory::makeFixedPage(page.x1, page.y1);
            root->appendChild(xamlFactory::makeRectPathWithBrushes(page, fill, nullptr, 0));
            root->localBounds({}, page);
            xamlStOptimize walker(drawing_.configuration, drawing_.colors, drawing_.memory, nullptr,
                                  nullptr, kPage);
            walker.xRes = walker.yRes = 600;
            // 600 / 96 = 6.25 pixels for a unit, which takes 816 by 1056 units to 5100 by 6600
            // pixels.
            walker.deviceMatrix.scale(6.25f, 6.25f);
            walker.registerHandler(xamlGradientToTexture);
            walker.walk(*root);
            root->applyTransform(walker.deviceMatrix);
            // The bounds from before the walk are in page units. The transform has moved the tree
            // to pixels, so they are computed again before drawing.
            root->localBounds({}, device);
            // 6600 rows make 12 bands of 512 and a last one of 456, which std::min cuts at the end
            // of the page.
            for (int32_t y = 0; y < kPage.y1; y += kBandRows)
                draw(*root, {0, y, kPage.x1, std::min(y + kBandRows, kPage.y1)});
        });
    }

  private:
    static constexpr int32_t kBandRows = 512;

    // Each band gets a bitmap and a walker of its own, and the clip confines the drawing to its
    // rows.
    void draw(xamlFixedPage& root, const cmnRectInt& rows) {
        pntBitmapFeral band(drawing_.colors.workFormat, rows);
        band.alloc();
        xamlStDraw walker(drawing_.colors, drawing_.memory, drawing_.output, drawing_.configuration,
                          nullptr, nullptr);
        walker.clips.push(rows);
        root.draw(rows, walker, nullptr, band);
        band.settle();
    }

    TestDrawing drawing_;
};

void gradients() {
    xamlGradientStops stops(2);
    for (xamlGradientStop_t& stop : stops)
        stop.color.value = testColor({90, 20, 200}, pntColor8Bit | pntColorReversed);
    // The stops differ in this sample alone, so a single channel changes along the gradient.
    stops[1].color.value.samples[1] = 250;
    stops[1].offset = 1;
    const auto linear = [&](cmnVec2 end) {
        auto brush =
            cmnMake<xamlLinearGradientBrush>(xamlGradientBrush::Properties{}, cmnVec2{}, end);
        brush->_allocStops(stops);
        return brush;
    };
    // The middle of the page. The corners are about 667 units away, beyond the radius of 600, so
    // the area outside the ellipse is drawn too.
    const cmnVec2 center{408, 528};
    auto radial = cmnMake<xamlRadialGradientBrush>(xamlGradientBrush::Properties{}, center, center,
                                                   cmnVec2{600, 600});
    radial->_allocStops(stops);

    FilledPage page;
    const double solid = page.seconds(xamlFactory::makeSolidColorBrush(stops[0].color));
    const struct {
        const char* what;
        cmnRef<xamlBrush> brush;
    } all[] = {
        {"page-wide gradient, across", linear({816, 0})},
        {"page-wide gradient, down", linear({0, 1056})},
        {"page-wide gradient, diagonal", linear({816, 1056})},
        {"page-wide gradient, radial", radial},
    };
    for (const auto& [what, brush] : all) {
        const double seconds = page.seconds(brush);
        report(what, seconds * 1000, "ms", seconds / solid, "one colour");
    }
}

}  // namespace

int main() {
    const pntFormat_t format = maskFormat();
    ScanContext scan(format, 600, 600);
    FlattenContext flatten;
    flatten.xRes = flatten.yRes = 600;
    flatten.visibleArea = {0, 0, 5100, 6600};

    std::vector<float> numbers(1'000'000);
    // The yardstick for the shapes. The numbers are drawn afresh in each round, which is part of
    // the time; otherwise later rounds would sort what is already in order.
    const double sorting = bestSeconds([&] {
        std::mt19937 random(1);
        for (float& number : numbers)
            number = static_cast<float>(random());
        std::sort(numbers.begin(), numbers.end());
    });
    const char* fixed = "sorting 1 million numbers";

    // Two random heights within the radius differ by 2/3 of it on average, which gives the rows in
    // the label: 40 makes 27.
    for (const float radius : {5.0f, 40.0f, 400.0f}) {
        // 333333 triangles have 999999 edges. They are straight, so they go to the scan conversion
        // without flattening.
        const xamlGeometry triangles(figures(1'000'000 / 3, 3, xamlSegmentLine, radius));
        const double seconds = bestSeconds([&] { triangles.scanConvert(kPage, scan); });
        char what[64];
        std::snprintf(what, sizeof what, "1 million edges, %.0f rows high", radius * 2 / 3);
        // With a million edges in a round, the inverse of the seconds already is the rate in
        // millions.
        report(what, 1 / seconds, "Medges/s", seconds / sorting, fixed);
    }

    const xamlGeometry curves(figures(kBlobs, 13, xamlSegmentBezier, 40));
    const double flat = bestSeconds([&] {
        // generatePath() works on the geometry itself, so each round takes a copy and leaves the
        // curves as they are; the copying is timed too.
        xamlGeometry page(curves);
        page.generatePath(flatten, nullptr, {});
    });
    report("100,000 curves flattened", flat * 1000, "ms", flat / sorting, fixed);
    const double all = bestSeconds([&] {
        xamlGeometry page(curves);
        page.generatePath(flatten, nullptr, {});
        page.scanConvert(kPage, scan);
    });
    report("100,000 curves flattened and filled", all * 1000, "ms", all / sorting, fixed);

    xamlPen_t pen;
    pen.thickness = 6;
    const double stroke = bestSeconds([&] {
        xamlGeometry page(curves);
        // The pen is handed over already when flattening, unlike above where only the fill is
        // wanted. The outline then replaces the path in the same object, which is both source and
        // target.
        page.generatePath(flatten, &pen, {});
        xamlStrokeOutline(page, pen, 1, flatten, page);
        page.scanConvert(kPage, scan);
    });
    report("100,000 curves stroked and filled", stroke * 1000, "ms", stroke / sorting, fixed);
    gradients();
}
