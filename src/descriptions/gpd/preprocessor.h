#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "descriptions/gpd/gpd.h"
#include "descriptions/sources.h"
#include "foundation/failure.h"

// A place in a GPD file, for messages.
struct gpdPlace {
    std::u16string_view path;
    uint32_t line = 0;

    // `format` begins with "%ls[%u]: ".
    template <class... Args>
    [[noreturn]] void fail(const char* location, std::string_view format,
                           const Args&... args) const {
        throw cmnException(location, format, path, line, args...);
    }
};

// The lines of a GPD file with its includes, less the directives and the clauses that are not
// taken. All failures throw cmnException.
class cfgGPD::Preprocessor {
  public:
    Preprocessor(cfgSources& sources, std::u16string_view path);

    void define(std::string_view symbol) { ++symbols_[cfgText(symbol)]; }

    // The next line without its end, valid as long as the sources; nothing behind the last one.
    std::optional<std::string_view> next();
    // Of the line last read.
    const gpdPlace& place() const noexcept { return place_; }

  private:
    enum Directive : uint8_t {
        None,
        Define,
        Undefine,
        Include,
        Ifdef,
        Elseifdef,
        Else,
        Endif,
        SetPPPrefix,
    };
    struct File {
        gpdPlace place;
        std::string_view rest;
        cfgVector<Directive> clauses;  // being read: what opened each
    };

    bool readLine();
    Directive directiveFind();
    void perform(Directive directive);
    void clauseChoose();
    void clauseLeave(Directive directive);
    Directive skipClauseNext();
    void skipConditionalEnd(Directive clause);
    std::string_view delimitSymbol();
    std::string_view delimitInclude();
    void fileScopePush(std::string_view name);
    bool isDefined(std::string_view symbol) const;

    cfgSources& sources_;
    cfgVector<File> files_;  // the innermost last
    gpdPlace place_;
    std::string_view line_;
    bool isIndented_ = false;  // the last line that was not skipped
    std::string_view prefix_ = "*";
    cfgMap<size_t> symbols_;  // how often each is defined
};
