// The pixel kernels on a bitmap of 100 MB, against memcpy and against their plain forms. Rates
// count destination bytes.

#include <cstring>
#include <random>
#include <vector>

#include "bitmap/kernels/composite_solid.h"
#include "bitmap/kernels/composite_weights.h"
#include "measure.h"

namespace {

constexpr int32_t kWidth = 8192;
constexpr int32_t kHeight = 4096;
constexpr pntRect_t kAll{0, 0, kWidth, kHeight};
// About 33.5 million; at 3 bytes each, 100,663,296 bytes. The width is a multiple of 8, so a mask
// row is exactly 1024 bytes.
constexpr size_t kPixels = size_t(kWidth) * kHeight;

// Both buffers are filled beforehand, so the timing doesn't include the system's first handing out
// of their memory.
double copyRate(size_t bytes) {
    std::vector<uint8_t> from(bytes, 1), to(bytes, 2);
    return double(bytes) / bestSeconds([&] { std::memcpy(to.data(), from.data(), bytes); });
}

// Turns a time into a rate and sets it against the memcpy rate, both in bytes a second.
void reportCopy(const char* what, size_t bytes, double seconds, double copy) {
    const double rate = double(bytes) / seconds;
    report(what, rate / 1e6, "MB/s", rate / copy, "memcpy");
}

void solidFills(double copy) {
    std::vector<uint8_t> dst(3 * kPixels, 90);
    const uint8_t colour[] = {100, 50, 25}, alpha = 128;
    struct {
        const char* what;
        int seed;  // below 0: every byte is -seed - 1
    } const masks[] = {{"masked solid fill, opacity, full mask", -256},
                       {"masked solid fill, opacity, empty mask", -1},
                       {"masked solid fill, opacity, random mask", 1}};
    for (const auto& m : masks) {
        // For -256 this gives 255, each bit set, and for -1 it gives 0. For the random mask the
        // value doesn't matter, as the loop below replaces it.
        std::vector<uint8_t> coverage(kPixels / 8, uint8_t(-m.seed - 1));
        std::mt19937 random(1);
        if (m.seed > 0) {
            for (uint8_t& byte : coverage)
                byte = uint8_t(random());
        }
        const double seconds = bestSeconds([&] {
            pntCompositeSolidMask24({coverage.data(), kWidth / 8}, colour, {&alpha, 0}, {},
                                    {dst.data(), 3 * kWidth}, {}, kAll, 128);
        });
        reportCopy(m.what, dst.size(), seconds, copy);
    }
}

// Composites a random texture in samples of 8 or 16 bits, first with the plain code and then with
// the code chosen by default, and reports how much faster the second is.
template <class Sample>
void texture(const char* what, Weighing weighing, bool keepsAlpha) {
    // Sized in bytes first, so both sample types work on the same 100 MB; the alpha planes have
    // one sample for each three of colour.
    std::vector<Sample> src(3 * kPixels / sizeof(Sample)), dst(src.size()), alpha(src.size() / 3),
        dstAlpha(alpha.size());
    std::mt19937 random(2);
    for (auto* plane : {&src, &dst, &alpha, &dstAlpha}) {
        // The lowest bit is set in each sample, so no alpha is 0 and no pixel can be passed over
        // as fully transparent.
        for (Sample& s : *plane)
            s = Sample(random() | 1);
    }
    CompositeJob<Sample> job;
    job.width = kWidth;
    // Samples of 16 bits get half the rows, 2048, which keeps the job within the buffers.
    job.height = kHeight / sizeof(Sample);
    // Strides are in bytes: 24576 for 8-bit samples and 49152 for 16-bit ones.
    job.src = {src.data(), int64_t(3 * kWidth * sizeof(Sample))};
    job.alpha = {alpha.data(), int64_t(kWidth * sizeof(Sample))};
    job.dst = {dst.data(), job.src.stride};
    if (keepsAlpha)
        job.dstAlpha = {dstAlpha.data(), job.alpha.stride};
    // The inner cast brings the complement, worked out as an int, back to the sample's range: half
    // opacity is 127 or 32767.
    job.opacity = Sample(~Sample(0)) / 2;
    job.weighing = weighing;
    job.gateByFours = true;

    // Both codes write over the same destination, so the second starts from what the first left
    // there.
    const double plain = bestSeconds([&] { composite(job, CompositeCode::plain); });
    const double fastest = bestSeconds([&] { composite(job); });
    report(what, double(src.size() * sizeof(Sample)) / fastest / 1e6, "MB/s", plain / fastest,
           "the plain form");
}

void compositing(double copy) {
    solidFills(copy);
    texture<uint8_t>("texture with alpha, 24 bits", Weighing::premultiplied, false);
    texture<uint8_t>("  straight colour, destination alpha", Weighing::straightAlphaFirst, true);
    texture<uint16_t>("texture with alpha, 48 bits", Weighing::premultiplied, false);
    texture<uint16_t>("  straight colour, destination alpha", Weighing::straightAlphaFirst, true);
}

}  // namespace

// Memcpy is timed first, on as many bytes as the kernels write, because each later line is given
// relative to it.
int main() {
    const double copy = copyRate(3 * kPixels);
    report("memcpy", copy / 1e6, "MB/s", 1, "memcpy");
    compositing(copy);
}
