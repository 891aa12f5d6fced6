/*
 * Converts the samples of one plane into the encoding of another and takes out alpha.
 * pntConvertIntegers first tries a row copy and a three-byte swap; for other pairs, withReader
 * picks a reader for the source and hands it to a loop built for the destination's writer, so
 * encodings are told apart once a plane and not once a sample. pntConvertReal and pntExtractAlpha
 * prefer ready kernels and fall back on convertFloats and on those same readers. An integer source
 * without a matching branch leaves the destination as it was.
 */
#include <algorithm>
#include <cstring>
#include <type_traits>
#include <vector>

#include "bitmap/encoding.h"
#include "bitmap/kernels/samples.h"
#include "bitmap/plane_pair.h"

// Conversion of samples: which kernel runs for a pair of encodings. Those without a kernel of their
// own go sample by sample through the readers and writers below.

namespace {

// Readers give a sample in the three depths that are written. Repeating the bits makes the highest
// value the highest one of the wider depth.
struct PackedReader {
    uint32_t bits;
    uint32_t raw(const uint8_t* row, int64_t x, uint32_t) const {
        // The channel is ignored: a packed pixel counts as one sample, highest bit first. At 2
        // bits, x = 5 takes bits 10 and 11, in the second byte.
        const int64_t bit = x * bits;
        uint32_t value = 0;
        for (int64_t i = bit; i < bit + bits; ++i)
            value = value << 1 | (row[i >> 3] >> (7 - (i & 7)) & 1);
        return value;
    }
    // Multiplies before dividing, or all but the highest value would become 0: at 2 bits, 2 gives
    // 510 / 3 = 170.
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
        // Six bits reach 63 and five reach 31, so bit 64 is free for the mark. The conversions
        // below test it and mask it off.
        return channel == 1 ? (pixel >> 5 & 63) | 64 : pixel >> (channel ? 11 : 0) & 31;
    }
    // The top bits fill the gap below: 31 becomes 248 | 7 = 255, and a marked 63 becomes 252 | 3 =
    // 255.
    uint32_t to8(uint32_t v) const {
        return v & 64 ? (v & 63) << 2 | (v & 63) >> 4 : v << 3 | v >> 2;
    }
    uint32_t to16(uint32_t v) const { return to8(v) * 257; }
    float toFloat(uint32_t v) const {
        return v & 64 ? static_cast<float>(v & 63) / 64 : static_cast<float>(v) / 32;
    }
};

struct TenReader {
    // Channel 0 lies in bits 20 to 29 and channel 2 in bits 0 to 9, so the channel must be at most
    // 2.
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
    // A single byte is repeated, 255 * 257 = 65535; the shift for it would be 8 - 16, hence the
    // separate branch.
    uint32_t to16(uint32_t v) const {
        return sizeof(Sample) == 1 ? v * 257 : v >> (8 * sizeof(Sample) - 16);
    }
    // The cast back to Sample undoes the promotion to int, under which ~ gives -1 for the narrow
    // types. Double holds 4294967295 exactly, which float cannot.
    float toFloat(uint32_t v) const {
        return static_cast<float>(v / static_cast<double>(static_cast<Sample>(~Sample(0))));
    }
};

// Writers take a channel's stored place, not its logical number, and leave the change of depth to
// the reader.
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

// c counts channels in logical order, and the two maps turn it into stored places: from a plain to
// a reversed plane of three colours, c = 0 reads place 0 and writes place 2. A source with a
// single colour channel feeds all of the destination's. Only colours are counted, so an alpha
// sample in the destination is not written, nor are colours that a source of several channels
// lacks.
template <class Writer, class Reader>
void convertSamples(const pntPlanePair& p, const Reader& reader) {
    const pntChannelMap from(p.sourceFormat), to(p.destFormat);
    const uint32_t channels = p.channels(), there = pntColourChannels(p.sourceFormat);
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = p.sourceRow(y);
        uint8_t* pixel = p.destRow(y);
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
void convertToBits(const pntPlanePair& p, const Reader& reader, uint32_t channel) {
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = p.sourceRow(y);
        uint8_t* bits = p.destRow(y);
        // The loop only sets bits, so the row has to start at zero. The spare bits of the last
        // byte are cleared too.
        std::fill_n(bits, (size.width + 7) / 8, uint8_t{0});
        for (int32_t x = 0; x < size.width; ++x) {
            // The middle itself stays 0: a 16-bit sample of 0x80FF narrows to 128 and sets
            // nothing, while 0x8100 gives 129 and does.
            if (reader.to8(reader.raw(row, x, channel)) > 128)
                bits[x >> 3] = static_cast<uint8_t>(bits[x >> 3] | 128 >> (x & 7));
        }
    }
}

