/*
 * Loads the signature parts that the origin's relationships name and validates them in order.
 * digest() lets Reading relate each signature to the origin, and opcPartLoaded keeps that from
 * happening again after a success. validate() then hands one dsReferenceValidator from signature
 * to signature, so that the closing check of the part names knows all that they refer to. A
 * failure to load comes out as dsNotValidated.
 */
#include "package/signatures/origin.h"

#include "foundation/attempt.h"
#include "package/package.h"
#include "package/relationships.h"
#include "package/signatures/reference.h"
#include "package/signatures/signature.h"

class dsOrigin::Reading final : public opcRelationshipReader {
  public:
    Reading(dsOrigin& origin, cmnStream* stream)
        : opcRelationshipReader(origin, stream, "dsOrigin::beginElement"), origin_(origin) {}

  private:
    uint32_t relationship(const opcRelationship& found) override {
        if (!cmnEqualNoCase(found.type, opcRelSignature))
            return ignore(found);
        if (found.kind != opcKindSignature)
            return refuse(cmnAboutContent, cmnInvalid,
                          "%ls[%u]: Invalid content type for DigitalSignature");
        // The cast gives null for a part of another class as well, so that Reading relates nothing
        // but a dsSignature; the static_cast in validate() relies on this.
        auto* signature = dynamic_cast<dsSignature*>(
            package_.parts.partGet(found.target.c_str(), found.kind, &package_));
        if (!signature)
            return refuse(cmnAboutParts, cmnNotFound,
                          "%ls[%u]: Could not reference DigitalSignature; uri: %ls", found.target);
        if (!origin_.relate(signature))
            return refuse(cmnAboutParts, cmnFailed,
                          "%ls[%u]: Failed to add relationship to part; uri: %ls", found.target);
        return xmlContinue;
    }

    dsOrigin& origin_;
};

bool dsOrigin::digest() {
    static constexpr opcRelationshipReader::Messages messages = {
        "dsOrigin::digest", "%ls: Failed to resolve DigitalSignatureOrigin relationship part type",
        "%ls: DigitalSignatureOrigin relationship part does not have relationship content type "
        "[M1.30b]."};
    if (has(opcPartLoaded))
        return true;
    const bool good = !package()->cancelled() && cmnAttempt(messages.location, [&] {
        const cmnRef<cmnStream> stream = opcRelationshipReader::open(*this, opcOpenRead, messages);
        // No stream counts as loaded, with no signatures to relate.
        return !stream || Reading(*this, stream.get()).parse() == xmlParseDone;
    });
    set(opcPartLoaded, good);
    return good;
}

dsResult dsOrigin::validate() {
    if (!digest())
        return dsNotValidated;
    dsReferenceValidator references;
    for (opcPart* part : related())
        if (const dsResult result = static_cast<dsSignature*>(part)->validate(references);
            result != dsValid)
            return result;
    const bool distinct = cmnAttempt(
        "dsOrigin::validate", [&] { return references.hasDistinctNames(package()->archive); });
    return distinct ? dsValid : dsNotValidated;
}
