#include "package/relationships.h"

#include "foundation/failure.h"
#include "foundation/xml_reader.h"
#include "package/package.h"

struct opcRelationshipSchema {
    static void text(const xmlReader&, std::u16string_view value, cmnString& field, void*) {
        field = cmnString(value);
    }

    static void id(const xmlReader& reader, std::u16string_view value, cmnString&, void* context) {
        static constexpr char location[] = "opcPart::ParseRelationID";
        for (const char16_t c : value) {
            const char16_t lower = cmnLower(c);
            if (!(lower >= u'a' && lower <= u'z') && !(c >= u'0' && c <= u'9') && c != u'-' &&
                c != u'.' && c != u'_')
                cmnErrorLog::Add(2, 1, cmnRecordAndThrow, location,
                                 "%ls[%u]: Malformed relationship Id; id: %ls", reader.name(),
                                 reader.line(), value);
        }
        if (!static_cast<opcRelationships*>(context)->ids_.emplace(value).second)
            cmnErrorLog::Add(5, 1, cmnRecordAndThrow, location,
                             "%ls[%u]: Duplicate relationship Ids are not allowed; id: %ls",
                             reader.name(), reader.line(), value);
    }

    static void target(const xmlReader& reader, std::u16string_view value, opcRelationship& field,
                       void* context) {
        static constexpr char location[] = "opcPart::ParseRelationPartUri";
        const opcPart& source = static_cast<opcRelationships*>(context)->source_;
        try {
            field.target = source.resolvePartUri(value);
        } catch (const cmnException&) {
            cmnErrorLog::Add(0, 2, cmnRecordAndThrow, location,
                             "%ls[%u]: Could not resolve part name from referencing part; uri: %ls",
                             reader.name(), reader.line(), value);
        }
        if (!source.package()->contentTypes.find(field.target, field.kind))
            cmnErrorLog::Add(
                0, 1, cmnRecordAndThrow, location,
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

bool opcRelationships::parse(const xmlReader& reader, const xmlAttributes& attributes,
                             opcRelationship& out) {
    Record record;
    if (!schema.parse(reader, attributes, &record, nullptr, this))
        return false;
    out = std::move(record.relationship);
    out.type = std::move(record.type);
    return true;
}

bool opcRelationships::thumbnail(const xmlReader& reader, const opcRelationship& found,
                                 const char* location) {
    const auto refuse = [&](uint32_t code, const char* format) {
        cmnErrorLog::Add(5, code, cmnRecord, location, format, reader.name(), reader.line(),
                         found.target);
        return false;
    };
    if (hasThumbnail_)
        return refuse(1, "%ls[%u]: Multiple thumbnail relationships not allowed [M2.36a]");
    if (found.kind != opcKindJpeg && found.kind != opcKindPng)
        return refuse(1, "%ls[%u]: Thumbnail must be JPEG or PNG [M2.37a]");
    if (!source_.package()->archive.partExists(found.target))
        return refuse(2, "%ls[%u]: Thumbnail part must exist in package [M2.77b]; uri: %ls");
    hasThumbnail_ = true;
    return true;
}
