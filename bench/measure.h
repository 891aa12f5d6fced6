#pragma once

#include <malloc.h>

#include <chrono>
#include <cstdio>

// Sets the heap up as in the program that runs jobs.
inline void useHeapOfJobs() {
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MXFAST, 0);
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
}

// Seconds that one call of `work` takes: the best of several calls, at least `least` seconds long
// in all, so that a disturbed run does not count.
template <class Work>
double bestSeconds(Work&& work, double least = 0.5) {
    using clock = std::chrono::steady_clock;
    double best = 1e30;
    double total = 0;
    for (int run = 0; run < 3 || total < least; ++run) {
        const auto start = clock::now();
        work();
        const double seconds = std::chrono::duration<double>(clock::now() - start).count();
        total += seconds;
        if (seconds < best)
            best = seconds;
    }
    return best;
}

// One line of a benchmark: the rate, and its ratio to something fixed measured in the same run.
inline void report(const char* what, double rate, const char* unit, double ratio,
                   const char* fixed) {
    std::printf("%-44s %10.1f %-10s %6.2f x %s\n", what, rate, unit, ratio, fixed);
}
