// Images are drawn by looking up, for each covered device pixel, the place in the image that its
// centre shows.
//
// Along each axis of the image a filter takes one, two or four neighbouring pixels: a tap, which
// tells where these lie in memory and how much each counts. Where the axes of image and device are
// parallel, the taps of the columns are the same in every row and are worked out once.

#include "raster/resample.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "bitmap/encoding.h"
#include "foundation/meter.h"
#include "raster/resample_slanted.h"
#include "raster/resample_wide.h"

#if defined(__x86_64__)
#include <emmintrin.h>
#endif

namespace {

constexpr double kOne = 4294967296.0;  // one pixel

// Rounds to fixed point with 32 bits of fraction. The limit lies just below 2^63, since a double
// beyond the range of int64_t has no defined conversion. The result is unsigned so that steps,
// negative ones too, can be added with a defined wrap-around: -0.5 becomes 0xFFFFFFFF80000000, and
// adding that takes half a pixel away.
uint64_t toFixed(double value) {
    const double scaled = std::floor(value * kOne + 0.5);
    constexpr double kLimit = 9.2e18;
    return static_cast<uint64_t>(static_cast<int64_t>(std::clamp(scaled, -kLimit, kLimit)));
}

// One axis of a source plane.
struct Axis {
    int64_t last;   // pixel of the shown part
    int64_t first;  // pixel at the beginning of the memory
    int64_t held;   // last place in memory
    int64_t step;   // bytes from pixel to pixel; of packed pixels 1

    // Of any pixel; beyond the ends those at the ends.
    int64_t place(int64_t pixel) const {
        // The first clamp repeats the edge pixels of the shown part, the second keeps within the
        // memory, which may hold just a section of it. With last 99, first 20, held 9 and step 4,
        // pixel 25 is at byte 20, and pixel 40 ends up at the last one held, byte 36.
        const int64_t inside = std::clamp<int64_t>(pixel, 0, last);
        return std::clamp<int64_t>(inside - first, 0, held) * step;
    }
};

struct Tap1 {
    int64_t at;
    Tap1(const Axis& axis, uint64_t position)
        : at(axis.place(static_cast<int64_t>(position) >> 32)) {}
};

// Positions of interpolating filters count from the centre of the first pixel.
constexpr uint64_t kHalf = uint64_t{1} << 31;

// The two pixels whose centres enclose the position. 2.25 is 1.75 from the first centre: pixels 1
// and 2, of which the second counts three quarters. Near an edge, at 0.25, the pixels are -1 and
// 0; both are clamped to 0, so that `at` equals `next` and the fraction has no effect.
struct Tap2 {
    int64_t at;
    int64_t next;
    uint32_t fraction;  // of 2^32

    Tap2(const Axis& axis, uint64_t position) {
        const int64_t pixel = static_cast<int64_t>(position - kHalf) >> 32;
        at = axis.place(pixel);
        next = axis.place(pixel + 1);
        fraction = static_cast<uint32_t>(position - kHalf);
    }
};

// The four pixels begin one before that which Tap2 would call `at`: for 2.25 they are 0 to 3.
// Clamped ones repeat the edge pixel and keep their own weight, so the weights still add up to 1.
struct Tap4 {
    int64_t at[4];
    float weight[4];

    Tap4(const Axis& axis, uint64_t position) {
        const int64_t pixel = static_cast<int64_t>(position - kHalf) >> 32;
        for (int i = 0; i < 4; ++i)
            at[i] = axis.place(pixel + i - 1);
        // 16 bits of the fraction fit into a float exactly and stay below 1. SlantedCubic keeps
        // the same 16 bits, so both ways of drawing weigh a position alike.
        const uint32_t fraction = static_cast<uint32_t>(position - kHalf) >> 16;
        pntCubicBSplineWeights(static_cast<float>(fraction) * 0x1p-16f, weight);
    }
};

// What one call of pntResample() draws. It holds references to the mapping, the destination and
// the spans, so it must not outlive that call.
struct Job {
    const pntImageMapping& mapping;
    const uint8_t* source;
    Axis columns;
    Axis rows;
    pntPlane_t& destination;
    // Added to columns and rows of the destination before the mapping applies: the place of the
    // destination's first pixel among those of the device. May be negative.
    int32_t x;
    int32_t y;
    const pntSpans& spans;

