#include "fonts/raster/dropout.h"

#include <algorithm>

#include "fonts/raster/spans.h"

// The joining pixels of two neighbouring scanlines stand on the upper one. An edge with ink to its
// right adds the pixels from itself to the edge's place on the other scanline when the edge leans
// away from the ink; an edge with ink to its left likewise.
//
// A contour is a chain of crossings (x) and of short segments (o), which cross no scanline. Five
// kinds of link are joined:
//
//     ---x-----------------x------x---     1  x to x  two crossings in a row, also across
//        |  2    3      4 /      /                    short segments between them
//      1 |   o-------o---'      / 5        2  x to o  out to a short segment
//        |  /                  /           3  o to o  from one short segment to the next
//     ---x-'------------------x-------     4  o to x  and back: the second half of a hairline
//                                          5  at the contour's end, the last of either kind to
//                                             the first

void FzenTrail::set(std::int32_t row, std::int32_t from, std::int32_t to) {
    if (row < 0 || row > rows_ + 1)
        return;
    from = std::max(from, 0);
    to = std::min(to, lastColumn_ + 1);
    if (from >= to)
        return;
    inked_ = true;
    fzenInkSpan(pixels_ + std::size_t(rows_ + 1 - row) * bytesPerRow_, from, to);
}

void FzenTrail::join(std::int32_t previous, const FzenTrailCrossing& current) {
    const std::int32_t upper = current.rising ? current.row : current.row + 1;
    if (current.rising == current.ink)
        set(upper, current.column, previous);
    else
        set(upper, previous, current.column);
}

void FzenTrail::crossing(const FzenTrailCrossing& current) {
    if (current.ink)
        set(current.row, current.column, current.column + 1);
    if (shortPending_)
        join(lastShort_, current);
    if (crossed_)
        join(last_, current);
    else
        first_ = current;
    crossed_ = true;
    shortPending_ = false;
    last_ = current.column;
}

void FzenTrail::between(const FzenTrailCrossing& middle) {
    if (shortPending_ || crossed_) {
        join(shortPending_ ? lastShort_ : last_, middle);
    } else {
        shortFirst_ = true;
        firstShort_ = middle;
    }
    shortPending_ = true;
    lastShort_ = middle.column;
}

void FzenTrail::endContour() {
    if (shortPending_)
        join(lastShort_, shortFirst_ ? firstShort_ : first_);
    else if (shortFirst_)
        join(last_, firstShort_);
    if (crossed_)
        join(last_, first_);
    // A dot that holds no pixel centre and crosses nothing.
    if (!inked_ && shortFirst_) {
        const std::int32_t column = std::min(firstShort_.column, lastColumn_);
        set(firstShort_.row + !firstShort_.rising, column, column + 1);
    }
}

// The tip of a slanted end may lie between pixel centres beside the stem that it belongs to. Its
// pixel would touch the glyph at one corner only, and is left out.
void FzenTrail::dropTips(const std::uint8_t* bitmap) {
    const std::uint8_t* const trail = pixels_ + bytesPerRow_;
    const auto has = [this](const std::uint8_t* rows, std::int32_t row, std::int32_t column) {
        return row >= 0 && row < rows_ && column >= 0 && column <= lastColumn_ &&
               rows[std::size_t(row) * bytesPerRow_ + (column >> 3)] & 0x80 >> (column & 7);
    };
    const auto isTip = [&](std::int32_t row, std::int32_t column) {
        int neighbours = 0;
        int corners = 0;
        for (const int y : {-1, 0, 1}) {
            for (const int x : {-1, 0, 1}) {
                const bool ink = has(bitmap, row + y, column + x);
                neighbours += ink || has(trail, row + y, column + x);
                corners += ink && x && y;
            }
        }
        return neighbours == 2 && corners == 1;  // itself and one corner
    };
    for (std::int32_t row = 0; row < rows_; ++row) {
        for (std::uint32_t i = 0; i < bytesPerRow_; ++i) {
            const std::size_t at = std::size_t(row) * bytesPerRow_ + i;
            const int thin = trail[at] & ~bitmap[at];
            for (int bit = 0; thin >> bit; ++bit)
                if (thin >> bit & 1 && isTip(row, static_cast<std::int32_t>(8 * i) + 7 - bit))
                    pixels_[bytesPerRow_ + at] &= ~(1 << bit);
        }
    }
}

void FzenTrail::fzenScanEdgeMerge(std::uint8_t* bitmap) {
    dropTips(bitmap);
    const std::uint8_t* const first = pixels_ + bytesPerRow_;
    const std::size_t size = std::size_t(rows_) * bytesPerRow_;
    for (std::size_t i = 0; i < size; ++i)
        bitmap[i] |= first[i];
    for (std::size_t i = 0; i < bytesPerRow_; ++i) {
        bitmap[i] |= pixels_[i];
        bitmap[size - bytesPerRow_ + i] |= first[size + i];
    }
}
