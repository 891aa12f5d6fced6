// PNG through libpng. The header is read here: after the signature of 8 bytes come chunks, each its
// length (32 bits, big-endian), a type of four letters, the data and a CRC. Whatever describes the
// image stands before the first IDAT chunk, so that nothing is read behind it. Check sums are
// not looked at: an image whose rows are all there is a good one.
//
// An interlaced image holds its pixels in seven passes over all rows. It is decoded a slab of rows
// at a time, as many as fit into some memory; mostly that is the whole image, once.
#include <png.h>
#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "package/archive_parts.h"
#include "resource_parts/image_core.h"

namespace {

constexpr uint32_t largestSide = 1000000;  // libpng's own limit
// This bounds two things: the length of a chunk that readChunks keeps in memory, whatever its
// type, and the size to which a profile may inflate.
constexpr uint32_t largestProfile = 16 << 20;
constexpr uint64_t slabSize = uint64_t{128} << 20;

// PNG numbers are big-endian. Each byte but the last is widened before its shift, since a byte of
// 0x80 or more moved up by 24 as a plain int would reach the sign bit.
uint32_t wordAt(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}

// --- header ---

constexpr char queryLocation[] = "xpsImagePng::queryInfo";

// The chunks that matter, the first of each type.
struct Chunks {
    // An empty buffer means that the chunk was not met yet. One that has no data leaves it empty
    // too, and so counts as absent.
    xpsBytes header, palette, transparency, resolution, profile;

