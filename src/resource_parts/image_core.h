#pragma once

#include <algorithm>
#include <csetjmp>
#include <cstdint>
#include <cstdio>
#include <exception>
#include <memory>
#include <vector>

#include "foundation/failure.h"
#include "foundation/memory.h"
#include "foundation/meter.h"
#include "resource_parts/image.h"

// What the parts of one image format have in common. Failures are recorded and thrown.
//
// Pixels that are missing or can't be decoded fail an image. Damage that the decoder gets over, and
// damage of what no pixel needs (sums, end markers, an embedded profile), is at most an event.

using xpsBytes = std::vector<uint8_t, cmnAllocator<uint8_t>>;

// Gives the rows of an image from the top, whole. Stays open between the bands of a page.
class xpsImageReader : public cmnHeapObject {
  public:
    // `byte` is what a byte of the rows costs; nothing for readers that charge what they do.
    xpsImageReader(const xpsImageInfo& info, const cmnWork& byte)
        : height(info.height), rowBytes_(info.format.rowBytes(info.width)), byte_(byte) {}
    virtual ~xpsImageReader() = default;

    // The next `count` rows, which there must be, `stride` bytes apart; 0 to pass rows by.
    void read(uint8_t* rows, uint64_t stride, uint32_t count) {
        while (count) {
            const uint32_t n = std::min(count, rowsAtOnce());
            cmnMeter::charge(byte_, n * (rowBytes_ + 10));  // a short row takes as long
            readRows(rows, stride, n);
            next_ += n;
            count -= n;
            rows += n * stride;
        }
    }
    // Goes on to a row below, with room for one row in `scratch`.
    void skipTo(uint32_t row, uint8_t* scratch) {
        next_ = passRows(row);
        if (next_ < row)
            read(scratch, 0, row - next_);
    }
    uint32_t next() const noexcept { return next_; }
    // What the reader holds in memory, roughly.
    virtual uint64_t memory() const = 0;

    const uint32_t height;

  protected:
    virtual void readRows(uint8_t* rows, uint64_t stride, uint32_t count) = 0;
    // Few enough for a cancel to be heard between them.
    virtual uint32_t rowsAtOnce() const {
        constexpr uint64_t bytes = 4 << 20;
        return static_cast<uint32_t>(std::max<uint64_t>(bytes / rowBytes_, 1));
    }
    // Formats that need not decode all rows go as near to `row` as they can, and tell where to.
    virtual uint32_t passRows(uint32_t /*row*/) { return next_; }

    uint64_t rowBytes() const noexcept { return rowBytes_; }

  private:
    const uint64_t rowBytes_;
    const cmnWork byte_;
    uint32_t next_ = 0;
};

class xpsImageCore {
  public:
    virtual void queryInfo(xpsImage& image, xpsImageInfo& info) const = 0;
    virtual std::unique_ptr<xpsImageReader> open(xpsImage& image,
                                                 const xpsImageInfo& info) const = 0;
    // Writes the image to the stream. Pixel and alpha rows are large enough for the image.
    virtual void encode(xpsImage& image, cmnStream& stream, const xpsImageInfo& info,
                        const xpsImageRows& pixels, const xpsImageRows& alpha) const;

  protected:
    ~xpsImageCore() = default;
};

const xpsImageCore& xpsImageJpeg();
const xpsImageCore& xpsImagePng();
const xpsImageCore& xpsImageTiff();
const xpsImageCore& xpsImageWmp();

// Records and throws; the part's name comes first in every format.
template <class... Args>
[[noreturn]] void xpsImageFail(const xpsImage& image, cmnEventCode code, const char* location,
                               const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutImages, code, cmnRecordAndThrow, location, format, image.name(),
                     args...);
    throw cmnException(location, format, image.name(), args...);
}

// The part's data for a codec; throws when there is none.
cmnRef<cmnStream> xpsImageStream(xpsImage& image, uint32_t mode, const char* location);

// Memory for many rows, not cleared; throws std::bad_alloc. Comes in large pages where the system
// has them: the small ones of some ten megabytes take as long to get as an image to decode.
cmnBlock<uint8_t[]> xpsLargeBlock(uint64_t size);

// Resolutions that mean nothing count as 96.
inline float xpsImageResolution(double value) {
    const float narrow = static_cast<float>(value);
    return narrow > 0 && narrow <= 1e6f ? narrow : 96.0f;
}

// A C library that leaves by a jump when it fails. `run` calls it and answers false when it did;
// no object with a destructor may live in the frames that the jump leaves.
struct xpsCodecJump {
    std::jmp_buf target;
    char message[200] = "";

    [[noreturn]] void leave(const char* text) {
        std::snprintf(message, sizeof message, "%s", text ? text : "");
        std::longjmp(target, 1);
    }
    template <class Work>
    [[gnu::noinline]] bool run(const Work& work) {
        if (setjmp(target))
            return false;
        work();
        return true;
    }
};

// A stream for a C library, through whose frames nothing may be thrown: what the stream throws
// waits until the library has returned.
class xpsCodecStream {
  public:
    explicit xpsCodecStream(cmnRef<cmnStream> stream) noexcept : stream_(std::move(stream)) {}

    int64_t read(void* buffer, uint64_t n) noexcept;  // the bytes got, or -1
    bool write(const void* buffer, uint64_t n) noexcept;
    cmnStream* operator->() const noexcept { return stream_.get(); }
    void passOn() const {
        if (thrown_)
            std::rethrow_exception(thrown_);
    }

  private:
    cmnRef<cmnStream> stream_;
    std::exception_ptr thrown_;
};

// One row of 8-bit samples with the alpha from its plane behind each pixel.
void xpsMergeAlpha(const xpsImageInfo& info, const uint8_t* pixels, const uint8_t* alpha,
                   uint8_t* row) noexcept;
