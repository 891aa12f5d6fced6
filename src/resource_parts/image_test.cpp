/*
 * Tests how image parts tell a format from the data, refuse rectangles and buffers that don't fit,
 * hand out embedded profiles and keep a decoder open between bands, and which parts the factory
 * makes. Apart from the byte strings written here, input comes from command line tools such as
 * cjpeg and pnmtopng, run in a TestFolder, whose files TestImages opens. Refusals show as false,
 * null or a general kind, and several tests compare the log afterwards, so another failing call
 * there changes the expected text or count.
 */
#include "resource_parts/test_images.h"

#include "resource_parts/factory.h"

TEST_CASE("the format of an image is told by its data") {
    TestLog log;
    // Data with a NUL in it needs the explicit length used below; without it "II\x2A\0" would be a
    // view of 3 bytes.
    const auto detect = [](std::string_view data) {
        cmnStreamMem stream(data);
        return xpsImage::TypeDetect(stream);
    };
    CHECK(detect({"\xFF\xD8\xFF\xE0..JFIF\0.", 12}) == opcKindJpeg);
    CHECK(detect({"\xFF\xD8\xFF\xE1..Exif\0.", 12}) == opcKindJpeg);
    // The JPEG start marker alone is not enough: with an Adobe segment in place of JFIF or Exif
    // the kind stays general, and the log gets a line.
    CHECK(detect({"\xFF\xD8\xFF\xEE..Adobe.", 12}) == opcKindImage);
    CHECK(detect("\x89PNG\r\n\x1A\n") == opcKindPng);
    CHECK(detect({"II\x2A\0", 4}) == opcKindTiff);
    CHECK(detect({"MM\0\x2A", 4}) == opcKindTiff);
    // Byte order and the number 42 have to agree: after MM it is 00 2A, so 2A 00 is refused.
    CHECK(detect({"MM\x2A\0", 4}) == opcKindImage);
    CHECK(detect("II\xBC\1") == opcKindJpegXr);
    CHECK(detect("GIF89a") == opcKindImage);
    CHECK(log.text() ==
          "Unrecognized image format\nUnrecognized image format\n"
          "Unrecognized image format\n");
}

TEST_CASE("a decode checks its rectangle and its memory") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(33, 9, 3, 255)));
    REQUIRE(folder.run("pnmtopng -transparent=white -force in.pnm > a.png 2> log"));
    const auto image = images.open(opcKindPng, folder.read("a.png"));
    uint64_t size = 0;
    CHECK(image->imageSize(size));
    // A row is 33 * 3 = 99 bytes, counted here as 100; decode itself is content with 99, as the
    // first check below shows.
    CHECK(size == 100 * 9);
    std::vector<uint8_t> bytes(2000);
    // A stride of 0 means rows without gaps. Alpha goes to the end of the same vector, 5 bytes a
    // row for 33 pixels of one bit.
    const auto good = [&](cmnRectInt r, uint64_t room, uint64_t stride, uint64_t alphaRoom = 0) {
        return image->decode(r, {bytes.data(), room, stride},
                             {alphaRoom ? bytes.data() + 1900 : nullptr, alphaRoom, 5});
    };
    CHECK(good({0, 0, 33, 9}, 99 * 9, 0));
    CHECK_FALSE(good({0, 0, 33, 9}, 99 * 9 - 1, 0));
    CHECK_FALSE(good({0, 0, 33, 9}, 2000, 98));
    // Eight strides of 2^62 make 2^65, which wraps to 0 in 64 bits, so a plain multiplication
    // would find this buffer large enough.
    CHECK_FALSE(good({0, 0, 33, 9}, 99 * 9, uint64_t{1} << 62));
    CHECK_FALSE(good({0, 0, 34, 9}, 2000, 0));
    CHECK_FALSE(good({-1, 0, 3, 9}, 2000, 0));
    CHECK_FALSE(good({0, 5, 33, 5}, 2000, 0));
    // 9 rows of 5 bytes: 45 bytes of alpha just suffice, 44 don't.
    CHECK(good({0, 0, 33, 9}, 99 * 9, 0, 45));
    CHECK_FALSE(good({0, 0, 33, 9}, 99 * 9, 0, 44));
    // One event for each of the seven refusals above.
    CHECK(images.log.count() == 7);
}

