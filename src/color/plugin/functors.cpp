// Most functors are a row of one of two tables: an operation with its counts, or a chain of colour
// conversions. The few others read attributes of their own.
#include "color/plugin/functors.h"

#include <algorithm>
#include <array>

#include "color/core/scratch.h"
#include "color/plugin/operations.h"
#include "color/science/appearance.h"
#include "color/science/spaces.h"
#include "color/transform/curves.h"

namespace {

constexpr uint32_t kXDim = 0xFFFF;  // a count that the element's "XDim" gives

// `work` is the cost beyond the basic one that weighed() adds for every node.
struct OperationRow {
    std::string_view name;
    uint32_t inputs, outputs;
    CmmFunctorOperation operation;
    uint32_t work = 0;
};

constexpr OperationRow kOperations[] = {
    {"Select", kXDim, 1, CmmFunctorSelect},
    {"Multiply", kXDim, 1, CmmFunctorMultiply},
    {"Add", kXDim, 1, CmmFunctorAdd},
    {"Divide", 2, 1, CmmFunctorDivide},
    {"Difference", 2, 1, CmmFunctorDifference},
    {"Max", kXDim, 1, CmmFunctorMax},
    {"Min", kXDim, 1, CmmFunctorMin},
    {"Gamma", 2, 1, CmmFunctorGamma, 20},
    {"Clip", kXDim, kXDim, CmmFunctorClip},
    {"Distance", 6, 1, CmmFunctorDistance, 20},
    {"Contrast", 3, 1, CmmFunctorContrast, 40},
    {"ColorShift", 18, 6, CmmFunctorColorShift, 80},
    {"PureColor", 31, 6, CmmFunctorPureColor, 1500},
    {"Less", 2, 1, CmmFunctorLess},
    {"More", 2, 1, CmmFunctorMore},
    {"LessOrEqual", 2, 1, CmmFunctorLessOrEqual},
    {"MoreOrEqual", 2, 1, CmmFunctorMoreOrEqual},
    {"Or", kXDim, 1, CmmFunctorOr},
    {"And", kXDim, 1, CmmFunctorAnd},
};

// The steps run from left to right. A chain of two leaves its last entry empty, which
// conversionNode() skips.
struct ConversionRow {
    std::string_view name;
    std::array<CmmStageFunction, 3> chain;
    uint32_t work = 40;
};

constexpr ConversionRow kConversions[] = {
    {"Luv2Lch", {CmmLabToEncoded, CmmCartesianToPolar, CmmEncodedToLch}},
    {"Lab2Lch", {CmmLabToEncoded, CmmCartesianToPolar, CmmEncodedToLch}},
    {"Jab2Jch", {CmmLabToEncoded, CmmCartesianToPolar, CmmEncodedToLch}},
    {"Lch2Luv", {CmmLchToEncoded, CmmPolarToCartesian, CmmEncodedToLab}},
    {"Lch2Lab", {CmmLchToEncoded, CmmPolarToCartesian, CmmEncodedToLab}},
    {"Jch2Jab", {CmmLchToEncoded, CmmPolarToCartesian, CmmEncodedToLab}},
    {"Luv2XYZ", {CmmLabToEncoded, CmmLuvToXyz, CmmEncodedToXyz}},
    {"XYZ2Luv", {CmmXyzToEncoded, CmmXyzToLuv, CmmEncodedToLab}},
    {"Jab2XYZ", {CmmLabToEncoded, CmmCam02Inverse, CmmEncodedToXyz}, 200},
    {"XYZ2Jab", {CmmXyzToEncoded, CmmCam02Forward, CmmEncodedToLab}, 200},
    {"sRGB2XYZ", {CmmSrgbToXyz, CmmEncodedToXyz}},
    {"XYZ2sRGB", {CmmXyzToEncoded, CmmXyzToSrgb}},
    {"Lab2XYZ", {CmmLabToEncoded, CmmLabToXyz, CmmEncodedToXyz}},
    {"XYZ2Lab", {CmmXyzToEncoded, CmmXyzToLab, CmmEncodedToLab}},
};

// In the order of CmmCurveKind.
constexpr std::string_view kCurveKinds[] = {
    "Linear",      "InversLinear",      "Gamma",  "InversGamma", "Bezier", "InversBezier",
    "CubicSpline", "InversCubicSpline", "Spline", "InversSpline"};

// A missing or unreadable count is 0. A negative one wraps, -1 to 4294967295, so the one upper
// limit refuses it too.
CmmStatus readCount(const CmmXmlElement& element, std::string_view attribute, uint32_t& count) {
    count = uint32_t(CmmXmlInt(element.value(attribute)).value_or(0));
    return count <= CMM_MAX_NODE_VALUES ? CMM_OK : CMM_BAD_MODEL;
}

// The cost has to be summed before the stage is moved into the node.
CmmFunctorNode weighed(CmmStagePtr stage, uint64_t work = 0) {
    work += CmmCost::functor + stage->inputs() + stage->outputs();
    return {std::move(stage), work};
}

// With an XDim of 3, "Clip" takes 3 values and gives 3, while "Max" takes 3 and gives 1.
// "Distance" keeps its 6 and 1 whatever XDim says. `needed` is 0 for operations that accept any
// number of inputs.
CmmFunctorNode operationNode(const OperationRow& row, uint32_t xDim) {
    const uint32_t needed = row.inputs == kXDim ? 0 : row.inputs;
    const uint32_t outputs = row.outputs == kXDim ? xDim : row.outputs;
    const auto evaluate = [=, operation = row.operation](CmmFunctorIn in, CmmFunctorOut out) {
        // The operation may rely on its fixed counts, so it runs directly on the caller's values
        // only if there are enough inputs and exactly the right number of outputs.
        if (in.size() >= needed && out.size() == outputs)
            return operation(in, out);
        // Otherwise it works on scratch values of sufficient size: "Distance" called with 4 inputs
        // still sees 6.
        CmmScratch allIn(std::max<size_t>(needed, in.size())), allOut(outputs);
        CmmCopyValues(in, allIn.all());
        operation(allIn.all(), allOut.all());
        CmmCopyValues(allOut.all(), out);
    };
    return weighed(CmmFunctionStageCreate(needed ? needed : xDim, outputs, evaluate), row.work);
}

CmmFunctorNode conversionNode(const ConversionRow& row) {
    auto chain = std::make_shared<CmmObjectList>();
    for (const CmmStageFunction step : row.chain) {
        if (step)
            chain->append(CmmParamStageCreate(step, 3, 3));
    }
    return weighed(chain, row.work);
}

// The numbers behind the colon of "Parameter", zeros for those that are missing.
CmmFunctorNode valueNode(const CmmFunctorSite& site, uint32_t count) {
    std::string_view text = site.element.value("Parameter");
    const size_t colon = text.find(':');
    // Text without a colon counts as empty, which leaves all values 0.
    text = colon == text.npos ? "" : text.substr(colon + 1);
    std::vector<float> values(count);
    for (float& value : values) {
        // Behind the last word the search finds nothing and returns npos; the minimum then removes
        // just what is left. For a count of 3, "a: 1 0.5" gives 1, 0.5 and 0.
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
        const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
        // A word that is no number becomes 0 but still uses up its place.
        value = CmmXmlFloat(word).value_or(0);
        text.remove_prefix(word.size());
    }
    // The site's values replace the first ones, and the rest stay as parsed. A list longer than
    // the count is ignored as a whole.
    if (site.values.size() <= count)
        std::copy(site.values.begin(), site.values.end(), values.begin());
    return CmmNodeConstant(std::move(values));
}

// The colour passes through three channels whatever the counts of the node are. Without a gamut it
// is handed on unchanged.
CmmFunctorNode gamutNode(const CmmStagePtr& gamut, uint32_t inputs, uint32_t outputs) {
    const auto evaluate = [gamut](CmmFunctorIn in, CmmFunctorOut out) {
        std::array<float, 3> color;
        CmmCopyValues(in, color);
        if (gamut)
            gamut->eval(0, color, color);
        CmmCopyValues(color, out);
    };
    return weighed(CmmFunctionStageCreate(inputs, outputs, evaluate));
}

// The first results of the children are the points, the others what the curves are applied to.
// Points that depend on the colour make new curves for each colour.
CmmStatus compileCurve(CmmFunctorNode& node, const CmmFunctorSite& site, uint32_t channels) {
    const auto* name =
        std::find(std::begin(kCurveKinds), std::end(kCurveKinds), site.element.value("Type"));
    // An unknown type counts as the first kind, "Linear".
    const auto kind = CmmCurveKind(name == std::end(kCurveKinds) ? 0 : name - kCurveKinds);
    uint32_t size, order;
    CMM_TRY(readCount(site.element, "Size", size));
    CMM_TRY(readCount(site.element, "Order", order));
    // A point has two numbers, and each channel has its own points: a Size of 4 with 3 channels
    // takes 24 values.
    const size_t pointValues = 2 * size_t(size) * channels;
    const CmmFunctorNode arguments = CmmNodeDistribute(site.children);
    if (arguments.outputs() < pointValues)
        return CMM_BAD_MODEL;

    // Only constant children at the front count: the points are the first results, so a constant
    // behind a child that depends on the colour cannot be moved ahead of it.
    size_t constants = 0;
    while (constants < site.children.size() && site.children[constants].inputs() == 0)
        constants++;
    std::vector<float> known = CmmNodeResults(CmmNodeDistribute(site.children.first(constants)));
    // To be settled before the resize, after which there are always enough values.
    const bool fixed = known.size() >= pointValues;
    // Zeros stand in for points that are not known yet, so that the curves can be made once now
    // and a bad shape is reported at compile time.
    known.resize(std::max(known.size(), pointValues));
    const auto make = [=](CmmStagePtr& made, std::span<const float> points) {
        CmmSpend(size * channels * CmmCost::curvePoint);
        return CmmCurveCreate(made, kind, {channels, points.first(pointValues)}, order);
    };
    CmmStagePtr curves;
    CMM_TRY(make(curves, known));
    node = weighed(curves, channels * CmmCost::curve);
    if (site.children.empty())
        return CMM_OK;

    // The points are built into the curves, so only what follows them is applied. With 12 point
    // values and 13 known, the 13th goes in front of the results of the remaining children.
    if (fixed) {
        std::vector<CmmFunctorNode> rest = {
            CmmNodeConstant({known.begin() + ptrdiff_t(pointValues), known.end()})};
        rest.insert(rest.end(), site.children.begin() + ptrdiff_t(constants), site.children.end());
        node = CmmNodeApply(node, CmmNodeDistribute(rest));
        return CMM_OK;
    }
    // `in` holds the results of all children, constant ones included: first the points, then the
    // values for the curves.
    const auto evaluate = [=](CmmFunctorIn in, CmmFunctorOut out) {
        CmmStagePtr now = curves;  // the shape has been accepted above, whatever the points are
        (void)make(now, in);
        now->eval(0, in.subspan(pointValues), out);
    };
    node = CmmNodeApply(
        weighed(CmmFunctionStageCreate(channels, channels, evaluate), channels * CmmCost::curve),
        arguments);
    return CMM_OK;
}

// The tables are searched first, then the names that need more of the site. "Call" requires
// `called` to be set. Any other name gives a constant of yDim zeros.
CmmFunctorNode operationOf(const CmmFunctorSite& site, std::string_view id, uint32_t xDim,
                           uint32_t yDim) {
    if (const OperationRow* row = CmmFindRow(kOperations, id))
        return operationNode(*row, xDim);
    if (const ConversionRow* row = CmmFindRow(kConversions, id))
        return conversionNode(*row);
    if (id == "Call")
        return *site.called;
    if (id == "Value")
        return valueNode(site, yDim);
    if (id == "Split")
        return weighed(CmmDataBufferCreate(xDim, yDim), yDim);
    if (id == "ClipToGamut")
        return gamutNode(site.gamut, xDim, yDim);
    if (id == "Watch") {
        // The count follows the last child, whose results pass through; YDim matters only without
        // children.
        const uint32_t count = site.children.empty() ? yDim : site.children.back().outputs();
        return weighed(CmmFunctionStageCreate(count, count, CmmFunctorWatch));
    }
    return CmmNodeConstant(std::vector<float>(yDim), xDim);
}

}  // namespace

// Builds the element's own node and then feeds it the joined results of its children. Without a
// "FunctorID" the dimensions stay 0 and are not even read, so bad ones cause no error there.
CmmStatus CmmFunctorCompile(CmmFunctorNode& node, const CmmFunctorSite& site) {
    uint32_t xDim = 0, yDim = 0;
    if (site.element.findAttribute("FunctorID")) {
        CMM_TRY(readCount(site.element, "XDim", xDim));
        CMM_TRY(readCount(site.element, "YDim", yDim));
    }
    const CmmFunctorNode arguments = CmmNodeDistribute(site.children);
    // Checked ahead of the branch below, so that the limit holds for curves as well.
    if (arguments.outputs() > CMM_MAX_NODE_VALUES)
        return CMM_BAD_MODEL;
    const std::string_view id = site.element.value("FunctorID");
    // Curves connect their children themselves, since part of the results may be built in as
    // points; XDim is their number of channels.
    if (id == "Curve")
        return compileCurve(node, site, xDim);
    node = operationOf(site, id, xDim, yDim);
    if (!site.children.empty())
        node = CmmNodeApply(node, arguments);
    return CMM_OK;
}
