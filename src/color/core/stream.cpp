// Positions are 64 bits wide and a read or write compares its length with what is left, so that a
// seek to an offset found in the data can never lead outside them.
#include "color/core/stream.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Asking for zero bytes succeeds even at the end, as 0 equals 0. On failure the bytes that were
// there have been copied and the position has moved past them.
CmmStatus CmmStream::readAll(void* to, size_t count) {
    return read(to, count) == count ? CMM_OK : CMM_READ_FAILED;
}

CmmStatus CmmStream::writeAll(const void* from, size_t count) {
    return write(from, count) == count ? CMM_OK : CMM_WRITE_FAILED;
}

namespace {

// The new position of a seek; those before the start do not exist.
CmmStatus seekPosition(uint64_t& position, uint64_t length, int64_t offset, CmmSeek origin) {
    // The offset is applied to this base: 0, the current position or the length.
    const int64_t base = origin == CmmSeek::Start     ? 0
                         : origin == CmmSeek::Current ? int64_t(position)
                                                      : int64_t(length);
    int64_t target;
    // From the end the offset is subtracted: length 8 and offset 4 give position 4. Offsets can
    // come from data, so a sum outside 64 bits is refused instead of wrapping.
    if (origin == CmmSeek::End ? __builtin_sub_overflow(base, offset, &target)
                               : __builtin_add_overflow(base, offset, &target))
        return CMM_INVALID;
    // A target beyond the length passes on purpose; reads there find nothing left.
    if (target < 0)
        return CMM_INVALID;
    // Assigned after both checks, so a refused seek leaves the position as it was.
    position = uint64_t(target);
    return CMM_OK;
}

// The comparison has to come first, because the unsigned length - position would wrap to a huge
// number past the end. At position 6 of 8, a count of 4 gives 2; at position 10 it gives 0.
size_t remaining(uint64_t position, uint64_t length, size_t count) {
    return position >= length ? 0 : size_t(std::min<uint64_t>(count, length - position));
}

}  // namespace

// ---- Memory

CmmMemStream::CmmMemStream(std::span<uint8_t> bytes) : bytes_(bytes), writable_(bytes.data()) {}

// writable_ keeps its null default, which is what makes write refuse.
CmmMemStream::CmmMemStream(std::span<const uint8_t> bytes) : bytes_(bytes) {}

// Relies on the order in which the fields are declared: own_ is allocated before bytes_ and
// writable_ point into it.
CmmMemStream::CmmMemStream(size_t length) : own_(length), bytes_(own_), writable_(own_.data()) {}

size_t CmmMemStream::read(void* to, size_t count) {
    const size_t n = remaining(position_, bytes_.size(), count);
    // With nothing to copy, the pointers may be null or the position far past the data, so neither
    // is touched.
    if (n != 0)
        std::memcpy(to, bytes_.data() + position_, n);
    position_ += n;
    return n;
}

size_t CmmMemStream::write(const void* from, size_t count) {
    // Compares with the full count, so a write that fits in part is refused whole and the position
    // stays.
    if (!writable_ || remaining(position_, bytes_.size(), count) < count || count == 0)
        return 0;
    std::memcpy(writable_ + position_, from, count);
    position_ += count;
    return count;
}

CmmStatus CmmMemStream::seek(int64_t offset, CmmSeek origin) {
    return seekPosition(position_, bytes_.size(), offset, origin);
}

// ---- Files

CmmFileStream::~CmmFileStream() {
    close();
}

// Clears file_, so closing twice does no harm and later reads and writes move 0 bytes.
void CmmFileStream::close() {
    if (file_)
        std::fclose(file_);
    file_ = nullptr;
}

CmmStatus CmmFileStream::open(const std::string& path, CmmFileMode mode) {
    static constexpr const char* kModes[] = {"rb", "wb", "rb+", "ab", "ab+"};
    // The previous file is closed even if the new one then fails to open.
    close();
    // A mode can be cast from any number, so it is checked before it indexes the table, whose
    // order is that of CmmFileMode.
    if (uint32_t(mode) >= std::size(kModes))
        return CMM_OPEN_FAILED;
    file_ = std::fopen(path.c_str(), kModes[uint32_t(mode)]);
    if (file_)
        return CMM_OK;
    // "rb+" does not create a file. "wb+" does, and can also be read.
    if (mode == CmmFileMode::Update)
        file_ = std::fopen(path.c_str(), "wb+");
    return file_ ? CMM_FILE_CREATED : CMM_OPEN_FAILED;
}

