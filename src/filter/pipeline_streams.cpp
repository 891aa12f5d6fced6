#include "filter/pipeline_streams.h"

#include <algorithm>

xpsFilterReadStream::xpsFilterReadStream(IPrintReadStream& reader, cmnProgress& progress)
    : cmnStream(cmnRead),
      reader_(platformPointer<IPrintReadStream>::share(&reader)),
      progress_(progress) {
    setState(cmnStateSeekable);
}

bool xpsFilterReadStream::stopped() {
    if (!failed() && progress_.cancelled())
        failHard(cmnErrorAborted);
    return failed();
}

bool xpsFilterReadStream::peek(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

bool xpsFilterReadStream::write(const void*, uint32_t, uint32_t* put) {
    *put = 0;
    return fail(cmnErrorUnsupported);
}

bool xpsFilterReadStream::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    while (true) {
        if (stopped())
            return false;
        if (n == 0 || *got != 0 || (atEnd() && position_ == furthest_))
            return true;
        ULONG count = 0;
        BOOL isEnd = false;
        if (FAILED(reader_->ReadBytes(buffer, n, &count, &isEnd)) || count > n)
            return failHard(cmnErrorIo);
        *got = count;
        position_ += count;
        furthest_ = std::max(furthest_, position_);
        if (isEnd)
            setState(cmnStateEnd);
        if (isEnd && count == 0)
            return true;
    }
}

int64_t xpsFilterReadStream::seek(int64_t offset, uint32_t origin) {
    if (stopped())
        return -1;
    if (origin == cmnFromEnd && !atEnd() && !skipTo(INT64_MAX))
        return -1;
    const uint64_t start = origin == cmnFromCurrent ? position_
                           : origin == cmnFromEnd   ? furthest_
                                                    : 0;
    int64_t target = 0;
    if (__builtin_add_overflow(static_cast<int64_t>(start), offset, &target) || target < 0)
        return fail(cmnErrorRange), -1;
    if (static_cast<uint64_t>(target) > furthest_)
        return skipTo(target) ? target : -1;
    if (FAILED(reader_->Seek(target, cmnFromBegin, nullptr)))
        return fail(cmnErrorIo), -1;
    position_ = static_cast<uint64_t>(target);
    return target;
}

// Reads forward to a position, INT64_MAX for the end.
bool xpsFilterReadStream::skipTo(int64_t target) {
    if (FAILED(reader_->Seek(static_cast<int64_t>(furthest_), cmnFromBegin, nullptr)))
        return fail(cmnErrorIo);
    position_ = furthest_;
    uint8_t scratch[16384];
    while (static_cast<int64_t>(position_) < target) {
        const int64_t left = target - static_cast<int64_t>(position_);
        uint32_t got = 0;
        if (!read(scratch, static_cast<uint32_t>(std::min<int64_t>(left, sizeof scratch)), &got))
            return false;
        if (got == 0) {
            setState(cmnStateEnd);
            return target == INT64_MAX || fail(cmnErrorRange);
        }
    }
    return true;
}

xpsFilterWriteStream::xpsFilterWriteStream(IPrintWriteStream& writer,
                                           IPrintWriteStreamFlush* flusher)
    : cmnStream(cmnWrite),
      writer_(platformPointer<IPrintWriteStream>::share(&writer)),
      flusher_(platformPointer<IPrintWriteStreamFlush>::share(flusher)) {}

bool xpsFilterWriteStream::peek(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

bool xpsFilterWriteStream::read(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

int64_t xpsFilterWriteStream::seek(int64_t, uint32_t) {
    return fail(cmnErrorUnsupported), -1;
}

bool xpsFilterWriteStream::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (failed())
        return false;
    ULONG written = 0;
    const bool taken = SUCCEEDED(writer_->WriteBytes(buffer, n, &written)) && written <= n;
    // Whatever is written after a gap would be wrong.
    if (!taken || (n && !written))
        return failHard(cmnErrorIo);
    *put = written;
    position_ += written;
    return true;
}

bool xpsFilterWriteStream::flush() {
    if (failed())
        return false;
    return !flusher_ || flusher_->FlushData() == S_OK || failHard(cmnErrorIo);
}
