/*
 * Turns an outline into a bitmap, or judges which way its contours run. fzenScanInstall picks the
 * sink that the outline is sent to. Without edge lists it toggles pixels in the bitmap, and
 * fzenParityFill makes spans of them; with edge lists it writes runs of crossings to the context's
 * buffers, which fzenEdgeListFill and fzenContourSenseScan read through walkRows. FzenScanState
 * carries the current point, the counts and the contour's direction from call to call, so the
 * whole outline has to pass before a fill starts.
 */
#include "fonts/raster/edges.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/raster/curves.h"
#include "fonts/raster/spans.h"

// Every line is walked scanline by scanline: one division finds the first crossing, one more the
// step from each crossing to the next, and remainders are carried along, so that each column is
// exact. By the even-odd rule a crossing toggles its pixel, and a running exclusive-or makes the
// spans. By the non-zero rule the crossings of each run are kept, and the rows are filled from the
// runs that meet them, sorted by column.

namespace {

// Larger coordinates than any box of a bitmap has; products of two of them fit 64 bits.
constexpr std::int32_t coordinateLimit = 1 << 22;

// With both ends inside, a difference is at most 2^23 and fits 32 bits, so walkEdge can subtract
// freely.
bool isOutside(std::int32_t x, std::int32_t y) {
    return x < -coordinateLimit || x > coordinateLimit || y < -coordinateLimit ||
           y > coordinateLimit;
}

FzenScanState& passOf(void* pass) {
    return *static_cast<FzenScanState*>(pass);
}

struct Quotient {
    std::int32_t floor;
    std::int32_t rest;  // never negative
};

// The divisor must be positive, as the height of an edge is.
Quotient divide(std::int64_t dividend, std::int32_t divisor) {
    Quotient result;
    if (dividend == static_cast<std::int32_t>(dividend)) {  // much the faster division
        const auto small = static_cast<std::int32_t>(dividend);
        result = {small / divisor, small % divisor};
    } else {
        result = {static_cast<std::int32_t>(dividend / divisor),
                  static_cast<std::int32_t>(dividend % divisor)};
    }
    // C++ rounds towards zero, but columns need the floor: -7 by 2 gives -3 with rest -1, which
    // becomes -4 with rest 1.
    if (result.rest < 0) {
        result.rest += divisor;
        --result.floor;
    }
    return result;
}

// The scanlines that an edge crosses, in its direction.
struct Rows {
    std::int32_t first;
    // Zero or less when the edge meets no row of the bitmap.
    std::int32_t count;
};

// An edge owns a scanline at its upper end but not at its lower end, so two rising edges that meet
// on a scanline cross it once. At shift 6, y from 0 to 64 crosses row 1, and from 64 to 200 rows 2
// and 3. Rows outside 1 to pass.rows are cut off.
Rows crossedRows(const FzenScanState& pass, std::int32_t from, std::int32_t to) {
    const bool rising = to > from;
    const std::int32_t bottom = (rising ? from : to) >> pass.shift;
    const std::int32_t top = (rising ? to : from) >> pass.shift;
    const std::int32_t low = std::max(bottom + 1, 1);
    const std::int32_t high = std::min(top, pass.rows);
    return {rising ? low : high, high - low + 1};
}

// Calls `cross` with the row and column of each crossing.
template <class Cross>
void walkEdge(const FzenScanState& pass, FzenPoint from, FzenPoint to, Rows rows, Cross cross) {
    // The caller must have ruled out empty rows and flat edges, since the height is a divisor.
    const std::int32_t step = to.y > from.y ? 1 : -1;
    const std::int32_t dx = to.x - from.x;
    const std::int32_t height = std::abs(to.y - from.y);
    const auto columnOf = [&pass](std::int32_t x) {
        // Crossings beside the bitmap move to its border instead of being dropped; a row would
        // otherwise lose one side of a span.
        return std::clamp(x >> pass.shift, 0, pass.lastColumn);
    };
    std::int32_t x = from.x + pass.half;
    if (dx == 0) {
        const std::int32_t column = columnOf(x);
        for (std::int32_t i = 0; i < rows.count; ++i)
            cross(rows.first + i * step, column);
        return;
    }
    // The distance in y from the start to the first scanline, for either direction.
    const std::int32_t reached = std::abs((rows.first << pass.shift) - from.y);
    Quotient at = divide(std::int64_t{dx} * reached, height);
    x += at.floor;
    cross(rows.first, columnOf(x));
    // An edge with one crossing is spared the second division.
    if (rows.count == 1)
        return;

    // Rests count in parts of the height. From 0 0 to 100 192 at shift 6 the first crossing and
    // the step are both 33 rest 64: x goes to 33, to 66 rest 128, and to 99 rest 192, which
    // carries to exactly 100.
    const Quotient each = divide(std::int64_t{dx} << pass.shift, height);
    for (std::int32_t i = 1; i < rows.count; ++i) {
        x += each.floor;
        at.rest += each.rest;
        // Both rests are below the height, so one carry is enough.
        if (at.rest >= height) {
            at.rest -= height;
            ++x;
        }
        cross(rows.first + i * step, columnOf(x));
    }
}

FzenEdgeRun* runsOf(FzenContext& context) {
    return reinterpret_cast<FzenEdgeRun*>(context.buffers.runs.data);
}

std::uint16_t* crossingsOf(FzenContext& context) {
    return reinterpret_cast<std::uint16_t*>(context.buffers.crossings.data);
}

// Opens an empty run at the next free crossing. `row` is that of its first crossing in walking
// order: the lowest of a rising run, the highest of a falling one.
bool fzenEdgeRunStart(FzenContext& context, FzenScanState& pass, std::int32_t row, bool rising) {
    const std::uint64_t size = (pass.runCount + std::uint64_t{1}) * sizeof(FzenEdgeRun);
    if (!fzenBufferRoom(context, context.buffers.runs, size))
        return false;
    // +1 means that ink lies to the right of the edge, going by the contour's flag.
    const std::int16_t winding = rising == pass.risingInk ? 1 : -1;
    runsOf(context)[pass.runCount++] = {pass.crossingCount, 0, row, winding, rising,
                                        pass.contours - 1,  0, 0};
    pass.runOpen = true;
    return true;
}

// Lines that go on in the same direction cross adjoining rows, so they extend the last run and
// only its first row need be kept. A change of direction or a new contour starts another.
std::uint16_t* roomInRun(FzenContext& context, FzenScanState& pass, Rows rows, bool rising) {
    if (!pass.runOpen || runsOf(context)[pass.runCount - 1].rising != rising) {
        if (!fzenEdgeRunStart(context, pass, rows.first, rising))
            return nullptr;
    }
    const std::uint64_t size = (pass.crossingCount + std::uint64_t(rows.count)) * 2;
    if (!fzenBufferRoom(context, context.buffers.crossings, size))
        return nullptr;
    std::uint16_t* room = crossingsOf(context) + pass.crossingCount;
    // The crossings are counted before they are written, so the caller has to fill in all
    // rows.count of them.
    pass.crossingCount += rows.count;
    runsOf(context)[pass.runCount - 1].count += rows.count;
    return room;
}

// Both choices are template parameters, so the loop over the crossings does not test them at run
// time.
template <bool edgeLists, bool dropout>
std::uint16_t lineTo(FzenContext& context, void* state, std::int32_t x, std::int32_t y) {
    FzenScanState& pass = passOf(state);
    ++pass.lines;
    if (isOutside(x, y))
        return fzenErrorTooLarge;
    const FzenPoint from = pass.point;
    const FzenPoint to{x, y};
    // The point moves on before the early returns below, because the next line starts here even if
    // this one crosses nothing.
    pass.point = to;
    if (y == from.y)
        return fzenOk;

    const bool rising = y > from.y;
    const bool ink = rising == pass.risingInk;
    // Both ends lie between the same two scanlines, so nothing is crossed; only the drop-out trail
    // wants to know.
    if (from.y >> pass.shift == y >> pass.shift) {
        if (dropout) {
            const std::int32_t middle = from.x + ((x - from.x) >> 1) + pass.half;
            // The next scanline in the line's direction is the one above for a rising line and the
            // one at or below for a falling line.
            pass.trail.between({(y >> pass.shift) + rising, middle >> pass.shift, rising, ink});
        }
        return fzenOk;
    }
    const Rows rows = crossedRows(pass, from.y, y);
    if (rows.count <= 0)
        return fzenOk;

    std::uint16_t* columns = nullptr;
    if (edgeLists) {
        columns = roomInRun(context, pass, rows, rising);
        if (!columns)
            return fzenErrorNoBitmapMemory;
    }
    walkEdge(pass, from, to, rows, [&](std::int32_t row, std::int32_t column) {
        // Row 1 is the bottom row but is stored last: with 10 rows, row 10 is at the start of the
        // bitmap. In the bitmap two crossings at one pixel cancel out; a list keeps both.
        if (edgeLists)
            *columns++ = static_cast<std::uint16_t>(column);
        else
            pass.bitmap[std::size_t(pass.rows - row) * pass.bytesPerRow + (column >> 3)] ^=
                0x80 >> (column & 7);
        if (dropout)
            pass.trail.crossing({row, column, rising, ink});
    });
    return fzenOk;
}

std::uint16_t fzenScanLineTo(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    return lineTo<false, false>(context, pass, x, y);
}

std::uint16_t fzenScanLineToDropout(FzenContext& context, void* pass, std::int32_t x,
                                    std::int32_t y) {
    return lineTo<false, true>(context, pass, x, y);
}

std::uint16_t fzenScanLineToList(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    return lineTo<true, false>(context, pass, x, y);
}

std::uint16_t fzenScanLineToListDropout(FzenContext& context, void* pass, std::int32_t x,
                                        std::int32_t y) {
    return lineTo<true, true>(context, pass, x, y);
}

using LineTo = decltype(FzenOutlineSink::lineTo);

template <LineTo line>
std::uint16_t fzenScanQuadTo(FzenContext& context, void* state, std::int32_t cx, std::int32_t cy,
                             std::int32_t x, std::int32_t y) {
    const FzenScanState& pass = passOf(state);
    // The start is handed over by value, since `line` changes pass.point with each point that it
    // gets.
    return fzenQuadSplit(pass.point, {cx, cy}, {x, y}, pass.shift,
                         [&](FzenPoint point) { return line(context, state, point.x, point.y); });
}

template <LineTo line>
std::uint16_t fzenScanCubicTo(FzenContext& context, void* state, std::int32_t c1x, std::int32_t c1y,
                              std::int32_t c2x, std::int32_t c2y, std::int32_t x, std::int32_t y) {
    const FzenScanState& pass = passOf(state);
    return fzenCubicSplit(pass.point, {c1x, c1y}, {c2x, c2y}, {x, y}, pass.shift,
                          [&](FzenPoint point) { return line(context, state, point.x, point.y); });
}

std::uint16_t fzenScanBeginContour(FzenContext&, void* state, std::uint16_t flag) {
    FzenScanState& pass = passOf(state);
    // Flag 1 puts ink to the right of falling edges, any other flag to the right of rising ones. A
    // mirrored outline swaps the two.
    pass.risingInk = (flag != 1) != pass.mirrored;
    // A run must not reach across contours: fzenContourSenseScan gives each run's votes to a
    // single contour.
    pass.runOpen = false;
    // Contours without any crossing are counted too, so that a run's contour number stays its
    // place in the outline.
    ++pass.contours;
    pass.trail.beginContour();
    return fzenOk;
}

std::uint16_t fzenScanMoveTo(FzenContext&, void* state, std::int32_t x, std::int32_t y) {
    if (isOutside(x, y))
        return fzenErrorTooLarge;
    passOf(state).point = {x, y};
    return fzenOk;
}

// Draws no closing line. The outline has to return to its start by itself, or rows are left with
// an odd crossing.
std::uint16_t fzenScanEndContour(FzenContext&, void* state) {
    FzenScanState& pass = passOf(state);
    if (pass.dropout)
        pass.trail.endContour();
    return fzenOk;
}

template <LineTo line>
FzenOutlineSink sinkWith(FzenScanState& pass) {
    return {fzenIgnore,     fzenIgnore, fzenScanBeginContour, fzenScanEndContour,
            fzenScanMoveTo, line,       fzenScanQuadTo<line>, fzenScanCubicTo<line>,
            &pass};
}

// A run that meets the current row.
struct ActiveRun {
    const std::uint16_t* crossing;
    std::int32_t step;  // to the crossing on the next higher row
    // Counts the current crossing as well, so 1 means that this is the last row.
    std::uint32_t left;
    std::int32_t column;
    std::int32_t winding;
    // Index in the run buffer, through which fzenContourSenseScan adds its votes to the run.
    std::uint32_t run;
};

struct PendingRun {
    std::int32_t lowestRow;
    std::uint32_t run;
};

// From row to row the order hardly changes. Rows with very many runs are not left to that. How many
// places the runs moved by.
std::uint32_t sortByColumn(ActiveRun* active, std::uint32_t count) {
    // The sort does not report its moves, so a flat 8 for each run stands for them in the work
    // count.
    if (count > 256) {
        std::sort(active, active + count,
                  [](const ActiveRun& a, const ActiveRun& b) { return a.column < b.column; });
        return 8 * count;
    }
    std::uint32_t moves = 0;
    for (std::uint32_t i = 1; i < count; ++i) {
        if (active[i - 1].column <= active[i].column)
            continue;
        const ActiveRun moved = active[i];
        std::uint32_t to = i;
        // Runs at equal columns are not swapped. Columns 3, 7, 5 become 3, 5, 7 with one move.
        for (; to > 0 && active[to - 1].column > moved.column; --to)
            active[to] = active[to - 1];
        active[to] = moved;
        moves += i - to;
    }
    return moves;
}

// Calls `fill` for each row that runs meet, from the bottom up, with those runs from left to right.
template <class Fill>
std::uint16_t walkRows(FzenContext& context, const FzenScanState& pass, Fill fill) {
    const std::uint32_t count = pass.runCount;
    // One buffer holds both arrays, the active runs first. All runs may meet the same row, so each
    // array has room for all of them.
    if (!fzenBufferRoom(context, context.buffers.active,
                        std::uint64_t{count} * (sizeof(ActiveRun) + sizeof(PendingRun))))
        return fzenErrorNoBitmapMemory;
    auto* const active = reinterpret_cast<ActiveRun*>(context.buffers.active.data);
    auto* const pending = reinterpret_cast<PendingRun*>(active + count);
    const FzenEdgeRun* const runs = runsOf(context);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto length = static_cast<std::int32_t>(runs[i].count);
        // A falling run starts at its highest row: from row 9 with 4 crossings it reaches down to
        // 9 - 4 + 1 = 6.
        pending[i] = {runs[i].rising ? runs[i].row : runs[i].row - length + 1, i};
    }
    std::sort(pending, pending + count,
              [](const PendingRun& a, const PendingRun& b) { return a.lowestRow < b.lowestRow; });

