/*
 * Translates between a feature's option and a code with its parameters, led by a ptOptions table.
 * Reading looks up the option's name first, because the code then decides which parameters are
 * read and which must be there; writing takes the same table the other way. A choice keeps a
 * pointer to its table, which must therefore outlive it.
 */
#include "ticket/settings/option.h"

#include "ticket/ticket.h"

// The code of an option; throws when the feature doesn't take it.
static uint32_t codeOf(const ptOptions& options, const xmlName_t& option) {
    // Becomes true once a name of the table shares the option's namespace, which makes a miss an
    // unknown name and not a foreign one. With anyNamespace a miss is always unknown.
    bool known = options.anyNamespace;
    for (uint32_t code = 0; code < options.names.size(); ++code) {
        const ptWord& name = options.names[code];
        const bool here = options.anyNamespace || option.nsId() == name.ns;
        if (here && option.text == name.text)
            return code;
        known |= here;
    }
    throw ptException(known ? options.unknown : options.foreign);
}

ptChoice::ptChoice(const ptOptions& options, const ptNode& feature) : options_(&options) {
    const ptNode& option = ptFirstOption(feature);
    code = codeOf(options, option.name());
    // A row's position is also its index in parameters_, so a table may have at most maxParameters
    // rows.
    for (size_t i = 0; i < options.parameters.size(); ++i) {
        const ptOptionParameter& row = options.parameters[i];
        // The shift binds before the &: with read 8 and code 3, 8 >> 3 & 1 is 1 and the row
        // applies.
        if (!(row.read >> code & 1))
            continue;
        if (const ptNode* property = option.findChild(ptKindScoredProperty, row.name))
            parameters_[i] = ptParameterUse(&ptParameterOf(*property, row.type));
        else if (row.required >> code & 1)
            throw ptException(ptMalformed);
    }
}

ptChoice::ptChoice(const ptOptions& options, const ptNode& parent, const ptWord& feature,
                   uint32_t absent)
    : ptChoice(options, absent) {
    // The absent option stands in only for a missing feature; one that is there but can't be read
    // still throws.
    if (const ptNode* node = parent.findChild(ptKindFeature, feature))
        *this = ptChoice(options, *node);
}

ptChoice::ptChoice(const ptChoice& source, ptTicket& owner)
    : code(source.code), options_(source.options_) {
    for (size_t i = 0; i < parameters_.size(); ++i)
        parameters_[i] = owner.use(source.parameters_[i]);
}

xmlName_t ptChoice::name(const xmlNamespaceTbl& names) const noexcept {
    // The code is public and set without a check, so one past the table gives an empty name.
    return code < options_->names.size() ? options_->names[code].in(names) : xmlName_t();
}

ptNode::Owner ptChoice::buildFeature(const ptWord& feature, const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, feature.in(names));
    ptNode& option = ptAdd(*node, ptKindOption, name(names));
    for (size_t i = 0; i < options_->parameters.size(); ++i) {
        const ptOptionParameter& row = options_->parameters[i];
        // A parameter that the current code isn't written with stays held, and is written again if
        // the code changes back.
        if (parameters_[i] && row.written >> code & 1)
            ptAddReference(ptAdd(option, ptKindScoredProperty, row.name.in(names)), parameters_[i]);
    }
    return node;
}
