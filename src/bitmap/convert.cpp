#include <algorithm>
#include <cstring>
#include <type_traits>
#include <vector>

#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "bitmap/fill.h"
#include "bitmap/kernels/palette.h"
#include "bitmap/kernels/samples.h"
#include "bitmap/palette.h"
#include "device/imo.h"
#include "foundation/failure.h"

// Conversion between pixel formats, colours unchanged: which kernel runs for a pair of planes.
// Encodings without a kernel of their own go sample by sample through the readers and writers
// below.

namespace {

// ------------------------------------------------------------------------------ integer samples

// Readers give a sample in the three depths that are written. Repeating the bits makes the highest
// value the highest one of the wider depth.
struct PackedReader {
    uint32_t bits;
    uint32_t raw(const uint8_t* row, int64_t x, uint32_t) const {
        const int64_t bit = x * bits;
        uint32_t value = 0;
        for (int64_t i = bit; i < bit + bits; ++i)
            value = value << 1 | (row[i >> 3] >> (7 - (i & 7)) & 1);
        return value;
    }
    uint32_t to8(uint32_t v) const { return v * 255 / ((1u << bits) - 1); }
    uint32_t to16(uint32_t v) const { return to8(v) * 257; }
    float toFloat(uint32_t v) const {
        return static_cast<float>(v) / static_cast<float>((1u << bits) - 1);
    }
};

// The six bits of a middle channel keep a mark, since they widen differently.
struct FiveReader {
    bool sixInMiddle;
    uint32_t raw(const uint8_t* row, int64_t x, uint32_t channel) const {
        const uint32_t pixel = row[2 * x] | row[2 * x + 1] << 8;
        if (!sixInMiddle)
            return pixel >> 5 * channel & 31;
        return channel == 1 ? (pixel >> 5 & 63) | 64 : pixel >> (channel ? 11 : 0) & 31;
    }
    uint32_t to8(uint32_t v) const {
        return v & 64 ? (v & 63) << 2 | (v & 63) >> 4 : v << 3 | v >> 2;
    }
    uint32_t to16(uint32_t v) const { return to8(v) * 257; }
    float toFloat(uint32_t v) const {
        return v & 64 ? static_cast<float>(v & 63) / 64 : static_cast<float>(v) / 32;
    }
};

struct TenReader {
    uint32_t raw(const uint8_t* row, int64_t x, uint32_t channel) const {
        uint32_t pixel;
        std::memcpy(&pixel, row + 4 * x, 4);
        return pixel >> (20 - 10 * channel) & 1023;
    }
    uint32_t to8(uint32_t v) const { return v >> 2; }
    uint32_t to16(uint32_t v) const { return v << 6 | v >> 4; }
    float toFloat(uint32_t v) const { return static_cast<float>(v) / 1024; }
};

template <class Sample>
struct ByteReader {
    uint32_t pixelBytes;
    uint32_t raw(const uint8_t* row, int64_t x, uint32_t channel) const {
        Sample value;
        std::memcpy(&value, row + x * pixelBytes + channel * sizeof value, sizeof value);
        return value;
    }
    uint32_t to8(uint32_t v) const { return v >> (8 * sizeof(Sample) - 8); }
    uint32_t to16(uint32_t v) const {
        return sizeof(Sample) == 1 ? v * 257 : v >> (8 * sizeof(Sample) - 16);
    }
    float toFloat(uint32_t v) const {
        return static_cast<float>(v / static_cast<double>(static_cast<Sample>(~Sample(0))));
    }
};

struct Writer8 {
    template <class Reader>
    static void put(uint8_t* pixel, uint32_t channel, const Reader& reader, uint32_t value) {
        pixel[channel] = static_cast<uint8_t>(reader.to8(value));
    }
};
struct Writer16 {
    template <class Reader>
    static void put(uint8_t* pixel, uint32_t channel, const Reader& reader, uint32_t value) {
        const auto sample = static_cast<uint16_t>(reader.to16(value));
        std::memcpy(pixel + 2 * channel, &sample, 2);
    }
};
struct WriterFloat {
    template <class Reader>
    static void put(uint8_t* pixel, uint32_t channel, const Reader& reader, uint32_t value) {
        const float sample = reader.toFloat(value);
        std::memcpy(pixel + 4 * channel, &sample, 4);
    }
};

uint32_t colourChannels(const pntPlaneFormat_t& format) {
    const uint32_t channels = std::max<uint32_t>(format.channels, 1);
    return format.flags & pntPlaneAlpha && channels > 1 ? channels - 1 : channels;
}

// The stored place of each channel; alpha stays last.
struct ChannelMap {
    uint8_t place[32];
    explicit ChannelMap(const pntPlaneFormat_t& format) {
        const uint32_t colours = colourChannels(format);
        for (uint32_t c = 0; c < 32; ++c) {
            const bool swapped = format.flags & pntPlaneReversed && c < colours;
            place[c] = static_cast<uint8_t>(swapped ? colours - 1 - c : c);
        }
    }
};

const uint8_t* rowOf(const pntPlane_t& plane, int64_t y) {
    return plane.data + y * static_cast<int64_t>(plane.stride);
}
uint8_t* rowOf(pntPlane_t& plane, int64_t y) {
    return plane.data + y * static_cast<int64_t>(plane.stride);
}

pntSize_t commonSize(const pntPlane_t& a, const pntPlane_t& b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height)};
}

