// JPEG through libjpeg, fed from the part's stream.
//
// Colour profiles come in pieces, each in an APP2 marker: "ICC_PROFILE", NUL, its number from 1,
// the number of pieces, the bytes. An APP1 marker with "Exif", NUL, NUL holds a TIFF directory that
// may state the resolution.
//
// libjpeg goes on after damage and leaves gray where data is missing. Damage is recorded, and data
// that ends within the last row of blocks is no more than that; what ends earlier fails the decode.
#include <algorithm>
#include <cstring>

#include "package/archive_parts.h"
#include "resource_parts/image_core.h"

// libjpeg's headers need size_t and FILE before them.
#include <jpeglib.h>

#include <jerror.h>

namespace {

constexpr uint32_t inputSize = 65536;
constexpr long memoryLimit = 2L << 30;  // progressive images are held whole, in coefficients
constexpr int scanLimit = 200;          // each one costs a pass over the whole image

class Decompressor {
  public:
    Decompressor(xpsImage& image, const char* location)
        : image_(image),
          location_(location),
          stream_(xpsImageStream(image, opcOpenRead | opcOpenForward, location)) {
        input_.resize(inputSize);
        codec_.err = jpeg_std_error(&errors_);
        codec_.client_data = this;
        errors_.error_exit = [](j_common_ptr codec) {
            char text[JMSG_LENGTH_MAX];
            codec->err->format_message(codec, text);
            self(codec).jump_.leave(text);
        };
        errors_.emit_message = [](j_common_ptr codec, int level) {
            if (level < 0)
                self(codec).warned();
        };
        errors_.output_message = [](j_common_ptr) {};
        const bool created = jump_.run([this] {
            jpeg_create_decompress(&codec_);
            codec_.mem->max_memory_to_use = memoryLimit;
        });
        if (!created) {
            jpeg_destroy_decompress(&codec_);
            fail();
        }
        source_.init_source = [](j_decompress_ptr) {};
        source_.term_source = [](j_decompress_ptr) {};
        source_.fill_input_buffer = [](j_decompress_ptr codec) -> boolean {
            self(reinterpret_cast<j_common_ptr>(codec)).fill();
            return TRUE;
        };
        source_.skip_input_data = [](j_decompress_ptr codec, long n) {
            self(reinterpret_cast<j_common_ptr>(codec)).skip(n);
        };
        source_.resync_to_restart = jpeg_resync_to_restart;
        codec_.src = &source_;
        // Called for each row of blocks in each scan, and with the rows that are given out.
        progress_.progress_monitor = [](j_common_ptr codec) {
            Decompressor& own = self(codec);
            if (reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > scanLimit)
                own.jump_.leave("Too many scans");
            if (!cmnMeter::spend(cmnCost::jpegBlock.of(own.blocksInRow_)))
                own.jump_.leave("Stopped");
        };
        codec_.progress = &progress_;
    }
    ~Decompressor() { jpeg_destroy_decompress(&codec_); }
    Decompressor(const Decompressor&) = delete;
    Decompressor& operator=(const Decompressor&) = delete;

    void readHeader(bool keepMarkers) {
        const bool good = jump_.run([&] {
            if (keepMarkers) {
                jpeg_save_markers(&codec_, JPEG_APP0 + 1, 0xFFFF);
                jpeg_save_markers(&codec_, JPEG_APP0 + 2, 0xFFFF);
            }
            jpeg_read_header(&codec_, TRUE);
        });
        if (good)
            return;
        passOn();
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecord, location_, fatalError, image_.name(),
                         jump_.message);
        xpsImageFail(image_, cmnFailed, location_, "%ls: Read of JPEG Header failed.");
    }

    template <class Work>
    void run(const Work& work) {
        if (!jump_.run(work))
            fail();
        if (cut_ || (ended_ && needsEnd_ && !isLastScan()))
            xpsImageFail(image_, cmnFailed, location_, "%ls: JPEG data ends before the image does");
    }

