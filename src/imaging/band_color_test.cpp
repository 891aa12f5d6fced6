/*
 * Filters small drawn images through the device module's callbacks and compares the results byte
 * by byte. Each case first filters a whole image in one call marked both first and last, and that
 * result is the measure for the same image given in bands or worked on in place. A single
 * transform serves several images in a row, so the cases also rely on a first or last band ending
 * the run before it.
 */
#include <doctest/doctest.h>

#include "color/transform/test_inks.h"
#include "imaging/callbacks.h"
#include "imaging/test_module.h"

namespace {

constexpr uint32_t kWidth = 40, kBoth = IMX_CMMBAND_FIRST | IMX_CMMBAND_LAST;

// Writes a made-up ink profile to memory and creates the transform from those bytes, which are
// gone once the constructor returns. The destructor gives the object back through the same table.
struct Transform {
    Transform() {
        const CmmProfilePtr profile = inkProfile(3);
        TestBytes bytes(profile->size());
        CmmMemStream stream{std::span(bytes)};
        REQUIRE(CmmProfileWrite(*profile, stream) == CMM_OK);
        const ImxSource source = testMemory(bytes);
        object = imxCallbacks.cmmTransformCreate(&source);
        REQUIRE(object);
    }
    ~Transform() { imxCallbacks.cmmTransformDestroy(object); }
    // The destination record is taken by value, so the new y and height of work in place don't
    // reach the caller. The case that needs them calls the function directly.
    int32_t apply(const IMO_BITMAP& from, IMO_BITMAP to, uint32_t band) {
        return imxCallbacks.cmmTransformApplyImage(object, &from, &to, band);
    }
    ImxCmmTransform* object;
};

// Slanted bars with soft edges.
TestImage bars(uint32_t height) {
    TestImage image(kWidth, height, 24);
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t i = 0; i < image.stride; ++i) {
            // The pattern repeats every ten pixels and moves one pixel to the left every three
            // rows. Five pixels have the bytes 255, 235 and 215, the sixth has 128 and four are
            // empty. In row 0 pixel 5 is the soft one, in row 3 pixel 4.
            const uint32_t across = (i / 3 + y / 3) % 10;
            image.row(y)[i] = uint8_t(across < 5 ? 255 - 20 * (i % 3) : across == 5 ? 128 : 0);
        }
    }
    return image;
}

}  // namespace

TEST_CASE("an image is the same in any bands, also in place") {
    Transform transform;
    for (const uint32_t height : {1, 2, 3, 4, 19}) {
        TestImage image = bars(height), whole(kWidth, height, 24);
        REQUIRE(transform.apply(image.all(), whole.all(), kBoth) == 0);
        // The filter may add ink but never take it away, so no byte may end up below its source.
        CHECK(std::equal(image.bytes.begin(), image.bytes.end(), whole.bytes.begin(),
                         std::less_equal()));
        // Without this, a filter that merely copies would pass; only the tallest image must show a
        // change.
        CHECK((height < 19 || whole.bytes != image.bytes));
        for (const uint32_t bandRows : {1, 2, 5}) {
            INFO(height, " rows in bands of ", bandRows);
            TestImage memory(kWidth, 5, 24);
            TestBytes result;
            // The loop ends after a round of zero rows, which sends the empty last band. Height 3
            // in bands of 2 gives rounds of 2, 1 and 0 rows.
            for (uint32_t y = 0, band = IMX_CMMBAND_FIRST, rows = 1; rows > 0;
                 y += rows, band = 0) {
                rows = std::min(bandRows, height - y);
                std::copy_n(image.row(y), rows * image.stride, memory.row(0));
                IMO_BITMAP record = memory.band(0, rows);
                record.y = int32_t(y);
                REQUIRE(ImxCmmTransformApplyImage(transform.object, &record, &record,
                                                  rows == 0 ? +IMX_CMMBAND_LAST : band) == 0);
                // The y that comes back must continue exactly where the rows gathered so far end.
                CHECK(record.y * image.stride == result.size());
                result.insert(result.end(), memory.row(0), memory.row(record.height));
            }
            CHECK(result == whole.bytes);
        }
    }
}

TEST_CASE("in place, the destination may have wider rows and another order of channels") {
    Transform transform;
    TestImage image = bars(19), whole(kWidth, 19, 24), wide(2 * kWidth, 19, 24);
    REQUIRE(transform.apply(image.all(), whole.all(), kBoth) == 0);
    IMO_BITMAP from = image.all(), to = wide.all();
    // The source rows lie close together at the start of the wide image's memory, so both records
    // begin at one address. Destination rows are further apart and would soon run over source rows
    // not yet read.
    from.planes[0].data = std::memcpy(wide.row(0), image.row(0), image.bytes.size());
    to.width = kWidth;
    to.planes[0].flags = IMO_PLANE_REVERSE;
    REQUIRE(transform.apply(from, to, kBoth) == 0);
    for (uint32_t y = 0; y < 19; ++y) {
        // Swaps the first and third channel back, so that the rows can be compared with the
        // unreversed result.
        for (uint32_t x = 0; x < kWidth; ++x)
            std::swap(wide.row(y)[3 * x], wide.row(y)[3 * x + 2]);
        CHECK(std::memcmp(wide.row(y), whole.row(y), whole.stride) == 0);
    }
}

TEST_CASE("bands that don't fit are refused, and the image goes on") {
    Transform transform;
    TestImage image = bars(19), whole(kWidth, 19, 24), result(kWidth, 19, 24);
    REQUIRE(transform.apply(image.all(), whole.all(), kBoth) == 0);
    // The image before is finished, so a band without the first flag finds no run.
    CHECK(transform.apply(image.all(), result.all(), 0) == IMX_ERR_CMMAPPLY);
    TestImage narrow(kWidth - 1, 9, 24), four(kWidth, 9, 32), deep(kWidth, 9, 48);
    deep.whole.planes[0].flags = IMO_PLANE_16BIT;
    CHECK(transform.apply(four.all(), four.all(), IMX_CMMBAND_FIRST) == IMX_ERR_CMMIMAGE);
    CHECK(transform.apply(image.all(), result.all(), 0) == IMX_ERR_CMMAPPLY);

    // Ten rows go in and room for seven is enough, because the run holds three back until it sees
    // more.
    REQUIRE(transform.apply(image.band(0, 10), result.band(0, 7), IMX_CMMBAND_FIRST) == 0);
    for (TestImage* other : {&narrow, &four, &deep}) {
        CHECK(transform.apply(other->all(), result.all(), 0) == IMX_ERR_CMMIMAGE);
        CHECK(transform.apply(image.band(10, 9), other->all(), 0) == IMX_ERR_CMMIMAGE);
    }
    // Nine new rows and three withheld make twelve, so eleven are too few. The refusal leaves the
    // run as it was, and the same band then succeeds with twelve.
    CHECK(transform.apply(image.band(10, 9), result.band(7, 11), IMX_CMMBAND_LAST) ==
          IMX_ERR_BUFTOOSMALL);
    CHECK(transform.apply(image.band(10, 9), result.band(7, 12), IMX_CMMBAND_LAST) == 0);
    CHECK(result.bytes == whole.bytes);

    const ImxSource noProfile = testMemory(image.bytes);
    CHECK(!ImxCmmTransformCreate(&noProfile));
}
