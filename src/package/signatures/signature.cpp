// What a signed part prints depends on the digested bytes and on nothing else; what a signer
// vouches for and is not checked here makes the signature "not validated".
//
// A signature is a chain of digests. The signer's key signs SignedInfo, which holds the digest of
// the package Object, whose Manifest holds the digests of the parts. SignedInfo itself says in
// which canonical form it is to be digested, so the part is read twice: up to there, and then
// whole.
#include "package/signatures/signature.h"

#include "foundation/attempt.h"
#include "package/package.h"
#include "package/relationships.h"
#include "package/signatures/signature_parser.h"

static constexpr char location[] = "dsSignature::validate";

class dsSignature::ParseRelations final : public opcRelationshipReader {
  public:
    ParseRelations(dsSignature& signature, cmnStream* stream)
        : opcRelationshipReader(signature, stream, where), signature_(signature) {}

  private:
    static constexpr char where[] = "dsSignature::ParseRelations::beginElement";

    uint32_t relationship(const opcRelationship& found) override {
        if (!cmnEqualNoCase(found.type, opcRelCertificate))
            return xmlContinue;
        if (found.kind != opcKindCertificate)
            return refuse(cmnAboutContent, cmnInvalid,
                          "%ls[%u]: Invalid content type for a digital signature certificate");
        opcPart* certificate = package_.parts.partGet(found.target.c_str(), found.kind, &package_);
        if (!certificate)
            cmnFail(cmnAboutParts, cmnNotFound, where,
                    "Cannot reference Digital Signature Certifcate; uri: %ls", found.target);
        return certificate && signature_.relate(certificate) ? xmlContinue : xmlFail;
    }

    dsSignature& signature_;
};

bool dsSignature::digestRelations() {
    static constexpr opcRelationshipReader::Messages messages = {
        "dsSignature::digestRelations", "%ls: Failed to resolve signature relationship part type",
        "%ls: Signature relationship part does not have relationship content type [M1.30b]."};
    const cmnRef<cmnStream> stream = opcRelationshipReader::open(*this, opcOpenRead, messages);
    return !stream || ParseRelations(*this, stream.get()).parse() == xmlParseDone;
}

// An xmlParseResult.
uint32_t dsSignature::read(ParseBase& consumer) {
    const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
    if (!stream)
        cmnErrorLog::Add(cmnAboutParts, cmnNotTransferred, cmnRecordAndThrow, location,
                         "Could not open signature part; uri: %ls", name());
    return xmlReader(name(), stream.get(), package()->namespaces, xmlExact).parse(consumer);
}

dsResult dsSignature::check(dsReferenceValidator& references) {
    ParseSignedInfo first;
    if (!digestRelations() || read(first) != xmlParseStopped)
        return dsNotValidated;
    ParseSignature second(*this, references, first.forms());
    const bool whole = read(second) == xmlParseDone;
    return whole || second.result() == dsInvalid ? second.result() : dsNotValidated;
}

dsResult dsSignature::validate(dsReferenceValidator& references) {
    if (has(opcPartLoaded))
        return result_;
    cmnErrorLog* const log = cmnErrorLog::active();
    const uint32_t events = log ? log->count() : 0;
    try {
        result_ = check(references);
    } catch (const std::exception& failure) {
        cmnCaught(location, failure);
    }
    // A report of invalid signatures must not pass this one over.
    if (result_ != dsValid && log && log->count() == events)
        log->addEvent(cmnAboutSignatures, cmnInvalid, cmnRecord, location,
                      "%ls: Signature could not be validated", name());
    set(opcPartLoaded);
    return result_;
}
