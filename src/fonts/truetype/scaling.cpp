/*
 * Splits a device matrix into one scale and a remaining space, turns the scale into a conversion
 * from font units to 26.6 pixels, and runs the font's own programs with the result. The calls
 * build on each other: fzenTtFontAlloc makes the font and its work areas, fzenTtTransformSetup
 * stores the size, fzenTtScaleEnter derives the globals from it, and fzenTtProgramsRun follows
 * because the control values go through globals.scale. State passes between them in FzenTtFont.
 * Its `programs` member remembers the size and compensation of the last run, so that glyphs of the
 * same size don't repeat it.
 */
#include "fonts/truetype/scaling.h"

#include <algorithm>
#include <bit>

#include "fonts/core/context.h"
#include "fonts/truetype/font.h"

// From the device matrix to the scale of a font's points, and the two programs that prepare the
// font and a size for the programs of the glyphs. Both run only when a glyph is hinted, so that
// selecting a size costs nothing.

namespace {

constexpr std::int32_t one = 0x10000;

std::int32_t largest(std::int32_t a, std::int32_t b) {
    const std::uint32_t size = std::max(fzenFixed::magnitude(a), fzenFixed::magnitude(b));
    // The magnitude of the lowest 32-bit number is 0x80000000, which would turn negative in the
    // cast; it is cut to 0x7FFFFFFF.
    return static_cast<std::int32_t>(std::min(size, 0x7FFFFFFFu));
}

// Allows 33/65536 of error, about 0.0005, because the entries come out of a rounded division by
// the scale.
bool isIdentity(const FzenTtMatrix& m) {
    const auto isNear = [](std::int32_t value, std::int32_t wanted) {
        return value >= wanted - 33 && value <= wanted + 33;
    };
    return isNear(m.xx, one) && isNear(m.yy, one) && isNear(m.xy, 0) && isNear(m.yx, 0);
}

// The length that one axis gets is taken as its larger entry, not as the true hypotenuse. Where
// both entries are nearly equal, as in a turn by 45 degrees, it is doubled: 0x10000 and 0 give
// 0x10000, but 46341 and 46341 give 92682.
std::int32_t stretchOf(std::int32_t a, std::int32_t b) {
    const std::int32_t larger = largest(a, b);
    const std::int32_t smaller = largest(a, 0) == larger ? largest(b, 0) : largest(a, 0);
    return larger - smaller < 34 ? cmnFixMul(larger, 2 * one, 16) : larger;
}

// How the scale is applied depends on the numbers: by shifting or dividing when they are small
// whole numbers, else by one factor.
FzenTtScale makeScale(std::int32_t pixelsPerEm, std::uint16_t unitsPerEm) {
    FzenTtScale scale{};
    std::int64_t numerator = pixelsPerEm;
    std::int64_t denominator = std::int64_t{unitsPerEm} << 16;
    // A size of zero or less, or an em of no units, returns the value-initialised scale and never
    // reaches a division.
    if (numerator <= 0 || denominator == 0)
        return scale;
    // Takes out the shared powers of two but one. For 12 pixels and 2048 units, 12 << 16 and 2048
    // << 16 share 18 zero bits; shifting by 17 leaves 6 / 1024.
    const int common = std::countr_zero(static_cast<std::uint64_t>(numerator | denominator));
    if (common > 1) {
        numerator >>= common - 1;
        denominator >>= common - 1;
    }
    // The factor 64 makes the results 26.6. Below 0x2000000 the numerator still fits 31 bits after
    // it; above, the denominator is divided instead, which drops its low bits.
    if (numerator < 0x2000000)
        numerator *= 64;
    else
        denominator /= 64;
    scale.numerator = numerator;
    scale.denominator = denominator;
    // A numerator below 32768 times a signed 16-bit font value fits 32 bits, so the exact fraction
    // can be kept. The 6 / 1024 from above has become 384 / 1024, a shift by 10: 1000 units give
    // 375, or 5.86 pixels. With 1000 units an em it would be 384 / 500, which has to divide.
    if (numerator >= 32768) {
        scale.mode = FzenTtScale::multiply;
        scale.factor = cmnFixDiv(static_cast<std::int32_t>(numerator),
                                 static_cast<std::int32_t>(denominator), 16);
    } else if (std::has_single_bit(static_cast<std::uint64_t>(denominator))) {
        scale.mode = FzenTtScale::shift;
        scale.bits =
            static_cast<std::uint8_t>(std::countr_zero(static_cast<std::uint64_t>(denominator)));
    } else {
        scale.mode = FzenTtScale::divide;
    }
    return scale;
}

// The engine's compensation for pixels of another diameter than usual.
std::int32_t compensationOf(std::uint32_t scaleX) {
    // Positive for scales clearly below 1.0 and negative above: 0x8000 gives 45, 0x20000 gives
    // -91, as the shift rounds down.
    if (scaleX == one)
        return 0;
    const std::int64_t diameter = 92682 + (239 * std::int64_t{scaleX} - 15663020) / 169;
    return static_cast<std::int32_t>((93194 - diameter) >> 10);
}

// Cuts the work areas out of one block; without a block it only counts their bytes.
class Cutter {
  public:
    // A null block selects counting. Both passes must make the same cuts in the same order, or the
    // areas would overrun the block.
    explicit Cutter(std::uint8_t* block) : block_(block) {}

