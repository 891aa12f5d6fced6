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

// A "Relationship" element as it is written.
struct opcRelationshipElement {
    cmnString id;
    cmnString type;
    cmnString target;  // a URI of any kind
    cmnString targetMode = u"Internal";
};

// Reads the relationships part of one part, and hands each element to the derived class. Type,
// Target and Id are all required, attributes but these and TargetMode refused; Ids are unique in
// the part.
class opcRelationshipElements : public xmlConsumer {
  public:
    // `source`, whose relationships the stream holds, must outlive the reader. Events about single
    // relationships come from `location`, a string literal. Throws as xmlReader does.
    opcRelationshipElements(const opcPart& source, cmnStream* stream, const char* location);

    // As those of xmlReader.
    uint32_t parse() { return xml_.parse(filter_); }
    bool nextPiece() { return xml_.nextPiece(); }
    const char16_t* name() const noexcept { return xml_.name(); }

  protected:
    // Answers as a consumer's callback does.
    virtual uint32_t element(const opcRelationshipElement& written) = 0;

    // Records a message that begins with document and line, and fails the parse.
    template <class... Args>
    uint32_t refuse(cmnEventCategory category, cmnEventCode code, const char* format,
                    const Args&... args) {
        return refuseAt(location_, category, code, format, args...);
    }
    template <class... Args>
    uint32_t refuseAt(const char* location, cmnEventCategory category, cmnEventCode code,
                      const char* format, const Args&... args) {
        cmnErrorLog::Add(category, code, cmnRecord, location, format, name(), xml_.line(), args...);
        return xmlFail;
    }

    // Passes over all elements but "Relationship".
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;

    const opcPart& source_;
    opcPackage& package_;

  private:
    const char* location_;
    xmlReader xml_;
    opcMarkup filter_;
    std::unordered_set<std::u16string> ids_;
};

// A relationship to another part.
struct opcRelationship {
    cmnString type;
    cmnString target;  // absolute part name
    uint32_t kind;     // the target's, by its content type
};

// For those who go where the relationships lead: hands them on with the part that each target
// names. Refuses targets that name none, and those outside of the package.
class opcRelationshipReader : public opcRelationshipElements {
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

    using opcRelationshipElements::opcRelationshipElements;

  protected:
    // Answers as a consumer's callback does, and so do the two below.
    virtual uint32_t relationship(const opcRelationship& found) = 0;

    // A part has at most one thumbnail, a JPEG or PNG image of the package.
    uint32_t thumbnail(const opcRelationship& found);
    // For a type that means nothing to the reader.
    uint32_t ignore(const opcRelationship& found);

  private:
    uint32_t element(const opcRelationshipElement& written) final;

    bool hasThumbnail_ = false;
};
