#pragma once

#include <cstdint>
#include <string_view>

#include "descriptions/ppd/ppd.h"
#include "descriptions/sources.h"

// One statement of a PPD file: *Keyword Option/Translation: Value. Valid during the call that gets
// it.
struct cfgPPD::Entry {
    enum Type : uint8_t { None, String, Symbol, Quoted };

    std::string_view keyword;  // with its asterisk
    std::string_view option;   // empty when there is none
    Type type = None;
    // A symbol's name has its caret. A quoted value comes without the quotes, with the line ends of
    // the file.
    std::string_view value;
};

// Reads a PPD file, with all that it includes, and hands its entries to the configuration.
class cfgPPD::Parser {
  public:
    Parser(cfgSources& sources, cfgPPD& configuration)
        : sources_(sources), configuration_(configuration) {}

    // Throws a cmnException that names the line and the rule that it breaks.
    void parse(std::u16string_view path);

  private:
    // The three statements that define a symbol stand together.
    enum class SymbolState { Outside, AfterLength, AfterValue };
    struct Position {
        std::u16string_view path;
        std::string_view rest;  // behind the current line
        uint32_t line = 0;
    };

    void parseFile(const cfgSources::File& file);
    bool nextLine();
    void statement();
    void followSymbol(std::string_view keyword);
    std::string_view option();
    void value(Entry& entry);
    std::string_view quoted(bool isCode);
    void hexadecimal();
    void include(const Entry& entry);
    [[noreturn]] void refuse(const char* rule) const;

    cfgSources& sources_;
    cfgPPD& configuration_;
    Position at_;
    std::string_view line_;  // what is left of the current line, without its line feed
    cfgText value_;
    SymbolState symbol_ = SymbolState::Outside;
    size_t depth_ = 0;
};
