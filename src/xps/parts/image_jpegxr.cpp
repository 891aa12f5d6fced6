// JPEG XR. The container is a TIFF-like directory: "II" 0xBC, the version, the offset of the
// directory; there a count of 16 bits and entries of 12 bytes: tag, type, count, value or offset,
// all little-endian. It names the pixel format by a GUID and tells where the image's codestream
// begins, and that of the alpha plane when that is kept apart. jxrlib decodes the codestreams, one
// row of macroblocks (16 rows of pixels) a call.
//
// jxrlib writes pixels as the codestream demands. So the codestream must agree with the pixel
// format, and the rows go into a slab of our own with room to spare.
#include <algorithm>
#include <cstring>

#include "package/archive_parts.h"
#include "xps/parts/image_core.h"

#include <jxrlib/windowsmediaphoto.h>
#undef Call
#undef Failed
#undef FailIf
#undef Test

namespace {

constexpr uint32_t blockSize = 16;        // rows and columns of a macroblock
// Source::read() fails the decoding once a read starts more than these 12,288 bytes behind the
// end.
constexpr uint32_t readAhead = 3 * 4096;  // what jxrlib may ask for behind the data's end
// A gigabyte for the rows that a Reader holds; this matters most to images decoded whole.
constexpr uint64_t slabLimit = uint64_t{1} << 30;
constexpr uint32_t widest = 1 << 18;  // jxrlib holds some rows of blocks, 128 bytes a sample

// --- pixel formats ---

// The formats' GUIDs differ in their last byte.
constexpr uint8_t formatFamily[15] = {0x24, 0xc3, 0xdd, 0x6f, 0x03, 0x4e, 0xfe, 0x4b,
                                      0xb1, 0x85, 0x3d, 0x77, 0x76, 0x8d, 0xc9};

// Looked up by the GUID's last byte, so the order of the rows doesn't matter. Bits per pixel can
// exceed channels times bits per channel: 0x0E has 3 channels of 8 bits in a pixel of 32, the rest
// being padding. Plane compares the codestream with the row found here, so a wrong row gets good
// images refused.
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

// The bit depth that the codestream must report for this format. Bits per channel alone don't
// settle it: 5, 16 and 32 each stand for several depths, which the flags tell apart. 2 and 4 bits
// are taken as BD_8, like 8.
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

// The first match counts, and a format with none of these flags is RGB. The result is what jxrlib
// is asked to deliver; agrees() tells which codestreams may deliver it.
COLORFORMAT colorsOf(const xpsPixelFormat& format) {
    return format.has(xpsPixelGray | xpsPixelBilevel) ? Y_ONLY
           : format.has(xpsPixelCmyk)                 ? CMYK
           : format.has(xpsPixelChannels)             ? NCOMPONENT
           : format.has(xpsPixelSharedExponent)       ? CF_RGBE
                                                      : CF_RGB;
}

// --- container ---

struct Container {
    // What the directory said. An offset or size of 0 means that there was no such entry.
    xpsPixelFormat format;
    uint32_t orientation = O_NONE;
    uint32_t imageOffset = 0, imageSize = 0;
    uint32_t alphaOffset = 0, alphaSize = 0;
    uint32_t profileOffset = 0, profileSize = 0;
    float xRes = 0, yRes = 0;

    // True when the alpha has a codestream of its own. An alpha format without one keeps it among
    // the colours, and Plane then has jxrlib decode both together.
    bool planarAlpha() const { return format.has(xpsPixelAlpha) && alphaOffset && alphaSize; }
};

// Reads the directory. The offsets come from the data, so each read is held against the part's
// size first, and whatever doesn't fit ends in an exception from fail().
class ContainerReader {
  public:
    ContainerReader(xpsImage& image, const char* location)
        : image_(image),
          location_(location),
          stream_(xpsImageStream(image, opcOpenRead | opcOpenRandom, location)) {
        // Without the size fits() could refuse nothing.
        if (!image.querySize(size_))
            fail("its size is unknown");
    }

