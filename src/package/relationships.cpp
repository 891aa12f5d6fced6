#include "package/relationships.h"

#include "package/package.h"

struct opcRelationshipSchema {
    static void text(const xmlReader&, std::u16string_view value, cmnString& field, void*) {
        field = cmnString(value);
    }

    static void id(const xmlReader& reader, std::u16string_view value, cmnString& field,
                   void* context) {
        static constexpr char location[] = "opcPart::ParseRelationID";
        for (const char16_t c : value) {
            const char16_t lower = cmnLower(c);
            if (!(lower >= u'a' && lower <= u'z') && !(c >= u'0' && c <= u'9') && c != u'-' &&
                c != u'.' && c != u'_')
                cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecordAndThrow, location,
                                 "%ls[%u]: Malformed relationship Id; id: %ls", reader.name(),
                                 reader.line(), value);
        }
        if (!static_cast<opcRelationshipReader*>(context)->ids_.emplace(value).second)
            cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, location,
                             "%ls[%u]: Duplicate relationship Ids are not allowed; id: %ls",
                             reader.name(), reader.line(), value);
        field = cmnString(value);
    }

    static void target(const xmlReader& reader, std::u16string_view value, opcRelationship& field,
                       void* context) {
        static constexpr char location[] = "opcPart::ParseRelationPartUri";
        const opcPart& source = static_cast<opcRelationshipReader*>(context)->source_;
        try {
            field.uri = cmnString(value);
            field.target = source.resolvePartUri(value);
        } catch (const cmnException&) {
            cmnErrorLog::Add(cmnAboutParts, cmnNotFound, cmnRecordAndThrow, location,
                             "%ls[%u]: Could not resolve part name from referencing part; uri: %ls",
                             reader.name(), reader.line(), value);
        }
        if (!source.package()->contentTypes.find(field.target, field.kind))
            cmnErrorLog::Add(
                cmnAboutParts, cmnInvalid, cmnRecordAndThrow, location,
                "%ls[%u]: Failed to resolve content type for referenced part; uri: %ls",
                reader.name(), reader.line(), field.target);
    }
};

namespace {

struct Record {
    opcRelationship relationship;
    cmnString type;
    cmnString id;
};

constexpr xmlAttributeRow rows[] = {
    xmlRow<&Record::type, opcRelationshipSchema::text>(u"Type", xmlNsNone, xmlRequired),
    xmlRow<&Record::relationship, opcRelationshipSchema::target>(u"Target", xmlNsNone, xmlRequired),
    xmlRow<&Record::id, opcRelationshipSchema::id>(u"Id", xmlNsNone, xmlRequired),
};
constexpr xmlAttributesDef_t schema(rows);

}  // namespace

cmnRef<cmnStream> opcRelationshipReader::open(const opcPart& source, uint32_t mode,
                                              const Messages& messages) {
    opcPackage& package = *source.package();
    const cmnString name = source.relationshipsUri();
    cmnRef<cmnStream> stream = package.archive.partOpen(name, mode);
    if (!stream)
        return {};
    uint32_t kind;
    if (!package.contentTypes.find(name, kind))
        cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecordAndThrow, messages.location,
                         messages.untyped, name);
    if (kind != opcKindRelationships)
        cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, messages.location,
                         messages.mistyped, name);
    return stream;
}

opcRelationshipReader::opcRelationshipReader(const opcPart& source, cmnStream* stream,
                                             const char* location)
    : package_(*source.package()),
      source_(source),
      location_(location),
      xml_(source.relationshipsUri(), stream, package_.namespaces, xmlSkipText | xmlSkipComments),
      filter_(source, {xmlNsRelationships, xmlNsCompatibility}, *this) {}

uint32_t opcRelationshipReader::beginElement(const xmlName_t& name, xmlDeclarations,
                                             const xmlAttributes& attributes, void*) {
    if (!name.is(xmlNsRelationships, u"Relationship"))
        return xmlContinue;
    Record record;
    if (!schema.parse(xml_, attributes, &record, nullptr, this))
        return xmlFail;
    record.relationship.type = std::move(record.type);
    record.relationship.id = std::move(record.id);
    return relationship(record.relationship);
}

uint32_t opcRelationshipReader::thumbnail(const opcRelationship& found) {
    if (hasThumbnail_)
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Multiple thumbnail relationships not allowed [M2.36a]");
    if (found.kind != opcKindJpeg && found.kind != opcKindPng)
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Thumbnail must be JPEG or PNG [M2.37a]");
    if (!package_.archive.partExists(found.target))
        return refuse(cmnAboutContent, cmnNotFound,
                      "%ls[%u]: Thumbnail part must exist in package [M2.77b]; uri: %ls",
                      found.target);
    hasThumbnail_ = true;
    return xmlContinue;
}

uint32_t opcRelationshipReader::ignore(const opcRelationship& found) {
    if (found.kind != opcKindRelationships)
        return xmlContinue;
    return refuse(cmnAboutContent, cmnInvalid,
                  "%ls[%u]: Relationship parts may not have relationships [M1.25a]; uri: %ls",
                  found.target);
}
