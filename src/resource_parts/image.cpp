// An image part reads its header once and keeps one decoder, whose next row is where the last
// rectangle ended. A rectangle at or below that row continues it; any other starts a new one.
#include "resource_parts/image.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>

#include "bitmap/kernels/packed_bits.h"
#include "config/config.h"
#include "foundation/attempt.h"
#include "package/package.h"
#include "resource_parts/alpha_plane.h"
#include "resource_parts/image_core.h"
#include "resource_parts/profile.h"

namespace {

// The constructor and makeName both search this table through formatOf, so a new format needs a
// row here as well as its own test in TypeDetect.
constexpr struct {
    uint32_t kind;
    const char* extension;
    const xpsImageCore& (*core)();
} formats[] = {
    {opcKindJpeg, "jpg", xpsImageJpeg},
    {opcKindPng, "png", xpsImagePng},
    {opcKindTiff, "tif", xpsImageTiff},
    {opcKindJpegXr, "wmp", xpsImageWmp},
};

const auto& formatOf(uint32_t kind, bool overStream = false) {
    for (const auto& format : formats)
        if (format.kind == kind)
            return format;
    const char* const text =
        overStream ? "Invalid image type; type %d" : "Invalid image type; type: %d";
    cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecordAndThrow, "xpsImage::xpsImage", text,
                     kind);
    throw cmnException("xpsImage::xpsImage", text, kind);
}

// Runs an operation of an image; false after an event.
template <class Work>
bool guarded(const char* location, Work&& work) {
    // The comma drops whatever work returns, so work can report a failure only by throwing.
    return cmnAttempt(
        location, [&] { return work(), true; }, cmnAboutImages);
}

// `rows` with its stride filled in; throws when the rectangle does not fit.
xpsImageRows checkRows(const xpsImage& image, xpsImageRows rows, uint64_t width, uint64_t height,
                       uint64_t bitsPerPixel, const char* location) {
    // Rounds up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2 bytes.
    const uint64_t rowBytes = (width * bitsPerPixel + 7) / 8;
    if (!rows.stride)
        rows.stride = rowBytes;
    // Dividing the size avoids a product of stride and height that could overflow. The last row
    // needs its full stride too: 3 rows at stride 4 are refused in 10 bytes, as 10 / 4 = 2, even
    // if each row uses just 2.
    if (!rows.data || rows.stride < rowBytes || rows.size / rows.stride < height)
        xpsImageFail(image, cmnFailed, location, "%ls: Not enough room for %u x %u pixels", width,
                     height);
    return rows;
}

}  // namespace

// The kind is looked up among the initializers, so an unknown one throws before there is an image.
// The package must not be null, but its configuration may be, and then the part is not compressed.
xpsImage::xpsImage(const char16_t* name, uint32_t kind, opcPackage* package, cmnStream* data)
    : opcPartManagedShell(name, kind, package, data),
      core_(formatOf(kind, data != nullptr).core()) {
    set(opcPartCompress,
        package->configuration && package->configuration->rutArchiveCompressImagesEnabled());
}

// Defined here because the unique_ptr to the reader needs the complete xpsImageReader, which
// image.h merely declares.
xpsImage::~xpsImage() = default;

uint64_t xpsImage::decoderMemory() const {
    // An open reader counts as at least 1, so that 0 can mean that there is none.
    return reader_ ? std::max<uint64_t>(reader_->memory(), 1) : 0;
}

void xpsImage::closeDecoder() noexcept {
    reader_.reset();
}

