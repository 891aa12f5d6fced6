// Textures from screens: the tile of a colour, and an image. One kernel makes the rows of both,
// sixteen pixels of one channel at a time: it picks the channel's samples, counts the thresholds
// that each of them reaches, and packs these levels, the first in the highest bits.
#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

#include "color/core/workers.h"
#include "imaging/guard.h"
#include "imaging/planes.h"
#include "imaging/screens.h"

namespace {

constexpr uint32_t kGroup = ImxHalftoneScreen::kGroup;
// Less than this is not worth a thread.
constexpr uint64_t kSamplesPerPart = 4 << 20;

// ---- The kernel

__m128i load(const uint8_t* bytes) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
}

// pixels[i * kChannels + channel] for the pixels of a group.
template <uint32_t kChannels>
__m128i samplesOf(const uint8_t* pixels, uint32_t channel) {
    // Each branch reads no more than 16 * kChannels bytes, which lets the last group of a row come
    // from a buffer of that size.
    if constexpr (kChannels == 1) {
        return load(pixels);
    } else if constexpr (kChannels == 4) {
        const __m128i shift = _mm_cvtsi32_si128(static_cast<int>(8 * channel));
        const auto four = [&](int i) {
            return _mm_and_si128(_mm_srl_epi32(load(pixels + 16 * i), shift), _mm_set1_epi32(0xFF));
        };
        // After the mask no value is above 255, so the saturation of the packs changes nothing.
        return _mm_packus_epi16(_mm_packs_epi32(four(0), four(1)),
                                _mm_packs_epi32(four(2), four(3)));
    } else {
        const auto eight = [&](const uint8_t* first) {
            uint64_t samples = 0;
#pragma GCC unroll 8
            for (uint32_t i = 0; i < 8; ++i)
                samples |= uint64_t{first[i * kChannels + channel]} << 8 * i;
            return static_cast<int64_t>(samples);
        };
        return _mm_set_epi64x(eight(pixels + 8 * kChannels), eight(pixels));
    }
}

// All ones where sample >= threshold.
__m128i reaches(__m128i samples, const uint8_t* thresholds) {
    // SSE2 orders bytes only as signed numbers, where 200 would be below 100. The unsigned maximum
    // equals the sample just when the sample is the threshold or more.
    return _mm_cmpeq_epi8(_mm_max_epu8(load(thresholds), samples), samples);
}

// Sixteen levels as the digits of one number, the first the highest. Neighbours are joined three
// times within the vector.
template <uint32_t kBits>
uint64_t joined(__m128i levels) {
    // Needs levels below 1 << kBits. The first of a pair lies in the low byte, and the product
    // adds it, shifted by kBits, to the second in the high byte: with two bits, 3 and 1 make 259 *
    // 1025, whose low 16 bits shifted down by 8 are 13, that is 3 * 4 + 1.
    const __m128i twos =
        _mm_srli_epi16(_mm_mullo_epi16(levels, _mm_set1_epi16(1 + (256 << kBits))), 8);
    const __m128i fours = _mm_madd_epi16(twos, _mm_set1_epi32(0x10000 + (1 << 2 * kBits)));
    const __m128i eights =
        _mm_or_si128(_mm_slli_epi64(fours, 4 * kBits), _mm_srli_epi64(fours, 32));
    // Just the low 32 bits of each half count, as the upper ones hold leftovers of the shift.
    // Going through uint32_t keeps a set top bit, possible with four bits a level, from spreading
    // as a sign.
    return uint64_t{static_cast<uint32_t>(_mm_cvtsi128_si32(eights))} << 8 * kBits |
           static_cast<uint32_t>(_mm_cvtsi128_si32(_mm_srli_si128(eights, 8)));
}

struct RowWork {
    const ImxHalftoneScreen& screen;
    uint32_t screenRow, screenColumn;  // of the first pixel
    const uint8_t* pixels;
    uint32_t channel;
    uint32_t width;
    uint8_t* levels;  // gets the bytes that hold a pixel, the last one filled up with zeros
};

