// Packed images keep their channels as bit fields, highest bit first. A field is read from and
// written to the bytes that hold it and no others, so that rows and planes may end anywhere.
#include "color/core/pixel_buffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "color/core/numbers.h"

// ---- Layout

namespace {

// The identity order stands when no offsets are given. channels, sampleBytes and flags must be set
// beforehand, since bytes are turned into samples and a layout bit is only added to flags. Three
// 2-byte channels at 4, 2, 0 get positions 2, 1, 0 and CMM_LAYOUT_REVERSED.
CmmStatus setChannelOffsets(CmmPixelBuffer& buffer, std::span<const uint32_t> offsets) {
    const uint32_t channels = buffer.channels;
    for (uint32_t c = 0; c < channels; c++)
        buffer.channelOffsets[c] = int32_t(c);
    if (offsets.empty())
        return CMM_OK;
    if (offsets.size() < channels)
        return CMM_INVALID;
    bool plain = true, mirrored = true;
    for (uint32_t c = 0; c < channels; c++) {
        if (offsets[c] % buffer.sampleBytes != 0 || offsets[c] > INT32_MAX)
            return CMM_INVALID;
        const uint32_t position = offsets[c] / buffer.sampleBytes;
        buffer.channelOffsets[c] = int32_t(position);
        plain &= position == c;
        mirrored &= position == channels - 1 - c;
    }
    if (!plain)
        buffer.flags |= mirrored ? CMM_LAYOUT_REVERSED : CMM_LAYOUT_OFFSETS;
    return CMM_OK;
}

// Bytes from the first to the last one that a row's pixels touch.
uint64_t rowExtent(const CmmPixelBuffer& buffer) {
    const auto last = std::max_element(buffer.channelOffsets.begin(),
                                       buffer.channelOffsets.begin() + buffer.channels);
    // The last pixel counts only to its last channel: width 2, step 3 and offsets 0 to 2 in 1-byte
    // samples give (3 + 2 + 1) * 1 = 6. A width of 0 would wrap; CmmPixelBufferCreate rejects it
    // first.
    return ((buffer.width - 1) * uint64_t(buffer.pixelStep) + uint64_t(*last) + 1) *
           buffer.sampleBytes;
}

}  // namespace

// The result is built aside and moved out at the end, so a failure leaves the caller's buffer as
// it was. Without ownStorage the buffer only points at the data, which must outlive it; null is
// accepted, and CmmPixelBufferSetData can supply pixels later.
CmmStatus CmmPixelBufferCreate(CmmPixelBuffer& buffer, const CmmPixelLayout& layout,
                               const void* data) {
    if (layout.channels == 0 || layout.channels > CMM_MAX_CHANNELS || layout.width == 0)
        return CMM_INVALID;
    uint32_t sampleBytes = layout.sampleBytes;
    uint64_t pixelBytes = layout.bytesPerPixel;
    // Four bytes for 3 channels give 1-byte samples and a spare byte. A pixel with fewer bytes
    // than channels is taken as one sample, which suits channels in separate planes.
    if (sampleBytes == 0)
        sampleBytes = pixelBytes >= layout.channels ? uint32_t(pixelBytes / layout.channels)
                                                    : uint32_t(pixelBytes);
    if (sampleBytes == 0 || sampleBytes > 2)
        return CMM_INVALID;
    if (pixelBytes == 0)
        pixelBytes = uint64_t(layout.channels) * sampleBytes;
    const uint64_t rowBytes = std::max(layout.rowStride, layout.width * pixelBytes);
    // Steps are stored in samples, so pixel and row must both be whole numbers of them.
    if (pixelBytes % sampleBytes != 0 || rowBytes % sampleBytes != 0 || rowBytes > INT64_MAX / 2)
        return CMM_INVALID;
    // Channels in order must lie within the pixel; offsets may lead elsewhere, to other planes.
    if (layout.channelOffsets.empty() && pixelBytes < uint64_t(layout.channels) * sampleBytes)
        return CMM_INVALID;

    CmmPixelBuffer made;
    made.flags = layout.channels | sampleBytes << 8;
    made.channels = layout.channels;
    made.width = layout.width;
    made.height = layout.height;
    made.sampleBytes = sampleBytes;
    made.pixelStep = uint32_t(pixelBytes / sampleBytes);
    made.rowStep = int64_t(rowBytes / sampleBytes);
    CMM_TRY(setChannelOffsets(made, layout.channelOffsets));
    if (layout.ownStorage) {
        uint64_t bytes;
        if (__builtin_mul_overflow(rowBytes, uint64_t(layout.height), &bytes))
            return CMM_TOO_LARGE;
        // Offsets may lead past the row only in the caller's memory; in storage of just rowBytes
        // times height the last row would run out of the allocation.
        if (rowExtent(made) > rowBytes)
            return CMM_INVALID;
        made.storage = std::make_shared<uint8_t[]>(bytes);
        made.storageRows = layout.height;
        made.data = made.storage.get();
        if (data && bytes != 0)
            std::memcpy(made.data, data, bytes);
    } else {
        made.data = static_cast<uint8_t*>(const_cast<void*>(data));
    }
    buffer = std::move(made);
    return CMM_OK;
}

