// Heavy pages, each in a process of its own. At 1200 dpi they have 16 times the pixels that they
// have at 300, and should take at most 16 times as long. On a printer of one bit a pixel, whose
// bands are 24 times as tall as those of a colour printer, they should take at most twice as long
// as there, and little memory.
//
// Each line tells what share of its allowance the page took, and how long a step of its meter. A
// step below 0.4 nanoseconds or above 2.4 means that the page does a kind of work that is charged
// wrongly, or not at all, and that bench/meter lacks.
//
// With a word, only the pages whose names hold it; with an XPS file, what that takes.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "host/heap.h"
#include "measure.h"
#include "photograph.h"
#include "tests/heavy_pages.h"

namespace {

struct Cost {
    double seconds = 1e30;
    double megabytes = 0;
    struct {
        bool printed;
        double share;        // of the allowance
        double nanoseconds;  // a step
    } job{};
};

// The best of three.
Cost costOf(const std::string& document, const std::string& recorder) {
    Cost best;
    for (int i = 0; i < 3; ++i) {
        int ends[2];
        if (pipe(ends) != 0)
            std::abort();
        const pid_t child = fork();
        if (child == 0) {
            const MeteredJob job(document, recorder, cmnAllowance::ofPage(document.size()));
            best.job = {job.printed, job.share, job.seconds / static_cast<double>(job.steps) * 1e9};
            _exit(write(ends[1], &best.job, sizeof best.job) < 0);
        }
        close(ends[1]);
        const bool answered = read(ends[0], &best.job, sizeof best.job) == sizeof best.job;
        best.job.printed = best.job.printed && answered;
        close(ends[0]);
        rusage usage{};
        wait4(child, nullptr, 0, &usage);
        best.seconds =
            std::min(best.seconds, static_cast<double>(usage.ru_utime.tv_sec) +
                                       1e-6 * static_cast<double>(usage.ru_utime.tv_usec));
        best.megabytes = std::max(best.megabytes, static_cast<double>(usage.ru_maxrss) / 1024);
    }
    return best;
}

void report(const char* name, const std::string& document) {
    for (const std::string format : {"rgb24", "gray1"}) {
        std::printf("%-44s %-6s", name, format.c_str());
        double first = 0;
        for (const char* resolution : {"300", "1200"}) {
            const Cost cost = costOf(document, "format=" + format + ";resolution=" + resolution);
            std::printf(" %7.2f s %5.0f MB %5.1f%% %5.2f ns%s", cost.seconds, cost.megabytes,
                        100 * cost.job.share, cost.job.nanoseconds,
                        cost.job.printed ? "" : " NOT PRINTED");
            if (first)
                std::printf(" %6.1f x", cost.seconds / first);
            std::fflush(stdout);
            first = cost.seconds;
        }
        std::printf("\n");
    }
}

// The same photograph under several names, each an image of its own.
Contents photographs(int count) {
    const TestFolder folder;
    folder.write("a.ppm", photograph(4000, 3000));
    if (!folder.run("cjpeg -quality 85 a.ppm > a.jpg"))
        std::fprintf(stderr, "cjpeg failed\n");
    Contents files;
    while (count-- > 0)
        files[std::to_string(count) + ".jpg"] = folder.read("a.jpg");
    return files;
}

}  // namespace

int main(int count, char** words) {
    hostPrepareHeap();
    const Contents photograph{{"a.tif", pictureTiff(1600, 1200)}};
    const Contents hatch{{"a.tif", pictureTiff(16, 16)}};
    const struct {
        const char* name;
        MeteredPage page;
    } pages[] = {
        {"transparent strokes", {transparentStrokes(), {}}},
        {"curved edges with gradients", {curvedEdges(), {}, 794, 1123}},
        {"a photograph in strips", {stripsOfOneRow(), photograph}},
        {"glows on a clear page", {glows(140, 130), {}}},
        {"nested groups", {nestedGroups(), {}}},
        {"masked photographs", {maskedPhotographs(), photograph}},
        {"a map's parcels, each hatched its own way", {hatchedParcels(), hatch}},
        {"hatches skewed within skewed visuals", {skewedHatches(), hatch}},
        {"a collage of 40 photographs", {collage(40), photographs(40)}},
        {"wide JPEG XR pictures", widePictures(4)},
        {"4,000 hairlines in all directions", {randomLines(4'000), {}}},
        {"traces of 1,000,000 points", {traces(1'000, 1'000), {}}},
        {"a way of 1,000,000 points", {wanderings(1'000'000), {}}},
        {"200,000 small squares in any order", {scatteredSquares(200'000), {}}},
    };
    const std::string wanted = count > 1 ? words[1] : "";
    std::printf("%-51s %-35s 1200 dpi\n", "", "300 dpi");
    if (std::ifstream file{wanted, std::ios::binary}; count > 1 && file) {
        report(words[1], {std::istreambuf_iterator<char>(file), {}});
        return 0;
    }
    for (const auto& [name, page] : pages)
        if (std::string(name).find(wanted) != std::string::npos)
            report(name, documentOf(page));
}
