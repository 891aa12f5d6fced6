// A table is laid out when it is created and filled once. The cell tables hold finished offsets, so
// that a kernel finds a pixel's cell by one addition an input.
#include "color/transform/evaluator.h"

#include <algorithm>

#include "color/core/numbers.h"

// Halving the cells keeps the count at 2^k + 1, which the shifts in CmmTableCreate need. With 33
// points to begin with, four inputs get 17, five get 9 and six or more get 5. A low quality that
// begins at 5 or fewer is left as it is, so nine inputs of quality 1 keep 2.
uint32_t CmmGridPoints(uint32_t inputs, uint32_t quality) {
    if (inputs <= 1)
        return 0;
    uint32_t points = quality >= 1 && quality <= 8 ? (1u << (quality - 1)) + 1 : 33;
    for (uint32_t i = 4; i <= inputs && points > 5; i++)
        points = (points - 1) / 2 + 1;
    return points;
}

namespace {

template <class Sample>
constexpr bool kNarrow = sizeof(Sample) == 1;

// Three and four inputs look up all corners of a cell, the others walk along the inputs.
bool hasCorners(uint32_t inputs) {
    return inputs == 3 || inputs == 4;
}

}  // namespace

// Everything is built in a local table and moved out at the end, so a refusal leaves the caller's
// table as it was.
template <class Sample>
CmmStatus CmmTableCreate(CmmTableEvaluator<Sample>& table, uint32_t inputs, uint32_t outputs,
                         uint32_t quality) {
    if (inputs == 0 || inputs > CMM_MAX_TABLE_INPUTS || outputs == 0 || outputs > CMM_MAX_CHANNELS)
        return CMM_INVALID;
    CmmTableEvaluator<Sample> made;
    constexpr uint32_t bits = made.kBits;
    made.inputCount = inputs;
    made.outputCount = outputs;
    made.gridPoints = CmmGridPoints(inputs, quality);
    if constexpr (kNarrow<Sample>)
        made.kernel = CmmTable8KernelSelect(inputs, outputs);
    else
        made.kernel = CmmTable16KernelSelect(inputs, outputs);

    if (inputs == 1) {
        // The 16-bit index v >> 4 reaches 4095 at most; the extra entry gives that one an upper
        // neighbour to interpolate to.
        made.cellEntries = made.kCurveEntries + (kNarrow<Sample> ? 0 : 1);
        made.cellTables.resize(size_t(made.cellEntries) * outputs);
        made.fracShift = kNarrow<Sample> ? 0 : 4;
    } else {
        uint64_t nodes = 1;
        // The limit is tested after every factor, because the full power for many inputs would not
        // fit 64 bits. Both limits come before the grid is allocated.
        for (uint32_t i = 0; i < inputs; i++) {
            if ((nodes *= made.gridPoints) > CMM_MAX_GRID_NODES)
                return CMM_TOO_LARGE;
        }
        if (nodes * outputs > CMM_MAX_GRID_SAMPLES)
            return CMM_TOO_LARGE;
        made.grid.resize(nodes * outputs + made.kGridPadding);
        // One bit fewer for each doubling of the cells: 33 points are 32 cells, which leaves 3 of
        // 8 bits or 11 of 16 for the place within a cell.
        made.fracShift = bits;
        for (uint32_t cells = made.gridPoints - 1; cells > 1; cells /= 2)
            made.fracShift--;

        std::vector<uint32_t> strides(inputs);
        uint32_t stride = outputs;
        // From the last input backwards, as that one varies fastest: three inputs and outputs with
        // 33 points give 3267, 99 and 3.
        for (uint32_t i = inputs; i-- > 0; stride *= made.gridPoints)
            strides[i] = stride;
        made.cellEntries = made.kCurveEntries;
        made.cellTables.reserve(size_t(made.cellEntries) * inputs);
        // A 16-bit entry stands for 16 codes. Even 129 points leave a shift of 9, so the four bits
        // that the index drops never decide the cell. The highest entry gives the last cell, not
        // the last node: 255 >> 3 is 31 of 0 to 31.
        const uint32_t codesPerEntry = (1u << bits) / made.kCurveEntries;
        for (uint32_t i = 0; i < inputs; i++) {
            for (uint32_t entry = 0; entry < made.cellEntries; entry++)
                made.cellTables.push_back((entry * codesPerEntry >> made.fracShift) * strides[i]);
        }
        if (hasCorners(inputs)) {
            // With strides of 3267, 99 and 3, corner 5 has bits 0 and 2 set and lies at 3270.
            for (uint32_t corner = 0; corner < 1u << inputs; corner++) {
                uint32_t offset = 0;
                for (uint32_t i = 0; i < inputs; i++)
                    offset += corner >> i & 1 ? strides[i] : 0;
                made.vertexOffsets.push_back(offset);
            }
        } else {
            // The strides may be given away only now that the cell tables have been computed from
            // them.
            made.vertexOffsets = std::move(strides);
        }
    }
    made.fracMask = (1u << made.fracShift) - 1;
    for (uint32_t c = 0; c < 3; c++)
        made.setDomain(c, {});
    table = std::move(made);
    return CMM_OK;
}

