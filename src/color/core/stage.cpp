// Evaluation works on the caller's stack: a colour has few channels, so that small fixed arrays
// serve nearly always.
#include "color/core/stage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <functional>

#include "color/core/numbers.h"

namespace {

// A few floats: on the stack, unless there are very many.
class Scratch {
  public:
    explicit Scratch(size_t size) : size_(size) {
        if (size > small_.size())
            large_.resize(size);
    }
    std::span<float> all() { return {large_.empty() ? small_.data() : large_.data(), size_}; }

  private:
    std::array<float, CMM_MAX_CHANNELS> small_;
    std::vector<float> large_;
    size_t size_;
};

bool overlap(std::span<const float> a, std::span<const float> b) {
    const std::less<const float*> before;
    return !a.empty() && !b.empty() && before(a.data(), b.data() + b.size()) &&
           before(b.data(), a.data() + a.size());
}

// Copies what there is and sets the rest to 0.
void copyOut(std::span<const float> from, std::span<float> to) {
    const size_t n = std::min(from.size(), to.size());
    std::copy_n(from.begin(), n, to.begin());
    std::fill(to.begin() + ptrdiff_t(n), to.end(), 0.0f);
}

}  // namespace

void CmmStage::eval(uint32_t flags, std::span<const float> in, std::span<float> out) const {
    if (!overlap(in, out))
        return evaluate(flags, in, out);
    Scratch copy(in.size());
    std::copy(in.begin(), in.end(), copy.all().begin());
    evaluate(flags, copy.all(), out);
}

void CmmStageEvaluateBlock(const CmmStage& stage, uint32_t flags, const CmmSampleArray& source,
                           const CmmSampleArray& destination) {
    const float* in = static_cast<const float*>(source.data);
    float* out = static_cast<float*>(destination.data);
    const size_t inputs = std::min(stage.inputs(), source.channels);
    const size_t outputs = std::min(stage.outputs(), destination.channels);
    const uint32_t count = std::min(source.count, destination.count);
    for (uint32_t i = 0; i < count; i++) {
        stage.eval(flags, {in, inputs}, {out, outputs});
        in += source.channels;
        out += destination.channels;
    }
}

// ---- Lists

void CmmObjectList::setChannels(uint32_t channels) {
    if (elements_.empty())
        inputs_ = outputs_ = channels;
}

void CmmObjectList::append(std::span<const CmmStagePtr> elements, int32_t position) {
    if (elements.empty())
        return;
    const bool end = position < 0 || size_t(position) > elements_.size();
    elements_.insert(end ? elements_.end() : elements_.begin() + position, elements.begin(),
                     elements.end());
    inputs_ = elements_.front()->inputs();
    outputs_ = elements_.back()->outputs();
    if (!parallel_)
        return;
    inputs_ = outputs_ = 0;
    for (const CmmStagePtr& element : elements_) {
        inputs_ += element->inputs();
        outputs_ += element->outputs();
    }
}

CmmStagePtr CmmObjectList::clone() const {
    auto copy = std::make_shared<CmmObjectList>(*this);
    for (CmmStagePtr& element : copy->elements_)
        element = element->clone();
    return copy;
}

void CmmObjectList::evaluate(uint32_t flags, std::span<const float> in,
                             std::span<float> out) const {
    if (elements_.empty())
        copyOut(in, out);
    else if (parallel_)
        evaluateParallel(flags, in, out);
    else
        evaluateSerial(flags, in, out);
}

void CmmObjectList::evaluateSerial(uint32_t flags, std::span<const float> in,
                                   std::span<float> out) const {
    // How many values travel after an element that takes some of `held`.
    const auto after = [](const CmmStage& element, size_t held) {
        const size_t surplus = held > element.inputs() ? held - element.inputs() : 0;
        return element.outputs() + surplus;
    };
    size_t widest = in.size(), held = in.size();
    for (const CmmStagePtr& element : elements_)
        widest = std::max(widest, held = after(*element, held));

    Scratch first(widest), second(widest);
    std::span<float> from = first.all(), to = second.all();
    std::copy(in.begin(), in.end(), from.begin());
    held = in.size();
    for (const CmmStagePtr& element : elements_) {
        const size_t taken = std::min<size_t>(held, element->inputs());
        element->eval(flags, from.first(taken), to.first(element->outputs()));
        std::copy(from.begin() + ptrdiff_t(taken), from.begin() + ptrdiff_t(held),
                  to.begin() + element->outputs());
        held = after(*element, held);
        std::swap(from, to);
    }
    copyOut(from.first(held), out);
}