    // Returns the buffer that shall take the data of a chunk, or null for a type of no interest or
    // one whose buffer is filled. The first chunk of a type thus wins, and later ones are skipped
    // like unknown ones.
    xpsBytes* of(const uint8_t* type) {
        const struct {
            const char* type;
            xpsBytes* data;
        } known[] = {{"IHDR", &header},
                     {"PLTE", &palette},
                     {"tRNS", &transparency},
                     {"pHYs", &resolution},
                     {"iCCP", &profile}};
        for (const auto& chunk : known)
            if (!std::memcmp(type, chunk.type, 4))
                return chunk.data->empty() ? chunk.data : nullptr;
        return nullptr;
    }
};

// The data of one of the chunks is not all there.
[[noreturn]] void failChunk(xpsImage& image, const Chunks& chunks, const xpsBytes& chunk,
                            uint32_t error) {
    // The chunk is known by its address, not its contents, so the caller must pass a member of
    // chunks itself and not a copy.
    if (&chunk == &chunks.header)
        xpsImageFail(image, cmnNotTransferred, queryLocation,
                     "%ls: Failed to read pixel dims, type and depth from IHDR");
    if (&chunk == &chunks.profile)
        xpsImageFail(image, cmnFailed, queryLocation, "%ls: Failed to inflate profile for image");
    xpsImageFail(image, cmnNotTransferred, queryLocation,
                 &chunk == &chunks.resolution
                     ? "%ls: Failed to read pHYs chunk data; err: %d"
                     : "%ls: Failed to load PNG palette from stream; err: %d",
                 error);
}

// Walks from chunk to chunk and returns at the first IDAT or IEND, leaving the data of known
// chunks in their buffers. Whether a needed chunk was there at all is for queryInfo to check.
void readChunks(xpsImage& image, Chunks& chunks) {
    const cmnRef<cmnStream> stream =
        xpsImageStream(image, opcOpenRead | opcOpenForward, queryLocation);
    uint64_t size;
    // A stream of unknown size gets a limit of 2 GB, so that the comparisons with size below still
    // hold something.
    if (!image.querySize(size))
        size = INT32_MAX;
    // Offset just behind the current chunk, starting behind the signature. A header chunk of 13
    // bytes moves it from 8 to 8 + 12 + 13 = 33; the 12 are length, type and CRC.
    uint64_t at = 8;
    uint8_t head[8];
    if (!stream->readAll(head, 8) || png_sig_cmp(head, 0, 8))
        xpsImageFail(image, cmnInvalid, queryLocation, "%ls: Invalid PNG - missing signature");
    for (;;) {
        if (!stream->readAll(head, 8))
            xpsImageFail(image, cmnNotTransferred, queryLocation,
                         "%ls: PNG data ends before the image does");
        // In a run of zeros each 12 bytes would pass for an empty chunk, and the walk would go on
        // to the end of the data.
        if (!wordAt(head + 4))
            xpsImageFail(image, cmnInvalid, queryLocation,
                         "%ls: PNG data is damaged - chunk without a type");
        const uint32_t length = wordAt(head);
        at += 12 + uint64_t{length};
        // A known chunk of more than 16 MB gets no buffer and is skipped like an unknown one.
        xpsBytes* data = length <= largestProfile ? chunks.of(head + 4) : nullptr;
        // This test stands before those of the length, so image data that is cut short does not
        // fail here. Its rows may still be complete, which shows on decoding.
        if (!std::memcmp(head + 4, "IDAT", 4) || !std::memcmp(head + 4, "IEND", 4))
            return;
        // A known chunk fails with the message of its kind, hence before the general test. The
        // stream itself has not failed yet, so the error is 0.
        if (data && at > size)
            failChunk(image, chunks, *data, 0);
        if (length > INT32_MAX || at > size)
            xpsImageFail(image, cmnInvalid, queryLocation,
                         "%ls: PNG chunk of %u bytes passes the data's end", length);
        if (!data) {
            // The 4 are the CRC. The sum is 64 bits wide, as length may be as large as INT32_MAX.
            if (stream->seek(int64_t{length} + 4, cmnFromCurrent) < 0)
                xpsImageFail(image, cmnNotTransferred, queryLocation,
                             "%ls: PNG data ends before the image does");
            continue;
        }
        // The length was compared with the size above, so where the size is known a damaged length
        // cannot ask for more memory than the data has bytes.
        data->resize(length);
        // The CRC is read to get to the next chunk and compared with nothing.
        uint8_t sum[4];
        if (!stream->readAll(data->data(), length) || !stream->readAll(sum, 4))
            failChunk(image, chunks, *data, stream->error());
    }
}

// The profile chunk: a name, NUL, the method, and the profile deflated.
bool inflateProfile(const xpsBytes& chunk, xpsBytes& profile) {
    // Three bytes are the least: the NUL of an empty name, the method and one byte of data. The
    // search also needs two bytes to stop short of.
    if (chunk.size() < 3)
        return false;
    // Stopping two bytes before the end leaves the method and at least one byte of data behind any
    // NUL that is found. In a chunk of 4 bytes with the NUL at 1, the data is the one byte at 3.
    const auto name = std::find(chunk.begin(), chunk.end() - 2, 0);
    if (name == chunk.end() - 2)
        return false;
    z_stream codec{};
    // Skips the NUL and the method, whose value is not looked at. The cast is there because zlib
    // declares its input without const, though it does not write to it.
    codec.next_in = const_cast<uint8_t*>(&*name + 2);
    codec.avail_in = static_cast<uint32_t>(&*chunk.rbegin() + 1 - codec.next_in);
    if (inflateInit(&codec) != Z_OK)
        throw std::bad_alloc();
    int result = Z_OK;
    // Cut input ends the loop with Z_BUF_ERROR, as inflate can go no further. A stream that is
    // still going at 16 MB leaves with Z_OK. Neither is Z_STREAM_END, so both count as failures.
    while (result == Z_OK && profile.size() < largestProfile) {
        constexpr uint32_t step = 65536;
        profile.resize(profile.size() + step);
        // Growing may move the buffer, so the output pointer is set anew in each round. What
        // inflate left unused of the step is cut off again below.
        codec.next_out = profile.data() + profile.size() - step;
        codec.avail_out = step;
        result = inflate(&codec, Z_NO_FLUSH);
        profile.resize(profile.size() - codec.avail_out);
    }
    inflateEnd(&codec);
    // Lack of memory says nothing about the image, so it is thrown and not reported as a bad
    // profile. The codec has been released by then.
    if (result == Z_MEM_ERROR)
        throw std::bad_alloc();
    // zlib gives this result after the closing check sum has matched. On false, profile may hold
    // what was inflated so far, and the caller has to drop it.
    return result == Z_STREAM_END;
}

// Finds the format for the colour type and depth in the header, which must have its 13 bytes.
// Returns false, with format unchanged, for a pair that the table does not allow.
bool readFormat(const xpsBytes& header, xpsPixelFormat& format) {
    static constexpr struct {
        uint8_t type;
        uint8_t channels;
        uint32_t flags;
        // Bit n stands for a depth of n: 0x10116 has bits 1, 2, 4, 8 and 16 set, and 0x116 for
        // palettes lacks 16.
        uint32_t depths;  // one bit for each that is allowed
    } types[] = {
        {PNG_COLOR_TYPE_GRAY, 1, xpsPixelGray, 0x10116},
        {PNG_COLOR_TYPE_RGB, 3, xpsPixelRgb, 0x10100},
        {PNG_COLOR_TYPE_PALETTE, 1, xpsPixelRgb | xpsPixelIndexed, 0x116},
        {PNG_COLOR_TYPE_GRAY_ALPHA, 2, xpsPixelGray | xpsPixelAlpha, 0x10100},
        {PNG_COLOR_TYPE_RGB_ALPHA, 4, xpsPixelRgb | xpsPixelAlpha, 0x10100},
    };
    const uint32_t depth = header[8];
    for (const auto& type : types) {
        // The depth is a byte from the file and may be up to 255. It is compared with 16 before
        // the shift, as shifting by 32 or more is undefined.
        if (type.type != header[9] || depth > 16 || !(type.depths >> depth & 1))
            continue;
        format.flags = type.flags;
        if (depth == 1 && type.flags == xpsPixelGray)
            format.flags = xpsPixelBilevel;
        // Byte 12 is the interlace method, and anything but 0 counts as interlaced. File compares
        // only sizes with libpng, not this flag.
        if (header[12])
            format.flags |= xpsPixelInterlaced;
        format.channels = type.channels;
        format.bitsPerChannel = depth;
        format.bitsPerPixel = depth * type.channels;
        return true;
    }
    return false;
}

void readPalette(const xpsBytes& chunk, xpsImageInfo& info) {
    // Bytes that make no whole entry are dropped, and so are entries past 256: 770 bytes give 256
    // entries. An empty chunk gives none, which queryInfo treats as an error.
    const size_t entries = std::min<size_t>(chunk.size() / 3, 256);
    info.format.paletteEntries = static_cast<uint32_t>(entries);
    info.palette.resize(entries);
    for (size_t i = 0; i < entries; ++i) {
        pntColor_t& color = info.palette[i];
        color.channels = 3;
        color.flags = pntColor8Bit | pntColorReversed;
        // The file has red, green, blue. They are stored the other way round, as pntColorReversed
        // states.
        std::reverse_copy(&chunk[3 * i], &chunk[3 * i] + 3, color.samples);
    }
}

// The chunk holds the alpha of palette entries, or one transparent colour in samples of 16 bits,
// big-endian.
void readTransparency(const xpsBytes& chunk, xpsImageInfo& info) {
    xpsPixelFormat& format = info.format;
    // Pixels that bring their own alpha need no other, so the chunk is ignored for them.
    if (format.has(xpsPixelAlpha) || chunk.empty())
        return;
    if (format.has(xpsPixelIndexed)) {
        info.transparency = chunk;
        // Alpha of just 0 and 255 fits into a mask of one bit: 0, 255, 255 gives depth 1, while 0,
        // 128 gives depth 8.
        const bool twoLevel = std::all_of(chunk.begin(), chunk.end(),
                                          [](uint8_t alpha) { return alpha == 0 || alpha == 255; });
        info.transparencyDepth = twoLevel ? 1 : 8;
        if (twoLevel)
            format.flags |= xpsPixelAlphaMask;
    } else {
        // Each channel takes two bytes here, whatever its depth. A colour that is not complete is
        // ignored.
        if (chunk.size() < 2 * format.channels)
            return;
        // For a depth of 4 this is 15, so a sample of 16 could match no pixel.
        const uint32_t highest = (1u << format.bitsPerChannel) - 1;
        for (uint32_t i = 0; i < format.channels; ++i) {
            const uint32_t sample = chunk[2 * i] << 8 | chunk[2 * i + 1];
            if (sample > highest)
                return;  // no pixel has this colour
            // The low byte goes first, the order that File gives to samples of 16 bits by
            // png_set_swap: 0x1234 becomes 0x34, 0x12. Smaller depths take one byte.
            info.transparency.push_back(static_cast<uint8_t>(sample));
            if (format.bitsPerChannel == 16)
                info.transparency.push_back(static_cast<uint8_t>(sample >> 8));
        }
        format.flags |= xpsPixelAlphaMask;
    }
    // Reached for both kinds of chunk: the alpha is not among the samples of a pixel, but in a
    // plane of its own.
    format.flags |= xpsPixelAlpha | xpsPixelAlphaPlane;
}

// --- rows ---

// Notes where there was none. libpng tells of that as of any damage.
png_voidp allocate(png_structp png, png_alloc_size_t size) {
    void* const block = ImxMemAlloc(size);
    if (!block)
        *static_cast<bool*>(png_get_mem_ptr(png)) = true;
    return block;
}
void release(png_structp, png_voidp block) {
    ImxMemFree(block);
}

// libpng over a stream. Its failures leave by the jump.
class Codec {
  public:
    Codec(xpsImage& image, const char* location, cmnRef<cmnStream> stream, bool writes)
        : image_(image), location_(location), stream_(std::move(stream)), writes_(writes) {
        // Both functions have the same signature, so one pointer serves for reading and writing.
        // They get the addresses of jump_ and lackedMemory_, which is why a Codec must not be
        // copied or moved.
        const auto create = writes ? png_create_write_struct_2 : png_create_read_struct_2;
        // Creating fails without a jump: the library catches its own errors there.
        png = create(
            PNG_LIBPNG_VER_STRING, &jump_, pnglibErr, [](png_structp, png_const_charp) {},
            &lackedMemory_, allocate, release);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info) {
            // The destructor does not run for an object whose constructor throws, so what was
            // created is released by hand. libpng takes a null pointer here.
            destroy();
            throw std::bad_alloc();
        }
        if (writes)
            png_set_write_fn(png, &stream_, write, [](png_structp) {});
        else
            png_set_read_fn(png, &stream_, read);
    }
    ~Codec() { destroy(); }
    Codec(const Codec&) = delete;
    Codec& operator=(const Codec&) = delete;

