// The 8-bit tables of three and four inputs for eight pixels at a time, where the processor can do
// it. The results are those of the plain kernels, bit for bit.
#pragma once

#include <cstdint>

#include "color/core/pixel_buffer.h"
#include "color/transform/evaluator.h"

class CmmWideRow {
  public:
    // Does nothing for 16-bit tables, restricted inputs and pixels of other than up to 4 bytes.
    CmmWideRow(const CmmTable8& table, const CmmPixelBuffer& source,
               const CmmPixelBuffer& destination);
    CmmWideRow(const CmmTable16&, const CmmPixelBuffer&, const CmmPixelBuffer&) {}

    // Transforms the row's first pixels and answers how many.
    uint32_t run(const uint8_t* from, uint8_t* to, uint32_t columns) const {
        return function_ ? function_(*this, from, to, columns) : 0;
    }

  private:
    template <uint32_t Inputs, uint32_t FromStep, uint32_t ToStep>
    friend struct CmmWideKernel;
    using Function = uint32_t (*)(const CmmWideRow& row, const uint8_t* from, uint8_t* to,
                                  uint32_t columns);

    Function function_ = nullptr;
    const uint8_t* grid_ = nullptr;
    uint32_t fracShift_ = 0;
    uint32_t strides_[4] = {};
    // Byte shuffles of four pixels: from the source's into input c in byte c of a 4-byte group, and
    // from output o in byte o into the destination's.
    alignas(16) uint8_t fromOrder_[16];
    alignas(16) uint8_t toOrder_[16];
    bool keeps_ = false;  // some of the destination's bytes are no outputs and stay
};
