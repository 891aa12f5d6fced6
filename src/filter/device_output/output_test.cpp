// The output against a module that a test makes up. Whole jobs are in tests/device_jobs_test.cpp.

#include "filter/device_output/output.h"

#include <doctest/doctest.h>

#include <cstring>
#include <map>

#include "config/test_configuration.h"
#include "filter/device_output/band_output.h"
#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "foundation/progress.h"
#include "raster/color_encode.h"
#include "raster/texture.h"
#include "ticket/test_ticket.h"
#include "xps/page.h"

namespace {

// A module: what it offers and answers is filled in before the output is opened.
struct Module : imoProvider {
    ImoFunctionTable functions{};
    std::map<uint32_t, std::vector<int32_t>> answers;          // other questions aren't answered
    int32_t newer = IMO_ERR_SUCCESS, older = IMO_ERR_SUCCESS;  // what the start answers
    int starts = 0, ends = 0;

    Module() { functions.query = query; }
    int32_t InitializeEx(const char*, const ImxCallbackTable*, void* host, ImoFunctionTable* table,
                         void** module) override {
        table->band = [](void*, const IMO_BITMAP*) { return 0; };  // must not stay
        return newer == IMO_ERR_SUCCESS ? Initialize("", host, table, module) : newer;
    }
    int32_t Initialize(const char*, void*, ImoFunctionTable* table, void** module) override {
        CHECK((newer == IMO_ERR_SUCCESS || !table->band));
        ++starts;
        *table = functions;
        *module = this;
        return older;
    }
    int32_t Deinitialize(void* module) override {
        CHECK(module == this);
        ++ends;
        return IMO_ERR_SUCCESS;
    }
    static int32_t query(void* module, uint32_t code, uint32_t, const void*, uint32_t* size,
                         void* answer) {
        const auto& answers = static_cast<Module*>(module)->answers;
        const auto found = answers.find(code);
        if (found == answers.end())
            return IMO_ERR_BADQUERY;
        const std::vector<int32_t>& words = found->second;
        if (words.size() == 1 && words[0] < 0)
            return words[0];
        REQUIRE(words.size() * 4 <= *size);
        std::memcpy(answer, words.data(), words.size() * 4);
        return IMO_ERR_SUCCESS;
    }
};

struct Run {
    rovJobOut& open() {
        output.reset();
        output = rovOutCreate(memory, module, *data, configuration, progress);
        output->media.width = output->media.height = 100;
        return *output;
    }

    Module module;
    TestConfiguration configuration;
    cmnProgress progress;
    pntMemMgr memory{1 << 24};
    cmnRef<cmnStream> data = cmnMake<cmnStreamMemGrow>();
    std::unique_ptr<rovJobOut> output;
};

pntFormat_t formatOf(uint32_t id, uint32_t space, uint32_t bits, uint32_t channels) {
    pntFormat_t format;
    format.id = id;
    format.colorSpace = space;
    format.planeCount = 1;
    format.planes[0].bits = static_cast<uint16_t>(bits);
    format.planes[0].channels = static_cast<uint8_t>(channels);
    return format;
}

pntColor_t colorOf(std::initializer_list<uint8_t> samples, uint32_t flags = pntColor8Bit) {
    pntColor_t color;
    color.channels = static_cast<uint8_t>(samples.size());
    color.flags = static_cast<uint16_t>(flags);
    std::copy(samples.begin(), samples.end(), color.samples);
    return color;
}

}  // namespace

TEST_CASE("a device module starts in one of two ways, and ends once") {
    const struct {
        int32_t newer, older, caps;
        const char* failure;
    } cases[] = {
        {0, 0, 0, ""},
        {IMO_ERR_UNSUPPORTED, 0, 0, ""},
        {IMO_ERR_UNSUPPORTED, -7, 0, "OEM Customization Module failed to initialize; err: -7"},
        {-3, 0, 0, "OEM Customization Module failed to initialize; err: -3"},
        {0, 0, -4, "Query of capabilities failed; err: -4"},
    };
    for (const auto& [newer, older, caps, failure] : cases) {
        CAPTURE(failure);
        Run run;
        run.module.newer = newer;
        run.module.older = older;
        run.module.answers[IMO_QUERY_CAPS] = {caps};
        std::string text;
        try {
            run.open();
        } catch (const cmnException& exception) {
            text = exception.message();
        }
        run.output.reset();
        CHECK(text == failure);
        CHECK(run.module.ends == (text.starts_with("OEM") ? 0 : 1));
    }
}