// One channel alone.
template <class Writer, class Reader>
void convertChannel(const pntPlanePair& p, const Reader& reader, uint32_t channel) {
    // Here channel is a stored place, with no map in between, and the sample goes to the start of
    // each destination pixel.
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* row = p.sourceRow(y);
        uint8_t* pixel = p.destRow(y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes)
            Writer::put(pixel, 0, reader, reader.raw(row, x, channel));
    }
}

// Calls run(reader) with the one for an integer encoding.
template <class Run>
void withReader(const pntPlaneFormat_t& format, const Run& run) {
    // Each case passes a type of its own, so run is compiled once per reader and its loops call
    // that reader directly. For floating and fixed-point encodings run is not called at all.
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

void copyRows(const pntPlanePair& p) {
    const pntSize_t size = p.size();
    // Rounds up to whole bytes: 10 pixels of 1 bit take 2.
    const size_t bytes = (static_cast<size_t>(size.width) * p.sourceFormat.storedBits() + 7) / 8;
    for (int32_t y = 0; y < size.height; ++y)
        std::memcpy(p.destRow(y), p.sourceRow(y), bytes);
}

// RGB to BGR and back, a word at a time: the fourth byte belongs to the next pixel, which is
// written after it.
void reverseThreeBytes(const pntPlanePair& p) {
    const pntSize_t size = p.size();
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* from = p.sourceRow(y);
        uint8_t* to = p.destRow(y);
        // On a little-endian machine, bytes 1 2 3 4 are stored as 3 2 1 0. The 0 falls on the next
        // pixel, which the next turn overwrites; in place it would destroy that pixel before it is
        // read, so the planes need separate memory. The loop stops one pixel early, because a
        // fourth byte after the last could lie past the row.
        for (int32_t x = 0; x + 1 < size.width; ++x, from += 3, to += 3) {
            uint32_t pixel;
            std::memcpy(&pixel, from, 4);
            pixel = __builtin_bswap32(pixel) >> 8;
            std::memcpy(to, &pixel, 4);
        }
        if (size.width > 0)
            std::reverse_copy(from, from + 3, to);
    }
}

// Channel order counts only with several channels, since a single one reads the same either way.
bool isSameLayout(const pntPlaneFormat_t& a, const pntPlaneFormat_t& b) {
    return a.storedBits() == b.storedBits() && a.channels == b.channels &&
           pntEncodingOf(a) == pntEncodingOf(b) &&
           (a.channels == 1 || (a.flags & pntPlaneReversed) == (b.flags & pntPlaneReversed)) &&
           pntIsBiased(a) == pntIsBiased(b);
}

}  // namespace

