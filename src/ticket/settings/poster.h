// One page on several sheets.
#pragma once

#include "ticket/setting.h"

// Keeps the number itself and not its node, so buildNode makes a new feature from it at each call.
class ptPoster : public ptElement {
  public:
    ptPoster(uint32_t id, const ptNode& feature);
    // The new ticket is not needed: the number is a plain value and refers to nothing in it.
    ptPoster(uint32_t id, const ptPoster& source, ptTicket&)
        : ptElement(id), sheetsPerPage_(source.sheetsPerPage_) {}

    int32_t sheetsPerPage() const noexcept { return sheetsPerPage_; }  // any number
    void setSheetsPerPage(int32_t sheets) noexcept { sheetsPerPage_ = sheets; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    int32_t sheetsPerPage_;
};

using ptPagePoster = ptSettingOf<ptPoster, ptIdPagePoster>;