// Keeps `domain` and `inputMap` in step, so a domain should not be assigned directly. The input
// must be below 3. Multiplying by 257 spreads a byte over 16 bits, with 255 becoming 65535; for
// the whole range the map is therefore the identity for 8 bits.
template <class Sample>
void CmmTableEvaluator<Sample>::setDomain(uint32_t input, const CmmTableDomain& part) {
    domain[input] = part;
    for (uint32_t v = 0; v < 256; v++)
        inputMap[3 * v + input] = Sample(part.stretch(v * 257) >> (16 - kBits));
}

// `first` counts nodes, not samples, and the nodes from there on must lie within the grid.
template <class Sample>
void CmmTableEvaluator<Sample>::setNodes(uint32_t first, const CmmSampleArray& colors) {
    const CmmSampleArray nodes{outputCount, colors.count,
                               kNarrow<Sample> ? CMM_VALUE_U8 : CMM_VALUE_U16, 0,
                               grid.data() + size_t(first) * outputCount};
    (void)CmmSamplesConvert(colors, nodes);
}

template <class Sample>
void CmmTableEvaluator<Sample>::setCurves(const CmmStage& function) {
    constexpr float top = float((1u << kBits) - 1);
    std::vector<float> out(outputCount);
    for (uint32_t i = 0; i < cellEntries; i++) {
        // The 16-bit curves are sampled in steps of 1/4096 of the range, so that entry 4096 is
        // exactly 255 and entry 2048 is 127.5. The function is called once an entry and fills one
        // place in the curve of each output.
        const float in = float(i) * 255.0f / (kNarrow<Sample> ? 255.0f : 4096.0f);
        function.eval(0, {&in, 1}, out);
        for (uint32_t o = 0; o < outputCount; o++)
            cellTables[size_t(o) * cellEntries + i] =
                CmmToInteger<Sample>(out[o] * top / 255.0f + 0.5f);
    }
}

// ---- Tags

namespace {

template <class Sample>
constexpr CmmValueType kSampleType = kNarrow<Sample> ? CMM_VALUE_U8 : CMM_VALUE_U16;

// With one input the grid is empty and has no padding to subtract; the difference would wrap
// around.
template <class Sample>
size_t gridSamples(const CmmTableEvaluator<Sample>& table) {
    return table.grid.empty() ? 0 : table.grid.size() - table.kGridPadding;
}

template <class Sample>
CmmStatus writeSamples(CmmStream& stream, const std::vector<Sample>& samples, size_t count) {
    return CmmStreamWriteValues(stream, samples.data(), kSampleType<Sample>, count);
}

// The identity in the fewest entries that the tag type allows.
template <class Sample>
std::vector<Sample> identityCurve() {
    if constexpr (!kNarrow<Sample>)
        return {0, 65535};
    std::vector<Sample> curve(256);
    for (size_t i = 0; i < curve.size(); i++)
        curve[i] = Sample(i);
    return curve;
}

// What brings an input into the grid: the identity, but for a grid that covers a part of the range.
template <class Sample>
std::vector<Sample> inputCurve(const CmmTableEvaluator<Sample>& table, uint32_t input) {
    const uint32_t last = table.kCurveEntries - 1;
    std::vector<Sample> curve(table.kCurveEntries);
    for (uint32_t i = 0; i <= last; i++) {
        // Spaces the entries evenly from 0 to 65535, rounded. For 8 bits that is i * 257 exactly;
        // for 16 bits the largest product, 4095 * 65535, still fits 32 bits.
        const uint32_t value = (i * 65535 + last / 2) / last;
        const uint32_t inside = input < 3 ? table.domain[input].stretch(value) : value;
        curve[i] = Sample(inside >> (16 - table.kBits));
    }
    return curve;
}

}  // namespace

