// TIFF through libtiff, whose file is the part's stream. Rows come out one by one, so that a strip
// may be as long as the image. Where a file keeps each channel in strips of its own, one libtiff
// handle a channel goes through them side by side.
//
// Palette indexes and samples of less than a byte are drawn only where a pixel has no other sample,
// and indexes have at most 8 bits. Others are unpacked: samples to bytes, indexes to their colours.
#include <tiffio.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>

#include "package/archive_parts.h"
#include "resource_parts/image_core.h"

namespace {

// 1 GiB, the most that libtiff may allocate in one go, so that sizes stated by a damaged file
// can't ask for more.
constexpr tmsize_t largestBlock = tmsize_t{1} << 30;

// A TIFF file over a stream; its first error is kept for the event.
class File {
  public:
    // Opens the file and leaves either a usable handle or an exception. libtiff keeps `this` for
    // its callbacks and message handlers, so the object has to stay at its address as long as the
    // handle lives.
    File(xpsImage& image, const char* location, cmnRef<cmnStream> stream, const char* mode)
        : image_(image), location_(location), stream_(std::move(stream)), writes_(*mode == 'w') {
        TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
        if (!options)
            throw std::bad_alloc();
        TIFFOpenOptionsSetMaxSingleMemAlloc(options, largestBlock);
        TIFFOpenOptionsSetErrorHandlerExtR(options, keepMessage, this);
        TIFFOpenOptionsSetWarningHandlerExtR(options, keepWarning, this);
        // Cleared first, or an ENOMEM left by some earlier call would be taken for a failure of
        // this open; read again before TIFFOpenOptionsFree can change it.
        errno = 0;
        // The close callback does nothing because the stream belongs to this object. There are no
        // map functions, and the "m" in the modes tells libtiff not to map the file either.
        tiff_.reset(TIFFClientOpenExt(
            "image", mode, this, read, write, seek, [](thandle_t) { return 0; }, size, nullptr,
            nullptr, options));
        const int error = errno;  // of malloc: libtiff has no code for it
        TIFFOpenOptionsFree(options);
        // What can't be read may just be missing in the file that libtiff opens.
        stream_.passOn();
        if (error == ENOMEM)
            throw std::bad_alloc();
        if (!tiff_)
            fail("Unable to create tiff image object");
    }
    // A copy would leave libtiff calling back into the object that it was made from; Reader
    // therefore holds its files by pointer.
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    // Lets a File be passed straight to libtiff's functions.
    operator TIFF*() const noexcept { return tiff_.get(); }

    // Puts libtiff's first error behind `what`; it is empty if libtiff reported none. The leading
    // %ls is not among the arguments here, xpsImageFail fills it. An error that passOn() throws
    // takes precedence over this message.
    [[noreturn]] void fail(const char* what) const {
        stream_.passOn();
        xpsImageFail(image_, cmnFailed, location_, "%ls: %s. %s", what, message_);
    }

    // What libtiff says of a colour map that it can't read; it takes the indexes for grays then.
    const char* colorMapWarning() const noexcept { return colorMapWarning_; }

    // Value has to be the very type that libtiff stores for the tag, since it writes through an
    // untyped pointer: uint16_t for bits per sample, uint32_t for the width, float for a
    // resolution. A smaller type would have its neighbours on the stack overwritten. A tag that is
    // missing yields `otherwise`.
    template <class Value>
    Value get(uint32_t tag, Value otherwise) const {
        Value value;
        return TIFFGetField(*this, tag, &value) ? value : otherwise;
    }
    template <class... Values>
    void set(uint32_t tag, Values... values) {
        if (!TIFFSetField(*this, tag, values...))
            fail("Failed to write image");
    }