    Container read() {
        uint8_t head[8];
        bytesAt(0, head, sizeof head);
        // The fourth byte is the version; 0 and 1 are taken.
        if (std::memcmp(head, "II\xBC", 3) || head[3] > 1)
            fail("it has no JPEG XR signature");
        const uint32_t directory = word(head + 4);
        uint8_t count[2];
        bytesAt(directory, count, 2);
        // The count has 16 bits, so damaged data can ask for 65,535 entries or 786,420 bytes at
        // most.
        xpsBytes entries(size_t{12} * (count[0] | count[1] << 8));
        // Added in 64 bits: an offset of 0xFFFFFFFE would otherwise wrap round to 0 and read the
        // header as entries.
        bytesAt(uint64_t{directory} + 2, entries.data(), entries.size());
        Container container;
        for (size_t at = 0; at < entries.size(); at += 12)
            readEntry(&entries[at], container);
        // Still 0 when no entry named a format.
        if (!container.format.bitsPerPixel)
            fail("it has no known pixel format");
        // The image must have an offset, as the header stands at 0. A missing alpha has offset and
        // size 0, which fit.
        if (!container.imageOffset || !fits(container.imageOffset, container.imageSize) ||
            !fits(container.alphaOffset, container.alphaSize))
            fail("data ends before the image does");
        return container;
    }

    void bytesAt(uint64_t offset, uint8_t* to, uint64_t n) {
        // The order matters: the range is checked before the stream is asked to go there.
        if (!fits(offset, n) ||
            stream_->seek(static_cast<int64_t>(offset), cmnFromBegin) !=
                static_cast<int64_t>(offset) ||
            !stream_->readAll(to, n))
            fail("data ends before the header does");
    }
    // The sum can't wrap: offsets come from 32 bits, and so do the sizes.
    bool fits(uint64_t offset, uint64_t n) const { return offset + n <= size_; }
    uint64_t size() const noexcept { return size_; }

    [[noreturn]] void fail(const char* why) const {
        xpsImageFail(image_, 6, location_, "%ls: Failed to query the image properties: %s", why);
    }

  private:
    // The bytes D0 07 00 00 give 0x7D0, which is 2000. The last byte is widened before its shift,
    // because 0x80 and above would overflow an int.
    static uint32_t word(const uint8_t* p) {
        return p[0] | p[1] << 8 | p[2] << 16 | uint32_t{p[3]} << 24;
    }
    // The resolution is stored as the bits of a float; 0x42C00000 is 96. Copying them avoids
    // reading an integer through a float pointer, which C++ doesn't allow.
    static float number(uint32_t bits) {
        float value;
        std::memcpy(&value, &bits, 4);
        return value;
    }
    // Takes the value from the entry's last four bytes without looking at its type. Unknown tags
    // are passed over, and of a tag that comes twice the later one counts.
    void readEntry(const uint8_t* entry, Container& container) {
        const uint32_t value = word(entry + 8);
        switch (entry[0] | entry[1] << 8) {
            case 0xBC01:
                readFormat(value, container.format);
                break;
            case 0xBC02:
                // Kept within the enumeration, since Plane casts it to ORIENTATION and isTurned()
                // compares it; 9 becomes O_MAX - 1.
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
                // The profile is stored as single bytes, so the entry's count is its size. Whether
                // it lies within the data is checked in queryInfo().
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
        // Reached for another family as well as for an unknown last byte. The call throws, so
        // `format` is never left unset by an entry that was read.
        xpsImageFail(image_, 4, location_, "%ls: Failed to find matching format");
    }

    xpsImage& image_;
    const char* location_;
    cmnRef<cmnStream> stream_;
    uint64_t size_ = 0;
};

// --- codestreams ---

// The part's data as jxrlib reads it.
class Source {
  public:
    // The position counts from the start of the part, not of the codestream, so it begins at the
    // codestream's offset.
    Source(cmnRef<cmnStream> stream, uint64_t size, uint64_t offset)
        : stream_(std::move(stream)), size_(size), position_(offset) {
        // The functions below are plain C pointers without a context; they find this object
        // through pvObj.
        wmp_.state.pvObj = this;
        wmp_.EOS = [](WMPStream* wmp) -> Bool { return self(wmp).position_ >= self(wmp).size_; };
        wmp_.Read = [](WMPStream* wmp, void* to, size_t n) { return self(wmp).read(to, n); };
        wmp_.Write = [](WMPStream*, const void*, size_t) -> ERR { return WMP_errFileIO; };
        // Takes any position; read() deals with one that lies behind the end.
        wmp_.SetPos = [](WMPStream* wmp, size_t position) -> ERR {
            self(wmp).position_ = position;
            return WMP_errSuccess;
        };
        wmp_.GetPos = [](WMPStream* wmp, size_t* position) -> ERR {
            *position = self(wmp).position_;
            return WMP_errSuccess;
        };
    }
    // jxrlib keeps the address of wmp_, and wmp_ that of this object, so a copy would work on the
    // wrong one.
    Source(const Source&) = delete;
    Source& operator=(const Source&) = delete;

