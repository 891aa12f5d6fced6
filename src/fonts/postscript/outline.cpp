/*
 * Records a glyph as a stream of codes and points, then replays the stream to fit it to the
 * device. fzenPsBeginGlyph comes first, then moves, segments, closes and stems in the order of the
 * charstring, and fzenPsEndGlyph once at the end. Recording grows the arrays through add() and
 * widens the box in font units. Fitting needs that finished box for the hints, which is why no
 * point can be moved earlier; it then builds a new box in device units. Stems stay in the stream
 * between the segments, so each point meets the hints in force at its place.
 */
#include "fonts/postscript/outline.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "fonts/core/context.h"
#include "fonts/postscript/errors.h"
#include "fonts/postscript/points.h"

// Points and codes stand in two arrays; each code has its points. Moved to device units, a code
// never takes more room than before, so the outline is written over what has been read.

namespace {

// These share the code array with FzenSegment and must keep clear of its values. The replay turns
// each into segments or drops it, so none outlasts fzenPsEndGlyph.
enum Code : std::uint8_t {
    flexCode = 4,      // 7 points: the height and two curves; flexRoomCode follows
    flexRoomCode = 5,  // no point; becomes the second curve
    closeCode = 6,     // 1 point: the contour's first
    stemsCode = 7,     // the numbers of horizontal and vertical stems, then their edges
    hStemCode = 8,     // 1 point: the edges of one stem more
    vStemCode = 9,
    hStem3Code = 10,  // 3 points: the edges of three
    vStem3Code = 11,
};

constexpr std::uint32_t usualRoom = 1000;
// A point and a code share one block, so the room counts both alike.
constexpr std::uint32_t bytesEach = sizeof(FzenPoint) + 1;
// Keeps the block within 256 KiB.
constexpr std::uint32_t mostRoom = 256 * 1024 / bytesEach;

// Each minimum lies above its maximum, so the first point widened in sets all four sides.
constexpr FzenBox emptyBox = {
    std::numeric_limits<std::int32_t>::max(), std::numeric_limits<std::int32_t>::min(),
    std::numeric_limits<std::int32_t>::max(), std::numeric_limits<std::int32_t>::min()};

void widen(FzenBox& box, FzenPoint p) {
    box = {std::min(box.xMin, p.x), std::max(box.xMax, p.x), std::min(box.yMin, p.y),
           std::max(box.yMax, p.y)};
}

// The new block is there before the old one goes, so a failed allocation leaves the outline as it
// was. Points come first in the block, for their alignment, and freeing them frees the codes as
// well. The counts must fit the new room.
void resize(FzenContext& context, FzenPsOutline& outline, std::uint32_t room) {
    auto* points = static_cast<FzenPoint*>(fzenCacheAlloc(context, room * bytesEach));
    if (!points)
        throw FzenFailure{fzenPsErrorOutlineFull};
    auto* codes = reinterpret_cast<std::uint8_t*>(points + room);
    std::copy_n(outline.points, outline.pointCount, points);
    std::copy_n(outline.codes, outline.codeCount, codes);
    fzenBlockFree(context, outline.points);
    outline.points = points;
    outline.codes = codes;
    outline.room = room;
}

// Adds a code; its points are for the caller to fill.
FzenPoint* add(FzenContext& context, FzenPsOutline& outline, std::uint8_t code,
               std::uint32_t count) {
    // Either array can fill up first: curves take three points a code, while flexRoomCode takes a
    // code and no point. The room doubles until the request fits or mostRoom is reached. Growing
    // moves both arrays, so a pointer returned earlier is dead after the next add().
    if (outline.pointCount + count > outline.room || outline.codeCount == outline.room) {
        if (outline.room == mostRoom)
            throw FzenFailure{fzenPsErrorOutlineFull};
        resize(context, outline, std::min(2 * outline.room, mostRoom));
        return add(context, outline, code, count);
    }
    outline.codes[outline.codeCount++] = code;
    FzenPoint* const points = outline.points + outline.pointCount;
    outline.pointCount += count;
    return points;
}

// A segment of the open contour, after its move.
FzenPoint* addSegment(FzenContext& context, FzenPsOutline& outline, std::uint8_t code,
                      std::uint32_t count) {
    if (!outline.isOpen)
        throw FzenFailure{fzenPsErrorNoContour};
    // The move was held back until now. Only here does the contour count and its start enter the
    // box, so a move without segments leaves no trace.
    if (outline.isMoved) {
        outline.isMoved = false;
        *add(context, outline, fzenSegmentMove, 1) = outline.start;
        widen(outline.box, outline.start);
        ++outline.contours;
    }
    return add(context, outline, code, count);
}

// The second half of the glyph run.
struct Fitting {
    const FzenContext& context;
    FzenPsOutline& outline;
    FzenPsHints& hints;
    const FzenPsTransform& transform;

