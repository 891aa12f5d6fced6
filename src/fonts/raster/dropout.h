#pragma once

#include <cstdint>

// Drop-out control. Where a part of a glyph is thinner than a pixel, no pixel centre may lie inside
// it. So each contour also leaves a trail of pixels in a bitmap of its own: the pixel on the inner
// side of every crossing with a scanline, and the pixels that join crossings on neighbouring
// scanlines. Inside thicker parts the trail adds nothing to the filled glyph; thin parts consist of
// it alone. Segments between two scanlines join the trail with their midpoint.

struct FzenTrailCrossing {
    std::int32_t row;
    std::int32_t column;
    bool rising;
    bool ink;  // the inner side lies to the right
};

class FzenTrail {
  public:
    // `pixels` holds rows + 2 rows, cleared: one more than the glyph at both ends.
    FzenTrail(std::uint8_t* pixels, std::uint32_t bytesPerRow, std::int32_t rows,
              std::int32_t lastColumn)
        : pixels_(pixels), bytesPerRow_(bytesPerRow), rows_(rows), lastColumn_(lastColumn) {}
    FzenTrail() = default;

    void beginContour() { inked_ = crossed_ = shortFirst_ = shortPending_ = false; }
    // A segment crosses a scanline.
    void crossing(const FzenTrailCrossing& crossing);
    // A segment lies between two scanlines; `row` is the next scanline in its direction, `column`
    // that of its midpoint.
    void between(const FzenTrailCrossing& middle);
    void endContour();

    // Adds the trail to the glyph's rows.
    void fzenScanEdgeMerge(std::uint8_t* bitmap);

  private:
    void dropTips(const std::uint8_t* bitmap);
    void set(std::int32_t row, std::int32_t from, std::int32_t to);
    void join(std::int32_t previous, const FzenTrailCrossing& current);

    std::uint8_t* pixels_ = nullptr;
    std::uint32_t bytesPerRow_ = 0;
    std::int32_t rows_ = 0;
    std::int32_t lastColumn_ = 0;

    bool inked_ = false;              // the contour left a pixel
    bool crossed_ = false;            // the contour crossed a scanline
    FzenTrailCrossing first_{};       // its first crossing
    std::int32_t last_ = 0;           // column of its last crossing
    bool shortFirst_ = false;         // the contour began between two scanlines,
    FzenTrailCrossing firstShort_{};  // here
    bool shortPending_ = false;       // the last segments lay between two scanlines,
    std::int32_t lastShort_ = 0;      // the last one at this column
};