  private:
    // Only the first message is kept, as later ones tend to be consequences of it; an empty buffer
    // means that none has come yet. Longer text is cut to 159 characters. Returning 1 tells
    // libtiff that the message is dealt with, so that its global handler stays silent.
    static int keepMessage(TIFF*, void* self, const char*, const char* format, va_list args) {
        char* message = static_cast<File*>(self)->message_;
        if (!*message)
            std::vsnprintf(message, sizeof message_, format, args);
        return 1;
    }
    // Formats into a buffer of the same size as the kept one, which makes the strcpy fit. Warnings
    // that don't mention the ColorMap are dropped.
    static int keepWarning(TIFF*, void* self, const char*, const char* format, va_list args) {
        char* const kept = static_cast<File*>(self)->colorMapWarning_;
        char text[sizeof colorMapWarning_];
        std::vsnprintf(text, sizeof text, format, args);
        if (!*kept && std::strstr(text, "ColorMap"))
            std::strcpy(kept, text);
        return 1;
    }
    static xpsCodecStream& streamOf(thandle_t handle) {
        return static_cast<File*>(handle)->stream_;
    }
    static tmsize_t read(thandle_t handle, void* to, tmsize_t n) {
        return streamOf(handle).read(to, static_cast<uint64_t>(n));
    }
    // All or nothing: a write that fails is reported as -1, not as a shorter count.
    static tmsize_t write(thandle_t handle, void* from, tmsize_t n) {
        return streamOf(handle).write(from, static_cast<uint64_t>(n)) ? n : -1;
    }
    // Exceptions are caught here and in size() because they must not travel through libtiff's C
    // code; it gets its own sign of failure instead, -1 for a seek and 0 for a size.
    static toff_t seek(thandle_t handle, toff_t offset, int origin) try {
        const xpsCodecStream& stream = streamOf(handle);
        const auto wanted = static_cast<int64_t>(offset);
        int64_t reached = stream->seek(wanted, static_cast<uint32_t>(origin));
        // What a directory points to is written before it, with a gap that the directory fills.
        if (reached < 0 && static_cast<File*>(handle)->writes_ && origin == SEEK_SET) {
            static constexpr uint8_t zeros[4096] = {};
            // Seeking to the end also puts the stream where the zeros belong. With 1000 bytes
            // written and 1150 wanted, the gap is 150 and the stream ends at 1150 afterwards. A
            // gap of more than 4096 bytes leaves `reached` negative, and the seek fails.
            const int64_t gap = wanted - stream->seek(0, cmnFromEnd);
            if (gap > 0 && gap <= int64_t{sizeof zeros} &&
                stream->writeAll(zeros, static_cast<uint64_t>(gap)))
                reached = wanted;
        }
        return static_cast<toff_t>(reached);
    } catch (const std::exception&) {
        return static_cast<toff_t>(-1);
    }
    static toff_t size(thandle_t handle) try {
        uint64_t size;
        return streamOf(handle)->getSize(&size) ? size : 0;
    } catch (const std::exception&) {
        return 0;
    }

    xpsImage& image_;
    // Only the pointer is kept, so callers pass static arrays.
    const char* location_;
    xpsCodecStream stream_;
    bool writes_;
    char message_[160] = "";
    char colorMapWarning_[160] = "";
    struct Close {
        void operator()(TIFF* tiff) const noexcept { TIFFClose(tiff); }
    };
    // Declared last, so that it is destroyed first: TIFFClose may still write through the
    // callbacks, which need the stream and the message buffers above.
    std::unique_ptr<TIFF, Close> tiff_;
};

// --- header ---

// Those that are read. One is missing on purpose: LZMA lets the file say how much memory its
// decoder takes, up to 4 GB.
constexpr uint16_t compressions[] = {
    COMPRESSION_NONE,     COMPRESSION_CCITTRLE,    COMPRESSION_CCITTFAX3, COMPRESSION_CCITTFAX4,
    COMPRESSION_LZW,      COMPRESSION_JPEG,        COMPRESSION_NEXT,      COMPRESSION_CCITTRLEW,
    COMPRESSION_PACKBITS, COMPRESSION_THUNDERSCAN, COMPRESSION_PIXARLOG,  COMPRESSION_DEFLATE,
    COMPRESSION_LERC,     COMPRESSION_ZSTD,        COMPRESSION_WEBP,      COMPRESSION_ADOBE_DEFLATE,
};

// The header fields that decide how pixels are laid out in the file, with a value for each that is
// missing. It describes the file's samples, while xpsPixelFormat describes the rows handed out;
// the two differ once isUnpacked() is true.
struct Layout {
    uint16_t samples, bits, compression, photometric, sampleFormat;