    std::uint32_t next = 0;
    std::uint32_t activeCount = 0;
    std::uint64_t moves = 0;
    for (std::int32_t row = 1; row <= pass.rows; ++row) {
        // With no run active, the rows up to the next run are skipped, and after the last run the
        // walk ends.
        if (activeCount == 0) {
            if (next == count)
                break;
            row = pending[next].lowestRow;
        }
        for (; next < count && pending[next].lowestRow == row; ++next) {
            const FzenEdgeRun& run = runs[pending[next].run];
            const std::uint16_t* first = crossingsOf(context) + run.firstCrossing;
            // A falling run is stored from the top down, so the walk upwards starts at its last
            // crossing and steps back. There is at least one, as lineTo asks for room only when
            // rows are crossed.
            const std::uint16_t* lowest = run.rising ? first : first + run.count - 1;
            active[activeCount++] = {lowest,  run.rising ? 1 : -1, run.count,
                                     *lowest, run.winding,         pending[next].run};
        }
        moves += sortByColumn(active, activeCount);
        if (const std::uint16_t error = fill(row, active, activeCount))
            return error;

        std::uint32_t kept = 0;
        for (std::uint32_t i = 0; i < activeCount; ++i) {
            // Tested before the step, so the pointer does not leave the crossings of its run.
            // Packing in place works because `kept` does not pass `i`.
            if (active[i].left == 1)
                continue;
            ActiveRun& run = active[kept++] = active[i];
            --run.left;
            run.crossing += run.step;
            run.column = *run.crossing;
        }
        activeCount = kept;
    }
    // The work is added once at the end; a walk that stops with an error adds none.
    context.meter.add(moves * fzenCost::sortMove);
    return fzenOk;
}

