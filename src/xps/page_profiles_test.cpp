/*
 * Tests how a page's ticket chooses the default, blend and device profiles. The fixture puts two
 * profile files into a small package and makes tickets from short pieces of markup; each case then
 * calls a setter and compares the profile that the colour manager holds with the package's part or
 * built-in profile. Several calls share one manager, so the cases also show what stays and what is
 * replaced from one page to the next.
 */
#include "xps/page_profiles.h"

#include <doctest/doctest.h>

#include "raster/color_manager.h"
#include "raster/test_output.h"
#include "xps/test_document.h"

namespace {

// The file is read as binary, since a profile's bytes must not be changed by line end conversion.
std::string profile(const std::string& name) {
    std::ostringstream text;
    text << std::ifstream(SOURCE_DIR "/resources/Profiles/" + name, std::ios::binary).rdbuf();
    return text.str();
}

struct TestProfiles : TestJob {
    static TestDocument document() {
        TestDocument source({1});
        source.parts["cmyk.icc"] = profile("swop.icm");
        source.parts["rgb.icc"] = profile("sRGB.icm");
        return source;
    }
    TestProfiles() : TestJob(document()), colors(configuration, output, memory) {
        // The package is digested before its built-in profiles are asked for.
        REQUIRE(package.digest());
        // As at job begin.
        for (const uint32_t space : {pntSpaceSrgb, pntSpaceScrgb, pntSpaceSgray, pntSpaceScgray})
            colors.addProfile(package.builtInProfile(space));
    }
    ptTicket* ticket(const std::string& entries) {
        const std::string xml = ticketXml(entries);
        auto* made = new ptTicketLocal(u"/@pt", cmnMake<cmnStreamMem>(std::string_view(xml)).get(),
                                       &package);
        made->usedAt(ptScopeJob);
        // A ticket that does not load ends the test here, so a mistake in the markup is not taken
        // for a wrong choice of profile.
        REQUIRE(made->load());
        return made;
    }

    // Members are made in this order, and `colors` is constructed with the two before it, so it
    // must stay last.
    pntMemMgr memory{1 << 20};
    TestOutput output;
    pntColorMgr colors;
};

// A feature whose option names a profile, by its part or with its data.
std::string names(const std::string& feature, const std::string& option,
                  const std::string& property, const std::string& value) {
    return Init("psk:Value", V(value)) +
           F("psk:" + feature, O("psk:" + option, S("psk:" + property, Ref("psk:Value"))));
}

}  // namespace

TEST_CASE("Profiles for colours that name none") {
    TestProfiles test;
    xpsPackage& package = test.package;
    CHECK(xpsSetDefaultProfiles(package, test.colors, nullptr));
    CHECK(test.colors.profileCmyk() == package.builtInProfile(pntSpaceNone));
    CHECK(test.colors.profileRgb() == package.builtInProfile(pntSpaceSrgb));

    auto set = [&](const char* option, const char* property, const std::string& value) {
        return xpsSetDefaultProfiles(
            package, test.colors,
            test.ticket(names("PageSourceColorProfile", option, property, value)));
    };
    CHECK(set("CMYK", "SourceColorProfileURI", "/cmyk.icc"));
    xpsProfile* cmyk = test.colors.profileCmyk();
    CHECK(cmyk == test.table.find(u"/cmyk.icc"));
    // One that doesn't fit changes nothing.
    CHECK(!set("CMYK", "SourceColorProfileURI", "/rgb.icc"));
    CHECK(test.log.text() ==
          "Default CMYK profile does not have requisite number of components; uri: /rgb.icc, "
          "cnt: 3\n");
    CHECK(!set("CMYK", "SourceColorProfileURI", "/none.icc"));
    // Neither refused ticket reached the colour manager, so the profile from the first ticket is
    // still there.
    CHECK(test.colors.profileCmyk() == cmyk);

    // Pages may bring different data.
    auto embedded = [&](const std::string& name) {
        CHECK(set("RGB", "SourceColorProfileEmbedded", base64(profile(name))));
        return test.colors.profileRgb();
    };
    // The same data must give the same object again, even with another profile in between;
    // different data must give a different one.
    const xpsProfile* first = embedded("sRGB.icm");
    CHECK(embedded("scRGB.icm") != first);
    CHECK(embedded("sRGB.icm") == first);
}

TEST_CASE("The blend space of a page") {
    auto blend = [](TestProfiles& test, const std::string& entries) {
        CHECK(xpsSetBlendProfile(test.package, test.colors, test.ticket(entries)));
        return test.colors.profileBlend();
    };
    TestProfiles test;
    xpsPackage& package = test.package;
    const std::string linear = F("psk:PageBlendColorSpace", O("psk:scRGB"));
    CHECK(blend(test, linear) == package.builtInProfile(pntSpaceScrgb));
    // A ticket without the setting returns to sRGB and does not keep the scRGB of the call before.
    CHECK(blend(test, "") == package.builtInProfile(pntSpaceSrgb));
    auto named = [](const char* uri) {
        return names("PageBlendColorSpace", "ICCProfile", "URI", uri);
    };
    const xpsProfile* own = blend(test, named("/rgb.icc"));
    CHECK(own == test.table.find(u"/rgb.icc"));
    // Four components cannot be blended in, yet the call succeeds and sRGB is used.
    CHECK(blend(test, named("/cmyk.icc")) == package.builtInProfile(pntSpaceSrgb));
}

TEST_CASE("The device profile of a page ends with the page") {
    TestProfiles test;
    const ptTicket* own =
        test.ticket(Init("psk:PageDeviceColorSpaceProfileURI", V("/cmyk.icc")) +
                    F("psk:PageDeviceColorSpaceUsage", O("psk:OverrideDeviceDefault")));
    CHECK(xpsSetDeviceProfile(test.package, test.colors, own));
    CHECK(test.colors.profileDev() == test.table.find(u"/cmyk.icc"));
    // The null ticket stands for a following page that asks for no device profile.
    CHECK(xpsSetDeviceProfile(test.package, test.colors, nullptr));
    CHECK(test.colors.profileDev() == nullptr);
}
