#include "package/zip_member.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/meter.h"

// Every read positions the data itself, so that any number of streams can share one archive file.
// Large reads decode straight into the caller's buffer; small ones are served from a buffer that is
// decoded ahead, since zlib does best with room for whole matches.

namespace {

constexpr uint32_t inputSize = 64 << 10;
constexpr uint32_t aheadSize = 32 << 10;
constexpr uint32_t keptBehind = 4 << 10;
constexpr uint32_t directSize = 16 << 10;
constexpr size_t mostAtOnce = 16 << 20;  // between two looks at the meter

template <class... Args>
void report(const char* location, const char* format, const Args&... args) {
    if (cmnErrorLog* log = cmnErrorLog::active())
        log->addEvent(cmnAboutArchive, cmnInvalid, cmnRecord, location, format, args...);
}

int64_t seekTarget(int64_t offset, uint32_t origin, uint64_t position, uint64_t size) {
    const auto base = static_cast<int64_t>(origin == cmnFromBegin     ? 0
                                           : origin == cmnFromCurrent ? position
                                                                      : size);
    int64_t target;
    if (__builtin_add_overflow(base, offset, &target) || target < 0 ||
        static_cast<uint64_t>(target) > size)
        return -1;
    return target;
}

}  // namespace

bool zipCheck::compare(uint32_t computed, const std::string& name) {
    state_ = computed == recorded_ ? State::Passed : State::Failed;
    if (failed())
        report("opcZip::checkIntegrity", "Archive member CRC mismatch; nm: %s, crc: 0x%X vs. 0x%X",
               name, recorded_, computed);
    return !failed();
}

bool zipCheck::compare(zipData& data, const std::string& name) {
    uLong crc = 0;
    return data.eachBlock([&crc](const uint8_t* bytes, size_t n) {
        crc = crc32_z(crc, bytes, n);
        return true;
    }) && compare(static_cast<uint32_t>(crc), name);
}

opcZipStreamStored::opcZipStreamStored(zipDataRef data, std::string name)
    : cmnStream(cmnRead), data_(std::move(data)), name_(std::move(name)) {
    if (!data_->open())
        throw cmnException("opcZipStreamStored::opcZipStreamStored",
                           "Failed to activate member stream; nm: %s", name_);
    setState(cmnStateRandomAccess | cmnStateSeekable);
}

opcZipStreamStored::~opcZipStreamStored() {
    data_->close();
}

bool opcZipStreamStored::getSize(uint64_t* size) {
    *size = data_->size;
    return true;
}

bool opcZipStreamStored::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead))
        return false;
    n = static_cast<uint32_t>(std::min<uint64_t>(n, data_->size - position_));
    if (n && !data_->read(position_, buffer, n)) {
        report("opcZipStreamStored::read", "%s: Archive data can't be read; err: %d", name_,
               cmnErrorIo);
        return failHard(cmnErrorIo);
    }
    *got = n;
    return true;
}

bool opcZipStreamStored::read(void* buffer, uint32_t n, uint32_t* got) {
    if (!peek(buffer, n, got))
        return false;
    position_ += *got;
    if (position_ == data_->size)
        setState(cmnStateEnd);
    return true;
}

int64_t opcZipStreamStored::seek(int64_t offset, uint32_t origin) {
    if (failed())
        return -1;
    const int64_t target = seekTarget(offset, origin, position_, data_->size);
    if (target < 0) {
        fail(cmnErrorRange);
        return -1;
    }
    position_ = static_cast<uint64_t>(target);
    clearState(cmnStateEnd);
    return target;
}

bool opcZipStreamStored::write(const void*, uint32_t, uint32_t* put) {
    *put = 0;
    return fail(cmnErrorAccess);
}

void zipUseFront(z_stream& codec) {
    codec.zalloc = [](void*, uInt items, uInt size) -> void* {
        return ImxMemAlloc(size_t{items} * size);
    };
    codec.zfree = [](void*, void* block) { ImxMemFree(block); };
}

