#include "package/zip_input.h"

#include <algorithm>
#include <cstring>
#include <new>

zipInput::zipInput(cmnStream* stream, uint64_t position)
    : stream_(cmnRef<cmnStream>::share(stream)),
      window_(cmnAllocArray<uint8_t>(capacity)),
      position_(position) {
    if (!window_)
        throw std::bad_alloc();
}

bool zipInput::need(size_t n) {
    // Small steps: a job that is still arriving is not waited for longer than needed.
    constexpr size_t step = size_t{32} << 10;
    while (available() < n) {
        if (capacity - begin_ < std::max(n, available() + step)) {
            std::memmove(window_.get(), data(), available());
            end_ -= begin_;
            begin_ = 0;
        }
        const size_t room = std::min(capacity - end_, std::max(n - available(), step));
        uint32_t got = 0;
        if (room && !stream_->read(window_.get() + end_, static_cast<uint32_t>(room), &got)) {
            error_ = stream_->error();
            return false;
        }
        if (!got)
            return false;
        end_ += got;
    }
    return true;
}

bool zipInput::take(void* to, size_t n) {
    auto* out = static_cast<uint8_t*>(to);
    const size_t buffered = std::min(n, available());
    std::memcpy(out, data(), buffered);
    consume(buffered);
    if (n == buffered)
        return true;
    if (!stream_->readAll(out + buffered, n - buffered))
        return false;
    position_ += n - buffered;
    return true;
}
