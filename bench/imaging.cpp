// The services for device modules on an A4 page of 600 dpi. JBIG is measured against the system's
// library with the same choices, which must give the same bytes.
extern "C" {
#include <jbig.h>
}

#include <string>

#include "imaging/test_module.h"
#include "measure.h"
#include "photograph.h"

namespace {

// The width is a multiple of 32, so a row of 1-bit pixels fills 620 bytes with no bits left over.
constexpr uint32_t kWidth = 4960, kHeight = 7016, kBandRows = 256, kStripeRows = 128;
constexpr double kMegapixels = kWidth * 1e-6 * kHeight;

// The photograph as samples of some channels, each in a plane of its own or all in one.
TestImage photoPage(uint32_t channels, uint32_t planes) {
    // Made at the first call and kept, as several pages are cut from the same photograph.
    static const std::string file = photograph();
    // Counted back from the end of the file, so the header's length needn't be known; nothing may
    // follow the pixels.
    const char* const pixels = file.data() + file.size() - size_t{kPhotoWidth} * kPhotoHeight * 3;
    TestImage page(kWidth, kHeight, 8 * channels, planes);
    for (uint32_t plane = 0; plane < planes; ++plane) {
        for (uint32_t y = 0; y < kHeight; ++y) {
            // The photograph starts again from its top when its rows run out. Columns don't wrap,
            // so it has to be at least as wide as the page.
            const char* const from = pixels + size_t{y % kPhotoHeight} * kPhotoWidth * 3;
            // Byte i belongs to pixel i / channels, and its channel and plane together choose red,
            // green or blue; a fourth one takes red again. With 4 channels, byte 7 is channel 3 of
            // pixel 1 and comes from byte 3 of the photograph's row.
            for (uint32_t i = 0; i < page.stride; ++i)
                page.row(y, plane)[i] = from[i / channels * 3 + (i % channels + plane) % 3];
        }
    }
    return page;
}

// 56 lines of letter-like shapes at 11 points: stems and bowls.
TestImage textPage() {
    TestImage page(kWidth, kHeight, 1);
    // The seed is fixed and the generator's sequence is set by the standard, so the page is the
    // same on every run.
    std::mt19937 random(1);
    // Lines start at 500, 610 and so on to 6550, and letters at 480 to 4436. With 66 rows and 42
    // columns to a letter, all stay inside the page, which the writes below rely on as they check
    // nothing.
    for (uint32_t top = 500; top < 6600; top += 110) {
        for (uint32_t left = 480; left < kWidth - 520; left += 46) {
            // 1 is a stem alone, 2 and 3 are a bowl with a stem at the left or right, 4 and 5 are
            // a bowl alone.
            const uint32_t letter = random() % 6;  // 0 is a blank
            for (int y = 0; y < 66 && letter != 0; ++y) {
                for (int x = 0; x < 42; ++x) {
                    // The squared distance from the bowl's centre. Between 190 and 420 it leaves a
                    // ring with radii of about 14 and 20, so nearly as thick as the stem's 7
                    // pixels.
                    const int ring = (x - 20) * (x - 20) + (y - 45) * (y - 45);
                    const bool inBowl = letter != 1 && ring < 420 && ring > 190;
                    const bool inStem = letter < 4 && x / 7 == (letter == 3 ? 5 : 0);
                    if (inBowl || inStem)
                        page.row(top + y)[(left + x) / 8] |= 0x80 >> (left + x) % 8;
                }
            }
        }
    }
    return page;
}

// Dots of 8 x 8 pixels that grow from their middle.
TestImage halftonedPage() {
    // With one channel and one plane, photoPage takes the red samples, which serve as the gray
    // here.
    TestImage gray = photoPage(1, 1), page(kWidth, kHeight, 1);
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            // Distances from a point near the cell's middle, in quarters of a pixel. The threshold
            // grows with them: at x 3, y 4 it is 1, so nearly any gray sets the pixel, while at x
            // 7, y 0 it is 300, which no 8-bit sample reaches.
            const int dx = 4 * int(x % 8) - 13, dy = 4 * int(y % 8) - 15;
            if (gray.row(y)[x] > (dx * dx + dy * dy) * 2 / 3)
                page.row(y)[x / 8] |= 0x80 >> x % 8;
        }
    }
    return page;
}

// Encodes the page with both encoders, reports the speed and returns whether the bytes agree. Both
// lists are emptied at the start of each run, so the outputs of the last runs are compared.
bool jbig(const char* what, TestImage page) {
    TestEncoder ours(kWidth, IMX_JBIGFLAG_DEFAULT, 65536);
    const double seconds = bestSeconds([&] {
        const ImxJBIGSize size{kWidth, kHeight};
        ours.bytes.clear();
        ImxJBIGImageBegin(ours.encoder, &size, kStripeRows);
        // The whole page goes in as one band; the stripes are still of kStripeRows, as for the
        // other library.
        ImxJBIGImageBandAdd(ours.encoder, page.row(0), kHeight, page.stride);
        ImxJBIGImageEnd(ours.encoder);
    });
    TestBytes theirs;
    const double fixed = bestSeconds([&] {
        // A lambda without captures, since the library takes a plain function pointer; the list to
        // append to comes through the last argument.
        const auto take = [](unsigned char* bytes, size_t count, void* all) {
            auto& to = *static_cast<TestBytes*>(all);
            to.insert(to.end(), bytes, bytes + count);
        };
        theirs.clear();
        jbg_enc_state state;
        unsigned char* plane = page.row(0);
        jbg_enc_init(&state, kWidth, kHeight, 1, &plane, take, &theirs);
        // The output depends on these choices: the two-line template, typical prediction and the
        // stripe height have to match those of the encoder above, or the bytes differ. They must
        // be set after the init and before the encoding.
        jbg_enc_options(&state, JBG_ILEAVE | JBG_SMID, JBG_LRLTWO | JBG_TPBON, kStripeRows, 0, 0);
        jbg_enc_out(&state);
        jbg_enc_free(&state);
    });
    // Above 1 means faster than libjbig.
    report(what, kMegapixels / seconds, "Mpixel/s", fixed / seconds, "libjbig");
    if (ours.bytes != theirs)
        std::printf("  the bytes differ\n");
    return ours.bytes == theirs;
}