template <uint32_t kChannels, uint32_t kBits>
void halftoneRow(const RowWork& work) {
    const uint8_t* const thresholds = work.screen.row(work.screenRow);
    const size_t lineLength = work.screen.lineLength();
    // A row's thresholds lie in lines, lineLength apart, the k-th line with the k-th threshold of
    // each pixel. For one bit the count is fixed at compile time.
    const uint32_t count = kBits == 1 ? 1 : work.screen.thresholdsPerPixel;
    const uint32_t period = work.screen.period, channel = work.channel;
    uint32_t column = work.screenColumn;
    // The levels of the next group from the highest bit on.
    const auto group = [&](const uint8_t* pixels) __attribute__((always_inline)) {
        const __m128i samples = samplesOf<kChannels>(pixels, channel);
        __m128i levels = _mm_setzero_si128();
        // Subtracting a mask of ones adds 1: with thresholds 50, 100 and 200, sample 130 ends at
        // level 2. A load may start at any column below the period, so a line has to go on for 15
        // thresholds beyond it.
        for (uint32_t k = 0; k < count; ++k)
            levels = _mm_sub_epi8(levels, reaches(samples, thresholds + k * lineLength + column));
        // One subtraction is enough only while the period is at least a group: with period 24,
        // column 16 goes on at 8.
        column = column + kGroup < period ? column + kGroup : column + kGroup - period;
        return joined<kBits>(levels) << (64 - kGroup * kBits);
    };

    const uint8_t* from = work.pixels;
    uint8_t* to = work.levels;
    // The swap puts the highest byte first in memory, so copying the first bytes takes the levels
    // from the left. With three bits a full group gives 6 bytes.
    const auto put = [&](uint64_t bits, size_t bytes) {
        const uint64_t highFirst = __builtin_bswap64(bits);
        std::memcpy(to, &highFirst, bytes);
        to += bytes;
    };
    for (uint32_t groups = work.width / kGroup; groups > 0; --groups, from += kGroup * kChannels)
        put(group(from), kGroup * kBits / 8);
    if (const uint32_t rest = work.width % kGroup) {
        // The copy keeps the load within the row. Its zero pixels could still reach a threshold of
        // 0, so their levels are masked away: 5 pixels of three bits keep 15 bits and write 2
        // bytes.
        uint8_t last[kGroup * kChannels] = {};
        std::memcpy(last, from, rest * kChannels);
        put(group(last) & ~(UINT64_MAX >> rest * kBits), (rest * kBits + 7) / 8);
    }
}

using RowKernel = void (*)(const RowWork&);
template <uint32_t kChannels>
constexpr std::array<RowKernel, 4> kByBits = {halftoneRow<kChannels, 1>, halftoneRow<kChannels, 2>,
                                              halftoneRow<kChannels, 3>, halftoneRow<kChannels, 4>};
// makeRow picks from this with channels - 1 and bits - 1, unchecked, so it needs 1 to 5 channels
// and 1 to 4 bits.
constexpr std::array kKernels = {kByBits<1>, kByBits<2>, kByBits<3>, kByBits<4>, kByBits<5>};

uint64_t sumOf(const uint8_t* bytes, size_t count) {
    __m128i sums = _mm_setzero_si128();
    size_t i = 0;
    for (; i + sizeof sums <= count; i += sizeof sums)
        sums = _mm_add_epi64(sums, _mm_sad_epu8(load(bytes + i), _mm_setzero_si128()));
    auto sum = static_cast<uint64_t>(sums[0] + sums[1]);
    for (; i < count; ++i)
        sum += bytes[i];
    return sum;
}

// Fills a whole row of a plane, and gives the sum of its bytes.
uint64_t makeRow(const RowWork& work, size_t channels, uint32_t stride) {
    // The kernel may leave up to three bytes of the row's last word alone: 33 pixels of one bit
    // fill 5 bytes of 8. Clearing has to come first, or it would wipe out pixels, and it needs a
    // stride of at least 4.
    std::memset(work.levels + stride - sizeof(uint32_t), 0, sizeof(uint32_t));
    kKernels[channels - 1][work.screen.bits - 1](work);
    return sumOf(work.levels, stride);
}

