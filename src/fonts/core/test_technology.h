/*
 * Lets tests dictate what a font format delivers: outlines, metrics, errors and memory use. A
 * FakeFont travels as the address in request.fontData, and fakeOf casts it back. The state of an
 * open font sits in font.truetype for both technologies: setTransform stores the matrix there and
 * selectChar the glyph, and makeGlyph and glyphOutline need both. FakeEngine registers the two
 * variants and builds requests. Since the engine keeps an address, a FakeFont must stay where it
 * is until the engine has closed it.
 */
#pragma once

#include <algorithm>
#include <initializer_list>
#include <limits>
#include <vector>

#include "fonts/core/fixed.h"
#include "fonts/core/test_engine.h"

// For tests: a font format whose glyphs are given as lists of contours, with 1000 units an em. The
// "font data" is the address of a FakeFont. Registered as TrueType or as PostScript.

struct FakeSegment {
    FzenSegment code;
    std::vector<FzenPoint> points;
};

struct FakeContour {
    // At most three points a segment, as glyphOutline copies them to a fixed array: one for a move
    // or line, two for a quad, three for a cubic.
    std::vector<FakeSegment> segments;  // the opening move first; closed by the glyph's author
    std::uint16_t flag = 0;
};

struct FakeGlyph {
    std::vector<FakeContour> contours;
    std::uint16_t escapement = 500;
    std::uint16_t outlineError = 0;  // given back after the first contour
    // Copied to context.glyph by selectChar, so it is known before makeGlyph runs.
    bool quarterTurn = false;
};

struct FakeFont {
    std::vector<FakeGlyph> glyphs;
    // A large value lets a test exhaust the budget; open raises a small one to the size of
    // FakeState.
    std::uint32_t openBytes = 100;  // taken from the font budget while open
    // Counters that the operations raise, by which tests can see what the engine called. An open
    // that fails for want of memory is not counted.
    int opened = 0, closed = 0, transforms = 0, made = 0;

    const std::uint8_t* data() const { return reinterpret_cast<const std::uint8_t*>(this); }
};

// Closes the contour with a line back to the first point, so four points give a move and four
// lines. The list must not be empty, because that first point is read in any case.
inline FakeContour fakePolygon(std::initializer_list<FzenPoint> points, std::uint16_t flag = 0) {
    FakeContour contour{{}, flag};
    for (const FzenPoint point : points)
        contour.segments.push_back(
            {contour.segments.empty() ? fzenSegmentMove : fzenSegmentLine, {point}});
    contour.segments.push_back({fzenSegmentLine, {*points.begin()}});
    return contour;
}

// Clockwise with y up, as TrueType draws what is to be ink.
inline FakeContour fakeBox(int xMin, int yMin, int xMax, int yMax) {
    return fakePolygon({{xMin, yMin}, {xMin, yMax}, {xMax, yMax}, {xMax, yMin}});
}

// The matrix takes font units to the units of the sink: x' = m[0] x + m[2] y, y' = m[1] x + m[3]
// y.
struct FakeState {
    double m[4];
    std::uint32_t glyph;
};

// Casts const away so that the operations can raise the counters; the FakeFont itself must
// therefore not be a const object.
inline FakeFont& fakeOf(const FzenFont& font) {
    return *reinterpret_cast<FakeFont*>(const_cast<std::uint8_t*>(font.fontData));
}

// Valid between open and close, while font.truetype holds the block that open allocated.
inline FakeState& fakeState(const FzenFont& font) {
    return *reinterpret_cast<FakeState*>(font.truetype);
}

// The box and the outline both get their points here, so they are rounded alike and agree exactly.
inline FzenPoint fakePlaced(const FzenFont& font, FzenPoint p) {
    const FakeState& s = fakeState(font);
    return {fzenRoundToLong(p.x * s.m[0] + p.y * s.m[2]),
            fzenRoundToLong(p.x * s.m[1] + p.y * s.m[3])};
}

