/*
 * Computes context.size in stages, each building on the one before. fzenSizeSetup compares the
 * request, font and glyph orientation with those of the last success; on a change fzenSizeMatrix
 * builds the matrix, and fzenTransformSetup orients it, limits it and derives the scales. The
 * technology's own step then sets the device units and hands fixed-point numbers to the font's
 * setTransform. The first error ends the set-up and leaves the stored size marked as invalid.
 */
#include "fonts/core/sizing.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/fixed.h"

// From a request's size and matrix to the device matrix in double precision, and from that to all
// that depends on it. The set-up runs when the request or the font differs from the last one's.

namespace {

// Pixels along the two axes of design space, an em or a design unit as the device matrix has it.
struct Scales {
    double x, y;
};

// What the technologies' fixed-point numbers can hold.
double scaleLimitOf(const FzenFont& font) {
    // The limit is in pixels an em here, but in pixels a design unit for the own formats: 16.65 at
    // 1000 units is 16650 pixels an em.
    if (!fzenIsOwnFormat(font.tech->technology))
        return 16666;
    if (font.tech->technology == fzenOwnFormat || font.unitsPerEm == fzenOwnUnitsPerEm)
        return 1.88976;
    return font.unitsPerEm == 1000 ? 16.65 : 8.138;
}

// Sizes whose em has fewer pixels than 1000 / 13 get drop-out control.
constexpr std::uint16_t usualDropoutThreshold = 13;

void fzenMatrixFromFixed(FzenSize& size, const std::int32_t (&matrix)[4], int fractionBits) {
    size.a = std::ldexp(matrix[0], -fractionBits);
    size.b = std::ldexp(matrix[1], -fractionBits);
    size.c = std::ldexp(matrix[2], -fractionBits);
    size.d = std::ldexp(matrix[3], -fractionBits);
}

// The rows are the images of the design axes, so this scales the glyph before the matrix applies,
// not the result after it.
void scaleRows(FzenSize& size, double x, double y) {
    size.a *= x;
    size.b *= x;
    size.c *= y;
    size.d *= y;
}

// Turns or mirrors the glyph before the matrix applies.
void fzenCharRotate(FzenSize& size, std::uint8_t symmetry) {
    fzenOrient(symmetry, size.a, size.b, size.c, size.d);
}

// 1 upright, 2 to 4 the quarter turns, 0 anything else; negative when mirrored.
std::int16_t rotationOf(const FzenSize& size) {
    // The tests for 0 are exact, so the slightest slant gives 0. The sign of d or c picks the turn
    // and the mirror flag does the rest: (-1, 0, 0, 1) has d > 0 and is mirrored, hence -1.
    // size.mirrored must be set before.
    std::int16_t rotation = 0;
    if (size.b == 0 && size.c == 0)
        rotation = size.d >= 0 ? 1 : 3;
    else if (size.a == 0 && size.d == 0)
        rotation = size.c >= 0 ? 4 : 2;
    return size.mirrored ? -rotation : rotation;
}

// Outlines may be larger than the technologies can compute: they are made smaller by a power of
// two, which the character's exponent undoes. Bitmaps may not.
std::uint16_t fzenScaleLimit(FzenSize& size, bool outline, double scaleLimit) {
    // The farthest that a coordinate can get from a point within one unit of the origin on both
    // axes.
    const double extent =
        std::max(std::fabs(size.a) + std::fabs(size.c), std::fabs(size.b) + std::fabs(size.d));
    if (extent <= scaleLimit)
        return fzenOk;
    // No power of two makes an infinite extent fit, so it is an error even for outlines.
    if (!outline || !std::isfinite(extent))
        return fzenErrorScale;
    // With a limit of 16666 an extent of 40000 passes 33332 but not 66664: scaleDown becomes 2 and
    // the matrix shrinks to a quarter. The count relies on starting from 0.
    while (extent > std::ldexp(scaleLimit, size.scaleDown))
        ++size.scaleDown;
    const double factor = std::ldexp(1.0, -size.scaleDown);
    scaleRows(size, factor, factor);
    return fzenOk;
}

Scales scalesOf(const FzenSize& size, double determinant) {
    double x = std::fabs(size.a);
    double y = std::fabs(size.d);
    if (size.b != 0 && size.c != 0) {
        if (size.a == 0 || size.d == 0) {
            x = std::fabs(size.b);
            y = std::fabs(size.c);
        } else {
            // For a slanted or turned matrix, x is the length of the first row and y the height of
            // the parallelogram over it: (8, 6, -6, 8) has the determinant 100, so x = 10 and y =
            // 100 / 10 = 10.
            x = std::hypot(size.a, size.b);
            y = std::fabs(determinant) / x;
        }
    }
    // Callers divide by both scales, so a matrix that flattens an axis gets 1 for both.
    if (x == 0 || y == 0)
        x = y = 1;
    return {x, y};
}

// True when an em has so few pixels on one axis that thin parts may fall between pixel centres.
bool isSmall(const FzenFont& font, Scales scales) {
    const double smaller = std::min(scales.x, scales.y);
    // Design units a pixel against the font's own threshold; unlike below, a threshold of 0 is
    // taken as it stands.
    if (fzenIsOwnFormat(font.tech->technology))
        return fzenRoundToShort(1 / smaller) > font.dropoutThreshold;
    // Rounding moves the edge: at 74 pixels 13.5 becomes 14 and counts as small, at 75 pixels 13.3
    // becomes 13 and doesn't.
    return fzenRoundToShort(1000 / smaller) >
           (font.dropoutThreshold ? font.dropoutThreshold : usualDropoutThreshold);
}

// ----- The own formats ------------------------------------------------------------------------

// `pixel` and `offset` are design units.
std::uint16_t fzenAxisScale(FzenAxisScale& axis, double pixel, double offset) {
    int exponent = 0;
    // The fraction is at least 0.5 and below 1, which gives the mantissa its 15 bits. A pixel of
    // 10 units is 0.625 * 2^4: mantissa 20480, shift 11, and 20480 / 2^11 = 10. Pixels below half
    // a unit or from 32768 units on are refused.
    const double fraction = std::frexp(pixel, &exponent);
    if (!std::isfinite(pixel) || exponent < 0 || exponent > 15)
        return fzenErrorAxisScale;
    axis.mantissa = static_cast<std::int32_t>(fraction * 32768);
    axis.shift = 15 - exponent;
    axis.offset = fzenRoundToShort(std::ldexp(offset, axis.shift));
    return fzenOk;
}

// The larger the em, the coarser the grid: 1/16 pixel below 64 pixels, whole ones from 4096 on.
void fzenGridSet(FzenSize& size, Scales scales, std::uint16_t unitsPerEm) {
    const auto pixels =
        static_cast<std::uint32_t>(fzenRoundToLong(unitsPerEm * std::max(scales.x, scales.y)));
    // 300 pixels have 9 bits, so (14 - 9) / 2 gives 2, a grid of quarter pixels; with the extra
    // bits the shift is 5.
    size.gridShift = std::clamp((14 - static_cast<int>(std::bit_width(pixels))) / 2, 0, 4);
    size.shift = size.gridShift + fzenExtraBits;
}

std::uint16_t fzenFmt0000TransformSet(FzenContext& context, const FzenFontRequest& request,
                                      Scales scales) {
    FzenSize& m = context.size;
    // 0x10000 means no thickening; what exceeds it is in pixels. The inverse matrix takes it to
    // design units: half a pixel at 0.1 pixels a unit is 0.5 * 0.1 / 0.01 = 5 units. The area
    // isn't 0, as fzenTransformSetup refuses singular matrices for this format.
    const double wider = request.scaleX / 65536.0 - 1;
    const double higher = request.scaleY / 65536.0 - 1;
    const double area = std::fabs(m.a * m.d - m.b * m.c);
    if (fzenAxisScale(m.x, 1 / scales.x,
                      (wider * std::fabs(m.d) + higher * std::fabs(m.c)) / area) ||
        fzenAxisScale(m.y, 1 / scales.y, (wider * std::fabs(m.b) + higher * std::fabs(m.a)) / area))
        return fzenErrorAxisScale;
    const int pixel = fzenRoundToShort(1 / std::max(scales.x, scales.y));
    m.quality = (request.typeBits & fzenTypeQuality) >> 14;
    // No quality was asked for, so design units a pixel decide: an em of 8782 units at 200 pixels
    // has 44 and gets 3, at 100 pixels 88 and 2, at 30 pixels 293 and 1.
    if (m.quality == 0)
        m.quality = pixel < 66 ? 3 : pixel <= 210 ? 2 : 1;
    fzenGridSet(m, scales, fzenOwnUnitsPerEm);
    return fzenOk;
}

std::uint16_t fzenFmt3000TransformSet(FzenContext& context, FzenFont& font, Scales scales) {
    FzenSize& m = context.size;
    // Glyphs at an angle are fitted to design units, which leaves them as they are drawn.
    const bool oblique = m.a != 0 && m.b != 0 && m.c != 0 && m.d != 0;
    // For other glyphs the axis scales take over the size, and the matrix passed on keeps turn,
    // mirroring and slant: 0.05 pixels a unit makes a pixel 20 units, and 0.05 * 20 passes 1.0.
    const Scales pixel = oblique ? Scales{1, 1} : Scales{1 / scales.x, 1 / scales.y};
    if (fzenAxisScale(m.x, pixel.x, 0) || fzenAxisScale(m.y, pixel.y, 0))
        return fzenErrorAxisScale;
    fzenGridSet(m, scales, font.unitsPerEm);
    const auto fixed = [](double value) { return fzenRoundToLong(value * 65536); };
    return font.tech->setTransform(context, font, fixed(m.a * pixel.x), fixed(m.b * pixel.x),
                                   fixed(m.c * pixel.y), fixed(m.d * pixel.y));
}

// ----- All technologies -----------------------------------------------------------------------

std::uint16_t setTechnologyTransform(FzenContext& context, const FzenFontRequest& request,
                                     FzenFont& font, Scales scales) {
    switch (font.tech->technology) {
        case fzenOwnFormat:
            return fzenFmt0000TransformSet(context, request, scales);
        case fzenCollection:
            return fzenFmt3000TransformSet(context, font, scales);
        case fzenPostScript:
            context.size.shift = 4;
            return fzenPsTransformSet(context, font);
        default:
            context.size.shift = 6;
            return fzenTtTransformSet(context, font);
    }
}

std::uint16_t fzenTransformSetup(FzenContext& context, const FzenFontRequest& request,
                                 FzenFont& font) {
    constexpr std::uint8_t quarterTurn = 1;
    FzenSize& size = context.size;
    // The size is already in the matrix, so sizeX and sizeY stretch the glyph as turned. The
    // quarter turn is put in last and thus applies to the glyph first; turns and mirrorings can't
    // be swapped freely.
    fzenCharRotate(size, context.glyph.symmetry);
    if ((request.flags & fzenFlagVertical) && context.glyph.quarterTurn)
        fzenCharRotate(size, quarterTurn);
    const std::uint16_t technology = font.tech->technology;
    const double determinant = size.a * size.d - size.b * size.c;
    const bool singular = determinant == 0;
    if (singular && (technology == fzenPostScript || technology == fzenOwnFormat))
        return fzenErrorSingular;

    // Taken before fzenScaleLimit, so these describe the size asked for even when an outline is
    // made smaller.
    size.pixelsPerEm = fzenRoundToShort(std::hypot(size.a, size.b));
    size.pixelsPerEmX = fzenRoundToShort(size.a);
    size.pixelsPerEmY = fzenRoundToShort(size.d);
    size.mirrored = determinant < 0;
    if (!singular)
        size.rotation = rotationOf(size);
    const std::uint16_t kind = fzenOutputKind(request);
    const bool outline = kind >= fzenKindPolyline && kind <= fzenKindCubic;
    if (const std::uint16_t error = fzenScaleLimit(size, outline, scaleLimitOf(font)))
        return error;

    // The determinant is computed anew because fzenScaleLimit may have changed the matrix.
    const Scales scales = scalesOf(size, size.a * size.d - size.b * size.c);
    size.dropout = (context.options & fzenOptionDropout) || singular || isSmall(font, scales);
    size.edgeLists = (request.typeBits & fzenTypeNonZero) || request.outlineParam;
    return setTechnologyTransform(context, request, font, scales);
}

std::uint16_t fzenSizeMatrix(FzenContext& context, const FzenFontRequest& request, FzenFont& font) {
    FzenSize& size = context.size;
    // At 12 pixels an em the matrix holds 12 for TrueType, but 0.012 for an own format with an em
    // of 1000 units.
    size.em = fzenIsOwnFormat(font.tech->technology) ? font.designEm : 1;
    if (size.em == 0)
        return fzenNoteDivision;
    fzenMatrixFromFixed(size, request.matrix, request.matrixFractionBits);
    scaleRows(size, std::ldexp(request.sizeX, -request.sizeFractionBits) / size.em,
              std::ldexp(request.sizeY, -request.sizeFractionBits) / size.em);
    return fzenTransformSetup(context, request, font);
}

}  // namespace

