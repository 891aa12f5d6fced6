/*
 * Turns geometry into pictures that tests can count, print and compare. parseShape makes a
 * geometry from path data; scanned, filled and drawnThin draw it by run lists, into a mask, or as
 * thin lines, and drawnBySvg has the same shape drawn by an outside program. All of them end in
 * Pixels, so results from different ways can be compared exactly with == or, with some room at
 * edges, by differing.
 */
#pragma once

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "bitmap/band.h"
#include "geometry/flatten.h"
#include "geometry/geometry.h"
#include "geometry/path_data.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"
#include "tree/test_parsing.h"

inline cmnRef<xamlGeometry> parseShape(std::u16string_view data) {
    xamlTestParse parse;
    cmnRef<xamlGeometry> geometry;
    xamlGeometry::ParseRscRefAbbrGeomF(parse.walker, data, geometry);
    return geometry;
}

inline const pntFormat_t& maskFormat() {
    // Static because a ScanContext keeps only a pointer to its format.
    static const pntFormat_t format = [] {
        pntFormat_t mask;
        mask.id = pntFormatMask;
        mask.planeCount = 1;
        mask.planes[0].bits = 1;
        mask.planes[0].channels = 1;
        mask.planes[0].flags = pntPlaneBlackOnes;
        return mask;
    }();
    return format;
}

// A coverage mask with a byte for each pixel.
struct Pixels {
    int width;
    int height;
    std::vector<uint8_t> set;

    // The vector starts with zeros, so a new picture is blank.
    Pixels(int width, int height)
        : width(width), height(height), set(static_cast<size_t>(width) * height) {}
    // Not checked: an x past the width lands in the next row.
    uint8_t& at(int x, int y) { return set[static_cast<size_t>(y) * width + x]; }
    uint8_t at(int x, int y) const { return set[static_cast<size_t>(y) * width + x]; }
    int count() const {
        int sum = 0;
        for (const uint8_t pixel : set)
            sum += pixel != 0;
        return sum;
    }
    // The part must lie wholly inside the picture.
    Pixels part(int x, int y, int partWidth, int partHeight) const {
        Pixels out(partWidth, partHeight);
        for (int v = 0; v < partHeight; ++v)
            for (int u = 0; u < partWidth; ++u)
                out.at(u, v) = at(x + u, y + v);
        return out;
    }
    // Rows from top to bottom, '#' for covered pixels.
    std::string text() const {
        std::string out;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x)
                out += at(x, y) ? '#' : '.';
            out += '\n';
        }
        return out;
    }
    bool operator==(const Pixels&) const = default;
};

struct TestScan : ScanContext {
    // The :: is needed, as the member maskFormat of ScanContext would hide the function.
    explicit TestScan(uint32_t xRes = 96, uint32_t yRes = 96)
        : ScanContext(::maskFormat(), xRes, yRes) {}
};

// Through run lists.
inline Pixels scanned(const xamlGeometry& geometry, int width, int height, int x = 0, int y = 0) {
    TestScan context;
    Pixels out(width, height);
    // Zero runs mean that nothing is covered, and rowEnds is not read then.
    if (!geometry.scanConvert({x, y, x + width, y + height}, context))
        return out;
    for (int row = 0; row < height; ++row) {
        uint8_t covered = 0;
        int column = 0;
        // A run is the column where it ends, and a row starts uncovered. The runs 4, 12, 20 leave
        // columns 0 to 3 blank, set 4 to 11 and leave 12 to 19 blank. rowEnds holds where a row's
        // runs end, so they begin where those of the row above ended. As the last run of a row is
        // the width, the loop stays inside the picture.
        for (uint32_t i = row ? context.rowEnds[row - 1] : 0; i < context.rowEnds[row]; ++i) {
            for (; column < context.runs[i]; ++column)
                out.at(column, row) = covered;
            covered ^= 1;
        }
    }
    return out;
}