size_t CmmFileStream::read(void* to, size_t count) {
    return file_ ? std::fread(to, 1, count, file_) : 0;
}

size_t CmmFileStream::write(const void* from, size_t count) {
    return file_ ? std::fwrite(from, 1, count, file_) : 0;
}

CmmStatus CmmFileStream::seek(int64_t offset, CmmSeek origin) {
    static constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    // fseeko counts forwards from the end, so 4 bytes before the end has to be passed as -4.
    if (origin == CmmSeek::End)
        offset = -offset;
    // kOrigins is indexed by the value of CmmSeek, so both must keep the same order.
    if (!file_ || fseeko(file_, offset, kOrigins[int(origin)]) != 0)
        return CMM_INVALID;
    return CMM_OK;
}

// ftello answers -1 on failure, which is reported as 0, as is a stream without a file.
uint64_t CmmFileStream::tell() const {
    const off_t position = file_ ? ftello(file_) : 0;
    return position < 0 ? 0 : uint64_t(position);
}

bool CmmFileStream::atEnd() const {
    if (!file_)
        return true;
    // The end-of-file flag of stdio is set after a read has failed, not on reaching the last byte.
    // So one byte is fetched and put back.
    const int next = std::fgetc(file_);
    if (next != EOF)
        std::ungetc(next, file_);
    return next == EOF;
}

// ---- Windows of other streams

CmmRangeStream::CmmRangeStream(CmmStream& parent, uint64_t offset, uint64_t length)
    : parent_(parent), offset_(offset), length_(length) {
    // Moves the parent at once, because reads and writes go on from wherever it stands. If that
    // fails, they move nothing until a seek succeeds.
    lost_ = parent_.seek(int64_t(offset_), CmmSeek::Start) != CMM_OK;
}

size_t CmmRangeStream::read(void* to, size_t count) {
    // The parent is not moved here, so whoever uses it in between has to seek this window again.
    // In a window of 5 at position 3, a read of 10 asks the parent for 2 bytes.
    const size_t n = lost_ ? 0 : parent_.read(to, remaining(position_, length_, count));
    position_ += n;
    return n;
}

size_t CmmRangeStream::write(const void* from, size_t count) {
    const size_t n = lost_ ? 0 : parent_.write(from, remaining(position_, length_, count));
    position_ += n;
    return n;
}

CmmStatus CmmRangeStream::seek(int64_t offset, CmmSeek origin) {
    // Going back further than the window is long ends at its start: 9 from the end of a window of
    // 5 gives position 0, where seekPosition alone would refuse.
    if (origin == CmmSeek::End && offset > 0 && uint64_t(offset) > length_)
        offset = int64_t(length_);
    CMM_TRY(seekPosition(position_, length_, offset, origin));
    // Unlike a memory stream, a window stops at its end: a seek to 100 in a window of 5 gives 5.
    // This keeps the parent from being moved past the window.
    position_ = std::min(position_, length_);
    const CmmStatus status = parent_.seek(int64_t(offset_ + position_), CmmSeek::Start);
    // Set anew by each seek that gets this far, so a later success makes the window usable again.
    lost_ = status != CMM_OK;
    return status;
}

// ---- Digest

