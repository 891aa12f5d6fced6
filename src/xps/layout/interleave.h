#pragma once

#include "xps/layout/stage.h"

// Gives every sheet but the covers a sheet of other media: a blank one behind it, or a copy of it
// before it.
class xpsLayoutInterleave final : public xpsLayout {
  public:
    explicit xpsLayoutInterleave(xpsLayoutDocument& document);
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool emit();
    bool passDuplicate(const xpsPage& front, const xpsPage* back);

    const bool duplicates_;
    xpsSheetTickets tickets_;
    cmnRef<xpsPage> front_;  // of the sheet that is being put together
    cmnRef<xpsPage> back_;
};
