#include "ticket/settings/covers.h"

static constexpr ptWord names[] = {ptPrivate(u"NoCover"), ptPrivate(u"PrintBack"),
                                   ptPrivate(u"PrintBoth"), ptPrivate(u"PrintFront"),
                                   ptPrivate(u"BlankCover")};
static const ptOptions options{.names = names, .foreign = ptMalformed};

ptKelCover::ptKelCover(uint32_t id, const ptNode& feature)
    : ptOptionSetting(options, id, feature),
      media_(code() == ptNoCover ? ptSheetMedia() : ptSheetMedia(feature)) {
    if (code() != ptNoCover && (!media_.type || !media_.bin))
        throw ptException(ptMalformed);
}

ptNode::Owner ptKelCover::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptOptionSetting::buildNode(names);
    media_.build(*node, names);
    return node;
}
