// Shapes into coverage masks, on a page of 600 dots per inch.

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "geometry/flatten.h"
#include "geometry/geometry.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"
#include "geometry/stroke.h"
#include "measure.h"

namespace {

constexpr cmnRectInt kPage{0, 0, 5100, 6600};
constexpr uint32_t kBlobs = 25000;  // of four curves each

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
    std::mt19937 random(1);
    std::uniform_real_distribution<float> x(0, kPage.x1), y(0, kPage.y1);
    std::uniform_real_distribution<float> off(-radius, radius);
    xamlShape shape;
    for (uint32_t i = 0; i < count; ++i) {
        const cmnVec2 center{x(random), y(random)};
        shape.figures.push_back({xamlFigureClosed | xamlFigureFilled, i, 1});
        shape.segments.push_back({kind, xamlSegmentStroked, i * points, points, 0});
        for (uint32_t k = 0; k < points; ++k)
            shape.points.push_back({center.x + off(random), center.y + off(random)});
    }
    return shape;
}

}  // namespace

int main() {
    const pntFormat_t format = maskFormat();
    ScanContext scan(format, 600, 600);
    FlattenContext flatten;
    flatten.xRes = flatten.yRes = 600;
    flatten.visibleArea = {0, 0, 5100, 6600};

    std::vector<float> numbers(1'000'000);
    const double sorting = bestSeconds([&] {
        std::mt19937 random(1);
        for (float& number : numbers)
            number = static_cast<float>(random());
        std::sort(numbers.begin(), numbers.end());
    });
    const char* fixed = "sorting 1 million numbers";

    for (const float radius : {5.0f, 40.0f, 400.0f}) {
        const xamlGeometry triangles(figures(1'000'000 / 3, 3, xamlSegmentLine, radius));
        const double seconds = bestSeconds([&] { triangles.scanConvert(kPage, scan); });
        char what[64];
        std::snprintf(what, sizeof what, "1 million edges, %.0f rows high", radius * 2 / 3);
        report(what, 1 / seconds, "Medges/s", seconds / sorting, fixed);
    }

    const xamlGeometry curves(figures(kBlobs, 13, xamlSegmentBezier, 40));
    const double flat = bestSeconds([&] {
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
        page.generatePath(flatten, &pen, {});
        xamlStrokeOutline(page, pen, 1, flatten, page);
        page.scanConvert(kPage, scan);
    });
    report("100,000 curves stroked and filled", stroke * 1000, "ms", stroke / sorting, fixed);
}