template <std::uint16_t technology>
struct FakeTechnology {
    static std::uint16_t open(FzenContext& context, FzenFont& font) {
        FakeFont& fake = fakeOf(font);
        // The block serves as a FakeState whatever the technology; the cast to FzenTtFont merely
        // fits the field's type.
        font.truetype = static_cast<FzenTtFont*>(
            fzenCacheAlloc(context, std::max<std::uint64_t>(fake.openBytes, sizeof(FakeState))));
        if (!font.truetype)
            return fzenErrorNoFontMemory;
        font.unitsPerEm = 1000;
        font.fontMatrix[0] = font.fontMatrix[3] = 0.001;
        ++fake.opened;
        return fzenOk;
    }
    // Counts in the FakeFont itself, so that has to be alive even here, although real formats must
    // manage without their data. In a test, declare the font before the engine.
    static void close(FzenContext& context, FzenFont& font) {
        ++fakeOf(font).closed;
        fzenBlockFree(context, font.truetype);
    }
    static std::uint16_t setTransform(FzenContext&, FzenFont& font, std::int32_t m00,
                                      std::int32_t m01, std::int32_t m10, std::int32_t m11) {
        ++fakeOf(font).transforms;
        FakeState& state = fakeState(font);
        // At 10 pixels an em TrueType's m00 is 655360; divided by 1024000 it is 0.64, so 1000
        // units become 640, in 64ths of a pixel. PostScript's values have 11 fraction bits and
        // name the mixed terms the other way round, hence m10 before m01. The glyph is carried
        // over, because selectChar comes first when both are due.
        if (technology == fzenTrueType)
            state = {{m00 / 1024e3, m01 / 1024e3, m10 / 1024e3, m11 / 1024e3}, state.glyph};
        else
            state = {{m00 / 2048.0, m10 / 2048.0, m01 / 2048.0, m11 / 2048.0}, state.glyph};
        return fzenOk;
    }
    // Codes are indexes into the list of glyphs. One past the end leaves the glyph selected before
    // untouched, and its error sends the engine to the fallback fonts.
    static std::uint16_t selectChar(FzenContext& context, FzenFont& font, std::uint32_t code) {
        if (code >= fakeOf(font).glyphs.size())
            return fzenErrorNotFound;
        fakeState(font).glyph = font.glyphIndex = code;
        context.glyph.quarterTurn = fakeOf(font).glyphs[code].quarterTurn;
        return fzenOk;
    }
    static std::uint16_t makeGlyph(FzenContext&, FzenFont& font, FzenGlyph& glyph) {
        ++fakeOf(font).made;
        const FakeGlyph& fake = fakeOf(font).glyphs[fakeState(font).glyph];
        glyph.escapement = fake.escapement;
        glyph.unitsPerEmX = glyph.unitsPerEmY = 1000;
        glyph.verticalOrigin = -200;
        glyph.contours = static_cast<std::uint32_t>(fake.contours.size());
        // The box starts inside out, so the first point sets all four sides. Control points count
        // as well, so the box of a curve may be larger than its ink. A glyph without contours
        // leaves the box as it was passed in.
        constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
        if (glyph.contours)
            glyph.box = {most, -most, most, -most};
        for (const FakeContour& contour : fake.contours) {
            for (const FakeSegment& segment : contour.segments) {
                for (const FzenPoint point : segment.points) {
                    const FzenPoint p = fakePlaced(font, point);
                    glyph.box = {std::min(glyph.box.xMin, p.x), std::max(glyph.box.xMax, p.x),
                                 std::min(glyph.box.yMin, p.y), std::max(glyph.box.yMax, p.y)};
                }
            }
        }
        return fzenOk;
    }
    // The first error of the sink stops further calls to it and is returned. An outlineError ends
    // the glyph after its first contour, without endGlyph, and takes precedence over an error from
    // closing that contour; a glyph without contours never reports it.
    static std::uint16_t glyphOutline(FzenContext& context, FzenFont& font,
                                      const FzenOutlineSink& sink, std::int32_t xOffset,
                                      std::int32_t yOffset) {
        const FakeGlyph& glyph = fakeOf(font).glyphs[fakeState(font).glyph];
        std::uint16_t error = sink.beginGlyph(context, sink.pass);
        for (const FakeContour& contour : glyph.contours) {
            if (!error)
                error = sink.beginContour(context, sink.pass, contour.flag);
            for (const FakeSegment& segment : contour.segments) {
                // Points that a segment does not have stay zero and are not sent.
                FzenPoint p[3]{};
                for (std::size_t i = 0; i < segment.points.size(); ++i) {
                    p[i] = fakePlaced(font, segment.points[i]);
                    p[i].x += xOffset;
                    p[i].y += yOffset;
                }
                if (error)
                    return error;
                switch (segment.code) {
                    case fzenSegmentMove:
                        error = sink.moveTo(context, sink.pass, p[0].x, p[0].y);
                        break;
                    case fzenSegmentLine:
                        error = sink.lineTo(context, sink.pass, p[0].x, p[0].y);
                        break;
                    case fzenSegmentQuad:
                        error = sink.quadTo(context, sink.pass, p[0].x, p[0].y, p[1].x, p[1].y);
                        break;
                    case fzenSegmentCubic:
                        error = sink.cubicTo(context, sink.pass, p[0].x, p[0].y, p[1].x, p[1].y,
                                             p[2].x, p[2].y);
                        break;
                }
            }
            if (!error)
                error = sink.endContour(context, sink.pass);
            if (glyph.outlineError)
                return glyph.outlineError;
        }
        return error ? error : sink.endGlyph(context, sink.pass);
    }
    static std::uint16_t glyphWidth(FzenContext&, FzenFont& font) {
        return fakeOf(font).glyphs[fakeState(font).glyph].escapement;
    }
    // The null entries are enter and leave, then nameMatch, reselect and the two strike
    // operations; spaceMake keeps its default of null.
    static constexpr FzenTechTable table = {
        technology, nullptr,      nullptr,    open,    close,   setTransform, selectChar,
        makeGlyph,  glyphOutline, glyphWidth, nullptr, nullptr, nullptr,      nullptr};
};

// An entered engine with both fakes.
struct FakeEngine : TestEngine {
    FakeEngine() {
        enter({&FakeTechnology<fzenTrueType>::table, &FakeTechnology<fzenPostScript>::table});
    }

    // The request comes from sized, which asks for glyph numbers instead of mapped codes, so a
    // test's code is the index of a FakeGlyph. The data size covers the FakeFont object, not the
    // glyphs that its vector holds elsewhere.
    static FzenFontRequest request(const FakeFont& font, std::int32_t pixelsPerEm,
                                   std::uint16_t typeBits = fzenTrueType | fzenTypeNonZero) {
        FzenFontRequest request = sized(pixelsPerEm, typeBits | fzenTypeInMemory);
        request.fontData = font.data();
        request.fontDataSize = sizeof(FakeFont);
        return request;
    }

    std::uint16_t select(const FakeFont& font, std::int32_t pixelsPerEm,
                         std::uint16_t typeBits = fzenTrueType | fzenTypeNonZero) {
        FzenFontRequest wanted = request(font, pixelsPerEm, typeBits);
        return fzenFontSelect(context, wanted);
    }

    // The character, or null; blanks have a record, too.
    FzenChar* get(std::uint32_t code, std::uint16_t expected = fzenOk) {
        FzenChar* character;
        const std::uint16_t result = fzenCharGet(context, code, character, 0);
        return result == expected ? character : nullptr;
    }
};
