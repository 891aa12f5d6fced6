// The buffered stream's one buffer serves both directions. In reading use its fill counts the
// unread bytes from the cursor on, in writing use the bytes that the link has not taken yet; turnTo
// changes from one to the other. Requests that are at least as large as the buffer go past it.

#include "foundation/stream.h"

#include <algorithm>
#include <cstring>

#include "foundation/attempt.h"

// Refuses every later operation by way of the failed flag. Nothing is undone here: a stream that
// collects its output has to drop it in its own override.
void cmnStream::abort() {
    failHard(cmnErrorAborted);
}
bool cmnStream::activate() {
    return true;
}
bool cmnStream::deactivate() {
    return true;
}
bool cmnStream::nextSegment() {
    return false;
}

// Only marks the stream: the end flag makes atEnd() true for a closed stream, while the failed
// flag and the last error stay as they were.
bool cmnStream::close() {
    clearState(cmnStateClosing);
    setState(cmnStateEnd);
    return true;
}

bool cmnStream::flush() {
    return true;
}
int64_t cmnStream::tell() {
    return tellOwn();
}
bool cmnStream::getSize(uint64_t*) {
    return fail(cmnErrorUnsupported);
}
bool cmnStream::begin() {
    return true;
}

uint32_t cmnStream::release() noexcept {
    if (references_ == 0)
        return 0;
    // The count is kept in a local because the object and its members are gone after the delete.
    const uint32_t left = --references_;
    if (left == 0)
        delete this;
    return left;
}

// Replaces the last error but leaves state_ alone, so the next operation may still succeed.
bool cmnStream::fail(uint32_t error) noexcept {
    error_ = error;
    return false;
}

bool cmnStream::failHard(uint32_t error) noexcept {
    state_ |= cmnStateFailed;
    return fail(error);
}

bool cmnStream::failAs(const cmnStream& other) noexcept {
    return other.failed() ? failHard(other.error_) : fail(other.error_);
}

// A stream that has failed keeps its first reason: error_ is not touched in that case. A missing
// access bit is a soft failure and only spoils this operation.
bool cmnStream::allows(uint32_t access) noexcept {
    if (failed())
        return false;
    return access_ & access ? true : fail(cmnErrorAccess);
}

bool cmnStream::copyAll(cmnStream* source, uint32_t bufferSize) {
    return copy(source, 0, true, bufferSize);
}

bool cmnStream::copyExactly(cmnStream* source, uint64_t n, uint32_t bufferSize) {
    return copy(source, n, false, bufferSize);
}

// Shared loop of copyAll and copyExactly. With toEnd set n is not looked at and the loop runs
// until a read yields nothing; otherwise n counts down to 0. What was written before a failure
// stays written.
bool cmnStream::copy(cmnStream* source, uint64_t n, bool toEnd, uint32_t bufferSize) try {
    if (failed())
        return false;
    if (source->failed())
        return failAs(*source);
    bufferSize = std::max(bufferSize, 512u);
    const cmnBlock<uint8_t[]> buffer(cmnAllocArray<uint8_t>(bufferSize));
    if (!buffer)
        throw std::bad_alloc();
    while (toEnd || n) {
        uint32_t got;
        const uint64_t step = toEnd ? bufferSize : std::min<uint64_t>(n, bufferSize);
        // The source's reason is taken over softly, so this stream stays usable after a read error
        // on the other side.
        if (!source->read(buffer.get(), static_cast<uint32_t>(step), &got))
            return fail(source->error_);
        // No bytes means the source's end: success when copying to the end, but too few bytes when
        // an exact number was asked for.
        if (!got)
            return toEnd;
        if (!writeAll(buffer.get(), got))
            return false;
        n -= toEnd ? 0 : got;
    }
    return true;
} catch (const std::exception& failure) {
    cmnPassOn(failure);
    return fail(cmnErrorException);
}

