#include "package/signatures/relationships_transform.h"
#include "package/part.h"

#include <vector>

#include "package/signatures/canonical_xml.h"

dsTransformRelations::dsTransformRelations(const dsSelection& selection, dsTransformC14n& output)
    : selection_(selection), output_(output) {
    for (const std::u16string& type : selection.types)
        foldedTypes_.insert(opcFolded(type));
}

// The namespace counts, too: in another one a relationship would keep its digest, and be hidden
// from those who read the part to print.
uint32_t dsTransformRelations::beginElement(const xmlName_t& name, xmlDeclarations,
                                            const xmlAttributes& attributes, void*) {
    ++depth_;
    if (depth_ == 1 && name.is(xmlNsRelationships, u"Relationships"))
        return startTag(name, attributes);
    if (depth_ == 2 && name.is(xmlNsRelationships, u"Relationship"))
        return select(attributes);
    return xmlFail;
}

uint32_t dsTransformRelations::select(const xmlAttributes& attributes) {
    const xmlAttribute_t* id = attributes.find(u"Id");
    const xmlAttribute_t* type = attributes.find(u"Type");
    if (!id)
        return xmlFail;
    if (selection_.ids.contains(id->value) || (type && selection_.types.contains(type->value))) {
        xmlAttributes& kept = selected_.emplace(id->value, attributes)->second;
        if (!kept.find(u"TargetMode"))
            kept.add(u"TargetMode", nullptr, u"Internal");
        return xmlContinue;
    }
    // Those who read the part to print would take it for one of a signed type.
    return type && foldedTypes_.contains(opcFolded(type->value)) ? xmlFail : xmlContinue;
}

uint32_t dsTransformRelations::endElement(const xmlName_t& name, void*) {
    if (--depth_)
        return xmlContinue;
    const xmlName_t relationship{u"Relationship", name.ns};
    for (const auto& [id, attributes] : selected_)
        if (startTag(relationship, attributes) == xmlFail ||
            output_.endTag(relationship, {}) == xmlFail)
            return xmlFail;
    return output_.endTag(name, {});
}

// In the default namespace, the only one that the output has.
uint32_t dsTransformRelations::startTag(const xmlName_t& name, const xmlAttributes& attributes) {
    std::vector<xmlSpelledAttribute> spelled;
    for (const xmlAttribute_t& attribute : attributes) {
        if (attribute.ns)
            return xmlFail;
        spelled.push_back({{}, attribute.text, attribute.value});
    }
    const xmlBinding binding[] = {{{}, name.ns}};
    return output_.startTag(name, {.prefix = {}, .bindings = binding, .attributes = spelled});
}
