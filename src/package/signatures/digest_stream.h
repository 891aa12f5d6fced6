#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/memory.h"
#include "foundation/stream.h"

union Hash_state;

using dsBytes = std::vector<uint8_t, cmnAllocator<uint8_t>>;
using dsDigest = std::array<uint8_t, 20>;

// A stream that can only be written, and keeps nothing but the SHA-1 digest of what it was given.
// One stream makes one digest.
class dsDigestSHA1 final : public cmnStream {
  public:
    dsDigestSHA1();
    ~dsDigestSHA1() override;

    // Of all that was written, be it nothing. Closes the stream.
    const dsDigest& digest();

    bool write(const void* buffer, uint32_t n, uint32_t* put) override;
    bool close() override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override { return peek(buffer, n, got); }
    int64_t seek(int64_t offset, uint32_t origin) override;

  private:
    std::unique_ptr<Hash_state> hash_;  // null once closed
    dsDigest digest_{};
};
