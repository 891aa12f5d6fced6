// Which pages of a document are printed.
#pragma once

#include "ticket/settings/option.h"

enum ptRangesSelection : uint32_t {
    ptRangesOddPages,
    ptRangesEvenPages,
    ptRangesSpecifiedPages,
    ptRangesNotSpecifiedPages,
};
// What is counted: the document's pages, or the sides that are printed.
enum ptRangesStage : uint32_t { ptApplicationPage, ptPrinterImpression };

class ptPageRanges : public ptElement {
  public:
    struct Range {
        uint32_t first;
        uint32_t last;
    };
    using Ranges = ptVector<Range>;

    // From the feature, or from the parameter that holds the ranges alone.
    ptPageRanges(uint32_t id, ptNode& entry, ptTicket& ticket);
    ptPageRanges(uint32_t id, const ptPageRanges& source, ptTicket& owner);

    // "1-3, 7", in the order of the text. Throws cmnException.
    static Ranges parseRanges(std::u16string_view text);

    uint32_t selection() const noexcept { return selection_.code; }  // a ptRangesSelection
    uint32_t stage() const noexcept { return stage_.code; }          // a ptRangesStage
    // Whether the page, or side, of that number is printed; the first is 1.
    bool pageTest(uint32_t page) const noexcept;

    // Selects every page: for the device's ticket, once the system selects them.
    void deviceReset();

    xmlName_t optionName(const xmlNamespaceTbl& names) const override;
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    bool isParameter_ = false;
    ptChoice selection_;
    ptChoice stage_;
    ptParameterUse parameter_;  // holds the text, unless it stands in the feature
    cmnString text_;            // then it is here
    ptShared<Ranges> ranges_;   // sorted, apart from each other; shared with copies
};

using ptDocumentPageRanges = ptSettingOf<ptPageRanges, ptIdDocumentPageRanges>;
