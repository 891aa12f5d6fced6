// The pipeline of a world is evaluated once for every node of the grid. Where the input space
// reaches only a part of the values, a stage in front spreads the grid over that part, and the
// kernels stretch their inputs to match.
#include "color/transform/sampling.h"

#include <algorithm>

#include "color/core/numbers.h"

CmmStatus CmmTablePairCreate(CmmTablePair& pair, uint32_t inputs, uint32_t outputs,
                             uint32_t quality) {
    CMM_TRY(CmmTable8Create(pair.table8, inputs, outputs, quality));
    return CmmTable16Create(pair.table16, inputs, outputs, quality);
}

namespace {

struct Range {
    float low[3], high[3];
    uint32_t channels;
    bool linearLight;
};

void spreadOverRange(const float* in, float* out, const void* parameters) {
    const Range& range = *static_cast<const Range*>(parameters);
    for (uint32_t c = 0; c < range.channels; c++) {
        const float x = range.linearLight ? in[c] * in[c] / 255.0f : in[c];
        out[c] = (range.high[c] - range.low[c]) * x / 255.0f + range.low[c];
    }
}

// Sets the part of the input that the kernels stretch, and says in floats exactly what it is.
Range setDomain(CmmTablePair& pair, const CmmInputRange& input) {
    Range range{{}, {}, pair.inputs(), input.linearLight};
    for (uint32_t c = 0; c < range.channels; c++) {
        const uint16_t low = CmmToInteger<uint16_t>(double(input.low[c]) * 65535 / 255);
        const uint16_t high =
            std::max(CmmToInteger<uint16_t>(double(input.high[c]) * 65535 / 255 + 0.99999),
                     uint16_t(std::min(low + 1, 65535)));
        const uint16_t span = std::max<uint16_t>(uint16_t(high - low), 1);
        const CmmTableDomain domain{low, high, span, input.linearLight};
        pair.table8.setDomain(c, domain);
        pair.table16.setDomain(c, domain);
        range.low[c] = float(low / 65535.0 * 255.0);
        range.high[c] = float(high / 65535.0 * 255.0);
    }
    return range;
}

// Evaluates the function for a run of the grid's nodes and stores the colours in both tables.
void sampleNodes(CmmTablePair& pair, const CmmStage& function, uint32_t first, uint32_t count) {
    const uint32_t inputs = pair.inputs(), outputs = pair.outputs();
    const uint32_t points = pair.table16.gridPoints;
    std::array<uint32_t, CMM_MAX_TABLE_INPUTS> counter;
    for (uint32_t i = inputs, node = first; i-- > 0; node /= points)
        counter[i] = node % points;

    std::array<float, CMM_MAX_TABLE_INPUTS> coordinates;
    std::vector<float> colors(size_t(count) * outputs);
    for (uint32_t n = 0; n < count; n++) {
        for (uint32_t i = 0; i < inputs; i++)
            coordinates[i] = float(counter[i]) * 255.0f / float(points - 1);
        function.eval(0, {coordinates.data(), inputs}, {&colors[size_t(n) * outputs], outputs});
        for (uint32_t i = inputs; i-- > 0 && ++counter[i] == points;)
            counter[i] = 0;
    }
    pair.table8.setNodes(first, CmmFloatSamples(colors.data(), outputs, count));
    pair.table16.setNodes(first, CmmFloatSamples(colors.data(), outputs, count));
}

}  // namespace

CmmStatus CmmTablePairFill(CmmTablePair& pair, const CmmStagePtr& source,
                           const CmmInputRange* input) {
    const uint32_t inputs = pair.inputs();
    if (inputs == 1) {
        pair.table8.setCurves(*source);
        pair.table16.setCurves(*source);
        return CMM_OK;
    }
    CmmObjectList sampled;
    if (input && inputs <= 3) {
        const Range range = setDomain(pair, *input);
        sampled.append(CmmParamStageCreate(spreadOverRange, range.channels, range.channels, &range,
                                           sizeof range));
    }
    sampled.append(source);

    uint32_t nodes = 1;
    for (uint32_t i = 0; i < inputs; i++)
        nodes *= pair.table16.gridPoints;
    // A grid of three inputs is done before threads are.
    const uint32_t run = nodes < 65536 ? nodes : 4096;
    return CmmWorkersShare((nodes + run - 1) / run, [&](uint32_t part) {
        sampleNodes(pair, sampled, part * run, std::min(nodes - part * run, run));
        return CMM_OK;
    });
}