uint32_t xpsImage::TypeDetect(cmnStream& stream) {
    static constexpr char location[] = "xpsImage::TypeDetect";
    uint8_t head[12] = {};
    uint32_t got = 0;
    // A read may give fewer bytes than asked for, so it is repeated until the head is full, the
    // stream ends with n = 0, or it fails. n starts at 1 just to enter the loop.
    if (stream.seek(0, cmnFromBegin) == 0)
        for (uint32_t n = 1; n && got < sizeof head; got += n)
            if (!stream.read(head + got, sizeof head - got, &n))
                break;
    // Comparing with got keeps the zeros that fill the head of a short stream from matching a
    // signature.
    const auto begins = [&](std::string_view bytes, size_t at = 0) {
        return got >= at + bytes.size() && !std::memcmp(head + at, bytes.data(), bytes.size());
    };
    // The identifier stands at byte 6, behind the marker and the two bytes of the segment's
    // length. The lengths are given because a plain literal would end at its first zero byte and
    // lose it from the comparison.
    if ((begins("\xFF\xD8\xFF\xE0") && begins({"JFIF\0", 5}, 6)) ||
        (begins("\xFF\xD8\xFF\xE1") && begins({"Exif\0", 5}, 6)))
        return opcKindJpeg;
    if (begins("\x89PNG\r\n\x1A\n"))
        return opcKindPng;
    if (begins({"II\x2A\0", 4}) || begins({"MM\0\x2A", 4}))
        return opcKindTiff;
    if (begins("II\xBC") && got >= 4)
        return opcKindJpegXr;
    cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, location, "Unrecognized image format");
    return opcKindImage;
}

// The answer is kept, a failure included, so a bad header is parsed and recorded once until
// encode() resets queried_. The header is read into a local and moved to info_ after the checks,
// which leaves info_ untouched when something throws.
const xpsImageInfo* xpsImage::info() {
    if (!queried_) {
        valid_ = guarded("xpsImage::info", [&] {
            xpsImageInfo info;
            core_.queryInfo(*this, info);
            // Rectangles have signed 32-bit coordinates, so larger sides could not be addressed by
            // decode().
            if (!info.width || !info.height || info.width > INT32_MAX || info.height > INT32_MAX ||
                !info.format.bitsPerPixel)
                xpsImageFail(*this, cmnInvalid, "xpsImage::info",
                             "%ls: Invalid image size: [%u x %u]", info.width, info.height);
            // Moved out so that info_ does not keep the profile's bytes; the package holds the
            // profile, and the part just points to it.
            const auto profile = std::move(info.profile);
            embeddedProfile_ = profile.empty() ? nullptr : &xpsEmbeddedProfile(*package(), profile);
            info_ = std::move(info);
        });
        queried_ = true;
    }
    return valid_ ? &info_ : nullptr;
}

bool xpsImage::dimensions(uint32_t& width, uint32_t& height) {
    if (!info())
        return false;
    width = info_.width;
    height = info_.height;
    return true;
}

bool xpsImage::pixelFormat(xpsPixelFormat& format) {
    if (!info())
        return false;
    format = info_.format;
    return true;
}

bool xpsImage::resolution(float& x, float& y) {
    if (!info())
        return false;
    x = info_.xRes;
    y = info_.yRes;
    return true;
}

bool xpsImage::sizeInDips(float& width, float& height) {
    if (!info())
        return false;
    // Pixels / dots per inch * 96: 300 pixels at 150 dpi are 2 inches, thus 192.
    width = static_cast<float>(info_.width) / info_.xRes * 96;
    height = static_cast<float>(info_.height) / info_.yRes * 96;
    return true;
}

bool xpsImage::imageSize(uint64_t& bytes) {
    if (!info())
        return false;
    // Sides below 2^31 and pixels of at most 144 bits: the row fits, the product may not.
    const uint64_t row = (uint64_t{info_.width} * info_.format.bitsPerPixel + 31) / 32 * 4;
    // A row of 10 pixels of 24 bits counts 32 bytes instead of 30. When the product overflows the
    // answer is false, and bytes then holds the wrapped value.
    return !__builtin_mul_overflow(row, uint64_t{info_.height}, &bytes);
}

xpsProfile* xpsImage::embeddedProfile() {
    return info() ? embeddedProfile_ : nullptr;
}

uint32_t xpsImage::paletteCount() {
    return info() ? static_cast<uint32_t>(info_.palette.size()) : 0;
}

bool xpsImage::getPalette(pntColor_t* colors, uint32_t& count) {
    return guarded("xpsImage::getPalette", [&] {
        const uint32_t room = count;
        // Set before the room is checked, so a caller who is refused learns the size to come back
        // with: room for 16 and a palette of 256 gives false and count = 256, with colors
        // untouched.
        count = paletteCount();
        if (!count)
            xpsImageFail(*this, cmnInvalid, "xpsImage::getPalette", "%ls: Palette does not exist.");
        if (room < count)
            xpsImageFail(*this, cmnFailed, "xpsImage::getPalette",
                         "%ls: Not enough room in array[%u] to copy %u colors.", room, count);
        std::copy(info_.palette.begin(), info_.palette.end(), colors);
    });
}

