#pragma once

#include <zlib.h>

#include <cstdint>
#include <memory>
#include <string>

#include "foundation/memory.h"
#include "foundation/stream.h"
#include "package/zip_backing.h"

// Whether a member's data agrees with its recorded CRC. Shared by the member and its streams: the
// first that sees all of the data settles it.
class zipCheck {
  public:
    explicit zipCheck(uint32_t recorded) : recorded_(recorded) {}

    bool pending() const { return state_ == State::Pending; }
    bool failed() const { return state_ == State::Failed; }
    // False after an event that names the member.
    bool compare(uint32_t computed, const std::string& name);
    // The same for data that is not deflated.
    bool compare(zipData& data, const std::string& name);
    void fail() { state_ = State::Failed; }

  private:
    enum class State { Pending, Passed, Failed };
    uint32_t recorded_;
    State state_ = State::Pending;
};
using zipCheckRef = std::shared_ptr<zipCheck>;

// How many inflated bytes the streams of one archive may still give up.
using zipAgainRef = std::shared_ptr<uint64_t>;

// A member's data, read. Both streams can be positioned; they know their size, and data that ends
// before it or goes on behind it fails them, with an event that names the member.

// Data as it is.
class opcZipStreamStored : public cmnStream {
  public:
    // Throws when the data can't be opened.
    opcZipStreamStored(zipDataRef data, std::string name);
    ~opcZipStreamStored() override;

    bool getSize(uint64_t* size) override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    zipDataRef data_;
    std::string name_;
};

// Deflated data, decoded. Seeking back by more than a few thousand bytes starts over: who seeks
// much opens the member for random access. Decoding is charged to the meter, so that every read may
// throw.
class opcZipStreamDeflate : public cmnStream {
  public:
    // `size` is that of the decoded data. With a check, the read that reaches the end of
    // damaged data fails. Throws when the data can't be opened.
    opcZipStreamDeflate(zipDataRef data, uint64_t size, std::string name, zipCheckRef check,
                        zipAgainRef again);
    // Settles the check where the reader has stopped before the end.
    ~opcZipStreamDeflate() override;

    bool getSize(uint64_t* size) override;
    // At most 32 KB.
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    uint32_t ahead() const { return aheadEnd_ - aheadBegin_; }
    bool isChecking() const { return check_ && check_->pending(); }
    bool decode(uint8_t* out, size_t n);
    bool feed();
    bool step(uint8_t* out, uint32_t room, uint32_t& made);
    bool startOver();
    bool place();
    bool decodeAhead(uint32_t wanted);
    bool corrupt(int code);

    zipDataRef data_;
    uint64_t size_;
    std::string name_;
    zipCheckRef check_;
    zipAgainRef again_;
    uint32_t restarts_ = 0;
    uint32_t crc_ = 0;  // of the bytes decoded, while the check is pending
    z_stream codec_{};
    uint64_t fed_ = 0;      // bytes of the data that the codec was given
    uint64_t decoded_ = 0;  // bytes that it gave
    bool ended_ = false;
    cmnBlock<uint8_t[]> input_;  // unless the data is in memory
    cmnBlock<uint8_t[]> ahead_;  // decoded but not read yet, and some of what was read before
    uint32_t aheadBegin_ = 0;
    uint32_t aheadEnd_ = 0;
};

// zlib's allocations from the allocation front.
void zipUseFront(z_stream& codec);
