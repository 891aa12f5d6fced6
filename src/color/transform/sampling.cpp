// The pipeline of a world is evaluated once for every node of the grid. Where the input space
// reaches only a part of the values, a stage in front spreads the grid over that part, and the
// kernels stretch their inputs to match.
#include "color/transform/sampling.h"

#include <algorithm>
#include <cstring>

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

void CmmRangeStageEval(const float* in, float* out, const void* parameters) {
    const Range& range = *static_cast<const Range*>(parameters);
    for (uint32_t c = 0; c < range.channels; c++) {
        const float x = range.linearLight ? in[c] * in[c] / 255.0f : in[c];
        out[c] = (range.high[c] - range.low[c]) * x / 255.0f + range.low[c];
    }
}

// Sets the part of the input that the kernels stretch, and says in floats exactly what it is.
Range CmmRangeRecordBuild(CmmTablePair& pair, const CmmInputRange& input) {
    Range range{{}, {}, pair.inputs(), input.linearLight};
    for (uint32_t c = 0; c < range.channels; c++) {
        // Under the root a single code too many at the low end would be a third of a cell.
        const double lowCode = double(input.low[c]) * 65535 / 255;
        const uint16_t low = CmmToInteger<uint16_t>(input.linearLight ? lowCode + 0.5 : lowCode);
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
        CmmSpend(CmmCost::gridNode);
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
                           const CmmInputRange* input, bool slow) {
    const uint32_t inputs = pair.inputs();
    if (inputs == 1) {
        CmmSpend((CmmTable8::kCurveEntries + CmmTable16::kCurveEntries) * CmmCost::gridNode);
        pair.table8.setCurves(*source);
        pair.table16.setCurves(*source);
        return CMM_OK;
    }
    CmmObjectList sampled;
    if (input && inputs <= 3) {
        const Range range = CmmRangeRecordBuild(pair, *input);
        sampled.append(CmmParamStageCreate(CmmRangeStageEval, range.channels, range.channels,
                                           &range, sizeof range));
    }
    sampled.append(source);

    uint32_t nodes = 1;
    for (uint32_t i = 0; i < inputs; i++)
        nodes *= pair.table16.gridPoints;
    // Through tables, a grid of three inputs is done before threads are.
    const uint32_t run = slow ? 32 : nodes < 65536 ? nodes : 4096;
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

// The kernels take neither packed pixels nor 16-bit samples at odd addresses.
bool needsCopy(const CmmPixelBuffer& buffer) {
    return buffer.packed() || reinterpret_cast<uintptr_t>(buffer.data) % buffer.sampleBytes != 0;
}

// Some rows of an image as the kernels know pixels: its own, or a copy of them.
class KernelRows {
  public:
    explicit KernelRows(const CmmPixelBuffer& image) : rows(image), image_(image) {}

    CmmStatus reserve(uint32_t count) {
        if (!needsCopy(image_))
            return CMM_OK;
        CMM_TRY(CmmPixelBufferCreate(rows, {.channels = image_.channels,
                                            .width = image_.width,
                                            .height = count,
                                            .sampleBytes = image_.sampleBytes,
                                            .ownStorage = true}));
        if (image_.packed()) {
            rows.channelOffsets = image_.channelOffsets;
            rows.flags = image_.flags & ~CMM_LAYOUT_PLANES;
        }
        return CMM_OK;
    }

    void load(uint32_t first, uint32_t count) {
        rows.height = count;
        if (!needsCopy(image_)) {
            rows.data = image_.row(first);
            return;
        }
        for (uint32_t y = 0; y < count; y++) {
            if (image_.packed())
                CmmPixelUnpack(image_, first + y, rows.row(y));
            else
                forEachSample(first, y, [](auto* own, auto* copy) { std::memcpy(copy, own, 2); });
        }
    }

    void store(uint32_t first) const {
        for (uint32_t y = 0; needsCopy(image_) && y < rows.height; y++) {
            if (image_.packed())
                CmmPixelPack(image_, first + y, rows.row(y));
            else
                forEachSample(first, y, [](auto* own, auto* copy) { std::memcpy(own, copy, 2); });
        }
    }

    CmmPixelBuffer rows;

  private:
    // The 16-bit samples of one of the rows, in the image and in the copy.
    template <class Function>
    void forEachSample(uint32_t first, uint32_t y, Function function) const {
        uint8_t *pixel = image_.row(first + y), *copy = rows.row(y);
        for (uint32_t x = 0; x < image_.width; x++, pixel += image_.pixelBytes()) {
            for (uint32_t c = 0; c < image_.channels; c++, copy += 2)
                function(pixel + 2 * int64_t(image_.channelOffsets[c]), copy);
        }
    }

    const CmmPixelBuffer& image_;
};

CmmStatus applyThroughCopies(const CmmTablePair& pair, const CmmPixelBuffer& source,
                             const CmmPixelBuffer& destination) {
    constexpr uint32_t kRows = 16;
    const uint32_t height = std::min(source.height, destination.height);
    KernelRows from(source), to(destination);
    CMM_TRY(from.reserve(std::min(height, kRows)));
    CMM_TRY(to.reserve(std::min(height, kRows)));
    for (uint32_t first = 0; first < height; first += kRows) {
        const uint32_t count = std::min(height - first, kRows);
        from.load(first, count);
        to.load(first, count);  // what the transform does not write has to survive
        CMM_TRY(runKernel(pair, from.rows, to.rows));
        to.store(first);
    }
    return CMM_OK;
}

}  // namespace

CmmStatus CmmTablePair::apply(uint32_t, const CmmPixelBuffer& source,
                              const CmmPixelBuffer& destination) const {
    if (inputs() == 0 || source.channels < inputs() || destination.channels < outputs())
        return CMM_INVALID;
    if (source.height == 0 || destination.height == 0)
        return CMM_OK;
    if ((!source.packed() && !source.data) || (!destination.packed() && !destination.data))
        return CMM_INVALID;
    if (needsCopy(source) || needsCopy(destination))
        return applyThroughCopies(*this, source, destination);
    return runKernel(*this, source, destination);
}