    // Calls that can fail in libpng belong into work, as png_error leaves through jump_. A jump
    // runs no destructors, so work should hold no objects that need one; buffers are made outside
    // it.
    template <class Work>
    void run(const Work& work) {
        if (jump_.run(work) || isComplete)
            return;
        // To libpng a failed stream and lack of memory are errors like any other. They are asked
        // about first, so that the message of the library is left for trouble with the data
        // itself.
        stream_.passOn();
        if (lackedMemory_)
            throw std::bad_alloc();
        xpsImageFail(image_, cmnFailed, location_, "%ls: PngLibErr: %s", jump_.message);
    }

    png_structp png;
    png_infop info;
    bool isComplete = false;  // all rows are there: nothing that follows them is a failure

  private:
    void destroy() {
        if (writes_)
            png_destroy_write_struct(&png, &info);
        else
            png_destroy_read_struct(&png, &info, nullptr);
    }
    // libpng requires that its error handler does not return, hence the jump.
    static void pnglibErr(png_structp png, png_const_charp text) {
        static_cast<xpsCodecJump*>(png_get_error_ptr(png))->leave(text);
    }
    // The callback has no result, so a read that brings fewer bytes than wanted has to be made an
    // error here.
    static void read(png_structp png, png_bytep to, size_t n) {
        auto* stream = static_cast<xpsCodecStream*>(png_get_io_ptr(png));
        if (stream->read(to, n) != static_cast<int64_t>(n))
            png_error(png, "Data ends before the image does");
    }
    static void write(png_structp png, png_bytep from, size_t n) {
        auto* stream = static_cast<xpsCodecStream*>(png_get_io_ptr(png));
        if (!stream->write(from, n))
            png_error(png, "Stream does not take the data");
    }

