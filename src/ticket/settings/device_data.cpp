// A block of data is a property with a "DataType" and numbered properties behind it, one for each
// item. Their names don't count when they are read; the order does.
#include "ticket/settings/device_data.h"

namespace {

constexpr char16_t dataType[] = u"DataType";

// The text of a property, which must have one.
const cmnString& textOf(const ptNode& property) {
    const ptValue* value = property.valueChild();
    if (!value || !value->string())
        throw ptException(ptMalformed);
    return *value->string();
}

const char* itemFormat(uint32_t id) {
    return id <= ptIdDocumentEndPJL           ? "PJLData%i"
           : id <= ptIdDocumentGraphicsCCCmds ? "ColorCmdData%i"
                                              : "OCMData%i";
}

}  // namespace

ptDeviceData::ptDeviceData(uint32_t id, const ptNode& property) : ptElement(id) {
    ptVector<cmnString> items;
    for (const ptNode::Owner& child : property.children()) {
        if (child->kind() == ptKindValue) {
            const cmnString* text = static_cast<const ptValue&>(*child).string();
            if (!text)
                throw ptException(ptMalformed);
            items.push_back(*text);
        } else if (child->kind() == ptKindProperty && child->name().text == dataType) {
            const cmnString& type = textOf(*child);
            const bool base64 = type == u"BinaryBase64";
            if (type_ != Type::Unknown || (!base64 && type != u"String"))
                throw ptException(ptMalformed);
            type_ = base64 ? Type::Base64 : Type::Text;
        } else if (child->kind() == ptKindProperty) {
            if (type_ == Type::Unknown)
                throw ptException(ptMalformed);
            items.push_back(textOf(*child));
        }
    }
    items_ = ptShare(std::move(items));
}

ptNode::Owner ptDeviceData::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindProperty, name().in(names));
    ptAddValue(ptAdd(*node, ptKindProperty, ptPrivate(dataType).in(names)),
               cmnString(type_ == Type::Text ? u"String" : u"BinaryBase64"));
    for (size_t i = 0; i < items_->size(); ++i) {
        cmnString item;
        item.appendFormat(itemFormat(id), i);
        ptAddValue(ptAdd(*node, ptKindProperty, {item, names.byId(xmlNsPrivateTicket)}),
                   (*items_)[i]);
    }
    return node;
}
