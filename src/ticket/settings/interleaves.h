// Sheets between the pages of a document.
#pragma once

#include "ticket/settings/media.h"
#include "ticket/settings/option.h"

enum ptInterleavesOption : uint32_t { ptNoInterleaves, ptBlankInterleaves, ptDuplicateInterleaves };

class ptInterleaves : public ptOptionSetting {
  public:
    ptInterleaves(uint32_t id, const ptNode& feature);
    ptInterleaves(uint32_t id, const ptInterleaves& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner), media_(source.media_, owner) {}

    // Type and bin are there unless there are no interleaves.
    const ptSheetMedia& media() const noexcept { return media_; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    ptSheetMedia media_;
};

using ptDocumentInterleaves = ptSettingOf<ptInterleaves, ptIdDocumentInterleaves>;
