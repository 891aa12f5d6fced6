// JPEG XR. The container is a TIFF-like directory: "II" 0xBC, the version, the offset of the
// directory; there a count of 16 bits and entries of 12 bytes: tag, type, count, value or offset,
// all little-endian. It names the pixel format by a GUID and tells where the image's codestream
// begins, and that of the alpha plane when that is kept apart. jxrlib decodes the codestreams, one
// row of macroblocks (16 rows of pixels) a call.
//
// jxrlib writes pixels as the codestream demands. So the codestream must agree with the pixel
// format, and the rows go into a slab of our own with room to spare. Damaged codestreams crash it
// all the same: but for the header it works in a process of its own, one for all images of a
// job, which gets their files and gives their rows through shared memory.
#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "package/archive_parts.h"
#include "package/package.h"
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

constexpr uint32_t rgba = xpsPixelRgb | xpsPixelAlpha, bgra = xpsPixelBgr | xpsPixelAlpha;

constexpr struct {
    uint8_t id;
    xpsPixelFormat format;  // flags, channels, bits per pixel, bits per channel
} pixelFormats[] = {
    {0x05, {xpsPixelBilevel, 1, 1, 1}},                                  // BlackWhite
    {0x06, {xpsPixelGray, 1, 2, 2}},                                     // 2bppGray
    {0x07, {xpsPixelGray, 1, 4, 4}},                                     // 4bppGray
    {0x08, {xpsPixelGray, 1, 8, 8}},                                     // 8bppGray
    {0x09, {xpsPixelBgr | xpsPixelFiveBit, 3, 16, 5}},                   // 16bppBGR555
    {0x0A, {xpsPixelBgr, 3, 16, 5}},                                     // 16bppBGR565
    {0x0B, {xpsPixelGray, 1, 16, 16}},                                   // 16bppGray
    {0x0D, {xpsPixelRgb, 3, 24, 8}},                                     // 24bppRGB
    {0x0C, {xpsPixelBgr, 3, 24, 8}},                                     // 24bppBGR
    {0x0E, {xpsPixelBgr, 3, 32, 8}},                                     // 32bppBGR
    {0x0F, {bgra, 4, 32, 8}},                                            // 32bppBGRA
    {0x10, {bgra | xpsPixelPremultiplied, 4, 32, 8}},                    // 32bppPBGRA
    {0x11, {xpsPixelGray | xpsPixelFloat, 1, 32, 32}},                   // 32bppGrayFloat
    {0x12, {xpsPixelRgb | xpsPixelFixed, 3, 48, 16}},                    // 48bppRGBFixedPoint
    {0x13, {xpsPixelGray | xpsPixelFixed, 1, 16, 16}},                   // 16bppGrayFixedPoint
    {0x14, {xpsPixelBgr | xpsPixelTenBit, 3, 32, 10}},                   // 32bppBGR101010
    {0x15, {xpsPixelRgb, 3, 48, 16}},                                    // 48bppRGB
    {0x16, {rgba, 4, 64, 16}},                                           // 64bppRGBA
    {0x17, {rgba | xpsPixelPremultiplied, 4, 64, 16}},                   // 64bppPRGBA
    {0x18, {xpsPixelRgb | xpsPixelFixed, 3, 96, 32}},                    // 96bppRGBFixedPoint
    {0x19, {rgba | xpsPixelFloat, 4, 128, 32}},                          // 128bppRGBAFloat
    {0x1A, {rgba | xpsPixelPremultiplied | xpsPixelFloat, 4, 128, 32}},  // 128bppPRGBAFloat
    {0x1B, {xpsPixelRgb | xpsPixelFloat, 3, 128, 32}},                   // 128bppRGBFloat
    {0x1C, {xpsPixelCmyk, 4, 32, 8}},                                    // 32bppCMYK
    {0x1D, {rgba | xpsPixelFixed, 4, 64, 16}},                           // 64bppRGBAFixedPoint
    {0x40, {xpsPixelRgb | xpsPixelFixed, 3, 64, 16}},                    // 64bppRGBFixedPoint
    {0x1E, {rgba | xpsPixelFixed, 4, 128, 32}},                          // 128bppRGBAFixedPoint
    {0x41, {xpsPixelRgb | xpsPixelFixed, 3, 128, 32}},                   // 128bppRGBFixedPoint
    {0x3A, {rgba | xpsPixelHalf, 4, 64, 16}},                            // 64bppRGBAHalf
    {0x42, {xpsPixelRgb | xpsPixelHalf, 3, 64, 16}},                     // 64bppRGBHalf
    {0x3B, {xpsPixelRgb | xpsPixelHalf, 3, 48, 16}},                     // 48bppRGBHalf
    {0x3D, {xpsPixelSharedExponent, 3, 32, 8}},                          // 32bppRGBE
    {0x3E, {xpsPixelGray | xpsPixelHalf, 1, 16, 16}},                    // 16bppGrayHalf
    {0x3F, {xpsPixelGray | xpsPixelFixed, 1, 32, 32}},                   // 32bppGrayFixedPoint
    {0x1F, {xpsPixelCmyk, 4, 64, 16}},                                   // 64bppCMYK
    {0x20, {xpsPixelChannels, 3, 24, 8}},                                // 24bpp3Channels
    {0x21, {xpsPixelChannels, 4, 32, 8}},                                // 32bpp4Channels
    {0x22, {xpsPixelChannels, 5, 40, 8}},                                // 40bpp5Channels
    {0x23, {xpsPixelChannels, 6, 48, 8}},                                // 48bpp6Channels
    {0x24, {xpsPixelChannels, 7, 56, 8}},                                // 56bpp7Channels
    {0x25, {xpsPixelChannels, 8, 64, 8}},                                // 64bpp8Channels
    {0x26, {xpsPixelChannels, 3, 48, 16}},                               // 48bpp3Channels
    {0x27, {xpsPixelChannels, 4, 64, 16}},                               // 64bpp4Channels
    {0x28, {xpsPixelChannels, 5, 80, 16}},                               // 80bpp5Channels
    {0x29, {xpsPixelChannels, 6, 96, 16}},                               // 96bpp6Channels
    {0x2A, {xpsPixelChannels, 7, 112, 16}},                              // 112bpp7Channels
    {0x2B, {xpsPixelChannels, 8, 128, 16}},                              // 128bpp8Channels
    {0x2C, {xpsPixelCmyk | xpsPixelAlpha, 5, 40, 8}},                    // 40bppCMYKAlpha
    {0x2D, {xpsPixelCmyk | xpsPixelAlpha, 5, 80, 16}},                   // 80bppCMYKAlpha
    {0x2E, {xpsPixelChannels | xpsPixelAlpha, 4, 32, 8}},                // 32bpp3ChannelsAlpha
    {0x2F, {xpsPixelChannels | xpsPixelAlpha, 5, 40, 8}},                // 40bpp4ChannelsAlpha
    {0x30, {xpsPixelChannels | xpsPixelAlpha, 6, 48, 8}},                // 48bpp5ChannelsAlpha
    {0x31, {xpsPixelChannels | xpsPixelAlpha, 7, 56, 8}},                // 56bpp6ChannelsAlpha
    {0x32, {xpsPixelChannels | xpsPixelAlpha, 8, 64, 8}},                // 64bpp7ChannelsAlpha
    {0x33, {xpsPixelChannels | xpsPixelAlpha, 9, 72, 8}},                // 72bpp8ChannelsAlpha
    {0x34, {xpsPixelChannels | xpsPixelAlpha, 4, 64, 16}},               // 64bpp3ChannelsAlpha
    {0x35, {xpsPixelChannels | xpsPixelAlpha, 5, 80, 16}},               // 80bpp4ChannelsAlpha
    {0x36, {xpsPixelChannels | xpsPixelAlpha, 6, 96, 16}},               // 96bpp5ChannelsAlpha
    {0x37, {xpsPixelChannels | xpsPixelAlpha, 7, 112, 16}},              // 112bpp6ChannelsAlpha
    {0x38, {xpsPixelChannels | xpsPixelAlpha, 8, 128, 16}},              // 128bpp7ChannelsAlpha
    {0x39, {xpsPixelChannels | xpsPixelAlpha, 9, 144, 16}},              // 144bpp8ChannelsAlpha
};

