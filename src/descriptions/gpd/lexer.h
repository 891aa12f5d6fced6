#pragma once

#include <cstdint>
#include <string_view>

#include "descriptions/gpd/preprocessor.h"

// Turns the lines of a GPD file into entries, each a name with a value, and tells where their
// scopes end. Macros, comments and continued lines are dealt with here; keywords are not known.
class cfgGPD::Reader {
  public:
    class Consumer {
      public:
        virtual ~Consumer() = default;
        // The value is valid during the call. It has no white space but inside quotes and the
        // braces of parameters, and quoted strings that follow each other have become one. False
        // refuses the file.
        virtual bool entry(std::string_view name, std::string_view value) = 0;
        // At the entry's closing brace; at once when it has no braces.
        virtual void entryEnd() = 0;
    };

    Reader(cfgSources& sources, Preprocessor& lines, Consumer& consumer)
        : sources_(sources), lines_(lines), consumer_(consumer) {}

    // Throws a cmnException that names the line.
    void parse();

  private:
    struct Macro {
        std::string_view text;
        bool isBlock;
    };
    // Lines to be read before the file's next one.
    struct Inserted {
        std::string_view text;
        uint32_t depth;  // of block macros inside each other
    };
    // A value while it is put together.
    struct ValueState {
        bool expands = false;
        bool inQuotes = false;
        bool afterQuotes = false;  // the last character closed a quoted string
        bool inParameter = false;
        uint32_t braces = 0;  // that are open in the parameter
    };

    bool nextLine();
    bool skipToText();
    bool opensBlock();
    bool blockRead(cfgText* body);

    void statement();
    bool ignoreBlock();
    void valueMacros();
    void blockMacro();
    void blockInsert();
    void macroDefine(std::string_view name, std::string_view text, bool isBlock);
    void entryScopePop();

    std::string_view delimitEntryName();
    void delimitEntryValue(bool expands);
    void valueScan(std::string_view& text, uint32_t depth);
    void quotedScan(std::string_view& text);
    void macroExpand(std::string_view name, uint32_t depth);

    cfgSources& sources_;
    Preprocessor& lines_;
    Consumer& consumer_;

    std::string_view line_;  // what is left of the current line
    uint32_t depth_ = 0;     // of block macros that it comes from
    gpdPlace place_;         // of the current entry
    cfgVector<Inserted> inserted_;
    cfgVector<std::string_view> scopes_;  // the names of the open entries
    cfgMap<Macro> macros_;
    cfgList<cfgText> macroTexts_;  // a macro may be defined anew while its text is being read
    cfgText value_;
    ValueState state_;
};
