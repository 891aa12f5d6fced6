// Heavy pages on a printer of one bit a pixel, whose bands are 24 times as tall as those of a
// colour printer: they should take at most twice as long, and little memory. Each is a process of
// its own.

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
};

// The best of three.
Cost costOf(const std::string& document, const char* recorder) {
    Cost best;
    for (int i = 0; i < 3; ++i) {
        const pid_t child = fork();
        if (child == 0)
            _exit(MeteredJob(document, recorder).printed ? 0 : 1);
        int status = 0;
        rusage usage{};
        wait4(child, &status, 0, &usage);
        if (status != 0) {
            std::fprintf(stderr, "not printed\n");
            std::exit(1);
        }
        best.seconds =
            std::min(best.seconds, static_cast<double>(usage.ru_utime.tv_sec) +
                                       1e-6 * static_cast<double>(usage.ru_utime.tv_usec));
        best.megabytes = std::max(best.megabytes, static_cast<double>(usage.ru_maxrss) / 1024);
    }
    return best;
}

}  // namespace

int main() {
    // The heap is set up as in the program that runs jobs.
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MXFAST, 0);
    const Contents photograph{{"a.tif", pictureTiff(1600, 1200)}};
    const struct {
        const char* name;
        MeteredPage page;
    } pages[] = {
        {"transparent strokes", {transparentStrokes(), {}}},
        {"curved edges with gradients", {curvedEdges(), {}, 794, 1123}},
        {"a photograph in strips", {stripsOfOneRow(), photograph}},
        {"nested groups", {nestedGroups(), {}}},
        {"masked photographs", {maskedPhotographs(), photograph}},
    };
    for (const auto& [name, page] : pages) {
        const std::string document = documentOf(page);
        const Cost color = costOf(document, "format=rgb24"),
                   gray = costOf(document, "format=gray1");
        report(name, gray.seconds, "s", gray.seconds / color.seconds, "the time in RGB");
        report("  memory", gray.megabytes, "MB", gray.megabytes / color.megabytes, "that in RGB");
    }
}