    template <class Record>
    void cut(Record*& part, std::uint64_t count) {
        if (block_)
            part = reinterpret_cast<Record*>(block_ + size_);
        // Each area is rounded up to 8 bytes, so that the next starts at a multiple of 8 from the
        // block: five 16-bit records take 16 bytes, not 10.
        size_ += (count * sizeof(Record) + 7) & ~std::uint64_t{7};
    }
    std::uint64_t size() const { return size_; }

  private:
    std::uint8_t* block_;
    std::uint64_t size_ = 0;
};

void cutZone(Cutter& cutter, FzenTtZone& zone, std::uint64_t points, std::uint64_t contours) {
    for (std::int32_t** coordinates : {&zone.x, &zone.y, &zone.ox, &zone.oy, &zone.oox, &zone.ooy})
        cutter.cut(*coordinates, points);
    cutter.cut(zone.onCurve, points);
    cutter.cut(zone.touch, points);
    cutter.cut(zone.contourEnds, contours);
}

struct Maxima {
    std::uint32_t points, contours, twilight, storage, functions, instructions, stack;
};

// Many fonts say too little and some far too much, such as 65535 of everything. What is too little
// is made up for within reason; and all that a font may get fits the budget, so that senseless
// numbers cost it no glyph but those that really need them.
Maxima readMaxima(const FzenTtTables& tables) {
    const FzenTtBytes& maxp = tables.need(fzenTtMaxp);
    // Fonts with this table get small fixed areas, whatever 'maxp' says.
    if (tables[fzenTtCff])
        return {5, 1, 4, 5, 16, 1, 32};
    // A field beyond the end of a short table reads as 0 and is then raised to `least`.
    const auto word = [&maxp](unsigned offset, std::uint32_t least, std::uint32_t most) {
        const std::uint32_t value = maxp.has(offset, 2) ? maxp.u16(offset) : 0;
        return std::clamp(value, least, most);
    };
    Maxima maxima;
    // The larger of the limits for simple and composite glyphs counts. A font that claims 65535
    // points gets 20005, one that claims 10 gets 405.
    maxima.points = std::max(word(6, 400, 20000), word(10, 0, 20000)) + 5;
    maxima.contours = std::max(word(8, 50, 8000), word(12, 0, 8000));
    maxima.twilight = word(16, 0, 4000) + 4;
    maxima.storage = word(18, 0, 16000) + 5;
    maxima.functions = word(20, 0, 4000) + 16;
    maxima.instructions = word(22, 0, 255) + 1;
    maxima.stack = word(24, 0, 16000) + 32;
    return maxima;
}

// Runs once to count and once to cut. The counts are written both times, the pointers only when
// the cutter has a block.
void cutWorkAreas(Cutter& cutter, FzenTtFont& font, const Maxima& maxima) {
    FzenTtGlobals& globals = font.globals;
    globals.storageCount = maxima.storage;
    globals.functionCount = maxima.functions;
    globals.instructionRoom = maxima.instructions;
    globals.stackSize = maxima.stack;
    // Dividing by 2 drops an odd last byte, so that fzenTtCvtScale never reads past the table.
    globals.cvtCount =
        static_cast<std::uint32_t>(std::min<std::uint64_t>(font.tables[fzenTtCvt].size / 2, 32768));
    cutter.cut(globals.functions, maxima.functions);
    cutter.cut(globals.instructions, maxima.instructions);
    cutter.cut(globals.instructionCodes, maxima.instructions);
    cutter.cut(globals.storage, maxima.storage);
    cutter.cut(globals.cvt, globals.cvtCount);
    cutter.cut(globals.stack, maxima.stack);

    font.pointRoom = maxima.points;
    font.contourRoom = maxima.contours;
    cutZone(cutter, font.zones[0], maxima.twilight, 1);
    cutZone(cutter, font.zones[1], maxima.points, maxima.contours);
    cutter.cut(font.contourTurned, maxima.contours);
}

FzenTtCode codeOf(const FzenTtBytes& table) {
    return {table.data, static_cast<std::uint32_t>(table.size)};
}

void clearTwilight(FzenTtZone& zone) {
    for (std::int32_t* coordinates : {zone.x, zone.y, zone.ox, zone.oy, zone.oox, zone.ooy})
        std::fill_n(coordinates, zone.pointCount, 0);
    std::fill_n(zone.touch, zone.pointCount, std::uint8_t{0});
}

// A font without this program succeeds. The definitions counted here serve all sizes, which is why
// fzenTtProgramsRun calls this only while the state is `notRun`.
std::uint16_t fzenTtFpgmRun(FzenTtFont& font) {
    FzenTtGlobals& globals = font.globals;
    globals.instructionCount = 0;
    globals.defaultState = globals.state = {};
    globals.meter->begin();
    const FzenTtBytes& program = font.tables[fzenTtFpgm];
    return program ? fzenTtExecute(font.zones, codeOf(program), FzenTtProgram::font, globals) : 0;
}

// Starts from the table each time, so changes that programs made to the control values at an
// earlier size are lost. globals.scale must already be that of the new size.
void fzenTtCvtScale(FzenTtFont& font) {
    const std::uint8_t* const values = font.tables[fzenTtCvt].data;
    for (std::uint32_t i = 0; i < font.globals.cvtCount; ++i)
        font.globals.cvt[i] = font.globals.scale(fzenBigSigned16(values + 2 * i));
}

std::uint16_t fzenTtPrepRun(FzenTtFont& font, std::int32_t compensation) {
    FzenTtGlobals& globals = font.globals;
    const std::int32_t compensations[] = {0, compensation, -compensation, 0};
    std::copy_n(compensations, 4, globals.compensation);
    globals.instructionControl = 0;
    globals.defaultState = globals.state = {};
    globals.meter->begin();
    fzenTtCvtScale(font);
    clearTwilight(font.zones[0]);
    // The control-value program sees no glyph points. This also empties the zone of any glyph in
    // it, so outlines have to be loaded after the programs have run.
    font.zones[1].pointCount = font.zones[1].contourCount = 0;
    const FzenTtBytes& program = font.tables[fzenTtPrep];
    if (!program)
        return 0;
    const std::uint16_t error =
        fzenTtExecute(font.zones, codeOf(program), FzenTtProgram::controlValues, globals);
    // The graphics state that the program leaves becomes the default for glyphs, unless it set bit
    // 2 of the instruction control; then the built-in defaults stay.
    if (!(globals.instructionControl & 2))
        globals.defaultState = globals.state;
    return error;
}

}  // namespace