    // Copied when Fitting is made, because run() empties outline.box and refills it in device
    // units.
    const FzenBox fontBox = outline.box;
    // The reading position; outline.pointCount is the writing one and must not overtake it. Every
    // method therefore has to step over all points of its code, even those it does not use.
    const FzenPoint* from = outline.points;
    FzenPoint here{};   // in font units
    FzenPoint start{};  // in device units, as all that is written

    // The edges are prepared only when a point needs them, so a row of stem codes is taken in
    // whole before that.
    FzenPoint device(FzenPoint p) {
        if (!hints.prepared)
            fzenPsPrepareEdges(hints);
        return transform.point(transform, hints, p);
    }

    void write(FzenSegment code, std::uint32_t count) {
        outline.codes[outline.codeCount++] = code;
        for (std::uint32_t i = 0; i < count; ++i) {
            // Copied before anything is written, as the slot to write may be the one just read. It
            // also leaves `here` at the end of the segment, where flexDepth() expects the start of
            // a flex.
            here = *from++;
            const FzenPoint p = device(here);
            widen(outline.box, p);
            outline.points[outline.pointCount++] = p;
        }
    }

    void close() {
        here = *from++;
        // Compared in device units: stems may have changed since the contour began, so the same
        // font point can land elsewhere now. The line back to the start takes the place of the
        // close code and its point. There is a last point, as only contours with segments record a
        // close.
        const FzenPoint last = outline.points[outline.pointCount - 1];
        if (last.x == start.x && last.y == start.y)
            return;
        outline.codes[outline.codeCount++] = fzenSegmentLine;
        outline.points[outline.pointCount++] = start;
    }

    void setStems() {
        const FzenPoint counts = *from++;
        if (!transform.isHinted()) {
            // Without hints the edges still have to be stepped over, or they would be read as
            // points of the outline.
            from += counts.x + counts.y;
            return;
        }
        fzenPsResetHints(hints, fontBox);
        for (std::int32_t i = 0; i < counts.x; ++i, ++from)
            fzenPsHStem(hints, from->x, from->y);
        for (std::int32_t i = 0; i < counts.y; ++i, ++from)
            fzenPsVStem(hints, from->x, from->y);
    }

    void addStem(bool isVertical) {
        const FzenPoint edges = *from++;
        if (transform.isHinted())
            (isVertical ? fzenPsVStem : fzenPsHStem)(hints, edges.x, edges.y);
    }

    void addStem3(bool isVertical) {
        std::int32_t values[6];
        for (int i = 0; i < 6; i += 2, ++from) {
            values[i] = from->x;
            // The triple stems want a position and a width: edges 10 and 19 become 10 and 9.
            values[i + 1] = from->y - from->x;
        }
        if (transform.isHinted())
            (isVertical ? fzenPsVStem3 : fzenPsHStem3)(hints, values);
    }

