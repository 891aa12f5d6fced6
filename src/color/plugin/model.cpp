// Elements are compiled children first. A definition is compiled once, and its calls share the
// node; what has no inputs is evaluated here and stays as a constant.
#include "color/plugin/model.h"

#include <algorithm>
#include <optional>

#include "color/plugin/functors.h"

namespace {

// The first four kinds have a node of their own in makeNode, while Constant gives an empty one and
// None marks what compile passes over.
enum class ObjectKind { Functor, Serial, Parallel, Distribute, Constant, None };

// A list takes its kind from its "Type", any other element from its name, so a list of type "2"
// and an element "Parallel" end up as the same node. A list without a known type has no kind.
ObjectKind objectKind(const CmmXmlElement& element) {
    struct Row {
        std::string_view name, listType;
        ObjectKind kind;
    };
    static constexpr Row kRows[] = {
        {"Functor", {}, ObjectKind::Functor},    {"Serial", "1", ObjectKind::Serial},
        {"Parallel", "2", ObjectKind::Parallel}, {"Distribute", "3", ObjectKind::Distribute},
        {"Constant", {}, ObjectKind::Constant},
    };
    const std::string_view type = element.is("ObjectList") ? element.value("Type") : "";
    // The rows of Functor and Constant have an empty listType, which an empty type must not match.
    for (const Row& row : kRows) {
        if (element.is(row.name) || (!type.empty() && type == row.listType))
            return row.kind;
    }
    return ObjectKind::None;
}

bool isFunctor(const CmmXmlElement& element, std::string_view id) {
    return element.is("Functor") && element.value("FunctorID") == id;
}

// The state of one build. compile walks the elements depth first and hands definitions to define,
// which keeps each result in compiled_ for later calls; values_ runs on over the whole model.
class Compiler {
  public:
    struct Compiled {
        CmmFunctorNode node;
        uint32_t height = 1, size = 1;  // in nodes, with all that is called
    };

    // The model must hold an "ObjectList", as list_ is used without a check; CmmPluginModelBuild
    // has found one by then.
    Compiler(const CmmXmlElement& model, const CmmPluginBindings& bindings)
        : bindings_(bindings), list_(model.findChild("ObjectList")) {
        for (const CmmXmlElement& child : list_->children) {
            const CmmXmlElement* name = child.findAttribute("InfoText");
            // Of several definitions with one name the first stays. A "Call" is left out because
            // its "InfoText" names its goal: entered here, it would hide a definition that comes
            // after it.
            if (name && (child.is("ObjectList") || child.is("Functor")) &&
                !isFunctor(child, "Call"))
                definitions_.emplace(name->text, &child);
        }
    }

    // `within`: the child of the list of definitions that holds the element, or null.
    CmmStatus compile(Compiled& result, const CmmXmlElement& element, uint32_t depth,
                      const CmmXmlElement* within) {
        // Checked before the children are visited, so it also bounds the recursion.
        if (depth > CMM_MAX_MODEL_DEPTH)
            return CMM_BAD_MODEL;
        std::vector<CmmFunctorNode> children;
        for (const CmmXmlElement& child : element.children) {
            if (objectKind(child) == ObjectKind::None)
                continue;
            Compiled part;
            // Children of the list of definitions go through define, so that a call finds them
            // compiled instead of compiling them again.
            CMM_TRY(&element == list_ ? define(part, child, depth + 1)
                                      : compileInner(part, child, depth + 1, within));
            CMM_TRY(include(result, part, depth));
            children.push_back(std::move(part.node));
        }
        CmmFunctorSite site{.element = element, .children = children, .gamut = bindings_.gamut};
        // The site points to this and to the children, so both have to stay in place until
        // makeNode is done.
        Compiled called;
        if (isFunctor(element, "Call")) {
            CMM_TRY(resolveCall(called, element, depth + 1, within));
            CMM_TRY(include(result, called, depth));
            site.called = &called.node;
        }
        // Bound values are found by the address of the element, so they work only with the very
        // model they were looked up in.
        if (const auto bound = bindings_.values.find(&element); bound != bindings_.values.end())
            site.values = bound->second;
        CMM_TRY(makeNode(result.node, site));
        const uint32_t inputs = result.node.inputs(), outputs = result.node.outputs();
        // The outputs of children count again where they are taken up: a node of 3 inputs and 1
        // output above two children of 2 outputs each adds 8.
        values_ += inputs + outputs;
        for (const CmmFunctorNode& child : children)
            values_ += child.outputs();
        return std::max(inputs, outputs) <= CMM_MAX_NODE_VALUES && values_ <= CMM_MAX_MODEL_VALUES
                   ? CMM_OK
                   : CMM_BAD_MODEL;
    }