opcZipStreamDeflate::opcZipStreamDeflate(zipDataRef data, uint64_t size, std::string name,
                                         zipCheckRef check, zipAgainRef again)
    : cmnStream(cmnRead),
      data_(std::move(data)),
      size_(size),
      name_(std::move(name)),
      check_(std::move(check)),
      again_(std::move(again)) {
    zipUseFront(codec_);
    if (inflateInit2(&codec_, -MAX_WBITS) != Z_OK)
        throw std::bad_alloc();
    if (!data_->open()) {
        inflateEnd(&codec_);
        throw cmnException("opcZipStreamDeflate::opcZipStreamDeflate",
                           "Failed to activate member stream; nm: %s, err: %d", name_, cmnErrorIo);
    }
}

opcZipStreamDeflate::~opcZipStreamDeflate() {
    // Readers of images and markup stop where their format ends, and damage may move that end. A
    // rest that inflates beyond all measure is padding, and not worth the time.
    constexpr uint64_t mostInflation = 16;
    if (isChecking() && !failed() && decoded_ &&
        size_ - decoded_ <= aheadSize + mostInflation * data_->size) {
        position_ = size_;
        try {
            place();
        } catch (const std::exception&) {
            // Nobody waits for the answer any more.
        }
    }
    inflateEnd(&codec_);
    data_->close();
}

bool opcZipStreamDeflate::corrupt(int code) {
    report("opcZipStreamDeflate::fillBuffer", "%s: Failed to decompress archive data; err: %d",
           name_, code);
    if (check_)
        check_->fail();
    return failHard(cmnErrorIo);
}

// Gives the codec the next compressed bytes, if there are any: what it holds already may still
// decode to something.
bool opcZipStreamDeflate::feed() {
    const uint64_t left = data_->size - fed_;
    if (codec_.avail_in || !left)
        return true;
    if (const uint8_t* memory = data_->memory()) {
        codec_.next_in = const_cast<uint8_t*>(memory) + fed_;
        codec_.avail_in = static_cast<uInt>(std::min<uint64_t>(left, 1u << 30));
    } else {
        if (!input_)
            input_.reset(cmnAllocArray<uint8_t>(std::min<uint64_t>(left, inputSize)));
        if (!input_)
            throw std::bad_alloc();
        const auto n = static_cast<uInt>(std::min<uint64_t>(left, inputSize));
        if (!data_->read(fed_, input_.get(), n))
            return corrupt(Z_ERRNO);
        codec_.next_in = input_.get();
        codec_.avail_in = n;
    }
    fed_ += codec_.avail_in;
    return true;
}

// One step of the codec; `made` gets the bytes that it wrote.
bool opcZipStreamDeflate::step(uint8_t* out, uint32_t room, uint32_t& made) {
    if (!feed())
        return false;
    codec_.next_out = out;
    codec_.avail_out = room;
    // With all input and all room at hand zlib needs no window of its own.
    const bool whole = fed_ == data_->size && decoded_ + room == size_;
    const int result = inflate(&codec_, whole ? Z_FINISH : Z_NO_FLUSH);
    made = room - codec_.avail_out;
    ended_ = result == Z_STREAM_END;
    if (result == Z_MEM_ERROR)
        throw std::bad_alloc();
    if (!ended_ && result != Z_OK && result != Z_BUF_ERROR)
        return corrupt(result == Z_NEED_DICT ? Z_DATA_ERROR : result);
    if (!ended_ && !made && !codec_.avail_in && fed_ == data_->size)
        return corrupt(Z_BUF_ERROR);  // the data ends in the middle
    return true;
}

// Decodes exactly n bytes, which must not pass the size.
bool opcZipStreamDeflate::decode(uint8_t* out, size_t n) {
    while (n) {
        uint32_t made;
        if (ended_)
            return corrupt(Z_DATA_ERROR);  // shorter than recorded
        const auto room = static_cast<uint32_t>(std::min(n, mostAtOnce));
        cmnMeter::charge(cmnCost::inflatedByte, room);
        if (!step(out, room, made))
            return false;
        if (isChecking())
            crc_ = static_cast<uint32_t>(crc32(crc_, out, made));
        out += made;
        n -= made;
        decoded_ += made;
    }
    // Behind the last recorded byte the deflated data must end, too.
    while (decoded_ == size_ && !ended_) {
        uint8_t surplus;
        uint32_t made;
        if (!step(&surplus, 1, made))
            return false;
        if (made)
            return corrupt(Z_DATA_ERROR);
    }
    if (decoded_ == size_ && isChecking())
        check_->compare(crc_, name_);
    return !check_ || !check_->failed() || failHard(cmnErrorIo);
}

