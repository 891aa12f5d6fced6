// Measurements of printers for tests and benchmarks: a real chart, and made-up ones.
#pragma once

#include <cmath>
#include <fstream>
#include <sstream>
#include <string>

#include "color/core/model_stage.h"
#include "color/science/spaces.h"
#include "color/wcs/device.h"

inline void addSample(CmmSampleSet& samples, std::span<const float> device, const CmmTriple& xyz) {
    samples.devices.insert(samples.devices.end(), device.begin(), device.end());
    samples.colors.insert(samples.colors.end(), xyz.begin(), xyz.end());
}

// Offset printing on coated paper: 1617 rows, of which the first is the paper.
inline CmmWcsDevice offsetPress() {
    CmmWcsDevice device;
    device.kind = CmmDeviceKind::Printer4;
    device.subtractive = true;
    device.samples.inputs = 4;
    device.totalInk = device.inkCoverage = 4 * 255;
    device.maximumBlack = 255;
    std::ifstream file("/usr/share/color/icc/FOGRA39L.ti3");
    for (std::string line; std::getline(file, line);) {
        float id, c, m, y, k;
        CmmTriple xyz;
        if (std::istringstream(line) >> id >> c >> m >> y >> k >> xyz[0] >> xyz[1] >> xyz[2]) {
            addSample(device.samples,
                      std::array{c * 255 / 100, m * 255 / 100, y * 255 / 100, k * 255 / 100},
                      {xyz[0] * 1.275f, xyz[1] * 1.275f, xyz[2] * 1.275f});
        }
    }
    return device;
}

// The WCS document of a CMYK printer with these measurements.
inline std::string cmykDocument(const CmmSampleSet& samples) {
    std::ostringstream text;
    text << "<cdm:ColorDeviceModel><cdm:CMYKPrinterDevice><cdm:MeasurementData><cdm:ColorCube>";
    for (size_t row = 0; row < samples.rows(); row++) {
        text << "<cdm:Sample><cdm:CMYK";
        for (size_t ink = 0; ink < 4; ink++)
            text << ' ' << "CMYK"[ink] << "='" << samples.device(row)[ink] / 2.55 << "'";
        text << "/><cdm:CIEXYZ";
        for (size_t c = 0; c < 3; c++)
            text << ' ' << "XYZ"[c] << "='" << samples.xyz(row)[c] / 1.275 << "'";
        text << "/></cdm:Sample>";
    }
    text << "</cdm:ColorCube></cdm:MeasurementData></cdm:CMYKPrinterDevice></cdm:ColorDeviceModel>";
    return text.str();
}

// Cyan, magenta, yellow, orange, green, violet, red and black, as far as there are amounts, each a
// filter over white paper.
inline CmmTriple filteredPaper(std::span<const float> amounts) {
    constexpr CmmTriple kPassed[] = {
        {0.18f, 0.27f, 0.8f}, {0.36f, 0.2f, 0.4f},  {0.72f, 0.8f, 0.13f},  {0.55f, 0.38f, 0.04f},
        {0.15f, 0.3f, 0.18f}, {0.14f, 0.09f, 0.4f}, {0.35f, 0.19f, 0.04f}, {0.03f, 0.03f, 0.03f}};
    CmmTriple xyz;
    for (size_t c = 0; c < 3; c++) {
        xyz[c] = 0.9f * CMM_D50[c];
        for (size_t ink = 0; ink < amounts.size(); ink++)
            xyz[c] *= 1 - (1 - kPassed[ink][c]) * std::pow(amounts[ink] / 255, 0.8f);
    }
    return xyz;
}

// All combinations of some levels of such inks, and a ramp of each.
inline CmmWcsDevice filterPrinter(CmmDeviceKind kind, uint32_t inks, uint32_t levels) {
    CmmWcsDevice device;
    device.kind = kind;
    device.subtractive = true;
    device.samples.inputs = inks;
    device.totalInk = device.inkCoverage = float(inks) * 255;
    for (uint32_t row = 0; row < std::pow(levels, inks); row++) {
        std::vector<float> amounts;
        for (uint32_t rest = row; amounts.size() < inks; rest /= levels)
            amounts.push_back(float(rest % levels) * 255 / float(levels - 1));
        addSample(device.samples, amounts, filteredPaper(amounts));
    }
    for (uint32_t i = 0; i < inks * 16; i++) {
        std::vector<float> amounts(inks);
        amounts[i / 16] = float(i % 16 + 1) * 255 / 16;
        addSample(device.samples, amounts, filteredPaper(amounts));
    }
    return device;
}

// The distance of two XYZ colours in L*a*b*.
inline double deltaE(std::span<const float> first, std::span<const float> second) {
    CmmTriple a, b;
    CmmXyzToLab(first.data(), a.data(), nullptr);
    CmmXyzToLab(second.data(), b.data(), nullptr);
    return std::hypot((a[0] - b[0]) / 2.55, a[1] - b[1], a[2] - b[2]);
}
