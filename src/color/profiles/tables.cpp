// A lookup-table tag is a chain of simple elements: curves for each channel, a matrix, and a grid
// of colours. The older types 'mft1' (8 bits) and 'mft2' (16 bits) store them one behind the other,
// in a fixed order; 'mAB ' (to the PCS) and 'mBA ' (from it) store offsets, and may leave any
// element out. An element's values from 0 to 1 are the engine's 0 to 255.
//
// 'mft2' has an encoding of Lab of its own: 100 % is 0xFF00 there and not 0xFFFF.
#include "color/profiles/tables.h"

#include <algorithm>
#include <array>

#include "color/profiles/icc.h"

namespace {

constexpr float kFixedOne = 65536.0f;  // s15Fixed16Number

// Bytes from the position to the end. Counts found in a tag are measured against this before
// memory is taken for them.
uint64_t left(const CmmMemStream& stream) {
    return stream.atEnd() ? 0 : stream.bytes().size() - stream.tell();
}

CmmStatus skip(CmmMemStream& stream, int64_t bytes) {
    return stream.seek(bytes, CmmSeek::Current);
}

// Reads numbers of 1, 2 or 4 bytes; memory is taken only for what is there.
template <class Number>
CmmStatus readNumbers(CmmMemStream& stream, uint64_t count, std::vector<Number>& numbers) {
    // Chosen by size alone, so the floats of a grid come through as 4-byte words, like fixed-point
    // numbers.
    constexpr CmmValueType kType = sizeof(Number) == 1   ? CMM_VALUE_U8
                                   : sizeof(Number) == 2 ? CMM_VALUE_U16
                                                         : CMM_VALUE_WORD;
    // Dividing what is left, instead of multiplying the count, cannot overflow. A 'curv' that
    // claims 0x80000001 entries with 2 bytes left fails here, before the resize.
    if (count > left(stream) / sizeof(Number))
        return CMM_READ_FAILED;
    numbers.resize(size_t(count));
    return CmmStreamReadValues(stream, numbers.data(), kType, numbers.size());
}

// Reads as many numbers as the span has room for. They are signed: 0x10000 becomes 1 and
// 0xFFFF8000 becomes -0.5.
CmmStatus readFixed(CmmMemStream& stream, std::span<float> values) {
    std::vector<int32_t> fixed;
    CMM_TRY(readNumbers(stream, values.size(), fixed));
    std::transform(fixed.begin(), fixed.end(), values.begin(),
                   [](int32_t value) { return float(value) / kFixedOne; });
    return CMM_OK;
}

}  // namespace

// ---- Curves

CmmStatus CmmCurveRead(CmmStagePtr& stage, CmmMemStream& stream, CmmDirection direction) {
    // The direction only selects the kind of stage. The numbers handed over are the same both
    // ways, and the stage does the inverting.
    const bool forward = direction == CmmDirection::ToPcs;
    const CmmCurveKind sampled = forward ? CmmCurveKind::Sampled : CmmCurveKind::SampledInverse;
    const CmmCurveKind parametric =
        forward ? CmmCurveKind::Parametric : CmmCurveKind::ParametricInverse;
    uint32_t type;
    CMM_TRY(CmmReadU32(stream, type));
    CMM_TRY(skip(stream, 4));
    if (type == CmmSignature("curv")) {
        uint32_t count;
        std::vector<uint16_t> entries;
        CMM_TRY(CmmReadU32(stream, count));
        CMM_TRY(readNumbers(stream, count, entries));
        // A single entry is no table but a gamma with 8 fractional bits: 0x0233 is 563 / 256 =
        // 2.199. No entries at all give an empty table, which leaves values as they are.
        if (count == 1) {
            const float gamma = float(entries[0]) / 256.0f;
            return CmmChannelStageCreate(stage, parametric, 1, {&gamma, 1});
        }
        std::vector<float> table(entries.size());
        std::transform(entries.begin(), entries.end(), table.begin(),
                       [](uint16_t entry) { return float(entry) * 255.0f / 65535.0f; });
        return CmmChannelStageCreate(stage, sampled, 1, table);
    }
    if (type == CmmSignature("para")) {
        // Indexed by the function type: type 3, for example, has five parameters. The second
        // 16-bit number read below is only passed over, so that the stream stands at the
        // parameters.
        static constexpr size_t kParameters[] = {1, 3, 4, 5, 7};
        uint16_t function[2];
        CMM_TRY(CmmStreamReadValues(stream, function, CMM_VALUE_U16, 2));
        if (function[0] >= std::size(kParameters))
            return CMM_BAD_CURVE;
        std::array<float, 7> parameters;
        // The span covers just the parameters that this function has; the rest of the array stays
        // unset and must not be handed on.
        const std::span<float> given(parameters.data(), kParameters[function[0]]);
        CMM_TRY(readFixed(stream, given));
        return CmmChannelStageCreate(stage, parametric, 1, given);
    }
    return CMM_BAD_CURVE;
}