  private:
    static CmmStatus makeNode(CmmFunctorNode& node, const CmmFunctorSite& site) {
        switch (objectKind(site.element)) {
            case ObjectKind::Functor:
                return CmmFunctorCompile(node, site);
            case ObjectKind::Serial:
                node = CmmNodeSerial(site.children);
                break;
            case ObjectKind::Parallel:
                node = CmmNodeParallel(site.children);
                break;
            case ObjectKind::Distribute:
                node = CmmNodeDistribute(site.children);
                break;
            case ObjectKind::Constant:
            case ObjectKind::None:
                node = CmmNodeConstant({});
        }
        return CMM_OK;
    }

    // A shared definition is compiled at one depth but may be called at a greater one, so its
    // height is checked at every place that includes it. The sum cannot wrap, since a part that
    // was compiled is itself within the limit.
    static CmmStatus include(Compiled& whole, const Compiled& part, uint32_t depth) {
        whole.height = std::max(whole.height, part.height + 1);
        whole.size += part.size;
        return whole.size <= CMM_MAX_MODEL_NODES && depth + part.height <= CMM_MAX_MODEL_DEPTH
                   ? CMM_OK
                   : CMM_BAD_MODEL;
    }

    // An element below the model's list, which gets no more inputs than it has.
    CmmStatus compileInner(Compiled& result, const CmmXmlElement& element, uint32_t depth,
                           const CmmXmlElement* within) {
        CMM_TRY(compile(result, element, depth, within));
        // Only the node is replaced; height and size still count what it was made from.
        if (result.node.inputs() == 0)
            result.node = CmmNodeConstant(CmmNodeResults(result.node));
        return CMM_OK;
    }

    CmmStatus define(Compiled& result, const CmmXmlElement& definition, uint32_t depth) {
        // The empty entry goes in before the definition is compiled, so a call met on the way down
        // finds it and ends the recursion. Entries of a map stay where they are while others are
        // added.
        const auto [entry, isNew] = compiled_.try_emplace(&definition);
        if (isNew) {
            // A definition without a kind can be called, but takes and gives nothing.
            Compiled made{CmmNodeConstant({})};
            if (objectKind(definition) != ObjectKind::None)
                CMM_TRY(compileInner(made, definition, depth, &definition));
            entry->second = made;
        }
        if (!entry->second)  // it is being compiled: it calls itself
            return CMM_BAD_MODEL;
        result = *entry->second;
        return CMM_OK;
    }

    // Both pointers lead into the children of the one list, so comparing them compares places.
    // Without `within`, the call stands outside that list and may use all definitions.
    CmmStatus resolveCall(Compiled& result, const CmmXmlElement& call, uint32_t depth,
                          const CmmXmlElement* within) {
        const CmmXmlElement* name = call.findAttribute("InfoText");
        const auto found = name ? definitions_.find(name->text) : definitions_.end();
        if (found == definitions_.end())
            return CMM_BAD_MODEL;
        // Done even for a call that comes too early, so that cycles and limits are found there as
        // well.
        CMM_TRY(define(result, *found->second, depth));
        // A definition counts from its place on: before it, a call takes and gives nothing.
        if (within && found->second > within)
            result.node = CmmNodeConstant({});
        return CMM_OK;
    }

    const CmmPluginBindings& bindings_;
    const CmmXmlElement* list_;  // of the definitions
    std::map<std::string_view, const CmmXmlElement*> definitions_;
    // An entry without a value is still being compiled.
    std::map<const CmmXmlElement*, std::optional<Compiled>> compiled_;
    uint64_t values_ = 0;
};

}  // namespace

CmmStatus CmmPluginModelBuild(CmmStagePtr& stage, const CmmXmlElement& model,
                              const CmmPluginBindings& bindings) {
    // The first list with a known type is the graph. It need not be the list of definitions: an
    // untyped list before it can hold those.
    const auto graph = std::find_if(model.children.begin(), model.children.end(), [](auto& child) {
        return child.is("ObjectList") && objectKind(child) != ObjectKind::None;
    });
    if (graph == model.children.end()) {
        stage = CmmDataBufferCreate(3, 3);
        return CMM_OK;
    }
    Compiler::Compiled compiled;
    // The stage is only set once everything has compiled; on failure the caller's stays as it was.
    CMM_TRY(Compiler(model, bindings).compile(compiled, *graph, 1, nullptr));
    stage = CmmNodeLabStage(compiled.node);
    return CMM_OK;
}

// Functors of other kinds with the same name are skipped here, though a "Call" would take
// whichever definition comes first. The result points into the model and is the key for
// CmmPluginBindings::values.
const CmmXmlElement* CmmPluginModelFindValue(const CmmXmlElement& model, std::string_view name) {
    if (const CmmXmlElement* list = model.findChild("ObjectList")) {
        for (const CmmXmlElement& child : list->children) {
            if (isFunctor(child, "Value") && child.value("InfoText") == name)
                return &child;
        }
    }
    return nullptr;
}
