/*
 * Feeds what is written to SHA-1 and keeps only the running state until closing turns it into the
 * digest.
 */
#include "package/signatures/digest_stream.h"

#include <tomcrypt.h>

dsDigestSHA1::dsDigestSHA1() : cmnStream(cmnWrite), hash_(std::make_unique<hash_state>()) {
    sha1_init(hash_.get());
}

dsDigestSHA1::~dsDigestSHA1() = default;

const dsDigest& dsDigestSHA1::digest() {
    close();
    return digest_;
}

bool dsDigestSHA1::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!hash_)
        return fail(cmnErrorAccess);
    if (n && sha1_process(hash_.get(), static_cast<const uint8_t*>(buffer), n) != CRYPT_OK)
        return failHard(cmnErrorIo);
    *put = n;
    return true;
}

bool dsDigestSHA1::close() {
    // Only the first close finishes the hash; a later one, such as that in digest(), finds null
    // and leaves the digest as it is.
    if (hash_)
        sha1_done(hash_.get(), digest_.data());
    hash_.reset();
    return !failed();
}

bool dsDigestSHA1::peek(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

int64_t dsDigestSHA1::seek(int64_t, uint32_t) {
    fail(cmnErrorUnsupported);
    return -1;
}