    explicit Layout(const File& file)
        : samples(file.get<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1)),
          bits(file.get<uint16_t>(TIFFTAG_BITSPERSAMPLE, 1)),
          compression(file.get<uint16_t>(TIFFTAG_COMPRESSION, COMPRESSION_NONE)),
          sampleFormat(file.get<uint16_t>(TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT)) {
        // The fax codes 2 to 4 follow one another, so a range check covers them.
        const bool fax =
            compression >= COMPRESSION_CCITTRLE && compression <= COMPRESSION_CCITTFAX4;
        // Used if the file doesn't say how to read its samples: 3 are taken for RGB, 4 for CMYK,
        // and 1 or 2 for gray, with white as zero in fax data.
        const uint16_t likely = samples == 3   ? PHOTOMETRIC_RGB
                                : samples == 4 ? PHOTOMETRIC_SEPARATED
                                : fax          ? PHOTOMETRIC_MINISWHITE
                                               : PHOTOMETRIC_MINISBLACK;
        photometric = file.get<uint16_t>(TIFFTAG_PHOTOMETRIC, likely);
        // CCITT RLE data is read with white as zero even where the header says black.
        if (photometric == PHOTOMETRIC_MINISBLACK && compression == COMPRESSION_CCITTRLE)
            photometric = PHOTOMETRIC_MINISWHITE;
    }

    // 0 for images that are not read.
    uint32_t colors() const {
        switch (photometric) {
            case PHOTOMETRIC_MINISWHITE:
            case PHOTOMETRIC_MINISBLACK:
            // One sample, the index; unpack() adds the two channels that its colour needs beyond
            // that.
            case PHOTOMETRIC_PALETTE:
                return 1;
            case PHOTOMETRIC_RGB:
                return 3;
            case PHOTOMETRIC_SEPARATED:
                return 4;
            // YCbCr and Lab end here, among others, and queryInfo refuses them.
            default:
                return 0;
        }
    }
    uint32_t flags() const {
        switch (photometric) {
            case PHOTOMETRIC_MINISWHITE:
                return (bits == 1 ? xpsPixelBilevel : xpsPixelGray) | xpsPixelMinIsWhite;
            case PHOTOMETRIC_MINISBLACK:
                return bits == 1 ? xpsPixelBilevel : xpsPixelGray;
            case PHOTOMETRIC_PALETTE:
                return xpsPixelRgb | xpsPixelIndexed;
            case PHOTOMETRIC_RGB:
                return xpsPixelRgb;
            // Only CMYK is left, provided that colors() was found not to be 0 before, as queryInfo
            // does.
            default:
                return xpsPixelCmyk;
        }
    }
    // Integers of 1 to 16 bits, and floating point.
    bool bitsGood() const {
        // Floating point with white as zero is refused: Reader inverts by flipping bits, which
        // doesn't turn a float's value round.
        if (sampleFormat == SAMPLEFORMAT_IEEEFP)
            return (bits == 16 || bits == 32) &&
                   (photometric == PHOTOMETRIC_RGB || photometric == PHOTOMETRIC_MINISBLACK);
        // The last term lets powers of two through: 12 & 11 is 8, so 12 bits are refused, while 16
        // & 15 is 0. What remains is 1, 2, 4, 8 and 16.
        return sampleFormat != SAMPLEFORMAT_INT && bits && bits <= 16 && !(bits & (bits - 1));
    }
    bool isIndexed() const { return photometric == PHOTOMETRIC_PALETTE; }
    // Gray of 4 bits stays packed when alone, but is unpacked with alpha beside it. Indexes with
    // alpha are unpacked at any depth, indexes alone only at 16 bits.
    bool isUnpacked() const {
        return samples > 1 ? bits < 8 || isIndexed() : bits > 8 && isIndexed();
    }
    // Makes the format of the file's pixels that of the unpacked ones.
    void unpack(xpsPixelFormat& format) const {
        // Indexes of 4 bits with alpha go from 2 channels to 4, from 4 bits to 8, and so to 32
        // bits a pixel. The test for indexes below asks the layout, since the format's own flag
        // has just been cleared. xpsPixelMinIsWhite stays set.
        if (format.has(xpsPixelBilevel))
            format.flags |= xpsPixelGray;
        format.flags &= ~(xpsPixelBilevel | xpsPixelIndexed);
        format.channels += isIndexed() ? 2 : 0;
        format.bitsPerChannel = std::max<uint32_t>(bits, 8);
        format.bitsPerPixel = format.channels * format.bitsPerChannel;
    }
};

