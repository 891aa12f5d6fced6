#include "color/kernels/frame.h"

CmmTableKernel<uint8_t> CmmTable8KernelSelect(uint32_t inputs, uint32_t outputs) {
    if (inputs != 1)
        return CmmTable8ApplyGeneral;
    switch (outputs) {
        case 1:
            return CmmTable8Apply1<1>;
        case 3:
            return CmmTable8Apply1<3>;
        case 4:
            return CmmTable8Apply1<4>;
        default:
            return CmmTable8Apply1<0>;
    }
}

CmmTableKernel<uint16_t> CmmTable16KernelSelect(uint32_t inputs, uint32_t outputs) {
    if (inputs != 1)
        return CmmTable16ApplyGeneral;
    switch (outputs) {
        case 1:
            return CmmTable16Apply1<1>;
        case 3:
            return CmmTable16Apply1<3>;
        case 4:
            return CmmTable16Apply1<4>;
        default:
            return CmmTable16Apply1<0>;
    }
}
