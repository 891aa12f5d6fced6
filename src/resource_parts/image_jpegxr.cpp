// JPEG XR. The container is a TIFF-like directory: "II" 0xBC, the version, the offset of the
// directory; there a count of 16 bits and entries of 12 bytes: tag, type, count, value or offset,
// all little-endian. It names the pixel format by a GUID and tells where the image's codestream
// begins, and that of the alpha plane when that is kept apart. jxrlib decodes the codestreams, one
// row of macroblocks (16 rows of pixels) a call.
//
// jxrlib writes pixels as the codestream demands. So the codestream must agree with the pixel
// format, and the rows go into a slab of our own with room to spare. Damaged codestreams crash it
// all the same: but for the header it works in a process of its own.
#include <algorithm>
#include <cstring>
#include <optional>

#include "package/archive_parts.h"
#include "platform/child_process.h"
#include "resource_parts/image_core.h"

#include <jxrlib/windowsmediaphoto.h>
#undef Call
#undef Failed
#undef FailIf
#undef Test

namespace {

constexpr uint32_t blockSize = 16;        // rows and columns of a macroblock
constexpr uint32_t readAhead = 3 * 4096;  // what jxrlib may ask for behind the data's end
constexpr uint64_t slabLimit = uint64_t{1} << 30;
constexpr uint32_t widest = 1 << 18;  // jxrlib holds some rows of blocks, 128 bytes a sample

// --- pixel formats ---

// The formats' GUIDs differ in their last byte.
constexpr uint8_t formatFamily[15] = {0x24, 0xc3, 0xdd, 0x6f, 0x03, 0x4e, 0xfe, 0x4b,
                                      0xb1, 0x85, 0x3d, 0x77, 0x76, 0x8d, 0xc9};

constexpr struct {
    uint8_t id;
    xpsPixelFormat format;  // flags, channels, bits per pixel, bits per channel
} pixelFormats[] = {
    {0x05, {0x4, 1, 1, 1, 0}},       {0x06, {0x80, 1, 2, 2, 0}},
    {0x07, {0x80, 1, 4, 4, 0}},      {0x08, {0x80, 1, 8, 8, 0}},
    {0x09, {0x20010, 3, 16, 5, 0}},  {0x0A, {0x10, 3, 16, 5, 0}},
    {0x0B, {0x80, 1, 16, 16, 0}},    {0x0D, {0x8, 3, 24, 8, 0}},
    {0x0C, {0x10, 3, 24, 8, 0}},     {0x0E, {0x10, 3, 32, 8, 0}},
    {0x0F, {0x12, 4, 32, 8, 0}},     {0x10, {0x2012, 4, 32, 8, 0}},
    {0x11, {0x280, 1, 32, 32, 0}},   {0x12, {0x408, 3, 48, 16, 0}},
    {0x13, {0x480, 1, 16, 16, 0}},   {0x14, {0x810, 3, 32, 10, 0}},
    {0x15, {0x8, 3, 48, 16, 0}},     {0x16, {0xA, 4, 64, 16, 0}},
    {0x17, {0x200A, 4, 64, 16, 0}},  {0x18, {0x408, 3, 96, 32, 0}},
    {0x19, {0x20A, 4, 128, 32, 0}},  {0x1A, {0x220A, 4, 128, 32, 0}},
    {0x1B, {0x208, 3, 128, 32, 0}},  {0x1C, {0x40, 4, 32, 8, 0}},
    {0x1D, {0x40A, 4, 64, 16, 0}},   {0x40, {0x408, 3, 64, 16, 0}},
    {0x1E, {0x40A, 4, 128, 32, 0}},  {0x41, {0x408, 3, 128, 32, 0}},
    {0x3A, {0x10A, 4, 64, 16, 0}},   {0x42, {0x108, 3, 64, 16, 0}},
    {0x3B, {0x108, 3, 48, 16, 0}},   {0x3D, {0x20, 3, 32, 8, 0}},
    {0x3E, {0x180, 1, 16, 16, 0}},   {0x3F, {0x480, 1, 32, 32, 0}},
    {0x1F, {0x40, 4, 64, 16, 0}},    {0x20, {0x1000, 3, 24, 8, 0}},
    {0x21, {0x1000, 4, 32, 8, 0}},   {0x22, {0x1000, 5, 40, 8, 0}},
    {0x23, {0x1000, 6, 48, 8, 0}},   {0x24, {0x1000, 7, 56, 8, 0}},
    {0x25, {0x1000, 8, 64, 8, 0}},   {0x26, {0x1000, 3, 48, 16, 0}},
    {0x27, {0x1000, 4, 64, 16, 0}},  {0x28, {0x1000, 5, 80, 16, 0}},
    {0x29, {0x1000, 6, 96, 16, 0}},  {0x2A, {0x1000, 7, 112, 16, 0}},
    {0x2B, {0x1000, 8, 128, 16, 0}}, {0x2C, {0x42, 5, 40, 8, 0}},
    {0x2D, {0x42, 5, 80, 16, 0}},    {0x2E, {0x1002, 4, 32, 8, 0}},
    {0x2F, {0x1002, 5, 40, 8, 0}},   {0x30, {0x1002, 6, 48, 8, 0}},
    {0x31, {0x1002, 7, 56, 8, 0}},   {0x32, {0x1002, 8, 64, 8, 0}},
    {0x33, {0x1002, 9, 72, 8, 0}},   {0x34, {0x1002, 4, 64, 16, 0}},
    {0x35, {0x1002, 5, 80, 16, 0}},  {0x36, {0x1002, 6, 96, 16, 0}},
    {0x37, {0x1002, 7, 112, 16, 0}}, {0x38, {0x1002, 8, 128, 16, 0}},
    {0x39, {0x1002, 9, 144, 16, 0}},
};

BITDEPTH_BITS depthOf(const xpsPixelFormat& format) {
    switch (format.bitsPerChannel) {
        case 1:
            return BD_1;
        case 5:
            return format.has(xpsPixelFiveBit) ? BD_5 : BD_565;
        case 10:
            return BD_10;
        case 16:
            return format.has(xpsPixelHalf) ? BD_16F : format.has(xpsPixelFixed) ? BD_16S : BD_16;
        case 32:
            return format.has(xpsPixelFloat) ? BD_32F : format.has(xpsPixelFixed) ? BD_32S : BD_32;
        default:
            return BD_8;
    }
}

COLORFORMAT colorsOf(const xpsPixelFormat& format) {
    return format.has(xpsPixelGray | xpsPixelBilevel) ? Y_ONLY
           : format.has(xpsPixelCmyk)                 ? CMYK
           : format.has(xpsPixelChannels)             ? NCOMPONENT
           : format.has(xpsPixelSharedExponent)       ? CF_RGBE
                                                      : CF_RGB;
}

// --- container ---

struct Container {
    xpsPixelFormat format;
    uint32_t orientation = O_NONE;
    uint32_t imageOffset = 0, imageSize = 0;
    uint32_t alphaOffset = 0, alphaSize = 0;
    uint32_t profileOffset = 0, profileSize = 0;
    float xRes = 0, yRes = 0;

