/*
 * Applies tables of three inputs by handing them to the simplex kernel, instantiated for 8-bit and
 * 16-bit samples.
 */
#include "color/kernels/simplex.h"

template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyThreeInputs(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                              const CmmPixelBuffer& destination) {
    return CmmSimplexApply<3, Outputs>(table, source, destination);
}

CMM_KERNELS(CmmApplyThreeInputs, uint8_t)
CMM_KERNELS(CmmApplyThreeInputs, uint16_t)