std::uint16_t fzenPsTransformSet(FzenContext& context, FzenFont& font) {
    const FzenSize& m = context.size;
    const double* f = font.fontMatrix;
    // 21.11 sixteenths of a pixel: 2^15 a pixel.
    const auto fixed = [](double value) { return fzenRoundToLong(value * 32768); };
    // The font matrix applies first, then the device matrix. The order is x from x, x from y, y
    // from x, y from y, while fzenTtTransformSet passes y from x second.
    return font.tech->setTransform(context, font, fixed(m.a * f[0] + m.c * f[1]),
                                   fixed(m.a * f[2] + m.c * f[3]), fixed(m.b * f[0] + m.d * f[1]),
                                   fixed(m.b * f[2] + m.d * f[3]));
}

std::uint16_t fzenTtTransformSet(FzenContext& context, FzenFont& font) {
    const FzenSize& m = context.size;
    const auto fixed = [](double value) { return fzenRoundToLong(value * 65536); };
    return font.tech->setTransform(context, font, fixed(m.a), fixed(m.b), fixed(m.c), fixed(m.d));
}

std::uint16_t fzenSizeSetup(FzenContext& context, const FzenFontRequest& request, FzenFont& font) {
    const bool quarterTurn = (request.flags & fzenFlagVertical) && context.glyph.quarterTurn;
    if (context.sizedFont == &font && context.sizedQuarterTurn == quarterTurn &&
        context.sizedSymmetry == context.glyph.symmetry && context.sizedRequest == request)
        return fzenOk;

    // Forgotten first and set again only on success, so that a failed set-up is never taken for a
    // valid one.
    context.sizedFont = nullptr;
    context.size = {};
    if (request.transformForm != 2)
        return fzenErrorTransformForm;
    if (const std::uint16_t error = fzenSizeMatrix(context, request, font))
        return error;
    context.sizedRequest = request;
    context.sizedFont = &font;
    context.sizedQuarterTurn = quarterTurn;
    context.sizedSymmetry = context.glyph.symmetry;
    return fzenOk;
}
