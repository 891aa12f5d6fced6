// A transform sampled into an 8-bit and a 16-bit table; images take the one that suits their
// samples.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "color/core/workers.h"
#include "color/transform/evaluator.h"

class CmmTablePair final : public CmmTransform {
  public:
    uint32_t inputs() const { return table8.inputCount; }
    uint32_t outputs() const { return table8.outputCount; }

    // The 8-bit table for images of 1-byte samples on both sides, else the 16-bit one. CMM_INVALID,
    // with nothing written, when an image has fewer channels than the transform.
    CmmStatus apply(uint32_t flags, const CmmPixelBuffer& source,
                    const CmmPixelBuffer& destination) const override;

    CmmDigest digest() const;
    // The memory that both tables take.
    uint64_t bytes() const { return table8.bytes() + table16.bytes(); }

    CmmTable8 table8;
    CmmTable16 table16;
};

// The input values that a colour space reaches, channel by channel, on the scale of 0 to 255.
struct CmmInputRange {
    std::array<float, 3> low{0, 0, 0};
    std::array<float, 3> high{255, 255, 255};
    bool linearLight = false;  // the values are proportional to light
};

CmmStatus CmmTablePairCreate(CmmTablePair& pair, uint32_t inputs, uint32_t outputs,
                             uint32_t quality);

// Samples a pipeline into both tables. With a range (up to three inputs) the grid covers only that
// part of the input. A `slow` pipeline is worth threads for a small grid, too.
CmmStatus CmmTablePairFill(CmmTablePair& pair, const CmmStagePtr& source,
                           const CmmInputRange* range = nullptr, bool slow = false);

// The 16-bit table as a lut16 tag.
CmmStatus CmmTablePairWrite(const CmmTablePair& pair, CmmStream& stream);
