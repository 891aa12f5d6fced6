// A filter on a printer's pixels that smooths the edges of dark shapes. It only adds colorant.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "color/transform/sampling.h"
#include "color/transform/world.h"

// What the filter needs to know of a device. Only read once it is made; serves any number of runs.
struct CmmChannelSampler {
    uint32_t channels() const { return lightening.inputs(); }

    // From a colour to a lighter one, which other pixels must reach to count as dark beside it.
    CmmTablePair lightening;
    // Of each colorant alone: 2 x (L - 128), with L on the scale of 0 to 255.
    std::vector<int32_t> lightness;
};

// Guarded.
CmmStatus CmmSamplerCreate(CmmChannelSampler& sampler, const CmmProfilePtr& device);

// One image on its way through the filter, band by band, on one thread. The result does not depend
// on the bands. It is no CmmTransform: rows depend on those before them.
class CmmEdgeRun {
  public:
    // The last rows that have come are held back, so many at most.
    static constexpr uint32_t kLag = 3;

    // The sampler must outlive the run. Throws std::bad_alloc.
    CmmEdgeRun(const CmmChannelSampler& sampler, uint32_t width);

    // Interleaved 8-bit samples of the run's channels and width.
    bool accepts(const CmmPixelBuffer& image) const;
    uint32_t withheld() const { return withheld_; }
    // What apply() gives for a band of so many rows.
    uint64_t rowsFor(uint32_t rows, bool isLast) const;

    // Takes the source's rows and writes rowsFor() rows. Requires images that are accepted and room
    // for those rows; the images may share their memory when their rows begin at the same places.
    // The run is over after the last band, or a failure.
    CmmStatus apply(const CmmPixelBuffer& source, const CmmPixelBuffer& destination, bool isLast);

  private:
    // Its pixels and their lightened colours, with two blank pixels at each end.
    struct Row {
        std::vector<uint8_t> pixels, lightened;
    };

    // Null is a blank row.
    CmmStatus advance(const CmmPixelBuffer* source, uint32_t y);
    void filterRow(const CmmPixelBuffer& destination, uint32_t y) const;

    const CmmChannelSampler& sampler_;
    const uint32_t width_;
    // Around the row to be written, which is the third; the last is the newest.
    std::array<Row, 3 + kLag> rows_;
    uint32_t withheld_ = 0;
};
