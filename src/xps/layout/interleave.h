#pragma once

#include "xps/layout/stage.h"

// Gives every sheet but the covers a sheet of other media: a blank one behind it, or a copy of it
// before it.
class xpsLayoutInterleave final : public xpsLayout {
  public:
    explicit xpsLayoutInterleave(xpsLayoutDocument& document);
    bool sheet(xpsSheet sheet) override;

  private:
    const bool duplicates_;
    xpsSheetTickets tickets_;
};