    bool planarAlpha() const { return format.has(xpsPixelAlpha) && alphaOffset && alphaSize; }
};

class ContainerReader {
  public:
    ContainerReader(xpsImage& image, const char* location)
        : image_(image),
          location_(location),
          stream_(xpsImageStream(image, opcOpenRead | opcOpenRandom, location)) {
        if (!image.querySize(size_))
            fail("its size is unknown");
    }

    Container read() {
        uint8_t head[8];
        bytesAt(0, head, sizeof head);
        if (std::memcmp(head, "II\xBC", 3) || head[3] > 1)
            fail("it has no JPEG XR signature");
        const uint32_t directory = word(head + 4);
        uint8_t count[2];
        bytesAt(directory, count, 2);
        xpsBytes entries(size_t{12} * (count[0] | count[1] << 8));
        bytesAt(uint64_t{directory} + 2, entries.data(), entries.size());
        Container container;
        for (size_t at = 0; at < entries.size(); at += 12)
            readEntry(&entries[at], container);
        if (!container.format.bitsPerPixel)
            fail("it has no known pixel format");
        // Known encoders state the alpha's size wrongly.
        if (!container.imageOffset || !fits(container.imageOffset, container.imageSize) ||
            !fits(container.alphaOffset, 0))
            fail("data ends before the image does");
        return container;
    }

    void bytesAt(uint64_t offset, uint8_t* to, uint64_t n) {
        if (!fits(offset, n) ||
            stream_->seek(static_cast<int64_t>(offset), cmnFromBegin) !=
                static_cast<int64_t>(offset) ||
            !stream_->readAll(to, n))
            fail("data ends before the header does");
    }
    bool fits(uint64_t offset, uint64_t n) const { return offset + n <= size_; }
    uint64_t size() const noexcept { return size_; }