BITDEPTH_BITS depthOf(const xpsPixelFormat& format) {
    switch (format.bitsPerChannel) {
        case 1:
            return BD_1;
        case 2:
        case 4:
            return BDB_MAX;  // no codestream has these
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
        xpsImageFail(image_, cmnFailed, location_, "%ls: Failed to query the image properties: %s",
                     why);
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
                formatDecode(value, container.format);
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
    void formatDecode(uint32_t offset, xpsPixelFormat& format) {
        uint8_t guid[16];
        bytesAt(offset, guid, sizeof guid);
        if (!std::memcmp(guid, formatFamily, sizeof formatFamily))
            for (const auto& known : pixelFormats)
                if (known.id == guid[15]) {
                    format = known.format;
                    return;
                }
        xpsImageFail(image_, cmnNotSupported, location_, "%ls: Failed to find matching format");
    }

    xpsImage& image_;
    const char* location_;
    cmnRef<cmnStream> stream_;
    uint64_t size_ = 0;
};

// --- codestreams ---

using Bytes = std::span<const uint8_t>;

// A codestream in memory as jxrlib reads it.
class Source {
  public:
    Source(Bytes data, uint64_t offset) : data_(data), position_(offset) {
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
    Bytes data_;
    uint64_t position_;
    bool passedEnd_ = false;
};

// One image plane: the pixels, or the alpha that is kept apart.
class Plane {
  public:
    // `size` is that of the whole file, of which `data` may be a part.
    Plane(Bytes data, uint64_t size, const Container& container, bool alpha)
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
        // jxrlib makes gray of luma in all rows of the image at each call, also in those beyond the
        // slab. It is kept from that, but for pixels with alpha, which it writes in colour only.
        isLumaAlone = info.cfColorFormat == CF_RGB && parameters.cfColorFormat == Y_ONLY;
        needsAllRows = isLumaAlone && parameters.uAlphaMode != 0;
        if (isLumaAlone && !needsAllRows)
            info.cfColorFormat = Y_ONLY;
    }
    ~Plane() {
        if (codec_)
            ImageStrDecTerm(codec_);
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
    bool isLumaAlone;  // of colour pixels, the first sample only counts
    bool needsAllRows;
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
                // Pixels with whole samples may be stored as their luma alone.
                return (colors >= YUV_420 && colors <= YUV_444) ||
                       (colors == Y_ONLY && colorsOf(format) == CF_RGB &&
                        format.bitsPerChannel % 8 == 0);
        }
    }

    Source source_;
    CTXSTRCODEC codec_ = nullptr;
    uint32_t row_ = 0;
};