CmmStatus CmmTablePairWrite(const CmmTablePair& pair, CmmStream& stream) {
    return CmmTableWrite(pair.table16, stream);
}

CmmDigest CmmTablePair::digest() const {
    CmmMd5Stream stream;
    for (const CmmDigest& part : {table8.digest(), table16.digest()})
        stream.write(part.data(), part.size());
    return stream.digest();
}

// ---- Applying

namespace {

CmmStatus runKernel(const CmmTablePair& pair, const CmmPixelBuffer& source,
                    const CmmPixelBuffer& destination) {
    if (source.sampleBytes == 1 && destination.sampleBytes == 1)
        return pair.table8.kernel(pair.table8, source, destination);
    return pair.table16.kernel(pair.table16, source, destination);
}

// Some rows of a packed image, as the kernels know pixels.
CmmStatus interleavedRows(CmmPixelBuffer& rows, const CmmPixelBuffer& packed, uint32_t count) {
    CMM_TRY(CmmPixelBufferCreate(rows, {.channels = packed.channels,
                                        .width = packed.width,
                                        .height = count,
                                        .sampleBytes = packed.sampleBytes,
                                        .ownStorage = true}));
    rows.channelOffsets = packed.channelOffsets;
    rows.flags = packed.flags & ~CMM_LAYOUT_PLANES;
    return CMM_OK;
}

// Packed images go through a few interleaved rows at a time.
CmmStatus applyPacked(const CmmTablePair& pair, const CmmPixelBuffer& source,
                      const CmmPixelBuffer& destination) {
    constexpr uint32_t kRows = 16;
    const uint32_t height = std::min(source.height, destination.height);
    CmmPixelBuffer from = source, to = destination;
    if (source.packed())
        CMM_TRY(interleavedRows(from, source, std::min(height, kRows)));
    if (destination.packed())
        CMM_TRY(interleavedRows(to, destination, std::min(height, kRows)));
    for (uint32_t first = 0; first < height; first += kRows) {
        const uint32_t count = std::min(height - first, kRows);
        from.height = to.height = count;
        if (!source.packed())
            from.data = source.row(first);
        if (!destination.packed())
            to.data = destination.row(first);
        for (uint32_t y = 0; source.packed() && y < count; y++)
            CmmPixelUnpack(source, first + y, from.row(y));
        // What the transform does not write has to survive the packing.
        for (uint32_t y = 0; destination.packed() && y < count; y++)
            CmmPixelUnpack(destination, first + y, to.row(y));
        CMM_TRY(runKernel(pair, from, to));
        for (uint32_t y = 0; destination.packed() && y < count; y++)
            CmmPixelPack(destination, first + y, to.row(y));
    }
    return CMM_OK;
}

bool aligned(const CmmPixelBuffer& buffer) {
    return buffer.packed() || reinterpret_cast<uintptr_t>(buffer.data) % buffer.sampleBytes == 0;
}

}  // namespace

CmmStatus CmmTablePair::apply(uint32_t, const CmmPixelBuffer& source,
                              const CmmPixelBuffer& destination) const {
    if (inputs() == 0 || source.channels < inputs() || destination.channels < outputs())
        return CMM_INVALID;
    if (source.height == 0 || destination.height == 0)
        return CMM_OK;
    if ((!source.packed() && !source.data) || (!destination.packed() && !destination.data) ||
        !aligned(source) || !aligned(destination))
        return CMM_INVALID;
    if (source.packed() || destination.packed())
        return applyPacked(*this, source, destination);
    return runKernel(*this, source, destination);
}