namespace {

// Rows may have padding, so that the depth is the largest usual one that fits.
uint32_t planeDepth(uint64_t bits) {
    // Indexed by the bits available: 3 becomes 2, and 5 to 7 become 4. Zero stays zero, which
    // makes CmmPlanarBufferCreate fail.
    static constexpr uint8_t kSmall[] = {0, 1, 2, 2, 4, 4, 4, 4, 8};
    return bits <= 8 ? kSmall[bits] : uint32_t(bits / 8 * 8);
}

}  // namespace

// A plane's depth comes from its row size and is split evenly among its channels. The buffer's
// data stays null, as pixels are reached through the planes, while its steps describe the unpacked
// row.
CmmStatus CmmPlanarBufferCreate(CmmPixelBuffer& buffer, std::span<const uint32_t> channelCounts,
                                std::span<const uint32_t> rowBytes, uint32_t width, uint32_t height,
                                std::span<const uint32_t> channelOffsets) {
    if (channelCounts.empty() || channelCounts.size() != rowBytes.size() || width == 0)
        return CMM_INVALID;
    CmmPixelBuffer made;
    made.width = width;
    made.height = height;
    made.sampleBytes = 1;
    uint64_t channels = 0, imageRowBytes = 0;
    for (size_t p = 0; p < channelCounts.size(); p++) {
        CmmPlaneRecord plane;
        plane.channels = channelCounts[p];
        plane.rowBytes = rowBytes[p];
        plane.bitsPerPixel = planeDepth(uint64_t(rowBytes[p]) * 8 / width);
        channels += plane.channels;
        imageRowBytes += plane.rowBytes;
        // Tested before the division below, which a plane without channels would break.
        if (plane.channels == 0 || channels > CMM_MAX_CHANNELS)
            return CMM_INVALID;
        // The remainder stays unused at the pixel's low end: 32 bits for 5 channels give fields of
        // 6 and 2 spare bits.
        const uint32_t fieldBits = plane.bitsPerPixel / plane.channels;
        if (fieldBits == 0 || fieldBits > 32)
            return CMM_INVALID;
        // One deep plane makes the samples of the whole image 2 bytes; fields of shallower planes
        // then fill the top of 16 bits.
        if (fieldBits > 8)
            made.sampleBytes = 2;
        for (uint32_t c = 0; c < plane.channels; c++) {
            plane.bitOffsets.push_back(c * fieldBits);
            plane.bitWidths.push_back(int32_t(fieldBits));
        }
        made.planes.push_back(std::move(plane));
    }
    made.channels = uint32_t(channels);
    made.flags = made.channels | made.sampleBytes << 8;
    if (made.planes.size() > 1)
        made.flags |= CMM_LAYOUT_PLANES;
    made.pixelStep = made.channels;
    made.rowStep = int64_t(channels * width);
    // Follows the loop because offsets are divided by sampleBytes, which any plane may raise.
    CMM_TRY(setChannelOffsets(made, channelOffsets));

    uint64_t bytes;
    if (__builtin_mul_overflow(imageRowBytes, uint64_t(height), &bytes))
        return CMM_TOO_LARGE;
    made.storage = std::make_shared<uint8_t[]>(bytes);
    made.storageRows = height;
    uint8_t* next = made.storage.get();
    for (CmmPlaneRecord& plane : made.planes) {
        plane.data = next;
        next += uint64_t(plane.rowBytes) * height;
    }
    buffer = std::move(made);
    return CMM_OK;
}