struct Pair {
    const pntPlane_t& source;
    const pntPlaneFormat_t& sourceFormat;
    pntPlane_t& dest;
    const pntPlaneFormat_t& destFormat;

    pntSize_t size() const { return commonSize(source, dest); }
    int64_t sourceStride() const { return static_cast<int64_t>(source.stride); }
    int64_t destStride() const { return static_cast<int64_t>(dest.stride); }
    // Channels that both have; a single one serves all of the destination's.
    uint32_t channels() const {
        const uint32_t wanted = colourChannels(destFormat), there = colourChannels(sourceFormat);
        return there == 1 ? wanted : std::min(wanted, there);
    }
};

template <class Writer, class Reader>
void convertSamples(const Pair& p, const Reader& reader) {
    const ChannelMap from(p.sourceFormat), to(p.destFormat);
    const uint32_t channels = p.channels(), there = colourChannels(p.sourceFormat);
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = rowOf(p.source, y);
        uint8_t* pixel = rowOf(p.dest, y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes) {
            for (uint32_t c = 0; c < channels; ++c) {
                const uint32_t value = reader.raw(row, x, there == 1 ? 0 : from.place[c]);
                Writer::put(pixel, to.place[c], reader, value);
            }
        }
    }
}

// 1 bit a pixel, set for values above the middle.
template <class Reader>
void convertToBits(const Pair& p, const Reader& reader, uint32_t channel) {
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = rowOf(p.source, y);
        uint8_t* bits = rowOf(p.dest, y);
        std::fill_n(bits, (size.width + 7) / 8, uint8_t{0});
        for (int32_t x = 0; x < size.width; ++x) {
            if (reader.to8(reader.raw(row, x, channel)) > 128)
                bits[x >> 3] = static_cast<uint8_t>(bits[x >> 3] | 128 >> (x & 7));
        }
    }
}

// One channel alone.
template <class Writer, class Reader>
void convertChannel(const Pair& p, const Reader& reader, uint32_t channel) {
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = rowOf(p.source, y);
        uint8_t* pixel = rowOf(p.dest, y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes)
            Writer::put(pixel, 0, reader, reader.raw(row, x, channel));
    }
}

// Calls run(reader) with the one for an integer encoding.
template <class Run>
void withReader(const pntPlaneFormat_t& format, const Run& run) {
    const uint32_t bytes = format.storedBits() / 8;
    switch (pntEncodingOf(format)) {
        case pntEncoding::Packed:
            return run(PackedReader{format.storedBits()});
        case pntEncoding::Five:
            return run(FiveReader{format.padBits == 0});
        case pntEncoding::Ten:
            return run(TenReader{});
        case pntEncoding::U8:
            return run(ByteReader<uint8_t>{bytes});
        case pntEncoding::U16:
            return run(ByteReader<uint16_t>{bytes});
        case pntEncoding::U32:
            return run(ByteReader<uint32_t>{bytes});
        default:
            return;
    }
}

