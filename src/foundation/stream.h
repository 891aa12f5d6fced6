#pragma once

#include <cstdint>

#include "foundation/containers.h"
#include "foundation/memory.h"
#include "foundation/ref.h"

// What a stream's last failure was.
enum cmnStreamError : uint32_t {
    cmnErrorNone = 0,
    cmnErrorRange = 1,        // a position outside the content
    cmnErrorUnsupported = 4,  // this kind of stream cannot do that
    cmnErrorException = 5,    // an exception while opening
    cmnErrorAccess = 7,       // the access mode forbids it
    cmnErrorAborted = 8,
    cmnErrorIo = 9,  // the operating system or a resource failed
    cmnErrorNoLink = 11,
};

enum cmnStreamAccess : uint32_t { cmnRead = 1, cmnWrite = 2, cmnReadWrite = 3 };

enum cmnStreamState : uint32_t {
    cmnStateEnd = 1,            // the end was reached, or the stream is closed
    cmnStateRandomAccess = 2,   // any position, known size
    cmnStateFailed = 4,         // every later operation is refused
    cmnStateClosing = 8,        // what is written now is the final piece; never set at opening
    cmnStateSeekable = 16,      // free positioning: readers need no copy of data they pass
    cmnStateOwnsBlock = 0x1000  // a memory stream frees its block
};

enum cmnOrigin : uint32_t { cmnFromBegin = 0, cmnFromCurrent = 1, cmnFromEnd = 2 };

// All byte input and output. Counted references: a new stream has one. Operations answer false
// (seek and tell -1) on failure and leave the reason in error(); only constructors and links throw,
// and a lack of memory.
// `got` and `put` are never null and always set. Not to be shared between threads.
class cmnStream : public cmnHeapObject {
  public:
    explicit cmnStream(uint32_t access = 0) noexcept : access_(access) {}
    virtual ~cmnStream() = default;
    cmnStream(const cmnStream&) = delete;
    cmnStream& operator=(const cmnStream&) = delete;

    // Fails the stream for good: what an atomic write has collected is dropped.
    virtual void abort();
    // Files give up their handle while nobody has them activated.
    virtual bool activate();
    virtual bool deactivate();
    // Goes on with the next piece of a part that comes in pieces; false when there is none.
    virtual bool nextSegment();
    // Success means that every byte written has reached its destination.
    virtual bool close();
    virtual bool flush();
    virtual int64_t tell();
    virtual bool getSize(uint64_t* size);
    virtual bool begin();
    // As read, but the position stays.
    virtual bool peek(void* buffer, uint32_t n, uint32_t* got) = 0;
    // Up to n bytes; true with 0 bytes is the end.
    virtual bool read(void* buffer, uint32_t n, uint32_t* got) = 0;
    // The new position, or -1.
    virtual int64_t seek(int64_t offset, uint32_t origin) = 0;
    virtual bool write(const void* buffer, uint32_t n, uint32_t* put) = 0;

    // Copies from the source's position to its end, in steps of bufferSize bytes.
    virtual bool copyAll(cmnStream* source, uint32_t bufferSize = 32768);
    // Copies n bytes, none for 0; false when the source ends before.
    virtual bool copyExactly(cmnStream* source, uint64_t n, uint32_t bufferSize = 32768);

    // Writes all n bytes, repeating partial writes; a write that takes nothing is a failure.
    bool writeAll(const void* buffer, uint64_t n);
    // Reads exactly n bytes; false when the stream ends before.
    bool readAll(void* buffer, uint64_t n);

    uint32_t addRef() noexcept { return ++references_; }
    uint32_t release() noexcept;
    uint32_t references() const noexcept { return references_; }

    int64_t tellOwn() const noexcept { return static_cast<int64_t>(position_); }
    uint32_t error() const noexcept { return error_; }
    uint32_t access() const noexcept { return access_; }
    uint32_t state() const noexcept { return state_; }
    bool failed() const noexcept { return state_ & cmnStateFailed; }
    bool atEnd() const noexcept { return state_ & cmnStateEnd; }
    void setState(uint32_t flags) noexcept { state_ |= flags; }
    void clearState(uint32_t flags) noexcept { state_ &= ~flags; }

  protected:
    // Leave the reason and answer false.
    bool fail(uint32_t error) noexcept;      // this operation
    bool failHard(uint32_t error) noexcept;  // and every later one
    // Takes over the other stream's error, and its failed flag when it has failed.
    bool failAs(const cmnStream& other) noexcept;
    // Refuses when failed or when the access mode lacks the bit.
    bool allows(uint32_t access) noexcept;

    uint32_t error_ = 0;
    uint32_t references_ = 1;
    uint32_t state_ = 0;
    uint32_t access_;
    uint64_t position_ = 0;

  private:
    bool copy(cmnStream* source, uint64_t n, bool toEnd, uint32_t bufferSize);
};

// A stream on top of another, its link, to which it holds a reference.
class cmnStreamLinked : public cmnStream {
  public:
    // Throws when link and access have no access bit in common. The link may be null.
    cmnStreamLinked(cmnStream* link, uint32_t access);
    ~cmnStreamLinked() override;

    bool nextSegment() override;
    virtual cmnStream* getLink() const { return link_; }
    virtual void setLink(cmnStream* link) { _setLink(link); }

  protected:
    void _setLink(cmnStream* link);

    cmnStream* link_ = nullptr;
};

// Puts a buffer between its user and its link; for reading, for writing, or for both in turn. The
// buffer has at least 512 bytes. Destroying closes; who needs to know whether all bytes arrived
// calls close first.
class cmnStreamBuffered : public cmnStreamLinked {
  public:
    cmnStreamBuffered(cmnStream* link, uint32_t access, uint32_t bufferSize = 4096);
    ~cmnStreamBuffered() override;

    // A peek returns at most the buffer's capacity.
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;
    // Writes pending bytes first; when that fails, the seek fails. Positions are the link's; the
    // position is 0 after linking, so link streams that stand at their beginning, or seek first.
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool flush() override;
    // Flushes, and closes the link when nobody else holds it; true only when both succeeded. Such a
    // link is aborted first when not all bytes reached it. A subclass whose own closing does more
    // closes in its own destructor, too.
    bool close() override;
    void setLink(cmnStream* link) override;

    // Fills the buffer as far as the link gives; for a reader that wants to work in place. The
    // window is what is unread; it is empty at the end, and valid until the next operation.
    virtual bool fillBuffer();
    virtual bool flushBuffer();
    bool window(const uint8_t** data, uint32_t* n);
    // Consumes n bytes of the window.
    void skip(uint32_t n) noexcept;

  protected:
    enum class Use : uint8_t { None, Reading, Writing };
    // Turns the buffer to the given use: writes what is pending, or gives back what was read ahead.
    bool turnTo(Use use);
    void consume(uint32_t n) noexcept;  // unread bytes, without moving the position
    uint32_t freeSpace() const noexcept;

    cmnBuffer<uint8_t> buffer_;
    Use use_ = Use::None;  // says what the buffer's fill counts: unread bytes, or bytes to write
};
