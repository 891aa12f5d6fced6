// Simplex interpolation in any number of dimensions: the orders of the fractions divide a cell into
// simplices; the pixel lies in the one whose corners are met by stepping along the inputs, the
// largest fraction first. Each corner weighs as much as its fraction exceeds the next one.
#include "color/kernels/frame.h"

namespace {

template <class Sample>
struct Corner {
    const Sample* node;
    uint32_t weight;
};

// The corners around a pixel and their weights, inputs + 1 of them.
template <class Sample, class From>
void findCorners(const CmmTableEvaluator<Sample>& table, const int32_t* channels, const From* in,
                 Corner<Sample>* corners) {
    constexpr uint32_t full = (1u << CmmTableEvaluator<Sample>::kBits) - 1;
    const uint32_t inputs = table.inputCount;
    struct Step {
        uint32_t fraction, offset;
    };
    // One entry more than there can be inputs, for the closing fraction of 0.
    Step steps[CMM_MAX_TABLE_INPUTS + 1];
    const bool byCorner = inputs == 3 || inputs == 4;
    const Sample* node = table.grid.data();
    for (uint32_t c = 0; c < inputs; c++) {
        const From sample = in[channels[c]];
        uint32_t value = CmmWiden<Sample>(sample);
        // Below four inputs a sample is mapped first: 8-bit ones through inputMap, with three
        // entries for each value, so sample 10 of input 2 is at 32; 16-bit ones by the domain's
        // stretch().
        if (inputs < 4) {
            if constexpr (sizeof(From) == 1)
                value = table.inputMap[3 * sample + c];
            else
                value = table.domain[c].stretch(value);
        }
        // In a 16-bit table the upper 12 bits pick the cell, so 65535 looks at entry 4095.
        node += table.cell(c)[sizeof(Sample) == 1 ? value : value >> 4];
        // With three or four inputs vertexOffsets is indexed by a set of inputs, one bit each, so
        // input 2 is at 4; otherwise by the input's number.
        const Step step{table.fraction(value), table.vertexOffsets[byCorner ? 1u << c : c]};
        // Insertion sort, largest fraction first. Equal fractions may stand in any order, since
        // the corner between them weighs 0.
        uint32_t place = c;
        for (; place > 0 && steps[place - 1].fraction < step.fraction; place--)
            steps[place] = steps[place - 1];
        steps[place] = step;
    }
    steps[inputs] = {0, 0};
    // Fractions 2, 9 and 5 are sorted to 9, 5, 2, 0 and give the weights full - 9, 4, 3 and 2. The
    // weights add up to full, so equal corners give back their own value.
    corners[0] = {node, full - steps[0].fraction};
    for (uint32_t c = 0; c < inputs; c++) {
        node += steps[c].offset;
        corners[c + 1] = {node, steps[c].fraction - steps[c + 1].fraction};
    }
}

template <class Sample>
CmmStatus apply(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                const CmmPixelBuffer& destination) {
    constexpr uint32_t full = (1u << CmmTableEvaluator<Sample>::kBits) - 1;
    // Adding half of full rounds 8-bit results to the nearest; 16-bit ones are cut off.
    constexpr uint32_t rounding = sizeof(Sample) == 1 ? full / 2 : 0;
    const auto run = [&]<class From, class To>() {
        return CmmForEachRow(
            source, destination, [&](const uint8_t* from, uint8_t* to, uint32_t columns) {
                const From* in = reinterpret_cast<const From*>(from);
                To* out = reinterpret_cast<To*>(to);
                Corner<Sample> corners[CMM_MAX_TABLE_INPUTS + 1];
                for (; columns != 0; columns--) {
                    // All inputs of a pixel are read before its first output is written, and the
                    // corners point into the table, so a pixel may be overwritten in place.
                    findCorners(table, source.channelOffsets.data(), in, corners);
                    for (uint32_t o = 0; o < table.outputCount; o++) {
                        uint32_t sum = rounding;
                        for (uint32_t c = 0; c <= table.inputCount; c++)
                            sum += corners[c].weight * corners[c].node[o];
                        out[destination.channelOffsets[o]] = CmmNarrow<To>(Sample(sum / full));
                    }
                    in += source.pixelStep;
                    out += destination.pixelStep;
                }
            });
    };
    // Both images must have 8-bit samples when the table has 8 bits.
    if constexpr (sizeof(Sample) == 1)
        return run.template operator()<uint8_t, uint8_t>();
    else
        return CmmForSampleTypes(source, destination, run);
}

}  // namespace

CmmStatus CmmTable8ApplyGeneral(const CmmTable8& table, const CmmPixelBuffer& source,
                                const CmmPixelBuffer& destination) {
    return apply(table, source, destination);
}

CmmStatus CmmTable16ApplyGeneral(const CmmTable16& table, const CmmPixelBuffer& source,
                                 const CmmPixelBuffer& destination) {
    return apply(table, source, destination);
}