void copyRows(const Pair& p) {
    const pntSize_t size = p.size();
    const size_t bytes = (static_cast<size_t>(size.width) * p.sourceFormat.storedBits() + 7) / 8;
    for (int32_t y = 0; y < size.height; ++y)
        std::memcpy(rowOf(p.dest, y), rowOf(p.source, y), bytes);
}

bool isSameLayout(const pntPlaneFormat_t& a, const pntPlaneFormat_t& b) {
    return a.storedBits() == b.storedBits() && a.channels == b.channels &&
           pntEncodingOf(a) == pntEncodingOf(b) &&
           (a.channels == 1 || (a.flags & pntPlaneReversed) == (b.flags & pntPlaneReversed)) &&
           pntIsBiased(a) == pntIsBiased(b);
}

void convertIntegers(const Pair& p) {
    if (isSameLayout(p.sourceFormat, p.destFormat)) {
        copyRows(p);
        return;
    }
    withReader(p.sourceFormat, [&](const auto& reader) {
        switch (pntEncodingOf(p.destFormat)) {
            case pntEncoding::Packed:
                return convertToBits(p, reader, 0);
            case pntEncoding::U8:
                return convertSamples<Writer8>(p, reader);
            case pntEncoding::U16:
                return convertSamples<Writer16>(p, reader);
            case pntEncoding::Float:
                return convertSamples<WriterFloat>(p, reader);
            default:
                return;
        }
    });
}

// --------------------------------------------------------------------- floating and fixed point

using SampleKernel = std::remove_const_t<pntSampleConvert>;

SampleKernel toFloat(pntEncoding encoding) {
    return encoding == pntEncoding::Half    ? pntSampleConvertHalfToF32
           : encoding == pntEncoding::Fix13 ? pntSampleConvertFix13ToF32
                                            : pntSampleConvertFix24ToF32;
}

SampleKernel toBiased(pntEncoding encoding) {
    return encoding == pntEncoding::Half    ? pntSampleConvertHalfToSc16
           : encoding == pntEncoding::Fix13 ? pntSampleConvertFix13ToSc16
           : encoding == pntEncoding::Fix24 ? pntSampleConvertFix24ToSc16
                                            : pntSampleConvertF32ToSc16;
}

struct FloatReader {
    uint32_t pixelBytes;
    float raw(const uint8_t* row, int64_t x, uint32_t channel) const {
        float value;
        std::memcpy(&value, row + x * pixelBytes + 4 * channel, 4);
        return value > 0 ? std::min(value, 1.0f) : 0.0f;
    }
    uint32_t to8(float v) const { return static_cast<uint32_t>(v * 255 + 0.5f); }
    uint32_t to16(float v) const { return static_cast<uint32_t>(v * 65535 + 0.5f); }
};

// Into integer samples.
void convertFloats(const Pair& p) {
    const ChannelMap from(p.sourceFormat), to(p.destFormat);
    const FloatReader reader{p.sourceFormat.storedBits() / 8};
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const bool wide = pntEncodingOf(p.destFormat) == pntEncoding::U16;
    const pntSize_t size = p.size();
    const uint32_t channels = p.channels(), there = colourChannels(p.sourceFormat);
    for (int32_t y = 0; y < size.height; ++y) {
        uint8_t* pixel = rowOf(p.dest, y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes) {
            for (uint32_t c = 0; c < channels; ++c) {
                const float value =
                    reader.raw(rowOf(p.source, y), x, there == 1 ? 0 : from.place[c]);
                if (wide) {
                    const auto sample = static_cast<uint16_t>(reader.to16(value));
                    std::memcpy(pixel + 2 * to.place[c], &sample, 2);
                } else {
                    pixel[to.place[c]] = static_cast<uint8_t>(reader.to8(value));
                }
            }
        }
    }
}

