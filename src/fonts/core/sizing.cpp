#include "fonts/core/sizing.h"

#include <algorithm>
#include <cmath>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/fixed.h"

// From a request's size and matrix to the device matrix in double precision, and from that to all
// that depends on it. The set-up runs when the request or the font differs from the last one's.

namespace {

// Device pixels an em that the technologies' fixed-point matrices can hold.
constexpr double scaleLimit = 16666;

// Sizes whose em has fewer pixels than 1000 / 13 get drop-out control.
constexpr std::uint16_t usualDropoutThreshold = 13;

void makeDeviceMatrix(FzenSize& size, const FzenFontRequest& request) {
    const double x = std::ldexp(request.sizeX, -request.sizeFractionBits);
    const double y = std::ldexp(request.sizeY, -request.sizeFractionBits);
    const double bits = std::ldexp(1.0, -request.matrixFractionBits);
    size.a = request.matrix[0] * bits * x;
    size.b = request.matrix[1] * bits * x;
    size.c = request.matrix[2] * bits * y;
    size.d = request.matrix[3] * bits * y;
}

// 1 upright, 2 to 4 the quarter turns, 0 anything else; negative when mirrored.
std::int16_t rotationOf(const FzenSize& size) {
    std::int16_t rotation = 0;
    if (size.b == 0 && size.c == 0)
        rotation = size.d >= 0 ? 1 : 3;
    else if (size.a == 0 && size.d == 0)
        rotation = size.c >= 0 ? 4 : 2;
    return size.mirrored ? -rotation : rotation;
}

// Outlines may be larger than the technologies can compute: they are made smaller by a power of
// two, which the character's exponent undoes. Bitmaps may not.
std::uint16_t fzenScaleLimit(FzenSize& size, bool outline) {
    const double extent =
        std::max(std::fabs(size.a) + std::fabs(size.c), std::fabs(size.b) + std::fabs(size.d));
    if (extent <= scaleLimit)
        return fzenOk;
    if (!outline || !std::isfinite(extent))
        return fzenErrorScale;
    while (extent > std::ldexp(scaleLimit, size.scaleDown))
        ++size.scaleDown;
    const double factor = std::ldexp(1.0, -size.scaleDown);
    size.a *= factor;
    size.b *= factor;
    size.c *= factor;
    size.d *= factor;
    return fzenOk;
}

// True when an em has so few pixels on one axis that thin parts may fall between pixel centres.
bool isSmall(const FzenSize& size, double determinant, std::uint16_t threshold) {
    double x = std::fabs(size.a);
    double y = std::fabs(size.d);
    if (size.b != 0 && size.c != 0) {
        if (size.a == 0 || size.d == 0) {
            x = std::fabs(size.b);
            y = std::fabs(size.c);
        } else {
            x = std::hypot(size.a, size.b);
            y = std::fabs(determinant) / x;
        }
    }
    if (x == 0 || y == 0)
        x = y = 1;
    return fzenRoundToShort(1000 / x) > threshold || fzenRoundToShort(1000 / y) > threshold;
}

std::uint16_t fzenTransformSetup(FzenContext& context, const FzenFontRequest& request,
                                 FzenFont& font) {
    FzenSize& size = context.size;
    if ((request.flags & fzenFlagVertical) && context.glyph.quarterTurn) {
        const FzenSize upright = size;
        size.a = upright.c;
        size.b = upright.d;
        size.c = -upright.a;
        size.d = -upright.b;
    }
    const bool postScript = font.tech->technology == fzenPostScript;
    const double determinant = size.a * size.d - size.b * size.c;
    const bool singular = determinant == 0;
    if (singular && postScript)
        return fzenErrorSingular;

    size.pixelsPerEm = fzenRoundToShort(std::hypot(size.a, size.b));
    size.pixelsPerEmX = fzenRoundToShort(size.a);
    size.pixelsPerEmY = fzenRoundToShort(size.d);
    size.mirrored = determinant < 0;
    if (!singular) {
        size.rotation = rotationOf(size);
        if (size.rotation == 0)
            size.axisAligned = size.b == 0 ? 1 : size.a == 0 ? 2 : 0;
    }
    const std::uint16_t kind = fzenOutputKind(request);
    const bool outline = kind >= fzenKindPolyline && kind <= fzenKindCubic;
    if (const std::uint16_t error = fzenScaleLimit(size, outline))
        return error;

    const std::uint16_t threshold =
        font.dropoutThreshold ? font.dropoutThreshold : usualDropoutThreshold;
    size.dropout =
        (context.options & fzenOptionDropout) || singular || isSmall(size, determinant, threshold);
    size.edgeLists = (request.typeBits & fzenTypeNonZero) || request.outlineParam;
    size.shift = postScript ? 4 : 6;
    return postScript ? fzenPsTransformSet(context, font) : fzenTtTransformSet(context, font);
}

}  // namespace

std::uint16_t fzenPsTransformSet(FzenContext& context, FzenFont& font) {
    const FzenSize& m = context.size;
    const double* f = font.fontMatrix;
    // 21.11 sixteenths of a pixel: 2^15 a pixel.
    const auto fixed = [](double value) { return fzenRoundToLong(value * 32768); };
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
        context.sizedRequest == request)
        return fzenOk;

    context.sizedFont = nullptr;
    context.size = {};
    if (request.transformForm != 2)
        return fzenErrorTransformForm;
    makeDeviceMatrix(context.size, request);
    if (const std::uint16_t error = fzenTransformSetup(context, request, font))
        return error;
    context.sizedRequest = request;
    context.sizedFont = &font;
    context.sizedQuarterTurn = quarterTurn;
    return fzenOk;
}
