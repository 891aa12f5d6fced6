/*
 * Checks colour conversion with two profiles whose right answers are plain: sRGB and a copy with
 * red and blue exchanged, so that 10, 20, 30 must come out as 30, 20, 10. Profiles count their
 * reads, which shows when a transform is built, kept or dropped, and the log shows which failures
 * were recorded. Fixture registers the two as 1 and 7, and a damaged one as 8.
 */
#include "raster/color_worlds.h"

#include <doctest/doctest.h>

#include <list>
#include <string>
#include <string_view>

#include "bitmap/band.h"
#include "foundation/meter.h"
#include "package/test_package.h"
#include "platform/resources.h"
#include "raster/color_encode.h"
#include "raster/test_output.h"

namespace {

std::string srgb() {
    std::span<const uint8_t> data;
    REQUIRE(ImxResourceLoad(u"Profiles", u"sRGB.icm", data) == ERROR_SUCCESS);
    return {data.begin(), data.end()};
}

// sRGB with red and blue exchanged.
std::string sbgr() {
    std::string profile = srgb();
    // The first hits are the entries of the tag table, and renaming them gives each colour the
    // other's primary. Both are searched before either changes, as the first change makes a second
    // "bXYZ".
    const size_t red = profile.find("rXYZ"), blue = profile.find("bXYZ");
    profile[red] = 'b';
    profile[blue] = 'r';
    return profile;
}

// Counts how often its data is read: once for each transform that is built.
struct Profile : xpsProfile {
    Profile(TestPackage& package, uint32_t id, std::string_view data)
        : xpsProfile(u"/p.icc", &package.package, cmnMake<cmnStreamMem>(data).get()) {
        setRegistered(id, nullptr);
    }
    bool readHead(uint32_t count, void* buffer) override {
        ++reads;
        return xpsProfile::readHead(count, buffer);
    }
    int reads = 0;
};

// Adds on both sides instead of subtracting, as an unsigned difference would wrap below 0.
bool near(uint32_t value, uint32_t expected, uint32_t unit = 1) {
    return value + unit >= expected && value <= expected + unit;
}

struct Fixture {
    template <class... Budget>
    explicit Fixture(Budget... budget) : cmm(budget...) {
        log.activate();
        for (Profile* each : {&a, &b, &bad})
            CHECK(cmm.profileAdd(*each));
    }
    // A refusal gives 0, which can't be taken for a good answer: the first sample comes out near
    // 10 or 30.
    uint8_t convert(uint32_t from, uint32_t to) {
        pntColor_t out = testColor({0, 0, 0});
        return cmm.convertColor(from, testColor({10, 20, 30}), to, out) ? out.samples[0] : 0;
    }

    TestPackage package{Contents{{"a", ""}}};
    cmnErrorLog log;
    const std::string straight = srgb(), exchanged = sbgr();
    Profile a{package, 1, straight}, b{package, 7, exchanged}, bad{package, 8, "bad"};
    // Declared last, so that it is destroyed before the profiles it points to.
    pntOutCmm cmm;
};

}  // namespace

TEST_CASE("the transform of two profiles is built once while both are there") {
    Fixture f;
    CHECK(near(f.convert(1, 7), 30));
    CHECK(near(f.convert(1, 7), 30));
    CHECK(f.a.reads == 1);
    CHECK(near(f.convert(7, 1), 30));
    CHECK(f.a.reads == 2);

    // Another profile under the same id.
    Profile other(f.package, 7, f.straight);
    CHECK(f.cmm.profileAdd(other));
    CHECK(near(f.convert(1, 7), 10));

    f.cmm.profileRemove(other);
    CHECK(f.convert(1, 7) == 0);
    CHECK(f.convert(1, 8) == 0);
    // Each failed conversion logs two events, the cause from makeWorld and then convertColor's
    // own. The fourth isn't compared.
    const char* events[] = {"Failed to locate profiles; sid: 1, did: 7",
                            "Failed to find colorworld for conversion; sid: 1, did: 7",
                            "Failed to construct color world for profiles; sid: 1, did: 8, err: "};
    REQUIRE(f.log.count() == 4);
    for (int i = 0; i < 3; ++i)
        CHECK(std::string_view(f.log[i].text.get()).starts_with(events[i]));
}

