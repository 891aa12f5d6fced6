/*
 * Reads how many sheets one page takes from the first option of a feature, and writes that number
 * back as a feature with a single unnamed option.
 */
#include "ticket/settings/poster.h"

static constexpr ptWord sheets = ptKeyword(u"SheetsPerPage");

ptPoster::ptPoster(uint32_t id, const ptNode& feature) : ptElement(id) {
    const ptNode& option = ptFirstOption(feature);
    // Without this property the constructor refuses the entry, which then stays in the ticket as
    // it came.
    if (!option.findChild(ptKindScoredProperty, sheets))
        throw ptException(ptNotHandled);
    sheetsPerPage_ = ptIntegerOf(option, sheets);
}

ptNode::Owner ptPoster::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, name().in(names));
    ptNode& option = ptAdd(*node, ptKindOption);
    ptAddValue(ptAdd(option, ptKindScoredProperty, sheets.in(names)), sheetsPerPage_);
    return node;
}
