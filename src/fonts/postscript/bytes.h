#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/postscript/errors.h"

// A stretch of font data. Reads outside it fail with fzenPsErrorOutside.
struct FzenPsBytes {
    const std::uint8_t* data;
    std::uint64_t size;

    const std::uint8_t* at(std::uint64_t offset, std::uint64_t length) const {
        if (offset > size || length > size - offset)
            throw FzenPsFailure{fzenPsErrorOutside};
        return data + offset;
    }
    std::uint8_t u8(std::uint64_t offset) const { return *at(offset, 1); }
    std::uint16_t u16(std::uint64_t offset) const { return fzenBig16(at(offset, 2)); }

    FzenPsBytes part(std::uint64_t offset, std::uint64_t length) const {
        return {at(offset, length), length};
    }
    FzenPsBytes from(std::uint64_t offset) const { return {at(offset, 0), size - offset}; }
};
