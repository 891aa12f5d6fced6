// A GPD file as a tree. Features have options; switches have a case for some options of a feature.
// The root, features, options and cases all hold attributes, commands and switches.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>

#include "descriptions/gpd/command.h"
#include "descriptions/gpd/keywords.h"
#include "descriptions/gpd/values.h"

struct cfgGPD::Attribute {
    std::string_view name;  // the keyword table's own text
    Value value;
};

// Nodes never move: the tree refers to them by pointers.
class cfgGPD::Node {
  public:
    using Step = std::variant<Attribute, const Switch*, const Feature*>;

    Node();
    ~Node();
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    // Replaces one of the same name, and comes behind all that was added before.
    void attributeAdd(Attribute attribute);
    // Replaces one of the same index.
    void commandSet(Command command);
    // The node's switch on a feature; made when there is none.
    Switch& switchOn(Feature& feature);

    // The value of an attribute of this very node; null when it has none.
    template <class T>
    const T* get(std::string_view name) const {
        for (const auto step : attributes_)
            if (const Attribute& attribute = std::get<Attribute>(*step); attribute.name == name)
                return std::get_if<T>(&attribute.value.data);
        return nullptr;
    }
    // What is evaluated, in the file's order.
    const cfgList<Step>& steps() const noexcept { return steps_; }
    // By their indices.
    const cfgVector<Command>& commands() const noexcept { return commands_; }

  protected:
    cfgList<Step> steps_;

  private:
    cfgVector<cfgList<Step>::iterator> attributes_;  // one for a keyword at most
    cfgList<Switch> switches_;
    cfgMap<Switch*> switchesByFeature_;
    cfgVector<Command> commands_;
};

struct cfgGPD::Option : Node {
    std::string_view name;
    bool isDefined = false;  // by an entry of its own, not only named by a case
};

struct cfgGPD::Switch {
    explicit Switch(Feature& feature) : feature(feature) {}

    // The case for an option, which the feature has from then on; the default case for no name.
    // Made when there is none.
    Node& caseFor(std::string_view option);

    Feature& feature;
    cfgMap<Node> cases;
    const Node* fallback = nullptr;  // the default case, else the first
};

struct cfgGPD::Feature : Node {
    // Made when there is none.
    Option& optionNamed(std::string_view name);
    // The option for a ticket and a page; null for a feature that defines none. In selection.cpp.
    const Option* optionSelect(const Context& context) const;

    std::string_view name;
    uint32_t index = 0;  // among the root's features
    gpdStandardFeature standard = gpdOtherFeature;
    cfgMap<Option> options;
    cfgVector<const Option*> searchOrder;  // of several options that fit, the first is selected
    const Option* firstOption = nullptr;   // that is defined
};

struct cfgGPD::Root : Node, cmnHeapObject {
    // Made when there is none: a switch may name a feature before its definition.
    Feature& featureNamed(std::string_view name, gpdStandardFeature standard);
    // To be called when all is added.
    void complete();

    cfgMap<Feature> features;
    cfgMap<cfgText> fontSubstitutions;  // system font to device font
    gpdPair masterUnits;                // per inch; what all lengths of the file are counted in
};
