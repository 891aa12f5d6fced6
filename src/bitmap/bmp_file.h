#pragma once

#include <cstdint>

// A 16-bit sample with 4096 as 0.0 and 12288 as 1.0, as an 8-bit one with the transfer curve of
// ITU-R BT.709.
uint8_t pntScRgb16To8(uint16_t value);