    WMPStream* wmp() noexcept { return &wmp_; }
    bool failed() const noexcept { return failed_; }

  private:
    static Source& self(WMPStream* wmp) { return *static_cast<Source*>(wmp->state.pvObj); }

    // jxrlib does not look at the result: what is missing must not be what the buffer held before.
    ERR read(void* to, size_t n) noexcept {
        // With 100 bytes in the part, a read of 16 at 90 gets 10 bytes and 6 zeros, moves to 106
        // and answers with an error, but doesn't set failed_: jxrlib fetches ahead even in sound
        // data.
        std::memset(to, 0, n);
        const uint64_t there = position_ < size_ ? std::min<uint64_t>(n, size_ - position_) : 0;
        if (there && (!place() || xpsCodecRead(*stream_, to, there) != static_cast<int64_t>(there)))
            failed_ = true;
        // Data that makes jxrlib go on this far behind the end is damaged. Plane looks at failed_
        // after its calls, which is how the failure is noticed although jxrlib ignores it.
        if (position_ > size_ + readAhead)
            failed_ = true;
        // Moves by what was asked for, not by what was there, so that GetPos agrees with jxrlib's
        // own count.
        position_ += n;
        return there == n && !failed_ ? WMP_errSuccess : WMP_errFileIO;
    }
    // Puts the stream where the next read belongs, as SetPos moves only position_. Exceptions end
    // here: they must not pass through jxrlib, which is C.
    bool place() noexcept try {
        const auto wanted = static_cast<int64_t>(position_);
        return stream_->tell() == wanted || stream_->seek(wanted, cmnFromBegin) == wanted;
    } catch (const std::exception&) {
        return false;
    }

    WMPStream wmp_{};
    cmnRef<cmnStream> stream_;
    uint64_t size_;
    uint64_t position_;
    bool failed_ = false;
};

// One image plane: the pixels, or the alpha that is kept apart.
class Plane {
  public:
    // Reads the codestream's header and compares it with the container. It doesn't throw for a
    // codestream that disagrees but leaves `valid` false, so that callers can report it in their
    // own words.
    Plane(xpsImage& image, const char* location, uint64_t size, uint64_t offset,
          const Container& container, bool alpha)
        : source_(xpsImageStream(image, opcOpenRead | opcOpenRandom, location), size, offset) {
        const xpsPixelFormat& format = container.format;
        info.cfColorFormat = alpha ? Y_ONLY : colorsOf(format);
        info.bRGB = !format.has(xpsPixelBgr);
        // The size of the whole pixel also for the alpha plane, which is written into the pixels
        // of the colours.
        info.cBitsPerUnit = format.bitsPerPixel;
        info.oOrientation = static_cast<ORIENTATION>(container.orientation);
        // The channels to skip before the alpha: with 32 bits per pixel and 8 per channel, 32 / 8
        // - 1 = 3, so it goes to the fourth byte.
        if (alpha)
            info.cLeadingPadding = format.bitsPerPixel / std::max(format.bitsPerChannel, 8u) - 1;
        parameters.pWStream = source_.wmp();
        // 2 has jxrlib decode the alpha along with the colours; 0 leaves it out, when there is
        // none or it has its own Plane.
        parameters.uAlphaMode = format.has(xpsPixelAlpha) && !container.planarAlpha() ? 2 : 0;
        CWMImageInfo header{};
        // The header is looked at only once reading it has succeeded. The limits guard the memory
        // that follows from width and height: a part of 1000 bytes, for example, can't claim more
        // than 8000 whole macroblocks.
        valid = ImageStrDecGetInfo(&header, &parameters) == ICERR_OK && !source_.failed() &&
                header.bdBitDepth == depthOf(format) && agrees(format, alpha) && header.cWidth &&
                header.cHeight && header.cWidth <= widest && header.cHeight <= INT32_MAX &&
                // Every macroblock takes at least a bit.
                header.cWidth / blockSize * (header.cHeight / blockSize) <= size * 8;
        info.cWidth = header.cWidth;
        info.cHeight = header.cHeight;
    }
    // Runs before the members go, so source_ is still there while jxrlib closes its decoder.
    ~Plane() {
        if (codec_)
            ImageStrDecTerm(codec_);
    }
    Plane(const Plane&) = delete;
    Plane& operator=(const Plane&) = delete;