bool cmnStream::writeAll(const void* buffer, uint64_t n) {
    for (const uint8_t* at = static_cast<const uint8_t*>(buffer); n;) {
        uint32_t put = 0;
        // write takes a 32-bit count, so a larger n goes in pieces of at most 1 GiB; 2.5 GiB needs
        // at least three calls.
        const uint32_t step = static_cast<uint32_t>(std::min<uint64_t>(n, 1u << 30));
        if (!write(at, step, &put))
            return false;
        // A write that succeeds without taking a byte would loop forever. A reason that is already
        // in error_ is kept.
        if (!put)
            return error_ ? false : fail(cmnErrorIo);
        at += put;
        n -= put;
    }
    return true;
}

// Running into the end answers false without setting an error here. The bytes got until then are
// already in the caller's buffer.
bool cmnStream::readAll(void* buffer, uint64_t n) {
    for (uint8_t* at = static_cast<uint8_t*>(buffer); n;) {
        uint32_t got = 0;
        const uint32_t step = static_cast<uint32_t>(std::min<uint64_t>(n, 1u << 30));
        if (!read(at, step, &got) || !got)
            return false;
        at += got;
        n -= got;
    }
    return true;
}

cmnStreamLinked::cmnStreamLinked(cmnStream* link, uint32_t access) : cmnStream(access) {
    _setLink(link);
}

cmnStreamLinked::~cmnStreamLinked() {
    if (link_)
        link_->release();
}

bool cmnStreamLinked::nextSegment() {
    return link_ && link_->nextSegment();
}

void cmnStreamLinked::_setLink(cmnStream* link) {
    // Checked before anything changes, so the old link and its reference survive the exception.
    if (link && !(link->access() & access_))
        throw cmnException("cmnStreamLinked::_setLink",
                           "Incompatible access modes; lam: %u, acm: %u", link->access(), access_);
    // The new reference is taken before the old one is given up: linking the same stream again
    // could otherwise destroy it in between.
    if (link)
        link->addRef();
    if (link_)
        link_->release();
    link_ = link;
    if (!link)
        return;
    position_ = 0;
    // The end of the link is not the end of what is read through this stream.
    state_ = link->state() & 0xFFE & ~cmnStateClosing;
}

cmnStreamBuffered::cmnStreamBuffered(cmnStream* link, uint32_t access, uint32_t bufferSize)
    : cmnStreamLinked(link, access), buffer_(std::max(bufferSize, 512u)) {}

cmnStreamBuffered::~cmnStreamBuffered() {
    // An exception that left the destructor would end the program. After a successful or failed
    // close link_ is null, so the base destructor has nothing left to release.
    try {
        cmnStreamBuffered::close();
    } catch (const std::exception&) {
    }
}

// Pending bytes belong to the old link and must reach it first; if they don't, the exception
// leaves that link in place. Bytes read ahead are dropped without moving the old link back.
void cmnStreamBuffered::setLink(cmnStream* link) {
    if (use_ == Use::Writing && link_ && !flushBuffer())
        throw cmnException("cmnStreamBuffered::setLink", "Failed to flush; err: %u", error_);
    _setLink(link);
    buffer_.fill = 0;
    buffer_.cursor = buffer_.data;
    use_ = Use::None;
}

// Room behind the pending bytes. After a partial flush the cursor stands inside the buffer: with
// capacity 4096, offset 1000 and fill 3000 only 96 bytes are free.
uint32_t cmnStreamBuffered::freeSpace() const noexcept {
    const uint32_t offset = static_cast<uint32_t>(buffer_.cursor - buffer_.data);
    return buffer_.capacity - offset - buffer_.fill;
}

// n must not exceed the fill, which is unsigned and would wrap.
void cmnStreamBuffered::consume(uint32_t n) noexcept {
    buffer_.cursor += n;
    buffer_.fill -= n;
}

