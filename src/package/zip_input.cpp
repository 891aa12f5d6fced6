/*
 * Slides a fixed window over a stream: need() appends at end_, callers consume from begin_, and
 * consumed bytes linger in front so that tail() can still return them.
 */
#include "package/zip_input.h"

#include <algorithm>
#include <cstring>
#include <new>

// What was consumed last stays in front of the data, for the tail.
static constexpr size_t windowSize = zipTailSize + zipInput::capacity;

zipInput::zipInput(cmnStream* stream, uint64_t position)
    : stream_(cmnRef<cmnStream>::share(stream)),
      window_(cmnAllocArray<uint8_t>(windowSize)),
      position_(position) {
    if (!window_)
        throw std::bad_alloc();
}

bool zipInput::need(size_t n, size_t atOnce) {
    while (available() < n) {
        if (windowSize - begin_ < std::max(n, available() + atOnce)) {
            // Keeps at most zipTailSize consumed bytes, which leaves a full capacity behind
            // begin_: with begin_ at 100000, 34443 bytes go and 65557 stay.
            const size_t passed = begin_ - std::min(begin_, zipTailSize);
            std::memmove(window_.get(), window_.get() + passed, end_ - passed);
            begin_ -= passed;
            end_ -= passed;
        }
        // Never 0 while n is within the capacity, so reading nothing below can only mean the
        // stream's end.
        const size_t room = std::min(windowSize - end_, std::max(n - available(), atOnce));
        uint32_t got = 0;
        if (!stream_->read(window_.get() + end_, static_cast<uint32_t>(room), &got)) {
            error_ = stream_->error();
            return false;
        }
        if (!got)
            return false;
        end_ += got;
    }
    return true;
}

std::span<const uint8_t> zipInput::tail() const {
    const size_t size = std::min(end_, zipTailSize);
    return {window_.get() + end_ - size, size};
}
