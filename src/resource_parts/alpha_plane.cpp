// Where a pixel's alpha follows from its value alone, a table of all values gives it: palette
// indexes, and gray of up to 8 bits with one transparent value. Packed pixels are taken a byte at a
// time. Wider pixels are compared with the one transparent colour.
#include "resource_parts/alpha_plane.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

using Opacity = std::array<uint8_t, 256>;  // by pixel value

Opacity opacityOf(const xpsImageInfo& info) {
    Opacity opacity;
    opacity.fill(255);
    if (info.format.has(xpsPixelIndexed))
        std::copy_n(info.transparency.begin(), std::min<size_t>(256, info.transparency.size()),
                    opacity.begin());
    else
        opacity[info.transparency[0]] = 0;
    return opacity;
}

// `transparent(x)` tells for each pixel of a row.
template <class Transparent>
void maskRow(uint8_t* mask, uint32_t width, Transparent&& transparent) {
    uint32_t x = 0;
    for (; x + 8 <= width; x += 8) {
        uint32_t bits = 0;
        for (uint32_t i = 0; i < 8; ++i)
            bits = bits << 1 | !transparent(x + i);
        *mask++ = static_cast<uint8_t>(bits);
    }
    for (uint32_t bit = 0x80; x < width; ++x, bit >>= 1)
        if (transparent(x))
            *mask &= ~bit;
}

template <uint32_t size>
void maskByColor(const uint8_t* key, const uint8_t* pixels, uint8_t* mask, uint32_t width) {
    maskRow(mask, width, [&](uint32_t x) { return !std::memcmp(pixels + x * size, key, size); });
}

}  // namespace

void xpsFillAlphaPlane(const xpsImageInfo& info, uint32_t width, uint32_t height,
                       const xpsImageRows& pixels, const xpsImageRows& alpha) {
    const uint32_t bits = info.format.bitsPerPixel;
    const bool mask = info.format.has(xpsPixelAlphaMask);
    const uint32_t valueMask = (1u << std::min(bits, 8u)) - 1;
    const Opacity opacity = bits <= 8 ? opacityOf(info) : Opacity{};
    const uint8_t* key = info.transparency.data();
    for (uint32_t y = 0; y < height; ++y) {
        const uint8_t* row = pixels.data + y * pixels.stride;
        uint8_t* plane = alpha.data + y * alpha.stride;
        std::memset(plane, 255, alpha.stride);
        const auto value = [&](uint32_t x) {
            const uint64_t at = uint64_t{x} * bits;
            return row[at / 8] >> (8 - bits - at % 8) & valueMask;
        };
        if (bits == 8 && !mask)
            std::transform(row, row + width, plane, [&](uint8_t v) { return opacity[v]; });
        else if (bits == 8)
            maskRow(plane, width, [&](uint32_t x) { return !opacity[row[x]]; });
        else if (bits < 8 && mask)
            maskRow(plane, width, [&](uint32_t x) { return !opacity[value(x)]; });
        else if (bits < 8)
            for (uint32_t x = 0; x < width; ++x)
                plane[x] = opacity[value(x)];
        else if (bits == 16)
            maskByColor<2>(key, row, plane, width);
        else if (bits == 24)
            maskByColor<3>(key, row, plane, width);
        else if (bits == 48)
            maskByColor<6>(key, row, plane, width);
    }
}
