/*
 * Checks what profiles with WCS documents do to colours, by building worlds from them and
 * comparing converted values or pipeline digests. Documents are put into empty display or printer
 * profiles, or into profiles with ICC tags where falling back is the point. Mappings that give one
 * constant colour show in the result which document was used. The allocation functions are
 * replaced for the whole test program, so that the last case can make a chosen allocation fail;
 * the counter has to be negative again before anything else allocates.
 */
#include "color/wcs/stages.h"

#include <atomic>
#include <cstdlib>

#include "color/printer/test_charts.h"
#include "color/wcs/test_documents.h"

// How many more of the program's allocations succeed before one fails; negative: all.
static std::atomic<int64_t> allocationsLeft = -1;

// Exactly one allocation fails: starting from 2, calls see 2, 1 and 0, the third throws, and the
// counter rests at -1, from where all succeed. The comparison with 0 stands first, so that a
// negative counter is not decremented. A size of 0 is raised to 1, because malloc may answer 0
// with null, which would look like a failure.
[[gnu::noinline]] void* operator new(size_t size) {
    void* const block = allocationsLeft >= 0 && allocationsLeft-- == 0
                            ? nullptr
                            : std::malloc(std::max<size_t>(size, 1));
    return block ? block : throw std::bad_alloc();
}
// Blocks come from malloc above, so both forms of delete must hand them to free.
[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
    std::free(block);
}