// Brings the unread bytes to `wanted`, or to the end of the data.
bool opcZipStreamDeflate::decodeAhead(uint32_t wanted) {
    const uint64_t left = size_ - decoded_;
    if (ahead() >= wanted || !left)
        return true;
    if (!ahead_) {
        ahead_.reset(cmnAllocArray<uint8_t>(keptBehind + aheadSize));
        if (!ahead_)
            throw std::bad_alloc();
    }
    const uint32_t kept = std::min(aheadBegin_, keptBehind);
    if (kept < aheadBegin_) {
        std::memmove(ahead_.get(), ahead_.get() + aheadBegin_ - kept, kept + ahead());
        aheadEnd_ -= aheadBegin_ - kept;
        aheadBegin_ = kept;
    }
    const auto n =
        static_cast<uint32_t>(std::min<uint64_t>(left, keptBehind + aheadSize - aheadEnd_));
    if (!decode(ahead_.get() + aheadEnd_, n))
        return false;
    aheadEnd_ += n;
    return true;
}

bool opcZipStreamDeflate::getSize(uint64_t* size) {
    *size = size_;
    return true;
}

// Back to the first byte. Readers of sound data do that a few times, for a directory at its end.
bool opcZipStreamDeflate::startOver() {
    constexpr uint32_t fewRestarts = 8;
    if (++restarts_ > fewRestarts) {
        if (decoded_ > *again_) {
            report("opcZipStreamDeflate::startOver",
                   "%s: Archive data would have to be inflated too often", name_);
            return failHard(cmnErrorIo);
        }
        *again_ -= decoded_;
    }
    codec_.avail_in = 0;
    aheadBegin_ = aheadEnd_ = 0;
    fed_ = decoded_ = 0;
    crc_ = 0;
    ended_ = false;
    return inflateReset(&codec_) == Z_OK || corrupt(Z_STREAM_ERROR);
}

// Decodes up to the position, after a seek.
bool opcZipStreamDeflate::place() {
    uint64_t at = decoded_ - ahead();
    if (position_ < at) {
        if (at - position_ <= aheadBegin_) {
            aheadBegin_ -= static_cast<uint32_t>(at - position_);
            return true;
        }
        if (!startOver())
            return false;
        at = 0;
    }
    while (at < position_) {
        if (!decodeAhead(1))
            return false;
        const auto n = static_cast<uint32_t>(std::min<uint64_t>(ahead(), position_ - at));
        aheadBegin_ += n;
        at += n;
    }
    return true;
}

bool opcZipStreamDeflate::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    n = std::min(n, aheadSize);
    if (!allows(cmnRead) || !place() || !decodeAhead(n))
        return false;
    n = std::min(n, ahead());
    if (n)
        std::memcpy(buffer, ahead_.get() + aheadBegin_, n);
    *got = n;
    return true;
}

bool opcZipStreamDeflate::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !place())
        return false;
    auto* out = static_cast<uint8_t*>(buffer);
    n = static_cast<uint32_t>(std::min<uint64_t>(n, size_ - position_));
    while (*got < n) {
        uint32_t some = n - *got;
        if (!ahead() && (some >= directSize || some == size_ - decoded_)) {
            aheadBegin_ = aheadEnd_ = 0;
            if (!decode(out + *got, some))
                return false;
        } else {
            if (!ahead() && !decodeAhead(1))
                return false;
            some = std::min(some, ahead());
            std::memcpy(out + *got, ahead_.get() + aheadBegin_, some);
            aheadBegin_ += some;
        }
        *got += some;
        position_ += some;
    }
    if (position_ == size_)
        setState(cmnStateEnd);
    return true;
}

// Only notes the position: who asks for the end and comes back decodes nothing.
int64_t opcZipStreamDeflate::seek(int64_t offset, uint32_t origin) {
    if (failed())
        return -1;
    const int64_t target = seekTarget(offset, origin, position_, size_);
    if (target < 0) {
        fail(cmnErrorRange);
        return -1;
    }
    position_ = static_cast<uint64_t>(target);
    clearState(cmnStateEnd);
    return target;
}

bool opcZipStreamDeflate::write(const void*, uint32_t, uint32_t* put) {
    *put = 0;
    return fail(cmnErrorAccess);
}
