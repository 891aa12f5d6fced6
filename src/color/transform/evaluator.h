// Sampled tables as the pixel kernels read them.
//
// A transform is sampled on a grid with the same number of points for every input. A kernel finds a
// pixel's grid cell by adding up one table entry an input, takes the position within the cell from
// a shift and a mask, and interpolates between corners of the cell, all in integers.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "color/core/object.h"
#include "color/core/pixel_buffer.h"
#include "color/core/stage.h"

template <class Sample>
struct CmmTableEvaluator;

// The part of an input's range that the grid covers: a 16-bit value v enters as 0 up to `low`, as
// 65535 from `high` on and as (v - low) * 65535 / span between them. With `root` the square root of
// that (as a fraction of 65535) enters: inputs that are proportional to light have most of what the
// eye sees in their lowest part, and the grid's points lie closer there.
struct CmmTableDomain {
    uint16_t low = 0;
    uint16_t high = 65535;
    uint16_t span = 65535;  // never 0
    uint16_t root = 0;

    uint16_t stretch(uint32_t v) const {
        if (v <= low || v >= high)
            return v <= low ? 0 : 65535;
        const uint32_t inside = (v - low) * 65535u / span;
        return root ? uint16_t(std::sqrt(float(inside) * 65535.0f)) : uint16_t(inside);
    }
    constexpr bool whole() const { return low == 0 && high == 65535 && !root; }
};

// Transforms the rows and columns that both images have, in place, too. Both buffers are
// interleaved and have at least the evaluator's channels. The kernels for 8-bit tables get 1-byte
// samples only, those for 16-bit tables any mix.
template <class Sample>
using CmmTableKernel = CmmStatus (*)(const CmmTableEvaluator<Sample>& table,
                                     const CmmPixelBuffer& source,
                                     const CmmPixelBuffer& destination);

// `Sample` is uint8_t or uint16_t, B its bits. Nothing changes after filling.
template <class Sample>
struct CmmTableEvaluator {
    static constexpr uint32_t kBits = 8 * sizeof(Sample);
    // Entries of one cell table: one for each input code (8-bit) or each 16th one (16-bit), with
    // one for 65536 at the end when there is one input.
    static constexpr uint32_t kCurveEntries = sizeof(Sample) == 1 ? 256 : 4096;
    // The grid ends with this many unused samples, so that a node may be read with wide loads.
    static constexpr uint32_t kGridPadding = 32;

    uint32_t inputCount = 0;
    uint32_t outputCount = 0;
    CmmTableKernel<Sample> kernel = nullptr;

    // Points per input, 2^k + 1; 0 with one input, which has curves and no grid.
    uint32_t gridPoints = 0;

    // Two or more inputs: for each, where a value's cell begins, in samples of the grid:
    // cell(c)[v] = (v >> fracShift) * stride(c) for 8 bits, with v >> 4 as the index for 16 bits.
    // One input: for each output, the output values (of Sample's range) at evenly spaced inputs:
    // 256 of them for 8 bits, 4097 for 16 bits, the last standing for the input 65536.
    const uint32_t* cell(uint32_t c) const { return cellTables.data() + size_t(c) * cellEntries; }
    std::vector<uint32_t> cellTables;
    uint32_t cellEntries = 0;

    // gridPoints^inputCount nodes of outputCount samples, the last input varying fastest.
    std::vector<Sample> grid;

    // Three and four inputs: for every corner m of a cell its distance from the lowest one, the sum
    // of the strides of the inputs whose bits are set in m (bit 0: first input).
    // Two inputs, five and more: the strides.
    std::vector<uint32_t> vertexOffsets;

    // An input value v lies in cell v >> fracShift. Its position in the cell, as a fraction of 2^B
    // - 1, is fraction(v): the bits below the cell, with the cell's number repeated behind them, so
    // that the largest value is the last node exactly.
    uint32_t fracShift = kBits;
    uint32_t fracMask = 0;
    constexpr uint32_t fraction(uint32_t v) const {
        return ((v & fracMask) << (kBits - fracShift)) | v >> fracShift;
    }

    std::array<CmmTableDomain, 3> domain;  // the whole range with four and more inputs
    // inputMap[3 * x + c]: the 1-byte sample x of input c with that applied, as a Sample.
    std::array<Sample, 3 * 256> inputMap{};
    void setDomain(uint32_t input, const CmmTableDomain& part);

    // Stores the colours of some nodes, from the `first` one on: floats on the scale of 0 to 255.
    void setNodes(uint32_t first, const CmmSampleArray& colors);
    // One input: samples the curves of the function.
    void setCurves(const CmmStage& function);

    // The ICC lut tag that holds the table, without padding: bytes that write() gives.
    uint64_t tagSize() const;
    CmmDigest digest() const;
    uint64_t bytes() const {
        return sizeof *this + cellTables.size() * sizeof(uint32_t) + grid.size() * sizeof(Sample);
    }
};

using CmmTable8 = CmmTableEvaluator<uint8_t>;
using CmmTable16 = CmmTableEvaluator<uint16_t>;

// The kernels by their numbers of inputs and outputs, in kernels/frame.cpp.
CmmTableKernel<uint8_t> CmmTable8KernelSelect(uint32_t inputs, uint32_t outputs);
CmmTableKernel<uint16_t> CmmTable16KernelSelect(uint32_t inputs, uint32_t outputs);

// Grid points for a quality of 1 to 8 (2, 3, 5, 9, 17, 33, 65, 129; 33 for others), fewer from the
// fourth input on, down to 5; 0 for one input.
uint32_t CmmGridPoints(uint32_t inputs, uint32_t quality);

// An empty table with everything but its contents. CMM_INVALID for impossible counts,
// CMM_TOO_LARGE for a grid that is too large.
template <class Sample>
CmmStatus CmmTableCreate(CmmTableEvaluator<Sample>& table, uint32_t inputs, uint32_t outputs,
                         uint32_t quality);
inline CmmStatus CmmTable8Create(CmmTable8& table, uint32_t inputs, uint32_t outputs,
                                 uint32_t quality) {
    return CmmTableCreate(table, inputs, outputs, quality);
}
inline CmmStatus CmmTable16Create(CmmTable16& table, uint32_t inputs, uint32_t outputs,
                                  uint32_t quality) {
    return CmmTableCreate(table, inputs, outputs, quality);
}

// Writes an ICC lut8 ('mft1') or lut16 ('mft2') tag, padded to a multiple of 4 bytes.
template <class Sample>
CmmStatus CmmTableWrite(const CmmTableEvaluator<Sample>& table, CmmStream& stream);
