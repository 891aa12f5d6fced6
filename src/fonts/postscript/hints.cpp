/*
 * Collects the edges of stems for each axis and makes of them a piecewise linear map from font
 * units to device units. The stem functions append edges in any order; fzenPsPrepareEdges then
 * sorts them and computes the slopes that fzenPsThroughEdges needs. fzenPsResetHints comes before
 * the first stem, since its two far edges keep the tables from being empty. Scales, snap widths
 * and zones have to be in place even before that, because entering a stem reads them.
 */
#include "fonts/postscript/hints.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

// A stem's first edge goes to the pixel grid, by way of an alignment zone if it is horizontal; its
// second edge follows at the stem's width in whole pixels. A stem that shares an edge with an
// earlier one starts from there. No two edges go to the same place.

namespace {

constexpr std::int32_t pixel = 16;

constexpr std::int32_t toGrid(std::int32_t value) {
    // Halves go up, below zero as well: 23 becomes 16, 24 becomes 32, -24 becomes -16.
    return (value + pixel / 2) & -pixel;
}

FzenPsEdge* findFont(FzenPsEdgeTable& table, std::int32_t font) {
    for (std::int32_t i = 0; i < table.count; ++i)
        if (table.edges[i].font == font)
            return &table.edges[i];
    return nullptr;
}

FzenPsEdge* findDevice(FzenPsEdgeTable& table, std::int32_t device) {
    for (std::int32_t i = 0; i < table.count; ++i)
        if (table.edges[i].device == device)
            return &table.edges[i];
    return nullptr;
}

void enter(FzenPsEdgeTable& table, std::int32_t font, std::int32_t device) {
    // An edge is dropped without notice when the table is full or its device position is taken.
    // The slope is provisional until prepare computes it.
    if (table.count < static_cast<std::int32_t>(std::size(table.edges)) &&
        !findDevice(table, device))
        table.edges[table.count++] = {font, device, 0};
}

// Like enter, but the new edge takes the place of one that goes to the same place.
void place(FzenPsEdgeTable& table, std::int32_t font, std::int32_t device) {
    if (FzenPsEdge* edge = findDevice(table, device))
        edge->font = font;
    else
        enter(table, font, device);
}

std::int32_t snapped(const FzenPsEdgeTable& table, std::int32_t from, std::int32_t to) {
    // The sign tells on which side of `from` the other edge goes. Even a distance of 0 becomes a
    // whole pixel, so callers check for equal edges themselves.
    return fzenPsSnapStem(fzenPsScale(std::int64_t{to} - from, table.scale), table.snap);
}

// True when the stem needs nothing more: one of its edges, or both, were in the table.
bool joinStem(FzenPsEdgeTable& table, std::int32_t e1, std::int32_t e2) {
    const FzenPsEdge* first = findFont(table, e1);
    const FzenPsEdge* second = findFont(table, e2);
    // Only the missing edge is added, at the snapped distance from the shared one; the shared edge
    // stays where the earlier stem put it.
    if (first && !second)
        enter(table, e2, first->device + snapped(table, e1, e2));
    else if (second && !first)
        enter(table, e1, second->device + snapped(table, e2, e1));
    return first || second;
}

// The zone that holds an edge whose stem leaves on the flat side.
const FzenPsZones::Zone* zoneOf(const FzenPsZones& zones, std::int32_t edge, std::int32_t other) {
    for (std::int32_t i = 0; i < zones.count; ++i) {
        const FzenPsZones::Zone& zone = zones.zones[i];
        // With round -3 and flat 0, a stem from -2 up to 40 matches, but one from -2 down to -40
        // does not. A stem that lies wholly within the zone matches neither way.
        const bool bottom = zone.round <= edge && edge <= zone.flat && other > zone.flat;
        const bool top = zone.flat <= edge && edge <= zone.round && other < zone.flat;
        if (bottom || top)
            return &zone;
    }
    return nullptr;
}

// Overshoot shows from half a pixel on.
std::int32_t alignTo(const FzenPsZones::Zone& zone, std::int32_t edge) {
    // Flat has precedence. With flat 100 and round 110, an edge at 106 goes to 96 along with flat,
    // while one at 108 goes to 112 along with round.
    if (std::abs(zone.flat - edge) < pixel / 2)
        return toGrid(zone.flat);
    if (std::abs(zone.round - edge) < pixel / 2)
        return toGrid(zone.round);
    return toGrid(edge);
}

void stem3(FzenPsHints& hints, FzenPsEdgeTable& table, const std::int32_t (&values)[6]) {
    struct Stem {
        std::int32_t position, width;
    } s[3] = {{values[0], values[1]}, {values[2], values[3]}, {values[4], values[5]}};
    std::sort(s, s + 3, [](const Stem& a, const Stem& b) { return a.position < b.position; });
    const std::int32_t gap = s[1].position - s[0].width - s[0].position;
    // The two edges are the far ones from fzenPsResetHints. Returning here leaves the table and
    // `prepared` untouched. The sort above matters because the gaps are taken between neighbours.
    if (table.count != 2 || s[0].width != s[2].width ||
        gap != s[2].position - s[1].width - s[1].position)
        return;

    // Each size is snapped once and then reused, which keeps equal widths and gaps equal on the
    // grid. Only the first edge is rounded by its own position.
    const std::int32_t outer = snapped(table, 0, s[0].width);
    const std::int32_t inner = snapped(table, 0, s[1].width);
    const std::int32_t between = snapped(table, 0, gap);
    const std::int32_t steps[] = {0, outer, between, inner, between, outer};
    std::int32_t device = toGrid(fzenPsScale(s[0].position, table.scale));
    // Even steps are a stem's lower edge, odd ones its upper. At scale 2048 without snap widths,
    // stems of width 20 at 100, 200 and 300 go to 96-112, 192-208 and 288-304.
    for (int i = 0; i < 6; ++i) {
        device += steps[i];
        enter(table, s[i / 2].position + (i % 2 ? s[i / 2].width : 0), device);
    }
    hints.prepared = false;
}

// Finding the edges that a stem may share, and sorting in its own, goes by those that are there.
void countStem(FzenPsEdgeTable& table) {
    table.work += fzenCost::stem + static_cast<std::uint64_t>(table.count) * fzenCost::stemEdge;
}

void prepare(FzenPsEdgeTable& table) {
    FzenPsEdge* const edges = table.edges;
    // An insertion sort, which has little to do when a few stems join edges sorted earlier.
    for (std::int32_t i = 1; i < table.count; ++i) {
        const FzenPsEdge edge = edges[i];
        std::int32_t at = i;
        for (; at > 0 && edges[at - 1].font > edge.font; --at)
            edges[at] = edges[at - 1];
        edges[at] = edge;
    }
    for (std::int32_t i = 1; i < table.count; ++i) {
        const std::int64_t font = std::int64_t{edges[i].font} - edges[i - 1].font;
        const std::int64_t device = std::int64_t{edges[i].device} - edges[i - 1].device;
        // 16 device units over 10 font units give 3276, about 1.6 with 11 fraction bits. Edges at
        // the same font position divide by 1 instead of 0.
        edges[i].slope = device * 2048 / (font ? font : 1);
    }
    // No edge comes before the first, so values below it all go to its device position.
    edges[0].slope = 0;
    // The old index may point beyond the edges now in the table, or at one that the sort has
    // moved.
    table.near = 0;
}

void addZone(FzenPsZones& zones, const FzenPsZones::Zone& zone) {
    // Touching counts as inside: beside a zone from 0 to 10, a pair 10 to 20 is left out. The
    // order of round and flat differs between top and bottom zones, hence min and max.
    const auto isInside = [&zones](std::int32_t value) {
        return std::any_of(zones.zones, zones.zones + zones.count, [value](const auto& z) {
            return std::min(z.round, z.flat) <= value && value <= std::max(z.round, z.flat);
        });
    };
    if (zones.count < static_cast<std::int32_t>(std::size(zones.zones)) && !isInside(zone.round) &&
        !isInside(zone.flat))
        zones.zones[zones.count++] = zone;
}

}  // namespace

