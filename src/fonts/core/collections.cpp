/*
 * Keeps the engine's collections in numbered slots and works out which fallback fonts a font may
 * borrow characters from. Installing first discards what was kept for the old fonts, then changes
 * the pointers. The list is built anew from a font's style word and the installed table, and the
 * character search asks its fonts in that order.
 */
#include "fonts/core/collections.h"

#include <bit>

#include "fonts/core/engine.h"

// A style word has the style in its bits 0..2 and the group in bits 8..12, the lowest that is set.
// Bit 14 puts group 1 before that; bits 13 and 15 are for fonts that borrow nothing.

namespace {

void addGroup(FzenFallback& list, const FzenFallbackTable& table, int group, unsigned style) {
    constexpr std::uint8_t none = 255;
    constexpr int starts[] = {0, 8, 12, 14};
    const int row = table.rowOfGroup[group];
    if (group >= table.groupCount || row < 0 || row >= 8)
        return;
    for (int level = 0; level < 4; ++level) {
        // A row goes from exact to general: 8 entries by the whole style, 4 without its lowest
        // bit, 2 by its highest, 1 for all. Style 5 reads entries 5, 10, 13 and 14.
        const std::uint8_t font = table.rows[row][starts[level] + ((style & 7) >> level)];
        if (font != none)
            list.fonts[list.count++] = font;
    }
}

}  // namespace

std::uint16_t fzenCollectionInstall(FzenContext& context, std::uint32_t slot,
                                    FzenCocCollection* collection) {
    if (slot >= fzenCollectionSlots)
        return fzenErrorSlot;
    if (const FzenCocCollection* old = context.collections.slots[slot]) {
        FzenFontRequest request{};
        request.fontData = fzenCollectionData(old);
        fzenFontForget(context, request);
    }
    context.collections.slots[slot] = collection;
    return fzenOk;
}

void fzenFallbackInstall(FzenContext& context, FzenCocCollection* fonts,
                         const FzenFallbackTable& table) {
    fzenCachePurge(context);
    context.collections.fallbackFonts = fonts;
    context.collections.fallbackTable = table;
}

void fzenCocFallbackList(FzenContext& context, const FzenFont& font) {
    FzenFallback& list = context.fallback;
    // Cleared before the returns below, or a font that borrows nothing would search the previous
    // font's list.
    list.count = 0;
    const unsigned style = font.fallbackStyle;
    if (!context.collections.fallbackFonts || (context.selected.flags & fzenFlagNoFallback) ||
        (style & 0x2000))
        return;
    const unsigned groups = style >> 8 & 31;
    const bool twoGroups = style & 0x4000;
    // A word such as 0x8000 ends here, while one below 256 goes on to group 0.
    if (style > 255 && !groups && !twoGroups)
        return;
    const FzenFallbackTable& table = context.collections.fallbackTable;
    if (twoGroups)
        addGroup(list, table, 1, style);
    // 0x4405 lists group 1 first, then group 3 + 2 = 5, both with style 5.
    addGroup(list, table, groups ? 3 + std::countr_zero(groups) : 0, style);
}
