#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "foundation/memory.h"
#include "foundation/ref.h"
#include "foundation/stream.h"
#include "package/zip_format.h"

// Reads a stream front to back through a window in which records can be looked at whole. Never
// positions the stream, so it serves data that is still arriving; nobody else may use the stream
// meanwhile.
class zipInput {
  public:
    // The longest record: a central header with name, extra field and comment of full length.
    static constexpr size_t capacity = size_t{256} << 10;
    // Enough at once for those who can't know how much will come.
    static constexpr size_t step = size_t{32} << 10;

    // `position` is where the stream stands. Throws std::bad_alloc.
    zipInput(cmnStream* stream, uint64_t position);

    // Whether n bytes (at most the capacity) stand in the window; reads on as needed. False at the
    // stream's end and when it fails. Only whoever asks for steps of `atOnce` bytes has more read
    // than the n: a job that is still arriving is not waited for longer than needed.
    bool need(size_t n, size_t atOnce = 0);
    const uint8_t* data() const { return window_.get() + begin_; }
    size_t available() const { return end_ - begin_; }
    void consume(size_t n) {
        begin_ += n;
        position_ += n;
    }
    // The last zipTailSize bytes that were read, consumed or not; fewer when there were no more.
    std::span<const uint8_t> tail() const;

    // Of the first byte that is not consumed.
    uint64_t position() const { return position_; }
    // Why a read has failed; 0 where the stream has just ended.
    uint32_t error() const { return error_; }

  private:
    cmnRef<cmnStream> stream_;
    cmnBlock<uint8_t[]> window_;
    size_t begin_ = 0;
    size_t end_ = 0;
    uint64_t position_;
    uint32_t error_ = 0;
};