bool isTurned(const Container& container) {
    return container.orientation >= O_RCW;
}

// What the header of the pixels' codestream tells.
struct Header {
    Header(ContainerReader& file, Container container)
        // It has at most some thousand tiles.
        : data(std::min<uint64_t>(file.size() - container.imageOffset, 1 << 16)) {
        file.bytesAt(std::exchange(container.imageOffset, 0), data.data(), data.size());
        plane.emplace(data, file.size(), container, false);
        if (!plane->valid)
            file.fail("the codestream is damaged or of another pixel format");
    }

    xpsBytes data;
    std::optional<Plane> plane;
};

// --- in the child process ---

// An image as the query has found it.
struct Image {
    Container container;
    uint32_t width, height;
    bool isDecodedWhole;

    uint64_t rowBytes() const { return container.format.rowBytes(width); }
    // jxrlib writes whole macroblocks, into rows that begin at multiples of 128 bytes.
    uint64_t slabStride() const { return (rowBytes() + 127) / 128 * 128; }
    uint64_t slabSize() const {
        return slabStride() * ((isDecodedWhole ? uint64_t{height} : blockSize) + 1);
    }
};

class Decoder {
  public:
    explicit Decoder(const Image& image) : image_(image) {}

    // The next bytes of the file, all before the first row is read.
    void feed(Bytes bytes) { file_.insert(file_.end(), bytes.begin(), bytes.end()); }

    // The next rows, without gaps.
    bool read(uint8_t* rows, uint32_t count) {
        if (!pixels_ && !open())
            return false;
        for (; count; --count, ++next_, rows += image_.rowBytes()) {
            if (next_ == slabEnd_ && !fillSlab())
                return false;
            std::memcpy(rows, slab() + (next_ - slabBegin_) * image_.slabStride(),
                        image_.rowBytes());
            if (pixels_->isLumaAlone)
                spreadLuma(rows);
        }
        return true;
    }
    bool isDone() const { return next_ == image_.height; }

  private:
    bool open() {
        const auto openPlane = [this](std::optional<Plane>& plane, bool alpha) {
            plane.emplace(file_, file_.size(), image_.container, alpha);
            const bool turned = isTurned(image_.container);
            return plane->valid && (turned ? plane->height : plane->width) == image_.width &&
                   (turned ? plane->width : plane->height) == image_.height;
        };
        slab_.resize(image_.slabSize() / sizeof(Line));
        return openPlane(pixels_, false) &&
               (!image_.container.planarAlpha() || openPlane(alpha_, true));
    }
    uint8_t* slab() { return slab_.front().bytes; }