    xpsImage& image_;
    const char* location_;
    // libpng keeps a pointer to this. The destructor's body destroys the png structures before the
    // members go.
    xpsCodecStream stream_;
    xpsCodecJump jump_;
    bool writes_;
    bool lackedMemory_ = false;
};

// A file that is open at its first row.
class File : public Codec {
  public:
    File(xpsImage& image, const xpsImageInfo& info)
        : Codec(image, location, xpsImageStream(image, opcOpenRead | opcOpenForward, location),
                false),
          rowsLeft_(storedRows(info)) {
        run([&] {
            // Chunks that change no pixel here. Their damage does not matter either.
            static const uint8_t passed[] =
                "bKGD\0cHRM\0eXIf\0gAMA\0hIST\0iCCP\0iTXt\0oFFs\0pCAL\0pHYs\0"
                "sBIT\0sCAL\0sPLT\0sRGB\0tEXt\0tIME\0tRNS\0zTXt";
            // Names stand 5 bytes apart, each with its NUL, the last with that of the literal: 90
            // bytes make 18 names. tRNS and iCCP can be among them because queryInfo has read
            // these itself.
            png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, passed, sizeof passed / 5);
            // The two values are for critical and for other chunks: a wrong CRC is passed over in
            // silence in both. The next line does the same for the sum of the deflated data.
            png_set_crc_action(png, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);
            png_set_option(png, PNG_IGNORE_ADLER32, PNG_OPTION_ON);
            png_read_info(png, this->info);
            // The stream is opened a second time here, and may differ from what queryInfo saw.
            // Buffers are sized by info, so libpng must agree on the size of a row before it
            // writes one.
            if (png_get_image_width(png, this->info) != info.width ||
                png_get_image_height(png, this->info) != info.height ||
                png_get_rowbytes(png, this->info) != info.format.rowBytes(info.width))
                png_error(png, "Image has changed");
            if (info.format.bitsPerChannel == 16)
                png_set_swap(png);
            // Makes libpng spread the pixels of a pass over whole rows. The caller then reads
            // every row of the image once for each pass.
            png_set_interlace_handling(png);
            // The zeros leave depth and channels as they are. The transform serves just to have
            // countRow called for each row that is really stored.
            png_set_user_transform_info(png, this, 0, 0);
            png_set_read_user_transform_fn(png, countRow);
            png_read_update_info(png, this->info);
        });
    }

    static constexpr char location[] = "xpsImagePng::decode";

  private:
    // Counts the rows that the file holds over all passes, leaving out passes without columns. An
    // image of 8 x 8 has 1 + 1 + 1 + 2 + 2 + 4 + 4 = 15, one of 1 x 8 has 8.
    static uint32_t storedRows(const xpsImageInfo& info) {
        if (!info.format.has(xpsPixelInterlaced))
            return info.height;
        uint32_t rows = 0;
        for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; ++pass)
            rows += PNG_PASS_COLS(info.width, pass) ? PNG_PASS_ROWS(info.height, pass) : 0;
        return rows;
    }
    // libpng hands out the last row and reads what follows it in one call.
    static void countRow(png_structp png, png_row_infop, png_bytep) {
        File& file = *static_cast<File*>(png_get_user_transform_ptr(png));
        // Set before libpng reads on behind the last row, so that run ignores an error there. A
        // count too high would make damage at the end fatal, one too low would hide missing rows.
        file.isComplete = --file.rowsLeft_ == 0;
    }

    uint32_t rowsLeft_;
};