    // How far the joint of a flex lies from its chord, device units.
    std::int64_t flexDepth(FzenPoint joint, FzenPoint end) {
        const FzenPoint s = device(here), j = device(joint), e = device(end);
        // Taken in 64 bits, since the difference of two 32-bit coordinates may not fit in 32.
        const std::int64_t width = std::abs(std::int64_t{e.x} - s.x);
        const std::int64_t height = std::abs(std::int64_t{e.y} - s.y);
        const std::int64_t x = j.x, y = j.y;
        if (width == 0)
            return std::abs(x - device({here.x, joint.y}).x);
        if (height == 0)
            return std::abs(y - device({joint.x, here.y}).y);
        if (width <= height)
            return std::abs(x - device({end.x, joint.y}).x);
        return std::abs(y - device({joint.x, end.y}).y);
    }

    void fzenPsFlex() {
        // By flex mode: device units for a hundred of the height's hundredths.
        static constexpr std::int64_t modes[] = {8, 16, 20, 100};
        // The option bits serve as an index, so the mask must leave 0 to 3 after the shift.
        const std::int64_t mode = modes[(context.options & fzenOptionFlexModes) >> 8];
        // A height of 50 gives 50 * 16 / 100 = 8 device units in the second mode, half a pixel at
        // 16 units a pixel. The first mode asks for 4, the last for 50.
        const std::int64_t threshold = from->x * mode / 100;
        ++from;
        // from[2] is the joint and from[5] the end. The depth is taken before any write, while
        // `here` is still the start of the flex.
        if (flexDepth(from[2], from[5]) >= threshold) {
            write(fzenSegmentCubic, 3);
            write(fzenSegmentCubic, 3);
        } else {
            // Skips to the sixth point, the end of the second curve, which alone becomes the line.
            from += 5;
            write(fzenSegmentLine, 1);
        }
    }

    void run() {
        // The count is kept aside because the same arrays are now written again from the front.
        const std::uint32_t count = outline.codeCount;
        outline.pointCount = outline.codeCount = 0;
        outline.box = emptyBox;
        // Clears the stems of the glyph before, for points that come ahead of any stems of their
        // own.
        fzenPsResetHints(hints, fontBox);
        for (std::uint32_t i = 0; i < count; ++i) {
            switch (outline.codes[i]) {
                case fzenSegmentMove:
                    write(fzenSegmentMove, 1);
                    start = outline.points[outline.pointCount - 1];
                    break;
                case fzenSegmentLine:
                    write(fzenSegmentLine, 1);
                    break;
                case fzenSegmentCubic:
                    write(fzenSegmentCubic, 3);
                    break;
                case flexCode:
                    fzenPsFlex();
                    // Steps over flexRoomCode, whose slot the second curve may already have taken.
                    ++i;
                    break;
                case closeCode:
                    close();
                    break;
                case stemsCode:
                    setStems();
                    break;
                case hStemCode:
                case vStemCode:
                    addStem(outline.codes[i] == vStemCode);
                    break;
                case hStem3Code:
                case vStem3Code:
                    addStem3(outline.codes[i] == vStem3Code);
                    break;
            }
        }
    }
};

}  // namespace

// The counts are cleared first, so resize() has nothing to copy and can shrink the block as well.
// A zeroed outline gets its first block here. isMoved needs no reset, as it is read only while
// isOpen holds, and fzenPsMoveTo sets both.
void fzenPsBeginGlyph(FzenContext& context, FzenPsOutline& outline) {
    outline.pointCount = outline.codeCount = outline.contours = 0;
    outline.isOpen = false;
    outline.box = emptyBox;
    // Few glyphs need more; what a large one took goes back.
    if (outline.room != usualRoom)
        resize(context, outline, usualRoom);
}

// Only remembers the point; a second move in a row replaces the first. It records no close, so a
// contour still open needs fzenPsCloseContour before this to get its closing line.
void fzenPsMoveTo(FzenPsOutline& outline, FzenPoint p) {
    outline.start = p;
    outline.isOpen = outline.isMoved = true;
}

void fzenPsLineTo(FzenContext& context, FzenPsOutline& outline, FzenPoint p) {
    *addSegment(context, outline, fzenSegmentLine, 1) = p;
    widen(outline.box, p);
}

