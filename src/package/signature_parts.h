#pragma once

#include "package/part.h"

enum dsResult : uint32_t {
    dsValid = 0,
    dsNotValidated = 1,
    dsInvalid = 2,
};

// The parts of digital signatures. The origin leads to one signature part for each signature, which
// may lead to certificates.
class dsOrigin : public opcPartManaged {
  public:
    dsOrigin(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindSignatureOrigin, package) {}
    // Validates every signature of the package, up to the first that fails.
    dsResult validate();
};

class dsSignature : public opcPartManaged {
  public:
    dsSignature(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindSignature, package) {}
};

class dsCertificate : public opcPartManaged {
  public:
    dsCertificate(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindCertificate, package) {}
};