// The leftmost pixel becomes the highest bit. With fewer than 8 bytes the low bits stay 0, so 3
// bytes fill the top 24. The swap expects a little-endian machine.
std::uint64_t loadBig(const std::uint8_t* bytes, std::size_t count) {
    std::uint64_t word = 0;
    std::memcpy(&word, bytes, count);
    return __builtin_bswap64(word);
}

void storeBig(std::uint8_t* bytes, std::uint64_t word, std::size_t count) {
    word = __builtin_bswap64(word);
    std::memcpy(bytes, &word, count);
}

}  // namespace

// The fill must suit the choice made here: fzenParityFill without edge lists, the functions that
// walk runs with them.
FzenOutlineSink fzenScanInstall(FzenScanState& pass, bool edgeLists) {
    if (edgeLists)
        return pass.dropout ? sinkWith<fzenScanLineToListDropout>(pass)
                            : sinkWith<fzenScanLineToList>(pass);
    return pass.dropout ? sinkWith<fzenScanLineToDropout>(pass) : sinkWith<fzenScanLineTo>(pass);
}

void fzenParityFill(FzenScanState& pass) {
    std::uint8_t* row = pass.bitmap;
    for (std::int32_t r = 0; r < pass.rows; ++r, row += pass.bytesPerRow) {
        // Toggles at pixels 3 and 6 make the byte 0x12 into 0x1C: pixels 3, 4 and 5 are inked, and
        // the right crossing stays outside its span.
        std::uint64_t inside = 0;  // all ones while the row goes on with ink
        for (std::uint32_t at = 0; at < pass.bytesPerRow; at += 8) {
            const std::size_t count = std::min<std::size_t>(8, pass.bytesPerRow - at);
            std::uint64_t word = loadBig(row + at, count);
            // Each bit becomes the exclusive-or of itself and all bits to its left.
            for (int distance = 1; distance < 64; distance *= 2)
                word ^= word >> distance;
            // What the words to the left left open turns over this whole word.
            word ^= inside;
            // The lowest bit is the rightmost pixel. If it has ink, the subtraction gives 64 ones
            // for the next word.
            inside = 0 - (word & 1);
            storeBig(row + at, word, count);
        }
    }
}

