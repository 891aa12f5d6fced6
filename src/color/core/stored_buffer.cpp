// The stored form is a header, a block for each plane of a packed image, and the pixels: row after
// row with their padding, plane after plane. Header and blocks take 128 bytes each. Numbers and
// 16-bit samples are big-endian.
#include "color/core/stored_buffer.h"

#include <algorithm>

namespace {

constexpr uint32_t kSignature = CmmSignature("KEL "), kType = 0x104000;
constexpr uint32_t kMostChannels = 32;

using ByteField = std::array<uint8_t, kMostChannels>;  // one value a channel

// One list of fields serves both reading and writing, so the two cannot drift apart. The sizes add
// up to the block: 8 bytes for the first two words, 24 for the next six, 32 for the offsets, 4 for
// the plane count and 60 of filling make 128.
struct Header {
    uint32_t signature = kSignature, type = kType;
    uint32_t channels = 0, width = 0, height = 0, sampleBytes = 0;
    uint32_t pixelStep = 0, rowStep = 0;  // in samples, as the offsets are
    ByteField offsets{};
    uint32_t planes = 0;

    // Hands the fields to `field(pointer, type, count)`, in their stored order.
    template <class Field>
    CmmStatus forEachField(Field field) {
        CMM_TRY(field(&signature, CMM_VALUE_WORD, 1));
        CMM_TRY(field(&type, CMM_VALUE_WORD, 1));
        // When reading, a foreign stream is refused here after eight bytes; when writing, the
        // default values pass.
        if (signature != kSignature || type != kType)
            return CMM_BAD_OBJECT;
        for (uint32_t* word : {&channels, &width, &height, &sampleBytes, &pixelStep, &rowStep})
            CMM_TRY(field(word, CMM_VALUE_WORD, 1));
        CMM_TRY(field(offsets.data(), CMM_VALUE_U8, offsets.size()));
        CMM_TRY(field(&planes, CMM_VALUE_WORD, 1));
        // Written as zeros. When reading, whatever stands there is taken in and dropped, which
        // leaves the stream at the next block.
        uint32_t zeros[15] = {};
        return field(zeros, CMM_VALUE_WORD, std::size(zeros));
    }
};

// Three words, two fields of 32 bytes and 13 words of filling: 12 + 64 + 52 = 128 bytes.
struct PlaneBlock {
    uint32_t channels = 0, rowBytes = 0, bitsPerPixel = 0;
    ByteField bitOffsets{}, bitWidths{};

