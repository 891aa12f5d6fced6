#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "foundation/xml_reader.h"

class dsTransformC14n;

// The relationships that a signature covers: those with one of the Ids or one of the types.
struct dsSelection {
    std::set<std::u16string, std::less<>> ids;
    std::set<std::u16string, std::less<>> types;
};

// Reduces a relationships part to what a signature covers, so that other relationships may come and
// go: the selected ones in the order of their Ids, each with its TargetMode, without prefixes, text
// and comments. Stands behind an opcMarkup. Fails without an event for a part that holds anything
// but "Relationship" elements with an Id, and for one that leaves out a relationship whose type
// differs from a selected one only in letter case.
class dsTransformRelations final : public xmlConsumer {
  public:
    // Both must outlive it.
    dsTransformRelations(const dsSelection& selection, dsTransformC14n& output);

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;

  private:
    uint32_t select(const xmlAttributes& attributes);
    uint32_t startTag(const xmlName_t& name, const xmlAttributes& attributes);

    const dsSelection& selection_;
    dsTransformC14n& output_;
    std::set<std::u16string> foldedTypes_;  // the selected ones in lower case
    uint32_t depth_ = 0;
    std::multimap<std::u16string, xmlAttributes> selected_;  // by Id
};