uint32_t xpsImage::transparencyDepth() {
    return info() ? info_.transparencyDepth : 0;
}

bool xpsImage::isAlpha() {
    // Throws where its neighbours answer false, as a false could not be told from an image without
    // alpha.
    if (!info())
        throw cmnException("xpsImage::isAlpha", "%ls: Query info failure, invalid image.", name());
    return info_.format.has(xpsPixelAlpha);
}

bool xpsImage::isBilevel() {
    return info() && info_.format.has(xpsPixelBilevel);
}

bool xpsImage::isGray() {
    return info() && info_.format.has(xpsPixelGray);
}

bool xpsImage::isIndexedOrLowDepth() {
    return info() && (info_.format.has(xpsPixelIndexed) ||
                      (info_.format.has(xpsPixelGray) && info_.format.bitsPerChannel < 8));
}

bool xpsImage::decode(const cmnRectInt& rectangle, const xpsImageRows& pixels,
                      const xpsImageRows& alpha) {
    static constexpr char location[] = "xpsImage::decode";
    if (!info())
        return false;
    const bool good = guarded(location, [&] {
        // The signs are tested before the casts to unsigned. x1 and y1 are exclusive, so they may
        // equal the width and height of the image.
        if (rectangle.x0 < 0 || rectangle.y0 < 0 || cmnRectIsEmpty(rectangle) ||
            static_cast<uint32_t>(rectangle.x1) > info_.width ||
            static_cast<uint32_t>(rectangle.y1) > info_.height)
            xpsImageFail(*this, cmnFailed, location,
                         "%ls: Rectangle [%d, %d, %d, %d] outside the image [%u x %u]",
                         rectangle.x0, rectangle.y0, rectangle.x1, rectangle.y1, info_.width,
                         info_.height);
        const uint32_t width = rectangle.x1 - rectangle.x0;
        const uint32_t height = rectangle.y1 - rectangle.y0;
        const xpsImageRows rows =
            checkRows(*this, pixels, width, height, info_.format.bitsPerPixel, location);
        xpsImageRows plane;
        // Without memory for alpha, or for a format without an alpha plane, plane.data stays null,
        // which tells readRows to leave alpha out.
        if (alpha.data && info_.format.has(xpsPixelAlphaPlane))
            plane = checkRows(*this, alpha, width, height,
                              info_.format.has(xpsPixelAlphaMask) ? 1 : 8, location);
        readRows(rectangle, rows, plane);
    });
    // After success there is a reader, since readRows drops it only when it throws. With 1000 rows
    // read in bands of 400, the third band ends at 1000 and closes it.
    if (good && reader_->next() == reader_->height)
        closeDecoder();
    return good;
}

