#include "fonts/own/packed_font.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "fonts/own/packed_glyph.h"

// The file is cut into strings of a dictionary, and each string is one symbol of a canonical prefix
// code. For every 128 bytes of the file a checkpoint says where in the bit stream the string that
// holds the first of them is coded, and how many bytes before it that string starts.
//
//   'R' 'A' 'C' 3, length of the container, length of the file
//   strings      count, a length byte each, width of an offset (0: they follow each other), offsets
//   pool         size, bytes
//   code groups  count byte; their code lengths, first codes, last codes
//   checkpoints  count, bit positions, a back-offset byte each
//   a value that nothing needs; the stream
//
// Numbers are 32 bits and big-endian unless they are said to be bytes.

namespace {

constexpr std::uint32_t signature = 0x52414303;
constexpr std::uint64_t blockSize = 128;

using Cursor = FzenCursor<fzenRacErrorFormat>;
using Group = FzenRacDecoder::Group;

void require(bool wellFormed) {
    if (!wellFormed)
        throw FzenFailure{fzenRacErrorFormat};
}

template <class Record>
Record* listedRecords(FzenContext& context, FzenHandleTable& handles, std::uint64_t count,
                      FzenBudget budget) {
    void* block = fzenHandleAdd(context, handles, count * sizeof(Record), budget);
    if (!block && count)
        throw FzenFailure{static_cast<std::uint16_t>(handles.error)};
    return static_cast<Record*>(block);
}

void readDictionary(FzenContext& context, FzenRacDecoder& decoder, Cursor& cursor) {
    const std::uint32_t count = cursor.u32();
    decoder.lengths = cursor.take(count);
    const unsigned width = cursor.u8();
    require(count != 0 && width <= 4);
    FzenBitCursor<fzenRacErrorFormat> stored{cursor.take(std::uint64_t{count} * width)};
    decoder.pool = cursor.take(cursor.u32());
    decoder.offsets =
        listedRecords<std::uint32_t>(context, *decoder.handles, count, FzenBudget::font);
    std::uint32_t next = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        decoder.offsets[i] = width ? stored.take(8 * width) : next;
        require(decoder.pool.has(decoder.offsets[i], decoder.lengths.data[i]));
        next = decoder.offsets[i] + decoder.lengths.data[i];
    }
}

void readGroups(FzenContext& context, FzenRacDecoder& decoder, Cursor& cursor) {
    const unsigned count = decoder.groupCount = cursor.u8();
    require(count != 0);
    const FzenRacBytes lengths = cursor.take(count);
    const FzenRacBytes firsts = cursor.take(4 * count);
    const FzenRacBytes lasts = cursor.take(4 * count);
    decoder.groups = listedRecords<Group>(context, *decoder.handles, count, FzenBudget::font);
    std::uint64_t symbols = 0;
    for (unsigned i = 0; i < count; ++i) {
        const Group group{firsts.u32(4 * i), lasts.u32(4 * i), static_cast<std::uint32_t>(symbols),
                          lengths.u8(i)};
        require(group.length >= (i ? lengths.u8(i - 1) : 1) && group.length <= 32 &&
                group.first <= group.last && std::uint64_t{group.last} >> group.length == 0);
        symbols += std::uint64_t{group.last} - group.first + 1;
        require(symbols <= decoder.lengths.size);
        decoder.groups[i] = group;
    }
}

void buildQuickTable(FzenRacDecoder& decoder) {
    FzenRacDecoder::Code* entry = decoder.quick;
    for (const Group* group = decoder.groups; group != decoder.groups + decoder.groupCount;
         ++group) {
        if (group->length > FzenRacDecoder::quickBits)
            return;
        for (std::uint32_t i = 0; i <= group->last - group->first; ++i) {
            const std::ptrdiff_t count = std::min<std::ptrdiff_t>(
                1 << (FzenRacDecoder::quickBits - group->length), std::end(decoder.quick) - entry);
            entry = std::fill_n(entry, count,
                                FzenRacDecoder::Code{group->firstSymbol + i, group->length});
        }
    }
}

// The 32 bits from a position on; those beyond the container are 0.
std::uint32_t fzenRacWordRead(const FzenRacBytes& container, std::uint64_t position) {
    std::uint64_t bits = 0;
    for (std::uint64_t byte = position / 8; byte < position / 8 + 5; ++byte)
        bits = bits << 8 | (byte < container.size ? container.data[byte] : 0);
    return static_cast<std::uint32_t>(bits >> (8 - position % 8));
}

