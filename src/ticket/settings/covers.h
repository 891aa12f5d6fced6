// Cover sheets of documents.
#pragma once

#include "ticket/settings/media.h"
#include "ticket/settings/option.h"

enum ptCoverOption : uint32_t {
    ptNoCover,
    ptCoverPrintBack,
    ptCoverPrintBoth,
    ptCoverPrintFront,
    ptCoverBlank,
};

class ptKelCover : public ptOptionSetting {
  public:
    ptKelCover(uint32_t id, const ptNode& feature);
    ptKelCover(uint32_t id, const ptKelCover& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner), media_(source.media_, owner) {}

    // Type and bin are there for every cover but ptNoCover.
    const ptSheetMedia& media() const noexcept { return media_; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    ptSheetMedia media_;
};

using ptKelDocumentCoverFront = ptSettingOf<ptKelCover, ptIdDocumentCoverFront>;
using ptKelDocumentCoverBack = ptSettingOf<ptKelCover, ptIdDocumentCoverBack>;