    // A row needs both a span and a place in the destination; surplus spans are ignored, and a
    // negative height counts as 0.
    int32_t height() const {
        return static_cast<int32_t>(
            std::min<size_t>(spans.size(), static_cast<size_t>(std::max(destination.height, 0))));
    }
    // Cuts the span to the destination. One that lies outside comes back reversed, as {-5, -2}
    // becomes {0, -2}, so users have to test for emptiness or compare start with end before they
    // take the difference as a count.
    pntSpan_t span(int32_t row) const {
        const pntSpan_t& s = spans[static_cast<size_t>(row)];
        return {std::max(s.start, 0), std::min(s.end, destination.width)};
    }
    uint64_t pixels() const {
        uint64_t sum = 0;
        for (int32_t row = 0; row < height(); ++row)
            sum += static_cast<uint32_t>(std::max(span(row).end - span(row).start, 0));
        return sum;
    }
    // The columns that are covered in any row.
    pntSpan_t columnRange() const {
        // Begins reversed so that the first covered row sets both ends. With no covered row it
        // stays without columns, which columnTaps() turns into an empty list.
        pntSpan_t range{destination.width, 0};
        for (int32_t row = 0; row < height(); ++row)
            if (!span(row).isEmpty())
                range = {std::min(range.start, span(row).start),
                         std::max(range.end, span(row).end)};
        return range;
    }
    struct Position {
        uint64_t u, v;
    };
    // Works modulo 2^64. Intermediate products may wrap, also for negative columns, and the sum is
    // still right when the position itself fits: with `right` at -2 and a step of half a pixel,
    // 2^31, exactly one pixel is taken from the start.
    Position position(int32_t column, int32_t row) const {
        const auto right = static_cast<uint64_t>(int64_t{x} + column);
        const auto below = static_cast<uint64_t>(int64_t{y} + row);
        return {mapping.u + right * mapping.a + below * mapping.c,
                mapping.v + right * mapping.b + below * mapping.d};
    }
    // Rows of the image are rows of the device.
    bool isParallel() const { return mapping.b == 0 && mapping.c == 0; }
};

// What the covered columns take from every row; for parallel axes.
template <class Tap>
std::vector<Tap, cmnAllocator<Tap>> columnTaps(const Job& job, const pntSpan_t& range) {
    // Entry 0 belongs to range.start, not to column 0 of the destination, so users subtract
    // range.start from a column to find its tap.
    std::vector<Tap, cmnAllocator<Tap>> taps;
    taps.reserve(static_cast<size_t>(std::max(range.end - range.start, 0)));
    for (int64_t x = range.start; x < range.end; ++x)
        taps.emplace_back(job.columns,
                          job.mapping.u + static_cast<uint64_t>(job.x + x) * job.mapping.a);
    return taps;
}

// Leaves out the part that the column adds to v. That is right where mapping.b is 0, thus after
// isParallel() has been tested.
template <class Tap>
Tap rowTap(const Job& job, int32_t row) {
    return {job.rows, job.mapping.v + static_cast<uint64_t>(int64_t{job.y} + row) * job.mapping.d};
}

// Calls draw(row, x, column tap, row tap) for every covered pixel.
template <class Tap, class Draw>
void eachPixel(const Job& job, const Draw& draw) {
    // An image that is mirrored along an axis has a negative a or d and still counts as parallel;
    // its taps just run backwards through memory.
    if (job.isParallel()) {
        const pntSpan_t range = job.columnRange();
        const auto columns = columnTaps<Tap>(job, range);
        for (int32_t row = 0; row < job.height(); ++row) {
            const pntSpan_t span = job.span(row);
            if (span.isEmpty())
                continue;
            const Tap vertical = rowTap<Tap>(job, row);
            const Tap* column = columns.data() + (span.start - range.start);
            for (int32_t x = span.start; x < span.end; ++x)
                draw(row, x, *column++, vertical);
        }
        return;
    }
    const pntImageMapping& m = job.mapping;
    for (int32_t row = 0; row < job.height(); ++row) {
        const pntSpan_t span = job.span(row);
        if (span.isEmpty())
            continue;
        // The position is worked out once for a span and then stepped. As these are integers, the
        // steps add up to exactly what position() would give for each pixel, so where a span
        // begins has no influence on the pixels within it.
        auto [u, v] = job.position(span.start, row);
        for (int32_t i = span.start; i < span.end; ++i, u += m.a, v += m.b)
            draw(row, i, Tap(job.columns, u), Tap(job.rows, v));
    }
}

// ------------------------------------------------------------------------------------- nearest

template <int kBits>
void nearestPacked(const Job& job) {
    constexpr int kMask = (1 << kBits) - 1;
    // The first pixel of a byte lies in its highest bits. Of 2-bit pixels, number 5 is in byte 5 *
    // 2 / 8 = 1, and 5 * 2 & 7 = 2 bits come before it, which leaves a shift of 8 - 2 - 2 = 4.
    const auto shift = [](int64_t pixel) {
        return 8 - kBits - static_cast<int>(pixel * kBits & 7);
    };
    uint8_t* const data = job.destination.data;
    const uint64_t stride = job.destination.stride;
    eachPixel<Tap1>(job, [&](int32_t row, int32_t x, const Tap1& column, const Tap1& line) {
        // For packed pixels the step of the columns is 1, so column.at is the number of a pixel
        // and still has to be turned into a byte, while line.at counts bytes already.
        const int pixel = job.source[line.at + column.at * kBits / 8] >> shift(column.at) & kMask;
        uint8_t& byte =
            data[static_cast<uint64_t>(row) * stride + static_cast<uint64_t>(x) * kBits / 8];
        // Replaces just the bits of this pixel. Others in the same byte may lie outside the span
        // and must keep what was drawn there before.
        byte = static_cast<uint8_t>((byte & ~(kMask << shift(x))) | pixel << shift(x));
    });
}

// A fixed size makes a copy one or two moves.
template <size_t kBytes>
void nearestBytes(const Job& job, size_t bytes) {
    // A kBytes of 0 stands for a size that is known at run time only.
    if (kBytes)
        bytes = kBytes;
    uint8_t* const data = job.destination.data;
    const uint64_t stride = job.destination.stride;
    eachPixel<Tap1>(job, [&](int32_t row, int32_t x, const Tap1& column, const Tap1& line) {
        std::memcpy(data + static_cast<uint64_t>(row) * stride + static_cast<uint64_t>(x) * bytes,
                    job.source + line.at + column.at, bytes);
    });
}

// Takes the bits of a whole pixel, with all its channels, and copies them unchanged. Therefore it
// also suits palette indices and encodings that can't be averaged. Sizes without a case of their
// own, such as 64 bits, go byte by byte through the general copy.
void pntSampleNearest(const Job& job, uint32_t bits) {
    switch (bits) {
        case 1:
            return nearestPacked<1>(job);
        case 2:
            return nearestPacked<2>(job);
        case 4:
            return nearestPacked<4>(job);
        case 8:
            return nearestBytes<1>(job, 1);
        case 16:
            return nearestBytes<2>(job, 2);
        case 24:
            return nearestBytes<3>(job, 3);
        case 32:
            return nearestBytes<4>(job, 4);
        case 48:
            return nearestBytes<6>(job, 6);
        default:
            return nearestBytes<0>(job, bits / 8);
    }
}

// --------------------------------------------------------------------------------- interpolation

// Samples as they are weighted.
template <class Stored, int32_t kZero>
struct Samples {
    using Value = Stored;
    // The stored value that counts as 0. It is taken off before samples are weighted and added
    // again to the result.
    static constexpr int32_t zero = kZero;
};
using Bytes = Samples<uint8_t, 0>;
using Words = Samples<uint16_t, 0>;
using BiasedWords = Samples<uint16_t, 4096>;
using Floats = Samples<float, 0>;

// One sample between four neighbours. Fractions of integers have kBits bits; all fits into 32.
template <int kBits>
int32_t between(int32_t p00, int32_t p10, int32_t p01, int32_t p11, int32_t fx, int32_t fy,
                int32_t zero) {
    // One less than half a step, so that an exact half rounds down: halfway between 0 and 1 the
    // sum is 16384 + 16383 = 32767 with 15 bits, and the result is 0.
    constexpr int32_t kScale = 1 << kBits, kHalfStep = kScale / 2 - 1;
    // What p11 differs from a plane through the other three. Multiplied by both fractions at once
    // it would exceed 32 bits, so the product with fx is split into whole steps and a rest before
    // fy comes in. For 10, 20, 30 and 60 with both fractions at 16384 of 32768, twist is 20 *
    // 16384, thus 10 whole steps and no rest; sum is 999423 and the result 30, the mean of the
    // four.
    const int32_t twist = (p11 - p10 - p01 + p00) * fx;
    const int32_t sum = (p00 - zero) * kScale + kHalfStep + (p01 - p00 + twist / kScale) * fy +
                        (twist % kScale * fy + kHalfStep) / kScale + (p10 - p00) * fx;
    return sum / kScale + zero;
}

#if defined(__x86_64__)
// The same for all channels of an 8-bit pixel at once. Every factor fits into 16 bits.
template <uint32_t kChannels>
[[gnu::always_inline]] inline void bilinearPixel(const uint8_t* source, const Tap2& column,
                                                 const Tap2& line, uint8_t* out) {
    // Spreads the channels of a pixel over four 32-bit lanes. With three channels no more than
    // three bytes are read, as the pixel may be the last in memory.
    const auto load = [](const uint8_t* pixel) {
        uint16_t low;
        std::memcpy(&low, pixel, 2);
        uint32_t bytes = low | uint32_t{pixel[2]} << 16;
        if (kChannels == 4)
            std::memcpy(&bytes, pixel, 4);
        const __m128i zero = _mm_setzero_si128();
        const __m128i words = _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(bytes)), zero);
        return _mm_unpacklo_epi16(words, zero);
    };
    // Towards zero.
    const auto divide = [](__m128i value) {
        // A shift alone would round negative values down, whereas between() divides and so drops
        // the fraction. For negative lanes `rest` is 32767, for others 0: -1 becomes 32766 and
        // then 0 instead of -1.
        const __m128i rest = _mm_srli_epi32(_mm_srai_epi32(value, 31), 17);
        return _mm_srai_epi32(_mm_add_epi32(value, rest), 15);
    };
    const __m128i half = _mm_set1_epi32(16383);
    const __m128i p00 = load(source + line.at + column.at);
    const __m128i p10 = load(source + line.at + column.next);
    const __m128i p01 = load(source + line.next + column.at);
    const __m128i p11 = load(source + line.next + column.next);
    // 15 bits give at most 32767, the largest signed 16-bit factor. The upper half of each lane is
    // 0, so that _mm_madd_epi16 multiplies just the lower halves, with their sign, and adds
    // nothing from the upper ones.
    const __m128i fx = _mm_set1_epi32(static_cast<int>(column.fraction >> 17));
    const __m128i fy = _mm_set1_epi32(static_cast<int>(line.fraction >> 17));
    const __m128i across = _mm_sub_epi32(p10, p00), down = _mm_sub_epi32(p01, p00);
    const __m128i twist = _mm_madd_epi16(_mm_sub_epi32(_mm_sub_epi32(p11, p01), across), fx);
    const __m128i whole = divide(twist);
    // The rest of the division, at most 32767 either way, which again fits into the 16 bits of a
    // factor.
    const __m128i part = _mm_sub_epi32(twist, _mm_slli_epi32(whole, 15));
    __m128i sum = _mm_add_epi32(_mm_slli_epi32(p00, 15), half);
    sum = _mm_add_epi32(sum, _mm_madd_epi16(_mm_add_epi32(down, whole), fy));
    sum = _mm_add_epi32(sum, divide(_mm_add_epi32(_mm_madd_epi16(part, fy), half)));
    // A plain shift will do here: a weighted mean of bytes isn't negative, and the added half
    // outweighs what the division of the rest may drop. The result is thus that of between() for
    // the same pixels.
    sum = _mm_srai_epi32(_mm_add_epi32(sum, _mm_madd_epi16(across, fx)), 15);
    const __m128i words = _mm_packs_epi32(sum, sum);
    const int pixel = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
    // Writes just the bytes of the pixel. With three channels a fourth would spoil the beginning
    // of the next one, which may lie outside the span.
    std::memcpy(out, &pixel, kChannels);
}

