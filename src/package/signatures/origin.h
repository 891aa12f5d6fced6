#pragma once

#include "package/part.h"
#include "package/signatures/result.h"

// Where the signatures of a package start. The part has no content; its relationships lead to one
// signature part for each signature.
//
// Validation shows that what is signed has not changed since. It does not tell whether the signer
// can be trusted, nor whether all that is printed is signed.
class dsOrigin : public opcPartManaged {
  public:
    dsOrigin(const char16_t* name, opcPackage* package)
        : opcPartManaged(name, opcKindSignatureOrigin, package) {}

    // Makes the signature parts the related ones, once. False after an event, or when the job was
    // cancelled.
    bool load() override { return digest(); }
    bool digest();
    // Validates the signatures in order, up to the first that fails; valid when there are none.
    // Throws nothing.
    dsResult validate();

  private:
    class Reading;
};