void fzenPsSetBlueZones(FzenPsZones& zones, const std::int32_t* values, std::int32_t count) {
    zones.count = 0;
    if (count >= 2)
        addZone(zones, {values[0], values[1]});
    // The values -15 0 450 460 give round -15 with flat 0, then round 460 with flat 450. A last
    // value without a partner is ignored.
    for (std::int32_t i = 2; i + 1 < count; i += 2)
        addZone(zones, {values[i + 1], values[i]});
}

void fzenPsAddOtherBlues(FzenPsZones& zones, const std::int32_t* values, std::int32_t count) {
    for (std::int32_t i = 0; i + 1 < count; i += 2)
        addZone(zones, {values[i], values[i + 1]});
}

std::int32_t fzenPsSnapStem(std::int32_t width, const FzenPsWidths& snap) {
    const std::int32_t own = std::abs(width);
    std::int32_t size = own;
    // A usual width counts only when it is less than half a pixel away. With 26 among them, a
    // width of 20 becomes 32 instead of 16; of two equally near, the earlier wins.
    std::int32_t nearest = pixel / 2;
    for (std::int32_t i = 0; i < snap.count; ++i) {
        if (const std::int32_t distance = std::abs(snap.values[i] - own); distance < nearest) {
            nearest = distance;
            size = snap.values[i];
        }
    }
    size = std::max(toGrid(size), pixel);
    return width < 0 ? -size : size;
}

