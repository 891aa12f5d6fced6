#pragma once

// Functions that are defined between CMN_AVX2_BEGIN and CMN_AVX2_END may use AVX2, so none of them
// may be called on a processor without it. Standard headers are included before the section: the
// linker could otherwise pick its AVX2 copy of an inline function for the whole library.

#if defined(__clang__)
#define CMN_AVX2_BEGIN \
    _Pragma("clang attribute push(__attribute__((target(\"avx2\"))), apply_to = function)")
#define CMN_AVX2_END _Pragma("clang attribute pop")
#else
#define CMN_AVX2_BEGIN _Pragma("GCC push_options") _Pragma("GCC target(\"avx2\")")
#define CMN_AVX2_END _Pragma("GCC pop_options")
#endif
