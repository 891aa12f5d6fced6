/*
 * Links real profiles into worlds and reads the descriptive tags back from the finished link, so
 * that collecting the notes and writing the tags are tested together. Worlds of two profiles must
 * list both and join their names. A world of one must keep that profile's name and have no list.
 */
#include "color/profiles/test_profiles.h"

static std::vector<uint8_t> tagData(const CmmProfile& profile, uint32_t signature) {
    const CmmTagEntry* tag = CmmProfileTagFind(profile, signature);
    std::vector<uint8_t> data;
    REQUIRE(tag);
    REQUIRE(CmmProfileTagRead(profile, *tag, data) == CMM_OK);
    return data;
}

static std::string description(const CmmWorld& world) {
    const std::vector<uint8_t> tag = tagData(world.link, CmmSignature("desc"));
    // The count includes the final zero, so an empty description has 12 + 1 + 78 = 91 bytes, the
    // size used for missing texts below.
    REQUIRE(tag.size() == 12 + CmmBigEndian32(&tag[8]) + 78);
    return reinterpret_cast<const char*>(&tag[12]);
}

TEST_CASE("a world names the profiles it was made of") {
    const CmmProfilePtr srgb = loadProfile(kBuiltIn, "sRGB.icm");
    const CmmProfilePtr press = loadProfile(kBuiltIn, "swop.icm");
    const CmmWorldPtr world = makeWorld({srgb, press}, 0, CMM_FLAG_FAST);
    CHECK(description(*world) == "sRGB - Web offset on coated paper (TR 003)");

    const std::vector<uint8_t> sequence = tagData(world->link, CmmSignature("pseq"));
    const size_t maker = tagData(*srgb, CmmSignature("dmnd")).size();
    const size_t model = tagData(*srgb, CmmSignature("dmdd")).size();
    CHECK(sequence.size() == 12 + 2 * 20 + maker + model + 2 * 91);
    CHECK(CmmBigEndian32(&sequence[8]) == 2);
    CHECK(CmmBigEndian32(&sequence[12]) == CmmSignature("IEC "));
    CHECK(CmmBigEndian32(&sequence[28]) == CmmSignature("CRT "));
    CHECK(CmmBigEndian32(&sequence[32]) == CmmSignature("desc"));

    // Texts of version 4, of no profile, and of one that lies about its length.
    const CmmProfilePtr newer = loadProfile(kSystem, "colord/AdobeRGB1998.icc");
    CHECK(description(*makeWorld({newer, spaceProfile(CmmSignature("Lab "))})).find("RGB") !=
          std::string::npos);
    // A copy, since the unchanged profile is needed again for the single world.
    auto liar = std::make_shared<CmmProfile>(*srgb);
    REQUIRE(CmmProfileTagSet(*liar, CmmSignature("desc"),
                             Bytes().u32({CmmSignature("desc"), 0, 0xFFFFFFFF}).data) == CMM_OK);
    CHECK(description(*makeWorld({liar, press}, 0, CMM_FLAG_FAST)) ==
          " - Web offset on coated paper (TR 003)");

    const CmmWorldPtr single = makeWorld({srgb}, 0, CMM_FLAG_FAST);
    CHECK(description(*single) == "sRGB");
    CHECK(!CmmProfileTagFind(single->link, CmmSignature("pseq")));
    // Eight bytes of type and reserved word and the final zero make 9, so more means that there is
    // a text.
    CHECK(tagData(single->link, CmmSignature("cprt")).size() > 9);
}