void fzenPsVStem(FzenPsHints& hints, std::int32_t e1, std::int32_t e2) {
    FzenPsEdgeTable& table = hints.x;
    hints.prepared = false;
    countStem(table);
    if (joinStem(table, e1, e2))
        return;
    const std::int32_t device = toGrid(fzenPsScale(e1, table.scale));
    enter(table, e1, device);
    // Measured from `device` even if enter dropped the first edge. A stem without width leaves a
    // single edge.
    if (e1 != e2)
        enter(table, e2, device + snapped(table, e1, e2));
}

void fzenPsHStem(FzenPsHints& hints, std::int32_t e1, std::int32_t e2) {
    FzenPsEdgeTable& table = hints.y;
    hints.prepared = false;
    countStem(table);
    if (joinStem(table, e1, e2))
        return;
    const std::int32_t d1 = fzenPsScale(e1, table.scale);
    const std::int32_t d2 = fzenPsScale(e2, table.scale);
    std::int32_t device = toGrid(d1);
    // The edge that lies in a zone is the one to be fixed, and the other follows from it. After
    // the swap, e1 is the former e2, but d2 still holds its scaled position.
    if (const FzenPsZones::Zone* zone = zoneOf(hints.zones, d1, d2)) {
        device = alignTo(*zone, d1);
    } else if (const FzenPsZones::Zone* other = zoneOf(hints.zones, d2, d1)) {
        std::swap(e1, e2);
        device = alignTo(*other, d2);
    }
    // Unlike vertical stems, a later horizontal stem takes over a device position that is already
    // in use.
    place(table, e1, device);
    if (e1 != e2)
        place(table, e2, device + snapped(table, e1, e2));
}

void fzenPsVStem3(FzenPsHints& hints, const std::int32_t (&values)[6]) {
    stem3(hints, hints.x, values);
}

void fzenPsHStem3(FzenPsHints& hints, const std::int32_t (&values)[6]) {
    stem3(hints, hints.y, values);
}

void fzenPsResetHints(FzenPsHints& hints, const FzenBox& box) {
    hints.x.count = hints.y.count = 0;
    // A box from 0 to 700 gives edges at -700 and 1400. Entering them as ordinary stems also
    // clears `prepared`.
    fzenPsHStem(hints, 2 * box.yMin - box.yMax, 2 * box.yMax - box.yMin);
    fzenPsVStem(hints, 2 * box.xMin - box.xMax, 2 * box.xMax - box.xMin);
}

void fzenPsPrepareEdges(FzenPsHints& hints) {
    // Makes repeated calls cheap: the tables are sorted again only after a stem function has
    // cleared the flag.
    if (hints.prepared)
        return;
    prepare(hints.x);
    prepare(hints.y);
    hints.prepared = true;
}
