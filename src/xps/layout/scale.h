#pragma once

#include "xps/layout/stage.h"

// Scales and moves a page's content as its ticket asks, and gives the page the size of its media. A
// page for which there is no such scale, since a box is empty, stays as it is.
class xpsLayoutScale final : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;
    void change(xpsPage& side) override;

    // The edges on the nearest whole pixels of a resolution in dots per inch.
    static cmnRect snapRect(const cmnRect& rect, const cmnVec2& resolution);

  private:
    void scale(xpsPage& page, ptTicket& ticket) const;
    cmnRect targetOf(const xpsPage& page, ptTicket& ticket) const;
};
