/*
 * Multiplies colour samples by an alpha plane and divides them again, tells whether alpha has
 * values between clear and opaque, and averages a bitmap's colour under a mask. The flag
 * pntPlanePremultiplied on the colour plane records which state its samples are in; both
 * directions test it first, so a repeated call changes nothing. Alpha is first brought to the
 * colour's sample size by pntMatchingAlpha, and one that is uniform is passed on as a single
 * value. Sample size and bias then choose the kernel; in biased formats zero is stored as 4096, so
 * arithmetic has to be done relative to that.
 */
#include <algorithm>
#include <vector>

#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "bitmap/kernels/samples_opacity.h"
#include "bitmap/matching_alpha.h"
#include "bitmap/palette.h"
#include "foundation/failure.h"

// Colour and its alpha: multiplying, dividing, looking for transparency, averaging.

namespace {

// Works in place, so the caller must have settled the plane, and alpha must already have the
// colour's sample size. Packed formats must not come here, as the kernels take whole samples of 8
// or 16 bits.
void multiply(pntPlane_t& colour, const pntPlaneFormat_t& format, const pntMatchingAlpha& alpha) {
    const auto width = static_cast<uint32_t>(colour.width);
    const auto height = static_cast<uint32_t>(colour.height);
    const auto stride = static_cast<int64_t>(colour.stride);
    // Samples in a stored pixel: 32 bits of 8-bit samples make 4.
    const uint32_t channels = format.storedBits() / pntSampleBits(format);
    const bool wide = pntSampleBits(format) == 16;
    if (alpha.plane().isUniform()) {
        // The value is on the scale of the colour's samples, so the divisor follows their size:
        // 128 of 255 is an opacity of about 0.502.
        const float opacity = static_cast<float>(alpha.value()) / (wide ? 65535.0f : 255.0f);
        (pntIsBiased(format) ? pntOpacityScaleSc16
         : wide              ? pntOpacityScale16
                : pntOpacityScale8)(width, height, colour.data, stride, opacity, channels);
        return;
    }
    const uint8_t* alphas = alpha.plane().data;
    const auto alphaStride = static_cast<int64_t>(alpha.plane().stride);
    if (!wide && channels == 3) {
        pntAlphaMultiply8x3(width, height, colour.data, stride, alphas, alphaStride);
        return;
    }
    (pntIsBiased(format) ? pntAlphaMultiplySc16
     : wide              ? pntAlphaMultiply16
            : pntAlphaMultiply8)(width, height, colour.data, stride, alphas, alphaStride, channels);
}

// One row for each pixel layout that has its own kernels: one for a plane of alphas, one for a
// single alpha.
struct DivideKernels {
    uint32_t bits;
    bool biased;
    pntAlphaPlane* plane;
    pntUnpremultiplyConst* constant;
};

// Null means that no kernel fits, as for 8-bit gray, and the caller then uses divideAny.
const DivideKernels* divideKernels(const pntPlaneFormat_t& format) {
    static const DivideKernels kKernels[] = {
        {24, false, &pntUnpremultiply24Plane, &pntUnpremultiply24Const},
        {32, false, &pntUnpremultiply32Plane, &pntUnpremultiply32Const},
        {48, false, &pntUnpremultiply48Plane, &pntUnpremultiply48Const},
        {48, true, &pntUnpremultiply48ScPlane, &pntUnpremultiply48ScConst},
        {64, false, &pntUnpremultiply64Plane, &pntUnpremultiply64Const},
    };
    const bool biased = pntIsBiased(format);
    for (const DivideKernels& each : kKernels) {
        // The pixel size alone is ambiguous: 48 bits could be six samples of 8 bits, and 32 bits
        // two of 16. Rows from 48 bits on are therefore taken for 16-bit samples only, and smaller
        // ones for 8-bit samples only.
        const bool wide = each.bits >= 48;
        if (each.bits == format.storedBits() && each.biased == biased &&
            wide == (pntSampleBits(format) == 16))
            return &each;
    }
    return nullptr;
}

// Pixels of other sizes.
template <class Sample>
void divideAny(pntPlane_t& colour, const pntPlaneFormat_t& format, const pntMatchingAlpha& alpha) {
    constexpr uint32_t kLargest = static_cast<Sample>(~Sample(0));
    const int64_t zero = pntIsBiased(format) ? 4096 : 0;
    const uint32_t channels = format.storedBits() / (8 * sizeof(Sample));
    const bool uniform = alpha.plane().isUniform();
    const uint32_t value = uniform ? alpha.value() : 0;
    for (int32_t y = 0; y < colour.height; ++y) {
        auto* pixel = reinterpret_cast<Sample*>(colour.data + y * colour.stride);
        // With a uniform alpha the pointer stays at the start and is not read; the single value
        // serves every pixel.
        const auto* alphas = reinterpret_cast<const Sample*>(
            alpha.plane().data + (uniform ? 0 : y * alpha.plane().stride));
        for (int32_t x = 0; x < colour.width; ++x) {
            const uint32_t a = uniform ? value : alphas[x];
            for (uint32_t c = 0; c < channels; ++c, ++pixel) {
                // A sample of 64 under alpha 128 becomes 64 * 255 / 128 = 127. Alpha 0 gives zero
                // instead of a division by 0, and a colour larger than its alpha is clamped: 200
                // under 100 would be 510 and becomes 255. Signed arithmetic matters for biased
                // samples below 4096, which are negative here.
                const int64_t divided = a ? (*pixel - zero) * kLargest / a + zero : zero;
                *pixel = static_cast<Sample>(std::clamp<int64_t>(divided, 0, kLargest));
            }
        }
    }
}

}  // namespace

