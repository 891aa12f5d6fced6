// What all stages share, and the lists that chain them. The other kinds are in stage_*.cpp.
#include "color/core/stage.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "color/core/scratch.h"

namespace {

bool overlap(std::span<const float> a, std::span<const float> b) {
    // The built-in < promises no order between pointers into different arrays; std::less does.
    const std::less<const float*> before;
    return !a.empty() && !b.empty() && before(a.data(), b.data() + b.size()) &&
           before(b.data(), a.data() + a.size());
}

}  // namespace

void CmmStage::eval(uint32_t flags, std::span<const float> in, std::span<float> out) const {
    if (!overlap(in, out))
        return evaluate(flags, in, out);
    // evaluate() may write outputs before it has read all inputs, as a parallel list does, so it
    // reads from a copy here.
    CmmScratch copy(in.size());
    std::copy(in.begin(), in.end(), copy.all().begin());
    evaluate(flags, copy.all(), out);
}

// ---- Lists

void CmmObjectList::setChannels(uint32_t channels) {
    if (elements_.empty())
        inputs_ = outputs_ = channels;
}

void CmmObjectList::append(std::span<const CmmStagePtr> elements, int32_t position) {
    // front() and back() below need an element. A list that is still empty also keeps the numbers
    // from setChannels().
    if (elements.empty())
        return;
    // Any negative position means the end, and so does one past the size.
    const bool end = position < 0 || size_t(position) > elements_.size();
    elements_.insert(end ? elements_.end() : elements_.begin() + position, elements.begin(),
                     elements.end());
    inputs_ = elements_.front()->inputs();
    outputs_ = elements_.back()->outputs();
    if (!parallel_)
        return;
    // Parallel elements stand side by side, so their channels add up: 3 to 1 beside 1 to 3 makes 4
    // to 4.
    inputs_ = outputs_ = 0;
    for (const CmmStagePtr& element : elements_) {
        inputs_ += element->inputs();
        outputs_ += element->outputs();
    }
}

CmmStagePtr CmmObjectList::clone() const {
    auto copy = std::make_shared<CmmObjectList>(*this);
    // The copied list still shares its elements until each is replaced by its own clone; a nested
    // list does the same in turn.
    for (CmmStagePtr& element : copy->elements_)
        element = element->clone();
    return copy;
}

void CmmObjectList::evaluate(uint32_t flags, std::span<const float> in,
                             std::span<float> out) const {
    if (elements_.empty())
        CmmCopyValues(in, out);
    else if (parallel_)
        CmmListEvaluateParallel(flags, in, out);
    else
        CmmListEvaluateSerial(flags, in, out);
}

void CmmObjectList::CmmListEvaluateSerial(uint32_t flags, std::span<const float> in,
                                          std::span<float> out) const {
    // How many values travel after an element that takes some of `held`.
    const auto after = [](const CmmStage& element, size_t held) {
        // The numbers are unsigned: a plain difference would wrap around when the element wants
        // more than is held.
        const size_t surplus = held > element.inputs() ? held - element.inputs() : 0;
        return element.outputs() + surplus;
    };
    // Runs through the counts alone first, because the buffers must hold the most values that ever
    // travel: 4 values through an element of 3 inputs and 5 outputs become 5 + 1 = 6.
    size_t widest = in.size(), held = in.size();
    for (const CmmStagePtr& element : elements_)
        widest = std::max(widest, held = after(*element, held));

    const auto stages =
        elements_ | std::views::transform(
                        [](const CmmStagePtr& element) -> const CmmStage& { return *element; });
    CmmEvaluateSerial(stages, widest, in, out,
                      [flags](const CmmStage& stage, std::span<const float> from,
                              std::span<float> to) { stage.eval(flags, from, to); });
}

void CmmObjectList::CmmListEvaluateParallel(uint32_t flags, std::span<const float> in,
                                            std::span<float> out) const {
    for (const CmmStagePtr& element : elements_) {
        // Cut to what is left, since first() and subspan() must not go past the end. Once the
        // caller's values run out, later elements get short or empty spans, which eval() accepts.
        const size_t inputs = std::min<size_t>(in.size(), element->inputs());
        const size_t outputs = std::min<size_t>(out.size(), element->outputs());
        element->eval(flags, in.first(inputs), out.first(outputs));
        in = in.subspan(inputs);
        out = out.subspan(outputs);
    }
    std::fill(out.begin(), out.end(), 0.0f);
}
