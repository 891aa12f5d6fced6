#pragma once

#include <cstdint>
#include <string>

#include "platform/errors.h"

// Physical memory that this process may use, in bytes: the machine's, or the container's limit when
// that is smaller. 0 when the system doesn't tell.
uint64_t platformMemorySize();

// Processors that this process may use, at least 1.
uint32_t platformProcessorCount();

uint32_t platformProcessId();

// value * numerator / denominator with a 64-bit product, halves rounded away from zero; -1 when the
// denominator is 0 or the result does not fit.
constexpr int32_t MulDiv(int32_t value, int32_t numerator, int32_t denominator) {
    if (denominator == 0)
        return -1;
    const int64_t product = int64_t{value} * numerator;
    const uint64_t magnitude = product < 0 ? -uint64_t(product) : uint64_t(product);
    const uint64_t divisor =
        denominator < 0 ? -uint64_t(int64_t{denominator}) : uint64_t(denominator);
    const uint64_t quotient = (magnitude + divisor / 2) / divisor;
    const bool negative = (product < 0) != (denominator < 0);
    if (quotient > uint64_t{INT32_MAX} + (negative ? 1 : 0))
        return -1;
    return int32_t(negative ? -int64_t(quotient) : int64_t(quotient));
}
