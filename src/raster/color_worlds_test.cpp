#include "raster/color_worlds.h"

#include <doctest/doctest.h>

#include <string>

#include "bitmap/band.h"
#include "package/test_package.h"
#include "raster/color_encode.h"
#include "raster/test_output.h"

// In place of the colour engine: its worlds turn every sample into its complement.

static int worldsMade = 0, worldsAlive = 0;
static std::string profilesRead;

ImxCmmContext* ImxCmmInit() {
    static int context;
    return reinterpret_cast<ImxCmmContext*>(&context);
}
void ImxCmmDeinit(ImxCmmContext*) {
    CHECK(worldsAlive == 0);
}
int32_t ImxCmmWorldCreateEx(ImxCmmContext* context, const ImxSource* source,
                            const ImxSource* destination, uint32_t, uint32_t, ImxCmmWorld** world) {
    profilesRead.clear();
    for (const ImxSource* each : {source, destination})
        profilesRead.append(static_cast<const char*>(each->location), each->size);
    if (profilesRead.find("bad") != std::string::npos)
        return IMX_ERR_CMMPROFILE;
    ++worldsMade;
    ++worldsAlive;
    *world = new ImxCmmWorld{0, 0, 0, 0, context, nullptr};
    return 0;
}
void ImxCmmWorldDestroy(ImxCmmWorld* world) {
    --worldsAlive;
    delete world;
}
int32_t ImxCmmWorldApplyColorEx(ImxCmmWorld*, const IMO_COLOR* source, IMO_COLOR* destination) {
    for (uint32_t c = 0; c < destination->channels; ++c) {
        const auto at = [c](const IMO_COLOR& color) {
            return color.flags & IMO_COLOR_REVERSE ? color.channels - 1 - c : c;
        };
        const uint32_t value = source->flags & IMO_COLOR_16BIT ? source->samples16[at(*source)] >> 8
                                                               : source->samples[at(*source)];
        if (destination->flags & IMO_COLOR_16BIT)
            destination->samples16[at(*destination)] = static_cast<uint16_t>((255 - value) * 257);
        else
            destination->samples[at(*destination)] = static_cast<uint8_t>(255 - value);
    }
    return 0;
}
int32_t ImxCmmWorldApplyImageEx(ImxCmmWorld*, const IMO_BITMAP* source, IMO_BITMAP* destination) {
    const IMO_PLANE &from = source->planes[0], &to = destination->planes[0];
    if (from.bitsPerPixel != to.bitsPerPixel || ((from.flags ^ to.flags) & IMO_PLANE_REVERSE))
        return IMX_ERR_CMMIMAGE;
    for (uint32_t y = 0; y < source->height; ++y)
        for (uint32_t i = 0; i < source->width * from.bitsPerPixel / 8; ++i)
            static_cast<uint8_t*>(to.data)[y * to.stride + i] =
                static_cast<uint8_t>(~static_cast<uint8_t*>(from.data)[y * from.stride + i]);
    return 0;
}

namespace {

struct Profile : xpsProfile {
    Profile(TestPackage& package, uint32_t id, std::string_view data)
        : xpsProfile(u"/p.icc", &package.package, cmnMake<cmnStreamMem>(data).get()) {
        setRegistered(id, nullptr);
    }
};

struct Fixture {
    Fixture() {
        log.activate();
        worldsMade = 0;
        for (Profile* each : {&a, &b, &bad})
            CHECK(cmm.profileAdd(*each));
    }
    uint8_t convert(uint32_t from, uint32_t to) {
        pntColor_t out = testColor({0, 0, 0});
        return cmm.convertColor(from, testColor({10, 20, 30}), to, out) ? out.samples[0] : 0;
    }

    TestPackage package{Contents{{"a", ""}}};
    cmnErrorLog log;
    Profile a{package, 1, "first "}, b{package, 7, "second"}, bad{package, 8, "bad"};
    pntOutCmm cmm;
};

}  // namespace

TEST_CASE("the transform of two profiles is built once while both are there") {
    Fixture f;
    CHECK(f.convert(1, 7) == 245);
    CHECK(profilesRead == "first second");
    CHECK(f.convert(1, 7) == 245);
    CHECK(worldsMade == 1);
    CHECK(f.convert(7, 1) == 245);
    CHECK(worldsMade == 2);

    // Another profile under the same id.
    Profile other(f.package, 7, "third");
    CHECK(f.cmm.profileAdd(other));
    CHECK(worldsAlive == 0);
    CHECK(f.convert(1, 7) == 245);
    CHECK(profilesRead == "first third");

    f.cmm.profileRemove(other);
    CHECK(worldsAlive == 0);
    CHECK(f.convert(1, 7) == 0);
    CHECK(f.convert(1, 8) == 0);
    const char* events[] = {"Failed to locate profiles; sid: 1, did: 7",
                            "Failed to find colorworld for conversion; sid: 1, did: 7",
                            "Failed to construct color world for profiles; sid: 1, did: 8, err: "};
    REQUIRE(f.log.count() == 4);
    for (int i = 0; i < 3; ++i)
        CHECK(std::string_view(f.log[i].text.get()).starts_with(events[i]));
}

TEST_CASE("colours keep their encodings, and those with too many samples are refused") {
    Fixture f;
    pntColor_t source = testColor({10, 20, 30}, pntColor8Bit | pntColorReversed), out;
    source.alpha = 0.5f;
    out.channels = 3;
    out.flags = pntColor16Bit;
    CHECK(f.cmm.convertColor(1, source, 7, out));
    CHECK(out.samples16[0] == 225 * 257);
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
    CHECK(pixel(0, 98) == 205);
    CHECK(pixel(1, 32) == 99);

    const uint8_t colour[] = {1, 2, 3};
    image.planes[0].setSolid(colour, 3);
    CHECK(f.cmm.convertImage(image, out));
    CHECK(out.planes[0].isSolid());
    CHECK(pixel(0, 98) == 252);

    to.colorSpace = 1;
    CHECK(f.cmm.convertImage(image, out));
    CHECK(pixel(0, 98) == 3);
    CHECK(worldsMade == 1);

    to.colorSpace = 7;
    const pntBitmapFeral bits(packed, image.rect());
    CHECK_FALSE(f.cmm.convertImage(bits, out));
    CHECK(f.log.count() == 1);
}