// Must follow CmmTableWrite piece by piece, as the padding there is computed from it. The header
// is 12 bytes and a matrix of 36, with 4 more for the entry counts of lut16.
template <class Sample>
uint64_t CmmTableEvaluator<Sample>::tagSize() const {
    const uint64_t header = kNarrow<Sample> ? 48 : 52;
    const uint64_t identity = kNarrow<Sample> ? 256 : 2;
    const uint64_t samples = inputCount == 1 ? identity + uint64_t(cellEntries) * outputCount
                                             : uint64_t(kCurveEntries) * inputCount +
                                                   gridSamples(*this) + identity * outputCount;
    return header + samples * sizeof(Sample);
}

// A grid's domain goes into the tag as input curves, which do for a reader what `inputMap` does
// for a kernel. With one input the sampled curves become the output tables, behind an identity for
// the input.
template <class Sample>
CmmStatus CmmTableWrite(const CmmTableEvaluator<Sample>& table, CmmStream& stream) {
    const std::vector<Sample> identity = identityCurve<Sample>();
    const bool curves = table.inputCount == 1;
    const uint32_t type = kNarrow<Sample> ? CmmSignature("mft1") : CmmSignature("mft2");
    CMM_TRY(CmmWriteU32(stream, type));
    CMM_TRY(CmmWriteU32(stream, 0));
    const uint8_t counts[4] = {uint8_t(table.inputCount), uint8_t(table.outputCount),
                               uint8_t(table.gridPoints), 0};
    CMM_TRY(stream.writeAll(counts, sizeof counts));
    // The matrix, an identity in 16.16 fixed point: elements 0, 4 and 8 are 1.
    for (int i = 0; i < 9; i++)
        CMM_TRY(CmmWriteU32(stream, i % 4 == 0 ? 0x00010000 : 0));
    if constexpr (!kNarrow<Sample>) {
        const uint16_t entries[2] = {uint16_t(curves ? 2 : table.kCurveEntries),
                                     uint16_t(curves ? table.cellEntries : 2)};
        CMM_TRY(CmmStreamWriteValues(stream, entries, CMM_VALUE_U16, 2));
    }
    if (curves) {
        // Curve values are kept in 32 bits but lie within Sample's range, so narrowing them loses
        // nothing.
        const std::vector<Sample> outputs(table.cellTables.begin(), table.cellTables.end());
        CMM_TRY(writeSamples(stream, identity, identity.size()));
        CMM_TRY(writeSamples(stream, outputs, outputs.size()));
    } else {
        for (uint32_t i = 0; i < table.inputCount; i++)
            CMM_TRY(writeSamples(stream, inputCurve(table, i), table.kCurveEntries));
        CMM_TRY(writeSamples(stream, table.grid, gridSamples(table)));
        for (uint32_t o = 0; o < table.outputCount; o++)
            CMM_TRY(writeSamples(stream, identity, identity.size()));
    }
    static constexpr uint8_t kZeros[4] = {};
    return stream.writeAll(kZeros, (4 - table.tagSize() % 4) % 4);
}

// Covers what is set by hand; `inputMap`, the shift and the vertex offsets follow from it. The
// arrays are hashed as they lie in memory, so the digest depends on the byte order of the machine.
template <class Sample>
CmmDigest CmmTableEvaluator<Sample>::digest() const {
    CmmMd5Stream stream;
    const uint32_t counts[] = {inputCount, outputCount, gridPoints};
    stream.write(counts, sizeof counts);
    stream.write(domain.data(), sizeof domain);
    stream.write(cellTables.data(), cellTables.size() * sizeof(uint32_t));
    stream.write(grid.data(), grid.size() * sizeof(Sample));
    return stream.digest();
}

// The templates are defined in this file, so they exist for other files only through these
// instantiations. A further free template needs its own line here.
#define CMM_TABLE_OF(Sample)                                                                     \
    template struct CmmTableEvaluator<Sample>;                                                   \
    template CmmStatus CmmTableCreate(CmmTableEvaluator<Sample>&, uint32_t, uint32_t, uint32_t); \
    template CmmStatus CmmTableWrite(const CmmTableEvaluator<Sample>&, CmmStream&);
CMM_TABLE_OF(uint8_t)
CMM_TABLE_OF(uint16_t)
