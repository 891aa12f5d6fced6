#pragma once

#include "fonts/truetype/test_font_builder.h"

// For tests: packs a file into a compressed container.

// The dictionary has every byte by itself, and before those, two runs of zeros. The runs have codes
// of 2 bits; the bytes have 8 bits, 10 or 12.
inline FontFile containerOf(const FontFile& file, bool storesOffsets = false) {
    constexpr int runs[] = {6, 3};
    struct Group {
        int length, first, count;
    };
    constexpr Group groups[] = {{2, 0, 2}, {8, 128, 64}, {10, 768, 128}, {12, 3584, 64}};

    FontBytes head{'R', 'A', 'C', 3, 0, 0, 0, 0};
    head.u32(static_cast<std::uint32_t>(file.size())).u32(258).u8(runs[0]).u8(runs[1]);
    head.resize(head.size() + 256, 1);
    // With stored offsets the runs lie behind the bytes, and within each other.
    FontBytes pool;
    for (int byte = 0; byte < 256; ++byte)
        pool.u8(byte);
    head.u8(storesOffsets ? 2 : 0);
    FontBits offsets;
    for (int symbol = 0; storesOffsets && symbol < 258; ++symbol)
        offsets.put(symbol < 2 ? 256 : symbol - 2, 16);
    pool.insert(storesOffsets ? pool.end() : pool.begin(), runs[0] + runs[1], 0);
    head.add(offsets.bytes).u32(pool.length()).add(pool).u8(std::size(groups));
    for (const Group& group : groups)
        head.u8(group.length);
    for (const Group& group : groups)
        head.u32(group.first);
    for (const Group& group : groups)
        head.u32(group.first + group.count - 1);
    const int blocks = static_cast<int>(file.size() + 127) / 128;
    head.u32(blocks);

    const int streamStart = 8 * (head.length() + 5 * blocks + 4);
    FontBits stream;
    FontBytes backOffsets;
    for (auto at = file.begin(); at != file.end();) {
        const auto zeros = std::find_if(at, file.end(), [](int byte) { return byte; }) - at;
        int symbol = zeros >= runs[0] ? 0 : zeros >= runs[1] ? 1 : 2 + *at;
        const int length = symbol < 2 ? runs[symbol] : 1;
        if (const auto back = 128 * backOffsets.length() - (at - file.begin()); back < length) {
            head.u32(streamStart + stream.count);
            backOffsets.u8(static_cast<int>(back));
        }
        const Group* group = groups;
        for (; symbol >= group->count; ++group)
            symbol -= group->count;
        stream.put(group->first + symbol, group->length);
        at += length;
    }
    head.add(backOffsets).u32(0).add(stream.bytes);
    head.set16(4, head.length() >> 16);
    head.set16(6, head.length());
    return head;
}
