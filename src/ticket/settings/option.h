// Settings that select one of a feature's options, some with parameters below it. The tables of
// options say all that differs between them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "ticket/setting.h"

// A scored property below an option that refers to a parameter of the ticket. Sets of options are
// bits, by code.
struct ptOptionParameter {
    ptWord name;
    ptValueType type = ptInteger;
    uint32_t read = 0;      // options that may have it
    uint32_t required = 0;  // options that are malformed without it
    uint32_t written = 0;   // options that it is written with while the setting holds it
};

// The options of a feature; the position of an option is its code.
struct ptOptions {
    std::span<const ptWord> names;
    std::span<const ptOptionParameter> parameters = {};
    uint32_t foreign = ptNotHandled;  // the failure for an option in another namespace
    uint32_t unknown = ptMalformed;   // the failure for another name
    bool anyNamespace = false;        // only the local name of an option counts
};

// The selected option of a feature.
class ptChoice {
  public:
    static constexpr uint32_t maxParameters = 11;

    explicit ptChoice(const ptOptions& options, uint32_t code = 0) noexcept
        : code(code), options_(&options) {}
    // Reads the feature's first option. Throws a ptException.
    ptChoice(const ptOptions& options, const ptNode& feature);
    // From a feature inside another one; the option `absent` when there is none of that name.
    ptChoice(const ptOptions& options, const ptNode& parent, const ptWord& feature,
             uint32_t absent);
    ptChoice(const ptChoice& source, ptTicket& owner);

    uint32_t code;

    // By position in the table of parameters, which the setting's enum Parameter names.
    const ptParameterUse& parameter(uint32_t i) const noexcept { return parameters_[i]; }
    xmlName_t name(const xmlNamespaceTbl& names) const noexcept;
    ptNode::Owner buildFeature(const ptWord& feature, const xmlNamespaceTbl& names) const;

  private:
    const ptOptions* options_;
    std::array<ptParameterUse, maxParameters> parameters_;
};

// A setting that is, or begins with, such a choice.
class ptOptionSetting : public ptElement {
  public:
    ptOptionSetting(const ptOptions& options, uint32_t id, const ptNode& feature)
        : ptElement(id), choice_(options, feature) {}
    ptOptionSetting(const ptOptions& options, uint32_t id, uint32_t code)
        : ptElement(id), choice_(options, code) {}
    ptOptionSetting(uint32_t id, const ptOptionSetting& source, ptTicket& owner)
        : ptElement(id), choice_(source.choice_, owner) {}

    uint32_t code() const noexcept { return choice_.code; }
    void setCode(uint32_t code) noexcept { choice_.code = code; }
    const ptParameterUse& parameter(uint32_t i) const noexcept { return choice_.parameter(i); }

    xmlName_t optionName(const xmlNamespaceTbl& names) const override {
        return choice_.name(names);
    }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override {
        return choice_.buildFeature(name(), names);
    }

  private:
    ptChoice choice_;
};

// One without anything of its own.
template <const ptOptions& Options>
class ptOptionOf : public ptOptionSetting {
  public:
    ptOptionOf(uint32_t id, const ptNode& feature) : ptOptionSetting(Options, id, feature) {}
    ptOptionOf(uint32_t id, uint32_t code) : ptOptionSetting(Options, id, code) {}
    ptOptionOf(uint32_t id, const ptOptionSetting& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner) {}
};
