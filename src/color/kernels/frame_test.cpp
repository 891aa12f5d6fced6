/*
 * Compares results that must agree however an image is walked or computed. The first case
 * transforms each pair of layouts once in place and once into a separate image. The second fills
 * tables with repeatable noise and runs the selected kernel and the general function on equal
 * pixels; fill(), pixels() and differences() serve it. The last sets the curves of a one-input
 * table by hand and checks known outputs.
 */
#include "color/kernels/frame.h"

#include <doctest/doctest.h>

#include <cstring>
#include <vector>

#include "color/transform/sampling.h"

namespace {

struct Layout {
    uint32_t channels, sampleBytes, bytesPerPixel, rowStride;
};

CmmPixelBuffer image(const Layout& layout, void* data) {
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(buffer,
                                 {.channels = layout.channels,
                                  .width = 11,
                                  .height = 7,
                                  .sampleBytes = layout.sampleBytes,
                                  .bytesPerPixel = layout.bytesPerPixel,
                                  .rowStride = layout.rowStride},
                                 data) == CMM_OK);
    return buffer;
}

// Inverts each channel; the fourth output repeats the first input, as 3 % 3 is 0.
void turn(const float* in, float* out, const void*) {
    for (int c = 0; c < 4; c++)
        out[c] = 255 - in[c % 3];
}

}  // namespace

TEST_CASE("an image transformed in place equals one transformed into another") {
    // Some destinations have longer rows than the source and some shorter ones; in place,
    // CmmForEachRow takes the first kind from the bottom up and the second from the top down.
    static const Layout kSources[] = {{3, 1, 3, 0}, {3, 1, 4, 60}, {3, 2, 6, 0}, {3, 1, 3, 200}};
    static const Layout kDestinations[] = {{4, 1, 4, 0},   {4, 2, 8, 0},   {4, 1, 4, 60},
                                           {4, 1, 4, 150}, {4, 2, 8, 200}, {4, 1, 6, 66}};
    CmmTablePair pair;
    REQUIRE(CmmTablePairCreate(pair, 3, 4, 3) == CMM_OK);
    REQUIRE(CmmTablePairFill(pair, CmmParamStageCreate(turn, 3, 4)) == CMM_OK);
    for (const Layout& from : kSources) {
        for (const Layout& to : kDestinations) {
            CAPTURE(from.rowStride);
            CAPTURE(to.rowStride);
            // Seven rows of the longest stride, 200 bytes. The alignment is for the layouts whose
            // samples take two bytes.
            alignas(2) uint8_t source[7 * 200], apart[7 * 200] = {}, both[7 * 200];
            for (size_t i = 0; i < sizeof source; i++)
                source[i] = uint8_t(i * 59 + i / 7);
            std::memcpy(both, source, sizeof both);
            const CmmPixelBuffer result = image(to, apart), inPlace = image(to, both);
            REQUIRE(pair.apply(0, image(from, source), result) == CMM_OK);
            REQUIRE(pair.apply(0, image(from, both), inPlace) == CMM_OK);
            int different = 0;
            for (uint32_t y = 0; y < 7; y++) {
                // Only the four channels are compared: bytes between pixels start as 0 in `apart`
                // but as source bytes in `both`.
                for (uint32_t x = 0; x < 11; x++)
                    different +=
                        std::memcmp(result.row(y) + x * to.bytesPerPixel,
                                    inPlace.row(y) + x * to.bytesPerPixel, 4 * to.sampleBytes) != 0;
            }
            CHECK(different == 0);
        }
    }
}

namespace {

// A table of noise, in which no two nodes are alike.
template <class Sample>
void fill(CmmTableEvaluator<Sample>& table, uint32_t inputs, uint32_t outputs, uint32_t quality) {
    REQUIRE(CmmTableCreate(table, inputs, outputs, quality) == CMM_OK);
    // The seed is fixed, so a failure can be repeated. The low bits of such a generator have short
    // periods, hence the shift by 16.
    uint32_t random = inputs + outputs;
    for (Sample& sample : table.grid)
        sample = Sample((random = random * 1664525 + 1013904223) >> 16);
    // The general function looks at the domain only below four inputs, so just a three-input table
    // gets another one.
    if (inputs == 3 && quality == 4)
        table.setDomain(1, {1000, 50000, 49000, 0});
}

struct Case {
    uint32_t outputs, fromChannels, toChannels;
    bool reversed;
};

// An image with pixels of its own: ramps, corners of the grid and a few equal neighbours.
template <class Sample>
CmmPixelBuffer pixels(uint32_t channels, bool reversed) {
    constexpr uint32_t kWidth = 1021;
    std::vector<uint32_t> offsets;
    // Offsets are given in bytes here: four reversed 16-bit channels have 6, 4, 2 and 0.
    for (uint32_t c = 0; c < channels; c++)
        offsets.push_back(uint32_t(sizeof(Sample)) * (reversed ? channels - 1 - c : c));
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(buffer, {.channels = channels,
                                          .width = kWidth,
                                          .height = 3,
                                          .sampleBytes = sizeof(Sample),
                                          .channelOffsets = offsets,
                                          .ownStorage = true}) == CMM_OK);
    auto* samples = reinterpret_cast<Sample*>(buffer.data);
    // In each 29 samples the first 9 are the largest value at even places and 0 at odd ones. Among
    // the others, runs of up to 12 hold 90, which gives equal neighbours; the rest are scattered.
    for (uint32_t i = 0; i < 3 * kWidth * channels; i++)
        samples[i] = i % 29 < 9    ? Sample(i % 2 ? 0 : ~0)
                     : i % 41 < 12 ? Sample(90)
                                   : Sample(i * i * 40503u >> 5);
    return buffer;
}

