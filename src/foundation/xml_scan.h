// The search that XML reading and writing spend their time in.
#pragma once

#include <emmintrin.h>

#include <bit>

// The first unit in [at, end) that is one of the wanted ones; end when there is none.
template <class... Wanted>
const char16_t* xmlFindAny(const char16_t* at, const char16_t* end, Wanted... wanted) noexcept {
    while (end - at >= 8) {
        const __m128i units = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
        const auto equal = [units](char16_t unit) {
            return _mm_cmpeq_epi16(units, _mm_set1_epi16(static_cast<short>(unit)));
        };
        __m128i hits = _mm_setzero_si128();
        ((hits = _mm_or_si128(hits, equal(wanted))), ...);
        if (const int mask = _mm_movemask_epi8(hits)) {
            return at + std::countr_zero(static_cast<unsigned>(mask)) / 2;
        }
        at += 8;
    }
    while (at < end && ((*at != wanted) && ...))
        ++at;
    return at;
}

template <class... Wanted>
char16_t* xmlFindAny(char16_t* at, const char16_t* end, Wanted... wanted) noexcept {
    return at + (xmlFindAny(static_cast<const char16_t*>(at), end, wanted...) - at);
}