void fzenPsCurveTo(FzenContext& context, FzenPsOutline& outline, const FzenPoint (&p)[3]) {
    std::copy(p, p + 3, addSegment(context, outline, fzenSegmentCubic, 3));
    for (const FzenPoint point : p)
        widen(outline.box, point);
}

void fzenPsFlexTo(FzenContext& context, FzenPsOutline& outline, const FzenPoint (&p)[6],
                  std::int32_t height) {
    FzenPoint* const points = addSegment(context, outline, flexCode, 7);
    // The height travels in the x of a point of its own and stays out of the box.
    points[0] = {height, 0};
    std::copy(p, p + 6, points + 1);
    for (const FzenPoint point : p)
        widen(outline.box, point);
    // Keeps a second code free, as the replay may write two curves. The points must be filled
    // before this, since add() may move the arrays.
    add(context, outline, flexRoomCode, 0);
}

void fzenPsCloseContour(FzenContext& context, FzenPsOutline& outline) {
    // The start is stored again in font units, so that the replay knows where the pen stands after
    // closing.
    if (outline.isOpen && !outline.isMoved)
        *add(context, outline, closeCode, 1) = outline.start;
    outline.isOpen = false;
}

void fzenPsSetStems(FzenContext& context, FzenPsOutline& outline, const FzenPsStem* stems,
                    std::int32_t count) {
    const auto vertical = static_cast<std::int32_t>(
        std::count_if(stems, stems + count, [](const FzenPsStem& s) { return s.isVertical; }));
    const std::int32_t horizontal = count - vertical;
    // One point more than there are stems, for the two counts. With no stems at all, counts of 0
    // and 0 are recorded, which ends the earlier hints.
    FzenPoint* points = add(context, outline, stemsCode, static_cast<std::uint32_t>(count) + 1);
    *points++ = {horizontal, vertical};
    // Two writing positions, picked by isVertical: stems V H V are stored as counts 1 and 2, then
    // H, V, V. Each direction keeps its order.
    FzenPoint* next[] = {points, points + horizontal};
    for (std::int32_t i = 0; i < count; ++i)
        *next[stems[i].isVertical]++ = {stems[i].low, stems[i].high};
}

void fzenPsAddStem(FzenContext& context, FzenPsOutline& outline, const FzenPsStem& stem) {
    *add(context, outline, stem.isVertical ? vStemCode : hStemCode, 1) = {stem.low, stem.high};
}

// The first stem decides the direction for all three.
void fzenPsAddStem3(FzenContext& context, FzenPsOutline& outline, const FzenPsStem (&stems)[3]) {
    FzenPoint* points = add(context, outline, stems[0].isVertical ? vStem3Code : hStem3Code, 3);
    for (const FzenPsStem& stem : stems)
        *points++ = {stem.low, stem.high};
}

void fzenPsEndGlyph(FzenContext& context, FzenPsOutline& outline, FzenPsHints& hints,
                    const FzenPsTransform& transform) {
    // Stems may have been recorded without any segment; they are dropped, and the box stays empty.
    if (outline.contours == 0) {
        outline.codeCount = outline.pointCount = 0;
        return;
    }
    hints.x.scale = transform.xScale;
    hints.x.snap = transform.xSnap;
    hints.y.scale = transform.yScale;
    hints.y.snap = transform.ySnap;
    hints.zones = transform.zones;
    // Set to zero so that the meter below is charged for this glyph's hints alone.
    hints.x.work = hints.y.work = 0;
    // Taken before the replay, which changes pointCount. The edges of stems count as points here.
    const std::uint64_t points = outline.pointCount * fzenCost::fittedPoint;
    Fitting{context, outline, hints, transform}.run();
    context.meter.add(points + hints.x.work + hints.y.work);
}

void fzenPsOutlineFree(FzenContext& context, FzenPsOutline& outline) {
    fzenBlockFree(context, outline.points);
    // A room of 0 makes the next fzenPsBeginGlyph allocate again.
    outline = {};
}