void convertReal(const Pair& p) {
    const pntEncoding encoding = pntEncodingOf(p.sourceFormat);
    const pntSize_t size = p.size();
    const bool floats = pntEncodingOf(p.destFormat) == pntEncoding::Float;
    if (floats || pntIsBiased(p.destFormat)) {
        if (encoding == pntEncoding::Rgbe) {
            (floats ? pntSampleConvertRgbeToF32 : pntSampleConvertRgbeToSc16)(
                p.source.data, p.sourceStride(), size, p.dest.data, p.destStride());
        } else if (floats && encoding == pntEncoding::Float) {
            copyRows(p);
        } else {
            (floats ? toFloat(encoding) : toBiased(encoding))(
                colourChannels(p.destFormat), p.sourceFormat.storedBits(), p.source.data,
                p.sourceStride(), size, p.dest.data, p.destStride());
        }
        return;
    }
    if (encoding == pntEncoding::Float) {
        convertFloats(p);
        return;
    }
    // By way of floats, row by row.
    pntPlaneFormat_t rowFormat = p.destFormat;
    rowFormat.flags = pntPlaneFloat;
    rowFormat.padBits = 0;
    rowFormat.channels = encoding == pntEncoding::Rgbe
                             ? uint8_t{3}
                             : static_cast<uint8_t>(colourChannels(p.sourceFormat));
    rowFormat.bits = static_cast<uint16_t>(32 * rowFormat.channels);
    std::vector<float> samples(static_cast<size_t>(size.width) * rowFormat.channels);
    pntPlane_t sourceRow = p.source, floatRow = p.source, destRow = p.dest;
    floatRow.data = reinterpret_cast<uint8_t*>(samples.data());
    sourceRow.height = floatRow.height = destRow.height = 1;
    for (int32_t y = 0; y < size.height; ++y) {
        sourceRow.data = p.source.data + y * p.sourceStride();
        destRow.data = p.dest.data + y * p.destStride();
        convertReal({sourceRow, p.sourceFormat, floatRow, rowFormat});
        convertFloats({floatRow, rowFormat, destRow, p.destFormat});
    }
}

// ----------------------------------------------------------------------------------------- alpha

// The kernel by the encoding of the source and the bits of an alpha sample, or null.
pntAlphaExtract* alphaKernel(pntEncoding encoding, uint32_t bits) {
    struct Row {
        pntEncoding encoding;
        pntAlphaExtract *to1, *to8, *to16, *toFloat;
    };
    static const Row kRows[] = {
        {pntEncoding::Float, &pntAlphaExtractF32To1, &pntAlphaExtractF32To8,
         &pntAlphaExtractF32To16, &pntAlphaExtract32To32},
        {pntEncoding::Half, &pntAlphaExtractHalfTo1, &pntAlphaExtractHalfTo8,
         &pntAlphaExtractHalfTo16, &pntAlphaExtractHalfToF32},
        {pntEncoding::Fix24, &pntAlphaExtractFix24To1, &pntAlphaExtractFix24To8,
         &pntAlphaExtractFix24To16, &pntAlphaExtractFix24ToF32},
        {pntEncoding::Fix13, &pntAlphaExtractFix13To1, &pntAlphaExtractFix13To8,
         &pntAlphaExtractFix13To16, &pntAlphaExtractFix13ToF32},
        {pntEncoding::U8, nullptr, &pntAlphaExtract8To8, &pntAlphaExtract8To16, nullptr},
        {pntEncoding::U16, nullptr, &pntAlphaExtract16To8, &pntAlphaExtract16To16, nullptr},
    };
    for (const Row& row : kRows) {
        if (row.encoding == encoding)
            return bits == 1 ? row.to1 : bits == 8 ? row.to8 : bits == 16 ? row.to16 : row.toFloat;
    }
    return nullptr;
}

void extractAlpha(const Pair& p) {
    const uint32_t channels = std::max<uint32_t>(p.sourceFormat.channels, 1);
    const uint32_t bits = p.destFormat.storedBits();
    if (auto* kernel = alphaKernel(pntEncodingOf(p.sourceFormat), bits)) {
        (*kernel)(channels, p.source.data, p.sourceStride(), p.size(), p.dest.data, p.destStride());
        return;
    }
    withReader(p.sourceFormat, [&](const auto& reader) {
        if (bits < 8)
            convertToBits(p, reader, channels - 1);
        else if (bits == 8)
            convertChannel<Writer8>(p, reader, channels - 1);
        else if (bits == 16)
            convertChannel<Writer16>(p, reader, channels - 1);
        else
            convertChannel<WriterFloat>(p, reader, channels - 1);
    });
}