// Copies the colour map, whose arrays belong to libtiff and go when the file is closed. It needs
// bitsPerChannel to be still that of the file, so it has to run before Layout::unpack. Without a
// map the palette stays empty, which the caller takes as the sign of failure.
void readPalette(const File& file, xpsImageInfo& info) {
    uint16_t* maps[3];
    if (!TIFFGetField(file, TIFFTAG_COLORMAP, &maps[0], &maps[1], &maps[2]))
        return;
    // One entry for each possible index, 16 for 4 bits, so that no index in the pixels can lie
    // outside.
    info.palette.resize(size_t{1} << info.format.bitsPerChannel);
    for (size_t i = 0; i < info.palette.size(); ++i) {
        pntColor_t& color = info.palette[i];
        color.channels = 3;
        color.flags = pntColor16Bit;
        for (int channel = 0; channel < 3; ++channel)
            color.samples16[channel] = maps[channel][i];
    }
}

// --- rows ---

// Spreads the samples of a file's row over the pixels that they belong to.
class Unpacker {
  public:
    // `info` has the unpacked format and `file` the packed one. Samples come out with at least 8
    // bits, so sampleBytes_ is 1, 2 or 4. The colour map is fetched again because this is another
    // handle than the one queryInfo had.
    Unpacker(const File& file, const xpsImageInfo& info)
        : layout_(file),
          width_(info.width),
          sampleBytes_(info.format.bitsPerChannel / 8),
          pixelBytes_(info.format.bitsPerPixel / 8) {
        if (layout_.isIndexed() &&
            !TIFFGetField(file, TIFFTAG_COLORMAP, &maps_[0], &maps_[1], &maps_[2]))
            file.fail("Indexed TIFF without ColorMap field");
    }