void pntPlane_t::premultiply(const pntPlaneFormat_t& format, const pntPlane_t& alpha,
                             const pntPlaneFormat_t& alphaFormat) {
    if (flags & pntPlanePremultiplied)
        return;
    // White stands for alpha 0 and black for full alpha. The first erases the colour without any
    // multiplication; the second leaves the samples alone and only sets the flag.
    if (alpha.isWhite()) {
        eraseColour(format);
    } else if (!alpha.isBlack() && !format.isPacked()) {
        // The kernels write straight into data, so the plane has to be settled before multiply()
        // takes its pointer and stride.
        settle(format);
        multiply(*this, format, pntMatchingAlpha(alpha, alphaFormat, pntSampleBits(format)));
        ++writes;
    }
    flags |= pntPlanePremultiplied;
}

void pntBitmap::premultiply() {
    const int alpha = alphaPlaneIndex();
    if (alpha < 0)
        return;
    for (uint32_t i = 0; i < format->planeCount; ++i) {
        // Alpha itself must stay as it is, since the planes that follow are still multiplied by
        // it; tags are not colour.
        if (!(format->planes[i].flags & (pntPlaneAlpha | pntPlaneTag)))
            planes[i].premultiply(format->planes[i], planes[alpha], format->planes[alpha]);
    }
}