// --------------------------------------------------------------------------------------- palettes

// The destination's pixels for every index, those beyond the palette's colours 0.
class IndexTable {
  public:
    IndexTable(uint32_t indexBits, uint32_t pixelBytes)
        : bytes_(pixelBytes), pixels_(size_t{1} << indexBits) {
        data_.resize(pixels_.size() * bytes_);
        for (size_t i = 0; i < pixels_.size(); ++i)
            pixels_[i] = data_.data() + i * bytes_;
    }
    uint8_t* operator[](size_t i) { return data_.data() + i * bytes_; }
    const void* const* pixels() const { return pixels_.data(); }
    size_t count() const { return pixels_.size(); }

  private:
    size_t bytes_;
    std::vector<const void*> pixels_;
    std::vector<uint8_t> data_;
};

void putSample(uint8_t* pixel, uint32_t place, bool wide, uint32_t value16) {
    if (wide) {
        const auto sample = static_cast<uint16_t>(value16);
        std::memcpy(pixel + 2 * place, &sample, 2);
    } else {
        pixel[place] = static_cast<uint8_t>(value16 >> 8);
    }
}

IndexTable colourTable(const cmnColorPalette& palette, uint32_t indexBits,
                       const pntPlaneFormat_t& format) {
    IndexTable table(indexBits, format.storedBits() / 8);
    const ChannelMap to(format);
    const bool wide = pntEncodingOf(format) == pntEncoding::U16;
    for (size_t i = 0; i < std::min<size_t>(table.count(), palette.count()); ++i) {
        const pntColor_t& color = palette[static_cast<uint32_t>(i)];
        const uint32_t there = std::max<uint32_t>(color.channels, 1);
        const uint32_t channels =
            there == 1 ? colourChannels(format) : std::min(there, colourChannels(format));
        for (uint32_t c = 0; c < channels; ++c) {
            const uint32_t from = there == 1                       ? 0
                                  : color.flags & pntColorReversed ? there - 1 - c
                                                                   : c;
            const uint32_t value =
                color.flags & pntColor16Bit ? color.samples16[from] : color.samples[from] * 257u;
            putSample(table[i], to.place[c], wide, value);
        }
    }
    return table;
}

IndexTable alphaTable(const cmnColorPalette& palette, uint32_t indexBits,
                      const pntPlaneFormat_t& format) {
    IndexTable table(indexBits, format.storedBits() / 8);
    for (size_t i = 0; i < std::min<size_t>(table.count(), palette.count()); ++i) {
        const float alpha = std::clamp(palette[static_cast<uint32_t>(i)].alpha, 0.0f, 1.0f);
        if (format.storedBits() == 32)
            std::memcpy(table[i], &alpha, 4);
        else if (format.storedBits() == 16)
            putSample(table[i], 0, true, static_cast<uint32_t>(alpha * 65535 + 0.5f));
        else
            putSample(table[i], 0, false, static_cast<uint32_t>(alpha * 255 + 0.5f) << 8);
    }
    return table;
}

pntPaletteExpand& paletteKernel(uint32_t indexBits, bool wide, uint32_t channels) {
    static pntPaletteExpand* const kKernels[3][2][4] = {
        {{&pntPaletteExpand1To8x1, &pntPaletteExpand1To8x3, &pntPaletteExpand1To8x4,
          &pntPaletteExpand1To8xN},
         {&pntPaletteExpand1To16x1, &pntPaletteExpand1To16x3, &pntPaletteExpand1To16x4,
          &pntPaletteExpand1To16xN}},
        {{&pntPaletteExpand2To8x1, &pntPaletteExpand2To8x3, &pntPaletteExpand2To8x4,
          &pntPaletteExpand2To8xN},
         {&pntPaletteExpand2To16x1, &pntPaletteExpand2To16x3, &pntPaletteExpand2To16x4,
          &pntPaletteExpand2To16xN}},
        {{&pntPaletteExpand4To8x1, &pntPaletteExpand4To8x3, &pntPaletteExpand4To8x4,
          &pntPaletteExpand4To8xN},
         {&pntPaletteExpand4To16x1, &pntPaletteExpand4To16x3, &pntPaletteExpand4To16x4,
          &pntPaletteExpand4To16xN}},
    };
    const int column = channels == 1 ? 0 : channels == 3 ? 1 : channels == 4 ? 2 : 3;
    return *kKernels[indexBits == 4 ? 2 : indexBits - 1][wide][column];
}

