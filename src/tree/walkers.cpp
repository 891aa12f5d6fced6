/*
 * Looks up resources through nested dictionaries, tests whether a node fits a kind of reference,
 * and does the bookkeeping of writing. Parts gather in a list as their uses are counted, until one
 * attribute names them and the list starts afresh.
 */
#include "tree/walkers.h"

#include "foundation/xml_attributes.h"
#include "foundation/xml_names.h"
#include "foundation/xml_reader.h"
#include "foundation/xml_writer.h"

xamlNode* xamlStClone::findResource(std::u16string_view key) const {
    // Charged up front for the worst case: three scopes and a key of ten characters cost 3 visits
    // and 30 compares, even when the innermost dictionary has the key.
    cmnMeter::charge(cmnCost::visit, scopes_.size());
    cmnMeter::charge(cmnCost::compare, scopes_.size() * key.size());
    for (auto scope = scopes_.rbegin(); scope != scopes_.rend(); ++scope)
        if (xamlNode* node = (*scope)->find(key))
            return node;
    return nullptr;
}

bool xamlIsOfClass(const xamlNode& node, xamlResourceClass wanted) {
    switch (wanted) {
        case xamlResourceClass::Brush:
            return xamlIsBrush(node.kind());
        case xamlResourceClass::Geometry:
            return node.kind() == xamlKindGeometry;
        case xamlResourceClass::Matrix:
            return node.kind() == xamlKindMatrix;
        case xamlResourceClass::Visual:
            return xamlIsVisual(node.kind());
    }
    return false;
}

uint32_t xamlStParse::line() const {
    return reader.line();
}

bool xamlStWrite::writeRoot(xamlNode& root) {
    writer.setDefaultNamespace(xps());
    return root.writeAttributes(*this);
}

void xamlStWrite::countUse(opcPart* part) {
    // Equality lists a part once, at the use that reaches the total: with three references, the
    // third. Built-in parts are counted but not listed.
    if (part->addUse() == part->references() && !part->has(opcPartBuiltIn))
        addPart(part);
}

void xamlStWrite::writeLastRef(xmlAttributes& attributes) {
    if (parts_.empty())
        return;
    cmnString names;
    for (const opcPart* part : parts_) {
        if (!names.empty())
            names.append(u", ");
        names.append(std::u16string_view(part->name()));
    }
    parts_.clear();
    attributes.add(u"LastRef", namespaces.byId(xmlNsPrivateXps), names, true);
}

const xmlNamespace* xamlStWrite::xps() const {
    return namespaces.byId(xmlNsXps);
}

const xmlNamespace* xamlStWrite::key() const {
    return namespaces.byId(xmlNsResourceKey);
}
