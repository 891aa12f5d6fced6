// The recording module itself, driven as the system would.

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>
#include <string>

#include "device/imo.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/path.h"

namespace {

// Drives the recorder through its exported entry points and the function table it returns, then
// checks return codes, answers, printer data and files. Host is the other end of the conversation:
// start passes the Host's own address, which the write callback casts back to append to data, so a
// Host must stay in place between start and end. The tests call through functions and handle,
// which start has the module fill. Nothing ends the module on destruction, so each test does that
// itself after a start that succeeded.
struct Host {
    std::string data;
    ImxCallbackTable callbacks{};
    platformModule module;
    ImoFunctionTable functions{};
    void* handle = nullptr;

    Host() {
        callbacks.size = sizeof callbacks;
        callbacks.jobDataWrite = [](void* host, const void* data, uint32_t size) -> int32_t {
            static_cast<Host*>(host)->data.append(static_cast<const char*>(data), size);
            return IMX_ERR_SUCCESS;
        };
        callbacks.textureAlloc = [](void*, uint32_t size) { return malloc(size); };
        callbacks.textureFree = [](void*, void* block) { free(block); };
        REQUIRE(module.load(platformWide(RECORDER)) == ERROR_SUCCESS);
    }
    // Callers pass temporaries, so the text is good only during the call. Another start overwrites
    // functions and handle, so end has to come before it.
    int32_t start(const std::string& text) {
        return module.entry<ImoInitializeExFunction>("ImoInitializeEx")(text.c_str(), &callbacks,
                                                                        this, &functions, &handle);
    }
    int32_t end() { return module.entry<ImoDeinitializeFunction>("ImoDeinitialize")(handle); }
};

// The band borrows pixels, which have to outlive it. Rows are padded to multiples of four bytes: 2
// pixels of 24 bits make (48 + 31) / 32 * 4 = 8 bytes.
IMO_BITMAP bandOf(uint8_t* pixels, int32_t y, uint32_t width, uint32_t height, uint32_t bits) {
    IMO_BITMAP band{};
    band.format = 1;
    band.y = y;
    band.width = width;
    band.height = height;
    band.planeCount = 1;
    band.planes[0].bitsPerPixel = uint8_t(bits);
    band.planes[0].flags = IMO_PLANE_REVERSE;
    band.planes[0].width = width;
    band.planes[0].height = height;
    band.planes[0].stride = (width * bits + 31) / 32 * 4;
    band.planes[0].data = pixels;
    return band;
}

// A file that can't be opened reads as an empty string, so its absence shows as a failed
// comparison.
std::string contentOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("A side's bands become one bitmap, its events the printer's data") {
    std::u16string folder;
    REQUIRE(platformTemporaryFolder(folder) == ERROR_SUCCESS);
    const std::string out = platformNarrow(folder);
    Host host;
    REQUIRE(host.start("out=" + out) == IMO_ERR_SUCCESS);
    const ImoFunctionTable& f = host.functions;
    IMO_JOBINFO job{};
    job.jobId = 7;
    f.jobBeginEx(host.handle, &job);
    IMO_SHEETINFO sheet{};
    f.sheetBeginEx(host.handle, &sheet);
    IMO_SIDEINFO side{};
    side.rect = {0, 0, 2, 3};
    f.sideBeginEx(host.handle, &side);
    // Each row has 6 bytes of pixels and 2 of padding, which must not reach the bitmap. As the
    // plane is marked reversed, the pixel 1, 2, 3 is expected as 3, 2, 1.
    uint8_t first[] = {1, 2, 3, 4, 5, 6, 0, 0, 7, 8, 9, 10, 11, 12, 0, 0};
    uint8_t second[] = {13, 14, 15, 16, 17, 18, 0, 0};
    IMO_BITMAP band = bandOf(first, 0, 2, 2, 24);
    CHECK(f.band(host.handle, &band) == IMO_ERR_SUCCESS);
    band = bandOf(second, 2, 2, 1, 24);
    CHECK(f.band(host.handle, &band) == IMO_ERR_SUCCESS);
    f.sideEnd(host.handle);
    f.jobEnd(host.handle);
    host.end();

    CHECK(contentOf(out + "job1-sheet1-side1.ppm") ==
          std::string("P6\n2 3\n255\n\3\2\1\6\5\4\11\10\7\14\13\12\17\16\15\22\21\20"));
    CHECK(host.data.starts_with("jobBeginEx flags=0x0 id=7 "));
    CHECK(host.data.ends_with("sideEnd bands=2\njobEnd\n"));
    // The file also records the closing call, which the printer's data, ending with jobEnd, does
    // not have.
    CHECK(contentOf(out + "calls.txt").ends_with("jobEnd\nImoDeinitialize\n"));
}

TEST_CASE("Calls fail when and as they are told to") {
    Host host;
    REQUIRE(host.start("fail=jobBeginEx:2:-12;fail=query.CAPS:0:-3;answer.OPTIONS=0x80;"
                       "unanswered=BAND_HEIGHT;without=notify;with=bands") == IMO_ERR_SUCCESS);
    const ImoFunctionTable& f = host.functions;
    IMO_JOBINFO job{};
    CHECK(f.jobBeginEx(host.handle, &job) == IMO_ERR_SUCCESS);
    // Only the second call fails, with the -12 given above; the third shows that the failure
    // doesn't stick.
    CHECK(f.jobBeginEx(host.handle, &job) == IMO_ERR_CANCEL);
    CHECK(f.jobBeginEx(host.handle, &job) == IMO_ERR_SUCCESS);
    uint32_t answer = 0, size = 4;
    CHECK(f.query(host.handle, IMO_QUERY_CAPS, 0, nullptr, &size, &answer) == IMO_ERR_OUTOFMEMORY);
    CHECK(f.query(host.handle, IMO_QUERY_OPTIONS, 0, nullptr, &size, &answer) == IMO_ERR_SUCCESS);
    CHECK(answer == IMO_OPTION_PRINT_TICKETS);
    CHECK(f.query(host.handle, IMO_QUERY_BAND_HEIGHT, 0, nullptr, &size, &answer) ==
          IMO_ERR_BADQUERY);
    // The 4 bytes offered are too few for this answer, and size comes back as the 8 it needs.
    CHECK(f.query(host.handle, IMO_QUERY_MANUAL_DUPLEX, 0, nullptr, &size, &answer) ==
          IMO_ERR_BUFTOOSMALL);
    CHECK(size == 8);
    CHECK_FALSE(bool(f.notify));

    void* memory = nullptr;
    REQUIRE(f.bandAlloc(host.handle, 100, 6, &memory) == IMO_ERR_SUCCESS);
    CHECK(uintptr_t(memory) % 64 == 0);
    CHECK(f.bandFree(host.handle, memory) == IMO_ERR_SUCCESS);
    CHECK(f.bandFree(host.handle, memory) == IMO_ERR_INVALIDPARAM);
    host.end();

    // The failure is set for call 1 and comes at once, although this module was initialised
    // before: counting starts anew with each start.
    CHECK(host.start("fail=ImoInitializeEx:1:-10") == IMO_ERR_UNSUPPORTED);
    CHECK(host.start("nonsense=1") == IMO_ERR_INVALIDPARAM);
}

TEST_CASE("Sides come back in the order told") {
    Host host;
    REQUIRE(host.start("order=1,b,0") == IMO_ERR_SUCCESS);
    struct {
        IMO_SIDEORDER head;
        IMO_SIDEENTRY sides[3];
    } input{{2, 2}, {}}, answer{};
    input.sides[1].copies = 9;
    input.sides[1].index = 1;
    // Room for two entries, while the order told makes three of them with its blank side. The
    // first call therefore fails and raises size to that of the whole answer. The second call
    // passes this size for the input too, which has storage for three entries, though its head
    // still counts two.
    uint32_t size = sizeof input.head + 2 * sizeof input.sides[0];
    const auto ask = [&] {
        return host.functions.query(host.handle, IMO_QUERY_SIDE_ORDER, size, &input, &size,
                                    &answer);
    };
    CHECK(ask() == IMO_ERR_BUFTOOSMALL);
    REQUIRE(size == sizeof answer);
    REQUIRE(ask() == IMO_ERR_SUCCESS);
    CHECK(answer.head.entryCount == 3);
    CHECK(answer.sides[0].index == 1);
    CHECK(answer.sides[0].copies == 9);
    CHECK(answer.sides[1].side == IMO_SIDE_BLANK);
    CHECK(answer.sides[2].index == 0);
    host.end();
}

TEST_CASE("Textures follow the device's format") {
    Host host;
    REQUIRE(host.start("format=cmyk4") == IMO_ERR_SUCCESS);
    IMO_COLOR color{};
    color.channels = 4;
    color.samples[0] = 255;
    color.samples[1] = 128;
    IMO_OBJINFO info{};
    IMO_TEXTURE texture{};
    REQUIRE(host.functions.solidTextureEx(host.handle, 6, &color, &texture, &info) ==
            IMO_ERR_SUCCESS);
    REQUIRE(texture.planeCount == 4);
    const int expected[] = {256, 128, 0, 0};  // inked pixels of the tile of 32 by 8
    for (int i = 0; i < 4; ++i) {
        const IMO_PLANE& plane = texture.planes[i];
        int inked = 0;
        // One bit is one pixel. The count takes in whole rows of the plane, so stray bits in any
        // padding would spoil it.
        for (uint32_t byte = 0; byte < plane.stride * plane.height; ++byte)
            inked += __builtin_popcount(static_cast<uint8_t*>(plane.data)[byte]);
        CHECK(inked == expected[i]);
        // Pairs with the malloc in Host's textureAlloc.
        free(plane.data);
    }
    host.end();
}
