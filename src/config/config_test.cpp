/*
 * Checks the defaults of the flags, the precedence of set values over adopted ones, the limits of
 * the numbered queries and the matching of device fonts. The configurations are TestConfiguration
 * objects, given settings directly where a case needs them. Getters, setters and adopt() are
 * called as cfgBase defines them.
 */
#include "config/config.h"

#include <doctest/doctest.h>

#include <set>
#include <string>

#include "config/device_font.h"
#include "config/test_configuration.h"

TEST_CASE("Flags that are on without any source") {
    const std::set<std::string> expected = {"backingDecodeEnabled",
                                            "checkZipIntegrityEnabled",
                                            "noXmlConfiguration",
                                            "printTicketFilterEnabled",
                                            "glyphsVectorizeEnabled",
                                            "obeyDiscardsEnabled",
                                            "rhaConvertCffToType1Enabled",
                                            "rhaManualVertPosEnabled",
                                            "rutArchiveCompressMarkupEnabled",
                                            "rutArchiveLateHeadersEnabled",
                                            "splitTextWatermarksEnabled"};
    TestConfiguration configuration;
    std::set<std::string> on;
    int flags = 0;
// Expands to nothing, so that only the flags of the table are looked at.
#define SETTING(type, operation, value, place)
// Asks the getter of each flag and notes its name if it is on. A new flag is thus covered without
// a change here, and must be added to the expected names if it defaults to on.
#define FLAG(operation, value, place) \
    ++flags;                          \
    if (configuration.operation())    \
        on.insert(#operation);
#include "config/settings.def"
    CHECK(on == expected);
    // A lower bound, so that the table may grow but not lose flags unnoticed.
    CHECK(flags >= 77);
}

namespace {
// A source that speaks more than once, as those do that follow the ticket.
class Evaluated : public TestConfiguration {
  public:
    using cfgBase::adopt;
};
}  // namespace

TEST_CASE("What was set stays when the source speaks again") {
    Evaluated configuration;
    // The flag is off already, yet setting it counts: the later true must not replace it.
    configuration.setDocCollateEnabled(false);
    // Set by number, but recorded under thinStrokeMinimum, so the 3 adopted below has no effect.
    configuration.setThinStrokeMinWidth(0, 0.5f);
    cfgSettings read;
    read.docCollateEnabled = true;
    read.jobCollateEnabled = true;
    read.thinStrokeMinimum = 3;
    read.thinStrokeMaximum = 4;
    configuration.adopt(read);
    CHECK_FALSE(configuration.docCollateEnabled());
    CHECK(configuration.jobCollateEnabled());
    CHECK(configuration.thinStrokeMinWidth(0) == 0.5f);
    CHECK(configuration.thinStrokeMaxWidth(0) == 4);
    // Index 1 of the largest widths is the smallest width, hence 0.5 and not 4.
    CHECK(configuration.thinStrokeMaxWidth(1) == 0.5f);
}

TEST_CASE("Answers by number end with their rows") {
    cfgSettings settings;
    settings.radialGradientGranularity = 7;
    // All five places are given, so that position 4 is the last valid one and 5 the first beyond
    // the row.
    settings.jpegTargets = {cfgPng, cfgNoImageFormat, cfgWdp, cfgWdp, cfgTiff};
    const TestConfiguration configuration(settings);
    CHECK(configuration.flattenGranularity(1) == 7);
    CHECK(configuration.flattenGranularity(3) == 0);
    CHECK(configuration.imageConversionTarget(3, 0) == cfgPng);
    CHECK(configuration.imageConversionTarget(3, 4) == cfgTiff);
    CHECK(configuration.imageConversionTarget(3, 5) == cfgNoImageFormat);
    CHECK(configuration.imageConversionTarget(-1, 0) == cfgNoImageFormat);
}

TEST_CASE("A field counts only when neither device font ignores it") {
    cfgDevFont font;
    font.faceName = cmnString(u"Gothic");
    font.symbolSet = 5;
    cfgDevFont wanted = font;
    // The device's identifier takes no part in the comparison, so the fonts still match.
    wanted.deviceId = cmnString(u"any");
    CHECK(font.matches(wanted));
    wanted.symbolSet = 6;
    CHECK_FALSE(font.matches(wanted));
    // Only one of the two fonts carries the flag, but the symbol sets 5 and 6 no longer count in
    // either direction.
    font.flags = cfgIgnoreSymbolSet;
    CHECK(font.matches(wanted));
    CHECK(wanted.matches(font));
    // The flag excuses the symbol set alone; a difference in another field still prevents the
    // match.
    wanted.italic = true;
    CHECK_FALSE(font.matches(wanted));
}