void CmmObjectList::evaluateParallel(uint32_t flags, std::span<const float> in,
                                     std::span<float> out) const {
    for (const CmmStagePtr& element : elements_) {
        const size_t inputs = std::min<size_t>(in.size(), element->inputs());
        const size_t outputs = std::min<size_t>(out.size(), element->outputs());
        element->eval(flags, in.first(inputs), out.first(outputs));
        in = in.subspan(inputs);
        out = out.subspan(outputs);
    }
    std::fill(out.begin(), out.end(), 0.0f);
}

// ---- Matrix

CmmMatrixStage::CmmMatrixStage(uint32_t inputs, uint32_t columns,
                               std::span<const float> coefficients)
    : CmmStage(inputs, 3), columns_(columns), coefficients_(3 * size_t(columns)) {
    if (coefficients.empty()) {
        for (uint32_t r = 0; r < 3; r++)
            coefficients_[r * columns + r + columns - 3] = 1.0f;
    } else {
        copyOut(coefficients, coefficients_);
    }
}

void CmmMatrixStage::evaluate(uint32_t, std::span<const float> in, std::span<float> out) const {
    const size_t given = std::min({in.size(), size_t(inputs_), size_t(columns_)});
    const float* row = coefficients_.data();
    for (size_t r = 0; r < std::min<size_t>(out.size(), 3); r++, row += columns_) {
        float sum = 0.0f;
        for (size_t c = 0; c < columns_; c++)
            sum += row[c] * (c < given ? in[c] : 255.0f);
        out[r] = sum;
    }
    if (out.size() > 3)
        std::fill(out.begin() + 3, out.end(), 0.0f);
}

CmmStatus CmmMatrix3Invert(CmmMatrixStage& stage) {
    const uint32_t columns = stage.columns();
    if (columns < 3)
        return CMM_UNSUPPORTED;
    const std::span<float> m = stage.coefficients();
    const auto at = [&](int r, int c) { return double(m[size_t(r % 3) * columns + c % 3]); };
    // The cofactor at (r, c), by the cyclic rule that needs no signs.
    const auto cofactor = [&](int r, int c) {
        return at(r + 1, c + 1) * at(r + 2, c + 2) - at(r + 1, c + 2) * at(r + 2, c + 1);
    };
    const double determinant =
        at(0, 0) * cofactor(0, 0) + at(0, 1) * cofactor(0, 1) + at(0, 2) * cofactor(0, 2);
    if (!(std::abs(determinant) >= 1e-6))
        return CMM_SINGULAR;
    double inverse[3][3];
    for (int r = 0; r < 3; r++) {
        for (int c = 0; c < 3; c++)
            inverse[r][c] = cofactor(c, r) / determinant;
    }
    for (uint32_t c = 3; c < columns; c++) {
        const double offset[3] = {m[c], m[columns + c], m[2 * columns + c]};
        for (int r = 0; r < 3; r++)
            m[size_t(r) * columns + c] = float(-(
                inverse[r][0] * offset[0] + inverse[r][1] * offset[1] + inverse[r][2] * offset[2]));
    }
    for (int r = 0; r < 3; r++) {
        for (int c = 0; c < 3; c++)
            m[size_t(r) * columns + size_t(c)] = float(inverse[r][c]);
    }
    return CMM_OK;
}

// ---- Curves

namespace {

// Curves act on each channel by itself; `Curve` is a function of one channel's value.
template <class Curve>
class CurveStage final : public CmmStage {
  public:
    explicit CurveStage(std::vector<Curve> curves)
        : CmmStage(uint32_t(curves.size()), uint32_t(curves.size())), curves_(std::move(curves)) {}
    CmmStagePtr clone() const override { return std::make_shared<CurveStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        const size_t n = std::min(out.size(), curves_.size());
        for (size_t c = 0; c < n; c++) {
            const float x = c < in.size() ? in[c] : 0.0f;
            out[c] = curves_[c](x == x ? x : 0.0f);
        }
        std::fill(out.begin() + ptrdiff_t(n), out.end(), 0.0f);
    }