void xpsImage::readRows(const cmnRectInt& rectangle, const xpsImageRows& pixels,
                        const xpsImageRows& alpha) try {
    const uint32_t width = rectangle.x1 - rectangle.x0;
    const uint32_t height = rectangle.y1 - rectangle.y0;
    const uint32_t top = rectangle.y0;
    const uint32_t bits = info_.format.bitsPerPixel;
    const uint64_t rowBytes = info_.format.rowBytes(info_.width);
    const bool wholeRows = width == info_.width;

    // A reader can't go back. With next() at 400, a rectangle from 400 continues, one from 500
    // passes over 100 rows, and one from 399 starts again at the top of the image.
    if (!reader_ || reader_->next() > top) {
        closeDecoder();
        reader_ = core_.open(*this, info_);
    }

    // A few rows at a time, as decoders like it.
    const uint64_t chunk = wholeRows ? 1 : std::clamp<uint64_t>(65536 / rowBytes, 1, height);
    // Scratch holds whole image rows, from which narrower rectangles are cut: at 3000 bytes a row,
    // 65536 / 3000 = 21 rows at a time, and at least one when a row is larger than 65536.
    // Full-width rows go straight to the caller, so they need scratch just for skipping.
    xpsBytes scratch;
    if (!wholeRows || reader_->next() < top)
        scratch.resize(rowBytes * chunk);
    if (reader_->next() < top)
        reader_->skipTo(top, scratch.data());
    if (wholeRows) {
        reader_->read(pixels.data, pixels.stride, height);
    } else {
        const int64_t length = int64_t{bits} * width;
        uint8_t* to = pixels.data;
        for (uint32_t left = height; left;) {
            const uint32_t n = std::min<uint32_t>(left, static_cast<uint32_t>(chunk));
            reader_->read(scratch.data(), rowBytes, n);
            for (uint32_t i = 0; i < n; ++i, to += pixels.stride) {
                // Cleared first because copyBits gets just the rectangle's bits: 3 pixels of 4
                // bits end at bit 11, so the low half of byte 1 would keep what was there before.
                to[(length - 1) / 8] = 0;  // the row may end within it
                // Shifts the first column to the top of the first byte: with 1 bit per pixel and
                // x0 = 5, source bit 5 becomes bit 0 of the row.
                copyBits(to, 0, scratch.data() + i * rowBytes, int64_t{bits} * rectangle.x0,
                         length);
            }
            left -= n;
        }
    }
    // Comes last because it is handed the finished pixels.
    if (alpha.data)
        xpsFillAlphaPlane(info_, width, height, pixels, alpha);
} catch (const std::exception&) {
    // The reader counts rows after they are read, so after a throw next() may lag behind the
    // codec; the next decode() must open a new one.
    closeDecoder();  // which may have given some of the rows
    throw;
}

bool xpsImage::decodeForAlphaCheck(const xpsImageRows& row, xpsAlphaCheck& check,
                                   const xpsImageRows& alpha) {
    if (!info())
        return false;
    if (row.size < info_.format.rowBytes(info_.width)) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecord, "xpsImage::decodeForAlphaCheck",
                         "%ls: Scan size is smaller than row size", name());
        return false;
    }
    // All rows through the room of one.
    const auto width = static_cast<int32_t>(info_.width);
    const auto height = static_cast<int32_t>(info_.height);
    // Each one-row rectangle continues the reader of the one before, so the image is decoded once.
    // The same memory is overwritten every time, so check has to take what it needs from a row
    // before it returns.
    for (int32_t y = 0; y < height; ++y) {
        if (!decode({0, y, width, y + 1}, row, alpha))
            return false;
        if (!check.row(static_cast<uint32_t>(y)))
            break;
    }
    // Needed when check stops early, which leaves the reader in the middle of the image; after the
    // last row decode() has closed it already.
    closeDecoder();
    return true;
}

bool xpsImage::encode(const xpsImageInfo& info, const xpsImageRows& pixels,
                      const xpsImageRows& alpha) {
    static constexpr char location[] = "xpsImage::encode";
    // An open reader belongs to the data that is about to be replaced.
    closeDecoder();
    const bool good = guarded(location, [&] {
        const xpsPixelFormat& format = info.format;
        if (!info.width || !info.height || info.width > INT32_MAX || info.height > INT32_MAX)
            xpsImageFail(*this, cmnInvalid, location, "%ls: Invalid image size: [%u x %u]",
                         info.width, info.height);
        const xpsImageRows rows =
            checkRows(*this, pixels, info.width, info.height, format.bitsPerPixel, location);
        xpsImageRows plane;
        // Unlike in decode(), the plane is required here: for a format that has one, missing alpha
        // memory fails in checkRows.
        if (format.has(xpsPixelAlphaPlane))
            plane = checkRows(*this, alpha, info.width, info.height,
                              format.has(xpsPixelAlphaMask) ? 1 : 8, location);
        // Opened for writing after the sizes and the memory have passed, so bad arguments fail
        // before the part's stream is touched.
        const cmnRef<cmnStream> stream = xpsImageStream(*this, opcOpenWrite, location);
        core_.encode(*this, *stream, info, rows, plane);
        // Buffered data may fail to be written as late as here, so the image counts as written
        // once flush has succeeded.
        if (!stream->flush())
            xpsImageFail(*this, cmnNotTransferred, location, "%ls: Failed to write image; err: %d",
                         stream->error());
    });
    queried_ = false;  // the header is another one now
    valid_ = false;
    return good;
}

