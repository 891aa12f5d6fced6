/*
 * Saves planes as uncompressed BMP files. pntBitmap::write picks the planes and their file names,
 * pntPlane_t::write turns away what has no form in a file, and writeFile puts out headers, palette
 * and rows in the order that the offsets in the headers promise. Each row passes through
 * convertRow into one reused buffer. A uniform plane is written from a single row made by rowOf,
 * so it needs no pixel memory. Failed file operations and exceptions become an event in the error
 * log and a false result.
 */
#include "bitmap/bmp_file.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "foundation/failure.h"
#include "foundation/file_streams.h"

// Planes as Windows bitmap files, for inspection: a file header of 14 bytes, an info header of 40,
// a palette of blue, green, red and 0, and the rows from top to bottom (which a negative height
// tells), filled up to 32 bits. All numbers are little-endian.
//
// The format knows pixels of 1, 4, 8, 24 and 32 bits. Others are converted row by row: 3 bits to 4,
// 16 bits to 8, 48 bits to 24.

uint64_t pntBmpHeaders::fileSize() const {
    // A mask of 33 by 2 pixels at 1 bit has two palette entries and rows of (33 + 31) / 32 * 4 = 8
    // bytes, so its file takes 54 + 8 + 16 = 78.
    return kSize + 4 * paletteEntries + rowBytes() * static_cast<uint64_t>(height);
}

std::array<uint8_t, pntBmpHeaders::kSize> pntBmpHeaders::bytes() const {
    std::array<uint8_t, kSize> headers{'B', 'M'};
    size_t at = 2;
    // Appends the low bytes of a value, lowest first. There are no named offsets: the order and
    // sizes of the calls are the layout, 14 bytes with the two letters and then 40, so a call
    // added, dropped or moved shifts what follows it.
    const auto put = [&](uint64_t value, uint32_t size = 4) {
        for (uint32_t i = 0; i < size; ++i)
            headers[at++] = static_cast<uint8_t>(value >> 8 * i);
    };
    // 72 dots per inch become 72 / 0.0254 + 0.5, cut to 2835 per metre.
    const auto perMetre = [](uint32_t dots) { return static_cast<uint64_t>(dots / 0.0254 + 0.5); };
    const uint32_t pixelsAt = kSize + 4 * paletteEntries;
    put(fileSize());
    put(0);  // reserved
    put(pixelsAt);

    put(kSize - kFileHeaderSize);
    put(static_cast<uint32_t>(width));
    put(static_cast<uint32_t>(-height));
    put(1, 2);  // planes
    put(bitsPerPixel, 2);
    put(0);  // no compression
    put(fileSize() - pixelsAt);
    put(perMetre(xRes));
    put(perMetre(yRes));
    put(paletteEntries);  // used
    put(paletteEntries);  // important
    return headers;
}

uint8_t pntScRgb16To8(uint16_t value) {
    if (value <= 4096)
        return 0;
    if (value > 12288)
        return 255;
    // Maps 4096 to 0 and 12288 to 1. The last sample below the curve's threshold of 0.018 is 4243
    // (147 / 8192 = 0.0179), up to which the curve is a straight line. For 4200, x is 0.0127;
    // times 4.5 and 255 that is 14.6, rounded to 15.
    const double x = value / 8192.0 - 0.5;
    const double curve =
        value <= 4243 ? x * 4.5 : std::pow(static_cast<float>(x), 0.45f) * 1.099 - 0.099;
    return static_cast<uint8_t>(curve * 255 + 0.5);
}