TEST_CASE("the work of making a transform is the page's") {
    Fixture f;
    cmnAllowance allowance{1 << 20, 1'000'000'000};
    {
        const cmnMeter page(allowance);
        CHECK(f.convert(1, 7) != 0);
    }
    // The first run measures what building costs. Half of that can't pay for the opposite pair,
    // which has to be built anew, so the work runs out midway.
    const int64_t steps = 1'000'000'000 - allowance.work;
    CHECK(steps > 1'000'000);
    allowance.work = steps / 2;
    const cmnMeter page(allowance);
    CHECK_THROWS_AS(f.convert(7, 1), cmnException);
    REQUIRE(f.log.count() == 1);
    CHECK(std::string_view(f.log[0].text.get()).starts_with("Page is too complex"));
}

TEST_CASE("many transforms are kept, and those used last when they take too much memory") {
    const auto rebuilt = [](Fixture&& f) {
        // A list, as cmm keeps pointers to the profiles and they must not move when more are
        // added.
        std::list<Profile> others;
        for (uint32_t id = 20; id < 40; ++id) {
            REQUIRE(f.cmm.profileAdd(others.emplace_back(f.package, id, f.exchanged)));
            CHECK(near(f.convert(1, id), 30));
            // Using 20 after each new world keeps it among the latest, so it survives even the
            // small limit, while 21 is used once and becomes the oldest.
            CHECK(near(f.convert(1, 20), 30));
        }
        CHECK(others.front().reads == 1);
        CHECK(near(f.convert(1, 21), 30));
        return std::next(others.begin())->reads > 1;
    };
    CHECK_FALSE(rebuilt(Fixture()));
    CHECK(rebuilt(Fixture(2 << 20)));
}

TEST_CASE("colours keep their encodings, and those with too many samples are refused") {
    Fixture f;
    pntColor_t source = testColor({10, 20, 30}, pntColor8Bit | pntColorReversed), out;
    source.alpha = 0.5f;
    out.channels = 3;
    out.flags = pntColor16Bit;
    CHECK(f.cmm.convertColor(1, source, 7, out));
    CHECK(near(out.samples16[0], 10 * 257, 257));  // red of the source is 30
    CHECK(out.alpha == 0.5f);
    out.channels = 9;
    CHECK_FALSE(f.cmm.convertColor(1, source, 7, out));
}

TEST_CASE("images are converted with their alpha, those of one colour at once") {
    Fixture f;
    pntFormat_t from = kRgbAlpha, to = kRgbAlphaTag, packed = kMaskFormat;
    from.colorSpace = packed.colorSpace = 1;
    to.colorSpace = 7;
    pntBitmapFeral image(from, {0, 0, 33, 4}), out(to, image.rect());
    // Row 3 is the last of 4. Byte 98 is the third channel of the last of 33 pixels, and byte 32
    // of the alpha plane belongs to the same pixel.
    const auto pixel = [&](uint32_t plane, uint32_t byte) {
        out.settle();
        return out.planes[plane].data[3 * out.planes[plane].stride + byte];
    };
    image.alloc();
    out.alloc();
    image.clear();
    image.beginWrite();
    std::fill_n(image.planes[0].data, image.planes[0].memorySize(), 50);
    std::fill_n(image.planes[1].data, image.planes[1].memorySize(), 99);
    CHECK(f.cmm.convertImage(image, out));
    CHECK(near(pixel(0, 98), 50));
    CHECK(pixel(1, 32) == 99);

    const uint8_t colour[] = {1, 2, 3};
    image.planes[0].setSolid(colour, 3);
    CHECK(f.cmm.convertImage(image, out));
    CHECK(out.planes[0].isSolid());
    CHECK(near(pixel(0, 98), 1));

    // The bitmap refers to its format, so this makes both spaces equal. The pixel is then copied
    // exactly, and `a` isn't read again, as a world from 1 to 1 would require.
    to.colorSpace = 1;
    CHECK(f.cmm.convertImage(image, out));
    CHECK(pixel(0, 98) == 3);
    CHECK(f.a.reads == 1);

    to.colorSpace = 7;
    const pntBitmapFeral bits(packed, image.rect());
    CHECK_THROWS(f.cmm.convertImage(bits, out));
    CHECK(f.log.count() == 1);
}
