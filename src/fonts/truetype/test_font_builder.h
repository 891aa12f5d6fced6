#pragma once

#include <initializer_list>
#include <map>
#include <string>
#include <vector>

#include "fonts/truetype/test_truetype.h"

// For tests: makes small TrueType fonts with 1000 units an em, byte by byte.

struct DesignPoint {
    int x, y;
    bool onCurve = true;
};

struct FontBuilder {
    std::vector<FontBytes> glyphs;
    std::map<std::string, FontBytes> tables;

    FontBuilder() {
        tables["head"].words({1, 0, 0, 0, 0, 0, 0x5F0F, 0x3CF5, 0, 1000}).resize(54);
        tables["hhea"].words({1, 0, 800, -200}).resize(36);
        // Room for 50 points, 10 contours, simple or composed; 4 functions, 20 stack words.
        tables["maxp"].words({1, 0, 0, 50, 10, 50, 10, 2, 4, 4, 4, 1, 20, 100, 4, 2});
    }

    // One contour, or more with the last points of those before the last; the program may be empty.
    void addGlyph(const std::vector<DesignPoint>& points, const FontBytes& program = {},
                  std::initializer_list<int> ends = {}) {
        int xMin = points[0].x;
        for (const DesignPoint& point : points)
            xMin = std::min(xMin, point.x);
        FontBytes glyph;
        glyph.words({static_cast<int>(ends.size()) + 1, xMin, 0, 0, 0}).words(ends);
        glyph.words({static_cast<int>(points.size()) - 1, static_cast<int>(program.size())});
        glyph.add(program);
        for (const DesignPoint& point : points)
            glyph.u8(point.onCurve);
        for (int DesignPoint::*axis : {&DesignPoint::x, &DesignPoint::y}) {
            int last = 0;
            for (const DesignPoint& point : points) {
                glyph.u16(point.*axis - last);
                last = point.*axis;
            }
        }
        glyphs.push_back(glyph);
    }

    // `components` from their flags on.
    void addComposite(const FontBytes& components) {
        FontBytes glyph;
        glyph.words({-1, 0, 0, 0, 0}).add(components);
        glyphs.push_back(glyph);
    }

    FontFile build() {
        const int count = static_cast<int>(glyphs.size());
        FontBytes& loca = tables["loca"];
        FontBytes& glyf = tables["glyf"];
        FontBytes& hmtx = tables["hmtx"];
        loca.clear();
        glyf.clear();
        hmtx.clear();
        for (const FontBytes& glyph : glyphs) {
            loca.u32(static_cast<std::uint32_t>(glyf.size()));
            glyf.add(glyph);
            // As wide as half an em; the bearing is the outline's.
            hmtx.u16(500).u16(glyph.empty() ? 0 : glyph[2] << 8 | glyph[3]);
        }
        loca.u32(static_cast<std::uint32_t>(glyf.size()));
        tables["head"].set16(50, 1);
        tables["hhea"].set16(34, count);
        tables["maxp"].set16(4, count);
        return pack();
    }

    // The tables as they stand.
    FontFile pack() const {
        FontBytes file;
        file.u32(0x10000).words({static_cast<int>(tables.size()), 0, 0, 0});
        std::size_t offset = 12 + 16 * tables.size();
        for (const auto& [name, table] : tables) {
            file.add({name.begin(), name.end()}).u32(0);
            file.u32(static_cast<std::uint32_t>(offset));
            file.u32(static_cast<std::uint32_t>(table.size()));
            offset += table.size();
        }
        for (const auto& [name, table] : tables)
            file.add(table);
        return file;
    }
};
