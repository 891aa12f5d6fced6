#pragma once

#include "xps/layout/stage.h"

// Enlarges a page to 2 x 2 up to 5 x 5 sheets, which leave row by row from the upper left one.
// Their printable areas, put edge to edge, show that of the page, for a half-turned page the one
// that it has unturned. Nothing is printed on their backs, and what was to come on the other side
// of the page gets a sheet of its own.
class xpsLayoutPoster final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;

  private:
    // Tiles along one edge of the poster; 0 for a side that stays as it is.
    int32_t tilesAlong(const xpsPage& side) const;
    bool passTiles(cmnRef<xpsPage> side, int32_t n);
};
