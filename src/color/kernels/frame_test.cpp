#include "color/kernels/frame.h"

#include <doctest/doctest.h>

#include <cstring>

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

void turn(const float* in, float* out, const void*) {
    for (int c = 0; c < 4; c++)
        out[c] = 255 - in[c % 3];
}

}  // namespace

TEST_CASE("an image transformed in place equals one transformed into another") {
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
            alignas(2) uint8_t source[7 * 200], apart[7 * 200] = {}, both[7 * 200];
            for (size_t i = 0; i < sizeof source; i++)
                source[i] = uint8_t(i * 59 + i / 7);
            std::memcpy(both, source, sizeof both);
            const CmmPixelBuffer result = image(to, apart), inPlace = image(to, both);
            REQUIRE(pair.apply(0, image(from, source), result) == CMM_OK);
            REQUIRE(pair.apply(0, image(from, both), inPlace) == CMM_OK);
            int different = 0;
            for (uint32_t y = 0; y < 7; y++) {
                for (uint32_t x = 0; x < 11; x++)
                    different +=
                        std::memcmp(result.row(y) + x * to.bytesPerPixel,
                                    inPlace.row(y) + x * to.bytesPerPixel, 4 * to.sampleBytes) != 0;
            }
            CHECK(different == 0);
        }
    }
}

TEST_CASE("the ends of the curves of one input are reached exactly") {
    CmmTable16 table;
    REQUIRE(CmmTable16Create(table, 1, 2, 0) == CMM_OK);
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
    const uint16_t expected[] = {100, 0, 80, 0, 0, 1, 0, 1, 100, 65535};
    for (int i = 0; i < 10; i++)
        CHECK(out[i] == expected[i]);
}
