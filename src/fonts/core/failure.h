#pragma once

#include <cstdint>
#include <type_traits>

struct FzenContext;
struct FzenFont;

// How a technology's readers and interpreters leave when the font is at fault. It never leaves the
// technology: the entry operations turn it into their result.
struct FzenFailure {
    std::uint16_t error;
};

// An entry operation made of one that throws. Where that has no result, success is 0.
template <auto operation, class... Arguments>
std::uint16_t fzenGuarded(FzenContext& context, FzenFont& font, Arguments... arguments) {
    try {
        if constexpr (std::is_void_v<decltype(operation(context, font, arguments...))>) {
            operation(context, font, arguments...);
            return 0;
        } else {
            return operation(context, font, arguments...);
        }
    } catch (const FzenFailure& failure) {
        return failure.error;
    }
}
