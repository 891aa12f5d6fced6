/*
 * Checks the operations of functors one by one and then whole models, written as small XML texts
 * that helpers put together. Single operations go through CmmFunctorCompile and are evaluated
 * directly, without the colour encoding. Whole models go through CmmPluginModelBuild, are fed one
 * fixed colour in its encoded form and are read back in plain units. The last test looks only at
 * the status, for models at the limits, beyond them or with calls that cannot be resolved.
 */
#include "color/plugin/model.h"

#include "color/plugin/functors.h"
#include "color/plugin/test_models.h"
#include "color/profiles/test_profiles.h"

namespace {

using Values = std::vector<float>;

// The stage is dropped, so this tells whether a model builds and not what it computes.
CmmStatus statusOf(const std::string& nodes) {
    CmmStagePtr stage;
    return CmmPluginModelBuild(stage, parsed(procedure(nodes)).children[0]);
}

// What the model makes of L 10, a 20, b 30, in the same units.
Values resultOf(const CmmXmlElement& model, const CmmPluginBindings& bindings = {}) {
    // The colour goes in encoded: 10 * 2.55 = 25.5, 20 + 128 = 148 and 30 + 128 = 158; the last
    // line undoes this. A clone is evaluated, so the cases also cover copies of the stage, and
    // input and output are the same array.
    CmmStagePtr stage;
    REQUIRE(CmmPluginModelBuild(stage, model, bindings) == CMM_OK);
    Values color = {25.5f, 148, 158};
    stage->clone()->eval(0, color, color);
    return {color[0] / 2.55f, color[1] - 128, color[2] - 128};
}

// The functor claims as many inputs as there are values, and 9 outputs. The result has the length
// that the node reports, which is the operation's own where that is fixed.
Values operate(const std::string& id, const Values& in) {
    const CmmXmlElement document = parsed(functor(id, dims(int(in.size()), 9)));
    CmmFunctorNode node;
    REQUIRE(CmmFunctorCompile(node, {document.children[0], {}}) == CMM_OK);
    Values out(node.outputs());
    node.stage->eval(0, in, out);
    return out;
}

// With equal counts "Split" hands its inputs on, so these two pass one value and three.
const std::string kFirst = functor("Split", dims(1, 1)), kAll = functor("Split", dims(3, 3));

}  // namespace

TEST_CASE("what the functors compute") {
    // Conditions give 0 where they hold and 1 where they do not, also in the inputs of "Or" and
    // "And". Some cases give fewer values than the operation reads, as "Divide" with one, and
    // names are case-sensitive: "add" is unknown and gives zeros.
    const struct {
        std::string id;
        Values in, out;
    } kCases[] = {
        {"Select", {1, 10, 20}, {20}},
        {"Select", {-1, 10, 20}, {-1}},
        {"Select", {1e30f, 10, 20}, {0}},
        {"Select", {NAN, 10, 20}, {10}},
        {"Multiply", {2, 3, 4}, {24}},
        {"Add", {2, 3, 4}, {9}},
        {"Max", {2, 5, 4}, {5}},
        {"Min", {}, {0}},
        {"Min", {3, 2, 4}, {2}},
        {"Divide", {1e-3f, -1e-7f}, {-1000}},
        {"Divide", {1e-3f}, {1000}},
        {"Difference", {2, 3}, {-1}},
        {"Gamma", {-8, 1.0f / 3}, {-2}},
        {"Less", {2, 2}, {1}},
        {"Less", {1, 2}, {0}},
        {"More", {2, 1}, {0}},
        {"LessOrEqual", {2, 2}, {0}},
        {"MoreOrEqual", {NAN, 2}, {1}},
        {"Or", {1, 0, 1}, {0}},
        {"And", {0, 0}, {0}},
        {"And", {0, NAN}, {1}},
        {"Clip", {-5, 300, 12.5f}, {0, 255, 12.5f}},
        {"Split", {1, 2}, {1, 2, 1, 2, 1, 2, 1, 2, 1}},
        {"add", {1, 2}, Values(9)},
        {"Distance", {1, 2, 3, 3, 5, 9}, {7}},
        {"Contrast", {0.25f, 0.5f, 0}, {0.0701f}},
        {"Contrast", {7, 0.3f, -1}, {1}},
        {"Lab2Lch", {50, 0, -30}, {50, 30, 270}},
        {"Jch2Jab", {50, 30, 180}, {50, -30, 0}},
        {"XYZ2Lab", {0.9642f, 1, 0.8249f}, {100, 0, 0}},
        {"Lab2XYZ", {50, 0, 0}, {0.1776f, 0.1842f, 0.1519f}},
        {"XYZ2Luv", {0.9642f, 1, 0.8249f}, {100, -0.5f, -0.5f}},
        {"sRGB2XYZ", {255, 0, 0}, {0.4360f, 0.2225f, 0.0139f}},
        {"XYZ2sRGB", {0.9642f, 1, 0.8249f}, {255, 255, 255}},
        {"XYZ2Jab", {60 / 127.5f, 50 / 127.5f, 40 / 127.5f}, {60.047f, 28.954f, -1.318f}},
        // Without weights all the way to the target; with half the chroma to a paler one.
        {"ColorShift", {50, 9, 9, 50, 40, 0, 50, 40, 0, 60, 20, -400}, {60, 20, 320, 50, 40, 0}},
        {"ColorShift", {50, 9, 9, 50, 20, 0, 50, 40, -1e10f, 60, 20, 90}, {80, 10, 90, 50, 20, 0}},
        // One unit of lightness away, with the weight ln 2: half of the way.
        {"ColorShift",
         {40, 10, 0, 51, 40, 0, 50, 40, 0, 60, 30, 0, 0.693147f},
         {50, 20, 0, 51, 40, 0}},
    };
    for (const auto& c : kCases) {
        CAPTURE(c.id);
        // Many cases share an id, so the index tells which one failed.
        CAPTURE(&c - kCases);
        CHECK(largestGap(operate(c.id, c.in), c.out) < 0.003);
    }
}

