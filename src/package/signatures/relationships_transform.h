#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>

#include "package/relationships.h"

class dsTransformC14n;

// The relationships that a signature covers: those with one of the Ids or one of the types.
struct dsSelection {
    std::set<std::u16string, std::less<>> ids;
    std::set<std::u16string, std::less<>> types;  // in lower case
};

// Reduces a relationships part to what a signature covers, so that other relationships may come and
// go. It sees the elements that everybody else sees, but doesn't follow them: a signer may cover
// what nobody here can go to.
class dsTransformRelations final : public opcRelationshipElements {
  public:
    // `part` holds the relationships of `source`. All must outlive it.
    dsTransformRelations(const opcPart& source, cmnStream* part, const dsSelection& selection);

    // Reads the part, and writes the selected relationships in the order of their Ids. False when
    // reading or writing fails.
    bool run(dsTransformC14n& output);

  private:
    uint32_t element(const opcRelationshipElement& written) override;

    const dsSelection& selection_;
    std::map<std::u16string, opcRelationshipElement> selected_;  // by Id
};
