#include "resource_parts/font.h"

#include <doctest/doctest.h>

#include "config/device_font.h"
#include "config/test_configuration.h"
#include "package/test_package.h"

namespace {

constexpr char16_t name[] = u"/Resources/0123ABCD-0000-0000-0000-00000000BEEF.odttf";

std::string fontData() {
    std::string data(70, '\0');
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<char>(i);
    return data;
}

std::string obfuscated() {
    // The key is the hex digits of name, taken in pairs from the end: BEEF gives EF, BE, and the
    // leading 0123ABCD comes last as CD, AB, 23, 01. Its 16 bytes are used twice, so byte 16
    // becomes 0x10 ^ 0xEF = 0xFF.
    static constexpr uint8_t key[] = {0xEF, 0xBE, 0, 0, 0,    0,    0,    0,
                                      0,    0,    0, 0, 0xCD, 0xAB, 0x23, 0x01};
    std::string data = fontData();
    for (size_t i = 0; i < 32; ++i)
        data[i] ^= static_cast<char>(key[i % 16]);
    return data;
}

}  // namespace

TEST_CASE("obfuscated fonts are read plain, in any order") {
    TestPackage test(Contents{{platformNarrow(name + 1), obfuscated()}});
    xpsFont font(name, opcKindObfuscatedFont, &test.package);
    const auto stream = font.openStream(opcOpenRead | opcOpenRandom);
    REQUIRE(stream);
    char bytes[70];
    uint32_t got = 0;
    // Peek may give fewer than 40 bytes, so what came is compared, and the check of got keeps an
    // empty answer from passing.
    CHECK(stream->peek(bytes, 40, &got));
    CHECK(std::string_view(bytes, got) == fontData().substr(0, got));
    CHECK(got > 0);
    CHECK(readWhole(*stream, 9) == fontData());
    CHECK(stream->seek(28, cmnFromBegin) == 28);
    CHECK(stream->readAll(bytes, 10));
    CHECK(std::string_view(bytes, 10) == fontData().substr(28, 10));
    CHECK(font.load());
    CHECK_FALSE(font.deviceFontName());
}

TEST_CASE("an obfuscated font is written for its new name") {
    TestPackage test(Contents{{platformNarrow(name + 1), obfuscated()}});
    const auto file = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip output(file.get(), opcOpenWrite, {});
    opcPackage target(output, nullptr, test.table, test.namespaces, &test.log, nullptr);
    xpsFont font(name, opcKindObfuscatedFont, &test.package);
    const cmnString renamed = font.makeName(1);
    // Set before write, which must then use the key in the new name, while the source still needs
    // the old one.
    font.setName(renamed);
    CHECK(font.write(target));
    CHECK(output.finish());

    opcArchiveZip written(file.get(), opcOpenRead, {});
    const std::string raw = readWhole(*written.partOpen(renamed));
    CHECK(raw != fontData());
    CHECK(raw.substr(32) == fontData().substr(32));
    opcPackage copy(written, nullptr, test.table, test.namespaces, &test.log, nullptr);
    xpsFont again(renamed.c_str(), opcKindObfuscatedFont, &copy);
    CHECK(readWhole(*again.openStream(opcOpenRead)) == fontData());
}

TEST_CASE("names of obfuscated fonts must hold a key") {
    TestPackage test(Contents{{"a", ""}});
    const auto good = [&](const char16_t* fontName) {
        try {
            const xpsFont font(fontName, opcKindObfuscatedFont, &test.package);
            return true;
        } catch (const cmnException&) {
            return false;
        }
    };
    CHECK(good(u"/0123456789abcdef.odttf"));
    CHECK(good(u"/0123456789ABCDEF0123456789ABCDEF"));
    CHECK_FALSE(good(u"/Resources/font.odttf"));
    // Fifteen digits are too few, and sixteen followed by a g are refused too.
    CHECK_FALSE(good(u"/0123456789abcde.odttf"));
    CHECK_FALSE(good(u"/0123456789abcdefg.odttf"));
}

TEST_CASE(
    "fonts that the printer has are found by name, or by what they say "
    "of themselves") {
    struct Printer : TestConfiguration {
        using TestConfiguration::TestConfiguration;
        uint32_t deviceFontCount() const override { return 1; }
        std::u16string_view fontSubstitute(std::u16string_view font) const override {
            return font == u"DejaVu Sans Bold" ? u"Heavy" : u"";
        }
        const cfgDevFont* deviceFontFind(const cfgDevFont* wanted) const override {
            return wanted->faceName == u"DejaVu Sans" && !wanted->bold ? &plain : nullptr;
        }
        cfgDevFont plain;
    };
    cfgSettings settings;
    settings.xpsProcessFlag = 0;
    Printer printer(settings);
    printer.plain.deviceId = cmnString(u"Plain");
    TestPackage test(Contents{{"a", ""}});
    opcPackage package(test.archive, &printer, test.table, test.namespaces, &test.log, nullptr);
    const auto nameOf = [&](const char* file) -> std::u16string {
        const auto stream = cmnMake<cmnFileStream>(platformWide(file), cmnRead);
        xpsFont font(u"/font", opcKindFont, &package, stream.get());
        if (!font.load())
            return u"(failed)";
        // The name points into font, so it is copied into the returned string before font is
        // destroyed.
        return font.deviceFontName() ? font.deviceFontName() : u"(none)";
    };
    const std::string folder = "/usr/share/fonts/truetype/dejavu/";
    // The bold face is caught by fontSubstitute; the regular one gets an empty answer there and is
    // matched by deviceFontFind; the mono face is matched by neither.
    CHECK(nameOf((folder + "DejaVuSans-Bold.ttf").c_str()) == u"Heavy");
    CHECK(nameOf((folder + "DejaVuSans.ttf").c_str()) == u"Plain");
    CHECK(nameOf((folder + "DejaVuSansMono.ttf").c_str()) == u"(none)");
    CHECK(test.log.empty());
    CHECK(nameOf("/etc/hostname") == u"(failed)");
    CHECK(test.log.count() == 1);
}