// Bits that are no code stand for symbol 0.
std::uint32_t fzenRacSymbol(const FzenRacDecoder& decoder, std::uint64_t& position) {
    const std::uint32_t next = fzenRacWordRead(decoder.container, position);
    const FzenRacDecoder::Code quick = decoder.quick[next >> (32 - FzenRacDecoder::quickBits)];
    if (quick.length) {
        position += quick.length;
        return quick.symbol;
    }
    const auto codeIn = [next](const Group& group) { return next >> (32 - group.length); };
    const Group* const begin = decoder.groups;
    const Group* const end = begin + decoder.groupCount;
    const Group* group =
        std::partition_point(begin, end, [&](const Group& g) { return codeIn(g) > g.last; });
    if (group == end || codeIn(*group) < group->first) {
        position += end[-1].length;
        return 0;
    }
    position += group->length;
    return group->firstSymbol + (codeIn(*group) - group->first);
}

// Runs `fill` on a new block, which goes back when that fails.
template <class Fill>
std::uint8_t* filledBlock(FzenContext& context, FzenHandleTable& handles, std::uint64_t size,
                          FzenBudget budget, Fill fill) {
    auto* block = listedRecords<std::uint8_t>(context, handles, size, budget);
    try {
        if (block)
            fill(block);
    } catch (const FzenFailure&) {
        fzenHandleFree(context, handles, block);
        throw;
    }
    return block;
}

}  // namespace

std::uint64_t FzenRacDecoder::reach() const {
    return backOffsets.size * blockSize;
}

FzenRacDecoder& fzenRacOpen(FzenContext& context, FzenHandleTable& handles,
                            FzenRacBytes container) {
    require(container.u32(0) == signature);
    FzenRacDecoder& decoder = *listedRecords<FzenRacDecoder>(context, handles, 1, FzenBudget::font);
    decoder.handles = &handles;
    decoder.container = container.upTo(0, container.u32(4));
    Cursor cursor{decoder.container, 12};
    readDictionary(context, decoder, cursor);
    readGroups(context, decoder, cursor);
    const std::uint64_t blocks = cursor.u32();
    decoder.checkpoints = cursor.take(4 * blocks);
    decoder.backOffsets = cursor.take(blocks);
    buildQuickTable(decoder);
    return decoder;
}

void fzenRacRangeRead(const FzenRacDecoder& decoder, std::uint64_t offset, std::uint64_t length,
                      std::uint8_t* to) {
    if (length == 0)
        return;
    require(offset + length <= decoder.reach());
    const std::uint64_t block = offset / blockSize;
    std::uint64_t position = decoder.checkpoints.u32(4 * block);
    std::uint64_t skip = offset % blockSize + decoder.backOffsets.u8(block);
    while (length) {
        const std::uint32_t symbol = fzenRacSymbol(decoder, position);
        const std::uint64_t size = decoder.lengths.data[symbol];
        require(size != 0);  // or the stream might never get on
        const std::uint64_t skipped = std::min(skip, size);
        const std::uint64_t count = std::min(size - skipped, length);
        std::memcpy(to, decoder.pool.data + decoder.offsets[symbol] + skipped, count);
        skip -= skipped;
        to += count;
        length -= count;
    }
}

std::uint8_t* fzenRacRangeGet(FzenContext& context, const FzenRacDecoder& decoder,
                              std::uint64_t offset, std::uint64_t length, FzenBudget budget) {
    return filledBlock(context, *decoder.handles, length, budget,
                       [&](std::uint8_t* to) { fzenRacRangeRead(decoder, offset, length, to); });
}

std::uint8_t* fzenRacBlockGet(FzenContext& context, const FzenRacDecoder& decoder,
                              std::uint64_t offset, std::uint64_t& length, FzenBudget budget) {
    std::uint8_t* record = nullptr;
    const auto expand = [&](std::uint8_t* bytes) {
        fzenRacRangeRead(decoder, offset, length, bytes);
        const FzenRacBytes compact{bytes, length};
        length = fzenRacGlyphExpand(compact, nullptr);
        record = filledBlock(context, *decoder.handles, length, budget,
                             [&](std::uint8_t* to) { fzenRacGlyphExpand(compact, to); });
    };
    fzenHandleFree(context, *decoder.handles,
                   filledBlock(context, *decoder.handles, length, budget, expand));
    return record;
}