cmnString xpsImage::makeName(uint32_t number) const {
    cmnString name;
    // Number 7 of a TIFF image gives "/Image_7.tif".
    name.appendFormat("/Image_%u.%s", number, formatOf(kind()).extension);
    return name;
}

uint32_t xpsImage::release(uint32_t n) {
    // The decoder is closed after the base has counted down, so the base must not destroy the part
    // when it answers 0.
    const uint32_t left = opcPartManagedShell::release(n);
    if (!left)
        closeDecoder();
    return left;
}

// The default for formats without a writer; xpsImage::encode turns the throw into false.
void xpsImageCore::encode(xpsImage& image, cmnStream&, const xpsImageInfo&, const xpsImageRows&,
                          const xpsImageRows&) const {
    xpsImageFail(image, cmnNotTransferred, "xpsImage::encode",
                 "%ls: Images of this format are not written");
}

// Gives a stream or throws, so callers need no test for null.
cmnRef<cmnStream> xpsImageStream(xpsImage& image, uint32_t mode, const char* location) {
    cmnRef<cmnStream> stream = image.openStream(mode);
    if (stream)
        return stream;
    if (mode & opcOpenWrite)
        cmnErrorLog::Add(cmnAboutImages, cmnNotTransferred, cmnRecordAndThrow, location,
                         "Failed to get writabe stream to image data.");
    const bool isPngOrTiff = image.kind() == opcKindPng || image.kind() == opcKindTiff;
    xpsImageFail(image, cmnNotTransferred, location,
                 isPngOrTiff ? "%ls: Unable to retrieve stream from image."
                             : "%ls: Failed to get image stream");
}

cmnBlock<uint8_t[]> xpsLargeBlock(uint64_t size) {
    constexpr uintptr_t page = 2 << 20;
    cmnBlock<uint8_t[]> block(cmnAllocArray<uint8_t>(size));
    if (!block)
        throw std::bad_alloc();
    const auto address = reinterpret_cast<uintptr_t>(block.get());
    // Rounded inwards to whole 2 MiB pages, so that memory outside the block is not advised on. A
    // block of 6 MiB at address 3 MiB gives 4 to 8 MiB, two pages.
    const uintptr_t begin = (address + page - 1) / page * page,
                    end = (address + size) / page * page;
    // A block may hold no whole page: 2 MiB at address 1 MiB gives begin = end = 2 MiB. The result
    // of madvise is ignored, as it is a hint and the block works without it.
    if (begin < end)
        madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
    return block;
}

int64_t xpsCodecStream::read(void* buffer, uint64_t n) noexcept try {
    auto* to = static_cast<uint8_t*>(buffer);
    uint64_t done = 0;
    // Goes on until n bytes are there or the stream gives none, so a count below n means the end.
    // Requests are cut to 1 GiB because the stream counts in 32 bits.
    for (uint32_t got = 1; got && done < n; done += got)
        if (!stream_->read(to + done, static_cast<uint32_t>(std::min<uint64_t>(n - done, 1u << 30)),
                           &got))
            return -1;
    return static_cast<int64_t>(done);
} catch (const std::exception&) {
    // Kept for passOn(), which the codec has to call once the library has returned; until then the
    // library sees an ordinary read error.
    thrown_ = std::current_exception();
    return -1;
}

bool xpsCodecStream::write(const void* buffer, uint64_t n) noexcept try {
    // A plain false from the stream leaves nothing for passOn() to throw, so the result has to be
    // looked at too.
    return stream_->writeAll(buffer, n);
} catch (const std::exception&) {
    thrown_ = std::current_exception();
    return false;
}

void xpsMergeAlpha(const xpsImageInfo& info, const uint8_t* pixels, const uint8_t* alpha,
                   uint8_t* row) noexcept {
    // A mask has its first pixel in the highest bit: for x = 10, byte 1 is shifted left by 2 and
    // its top bit tested, giving 255 or 0. Otherwise alpha has a byte per pixel. The row needs
    // width * (channels + 1) bytes.
    const bool mask = info.format.has(xpsPixelAlphaMask);
    for (uint32_t x = 0; x < info.width; ++x) {
        for (uint32_t i = 0; i < info.format.channels; ++i)
            *row++ = *pixels++;
        *row++ = mask ? (alpha[x / 8] << x % 8 & 0x80 ? 255 : 0) : alpha[x];
    }
}
