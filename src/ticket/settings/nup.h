// Several pages on one side of a sheet.
#pragma once

#include "ticket/settings/option.h"

// The first word is the direction in which the next page stands, the second that of the next row.
enum ptPresentationDirection : uint32_t {
    ptRightBottom,
    ptBottomRight,
    ptLeftBottom,
    ptBottomLeft,
    ptRightTop,
    ptTopRight,
    ptLeftTop,
    ptTopLeft,
};
enum ptNUpBorders : uint32_t { ptBordersOn, ptBordersOff, ptBordersGrid, ptBordersCorner };

class ptNUp : public ptElement {
  public:
    ptNUp(uint32_t id, const ptNode& feature);
    ptNUp(uint32_t id, const ptNUp& source, ptTicket& owner);

    enum Parameter { BorderWidth, BorderLength, BorderDashLength };

    // The job's, else the document's; null when the ticket has neither.
    static const ptNUp* of(const ptTicket& ticket) noexcept;

    int32_t pagesPerSheet() const noexcept { return pagesPerSheet_; }  // any number
    void setPagesPerSheet(int32_t pages) noexcept { pagesPerSheet_ = pages; }
    uint32_t direction() const noexcept { return direction_.code; }  // a ptPresentationDirection
    uint32_t borders() const noexcept { return borders_.code; }      // a ptNUpBorders
    // Micrometres.
    const ptParameterUse& borderParameter(Parameter i) const noexcept {
        return borders_.parameter(i);
    }
    void disableBorders();

    xmlName_t optionName(const xmlNamespaceTbl& names) const override {
        return direction_.name(names);
    }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    int32_t pagesPerSheet_;
    ptChoice direction_;
    ptChoice borders_;
};

using ptJobNUp = ptSettingOf<ptNUp, ptIdJobNUp>;
using ptDocumentNUp = ptSettingOf<ptNUp, ptIdDocumentNUp>;
