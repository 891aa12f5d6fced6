#pragma once

#include <cstdint>

// What became of a signature, or of one of its checks.
enum dsResult : uint32_t {
    dsValid = 0,         // every check was made, and passed
    dsNotValidated = 1,  // one could not be made: malformed, missing, unsupported
    dsInvalid = 2,       // a digest or the signature value is not what it should be
};
