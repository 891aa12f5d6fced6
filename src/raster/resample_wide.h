#pragma once

#include <cstdint>

// Rows of interpolated 8-bit pixels on vectors, for images whose axes are parallel to those of the
// device. Results are bit for bit those of the code that goes pixel by pixel.

// Whether the processor has the vectors. Nothing below may be called without them.
bool pntHasWideRows();

// Go on top of bicubic sums of bytes and words before their fractions are dropped: more than the
// rounding of the weights takes away.
constexpr float pntByteExtra = 1.0f / 1024;
constexpr float pntWordExtra = 1.0f / 4;

// What a device column takes from two neighbours of a row.
struct pntLinearColumn {
    int32_t at;        // byte of the first; eight bytes from there on are read
    int32_t fraction;  // how much the second counts, of 2^15
};

// What it takes from four neighbours.
struct pntCubicColumn {
    int64_t at;  // sample of the first
    float weight[4];
};

// These draw pixels of 3 or 4 channels in groups, and return how many they drew; fewer than a
// group are left.
int32_t pntDrawLinear(uint32_t channels, const uint8_t* const (&rows)[2], int32_t fraction,
                      const pntLinearColumn* columns, int32_t count, uint8_t* out);
// `sums` has four samples from the last neighbour on, whatever the number of channels.
int32_t pntDrawCubic(uint32_t channels, const float* sums, const pntCubicColumn* columns,
                     int32_t count, uint8_t* out);

// Adds up four weighted rows of samples, and returns how many it added up; fewer than eight are
// left.
int64_t pntSumRows(const uint8_t* const (&rows)[4], const float (&weights)[4], float* sums,
                   int64_t count);
