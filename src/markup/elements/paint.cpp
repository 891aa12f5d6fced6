/*
 * Turns the mask of a shape into painted pixels: xamlPaint cuts the mask by the current clip, lets
 * the brush fill what is left, and records it in the caller's coverage. The clip comes from the
 * walker's stack, where xamlClipScope puts an element's own geometry beforehand. An opacity mask
 * is itself a brush, drawn into a scratch bitmap first. The hint functions translate feature bits
 * for the imaging device.
 */
#include "markup/elements/paint.h"

#include <memory>
#include <span>

#include "device/imo.h"
#include "geometry/geometry.h"
#include "markup/draw_walker.h"
#include "tree/element.h"

void xamlBrush::drawAsMask(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                           pntBitmap& target) {
    const xamlContentScope content(walker);
    // The mask's hints start from zero and stay here, apart from those of the element being
    // painted.
    uint32_t hints = 0;
    draw(rect, walker, coverage, nullptr, 1.0f, target, hints);
}

namespace {

struct Hint {
    uint32_t features;
    uint32_t hint;
};

uint32_t hintsOf(uint32_t features, std::span<const Hint> table) {
    uint32_t hints = 0;
    // One shared bit is enough for a row, and several rows can match: text with an image yields
    // both type hints.
    for (const Hint& row : table)
        if (features & row.features)
            hints |= row.hint;
    return hints;
}

}  // namespace

uint32_t xamlTypeHints(uint32_t features) {
    static constexpr Hint kTypes[] = {
        {xamlFeatureText, IMO_HINT_TYPE_TEXT},
        {xamlFeatureSolidFill | xamlFeatureStroke | xamlFeatureLinearGradient |
             xamlFeatureRadialGradient,
         IMO_HINT_TYPE_GRAPHICS},
        {xamlFeatureImage, IMO_HINT_TYPE_IMAGE},
    };
    return hintsOf(features, kTypes);
}

uint32_t xamlInfoHints(uint32_t features) {
    static constexpr Hint kInfos[] = {
        {xamlFeatureBw, IMO_HINT_INFO_BW},
        {xamlFeatureGray, IMO_HINT_INFO_GRAY},
        {xamlFeatureColor, IMO_HINT_INFO_COLOR},
        {xamlFeatureAppContent, IMO_HINT_INFO_APPDATA},
    };
    return hintsOf(features, kInfos);
}

uint32_t xamlInfoHints(xamlElement& element) {
    return xamlInfoHints(element.featureBits()) |
           (element.has(xamlLargeObject) ? IMO_HINT_INFO_LARGEOBJ : 0);
}

xamlClipScope::xamlClipScope(const xamlElement& element, xamlStDraw& walker,
                             const pntBitmap& target, const cmnRectInt& wanted) {
    if (const xamlGeometry* clip = element.clip()) {
        rect_ = walker.clips.pushGeometry(*clip, walker, target.x, wanted);
        // Set only after the push has succeeded; without a clip it stays empty and the stack is
        // untouched.
        own_.emplace(walker.clips);
    } else {
        rect_ = cmnRectIntersectTo(wanted, walker.clips.rect());
    }
}

void xamlPaint(const xamlElement& element, xamlBrush& brush, pntBitmap& mask,
               const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage, pntBitmap& target,
               uint32_t hints) {
    if (const pntBitmap* clip = walker.clips.mask()) {
        cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(rect));
        mask.copyRect(*clip, rect, rect, pntRopAnd);
    }
    // Tested after the clip, which changes the caller's mask in place; an unmarked mask needs
    // neither brush nor coverage.
    if (!mask.isDirty())
        return;
    std::unique_ptr<xamlScratchBitmap> opacityMask;
    if (xamlBrush* maskBrush = element.opacityMask()) {
        opacityMask =
            std::make_unique<xamlScratchBitmap>(walker.colors.alphaFormat, mask.rect(), walker);
        maskBrush->drawAsMask(rect, walker, &mask, *opacityMask);
    }
    brush.draw(rect, walker, &mask, opacityMask.get(), element.opacity(), target, hints);
    if (coverage)
        xamlMergeCoverage(element, mask, rect, walker, *coverage);
}

void xamlMergeCoverage(const xamlElement& element, const pntBitmap& mask, const cmnRectInt& rect,
                       const xamlStDraw& walker, pntBitmap& coverage) {
    // In a group, what isn't anchored clears its pixels: coverage 1100 with mask 0110 becomes
    // 1000, otherwise 1110.
    const bool carve = walker.carving && !element.isAnchored();
    coverage.copyRect(mask, rect, rect, carve ? pntRopAndNot : pntRopOr);
}

cmnRectInt xamlAlignLeft(const cmnRectInt& rect, const pntBitmap& band) {
    // The and rounds down for negative offsets too. With the band at 10, a left edge of 77 becomes
    // 74, and 5 becomes -22. The difference is taken in 64 bits so that it can't overflow.
    const int64_t offset = int64_t{rect.x0} - band.x;
    return {static_cast<int32_t>(rect.x0 - (offset & 31)), rect.y0, rect.x1, rect.y1};
}
