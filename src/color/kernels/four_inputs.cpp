/*
 * Builds the four-input kernels for tables of 8 and 16 bits, each handing its images to the shared
 * simplex walk.
 */
#include "color/kernels/simplex.h"

template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyFourInputs(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                             const CmmPixelBuffer& destination) {
    return CmmSimplexApply<4, Outputs>(table, source, destination);
}

CMM_KERNELS(CmmApplyFourInputs, uint8_t)
CMM_KERNELS(CmmApplyFourInputs, uint16_t)