FzenTtMatrix fzenTtMatrixConcat(const FzenTtMatrix& a, const FzenTtMatrix& b) {
    const auto sum = [](std::int32_t p, std::int32_t q, std::int32_t r, std::int32_t s) {
        return fzenWrapAdd(cmnFixMul(p, q, 16), cmnFixMul(r, s, 16));
    };
    return {sum(a.xx, b.xx, a.xy, b.yx), sum(a.xx, b.xy, a.xy, b.yy), sum(a.yx, b.xx, a.yy, b.yx),
            sum(a.yx, b.xy, a.yy, b.yy)};
}

FzenTtSpace FzenTtSpace::of(const FzenTtMatrix& m) {
    FzenTtSpace space{true, false, false, one, one};
    if (isIdentity(m))
        return space;
    space.uniform = false;
    // Only a mix of diagonal and other entries counts as rotated. A quarter turn, with xx and yy
    // both 0, does not.
    space.rotated = (m.xx || m.yy) && (m.xy || m.yx);
    // Opposite signs alone are a mirroring, not a stretch. The wrapping subtraction negates even
    // the lowest number without overflow.
    space.stretched = m.xx != m.yy && m.xx != fzenWrapSubtract(0, m.yy);
    space.stretchX = stretchOf(m.xx, m.xy);
    space.stretchY = stretchOf(m.yx, m.yy);
    return space;
}