class Reader : public xpsImageReader {
  public:
    Reader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info, cmnCost::pngByte), file_(image, info) {}
    uint64_t memory() const override { return 100000; }

  protected:
    // Goes on where the last call ended, as file_ stays open between calls and libpng reads
    // forward only.
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        file_.run([&] {
            for (uint32_t i = 0; i < count; ++i)
                png_read_row(file_.png, rows + i * stride, nullptr);
        });
    }

  private:
    File file_;
};

// Keeps the rows from slabBegin_ up to slabEnd_, without the latter. Each row outside them costs a
// decoding of the file from its start, as every pass runs over the whole height.
class InterlacedReader : public xpsImageReader {
  public:
    InterlacedReader(xpsImage& image, const xpsImageInfo& info)
        : xpsImageReader(info, {}), image_(image), info_(info) {}
    uint64_t memory() const override { return (slabEnd_ - slabBegin_) * rowBytes(); }

  protected:
    void readRows(uint8_t* rows, uint64_t stride, uint32_t count) override {
        // The whole image goes straight to the caller, without a slab. Passes come back to rows
        // written before, so these must not overlap, hence the test of stride.
        if (count == height && stride >= rowBytes()) {
            decode(0, height, rows, stride);
            return;
        }
        for (uint32_t y = next(); count; ++y, --count, rows += stride) {
            if (y < slabBegin_ || y >= slabEnd_) {
                slabBegin_ = y;
                // With rows of 30000 bytes a slab has 4473 of them. A row larger than the slab
                // size still gets a slab of its own.
                slabEnd_ = static_cast<uint32_t>(
                    std::min<uint64_t>(height, y + std::max<uint64_t>(1, slabSize / rowBytes())));
                // The old slab is freed first, so that two are not held at once.
                slab_.reset();
                slab_ = xpsLargeBlock((slabEnd_ - slabBegin_) * rowBytes());
                decode(slabBegin_, slabEnd_, slab_.get(), rowBytes());
            }
            std::memcpy(rows, slab_.get() + (y - slabBegin_) * rowBytes(), rowBytes());
        }
    }
    uint32_t passRows(uint32_t row) override { return row; }
    // Whoever takes this many rows at once gets the path without a slab in readRows.
    uint32_t rowsAtOnce() const override { return height; }