void expandIndexes(const Pair& p, const IndexTable& table) {
    const uint32_t indexBits = p.sourceFormat.storedBits();
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    if (indexBits < 8) {
        const bool wide = pntEncodingOf(p.destFormat) == pntEncoding::U16;
        const uint32_t channels = bytes / (wide ? 2 : 1);
        const pntSurface_t from{p.source.data, p.sourceStride(), 0,         0,
                                size.width,    size.height,      indexBits, nullptr};
        const pntSurface_t to{
            p.dest.data, p.destStride(), 0, 0, size.width, size.height, p.destFormat.storedBits(),
            nullptr};
        paletteKernel(indexBits, wide, channels)(from, to, table.pixels());
        return;
    }
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* index = rowOf(p.source, y);
        uint8_t* pixel = rowOf(p.dest, y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes)
            std::memcpy(pixel, table.pixels()[index[x]], bytes);
    }
}

bool checkIndexes(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    const uint32_t bits = format.storedBits();
    if (plane.palette && (bits == 1 || bits == 2 || bits == 4 || bits == 8))
        return true;
    cmnErrorLog::Add(7, 1, cmnRecord, "pntBitmap::Plane_t::convertPaletted",
                     "Illegal bitdepth for palette index: %i", plane.palette ? bits : 0);
    return false;
}

bool isOneAlpha(const pntPlaneFormat_t& format) {
    return format.flags & pntPlaneAlpha && !(format.flags & pntPlanePalette) &&
           format.channels <= 1;
}

}  // namespace

// ------------------------------------------------------------------------------------------ planes

void pntPlane_t::convert(const pntPlaneFormat_t& format, pntPlane_t& destination,
                         const pntPlaneFormat_t& destinationFormat) const {
    destination.flags =
        (destination.flags & ~pntPlanePremultiplied) | (flags & pntPlanePremultiplied);
    if (isWhite()) {
        destination.setWhite();
        destination.writes = std::max(destination.writes, 1u);
        return;
    }
    if (isBlack()) {
        destination.setBlack();
        ++destination.writes;
        return;
    }
    if (isSolid()) {
        // As a plane of one pixel.
        alignas(8) uint8_t pixel[64] = {};
        pntPlane_t one = *this, result;
        one.flags = 0;
        one.data = one.solid;
        one.stride = sizeof one.solid;
        result.data = pixel;
        result.stride = sizeof pixel;
        one.width = one.height = result.width = result.height = 1;
        one.convert(format, result, destinationFormat);
        destination.setSolid(pixel);
        ++destination.writes;
        return;
    }
    if (!data)
        return;
    destination.prepare(destinationFormat, {0, 0, destination.width, destination.height});
    ++destination.writes;

    const Pair pair{*this, format, destination, destinationFormat};
    if (format.flags & pntPlanePalette && !(destinationFormat.flags & pntPlanePalette)) {
        if (!checkIndexes(*this, format))
            return;
        if (destinationFormat.isPacked()) {  // by way of bytes
            pntPlaneFormat_t byteFormat = destinationFormat;
            byteFormat.bits = 8;
            pntPlane_t bytes;
            bytes.width = width;
            bytes.height = height;
            convert(format, bytes, byteFormat);
            bytes.convert(byteFormat, destination, destinationFormat);
            bytes.freeLocalStorage();
            return;
        }
        const auto table = isOneAlpha(destinationFormat) ? alphaTable : colourTable;
        expandIndexes(pair, table(*palette, format.storedBits(), destinationFormat));
    } else if (isOneAlpha(destinationFormat) ||
               (format.flags & pntPlaneAlpha && destinationFormat.storedBits() == 1)) {
        extractAlpha(pair);
    } else if (format.flags &
               (pntPlaneHalf | pntPlaneFloat | pntPlaneFixed | pntPlaneSharedExponent)) {
        convertReal(pair);
    } else if (pntIsBiased(format) != pntIsBiased(destinationFormat)) {
        cmnErrorLog::Add(7, 1, cmnRecord, "pntBitmap::Plane_t::convert",
                         "No conversion between linear and other samples");
    } else {
        destination.palette = format.flags & pntPlanePalette ? palette : nullptr;
        convertIntegers(pair);
    }
}

