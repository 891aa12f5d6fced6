/*
 * Picks the kernel for a table's numbers of inputs and outputs, for 8-bit and for 16-bit tables;
 * numbers of inputs without kernels of their own get the general function.
 */
#include "color/kernels/frame.h"

namespace {

template <class Sample>
CmmTableKernel<Sample> select(uint32_t inputs, uint32_t outputs, CmmTableKernel<Sample> general) {
    static constexpr CmmTableKernel<Sample> kKernels[3][4] = {
        {CmmApplyOneInput<1>, CmmApplyOneInput<3>, CmmApplyOneInput<4>, CmmApplyOneInput<0>},
        {CmmApplyThreeInputs<1>, CmmApplyThreeInputs<3>, CmmApplyThreeInputs<4>,
         CmmApplyThreeInputs<0>},
        {CmmApplyFourInputs<1>, CmmApplyFourInputs<3>, CmmApplyFourInputs<4>,
         CmmApplyFourInputs<0>},
    };
    if (inputs != 1 && inputs != 3 && inputs != 4)
        return general;
    // The last column, built with 0, serves the other numbers of outputs, 2 or 5 for example. The
    // rows are for 1, 3 and 4 inputs, so 3 gives row 1 and 4 gives row 2.
    const uint32_t column = outputs == 1 ? 0 : outputs == 3 ? 1 : outputs == 4 ? 2 : 3;
    return kKernels[inputs == 1 ? 0 : inputs - 2][column];
}

}  // namespace

CmmTableKernel<uint8_t> CmmTable8KernelSelect(uint32_t inputs, uint32_t outputs) {
    return select<uint8_t>(inputs, outputs, CmmTable8ApplyGeneral);
}

CmmTableKernel<uint16_t> CmmTable16KernelSelect(uint32_t inputs, uint32_t outputs) {
    return select<uint16_t>(inputs, outputs, CmmTable16ApplyGeneral);
}