// Each entry is divided by the stretch that its input axis already has and multiplied by the one
// that its output axis shall get. With the matrix 1.0, 0.5 and its own space as `from`, going to
// the upright space leaves the identity, since the points are already stretched.
FzenTtMatrix fzenTtBetween(const FzenTtSpace& from, const FzenTtMatrix& m, const FzenTtSpace& to) {
    // A stretch of 0 leaves nothing of its axis.
    const auto entry = [](std::int32_t value, std::int32_t times, std::int32_t by) {
        return by ? cmnFixMulDiv(value, times, by) : 0;
    };
    return {entry(m.xx, to.stretchX, from.stretchX), entry(m.xy, to.stretchY, from.stretchX),
            entry(m.yx, to.stretchX, from.stretchY), entry(m.yy, to.stretchY, from.stretchY)};
}

FzenTtFont* fzenTtFontAlloc(FzenContext& context, FzenTtFont header) {
    const Maxima maxima = readMaxima(header.tables);
    // The counting pass writes its counts into the local `header` and leaves its pointers alone.
    // They are set in the copy inside the block, once that exists.
    Cutter counter(nullptr);
    FzenTtFont* font = nullptr;
    counter.cut(font, 1);
    cutWorkAreas(counter, header, maxima);

    auto* block = static_cast<std::uint8_t*>(fzenCacheAlloc(context, counter.size()));
    if (!block)
        return nullptr;
    Cutter cutter(block);
    cutter.cut(font, 1);
    *font = header;
    // The font points into the context here and must not outlive it.
    font->globals.meter = &context.meter;
    cutWorkAreas(cutter, *font, maxima);
    FzenTtZone& twilight = font->zones[0];
    twilight.pointCount = static_cast<std::int32_t>(maxima.twilight);
    twilight.contourCount = 1;
    // The twilight points form a single contour, whose end is the index of the last point.
    twilight.contourEnds[0] =
        static_cast<std::uint16_t>(std::min<std::uint32_t>(maxima.twilight - 1, 0xFFFF));
    return font;
}