template <uint32_t kChannels>
void bilinearPixels(const Job& job) {
    uint8_t* const data = job.destination.data;
    const uint64_t stride = job.destination.stride;
    const auto draw = [&](int32_t row, int32_t x, const Tap2& column, const Tap2& line)
        __attribute__((always_inline)) {
        bilinearPixel<kChannels>(
            job.source, column, line,
            data + static_cast<uint64_t>(row) * stride + uint64_t{kChannels} * x);
    };
    eachPixel<Tap2>(job, draw);
}

// The same for parallel axes. Columns whose neighbours are too near to the end of the memory for
// wide reads are drawn one by one.
template <uint32_t kChannels>
void bilinearRows(const Job& job) {
    const pntSpan_t range = job.columnRange();
    const auto columns = columnTaps<Tap2>(job, range);
    // Columns up to here have at least 8 bytes from their pixel to the end of the row in memory.
    // Of 100 pixels with 4 bytes that is 392, so pixel 98 still qualifies and pixel 99 doesn't;
    // with 3 bytes it is 292, and pixel 97 at byte 291 is the last. The limit of 32 bits is that
    // of the places in pntLinearColumn.
    const int64_t lastWide =
        std::min<int64_t>((job.columns.held + 1) * job.columns.step, INT32_MAX) - 8;
    const auto isWide = [&](const Tap2& tap) { return tap.at <= lastWide; };
    // The places only rise, or only fall where the image is mirrored, so the columns that qualify
    // form a single run. The others follow it or, in a mirrored image, come before it.
    const auto begin = std::find_if(columns.begin(), columns.end(), isWide);
    const auto end = std::find_if_not(begin, columns.end(), isWide);
    std::vector<pntLinearColumn, cmnAllocator<pntLinearColumn>> wide;
    wide.reserve(static_cast<size_t>(end - begin));
    // Where a pixel is its own neighbour, the one beside it doesn't count.
    for (auto tap = begin; tap != end; ++tap)
        wide.push_back({static_cast<int32_t>(tap->at),
                        tap->next == tap->at ? 0 : static_cast<int32_t>(tap->fraction >> 17)});
    const auto wideStart = range.start + static_cast<int32_t>(begin - columns.begin());
    const auto wideEnd = range.start + static_cast<int32_t>(end - columns.begin());

    for (int32_t row = 0; row < job.height(); ++row) {
        const pntSpan_t span = job.span(row);
        if (span.isEmpty())
            continue;
        const Tap2 line = rowTap<Tap2>(job, row);
        uint8_t* const out =
            job.destination.data + static_cast<uint64_t>(row) * job.destination.stride;
        const auto drawSingly = [&](int32_t from, int32_t to) {
            for (int32_t x = from; x < to; ++x)
                bilinearPixel<kChannels>(job.source, columns[static_cast<size_t>(x - range.start)],
                                         line, out + uint64_t{kChannels} * x);
        };
        // A span is drawn in up to three stretches: single pixels before the run of wide columns,
        // the run, and single pixels after it. pntDrawLinear() tells how many it has drawn, and
        // whatever it leaves of the run goes to the last stretch. For a span that doesn't touch
        // the run, the clamp and the test of count skip the middle one.
        int32_t x = std::clamp(wideStart, span.start, span.end);
        drawSingly(span.start, x);
        if (const int32_t count = std::min(wideEnd, span.end) - x; count > 0)
            x += pntDrawLinear(kChannels, {job.source + line.at, job.source + line.next},
                               static_cast<int32_t>(line.fraction >> 17),
                               wide.data() + (x - wideStart), count, out + uint64_t{kChannels} * x);
        drawSingly(x, span.end);
    }
}
#endif

