/*
 * Builds the node tree from the events of the XML reader. A stack of open nodes runs from the root
 * to the innermost element: a start tag is checked against a table of what may nest, then its node
 * is appended to the one on top and pushed. Text gathers for an open value, and the end tag parses
 * it and pops. One running weight bounds nodes, names and text, and a refusal logs an event and
 * answers xmlFail.
 */
#include "ticket/reader.h"

#include "foundation/failure.h"

namespace {

constexpr uint32_t bit(ptNodeKind kind) {
    return 1u << kind;
}

// The elements that stand for each kind of node, and which of them may be inside it.
struct Row {
    const char16_t* element;
    uint32_t children;
};
// Indexed by ptNodeKind, so the rows must keep the order of that enum.
constexpr Row rows[] = {
    {u"PrintTicket", bit(ptKindParameterInit) | bit(ptKindFeature) | bit(ptKindProperty)},
    {u"Feature", bit(ptKindFeature) | bit(ptKindProperty) | bit(ptKindOption)},
    {u"Option", bit(ptKindProperty) | bit(ptKindScoredProperty)},
    {u"ParameterInit", bit(ptKindValue)},
    {u"ParameterRef", 0},
    {u"Property", bit(ptKindProperty) | bit(ptKindValue)},
    {u"ScoredProperty",
     bit(ptKindProperty) | bit(ptKindScoredProperty) | bit(ptKindParameterRef) | bit(ptKindValue)},
    {u"Value", 0},
};

}  // namespace

uint32_t ptTicketReader::refuse(const char* message, std::u16string_view what) const {
    cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "ptTicket::beginElement",
                     "%ls[%u]: %s; nm: %ls", reader_->name(), reader_->line(), message,
                     xmlExcerpt(what));
    return xmlFail;
}

bool ptTicketReader::add(size_t weight) noexcept {
    // The sum keeps what went over, so once the limit is passed later calls fail too.
    weight_ += weight;
    return weight_ <= maxWeight;
}

uint32_t ptTicketReader::beginElement(const xmlName_t& name, xmlDeclarations declarations,
                                      const xmlAttributes& attributes, void*) {
    if (name.nsId() != xmlNsFramework)
        return refuse("Element does not belong into a print ticket", name.text);
    if (open_.empty()) {
        if (name.text != rows[ptKindRoot].element || !attributes.find(u"version"))
            return refuse("Not a print ticket, or one without version", name.text);
        namespaces_.assign(declarations.begin(), declarations.end());
        open_.push_back(&root_);
        return xmlContinue;
    }
    // The stack counts the root as well, so 256 levels fit below it and the next one is refused.
    if (open_.size() > maxDepth)
        return refuse("Print ticket nested too deeply", name.text);
    if (!add(sizeof(ptValue) + 2 * sizeof(void*)))
        return refuse("Print ticket too large", name.text);
    ptNode::Owner node = makeNode(name, attributes);
    if (!node)
        return refuse("Malformed print ticket element", name.text);
    // Parents own their nodes through pointers, so the raw ones on the stack stay good while a
    // list of children grows.
    open_.push_back(&open_.back()->appendChild(std::move(node)));
    text_.clear();
    return xmlContinue;
}

// Null when the element can't stand here as it is.
ptNode::Owner ptTicketReader::makeNode(const xmlName_t& element, const xmlAttributes& attributes) {
    // Starts behind the root's row, so a PrintTicket inside another matches nothing.
    uint32_t kind = ptKindFeature;
    while (kind <= ptKindValue && element.text != rows[kind].element)
        ++kind;
    // Bit n of the parent's row allows kind n. Feature has bits 1, 2 and 5, which make 38: for an
    // Option 38 >> 2 & 1 is 1, for a Value 38 >> 7 & 1 is 0.
    if (kind > ptKindValue || !(rows[open_.back()->kind()].children >> kind & 1))
        return nullptr;
    const xmlNamespaceHash& scopes = reader_->namespaces();
    if (kind == ptKindValue) {
        ptValueType type = ptString;
        const xmlAttribute_t* attribute = attributes.find(u"type", xmlNsSchemaInstance);
        if (attribute && !ptValue::typeFromQName(scopes, attribute->value, &type))
            return nullptr;
        return std::make_unique<ptValue>(type);
    }
    xmlName_t name;
    if (const xmlAttribute_t* attribute = attributes.find(u"name"))
        if (!scopes.resolve(attribute->value, &name, true) || !add(name.text.size() * 2))
            return nullptr;
    if (name.text.empty() && kind != ptKindOption)
        return nullptr;
    switch (kind) {
        case ptKindParameterInit:
            return std::make_unique<ptParameterInit>(name);
        case ptKindParameterRef:
            return std::make_unique<ptParameterRef>(name);
        default:
            return std::make_unique<ptNode>(static_cast<ptNodeKind>(kind), name);
    }
}

uint32_t ptTicketReader::elementData(std::u16string_view text, void*) {
    // Text between elements, such as indentation, is dropped and weighs nothing.
    if (open_.empty() || open_.back()->kind() != ptKindValue)
        return xmlContinue;
    if (!add(text.size() * 2))
        return refuse("Print ticket too large", text);
    // Appends, because the text of one value may come in several pieces.
    text_.append(text);
    return xmlContinue;
}

uint32_t ptTicketReader::endElement(const xmlName_t& name, void*) {
    if (open_.empty() || name.nsId() != xmlNsFramework ||
        name.text != rows[open_.back()->kind()].element)
        return refuse("End of another element in print ticket", name.text);
    // The cast relies on makeNode, which builds each node of this kind as a ptValue.
    if (open_.back()->kind() == ptKindValue &&
        !static_cast<ptValue*>(open_.back())->addData(text_, reader_->namespaces()))
        return refuse("Malformed value in print ticket", text_);
    open_.pop_back();
    return xmlContinue;
}
