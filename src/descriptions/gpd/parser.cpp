/*
 * Checks the reader's entries against the keyword table and builds the printer's description from
 * them. Each accepted entry() is paired with one entryEnd(): the first pushes a scope or raises
 * ignored_, the second undoes the same one. The stack must hold a scope for the file itself before
 * the first entry. Commands and font pairs are gathered in members while their blocks are open and
 * stored when these close.
 */
#include "descriptions/gpd/parser.h"

bool cfgGPD::Parser::entry(std::string_view name, std::string_view value) {
    const gpdKeyword* const keyword = ignored_ ? nullptr : keywordFind(name);
    // Everything inside an unknown entry is skipped too, known or not: for "X { A { } }" with X
    // unknown the count goes 1, 2, 1, 0. Only nesting that is too deep refuses the file.
    if (!keyword)
        return ++ignored_ <= cfgMaxNesting;
    // A copy, so that the entry inherits the feature, option, node and switch of those around it
    // and its changes vanish when it ends.
    Scope scope = scopes_.back();
    // open() uses the feature, the choice and command_ without testing them, so the table may
    // allow options, cases and parts of commands only where these are set.
    if (!(keyword->allowedIn & gpdBit(scope.kind)))
        return false;
    scope.kind = keyword->opens;
    if (!open(*keyword, value, scope))
        return false;
    // Tests the kind in `scope`, not the keyword's, since open() may have turned a command into an
    // ignored entry.
    if (scope.kind == gpdScope::Ignored)
        ++ignored_;
    else
        scopes_.push_back(scope);
    return true;
}

// `scope` comes as the one around the entry, and becomes the entry's own.
bool cfgGPD::Parser::open(const gpdKeyword& keyword, std::string_view value, Scope& scope) {
    switch (keyword.opens) {
        case gpdScope::Attribute:
            return attributeAdd(keyword, value, scope);
        case gpdScope::Feature:
            scope.node = scope.feature = &featureNamed(value);
            return true;
        case gpdScope::Option:
            scope.node = scope.option = &scope.feature->optionNamed(value);
            scope.option->isDefined = true;
            if (!scope.feature->firstOption)
                scope.feature->firstOption = scope.option;
            return true;
        case gpdScope::Switch:
            scope.choice = &scope.node->switchOn(featureNamed(value));
            // Counts only the switches around this one, as the depth is part of the copied scope;
            // switches side by side do not add up.
            return ++scope.switchDepth <= cfgMaxNesting;
        case gpdScope::Case:
            scope.node = &scope.choice->caseFor(cmnEqualNoCase(keyword.name, "*Case") ? value : "");
            return true;
        case gpdScope::Command:
            // An unknown command, or a Select outside an option, is skipped with all it contains
            // and does not refuse the file.
            if (const auto index = Command::cmdFind(value);
                index && (index != Command::Select || scope.option))
                command_.emplace(*index);
            else
                scope.kind = gpdScope::Ignored;
            return true;
        case gpdScope::Cmd:
            return command_->textSet(value);
        case gpdScope::Order:
            return command_->orderSet(value);
        case gpdScope::FontMap:
            // Keeps a map that names only one font from being completed by a name left from the
            // map before.
            systemFont_ = deviceFont_ = std::nullopt;
            return true;
        case gpdScope::FontName:
            return fontNameSet(keyword, value);
        default:
            return true;
    }
}

bool cfgGPD::Parser::attributeAdd(const gpdKeyword& keyword, std::string_view text,
                                  const Scope& scope) {
    // An attribute that belongs to another standard feature is dropped, yet the file is accepted.
    if (scope.feature && keyword.feature != gpdOtherFeature &&
        keyword.feature != scope.feature->standard)
        return false;
    // Drivers set it by a macro from one of the files that count as empty.
    if (keyword.name == "*TTFSEnabled?" && text.empty())
        return true;
    Attribute attribute{keyword.name, {}};
    if (!attribute.value.parse(keyword.type, text) ||
        (keyword.type == Value::Symbol && !Command::exprNestingFits(text)))
        return false;
    // Lists add up when they are evaluated.
    if (const auto* const list = std::get_if<gpdResourceIds>(&attribute.value.data))
        elements_ += list->size();
    scope.node->attributeAdd(std::move(attribute));
    // The sum runs over the whole file, so lists that each fit may be refused together.
    return elements_ <= Value::maxElements;
}

bool cfgGPD::Parser::fontNameSet(const gpdKeyword& keyword, std::string_view text) {
    Value name;
    if (!name.parse(Value::String, text))
        return false;
    (keyword.name == "*TTFontName" ? systemFont_ : deviceFont_) = std::get<cfgText>(name.data);
    return true;
}

void cfgGPD::Parser::entryEnd() {
    if (ignored_) {
        --ignored_;
        return;
    }
    // A reference into the stack, so the scope may be popped only after its last use.
    const Scope& scope = scopes_.back();
    if (scope.kind == gpdScope::Command)
        scope.node->commandSet(std::move(*command_));
    else if (scope.kind == gpdScope::FontMap && systemFont_ && deviceFont_)
        root_.fontSubstitutions[*systemFont_] = *deviceFont_;
    scopes_.pop_back();
}
