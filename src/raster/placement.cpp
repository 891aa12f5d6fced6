#include "raster/placement.h"

#include <algorithm>
#include <cmath>

#include "bitmap/output.h"
#include "foundation/numbers.h"

// The page lies upright in its own orientation, the sheet in the one in which it runs through the
// printer. When the two differ, the page is turned by a quarter; half turns and the mirror follow.

static constexpr float kInch = 0.010416667f;  // of 1/96

// The shortest move, in whole pixels, that brings one span inside another, or around it. Less than
// a pixel comes from rounding.
static float moveInto(float begin, float end, int32_t targetBegin, int32_t targetEnd) {
    const float a = static_cast<float>(targetBegin) - begin,
                b = static_cast<float>(targetEnd) - end;
    const float move = std::clamp(0.0f, std::min(a, b), std::max(a, b));
    return std::fabs(move) > 1 ? std::round(move) : 0;
}

cmnMatrix pntPageMatrixBuild(const pntMedia& media, const pntPagePlacement& page) {
    const bool upright = page.orientation % 2 == 0;
    // In 1/1000 inch, so that sizes that are as good as equal count as equal.
    const auto thousandths = [](float size) { return cmnTruncToInt(size * 1000.0f * kInch); };
    const int32_t width = thousandths(upright ? page.mediaSize.x : page.mediaSize.y);
    const int32_t height = thousandths(upright ? page.mediaSize.y : page.mediaSize.x);
    const bool wide = width > height || (width == height && !upright);

    const auto xRes = static_cast<float>(media.xRes);
    const auto yRes = static_cast<float>(media.yRes);
    cmnMatrix matrix;
    if (wide == media.landscape) {
        matrix.scale(xRes * kInch, yRes * kInch);
    } else {
        matrix.scale(yRes * kInch, xRes * kInch);
        matrix.rotate(270);
        matrix.translate(0, static_cast<float>(media.height));
    }

    bool turned = media.rotate180 != page.rotate180;
    turned ^= page.orientation >= 2;
    if (page.backSide) {
        turned ^= media.backSideFlip;
        turned ^= media.duplex == (media.landscape ? IMO_DUPLEX_LONG : IMO_DUPLEX_SHORT);
    }
    if (turned) {
        const cmnRectInt& area = media.printable;
        matrix.rotate(180);
        matrix.translate(static_cast<float>(media.rotateArea ? area.x0 + area.x1 : media.width),
                         static_cast<float>(media.rotateArea ? area.y0 + area.y1 : media.height));
    }
    if (media.mirrored) {
        matrix.scale(-1, 1);
        matrix.translate(static_cast<float>(media.width), 0);
    }
    if (page.fittedTo) {
        cmnRect lies = *page.fittedTo;
        matrix.transformRect(&lies);
        const cmnRectInt& area = media.printable;
        matrix.translate(moveInto(lies.x0, lies.x1, area.x0, area.x1),
                         moveInto(lies.y0, lies.y1, area.y0, area.y1));
    }
    return matrix;
}