TEST_CASE("embedded profiles come out as they went in") {
    const std::string profile = "/usr/share/color/icc/ITULab.icc";  // several JPEG markers long
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(33, 9, 3, 255)));
    REQUIRE(folder.run("cp " + profile +
                       " p.icc && cjpeg in.pnm > a.jpg && pnmtopng in.pnm > a.png "
                       "2> log && pamtotiff -truecolor in.pnm > a.tif 2> log && "
                       "exiftool -q '-icc_profile<=p.icc' a.jpg a.png a.tif 2> log"));
    const struct {
        uint32_t kind;
        const char* name;
    } files[] = {{opcKindJpeg, "a.jpg"}, {opcKindPng, "a.png"}, {opcKindTiff, "a.tif"}};
    xpsProfile* first = nullptr;
    for (const auto& [kind, name] : files) {
        INFO(std::string(name));
        const auto image = images.open(kind, folder.read(name));
        // The extra parentheses keep doctest from printing two binary profiles when they differ.
        CHECK((profileOf(*image) == folder.read("p.icc")));
        // One part serves all images with this profile.
        if (!first)
            first = image->embeddedProfile();
        CHECK(image->embeddedProfile() == first);
    }
}

TEST_CASE("a decoder stays open between bands; one that was closed begins again") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(64, 640, 3, 255)));
    REQUIRE(folder.run("cjpeg -quality 95 in.pnm > a.jpg"));
    const auto image = images.open(opcKindJpeg, folder.read("a.jpg"));
    const Decoded whole = decodeWhole(*image);
    for (int32_t y = 0; y < 640; y += 64) {
        // No decoder is open at 0, since decodeWhole reached the last row, nor at 192, since
        // release(0) closed it after the band at 128.
        CHECK((image->decoderMemory() != 0) == (y != 0 && y != 192));
        Decoded band;
        REQUIRE(decode(*image, {0, y, 64, y + 64}, band));
        CHECK(std::equal(band.pixels.begin(), band.pixels.end() - 3,
                         &whole.pixels[y * whole.stride]));
        if (y == 128)
            image->release(0);
    }
    CHECK(image->decoderMemory() == 0);
}

TEST_CASE("the factory makes resource parts") {
    TestImages images;
    xpsPartFactory factory;
    const auto kindOver = [&](uint32_t kind, std::string_view data) {
        const auto stream = cmnMake<cmnStreamMem>(data);
        // release() gives up ownership, so the part is deleted below; a null one does no harm
        // there.
        opcPart* part = factory.createStream(u"/x", stream.get(), kind, &images.package).release();
        const uint32_t made = part ? part->kind() : opcKindUnknown;
        delete part;
        return made;
    };
    CHECK(kindOver(opcKindImage, {"II\x2A\0", 4}) == opcKindTiff);
    CHECK(kindOver(opcKindImage, "GIF89a") == opcKindUnknown);
    CHECK(kindOver(opcKindObfuscatedFont, "") == opcKindUnknown);
    CHECK(kindOver(opcKindFont, "") == opcKindFont);
    CHECK(kindOver(opcKindFixedPage, "") == opcKindUnknown);
    CHECK(images.log.text() ==
          "Unrecognized image format\n"
          "Unable to determine image type from stream; uri: /x\n");
    CHECK_FALSE(factory.create(u"/font.odttf", opcKindObfuscatedFont, &images.package));
    // Neither the parts made over streams nor the refused font were added to the package.
    CHECK(images.package.parts.count() == 0);
    CHECK(factory.create(u"/a.icc", opcKindProfile, &images.package)->kind() == opcKindProfile);
    // create() adds its part to the package, where the name is found whatever its case.
    CHECK(images.package.parts.find(u"/A.icc"));
    CHECK(factory.create(u"/s", opcKindSignatureOrigin, &images.package));
}
