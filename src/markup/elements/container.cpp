#include "markup/elements/container.h"

#include <algorithm>

#include "markup/draw_walker.h"

namespace {

void finish(xamlElement& element, xamlStDraw& walker) {
    if (walker.group) {
        for (xamlIterator at(element); at.current(); at.next())
            if (at.current()->isAnchored())
                walker.group->removeMember(*at.current());
    }
    element.unlink();
}

// Whether it is painted by way of bitmaps, as large as the box around what it covers.
bool needsBitmaps(xamlElement& element) {
    const auto isPicture = [](const xamlUse<xamlBrush>& brush) {
        return brush && brush->kind() != xamlKindSolidColorBrush;
    };
    const std::span<xamlUse<xamlBrush>> brushes = element.brushes();
    return element.kind() == xamlKindAnchor || element.opacity() != 1.0f ||
           std::any_of(brushes.begin(), brushes.end(), isPicture);
}

// In slices, unless its bitmaps are small anyway: bands of few bits a pixel have far more pixels
// than those of a colour printer. What lies in the element may go with the last slice that it
// reaches into, as with the last band.
void draw(xamlElement& element, const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
          pntBitmap& target) {
    constexpr int32_t kPixels = 1 << 19;  // of a slice, 2 MB
    constexpr int32_t kRows = 24;         // whole rows also of planes of lower resolution
    // The box around a line at a slant is almost empty, so slices pay long before it has as many
    // pixels as one of them.
    const bool sliced = cmnRectArea(rect) > kPixels / 8 && needsBitmaps(element);
    // Never high, since the box around a line at a slant is small in a low slice.
    const int32_t rows = std::clamp(kPixels / (rect.x1 - rect.x0) / kRows, 1, 5) * kRows;
    const cmnRect remaining = walker.remaining;
    for (int32_t top = rect.y0, bottom; top < rect.y1; top = bottom) {
        const int32_t next = top - (top - target.y) % kRows + rows;
        bottom = sliced ? std::min(next, rect.y1) : rect.y1;
        if (bottom < rect.y1)
            walker.remaining.y0 = static_cast<float>(bottom);
        cmnMeter::charge(cmnCost::element);
        element.draw({rect.x0, top, rect.x1, bottom}, walker, coverage, target);
        walker.remaining = remaining;
    }
}

}  // namespace

void xamlDrawChildren(xamlParent& parent, const cmnRectInt& rect, xamlStDraw& walker,
                      pntBitmap* coverage, pntBitmap& target) {
    for (xamlElement *child = parent.firstChild(), *next; child; child = next) {
        next = child->nextSibling();
        const cmnRectInt part = cmnRectIntersectTo(cmnRectRoundOut(child->deviceBounds()), rect);
        if (cmnRectIsEmpty(part))
            cmnMeter::charge(cmnCost::skip);
        else
            draw(*child, part, walker, coverage, target);
        if (walker.contentDepth == 0 && !cmnRectMeets(child->deviceBounds(), walker.remaining))
            finish(*child, walker);
    }
}

xamlUse<xamlResourceDictionary> xamlCloneDictionary(const xamlUse<xamlResourceDictionary>& from,
                                                    xamlStClone& walker) {
    if (!from || from->isShared())
        return from.again();
    return xamlClone(*from, walker);
}

void xamlCollectDictionary(const xamlUse<xamlResourceDictionary>& dictionary,
                           std::vector<opcPart*>& parts) {
    if (dictionary && dictionary->isShared() && dictionary->part()->addUse() < 2)
        parts.push_back(dictionary->part());
}