template <class Kind>
void pntResampleBilinear(const Job& job, uint32_t channels) {
    using Value = typename Kind::Value;
    uint8_t* const data = job.destination.data;
    const uint64_t stride = job.destination.stride, bytes = channels * sizeof(Value);
    eachPixel<Tap2>(job, [&](int32_t row, int32_t x, const Tap2& column, const Tap2& line) {
        const auto at = [&](int64_t y, int64_t at) {
            return reinterpret_cast<const Value*>(job.source + y + at);
        };
        const Value* const p00 = at(line.at, column.at);
        const Value* const p10 = at(line.at, column.next);
        const Value* const p01 = at(line.next, column.at);
        const Value* const p11 = at(line.next, column.next);
        auto* const out = reinterpret_cast<Value*>(data + static_cast<uint64_t>(row) * stride +
                                                   static_cast<uint64_t>(x) * bytes);
        if constexpr (std::is_same_v<Value, float>) {
            // 16 bits of a fraction are exact in a float.
            const float fx = static_cast<float>(column.fraction >> 16) * 0x1p-16f;
            const float fy = static_cast<float>(line.fraction >> 16) * 0x1p-16f;
            for (uint32_t i = 0; i < channels; ++i)
                out[i] = p00[i] + (p01[i] - p00[i]) * fy + (p10[i] - p00[i]) * fx +
                         (p11[i] - p10[i] - p01[i] + p00[i]) * fx * fy;
        } else {
            // Words get fewer bits to leave room in 32: their twist reaches 131070, which times
            // 4095 is about 537 million, while 15 bits would make it some 4.3 billion.
            constexpr int kBits = sizeof(Value) == 1 ? 15 : 12;
            const auto fx = static_cast<int32_t>(column.fraction >> (32 - kBits));
            const auto fy = static_cast<int32_t>(line.fraction >> (32 - kBits));
            for (uint32_t i = 0; i < channels; ++i)
                out[i] = static_cast<Value>(
                    between<kBits>(p00[i], p10[i], p01[i], p11[i], fx, fy, Kind::zero));
        }
    });
}

// Weights add up to 1 but for their rounding. A little more than that goes on top of integers, so
// that areas of one colour keep it when fractions are dropped.
template <class Kind>
typename Kind::Value stored(float sum) {
    using Value = typename Kind::Value;
    if constexpr (std::is_same_v<Value, float>) {
        return sum;
    } else {
        // The cast drops fractions, hence the extra: an area of 200 whose sum comes out as
        // 199.9999 would otherwise be stored as 199. The zero is added after the cast, as the sum
        // counts from it.
        constexpr float kExtra = sizeof(Value) == 1 ? pntByteExtra : pntWordExtra;
        return static_cast<Value>(static_cast<int32_t>(sum + kExtra) + Kind::zero);
    }
}