    template <class Field>
    CmmStatus forEachField(Field field) {
        for (uint32_t* word : {&channels, &rowBytes, &bitsPerPixel})
            CMM_TRY(field(word, CMM_VALUE_WORD, 1));
        for (ByteField* bytes : {&bitOffsets, &bitWidths})
            CMM_TRY(field(bytes->data(), CMM_VALUE_U8, bytes->size()));
        uint32_t zeros[13] = {};
        return field(zeros, CMM_VALUE_WORD, std::size(zeros));
    }
};

// False when a value does not fit a byte.
template <class Values>
bool store(const Values& values, ByteField& field) {
    // The copy narrows and the comparison then finds what was lost: 300 comes back as 44, and -2
    // as 254. There must be no more than 32 values, as the length is not checked here.
    std::ranges::copy(values, field.begin());
    return std::equal(values.begin(), values.end(), field.begin());
}

CmmValueType sampleType(const CmmPixelBuffer& buffer) {
    return buffer.sampleBytes == 2 ? CMM_VALUE_U16 : CMM_VALUE_U8;
}

// The padding is written as zeros: behind the last row there may be none to read.
CmmStatus writeRows(const CmmPixelBuffer& buffer, CmmStream& stream) {
    // Only the used part of the row is overwritten, so the zeros behind it last for all rows. A
    // row of 8 bytes with one pixel of 6 ends in two zeros.
    const size_t used = size_t(buffer.width) * buffer.pixelBytes();
    std::vector<uint8_t> row(size_t(buffer.rowBytes()));
    for (uint32_t y = 0; y < buffer.height; y++) {
        CmmSwapValues(buffer.row(y), row.data(), sampleType(buffer), used / buffer.sampleBytes);
        CMM_TRY(stream.writeAll(row.data(), row.size()));
    }
    return CMM_OK;
}

// No memory is taken for pixels that the stream does not have.
CmmStatus expectRows(CmmStream& stream, uint64_t rowBytes, uint32_t height) {
    // The size is found by seeking to the end; the position is then put back, so the pixels can be
    // read next.
    const uint64_t position = stream.tell();
    CMM_TRY(stream.seek(0, CmmSeek::End));
    const uint64_t left = stream.tell() - position;
    CMM_TRY(stream.seek(int64_t(position), CmmSeek::Start));
    // Dividing avoids a product that could overflow. With 15 bytes left and two rows, 15 / 2 = 7,
    // so rows of 8 bytes are refused.
    return height == 0 || rowBytes <= left / height ? CMM_OK : CMM_READ_FAILED;
}

CmmStatus readInterleaved(CmmPixelBuffer& buffer, const Header& header,
                          std::span<const uint32_t> offsets, CmmStream& stream) {
    const uint64_t pixelBytes = uint64_t(header.pixelStep) * header.sampleBytes;
    const uint64_t rowBytes = uint64_t(header.rowStep) * header.sampleBytes;
    // The limit on pixelBytes is tested before the product, which then multiplies two 32-bit
    // values and fits 64 bits.
    if (pixelBytes == 0 || pixelBytes > UINT32_MAX || header.width * pixelBytes > rowBytes)
        return CMM_INVALID;
    CMM_TRY(expectRows(stream, rowBytes, header.height));
    CMM_TRY(CmmPixelBufferCreate(buffer, {.channels = header.channels,
                                          .width = header.width,
                                          .height = header.height,
                                          .sampleBytes = header.sampleBytes,
                                          .bytesPerPixel = uint32_t(pixelBytes),
                                          .rowStride = rowBytes,
                                          .channelOffsets = offsets,
                                          .ownStorage = true}));
    // Reads whole rows with their padding. The row step counts samples, as does the length asked
    // for here.
    return CmmStreamReadValues(stream, buffer.data, sampleType(buffer),
                               size_t(header.rowStep) * header.height);
}

CmmStatus takeFields(CmmPlaneRecord& plane, const PlaneBlock& block, uint32_t width) {
    plane.bitsPerPixel = block.bitsPerPixel;
    // Four pixels of 16 bits need 64 bits, which a row of 8 bytes just holds.
    if (uint64_t(block.bitsPerPixel) * width > uint64_t(block.rowBytes) * 8)
        return CMM_INVALID;
    for (uint32_t c = 0; c < plane.channels; c++) {
        const uint32_t offset = block.bitOffsets[c], bits = block.bitWidths[c];
        // The offset comes from a byte and `bits` is at most 32 when they are added, so the sum
        // cannot wrap.
        if (bits == 0 || bits > 32 || offset + bits > block.bitsPerPixel)
            return CMM_INVALID;
        plane.bitOffsets[c] = offset;
        plane.bitWidths[c] = int32_t(bits);
    }
    return CMM_OK;
}

CmmStatus readPlanes(CmmPixelBuffer& buffer, const Header& header,
                     std::span<const PlaneBlock> blocks, std::span<const uint32_t> offsets,
                     CmmStream& stream) {
    std::vector<uint32_t> channels, rowBytes;
    uint64_t allChannels = 0, allRowBytes = 0;
    // The sums have 64 bits because the block values are still unchecked and could wrap round 32.
    for (const PlaneBlock& block : blocks) {
        allChannels += channels.emplace_back(block.channels);
        allRowBytes += rowBytes.emplace_back(block.rowBytes);
    }
    // Agreement with the header, which allows 32 channels at most, also bounds each block, and
    // takeFields indexes its 32-byte fields by channel.
    if (allChannels != header.channels ||
        std::ranges::max(offsets) >= allChannels * header.sampleBytes)
        return CMM_INVALID;
    CMM_TRY(expectRows(stream, allRowBytes, header.height));
    CMM_TRY(
        CmmPlanarBufferCreate(buffer, channels, rowBytes, header.width, header.height, offsets));
    // The sample size is not passed to CmmPlanarBufferCreate, so the one it arrives at has to be
    // compared with the stored one.
    if (buffer.sampleBytes != header.sampleBytes)
        return CMM_INVALID;
    for (size_t p = 0; p < blocks.size(); p++) {
        CmmPlaneRecord& plane = buffer.planes[p];
        CMM_TRY(takeFields(plane, blocks[p], header.width));
        // Packed rows are plain bytes and are not swapped, unlike 16-bit samples.
        CMM_TRY(stream.readAll(plane.data, size_t(plane.rowBytes) * header.height));
    }
    return CMM_OK;
}

}  // namespace

