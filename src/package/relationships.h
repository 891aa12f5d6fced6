#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>

#include "foundation/text.h"
#include "package/part.h"
#include "package/relationship_types.h"

class xmlAttributes;
class xmlReader;

// One "Relationship" element.
struct opcRelationship {
    cmnString type;
    cmnString target;                // absolute part name
    uint32_t kind = opcKindUnknown;  // the target's, by its content type
};

// Reads the "Relationship" elements of one part's relationships part.
class opcRelationships {
  public:
    // The part whose relationships are read: targets are relative to it.
    explicit opcRelationships(const opcPart& source) : source_(source) {}

    // The element's attributes: Type, Target and Id, all required, no others; Ids are unique in a
    // relationships part. False after an event that says what is wrong; never throws.
    bool parse(const xmlReader& reader, const xmlAttributes& attributes, opcRelationship& out);
    // A part has at most one thumbnail, a JPEG or PNG image of the package. False after an event
    // from `location`, a string literal.
    bool thumbnail(const xmlReader& reader, const opcRelationship& found, const char* location);

  private:
    friend struct opcRelationshipSchema;
    const opcPart& source_;
    std::unordered_set<std::u16string> ids_;
    bool hasThumbnail_ = false;
};