namespace {

constexpr const char* kLocation = "pntBitmap::Plane_t::write";

// The bits per pixel that a plane's depth becomes in the file; 0 when there is no form for it.
uint32_t writtenBits(uint32_t bits) {
    switch (bits) {
        case 1:
        case 2:
        case 4:
        case 8:
        case 24:
        case 32:
            return bits;
        case 3:
            return 4;
        case 16:
            return 8;
        case 48:
            return 24;
        default:
            return 0;
    }
}

std::vector<uint8_t> paletteFor(uint32_t bits) {
    std::vector<uint8_t> palette;
    const uint32_t written = writtenBits(bits);
    // Needs a depth that writtenBits accepts: a written depth of 0 would give one grey and a
    // division by 0 below. Samples of 16 bits are written as 8 and get 256 greys; 24 bits and more
    // get no palette. Index 0 is black and the last grey white, in steps of 17 at 4 bits.
    const uint32_t grays = bits == 3 ? 8 : written <= 8 ? 1u << written : 0;
    for (uint32_t i = 0; i < grays; ++i) {
        const auto gray = static_cast<uint8_t>(i * 255 / (grays - 1));
        palette.insert(palette.end(), {gray, gray, gray, 0});
    }
    // Fills the palette up to the 16 entries that a 4-bit pixel can name. Entries 8 to 15 are red,
    // and no converted pixel points at them, as its value is at most 7.
    for (uint32_t i = 0; bits == 3 && i < 8; ++i)
        palette.insert(palette.end(), {0, 0, 255, 0});
    return palette;
}

// Writes the file's form of a row of `width` pixels.
void convertRow(const pntPlaneFormat_t& format, const uint8_t* from, uint8_t* to, int64_t width) {
    const uint32_t bits = format.storedBits();
    // The file wants blue first, so the samples are turned round unless the plane has them
    // reversed already.
    const bool swaps = !(format.flags & pntPlaneReversed);
    const bool biased = pntIsBiased(format);
    // Biased samples go through the transfer curve. Others keep their high byte, so 0x12FF becomes
    // 0x12, without rounding.
    const auto narrow = [biased](const uint8_t* sample) {
        return biased ? pntScRgb16To8(static_cast<uint16_t>(sample[0] | sample[1] << 8))
                      : sample[1];
    };
    switch (bits) {
        case 3:
            for (int64_t x = 0; x < width; ++x) {
                // Bits come highest first, and a pixel may lie across two bytes: 10101100 1...
                // gives 5, 3 and 1, which are packed as 0x53 0x10.
                int pixel = 0;
                for (int64_t bit = 3 * x; bit < 3 * x + 3; ++bit)
                    pixel = pixel << 1 | (from[bit >> 3] >> (7 - (bit & 7)) & 1);
                // The even pixel sets the whole byte, which also removes what the previous row
                // left in the buffer; the odd one is then added in the low half.
                if (x % 2 == 0)
                    to[x / 2] = static_cast<uint8_t>(pixel << 4);
                else
                    to[x / 2] = static_cast<uint8_t>(to[x / 2] | pixel);
            }
            return;
        case 16:
            for (int64_t x = 0; x < width; ++x)
                to[x] = narrow(from + 2 * x);
            return;
        case 24:
        case 48:
            for (int64_t x = 0; x < 3 * width; x += 3) {
                for (int64_t c = 0; c < 3; ++c) {
                    const int64_t at = x + (swaps ? 2 - c : c);
                    to[x + c] = bits == 24 ? from[at] : narrow(from + 2 * at);
                }
            }
            return;
        case 32:
            if (format.flags & pntPlaneBlackOnes) {  // cyan, magenta, yellow, black
                // Each colour is 255 less its ink and less black, held at 0: cyan 100 with black
                // 50 gives red 105. The index x + 2 - c takes yellow for blue, magenta for green
                // and cyan for red.
                for (int64_t x = 0; x < 4 * width; x += 4) {
                    for (int64_t c = 0; c < 3; ++c)
                        to[x + c] =
                            static_cast<uint8_t>(std::max(0, 255 - from[x + 2 - c] - from[x + 3]));
                    to[x + 3] = 0;
                }
                return;
            }
            [[fallthrough]];
        default:
            // Copies whole bytes, 5 for 33 pixels of 1 bit, and leaves the fill bytes behind them
            // alone.
            std::memcpy(to, from, static_cast<size_t>((width * bits + 7) / 8));
    }
}

// Returns false so that a caller can log and leave in one statement. The message has to hold one
// %d, for the stream's error.
bool fail(const char* message, cmnEventCode code, const cmnStream& stream) {
    cmnErrorLog::Add(cmnAboutStreams, code, cmnRecord, kLocation, message, stream.error());
    return false;
}

// One row of a plane of one colour.
std::vector<uint8_t> rowOf(const pntPlane_t& plane, const pntPlaneFormat_t& format, int64_t width) {
    std::vector<uint8_t> row(static_cast<size_t>(format.strideOf(static_cast<uint64_t>(width))));
    pntPlane_t filled;
    // The plane only points into the vector, which owns the pixels and is what the caller gets.
    filled.data = row.data();
    filled.stride = row.size();
    filled.width = static_cast<int32_t>(width);
    filled.height = 1;
    filled.writes = 1;
    filled.fillSolid(format, plane, pntBitmap::planeRect(filled), {});
    return row;
}

bool writeFile(const pntPlane_t& plane, const pntPlaneFormat_t& format, std::u16string_view name,
               int32_t width, int32_t height) {
    const std::vector<uint8_t> palette = paletteFor(format.storedBits());
    const pntBmpHeaders headers{width, height, writtenBits(format.storedBits()),
                                static_cast<uint32_t>(palette.size() / 4)};
    const auto bytes = headers.bytes();
    constexpr uint32_t split = pntBmpHeaders::kFileHeaderSize;

    cmnFileStream file;
    if (!file.open(name, cmnWrite, cmnCreateAlways, 0, nullptr))
        return fail("Could not open file; err: %d", cmnNotOpened, file);
    if (!file.writeAll(bytes.data(), split))
        return fail("Could not write fhdr; err: %d", cmnNotTransferred, file);
    if (!file.writeAll(bytes.data() + split, bytes.size() - split))
        return fail("Could not write bhdr; err: %d", cmnNotTransferred, file);
    if (!palette.empty() && !file.writeAll(palette.data(), palette.size()))
        return fail("Could not write palette; err: %d", cmnNotTransferred, file);

    const bool uniform = plane.isUniform();
    const std::vector<uint8_t> same =
        uniform ? rowOf(plane, format, width) : std::vector<uint8_t>();
    // Starts as zeros, and convertRow writes nothing behind the pixels, so the fill bytes are 0 in
    // each row.
    std::vector<uint8_t> row(headers.rowBytes());
    for (int32_t y = 0; y < height; ++y) {
        convertRow(format, uniform ? same.data() : plane.data + y * plane.stride, row.data(),
                   width);
        if (!file.writeAll(row.data(), row.size()))
            return fail("Could not write raster; err: %d", cmnNotTransferred, file);
    }
    return file.close() || fail("Could not write raster; err: %d", cmnNotTransferred, file);
}

}  // namespace

