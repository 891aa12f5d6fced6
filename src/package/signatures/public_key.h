#pragma once

#include <cstdint>
#include <span>

#include "package/signatures/digest_stream.h"
#include "package/signatures/result.h"

enum class dsSignatureMethod { RsaSha1, DsaSha1 };

// Whether `value` signs the digest under the public key of an X.509 certificate in DER. Not
// validated when the certificate holds no key for the method, or none of 512 to 16,384 bits.
// Nothing else of the certificate is looked at: neither its dates nor who has issued it. Records no
// event.
dsResult dsVerify(std::span<const uint8_t> certificate, dsSignatureMethod method,
                  const dsDigest& digest, std::span<const uint8_t> value);