// A plain copy still shares storage, so new storage is filled and each pointer moved to the same
// distance from its start. Without storage the clone goes on pointing at the same outside pixels.
CmmPixelBuffer CmmPixelBufferClone(const CmmPixelBuffer& buffer) {
    CmmPixelBuffer copy = buffer;
    if (!buffer.storage)
        return copy;
    // Sized by storageRows, not height, because CmmPixelBufferSetData may have lowered height
    // while the other rows still exist.
    uint64_t bytes = 0;
    for (const CmmPlaneRecord& plane : buffer.planes)
        bytes += uint64_t(plane.rowBytes) * buffer.storageRows;
    if (!buffer.packed())
        bytes = uint64_t(buffer.rowBytes()) * buffer.storageRows;
    copy.storage = std::make_shared<uint8_t[]>(bytes);
    if (bytes != 0)
        std::memcpy(copy.storage.get(), buffer.storage.get(), bytes);
    const auto moved = [&](uint8_t* old) {
        return old ? copy.storage.get() + (old - buffer.storage.get()) : nullptr;
    };
    copy.data = moved(buffer.data);
    for (CmmPlaneRecord& plane : copy.planes)
        plane.data = moved(plane.data);
    return copy;
}

CmmStatus CmmPixelBufferSetData(CmmPixelBuffer& buffer, uint32_t height, const void* data) {
    if (!data || buffer.channels == 0)
        return CMM_INVALID;
    if (!buffer.storage) {
        buffer.height = height;
        (buffer.packed() ? buffer.planes[0].data : buffer.data) =
            static_cast<uint8_t*>(const_cast<void*>(data));
        return CMM_OK;
    }
    // The limit is the allocation, not the current height, so a buffer cut to 1 row can grow back
    // to storageRows.
    if (height > buffer.storageRows)
        return CMM_INVALID;
    buffer.height = height;
    if (height == 0)
        return CMM_OK;
    const uint8_t* from = static_cast<const uint8_t*>(data);
    if (!buffer.packed())
        std::memcpy(buffer.data, from, uint64_t(buffer.rowBytes()) * height);
    // The data are read as planes of height rows each, end to end. The stored planes stay
    // storageRows apart, so with fewer rows one copy of the whole would misplace the later planes.
    for (const CmmPlaneRecord& plane : buffer.planes) {
        std::memcpy(plane.data, from, uint64_t(plane.rowBytes) * height);
        from += uint64_t(plane.rowBytes) * height;
    }
    return CMM_OK;
}

CmmDigest CmmPixelBufferDigest(const CmmPixelBuffer& buffer) {
    CmmMd5Stream stream;
    const auto add = [&](uint64_t value) { stream.write(&value, sizeof value); };
    add(buffer.channels);
    add(buffer.width);
    add(buffer.height);
    add(buffer.sampleBytes);
    add(buffer.pixelStep);
    add(uint64_t(buffer.rowStep));
    add(buffer.planes.size());
    for (const CmmPlaneRecord& plane : buffer.planes) {
        add(plane.channels);
        add(plane.rowBytes);
        add(plane.bitsPerPixel);
        // The cast keeps a negative width from spreading its sign over the offset: 4 and -4 give
        // 0x00000004FFFFFFFC.
        for (uint32_t c = 0; c < plane.channels; c++)
            add(uint64_t(plane.bitOffsets[c]) << 32 | uint32_t(plane.bitWidths[c]));
    }
    for (uint32_t c = 0; c < buffer.channels; c++)
        add(uint64_t(buffer.channelOffsets[c]));
    return stream.digest();
}

// ---- Packed rows

