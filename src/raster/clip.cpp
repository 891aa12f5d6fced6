#include "raster/clip.h"

#include "foundation/meter.h"
#include "geometry/geometry.h"
#include "geometry/scan_context.h"

namespace {

// The rectangle with its left edge moved down to a multiple of 32 pixels from the origin, where
// the words of a band's masks begin.
cmnRectInt alignLeft(cmnRectInt rect, int32_t origin) {
    const int64_t phase = (int64_t{rect.x0} - origin) & 31;
    rect.x0 = cmnSaturate<int32_t>(rect.x0 - phase);
    return rect;
}

}  // namespace

pntClip pntClip::Stack::inherit(const cmnRectInt& rect) const {
    pntClip entry;
    entry.rect = rect;
    if (!entries_.empty()) {
        cmnRectIntersect(&entry.rect, entries_.back().rect);
        entry.mask = entries_.back().mask;
    }
    return entry;
}

void pntClip::Stack::push(const cmnRectInt& rect) {
    entries_.push_back(inherit(rect));
}

void pntClip::Stack::pushRect(const cmnRectInt& rect) {
    if (!entries_.empty() && !cmnRectIsEmpty(rect) && cmnRectHolds(entries_.back().rect, rect))
        ++entries_.back().nesting;
    else
        push(rect);
}

// Copies a part of a mask and combines it with the enclosing one.
void pntClip::Stack::pushMask(const pntBitmap& source, const cmnRectInt& sourceRect,
                              const cmnRectInt& maskRect, pntClip entry) {
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(maskRect));
    entry.own = std::make_unique<pntBitmapFeral>(*maskFormat_, maskRect);
    entry.own->alloc();
    entry.own->copyRect(source, sourceRect, sourceRect, pntRopCopy);
    if (entry.mask)
        entry.own->copyRect(*entry.mask, entry.rect, entry.rect, pntRopAnd);
    entry.mask = entry.own.get();
    entries_.push_back(std::move(entry));
}

cmnRectInt pntClip::Stack::pushGeometry(const xamlGeometry& geometry, ScanContext& context,
                                        int32_t bandX, const cmnRectInt& rect) {
    const cmnRectInt wanted = cmnRectIntersectTo(rect, cmnRectRoundOut(geometry.deviceBounds()));
    if (geometry.classify() == xamlFillClass::Rect) {
        pushRect(wanted);
        return cmnRectIntersectTo(wanted, entries_.back().rect);
    }
    pntClip entry = inherit(wanted);
    if (!cmnRectIsEmpty(entry.rect)) {
        const cmnRectInt aligned = alignLeft(entry.rect, bandX);
        const auto runs = geometry.coverageMask(aligned, context, entry.rect.x0 - aligned.x0);
        entry.rect = runs ? runs->contentBounds(entry.rect) : cmnRectIntEmpty;
        if (!cmnRectIsEmpty(entry.rect)) {
            pushMask(*runs, entry.rect, alignLeft(entry.rect, bandX), std::move(entry));
            return cmnRectIntersectTo(wanted, entries_.back().rect);
        }
    }
    entry.rect = cmnRectIntEmpty;
    entry.mask = nullptr;
    entries_.push_back(std::move(entry));
    return cmnRectIntEmpty;
}

void pntClip::Stack::pushBitmap(const pntBitmap& mask) {
    bool opaque = true;
    for (uint32_t i = 0; i < mask.planeCount(); ++i)
        opaque = opaque && mask.planes[i].isBlack();
    if (opaque)
        return pushRect(mask.rect());
    pntClip entry = inherit(mask.rect());
    if (cmnRectIsEmpty(entry.rect)) {
        entry.mask = nullptr;
        entries_.push_back(std::move(entry));
        return;
    }
    const cmnRectInt rect = entry.rect;
    pushMask(mask, rect, rect, std::move(entry));
}

void pntClip::Stack::pop() noexcept {
    if (entries_.back().nesting)
        --entries_.back().nesting;
    else
        entries_.pop_back();
}
