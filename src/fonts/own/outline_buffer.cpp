#include "fonts/own/outline_buffer.h"

#include <algorithm>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/failure.h"
#include "fonts/core/fixed.h"

// One entry a point, each with the kind of the segment that it belongs to. An entry behind the last
// point marks the end.

namespace {

struct Entry {
    FzenPoint point;
    FzenSegment segment;
    bool flag;
    bool isEnd;
};

Entry* entriesOf(FzenContext& context) {
    return reinterpret_cast<Entry*>(context.buffers.outline.data);
}

// Sends the segment that begins at `entry`, and steps over it.
std::uint16_t sendSegment(FzenContext& context, const FzenOutlineSink& sink, const Entry*& entry,
                          FzenPoint offset) {
    const FzenSegment segment = entry->segment;
    FzenPoint p[3];
    for (int i = 0; i < std::max<int>(segment, 1); ++i, ++entry)
        p[i] = {fzenWrapAdd(entry->point.x, offset.x), fzenWrapAdd(entry->point.y, offset.y)};
    switch (segment) {
        case fzenSegmentMove:
            return sink.moveTo(context, sink.pass, p[0].x, p[0].y);
        case fzenSegmentLine:
            return sink.lineTo(context, sink.pass, p[0].x, p[0].y);
        case fzenSegmentQuad:
            return sink.quadTo(context, sink.pass, p[0].x, p[0].y, p[1].x, p[1].y);
        default:
            return sink.cubicTo(context, sink.pass, p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y);
    }
}

std::uint16_t sendContour(FzenContext& context, const FzenOutlineSink& sink, const Entry*& entry,
                          FzenPoint offset) {
    std::uint16_t error = sink.beginContour(context, sink.pass, entry->flag);
    while (!error) {
        error = sendSegment(context, sink, entry, offset);
        if (!error && entry->segment == fzenSegmentMove)
            return sink.endContour(context, sink.pass);
    }
    return error;
}

}  // namespace

FzenOwnOutline::FzenOwnOutline(FzenContext& context, FzenGlyph& glyph)
    : context_(context), glyph_(glyph) {
    glyph.contours = 0;
    glyph.box = {};
}

void FzenOwnOutline::add(FzenPoint point, FzenSegment segment, bool flag) {
    if (!fzenBufferRoom(context_, context_.buffers.outline, (count_ + 2ull) * sizeof(Entry)))
        throw FzenFailure{fzenErrorNoOutlineMemory};
    FzenBox& box = glyph_.box;
    if (count_ == 0)
        box = {point.x, point.x, point.y, point.y};
    box = {std::min(box.xMin, point.x), std::max(box.xMax, point.x), std::min(box.yMin, point.y),
           std::max(box.yMax, point.y)};
    Entry* const entry = entriesOf(context_) + count_++;
    entry[0] = {point, segment, flag, false};
    entry[1] = {{}, fzenSegmentMove, false, true};
}

void FzenOwnOutline::moveTo(FzenPoint point, bool flag) {
    ++glyph_.contours;
    add(point, fzenSegmentMove, flag);
}

void FzenOwnOutline::lineTo(FzenPoint point) {
    add(point, fzenSegmentLine);
}

void FzenOwnOutline::quadTo(FzenPoint control, FzenPoint end) {
    add(control, fzenSegmentQuad);
    add(end, fzenSegmentQuad);
}

void FzenOwnOutline::cubicTo(FzenPoint first, FzenPoint second, FzenPoint end) {
    for (const FzenPoint point : {first, second, end})
        add(point, fzenSegmentCubic);
}

std::uint16_t fzenOwnGlyphOutline(FzenContext& context, FzenFont&, const FzenOutlineSink& sink,
                                  std::int32_t xOffset, std::int32_t yOffset) {
    std::uint16_t error = sink.beginGlyph(context, sink.pass);
    for (const Entry* entry = entriesOf(context);
         !error && context.glyph.contours && !entry->isEnd;)
        error = sendContour(context, sink, entry, {xOffset, yOffset});
    return error ? error : sink.endGlyph(context, sink.pass);
}