void pntBitmap::undoPreMultAlpha() {
    const int index = alphaPlaneIndex();
    pntPlane_t& colour = planes[0];
    // Only plane 0 is divided. Index 0 is refused as well, because then that plane is the alpha.
    if (index <= 0 || !(colour.flags & pntPlanePremultiplied))
        return;
    // Cleared before the early returns, as the flag must go even where no sample changes: under
    // full alpha multiplying had no effect, and under alpha 0 the colour was erased and cannot be
    // recovered.
    colour.flags &= ~pntPlanePremultiplied;
    const pntPlane_t& alphaPlane = planes[index];
    const pntPlaneFormat_t& planeFormat = format->planes[0];
    if (alphaPlane.isBlack() || alphaPlane.isWhite())
        return;
    if (planeFormat.isPacked()) {
        cmnErrorLog::Add(cmnAboutImages, cmnNotSupported, cmnRecord, "pntBitmap::undoPreMultAlpha",
                         "Unsupported bit depth: %i.", planeFormat.storedBits());
        return;
    }
    colour.settle(planeFormat);
    ++colour.writes;
    const pntMatchingAlpha alpha(alphaPlane, format->planes[index], pntSampleBits(planeFormat));
    const DivideKernels* kernels = divideKernels(planeFormat);
    const auto columns = static_cast<uint32_t>(colour.width);
    const auto rows = static_cast<uint32_t>(colour.height);
    const auto stride = static_cast<int64_t>(colour.stride);
    if (!kernels) {
        if (pntSampleBits(planeFormat) == 16)
            divideAny<uint16_t>(colour, planeFormat, alpha);
        else
            divideAny<uint8_t>(colour, planeFormat, alpha);
    } else if (alpha.plane().isUniform()) {
        (*kernels->constant)(columns, rows, colour.data, stride, alpha.value());
    } else {
        (*kernels->plane)(columns, rows, colour.data, stride, alpha.plane().data,
                          static_cast<int64_t>(alpha.plane().stride));
    }
}

// ------------------------------------------------------------------------------------ transparency

bool pntPlane_t::scanAlpha(const pntPlaneFormat_t& format, bool& allOpaque) const {
    // Every row as floats, whatever the encoding.
    pntPlaneFormat_t floats;
    floats.flags = pntPlaneAlpha | pntPlaneFloat;
    floats.channels = 1;
    floats.bits = 32;
    std::vector<float> alphas(static_cast<size_t>(std::max(width, 1)));
    pntPlane_t from = *this, row;
    from.height = row.height = 1;
    row.width = width;
    row.data = reinterpret_cast<uint8_t*>(alphas.data());
    // One row is enough for a uniform plane, as all its rows are alike.
    const bool uniform = isUniform();
    allOpaque = true;
    for (int32_t y = 0; y < (uniform ? 1 : height); ++y) {
        if (!uniform)
            from.data = data + y * stride;
        // The row is used again, so flags from the previous conversion must not remain. Settling
        // it afterwards puts the values into the vector, which is where the loop reads them.
        row.flags = 0;
        from.convert(format, row, floats);
        row.settle(floats);
        for (const float alpha : alphas) {
            // The tolerance is the float epsilon, so only rounding errors pass as opaque; 254 of
            // 255, about 0.996, does not. A value between the limits ends the scan with false,
            // while true means that every alpha is either clear or opaque, and allOpaque tells
            // whether any was clear.
            if (alpha >= 1.0f - 1.1920929e-7f)
                continue;
            allOpaque = false;
            if (alpha > 0)
                return false;
        }
    }
    return true;
}

// -------------------------------------------------------------------------------------- averages