  private:
    std::vector<Curve> curves_;
};

struct SampledCurve {
    std::vector<float> entries;

    float operator()(float x) const {
        const float t = x / 255.0f;
        if (t <= 0.0f)
            return entries.front();
        if (t >= 0.999999f)
            return entries.back();
        const uint64_t position = uint64_t(double(t) * double(entries.size() - 1) * 65536.0);
        const size_t i = size_t(position >> 16);
        const float fraction = float(position & 0xFFFF) / 65536.0f;
        if (fraction == 0.0f)
            return entries[i];
        return entries[i] + (entries[i + 1] - entries[i]) * fraction;
    }
};

// Finds the place of a value in a rising or falling table. Flat runs at both ends are left out, so
// that the ends of the range map back to where the curve begins to move.
class SampledInverseCurve {
  public:
    explicit SampledInverseCurve(std::vector<float> entries) : entries_(std::move(entries)) {
        const size_t last = entries_.size() - 1;
        rising_ = entries_[last] > entries_[0];
        size_t first = 1, end = last;
        while (first <= last && !beyond(entries_[first], entries_[0]))
            first++;
        while (end > 0 && !beyond(entries_[last], entries_[end - 1]))
            end--;
        // A flat table leaves no range.
        low_ = first - 1;
        high_ = first <= last ? end : low_;
    }

    float operator()(float x) const {
        if (high_ <= low_)
            return 0.0f;
        size_t low = low_, high = high_;
        while (high - low > 1) {
            const size_t middle = low + (high - low) / 2;
            (beyond(entries_[middle], x) ? high : low) = middle;
        }
        // From here on by value: `below` is the end whose entry is the smaller one.
        const size_t below = rising_ ? low : high, above = rising_ ? high : low;
        const float from = entries_[below], to = entries_[above];
        const float scale = 255.0f / float(entries_.size() - 1);
        if (from >= x || from >= to)
            return float(below) * scale;
        if (x >= to)
            return float(above) * scale;
        return ((x - from) * float(above) + (to - x) * float(below)) / (to - from) * scale;
    }

  private:
    // Whether a table with the direction of this one has `a` after `b`.
    bool beyond(float a, float b) const { return rising_ ? a > b : a < b; }

    std::vector<float> entries_;
    bool rising_ = false;
    size_t low_, high_;
};

// The ICC function types as one: (a x + b)^g + e from d on, c x + f below.
struct ParametricCurve {
    float g = 1, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0;

    explicit ParametricCurve(std::span<const float> p) {
        g = p[0];
        if (p.size() == 1) {
            d = -INFINITY;
            return;
        }
        a = p[1];
        b = p[2];
        if (p.size() <= 4) {
            // The constant below the point where the base of the power reaches 0.
            d = a != 0.0f ? -b / a : -INFINITY;
            e = f = p.size() == 4 ? p[3] : 0.0f;
            return;
        }
        c = p[3];
        d = p[4];
        if (p.size() == 7) {
            e = p[5];
            f = p[6];
        }
    }

    float operator()(float x) const {
        const float t = x / 255.0f;
        const float y = t >= d ? std::pow(std::max(a * t + b, 0.0f), g) + e : c * t + f;
        return 255.0f * y;
    }
};

struct ParametricInverseCurve {
    ParametricCurve curve;

    explicit ParametricInverseCurve(std::span<const float> p) : curve(p) {}

    float operator()(float y) const {
        const auto& [g, a, b, c, d, e, f] = curve;
        const float t = y / 255.0f;
        const float start = std::isinf(d) ? -INFINITY : c != 0.0f ? c * d + f : std::max(e, f);
        if (t < start)
            return 255.0f * (c != 0.0f ? (t - f) / c : d);
        if (g == 0.0f || a == 0.0f)
            return 0.0f;
        return 255.0f * (std::pow(std::max(t - e, 0.0f), 1.0f / g) - b) / a;
    }
};

template <class Curve>
CmmStagePtr makeCurves(uint32_t channels, std::span<const float> table) {
    std::vector<Curve> curves;
    std::vector<float> entries(table.size() / channels);
    for (uint32_t c = 0; c < channels; c++) {
        for (size_t i = 0; i < entries.size(); i++)
            entries[i] = table[i * channels + c];
        curves.push_back(Curve{entries});
    }
    return std::make_shared<CurveStage<Curve>>(std::move(curves));
}

struct IdentityCurve {
    float operator()(float x) const { return x; }
};

}  // namespace

