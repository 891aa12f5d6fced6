// Directives are whole lines that begin with the prefix, an asterisk unless the file sets another:
// "*Define: SYMBOL", "*Undefine:", "*Include: "file"", "*SetPPPrefix:", and conditionals made of
// "*Ifdef: SYMBOL", any number of "*Elseifdef:", at most one "*Else:", and "*Endif:". A conditional
// ends in the file in which it began. In a clause that is skipped, directives count only at the
// very beginning of their lines, unless the one that began the skipping was indented itself.
#include "descriptions/gpd/preprocessor.h"

#include <utility>

namespace {

constexpr const char* kFill = "cfgGPD::Reader::bufferFill";
constexpr const char* kSkip = "cfgGPD::Reader::skipClauseNext";
constexpr const char* kUnexpected = "%ls[%u]: Unexpected preprocessor directive";

// Nearly every driver includes these files of the system that it was written for. They hold names
// for its dialogs, and nothing that is needed here.
bool isStockInclude(std::string_view name) {
    return cmnEqualNoCase(name, "StdNames.gpd") || cmnEqualNoCase(name, "msxpsinc.gpd") ||
           cmnEqualNoCase(name, "ttfsub.gpd");
}

// Less what editors leave at its ends: a byte order mark, and the old mark for the end of a file.
std::string_view bodyOf(std::string_view text) {
    cfgTake(text, "\xEF\xBB\xBF");
    return text.substr(0, text.find_last_not_of('\x1A') + 1);
}

}  // namespace

cfgGPD::Preprocessor::Preprocessor(cfgSources& sources, std::u16string_view path)
    : sources_(sources) {
    const cmnString found = platformFileExists(path) ? cmnString(path) : sources.locateFile(path);
    if (found.empty())
        throw cmnException("cfgGPD::Reader::fileScopePush", "Failed to locate file; nm: %ls", path);
    const cfgSources::File file = sources.open(found);
    place_ = {file.path};
    files_.push_back({place_, bodyOf(file.text), {}});
}

std::optional<std::string_view> cfgGPD::Preprocessor::next() {
    while (!files_.empty()) {
        if (!readLine()) {
            if (!files_.back().clauses.empty())
                throw cmnException(kFill, "%ls: Unexpected end of file in preprocess conditional",
                                   files_.back().place.path);
            files_.pop_back();
            continue;
        }
        isIndented_ = !cfgTakeWhile(line_, [](char c) { return cmnIsSpace(c); }).empty();
        const Directive directive = directiveFind();
        if (directive == None)
            return line_;
        perform(directive);
    }
    return std::nullopt;
}

// From the innermost file. Lines end with CR, LF or both.
bool cfgGPD::Preprocessor::readLine() {
    File& file = files_.back();
    if (file.rest.empty())
        return false;
    line_ = cfgTakeWhile(file.rest, [](char c) { return c != '\r' && c != '\n'; });
    cfgTake(file.rest, "\r");
    cfgTake(file.rest, "\n");
    ++file.place.line;
    place_ = file.place;
    return true;
}

// Takes the directive from the line.
cfgGPD::Preprocessor::Directive cfgGPD::Preprocessor::directiveFind() {
    static constexpr std::pair<std::string_view, Directive> directives[] = {
        {"Define:", Define},   {"Else:", Else},        {"Elseifdef:", Elseifdef},
        {"Endif:", Endif},     {"Ifdef:", Ifdef},      {"SetPPPrefix:", SetPPPrefix},
        {"Include:", Include}, {"Undefine:", Undefine}};
    std::string_view rest = line_;
    if (!cfgTake(rest, prefix_))
        return None;
    for (const auto& [name, directive] : directives) {
        if (cfgTake(rest, name)) {
            line_ = rest;
            return directive;
        }
    }
    return None;
}

void cfgGPD::Preprocessor::perform(Directive directive) {
    switch (directive) {
        case Define:
            return define(delimitSymbol());
        case Undefine:
            if (size_t* const count = cfgFind(symbols_, delimitSymbol()); count && *count)
                --*count;
            return;
        case Include:
            return fileScopePush(delimitInclude());
        case SetPPPrefix:
            prefix_ = delimitSymbol();
            return;
        case Ifdef:
            return clauseChoose();
        default:
            return clauseLeave(directive);
    }
}