void pntConvertIntegers(const pntPlanePair& p) {
    if (isSameLayout(p.sourceFormat, p.destFormat)) {
        copyRows(p);
        return;
    }
    // Two planes in the same order would pass this test as well and come out reversed, so the row
    // copy has to be tried first.
    const auto isThreeBytes = [](const pntPlaneFormat_t& format) {
        return pntEncodingOf(format) == pntEncoding::U8 && format.channels == 3 &&
               format.storedBits() == 24 && !(format.flags & pntPlaneAlpha);
    };
    if (isThreeBytes(p.sourceFormat) && isThreeBytes(p.destFormat)) {
        reverseThreeBytes(p);
        return;
    }
    withReader(p.sourceFormat, [&](const auto& reader) {
        switch (pntEncodingOf(p.destFormat)) {
            case pntEncoding::Packed:
                // Only the sample stored first decides the bit; other channels are not looked at.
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

namespace {

// --------------------------------------------------------------------- floating and fixed point

using SampleKernel = std::remove_const_t<pntSampleConvert>;

// Whatever is neither Half nor Fix13 gets the Fix24 kernel, so callers must keep floats and shared
// exponents away. In toBiased the last branch is for floats instead.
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

// Writes a sample in the plane's encoding.
class FloatWriter {
  public:
    explicit FloatWriter(const pntPlaneFormat_t& format)
        : encoding_(pntEncodingOf(format)), biased_(pntIsBiased(format)) {}

    void put(uint8_t* pixel, uint32_t channel, float value) const {
        if (encoding_ == pntEncoding::Float) {
            std::memcpy(pixel + 4 * channel, &value, 4);
            return;
        }
        const float most = encoding_ == pntEncoding::U16 ? 65535.0f : 255.0f;
        // Biased samples put 0 at 4096 and 1 at 12288, which leaves room for values from -0.5 to
        // just under 7.5.
        const float scaled = biased_ ? value * 8192 + 4096 : value * most;
        // Limiting comes before rounding, so the added half cannot carry 65535 over to 0. NaN
        // fails the comparison and becomes 0. At 8 bits, 0.5 gives 127.5 + 0.5 = 128, and 2.0
        // gives 255.
        const auto sample = static_cast<uint16_t>(scaled > 0 ? std::min(scaled, most) + 0.5f : 0);
        if (encoding_ == pntEncoding::U16)
            std::memcpy(pixel + 2 * channel, &sample, 2);
        else
            pixel[channel] = static_cast<uint8_t>(sample);
    }

  private:
    pntEncoding encoding_;
    bool biased_;
};

// From floats into any encoding that planes are drawn in.
void convertFloats(const pntPlanePair& p) {
    // The source must hold 32-bit floats, since each sample is read as four bytes. Channels pair
    // up as in convertSamples.
    const pntChannelMap from(p.sourceFormat), to(p.destFormat);
    const FloatWriter writer(p.destFormat);
    const uint32_t sourceBytes = p.sourceFormat.storedBits() / 8;
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    const uint32_t channels = p.channels(), there = pntColourChannels(p.sourceFormat);
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* source = p.sourceRow(y);
        uint8_t* pixel = p.destRow(y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes, source += sourceBytes) {
            for (uint32_t c = 0; c < channels; ++c) {
                float value;
                std::memcpy(&value, source + 4 * (there == 1 ? 0 : from.place[c]), 4);
                writer.put(pixel, to.place[c], value);
            }
        }
    }
}

}  // namespace

void pntConvertReal(const pntPlanePair& p) {
    const pntEncoding encoding = pntEncodingOf(p.sourceFormat);
    const pntSize_t size = p.size();
    const bool floats = pntEncodingOf(p.destFormat) == pntEncoding::Float;
    const uint32_t wanted = pntColourChannels(p.destFormat);
    if (floats || pntIsBiased(p.destFormat)) {
        if (encoding == pntEncoding::Rgbe && wanted == 3) {
            (floats ? pntSampleConvertRgbeToF32 : pntSampleConvertRgbeToSc16)(
                p.source.data, p.sourceStride(), size, p.dest.data, p.destStride());
            return;
        }
        // A kernel is asked for all the wanted channels, so the source needs at least as many; a
        // single float channel for three goes on to convertFloats, which repeats it. Float to
        // float stays out as well, because toFloat would pick the Fix24 kernel for it.
        if (pntColourChannels(p.sourceFormat) >= wanted && encoding != pntEncoding::Rgbe &&
            !(floats && encoding == pntEncoding::Float)) {
            (floats ? toFloat(encoding) : toBiased(encoding))(wanted, p.sourceFormat.storedBits(),
                                                              p.source.data, p.sourceStride(), size,
                                                              p.dest.data, p.destStride());
            return;
        }
    }
    if (encoding == pntEncoding::Float) {
        convertFloats(p);
        return;
    }
    // By way of floats, row by row.
    pntPlaneFormat_t rowFormat = p.destFormat;
    // The row in between holds colours alone, 32 bits each: resetting the flags drops alpha and
    // reversed order, which the destination may have.
    rowFormat.flags = pntPlaneFloat;
    rowFormat.padBits = 0;
    rowFormat.channels = encoding == pntEncoding::Rgbe
                             ? uint8_t{3}
                             : static_cast<uint8_t>(pntColourChannels(p.sourceFormat));
    rowFormat.bits = static_cast<uint16_t>(32 * rowFormat.channels);
    std::vector<float> samples(static_cast<size_t>(size.width) * rowFormat.channels);
    pntPlane_t sourceRow = p.source, floatRow = p.source, destRow = p.dest;
    floatRow.data = reinterpret_cast<uint8_t*>(samples.data());
    sourceRow.height = floatRow.height = destRow.height = 1;
    for (int32_t y = 0; y < size.height; ++y) {
        sourceRow.data = p.source.data + y * p.sourceStride();
        destRow.data = p.dest.data + y * p.destStride();
        // The nested call goes no deeper: its destination is floating, with as many channels as
        // the source has colours, or three for shared exponents, so it runs a kernel and returns.
        pntConvertReal({sourceRow, p.sourceFormat, floatRow, rowFormat});
        convertFloats({floatRow, rowFormat, destRow, p.destFormat});
    }
}

namespace {

// ----------------------------------------------------------------------------------------- alpha

// The kernel by the encoding of the source and the bits of an alpha sample, or null.
pntAlphaExtract* alphaKernel(pntEncoding encoding, uint32_t bits) {
    // A null entry sends pntExtractAlpha on to the readers, as for 8-bit samples that become
    // single bits or floats.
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

}  // namespace

void pntExtractAlpha(const pntPlanePair& p) {
    // A count of 0 is taken as 1, since channels - 1 would otherwise wrap around.
    const uint32_t channels = std::max<uint32_t>(p.sourceFormat.channels, 1);
    const uint32_t bits = p.destFormat.storedBits();
    if (auto* kernel = alphaKernel(pntEncodingOf(p.sourceFormat), bits)) {
        (*kernel)(channels, p.source.data, p.sourceStride(), p.size(), p.dest.data, p.destStride());
        return;
    }
    // channels - 1 is the stored place of the last sample, which a reversed order does not move.
    // All depths below 8 are written as 1 bit a pixel. Shared exponents have neither kernel nor
    // reader, so they leave the destination unchanged.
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
