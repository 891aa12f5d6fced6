// Three and four inputs: the general kernel with its loops unrolled. The corners of a pixel's
// simplex are those of the cell's path from the lowest to the highest node that steps along the
// inputs in the order of falling fractions; ties may be taken either way, the corner between them
// weighs nothing. (The compiler is told to unroll: only then do the corners stay in registers.)
#pragma once

#include <utility>

#include "color/kernels/frame.h"
#include "color/kernels/wide.h"

// Puts the larger one first, without a branch that would have to be guessed.
inline void CmmOrderFalling(uint64_t& a, uint64_t& b) {
    const uint64_t larger = a > b ? a : b;
    b ^= a ^ larger;
    a = larger;
}

inline void CmmSortFalling(uint64_t (&steps)[3]) {
    CmmOrderFalling(steps[0], steps[1]);
    CmmOrderFalling(steps[1], steps[2]);
    CmmOrderFalling(steps[0], steps[1]);
}

inline void CmmSortFalling(uint64_t (&steps)[4]) {
    CmmOrderFalling(steps[0], steps[1]);
    CmmOrderFalling(steps[2], steps[3]);
    CmmOrderFalling(steps[0], steps[2]);
    CmmOrderFalling(steps[1], steps[3]);
    CmmOrderFalling(steps[1], steps[2]);
}

// A weighted sum of samples as an output sample. 8-bit samples are rounded: cut off, half of the
// pixels of an image would lose a level each time it is transformed, even to its own colours.
template <class Sample, class To>
constexpr To CmmScaleSum(uint32_t sum) {
    if constexpr (sizeof(Sample) == 1)
        return To((sum + 127) / 255);
    else if constexpr (sizeof(To) == 2)
        return To(sum / 65535);
    else
        return To(((sum >> 1) + 0x403fbf) / 0x807f7f);  // sum / (65535 * 257.0) + 0.5
}

// What the kernels need of a table, kept where no pixel that is written can change it.
template <uint32_t Inputs, class Sample>
class CmmSimplex {
  public:
    explicit CmmSimplex(const CmmTableEvaluator<Sample>& table)
        : grid_(table.grid.data()),
          inputMap_(table.inputMap.data()),
          fracShift_(table.fracShift),
          fracMask_(table.fracMask) {
#pragma GCC unroll 5
        for (uint32_t c = 0; c < Inputs; c++) {
            cells_[c] = table.cell(c);
            strides_[c] = table.vertexOffsets[1u << c];
        }
        if constexpr (Inputs <= 3) {
            std::copy_n(table.domain.begin(), Inputs, domain_);
            for (const CmmTableDomain& domain : domain_)
                whole_ &= domain.whole();
        }
    }

    // Finds the corners around a colour.
    template <class From>
    void locate(const From (&samples)[Inputs]) {
        constexpr uint32_t bits = 8 * sizeof(Sample), full = (1u << bits) - 1;
        const Sample* node = grid_;
        uint64_t steps[Inputs];
#pragma GCC unroll 5
        for (uint32_t c = 0; c < Inputs; c++) {
            const uint32_t value = enter(samples[c], c);
            node += cells_[c][bits == 8 ? value : value >> 4];
            const uint32_t fraction =
                (value & fracMask_) << (bits - fracShift_) | value >> fracShift_;
            steps[c] = uint64_t(fraction) << 32 | strides_[c];
        }
        CmmSortFalling(steps);
        uint32_t left = full;
#pragma GCC unroll 5
        for (uint32_t c = 0; c < Inputs; c++) {
            const uint32_t fraction = uint32_t(steps[c] >> 32);
            nodes_[c] = node;
            weights_[c] = left - fraction;
            left = fraction;
            node += uint32_t(steps[c]);
        }
        nodes_[Inputs] = node;
        weights_[Inputs] = left;
    }

    template <class To>
    To output(uint32_t o) const {
        uint32_t sum = 0;
#pragma GCC unroll 5
        for (uint32_t c = 0; c <= Inputs; c++)
            sum += weights_[c] * nodes_[c][o];
        return CmmScaleSum<Sample, To>(sum);
    }

  private:
    template <class From>
    uint32_t enter(From sample, uint32_t c) const {
        if constexpr (Inputs <= 3) {
            if constexpr (sizeof(From) == 1)
                return inputMap_[3 * sample + c];
            if (!whole_)
                return domain_[c].stretch(sample);
        }
        return CmmWiden<Sample>(sample);
    }

    const Sample* grid_;
    const Sample* inputMap_;
    const uint32_t* cells_[Inputs];
    uint32_t strides_[Inputs];
    uint32_t fracShift_, fracMask_;
    CmmTableDomain domain_[3];
    bool whole_ = true;
    const Sample* nodes_[Inputs + 1];
    uint32_t weights_[Inputs + 1];
};

// `Outputs` 0 is any number.
template <uint32_t Inputs, uint32_t Outputs, class Sample>
CmmStatus CmmSimplexApply(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                          const CmmPixelBuffer& destination) {
    const uint32_t outputs = Outputs != 0 ? Outputs : table.outputCount;
    const uint32_t fromStep = source.pixelStep, toStep = destination.pixelStep;
    int32_t fromChannels[Inputs], toChannels[CMM_MAX_CHANNELS];
    std::copy_n(source.channelOffsets.begin(), Inputs, fromChannels);
    std::copy_n(destination.channelOffsets.begin(), outputs, toChannels);
    const CmmWideRow wide(table, source, destination);

    const auto run = [&]<class From, class To>() {
        CmmSimplex<Inputs, Sample> simplex(table);
        // Neighbours are often equal: the last colour is kept, once there is one.
        constexpr bool keeps = sizeof(From) == 1 && Outputs != 0;
        From last[Inputs];
        To result[Outputs + 1];
        bool any = false;
        return CmmForEachRow(
            source, destination, [&](const uint8_t* from, uint8_t* to, uint32_t columns) {
                const uint32_t done = wide.run(from, to, columns);
                const From* in = reinterpret_cast<const From*>(from) + size_t(done) * fromStep;
                To* out = reinterpret_cast<To*>(to) + size_t(done) * toStep;
                for (uint32_t x = done; x < columns; x++, in += fromStep, out += toStep) {
                    From samples[Inputs];
#pragma GCC unroll 5
                    for (uint32_t c = 0; c < Inputs; c++)
                        samples[c] = in[fromChannels[c]];
                    if constexpr (keeps) {
                        if (!any || !std::equal(samples, samples + Inputs, last)) {
                            simplex.locate(samples);
                            for (uint32_t o = 0; o < Outputs; o++)
                                result[o] = simplex.template output<To>(o);
                            std::copy_n(samples, Inputs, last);
                            any = true;
                        }
                        for (uint32_t o = 0; o < Outputs; o++)
                            out[toChannels[o]] = result[o];
                    } else {
                        simplex.locate(samples);
                        for (uint32_t o = 0; o < outputs; o++)
                            out[toChannels[o]] = simplex.template output<To>(o);
                    }
                }
            });
    };
    if constexpr (sizeof(Sample) == 1)
        return run.template operator()<uint8_t, uint8_t>();
    else
        return CmmForSampleTypes(source, destination, run);
}