// ---- Lookup tables

namespace {

// Full scale, 255, becomes about 254.01, which is what 0xFF00 amounts to when 0xFFFF is 255.
void CmmLabToLegacy16(const float* in, float* out, const void*) {
    for (int c = 0; c < 3; c++)
        out[c] = in[c] * (65280.0f / 65535.0f);
}

void CmmLabFromLegacy16(const float* in, float* out, const void*) {
    for (int c = 0; c < 3; c++)
        out[c] = in[c] * (65535.0f / 65280.0f);
}

// Collects the stages of one tag.
struct LutReader {
    // The methods share this position: each reads on from where the one before stopped, unless it
    // seeks. The channel counts must be set before any of them is called.
    CmmMemStream& stream;
    uint32_t inputs = 0;
    uint32_t outputs = 0;
    // Kept apart from the caller's pipeline until the whole tag has been read, so that a failure
    // halfway leaves the pipeline as it was.
    std::vector<CmmStagePtr> stages = {};

    // With 4 columns the offsets of the three rows follow the 3 x 3 factors.
    CmmStatus readMatrix(uint32_t columns) {
        std::array<float, 12> stored{}, rows{};
        CMM_TRY(readFixed(stream, {stored.data(), 3 * columns}));
        bool identity = true;
        for (uint32_t r = 0; r < 3; r++) {
            for (uint32_t c = 0; c < columns; c++) {
                // Turns the stored order into rows of `columns` numbers. With 4 columns, stored[3]
                // goes to rows[4], and the last offset, stored[11], is the end of row 2.
                const float value = c < 3 ? stored[3 * r + c] : stored[9 + r];
                rows[columns * r + c] = value;
                // An offset has c == 3, which no row equals, so it must be 0 for the matrix to
                // count as identity.
                identity &= value == (r == c ? 1.0f : 0.0f);
            }
        }
        if (!identity)
            stages.push_back(std::make_shared<CmmMatrixStage>(
                3, columns, std::span<const float>(rows.data(), 3 * columns)));
        return CMM_OK;
    }

    template <class Sample>
    CmmStatus readGrid(std::span<const uint32_t> grid) {
        uint64_t samples = outputs;
        for (const uint32_t points : grid) {
            samples *= points;
            // Tested after each factor, so the product going into the next step is no larger than
            // the data, and a factor is at most 255. This compares samples with bytes; readNumbers
            // makes the exact test for wider samples.
            if (samples > left(stream))  // and no product here overflows
                return CMM_READ_FAILED;
        }
        std::vector<Sample> values;
        CMM_TRY(readNumbers(stream, samples, values));
        CmmClutPtr table;
        const CmmSampleArray array{outputs, uint32_t(samples / outputs),
                                   sizeof(Sample) == 1   ? CMM_VALUE_U8
                                   : sizeof(Sample) == 2 ? CMM_VALUE_U16
                                                         : CMM_VALUE_FLOAT,
                                   0, values.data()};
        CMM_TRY(CmmClutCreate(table, inputs, outputs, grid, array));
        stages.push_back(std::move(table));
        return CMM_OK;
    }