// Adds up four rows, eight samples at a time.
template <class Kind>
void sumRows(const typename Kind::Value* const (&rows)[4], const float (&weights)[4], float* sums,
             int64_t count) {
    using Value = typename Kind::Value;
    typedef Value Samples __attribute__((vector_size(8 * sizeof(Value))));
    typedef float Sums __attribute__((vector_size(32)));
    // Counts samples, not pixels, and goes on through all stages: wide rows for bytes where the
    // processor has them, then groups of eight, then the few that are left. Each stage begins
    // where the one before has stopped, and none writes past `count`.
    int64_t i = 0;
    if constexpr (std::is_same_v<Kind, Bytes>)
        if (pntHasWideRows())
            i = pntSumRows(rows, weights, sums, count);
    for (; i + 8 <= count; i += 8) {
        Sums sum{};
        for (int v = 0; v < 4; ++v) {
            Samples samples;
            // Copying lets a group begin at any address, aligned or not.
            std::memcpy(&samples, rows[v] + i, sizeof samples);
            sum += (__builtin_convertvector(samples, Sums) - Kind::zero) * weights[v];
        }
        std::memcpy(sums + i, &sum, sizeof sum);
    }
    for (; i < count; ++i) {
        sums[i] = 0;
        for (int v = 0; v < 4; ++v)
            sums[i] += (static_cast<float>(rows[v][i]) - Kind::zero) * weights[v];
    }
}

template <class Kind>
void pntResampleBicubic(const Job& job, uint32_t channels) {
    using Value = typename Kind::Value;
    uint8_t* const data = job.destination.data;
    const uint64_t stride = job.destination.stride, bytes = channels * sizeof(Value);
    eachPixel<Tap4>(job, [&](int32_t row, int32_t x, const Tap4& column, const Tap4& line) {
        auto* const out = reinterpret_cast<Value*>(data + static_cast<uint64_t>(row) * stride +
                                                   static_cast<uint64_t>(x) * bytes);
        for (uint32_t i = 0; i < channels; ++i) {
            float sum = 0;
            // Each sample is weighted down the four rows first and then across. This is the
            // general way, for any number of channels, with 16 reads for each sample;
            // interpolate() takes it when no faster one fits.
            for (int h = 0; h < 4; ++h) {
                float vertical = 0;
                for (int v = 0; v < 4; ++v) {
                    const auto* pixel =
                        reinterpret_cast<const Value*>(job.source + line.at[v] + column.at[h]);
                    vertical += (static_cast<float>(pixel[i]) - Kind::zero) * line.weight[v];
                }
                sum += vertical * column.weight[h];
            }
            out[i] = stored<Kind>(sum);
        }
    });
}

// The same in groups, for images at a slant.
template <class Kind>
class SlantedCubic {
  public:
    SlantedCubic(const Job& job, uint32_t channels)
        : job_(job),
          channels_(channels),
          columns_(job.columns, pntCubicGroup::pixelsRead(channels)),
          rows_(job.rows, 4) {}

    // Gathers up to kPixels pixels, for each of which put() notes fractions and the addresses of
    // four rows, and then has them drawn together. The last group of a span may be smaller, which
    // `count` tells. An empty span doesn't enter the loop.
    void run(pntCubicDraw& draw) {
        for (int32_t row = 0; row < job_.height(); ++row) {
            const pntSpan_t span = job_.span(row);
            auto [u, v] = job_.position(span.start, row);
            uint8_t* const out =
                job_.destination.data + static_cast<uint64_t>(row) * job_.destination.stride;
            for (int32_t x = span.start; x < span.end; x += pntCubicGroup::kPixels) {
                const int32_t count = std::min(span.end - x, pntCubicGroup::kPixels);
                for (int32_t i = 0; i < count; ++i, u += job_.mapping.a, v += job_.mapping.b)
                    put(i, u - kHalf, v - kHalf);
                draw(group_, count, out + static_cast<int64_t>(x) * job_.columns.step);
            }
        }
    }

  private:
    using Value = typename Kind::Value;

    // The pixels from which on so many are in the shown part and in memory.
    struct Inner {
        int64_t first;
        int64_t count;

        // A run of `length` pixels has to end within the shown part and the memory, so fewer can
        // begin one than are there: with pixels 0 to 99 and a length of 4, count is 99 - 0 + 2 - 4
        // = 97, and the last run begins at 96. When there are too few pixels, count is 0 or less
        // and has() is false for each. `first` must be declared before `count`, which is computed
        // from it.
        Inner(const Axis& axis, int64_t length)
            : first(std::max<int64_t>(axis.first, 0)),
              count(std::min(axis.last, axis.first + axis.held) - first + 2 - length) {}
        bool has(int64_t pixel) const { return pixel >= first && pixel - first < count; }
    };

    void put(int32_t i, uint64_t u, uint64_t v) {
        // Expects positions counted from the first pixel's centre, as run() passes them. The
        // column is that of the leftmost of the four neighbours, the row that of the topmost,
        // hence the 1 taken off.
        const int64_t column = (static_cast<int64_t>(u) >> 32) - 1;
        const int64_t row = (static_cast<int64_t>(v) >> 32) - 1;
        group_.across[i] = static_cast<uint32_t>(u) >> 16;
        group_.down[i] = static_cast<uint32_t>(v) >> 16;
        const uint8_t*(&rows)[4] = group_.rows[i];
        // Near the left or right edge the neighbours don't lie side by side in memory, so they are
        // copied. In an enlarged image several pixels in a row may share the same sixteen
        // neighbours; then the latest copy serves again.
        if (!columns_.has(column)) {
            if (column != copiedColumn_ || row != copiedRow_)
                copy(column, row);
            for (int k = 0; k < 4; ++k)
                rows[k] = reinterpret_cast<const uint8_t*>(copies_[newest_][k]);
            return;
        }
        // Missing rows need no copy, since each row has its own address: place() repeats the one
        // at the edge. Where the four rows are all there, their addresses follow from the stride
        // without a clamp.
        const Axis &across = job_.columns, &down = job_.rows;
        const uint8_t* const first = job_.source + (column - across.first) * across.step;
        for (int k = 0; k < 4; ++k)
            rows[k] =
                first + (rows_.has(row) ? (row + k - down.first) * down.step : down.place(row + k));
    }