void pntPlane_t::splitAlpha(const pntPlaneFormat_t& format, pntPlane_t& colour,
                            const pntPlaneFormat_t& colourFormat, pntPlane_t& alpha,
                            const pntPlaneFormat_t& alphaFormat) const {
    // One pass where colour and alpha keep their depth, as most images do.
    const bool reverse = (format.flags ^ colourFormat.flags) & pntPlaneReversed;
    const bool plain = !isUniform() && data && !(format.flags & pntPlanePalette) &&
                       format.padBits == 0 && colourFormat.channels + 1 == format.channels &&
                       pntEncodingOf(format) == pntEncodingOf(colourFormat) &&
                       colourFormat.padBits == 0;
    const uint32_t bits = pntEncodingOf(format) == pntEncoding::U8    ? 8
                          : pntEncodingOf(format) == pntEncoding::U16 ? 16
                                                                      : 0;
    if (!plain || bits == 0 || alphaFormat.storedBits() != bits) {
        convert(format, colour, colourFormat);
        convert(format, alpha, alphaFormat);
        alpha.flags &= ~pntPlanePremultiplied;
        return;
    }
    colour.prepare(colourFormat, {0, 0, colour.width, colour.height});
    alpha.prepare(alphaFormat, {0, 0, alpha.width, alpha.height});
    colour.flags = (colour.flags & ~pntPlanePremultiplied) | (flags & pntPlanePremultiplied);
    ++colour.writes;
    ++alpha.writes;
    const auto colourStride = static_cast<int64_t>(colour.stride);
    const auto alphaStride = static_cast<int64_t>(alpha.stride);
    if (bits == 8) {
        pntSplitAlpha8N(format.channels, data, static_cast<int64_t>(stride),
                        commonSize(*this, colour), colour.data, colourStride, alpha.data,
                        alphaStride, reverse, false);
    } else {
        pntSplitAlpha16N(format.channels, data, static_cast<int64_t>(stride),
                         commonSize(*this, colour), colour.data, colourStride, alpha.data,
                         alphaStride, reverse);
    }
}

// ----------------------------------------------------------------------------------------- bitmaps

namespace {

void setPlaneFormat(pntFormat_t& format, uint32_t index, uint32_t channels, uint32_t sampleBits,
                    uint16_t flags) {
    pntPlaneFormat_t& plane = format.planes[index];
    plane.flags = flags;
    plane.channels = static_cast<uint8_t>(channels);
    plane.bits = static_cast<uint16_t>(channels * sampleBits);
    plane.xRes = format.xRes;
    plane.yRes = format.yRes;
    if (flags & pntPlaneWhiteValue) {
        for (pntColor_t* color : {&plane.white, &plane.black}) {
            color->channels = 3;
            color->flags = pntColor16Bit | pntColorBiased;
            std::fill_n(color->samples16, 3, color == &plane.white ? 12288 : 4096);
        }
    }
}

struct Working {
    uint32_t id;
    uint32_t space;
    uint32_t channels;
    uint32_t sampleBits;
};

constexpr uint16_t kBiased =
    pntPlaneScrgb | pntPlaneWhiteValue | pntPlaneBlackValue;  // with explicit white and black

// The colour plane for a native one; id 0 when there is none.
Working chooseWorking(const pntPlaneFormat_t& native, bool alpha) {
    const uint32_t channels = std::max<uint32_t>(native.channels, 1);
    const uint32_t sample = native.bits / channels;
    if (native.flags & pntPlaneScrgb) {
        if (alpha)
            return {7, pntSpaceScrgb, 3, 16};
        return channels == 1 ? Working{18, pntSpaceScgray, 1, 16}
                             : Working{6, pntSpaceScrgb, 3, 16};
    }
    if (alpha) {
        if (sample < 9 && channels == 2)
            return {17, pntSpaceSgray, 1, 8};
        if (sample >= 16 && channels == 2)
            return {22, pntSpaceSgray, 1, 16};
        if (sample == 16 || sample == 32)
            return {20, pntSpaceSrgb, channels - 1, 16};
        return sample == 8 ? Working{3, pntSpaceSrgb, channels - 1, 8} : Working{};
    }
    if (native.flags & pntPlaneFiveBit || sample == 8)
        return {2, pntSpaceSrgb, 3, 8};
    if (sample == 10 || sample == 16)
        return {19, pntSpaceSrgb, 3, 16};
    return sample == 32 ? Working{19, pntSpaceSrgb, channels, 16} : Working{};
}

}  // namespace

