#pragma once

#include <cstdint>
#include <cstdlib>

#include "fonts/core/char_record.h"
#include "fonts/core/meter.h"

// Hints: the edges of stems, fitted to the pixel grid. All points of a glyph then move with the
// edges around them.
//
// Device units are sixteenths of a pixel; scales have 11 fraction bits: device units a font unit.

struct FzenPsWidths {
    std::int32_t count;
    std::int32_t values[12];
};

// Ranges of y in which horizontal edges of many glyphs lie, overshoot included. `flat` is the side
// without overshoot: below it in a bottom zone, above it in a top zone, lies `round`.
struct FzenPsZones {
    std::int32_t count;
    struct Zone {
        std::int32_t round, flat;
    } zones[12];
};

// From BlueValues: the first pair is a bottom zone, the others are top zones. Pairs that touch
// earlier zones are left out.
void fzenPsSetBlueZones(FzenPsZones& zones, const std::int32_t* values, std::int32_t count);
// From OtherBlues: bottom zones.
void fzenPsAddOtherBlues(FzenPsZones& zones, const std::int32_t* values, std::int32_t count);

struct FzenPsEdge {
    std::int32_t font;    // in font units
    std::int32_t device;  // where it goes
    std::int64_t slope;   // 11 fraction bits, from the edge before
};

// The edges of one axis. `scale` 0: the axis is not hinted.
struct FzenPsEdgeTable {
    std::int32_t scale;
    FzenPsWidths snap;  // usual stem widths, device units

    std::int32_t count;
    std::int32_t near;   // where the last search ended
    std::uint64_t work;  // that stems and searches have taken, in steps (FzenMeter)
    FzenPsEdge edges[96];
};

// The hints in force. The owner fills the tables' scales and snap widths and the device zones.
struct FzenPsHints {
    FzenPsEdgeTable x, y;
    FzenPsZones zones;  // device units
    bool prepared;      // edges sorted, slopes current
};

constexpr std::int32_t fzenPsScale(std::int64_t value, std::int32_t scale) {
    return static_cast<std::int32_t>((value * scale + 1024) >> 11);
}

// Forgets all stems. Two edges stay in each table, far outside `box`, the glyph's in font units.
void fzenPsResetHints(FzenPsHints& hints, const FzenBox& box);

// One stem between two edges in font units. Stems beyond the tables' room are ignored.
void fzenPsVStem(FzenPsHints& hints, std::int32_t e1, std::int32_t e2);
void fzenPsHStem(FzenPsHints& hints, std::int32_t e1, std::int32_t e2);

// Three stems, positions and widths, that keep equal widths and distances. Only for tables without
// other stems; ignored unless the outer widths and the distances are equal in the font, too.
void fzenPsVStem3(FzenPsHints& hints, const std::int32_t (&values)[6]);
void fzenPsHStem3(FzenPsHints& hints, const std::int32_t (&values)[6]);

// A stem's width in whole pixels, at least one, by the nearest of the usual widths; keeps the
// sign.
std::int32_t fzenPsSnapStem(std::int32_t width, const FzenPsWidths& snap);

// Comes between the last stem and the first point.
void fzenPsPrepareEdges(FzenPsHints& hints);

// Where a font coordinate goes.
inline std::int32_t fzenPsThroughEdges(FzenPsEdgeTable& table, std::int32_t value) {
    const FzenPsEdge* edges = table.edges;
    // The first edge not below the value; neighbouring points mostly lie between the same edges.
    std::int32_t i = table.near;
    while (i > 0 && edges[i - 1].font >= value)
        --i;
    while (i < table.count && edges[i].font < value)
        ++i;
    table.work += static_cast<std::uint64_t>(std::abs(i - table.near)) * fzenCost::passedEdge;
    table.near = i;
    if (i == table.count)
        return edges[i - 1].device + fzenPsScale(value - edges[i - 1].font, table.scale);
    return edges[i].device -
           static_cast<std::int32_t>(((edges[i].font - value) * edges[i].slope + 1024) >> 11);
}
