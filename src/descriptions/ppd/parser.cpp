// A PPD file is lines of at most 254 characters. Those that say something begin with an asterisk:
//
//     *Keyword Option/Translation: Value
//
// of which all but the keyword may be missing; "*%" begins a comment. A value is a plain string up
// to the line's end, a ^symbol, or text in quotes that may go on for many lines. Quoted text is
// either PostScript code, which is taken as it stands, or text in which <1B 25> stands for bytes.
// "*Include" reads another file in its place.
#include "descriptions/ppd/parser.h"

#include <utility>

#include "foundation/failure.h"

namespace {

constexpr size_t kLongestLine = 254;
constexpr size_t kLongestKeyword = 40;  // behind the asterisk

constexpr bool isBlank(char c) {
    return c == ' ' || c == '\t';
}

// Not a blank, a control character or one that divides a statement.
constexpr bool isNameCharacter(char c) {
    return uint8_t(c) > ' ' && c != 0x7F && c != ':' && c != '/';
}

// Nothing but white space is left of the line.
constexpr bool isEnd(std::string_view line) {
    cfgSkipSpace(line);
    return line.empty();
}

}  // namespace

void cfgPPD::Parser::parse(std::u16string_view path) {
    parseFile(sources_.open(path));
}

void cfgPPD::Parser::parseFile(const cfgSources::File& file) {
    const Position outer = std::exchange(at_, {file.path, file.text});
    ++depth_;
    while (nextLine()) {
        cfgTakeWhile(line_, isBlank);
        if (!line_.starts_with('*')) {
            if (line_.find('*') != line_.npos)
                refuse("Asterisk in a line that is no statement");
        } else if (!line_.starts_with("*%")) {
            statement();
        }
    }
    --depth_;
    at_ = outer;
}

bool cfgPPD::Parser::nextLine() {
    if (at_.rest.empty())
        return false;
    line_ = cfgTakeUntil(at_.rest, '\n');
    ++at_.line;
    if (line_.size() > kLongestLine)
        refuse("Line longer than 254 characters");
    return true;
}

void cfgPPD::Parser::statement() {
    Entry entry;
    entry.keyword = cfgTakeWhile(line_, isNameCharacter);
    if (entry.keyword.size() > 1 + kLongestKeyword)
        return;
    followSymbol(entry.keyword);
    if (!isEnd(line_)) {
        if (isBlank(line_[0]))
            entry.option = option();
        else if (!cfgTake(line_, ":"))
            refuse("Invalid character in keyword");
        value(entry);
    }
    if (entry.keyword == "*Include")
        include(entry);
    else if (!configuration_.keywordAdd(entry))
        refuse("Value of the wrong type in a feature");
}

void cfgPPD::Parser::followSymbol(std::string_view keyword) {
    const SymbolState needed = keyword == "*SymbolValue" ? SymbolState::AfterLength
                               : keyword == "*SymbolEnd" ? SymbolState::AfterValue
                                                         : SymbolState::Outside;
    if (symbol_ == SymbolState::AfterValue && keyword == "*End")
        return;
    if (symbol_ != needed)
        refuse("Statements of a symbol out of order");
    symbol_ = keyword == "*SymbolLength"           ? SymbolState::AfterLength
              : needed == SymbolState::AfterLength ? SymbolState::AfterValue
                                                   : SymbolState::Outside;
}

// Takes the colon, too.
std::string_view cfgPPD::Parser::option() {
    cfgTakeWhile(line_, isBlank);
    const std::string_view name = cfgTakeWhile(line_, isNameCharacter);
    if (line_.find(':') == line_.npos)
        refuse("Option without a colon");
    if (line_[0] != ':' && line_[0] != '/')
        refuse("Invalid character in option");
    cfgTakeUntil(line_, ':');
    return name;
}

void cfgPPD::Parser::value(Entry& entry) {
    cfgTakeWhile(line_, isBlank);
    if (isEnd(line_))
        return;
    entry.type = line_[0] == '"' ? Entry::Quoted : line_[0] == '^' ? Entry::Symbol : Entry::String;
    if (entry.type != Entry::String && entry.keyword.starts_with("*Default"))
        refuse("Default that is no plain string");

    if (entry.type == Entry::Quoted) {
        const bool isCode = entry.keyword.starts_with("*?") ||
                            (!entry.option.empty() && !entry.keyword.starts_with("*JCL"));
        entry.value = quoted(isCode);
    } else if (entry.type == Entry::Symbol) {
        entry.value = cfgTakeUntil(line_, '\r');
        if (std::any_of(entry.value.begin(), entry.value.end(), isBlank))
            refuse("Blank behind a symbol");
    } else {
        entry.value = cfgTakeWhile(line_, [](char c) { return c != '\r' && c != '/'; });
    }
}

// The end of the file closes a quote that is still open.
std::string_view cfgPPD::Parser::quoted(bool isCode) {
    value_.clear();
    line_.remove_prefix(1);
    for (;;) {
        value_ +=
            cfgTakeWhile(line_, [isCode](char c) { return c != '"' && (isCode || c != '<'); });
        if (cfgTake(line_, "<")) {
            hexadecimal();
        } else {
            if (!line_.empty() || !nextLine())
                return value_;
            value_ += '\n';
        }
    }
}

void cfgPPD::Parser::hexadecimal() {
    int high = -1;  // the first digit of a pair
    for (;;) {
        cfgSkipSpace(line_);
        if (line_.empty() && nextLine())
            continue;
        if (high < 0 && cfgTake(line_, ">"))
            return;
        const int digit = line_.empty() ? -1 : cfgHexDigit(line_[0]);
        if (digit < 0)
            refuse("Invalid hexadecimal substring");
        line_.remove_prefix(1);
        if (high >= 0)
            value_ += char(high << 4 | digit);
        high = high < 0 ? digit : -1;
    }
}

void cfgPPD::Parser::include(const Entry& entry) {
    if (entry.type != Entry::Quoted || line_.empty() || entry.value.find('\n') != entry.value.npos)
        refuse("Include without a quoted file name");
    const cmnString path = sources_.locateFile(cmnString(entry.value));
    if (path.empty())
        refuse("Included file not found");
    parseFile(sources_.include(path, depth_));
}

void cfgPPD::Parser::refuse(const char* rule) const {
    throw cmnException("cfgPPD::Parser::parse", "%ls[%u]: %s", at_.path, at_.line, rule);
}