std::uint16_t fzenEdgeListFill(FzenContext& context, FzenScanState& pass) {
    return walkRows(context, pass,
                    [&pass](std::int32_t row, const ActiveRun* runs, std::uint32_t count) {
                        std::uint8_t* const pixels =
                            pass.bitmap + std::size_t(pass.rows - row) * pass.bytesPerRow;
                        // Columns 2, 5, 8 and 12 with windings +1, +1, -1, -1 give one span from 2
                        // to 12, where the even-odd rule would leave 5 to 8 empty.
                        std::int32_t winding = 0;
                        std::int32_t from = 0;
                        for (std::uint32_t i = 0; i < count; ++i) {
                            if (winding == 0)
                                from = runs[i].column;
                            winding += runs[i].winding;
                            // A span that begins and ends at one column holds no pixel here; such
                            // thin parts are left to the drop-out trail.
                            if (winding == 0 && runs[i].column > from)
                                fzenInkSpan(pixels, from, runs[i].column);
                        }
                        // A winding left over at the end of a row means that some contour did not
                        // close.
                        return winding == 0 ? fzenOk : fzenErrorOddEdges;
                    });
}

// Lets each run vote on its contour where it bounds the filled area, and sets a contour's byte to
// 1 when the votes against its flag win. Contours without a run keep the byte that `turned` held
// before, so the caller must set those. The pointer to the runs stays good, because walkRows makes
// room only in another buffer.
std::uint16_t fzenContourSenseScan(FzenContext& context, FzenScanState& pass,
                                   std::uint8_t* turned) {
    FzenEdgeRun* const runs = runsOf(context);
    const auto count = [runs](std::int32_t, const ActiveRun* active, std::uint32_t activeCount) {
        std::int32_t winding = 0;
        for (std::uint32_t i = 0; i < activeCount;) {
            // Runs at one column open or close a span together.
            const std::uint32_t first = i;
            const bool inside = winding != 0;
            for (; i < activeCount && active[i].column == active[first].column; ++i)
                winding += active[i].winding;
            // The group has not changed inside to outside or back, so it is no border of the ink
            // and does not vote.
            if (inside == (winding != 0))
                continue;
            for (std::uint32_t k = first; k < i; ++k) {
                FzenEdgeRun& run = runs[active[k].run];
                // A span should open with +1 and close with -1. An outer contour that runs
                // backwards opens with -1 and closes with +1, so over 10 rows it collects 20 votes
                // against its flag.
                ++((run.winding > 0) != inside ? run.agreeing : run.disagreeing);
            }
        }
        return std::uint16_t{fzenOk};
    };
    if (const std::uint16_t error = walkRows(context, pass, count))
        return error;

    // Runs of one contour follow each other.
    std::int64_t balance = 0;
    for (std::uint32_t i = 0; i < pass.runCount; ++i) {
        balance += std::int64_t{runs[i].disagreeing} - runs[i].agreeing;
        // The votes add up until the last run of the contour.
        if (i + 1 < pass.runCount && runs[i + 1].contour == runs[i].contour)
            continue;
        // A tie leaves the contour as it is.
        turned[runs[i].contour] = balance > 0;
        balance = 0;
    }
    return fzenOk;
}
