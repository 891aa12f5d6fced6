#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/core/memory.h"

// The compressed container: a font file of which any range can be decoded without what lies before
// it. All operations throw FzenFailure: 1050 for a container that is not well-formed, or the error
// of the handle table.

constexpr std::uint16_t fzenRacErrorFormat = 1050;

using FzenRacBytes = FzenBytes<fzenRacErrorFormat>;

// An open container. Its tables stay where they are, in the container's own bytes.
struct FzenRacDecoder {
    static constexpr unsigned quickBits = 10;

    struct Group {
        std::uint32_t first, last;  // codes
        std::uint32_t firstSymbol;
        std::uint8_t length;
    };
    struct Code {
        std::uint32_t symbol;
        std::uint8_t length;  // 0: longer than `quickBits`
    };

    FzenHandleTable* handles;
    FzenRacBytes container;
    FzenRacBytes lengths, pool, checkpoints, backOffsets;
    std::uint32_t* offsets;  // of each string in the pool
    Group* groups;
    std::uint32_t groupCount;
    Code quick[1 << quickBits];  // by the next bits of the stream

    // Ranges lie within this many bytes: the file's, up to the end of its last block.
    std::uint64_t reach() const;
};

// The decoder and all blocks that it gives out are listed in `handles`, which must stay in place:
// freeing the table closes the container, also after a failure.
FzenRacDecoder& fzenRacOpen(FzenContext& context, FzenHandleTable& handles, FzenRacBytes container);

// Decodes `length` bytes of the font file.
void fzenRacRangeRead(const FzenRacDecoder& decoder, std::uint64_t offset, std::uint64_t length,
                      std::uint8_t* to);

// The same into a new block of the handle table; null for length 0.
std::uint8_t* fzenRacRangeGet(FzenContext& context, const FzenRacDecoder& decoder,
                              std::uint64_t offset, std::uint64_t length, FzenBudget budget);

// The same for a range that holds one compact glyph: the block has its ordinary 'glyf' record, and
// `length` becomes the length of that. Null for a glyph without contours.
std::uint8_t* fzenRacBlockGet(FzenContext& context, const FzenRacDecoder& decoder,
                              std::uint64_t offset, std::uint64_t& length, FzenBudget budget);
