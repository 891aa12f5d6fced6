#pragma once

#include <optional>
#include <string_view>

#include "descriptions/gpd/lexer.h"
#include "descriptions/gpd/tree.h"

// Gives the entries of a GPD file their meaning, and builds the tree. Keywords and commands that it
// doesn't know are passed over with all inside them; known ones in a wrong place or with a
// malformed value are refused.
class cfgGPD::Parser : public Reader::Consumer {
  public:
    explicit Parser(Root& root) : root_(root), scopes_{{gpdScope::Root, &root}} {}

    bool entry(std::string_view name, std::string_view value) override;
    void entryEnd() override;

  private:
    // An open entry, with what it and those around it stand for.
    struct Scope {
        gpdScope kind;
        Node* node;  // that gets attributes, commands and switches
        Feature* feature = nullptr;
        Option* option = nullptr;
        Switch* choice = nullptr;
        uint32_t switchDepth = 0;
    };

    // In keywords.cpp. Null for a keyword that is not read.
    static const gpdKeyword* keywordFind(std::string_view name);
    static gpdStandardFeature standardFeatureFind(std::string_view name);

    Feature& featureNamed(std::string_view name) {
        return root_.featureNamed(name, standardFeatureFind(name));
    }
    bool open(const gpdKeyword& keyword, std::string_view value, Scope& scope);
    bool attributeAdd(const gpdKeyword& keyword, std::string_view text, const Scope& scope);
    bool fontNameSet(const gpdKeyword& keyword, std::string_view text);

    Root& root_;
    cfgVector<Scope> scopes_;
    size_t ignored_ = 0;   // entries that are open behind those
    size_t elements_ = 0;  // of all lists
    // The command and the font substitution that are open.
    std::optional<Command> command_;
    std::optional<cfgText> systemFont_;
    std::optional<cfgText> deviceFont_;
};