// Times the screening of a page with four samples to a pixel, against copying the same bytes once.
// One halftone object is loaded again for each depth.
void halftoning() {
    TestImage page = photoPage(4, 1);
    TestBytes copy(page.bytes.size());
    const double fixed =
        bestSeconds([&] { std::memcpy(copy.data(), page.bytes.data(), copy.size()); });
    const TestBytes screens =
        testScreenFile({{0, 1, 68, 68}, {1, 1, 68, 68}, {2, 1, 16, 16}, {3, 1, 100, 100}});
    TestHost host;
    ImxHalftone* const halftone = ImxHalftoneCreate();
    for (const uint32_t bits : {1, 2, 4}) {
        testLoad(halftone, testMemory(screens), testOutput({bits, bits, bits, bits}));
        // In bands of 128 rows the page takes 55 calls, the last with 104 rows; with kHeight it
        // takes one.
        for (const uint32_t rows : {128u, kHeight}) {
            const double seconds = bestSeconds([&] {
                for (uint32_t y = 0; y < kHeight; y += rows) {
                    const IMO_BITMAP band = page.band(y, std::min(rows, kHeight - y));
                    IMO_TEXTURE texture;
                    ImxHalftoneTextureImage(halftone, &host, &band, &texture);
                    // Released before the next band and within the timing, so only one texture is
                    // held at a time.
                    host.release(texture);
                }
            });
            const std::string what = "halftone, 4 planes of " + std::to_string(bits) +
                                     (rows == kHeight ? " bit, whole" : " bit, one thread");
            report(what.c_str(), kMegapixels / seconds, "Mpixel/s", fixed / seconds, "memcpy");
        }
    }
    ImxHalftoneDestroy(halftone);
}

// Four planes, so many of them at once.
double diffusionSeconds(TestImage& page, TestImage& dots, uint32_t together) {
    // The round brackets matter: they make a list of as many ones as there are planes, a depth of
    // 1 bit for each.
    const ImxErrDiffConfig config{kWidth, testOutput(std::vector(together, 1u))};
    return bestSeconds([&] {
        // A new object for each group, as errors are carried from row to row and mustn't run from
        // one plane into the next. For the same reason the bands go in from the top down.
        for (uint32_t first = 0; first < 4; first += together) {
            ImxErrDiff* const object = ImxErrDiffCreate(IMX_ERRDIFF_BUILTIN, nullptr, &config);
            for (uint32_t y = 0; y < kHeight; y += kBandRows) {
                const uint32_t rows = std::min(kBandRows, kHeight - y);
                IMO_BITMAP from = page.band(y, rows), to = dots.band(y, rows);
                // Only the first plane pointer is moved, which is enough for groups of 1 or 4:
                // with 4, "first" is 0 and nothing changes. Groups of 2 would need the second
                // pointer moved as well.
                from.planeCount = to.planeCount = together;
                from.planes[0] = from.planes[first];
                to.planes[0] = to.planes[first];
                ImxErrDiffImage(object, &from, &to, nullptr);
            }
            ImxErrDiffDestroy(object);
        }
    });
}

// Three ways to do the same work: the plain form row by row, the planes in turn, and all at once.
// They write into the same dots, which are not compared, so only time is measured here.
void diffusion() {
    TestImage page = photoPage(1, 4), dots(kWidth, kHeight, 1, 4);
    const double plain = bestSeconds([&] {
        for (uint32_t c = 0; c < 4; ++c) {
            TestDiffusion channel(c, kWidth);
            for (uint32_t y = 0; y < kHeight; ++y)
                channel.addRow(page.row(y, c), kWidth, int(y), dots.row(y, c));
        }
    });
    const double inTurn = diffusionSeconds(page, dots, 1), atOnce = diffusionSeconds(page, dots, 4);
    report("error diffusion, 4 planes in turn", kMegapixels / inTurn, "Mpixel/s", plain / inTurn,
           "the plain form");
    report("error diffusion, 4 planes at once", kMegapixels / atOnce, "Mpixel/s", inTurn / atOnce,
           "in turn");
}

}  // namespace

// The exit code tells only whether the JBIG bytes agree; speeds never make it fail. Both pages are
// encoded before the results are joined, so a difference in the first doesn't hide the second.
int main() {
    const bool textAgrees = jbig("JBIG, text", textPage());
    const bool photoAgrees = jbig("JBIG, halftoned photograph", halftonedPage());
    halftoning();
    diffusion();
    return textAgrees && photoAgrees ? 0 : 1;
}
