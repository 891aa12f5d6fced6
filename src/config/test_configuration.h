// A configuration of given values alone, without printer, tables and files. For tests:
//
//     cfgSettings settings;
//     settings.bookletEnabled = true;
//     TestConfiguration configuration(settings);
#pragma once

#include "config/config.h"

class TestConfiguration : public cfgBase {
  public:
    explicit TestConfiguration(const cfgSettings& settings = {},
                               const cfgCreationBlock_t& creation = {})
        : cfgBase(creation, settings) {}

    uint32_t mode = 2;
    cmnRect margins;  // the four widths

    uint32_t colorMode(ptTicket*, uint8_t* chosen) override {
        if (chosen)
            *chosen = 0;
        return mode;
    }
    void printableArea(const cmnVec2& size, uint32_t orientation, cmnRect* area, ptTicket*,
                       bool rotate, int32_t kind) override {
        *area = {0, 0, size.x, size.y};
        if (kind == cfgAreaMargins || kind == cfgAreaAlternate)
            *area = {margins.x0, margins.y0, size.x - margins.x1, size.y - margins.y1};
        if (rotate && orientation % 2 == 1)
            *area = {area->y0, size.x - area->x1, area->y1, size.x - area->x0};
    }
    std::u16string_view fontSubstitute(std::u16string_view) const override { return {}; }
    uint32_t fontSubstitutionCount() const override { return 0; }
    const cfgDevFont* deviceFontFind(const cfgDevFont*) const override { return nullptr; }
    uint32_t deviceFontCount() const override { return 0; }
    std::u16string_view deviceFontMetricsFile() const override { return {}; }
};
