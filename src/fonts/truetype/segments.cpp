#include "fonts/truetype/segments.h"

// A segment is a key of two letters, a size and the data; key 0xFFFF ends the list. Sizes have 32
// bits, but in headers of kind 1 only those of the segments for vertical text.

namespace {

constexpr std::uint16_t keyOf(const char (&name)[3]) {
    return static_cast<std::uint16_t>(name[0] << 8 | name[1]);
}

}  // namespace

FzenTtSegments fzenTtSegmentsRead(const FzenTtBytes& header, std::uint32_t kind) {
    FzenTtSegments segments{};
    FzenCursor<fzenTtErrorOutside> cursor{header, header.u16(0)};
    for (std::uint16_t key; (key = cursor.u16()) != 0xFFFF;) {
        const bool vertical = key == keyOf("VE") || key == keyOf("VR") || key == keyOf("VT");
        const FzenTtBytes data = cursor.take(kind == 1 && !vertical ? cursor.u16() : cursor.u32());
        if (key == keyOf("GT"))
            segments.tables = data;
        else if (key == keyOf("GC"))
            segments.codeRanges = data;
        else if (key == keyOf("VE") && kind == 3)
            segments.verticalExclusions = data;
        else if (key == keyOf("VR"))
            segments.verticalOrigin = data;
        else if (key == keyOf("VT"))
            segments.verticalForms = data;
    }
    return segments;
}

std::uint16_t fzenTtHeaderAttributes(const FzenTtBytes& header) {
    enum { spacing = 13, pitch = 16, posture = 23, weight = 24, serifStyle = 27, unitsPerEm = 64 };
    const std::uint16_t style = fzenTtStyleFlags(
        header.u8(serifStyle), static_cast<std::int8_t>(header.u8(weight)) > 0, header.u8(posture));
    if (header.u8(spacing) != 0)
        return style;
    const std::uint16_t known = fzenTtPitchFlag(header.u16(unitsPerEm), header.u16(pitch));
    return style | (known ? known : 8);
}