    // Decodes the next row of macroblocks; the lines that it gives go to `to`. The first call gives
    // none.
    bool decode(uint8_t* to, uint64_t stride, uint32_t room, size_t& lines) {
        // The decoder is set up with the first row, so queryInfo(), which only wants the header,
        // never pays for it.
        if (!codec_ && ImageStrDecInit(&info, &parameters, &codec_) != ICERR_OK)
            return false;
        CWMImageBufferInfo buffer{};
        buffer.pv = to;
        buffer.cLine = room;
        buffer.cbStride = stride;
        // Counts calls, including the first one that gives no lines.
        buffer.uiFirstMBRow = buffer.uiLastMBRow = row_++;
        lines = 0;
        return ImageStrDecDecode(codec_, &buffer, &lines) == ICERR_OK && !source_.failed();
    }

    CWMImageInfo info{};
    CWMIStrCodecParam parameters{};
    bool valid;

  private:
    // Whether the codestream's channels are those of the pixel format.
    bool agrees(const xpsPixelFormat& format, bool alpha) const {
        if (alpha)
            return parameters.cfColorFormat == Y_ONLY;
        switch (colorsOf(format)) {
            case Y_ONLY:
                return parameters.cfColorFormat == Y_ONLY;
            case CMYK:
                return parameters.cfColorFormat == CMYK;
            case NCOMPONENT:
                // jxrlib doesn't count the alpha among the channels: a format of 5 with alpha
                // needs a cChannel of 4.
                return parameters.cfColorFormat == NCOMPONENT &&
                       parameters.cChannel == format.channels - (format.has(xpsPixelAlpha) ? 1 : 0);
            default:
                // RGB is coded as YUV, with the colours at full or reduced resolution. The
                // comparison relies on YUV_420, YUV_422 and YUV_444 following each other in
                // jxrlib's enumeration.
                return parameters.cfColorFormat >= YUV_420 && parameters.cfColorFormat <= YUV_444;
        }
    }

    Source source_;
    CTXSTRCODEC codec_ = nullptr;
    uint32_t row_ = 0;
};

// From O_RCW on, the orientations include a quarter turn, so width and height change places. Those
// below only mirror.
bool isTurned(const Container& container) {
    return container.orientation >= O_RCW;
}

// --- rows ---

class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info.height), image_(image), rowBytes_(info.format.rowBytes(info.width)) {
        ContainerReader file(image, location);
        const Container container = file.read();
        planes_.push_back(std::make_unique<Plane>(image, location, file.size(),
                                                  container.imageOffset, container, false));
        if (container.planarAlpha())
            planes_.push_back(std::make_unique<Plane>(image, location, file.size(),
                                                      container.alphaOffset, container, true));
        const bool turned = isTurned(container);
        // The container is read anew here, so the sizes must still be those the caller planned
        // with. A codestream of 300 x 200 that is turned has to match an info of 200 x 300. The
        // alpha plane is checked here for the first time.
        for (const auto& plane : planes_)
            if (!plane->valid ||
                (turned ? plane->info.cHeight : plane->info.cWidth) != info.width ||
                (turned ? plane->info.cWidth : plane->info.cHeight) != info.height)
                fail();
        // An image that is to be turned or mirrored is decoded whole.
        whole_ = container.orientation != O_NONE;
        // Rounded up to a multiple of 128: 3000 bytes a row become 3072.
        stride_ = (rowBytes_ + 127) / 128 * 128;
        // One row and 128 bytes more than needed. A strip with a stride of 3072 takes 3072 * 17 +
        // 128 = 52,352 bytes.
        const uint64_t size = stride_ * ((whole_ ? uint64_t{height} : blockSize) + 1) + 128;
        if (size > slabLimit)
            xpsImageFail(image, 5, location, "%ls: Image is too large to be turned");
        slab_.resize(size);
        if (whole_)
            decodeWhole();
    }

