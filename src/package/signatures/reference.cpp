/*
 * Checks one reference of a signature: that the part has the stated content type, and that its
 * SHA-1 digest is the one given. partOf() splits the URI, openPart() finds the bytes, and
 * digestOf() hashes them as they are or has transform() write canonical XML into the digest
 * stream. What parts_ keeps between calls saves repeated hashing, limits repeated parsing and
 * tells hasDistinctNames() which names are signed, so that check belongs after the last reference.
 * A bad URI or a missing part throws along with its event.
 */
#include "package/signatures/reference.h"

#include <algorithm>

#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "package/package.h"

namespace {

constexpr char location[] = "dsSignature::ParseSignature::validateReference";

// The name of the part that a URI refers to, whose content type must be the one that it states.
std::u16string_view partOf(const opcPart& signature, std::u16string_view uri, uint32_t& kind) {
    const auto require = [&](bool good, const char* format, const auto&... args) {
        if (!good)
            cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, location, format,
                             signature.name(), xmlExcerpt(args)...);
    };
    constexpr std::u16string_view query = u"?ContentType=";
    const size_t mark = uri.find(u'?');
    require(mark != uri.npos, "%ls: Content type missing from Reference URI; uri: %ls", uri);
    require(uri.substr(mark).starts_with(query),
            "%ls: Content type missing from reference URI; uri: %ls", uri);
    // For "/a/b.xml?ContentType=text/xml" the mark is 8 and the query 13 long, so the part is
    // "/a/b.xml" and the type starts at 21. Both are views into the URI, which must outlive them.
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
        cmnErrorLog::Add(cmnAboutParts, cmnNotFound, cmnRecordAndThrow, location,
                         "%ls: Referenced part not found in package; uri: %ls", signature.name(),
                         xmlExcerpt(part));
    return cmnMake<cmnStreamMem>(std::string_view(reinterpret_cast<const char*>(none.data()),
                                                  none.size() * sizeof(char16_t)));
}

// The keys of parts_ and the names in the archive must go through the same folding, or
// hasDistinctNames() would take a difference in case for another spelling.
std::string lower(std::string_view name) {
    std::string text(name);
    std::ranges::transform(text, text.begin(), [](char c) { return cmnLower(c); });
    return text;
}

// Writes what the signature covers of a part that is read as XML.
bool transform(opcPackage& package, std::u16string_view name, uint32_t kind, cmnStream* part,
               const dsReference& reference, cmnStream& output) {
    dsTransformC14n canonical(output, package.namespaces, *reference.form);
    if (!reference.selection)
        return xmlReader(name, part, package.namespaces, xmlExact).parse(canonical) == xmlParseDone;
    // Of any other part it would leave nothing.
    const cmnString sourceName = opcPart::relationshipsSource(name);
    if (kind != opcKindRelationships || sourceName.empty())
        return false;
    const opcPart source(sourceName.c_str(), opcKindUnknown, &package);
    return dsTransformRelations(source, part, *reference.selection).run(canonical);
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
    // Compares the lengths too, so a stated digest that isn't 20 bytes long is a mismatch.
    if (std::ranges::equal(*digest, reference.digest))
        return dsValid;
    cmnErrorLog::Add(cmnAboutSignatures, cmnInvalid, cmnRecord, location,
                     "%ls: Digest mismatch on referenced part; uri: %ls", signature.name(),
                     xmlExcerpt(part));
    return dsInvalid;
}

std::optional<dsDigest> dsReferenceValidator::digestOf(const opcPart& signature,
                                                       std::u16string_view part, uint32_t kind,
                                                       const dsReference& reference) {
    // The bool counts as 1 or 0 and so drops a leading slash: "/A/B.xml" becomes "a/b.xml". The
    // entry exists from here on, even if no digest comes of it.
    Known& known = parts_[lower(platformNarrow(part.substr(part.starts_with(u'/'))))];
    if (!reference.form && known.plain)
        return known.plain;

    const cmnRef<cmnStream> source = openPart(signature, part, kind);
    dsDigestSHA1 sha1;
    if (!reference.form) {
        // A failed copy leaves plain empty, and a later reference to the part reads it again.
        if (sha1.copyAll(source.get()))
            known.plain = sha1.digest();
        return known.plain;
    }
    // The first parse of a part is free; later ones draw on a budget that all parts share. With a
    // limit of 100 and 60 used, a part of 50 is refused, as 50 > 40, and one of 30 brings reread_
    // to 90. The check keeps reread_ within the limit, so that the subtraction doesn't wrap.
    if (std::exchange(known.parsed, true)) {
        uint64_t size;
        if (!source->getSize(&size) ||
            size > signature.package()->options().signedRereading - reread_)
            return {};
        reread_ += size;
    }
    if (!transform(*signature.package(), part, kind, source.get(), reference, sha1))
        return {};
    return sha1.digest();
}

bool dsReferenceValidator::hasDistinctNames(opcArchive& archive) const {
    std::map<std::u16string, std::string_view> spellings;  // of the signed names, by their meaning
    for (const auto& [name, known] : parts_)
        spellings.try_emplace(opcMeaningOf(name), name);
    bool distinct = true;
    const auto check = [&](std::string_view part) {
        const auto spelling = spellings.find(opcMeaningOf(part));
        // A part clashes when its name means the same as a signed one but is spelled differently,
        // other than in case. No later part sets distinct back to true.
        if (spelling != spellings.end() && spelling->second != lower(part))
            distinct = cmnFail(cmnAboutContent, cmnDuplicate, location,
                               "Part takes the name of a signed one; uri: /%s", part);
    };
    if (!parts_.empty())
        archive.eachPart(check);
    return distinct;
}
