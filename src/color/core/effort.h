// How long a search takes shows only while it runs: a few steps in the gamut of a real printer,
// thousands in one of made-up measurements. Searches and plug-in models count their steps here, and
// whoever asks for many colours keeps an eye on the count.
#pragma once

#include <cstdint>

// The steps that this thread has taken so far. Only differences mean anything.
inline thread_local uint64_t CmmSearchSteps = 0;

constexpr uint64_t CMM_STEP_NANOSECONDS = 12;  // roughly

// For all colours of a world together: half a minute of one core.
constexpr uint64_t CMM_MAX_SEARCH_STEPS = 2'000'000'000;
