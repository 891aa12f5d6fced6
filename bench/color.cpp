// The colour kernels on an image of 16 million pixels, in rows of their own as pages have them,
// beside memcpy of the same pixels and the general kernel; worker threads; building a transform.
// Images are a photograph's mixture: soft ramps under noise.

#include <cstring>
#include <ctime>
#include <random>
#include <vector>

#include "color/core/entry.h"
#include "color/kernels/frame.h"
#include "color/printer/test_charts.h"
#include "measure.h"
#include "platform/resources.h"

namespace {

constexpr uint32_t kWidth = 4096, kHeight = 4096;
// Computed in double, so that the rates derived from it are not cut to whole numbers.
constexpr double kPixels = double(kWidth) * kHeight;

CmmProfilePtr profile(const char16_t* name) {
    std::span<const uint8_t> data;
    CmmProfilePtr loaded;
    if (ImxResourceLoad(u"Profiles", name, data) != ERROR_SUCCESS ||
        CmmProfileLoadMemory(loaded, {data, {}}) != 0)
        std::abort();
    return loaded;
}

// The order matters: colours go from the first profile to the second. The flags are handed on as
// they are; the measured printer is built with CMM_FLAG_WCS.
CmmWorldPtr makeWorld(const CmmProfilePtr& from, const CmmProfilePtr& to, uint32_t flags = 0) {
    const CmmProfilePtr profiles[] = {from, to};
    CmmWorldPtr world;
    if (CmmWorldLoad(world, profiles, {}, flags) != 0)
        std::abort();
    return world;
}

// Nothing here checks the vector's size: it must hold kWidth * kHeight * channels bytes, one for
// each channel of a pixel, as measure() allocates it.
CmmPixelBuffer image(std::vector<uint8_t>& pixels, uint32_t channels) {
    CmmPixelBuffer buffer;
    if (CmmImageBufferCreate(buffer, false, channels, kWidth, kHeight, channels, 0) != 0 ||
        CmmPixelBufferSetData(buffer, kHeight, pixels.data()) != CMM_OK)
        std::abort();
    return buffer;
}

void measure(const char* what, const CmmWorld& world) {
    std::vector<uint8_t> in(size_t(kPixels) * world.inputs), out(size_t(kPixels) * world.outputs);
    std::minstd_rand random;
    // The ramp climbs by one every 40 pixels, the channels drift apart by their number every
    // 300000 bytes, and the noise adds 0 to 15. With three channels, byte 300001 gets 100000 / 40
    // + 1 * 1 = 2501 plus noise, which wraps to 197 plus noise. The generator has its default
    // seed, so each world with as many inputs sees the same image.
    for (size_t i = 0; i < in.size(); i++)
        in[i] = uint8_t(i / world.inputs / 40 + i / 300000 * (i % world.inputs) + random() % 16);
    const CmmPixelBuffer from = image(in, world.inputs), to = image(out, world.outputs);
    std::vector<uint8_t> copy(in.size());
    // In pixels per second, unlike the rates below, which are in megapixels; hence the factors of
    // 1e6 where the two meet in the reports.
    const double copied =
        kPixels / bestSeconds([&] { std::memcpy(copy.data(), in.data(), in.size()); });
    const auto rate = [&](auto&& work) { return kPixels / 1e6 / bestSeconds(work); };

    CmmContext one(1), many;
    // Goes straight to the table of the world, past the choice of kernel and the contexts, to give
    // the rate that the single thread is compared with.
    const double general = rate([&] { (void)CmmTable8ApplyGeneral(world.pair.table8, from, to); });
    const double single = rate([&] { CmmWorldApplyImage(one, world, from, to); });
    const double threaded = rate([&] { CmmWorldApplyImage(many, world, from, to); });
    std::printf("%s\n", what);
    report("  memcpy of the source", copied / 1e6, "Mpixel/s", 1, "");
    report("  one thread", single, "Mpixel/s", single / general, "the general kernel");
    report("  one thread", single, "Mpixel/s", single * 1e6 / copied, "memcpy");
    char threads[40];
    std::snprintf(threads, sizeof threads, "  %u threads", many.workers());
    report(threads, threaded, "Mpixel/s", threaded / single, "one thread");
}

// A printer that is described by 1617 measurements, beside one that has tables.
void measureModels(const CmmProfilePtr& srgb, const CmmProfilePtr& swop) {
    const std::string document = cmykDocument(offsetPress().samples);
    const std::vector<uint8_t> bytes(document.begin(), document.end());
    CmmProfilePtr press;
    if (CmmProfileLoadMemory(press, {bytes, {}}) != 0)
        std::abort();
    measure("CMYK to CMYK, measured printer", *makeWorld(press, press, CMM_FLAG_WCS));

    // The yardstick for build(): the same kind of transform made from profiles with tables,
    // without the flag.
    const double tables = bestSeconds([&] { makeWorld(swop, swop); });
    const auto build = [&](const char* what, const CmmProfilePtr& from, const CmmProfilePtr& to) {
        const double seconds = bestSeconds([&] { makeWorld(from, to, CMM_FLAG_WCS); });
        report(what, seconds * 1e3, "ms", seconds / tables, "SWOP to SWOP");
        uint64_t steps = 0;
        // std::clock counts the processor time of the whole process, so the work of several
        // threads adds up and the ratio to the elapsed seconds can exceed 1.
        const std::clock_t start = std::clock();
        {
            // The comma makes the lambda add first and then return true. The sum arrives as a
            // plain pointer, the address of `steps` given below.
            const auto add = [](void* sum, uint64_t more) {
                return *static_cast<uint64_t*>(sum) += more, true;
            };
            // makeWorld() is not handed this object, so it has to be constructed before the call
            // and stay alive during it. The inner block ends it before the clock is read again.
            const CmmWork work({add, &steps});
            makeWorld(from, to, CMM_FLAG_WCS);
        }
        const double spent = double(std::clock() - start) / CLOCKS_PER_SEC;
        report("  processor time of all threads", spent * 1e3, "ms", spent / seconds, "that");
        // Between 0.4 and 2.4, as for all that a page's meter counts.
        std::printf("%-44s %10.2f ns\n", "  a step that the caller hears of",
                    spent * 1e9 / double(steps));
    };
    build("building SWOP to sRGB", swop, srgb);
    build("building measured printer to sRGB", press, srgb);
    build("building sRGB to measured printer", srgb, press);
    build("building measured printer to itself", press, press);
}

}  // namespace

int main() {
    const CmmProfilePtr srgb = profile(u"sRGB.icm"), swop = profile(u"swop.icm");
    measure("RGB to RGB", *makeWorld(srgb, srgb));
    measure("RGB to CMYK", *makeWorld(srgb, swop));
    measure("CMYK to RGB", *makeWorld(swop, srgb));
    measure("CMYK to CMYK", *makeWorld(swop, swop));

    // Only the building is timed here; the world is dropped at the end of each round.
    const double seconds = bestSeconds([&] { makeWorld(srgb, swop); });
    std::printf("%-44s %10.1f ms\n", "building sRGB to SWOP", seconds * 1e3);
    measureModels(srgb, swop);
}
