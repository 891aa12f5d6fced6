#include "fonts/raster/contour_sense.h"

#include <algorithm>
#include <cstddef>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"

// Two levels of tables by glyph index, made as they are needed.

namespace {

constexpr std::uint32_t pageCount = 256;

std::uint16_t beginGlyph(FzenContext& context, void* pass) {
    auto& filter = *static_cast<FzenSenseFilter*>(pass);
    filter.contour = 0;
    return filter.next.beginGlyph(context, filter.next.pass);
}

std::uint16_t beginContour(FzenContext& context, void* pass, std::uint16_t flag) {
    auto& filter = *static_cast<FzenSenseFilter*>(pass);
    const bool turned = filter.sense->isTurned(filter.contour++);
    return filter.next.beginContour(context, filter.next.pass, turned ? flag != 1 : flag);
}

}  // namespace

const FzenSense* fzenSenseFind(const FzenFont& font, std::uint32_t glyph) {
    if (!font.sensePages || glyph >= pageCount * 256)
        return nullptr;
    const FzenSensePage* page = font.sensePages[glyph >> 8];
    return page ? page->glyphs[glyph & 255] : nullptr;
}

std::uint16_t fzenContourSenseStore(FzenContext& context, FzenFont& font, std::uint32_t glyph,
                                    const std::uint8_t* turned, std::uint32_t count) {
    if (glyph >= pageCount * 256)
        return fzenErrorNotFound;
    if (!font.sensePages) {
        font.sensePages = fzenRecords<FzenSensePage*>(context, pageCount, FzenBudget::font);
        if (!font.sensePages)
            return fzenErrorNoListMemory;
    }
    FzenSensePage*& page = font.sensePages[glyph >> 8];
    if (!page)
        page = fzenRecords<FzenSensePage>(context, 1, FzenBudget::font);
    if (!page)
        return fzenErrorNoListMemory;

    const std::uint64_t size = offsetof(FzenSense, turned) + std::uint64_t{count};
    auto* sense = static_cast<FzenSense*>(
        fzenCacheAlloc(context, size < sizeof(FzenSense) ? sizeof(FzenSense) : size));
    if (!sense)
        return fzenErrorNoListMemory;
    sense->count = count;
    std::copy_n(turned, count, sense->turned);
    fzenBlockFree(context, page->glyphs[glyph & 255]);
    page->glyphs[glyph & 255] = sense;
    return fzenOk;
}

void fzenSenseFree(FzenContext& context, FzenFont& font) {
    if (!font.sensePages)
        return;
    for (std::uint32_t i = 0; i < pageCount; ++i) {
        if (!font.sensePages[i])
            continue;
        for (FzenSense* sense : font.sensePages[i]->glyphs)
            fzenBlockFree(context, sense);
        fzenBlockFree(context, font.sensePages[i]);
    }
    fzenRelease(context, font.sensePages);
}

FzenOutlineSink fzenSenseSink(FzenSenseFilter& filter, const FzenSense& sense,
                              const FzenOutlineSink& next) {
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
