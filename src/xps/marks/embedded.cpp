/*
 * Reads and writes a text kept as values below a property named Embedded. The constructor joins
 * the string values, skipping others, into one shared text; build writes it back as a single
 * value, so a text that came in pieces leaves whole.
 */
#include "xps/marks/embedded.h"

static constexpr ptWord embeddedName = ptPrivate(u"Embedded");

ptEmbedded::ptEmbedded(const ptNode* property) {
    const ptNode* embedded = property ? property->findChild(ptKindProperty, embeddedName) : nullptr;
    if (!embedded)
        return;
    cmnString text;
    for (const ptNode::Owner& child : embedded->children())
        if (child->kind() == ptKindValue)
            if (const cmnString* piece = static_cast<const ptValue&>(*child).string())
                text.append(*piece);
    text_ = ptShare(std::move(text));
}

void ptEmbedded::build(ptNode& option, const ptWord& property, const xmlNamespaceTbl& names) const {
    for (const ptNode::Owner& child : option.children())
        if (!text().empty() && child->name() == property)
            ptAddValue(ptAdd(*child, ptKindProperty, embeddedName.in(names)), *text_);
}