    // The second term allows for the rows of blocks that jxrlib holds, 128 bytes for each byte of
    // a row.
    uint64_t memory() const override { return slab_.size() + rowBytes_ * 8 * blockSize; }

  protected:
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        // Rows must be asked for in order, since a strip that has been replaced can't come back.
        // It takes a loop to get the next one because a call may give no lines, as the first does.
        // With a whole image slabEnd_ is the height and nothing is decoded here.
        for (uint32_t y = next(); count; ++y, --count, rows += stride) {
            while (y >= slabEnd_)
                decodeBlocks();
            std::memcpy(rows, slab_.data() + (y - slabBegin_) * stride_, rowBytes_);
        }
    }

  private:
    static constexpr char location[] = "xpsImageWmp::decode";
    [[noreturn]] void fail() { xpsImageFail(image_, 9, location, "%ls: Failed to decode image"); }

    // Replaces the strip in the slab by the next one. For the strip that starts at row 32 with a
    // stride of 3072, the pointer handed over lies 98,304 bytes before the slab, and jxrlib's own
    // offset brings it back to the slab's start. The sum is done on integers, as a pointer may not
    // leave its array.
    void decodeBlocks() {
        // jxrlib adds the offset of the image's row.
        auto* const top = reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(slab_.data()) -
                                                     slabEnd_ * stride_);
        // Ends a codestream that keeps giving no lines, which would hold readRows() in its loop
        // for ever. With a height of 100 the limit is 14, and the sixteenth call fails.
        if (calls_++ > height / blockSize + 8)
            fail();
        size_t lines = 0;
        // The planes advance together and write into the same pixels, so both have to be at the
        // same strip.
        for (const auto& plane : planes_)
            if (!plane->decode(top, stride_, blockSize, lines))
                fail();
        slabBegin_ = slabEnd_;
        slabEnd_ += static_cast<uint32_t>(lines);
    }
    // Decodes one plane to its end, then the other. The slab's start is passed each time because
    // jxrlib finds the place of a turned or mirrored row itself.
    void decodeWhole() {
        // Counts rows of the codestream, before any turn, so it runs to the plane's own height and
        // not to that of the image.
        for (const auto& plane : planes_)
            for (size_t done = 0, calls = 0, lines; done < plane->info.cHeight; done += lines)
                if (calls++ > plane->info.cHeight / blockSize + 8 ||
                    !plane->decode(slab_.data(), stride_, height, lines))
                    fail();
        slabEnd_ = height;
    }

    xpsImage& image_;
    uint64_t rowBytes_;
    uint64_t stride_;
    bool whole_;
    std::vector<std::unique_ptr<Plane>> planes_;
    xpsBytes slab_;
    uint32_t slabBegin_ = 0;  // the rows that it holds
    uint32_t slabEnd_ = 0;
    uint32_t calls_ = 0;
};

// Has no state of its own, so one object serves all images. queryInfo() comes first; its answer is
// what open() is given.
class JpegXr : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override {
        static constexpr char location[] = "xpsImageWmp::queryInfo";
        ContainerReader file(image, location);
        const Container container = file.read();
        // Only the colours are looked at here. A damaged alpha plane shows when the image is
        // opened.
        const Plane plane(image, location, file.size(), container.imageOffset, container, false);
        if (!plane.valid)
            file.fail("the codestream is damaged or of another pixel format");
        info.format = container.format;
        if (plane.parameters.bBlackWhite)
            info.format.flags |= xpsPixelMinIsWhite;
        info.width = static_cast<uint32_t>(plane.info.cWidth);
        info.height = static_cast<uint32_t>(plane.info.cHeight);
        info.xRes = xpsImageResolution(container.xRes);
        info.yRes = xpsImageResolution(container.yRes);
        // Callers see the image as it is shown, so the resolutions change places along with the
        // sides.
        if (isTurned(container)) {
            std::swap(info.width, info.height);
            std::swap(info.xRes, info.yRes);
        }
        if (container.profileSize) {
            // Checked before the buffer is made, or a false count could ask for up to 4 GB.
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
    // Made at the first call and shared from then on; C++ makes that first call work from several
    // threads at once.
    static const JpegXr core;
    return core;
}
