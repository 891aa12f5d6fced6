#include "ticket/settings/duplex.h"

#include "ticket/ticket.h"

static constexpr ptWord names[] = {ptKeyword(u"OneSided"), ptKeyword(u"TwoSidedShortEdge"),
                                   ptKeyword(u"TwoSidedLongEdge")};
static const ptOptions options{.names = names};
static constexpr ptWord mode = ptKeyword(u"DuplexMode");
static constexpr ptWord manual = ptKeyword(u"Manual"), automatic = ptKeyword(u"Automatic");

ptDuplex::ptDuplex(uint32_t id, const ptNode& feature) : ptOptionSetting(options, id, feature) {
    const ptNode* property = ptFirstOption(feature).findChild(ptKindScoredProperty, mode);
    if (code() == ptOneSided || !property)
        return;
    const ptValue* value = property->valueChild();
    if (!value || value->type() == ptInteger || value->type() == ptDecimal)
        throw ptException(ptMalformed);
    if (const xmlNameCopy* name = value->qname()) {
        const xmlName_t selected = *name;
        if (selected.nsId() != xmlNsKeywords)
            throw ptException(ptNotHandled);
        manual_ = selected == manual;
        if (!manual_ && !(selected == automatic))
            throw ptException(ptMalformed);
    }
}

const ptDuplex* ptDuplex::of(const ptTicket& ticket) noexcept {
    if (const ptDuplex* duplex = ticket.get<ptJobDuplex>())
        return duplex;
    return ticket.get<ptDocumentDuplex>();
}

ptNode::Owner ptDuplex::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptOptionSetting::buildNode(names);
    if (code() != ptOneSided)
        ptAddValue(ptAdd(*node->children().front(), ptKindScoredProperty, mode.in(names)),
                   xmlNameCopy((manual_ ? manual : automatic).in(names)));
    return node;
}

ptOutputBin::ptOutputBin(uint32_t id, const ptNode& feature)
    : ptElement(id), option_(ptFirstOption(feature).name()) {}

ptOutputBin::ptOutputBin(uint32_t id, const ptOutputBin& source, ptTicket&)
    : ptElement(id), option_(source.option_) {}

ptNode::Owner ptOutputBin::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, name().in(names));
    ptAdd(*node, ptKindOption, option_);
    return node;
}
