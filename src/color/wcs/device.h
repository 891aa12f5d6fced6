// What a WCS device model document says about its device: all that the device models are built of.
//
// Device values run from 0 to 255 for each colorant, and so do amounts of ink; XYZ has the white's
// Y at 127.5. Every number is finite.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "color/core/stage.h"
#include "color/science/spaces.h"

// The printer models take time and memory by the cube and the square of their samples.
constexpr uint32_t CMM_WCS_MAX_SAMPLES = 4096;

// Measurements: one row a sample, with its device values and its XYZ.
//
// Among a display's rows a gamma element stands as the device values (-1, gamma, offset) with the
// "XYZ" (gain, linear gain, transition point).
struct CmmSampleSet {
    uint32_t inputs = 0;         // colorants
    std::vector<float> devices;  // row after row
    std::vector<float> colors;   // likewise, three values a row

    CmmSampleSet() = default;
    // All values are 0.
    CmmSampleSet(uint32_t colorants, size_t rows)
        : inputs(colorants), devices(rows * colorants), colors(rows * 3) {}

    uint32_t rows() const { return uint32_t(colors.size() / 3); }
    std::span<float> device(size_t row) { return {&devices[row * inputs], inputs}; }
    std::span<const float> device(size_t row) const { return {&devices[row * inputs], inputs}; }
    std::span<float, 3> xyz(size_t row) { return std::span<float, 3>(&colors[row * 3], 3); }
    std::span<const float, 3> xyz(size_t row) const {
        return std::span<const float, 3>(&colors[row * 3], 3);
    }
    bool isGammaRow(size_t row) const { return devices[row * inputs] == -1.0f; }
};

enum class CmmDeviceKind : uint32_t {
    None = 0,
    Printer3 = CmmSignature("prt\3"),  // RGB and CMY
    Printer4 = CmmSignature("prt\4"),  // CMYK
    PrinterN = CmmSignature("prtn"),
    EBook = CmmSignature("eink"),  // RGBW
    Camera = CmmSignature("dcam"),
    Scanner = CmmSignature("scnr"),
    Crt = CmmSignature("CRT "),
    Lcd = CmmSignature("LCD "),
    Virtual = CmmSignature("virt"),
    Projector = CmmSignature("pjtv"),
};

enum class CmmBlackMethod : uint32_t {
    None = 0,
    Gcr = CmmSignature("KGCR"),
    Ucr = CmmSignature("KUCR"),
    Skeleton = CmmSignature("KSKE"),
};

struct CmmWcsDevice {
    CmmDeviceKind kind = CmmDeviceKind::None;
    bool subtractive = false;  // device values are amounts of ink
    std::array<float, 3> mediaWhite = CMM_D50;
    CmmSampleSet samples;  // CMM_WCS_MAX_SAMPLES rows at most, perhaps none

    // For printers and e-book screens only.
    float totalInk = 0;         // 255 for each colorant, unless the document has a limit
    CmmStagePtr linearization;  // one Bezier curve a colorant; may be null
    CmmBlackMethod blackMethod = CmmBlackMethod::None;
    float startBlack = 0;
    float maximumBlack = 0;
    float inkCoverage = 0;  // never above totalInk
    // Two Bezier curves on the document's own scale, replacement and cyan attenuation; may be null.
    CmmStagePtr blackReplacement;
};
