/*
 * Drives the colour management interface the way a calling module does, and checks converted
 * values, error codes and what is left untouched on failure. Small helpers turn bytes, paths and
 * resource names into sources, and a fixture makes worlds from them that convert single colours or
 * rows of pixels. Sources and bitmaps only borrow their pointers, so the buffers behind them have
 * to outlive the calls. Worlds kept in the fixture are destroyed before its context. Expected
 * values are mostly inputs that should come back through matching profiles, within a small
 * rounding tolerance.
 */
#include <doctest/doctest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "color/wcs/test_documents.h"
#include "device/imo.h"
#include "foundation/meter.h"
#include "platform/file.h"
#include "platform/path.h"

namespace {

// The location stays null, which selects the library's own resources; a test that wants another
// table sets it afterwards.
ImxSource builtIn(const char* name) {
    ImxSource source{};
    source.kind = IMX_SOURCE_RESOURCE;
    source.type = "Profiles";
    source.name = name;
    return source;
}

// The kind stays zero, which stands for bytes in memory here. The bytes aren't copied into the
// source.
ImxSource memory(const void* data, size_t size) {
    ImxSource source{};
    source.location = data;
    source.size = uint32_t(size);
    return source;
}

// Only the pointer of the string is kept, so the path must be a variable that lives as long as the
// source; a temporary would leave it dangling.
ImxSource file(const std::string& path) {
    ImxSource source{};
    source.kind = IMX_SOURCE_FILE;
    source.location = path.c_str();
    return source;
}

// A file that can't be opened gives an empty vector, not a failure.
std::vector<char> read(const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

const std::string kProfiles = SOURCE_DIR "/resources/Profiles/";

struct Context {
    ImxCmmContext* const cmm = ImxCmmInit();
    std::vector<ImxCmmWorld*> worlds;
    // The worlds go first, while the context they were made in still exists.
    ~Context() {
        for (ImxCmmWorld* world : worlds)
            ImxCmmWorldDestroy(world);
        ImxCmmDeinit(cmm);
    }
    ImxCmmWorld* fromSrgb(const ImxSource& destination) {
        ImxCmmWorld* world = nullptr;
        // REQUIRE comes before the world is stored, so the list holds only worlds that were really
        // created.
        REQUIRE(ImxCmmWorldCreate(cmm, &destination, IMX_CMMINTENT_RELATIVE, 0, nullptr, &world) ==
                0);
        return worlds.emplace_back(world);
    }
    ImxCmmWorld* make(const ImxSource& source, const ImxSource& destination) {
        ImxCmmWorld* world = nullptr;
        REQUIRE(ImxCmmWorldCreateEx(cmm, &source, &destination, IMX_CMMINTENT_DEFAULT, 0x80,
                                    &world) == 0);
        return worlds.emplace_back(world);
    }
};

// One row of pixels, `bits` each.
IMO_BITMAP bitmap(void* data, uint32_t width, uint32_t bits, uint32_t flags = 0) {
    // The stride is the row without padding, in whole bytes: two pixels of 24 bits give 6, two of
    // one bit give 0. Tests that need more rows or another stride change the record afterwards.
    IMO_BITMAP image{};
    image.width = width;
    image.height = 1;
    image.planeCount = 1;
    image.planes[0].bitsPerPixel = uint8_t(bits);
    image.planes[0].flags = uint16_t(flags);
    image.planes[0].stride = width * bits / 8;
    image.planes[0].data = data;
    return image;
}

// Compares in the order in memory, so the caller's expected numbers also say whether red or blue
// comes first. Two steps per channel are left for rounding.
bool near(const uint8_t* color, int a, int b, int c) {
    return std::abs(color[0] - a) <= 2 && std::abs(color[1] - b) <= 2 &&
           std::abs(color[2] - c) <= 2;
}

}  // namespace

TEST_CASE("profiles come from memory, files and the library") {
    Context context;
    const std::vector<char> data = read(kProfiles + "sRGB.icm");
    ImxSource wide{};
    wide.kind = IMX_SOURCE_RESOURCE_WIDE;
    wide.type = u"Profiles";
    wide.name = u"srgb.ICM";
    const std::string path = kProfiles + "sRGB.icm";
    // With a size of 0 the length can only come from the profile's own header. The wide name
    // differs from the resource in case, so names must match regardless of it.
    for (const ImxSource& source : {memory(data.data(), data.size()), memory(data.data(), 0),
                                    file(path), builtIn("sRGB.icm"), wide}) {
        CAPTURE(source.kind);
        const ImxCmmWorld* world = context.fromSrgb(source);
        CHECK(world->sourceSpace == 0x73524742);
        CHECK(world->destSpace == 0x52474220);
        CHECK(world->sourceChannels == 3);
        CHECK(world->destChannels == 3);
    }
}

TEST_CASE("a module may have profiles of its own") {
    Context context;
    const std::vector<char> data = read(kProfiles + "sRGB.icm");
    // The table is passed without a count; the empty entry ends it. Its names cover three
    // spellings: plain, in quotes, which the caller leaves out, and "#7", which the caller asks
    // for as the number 7.
    const ImxResource resources[] = {{"Own", "Plain", data.data(), data.size()},
                                     {"Own", "\"Quoted\"", data.data(), data.size()},
                                     {"#10", "#7", data.data(), data.size()},
                                     {}};
    const auto query = [&](uint32_t kind, const void* type, const void* name) {
        const ImxSource source{kind, resources, 0, type, {.name = name}};
        ImxCmmColorSpace space;
        return ImxCmmProfileQuery(context.cmm, &source, &space);
    };
    // A numeric id travels in the pointer itself and must not be dereferenced; the kind of the
    // source tells the two apart.
    const auto number = [](uintptr_t id) { return reinterpret_cast<const void*>(id); };
    CHECK(query(IMX_SOURCE_RESOURCE, "Own", "plain") == IMX_ERR_SUCCESS);
    CHECK(query(IMX_SOURCE_RESOURCE_WIDE, u"Own", u"Quoted") == IMX_ERR_SUCCESS);
    CHECK(query(IMX_SOURCE_RESOURCE_ID, number(10), number(7)) == IMX_ERR_SUCCESS);
}

TEST_CASE("what a module has made in a job is work of its page") {
    Context context;
    const ImxSource profile = builtIn("swop.icm");
    // On failure the world stays null, and the destroy call gets that null.
    const auto status = [&] {
        ImxCmmWorld* world = nullptr;
        const int32_t result = ImxCmmWorldCreateEx(context.cmm, &profile, &profile, 0, 0, &world);
        ImxCmmWorldDestroy(world);
        return result;
    };
    cmnAllowance allowance{1 << 20, 10'000'000};
    {
        const cmnMeter page(allowance);
        // The allowance is too small for this world. Creation fails with an ordinary error code,
        // and spend(0), which asks for nothing more, still says no: the work was charged to the
        // meter of this thread.
        CHECK(status() == IMX_ERR_CMMWORLD);
        CHECK(!cmnMeter::spend(0));
    }
    // The same call succeeds once the meter is out of scope, so the refusal came from the
    // allowance and left nothing behind in the context.
    CHECK(status() == 0);
}

TEST_CASE("sources that can't be used are told apart") {
    Context context;
    std::vector<char> header = read(kProfiles + "sRGB.icm");
    // 128 bytes are exactly the header of an ICC profile, and the colour space is the four bytes
    // at offset 16. One byte less is too short even for a query.
    header.resize(128);
    std::vector<char> tenInks = header, unknown = header;
    std::memcpy(&tenInks[16], ":CLR", 4);
    std::memcpy(&unknown[16], "Nope", 4);
    const std::vector<char> document(200, '<');
    std::vector<char> cut = read(kProfiles + "swop.icm");
    // The header still states the full length, so the data ends before the profile does.
    cut.resize(cut.size() * 9 / 10);
    ImxSource foreign = builtIn("sRGB.icm"), none{}, sixth{};
    const ImxResource noResources[1] = {};
    // The module's table is empty. Though the library has a profile of this name, it must not step
    // in for a module that lacks one.
    foreign.location = noResources;
    none.kind = IMX_SOURCE_NONE;
    sixth.kind = 6;
    const std::string missing = SOURCE_DIR "/no.icm", shorter = SOURCE_DIR "/.clang-format";
    // Loading and querying can answer differently for the same source: data shorter than a header
    // is a bad profile to the one and a bad parameter to the other, and a missing file is the
    // system's error 2 to the one and IMX_ERR_FILENOTFOUND to the other.
    const struct {
        ImxSource source;
        int32_t loaded, queried;
    } kCases[] = {
        {memory(header.data(), 127), IMX_ERR_CMMPROFILE, IMX_ERR_INVALIDPARAM},
        {memory(document.data(), 0), IMX_ERR_CMMPROFILE, IMX_ERR_INVALIDPARAM},
        {memory(document.data(), 200), IMX_ERR_CMMPROFILE, IMX_ERR_CMMPROFILE},
        {memory(unknown.data(), 128), IMX_ERR_CMMPROFILE, IMX_ERR_CMMPROFILE},
        {memory(nullptr, 128), IMX_ERR_INVALIDPARAM, IMX_ERR_INVALIDPARAM},
        {file(missing), 2, IMX_ERR_FILENOTFOUND},
        {file(shorter), IMX_ERR_CMMPROFILE, IMX_ERR_CMMPROFILE},
        {builtIn("none.icm"), IMX_ERR_UNSPECIFIED, IMX_ERR_UNSPECIFIED},
        {foreign, IMX_ERR_UNSPECIFIED, IMX_ERR_UNSPECIFIED},
        {none, IMX_ERR_CMMWORLD, IMX_ERR_CMMWORLD},
        {sixth, IMX_ERR_UNSUPPORTED, IMX_ERR_UNSUPPORTED},
    };
    for (const auto& each : kCases) {
        CAPTURE(&each - kCases);
        // Any address that isn't null will do, as it is never used: the check below then proves
        // that a failed creation clears the result.
        ImxCmmWorld* world = reinterpret_cast<ImxCmmWorld*>(&context);
        CHECK(ImxCmmWorldCreate(context.cmm, &each.source, 0, 0, nullptr, &world) == each.loaded);
        CHECK(!world);
        // A failed query does the opposite and leaves the caller's record as it was, so the 7 must
        // survive.
        ImxCmmColorSpace space{7, 7};
        CHECK(ImxCmmProfileQuery(context.cmm, &each.source, &space) == each.queried);
        CHECK(space.colorSpace == 7);
    }
    ImxCmmProfile* profile = nullptr;
    const ImxSource cutOff = memory(cut.data(), cut.size());
    CHECK(ImxCmmProfileLoad(context.cmm, &cutOff, &profile) == IMX_ERR_CMMPROFILE);
    ImxCmmColorSpace space{};
    const ImxSource inks = memory(tenInks.data(), 128);
    // The header alone is enough for a query, which needs no tags; the channel count follows from
    // the colour space.
    CHECK(ImxCmmProfileQuery(context.cmm, &inks, &space) == 0);
    CHECK(space.colorSpace == IMX_CMMCOLORSPACE_ACLR);
    CHECK(space.channels == 10);

    // A loaded profile can be asked, too; none loads nothing.
    const ImxSource swop = builtIn("swop.icm");
    REQUIRE(ImxCmmProfileLoad(context.cmm, &swop, &profile) == 0);
    // For this kind the location may be a loaded profile, which is then queried in place of a
    // source.
    none.location = profile;
    CHECK(ImxCmmProfileQuery(context.cmm, &none, &space) == 0);
    CHECK(space.colorSpace == IMX_CMMCOLORSPACE_CMYK);
    CHECK(space.channels == 4);
    ImxCmmProfileDestroy(profile);
    none.location = nullptr;
    // Loading none succeeds and gives an object to destroy, but one without a profile behind it,
    // so the query that follows has nothing to answer from.
    REQUIRE(ImxCmmProfileLoad(context.cmm, &none, &profile) == 0);
    none.location = profile;
    CHECK(ImxCmmProfileQuery(context.cmm, &none, &space) == IMX_ERR_CMMWORLD);
    ImxCmmProfileDestroy(profile);
}

TEST_CASE("a colour's flags say where its samples are") {
    Context context;
    ImxCmmWorld* world = context.make(builtIn("sRGB.icm"), builtIn("sRGB.icm"));
    const uint8_t bgr[3] = {0x10, 0x20, 0x30};
    uint8_t rgb[3];
    // This call has no flags: it reads blue first and writes red first, so the bytes come out
    // turned round.
    CHECK(ImxCmmWorldApplyColor(world, bgr, rgb) == 0);
    CHECK(near(rgb, 0x30, 0x20, 0x10));

    IMO_COLOR from{}, to{};
    std::memcpy(from.samples, bgr, 3);
    from.channels = 3;
    from.flags = IMO_COLOR_REVERSE;
    to.channels = 3;
    to.flags = IMO_COLOR_16BIT;
    CHECK(ImxCmmWorldApplyColorEx(world, &from, &to) == 0);
    // An 8-bit step is 257 in 16 bits, so 0x30 becomes 0x3030, and the tolerance of 300 is a
    // little more than one step.
    CHECK(std::abs(to.samples16[0] - 0x3030) < 300);
    CHECK(std::abs(to.samples16[2] - 0x1010) < 300);

    to.channels = 4;  // the first in the record is nobody's
    to.flags = IMO_COLOR_REVERSE;
    // The 9 marks what isn't written. With four samples in reverse order the colour takes places 1
    // to 3, blue first, and place 0 must keep its mark.
    std::memset(to.samples, 9, sizeof to.samples);
    CHECK(ImxCmmWorldApplyColorEx(world, &from, &to) == 0);
    CHECK(near(to.samples + 1, 0x10, 0x20, 0x30));
    CHECK(to.samples[0] == 9);

    const struct {
        uint8_t source, destination;
        uint16_t flags;
    } kRefused[] = {{4, 3, 0}, {2, 3, 0}, {3, 2, 0}, {3, 17, 0}, {3, 9, IMO_COLOR_16BIT}};
    // A fourth sample is accepted in the destination, as above, but not in the source of a
    // three-channel world. Too few samples are refused, and so are 17 of 8 bits or 9 of 16. The
    // mark shows that nothing is written before the refusal.
    for (const auto& each : kRefused) {
        from.channels = each.source;
        to.channels = each.destination;
        to.flags = each.flags;
        std::memset(to.samples, 9, sizeof to.samples);
        CHECK(ImxCmmWorldApplyColorEx(world, &from, &to) == IMX_ERR_INVALIDPARAM);
        CHECK(to.samples[0] == 9);
    }
}

TEST_CASE("images are converted in the order of their planes, or blue first") {
    Context context;
    ImxCmmWorld* world = context.fromSrgb(builtIn("sRGB.icm"));
    uint8_t pixels[12] = {200, 100, 50, 1, 20, 30, 40, 1}, out[12] = {};
    const IMO_BITMAP source = bitmap(pixels, 2, 32);
    IMO_BITMAP destination = bitmap(out, 2, 24, IMO_PLANE_REVERSE);
    // The source has red first and the destination is reversed, so 200, 100, 50 arrives as 50,
    // 100, 200; the fourth sample of each source pixel is ignored.
    CHECK(ImxCmmWorldApplyImageEx(world, &source, &destination) == 0);
    CHECK(near(out, 50, 100, 200));
    CHECK(near(out + 3, 40, 30, 20));

    // A pixel of four samples, last to first, begins with the one that is no colour.
    CHECK(ImxCmmWorldApplyImage(world, &source, &destination) == 0);
    // Without Ex the source is read blue first. The 200 is now the sample that is skipped, and
    // 100, 50, 1 are blue, green and red, written in the same order.
    CHECK(near(out, 100, 50, 1));
    CHECK(!(destination.planes[0].flags & ~IMO_PLANE_REVERSE));

    ImxCmmWorld* toInk = context.make(builtIn("sRGB.icm"), builtIn("swop.icm"));
    CHECK(toInk->destChannels == 4);
    std::memset(pixels, 255, sizeof pixels);
    IMO_BITMAP ink = bitmap(out, 2, 32);
    // White must give exactly no ink: two pixels of four inks are eight zero bytes. The first
    // bytes of `out` still hold the last conversion, so those zeros have to be written.
    CHECK(ImxCmmWorldApplyImageEx(toInk, &source, &ink) == 0);
    CHECK(std::count(out, out + 8, 0) == 8);  // paper stays white

    const IMO_BITMAP twoChannels = bitmap(pixels, 2, 16), bits = bitmap(pixels, 2, 1),
                     nothing = bitmap(nullptr, 2, 24);
    // Two kinds of refusal: a channel count that doesn't suit the world, or a missing record, is a
    // bad parameter; a plane of one bit per pixel or without data is not a usable image.
    CHECK(ImxCmmWorldApplyImageEx(world, &twoChannels, &destination) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxCmmWorldApplyImageEx(toInk, &source, &destination) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxCmmWorldApplyImageEx(world, &bits, &destination) == IMX_ERR_CMMIMAGE);
    CHECK(ImxCmmWorldApplyImageEx(world, &nothing, &destination) == IMX_ERR_CMMIMAGE);
    CHECK(ImxCmmWorldApplyImageEx(world, nullptr, &destination) == IMX_ERR_INVALIDPARAM);
}

TEST_CASE("rows may lie at any address, and a stride that is too small means no padding") {
    Context context;
    ImxCmmWorld* world = context.make(builtIn("sRGB.icm"), builtIn("sRGB.icm"));
    constexpr uint32_t kRows = 20, kRowBytes = 2 * 8;  // two pixels of four 16-bit samples
    // Odd starts and strides put the 16-bit samples at odd addresses. Strides 0 and 5 are shorter
    // than a row and must act like 16.
    const struct {
        uint32_t start, stride;
    } kLayouts[] = {{0, kRowBytes}, {0, 0}, {0, 5}, {1, kRowBytes}, {1, 18}, {0, 17}};
    std::vector<uint8_t> expected;
    for (const auto& [start, stride] : kLayouts) {
        CAPTURE(start);
        CAPTURE(stride);
        const uint32_t step = std::max(stride, kRowBytes);
        // Finds the place of byte i of the packed pixels. With start 1 and stride 18, byte 20 is
        // the fifth of the second row: 1 + 18 + 4 = 23.
        const auto at = [&, start = start](uint32_t i) {
            return start + i / kRowBytes * step + i % kRowBytes;
        };
        // The buffers end with the last pixel's last byte, without padding after the last row, so
        // code that counts a full stride for each row would run past them.
        std::vector<uint8_t> in(at(kRows * kRowBytes - 1) + 1), out(in.size(), 9), pixels;
        for (uint32_t i = 0; i < kRows * kRowBytes; i++)
            in[at(i)] = uint8_t(i * 37);
        IMO_BITMAP source = bitmap(&in[start], 2, 64, IMO_PLANE_16BIT);
        IMO_BITMAP destination = bitmap(&out[start], 2, 64, IMO_PLANE_16BIT | IMO_PLANE_REVERSE);
        source.height = destination.height = kRows;
        source.planes[0].stride = destination.planes[0].stride = stride;
        REQUIRE(ImxCmmWorldApplyImageEx(world, &source, &destination) == 0);
        for (uint32_t i = 0; i < kRows * kRowBytes; i++)
            pixels.push_back(out[at(i)]);
        // The first layout, aligned and without gaps, sets the expectation for the others.
        if (expected.empty())
            expected = pixels;
        CHECK(pixels == expected);
    }
    CHECK(expected[0] == 9);  // the sample that is no colour
    // Byte 7 is the high byte of the last sample, red. It comes from the first source sample,
    // whose high byte is 1 * 37.
    CHECK(std::abs(expected[7] - 37) <= 1);
}

TEST_CASE("the ends of scRGB are exact") {
    Context context;
    ImxCmmWorld* world = context.make(builtIn("scRGB.icm"), builtIn("sRGB.icm"));
    // Bit c of `corner` sets channel c high: 5 is full red and blue without green. 4096 has to
    // become 0, and 12288 has to become 65535, within 60 unless all channels are low.
    for (uint32_t corner = 0; corner < 8; corner++) {
        CAPTURE(corner);
        IMO_COLOR from{}, to{};
        from.channels = to.channels = 3;
        from.flags = to.flags = IMO_COLOR_16BIT;
        for (uint32_t c = 0; c < 3; c++)
            from.samples16[c] = corner >> c & 1 ? 12288 : 4096;
        REQUIRE(ImxCmmWorldApplyColorEx(world, &from, &to) == 0);
        // The profile's colorants have five digits; black is free of them.
        for (uint32_t c = 0; c < 3; c++)
            CHECK(std::abs(to.samples16[c] - (corner >> c & 1 ? 65535 : 0)) <= (corner ? 60 : 0));
    }
}

TEST_CASE("a document with its size is a profile") {
    Context context;
    const std::string document = virtualSrgb();
    const ImxSource source = memory(document.data(), document.size());
    const uint8_t bgr[3] = {40, 90, 200};
    // Through its models, and through the tags that are made of them.
    for (ImxCmmWorld* world :
         {context.make(builtIn("sRGB.icm"), source), context.make(source, builtIn("sRGB.icm")),
          context.fromSrgb(source)}) {
        uint8_t rgb[3];
        // The document describes sRGB too, so the colour returns unchanged, only turned from blue
        // first to red first.
        CHECK(ImxCmmWorldApplyColor(world, bgr, rgb) == 0);
        CHECK(near(rgb, 200, 90, 40));
    }
}

TEST_CASE("gamut mappings come only from plain files in the one folder") {
    std::u16string temporary;
    REQUIRE(platformTemporaryFolder(temporary) == ERROR_SUCCESS);
    const std::string outer = platformNativePath(temporary), folder = outer + "maps";
    std::filesystem::create_directory(folder);
    for (const std::string& path : {outer + "outer", folder + "/map", folder + "/large"})
        std::ofstream(path) << mappingFile("PerceptualMapping", "0 0 0");
    // One byte more than 16 MiB. The file still begins with a valid mapping, so only its size can
    // rule it out.
    std::filesystem::resize_file(folder + "/large", (16 << 20) + 1);
    // Opening a pipe for reading waits until someone writes, so code that merely tried to open it
    // would hang here.
    REQUIRE(mkfifo((folder + "/pipe").c_str(), 0600) == 0);

    // The mapping sends colours to 0 0 0, so white turns black exactly when the named file was
    // used. When it is refused the world must still be made and convert, only without the mapping.
    const auto isMapped = [](const std::string& name) {
        const CmmProfilePtr profile = withDocuments(*loadProfile(kBuiltIn, "sRGB.icm"),
                                                    {virtualSrgb(), "", fileMapping(name)});
        CmmMemStream bytes(profile->size());
        REQUIRE(CmmProfileWrite(*profile, bytes) == CMM_OK);
        Context context;
        uint8_t color[3] = {255, 255, 255};
        ImxCmmWorld* world =
            context.make(builtIn("sRGB.icm"), memory(bytes.bytes().data(), bytes.bytes().size()));
        REQUIRE(ImxCmmWorldApplyColor(world, color, color) == 0);
        return color[0] == 0;
    };
    setenv(IMX_CMM_GAMUT_FOLDER_VARIABLE, folder.c_str(), 1);
    CHECK(isMapped("map"));
    // These names lead out of the folder with either slash or an absolute path, or name no plain
    // file of acceptable size. The one with a zero inside needs its explicit length: cut at the
    // zero it would be "map", which exists.
    for (const std::string& name : std::vector<std::string>{
             "../outer", "..\\outer", outer + "outer", {"map\0x", 5}, "..", "", "pipe", "large"}) {
        CAPTURE(name);
        CHECK_FALSE(isMapped(name));
    }
    // Without the variable there is no folder, so a name that worked before must fail now, and the
    // full path doesn't help either.
    unsetenv(IMX_CMM_GAMUT_FOLDER_VARIABLE);
    CHECK_FALSE(isMapped("map"));
    CHECK_FALSE(isMapped(folder + "/map"));
    std::filesystem::remove_all(folder);
}