  private:
    void decode(uint32_t begin, uint32_t end, uint8_t* rows, uint64_t stride) {
        File file(image_, info_);
        // Each pass brings a part of the rows, and spreads it over others pixel by pixel. The
        // shortest row takes as long as 8 bytes.
        const uint64_t bytes = 8 + std::max<uint64_t>(rowBytes(), info_.width) / 4;
        file.run([&] {
            for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; ++pass)
                for (uint32_t y = 0; y < height; ++y) {
                    // Rows outside the slab are charged too, as libpng decodes them all the same.
                    // 400 pixels of one bit cost 8 + 400 / 4 = 108 bytes in each pass, just as 400
                    // of 8 bits do.
                    cmnMeter::charge(cmnCost::pngByte, bytes);
                    // A null row is decoded and dropped. The others get the same address in each
                    // pass, as a pass adds its pixels to those already there.
                    png_read_row(file.png,
                                 y >= begin && y < end ? rows + (y - begin) * stride : nullptr,
                                 nullptr);
                }
        });
    }

    xpsImage& image_;
    // A reference, so the info must outlive the reader: each decoding compares the file with it
    // again.
    const xpsImageInfo& info_;
    cmnBlock<uint8_t[]> slab_;
    // Both bounds start at 0, an empty range, so the first row asked for leads to a decoding.
    uint32_t slabBegin_ = 0;
    uint32_t slabEnd_ = 0;
};

class Png : public xpsImageCore {
  public:
    void queryInfo(xpsImage& image, xpsImageInfo& info) const override;
    std::unique_ptr<xpsImageReader> open(xpsImage& image, const xpsImageInfo& info) const override {
        if (info.format.has(xpsPixelInterlaced))
            return std::make_unique<InterlacedReader>(image, info);
        return std::make_unique<Reader>(image, info);
    }
    void encode(xpsImage& image, cmnStream& stream, const xpsImageInfo& info,
                const xpsImageRows& pixels, const xpsImageRows& alpha) const override;
};

// The order matters: the palette and the transparency depend on the flags, depth and channels that
// readFormat sets.
void Png::queryInfo(xpsImage& image, xpsImageInfo& info) const {
    Chunks chunks;
    readChunks(image, chunks);
    if (chunks.header.size() != 13)
        xpsImageFail(image, cmnInvalid, queryLocation, "%ls: Invalid PNG - missing IHDR chunk");
    info.width = wordAt(chunks.header.data());
    info.height = wordAt(chunks.header.data() + 4);
    if (info.width > largestSide || info.height > largestSide)
        xpsImageFail(image, cmnInvalid, queryLocation, "%ls: Invalid image size: [%u x %u]",
                     info.width, info.height);
    if (!readFormat(chunks.header, info.format))
        xpsImageFail(image, cmnInvalid, queryLocation, "%ls: Unknown PNG color type: %i, depth: %i",
                     chunks.header[9], chunks.header[8]);
    // A palette in an image that is not indexed is a mere suggestion and is not used.
    if (info.format.has(xpsPixelIndexed)) {
        readPalette(chunks.palette, info);
        if (info.palette.empty())
            xpsImageFail(image, cmnInvalid, queryLocation,
                         "%ls: Invalid PNG: Paletted with no PLTE chunk");
    }
    readTransparency(chunks.transparency, info);
    // Unit 1 is the metre; otherwise the chunk gives just a ratio. 3780 dots per metre times
    // 0.0254 are about 96 per inch.
    if (chunks.resolution.size() == 9 && chunks.resolution[8] == 1) {
        info.xRes = xpsImageResolution(wordAt(chunks.resolution.data()) * 0.0254f);
        info.yRes = xpsImageResolution(wordAt(chunks.resolution.data() + 4) * 0.0254f);
    }
    // The image is good without its profile, so this is logged and does not fail. What was
    // inflated before the damage is dropped.
    if (!chunks.profile.empty() && !inflateProfile(chunks.profile, info.profile)) {
        info.profile.clear();
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecord, queryLocation,
                         "%ls: Failed to inflate profile for image", image.name());
    }
}

