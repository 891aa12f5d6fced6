// DER writes every value as a tag, a length and that many bytes. The way to a certificate's key:
//
//   SEQUENCE {                                     the certificate
//     SEQUENCE {                                   what its issuer has signed
//       [0] version (optional), serial number, algorithm, issuer, validity, subject,
//       SEQUENCE {
//         SEQUENCE { OBJECT IDENTIFIER, parameters }     DSA: SEQUENCE { p, q, g }
//         BIT STRING } ...                               DSA: y; RSA: SEQUENCE { n, e }
//
// The numbers are measured before the library sees them: their sizes decide how long it computes.
#include "package/signatures/public_key.h"

#define LTM_DESC
#include <tomcrypt.h>

#include <algorithm>

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t shortestModulus = 512 / 8;
constexpr size_t longestModulus = 16384 / 8;
constexpr size_t longestExponent = 256 / 8;
constexpr size_t dsaNumberSize = 20;  // of q, and of r and s in the value

constexpr uint8_t rsaIdentifier[] = {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x01, 0x01};
constexpr uint8_t dsaIdentifier[] = {0x2A, 0x86, 0x48, 0xCE, 0x38, 0x04, 0x01};

enum Tag : uint8_t { Integer = 2, BitString = 3, Identifier = 6, Sequence = 0x30, Version = 0xA0 };

// Takes values from the front of a run of them. What is not there, or has another tag, is empty.
class Der {
  public:
    explicit Der(Bytes bytes) : rest_(bytes) {}

    Bytes take(Tag tag) {
        if (rest_.size() < 2 || rest_[0] != tag)
            return {};
        size_t length = rest_[1], start = 2;
        if (length & 0x80) {  // tells how many bytes the length has
            start += length & 0x7F;
            if (start > std::min<size_t>(rest_.size(), 6))
                return {};
            length = 0;
            for (size_t i = 2; i < start; ++i)
                length = length << 8 | rest_[i];
        }
        if (length > rest_.size() - start)
            return {};
        const Bytes content = rest_.subspan(start, length);
        rest_ = rest_.subspan(start + length);
        return content;
    }
    Der sequence() { return Der(take(Sequence)); }
    // Without leading zeros.
    Bytes number() {
        Bytes bytes = take(Integer);
        while (!bytes.empty() && !bytes[0])
            bytes = bytes.subspan(1);
        return bytes;
    }
    // The values inside a bit string, whose first byte counts the unused bits.
    Der bits() {
        const Bytes bytes = take(BitString);
        return Der(bytes.empty() ? bytes : bytes.subspan(1));
    }

  private:
    Bytes rest_;
};

bool hasSize(Bytes number, size_t least, size_t most) {
    return number.size() >= least && number.size() <= most;
}

// The library's number of SHA-1. Sets the library up, once a process.
int sha1Index() {
    static const int index = [] {
        ltc_mp = ltm_desc;
        return register_hash(&sha1_desc);
    }();
    return index;
}

dsResult verifyRsa(Der key, const dsDigest& digest, Bytes value) {
    Der numbers = key.sequence();
    const Bytes n = numbers.number();
    const Bytes e = numbers.number();
    if (!hasSize(n, shortestModulus, longestModulus) || !hasSize(e, 1, longestExponent))
        return dsNotValidated;
    if (value.size() != n.size())
        return dsInvalid;
    rsa_key rsa;
    if (rsa_set_key(n.data(), n.size(), e.data(), e.size(), nullptr, 0, &rsa) != CRYPT_OK)
        return dsNotValidated;
    int verified = 0;
    const int status = rsa_verify_hash_ex(value.data(), value.size(), digest.data(), digest.size(),
                                          LTC_PKCS_1_V1_5, sha1Index(), 0, &verified, &rsa);
    rsa_free(&rsa);
    return status == CRYPT_OK && verified ? dsValid : dsInvalid;
}

// A number of the library.
struct Number {
    explicit Number(Bytes bytes)
        : good(ltc_mp.init(&value) == CRYPT_OK &&
               ltc_mp.unsigned_read(value, const_cast<uint8_t*>(bytes.data()), bytes.size()) ==
                   CRYPT_OK) {}
    Number(const Number&) = delete;
    ~Number() {
        if (value)
            ltc_mp.deinit(value);
    }
    void* value = nullptr;
    bool good;
};

dsResult verifyDsa(Der parameters, Der key, const dsDigest& digest, Bytes value) {
    const Bytes p = parameters.number();
    const Bytes q = parameters.number();
    const Bytes g = parameters.number();
    const Bytes y = key.number();
    if (!hasSize(p, shortestModulus, longestModulus) || q.size() != dsaNumberSize ||
        !hasSize(g, 1, p.size()) || !hasSize(y, 1, p.size()))
        return dsNotValidated;
    if (value.size() != 2 * dsaNumberSize)
        return dsInvalid;
    const Number r(value.first(dsaNumberSize)), s(value.last(dsaNumberSize));
    dsa_key dsa;  // freed by the one of these that fails
    if (!r.good || !s.good ||
        dsa_set_pqg(p.data(), p.size(), q.data(), q.size(), g.data(), g.size(), &dsa) != CRYPT_OK ||
        dsa_set_key(y.data(), y.size(), PK_PUBLIC, &dsa) != CRYPT_OK)
        return dsNotValidated;
    int verified = 0;
    const int status =
        dsa_verify_hash_raw(r.value, s.value, digest.data(), digest.size(), &verified, &dsa);
    dsa_free(&dsa);
    return status == CRYPT_OK && verified ? dsValid : dsInvalid;
}

}  // namespace

dsResult dsVerify(Bytes certificate, dsSignatureMethod method, const dsDigest& digest,
                  Bytes value) {
    Der fields = Der(certificate).sequence().sequence();
    for (const Tag passed : {Version, Integer, Sequence, Sequence, Sequence, Sequence})
        fields.take(passed);
    Der keyInfo = fields.sequence();
    Der algorithm = keyInfo.sequence();
    const Bytes identifier = algorithm.take(Identifier);

    if (sha1Index() < 0)
        return dsNotValidated;
    if (method == dsSignatureMethod::RsaSha1 && std::ranges::equal(identifier, rsaIdentifier))
        return verifyRsa(keyInfo.bits(), digest, value);
    if (method == dsSignatureMethod::DsaSha1 && std::ranges::equal(identifier, dsaIdentifier))
        return verifyDsa(algorithm.sequence(), keyInfo.bits(), digest, value);
    return dsNotValidated;
}
