// Byte streams over memory, files and parts of other streams, a digesting stream, and the readers
// and writers of big-endian numbers on top of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "color/core/object.h"

enum class CmmSeek { Start, Current, End };

class CmmStream {
  public:
    virtual ~CmmStream() = default;

    // Both return how many bytes were moved; fewer than asked for only at the end of the data.
    virtual size_t read(void* to, size_t count) = 0;
    virtual size_t write(const void* from, size_t count) = 0;
    // An offset from the end counts backwards: 4 is four bytes before the end.
    virtual CmmStatus seek(int64_t offset, CmmSeek origin) = 0;
    virtual uint64_t tell() const = 0;
    virtual bool atEnd() const = 0;

    // All bytes, or CMM_READ_FAILED / CMM_WRITE_FAILED.
    CmmStatus readAll(void* to, size_t count);
    CmmStatus writeAll(const void* from, size_t count);
};

// Reads and writes memory of a fixed length. A write that does not fit writes nothing.
class CmmMemStream : public CmmStream {
  public:
    // Over the caller's bytes, which must outlive the stream.
    explicit CmmMemStream(std::span<uint8_t> bytes);
    // Read only: every write fails.
    explicit CmmMemStream(std::span<const uint8_t> bytes);
    // Over zeroed bytes of its own.
    explicit CmmMemStream(size_t length);

    size_t read(void* to, size_t count) override;
    size_t write(const void* from, size_t count) override;
    CmmStatus seek(int64_t offset, CmmSeek origin) override;
    uint64_t tell() const override { return position_; }
    bool atEnd() const override { return position_ >= bytes_.size(); }
    std::span<const uint8_t> bytes() const { return bytes_; }

  private:
    std::vector<uint8_t> own_;
    std::span<const uint8_t> bytes_;
    uint8_t* writable_ = nullptr;
    uint64_t position_ = 0;
};

// The values are those of the modes in which callers ask for files.
enum class CmmFileMode : uint32_t {
    Read = 0,
    Write = 1,
    Update = 2,  // creates the file when there is none
    Append = 3,
    AppendRead = 4,
};

class CmmFileStream : public CmmStream {
  public:
    ~CmmFileStream() override;
    CmmFileStream() = default;
    CmmFileStream(const CmmFileStream&) = delete;
    CmmFileStream& operator=(const CmmFileStream&) = delete;

    // CMM_OPEN_FAILED, CMM_OK, or CMM_FILE_CREATED when an update made a new file.
    CmmStatus open(const std::string& path, CmmFileMode mode);
    void close();

    size_t read(void* to, size_t count) override;
    size_t write(const void* from, size_t count) override;
    CmmStatus seek(int64_t offset, CmmSeek origin) override;
    uint64_t tell() const override;
    bool atEnd() const override;

  private:
    std::FILE* file_ = nullptr;
};

// A window of another stream, which must outlive it and is moved by it.
class CmmRangeStream : public CmmStream {
  public:
    CmmRangeStream(CmmStream& parent, uint64_t offset, uint64_t length);

    size_t read(void* to, size_t count) override;
    size_t write(const void* from, size_t count) override;
    CmmStatus seek(int64_t offset, CmmSeek origin) override;
    uint64_t tell() const override { return position_; }
    bool atEnd() const override { return position_ >= length_; }

  private:
    CmmStream& parent_;
    uint64_t offset_;
    uint64_t length_;
    uint64_t position_ = 0;
    bool lost_ = false;  // the parent could not be moved to the position
};

using CmmDigest = std::array<uint8_t, 16>;

// Digests what is written to it (MD5, RFC 1321); reads fail.
class CmmMd5Stream : public CmmStream {
  public:
    size_t read(void*, size_t) override { return 0; }
    size_t write(const void* from, size_t count) override;
    CmmStatus seek(int64_t, CmmSeek) override { return CMM_UNSUPPORTED; }
    uint64_t tell() const override { return length_; }
    bool atEnd() const override { return true; }

    // The digest of everything written so far; more may be written afterwards.
    CmmDigest digest() const;

  private:
    void transform(const uint8_t* block);

    std::array<uint32_t, 4> state_{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint64_t length_ = 0;
    std::array<uint8_t, 64> block_{};
};

// How numbers are stored, and how sample arrays hold them in memory.
enum CmmValueType : uint32_t {
    CMM_VALUE_U8 = 32,
    CMM_VALUE_S8 = 64,
    CMM_VALUE_BITS = 96,  // raw bytes
    CMM_VALUE_U16 = 128,
    CMM_VALUE_S16 = 160,
    CMM_VALUE_U32 = 192,
    CMM_VALUE_FIXED = 224,   // signed, a given number of fraction bits
    CMM_VALUE_WORD = 256,    // u32 that no conversion of samples knows
    CMM_VALUE_S15F16 = 288,  // s15Fixed16Number
    CMM_VALUE_FLOAT = 352,
    CMM_VALUE_DOUBLE = 384,
};

// Bytes of one stored value: 1, 2, 4 or 8.
uint32_t CmmValueBytes(CmmValueType type);

// Between big-endian and host order, either way; source and destination may be the same.
void CmmSwapValues(const void* source, void* destination, CmmValueType type, size_t count);

// Reads count big-endian values into host order. CMM_READ_FAILED when the data end earlier; the
// values that were there are then in place and the others untouched. A null destination skips.
CmmStatus CmmStreamReadValues(CmmStream& stream, void* destination, CmmValueType type,
                              size_t count);
CmmStatus CmmStreamWriteValues(CmmStream& stream, const void* source, CmmValueType type,
                               size_t count);

inline CmmStatus CmmReadU32(CmmStream& stream, uint32_t& value) {
    return CmmStreamReadValues(stream, &value, CMM_VALUE_WORD, 1);
}
inline CmmStatus CmmWriteU32(CmmStream& stream, uint32_t value) {
    return CmmStreamWriteValues(stream, &value, CMM_VALUE_WORD, 1);
}

constexpr uint16_t CmmBigEndian16(const uint8_t* bytes) {
    return uint16_t(bytes[0] << 8 | bytes[1]);
}
constexpr uint32_t CmmBigEndian32(const uint8_t* bytes) {
    return uint32_t(CmmBigEndian16(bytes)) << 16 | CmmBigEndian16(bytes + 2);
}

// Where a profile lies: in memory, or in a file when there are no data.
struct CmmSource {
    std::span<const uint8_t> data;
    std::string path;
};

// A stream over a source. An ICC profile in memory ends where it says so, never beyond the data;
// everything else is as long as the data.
CmmStatus CmmSourceStreamOpen(std::unique_ptr<CmmStream>& stream, const CmmSource& source);
