#pragma once

#include "xps/layout/stage.h"

// Enlarges a page to 2 x 2 up to 5 x 5 sheets, which leave row by row from the upper left one.
// Their printable areas, put edge to edge, show that of the page.
class xpsLayoutPoster final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};
