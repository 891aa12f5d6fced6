// Plug-in colour models: a small data-flow language in XML, in which gamut mappings are written.
//
// A model is an element that holds an "ObjectList". Its "Type" makes a list serial ("1"), parallel
// ("2") or distributing ("3"), as do the element names "Serial", "Parallel" and "Distribute"; its
// children are lists and "Functor" elements. Those in the model's first "ObjectList" are also
// definitions: a "Call" names one by its "InfoText".
#pragma once

#include <array>
#include <map>
#include <string_view>

#include "color/core/stage.h"
#include "color/xml/tree.h"

// Both count a call with all that it calls.
constexpr uint32_t CMM_MAX_MODEL_DEPTH = 64;
constexpr uint32_t CMM_MAX_MODEL_NODES = 100000;
// The numbers that all nodes take and give, which bounds the memory of a model.
constexpr uint32_t CMM_MAX_MODEL_VALUES = 1 << 22;

// What a model gets to know about the world in which it serves.
struct CmmPluginBindings {
    // The first three numbers of "Value" definitions (CmmPluginModelFindValue); those of fewer
    // numbers stay as they are.
    std::map<const CmmXmlElement*, std::array<float, 3>> values;
    // For "ClipToGamut", which hands it its inputs as they are: J from 0 to 255 there. May be null.
    CmmStagePtr gamut;
};

// The stage of a model, from a colour encoded like 'Lab ' to the same; without a list the identity.
// CMM_BAD_MODEL for a call without definition or one that leads back to itself, beyond the limits
// above, and as CmmFunctorCompile has it.
CmmStatus CmmPluginModelBuild(CmmStagePtr& stage, const CmmXmlElement& model,
                              const CmmPluginBindings& bindings = {});

// The first "Value" functor of the name among the model's definitions, or null.
const CmmXmlElement* CmmPluginModelFindValue(const CmmXmlElement& model, std::string_view name);
