/*
 * Remembers which contours of a glyph run the wrong way, and corrects their flags as the outline
 * passes. fzenContourSenseStore puts a record into the font's table, fzenSenseFind reads it back,
 * and fzenSenseSink sets a filter before another sink that consults the record contour by contour.
 * fzenAreaSink stands apart: it adds up area, which is read from the pass once the outline has
 * ended.
 */
#include "fonts/raster/contour_sense.h"

#include <algorithm>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"

// One table with a place for each glyph by the low bits of its index. A glyph takes the place of
// the one before, so that a font with very many glyphs does not fill the budget.

namespace {

// Glyphs 5 and 1029 share place 5. Finding, storing and freeing must agree on this number.
constexpr std::uint32_t places = 1024;

std::uint16_t beginGlyph(FzenContext& context, void* pass) {
    auto& filter = *static_cast<FzenSenseFilter*>(pass);
    // Records index contours from 0 within their glyph.
    filter.contour = 0;
    return filter.next.beginGlyph(context, filter.next.pass);
}

std::uint16_t beginContour(FzenContext& context, void* pass, std::uint16_t flag) {
    auto& filter = *static_cast<FzenSenseFilter*>(pass);
    // The index moves on for unturned contours too. A turned one swaps flag 1 for 0 and any other
    // flag for 1.
    const bool turned = filter.sense->isTurned(filter.contour++);
    return filter.next.beginContour(context, filter.next.pass, turned ? flag != 1 : flag);
}

std::uint16_t beginArea(FzenContext&, void* pass, std::uint16_t flag) {
    static_cast<FzenAreaPass*>(pass)->sign = flag == 1 ? 1 : -1;
    return fzenOk;
}

std::uint16_t moveArea(FzenContext&, void* pass, std::int32_t x, std::int32_t y) {
    static_cast<FzenAreaPass*>(pass)->last = {x, y};
    return fzenOk;
}

// Control points count as corners: only the sign matters.
template <class... Coordinates>
std::uint16_t addArea(FzenContext&, void* pass, Coordinates... coordinates) {
    auto& area = *static_cast<FzenAreaPass*>(pass);
    const std::int32_t values[] = {coordinates...};
    for (std::size_t i = 0; i < sizeof...(coordinates); i += 2) {
        const FzenPoint next{values[i], values[i + 1]};
        // These cross products add up to twice the area: a counterclockwise 10 by 10 square from
        // the origin gives 0 + 100 + 100 + 0 = 200. Doubles keep products of 32-bit coordinates
        // from overflowing.
        area.area += area.sign * (static_cast<double>(area.last.x) * next.y -
                                  static_cast<double>(area.last.y) * next.x);
        area.last = next;
    }
    return fzenOk;
}

}  // namespace

const FzenSense* fzenSenseFind(const FzenFont& font, std::uint32_t glyph) {
    const FzenSense* sense = font.senses ? font.senses[glyph % places] : nullptr;
    // The place may hold another glyph with the same low bits, which counts as nothing known.
    return sense && sense->glyph == glyph ? sense : nullptr;
}

std::uint16_t fzenContourSenseStore(FzenContext& context, FzenFont& font, std::uint32_t glyph,
                                    const std::uint8_t* turned, std::uint32_t count) {
    if (!font.senses)
        font.senses = fzenRecords<FzenSense*>(context, places, FzenBudget::font);
    if (!font.senses)
        return fzenErrorNoListMemory;
    FzenSense*& place = font.senses[glyph % places];
    // A pointer that fzenSenseFind gave for this place ends here. If the allocation below fails,
    // the place is left null and the glyph is unknown again.
    fzenRelease(context, place);
    place = static_cast<FzenSense*>(fzenCacheAlloc(context, sizeof(FzenSense) + count));
    if (!place)
        return fzenErrorNoListMemory;
    place->glyph = glyph;
    place->count = count;
    std::copy_n(turned, count, place->turned);
    return fzenOk;
}

void fzenSenseFree(FzenContext& context, FzenFont& font) {
    if (!font.senses)
        return;
    // The records go first, because the table holds the only pointers to them here.
    for (std::uint32_t i = 0; i < places; ++i)
        fzenBlockFree(context, font.senses[i]);
    fzenRelease(context, font.senses);
}

FzenOutlineSink fzenSenseSink(FzenSenseFilter& filter, const FzenSense& sense,
                              const FzenOutlineSink& next) {
    // The next sink is copied, but the record is only pointed to and must stay in place while the
    // outline passes.
    filter = {&sense, next, 0};
    return {beginGlyph,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::endGlyph>,
            beginContour,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::endContour>,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::moveTo>,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::lineTo>,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::quadTo>,
            fzenForward<FzenSenseFilter, &FzenOutlineSink::cubicTo>,
            &filter};
}

FzenOutlineSink fzenAreaSink(FzenAreaPass& pass) {
    // The sign is 0 until a contour begins, so points before that would add nothing.
    pass = {};
    return {fzenIgnore, fzenIgnore, beginArea, fzenIgnore, moveArea,
            addArea,    addArea,    addArea,   &pass};
}