bool cmnStreamBuffered::turnTo(Use use) {
    if (!link_)
        return fail(cmnErrorNoLink);
    if (use == use_)
        return true;
    // On failure use_ keeps its value, so the pending bytes still count as bytes to write.
    if (use_ == Use::Writing && !flushBuffer())
        return false;
    if (use_ == Use::Reading && buffer_.fill) {
        // The link stands behind what was read ahead.
        if (link_->seek(-static_cast<int64_t>(buffer_.fill), cmnFromCurrent) < 0)
            return failAs(*link_);
    }
    buffer_.fill = 0;
    buffer_.cursor = buffer_.data;
    use_ = use;
    return true;
}

bool cmnStreamBuffered::fillBuffer() {
    if (!turnTo(Use::Reading))
        return false;
    // Moves the unread bytes to the front to make room behind them. With capacity 4096 and 96
    // unread bytes at offset 4000, the link is then asked for 4000. The ranges may overlap, hence
    // memmove.
    if (buffer_.cursor != buffer_.data) {
        std::memmove(buffer_.data, buffer_.cursor, buffer_.fill);
        buffer_.cursor = buffer_.data;
    }
    while (buffer_.fill < buffer_.capacity) {
        uint32_t got = 0;
        if (!link_->read(buffer_.data + buffer_.fill, buffer_.capacity - buffer_.fill, &got))
            return failAs(*link_);
        if (!got) {
            // An empty read alone does not set the end flag; the link must report its end, too.
            if (link_->atEnd())
                setState(cmnStateEnd);
            break;
        }
        buffer_.fill += got;
    }
    return true;
}

bool cmnStreamBuffered::flushBuffer() {
    if (use_ != Use::Writing)
        return true;
    if (!link_)
        return fail(cmnErrorNoLink);
    while (buffer_.fill) {
        uint32_t put = 0;
        const bool written = link_->write(buffer_.cursor, buffer_.fill, &put);
        // Even a failed write may have taken some bytes. They are removed before the result is
        // tested, so that a later flush does not write them twice.
        consume(put);
        if (!written)
            return failAs(*link_);
        if (!put)
            return fail(link_->error() ? link_->error() : uint32_t{cmnErrorIo});
    }
    buffer_.cursor = buffer_.data;
    return true;
}

bool cmnStreamBuffered::window(const uint8_t** data, uint32_t* n) {
    *n = 0;
    *data = buffer_.cursor;
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    // Refills only when nothing is unread, so a window may be smaller than the buffer. Success
    // with n at 0 means that the link gave nothing more.
    if (!buffer_.fill && !fillBuffer())
        return false;
    *data = buffer_.cursor;
    *n = buffer_.fill;
    return true;
}

void cmnStreamBuffered::skip(uint32_t n) noexcept {
    consume(n);
    position_ += n;
}

bool cmnStreamBuffered::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    // Refilling is pointless when the buffer is full, so a larger request gets just the capacity.
    // Neither cursor nor position moves.
    if (buffer_.fill < n && buffer_.fill < buffer_.capacity && !fillBuffer())
        return false;
    *got = std::min(n, buffer_.fill);
    std::memcpy(buffer, buffer_.cursor, *got);
    return true;
}

bool cmnStreamBuffered::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    uint8_t* out = static_cast<uint8_t*>(buffer);
    bool good = true;
    // Buffered bytes go first, then large remainders come straight from the link and small ones
    // through a refill. With capacity 4096, 100 bytes unread and n at 10000, 100 are copied and
    // 9900 asked of the link; if it gives 9000, the last 900 come through the buffer.
    while (*got < n) {
        const uint32_t wanted = n - *got;
        uint32_t step = std::min(wanted, buffer_.fill);
        if (step) {
            std::memcpy(out + *got, buffer_.cursor, step);
            consume(step);
        } else if (wanted >= buffer_.capacity) {
            good = link_->read(out + *got, wanted, &step);
            // What stands in the buffer is no longer what lies before the position.
            buffer_.cursor = buffer_.data;
            if (!good)
                failAs(*link_);
            if (good && !step && link_->atEnd())
                setState(cmnStateEnd);
            if (!step)
                break;
        } else {
            // A refill can fail after it got some bytes. Those are still handed out in the next
            // round, which then ends because good is false, so the answer may be false with *got
            // above 0.
            good = fillBuffer();
            if (!buffer_.fill)
                break;
            continue;
        }
        *got += step;
        position_ += step;
        if (!good)
            break;
    }
    return good;
}