    // `from` has `count` samples for each pixel, those from the `first` on.
    void unpack(const uint8_t* from, uint32_t first, uint32_t count, uint8_t* row) const {
        // Goes sample by sample, not pixel by pixel, so that the same loop serves both
        // arrangements: interleaved rows come with first 0 and count equal to the samples, a plane
        // with its own number and count 1.
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t sample = first + i;
            const bool isIndex = layout_.isIndexed() && sample == 0;
            // An index spreads over channels 0 to 2, so the alpha that follows it as sample 1
            // moves to channel 3, at byte 3 or, with 16 bits, byte 6.
            uint8_t* to = row + (layout_.isIndexed() && sample != 0 ? 3 : sample) * sampleBytes_;
            for (uint64_t x = 0; x < width_; ++x, to += pixelBytes_) {
                const uint32_t value = sampleAt(from, x * count + i);
                if (isIndex)
                    putColor(value, to);
                else
                    put(layout_.bits < 8 ? value * 255 / highest() : value, to);
            }
        }
    }

  private:
    // Asked for up to 8 bits only; the shift would be undefined for samples of 32.
    uint32_t highest() const { return (1u << layout_.bits) - 1; }
    uint32_t sampleAt(const uint8_t* row, uint64_t index) const {
        const uint64_t bit = index * layout_.bits;
        // The first sample sits in the highest bits. With 4 bits, index 3 starts at bit 12: byte
        // 1, shifted by 8 - 4 - 4 = 0, gives the low half of that byte. With 8 bits the shift is 0
        // and the mask 255.
        if (layout_.bits <= 8)
            return row[bit / 8] >> (8 - layout_.bits - bit % 8) & highest();
        uint32_t value = 0;
        // libtiff has already put larger samples in the machine's byte order. The copy fills the
        // low bytes of `value` on a little-endian machine, which is the order that put() writes.
        std::memcpy(&value, row + bit / 8, sampleBytes_);
        return value;
    }
    void put(uint32_t value, uint8_t* to) const {
        for (uint32_t i = 0; i < sampleBytes_; ++i)
            to[i] = static_cast<uint8_t>(value >> 8 * i);
    }
    void putColor(uint32_t index, uint8_t* to) const {
        // The map's entries have 16 bits; for 8-bit output the high byte is taken, so 0xABCD gives
        // 0xAB.
        for (uint32_t c = 0; c < 3; ++c)
            put(maps_[c][index] >> (sampleBytes_ == 1 ? 8 : 0), to + c * sampleBytes_);
    }

    const Layout layout_;
    const uint32_t width_, sampleBytes_, pixelBytes_;
    uint16_t* maps_[3] = {};  // the file's
};

