/*
 * Maps the engine's many status codes to a few result numbers through a table of inclusive ranges.
 */
#include "color/core/object.h"

int32_t CmmResultFromError(CmmStatus status) {
    struct Range {
        uint32_t first, last;
        int32_t result;
    };
    static constexpr Range kRanges[] = {
        {0x10200000, 0x10200000, 1}, {0x10202000, 0x10205000, 2}, {0x10206000, 0x10208000, 3},
        {0x10209000, 0x10209000, 4}, {0x1020a000, 0x1020a000, 5}, {0x1020b000, 0x1020c000, 6},
        {0x10400000, 0x1040a000, 7},
    };
    if (status == CMM_OK)
        return 0;
    // CMM_BAD_TEXT, 0x10207000, lies in the third range and gives 3; CMM_INVALID, 0x1020d000, lies
    // in none and gives 9.
    for (const Range& range : kRanges) {
        if (status >= range.first && status <= range.last && status % 0x1000 == 0)
            return range.result;
    }
    return 9;
}