    [[noreturn]] void fail(const char* why) const {
        xpsImageFail(image_, 6, location_, "%ls: Failed to query the image properties: %s", why);
    }

  private:
    static uint32_t word(const uint8_t* p) {
        return p[0] | p[1] << 8 | p[2] << 16 | uint32_t{p[3]} << 24;
    }
    static float number(uint32_t bits) {
        float value;
        std::memcpy(&value, &bits, 4);
        return value;
    }
    void readEntry(const uint8_t* entry, Container& container) {
        const uint32_t value = word(entry + 8);
        switch (entry[0] | entry[1] << 8) {
            case 0xBC01:
                readFormat(value, container.format);
                break;
            case 0xBC02:
                container.orientation = std::min<uint32_t>(value, O_MAX - 1);
                break;
            case 0xBC82:
                container.xRes = number(value);
                break;
            case 0xBC83:
                container.yRes = number(value);
                break;
            case 0xBCC0:
                container.imageOffset = value;
                break;
            case 0xBCC1:
                container.imageSize = value;
                break;
            case 0xBCC2:
                container.alphaOffset = value;
                break;
            case 0xBCC3:
                container.alphaSize = value;
                break;
            case 0x8773:
                container.profileOffset = value;
                container.profileSize = word(entry + 4);
                break;
        }
    }
    void readFormat(uint32_t offset, xpsPixelFormat& format) {
        uint8_t guid[16];
        bytesAt(offset, guid, sizeof guid);
        if (!std::memcmp(guid, formatFamily, sizeof formatFamily))
            for (const auto& known : pixelFormats)
                if (known.id == guid[15]) {
                    format = known.format;
                    return;
                }
        xpsImageFail(image_, 4, location_, "%ls: Failed to find matching format");
    }

    xpsImage& image_;
    const char* location_;
    cmnRef<cmnStream> stream_;
    uint64_t size_ = 0;
};

// --- codestreams ---

// A codestream in memory as jxrlib reads it.
class Source {
  public:
    Source(const xpsBytes& data, uint64_t offset) : data_(data), position_(offset) {
        wmp_.state.pvObj = this;
        wmp_.EOS = [](WMPStream* wmp) -> Bool {
            return self(wmp).position_ >= self(wmp).data_.size();
        };
        wmp_.Read = [](WMPStream* wmp, void* to, size_t n) { return self(wmp).read(to, n); };
        wmp_.Write = [](WMPStream*, const void*, size_t) -> ERR { return WMP_errFileIO; };
        wmp_.SetPos = [](WMPStream* wmp, size_t position) -> ERR {
            self(wmp).position_ = position;
            return WMP_errSuccess;
        };
        wmp_.GetPos = [](WMPStream* wmp, size_t* position) -> ERR {
            *position = self(wmp).position_;
            return WMP_errSuccess;
        };
    }
    Source(const Source&) = delete;
    Source& operator=(const Source&) = delete;

    WMPStream* wmp() noexcept { return &wmp_; }
    // The text with its NUL, without which jxrlib would read past its buffer.
    template <size_t n>
    bool begins(const char (&text)[n]) const noexcept {
        return position_ + n <= data_.size() && !std::memcmp(&data_[position_], text, n);
    }
    // Whether more was read than jxrlib reads ahead.
    bool passedEnd() const noexcept { return passedEnd_; }

  private:
    static Source& self(WMPStream* wmp) { return *static_cast<Source*>(wmp->state.pvObj); }

    // jxrlib does not look at the result: what is missing must not be what the buffer held before.
    ERR read(void* to, size_t n) noexcept {
        const uint64_t size = data_.size();
        const uint64_t there = position_ < size ? std::min<uint64_t>(n, size - position_) : 0;
        std::memcpy(to, data_.data() + (there ? position_ : 0), there);
        std::memset(static_cast<uint8_t*>(to) + there, 0, n - there);
        passedEnd_ = passedEnd_ || position_ > size + readAhead;
        position_ += n;
        return there == n ? WMP_errSuccess : WMP_errFileIO;
    }