// Delivers rows from top to bottom in the format that queryInfo settled. A row goes from libtiff
// straight to the caller, or through fileRow_ and the Unpacker where the file's layout differs,
// and is inverted last if white is zero.
class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info, info.format.has(xpsPixelCompressed) ? cmnCost::tiffByte
                                                                   : cmnCost::tiffPlainByte) {
        open(image);
        // Stays valid while more files are opened below, because the vector holds pointers and
        // moves only these.
        const File& file = *files_[0];
        const Layout layout(file);
        const bool separate = layout.samples > 1 &&
                              file.get<uint16_t>(TIFFTAG_PLANARCONFIG, 0) == PLANARCONFIG_SEPARATE;
        while (separate && files_.size() < layout.samples)
            open(image);
        samplesInFile_ = separate ? 1 : layout.samples;
        // Rounded up to whole bytes: 203 pixels of one bit take (203 + 7) / 8 = 26.
        const uint64_t fileRow = (uint64_t{info.width} * samplesInFile_ * layout.bits + 7) / 8;
        // The file is opened anew, so its size is compared with the info that buffers are made
        // from. TIFFReadScanline writes as many bytes as libtiff thinks a row has; more than
        // fileRow would run over the end of the buffer.
        if (file.get<uint32_t>(TIFFTAG_IMAGEWIDTH, 0) != info.width ||
            file.get<uint32_t>(TIFFTAG_IMAGELENGTH, 0) != info.height ||
            TIFFScanlineSize64(file) != fileRow)
            file.fail("Rows are not of the size that the header states");
        // Planes need the unpacker even at 8 bits, where it just interleaves them.
        if (separate || layout.isUnpacked()) {
            unpacker_.emplace(file, info);
            fileRow_.resize(fileRow);
        }

        // A missing or huge value means one strip for the whole image. At least 1, since passRows
        // divides by it.
        rowsPerStrip_ = std::clamp(file.get<uint32_t>(TIFFTAG_ROWSPERSTRIP, height), 1u, height);
        compressed_ = layout.compression != COMPRESSION_NONE;
        // Their decoders hold all rows of a strip, however few bytes it takes in the file.
        if (layout.compression == COMPRESSION_LERC || layout.compression == COMPRESSION_WEBP)
            cmnMeter::require(memory());
        const uint32_t bits = info.format.bitsPerChannel;
        // `bits` is that of the unpacked format, so small samples with alpha are turned round too,
        // while gray of up to 4 bits alone is passed on as it is. The masks spare the alpha: in
        // memory order they flip one byte and skip one, or flip two and skip two for 16 bits.
        if (layout.photometric == PHOTOMETRIC_MINISWHITE && bits > 4)
            invert_ = layout.samples == 1 ? ~uint64_t{0}
                      : bits == 8         ? 0x00FF00FF00FF00FF
                                          : 0x0000FFFF0000FFFF;
    }

    // A whole strip of finished rows and the buffer for one row of the file.
    uint64_t memory() const override { return rowsPerStrip_ * rowBytes() + fileRow_.size(); }

  protected:
    uint32_t passRows(uint32_t row) override {
        // Where reading has to begin to get at `row`. Compressed data can be entered only at the
        // start of a strip: with 16 rows a strip, row 40 is reached from 32, or from 35 if that is
        // where the reader stands already. Plain rows are found directly.
        return compressed_ ? std::max(next(), row - row % rowsPerStrip_) : row;
    }
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        for (uint32_t y = next(); count; ++y, --count, rows += stride) {
            // With planes, each handle reads its channel of row y into the same buffer, which is
            // unpacked before the next one overwrites it. The inversion waits until the row has
            // all its channels.
            for (uint32_t i = 0; i < files_.size(); ++i) {
                readRow(i, unpacker_ ? fileRow_.data() : rows, y);
                if (unpacker_)
                    unpacker_->unpack(fileRow_.data(), i, samplesInFile_, rows);
            }
            if (invert_)
                invert(rows);
        }
    }

  private:
    void open(xpsImage& image) {
        static constexpr char location[] = "xpsImageTiff::decode";
        // Each handle gets a stream of its own, as reading one plane must not move the position of
        // another.
        files_.push_back(std::make_unique<File>(
            image, location, xpsImageStream(image, opcOpenRead | opcOpenRandom, location), "rm"));
    }
    void readRow(uint32_t file, uint8_t* row, uint32_t y) {
        // The last argument picks the plane; libtiff ignores it for interleaved files, where it is
        // 0.
        if (TIFFReadScanline(*files_[file], row, y, static_cast<uint16_t>(file)) < 0)
            files_[file]->fail("Failed to decode image");
    }
    void invert(uint8_t* row) const {
        uint64_t at = 0;
        // Takes eight bytes at a time, through memcpy because rows need not be aligned. The rest
        // starts at a multiple of 8, so the mask begins again from its lowest byte and still
        // matches the pixels: of 203 bytes, 25 words cover 200 and the loop below the last 3.
        for (; at + 8 <= rowBytes(); at += 8) {
            uint64_t word;
            std::memcpy(&word, row + at, 8);
            word ^= invert_;
            std::memcpy(row + at, &word, 8);
        }
        for (uint32_t i = 0; at < rowBytes(); ++at, ++i)
            row[at] ^= static_cast<uint8_t>(invert_ >> 8 * i);
    }

    std::vector<std::unique_ptr<File>> files_;  // one, or one for each channel
    uint32_t samplesInFile_;                    // of each pixel, in a row of one of the files
    // From 1 to the height of the image.
    uint32_t rowsPerStrip_;
    bool compressed_;
    uint64_t invert_ = 0;               // the bits that white-is-zero turns round
    std::optional<Unpacker> unpacker_;  // unless the rows are as the file has them
    xpsBytes fileRow_;
};

// Has no state of its own, so that one object can serve all images.
class Tiff : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override;
    std::unique_ptr<xpsImageReader> open(xpsImage& image, const xpsImageInfo& info) const override {
        return std::make_unique<Reader>(image, info);
    }
    void encode(xpsImage& image, cmnStream& stream, const xpsImageInfo& info,
                const xpsImageRows& pixels, const xpsImageRows& alpha) const override;
};