// All checks come before the first write, so a refused buffer leaves nothing in the stream.
CmmStatus CmmPixelBufferWrite(const CmmPixelBuffer& buffer, CmmStream& stream) {
    Header header{.channels = buffer.channels,
                  .width = buffer.width,
                  .height = buffer.height,
                  .sampleBytes = buffer.sampleBytes,
                  .pixelStep = buffer.pixelStep,
                  .rowStep = uint32_t(buffer.rowStep),
                  .planes = uint32_t(buffer.planes.size())};
    // The channel count is tested first, since `store` has room for 32 values. A row step that
    // does not survive the cast to 32 bits is refused. The last test looks at all 32 offsets, of
    // which the unused are 0, and so refuses a pixel step of 0 too.
    if (buffer.channels > kMostChannels || header.rowStep != buffer.rowStep ||
        !store(std::span(buffer.channelOffsets).first(buffer.channels), header.offsets) ||
        std::ranges::max(header.offsets) >= buffer.pixelStep)
        return CMM_UNSUPPORTED;
    if (!buffer.packed() && !buffer.data && buffer.height != 0)
        return CMM_INVALID;
    std::vector<PlaneBlock> blocks;
    for (const CmmPlaneRecord& plane : buffer.planes) {
        PlaneBlock block{plane.channels, plane.rowBytes, plane.bitsPerPixel};
        // A negative width marks a field at the low end of its sample; it does not survive the
        // narrowing and is refused here.
        if (!store(plane.bitOffsets, block.bitOffsets) || !store(plane.bitWidths, block.bitWidths))
            return CMM_UNSUPPORTED;
        blocks.push_back(block);
    }

    const auto write = [&](const void* from, CmmValueType type, size_t count) {
        return CmmStreamWriteValues(stream, from, type, count);
    };
    CMM_TRY(header.forEachField(write));
    for (PlaneBlock& block : blocks)
        CMM_TRY(block.forEachField(write));
    for (const CmmPlaneRecord& plane : buffer.planes)
        CMM_TRY(stream.writeAll(plane.data, size_t(plane.rowBytes) * buffer.height));
    return buffer.packed() ? CMM_OK : writeRows(buffer, stream);
}

CmmStatus CmmPixelBufferRead(CmmPixelBuffer& buffer, CmmStream& stream) {
    const auto read = [&](void* to, CmmValueType type, size_t count) {
        return CmmStreamReadValues(stream, to, type, count);
    };
    Header header;
    CMM_TRY(header.forEachField(read));
    // Comes before the blocks are allocated, so a false plane count can ask for 32 of them at
    // most.
    if (header.channels == 0 || header.channels > kMostChannels ||
        header.planes > header.channels || (header.sampleBytes != 1 && header.sampleBytes != 2))
        return CMM_INVALID;
    std::vector<PlaneBlock> blocks(header.planes);
    for (PlaneBlock& block : blocks)
        CMM_TRY(block.forEachField(read));
    std::vector<uint32_t> offsets;
    // Stored offsets count samples and the create functions take bytes: offset 2 of a 16-bit image
    // becomes 4.
    for (uint32_t c = 0; c < header.channels; c++)
        offsets.push_back(header.offsets[c] * header.sampleBytes);

    // Built on the side and moved over only on success, which keeps the caller's buffer as it was
    // after any failure.
    CmmPixelBuffer made;
    CMM_TRY(blocks.empty() ? readInterleaved(made, header, offsets, stream)
                           : readPlanes(made, header, blocks, offsets, stream));
    buffer = std::move(made);
    return CMM_OK;
}
