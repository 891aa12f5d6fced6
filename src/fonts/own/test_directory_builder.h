/*
 * Builds font directories in memory, byte by byte. A test describes contours as corners and has
 * compactForm or compressedForm encode them as a glyph; bendsOf gives the curve bytes for both.
 * The glyphs go into a DirectoryFont by character code, and directoryOf puts the built fonts one
 * behind the other. Offsets are computed from lengths before the bytes are appended, so a changed
 * layout needs its constants changed too.
 */
#pragma once

#include <map>

#include "fonts/core/test_engine.h"
#include "fonts/own/directory_format.h"

// For tests: makes a font directory byte by byte. Coordinates are relative to the glyph's origin.

struct Corner {
    int x, y;
    // Only 4, 8 and their sum fit: shifted by 12 they land on bits 14 and 15, above a y of 14
    // bits, and compressedForm uses the two lower bits of its four for other things.
    int flags = 0;             // of skeleton points
    int bendX = 0, bendY = 0;  // a curve leaves the corner, unless both are 0

    bool isStraight() const { return bendX == 0 && bendY == 0; }
    int xWord() const { return 2980 + x; }
    int yWord() const { return 5380 + y; }
};

using Corners = std::vector<Corner>;

// All x bends come before the y bends, and straight corners leave no gap, so half the length is
// the number of curves.
inline FontBytes bendsOf(const Corners& corners) {
    FontBytes bends;
    for (const auto axis : {&Corner::bendX, &Corner::bendY})
        for (const Corner& corner : corners)
            if (!corner.isStraight())
                bends.u8(corner.*axis);
    return bends;
}

struct HintGroup {
    FontBytes points, flags, froms, tos, counts, listed;
};

inline FontBytes compactForm(const std::vector<Corners>& contours,
                             const std::vector<HintGroup>& hints = {}, int level = 3) {
    FontBytes list, data;
    list.little({static_cast<int>(contours.size()), (level - 1) << 1});
    // The contours' data follow 24 bytes of leading words, 4 of the list's head and 4 per contour:
    // at 32 for one contour.
    const int start = 28 + 4 * static_cast<int>(contours.size());
    for (const Corners& corners : contours) {
        list.little({start + data.length(), 0});
        data.little({static_cast<int>(corners.size()), bendsOf(corners).length() / 2});
        for (const Corner& corner : corners)
            data.little({corner.xWord() | corner.isStraight() << 14});
        for (const Corner& corner : corners)
            data.little({corner.yWord() | corner.flags << 12});
        data.add(bendsOf(corners));
    }
    FontBytes glyph;
    glyph.little({0, 8, hints.empty() ? -1 : start + data.length(), 24});
    glyph.little({0, 0, 0, 0, 2980, 5380, 0, 0}).add(list).add(data);
    for (const HintGroup& group : hints) {
        glyph.u16(0).u8(group.points.length()).add(group.points).add(group.flags);
        glyph.u8(group.counts.length()).add(group.froms).add(group.tos).add(group.counts);
        glyph.u8(group.listed.length()).add(group.listed);
        glyph.resize(glyph.size() + glyph.size() % 2);
        glyph.little({1, 77});  // the table between the groups
    }
    return glyph;
}

inline FontBytes compressedForm(const std::vector<Corners>& contours,
                                std::vector<HintGroup> hints = {}) {
    // The head has lengths for exactly two groups, so missing ones become empty.
    hints.resize(2);
    FontBytes glyph;
    glyph.little({0x8000, 0});
    for (const HintGroup& group : hints)
        glyph.u8(group.points.length()).u8(group.counts.length()).u8(0);
    glyph.u16(0);
    for (const HintGroup& g : hints)
        glyph.add(g.points).add(g.flags).add(g.froms).add(g.tos).add(g.counts).add(g.listed);
    glyph.u16(0);
    for (const Corners& corners : contours) {
        // The last contour is found by its address, so the loop must go by reference. Bit 15 of x
        // tells whether the side from the last corner back to the first is straight.
        glyph.little({static_cast<int>(corners.size()) | (&corners == &contours.back()) << 15,
                      corners[0].xWord() | corners.back().isStraight() << 15,
                      corners[0].yWord() | corners[0].flags << 12});
        FontBits bits;
        for (std::size_t i = 1; i < corners.size(); ++i) {
            const Corner& to = corners[i];
            const int dx = to.x - corners[i - 1].x, dy = to.y - corners[i - 1].y;
            const int reach = std::max(std::abs(dx), std::abs(dy));
            // The side that leads here belongs to the corner before. From the origin, (300, -20)
            // takes two 10-bit differences, (600, 0) the absolute x alone, (600, 5) two 11-bit
            // differences and (1500, 5) both absolute values.
            bits.put(to.flags | corners[i - 1].isStraight() << 1 | (reach >= 512), 4);
            if (reach < 512)
                bits.put(dx, 10).put(dy, 10);
            else if (dx == 0 || dy == 0)
                bits.put(dx == 0, 2).put(dx ? to.xWord() : to.yWord(), 14);
            else if (reach < 1024)
                bits.put(2, 2).put(dx, 11).put(dy, 11);
            else
                bits.put(3, 2).put(to.xWord(), 14).put(to.yWord(), 16);
        }
        glyph.add(bits.bytes).add(bendsOf(corners));
    }
    return glyph;
}

struct DirectoryFont {
    int number = 7;
    int flags = 0;
    std::map<int, FontBytes> glyphs;  // by code; they advance by 1000, 1001 and so on
    FontBytes composites{0, 0};

    FontBytes build() const {
        const int entrySize = flags & 0x2000 ? 6 : 8;
        const int start = 8 + entrySize * static_cast<int>(glyphs.size());
        FontBytes index, data, metrics, spaces(60), header(58);
        for (const auto& [code, glyph] : glyphs) {
            index.little({code, start + data.length(), 0});
            index.resize(index.size() + entrySize - 6);
            data.add(glyph);
            metrics.little({1000 + metrics.length() / 4, 0});
        }
        spaces[6] = 60, spaces[8] = 61, spaces[10] = 62, spaces[58] = 63;
        header[46] = 2000 % 256, header[47] = 2000 / 256, header[56] = 2540 % 256,
        header[57] = 2540 / 256;
        FontBytes list(6), segments;
        for (const auto& [code, segment] : std::map<int, FontBytes>{
                 {104, metrics}, {105, spaces}, {108, composites}, {109, header}}) {
            // 40 is the size of the list: 6 bytes, four entries of 8 and the closing -1. A fifth
            // segment would make it 48.
            list.little({code, 40 + segments.length(), 0, 6 + segment.length()});
            segments.little({0, 0, 0}).add(segment);
        }
        FontBytes font;
        font.little({start + data.length(), 0, 0}).add(index).little({-1}).add(data);
        return font.add(list).little({-1}).add(segments);
    }
};

inline FontFile directoryOf(const std::vector<DirectoryFont>& fonts) {
    const int count = static_cast<int>(fonts.size());
    FontBytes directory, data;
    directory.little({count, 0, 0, 0});
    for (const DirectoryFont& font : fonts) {
        // Offsets count from the start of the directory: with two fonts the first lies at 8 + 48 =
        // 56.
        directory.little({font.number, font.number >> 16, 0, 0, 8 + 24 * count + data.length(), 0,
                          0, 0, 0, font.flags, 0, 0});
        data.add(font.build());
    }
    return directory.add(data);
}
