#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/stream.h"

// Convert at most *inBytes bytes into at most *outBytes bytes and give back in both how many were
// consumed and produced. They stop before a sequence that is cut off by the end of the input or for
// which there is no room. UTF-16 is little-endian; no alignment is needed. Stray bytes of UTF-8 are
// dropped, a lone surrogate becomes U+FFFD.
void cmnUtf8ToUtf16(uint32_t* inBytes, const void* in, uint32_t* outBytes, void* out) noexcept;
void cmnUtf16ToUtf8(uint32_t* inBytes, const void* in, uint32_t* outBytes, void* out) noexcept;

enum cmnEncoding : uint32_t {
    cmnEncodingUtf8 = 0,
    cmnEncodingUtf8Marked = 1,
    cmnEncodingUtf16 = 2
};

// Looks at the first three bytes without consuming them. False when there are none.
bool cmnEncodingDetect(cmnStream* stream, uint32_t* encoding);

// A buffered stream whose user reads and writes UTF-16 little-endian bytes and whose link holds the
// named encoding. The position counts the link's bytes.
class cmnTranscode : public cmnStreamBuffered {
  public:
    using cmnStreamBuffered::cmnStreamBuffered;
    virtual const char* encodingName() const = 0;
    // Consumes the byte order mark when the stream stands on one.
    virtual bool skipBom() = 0;

  protected:
    bool skipMark(std::string_view mark);
};

class cmnTranscodeUTF8 : public cmnTranscode {
  public:
    using cmnTranscode::cmnTranscode;
    const char* encodingName() const override { return "utf-8"; }
    bool skipBom() override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    // Takes all bytes but a trailing half character; false when anything else stays unwritten.
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    uint32_t convert(uint8_t* out, uint32_t room);

    char16_t pending_ = 0;  // a low surrogate for which the last read had no room
};

class cmnTranscodeUTF16 : public cmnTranscode {
  public:
    using cmnTranscode::cmnTranscode;
    const char* encodingName() const override { return "utf-16"; }
    bool skipBom() override;
};