    // The tables of 'mft1' and 'mft2', channel after channel. Tables that change nothing are left
    // out.
    template <class Sample>
    CmmStatus readTables(uint32_t channels, uint32_t entries) {
        constexpr uint32_t kMax = Sample(-1);
        std::vector<Sample> values;
        CMM_TRY(readNumbers(stream, uint64_t(channels) * entries, values));
        std::vector<float> table(values.size());
        bool identity = true;
        for (size_t i = 0; i < values.size(); i++) {
            const size_t c = i / entries, entry = i % entries;
            // The tag holds one channel after the other, the stage wants the channels of an entry
            // side by side. With 3 channels of 2 entries, values[3] is entry 1 of channel 1 and
            // goes to table[4].
            table[entry * channels + c] = float(values[i]) * 255.0f / float(kMax);
            // Asks whether value / kMax equals entry / (entries - 1), multiplied out to stay in
            // whole numbers. In a 16-bit table of 256 entries, entry 128 has to be 32896, as 32896
            // * 255 == 128 * 65535.
            identity &= uint64_t(values[i]) * (entries - 1) == uint64_t(entry) * kMax;
        }
        // A single entry passes the test above whatever its value, because both sides are 0, yet
        // it is a constant and not an identity. So one entry always makes a stage, and none never
        // does.
        if (entries < 2 ? entries == 0 : identity)
            return CMM_OK;
        CmmStagePtr stage;
        CMM_TRY(CmmChannelStageCreate(stage, CmmCurveKind::Sampled, channels, table));
        stages.push_back(std::move(stage));
        return CMM_OK;
    }

    // 'mft1' and 'mft2' behind their type and channel counts.
    template <class Sample>
    CmmStatus readFixedOrder() {
        // The number of grid points, the same for each input, and a byte of padding.
        uint8_t points[2];
        CMM_TRY(stream.readAll(points, 2));
        // The matrix belongs to XYZ; with other numbers of inputs it means nothing.
        if (inputs == 3)
            CMM_TRY(readMatrix(3));
        else
            CMM_TRY(skip(stream, 9 * 4));
        // 'mft1' has no counts in the tag, its tables are fixed at 256 entries; 'mft2' states them
        // for input and output tables.
        uint16_t entries[2] = {256, 256};
        if (sizeof(Sample) == 2)
            CMM_TRY(CmmStreamReadValues(stream, entries, CMM_VALUE_U16, 2));
        CMM_TRY(readTables<Sample>(inputs, entries[0]));
        // Zero points mean no grid, and the input tables lead straight to the output tables. If
        // the channel counts differ, a buffer stage bridges them.
        if (points[0] != 0)
            CMM_TRY(readGrid<Sample>(std::vector<uint32_t>(inputs, points[0])));
        else if (inputs != outputs)
            stages.push_back(CmmDataBufferCreate(inputs, outputs));
        return readTables<Sample>(outputs, entries[1]);
    }

    // A curve for each channel; curves that change nothing are left out.
    CmmStatus readCurves(uint32_t channels) {
        std::vector<CmmStagePtr> curves(channels);
        bool identity = true;
        for (CmmStagePtr& curve : curves) {
            const size_t begin = size_t(stream.tell());
            // Read forward even for 'mBA ': such a tag already holds the curves of its own
            // direction, so nothing is to be inverted.
            CMM_TRY(CmmCurveRead(curve, stream, CmmDirection::ToPcs));
            const uint8_t* bytes = stream.bytes().data() + begin;
            // Only a 'curv' without entries counts as identity. Any curve read successfully is at
            // least 12 bytes long, so looking at the count at offset 8 stays inside the data.
            identity &= CmmBigEndian32(bytes) == CmmSignature("curv") && !CmmBigEndian32(bytes + 8);
            // Curves start at multiples of 4 from the start of the tag: at position 14, -14 & 3
            // gives the 2 bytes to pass over.
            CMM_TRY(skip(stream, -int64_t(stream.tell()) & 3));
        }
        if (identity)
            return CMM_OK;
        if (channels == 1) {
            stages.push_back(std::move(curves[0]));
            return CMM_OK;
        }
        // One-channel curves have to run side by side, one on each channel, so they go into a list
        // of their own and not one after another into `stages`.
        const auto set = std::make_shared<CmmObjectList>(true);
        set->append(curves);
        stages.push_back(set);
        return CMM_OK;
    }