// At the beginning of a conditional: goes to the clause that is taken, or behind the end.
void cfgGPD::Preprocessor::clauseChoose() {
    for (Directive clause = Ifdef; clause != Endif; clause = skipClauseNext())
        if (clause == Else || isDefined(delimitSymbol()))
            return files_.back().clauses.push_back(clause);
}

// At the end of the clause that was taken: goes behind the conditional.
void cfgGPD::Preprocessor::clauseLeave(Directive directive) {
    cfgVector<Directive>& clauses = files_.back().clauses;
    if (directive == Endif && clauses.empty())
        place_.fail(kFill, "%ls[%u]: Unexpected preprocessor Endif directive encountered");
    if (directive != Endif && (clauses.empty() || clauses.back() == Else))
        place_.fail(kFill, directive == Else
                               ? "%ls[%u]: Unexpected preprocessor directive 'Else' encountered"
                               : "%ls[%u]: Unexpected preprocessor directive 'Elseif' encountered");
    clauses.pop_back();
    skipConditionalEnd(directive);
}

void cfgGPD::Preprocessor::skipConditionalEnd(Directive clause) {
    while (clause != Endif) {
        const Directive following = skipClauseNext();
        if (clause == Else && following != Endif)
            place_.fail("cfgGPD::Reader::skipConditionalEnd", kUnexpected);
        clause = following;
    }
}

// Answers the directive that ends the clause.
cfgGPD::Preprocessor::Directive cfgGPD::Preprocessor::skipClauseNext() {
    cfgVector<Directive> inner;  // the clause that each conditional inside has come to
    while (readLine()) {
        if (isIndented_)
            cfgSkipSpace(line_);
        const Directive directive = directiveFind();
        if (directive == Ifdef)
            inner.push_back(Ifdef);
        if (directive != Elseifdef && directive != Else && directive != Endif)
            continue;
        if (inner.empty())
            return directive;
        if (directive == Endif)
            inner.pop_back();
        else if (std::exchange(inner.back(), directive) == Else)
            place_.fail(kSkip, kUnexpected);
    }
    throw cmnException(kSkip, "%ls: Unexpected end of file", place_.path);
}

std::string_view cfgGPD::Preprocessor::delimitSymbol() {
    const std::string_view symbol = cfgTakeWord(line_);
    if (symbol.empty())
        place_.fail("cfgGPD::Reader::delimitSymbol",
                    "%ls[%u]: Missing token after preprocessor directive");
    return symbol;
}

std::string_view cfgGPD::Preprocessor::delimitInclude() {
    constexpr const char* location = "cfgGPD::Reader::delimitInclude";
    cfgSkipSpace(line_);
    if (line_.empty())
        place_.fail(location, "%ls[%u]: Missing file name after Include directive");
    if (!cfgTake(line_, "\""))
        place_.fail(location,
                    "%ls[%u]: Missing initial quote on file name after Include directive");
    if (line_.find('"') == line_.npos)
        place_.fail(location,
                    "%ls[%u]: File name following Include directive missing closing quote");
    return cfgTakeUntil(line_, '"');
}

void cfgGPD::Preprocessor::fileScopePush(std::string_view name) {
    const cmnString wide(name);
    const cmnString path = sources_.locateFile(wide);
    if (path.empty()) {
        if (!isStockInclude(name))
            place_.fail("cfgGPD::Reader::fileScopePush",
                        "%ls[%u]: Failed to locate included file; nm: %ls", wide);
        return sources_.countInclude(wide);
    }
    const cfgSources::File file = sources_.include(path, files_.size());
    files_.push_back({{file.path}, bodyOf(file.text), {}});
}

bool cfgGPD::Preprocessor::isDefined(std::string_view symbol) const {
    const size_t* const count = cfgFind(symbols_, symbol);
    return count && *count;
}
