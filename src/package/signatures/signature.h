#pragma once

#include "package/part.h"
#include "package/signatures/result.h"

class dsReferenceValidator;

// One signature: an XML-Signature document. Its related parts are certificates.
class dsSignature : public opcPartManaged {
  public:
    dsSignature(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindSignature, package) {}

    // Validates once, and keeps the result. Any other than valid comes with an event, unless the
    // job was cancelled. Throws nothing.
    dsResult validate(dsReferenceValidator& references);

    // The consumers of the part's two readings.
    class ParseBase;
    class ParseSignedInfo;
    class ParseSignature;

  private:
    class ParseRelations;
    bool digestRelations();
    uint32_t read(ParseBase& consumer);
    dsResult check(dsReferenceValidator& references);

    dsResult result_ = dsNotValidated;
};

// An X.509 certificate in DER.
class dsCertificate : public opcPartManaged {
  public:
    dsCertificate(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindCertificate, package) {}
};