TEST_CASE("capabilities imply others") {
    constexpr int32_t kEdges =
        IMO_CAPS_TRIM_LEFT | IMO_CAPS_TRIM_TOP | IMO_CAPS_TRIM_RIGHT | IMO_CAPS_TRIM_BOTTOM;
    const struct {
        int32_t caps;
        bool trims, skips;
        cmnRectInt side;  // for content of 10,20,30,40 on paper with margins of 5
    } cases[] = {
        {0, false, false, {0, 0, 100, 100}},
        {IMO_CAPS_TRIM_BAND_TO_CONTENT, true, true, {10, 20, 30, 40}},
        {IMO_CAPS_TRIM_SIDE_TO_CONTENT, false, false, {10, 20, 30, 40}},
        {IMO_CAPS_TRIM_SIDE_TO_CONTENT | kEdges, true, true, {10, 20, 30, 40}},
        {IMO_CAPS_TRIM_SIDE_TO_PRINTABLE, false, false, {5, 5, 95, 95}},
        {IMO_CAPS_TRIM_SIDE_TO_PRINTABLE | IMO_CAPS_TRIM_TOP, false, false, {5, 20, 95, 95}},
        {IMO_CAPS_TRIM_LEFT | IMO_CAPS_TRIM_BOTTOM, false, false, {5, 0, 100, 95}},
        {kEdges, false, false, {5, 5, 95, 95}},
    };
    TicketTest tickets;
    xpsPage page({100, 100}, 0, nullptr, &tickets.package.package);
    for (const auto& [caps, trims, skips, side] : cases) {
        CAPTURE(caps);
        Run run;
        run.module.answers[IMO_QUERY_CAPS] = {caps};
        rovJobOut& output = run.open();
        REQUIRE(output.jobBegin(nullptr, 1, 0));
        output.media.printable = {5, 5, 95, 95};
        cmnRectInt rect{10, 20, 30, 40};
        REQUIRE(output.sideBegin(page, nullptr, true, rect));
        CHECK(rect == side);
        CHECK(output.trimsToContent() == trims);
        CHECK(output.hasBandSkip() == skips);
    }
}

TEST_CASE("the device moves the edges of what is drawn") {
    const struct {
        int32_t caps;
        uint32_t question;
        std::vector<int32_t> answer;
        cmnRectInt expected;
        uint32_t status;
    } cases[] = {
        {IMO_CAPS_TRIM_ALIGN, IMO_QUERY_TRIM_ALIGNMENT, {8, 8, 8, 8}, {0, 0, 24, 24}, 0},
        {IMO_CAPS_TRIM_ALIGN, IMO_QUERY_TRIM_ALIGNMENT, {8, 8, 0, 8}, {3, 5, 17, 21}, 4},
        {IMO_CAPS_TRIM_ALIGN,
         IMO_QUERY_TRIM_ALIGNMENT,
         {1, 1, INT32_MAX, 7},
         {3, 5, INT32_MAX, 21},
         0},
        {IMO_CAPS_TRIM_ALIGN, 0, {}, {3, 5, 17, 21}, 0},
        {IMO_CAPS_TRIM_OVERRIDE, IMO_QUERY_TRIM_OVERRIDE, {1, 2, 50, 60}, {1, 2, 50, 60}, 0},
        {IMO_CAPS_TRIM_OVERRIDE, IMO_QUERY_TRIM_OVERRIDE, {9, 2, 9, 60}, {3, 5, 17, 21}, 4},
    };
    for (const auto& [caps, question, answer, expected, status] : cases) {
        Run run;
        run.module.answers[IMO_QUERY_CAPS] = {caps | IMO_CAPS_TRIM_BAND_TO_CONTENT};
        run.module.answers[question] = answer;
        rovJobOut& output = run.open();
        cmnRectInt rect{0, 0, 100, 100};
        output.trimRect({3, 5, 17, 21}, rect);
        CHECK(rect == expected);
        CHECK(output.status == status);
    }
}