// ---- Planes

bool isWhiteHigh(const ImxOutputChannel& channel) {
    return channel.format & IMO_FORMAT_PLANE_WHITE_HI;
}

// 0 tells the system that there is nothing to print, so neither a sum that wraps nor the zeros of
// full ink may give it.
uint32_t contentOf(uint64_t sum, const ImxOutputChannel& channel) {
    return static_cast<uint32_t>(std::clamp<uint64_t>(sum, isWhiteHigh(channel), UINT32_MAX));
}

// Requires the plane's bits.
bool allocate(IMO_PLANE& plane, void* host, uint32_t width, uint32_t height) {
    // Rows are whole 32-bit words: 33 pixels of three bits are 99 bits, so 16 bytes.
    const uint64_t stride = (uint64_t{width} * plane.bitsPerPixel + 31) / 32 * 4;
    if (stride * height > UINT32_MAX)
        return false;
    plane.width = width;
    plane.height = height;
    plane.stride = static_cast<uint32_t>(stride);
    // The limit above keeps this 32-bit product from wrapping. An empty plane still asks for one
    // byte, since null means failure.
    plane.data = ImxTextureAlloc(host, std::max(plane.stride * height, 1u));
    return plane.data != nullptr;
}

int32_t makeTile(const ImxHalftoneScreen& screen, const ImxOutputChannel& channel, uint8_t value,
                 void* host, IMO_PLANE& plane) {
    if (value == (isWhiteHigh(channel) ? 255 : 0)) {
        plane.flags = IMO_PLANE_WHITENESS;
        return IMX_ERR_SUCCESS;
    }
    plane.flags = IMO_PLANE_COLOR;
    if (!allocate(plane, host, screen.repeatWidth, screen.height))
        return IMX_ERR_OUTOFMEMORY;
    // The number of levels that fit in the padded row, so that the pattern runs on into the
    // padding: 16 pixels of three bits have 8 bytes a row, with room for 21.
    const uint32_t paddedWidth = plane.stride * 8 / screen.bits;
    const std::vector<uint8_t, cmnAllocator<uint8_t>> pixels(paddedWidth, value);
    uint64_t sum = 0;
    for (uint32_t y = 0; y < screen.height; ++y) {
        sum += makeRow({screen, y, 0, pixels.data(), 0, paddedWidth, imxPlaneRow(plane, y)}, 1,
                       plane.stride);
    }
    plane.content = contentOf(sum, channel);
    return IMX_ERR_SUCCESS;
}

// The screens go on to the left of the side and above it.
uint32_t phaseOf(int64_t position, uint32_t period) {
    // The remainder keeps the sign of the position: -5 with period 16 is first -5, then 11.
    return static_cast<uint32_t>((position % period + period) % period);
}