void CmmMd5Stream::transform(const uint8_t* block) {
    // floor(2^32 * |sin(i + 1)|), as RFC 1321 lists them.
    static constexpr uint32_t kSines[64] = {
        0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613,
        0xfd469501, 0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193,
        0xa679438e, 0x49b40821, 0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d,
        0x02441453, 0xd8a1e681, 0xe7d3fbc8, 0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed,
        0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a, 0xfffa3942, 0x8771f681, 0x6d9d6122,
        0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70, 0x289b7ec6, 0xeaa127fa,
        0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665, 0xf4292244,
        0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
        0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb,
        0xeb86d391};
    // A row for each round of 16 steps; within a round the four shifts repeat.
    static constexpr int kShifts[4][4] = {
        {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    // MD5 reads its words little-endian. Putting them together from bytes works for any alignment
    // of the block.
    uint32_t words[16];
    for (int i = 0; i < 16; i++)
        words[i] = uint32_t(block[4 * i]) | uint32_t(block[4 * i + 1]) << 8 |
                   uint32_t(block[4 * i + 2]) << 16 | uint32_t(block[4 * i + 3]) << 24;

    // These are copies; state_ keeps the old values, which are added to the result at the end.
    auto [a, b, c, d] = state_;
    for (int i = 0; i < 64; i++) {
        uint32_t mix;
        int word;
        // Each round has its own mixing function and its own order of the words. Step 17 takes
        // word (5 * 17 + 1) % 16 = 6. The factors 5, 3 and 7 are odd, so a round uses each of the
        // 16 words once.
        switch (i / 16) {
            case 0:
                mix = (b & c) | (~b & d);
                word = i;
                break;
            case 1:
                mix = (d & b) | (~d & c);
                word = (5 * i + 1) % 16;
                break;
            case 2:
                mix = b ^ c ^ d;
                word = (3 * i + 5) % 16;
                break;
            default:
                mix = c ^ (b | ~d);
                word = 7 * i % 16;
        }
        const uint32_t next =
            b + std::rotl(a + mix + kSines[i] + words[word], kShifts[i / 16][i % 4]);
        a = d;
        d = c;
        c = b;
        b = next;
    }
    state_[0] += a;
    state_[1] += b;
    state_[2] += c;
    state_[3] += d;
}

size_t CmmMd5Stream::write(const void* from, size_t count) {
    const uint8_t* bytes = static_cast<const uint8_t*>(from);
    size_t left = count;
    while (left != 0) {
        // The fill of block_ follows from length_ alone. With 60 bytes waiting, a write of 10
        // first adds 4 and transforms the block, then puts 6 at its start.
        const size_t used = length_ % 64;
        const size_t n = std::min(left, 64 - used);
        std::memcpy(block_.data() + used, bytes, n);
        if (used + n == 64)
            transform(block_.data());
        length_ += n;
        bytes += n;
        left -= n;
    }
    return count;
}

CmmDigest CmmMd5Stream::digest() const {
    // The padding goes into a copy, so this stream can go on as if nothing had been asked.
    CmmMd5Stream end = *this;
    // Taken before the padding, which does not count towards the length.
    const uint64_t bits = length_ * 8;
    static constexpr uint8_t kPadding[64] = {0x80};
    // Pads with 0x80 and zeros until 8 bytes are missing from a full block. A length of 0 takes 56
    // bytes, 55 takes 1, and 56 takes 64, which runs into another block.
    end.write(kPadding, 1 + (119 - length_ % 64) % 64);
    uint8_t count[8];
    for (int i = 0; i < 8; i++)
        count[i] = uint8_t(bits >> (8 * i));
    end.write(count, 8);
    CmmDigest digest;
    // Each state word gives four bytes, lowest first.
    for (int i = 0; i < 16; i++)
        digest[i] = uint8_t(end.state_[i / 4] >> (8 * (i % 4)));
    return digest;
}

// ---- Values

uint32_t CmmValueBytes(CmmValueType type) {
    switch (type) {
        case CMM_VALUE_U16:
        case CMM_VALUE_S16:
            return 2;
        case CMM_VALUE_U32:
        case CMM_VALUE_FIXED:
        case CMM_VALUE_WORD:
        case CMM_VALUE_S15F16:
        case CMM_VALUE_FLOAT:
            return 4;
        case CMM_VALUE_DOUBLE:
            return 8;
        // Covers the one-byte types and unknown values too. The width is thus never 0, and callers
        // may divide by it.
        default:
            return 1;
    }
}

namespace {

// Goes through memcpy because the arrays need not be aligned for Word. Each word is loaded before
// it is stored, so converting in place works.
template <class Word>
void swapWords(const void* source, void* destination, size_t count, Word (*swap)(Word)) {
    const uint8_t* from = static_cast<const uint8_t*>(source);
    uint8_t* to = static_cast<uint8_t*>(destination);
    for (size_t i = 0; i < count; i++) {
        Word word;
        std::memcpy(&word, from + i * sizeof word, sizeof word);
        word = swap(word);
        std::memcpy(to + i * sizeof word, &word, sizeof word);
    }
}

}  // namespace

void CmmSwapValues(const void* source, void* destination, CmmValueType type, size_t count) {
    // The swaps below are unconditional, which is right on little-endian hosts alone.
    static_assert(std::endian::native == std::endian::little);
    switch (CmmValueBytes(type)) {
        case 2:
            return swapWords<uint16_t>(source, destination, count,
                                       [](uint16_t v) { return __builtin_bswap16(v); });
        case 4:
            return swapWords<uint32_t>(source, destination, count,
                                       [](uint32_t v) { return __builtin_bswap32(v); });
        case 8:
            return swapWords<uint64_t>(source, destination, count,
                                       [](uint64_t v) { return __builtin_bswap64(v); });
        default:
            // memmove, since both pointers may be the same; with a count of 0 they may be null.
            if (count != 0)
                std::memmove(destination, source, count);
    }
}

CmmStatus CmmStreamReadValues(CmmStream& stream, void* destination, CmmValueType type,
                              size_t count) {
    const size_t width = CmmValueBytes(type);
    // Bounds width * count by half of SIZE_MAX, so that the product neither wraps nor turns
    // negative as the offset of a skip.
    if (count > SIZE_MAX / width / 2)
        return CMM_READ_FAILED;
    // A memory stream can be moved past its end, so a skip that is too long may succeed and show
    // at the next read.
    if (!destination)
        return stream.seek(int64_t(width * count), CmmSeek::Current);
    if (width == 1)
        return stream.readAll(destination, count);
    uint8_t* to = static_cast<uint8_t*>(destination);
    uint8_t chunk[4096];
    while (count != 0) {
        // 4096 is a multiple of each width, so no value is split between two chunks.
        const size_t values = std::min(count, sizeof chunk / width);
        const size_t got = stream.read(chunk, values * width);
        // Converts whole values alone: of 7 bytes read for two 4-byte values, the first 4 make one
        // value and the other 3 are dropped.
        CmmSwapValues(chunk, to, type, got / width);
        if (got < values * width)
            return CMM_READ_FAILED;
        to += values * width;
        count -= values;
    }
    return CMM_OK;
}

CmmStatus CmmStreamWriteValues(CmmStream& stream, const void* source, CmmValueType type,
                               size_t count) {
    const size_t width = CmmValueBytes(type);
    if (width == 1)
        return stream.writeAll(source, count);
    const uint8_t* from = static_cast<const uint8_t*>(source);
    uint8_t chunk[4096];
    while (count != 0) {
        const size_t values = std::min(count, sizeof chunk / width);
        // Swapped in the chunk, so the caller's values stay as they are.
        CmmSwapValues(from, chunk, type, values);
        // Chunks before a failing one have already been written.
        CMM_TRY(stream.writeAll(chunk, values * width));
        from += values * width;
        count -= values;
    }
    return CMM_OK;
}

CmmStatus CmmSourceStreamOpen(std::unique_ptr<CmmStream>& stream, const CmmSource& source) {
    // Tests the pointer and not the size: an empty span with an address is still memory.
    if (source.data.data()) {
        std::span<const uint8_t> data = source.data;
        // The signature takes bytes 36 to 39, so shorter data are used whole.
        if (data.size() >= 40) {
            const uint32_t magic = CmmBigEndian32(&data[36]);
            if (magic == CmmSignature("acsp") || magic == CmmSignature("wcsp"))
                data = data.first(std::min<size_t>(data.size(), CmmBigEndian32(&data[0])));
        }
        // The stream refers to the source's bytes, which have to outlive it.
        stream = std::make_unique<CmmMemStream>(data);
        return CMM_OK;
    }
    if (source.path.empty())
        return CMM_INVALID;
    // Handed over after a successful open, so on failure the caller's stream is unchanged.
    auto file = std::make_unique<CmmFileStream>();
    CMM_TRY(file->open(source.path, CmmFileMode::Read));
    stream = std::move(file);
    return CMM_OK;
}
