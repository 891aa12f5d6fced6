// How true the colours of devices are that a module describes by WCS documents.
#include <numeric>

#include "color/printer/test_charts.h"
#include "color/wcs/test_documents.h"
#include "device/imo.h"

namespace {

// A source of the C interface is given as bytes and a length, so the profile is written out into a
// string that carries both.
std::string bytesOfProfile(const CmmProfilePtr& profile) {
    CmmMemStream stream(profile->size());
    REQUIRE(CmmProfileWrite(*profile, stream) == CMM_OK);
    return {stream.bytes().begin(), stream.bytes().end()};
}

using Color = std::array<float, 4>;

// A world between two profiles or documents, for colours on the scale of 0 to 255.
class World {
  public:
    // A failed REQUIRE throws out of the constructor, so a World that a test gets to use has a
    // world_.
    World(const std::string& from, const std::string& to, uint32_t intent) {
        ImxSource sources[2] = {};
        for (size_t i = 0; i < 2; i++) {
            sources[i].location = (i == 0 ? from : to).data();
            sources[i].size = uint32_t((i == 0 ? from : to).size());
        }
        REQUIRE(ImxCmmWorldCreateEx(context_.get(), &sources[0], &sources[1], intent,
                                    IMX_CMMFLAG_WCS, &world_) == 0);
    }
    ~World() { ImxCmmWorldDestroy(world_); }

    Color operator()(std::span<const float> color, uint8_t outputs) const {
        IMO_COLOR in{}, out{};
        in.flags = out.flags = IMO_COLOR_16BIT;
        in.channels = uint8_t(color.size());
        out.channels = outputs;
        // 257 is 65535 / 255, so the ends of the scale meet exactly: 255 becomes 65535, and 1.5
        // becomes 385.5, rounded to 386.
        std::ranges::transform(color, in.samples16, [](float v) { return std::lround(v * 257); });
        CHECK(ImxCmmWorldApplyColorEx(world_, &in, &out) == 0);
        Color result{};
        // Places from `outputs` on stay 0, which lets results be compared as whole arrays.
        std::transform(out.samples16, out.samples16 + outputs, result.begin(),
                       [](uint16_t v) { return float(v) / 257; });
        return result;
    }

    // For a world that ends in L*a*b*.
    CmmTriple xyzOf(std::span<const float> color) const {
        CmmTriple xyz;
        CmmLabToXyz((*this)(color, 3).data(), xyz.data(), nullptr);
        return xyz;
    }

  private:
    // The destructor's body destroys world_ before this member is released, so the world goes
    // before the context it was made in.
    std::unique_ptr<ImxCmmContext, void (*)(ImxCmmContext*)> context_{ImxCmmInit(), ImxCmmDeinit};
    ImxCmmWorld* world_ = nullptr;
};

// The errors are taken by value because they get sorted. The second limit holds for the element at
// 95 percent: of 400 errors it is number 380, counted from 0, and the 19 above it may be larger.
void checkErrors(std::vector<double> errors, double mean, double mostOfThem) {
    REQUIRE(errors.size() > 200);
    std::ranges::sort(errors);
    CHECK(std::reduce(errors.begin(), errors.end()) / double(errors.size()) < mean);
    CHECK(errors[errors.size() * 95 / 100] < mostOfThem);
}

std::string labProfile() {
    return bytesOfProfile(spaceProfile(CmmSignature("Lab ")));
}

}  // namespace

TEST_CASE("a measured printer gives the colours that were measured") {
    const CmmSampleSet chart = offsetPress().samples;
    for (const uint32_t intent : {IMX_CMMINTENT_RELATIVE, IMX_CMMINTENT_ABSOLUTE}) {
        CAPTURE(intent);
        // A relative intent shows colours against the paper, so the measurements are scaled by the
        // first colour of the chart before they are compared; under the absolute intent D50 takes
        // its place.
        const World world(cmykDocument(chart), labProfile(), intent);
        const float* white =
            intent == IMX_CMMINTENT_RELATIVE ? chart.colors.data() : CMM_D50.data();
        std::vector<double> errors;
        for (size_t row = 0; row < chart.rows(); row++) {
            CmmTriple measured;
            CmmMediaWhiteScale(chart.xyz(row).data(), measured.data(), white);
            errors.push_back(deltaE(world.xyzOf(chart.device(row)), measured));
        }
        checkErrors(errors, 1.3, 2.5);
    }
}

TEST_CASE("a measured printer prints its own colours again, and white without ink") {
    const CmmSampleSet chart = offsetPress().samples;
    const std::string press = cmykDocument(chart);
    const World toLab(press, labProfile(), IMX_CMMINTENT_PERCEPTUAL);
    const World toItself(press, press, IMX_CMMINTENT_PERCEPTUAL);
    // Black is generated only where all three other inks are. What the chart darkens by black
    // alone, pure cyan for one, is therefore beyond reach, and comes back with less chroma.
    std::vector<double> withoutBlack, all;
    for (size_t row = 0; row < chart.rows(); row++) {
        const std::span<const float> inks = chart.device(row);
        // Colours are compared, not inks: the separation may choose other amounts for the same
        // colour, so both sets of inks go through toLab first.
        all.push_back(deltaE(toLab.xyzOf(toItself(inks, 4)), toLab.xyzOf(inks)));
        if (inks[3] == 0)
            withoutBlack.push_back(all.back());
    }
    checkErrors(withoutBlack, 0.8, 2.1);
    checkErrors(all, 2.5, 12);
    // No ink may come back as a trace of it, less than 1.5 of 255.
    CHECK(std::ranges::max(toItself(Color{}, 4)) < 1.5);

    const World fromSrgb(bytesOfProfile(loadProfile(kBuiltIn, "sRGB.icm")), press,
                         IMX_CMMINTENT_PERCEPTUAL);
    // White has no such tolerance: each ink must be exactly 0.
    CHECK(fromSrgb(CmmTriple{255, 255, 255}, 4) == Color{});
}

TEST_CASE("a virtual display agrees with the ICC profile of its primaries") {
    const std::string icc = bytesOfProfile(loadProfile(kBuiltIn, "sRGB.icm"));
    for (const uint32_t intent : {IMX_CMMINTENT_PERCEPTUAL, IMX_CMMINTENT_RELATIVE}) {
        const World there(virtualSrgb(), icc, intent), back(icc, virtualSrgb(), intent);
        float worst = 0;
        for (int i = 0; i < 1000; i++) {
            // The digits of i are steps on a grid of 10 by 10 by 10: i = 123 gives 3, 2 and 1
            // ninths of 255, that is 85, 56.7 and 28.3.
            const CmmTriple rgb = {float(i % 10) * 255 / 9, float(i / 10 % 10) * 255 / 9,
                                   float(i / 100) * 255 / 9};
            for (size_t c = 0; c < 3; c++) {
                // Both sides describe the same colours, so each direction should return its input.
                // The largest deviation of a single channel counts, since a mean would hide an
                // outlier.
                worst = std::max({worst, std::abs(there(rgb, 3)[c] - rgb[c]),
                                  std::abs(back(rgb, 3)[c] - rgb[c])});
            }
        }
        CHECK(worst < 1);
    }
}
