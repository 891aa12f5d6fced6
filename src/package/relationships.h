#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>

#include "foundation/failure.h"
#include "foundation/text.h"
#include "foundation/xml_reader.h"
#include "package/markup_compatibility.h"
#include "package/part.h"
#include "package/relationship_types.h"

// One "Relationship" element.
struct opcRelationship {
    cmnString id;
    cmnString type;
    cmnString uri;                   // the target's, as it is written
    cmnString target;                // absolute part name
    uint32_t kind = opcKindUnknown;  // the target's, by its content type
};

// Reads the relationships part of one part, and hands each relationship to the derived class. Type,
// Target and Id are all required, other attributes refused; Ids are unique in the part.
class opcRelationshipReader : public xmlConsumer {
  public:
    // Events about a relationships part, whose name they are given.
    struct Messages {
        const char* location;
        const char* untyped;   // the package names no content type for it
        const char* mistyped;  // or another one
    };
    // The relationships part of `source` in a mode of opcOpenMode, wherever it lies in the archive;
    // null when there is none. Throws after one of the messages.
    static cmnRef<cmnStream> open(const opcPart& source, uint32_t mode, const Messages& messages);

    // Targets are relative to `source`, which must outlive the reader. Events about single
    // relationships come from `location`, a string literal. Throws as xmlReader does.
    opcRelationshipReader(const opcPart& source, cmnStream* stream, const char* location);

    // As those of xmlReader.
    uint32_t parse() { return xml_.parse(filter_); }
    bool nextPiece() { return xml_.nextPiece(); }
    const char16_t* name() const noexcept { return xml_.name(); }

  protected:
    // Answers as a consumer's callback does, and so do the three below.
    virtual uint32_t relationship(const opcRelationship& found) = 0;

    // A part has at most one thumbnail, a JPEG or PNG image of the package.
    uint32_t thumbnail(const opcRelationship& found);
    // For a type that means nothing to the reader.
    uint32_t ignore(const opcRelationship& found);
    // Records a message that begins with document and line, and fails the parse.
    template <class... Args>
    uint32_t refuse(cmnEventCategory category, cmnEventCode code, const char* format,
                    const Args&... args) {
        cmnErrorLog::Add(category, code, cmnRecord, location_, format, name(), xml_.line(),
                         args...);
        return xmlFail;
    }

    // Passes over all elements but "Relationship".
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;

    opcPackage& package_;

  private:
    friend struct opcRelationshipSchema;
    const opcPart& source_;
    const char* location_;
    xmlReader xml_;
    opcMarkup filter_;
    std::unordered_set<std::u16string> ids_;
    bool hasThumbnail_ = false;
};