    // From now on all scans must be there, up to the end marker. Where rows come as they are read,
    // the decoder notices itself what is missing.
    void needEnd() noexcept { needsEnd_ = true; }
    // The image comes in several scans, and is held whole until the last one. Answers the memory.
    uint64_t holdWhole() {
        uint64_t blocks = 0;
        for (int i = 0; i < codec_.num_components; ++i) {
            const jpeg_component_info& component = codec_.comp_info[i];
            blocks += uint64_t{component.width_in_blocks} * component.height_in_blocks;
        }
        cmnMeter::require(blocks * sizeof(JBLOCK));
        blocksInRow_ = blocks / codec_.total_iMCU_rows;
        return blocks * sizeof(JBLOCK);
    }

    jpeg_decompress_struct& codec() noexcept { return codec_; }

  private:
    static constexpr char fatalError[] = "%ls: JPEG Fatal error - %s";

    static Decompressor& self(j_common_ptr codec) {
        return *static_cast<Decompressor*>(codec->client_data);
    }
    // Throws when the failure is no fault of the image.
    void passOn() const {
        if (errors_.msg_code == JERR_OUT_OF_MEMORY)
            throw std::bad_alloc();
        stream_.passOn();
        cmnMeter::charge(0);
    }
    [[noreturn]] void fail() {
        passOn();
        xpsImageFail(image_, cmnFailed, location_, fatalError, jump_.message);
    }

    // Called inside libjpeg: nothing may be thrown from here.
    void fill() {
        static const JOCTET end[] = {0xFF, JPEG_EOI};
        const int64_t got = stream_.read(input_.data(), inputSize);
        if (got < 0)
            jump_.leave("Read of the stream failed");
        ended_ = got == 0;
        source_.next_input_byte = ended_ ? end : input_.data();
        source_.bytes_in_buffer = ended_ ? sizeof end : static_cast<size_t>(got);
    }
    // Whether the scan that was begun last is the last of all: there is one for every component,
    // and in a progressive image every coefficient comes down to its last bit. Arithmetic coding
    // leaves out what it can, so that only the end marker tells.
    bool isLastScan() const noexcept {
        if (codec_.arith_code)
            return false;
        for (int i = 0; i < codec_.num_components; ++i) {
            const int* const missing = codec_.coef_bits ? codec_.coef_bits[i] : nullptr;
            if (!codec_.comp_info[i].quant_table ||
                (missing && std::any_of(missing, missing + DCTSIZE2, [](int n) { return n != 0; })))
                return false;
        }
        return true;
    }
    void skip(long n) {
        while (n > 0 && static_cast<size_t>(n) > source_.bytes_in_buffer) {
            if (ended_)
                return;
            n -= static_cast<long>(source_.bytes_in_buffer);
            fill();
        }
        if (n > 0) {
            source_.next_input_byte += n;
            source_.bytes_in_buffer -= n;
        }
    }
    void warned() noexcept {
        const int code = errors_.msg_code;
        const bool lastRow = codec_.input_iMCU_row + 1 >= codec_.total_iMCU_rows;
        if (code == JWRN_HIT_MARKER && ended_ && !(lastRow && isLastScan()))
            cut_ = true;
        const bool damage = code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE ||
                            code == JWRN_ARITH_BAD_CODE || code == JWRN_MUST_RESYNC;
        if (!damage || damaged_ || cut_)
            return;
        damaged_ = true;
        char text[JMSG_LENGTH_MAX];
        errors_.format_message(reinterpret_cast<j_common_ptr>(&codec_), text);
        try {
            cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecord, location_,
                             "%ls: JPEG data is damaged - %s", image_.name(), text);
        } catch (const std::exception&) {
        }
    }

    xpsImage& image_;
    const char* location_;
    xpsCodecStream stream_;
    xpsBytes input_;
    xpsCodecJump jump_;
    jpeg_decompress_struct codec_{};
    jpeg_error_mgr errors_{};
    jpeg_source_mgr source_{};
    jpeg_progress_mgr progress_{};
    bool ended_ = false;    // the stream has
    bool damaged_ = false;  // and an event tells
    bool cut_ = false;
    bool needsEnd_ = false;
    uint64_t blocksInRow_ = 0;  // of several scans
};

// --- header ---

struct Marker {
    const uint8_t* data;
    uint32_t size;