    // Puts the neighbours side by side where some are missing.
    void copy(int64_t column, int64_t row) {
        // The group keeps addresses of copies until it is drawn, so a new copy goes to the next
        // place in the ring rather than over one that an earlier pixel of the group still needs.
        newest_ = (newest_ + 1) % std::size(copies_);
        copiedColumn_ = column;
        copiedRow_ = row;
        for (int y = 0; y < 4; ++y) {
            Value* out = copies_[newest_][y];
            for (int x = 0; x < 4; ++x, out += channels_)
                std::memcpy(out,
                            job_.source + job_.rows.place(row + y) + job_.columns.place(column + x),
                            channels_ * sizeof(Value));
        }
    }

    const Job& job_;
    const uint32_t channels_;
    const Inner columns_;
    const Inner rows_;
    pntCubicGroup group_{};
    // One for each pixel of a group, and that which the last group has left.
    Value copies_[pntCubicGroup::kPixels + 1][4][16]{};
    size_t newest_ = 0;
    // No neighbour can have this number, so the first pixel that needs a copy makes one.
    int64_t copiedColumn_ = INT64_MIN;
    int64_t copiedRow_ = INT64_MIN;
};

// The columns of a row that is summed up already. Beside its first and last pixels it has copies of
// them, so that four neighbours always follow each other.
struct CubicColumns {
    // The most neighbours that can lie beyond an end while one pixel at that end is still read for
    // itself. A column whose four are all beyond it uses the end pixel and its three copies.
    static constexpr int64_t kCopies = 3;

    int64_t first = INT64_MAX;  // bytes of the source's rows that take part
    int64_t last = 0;
    std::vector<pntCubicColumn, cmnAllocator<pntCubicColumn>> columns;

    CubicColumns(const Job& job, const pntSpan_t& range, uint32_t channels) {
        const auto taps = columnTaps<Tap4>(job, range);
        for (const Tap4& tap : taps) {
            const auto [low, high] = std::minmax({tap.at[0], tap.at[3]});
            first = std::min(first, low);
            last = std::max(last, high);
        }
        columns.reserve(taps.size());
        for (const Tap4& tap : taps) {
            // The place of the first neighbour in the padded row. Where further neighbours are
            // clamped to the first pixel too, the start moves back into the copies. For pixels -1
            // to 2, clamped to 0, 0, 1, 2, it goes from 3 to 2, and places 2 to 5 hold the copy,
            // then pixels 0, 1 and 2. At the right end nothing is to be done, as the copies simply
            // follow.
            int64_t pixel = (tap.at[0] - first) / job.columns.step + kCopies;
            for (int i = 1; i < 4 && tap.at[0] == first && tap.at[i] == first; ++i)
                --pixel;
            columns.push_back({pixel * channels, {}});
            std::copy_n(tap.weight, 4, columns.back().weight);
        }
    }
};

// The same for parallel axes: the four rows are summed up first, for all columns together.
template <class Kind>
void bicubicRows(const Job& job, uint32_t channels) {
    using Value = typename Kind::Value;
    typedef float Pixel __attribute__((vector_size(16)));
    const pntSpan_t range = job.columnRange();
    // Without taps, `first` would still be INT64_MAX, and the sizes below would be meaningless.
    if (range.isEmpty())
        return;
    const CubicColumns taps(job, range, channels);
    // Samples from the first pixel that takes part to the last, which is included: for pixels 10
    // to 19 of three bytes, 27 + 3 = 30. Columns of the source that no tap needs aren't summed up.
    const int64_t count = (taps.last - taps.first) / static_cast<int64_t>(sizeof(Value)) + channels;
    const int64_t copied = CubicColumns::kCopies * channels;
    // A pixel is loaded as four floats even if it has fewer channels. The 4 spare ones at the end
    // are for the last of these loads.
    std::vector<float, cmnAllocator<float>> padded(static_cast<size_t>(count + 2 * copied) + 4);
    float* const sums = padded.data() + copied;

    const uint64_t bytes = channels * sizeof(Value);
    for (int32_t row = 0; row < job.height(); ++row) {
        const pntSpan_t span = job.span(row);
        if (span.isEmpty())
            continue;
        const Tap4 line = rowTap<Tap4>(job, row);
        const Value* rows[4];
        for (int v = 0; v < 4; ++v)
            rows[v] = reinterpret_cast<const Value*>(job.source + taps.first + line.at[v]);
        sumRows<Kind>(rows, line.weight, sums, count);
        // Renews the copies for this row, after the sums and before the columns use them. `copied`
        // is a multiple of the channels, so each channel is repeated in its own place.
        for (int64_t i = 0; i < copied; ++i) {
            sums[i - copied] = sums[i % channels];
            sums[count + i] = sums[count - channels + i % channels];
        }
        auto* out = reinterpret_cast<Value*>(job.destination.data +
                                             static_cast<uint64_t>(row) * job.destination.stride +
                                             static_cast<uint64_t>(span.start) * bytes);
        const pntCubicColumn* column = taps.columns.data() + (span.start - range.start);
        int32_t x = span.start;
        if constexpr (std::is_same_v<Kind, Bytes>) {
            // Draws as much of the span as the wide code takes; the three positions then advance
            // together, and the loop below finishes the rest.
            if (channels >= 3 && pntHasWideRows()) {
                const int32_t drawn =
                    pntDrawCubic(channels, padded.data(), column, span.end - x, out);
                x += drawn;
                column += drawn;
                out += static_cast<int64_t>(drawn) * channels;
            }
        }
        // Weighs up to four channels in one go, the reason why interpolate() sends no pixels with
        // more of them here. Just the channels that exist are stored.
        for (; x < span.end; ++x, ++column, out += channels) {
            Pixel sum{};
            for (int h = 0; h < 4; ++h) {
                Pixel pixel;
                std::memcpy(&pixel, padded.data() + column->at + h * channels, sizeof pixel);
                sum += pixel * column->weight[h];
            }
            for (uint32_t i = 0; i < channels; ++i)
                out[i] = stored<Kind>(sum[i]);
        }
    }
}