    WMPStream wmp_{};
    const xpsBytes& data_;
    uint64_t position_;
    bool passedEnd_ = false;
};

// One image plane: the pixels, or the alpha that is kept apart.
class Plane {
  public:
    // `size` is that of the whole file, of which `data` may be a part.
    Plane(const xpsBytes& data, uint64_t size, const Container& container, bool alpha)
        : source_(data, alpha ? container.alphaOffset : container.imageOffset) {
        const xpsPixelFormat& format = container.format;
        info.cfColorFormat = alpha ? Y_ONLY : colorsOf(format);
        info.bRGB = !format.has(xpsPixelBgr);
        info.cBitsPerUnit = format.bitsPerPixel;
        info.oOrientation = static_cast<ORIENTATION>(container.orientation);
        if (alpha)
            info.cLeadingPadding = format.bitsPerPixel / std::max(format.bitsPerChannel, 8u) - 1;
        parameters.pWStream = source_.wmp();
        parameters.uAlphaMode = format.has(xpsPixelAlpha) && !container.planarAlpha() ? 2 : 0;
        CWMImageInfo header{};
        valid = source_.begins("WMPHOTO") && ImageStrDecGetInfo(&header, &parameters) == ICERR_OK &&
                header.bdBitDepth == depthOf(format) && agrees(format, alpha) && header.cWidth &&
                header.cHeight && header.cWidth <= widest && header.cHeight <= INT32_MAX &&
                // Every macroblock takes at least a bit.
                header.cWidth / blockSize * (header.cHeight / blockSize) <= size * 8;
        width = header.cWidth;
        height = header.cHeight;
    }
    Plane(const Plane&) = delete;
    Plane& operator=(const Plane&) = delete;

    // Decodes the next row of macroblocks. The number of lines that it gave, none at the first
    // call; below 0 on failure. jxrlib puts a line to its place in the whole image at `to`.
    int32_t decode(uint8_t* to, uint64_t stride, uint32_t room) {
        if (!codec_ && ImageStrDecInit(&info, &parameters, &codec_) != ICERR_OK)
            return -1;
        CWMImageBufferInfo buffer{};
        buffer.pv = to;
        buffer.cLine = room;
        buffer.cbStride = stride;
        buffer.uiFirstMBRow = buffer.uiLastMBRow = row_++;
        size_t lines = 0;
        if (ImageStrDecDecode(codec_, &buffer, &lines) != ICERR_OK || source_.passedEnd())
            return -1;
        return static_cast<int32_t>(lines);
    }

    bool valid;
    size_t width, height;  // as stored, before any turn
    CWMImageInfo info{};
    CWMIStrCodecParam parameters{};

  private:
    // Whether the codestream's channels are those of the pixel format.
    bool agrees(const xpsPixelFormat& format, bool alpha) const {
        const COLORFORMAT colors = parameters.cfColorFormat;
        if (alpha)
            return colors == Y_ONLY;
        switch (colorsOf(format)) {
            case Y_ONLY:
                return colors == Y_ONLY;
            case CMYK:
                return colors == CMYK;
            case NCOMPONENT:
                return colors == NCOMPONENT &&
                       parameters.cChannel == format.channels - (format.has(xpsPixelAlpha) ? 1 : 0);
            default:
                return colors >= YUV_420 && colors <= YUV_444;
        }
    }

    Source source_;
    CTXSTRCODEC codec_ = nullptr;  // freed by the end of the process in which it works
    uint32_t row_ = 0;
};

// --- rows ---

// What works in the child process.
struct Decoder {
    Decoder(const xpsBytes& data, const Container& container)
        : pixels(data, data.size(), container, false),
          // An image that is to be turned or mirrored is decoded whole.
          whole(container.orientation != O_NONE) {
        if (container.planarAlpha())
            alpha.emplace(data, data.size(), container, true);
    }

    static int32_t step(void* self) { return static_cast<Decoder*>(self)->decode(); }

    // Fills the slab from its beginning; the number of rows.
    int32_t decode() {
        if (whole)
            return decodeWhole(pixels) && (!alpha || decodeWhole(*alpha)) ? int32_t(height) : -1;
        int32_t lines = 0;
        for (uint32_t calls = 0; !lines && calls < 8; ++calls) {
            auto* const top =
                reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(slab) - done * stride);
            lines = pixels.decode(top, stride, blockSize);
            if (lines >= 0 && alpha && alpha->decode(top, stride, blockSize) != lines)
                return -1;
        }
        done += static_cast<uint32_t>(std::max(lines, 0));
        return lines;
    }
    bool decodeWhole(Plane& plane) const {
        uint32_t calls = 0;
        for (uint64_t got = 0; got < plane.height;) {
            const int32_t lines = plane.decode(slab, stride, UINT32_MAX);
            if (lines < 0 || calls++ > plane.height / blockSize + 8)
                return false;
            got += static_cast<uint32_t>(lines);
        }
        return true;
    }

