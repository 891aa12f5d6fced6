/*
 * Makes a picture in memory for benchmarks that need a photograph; a fixed seed gives the same
 * bytes for the same size.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

inline constexpr uint32_t kPhotoWidth = 6000, kPhotoHeight = 4000;

// Soft shapes with the noise of a camera, as a PPM file; 24 megapixels unless said.
inline std::string photograph(uint32_t width = kPhotoWidth, uint32_t height = kPhotoHeight) {
    std::string text = "P6\n" + std::to_string(width) + " " + std::to_string(height) + "\n255\n";
    text.reserve(text.size() + size_t{width} * height * 3);
    uint32_t random = 1;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (uint32_t c = 0; c < 3; ++c) {
                random = random * 1664525 + 1013904223;
                // At x = 3000, y = 0 this is 9,000,000 >> 17 = 68.
                const uint32_t shape = (x * x + y * y * (c + 1)) >> 17 & 255;
                // Folding keeps the shape within 0 to 127, so with 60 and noise of 0 to 7 a sample
                // stays within 60 to 194.
                text +=
                    static_cast<char>((shape < 128 ? shape : 255 - shape) + 60 + (random >> 29));
            }
    return text;
}