    bool begins(std::string_view text) const {
        return size >= text.size() && !std::memcmp(data, text.data(), text.size());
    }
};

template <class Each>
void eachMarker(const jpeg_decompress_struct& codec, int code, Each&& each) {
    for (const jpeg_marker_struct* marker = codec.marker_list; marker; marker = marker->next)
        if (marker->marker == code)
            each(Marker{marker->data, marker->data_length});
}

// Empty unless all pieces are there.
void readProfile(const jpeg_decompress_struct& codec, xpsImageInfo& info) {
    constexpr uint32_t head = 14;
    Marker pieces[256] = {};
    uint32_t found = 0, total = 0;
    uint64_t size = 0;
    bool good = true;
    eachMarker(codec, JPEG_APP0 + 2, [&](const Marker& marker) {
        if (marker.size < head || !marker.begins({"ICC_PROFILE\0", 12}))
            return;
        Marker& piece = pieces[marker.data[12]];
        good = good && !piece.data && (!found || total == marker.data[13]);
        total = marker.data[13];
        piece = {marker.data + head, marker.size - head};
        size += piece.size;
        ++found;
    });
    if (!good || found != total || !size)
        return;
    info.profile.reserve(size);
    for (uint32_t i = 1; i <= total; ++i) {
        if (!pieces[i].data) {
            info.profile.clear();
            return;
        }
        info.profile.insert(info.profile.end(), pieces[i].data, pieces[i].data + pieces[i].size);
    }
}

// Numbers of an Exif block; what lies outside it reads as 0.
class Exif {
  public:
    explicit Exif(const Marker& block)
        : data_(block.data), size_(block.size), big_(block.begins("MM")) {}

    uint32_t at(uint64_t offset, uint32_t bytes) const {
        if (offset + bytes > size_)
            return 0;
        uint32_t value = 0;
        for (uint32_t i = 0; i < bytes; ++i)
            value |= uint32_t{data_[offset + i]} << 8 * (big_ ? bytes - 1 - i : i);
        return value;
    }
    // The fraction that a directory's entry leads to; 0 where it leads to none.
    double fraction(uint64_t entry) const {
        const uint32_t type = at(entry + 2, 2);
        const uint64_t offset = at(entry + 8, 4);
        const double divisor = type == 5 || type == 10 ? at(offset + 4, 4) : 0;
        return divisor > 0 ? at(offset, 4) / divisor : 0;
    }
    bool has(uint64_t offset, uint64_t bytes) const { return offset + bytes <= size_; }

  private:
    const uint8_t* data_;
    uint64_t size_;
    bool big_;
};

void readExif(const Exif& exif, xpsImageInfo& info) {
    constexpr uint32_t entrySize = 12;
    const uint64_t directory = exif.at(4, 4);
    const uint32_t entries = exif.at(directory, 2);
    double x = 0, y = 0;
    for (uint32_t i = 0; i < entries; ++i) {
        const uint64_t entry = directory + 2 + uint64_t{i} * entrySize;
        if (!exif.has(entry, entrySize))
            break;
        switch (exif.at(entry, 2)) {
            case 282:  // XResolution
                x = exif.fraction(entry);
                break;
            case 283:  // YResolution
                y = exif.fraction(entry);
                break;
            case 296:  // ResolutionUnit
                if (exif.at(entry + 8, exif.at(entry + 2, 2) == 3 ? 2 : 4) == 3) {
                    x *= 2.54;
                    y *= 2.54;
                }
                break;
        }
    }
    if (x > 0)
        info.xRes = xpsImageResolution(x);
    if (y > 0)
        info.yRes = xpsImageResolution(y);
}

void readFormat(const jpeg_decompress_struct& codec, xpsPixelFormat& format) {
    const J_COLOR_SPACE space = codec.jpeg_color_space;
    const int channels = codec.num_components;
    if (channels == 1 && space == JCS_GRAYSCALE)
        format.flags |= xpsPixelGray;
    else if (channels == 3 && (space == JCS_RGB || space == JCS_YCbCr))
        format.flags |= xpsPixelRgb;
    else if (channels == 4 && (space == JCS_CMYK || space == JCS_YCCK))
        format.flags |= xpsPixelCmyk;
    else
        return;
    format.channels = static_cast<uint32_t>(channels);
    format.bitsPerChannel = 8;
    format.bitsPerPixel = 8 * format.channels;
}