namespace {

// Up to 16 bits that start at a bit position, read from the bytes that hold them.
uint32_t readBits(const uint8_t* row, uint64_t position, uint32_t count) {
    const uint8_t* byte = row + position / 8;
    // Counted from the start of the first byte. For position 13 and count 6 it is 5 + 6 = 11, so
    // two bytes are read and shifted right by 5. At most 7 + 16 = 23 bits matter, which fit in
    // three bytes.
    const uint32_t end = uint32_t(position % 8) + count;
    uint32_t bits = 0;
    for (uint32_t read = 0; read < end; read += 8)
        bits = bits << 8 | *byte++;
    // The outer remainder turns a shift of 8 into 0 when the field ends on a byte boundary.
    return bits >> ((8 - end % 8) % 8) & ((1u << count) - 1);
}

// Value and mask are lined up with the end of the last byte, then written backwards a byte at a
// time. For position 6, count 4 and value 0xB the shift is 6 and the mask 0x3C0: the second byte
// takes 0xC0 under mask 0xC0, the first 0x02 under mask 0x03. Value bits above count are dropped.
void writeBits(uint8_t* row, uint64_t position, uint32_t count, uint32_t value) {
    uint8_t* first = row + position / 8;
    const uint32_t end = uint32_t(position % 8) + count;
    const uint32_t shift = (8 - end % 8) % 8;
    uint32_t mask = ((1u << count) - 1) << shift;
    uint32_t bits = value << shift;
    for (uint8_t* byte = first + (end + 7) / 8; byte-- != first; mask >>= 8, bits >>= 8)
        *byte = uint8_t((*byte & ~mask) | (bits & mask));
}

// Which bits of a field a sample holds, and where in the sample.
struct Field {
    uint64_t position;  // of the first pixel
    uint32_t bits;
    uint32_t shift;
};

// A positive width keeps the field's highest bits and puts them at the sample's top: 4 bits 0x5
// become 0x50 in an 8-bit sample. A negative one keeps the lowest bits at the sample's bottom: -12
// in 8 bits starts 4 bits later with shift 0.
Field fieldOf(const CmmPlaneRecord& plane, uint32_t c, uint32_t sampleBits) {
    const int32_t width = plane.bitWidths[c];
    const uint32_t size = uint32_t(std::abs(width));
    // Also keeps the count within the 16 bits that readBits can take, though a field may have 32.
    const uint32_t bits = std::min(size, sampleBits);
    if (width > 0)
        return {plane.bitOffsets[c], bits, sampleBits - bits};
    return {plane.bitOffsets[c] + uint64_t(size - bits), bits, 0};
}

// Walks the row once per channel, so the field is worked out once for each. channel runs on across
// planes: the first channel of the second plane follows the last of the first.
template <class Sample>
void unpackRow(const CmmPixelBuffer& buffer, uint32_t y, Sample* samples) {
    uint32_t channel = 0;
    for (const CmmPlaneRecord& plane : buffer.planes) {
        const uint8_t* row = plane.data + uint64_t(plane.rowBytes) * y;
        for (uint32_t c = 0; c < plane.channels; c++, channel++) {
            const Field field = fieldOf(plane, c, 8 * sizeof(Sample));
            uint64_t position = field.position;
            Sample* to = samples + channel;
            for (uint32_t x = 0; x < buffer.width; x++) {
                *to = Sample(readBits(row, position, field.bits) << field.shift);
                position += plane.bitsPerPixel;
                to += buffer.channels;
            }
        }
    }
}

// The shift cuts low bits that the field has no room for, without rounding: 0x5F goes into a 4-bit
// field as 5. Where a field is wider than the sample, its other bits keep what they had.
template <class Sample>
void packRow(const CmmPixelBuffer& buffer, uint32_t y, const Sample* samples) {
    uint32_t channel = 0;
    for (const CmmPlaneRecord& plane : buffer.planes) {
        uint8_t* row = plane.data + uint64_t(plane.rowBytes) * y;
        for (uint32_t c = 0; c < plane.channels; c++, channel++) {
            const Field field = fieldOf(plane, c, 8 * sizeof(Sample));
            uint64_t position = field.position;
            const Sample* from = samples + channel;
            for (uint32_t x = 0; x < buffer.width; x++) {
                writeBits(row, position, field.bits, uint32_t(*from) >> field.shift);
                position += plane.bitsPerPixel;
                from += buffer.channels;
            }
        }
    }
}

}  // namespace