// Adds the bits of a mask to the picture, which begins at (0, 0).
inline void addBits(pntBitmap& mask, Pixels& out) {
    mask.settle();
    const pntPlane_t& plane = mask.planes[0];
    // Columns beyond the picture's right side are skipped; on the other sides the mask must fit.
    // The leftmost pixel is the highest bit: x = 10 is bit 5 of byte 1. The bits are or-ed in, so
    // that earlier bands stay.
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width && mask.x + x < out.width; ++x)
            out.at(mask.x + x, mask.y + y) |=
                plane.data[plane.stride * y + x / 8] >> (7 - x % 8) & 1;
}

// Into the bits of a mask.
inline Pixels filled(const xamlGeometry& geometry, int width, int height) {
    TestScan context;
    pntBitmapFeral mask(maskFormat(), {0, 0, width, height});
    mask.alloc();
    geometry.fillMask({0, 0, width, height}, context, mask);
    Pixels out(width, height);
    addBits(mask, out);
    return out;
}

// As lines of a thin pen, in bands of so many rows.
inline Pixels drawnThin(const xamlGeometry& geometry, int width, int height, const xamlPen_t& pen,
                        uint32_t xRes = 96, int rows = 1 << 20) {
    TestScan context(xRes);
    context.thinPen = &pen;
    Pixels out(width, height);
    // The last band may be shorter: 10 rows in bands of 4 are drawn as 0 to 4, 4 to 8 and 8 to 10.
    // A band without a mask stays blank.
    for (int y = 0; y < height; y += rows) {
        const cmnRectInt band{0, y, width, std::min(y + rows, height)};
        if (const auto mask = geometry.coverageMask(band, context))
            addBits(*mask, out);
    }
    return out;
}

// What another renderer makes of the inside of an <svg> element, black on white.
inline Pixels drawnBySvg(const std::string& content, int width, int height) {
    // The process id keeps test runs at the same time from writing to each other's files.
    const std::string stem = std::string(BUILD_DIR) + "/shapes-" + std::to_string(::getpid());
    // The stream is a temporary, so the file is closed at the end of this statement, before the
    // command reads it. crispEdges asks for pixels that are either black or white.
    std::ofstream(stem + ".svg")
        << "<svg xmlns='http://www.w3.org/2000/svg' width='" << width << "' height='" << height
        << "'><rect width='100%' height='100%' fill='white'/><g shape-rendering='crispEdges'>"
        << content << "</g></svg>";
    const std::string command = "rsvg-convert " + stem + ".svg | pngtopnm > " + stem + ".ppm";
    Pixels out(width, height);
    if (std::system(command.c_str()) == 0) {
        std::ifstream file(stem + ".ppm", std::ios::binary);
        std::string magic;
        int maximum;
        file >> magic >> out.width >> out.height >> maximum;
        // Skips the one whitespace character between the header and the pixels.
        file.get();
        // P6 has three bytes for each pixel, a grey file one. The first is enough, as the picture
        // is black on white.
        const int channels = magic == "P6" ? 3 : 1;
        for (uint8_t& pixel : out.set) {
            pixel = file.get() < 128;
            file.ignore(channels - 1);
        }
    }
    std::remove((stem + ".svg").c_str());
    std::remove((stem + ".ppm").c_str());
    return out;
}

// Pixels that differ although the other picture has no edge next to them.
inline int differing(const Pixels& own, const Pixels& other) {
    int wrong = 0;
    for (int y = 0; y < own.height; ++y) {
        for (int x = 0; x < own.width; ++x) {
            if (own.at(x, y) == other.at(x, y))
                continue;
            // An edge of the other picture is next to a pixel when one of its up to eight
            // neighbours there has another value. If the other covers columns 10 to 19, an own
            // pixel in column 20 is let pass, but one in column 21 counts as wrong.
            bool edge = false;
            for (int v = std::max(y - 1, 0); v <= std::min(y + 1, own.height - 1); ++v)
                for (int u = std::max(x - 1, 0); u <= std::min(x + 1, own.width - 1); ++u)
                    edge |= other.at(u, v) != other.at(x, y);
            wrong += !edge;
        }
    }
    return wrong;
}