// Steps of the page's meter for a pixel. At a slant each has to be found for itself, and fewer
// kinds are drawn on vectors.
uint64_t stepsOf(pntFilter filter, bool isParallel, pntEncoding encoding, uint32_t channels) {
    // The cases follow the choices of interpolate(), so a change there should be matched here. A
    // bilinear pixel of three bytes costs 3 steps on parallel axes and 3 + 6 = 9 at a slant; a
    // bicubic one at a slant 10, but 12 * 3 = 36 with floats.
    const bool isColour = channels == 3 || channels == 4;
    if (filter == pntFilter::Nearest)
        return isParallel ? 1 : 2;
    if (filter == pntFilter::Bilinear)
        return (isColour && encoding == pntEncoding::U8 ? 3 : 3 * channels) + (isParallel ? 0 : 6);
    if (isParallel && channels <= 4)
        return 3;
    return encoding != pntEncoding::Float && (isColour || channels == 1) ? 10 : 12 * channels;
}

template <class Kind>
void interpolate(pntFilter filter, const Job& job, uint32_t channels) {
#if defined(__x86_64__)
    if (filter == pntFilter::Bilinear && std::is_same_v<Kind, Bytes> &&
        (channels == 3 || channels == 4)) {
        if (job.isParallel() && pntHasWideRows())
            (channels == 3 ? bilinearRows<3> : bilinearRows<4>)(job);
        else
            (channels == 3 ? bilinearPixels<3> : bilinearPixels<4>)(job);
        return;
    }
#endif
    // From here on the order matters. Bilinear images that weren't taken above are drawn in the
    // general way; bicubic ones by summed rows if the axes are parallel, else in groups if
    // pntFindCubicDraw() has something for this kind of sample and number of channels, and pixel
    // by pixel if not.
    if (filter == pntFilter::Bilinear)
        pntResampleBilinear<Kind>(job, channels);
    else if (job.isParallel() && channels <= 4)
        bicubicRows<Kind>(job, channels);
    else if (const auto draw = pntFindCubicDraw(sizeof(typename Kind::Value), channels, Kind::zero))
        SlantedCubic<Kind>(job, channels).run(*draw);
    else
        pntResampleBicubic<Kind>(job, channels);
}

}  // namespace

// ------------------------------------------------------------------------------------- mapping

bool pntImageMapping::set(const cmnMatrix& matrix, cmnVec2 deviceSize, int32_t partWidth,
                          int32_t partHeight) {
    cmnMatrix inverse;
    if (!matrix.invert(&inverse))
        return false;
    // The entries are read one by one below, so the identity has to be written out.
    if (inverse.identity)
        inverse = {1, 0, 0, 1, 0, 0};
    const double columns[] = {inverse.m11, inverse.m12}, rows[] = {inverse.m21, inverse.m22};
    // From the centre of the device's area to that of its first pixel. The centres of area and
    // image part are taken to coincide, and the shift within the matrix isn't used. For 100 pixels
    // drawn over 200, the inverse scale is 0.5 and cornerU is 50 - 99.5 * 0.5 = 0.25; the next
    // device pixel shows 0.75.
    const double toCornerX = 0.5 - deviceSize.x / 2.0, toCornerY = 0.5 - deviceSize.y / 2.0;
    const double cornerU = partWidth / 2.0 + toCornerX * columns[0] + toCornerY * rows[0];
    const double cornerV = partHeight / 2.0 + toCornerX * columns[1] + toCornerY * rows[1];
    // One test for both: an infinite or undefined part makes the sum so too, and each entry of the
    // inverse goes into it. Nothing of the mapping has been changed at this point.
    if (!std::isfinite(cornerU + cornerV))
        return false;
    a = toFixed(columns[0]);
    b = toFixed(columns[1]);
    c = toFixed(rows[0]);
    d = toFixed(rows[1]);
    u = toFixed(cornerU);
    v = toFixed(cornerV);
    // At least one pixel, so that the last one isn't below 0 and the clamps in Axis and sourceOf()
    // have a valid range.
    width = std::max(partWidth, 1);
    height = std::max(partHeight, 1);
    return true;
}

