#pragma once

#include "xps/factory.h"

class pntColorMgr;
class pntFontRip;

// Makes the parts of a job that is drawn: its images and fonts can be rasterized. Both services
// outlive the parts.
class rovPartFactory final : public xpsDocumentFactory {
  public:
    rovPartFactory(pntColorMgr& colors, pntFontRip& glyphs) : colors_(colors), glyphs_(glyphs) {}

  protected:
    opcPartOwner<opcPart> make(const char16_t* name, uint32_t kind, opcPackage* package,
                               cmnStream* data) override;

  private:
    pntColorMgr& colors_;
    pntFontRip& glyphs_;
};
