#pragma once

#include <cstdint>

// Buffers that the scan converter and the outline recorder keep from character to character. They
// come from the work budget, grow when a character needs more, and are freed when the engine is
// left. Nothing in them outlives one character.
struct FzenScanBuffer {
    std::uint8_t* data;
    std::uint32_t size;
};

struct FzenScanBuffers {
    FzenScanBuffer runs;       // monotone edges
    FzenScanBuffer crossings;  // their columns
    FzenScanBuffer active;     // the edges that meet the current row
    FzenScanBuffer trail;      // drop-out pixels
};