    bool fillSlab() {
        slabBegin_ = slabEnd_;
        if (image_.isDecodedWhole) {
            slabEnd_ = image_.height;
            return decodeWhole(*pixels_) && (!alpha_ || decodeWhole(*alpha_));
        }
        const uint64_t stride = image_.slabStride();
        auto* const top =
            reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(slab()) - slabBegin_ * stride);
        int32_t lines = 0;
        for (uint32_t calls = 0; !lines && calls < 8; ++calls) {
            lines = pixels_->decode(top, stride, blockSize);
            if (lines >= 0 && alpha_ && alpha_->decode(top, stride, blockSize) != lines)
                return false;
        }
        slabEnd_ += static_cast<uint32_t>(lines);
        return lines > 0 && lines <= int32_t{blockSize};
    }
    bool decodeWhole(Plane& plane) {
        uint32_t calls = 0;
        for (uint64_t got = 0; got < plane.height;) {
            const int32_t lines = plane.decode(slab(), image_.slabStride(), UINT32_MAX);
            if (lines < 0 || calls++ > plane.height / blockSize + 8)
                return false;
            got += static_cast<uint32_t>(lines);
        }
        return true;
    }
    // The first sample of each pixel into the next two.
    void spreadLuma(uint8_t* row) const {
        const xpsPixelFormat& format = image_.container.format;
        const uint32_t sample = format.bitsPerChannel / 8;
        for (uint32_t x = 0; x < image_.width; ++x, row += format.bitsPerPixel / 8)
            for (uint32_t i = sample; i < 3 * sample; ++i)
                row[i] = row[i - sample];
    }

    struct alignas(128) Line {
        uint8_t bytes[128];
    };

    const Image image_;
    std::vector<uint8_t> file_;
    std::optional<Plane> pixels_, alpha_;
    std::vector<Line> slab_;
    uint32_t slabBegin_ = 0;  // the rows that the slab holds
    uint32_t slabEnd_ = 0;
    uint32_t next_ = 0;
};

// --- between the processes ---

// One step of a decoder: it takes bytes of its file from the mailbox, then puts rows there. With
// neither it is closed, as it is behind its last row.
struct Order {
    uint32_t bytes = 0;
    uint32_t rows = 0;
};

// What both see. The parent takes nothing from here but the bytes of the rows it has asked for.
struct Mailbox {
    static constexpr uint32_t usualLoad = 256 << 10;

    Order order;
    uint32_t decoder;  // its number; one that is fed for the first time is made
    Image image;
    uint8_t data[8 << 20];  // has room for the longest row
};

// The child process of a job. After a failure its memory can't be trusted, and it gets no more
// work.
class Worker : public std::enable_shared_from_this<Worker> {
  public:
    Worker() = default;
    ~Worker() {
        if (current_ == this)
            current_ = nullptr;
    }
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    // That of the job on this thread, or a new one. It lasts as long as the images that have used
    // it.
    static std::shared_ptr<Worker> of(xpsImage& image, const char* location) {
        std::shared_ptr<Worker> worker = current_ ? current_->shared_from_this() : nullptr;
        if (!worker || !worker->process_) {
            worker = std::make_shared<Worker>();
            if (const platformError error = worker->process_->start(serve, worker.get()))
                xpsImageFail(image, cmnNoMemory, location, "%ls: No process to be had; err: %u",
                             error);
            current_ = worker.get();
        }
        image.codecState = worker;
        return worker;
    }

    uint32_t newDecoder() { return ++decodersMade_; }
    bool hasServedOthers() const { return decodersMade_ > 1; }
    uint8_t* data() const { return mailbox().data; }

    bool run(Order order, uint32_t decoder, const Image& image) {
        if (!process_)
            return false;
        Mailbox& box = mailbox();
        box.order = order;
        box.decoder = decoder;
        box.image = image;
        if (process_->run([] { return !cmnMeter::spend(0); }) < 0)
            process_.reset();
        return process_.has_value();
    }

  private:
    Mailbox& mailbox() const { return *reinterpret_cast<Mailbox*>(shared_.data()); }

    static int32_t serve(void* self) noexcept {
        Mailbox& box = static_cast<Worker*>(self)->mailbox();
        std::map<uint32_t, Decoder>& decoders = static_cast<Worker*>(self)->decoders_;
        Decoder& decoder = decoders.try_emplace(box.decoder, box.image).first->second;
        const auto [bytes, rows] = box.order;
        decoder.feed({box.data, bytes});
        if (rows && !decoder.read(box.data, rows))
            return -1;
        if ((!bytes && !rows) || decoder.isDone())
            decoders.erase(box.decoder);
        return 0;
    }

    // A plain pointer: to destroy an object with its thread the system needs memory, and ends the
    // process when there is none.
    static inline thread_local Worker* current_ = nullptr;

