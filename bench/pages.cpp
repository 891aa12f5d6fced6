// Heavy pages, each in a process of its own. At 1200 dpi they have 16 times the pixels that they
// have at 300, and should take at most 16 times as long. On a printer of one bit a pixel, whose
// bands are 24 times as tall as those of a colour printer, they should take at most twice as long
// as there, and little memory.

#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "measure.h"
#include "tests/heavy_pages.h"

namespace {

struct Cost {
    double seconds = 1e30;
    double megabytes = 0;
    bool printed = true;
};

// The best of three.
Cost costOf(const std::string& document, const std::string& recorder) {
    Cost best;
    for (int i = 0; i < 3; ++i) {
        const pid_t child = fork();
        if (child == 0)
            _exit(MeteredJob(document, recorder).printed ? 0 : 1);
        int status = 0;
        rusage usage{};
        wait4(child, &status, 0, &usage);
        best.printed = status == 0;
        best.seconds =
            std::min(best.seconds, static_cast<double>(usage.ru_utime.tv_sec) +
                                       1e-6 * static_cast<double>(usage.ru_utime.tv_usec));
        best.megabytes = std::max(best.megabytes, static_cast<double>(usage.ru_maxrss) / 1024);
    }
    return best;
}

}  // namespace

int main(int count, char** words) {
    // The heap is set up as in the program that runs jobs.
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MXFAST, 0);
    const Contents photograph{{"a.tif", pictureTiff(1600, 1200)}};
    const Contents hatch{{"a.tif", pictureTiff(16, 16)}};
    const struct {
        const char* name;
        MeteredPage page;
    } pages[] = {
        {"transparent strokes", {transparentStrokes(), {}}},
        {"curved edges with gradients", {curvedEdges(), {}, 794, 1123}},
        {"a photograph in strips", {stripsOfOneRow(), photograph}},
        {"nested groups", {nestedGroups(), {}}},
        {"masked photographs", {maskedPhotographs(), photograph}},
        {"a map's parcels, each hatched its own way", {hatchedParcels(), hatch}},
        {"hatches skewed within skewed visuals", {skewedHatches(), hatch}},
    };
    std::printf("%-52s %20s %20s\n", "", "300 dpi", "1200 dpi");
    for (const auto& [name, page] : pages) {
        if (count > 1 && std::string(name).find(words[1]) == std::string::npos)
            continue;
        const std::string document = documentOf(page);
        for (const std::string format : {"rgb24", "gray1"}) {
            std::printf("%-44s %-7s", name, format.c_str());
            double first = 0;
            for (const char* resolution : {"300", "1200"}) {
                const Cost cost =
                    costOf(document, "format=" + format + ";resolution=" + resolution);
                std::printf(" %9.2f s %6.0f MB%s", cost.seconds, cost.megabytes,
                            cost.printed ? "" : " NOT PRINTED");
                std::fflush(stdout);
                if (first)
                    std::printf(" %6.1f x\n", cost.seconds / first);
                first = cost.seconds;
            }
        }
    }
}