// Fills `info` from the header without decoding pixels, or throws through xpsImageFail, which
// doesn't return; the later steps rely on the checks before them. What libtiff owns is copied, as
// the file closes at the end.
void Tiff::queryInfo(xpsImage& image, xpsImageInfo& info) const {
    static constexpr char location[] = "xpsImageTiff::queryInfo";
    const File file(image, location, xpsImageStream(image, opcOpenRead | opcOpenRandom, location),
                    "rm");
    // Reader goes by scanlines, which libtiff doesn't offer for tiles.
    if (TIFFIsTiled(file))
        xpsImageFail(image, cmnNotSupported, location, "%ls: TIFF in tiles is not supported");
    info.width = file.get<uint32_t>(TIFFTAG_IMAGEWIDTH, 0);
    if (!info.width)
        xpsImageFail(image, cmnFailed, location, "%ls: TIFF missing ImageWidth field.");
    info.height = file.get<uint32_t>(TIFFTAG_IMAGELENGTH, 0);
    if (!info.height)
        xpsImageFail(image, cmnFailed, location, "%ls: TIFF missing ImageLength field.");

    const Layout layout(file);
    if (std::find(std::begin(compressions), std::end(compressions), layout.compression) ==
        std::end(compressions))
        xpsImageFail(image, cmnNotSupported, location, "%ls: TIFF compression %i is not supported",
                     layout.compression);
    const uint32_t colors = layout.colors();
    // Also keeps the subtraction for `extra` below from wrapping round.
    if (!colors || layout.samples < colors)
        xpsImageFail(image, cmnInvalid, location,
                     "%ls: TIFF has invalid PhotometricInterpretation field (%i) with %i "
                     "components.",
                     layout.photometric, layout.samples);
    if (!layout.bitsGood())
        xpsImageFail(image, cmnNotSupported, location,
                     "%ls: TIFF has samples of %i bits, format %i", layout.bits,
                     layout.sampleFormat);
    xpsPixelFormat& format = info.format;
    format.flags = layout.flags();
    // RGB with 4 samples has one extra, taken as alpha whatever type the file gives it; the type
    // decides only whether colours count as premultiplied.
    if (const uint32_t extra = layout.samples - colors) {
        uint16_t count = 0;
        uint16_t* types = nullptr;
        if (extra > 1)
            xpsImageFail(image, cmnNotSupported, location,
                         "%ls: TIFF has more than 1 extra sample: %i.", extra);
        if (!TIFFGetField(file, TIFFTAG_EXTRASAMPLES, &count, &types) || !count)
            xpsImageFail(image, cmnInvalid, location,
                         "%ls: Extra sample needed, but no ExtraSamples field in the TIFF.");
        format.flags |= xpsPixelAlpha;
        if (types[0] == EXTRASAMPLE_ASSOCALPHA)
            format.flags |= xpsPixelPremultiplied;
    }
    if (layout.sampleFormat == SAMPLEFORMAT_IEEEFP)
        format.flags |= layout.bits == 16 ? xpsPixelHalf : xpsPixelFloat;
    if (layout.compression != COMPRESSION_NONE)
        format.flags |= xpsPixelCompressed;
    format.channels = layout.samples;
    format.bitsPerChannel = layout.bits;
    format.bitsPerPixel = format.channels * layout.bits;
    if (format.has(xpsPixelIndexed)) {
        // Comes after bitsPerChannel is set and before unpack() changes it. Even a palette that is
        // dropped below is read first, so that a missing map is found here and not while decoding.
        readPalette(file, info);
        if (info.palette.empty())
            xpsImageFail(image, cmnInvalid, location, "%ls: Indexed TIFF without ColorMap field");
    }
    if (layout.isUnpacked()) {
        layout.unpack(format);
        // The rows will hold colours instead of indexes.
        info.palette = {};
    }
    // Recorded without failing: the image is still read, with its indexes as grays.
    if (*file.colorMapWarning())
        cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, location, "%ls: %s", image.name(),
                         file.colorMapWarning());

    // Dots per centimetre become dots per inch: 118.11 * 2.54 is 300. A missing resolution goes on
    // as 0.
    const double perInch =
        file.get<uint16_t>(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_CENTIMETER ? 2.54 : 1;
    info.xRes = xpsImageResolution(file.get<float>(TIFFTAG_XRESOLUTION, 0) * perInch);
    info.yRes = xpsImageResolution(file.get<float>(TIFFTAG_YRESOLUTION, 0) * perInch);
    uint32_t size = 0;
    const uint8_t* profile = nullptr;
    if (TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &profile) && profile)
        info.profile.assign(profile, profile + size);
}

