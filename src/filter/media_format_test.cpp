#include "filter/media_format.h"

#include <doctest/doctest.h>

#include "bitmap/output.h"
#include "config/test_configuration.h"
#include "ticket/test_ticket.h"
#include "xps/page.h"

namespace {

struct Sheet {
    explicit Sheet(const cmnVec2& size, uint32_t orientation = 0, const std::string& entries = "")
        : ticket(entries.empty() ? nullptr : &tickets.add(entries)),
          page(size, orientation, ticket, &tickets.package.package) {}

    bool accept(bool oriented = false) {
        query = rovMediaAsk(page, ticket, {600, 600}, oriented);
        answer = rovMediaBuiltIn(query.info);
        return take();
    }
    bool take() { return rovMediaAccept(query, answer, ticket, configuration, false, media); }

    TicketTest tickets;
    ptTicket* ticket;
    xpsPage page;
    TestConfiguration configuration;
    rovMediaQuery query;
    IMO_MEDIAFORMAT answer;
    pntMedia media;
};

}  // namespace

TEST_CASE("sheets in device pixels") {
    Sheet a4({793.76f, 1122.56f});
    REQUIRE(a4.accept());
    CHECK(a4.query.info.mediaSize[0] == 8268);
    CHECK(a4.query.info.mediaSize[1] == 11693);
    CHECK(a4.query.info.inputBin == 7);
    CHECK(std::string(a4.query.info.mediaType) == "Plain");
    CHECK(a4.media.width == 4961);
    CHECK(a4.media.height == 7016);
    CHECK(!a4.media.landscape);

    // The page lies across, its sheet runs upright unless the device wants it otherwise.
    Sheet letter({816, 1056}, 1);
    letter.configuration.margins = {96, 0, 0, 48};
    REQUIRE(letter.accept());
    CHECK(letter.media.width == 5100);
    CHECK(letter.media.height == 6600);
    CHECK(letter.media.printable == cmnRectInt{600, 0, 5100, 6300});
    REQUIRE(letter.accept(true));
    CHECK(letter.query.info.mediaSize[0] == 11000);
    letter.answer.orientation = 2;
    REQUIRE(letter.take());
    CHECK(letter.media.width == 6600);
    CHECK(letter.media.landscape);
    CHECK(letter.media.printable == cmnRectInt{0, 0, 6300, 4500});
}

TEST_CASE("media settings of a ticket") {
    const std::string type = "Glossy ééééééééééééééé";  // the 31st byte is the first half of an é
    Sheet sheet(
        {816, 1056}, 0,
        F("psk:PageResolution",
          O("x", S("psk:ResolutionX", V(300)) + S("psk:ResolutionY", V(1200)))) +
            F("psk:PageMediaType", O("psk:Photo", P("kel:SelectionString", V("string", type)))) +
            F("psk:DocumentDuplex", O("psk:TwoSidedShortEdge")));
    REQUIRE(sheet.accept());
    CHECK(sheet.media.xRes == 300);
    CHECK(sheet.media.yRes == 1200);
    CHECK(sheet.media.width == 2550);
    CHECK(sheet.media.height == 13200);
    CHECK(sheet.media.duplex == IMO_DUPLEX_SHORT);
    CHECK(std::string(sheet.media.mediaType) == type.substr(0, 31));
}

TEST_CASE("answers that can't be used change nothing") {
    Sheet sheet({816, 1056});
    REQUIRE(sheet.accept());
    const IMO_MEDIAFORMAT good = sheet.answer;
    using Change = void (*)(IMO_MEDIAFORMAT&);
    const Change changes[] = {
        [](IMO_MEDIAFORMAT& a) { a.flags = 0; },
        [](IMO_MEDIAFORMAT& a) { a.flags |= IMO_MEDIA_FORMAT_GRAY; },  // which has no planes
        [](IMO_MEDIAFORMAT& a) { a.resolution[1] = 0; },
        [](IMO_MEDIAFORMAT& a) { a.resolution[0] = 0x80000000; },
        [](IMO_MEDIAFORMAT& a) { a.resolution[0] = 0x7FFFFFFF; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.bitsPerPixel = 0; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.bitsPerPixel = 64; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.planeCount = 9; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.planes[0].bitsPerPixel = 0; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.planes[0].bitsPerPixel = 5; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.planes[0].resolution[0] = -1; },
        [](IMO_MEDIAFORMAT& a) { a.colorFormat.flags |= IMO_FORMAT_16BIT; },
    };
    for (const Change change : changes) {
        CAPTURE(&change - changes);
        sheet.answer = good;
        change(sheet.answer);
        CHECK(!sheet.take());
        CHECK(sheet.media.width == 5100);
    }
    Sheet narrow({0.01f, 1056});
    CHECK(!narrow.accept());
}

TEST_CASE("pixel formats of the device") {
    Sheet sheet({816, 1056});
    REQUIRE(sheet.accept());
    const pntPlaneFormat_t& pixel = sheet.media.colorBand.planes[0];
    CHECK(pixel.channels == 3);
    CHECK(pixel.flags == (pntPlaneWhiteOnes | pntPlaneReversed));
    CHECK(sheet.media.grayBand.id == pntFormatBandColor);  // no other to be had

    IMO_FORMAT& format = sheet.answer.grayFormat;
    format = {};
    format.bitsPerPixel = 4;  // less than a sample
    format.planeCount = 2;
    format.planes[0].bitsPerPixel = format.planes[1].bitsPerPixel = 1;
    format.planes[1].resolution[0] = format.planes[1].resolution[1] = 300;
    sheet.answer.flags = IMO_MEDIA_FORMAT_GRAY;
    REQUIRE(sheet.take());
    CHECK(sheet.media.colorDevice.id == pntFormatDeviceGray);
    CHECK(sheet.media.grayDevice.planes[0].channels == 1);
    CHECK(sheet.media.grayBand.flags == pntFormatMixedRes);
    CHECK(sheet.media.grayBand.planes[0].flags == pntPlaneBlackOnes);
    CHECK(sheet.media.grayBand.planes[1].xRes == 300);
}