    CmmStatus readOffsetGrid() {
        // All 16 bytes are read whatever the number of inputs, since the precision follows at a
        // fixed place; only the first `inputs` of them count.
        uint8_t points[16], precision[4];
        CMM_TRY(stream.readAll(points, sizeof points));
        CMM_TRY(stream.readAll(precision, sizeof precision));
        const std::vector<uint32_t> grid(points, points + inputs);
        // Floats are on the engine's scale; the types before version 5 do not have them.
        if (precision[0] == 3)
            return readGrid<float>(grid);
        return precision[0] == 2 ? readGrid<uint16_t>(grid) : readGrid<uint8_t>(grid);
    }

    // 'mAB ' and 'mBA ' behind their type and channel counts.
    CmmStatus readByOffsets(bool toPcs) {
        // The enumerators are in the order of the offsets in the tag and index them. The two
        // arrays below give the order in which the elements run, which is another matter.
        enum Element { B, Matrix, M, Grid, A };
        static constexpr Element kToPcs[] = {A, Grid, M, Matrix, B};
        static constexpr Element kFromPcs[] = {B, Matrix, M, Grid, A};
        uint32_t offsets[5];
        CMM_TRY(skip(stream, 2));
        CMM_TRY(CmmStreamReadValues(stream, offsets, CMM_VALUE_WORD, 5));
        // The width of the chain at the element being read: the inputs up to the grid, the outputs
        // behind it. It decides how many curves are read and whether a matrix can stand there.
        uint32_t channels = inputs;
        for (const Element element : toPcs ? kToPcs : kFromPcs) {
            if (offsets[element] == 0)
                continue;
            CMM_TRY(stream.seek(offsets[element], CmmSeek::Start));
            if (element == Grid) {
                CMM_TRY(readOffsetGrid());
                channels = outputs;
            } else if (element == Matrix) {
                if (channels != 3)
                    return CMM_INVALID;
                CMM_TRY(readMatrix(4));
            } else {
                CMM_TRY(readCurves(channels));
            }
        }
        // Only a grid can change the number of channels. Without one, a tag from 4 channels to 3
        // is refused here.
        return channels == outputs ? CMM_OK : CMM_INVALID;
    }
};

}  // namespace

CmmStatus CmmLutStagesAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                          const CmmTagEntry& tag, uint32_t from, uint32_t to) {
    std::vector<uint8_t> data;
    CMM_TRY(CmmProfileTagRead(profile, tag, data));
    CmmMemStream stream{std::span<const uint8_t>(data)};
    // The reader works on `data` through the stream, so both have to outlive it.
    LutReader reader{stream};
    uint32_t type;
    uint8_t channels[2];
    CMM_TRY(CmmReadU32(stream, type));
    const bool bits16 = type == CmmSignature("mft2"), toPcs = type == CmmSignature("mAB ");
    if (!bits16 && !toPcs && type != CmmSignature("mft1") && type != CmmSignature("mBA "))
        return CMM_BAD_TABLE;
    CMM_TRY(skip(stream, 4));
    CMM_TRY(stream.readAll(channels, 2));
    reader.inputs = channels[0];
    reader.outputs = channels[1];
    // The counts from the tag are compared with the spaces before they serve as sizes for tables
    // and grids.
    if (reader.inputs != CmmSpaceChannels(from) || reader.outputs != CmmSpaceChannels(to) ||
        reader.inputs > CMM_MAX_TABLE_INPUTS || reader.outputs > CMM_MAX_TABLE_INPUTS)
        return CMM_INVALID;

    // This has to come before the tag's own stages, whose tables expect the older encoding; its
    // counterpart for a Lab result comes behind them. 'mft1' needs neither.
    if (bits16 && from == CmmSignature("Lab "))
        reader.stages.push_back(CmmParamStageCreate(CmmLabToLegacy16, 3, 3));
    if (bits16)
        CMM_TRY(reader.readFixedOrder<uint16_t>());
    else if (type == CmmSignature("mft1"))
        CMM_TRY(reader.readFixedOrder<uint8_t>());
    else
        CMM_TRY(reader.readByOffsets(toPcs));
    if (bits16 && to == CmmSignature("Lab "))
        reader.stages.push_back(CmmParamStageCreate(CmmLabFromLegacy16, 3, 3));
    pipeline.append(reader.stages);
    return CMM_OK;
}