TEST_CASE("a ticket's data for the device") {
    const auto data = [](const std::string& type, const std::string& a, const std::string& b) {
        return P("kel:DocumentStartOCMData",
                 P("kel:DataType", V(type)) + P("kel:OCMData0", V(a)) + P("kel:OCMData1", V(b)));
    };
    const struct {
        std::string entry, expected;
    } cases[] = {
        {data("String", "a", "b"), std::string("a\0b\0\0", 5)},
        {data("BinaryBase64", "QUJD", "QUJ"), "ABC"},
        {data("BinaryBase64", "", "QQ=="), "A"},
        {data("BinaryBase64", "QU\r\nJD ", "\tQUJ\n"), "ABC"},
        {data("BinaryBase64", "QUJD\nREVGRw==\n", "SE\nk=\n"), "ABCDEFGHI"},
        {data("BinaryBase64", "", ""), ""},
    };
    for (const auto& [entry, expected] : cases) {
        TicketTest tickets;
        static std::string got;
        Run run;
        run.module.functions.documentBegin = [](void*, const char* comment, uint32_t, uint32_t,
                                                uint32_t copies, uint32_t size, const void* bytes) {
            CHECK(std::string(comment).starts_with("<Unknown> "));
            CHECK(copies == 3);
            CHECK((size == 0) == !bytes);
            got.assign(static_cast<const char*>(bytes), size);
            return int32_t{IMO_ERR_SUCCESS};
        };
        CHECK(run.open().documentBegin(&tickets.add(entry), true, 3));
        CHECK(got == expected);
    }
}

TEST_CASE("colours for modules with older functions, and without any") {
    Run run;
    const pntColor_t rgb = colorOf({10, 20, 30});
    for (const bool converts : {false, true}) {
        if (converts) {
            run.module.functions.convertColor = [](void*, uint32_t, uint8_t* hints, uint32_t count,
                                                   const uint8_t* from, uint8_t* to) {
                CHECK(count == 1);
                CHECK(*hints == (IMO_CLRHINT_GRAPHICS | IMO_CLRHINT_IMAGE_BW));
                *hints = IMO_CLRHINT_TEXT;
                for (int i = 0; i < 4; ++i)
                    to[i] = i < 3 ? uint8_t(from[i] + 1) : 99;
                return int32_t{IMO_ERR_SUCCESS};
            };
        }
        // Three of four don't count.
        run.module.functions.convertColorEx = [](void*, uint32_t, const IMO_COLOR*, uint32_t,
                                                 IMO_COLOR*, IMO_OBJINFO*) {
            return int32_t{IMO_ERR_UNSPECIFIED};
        };
        run.module.functions.profileAdd = [](void*, uint32_t, uint32_t, const void*) {
            return int32_t{IMO_ERR_UNSPECIFIED};
        };
        run.module.functions.profileRemove = [](void*, uint32_t) { return int32_t{0}; };
        rovJobOut& output = run.open();
        output.media.colorDevice = formatOf(pntFormatDeviceColor, pntSpaceDevice, 32, 4);
        pntColor_t device = colorOf({0, 0, 0, 0});
        uint32_t hints = IMO_HINT_TYPE_GRAPHICS | IMO_HINT_INFO_THINLINE;
        REQUIRE(output.convertColor(pntSpaceSrgb, rgb, pntSpaceDevice, device, {}, hints));
        CHECK(device.channels == (converts ? 4 : 3));
        CHECK(device.samples[0] == (converts ? 31 : 30));
        CHECK(device.samples[3] == (converts ? 99 : 0));
        CHECK((hints & IMO_HINT_TYPE_TEXT) == converts);
    }
}

