// Decodes photographs of 24 megapixels: whole, against the format's own tool, and in 64 bands. Also
// tells what a step of the page's meter takes, which should lie between 0.4 and 2.4 nanoseconds.

#include "foundation/meter.h"
#include "measure.h"
#include "package/test_package.h"
#include "photograph.h"
#include "resource_parts/image.h"

namespace {

// The product of these two, about 24 million, still fits in 32 bits, but byte counts are worked
// out in size_t.
constexpr uint32_t width = kPhotoWidth, height = kPhotoHeight;

// The time is the best of the runs, while the steps are those of the last run alone.
struct Decoding {
    double seconds;
    int64_t steps;
};

// Decodes the data in strips from top to bottom with one image object for each run, so a banded
// run also shows what it costs to come back for more rows.
Decoding decode(opcPackage& package, uint32_t kind, const std::string& data, int32_t bands) {
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
    std::vector<uint8_t> pixels(size_t{width} * height * 3);
    // So large that decoding shouldn't use it up; it is there to be subtracted from, and what has
    // gone is the number of steps.
    constexpr cmnAllowance given{int64_t{1} << 40, int64_t{1} << 40};
    cmnAllowance left;
    const double seconds = bestSeconds([&] {
        // Without this reset the steps would add up over the runs and no longer belong to one
        // decoding.
        left = given;
        // Nothing below is handed the meter, yet the steps are read from what it was given, so it
        // has to live until the last band is done.
        const cmnMeter meter(left);
        xpsImage image(u"/image", kind, &package, stream.get());
        // Rounded down, so there can be one short band more than asked for: 4000 rows in 64 bands
        // give 62 rows each, and 32 rows are left for a 65th. More bands than rows would give 0,
        // and the loop would never end.
        const int32_t rows = height / bands;
        for (int32_t y = 0; y < static_cast<int32_t>(height); y += rows) {
            const int32_t end = std::min<int32_t>(y + rows, height);
            const size_t at = size_t{width} * 3 * y;
            // The target is the rest of the buffer from row y on, with the full row as its stride,
            // so the bands join into one picture.
            if (!image.decode({0, y, width, end}, {&pixels[at], pixels.size() - at, width * 3})) {
                std::puts("decode failed");
                return;
            }
        }
    });
    return {seconds, given.work - left.work};
}

}  // namespace

int main() {
    // Each "make" command turns in.ppm into a file named "a", replacing that of the format before,
    // and each "tool" command reads it back.
    const struct {
        const char* name;
        uint32_t kind;
        const char* make;
        const char* tool;
    } formats[] = {
        {"JPEG", opcKindJpeg, "cjpeg -quality 90 in.ppm > a", "djpeg -dct fast -nosmooth a"},
        {"JPEG, progressive", opcKindJpeg, "cjpeg -progressive in.ppm > a",
         "djpeg -dct fast -nosmooth a"},
        {"PNG", opcKindPng, "pnmtopng -compression=3 in.ppm > a", "pngtopnm a"},
        {"PNG, interlaced", opcKindPng, "pnmtopng -interlace -compression=3 in.ppm > a",
         "pngtopnm a"},
        {"TIFF", opcKindTiff, "pamtotiff -truecolor -none in.ppm > a", "tifftopnm a"},
        {"TIFF, LZW", opcKindTiff, "pamtotiff -truecolor -lzw -predictor=2 in.ppm > a",
         "tifftopnm a"},
        {"TIFF, G4", opcKindTiff,
         "ppmtopgm in.ppm | pamditherbw -threshold | pamtopnm | pamtotiff -g4 > a", "tifftopnm a"},
        {"JPEG XR", opcKindJpegXr, "JxrEncApp -i in.ppm -o a.jxr -c 9 -q 0.8 && mv a.jxr a",
         "cp a a.jxr && JxrDecApp -i a.jxr -o /tmp/bench.pnm"},
    };
    const TestFolder folder;
    folder.write("in.ppm", photograph());
    TestPackage package(Contents{{"a", ""}});
    for (const auto& format : formats) {
        // An encoder that isn't installed costs only its own line of the report.
        if (!folder.run(std::string(format.make) + " 2> /dev/null")) {
            std::printf("%-44s not made\n", format.name);
            continue;
        }
        // The tool's time includes starting its process, which the decoding it is compared with
        // doesn't have.
        const std::string command = std::string(format.tool) + " > /dev/null 2>&1";
        const double tool = bestSeconds([&] { folder.run(command); });
        const std::string data = folder.read("a");
        const auto [whole, steps] = decode(package.package, format.kind, data, 1);
        const double bands = decode(package.package, format.kind, data, 64).seconds;
        const double megapixels = width * height / 1e6;
        report(format.name, megapixels / whole, "MP/s", whole / tool, "the tool's time");
        report("  in 64 bands", megapixels / bands, "MP/s", bands / whole, "the time of the whole");
        // For instance, 0.3 seconds for 300 million steps is 1 ns a step.
        std::printf("  %.2f ns a step\n", whole * 1e9 / static_cast<double>(steps));
    }
}
