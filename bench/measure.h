#pragma once

#include <chrono>
#include <cstdio>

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