TEST_CASE("a pure colour moves to the target of its anchor, a mixed one stays") {
    // Behind the anchors and targets come three shares to keep, three exponents and the factor 5
    // for the other anchors' weights. With the two colours in front that makes 31 values.
    const Values rest = {50, 70, 40, 80, -60, 50, 30, 10, -70,  // anchors
                         55, 60, 30, 70, -50, 40, 35, 5,  -60,  // targets
                         0,  0,  0,  1,  1,   1,  5};
    const auto result = [&](Values in) {
        in.insert(in.end(), rest.begin(), rest.end());
        return operate("PureColor", in);
    };
    // The second colour is the second anchor itself, so its weight is 1 and the others are 0: the
    // first colour lands on the second target, 70, -50, 40.
    CHECK(largestGap(result({40, 1, 2, 80, -60, 50}), {70, -50, 40, 80, -60, 50}) < 0.05);
    // In a grey the anchors mix, and five times the others' weights outdoes each single one.
    CHECK(largestGap(result({40, 1, 2, 50, 0, 0}), {40, 1, 2, 50, 0, 0}) < 0.05);
    // Without any inputs there are still two colours of output.
    CHECK(operate("PureColor", {}).size() == 6);
}

TEST_CASE("how values flow through a model") {
    // The points are pairs: 0 to 0, 20 to 100 and 40 to 110.
    const std::string sum = functor("Add", dims(2, 0)), points = values(6, "0 0 20 100 40 110");
    const std::string curve = "XDim='1' Size='3' ";
    // Each list starts with 10, 20, 30. In the first case "Add" turns 10 and 20 into 30, the
    // untouched 30 travels on behind it, and "Split" repeats these two values to fill three.
    // Results that a model leaves out count as 0.
    const struct {
        std::string nodes;
        Values result;
    } kCases[] = {
        {sum + kAll, {30, 30, 30}},
        {values(1, "5") + functor("Add", dims(3, 0)) + sum, {65, 0, 0}},
        {element("Parallel", kFirst + sum), {10, 50, 0}},
        {element("ObjectList", sum + "<!-- no node --><Other/>" + kAll, "Type='3'"), {30, 10, 20}},
        {element("ObjectList", call("nothing")) + kAll, {10, 20, 30}},
        {functor("Multiply", "", sum + values(2, " 2  0.5 9")) + kAll, {30, 30, 30}},
        {functor("Watch", "", kAll), {10, 20, 30}},
        {functor("Value", dims(0, 3) + "Parameter='1 2 3'"), {0, 0, 0}},
        {functor("Gamma", "", values(2, "0 -1")) + kAll, {0, 10, 20}},  // infinite
        // Definitions are part of the list, too; a call before its definition does nothing.
        {functor("Add", dims(2, 0) + named("f")) + call("f") + functor("Split", dims(1, 3)),
         {60, 60, 60}},
        {call("f") + functor("Add", dims(2, 0) + named("f")) + kAll, {30, 30, 30}},
        {element("Parallel", functor("Curve", curve + "Type='InversCubicSpline'",
                                     values(6, "0 0 40 20 80 40") + kFirst) +
                                 sum),
         {20, 50, 0}},
        // A linear curve has its points evenly spaced; these depend on the colour.
        {functor("Curve", "XDim='1' Size='2'", values(3, "0 0 0") + kFirst + values(1, "127.5")),
         {5, 0, 0}},
        {functor("Curve", curve + "Type='Bezier'", points + values(1, "20")) + kAll, {100, 10, 20}},
        {functor("ClipToGamut", dims(3, 3)), {10, 20, 30}},
    };
    for (const auto& c : kCases) {
        CAPTURE(c.nodes);
        CHECK(largestGap(resultOf(parsed(procedure(c.nodes)).children[0]), c.result) < 0.01);
    }
    CHECK(largestGap(resultOf(parsed("<Procedure/>").children[0]), {10, 20, 30}) < 0.01);
}

