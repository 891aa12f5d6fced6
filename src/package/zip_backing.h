#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

#include "foundation/file_streams.h"
#include "foundation/memory.h"
#include "foundation/ref.h"

// Bytes that can be read at random: a range of the archive, a block of memory, a range of a
// temporary file. Shared by the member record and the streams open on it.
class zipData : public cmnHeapObject {
  public:
    explicit zipData(uint64_t size) : size(size) {}
    virtual ~zipData() = default;

    // Exactly n bytes, inside the size; false when they can't be had.
    virtual bool read(uint64_t offset, void* to, size_t n) = 0;
    // All of it, or null when it is not in memory.
    virtual const uint8_t* memory() const { return nullptr; }
    // Reading happens between open and close, which may nest.
    virtual bool open() { return true; }
    virtual void close() {}

    // Shows all bytes to a visitor, in order; false when it is, or when they can't be read.
    bool eachBlock(const std::function<bool(const uint8_t* bytes, size_t n)>& visit);

    const uint64_t size;
};
using zipDataRef = std::shared_ptr<zipData>;

// A range of a stream that can be positioned, which others may position meanwhile.
zipDataRef zipRange(cmnStream* stream, uint64_t start, uint64_t size);

// Keeps what will be read again later: in memory up to a budget, beyond it in one temporary file,
// or in one for each piece of data, closed while nobody reads it.
class zipBacking {
  public:
    zipBacking(size_t budget, bool distribute);
    zipBacking(const zipBacking&) = delete;
    zipBacking& operator=(const zipBacking&) = delete;

    size_t freeMemory() const;
    // Lowers the budget; what is in memory stays there.
    void limitMemory(size_t bytes);

    // Takes the bytes of one piece of data; one sink is open at a time.
    class Sink {
      public:
        // `expected` bytes will come, as far as known; a hint.
        Sink(zipBacking& store, uint64_t expected = 0);
        Sink(const Sink&) = delete;
        Sink& operator=(const Sink&) = delete;

        // Room to write the next bytes in; `n` is how many are wanted and gets how many fit, at
        // least 1. Null when there is no memory.
        uint8_t* room(size_t& n);
        // Keeps the first n bytes of the room.
        bool commit(size_t n);
        bool append(const void* data, size_t n);
        uint64_t size() const { return size_; }
        // The data, complete; null when there is no memory.
        zipDataRef finish();

      private:
        bool grow(size_t wanted);
        bool spill();
        bool write(uint64_t offset, size_t n);  // from the start of the block

        zipBacking& store_;
        uint64_t expected_;
        uint64_t size_ = 0;
        cmnBlock<uint8_t[]> block_;  // the data; once in a file, the room
        size_t capacity_ = 0;
        cmnRef<cmnFileTempStream> file_;
        uint64_t fileStart_ = 0;
    };

  private:
    std::shared_ptr<size_t> used_;  // by blocks that live, which may outlive the store
    size_t budget_;
    bool distribute_;
    cmnRef<cmnFileTempStream> file_;
    uint64_t fileEnd_ = 0;
};