// Differences between two images, in samples, of more than `most`.
template <class Sample, class Other>
int differences(const CmmPixelBuffer& a, const CmmPixelBuffer& b, int scale, int most) {
    const auto* left = reinterpret_cast<const Sample*>(a.data);
    const auto* right = reinterpret_cast<const Other*>(b.data);
    int count = 0;
    // Both images must have the same size and channels, as only those of `a` are asked. An int
    // holds the scaled value: 255 * 257 is 65535.
    for (uint32_t i = 0; i < a.width * a.height * a.channels; i++)
        count += std::abs(int(left[i]) * scale - int(right[i])) > most;
    return count;
}

}  // namespace

TEST_CASE("the kernels for three and four inputs give what the general one gives") {
    for (uint32_t inputs = 3; inputs <= 4; inputs++) {
        for (const Case& c :
             {Case{1, 4, 1, false}, Case{1, 3, 3, true}, Case{2, 4, 4, true}, Case{3, 3, 3, false},
              Case{3, 4, 3, true}, Case{3, 3, 4, true}, Case{3, 5, 5, false}, Case{4, 3, 4, true},
              Case{4, 4, 4, false}, Case{4, 4, 5, true}, Case{6, 4, 7, true}}) {
            if (c.fromChannels < inputs)
                continue;
            for (const uint32_t quality : {1u, 4u, 6u}) {
                CAPTURE(inputs);
                CAPTURE(c.outputs);
                CAPTURE(c.fromChannels);
                CAPTURE(c.toChannels);
                CAPTURE(quality);
                const CmmPixelBuffer in8 = pixels<uint8_t>(c.fromChannels, c.reversed);
                const CmmPixelBuffer in16 = pixels<uint16_t>(c.fromChannels, c.reversed);
                // Each call makes a new image with the same contents, so channels beyond the
                // outputs must still agree afterwards.
                const auto out8 = [&] { return pixels<uint8_t>(c.toChannels, !c.reversed); };
                const auto out16 = [&] { return pixels<uint16_t>(c.toChannels, !c.reversed); };

                CmmTable8 table8;
                fill(table8, inputs, c.outputs, quality);
                CmmPixelBuffer fast = out8(), general = out8();
                // Otherwise the general function would be compared with itself. The extra
                // parentheses keep doctest from taking the comparison of function pointers apart.
                REQUIRE((table8.kernel != CmmTable8ApplyGeneral));
                REQUIRE(table8.kernel(table8, in8, fast) == CMM_OK);
                REQUIRE(CmmTable8ApplyGeneral(table8, in8, general) == CMM_OK);
                CHECK(differences<uint8_t, uint8_t>(fast, general, 1, 0) == 0);

                CmmTable16 table16;
                fill(table16, inputs, c.outputs, quality);
                for (const CmmPixelBuffer& in : {in8, in16}) {
                    fast = out16(), general = out16();
                    REQUIRE(table16.kernel(table16, in, fast) == CMM_OK);
                    REQUIRE(CmmTable16ApplyGeneral(table16, in, general) == CMM_OK);
                    CHECK(differences<uint16_t, uint16_t>(fast, general, 1, 0) == 0);
                }
                // 8 bits are the nearest to the 16; what is no output stays in both.
                if (c.outputs == c.toChannels) {
                    // `general` still holds the 16-bit result for in16, since that comes last in
                    // the loop above.
                    fast = out8();
                    REQUIRE(table16.kernel(table16, in16, fast) == CMM_OK);
                    // An 8-bit v stands for 257 * v, so the nearest is at most 128 away. Cutting
                    // 255 to 0 would be 255 away and count.
                    CHECK(differences<uint8_t, uint16_t>(fast, general, 257, 129) == 0);
                }
            }
        }
    }
}

TEST_CASE("the ends of the curves of one input are reached exactly") {
    CmmTable16 table;
    REQUIRE(CmmTable16Create(table, 1, 2, 0) == CMM_OK);
    // The entries of the second output follow those of the first. The first curve zigzags between
    // 100 and 0; the second rises by 1 and jumps to 65535 from entry 4096.
    for (uint32_t i = 0; i < table.cellEntries; i++) {
        table.cellTables[i] = i % 2 == 0 ? 100 : 0;
        table.cellTables[table.cellEntries + i] = i < 4096 ? i : 65535;
    }
    uint16_t in[] = {0, 3, 15, 16, 65535}, out[10];
    CmmPixelBuffer source, destination;
    REQUIRE(CmmPixelBufferCreate(source, {.channels = 1, .width = 5, .height = 1, .sampleBytes = 2},
                                 in) == CMM_OK);
    REQUIRE(CmmPixelBufferCreate(destination,
                                 {.channels = 2, .width = 5, .height = 1, .sampleBytes = 2},
                                 out) == CMM_OK);
    REQUIRE(table.kernel(table, source, destination) == CMM_OK);
    // Sixteen input values share a pair of entries, weighed in fifteenths. 3 gives 100 * 12 / 15 =
    // 80; 15 has already reached entry 1, where 16 begins; 65535 reaches entry 4096, so 100 and
    // 65535.
    const uint16_t expected[] = {100, 0, 80, 0, 0, 1, 0, 1, 100, 65535};
    for (int i = 0; i < 10; i++)
        CHECK(out[i] == expected[i]);
}
