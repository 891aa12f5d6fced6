#pragma once

#include "xps/consumer.h"
#include "xps/layout/stage.h"

class ptKelCover;

// Makes a sheet of the cover's media from the pages at one end of the document. A booklet's sheet
// becomes the cover as it is.
class xpsLayoutKelCover : public xpsLayout {
  protected:
    // `mark` is the xpsPageFlag that the cover's sides get.
    xpsLayoutKelCover(xpsLayoutDocument& document, const ptKelCover& setting, uint32_t mark)
        : xpsLayout(document), setting_(setting), mark_(mark) {}

    // Of a single page, the option says on which side it comes.
    bool passCover(xpsSheet sheet);
    xpsSheet createBlankCover(const xpsPage& page) const;

    const ptKelCover& setting_;

  private:
    const uint32_t mark_;
};

class xpsLayoutKelCoverFront final : public xpsLayoutKelCover {
  public:
    explicit xpsLayoutKelCoverFront(xpsLayoutDocument& document)
        : xpsLayoutKelCover(document, *document.frontCover, xpsPageFrontCover) {}
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    cmnRef<xpsPage> first_;  // waits for the second page of the cover
    bool made_ = false;
};

// Stands behind the duplex stage.
class xpsLayoutKelCoverBack final : public xpsLayoutKelCover {
  public:
    explicit xpsLayoutKelCoverBack(xpsLayoutDocument& document)
        : xpsLayoutKelCover(document, *document.backCover, xpsPageBackCover) {}
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    xpsSheet takeHeld();
    bool passLast(xpsSheet last);
    bool mayBeCover(const xpsSheet& sheet) const;

    xpsSheetQueue held_;     // from the one that is the cover if no other comes
    size_t candidates_ = 0;  // those of them that may be the cover
};