bool cmnStreamBuffered::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite) || !turnTo(Use::Writing))
        return false;
    const uint8_t* in = static_cast<const uint8_t*>(buffer);
    bool good = true;
    while (good && *put < n) {
        const uint32_t wanted = n - *put;
        uint32_t step = std::min(wanted, freeSpace());
        // Only an empty buffer may be bypassed, or the new bytes would overtake pending ones. With
        // capacity 4096, 96 pending and n at 10000, 4000 fill the buffer, it is flushed, and 6000
        // go directly to the link.
        if (!buffer_.fill && wanted >= buffer_.capacity) {
            step = 0;
            good = link_->write(in + *put, wanted, &step);
            if (!good)
                failAs(*link_);
            if (good && !step)
                good = fail(cmnErrorIo);
        } else if (step) {
            std::memcpy(buffer_.cursor + buffer_.fill, in + *put, step);
            buffer_.fill += step;
        } else {
            // Reached only when more bytes wait and no room is left. A buffer that becomes exactly
            // full at the end of a call stays pending.
            good = flushBuffer();
        }
        *put += step;
        position_ += step;
    }
    return good;
}

int64_t cmnStreamBuffered::seek(int64_t offset, uint32_t origin) {
    if (failed())
        return -1;
    if (!link_)
        return fail(cmnErrorNoLink), -1;
    if (use_ == Use::Writing && !flushBuffer())
        return -1;
    // The link's own position is ahead by what was read ahead, so a relative move is worked out
    // from position_ and made absolute. A target before the beginning becomes 0.
    if (origin == cmnFromCurrent) {
        offset = std::max<int64_t>(static_cast<int64_t>(position_) + offset, 0);
        origin = cmnFromBegin;
    }
    if (origin == cmnFromBegin && offset >= 0 && use_ == Use::Reading) {
        const int64_t step = offset - static_cast<int64_t>(position_);
        // Targets inside the buffer need no link access, and consumed bytes still in front of the
        // cursor count as well. At position 100 with 20 consumed and 30 unread bytes, 80 to 130
        // are served here; a negative step makes the fill grow again.
        if (step <= int64_t{buffer_.fill} && -step <= buffer_.cursor - buffer_.data) {
            buffer_.cursor += step;
            buffer_.fill -= static_cast<int32_t>(step);
            position_ = static_cast<uint64_t>(offset);
            if (step < 0)
                clearState(cmnStateEnd);
            return offset;
        }
    }
    const int64_t reached = link_->seek(offset, origin);
    if (reached < 0)
        return failAs(*link_), reached;
    // The link has moved, so the buffered bytes no longer match the position.
    buffer_.fill = 0;
    buffer_.cursor = buffer_.data;
    clearState(cmnStateEnd);
    position_ = static_cast<uint64_t>(reached);
    return reached;
}

bool cmnStreamBuffered::flush() {
    if (!link_)
        return fail(cmnErrorNoLink);
    if (!flushBuffer())
        return false;
    // Emptying this buffer only hands the bytes to the link, which may hold them back itself.
    return link_->flush() || failAs(*link_);
}

bool cmnStreamBuffered::close() {
    if (!link_)
        return true;
    // A stream that has failed does not try to write its pending bytes and reports false.
    bool good = !failed() && flushBuffer();
    cmnStream* link = link_;
    // A count of 1 is the reference held here. A link that others hold as well is left open and
    // only released.
    if (link->references() < 2) {
        // Aborting comes before closing so that the link does not complete output that lacks
        // bytes.
        if (!good && use_ == Use::Writing)
            link->abort();
        if (!link->close())
            good = failAs(*link);
    }
    // With link_ null, a second close answers true at once and other operations that need the link
    // fail with cmnErrorNoLink.
    link_ = nullptr;
    link->release();
    buffer_.fill = 0;
    cmnStream::close();
    return good;
}
