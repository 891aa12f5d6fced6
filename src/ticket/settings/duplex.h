// One or both sides of the sheets, and where the sheets go.
#pragma once

#include "ticket/settings/option.h"

enum ptDuplexOption : uint32_t { ptOneSided, ptTwoSidedShortEdge, ptTwoSidedLongEdge };

class ptDuplex : public ptOptionSetting {
  public:
    ptDuplex(uint32_t id, const ptNode& feature);
    ptDuplex(uint32_t id, const ptDuplex& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner), manual_(source.manual_) {}

    // The job's, else the document's; null when the ticket has neither.
    static const ptDuplex* of(const ptTicket& ticket) noexcept;

    // The sheets are turned by hand.
    bool isManual() const noexcept { return manual_; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    bool manual_ = false;
};

class ptOutputBin : public ptElement {
  public:
    ptOutputBin(uint32_t id, const ptNode& feature);
    ptOutputBin(uint32_t id, const ptOutputBin& source, ptTicket& owner);

    xmlName_t optionName(const xmlNamespaceTbl&) const override { return option_; }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    xmlNameCopy option_;
};

using ptJobDuplex = ptSettingOf<ptDuplex, ptIdJobDuplex>;
using ptDocumentDuplex = ptSettingOf<ptDuplex, ptIdDocumentDuplex>;
using ptJobOutputBin = ptSettingOf<ptOutputBin, ptIdJobOutputBin>;
using ptDocumentOutputBin = ptSettingOf<ptOutputBin, ptIdDocumentOutputBin>;
using ptPageOutputBin = ptSettingOf<ptOutputBin, ptIdPageOutputBin>;
