// A node reads no more inputs than it is given and writes exactly the outputs that are wanted,
// whatever counts its document has claimed. Vectors between nodes lie on the stack.
#include "color/plugin/nodes.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "color/core/scratch.h"
#include "color/plugin/operations.h"

namespace {

using In = std::span<const float>;
using Out = std::span<float>;

// The work covers this node alone, as children charge for themselves when their eval is called.
// `work` is what comes on top of the inputs and outputs.
template <class Function>
CmmFunctorNode makeNode(uint32_t inputs, uint32_t outputs, uint64_t work, Function function) {
    return {CmmFunctionStageCreate(inputs, outputs, std::move(function)),
            CmmCost::functor + inputs + outputs + work};
}

// Takes up to `count` values off the front.
template <class Span>
Span takeFront(Span& values, size_t count) {
    // A node that claims more than is there gets a shorter span, down to an empty one, and never
    // reads past the end.
    const Span front = values.first(std::min(count, values.size()));
    values = values.subspan(front.size());
    return front;
}

// `shared`: all children read the inputs from their start.
CmmFunctorNode sideBySide(std::span<const CmmFunctorNode> children, bool shared) {
    // Children of 1 and 2 inputs need 3 side by side, but only 2 when they share them.
    uint32_t inputs = 0, outputs = 0;
    for (const CmmFunctorNode& child : children) {
        inputs = shared ? std::max(inputs, child.inputs()) : inputs + child.inputs();
        outputs += child.outputs();
    }
    return makeNode(
        inputs, outputs, 0,
        [shared, nodes = std::vector(children.begin(), children.end())](In in, Out out) {
            for (const CmmFunctorNode& node : nodes) {
                // Shared inputs are taken from a fresh copy of the span for each child; otherwise
                // `in` itself moves on from child to child.
                In rest = in;
                node.eval(takeFront(shared ? rest : in, node.inputs()),
                          takeFront(out, node.outputs()));
            }
            // Whatever the caller wants beyond the children's outputs becomes 0.
            std::fill(out.begin(), out.end(), 0.0f);
        });
}

}  // namespace

// The inputs are only a claim for the nodes around it, as the function ignores them.
CmmFunctorNode CmmNodeConstant(std::vector<float> values, uint32_t inputs) {
    const auto count = uint32_t(values.size());
    return makeNode(inputs, count, 0,
                    [values = std::move(values)](In, Out out) { CmmCopyValues(values, out); });
}

std::vector<float> CmmNodeResults(const CmmFunctorNode& node) {
    std::vector<float> results(node.outputs());
    node.eval({}, results);
    return results;
}

// The values in flight form one row: a child takes from its front and puts its results there. The
// first pass counts what is left when the list starts with nothing, the second, from the end, how
// many inputs the list needs.
CmmFunctorNode CmmNodeSerial(std::span<const CmmFunctorNode> children) {
    // Stops at 0, where a plain difference of unsigned counts would wrap.
    const auto beyond = [](uint32_t count, uint32_t taken) {
        return count - std::min(count, taken);
    };
    uint32_t left = 0, needed = 0, width = 0;
    for (const CmmFunctorNode& child : children) {
        left = child.outputs() + beyond(left, child.inputs());
        width = std::max(width, left);
    }
    // For children of 0 to 1, 3 to 1 and 2 to 1 values, needed goes 2, then 3 + 1 = 4, then 0 + 3
    // = 3. So the list needs 3 inputs, and its width is 4.
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
        needed = child->inputs() + beyond(needed, child->outputs());
        width = std::max(width, needed);
    }
    return makeNode(
        needed, left, 0,
        [width, nodes = std::vector(children.begin(), children.end())](In in, Out out) {
            // The width is counted from no inputs on; those that no node takes come
            // on top of it.
            const size_t widest = width + std::min<size_t>(width, in.size());
            // Inputs past the width are cut off, so the row is taken to be at most twice the
            // width, however many arrive.
            const uint64_t passed = CmmEvaluateSerial(
                nodes, widest, in.first(std::min<size_t>(width, in.size())), out,
                [](const CmmFunctorNode& node, In from, Out to) { node.eval(from, to); });
            // How many values were moved is known only after the run, so it is charged here and
            // not in the node's fixed work.
            CmmSpend(passed / CmmCost::movedValues);
        });
}

CmmFunctorNode CmmNodeParallel(std::span<const CmmFunctorNode> children) {
    return sideBySide(children, false);
}

CmmFunctorNode CmmNodeDistribute(std::span<const CmmFunctorNode> children) {
    return sideBySide(children, true);
}

// The inputs are those of the arguments and the outputs those of the operation; the results in
// between lie in scratch space, which counts as extra work.
CmmFunctorNode CmmNodeApply(const CmmFunctorNode& operation, const CmmFunctorNode& arguments) {
    return makeNode(arguments.inputs(), operation.outputs(), arguments.outputs(),
                    [operation, arguments](In in, Out out) {
                        CmmScratch values(arguments.outputs());
                        arguments.eval(in, values.all());
                        operation.eval(values.all(), out);
                    });
}

CmmStagePtr CmmNodeLabStage(const CmmFunctorNode& graph) {
    return CmmFunctionStageCreate(3, 3, [graph](In in, Out out) {
        std::array<float, 3> encoded, plain, result;
        CmmCopyValues(in, encoded);
        CmmEncodedToLab(encoded.data(), plain.data(), nullptr);
        graph.eval(plain, result);
        // The test includes the factor of the encoding, because a finite value such as 2e38 would
        // become infinite when multiplied by 2.55.
        for (float& value : result)
            value = std::isfinite(value * 2.55f) ? value : 0.0f;
        CmmLabToEncoded(result.data(), encoded.data(), nullptr);
        CmmCopyValues(encoded, out);
    });
}
