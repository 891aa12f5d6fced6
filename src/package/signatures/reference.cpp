#include "package/signatures/reference.h"

#include <algorithm>

#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "package/markup_compatibility.h"
#include "package/package.h"

namespace {

constexpr char location[] = "dsSignature::ParseSignature::validateReference";

// The name of the part that a URI refers to, whose content type must be the one that it states.
std::u16string_view partOf(const opcPart& signature, std::u16string_view uri, uint32_t& kind) {
    const auto require = [&](bool good, const char* format, const auto&... args) {
        if (!good)
            cmnErrorLog::Add(5, 1, cmnRecordAndThrow, location, format, signature.name(),
                             xmlExcerpt(args)...);
    };
    constexpr std::u16string_view query = u"?ContentType=";
    const size_t mark = uri.find(u'?');
    require(mark != uri.npos, "%ls: Content type missing from Reference URI; uri: %ls", uri);
    require(uri.substr(mark).starts_with(query),
            "%ls: Content type missing from reference URI; uri: %ls", uri);
    const std::u16string_view part = uri.substr(0, mark), stated = uri.substr(mark + query.size());
    std::u16string_view type;
    require(signature.package()->contentTypes.find(part, kind, &type),
            "%ls: Failed to resolve content type for referenced part; uri: %ls", part);
    require(type == stated,
            "%ls: content type for referenced part does not match stated; uri: %ls, type: %ls",
            part, stated);
    return part;
}

// A signature may vouch that a part has no relationships.
cmnRef<cmnStream> openPart(const opcPart& signature, std::u16string_view part, uint32_t kind) {
    static constexpr std::u16string_view none =
        u"<Relationships xmlns=\"http://schemas.openxmlformats.org/package/2006/relationships\"/>";
    if (cmnRef<cmnStream> stream =
            signature.package()->archive.partOpen(part, opcOpenRead | opcOpenForward))
        return stream;
    if (kind != opcKindRelationships)
        cmnErrorLog::Add(0, 2, cmnRecordAndThrow, location,
                         "%ls: Referenced part not found in package; uri: %ls", signature.name(),
                         xmlExcerpt(part));
    return cmnMake<cmnStreamMem>(std::string_view(reinterpret_cast<const char*>(none.data()),
                                                  none.size() * sizeof(char16_t)));
}

bool transform(const opcPart& signature, std::u16string_view part, cmnStream* source,
               const dsReference& reference, cmnStream& output) {
    xmlNamespaceTbl& table = signature.package()->namespaces;
    xmlReader reader(part, source, table, xmlExact);
    dsTransformC14n canonical(output, table, *reference.form);
    if (!reference.selection)
        return reader.parse(canonical) == xmlParseDone;
    dsTransformRelations relations(*reference.selection, canonical);
    opcMarkup filter(signature, {xmlNsRelationships, xmlNsCompatibility}, relations);
    return reader.parse(filter) == xmlParseDone;
}

}  // namespace

dsResult dsReferenceValidator::validateReference(const opcPart& signature,
                                                 const dsReference& reference) {
    if (signature.package()->cancelled())
        return dsNotValidated;
    uint32_t kind;
    const std::u16string_view part = partOf(signature, reference.uri, kind);
    const std::optional<dsDigest> digest = digestOf(signature, part, kind, reference);
    if (!digest)
        return dsNotValidated;
    if (std::ranges::equal(*digest, reference.digest))
        return dsValid;
    cmnErrorLog::Add(14, 1, cmnRecord, location,
                     "%ls: Digest mismatch on referenced part; uri: %ls", signature.name(),
                     xmlExcerpt(part));
    return dsInvalid;
}

std::optional<dsDigest> dsReferenceValidator::digestOf(const opcPart& signature,
                                                       std::u16string_view part, uint32_t kind,
                                                       const dsReference& reference) {
    Known& known = parts_[platformNarrow(opcFolded(part))];
    if (!reference.form && known.plain)
        return known.plain;

    const cmnRef<cmnStream> source = openPart(signature, part, kind);
    dsDigestSHA1 sha1;
    if (!reference.form) {
        if (sha1.copyAll(source.get()))
            known.plain = sha1.digest();
        return known.plain;
    }
    if (std::exchange(known.parsed, true)) {
        uint64_t size;
        if (!source->getSize(&size) ||
            size > signature.package()->options().signedRereading - reread_)
            return {};
        reread_ += size;
    }
    if (!transform(signature, part, source.get(), reference, sha1))
        return {};
    return sha1.digest();
}
