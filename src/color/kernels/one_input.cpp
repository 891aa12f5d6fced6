// One input needs no grid: every output is a curve of it. The 8-bit curves have an entry for each
// value, the 16-bit ones for each 16th, with straight lines between them.
#include "color/kernels/frame.h"

namespace {

struct Curve8 {
    const uint32_t* entries;
    uint8_t operator()(uint32_t value) const { return uint8_t(entries[value]); }
};

struct Curve16 {
    const uint32_t* entries;
    // The last value of a step is the next entry: 65535 reaches the end of the curve.
    uint16_t operator()(uint32_t value) const {
        const uint32_t* entry = entries + (value >> 4);
        const int32_t difference = int32_t(entry[1]) - int32_t(entry[0]);
        return uint16_t(int32_t(entry[0]) + difference * int32_t(value & 15) / 15);
    }
};

template <class Curve, uint32_t Outputs, class Sample>
CmmStatus apply(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                const CmmPixelBuffer& destination) {
    const uint32_t outputs = Outputs != 0 ? Outputs : table.outputCount;
    const auto run = [&]<class From, class To>() {
        return CmmForEachRow(
            source, destination, [&](const uint8_t* from, uint8_t* to, uint32_t columns) {
                const From* in = reinterpret_cast<const From*>(from) + source.channelOffsets[0];
                To* out = reinterpret_cast<To*>(to);
                for (; columns != 0; columns--) {
                    const uint32_t value = CmmWiden<Sample>(*in);
                    for (uint32_t o = 0; o < outputs; o++)
                        out[destination.channelOffsets[o]] =
                            CmmNarrow<To>(Curve{table.cell(o)}(value));
                    in += source.pixelStep;
                    out += destination.pixelStep;
                }
            });
    };
    if constexpr (sizeof(Sample) == 1)
        return run.template operator()<uint8_t, uint8_t>();
    else
        return CmmForSampleTypes(source, destination, run);
}

}  // namespace

template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyOneInput(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                           const CmmPixelBuffer& destination) {
    using Curve = std::conditional_t<sizeof(Sample) == 1, Curve8, Curve16>;
    return apply<Curve, Outputs>(table, source, destination);
}

CMM_KERNELS(CmmApplyOneInput, uint8_t)
CMM_KERNELS(CmmApplyOneInput, uint16_t)
