// The functors of plug-in colour models, by their names.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "color/plugin/nodes.h"
#include "color/xml/tree.h"

// A "Functor" element, and what its model has found out for it.
struct CmmFunctorSite {
    const CmmXmlElement& element;
    std::span<const CmmFunctorNode> children;  // those without inputs are constants
    const CmmFunctorNode* called = nullptr;    // "Call": the definition; required
    std::span<const float> values = {};  // "Value": in place of its first ones, if it has room
    CmmStagePtr gamut = nullptr;         // "ClipToGamut": null leaves colours as they are
};

// The node of a functor: the operation that its "FunctorID" names, on the results of its children
// or, without any, on the node's inputs. An unknown operation gives zeros. CMM_BAD_MODEL for counts
// above CMM_MAX_NODE_VALUES and for a curve that gets fewer values than its points need;
// CMM_INVALID for a curve that cannot be (CmmCurveCreate).
CmmStatus CmmFunctorCompile(CmmFunctorNode& node, const CmmFunctorSite& site);