    Plane pixels;
    std::optional<Plane> alpha;
    bool whole;
    uint8_t* slab = nullptr;
    uint64_t stride = 0;
    uint32_t height = 0;
    uint64_t done = 0;
};

bool isTurned(const Container& container) {
    return container.orientation >= O_RCW;
}

class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info.height), image_(image), rowBytes_(info.format.rowBytes(info.width)) {
        ContainerReader file(image, location);
        const Container container = file.read();
        xpsBytes data(file.size());
        file.bytesAt(0, data.data(), data.size());
        Decoder decoder(data, container);
        const bool turned = isTurned(container);
        for (const Plane* plane : {&decoder.pixels, decoder.alpha ? &*decoder.alpha : nullptr})
            if (plane && (!plane->valid || (turned ? plane->height : plane->width) != info.width ||
                          (turned ? plane->width : plane->height) != info.height))
                fail();
        decoder.height = height;
        decoder.stride = stride_ = (rowBytes_ + 127) / 128 * 128;
        const uint64_t size = stride_ * ((decoder.whole ? uint64_t{height} : blockSize) + 1);
        if (size > slabLimit)
            xpsImageFail(image, 5, location, "%ls: Image is too large to be turned");
        slab_.emplace(size);
        decoder.slab = slab_->data();
        if (const platformError error = process_.start(Decoder::step, &decoder))
            xpsImageFail(image, 5, location, "%ls: No process to be had; err: %u", error);
    }

    uint64_t memory() const override { return slab_->size() + (16 << 20); }

  protected:
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        for (uint32_t y = next(); count; ++y, --count, rows += stride) {
            if (y >= slabEnd_) {
                const int32_t lines = process_.run();
                if (lines <= 0 || static_cast<uint64_t>(lines) * stride_ > slab_->size())
                    fail();
                slabBegin_ = slabEnd_;
                slabEnd_ += static_cast<uint32_t>(lines);
            }
            std::memcpy(rows, slab_->data() + (y - slabBegin_) * stride_, rowBytes_);
        }
    }

  private:
    static constexpr char location[] = "xpsImageWmp::decode";
    [[noreturn]] void fail() { xpsImageFail(image_, 9, location, "%ls: Failed to decode image"); }

    xpsImage& image_;
    uint64_t rowBytes_;
    uint64_t stride_;
    std::optional<platformSharedMemory> slab_;
    platformChildProcess process_;
    uint32_t slabBegin_ = 0;  // the rows that the slab holds
    uint32_t slabEnd_ = 0;
};

class JpegXr : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override {
        static constexpr char location[] = "xpsImageWmp::queryInfo";
        ContainerReader file(image, location);
        const Container container = file.read();
        // Only the codestream's header is needed, of at most some thousand tiles.
        xpsBytes data(std::min<uint64_t>(file.size() - container.imageOffset, 1 << 16));
        file.bytesAt(container.imageOffset, data.data(), data.size());
        Container start = container;
        start.imageOffset = 0;
        const Plane plane(data, file.size(), start, false);
        if (!plane.valid)
            file.fail("the codestream is damaged or of another pixel format");
        info.format = container.format;
        if (plane.parameters.bBlackWhite)
            info.format.flags |= xpsPixelMinIsWhite;
        info.width = static_cast<uint32_t>(plane.width);
        info.height = static_cast<uint32_t>(plane.height);
        info.xRes = xpsImageResolution(container.xRes);
        info.yRes = xpsImageResolution(container.yRes);
        if (isTurned(container)) {
            std::swap(info.width, info.height);
            std::swap(info.xRes, info.yRes);
        }
        if (container.profileSize) {
            if (!file.fits(container.profileOffset, container.profileSize))
                file.fail("the colour profile passes the data's end");
            info.profile.resize(container.profileSize);
            file.bytesAt(container.profileOffset, info.profile.data(), container.profileSize);
        }
    }
    std::unique_ptr<xpsImageReader> open(xpsImage& image, const xpsImageInfo& info) const override {
        return std::make_unique<Reader>(image, info);
    }
};

}  // namespace

const xpsImageCore& xpsImageWmp() {
    static const JpegXr core;
    return core;
}