// Pulls out the largest entry as the scale: 24 by 12 pixels an em give a scale of 24.0, a matrix
// of 1.0 and 0.5, and a stretchY of 0.5. A matrix of zeros stays as it is, since nothing can be
// divided by its scale.
void fzenTtTransformSetup(FzenTtFont& font, const FzenTtMatrix& device) {
    FzenTtSize& size = font.size;
    size.device = size.matrix = device;
    size.scale = largest(largest(device.xx, device.xy), largest(device.yx, device.yy));
    if (size.scale != one && size.scale != 0)
        size.matrix = {cmnFixDiv(device.xx, size.scale, 16), cmnFixDiv(device.xy, size.scale, 16),
                       cmnFixDiv(device.yx, size.scale, 16), cmnFixDiv(device.yy, size.scale, 16)};
    size.space = FzenTtSpace::of(size.matrix);
}

// At 12.4 pixels an em, ppem is 12 either way, but points are scaled by 12.0 when whole pixels
// apply and by 12.4 otherwise.
void fzenTtScaleEnter(FzenTtFont& font, FzenTtFit fit) {
    const std::int64_t rounded = (std::int64_t{font.size.scale} + 0x8000) >> 16;
    const bool whole = font.wholePixels && fit == FzenTtFit::hinted;
    FzenTtGlobals& globals = font.globals;
    globals.ppem = globals.pointSize = static_cast<std::uint16_t>(rounded);
    globals.ppem16 = whole ? static_cast<std::int32_t>(rounded << 16) : font.size.scale;
    globals.scale = makeScale(globals.ppem16, font.unitsPerEm);

    const auto axisScale = [whole](std::int32_t a, std::int32_t b) {
        return whole ? fzenWrapAdd(largest(a, b), one / 2) & -one : largest(a, b);
    };
    const FzenTtMatrix& m = font.size.device;
    const std::int32_t x = axisScale(m.xx, m.xy), y = axisScale(m.yx, m.yy);
    // The larger axis keeps 1.0 and the smaller gets its share of it: 24 by 12 pixels give 1.0 and
    // 0.5.
    globals.relScaleX = x < y ? cmnFixDiv(x, y, 16) : one;
    globals.relScaleY = y < x ? cmnFixDiv(y, x, 16) : one;
    fzenTtSpaceEnter(font, font.size.space);
}

// Changes only the space; ppem, the scale and the control values stay, so no program has to run
// again.
void fzenTtSpaceEnter(FzenTtFont& font, const FzenTtSpace& space) {
    FzenTtGlobals& globals = font.globals;
    globals.uniform = space.uniform;
    globals.rotated = space.rotated;
    globals.stretched = space.stretched;
    globals.stretchX = space.stretchX;
    globals.stretchY = space.stretchY;
}

std::uint16_t fzenTtProgramsRun(FzenTtFont& font, std::uint32_t scaleX) {
    FzenTtPrograms& programs = font.programs;
    const auto run = [](FzenTtPrograms::State& state, std::uint16_t error) {
        state = error ? FzenTtPrograms::failed : FzenTtPrograms::done;
    };
    // A failure here is final for the font object: the state never returns to `notRun` in this
    // code, and later calls end below.
    if (programs.fontProgram == FzenTtPrograms::notRun)
        run(programs.fontProgram, fzenTtFpgmRun(font));
    if (programs.fontProgram == FzenTtPrograms::failed)
        return fzenTtErrorProgram;

    const std::int32_t compensation = compensationOf(scaleX);
    // The size and compensation are noted before the run, so a failure is remembered too and not
    // tried again for each glyph. Another size or compensation gets a new attempt.
    if (programs.controlProgram == FzenTtPrograms::notRun ||
        !(programs.controlSize == font.size.device) ||
        programs.controlCompensation != compensation) {
        programs.controlSize = font.size.device;
        programs.controlCompensation = compensation;
        run(programs.controlProgram, fzenTtPrepRun(font, compensation));
    }
    if (programs.controlProgram == FzenTtPrograms::failed)
        return fzenTtErrorProgram;
    return fzenOk;
}
