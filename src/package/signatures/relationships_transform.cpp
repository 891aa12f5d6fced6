/*
 * Filters a relationships part and writes what is left in canonical form. run() drives it: parse()
 * hands each relationship to element(), which keeps the selected ones in a map, and they are
 * written from there once the whole part has been read. A failed parse therefore writes nothing.
 */
#include "package/signatures/relationships_transform.h"

#include "package/package.h"
#include "package/signatures/canonical_xml.h"

dsTransformRelations::dsTransformRelations(const opcPart& source, cmnStream* part,
                                           const dsSelection& selection)
    : opcRelationshipElements(source, part, "dsTransformRelations::beginElement"),
      selection_(selection) {}

uint32_t dsTransformRelations::element(const opcRelationshipElement& written) {
    // Ids are compared exactly, types in lower case, as the selection holds them. Of two selected
    // relationships with the same Id, emplace keeps the first.
    if (selection_.ids.contains(written.id.view()) ||
        selection_.types.contains(opcFolded(written.type)))
        selected_.emplace(written.id, written);
    return xmlContinue;
}

bool dsTransformRelations::run(dsTransformC14n& output) {
    if (parse() != xmlParseDone)
        return false;
    const xmlNamespace* const ns = package_.namespaces.byId(xmlNsRelationships);
    const xmlName_t root{u"Relationships", ns}, relationship{u"Relationship", ns};
    const xmlBinding binding[] = {{{}, ns}};
    // The root is written even when nothing was selected.
    bool good = output.startTag(root, {.prefix = {}, .bindings = binding, .attributes = {}});
    for (const auto& [id, found] : selected_) {
        const xmlSpelledAttribute attributes[] = {{{}, u"Id", found.id},
                                                  {{}, u"Type", found.type},
                                                  {{}, u"Target", found.target},
                                                  {{}, u"TargetMode", found.targetMode}};
        good = good &&
               output.startTag(relationship,
                               {.prefix = {}, .bindings = {}, .attributes = attributes}) &&
               output.endTag(relationship, {});
    }
    return good && output.endTag(root, {});
}
