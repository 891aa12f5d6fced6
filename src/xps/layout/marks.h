#pragma once

#include "xps/layout/exceptions.h"
#include "xps/marks/exceptions.h"

// Stages that put watermarks and overlays on pages; never on those marked xpsPageBlank.

// What the stages for watermarks share: a mark at an edge stays whole, however the side is turned
// and bound.
class xpsWatermarkLayout : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;

  protected:
    // The ticket is what holds for the page.
    void mark(xpsPage& page, ptTicket* ticket, const ptPageWatermark& watermark) const;

  private:
    cmnRect areaForMarks(const xpsPage& page, ptTicket* ticket) const;
};

class xpsLayoutWatermark final : public xpsWatermarkLayout {
  public:
    using xpsWatermarkLayout::xpsWatermarkLayout;
    void change(xpsPage& side) override;
};

class xpsLayoutOverlay final : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;
    void change(xpsPage& side) override;

  private:
    uint32_t count_ = 0;  // of all pages so far, blank ones included
};

class xpsLayoutWatermarkException final
    : public xpsLayoutException<ptWatermarkException, xpsWatermarkLayout> {
  public:
    using xpsLayoutException::xpsLayoutException;
    void change(xpsPage& side) override;
};

class xpsLayoutOverlayException final : public xpsLayoutException<ptOverlayException> {
  public:
    using xpsLayoutException::xpsLayoutException;
    void change(xpsPage& side) override;
};