// row is not checked against height. An image without planes leaves samples as it was. With 2-byte
// samples the pointer must be aligned for uint16_t.
void CmmPixelUnpack(const CmmPixelBuffer& buffer, uint32_t row, void* samples) {
    if (buffer.sampleBytes == 2)
        unpackRow(buffer, row, static_cast<uint16_t*>(samples));
    else
        unpackRow(buffer, row, static_cast<uint8_t*>(samples));
}

void CmmPixelPack(const CmmPixelBuffer& buffer, uint32_t row, const void* samples) {
    if (buffer.sampleBytes == 2)
        packRow(buffer, row, static_cast<const uint16_t*>(samples));
    else
        packRow(buffer, row, static_cast<const uint8_t*>(samples));
}

// ---- Sample arrays

namespace {

// Each side advances by its own channels while only the shared ones are converted. From 3 channels
// to 4, the fourth of each entry keeps its old value.
template <class From, class To, class Convert>
void convertEach(const CmmSampleArray& source, const CmmSampleArray& destination, Convert convert) {
    const From* from = static_cast<const From*>(source.data);
    To* to = static_cast<To*>(destination.data);
    const uint32_t channels = std::min(source.channels, destination.channels);
    const uint32_t count = std::min(source.count, destination.count);
    for (uint32_t i = 0; i < count; i++) {
        for (uint32_t c = 0; c < channels; c++)
            to[c] = convert(from[c]);
        from += source.channels;
        to += destination.channels;
    }
}

// The value that stands for 255, for samples on the scale of 0 to 255.
double fullScale(const CmmSampleArray& array) {
    uint32_t bits = array.bits;
    switch (array.type) {
        case CMM_VALUE_FIXED:
            return std::ldexp(1.0, int(std::min(bits, 31u)));
        case CMM_VALUE_S15F16:
            return 65536.0;
        case CMM_VALUE_S8:
        case CMM_VALUE_S16:
            // The sign takes one bit: 8 bits give 127, 16 give 32767.
            bits = bits == 0 ? CmmValueBytes(array.type) * 8 - 1 : bits;
            break;
        default:
            bits = bits == 0 ? CmmValueBytes(array.type) * 8 : bits;
    }
    return std::ldexp(1.0, int(std::min(bits, 32u))) - 1.0;
}

template <class From>
CmmStatus toFloats(const CmmSampleArray& source, const CmmSampleArray& destination) {
    // Multiplying before dividing, in double, lets full scale come out exact: 4095 of 12 bits is
    // 4095 * 255 / 4095 = 255.
    const double scale = fullScale(source);
    convertEach<From, float>(source, destination, [=](From v) { return float(v * 255.0 / scale); });
    return CMM_OK;
}

template <class To>
CmmStatus fromFloats(const CmmSampleArray& source, const CmmSampleArray& destination) {
    const double scale = fullScale(destination);
    // Fixed-point numbers may pass 1.0 and use the whole range of their type, so they skip the
    // symmetric clip below.
    if (destination.type == CMM_VALUE_FIXED || destination.type == CMM_VALUE_S15F16) {
        convertEach<float, To>(source, destination,
                               [=](float v) { return CmmToInteger<To>(v * scale / 255.0); });
        return CMM_OK;
    }
    // Signed samples are symmetric: the lowest value of their type is not used.
    constexpr double limit = double(std::numeric_limits<To>::max());
    convertEach<float, To>(source, destination, [=](float v) {
        // A NaN passes through std::min, as its comparison is false, and is left to CmmToInteger.
        const double scaled = std::min(v * scale / 255.0, limit);
        // The half is added away from zero, so 254.6 becomes 255.1 and ends as 255. The lower clip
        // comes after it: -300 as CMM_VALUE_S8 scales to about -149.4 and ends at -127.
        return CmmToInteger<To>(scaled < 0 ? std::max(scaled - 0.5, -limit) : scaled + 0.5);
    });
    return CMM_OK;
}

// Repetition maps full scale to full scale, where a shift would not: 0xFF becomes 0xFFFF, not
// 0xFF00. Narrowing does not round, so 0x12FF becomes 0x12.
template <class From>
CmmStatus betweenIntegers(const CmmSampleArray& source, const CmmSampleArray& destination) {
    // Every integer is widened to 32 bits by repetition, then cut from the top.
    constexpr uint32_t widen = sizeof(From) == 1 ? 0x01010101 : sizeof(From) == 2 ? 0x00010001 : 1;
    switch (destination.type) {
        case CMM_VALUE_U8:
            convertEach<From, uint8_t>(source, destination,
                                       [](From v) { return uint8_t(v * widen >> 24); });
            return CMM_OK;
        case CMM_VALUE_U16:
            convertEach<From, uint16_t>(source, destination,
                                        [](From v) { return uint16_t(v * widen >> 16); });
            return CMM_OK;
        case CMM_VALUE_U32:
            convertEach<From, uint32_t>(source, destination, [](From v) { return v * widen; });
            return CMM_OK;
        default:
            return CMM_UNSUPPORTED;
    }
}

template <class Value>
CmmStatus copyValues(const CmmSampleArray& source, const CmmSampleArray& destination) {
    convertEach<Value, Value>(source, destination, [](Value v) { return v; });
    return CMM_OK;
}

}  // namespace