int32_t fillImagePlanes(const ImxHalftone& halftone, const IMO_BITMAP& source,
                        IMO_TEXTURE& texture) {
    const IMO_PLANE& pixels = source.planes[0];
    const size_t channels = halftone.screens.size();
    // Needs an image that isn't empty, as a width of 0 would divide by zero here. One channel,
    // 2100 pixels wide, gives parts of 1998 rows.
    const auto partRows = static_cast<uint32_t>(kSamplesPerPart / (pixels.width * channels) + 1);
    std::array<std::atomic<uint64_t>, IMO_PLANES_MAX> sums{};
    const auto fillPart = [&](uint32_t part) {
        // A part sums on its own and touches the shared atomics once a channel, at its end. Parts
        // write different rows, so the planes need no lock.
        std::array<uint64_t, IMO_PLANES_MAX> partSums{};
        const uint32_t first = part * partRows;
        const uint32_t end = first + std::min(partRows, pixels.height - first);
        for (uint32_t y = first; y < end; ++y) {
            for (uint32_t c = 0; c < channels; ++c) {
                const ImxHalftoneScreen& screen = halftone.screens[c];
                const IMO_PLANE& plane = texture.planes[c];
                partSums[c] += makeRow({screen, phaseOf(int64_t{source.y} + y, screen.height),
                                        phaseOf(source.x, screen.period), imxPlaneRow(pixels, y), c,
                                        pixels.width, imxPlaneRow(plane, y)},
                                       channels, plane.stride);
            }
        }
        for (uint32_t c = 0; c < channels; ++c)
            sums[c] += partSums[c];
        return CMM_OK;
    };
    const uint32_t parts = (pixels.height - 1) / partRows + 1;
    if ((parts == 1 ? fillPart(0) : CmmWorkersShare(parts, fillPart)) != CMM_OK)
        return IMX_ERR_OUTOFMEMORY;
    for (uint32_t c = 0; c < channels; ++c)
        texture.planes[c].content = contentOf(sums[c], halftone.config.channels[c]);
    return IMX_ERR_SUCCESS;
}

// The frame of both kinds of texture. `make` gets planes with their words and bits; after a failure
// the texture is empty.
template <class Make>
int32_t makeTexture(const ImxHalftone* halftone, void* host, const void* input,
                    IMO_TEXTURE* texture, Make&& make) {
    // Cleared before the arguments are checked, so a refusal leaves it empty too. Planes that it
    // still holds would be lost, so the caller has to release them first.
    if (texture)
        *texture = {};
    if (!halftone || halftone->screens.empty() || !host || !input || !texture)
        return IMX_ERR_INVALIDPARAM;
    texture->planeCount = halftone->config.channelCount;
    for (uint32_t c = 0; c < texture->planeCount; ++c) {
        texture->planes[c].zero0 = halftone->config.channels[c].planeWord;
        texture->planes[c].bitsPerPixel = halftone->config.channels[c].bits;
    }
    // make may stop halfway or throw. Both end in the release below, where planes that weren't
    // reached still have null data.
    const int32_t result = imxGuard(int32_t(IMX_ERR_OUTOFMEMORY), make);
    if (result != IMX_ERR_SUCCESS) {
        for (const IMO_PLANE& plane : texture->planes)
            ImxTextureFree(host, plane.data);
        *texture = {};
    }
    return result;
}

}  // namespace

int32_t ImxHalftoneTextureColor(ImxHalftone* halftone, void* host, const uint8_t* color,
                                IMO_TEXTURE* texture) {
    return makeTexture(halftone, host, color, texture, [&]() -> int32_t {
        texture->format = halftone->config.format;
        for (uint32_t c = 0; c < texture->planeCount; ++c) {
            if (const int32_t result = makeTile(halftone->screens[c], halftone->config.channels[c],
                                                color[c], host, texture->planes[c]))
                return result;
        }
        return IMX_ERR_SUCCESS;
    });
}

int32_t ImxHalftoneTextureImage(ImxHalftone* halftone, void* host, const IMO_BITMAP* source,
                                IMO_TEXTURE* texture) {
    return makeTexture(halftone, host, source, texture, [&]() -> int32_t {
        const IMO_PLANE& pixels = source->planes[0];
        if (!imxPlaneHolds(pixels, 8 * texture->planeCount, pixels.width, pixels.height))
            return IMX_ERR_BADFORMAT;
        texture->format = source->format;
        texture->x = source->x;
        texture->y = source->y;
        // The planes are allocated before any row is made, so the threads that fill them ask the
        // host for nothing.
        for (uint32_t c = 0; c < texture->planeCount; ++c) {
            if (!allocate(texture->planes[c], host, pixels.width, pixels.height))
                return IMX_ERR_OUTOFMEMORY;
        }
        const bool isEmpty = pixels.width == 0 || pixels.height == 0;
        return isEmpty ? IMX_ERR_SUCCESS : fillImagePlanes(*halftone, *source, *texture);
    });
}