CmmStatus CmmChannelStageCreate(CmmStagePtr& stage, CmmCurveKind kind, uint32_t channels,
                                std::span<const float> table) {
    if (channels == 0 || channels > CMM_MAX_CHANNELS || table.size() % channels != 0)
        return CMM_INVALID;
    const size_t entries = table.size() / channels;
    if (kind == CmmCurveKind::Parametric || kind == CmmCurveKind::ParametricInverse) {
        if (entries != 1 && entries != 3 && entries != 4 && entries != 5 && entries != 7)
            return CMM_INVALID;
        stage = kind == CmmCurveKind::Parametric
                    ? makeCurves<ParametricCurve>(channels, table)
                    : makeCurves<ParametricInverseCurve>(channels, table);
        return CMM_OK;
    }
    if (entries == 0)
        stage = std::make_shared<CurveStage<IdentityCurve>>(std::vector<IdentityCurve>(channels));
    else if (kind == CmmCurveKind::Sampled)
        stage = makeCurves<SampledCurve>(channels, table);
    else
        stage = makeCurves<SampledInverseCurve>(channels, table);
    return CMM_OK;
}

// ---- Sampled tables

CmmClut::CmmClut(uint32_t inputs, uint32_t outputs, std::span<const uint32_t> grid, uint32_t flags)
    : CmmStage(inputs, outputs),
      grid_(grid.begin(), grid.begin() + inputs),
      strides_(inputs),
      scales_(inputs) {
    uint32_t stride = outputs;
    for (uint32_t i = inputs; i-- > 0;) {
        strides_[i] = stride;
        stride *= grid_[i];
        nodes_ *= grid_[i];
        const uint32_t cells = grid_[i] - 1;
        const bool exact = (flags & CMM_CLUT_POWER_OF_TWO) && cells > 1 && 256 % cells == 0;
        scales_[i] = float(std::max(cells, 1u)) / (exact ? 256.0f : 255.0f);
    }
    samples_.resize(size_t(nodes_) * outputs);
}

// Simplex interpolation: from the cell's lowest corner one step along each input in turn, the one
// with the largest fraction first, each step adding its difference times its fraction.
void CmmClut::evaluate(uint32_t, std::span<const float> in, std::span<float> out) const {
    struct Step {
        float fraction;
        uint32_t stride;
    };
    std::array<Step, CMM_MAX_TABLE_INPUTS> steps;
    size_t count = 0;
    const float* vertex = samples_.data();
    for (size_t i = 0; i < std::min(in.size(), grid_.size()); i++) {
        const float position = CmmClampChannel(in[i]) * scales_[i];
        const uint32_t k = std::min(uint32_t(position), grid_[i] - 1);
        vertex += size_t(k) * strides_[i];
        const float fraction = position - float(k);
        if (k == grid_[i] - 1 || fraction <= 0.0f)
            continue;
        size_t place = count++;
        for (; place > 0 && steps[place - 1].fraction < fraction; place--)
            steps[place] = steps[place - 1];
        steps[place] = {fraction, strides_[i]};
    }
    const size_t outputs = std::min<size_t>(out.size(), outputs_);
    copyOut({vertex, outputs}, out);
    for (size_t s = 0; s < count; s++) {
        const float* next = vertex + steps[s].stride;
        for (size_t o = 0; o < outputs; o++)
            out[o] += (next[o] - vertex[o]) * steps[s].fraction;
        vertex = next;
    }
}