// The order of the cases matters: equal types are copied, then a float destination is served, then
// integer sources, and what is left has a float source. Signed and fixed-point values are
// therefore converted only to or from float.
CmmStatus CmmSamplesConvert(const CmmSampleArray& source, const CmmSampleArray& destination) {
    if (source.data == destination.data && source.type == destination.type)
        return CMM_OK;
    if (source.type == destination.type) {
        switch (CmmValueBytes(source.type)) {
            case 1:
                return copyValues<uint8_t>(source, destination);
            case 2:
                return copyValues<uint16_t>(source, destination);
            case 4:
                return copyValues<uint32_t>(source, destination);
            default:
                return copyValues<uint64_t>(source, destination);
        }
    }
    if (destination.type == CMM_VALUE_FLOAT) {
        switch (source.type) {
            case CMM_VALUE_U8:
                return toFloats<uint8_t>(source, destination);
            case CMM_VALUE_S8:
                return toFloats<int8_t>(source, destination);
            case CMM_VALUE_U16:
                return toFloats<uint16_t>(source, destination);
            case CMM_VALUE_S16:
                return toFloats<int16_t>(source, destination);
            case CMM_VALUE_U32:
                return toFloats<uint32_t>(source, destination);
            case CMM_VALUE_FIXED:
            case CMM_VALUE_S15F16:
                return toFloats<int32_t>(source, destination);
            default:
                return CMM_UNSUPPORTED;
        }
    }
    switch (source.type) {
        case CMM_VALUE_U8:
            return betweenIntegers<uint8_t>(source, destination);
        case CMM_VALUE_U16:
            return betweenIntegers<uint16_t>(source, destination);
        case CMM_VALUE_U32:
            return betweenIntegers<uint32_t>(source, destination);
        case CMM_VALUE_FLOAT:
            break;
        default:
            return CMM_UNSUPPORTED;
    }
    switch (destination.type) {
        case CMM_VALUE_U8:
            return fromFloats<uint8_t>(source, destination);
        case CMM_VALUE_S8:
            return fromFloats<int8_t>(source, destination);
        case CMM_VALUE_U16:
            return fromFloats<uint16_t>(source, destination);
        case CMM_VALUE_S16:
            return fromFloats<int16_t>(source, destination);
        case CMM_VALUE_U32:
            return fromFloats<uint32_t>(source, destination);
        case CMM_VALUE_FIXED:
        case CMM_VALUE_S15F16:
            return fromFloats<int32_t>(source, destination);
        default:
            return CMM_UNSUPPORTED;
    }
}