namespace {

using Values = std::vector<float>;
using Documents = std::array<std::string, CMM_SLOT_COUNT>;

constexpr uint32_t kLab = CmmSignature("Lab "), kRgb = CmmSignature("RGB ");
// Without CMM_FLAG_WCS the ICC tags serve even where documents are present, as the last check of
// the fallback case shows.
constexpr uint32_t kModels = CMM_FLAG_WCS | CMM_FLAG_FAST;

// A display that has nothing but documents.
CmmProfilePtr display(const Documents& documents) {
    // The header says RGB, so a device document must have three channels, or the models are
    // refused with CMM_WRONG_MODEL.
    return withDocuments(*emptyProfile(CmmSignature("mntr"), kRgb, CmmSignature("XYZ ")),
                         documents);
}

// The mapping of every colour to one grey.
std::string toGrey(int lightness) {
    // The procedure ignores its input, so the lightness serves as a mark of the document it stands
    // in.
    return inlineMapping(values(3, std::to_string(lightness) + " 0 0"));
}

// The lightness that a colour has behind the profile, which is one of sRGB.
float lightnessThrough(const CmmProfilePtr& profile, uint32_t intent,
                       const CmmFileReader& files = {}) {
    // Lab goes through the profile to device values, and these come back to Lab as sRGB. The way
    // back avoids the tested profile, so its documents act only once.
    const CmmProfilePtr profiles[] = {spaceProfile(kLab), profile};
    CmmWorldPtr world;
    REQUIRE(CmmWorldCreate(world, profiles, {&intent, 1}, kModels | CMM_FLAG_KEEP_PIPELINE,
                           files) == CMM_OK);
    const CmmWorldPtr back =
        makeWorld({spaceProfile(CmmSignature("sRGB")), profiles[0]}, 0, kModels);
    // The input is a neutral of lightness 90, encoded as 229.5 with 128 for zero on the other
    // axes. A result of 90 means that no mapping changed it; rounding hides the small losses of
    // both conversions.
    return std::round(convert(*back, convert(*world, {90 * 2.55f, 128, 128}))[0] / 2.55f);
}

// Sets the raw bytes of the tag, for forms and broken tables that cannot be given as a list of
// documents.
CmmProfilePtr withTag(const std::string& tag) {
    auto profile = std::make_shared<CmmProfile>(*display({}));
    REQUIRE(CmmProfileTagSet(*profile, CMM_WCS_TAG, bytesOf(tag)) == CMM_OK);
    return profile;
}

// Gives the numbers as a string, so that they can be joined with a type and documents. Building it
// from iterators keeps the zero bytes.
std::string words(std::initializer_list<uint32_t> values) {
    const std::vector<uint8_t> bytes = Bytes().u32(values).data;
    return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST_CASE("an appearance model adapts a display's white both ways") {
    const std::string d65 = deviceModel("RGBVirtualDevice",
                                        "<cdm:WhitePrimary X='95.05' Y='100' Z='108.9'/>"
                                        "<cdm:RedPrimary X='41.24' Y='21.26' Z='1.93'/>"
                                        "<cdm:GreenPrimary X='35.76' Y='71.52' Z='11.92'/>"
                                        "<cdm:BluePrimary X='18.05' Y='7.22' Z='95.05'/>"
                                        "<cdm:BlackPrimary/><cdm:Gamma Gamma='2.2'/>");
    // A black background says nothing of the viewing conditions.
    const std::string viewing =
        "<cam:ColorAppearanceModel><cam:ViewingConditions><cam:WhitePointName>D65"
        "</cam:WhitePointName><cam:DegreeOfAdaptation>1</cam:DegreeOfAdaptation>"
        "<cam:Background X='0' Y='0' Z='0'/>";
    // The viewing document stops without its end tags. The XML reader adds each element to its
    // parent as soon as it opens, so the values are there all the same.
    const CmmProfilePtr lab = spaceProfile(kLab), adapted = display({d65, viewing});
    const Values white = {255, 255, 255}, paper = {255, 128, 128};
    // Without an appearance model the bluish white of D65 stays visible: the last value lies well
    // below the neutral 128.
    CHECK(convert(*makeWorld({display({d65}), lab}, 0, kModels), white)[2] < 115);
    // With full adaptation to D65, the same white becomes paper white, lightness 100 without
    // colour, and the next line asks for the reverse.
    CHECK(largestGap(convert(*makeWorld({adapted, lab}, 0, kModels), white), paper) < 1);
    CHECK(largestGap(convert(*makeWorld({lab, adapted}, 0, kModels), paper), white) < 1);
    const Values color = {200, 90, 40};
    CHECK(largestGap(convert(*makeWorld({adapted, adapted}, 0, kModels), color), color) < 0.1);
}

TEST_CASE("the intent chooses the gamut mapping") {
    const std::string device = virtualSrgb(), first = toGrey(20);
    const auto size = [](const std::string& text) { return uint32_t(text.size()); };
    // The third case has a mapping in the place of the appearance model, where it is passed over;
    // otherwise 20 would show up. The fifth is in the short form: its table ends at 32, where the
    // device document starts, and its one mapping serves all intents.
    const struct {
        CmmProfilePtr profile;
        // Expected lightness for perceptual, relative, saturation and absolute: 20, 40 and 60 name
        // the document that was used, 90 is the input unchanged. Where saturation has no document
        // of its own it shows 40, from the colorimetric one.
        Values byIntent;
    } kCases[] = {
        {display({device, "", first, toGrey(40), toGrey(60)}), {20, 40, 60, 20}},
        {display({device, "", first, toGrey(40)}), {20, 40, 40, 20}},
        {display({device, first, "", "", toGrey(60)}), {90, 90, 60, 90}},
        {display({device, "", gamutMapModel("", "SGCK")}), {90, 90, 90, 90}},
        {withTag("MS10" + words({0, 32, size(device), 0, 0, 32 + size(device), size(first)}) +
                 device + first),
         {20, 20, 20, 20}},
        {withTag("01SM" + words({0}) + device), {90, 90, 90, 90}},
        {withTag("10SM" + words({0}) + device), {90, 90, 90, 90}},
    };
    for (const auto& c : kCases) {
        // Runs past 3 to see that intents 4 and 5 choose like 0 and 1.
        for (uint32_t intent = 0; intent < 6; intent++) {
            CAPTURE(&c - kCases);
            CHECK(lightnessThrough(c.profile, intent) == c.byIntent[intent % 4]);
        }
    }
}

TEST_CASE("a gamut mapping knows the corners of both devices") {
    const CmmProfilePtr press = loadProfile(kBuiltIn, "swop.icm"), lab = spaceProfile(kLab);
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    // The mapping turns every colour into the named corner, so the input of nines has no
    // influence; what comes out is that corner in device values of the display.
    const auto corner = [](const CmmProfilePtr& source, const std::string& name) {
        const auto to = display({virtualSrgb(), "", inlineMapping(values(3, "", named(name)))});
        return convert(*makeWorld({source, to}, 0, kModels), {9, 9, 9, 9});
    };
    CHECK(largestGap(corner(press, "DstRed"), {255, 0, 0}) < 1);
    CHECK(largestGap(corner(srgb, "SrcYellow"), {255, 255, 0}) < 1);
    // A Lab source has no device, so the corners of sRGB are used, and cyan arrives as the
    // display's own cyan.
    CHECK(largestGap(corner(lab, "SrcCyan"), {0, 255, 255}) < 1);
    const CmmWorldPtr plain = makeWorld({press, srgb}, 0, kModels);
    // A press corner is given in inks: red is no cyan, full magenta and yellow, and no black.
    // Converting these inks without the mapping gives the value to compare with.
    CHECK(largestGap(corner(press, "SrcRed"), convert(*plain, {0, 255, 255, 0})) < 1);
    // Black takes all four inks at full, not the fourth alone.
    CHECK(largestGap(corner(press, "SrcBlack"), convert(*plain, {255, 255, 255, 255})) < 1);
}

TEST_CASE("a gamut mapping may clip to the printer, and knows its paper") {
    const std::string device = cmykDocument(filterPrinter(CmmDeviceKind::Printer4, 4, 3).samples);
    // The procedures passed in work on constants, so the inks depend on them and on the printer,
    // not on the colour converted.
    const auto inksOf = [&](const std::string& nodes) {
        const CmmProfilePtr printer =
            withDocuments(*emptyProfile(CmmSignature("prtr"), CmmSignature("CMYK"), kLab),
                          {device, "", inlineMapping(nodes, "Jab")});
        return convert(*makeWorld({spaceProfile(kLab), printer}, 0, kModels), {0, 0, 0});
    };
    // The corner "DstWhite" has to come out as bare paper, close to no ink at all. It is the
    // yardstick for the clipping below.
    const Values paper = inksOf(values(3, "", named("DstWhite")));
    CHECK(largestGap(paper, {0, 0, 0, 0}) < 3);
    // Paper if clipping has taken chroma away, else black.
    const std::string clipped = functor("ClipToGamut", dims(3, 3), values(3, "128 200 0"));
    // Picks the second of the three clipped values, which was 200 before clipping.
    const std::string second =
        element("Serial", clipped + functor("Split", dims(1, 0)) + functor("Split", dims(2, 1)));
    // If clipping brought the 200 below 150, lightness 100 is chosen, which needs no ink. Left at
    // 200 it would choose 0, and the printer would lay down black.
    const std::string lightness =
        functor("Select", "", functor("Less", "", second + values(1, "150")) + values(2, "100 0"));
    CHECK(largestGap(inksOf(functor("Split", dims(0, 3), lightness + values(2, "0 0"))), paper) <
          3);
}

TEST_CASE("a gamut mapping finds the surface of a real printer's gamut") {
    // Picks one component and multiplies it. Three of these side by side scale a colour: 2.55
    // takes lightness from 100 up to 255, and 0.392157, which is 1 / 2.55, takes it back.
    const auto times = [](const std::string& factor) {
        return functor("Multiply", "", functor("Split", dims(1, 1)) + values(1, factor));
    };
    // The boundary counts lightness up to 255, the model up to 100. With half the chroma, the
    // printer has nothing left to clip by itself.
    const std::string nodes = element("Parallel", times("2.55") + times("1") + times("1")) +
                              functor("ClipToGamut", dims(3, 3)) +
                              element("Parallel", times("0.392157") + times("0.5") + times("0.5"));
    const CmmProfilePtr jab = spaceProfile(CmmSignature("Jab "));
    const CmmProfilePtr printer =
        withDocuments(*emptyProfile(CmmSignature("prtr"), CmmSignature("CMYK"), kLab),
                      {cmykDocument(offsetPress().samples), "", inlineMapping(nodes, "Jab")});
    const CmmWorldPtr there = makeWorld({jab, printer}, 0, kModels);
    const CmmWorldPtr back = makeWorld({printer, jab}, 0, kModels);
    // Magenta with yellow lies on the surface, and four fifths of its chroma within.
    const Values red = convert(*back, {0, 130, 100, 0});
    // Scales both colour axes about their neutral value 128 and keeps the lightness, so 0.5 is
    // half the chroma.
    const auto withChroma = [&](float share) {
        return Values{red[0], 128 + (red[1] - 128) * share, 128 + (red[2] - 128) * share};
    };
    // 0.8 lies inside the gamut, so clipping leaves it alone and only the halving acts: 0.4.
    CHECK(largestGap(convert(*back, convert(*there, withChroma(0.8f))), withChroma(0.4f)) < 2);
    // Twice the chroma is cut back to the surface, 1, and then halved to 0.5. Without clipping it
    // would come out as 1.
    CHECK(largestGap(convert(*back, convert(*there, withChroma(2))), withChroma(0.5f)) < 2);
}

TEST_CASE("a gamut mapping may stand in a file, which leads to no other") {
    // An abstract profile that halves lightness, so that 90 becomes 45. It shows that the file may
    // be a whole profile in place of a procedure.
    const auto halving = emptyProfile(CmmSignature("abst"), kLab, kLab);
    Bytes table = Bytes().u32({CmmSignature("mAB "), 0}).u8({3, 3, 0, 0}).u32({0, 32, 0, 0, 0});
    table.u32({0x8000, 0, 0, 0, 0x10000, 0, 0, 0, 0x10000, 0, 0, 0});
    REQUIRE(CmmProfileTagSet(*halving, CmmSignature("A2B0"), table.data) == CMM_OK);
    // The file reader hands out bytes, so the profile has to be written out first.
    CmmMemStream abstract(halving->size());
    REQUIRE(CmmProfileWrite(*halving, abstract) == CMM_OK);

    // A saturation mapping serves with the baseline "HueMap" but not with "SGCK", where 90 comes
    // through. In the last case a tab follows '<', which the XML reader refuses with CMM_BAD_TEXT;
    // the world is still built, without a mapping.
    const struct {
        std::string file, baseline;
        float lightness;
    } kCases[] = {
        {mappingFile("PerceptualMapping", "30 0 0"), "", 30},
        {mappingFile("SaturationMapping", "30 0 0"), "HueMap", 30},
        {mappingFile("SaturationMapping", "30 0 0"), "SGCK", 90},
        {{abstract.bytes().begin(), abstract.bytes().end()}, "", 45},
        {fileMapping("map"), "", 90},
        {"<\t", "", 90},
    };
    for (const auto& c : kCases) {
        CAPTURE(&c - kCases);
        int opened = 0;
        // Only the name "map" is found, and only then is the opening counted, since && skips the
        // increment otherwise.
        const auto files = [&](std::string_view name, std::vector<uint8_t>& data) {
            data.assign(c.file.begin(), c.file.end());
            return name == "map" && ++opened;
        };
        const CmmProfilePtr profile = display({virtualSrgb(), "", fileMapping("map", c.baseline)});
        CHECK(lightnessThrough(profile, 0, files) == c.lightness);
        // One opening is expected in each case, also where the file itself refers to "map": that
        // second reference is not followed.
        CHECK(opened == 1);
    }
}

TEST_CASE("where the models fail the ICC tags serve, as if there were no models") {
    const std::string device = virtualSrgb(), appearance = element("cam:ColorAppearanceModel", "");
    const std::string blackWhite =
        element("cam:ColorAppearanceModel",
                element("cam:ViewingConditions", "<cam:WhitePoint X='0' Y='0' Z='0'/>"));
    const std::string camera = deviceModel("CameraDevice", "<cdm:ColorSamples/>");
    const struct {
        // These profiles have no ICC tags to fall back on, so the status of the models comes
        // through. In the second case the tag has 12 bytes, while the first table entry needs 16.
        // The printer document is valid but has four channels against the three of the header.
        CmmProfilePtr profile;
        CmmStatus status;
    } kCases[] = {
        {withTag("MS11" + words({0, 0, 0})), CMM_NO_WCS_MODEL},
        {withTag("MS10" + words({0, 48})), CMM_NOT_A_PROFILE},
        {withTag("MS10" + words({0, 32, 0xFFFFFFF0, 0, 0, 0, 0}) + device), CMM_NOT_A_PROFILE},
        {display({"", appearance}), CMM_WRONG_MODEL},
        {display({appearance}), CMM_WRONG_MODEL},
        {display({deviceModel("CMYKPrinterDevice", "<cdm:ColorCube/>")}), CMM_WRONG_MODEL},
        {display({element("cdm:ColorDeviceModel", "")}), CMM_UNSUPPORTED_KIND},
        {display({camera}), CMM_UNSUPPORTED_KIND},
        {display({deviceModel("LCDDevice", "")}), CMM_INVALID},
        {display({device, blackWhite}), CMM_INVALID},
        {display({device, "text"}), CMM_NOT_A_PROFILE},
        {display({device, "", device}), CMM_WRONG_GAMUT_MODEL},
        {display({device, appearance, inlineMapping(call("nobody"))}), CMM_BAD_MODEL},
    };
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const CmmProfilePtr wide = loadProfile(kSystem, "colord/AdobeRGB1998.icc");
    const uint32_t flags = kModels | CMM_FLAG_PUREPRIMARIES;
    for (const auto& c : kCases) {
        CAPTURE(&c - kCases);
        CmmWorldPtr world;
        CHECK(CmmWorldCreate(world, std::vector{srgb, c.profile}, {}, flags) == c.status);

        std::vector<uint8_t> tag;
        // The display profile has no other tag, so the first one holds the documents.
        REQUIRE(CmmProfileTagRead(*c.profile, c.profile->tags[0], tag) == CMM_OK);
        auto both = std::make_shared<CmmProfile>(*wide);
        REQUIRE(CmmProfileTagSet(*both, CMM_WCS_TAG, tag) == CMM_OK);
        // The same documents are put into a profile that has ICC tags. Equal digests mean that the
        // world is the one built without documents, so no stage of the failed models was left
        // behind.
        CHECK(makeWorld({srgb, both}, 0, flags)->pair.digest() ==
              makeWorld({srgb, wide}, 0, flags)->pair.digest());
        if (c.status != CMM_BAD_MODEL)  // a source needs no gamut mapping
            CHECK(makeWorld({both, srgb}, 0, flags)->pair.digest() ==
                  makeWorld({wide, srgb}, 0, flags)->pair.digest());
    }

    // Models that can be built win, when they are asked for; they preserve nothing.
    const CmmProfilePtr both = withDocuments(*wide, {device});
    const Values color = {200, 90, 40};
    // The documents describe sRGB while the ICC tags describe a wider space. If the models serve,
    // a colour from sRGB keeps its numbers.
    CHECK(largestGap(convert(*makeWorld({srgb, both}, 0, flags), color), color) < 0.2);
    CHECK(largestGap(convert(*makeWorld({both, srgb}, 0, flags), color), color) < 0.2);
    CHECK(largestGap(convert(*makeWorld({srgb, both, srgb}, 0, flags), color), color) < 0.2);
    // Without the flag for models the ICC tags serve, and the same colour gets clearly different
    // numbers.
    CHECK(largestGap(convert(*makeWorld({srgb, both}, 0, CMM_FLAG_FAST), color), color) > 10);
}

TEST_CASE("for lack of memory nothing else serves in place of the models") {
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const CmmProfilePtr both =
        withDocuments(*loadProfile(kSystem, "colord/AdobeRGB1998.icc"), {virtualSrgb()});
    // The digest of the world built with enough memory, to compare with those built around a
    // failed allocation.
    const CmmDigest byModels = makeWorld({srgb, both}, 0, kModels)->pair.digest();
    const std::vector profiles = {srgb, both};
    int failures = 0;
    // Tries each of the first allocations and then grows the step by an eighth: 0 to 8 one by one,
    // then 10, 12, 14, 16, 19. This keeps the number of runs small.
    for (int64_t first = 0;; first += 1 + first / 8) {
        CAPTURE(first);
        CmmWorldPtr world;
        allocationsLeft = first;
        const CmmStatus status = CmmWorldCreate(world, profiles, {}, kModels);
        // The counter is set back to -1 before the checks, which allocate too. If it was still 0
        // or more, no allocation failed, so the call needs no more than `first` of them and the
        // loop is done.
        if (allocationsLeft.exchange(-1) >= 0)
            break;
        failures += status == CMM_OUT_OF_MEMORY;
        // A failed allocation may be survived, but then the world must be the one from the models;
        // a world from the ICC tags would have another digest. The status is tested first, because
        // without a world there is no digest.
        CHECK((status == CMM_OUT_OF_MEMORY || world->pair.digest() == byModels));
    }
    // Makes sure that the loop did not end before it had tested anything.
    CHECK(failures > 20);
}
