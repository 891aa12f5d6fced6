#include "fonts/raster/dropout.h"

#include <algorithm>

#include "fonts/raster/spans.h"

// The joining pixels of two neighbouring scanlines stand on the upper one. An edge with ink to its
// right adds the pixels from itself to the edge's place on the other scanline when the edge leans
// away from the ink; an edge with ink to its left likewise.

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

void FzenTrail::merge(std::uint8_t* bitmap) const {
    const std::uint8_t* const first = pixels_ + bytesPerRow_;
    const std::size_t size = std::size_t(rows_) * bytesPerRow_;
    for (std::size_t i = 0; i < size; ++i)
        bitmap[i] |= first[i];
    for (std::size_t i = 0; i < bytesPerRow_; ++i) {
        bitmap[i] |= pixels_[i];
        bitmap[size - bytesPerRow_ + i] |= first[size + i];
    }
}