// --- rows ---

class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info, cmnCost::jpegByte), file_(image, "xpsImageJpeg::decode") {
        jpeg_decompress_struct& codec = file_.codec();
        file_.readHeader(false);
        if (codec.image_width != info.width || codec.image_height != info.height)
            xpsImageFail(image, cmnFailed, "xpsImageJpeg::decode", "%ls: JPEG has changed");
        // Whoever writes inks with an Adobe marker writes them inverted, as YCCK or as they are.
        complement_ = codec.out_color_space == JCS_CMYK && codec.saw_Adobe_marker;
        codec.dct_method = JDCT_IFAST;
        codec.do_fancy_upsampling = FALSE;
        // Every block takes at least a bit.
        uint64_t size;
        if (!codec.arith_code && image.querySize(size) &&
            uint64_t{info.width} * info.height / 64 > size * 8)
            xpsImageFail(image, cmnFailed, "xpsImageJpeg::decode",
                         "%ls: JPEG data ends before the image does");
        const bool scans = jpeg_has_multiple_scans(&codec);
        memory_ = inputSize + 48 * rowBytes() + (scans ? file_.holdWhole() : 0);
        if (scans || codec.arith_code)
            file_.needEnd();
        file_.run([&] { jpeg_start_decompress(&codec); });
    }

    uint64_t memory() const override { return memory_; }

  protected:
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        jpeg_decompress_struct& codec = file_.codec();
        while (count) {
            JSAMPROW lines[16];
            const uint32_t wanted = std::min<uint32_t>(count, std::size(lines));
            for (uint32_t i = 0; i < wanted; ++i)
                lines[i] = rows + i * stride;
            volatile JDIMENSION got = 0;
            file_.run([&] { got = jpeg_read_scanlines(&codec, lines, wanted); });
            if (complement_)
                for (uint32_t i = 0; i < got; ++i)
                    std::transform(lines[i], lines[i] + rowBytes(), lines[i],
                                   [](uint8_t v) { return static_cast<uint8_t>(~v); });
            rows += got * stride;
            count -= got;
        }
    }

  private:
    Decompressor file_;
    uint64_t memory_;
    bool complement_;
};

class Jpeg : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override {
        static constexpr char location[] = "xpsImageJpeg::queryInfo";
        Decompressor file(image, location);
        const jpeg_decompress_struct& codec = file.codec();
        file.readHeader(true);
        info.width = codec.image_width;
        info.height = codec.image_height;
        if (codec.density_unit && codec.X_density && codec.Y_density) {
            const float perInch = codec.density_unit == 1 ? 1.0f : 2.54f;
            info.xRes = xpsImageResolution(codec.X_density * perInch);
            info.yRes = xpsImageResolution(codec.Y_density * perInch);
        }
        eachMarker(codec, JPEG_APP0 + 1, [&](const Marker& marker) {
            constexpr uint32_t head = 6;
            if (marker.size > head && marker.begins({"Exif\0", 5}))
                readExif(Exif({marker.data + head, marker.size - head}), info);
        });
        readProfile(codec, info);
        readFormat(codec, info.format);
        if (!info.format.channels)
            xpsImageFail(image, cmnInvalid, location, "%ls: Unknown jpeg format; cs=%d comps=%d",
                         static_cast<int>(codec.jpeg_color_space), codec.num_components);
    }
    std::unique_ptr<xpsImageReader> open(xpsImage& image, const xpsImageInfo& info) const override {
        return std::make_unique<Reader>(image, info);
    }
    void encode(xpsImage&, cmnStream&, const xpsImageInfo&, const xpsImageRows&,
                const xpsImageRows&) const override {
        cmnErrorLog::Add(
            cmnAboutImages, cmnNotTransferred, cmnRecordAndThrow, "xpsImageJpeg::encode",
            "Jpeg encoding is currently deprecated, it does not work.  Try using pngs?");
    }
};

}  // namespace

const xpsImageCore& xpsImageJpeg() {
    static const Jpeg core;
    return core;
}