namespace {

struct Means {
    float channel[8] = {};
    float covered = 0;
};

Means meansOf(const pntPlane_t& plane, const pntPlaneFormat_t& format, const pntPlane_t& mask) {
    const auto width = static_cast<uint32_t>(std::min(plane.width, mask.width));
    const auto height = static_cast<uint32_t>(std::min(plane.height, mask.height));
    const uint32_t bits = pntSampleBits(format);
    const uint32_t channels = std::min<uint32_t>(format.storedBits() / bits, 8);
    // A mask or a plane of one colour is a single row, read again and again.
    std::vector<uint8_t> full, same;
    const uint8_t* maskRows = mask.data;
    auto maskStride = static_cast<int64_t>(mask.stride);
    if (mask.isUniform()) {
        // The mask has one bit a pixel, so 10 columns take 2 bytes. White covers nothing, any
        // other uniform mask everything; stride 0 makes the kernel read this row for each line.
        full.assign((width + 7) / 8, mask.isWhite() ? 0 : 0xFF);
        maskRows = full.data();
        maskStride = 0;
    }
    const uint8_t* rows = plane.data;
    auto stride = static_cast<int64_t>(plane.stride);
    if (plane.isUniform()) {
        const size_t bytes = format.storedBits() / 8;
        same.resize(width * bytes);
        // Repeats the bytes of the one pixel across the row: with 3 bytes a pixel, byte 4 is again
        // byte 1.
        for (size_t i = 0; i < same.size(); ++i)
            same[i] = plane.pixelSource(format)[i % bytes];
        rows = same.data();
        stride = 0;
    }
    Means means;
    uint32_t results[8] = {};
    (bits == 16 ? pntPlaneAverageMasked16 : pntPlaneAverageMasked8)(
        rows, stride, maskRows, maskStride, width, height, results, channels, &means.covered);
    // The 16-bit kernel counts uncovered pixels as 0.
    const float share = bits == 16 && means.covered > 0 ? means.covered : 1.0f;
    // If half of the pixels are covered and hold 40000, the 16-bit result is 20000, and dividing
    // by 0.5 restores 40000.
    for (uint32_t c = 0; c < channels; ++c)
        means.channel[c] = static_cast<float>(results[c]) / share;
    return means;
}

}  // namespace

void pntBitmap::averageColor(pntColor_t& color, const pntBitmap& mask) const {
    const pntPlaneFormat_t& colourFormat = format->planes[0];
    const bool wide = pntSampleBits(colourFormat) == 16;
    const float largest = wide ? 65535.0f : 255.0f;
    const float zero = pntIsBiased(colourFormat) ? 4096.0f : 0.0f;
    color = {};
    // Every early return below leaves this: a transparent colour whose format is nevertheless
    // filled in.
    color.alpha = 0;
    color.channels = colourFormat.channels;
    color.flags = wide ? pntColor16Bit : pntColor8Bit;
    if (colourFormat.flags & pntPlaneReversed)
        color.flags |= pntColorReversed;
    if (zero != 0)
        color.flags |= pntColorBiased;
    if (colourFormat.isPacked() || planes[0].isEmpty())
        return;

    const Means means = meansOf(planes[0], colourFormat, mask.planes[0]);
    if (means.covered <= 0)
        return;
    float alpha = 1;
    const int index = alphaPlaneIndex();
    if (index > 0) {
        const pntMatchingAlpha matching(planes[index], format->planes[index], wide ? 16 : 8);
        // The matched plane has the colour's sample size, no longer that of its own format, so
        // meansOf needs a copy with the bits changed.
        pntPlaneFormat_t alphaFormat = format->planes[index];
        alphaFormat.bits = wide ? 16 : 8;
        alpha = meansOf(matching.plane(), alphaFormat, mask.planes[0]).channel[0] / largest;
        if (alpha <= 0)
            return;
    }
    // Coverage reduces alpha by no more than half: with alpha 0.8 and a tenth covered, the result
    // is 0.8 * 0.5 = 0.4.
    color.alpha = alpha * std::max(means.covered, 0.5f);
    // From here on alpha is only the divisor for the colour, so this must follow the line above.
    // Samples that were not multiplied are divided by 1.
    if (!(planes[0].flags & pntPlanePremultiplied))
        alpha = 1;
    // Plane 0 is itself the alpha, so its mean scales the result and the samples stay 0.
    if (index == 0) {
        color.alpha *= means.channel[0] / largest;
        return;
    }
    for (uint32_t c = 0; c < std::min<uint32_t>(color.channels, 8); ++c) {
        // The mean of multiplied samples over the mean alpha weights each pixel by its opacity. A
        // biased mean of 6144 at alpha 0.5 gives 2048 / 0.5 + 4096 = 8192.
        const float value = std::clamp((means.channel[c] - zero) / alpha + zero, 0.0f, largest);
        if (wide)
            color.samples16[c] = static_cast<uint16_t>(value);
        else
            color.samples[c] = static_cast<uint8_t>(value);
    }
}
