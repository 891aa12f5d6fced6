// How a page's image lies on the sheet.
#pragma once

#include "ticket/settings/option.h"

// The values here and in the four enums below are positions in the tables of page_image.cpp:
// ptBorderlessOverspray is 2, the third name there. A new option must go to the same place in
// both.
enum ptBorderlessOption : uint32_t { ptBordered, ptBorderless, ptBorderlessOverspray };
enum ptMirrorOption : uint32_t { ptMirrorNone, ptMirrorWidth, ptMirrorHeight };
enum ptNegativeOption : uint32_t { ptNegativeNone, ptNegative };
enum ptRotate180Option : uint32_t { ptNoRotation, ptRotate180 };
enum ptMarginsOption : uint32_t { ptMarginsStandard, ptMarginsScaleToAlternate };

// These objects are template arguments of the settings below, by reference, so each setting type
// is bound to one table.
extern const ptOptions ptBorderlessOptions;
extern const ptOptions ptMirrorOptions;
extern const ptOptions ptNegativeOptions;
extern const ptOptions ptRotate180Options;
extern const ptOptions ptMarginsOptions;

using ptPageBorderless = ptSettingOf<ptOptionOf<ptBorderlessOptions>, ptIdPageBorderless>;
using ptPageMirrorImage = ptSettingOf<ptOptionOf<ptMirrorOptions>, ptIdPageMirrorImage>;
using ptPageNegativeImage = ptSettingOf<ptOptionOf<ptNegativeOptions>, ptIdPageNegativeImage>;
using ptPageRotate180 = ptSettingOf<ptOptionOf<ptRotate180Options>, ptIdPageRotate180>;
using ptDocumentMargins = ptSettingOf<ptOptionOf<ptMarginsOptions>, ptIdDocumentMargins>;

// Any pair of numbers can occur, so the values are kept themselves instead of a code from a table.
class ptResolution : public ptElement {
  public:
    ptResolution(uint32_t id, const ptNode& feature);
    ptResolution(uint32_t id, const ptResolution& source, ptTicket& owner);

    // Dots per inch; any number.
    int32_t x() const noexcept { return x_; }
    int32_t y() const noexcept { return y_; }

    xmlName_t optionName(const xmlNamespaceTbl&) const override { return option_; }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    // Neither number has an initial value, so a new constructor must set both.
    int32_t x_;
    int32_t y_;
    // Reported by optionName alone; buildNode leaves it out.
    xmlNameCopy option_;
};

using ptPageResolution = ptSettingOf<ptResolution, ptIdPageResolution>;