    platformSharedMemory shared_{sizeof(Mailbox)};
    std::optional<platformChildProcess> process_{std::in_place};
    uint32_t decodersMade_ = 0;
    std::map<uint32_t, Decoder> decoders_;  // in the child
};

// --- rows ---

class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& part, const xpsImageInfo& info)
        : xpsImageReader(info, {0}), part_(part), image_(describe(part, info)) {
        if (image_.slabSize() > slabLimit || image_.rowBytes() > sizeof Mailbox::data)
            xpsImageFail(part, cmnNoMemory, location, "%ls: Image is too large to be turned");
    }
    ~Reader() override {
        waiting_ = 0;
        if (worker_ && given_ < height)
            step(0);
    }

    // jxrlib holds two rows of macroblocks, in samples of 32 bits.
    uint64_t memory() const override {
        const uint64_t samples = uint64_t{image_.width} * image_.container.format.channels;
        return fileSize_ + image_.slabSize() + 2 * blockSize * samples * sizeof(int32_t);
    }

  protected:
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        const uint64_t rowBytes = image_.rowBytes();
        for (uint32_t y = next(), end = y + count; y < end;) {
            const uint32_t wanted = std::min(end - y, rowsAtOnce());
            fetch(y, wanted);
            for (uint32_t i = 0; i < wanted; ++i, ++y, rows += stride)
                std::memcpy(rows, worker_->data() + i * rowBytes, rowBytes);
        }
    }

  private:
    static constexpr char location[] = "xpsImageWmp::decode";

    static Image describe(xpsImage& part, const xpsImageInfo& info) {
        ContainerReader file(part, location);
        const Container container = file.read();
        // An image that is to be turned or mirrored is decoded whole.
        return {container, info.width, info.height,
                container.orientation != O_NONE || Header(file, container).plane->needsAllRows};
    }
    uint32_t rowsAtOnce() const override {
        return static_cast<uint32_t>(std::max<uint64_t>(Mailbox::usualLoad / image_.rowBytes(), 1));
    }
    bool step(uint32_t rows) {
        given_ += rows;
        return worker_->run({std::exchange(waiting_, 0), rows}, decoder_, image_);
    }
    // The next rows. What they take is whole rows of macroblocks, however few are asked for.
    bool decode(uint32_t rows) {
        const auto blocksFor = [this](uint32_t end) {
            const uint32_t decoded = image_.isDecodedWhole && end ? height : end;
            return (decoded + blockSize - 1) / blockSize;
        };
        chargeBlocks(blocksFor(given_ + rows) - blocksFor(given_));
        return step(rows);
    }
    void chargeBlocks(uint64_t rows) const {
        cmnMeter::charge(cmnCost::jpegXrByte, rows * blockSize * image_.rowBytes());
    }

    // Gets rows into the worker's data. A failure may be another image's doing, unless the worker
    // has seen none.
    void fetch(uint32_t first, uint32_t count) {
        bool good = (worker_ || openAt(first)) && decode(count);
        if (!good && worker_->hasServedOthers() && cmnMeter::spend(0))
            good = openAt(first) && decode(count);
        cmnMeter::charge(0);
        if (!good)
            xpsImageFail(part_, cmnNotTransferred, location, "%ls: Failed to decode image");
    }

    bool openAt(uint32_t row) {
        constexpr uint64_t kOpening = 5;  // takes as long as so many rows of macroblocks
        chargeBlocks(kOpening);
        ContainerReader file(part_, location);
        worker_ = Worker::of(part_, location);
        decoder_ = worker_->newDecoder();
        fileSize_ = file.size();
        given_ = 0;
        bool good = true;
        for (uint64_t at = 0; good && at < fileSize_; at += Mailbox::usualLoad) {
            const uint64_t bytes = std::min<uint64_t>(fileSize_ - at, Mailbox::usualLoad);
            file.bytesAt(at, worker_->data(), bytes);
            waiting_ = static_cast<uint32_t>(bytes);
            // The last bytes go with the order for the first rows.
            good = at + bytes == fileSize_ || step(0);
        }
        while (good && given_ < row)
            good = decode(std::min(row - given_, rowsAtOnce()));
        return good;
    }

    xpsImage& part_;
    const Image image_;
    uint64_t fileSize_ = 0;
    std::shared_ptr<Worker> worker_;
    uint32_t decoder_ = 0;
    uint32_t waiting_ = 0;  // bytes of the file in the worker's data
    uint32_t given_ = 0;    // rows that the decoder has given
};

class JpegXr : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override {
        static constexpr char location[] = "xpsImageWmp::queryInfo";
        ContainerReader file(image, location);
        const Container container = file.read();
        const Header header(file, container);
        const Plane& plane = *header.plane;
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