bool pntPlane_t::write(const pntPlaneFormat_t& format, std::u16string_view name,
                       uint32_t bitmapWidth, uint32_t bitmapHeight) const {
    // An absent plane counts as written though no file appears. Below, a plane that is empty, made
    // of runs or of an unknown depth fails without an event.
    if (flags & pntPlaneAbsent)
        return true;
    if (writtenBits(format.storedBits()) == 0 || flags & pntPlaneRuns || isEmpty())
        return false;
    const bool uniform = isUniform();
    // A uniform plane is drawn out to the bitmap's size; one with pixels must keep its own, in
    // which its rows are stored.
    const auto columns = uniform ? static_cast<int32_t>(bitmapWidth) : width;
    const auto rows = uniform ? static_cast<int32_t>(bitmapHeight) : height;
    // Allocating the palette or the row buffers may throw; that ends here as an event.
    try {
        return writeFile(*this, format, name, columns, rows);
    } catch (const std::exception& exception) {
        cmnErrorLog::Add(cmnAboutStreams, cmnNotTransferred, cmnRecord, kLocation, "Exception - %s",
                         exception.what());
        return false;
    }
}

bool pntBitmap::write(std::u16string_view name) const {
    const auto writePlane = [this](uint32_t i, std::u16string_view file) {
        return planes[i].write(format->planes[i], file, width, height);
    };
    const std::u16string base(name);
    if (format->planeCount == 1)
        return writePlane(0, name);
    // A plane of object classes behind colour and alpha stays out.
    const bool tagged = format->planeCount == 3 && format->planes[2].flags & pntPlaneTag;
    // Alpha goes to a second file: "a.bmp" is joined by "a.bmp.alpha.bmp". Colour is written even
    // when alpha failed, but the result is true only if both succeeded.
    if ((format->planeCount == 2 || tagged) && format->planes[1].flags & pntPlaneAlpha) {
        const bool alpha = writePlane(1, base + u".alpha.bmp");
        return writePlane(0, name) && alpha;
    }
    // Other formats get a number for each plane, from "a.bmp.0.bmp" on. Empty planes are passed
    // over here, since pntPlane_t::write would report them as failures, and the first real failure
    // ends the loop.
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        char16_t number[16];
        cmnFormat(number, 16, ".%d.bmp", i);
        if (!planes[i].isEmpty() && !writePlane(i, base + number))
            return false;
    }
    return true;
}
