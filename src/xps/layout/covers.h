#pragma once

#include "bitmap/consumer.h"
#include "xps/layout/stage.h"

class ptKelCover;

// Makes a sheet of the cover's media from the pages at one end of the document.
class xpsLayoutKelCover : public xpsLayout {
  protected:
    // `mark` is the xpsPageFlag that the cover's sides get.
    xpsLayoutKelCover(xpsLayoutDocument& document, const ptKelCover& setting, uint32_t mark)
        : xpsLayout(document), setting_(setting), mark_(mark) {}

    // Passes the held pages on, which are as many as the cover prints or fewer, and its blank
    // sides.
    bool insertCover();

    const ptKelCover& setting_;
    xpsSideQueue held_;

  private:
    bool passSide(cmnRef<xpsPage> side, ptTicket* ticket);

    const uint32_t mark_;
};

class xpsLayoutKelCoverFront final : public xpsLayoutKelCover {
  public:
    explicit xpsLayoutKelCoverFront(xpsLayoutDocument& document)
        : xpsLayoutKelCover(document, *document.frontCover, xpsPageFrontCover) {}
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool made_ = false;
};

// Stands behind the duplex stage: the sides of a two-sided document come, and leave, in pairs.
class xpsLayoutKelCoverBack final : public xpsLayoutKelCover {
  public:
    explicit xpsLayoutKelCoverBack(xpsLayoutDocument& document)
        : xpsLayoutKelCover(document, *document.backCover, xpsPageBackCover) {}
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool keepLastPage();
};