TEST_CASE("textures from the device") {
    static IMO_TEXTURE made;
    static uint8_t pixels[64];
    Run run;
    run.module.functions.solidTextureEx = [](void*, uint32_t, const IMO_COLOR*, IMO_TEXTURE* out,
                                             IMO_OBJINFO*) {
        *out = made;
        return int32_t{IMO_ERR_SUCCESS};
    };
    rovJobOut& output = run.open();
    const pntFormat_t format = formatOf(pntFormatBandColor, pntSpaceDevice, 1, 1);
    std::unique_ptr<pntTexture> texture;
    uint32_t hints = 0;
    const auto ask = [&](uint32_t flags, void* memory, uint32_t stride, uint32_t planes = 1) {
        made = {};
        made.planeCount = planes;
        made.planes[0].flags = static_cast<uint16_t>(flags);
        made.planes[0].width = 32;
        made.planes[0].height = 8;
        made.planes[0].stride = stride;
        made.planes[0].data = memory;
        texture.reset();
        return output.solidTexture(pntSpaceDevice, colorOf({5}), hints, format, {}, texture);
    };
    // Memory that becomes the system's goes with the texture, or at once.
    REQUIRE(ask(0, output.memAlloc(32), 4));
    CHECK(texture->width == 32);
    CHECK(!texture->isCacheExempt());
    CHECK(!ask(0, output.memAlloc(32), 3));
    CHECK(!ask(0, output.memAlloc(32), 4, 9));
    CHECK(output.status == pntOutUnspecified);
    CHECK(!ask(0, nullptr, 4));
    CHECK(!ask(0, nullptr, 4, 0));

    REQUIRE(ask(IMO_PLANE_STATIC_MEM, pixels, 4));
    CHECK(texture->isCacheExempt());
    REQUIRE(ask(IMO_PLANE_ERASURE, pixels, 4));
    CHECK(texture->planes[0].isWhite());
    REQUIRE(ask(IMO_PLANE_IMMEDIATE, pixels, 4));
    CHECK(texture->planes[0].isSolid());
    CHECK_THROWS_AS(texture->resize(1, 1), cmnException);
    texture.reset();

    // Without the function only sRGB of 24 bits has textures.
    run.module.functions.solidTextureEx = nullptr;
    rovJobOut& plain = run.open();
    CHECK(!plain.solidTexture(pntSpaceDevice, colorOf({5}), hints, format, {}, texture));
    CHECK(plain.status == pntOutUnsupported);
    const pntFormat_t srgb = formatOf(pntFormatBandColor, pntSpaceSrgb, 24, 3);
    REQUIRE(plain.solidTexture(pntSpaceSrgb, colorOf({1, 2, 3}), hints, srgb, {}, texture));
    CHECK(std::memcmp(texture->planes[0].solid, "\1\2\3", 4) == 0);
}

TEST_CASE("printer data") {
    // Takes a few bytes at a time, up to a limit.
    struct Slow : cmnStreamMemGrow {
        bool write(const void* buffer, uint32_t n, uint32_t* put) override {
            return cmnStreamMemGrow::write(buffer, std::min({n, 3u, 10 - uint32_t(text().size())}),
                                           put);
        }
    };
    Run run;
    const auto slow = cmnMake<Slow>();
    run.data = slow;
    rovJobOut& output = run.open();
    CHECK(output.jobDataWrite("0123456", 7));
    CHECK(output.jobDataWrite(nullptr, 0));
    CHECK(slow->text() == "0123456");
    CHECK(!output.jobDataWrite("789a", 4));
    CHECK(output.status == pntOutWriteFailure);
}

TEST_CASE("memory for bands") {
    Run run;
    rovJobOut& output = run.open();
    void* const first = output.bandAlloc(1000, 12);
    REQUIRE(first);
    CHECK(reinterpret_cast<uintptr_t>(first) % 4096 == 0);
    void* const second = output.bandAlloc(1000, 4);
    CHECK(second != first);
    output.bandFree(first);
    CHECK(output.bandAlloc(500, 4) == first);  // goes round
    CHECK(output.bandAlloc(UINT64_MAX - 10, 4) == nullptr);
    output.bandFree(first);
    output.bandFree(second);
}