void Png::encode(xpsImage& image, cmnStream& stream, const xpsImageInfo& info,
                 const xpsImageRows& pixels, const xpsImageRows& alpha) const {
    static constexpr char location[] = "xpsImagePng::encode";
    const xpsPixelFormat& format = info.format;
    const bool color = format.has(xpsPixelRgb | xpsPixelBgr);
    // A one-bit image with alpha, but no alpha of its own: black is transparent.
    const bool blackKey = format.bitsPerPixel == 1 && format.has(xpsPixelAlpha) && !alpha.data;
    const bool hasAlpha = !blackKey && format.has(xpsPixelAlpha | xpsPixelAlphaPlane);
    const uint32_t samples = (color ? 3 : 1) + (hasAlpha ? 1 : 0);
    const uint32_t depth = format.bitsPerChannel;
    // Refuses what libpng could not take as it stands: padded pixels, such as 3 channels of 8 bits
    // in 32, and alpha that is announced but not there. BGR with an alpha plane passes, as 3 + 1 =
    // 4 samples.
    if (format.has(xpsPixelIndexed) || (!color && !blackKey && !format.has(xpsPixelGray)) ||
        format.channels + (alpha.data ? 1 : 0) != samples ||
        format.bitsPerPixel != format.channels * depth || (alpha.data && depth != 8))
        xpsImageFail(image, cmnNotSupported, location,
                     "%ls: Unsupported encoding format. Flags: %i", format.flags);

    Codec codec(image, location, cmnRef<cmnStream>::share(&stream), true);
    const png_structp png = codec.png;
    // Takes one row with alpha merged in and stays empty without a plane. It is made outside run,
    // since a jump would skip its destructor.
    xpsBytes row(alpha.data ? uint64_t{info.width} * samples : 0);
    codec.run([&] {
        png_set_IHDR(png, codec.info, info.width, info.height, static_cast<int>(depth),
                     (color ? PNG_COLOR_MASK_COLOR : 0) | (hasAlpha ? PNG_COLOR_MASK_ALPHA : 0),
                     PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        // Colour images state the next whole number, others drop the fraction.
        const double x = info.xRes * 39.3700787, y = info.yRes * 39.3700787;
        // 96 dots per inch are 3779.53 per metre, written as 3780 for colour and 3779 otherwise.
        png_set_pHYs(png, codec.info, static_cast<uint32_t>(color ? std::ceil(x) : x),
                     static_cast<uint32_t>(color ? std::ceil(y) : y), PNG_RESOLUTION_METER);
        // Gray level 0 becomes the transparent colour. This has to precede png_write_info, which
        // writes the chunk.
        if (blackKey) {
            png_color_16 black{};
            png_set_tRNS(png, codec.info, nullptr, 0, &black);
        }
        png_write_info(png, codec.info);
        if (format.has(xpsPixelBgr))
            png_set_bgr(png);
        // Samples of 16 bits lie in memory with the low byte first, and PNG wants the high one
        // first.
        if (depth == 16)
            png_set_swap(png);
        for (uint32_t y = 0; y < info.height; ++y) {
            const uint8_t* from = pixels.data + y * pixels.stride;
            if (alpha.data) {
                xpsMergeAlpha(info, from, alpha.data + y * alpha.stride, row.data());
                from = row.data();
            }
            png_write_row(png, from);
        }
        // isComplete stays false when writing, so a failure in these last chunks still counts.
        png_write_end(png, codec.info);
    });
}

}  // namespace

// The object has no data and its methods are const, so one serves all callers. It is made on the
// first call.
const xpsImageCore& xpsImagePng() {
    static const Png core;
    return core;
}