void Tiff::encode(xpsImage& image, cmnStream& stream, const xpsImageInfo& info,
                  const xpsImageRows& pixels, const xpsImageRows& alpha) const {
    static constexpr char location[] = "xpsImageTiff::encode";
    const xpsPixelFormat& format = info.format;
    // 0 stands for what can't be written here, such as CMYK, or BGR and bilevel without the flags
    // asked for.
    const uint32_t colors = format.has(xpsPixelRgb) ? 3 : format.has(xpsPixelGray) ? 1 : 0;
    const uint32_t samples = format.channels + (alpha.data ? 1 : 0);
    const uint32_t extra = format.has(xpsPixelAlpha | xpsPixelAlphaPlane) ? 1 : 0;
    // The channels have to add up: RGB with an alpha plane is 3 + 1 = 3 + 1, RGBA in one buffer 4
    // + 0 = 3 + 1. A format that announces a plane without data for it fails here. A separate
    // plane is merged only at 8 bits.
    if (!colors || format.has(xpsPixelIndexed) || samples != colors + extra ||
        format.bitsPerPixel != format.channels * format.bitsPerChannel ||
        (alpha.data && format.bitsPerChannel != 8))
        xpsImageFail(image, cmnNotSupported, location,
                     "%ls: Unsupported encoding format. Flags: %i", format.flags);

    File file(image, location, cmnRef<cmnStream>::share(&stream), "wm");
    file.set(TIFFTAG_IMAGEWIDTH, info.width);
    file.set(TIFFTAG_IMAGELENGTH, info.height);
    file.set(TIFFTAG_BITSPERSAMPLE, format.bitsPerChannel);
    file.set(TIFFTAG_SAMPLESPERPIXEL, samples);
    if (extra) {
        const uint16_t type =
            format.has(xpsPixelPremultiplied) ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
        file.set(TIFFTAG_EXTRASAMPLES, 1, &type);
    }
    // With one row a strip, the row number serves as the strip number below, and a single row is
    // all that has to be buffered.
    file.set(TIFFTAG_ROWSPERSTRIP, 1);
    file.set(TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    file.set(TIFFTAG_PHOTOMETRIC, colors == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK);
    file.set(TIFFTAG_FILLORDER, FILLORDER_MSB2LSB);
    file.set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    // libtiff takes these from its variable arguments as double, though it stores floats.
    file.set(TIFFTAG_XRESOLUTION, double{info.xRes});
    file.set(TIFFTAG_YRESOLUTION, double{info.yRes});
    file.set(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);

    // libtiff may reorder the bytes of what it is given, so that it gets a copy.
    xpsBytes row((uint64_t{info.width} * samples * format.bitsPerChannel + 7) / 8);
    for (uint32_t y = 0; y < info.height; ++y) {
        const uint8_t* from = pixels.data + y * pixels.stride;
        if (alpha.data)
            xpsMergeAlpha(info, from, alpha.data + y * alpha.stride, row.data());
        else
            std::memcpy(row.data(), from, row.size());
        if (TIFFWriteEncodedStrip(file, y, row.data(), static_cast<tmsize_t>(row.size())) < 0)
            file.fail("Failed to write image");
    }
    // Writes the directory while a failure can still be reported; TIFFClose in the destructor
    // returns nothing.
    if (!TIFFFlush(file))
        file.fail("Failed to write image");
}

}  // namespace

const xpsImageCore& xpsImageTiff() {
    static const Tiff core;
    return core;
}