bool pntBitmap::workingFormat(const pntFormat_t& native, pntFormat_t& working) {
    constexpr uint32_t kEncoded =
        pntPlaneHalf | pntPlaneFloat | pntPlaneFixed | pntPlaneSharedExponent | pntPlaneFiveBit;
    const pntPlaneFormat_t& plane = native.planes[0];
    const bool interleaved = plane.flags & pntPlaneAlpha && plane.channels >= 2;
    if (!(plane.flags & kEncoded) && plane.padBits == 0 && !interleaved)
        return false;
    const Working choice = chooseWorking(plane, native.hasAlpha());
    if (choice.id == 0) {
        cmnErrorLog::Add(7, 1, cmnRecord, "pntBitmap::workingFormat",
                         "No format to draw pixels of %u bits and %u channels in", plane.bits,
                         plane.channels);
        return false;
    }
    working = {};
    working.id = choice.id;
    working.colorSpace = choice.space;
    working.xRes = native.xRes;
    working.yRes = native.yRes;
    working.planeCount = 1;
    const bool biased = choice.space == pntSpaceScrgb || choice.space == pntSpaceScgray;
    setPlaneFormat(working, 0, choice.channels, choice.sampleBits,
                   biased ? kBiased : uint16_t{pntPlaneWhiteOnes});
    if (native.hasAlpha()) {
        working.planeCount = 2;
        working.flags = pntFormatHasAlpha;
        setPlaneFormat(working, 1, 1, choice.sampleBits, pntPlaneAlpha | pntPlaneBlackOnes);
    }
    return true;
}

void pntBitmap::convertInto(pntBitmap& destination, bool alphaOnly) const {
    const pntFormat_t& to = *destination.format;
    const int alpha = alphaPlaneIndex(), tag = tagPlaneIndex();
    const bool interleaved = alpha == 0 && (format->planes[0].channels >= 2 ||
                                            format->planes[0].flags & pntPlanePalette);
    if (interleaved && !alphaOnly && to.planeCount >= 2 && to.planes[1].flags & pntPlaneAlpha) {
        planes[0].splitAlpha(format->planes[0], destination.planes[0], to.planes[0],
                             destination.planes[1], to.planes[1]);
        return;
    }
    uint32_t next = 0;
    for (uint32_t i = 0; i < to.planeCount; ++i) {
        pntPlane_t& plane = destination.planes[i];
        const pntPlaneFormat_t& planeFormat = to.planes[i];
        if (alphaOnly && !(planeFormat.flags & pntPlaneAlpha))
            continue;
        int from = -1;
        if (planeFormat.flags & pntPlaneAlpha) {
            from = alpha;
            if (alpha < 0) {
                plane.setBlack();
                ++plane.writes;
            }
        } else if (planeFormat.flags & pntPlaneTag) {
            from = tag;
            if (tag < 0) {
                pntPlane_t image;
                pntTagFillInit(IMO_HINT_TYPE_IMAGE, planeFormat, image);
                plane.fill(planeFormat, image, {0, 0, plane.width, plane.height}, {});
            }
        } else {
            while (next < format->planeCount &&
                   (isOneAlpha(format->planes[next]) || format->planes[next].flags & pntPlaneTag))
                ++next;
            from = next < format->planeCount ? static_cast<int>(next++) : -1;
        }
        if (from >= 0)
            planes[from].convert(format->planes[from], plane, planeFormat);
    }
}
