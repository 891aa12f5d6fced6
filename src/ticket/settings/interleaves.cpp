#include "ticket/settings/interleaves.h"

static constexpr ptWord names[] = {ptPrivate(u"NoInterleaves"), ptPrivate(u"BlankInterleaves"),
                                   ptPrivate(u"DuplicateInterleaves")};
static const ptOptions options{.names = names, .unknown = ptNotHandled};

ptInterleaves::ptInterleaves(uint32_t id, const ptNode& feature)
    : ptOptionSetting(options, id, feature),
      media_(code() == ptNoInterleaves ? ptSheetMedia() : ptSheetMedia(feature)) {
    if (code() != ptNoInterleaves && (!media_.type || !media_.bin))
        throw ptException(ptMalformed);
}

ptNode::Owner ptInterleaves::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptOptionSetting::buildNode(names);
    if (code() != ptNoInterleaves)  // switched off, it may still hold them
        media_.build(*node, names);
    return node;
}
