#include "ticket/settings/job.h"

static constexpr ptWord signatures[] = {ptKeyword(u"PrintInvalidSignatures"),
                                        ptKeyword(u"PrintInvalidSignaturesWithErrorReport"),
                                        ptKeyword(u"PrintOnlyValidSignatures")};
const ptOptions ptSignatureOptions{.names = signatures};

ptPrinterAddress::ptPrinterAddress(uint32_t id, const ptNode& property) : ptElement(id) {
    const ptValue* value = property.valueChild();
    if (!value || !value->string())
        throw ptException(ptMalformed);
    address_ = *value->string();
}

ptNode::Owner ptPrinterAddress::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindProperty, name().in(names));
    ptAddValue(*node, address_);
    return node;
}