cmnRectInt pntImageMapping::sourceOf(const cmnRectInt& rect) const {
    constexpr int32_t kNeighbours = 3;  // two, and one for what rounding adds up to
    const auto range = [&](uint64_t start, uint64_t perColumn, uint64_t perRow, int32_t size,
                           int32_t& first, int32_t& end) {
        double least = INT32_MAX, most = INT32_MIN;
        // The mapping is linear, so its extremes over a rectangle are at the corner pixels; x1 and
        // y1 are excluded from the rectangle, hence the 1 taken off.
        for (const int32_t x : {rect.x0, rect.x1 - 1}) {
            for (const int32_t y : {rect.y0, rect.y1 - 1}) {
                // In doubles, where large products lose some precision but can't wrap.
                const double at = static_cast<double>(static_cast<int64_t>(start)) +
                                  static_cast<double>(static_cast<int64_t>(perColumn)) * x +
                                  static_cast<double>(static_cast<int64_t>(perRow)) * y;
                least = std::min(least, at / kOne);
                most = std::max(most, at / kOne);
            }
        }
        // Positions from 10.25 to 19.75 give the pixels 7 to 22, with 23 as the excluded end, if
        // the image has so many. The clamps keep at least one pixel, also for a rectangle that
        // lies beside the image, since the filters then repeat its edge.
        first = static_cast<int32_t>(std::clamp(std::floor(least) - kNeighbours, 0.0, size - 1.0));
        end = static_cast<int32_t>(
            std::clamp(std::floor(most) + 1 + kNeighbours, first + 1.0, double(size)));
    };
    cmnRectInt source;
    range(u, a, c, width, source.x0, source.x1);
    range(v, b, d, height, source.y0, source.y1);
    return source;
}

// -------------------------------------------------------------------------------------- planes

void pntCubicBSplineWeights(float position, float (&weights)[4]) {
    // At position 0 the weights are 1/6, 4/6, 1/6 and 0, so even a pixel that is hit exactly is
    // blended with its neighbours. None is negative: apart from rounding, a result stays between
    // the smallest and the largest sample, and stored() needs no limits.
    const auto cube = [](float x) { return x * x * x; };
    const float t = position, s = 1 - t;
    const float far = cube(s + 1), farther = cube(t + 1);
    weights[0] = cube(s) / 6;
    weights[1] = (far - 4 * cube(s)) / 6;
    weights[2] = (farther - 4 * cube(t)) / 6;
    weights[3] = cube(t) / 6;
}

// The mean of two palette indices would be an unrelated colour, so these are excluded whatever
// their encoding.
bool pntCanInterpolate(const pntPlaneFormat_t& format) {
    const pntEncoding encoding = pntEncodingOf(format);
    return !(format.flags & pntPlanePalette) &&
           (encoding == pntEncoding::U8 || encoding == pntEncoding::U16 ||
            encoding == pntEncoding::Float);
}

void pntResample(pntFilter filter, const pntImageMapping& mapping, const pntPlaneFormat_t& format,
                 const pntResampleSource& source, pntPlane_t& destination, int32_t x, int32_t y,
                 const pntSpans& spans) {
    const uint32_t bits = format.storedBits();
    // Without pixels to read from, the destination stays as it is and its writes aren't counted.
    if (!source.plane.data || source.plane.width <= 0 || source.plane.height <= 0)
        return;
    destination.settle(format);
    ++destination.writes;
    // For each axis, the size of the mapping limits what is shown and that of the plane what is in
    // memory, beginning at source.x or source.y. The two differ when only a section of the image
    // is loaded.
    const Job job{mapping,
                  source.plane.data,
                  {mapping.width - 1, source.x, source.plane.width - 1, std::max(bits / 8, 1u)},
                  {mapping.height - 1, source.y, source.plane.height - 1,
                   static_cast<int64_t>(source.plane.stride)},
                  destination,
                  x,
                  y,
                  spans};
    // Before the charge, so that pixels which can't be interpolated are also charged as nearest
    // ones.
    if (!pntCanInterpolate(format))
        filter = pntFilter::Nearest;
    const pntEncoding encoding = pntEncodingOf(format);
    // For the covered pixels of the whole call, before the first is drawn.
    cmnMeter::charge(job.pixels() * stepsOf(filter, job.isParallel(), encoding, format.channels));
    if (filter == pntFilter::Nearest)
        return pntSampleNearest(job, bits);
    // The filters get the number of samples that the stored bits hold: 24 bits of bytes are 3, 64
    // bits of words 4.
    switch (encoding) {
        case pntEncoding::U8:
            return interpolate<Bytes>(filter, job, bits / 8);
        case pntEncoding::U16:
            return pntIsBiased(format) ? interpolate<BiasedWords>(filter, job, bits / 16)
                                       : interpolate<Words>(filter, job, bits / 16);
        default:
            return interpolate<Floats>(filter, job, bits / 32);
    }
}

namespace {

template <class Sample>
void limitToAlpha(pntPlane_t& plane, uint32_t channels, int32_t firstRow, int32_t endRow) {
    // Alpha is the last channel, and the others are cut down to it: 200, 90, 120 with an alpha of
    // 120 becomes 120, 90, 120. This goes over the full width of the rows, whatever spans were
    // drawn; endRow is excluded.
    for (int32_t y = firstRow; y < endRow; ++y) {
        auto* pixel =
            reinterpret_cast<Sample*>(plane.data + static_cast<uint64_t>(y) * plane.stride);
        for (int32_t x = 0; x < plane.width; ++x, pixel += channels)
            for (uint32_t c = 0; c + 1 < channels; ++c)
                pixel[c] = std::min(pixel[c], pixel[channels - 1]);
    }
}

}  // namespace

void pntLimitToAlpha(const pntPlaneFormat_t& format, pntPlane_t& plane, int32_t firstRow,
                     int32_t endRow) {
    // Stored values are compared as they are. A bias doesn't matter, as it raises colour and alpha
    // alike. Planes in other encodings are left unchanged.
    const pntEncoding encoding = pntEncodingOf(format);
    if (encoding == pntEncoding::U8)
        limitToAlpha<uint8_t>(plane, format.channels, firstRow, endRow);
    else if (encoding == pntEncoding::U16)
        limitToAlpha<uint16_t>(plane, format.channels, firstRow, endRow);
    else if (encoding == pntEncoding::Float)
        limitToAlpha<float>(plane, format.channels, firstRow, endRow);
}
