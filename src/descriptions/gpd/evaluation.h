#pragma once

#include <cstdint>
#include <string_view>

#include "descriptions/gpd/tree.h"

// What a tree is evaluated for.
struct cfgGPD::Context {
    const cfgCommon& configuration;
    gpdPair masterUnits;
    ptTicket* ticket = nullptr;
    // In 1/96 inch; the width is 0 when there is no page.
    cmnVec2 paper;
    bool landscape = false;  // the page is not higher than wide
    uint32_t pageNumber = 0;

    // How the paper of an option of PaperSize compares with this one.
    enum Fit { Other, Same, Turned };
    Fit fitOf(const Option& option) const;
};

// What a tree says in a context. Every feature selects an option; the tree is walked in the file's
// order, into the selected options and the cases for them. Refers to the tree.
class cfgGPD::Evaluation {
  public:
    Evaluation(const Root& root, const Context& context);

    // The value that the walk met last for a keyword; null when it met none.
    template <class T>
    const T* get(std::string_view name) const {
        const Value* const* const value = cfgFind(values_, name);
        return value ? std::get_if<T>(&(*value)->data) : nullptr;
    }
    // Of all the lists met.
    const cfgVector<const gpdResourceId*>& deviceFonts() const noexcept { return deviceFonts_; }
    // Of all sections, by their order numbers; equal ones as they were met.
    const cfgVector<const Command*>& commands() const noexcept { return commands_; }
    // Null when there is no such feature, or it has no options.
    const Option* selected(std::string_view feature) const;
    const gpdVariables& variables() const noexcept { return variables_; }

  private:
    void walk(const Node& node, const Node* inner = nullptr);
    void evaluate(const Attribute& attribute);
    void evaluate(const Switch* choice);
    void evaluate(const Feature* feature);

    const Root& root_;
    cfgVector<const Option*> selected_;  // by the features' indices
    cfgMap<const Value*> values_;
    cfgVector<const gpdResourceId*> deviceFonts_;
    cfgVector<const Command*> commands_;
    gpdVariables variables_;
};