TEST_CASE("a model gets its named values and its gamut before constants are folded") {
    // The two definitions are also members of the list and put 2 + 3 values before the 3 inputs.
    // The "Split" of 8 inputs and no outputs takes all of them away, so that only the sum goes on.
    const CmmXmlElement model =
        parsed(procedure(values(2, "1 2", named("short")) + values(3, "1 1 1", named("long")) +
                         functor("Split", dims(8, 0)) +
                         functor("Add", "", call("short") + call("long")) +
                         functor("ClipToGamut", dims(3, 3))))
            .children[0];
    CHECK(!CmmPluginModelFindValue(model, "Long"));
    CmmPluginBindings bindings;
    // Both are bound, but "short" has two numbers and keeps 1 and 2. The sum is 1 + 2 + 10 + 20 +
    // 30 = 63.
    for (const char* name : {"short", "long"})
        bindings.values[CmmPluginModelFindValue(model, name)] = {10, 20, 30};
    // Hands on the first value and half of it, which makes 63 and 31.5 and shows that the gamut
    // stage was used.
    bindings.gamut = std::make_shared<CmmMatrixStage>(3, 3, Values{1, 0, 0, 0.5f, 0, 0, 0, 0, 0});
    CHECK(largestGap(resultOf(model, bindings), {63, 31.5f, 0}) < 0.01);
}

TEST_CASE("models that would not end, or not fit, are refused") {
    const auto list = [](const std::string& name, const std::string& nodes) {
        return element("ObjectList", nodes, "Type='1' " + named(name));
    };
    const auto nested = [](size_t depth) {
        return repeated("<Serial>", depth) + kAll + repeated("</Serial>", depth);
    };
    // Each definition calls the one before, once or twice.
    const auto chain = [&](int length, size_t calls) {
        // With two calls each, definition i counts 5 * 2^i - 3 nodes: 2 for the first, then 7, 17
        // and so on. With one call, each adds 2 to the height.
        std::string nodes = list("0", kAll);
        for (int i = 1; i <= length; i++)
            nodes += list(std::to_string(i), repeated(call(std::to_string(i - 1)), calls));
        return nodes;
    };
    // Some of these exceed a limit only in sum: each pair of 4096 values and the "Split" that
    // takes them counts 8192 numbers, so 1 << 22 is used up after 512 of the 5000 pairs.
    const std::string kRefused[] = {
        call("nobody"),
        functor("Call"),
        list("a", call("a")),
        list("a", call("b")) + list("b", call("a")),
        nested(CMM_MAX_MODEL_DEPTH - 1),
        chain(40, 1),
        chain(20, 2),
        functor("Value", dims(0, 4097)),
        functor("Clip", dims(-1, 0)),
        functor("Add", "", repeated(values(4096, ""), 2)),
        repeated(values(4096, "") + functor("Split", dims(4096, 0)), 5000),
        repeated(functor("Curve", "XDim='64' Size='5' Order='4' Type='InversSpline'",
                         functor("Split", dims(3, 640))),
                 4000),
        functor("Curve", "XDim='1' Size='3'"),
        functor("Curve", "XDim='2' Size='2'", values(7, "")),
    };
    for (const std::string& nodes : kRefused) {
        CAPTURE(nodes.substr(0, 200));
        CHECK(statusOf(nodes) == CMM_BAD_MODEL);
    }
    // 62 nested elements, the functor in them and the list around them make exactly 64.
    CHECK(statusOf(nested(CMM_MAX_MODEL_DEPTH - 2)) == CMM_OK);
    // All 13 definitions together with the list count 40917 nodes, within the 100000.
    CHECK(statusOf(chain(12, 2)) == CMM_OK);
}