namespace {

// Calls `fill` with the coordinates (0 to 255) and the samples of every node.
template <class Fill>
void forEachNode(CmmClut& table, Fill fill) {
    const std::span<const uint32_t> grid = table.grid();
    std::array<uint32_t, CMM_MAX_TABLE_INPUTS> counter{};
    std::array<float, CMM_MAX_TABLE_INPUTS> coordinates{};
    float* samples = table.samples().data();
    for (uint32_t node = 0; node < table.nodes(); node++, samples += table.outputs()) {
        fill(std::span<const float>(coordinates.data(), grid.size()),
             std::span<float>(samples, table.outputs()));
        for (size_t i = grid.size(); i-- > 0;) {
            counter[i] = counter[i] + 1 == grid[i] ? 0 : counter[i] + 1;
            coordinates[i] = float(counter[i]) * 255.0f / float(std::max(grid[i] - 1, 1u));
            if (counter[i] != 0)
                break;
        }
    }
}

CmmStatus makeTable(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                    std::span<const uint32_t> grid, uint32_t flags) {
    if (inputs == 0 || inputs > CMM_MAX_TABLE_INPUTS || grid.size() < inputs || outputs == 0 ||
        outputs > CMM_MAX_CHANNELS)
        return CMM_INVALID;
    uint64_t nodes = 1;
    for (uint32_t i = 0; i < inputs; i++) {
        if (grid[i] == 0)
            return CMM_INVALID;
        nodes *= grid[i];
        if (nodes > CMM_MAX_GRID_NODES)
            return CMM_OUT_OF_MEMORY;
    }
    if (nodes * outputs > CMM_MAX_GRID_SAMPLES)
        return CMM_OUT_OF_MEMORY;
    table = std::make_shared<CmmClut>(inputs, outputs, grid, flags);
    return CMM_OK;
}

}  // namespace

CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, uint32_t flags) {
    CMM_TRY(makeTable(table, inputs, outputs, grid, flags));
    forEachNode(*table, copyOut);
    return CMM_OK;
}

CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, const CmmSampleArray& samples) {
    CmmClutPtr made;
    CMM_TRY(makeTable(made, inputs, outputs, grid, 0));
    if (samples.channels != outputs || samples.count < made->nodes())
        return CMM_INVALID;
    CMM_TRY(CmmSamplesConvert(samples,
                              CmmFloatSamples(made->samples().data(), outputs, made->nodes())));
    table = std::move(made);
    return CMM_OK;
}

void CmmClutSample(CmmClut& table, const CmmStage& function) {
    const size_t inputs = std::min(table.inputs(), function.inputs());
    forEachNode(table, [&](std::span<const float> coordinates, std::span<float> samples) {
        function.eval(0, coordinates.first(inputs), samples);
    });
}

// ---- Functions as stages

namespace {

class ParamStage final : public CmmStage {
  public:
    ParamStage(CmmStageFunction function, uint32_t inputs, uint32_t outputs, const void* parameters,
               size_t size)
        : CmmStage(inputs, outputs),
          function_(function),
          parameters_((size + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t)) {
        if (parameters && size != 0)
            std::memcpy(parameters_.data(), parameters, size);
    }
    CmmStagePtr clone() const override { return std::make_shared<ParamStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        const void* parameters = parameters_.empty() ? nullptr : parameters_.data();
        if (in.size() >= inputs_ && out.size() == outputs_)
            return function_(in.data(), out.data(), parameters);
        Scratch allIn(inputs_), allOut(outputs_);
        copyOut(in, allIn.all());
        function_(allIn.all().data(), allOut.all().data(), parameters);
        copyOut(allOut.all(), out);
    }

  private:
    CmmStageFunction function_;
    std::vector<std::max_align_t> parameters_;
};

class RepeatStage final : public CmmStage {
  public:
    RepeatStage(uint32_t inputs, uint32_t outputs) : CmmStage(inputs, outputs) {}
    CmmStagePtr clone() const override { return std::make_shared<RepeatStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        for (size_t i = 0; i < out.size(); i++)
            out[i] = in.empty() ? 0.0f : in[i % in.size()];
    }
};

}  // namespace

CmmStagePtr CmmParamStageCreate(CmmStageFunction function, uint32_t inputs, uint32_t outputs,
                                const void* parameters, size_t size) {
    return std::make_shared<ParamStage>(function, inputs, outputs, parameters, size);
}

CmmStagePtr CmmDataBufferCreate(uint32_t inputs, uint32_t outputs) {
    return std::make_shared<RepeatStage>(inputs, outputs);
}
