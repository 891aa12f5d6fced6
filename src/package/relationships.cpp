/*
 * Turns the XML of a relationships part into checked relationships. A caller gets the stream from
 * open() and starts the parse; the reader's events pass through the markup compatibility filter to
 * beginElement(), which fills one structure from the attributes. element() then resolves the
 * target, looks up its content type and hands the result to the derived class. Malformed or
 * repeated Ids throw, while the refusals further on record an event and fail the parse by their
 * return value.
 */
#include "package/relationships.h"

#include "package/package.h"

namespace {

using Ids = std::unordered_set<std::u16string>;

// Takes the value as it stands; the target and its mode are judged later, in element().
void parseText(const xmlReader&, std::u16string_view value, cmnString& field, void*) {
    field = cmnString(value);
}

// No position is special: "1a" passes as "R1" does, but "R 1" does not. The last argument is the
// set of Ids seen so far, which beginElement() passes through the schema.
void parseId(const xmlReader& reader, std::u16string_view value, cmnString& field, void* ids) {
    static constexpr char location[] = "opcPart::ParseRelationID";
    for (const char16_t c : value) {
        const char16_t lower = cmnLower(c);
        if (!(lower >= u'a' && lower <= u'z') && !(c >= u'0' && c <= u'9') && c != u'-' &&
            c != u'.' && c != u'_')
            cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecordAndThrow, location,
                             "%ls[%u]: Malformed relationship Id; id: %ls", reader.name(),
                             reader.line(), value);
    }
    // The value goes in unfolded, so "R1" and "r1" are two Ids.
    if (!static_cast<Ids*>(ids)->emplace(value).second)
        cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, location,
                         "%ls[%u]: Duplicate relationship Ids are not allowed; id: %ls",
                         reader.name(), reader.line(), value);
    field = cmnString(value);
}

using Element = opcRelationshipElement;
// TargetMode alone may be absent; its field then keeps the "Internal" that the structure starts
// with.
constexpr xmlAttributeRow rows[] = {
    xmlRow<&Element::type, parseText>(u"Type", xmlNsNone, xmlRequired),
    xmlRow<&Element::target, parseText>(u"Target", xmlNsNone, xmlRequired),
    xmlRow<&Element::id, parseId>(u"Id", xmlNsNone, xmlRequired),
    xmlRow<&Element::targetMode, parseText>(u"TargetMode"),
};
constexpr xmlAttributesDef_t schema(rows);

}  // namespace

// The source must have a package. The reader takes the namespaces from package_, which therefore
// has to be declared before xml_. The filter gets this object before the derived class is
// constructed, so no callback may come before parse().
opcRelationshipElements::opcRelationshipElements(const opcPart& source, cmnStream* stream,
                                                 const char* location)
    : source_(source),
      package_(*source.package()),
      location_(location),
      xml_(source.relationshipsUri(), stream, package_.namespaces, xmlSkipText | xmlSkipComments),
      filter_(source, {xmlNsRelationships, xmlNsCompatibility}, *this) {}

uint32_t opcRelationshipElements::beginElement(const xmlName_t& name, xmlDeclarations,
                                               const xmlAttributes& attributes, void*) {
    if (!name.is(xmlNsRelationships, u"Relationship"))
        return xmlContinue;
    // Made anew for each element, so that a mode given in one does not carry over to the next.
    Element written;
    return schema.parse(xml_, attributes, &written, nullptr, &ids_) ? element(written)
                                                                    : uint32_t{xmlFail};
}

cmnRef<cmnStream> opcRelationshipReader::open(const opcPart& source, uint32_t mode,
                                              const Messages& messages) {
    opcPackage& package = *source.package();
    const cmnString name = source.relationshipsUri();
    cmnRef<cmnStream> stream = package.archive.partOpen(name, mode);
    // Having no relationships is no failure, so this comes before the content type is asked for.
    if (!stream)
        return {};
    // Set by a successful lookup only; the other outcome throws before it is read.
    uint32_t kind;
    if (!package.contentTypes.find(name, kind))
        cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecordAndThrow, messages.location,
                         messages.untyped, name);
    if (kind != opcKindRelationships)
        cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, messages.location,
                         messages.mistyped, name);
    return stream;
}

uint32_t opcRelationshipReader::element(const opcRelationshipElement& written) {
    static constexpr char location[] = "opcPart::ParseRelationPartUri";
    if (written.targetMode != u"Internal")
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Relationship leads out of the package; mode: %ls, uri: %ls",
                      xmlExcerpt(written.targetMode), xmlExcerpt(written.target));
    opcRelationship found{written.type, {}, opcKindUnknown};
    try {
        // In "/Pages/1.fpage", the target "../a.png" becomes "/a.png". A malformed one throws,
        // which is turned into a refusal so that the event names the document and line.
        found.target = source_.resolvePartUri(written.target);
    } catch (const cmnException&) {
        return refuseAt(location, cmnAboutParts, cmnNotFound,
                        "%ls[%u]: Could not resolve part name from referencing part; uri: %ls",
                        written.target);
    }
    // The content type follows from the name, so this does not show that the target exists.
    // Whoever needs the part must check, as thumbnail() does.
    if (!package_.contentTypes.find(found.target, found.kind))
        return refuseAt(location, cmnAboutParts, cmnInvalid,
                        "%ls[%u]: Failed to resolve content type for referenced part; uri: %ls",
                        found.target);
    return relationship(found);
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
    // Set once all checks have passed. The flag lasts as long as the reader, which serves a single
    // source part, so the limit holds for that part.
    hasThumbnail_ = true;
    return xmlContinue;
}

// An unknown type is no error, but its target may still be forbidden. Derived classes have to pass
// such relationships here for that rule to be applied.
uint32_t opcRelationshipReader::ignore(const opcRelationship& found) {
    if (found.kind != opcKindRelationships)
        return xmlContinue;
    return refuse(cmnAboutContent, cmnInvalid,
                  "%ls[%u]: Relationship parts may not have relationships [M1.25a]; uri: %ls",
                  found.target);
}
