/*
 * Tests profiles over made-up headers, with data from memory streams and from members of a test
 * package. The first case covers header reading and its events, the second the link to an owner
 * and the lookup of built-in profiles, the third the streams and the writing that profiles inherit
 * from opcPartManagedShell. The log counts in the first case add up, so its checks depend on their
 * order.
 */
#include "resource_parts/profile.h"

#include <doctest/doctest.h>

#include "package/test_package.h"

namespace {

// A header of zeros but for the size and the colour space. Two bytes of size are set, so it must
// be below 65536: 200 becomes 00 C8, 3144 becomes 0C 48.
std::string profile(const char* space, uint32_t size = 200) {
    std::string text(size, '\0');
    text[2] = static_cast<char>(size >> 8);
    text[3] = static_cast<char>(size);
    return text.replace(16, 4, space);
}

struct Package : opcPackage, xpsProfileSource {
    using opcPackage::opcPackage;
    // Knows one profile, under id 0, which is how the test below asks for CMYK.
    xpsProfile* builtInProfile(uint32_t space) override { return space ? nullptr : cmyk; }
    xpsProfile* cmyk = nullptr;
};

}  // namespace

TEST_CASE("profile headers tell colour space and channels") {
    // The header states 200 bytes but the member has 199, which makes it a cut profile.
    TestPackage package(Contents{{"cut.icc", profile("GRAY").substr(0, 199)}});
    const auto query = [&](const std::string& data) {
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
        xpsProfile part(u"/p.icc", &package.package, stream.get());
        CHECK(part._query());
        return std::pair(part.signature(), part.channels());
    };
    const struct {
        const char* space;
        uint32_t channels;
    } spaces[] = {{"GRAY", 1}, {"RGB ", 3},  {"CMYK", 4},  {"MCH6", 6},
                  {"2CLR", 2}, {"ACLR", 10}, {"FCLR", 15}, {"what", 3}};
    for (const auto& [space, channels] : spaces) {
        const auto [signature, count] = query(profile(space));
        CHECK(count == channels);
        // The first letter is enough here, as none of these headers passes for the published sRGB
        // profile.
        CHECK((signature >> 24) == static_cast<uint8_t>(space[0]));
    }
    std::string published = profile("RGB ", 3144);
    published.replace(4, 4, "Lino").replace(8, 2, "\2\x10").replace(48, 8, "IEC sRGB");
    // The date contains zero bytes, so its length is given; as a plain literal it would end at the
    // first of them.
    published.replace(24, 12, {"\7\xCE\0\2\0\x09\0\6\0\x31\0\0", 12}).replace(80, 4, "HP  ");
    CHECK(query(published).first == xpsSignature("sRGB"));
    // One changed letter in the creator and the profile is ordinary RGB again.
    CHECK(query(published.replace(80, 1, "h")).first == xpsSignature("RGB "));

    // Up to here nothing was logged, not even for the unknown space "what".
    CHECK(package.log.empty());
    CHECK(query("short").second == 0);
    xpsProfile cut(u"/cut.icc", &package.package), none(u"/none.icc", &package.package);
    // Not 0, so that the 0 stored for the cut profile shows.
    uint32_t channels = 7;
    CHECK(cut.componentCount(channels));
    CHECK(channels == 0);
    // One event for "short" and one for the cut member; the profile without a member adds the
    // third below.
    CHECK(package.log.count() == 2);
    CHECK_FALSE(none.componentCount(channels));
    CHECK(package.log.count() == 3);
}

TEST_CASE("a profile tells its colour manager when it goes; packages have built-in ones") {
    struct Owner : xpsProfileOwner {
        void profileGone(xpsProfile& profile) override { gone = profile.colorSpace(); }
        uint32_t gone = 0;
    } owner;
    TestPackage test(Contents{{"a", ""}});
    Package package(test.archive, nullptr, test.table, test.namespaces, &test.log, nullptr);
    {
        xpsProfile profile(u"@icc", &package);
        profile.setBuiltIn(pntSpaceNone, xpsSignature("CMYK"), 4);
        package.cmyk = &profile;
        CHECK(xpsBuiltInProfile(&package, pntSpaceNone)->channels() == 4);
        CHECK_FALSE(xpsBuiltInProfile(&package, pntSpaceSrgb));
        CHECK_FALSE(xpsBuiltInProfile(&test.package, pntSpaceNone));
        // The profile ends with the block, and its destructor hands the owner a profile that still
        // has id 9.
        profile.setRegistered(9, &owner);
    }
    CHECK(owner.gone == 9);
}

TEST_CASE("parts over a stream share its data, not its position, and are written") {
    TestPackage test(Contents{{"a", ""}});
    const std::string data = profile("RGB ");
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
    xpsProfile part(u"/p.icc", &test.package, stream.get());
    char bytes[300];
    const auto first = part.openStream(opcOpenRead), second = part.openStream(opcOpenRead);
    // The first stream stands at 150 when the second reads from 0, so the second finds the colour
    // space at 16. The 50 bytes read later bring the first to the end at 200.
    CHECK(first->readAll(bytes, 150));
    CHECK(second->readAll(bytes, 20));
    CHECK(std::string_view(bytes + 16, 4) == "RGB ");
    CHECK(first->readAll(bytes, 50));
    // Asking for more than the 200 bytes there are still answers true.
    CHECK(part.readHead(300, bytes));
    CHECK(part.getSize() == 200);

    const auto file = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip output(file.get(), opcOpenWrite, {});
    opcPackage target(output, nullptr, test.table, test.namespaces, &test.log, nullptr);
    CHECK(part.write(target));
    CHECK(part.write(target));  // once
    CHECK(output.finish());
    opcArchiveZip written(file.get(), opcOpenRead, {});
    CHECK(readWhole(*written.partOpen(u"/p.icc")) == data);
}
