// A GPD file is entries, "*Name: value", each of which may be followed by more entries in braces. A
// value ends with its line, unless the next one begins with a plus sign, or at a brace. "*%" begins
// a comment. Four names are the reader's own:
//
//     *Macros: Group { NAME: value ... }    defines values, which "=NAME" puts into other values
//     *BlockMacro: NAME { entries }         defines entries, which "*InsertBlock: =NAME" puts in
//     *IgnoreBlock { anything }
//
// Macros are kept as text and expanded where they are used; they last to the end of the file.
#include "descriptions/gpd/lexer.h"

namespace {

constexpr const char* kParse = "cfgGPD::Reader::parse";
constexpr const char* kValue = "cfgGPD::Reader::delimitEntryValue";
constexpr const char* kTooDeep = "%ls[%u]: Macros nested too deeply; nm: %s";

// What a definition, or an entry with braces, counts for beyond its text when a block macro brings
// it in: a few characters of these take hundreds of bytes to keep.
constexpr uint32_t kKeptWeight = 128;

std::string_view takeName(std::string_view& text) {
    return cfgTakeWhile(text, [](char c) {
        return cfgIsLetter(c) || cfgIsDigit(c) || c == '*' || c == '_' || c == '?';
    });
}

// Where an entry could begin.
bool isComment(std::string_view text) {
    return text.starts_with("*%") || text.starts_with('%');
}

}  // namespace

// --- lines ---

bool cfgGPD::Reader::nextLine() {
    while (!inserted_.empty() && inserted_.back().text.empty())
        inserted_.pop_back();
    if (!inserted_.empty()) {
        line_ = cfgTakeUntil(inserted_.back().text, '\n');
        depth_ = inserted_.back().depth;
        return true;
    }
    const std::optional<std::string_view> line = lines_.next();
    line_ = line.value_or("");
    depth_ = 0;
    return line.has_value();
}

// Over white space and comments; false at the end of the file.
bool cfgGPD::Reader::skipToText() {
    do {
        cfgSkipSpace(line_);
        place_ = lines_.place();
        if (!line_.empty() && !isComment(line_))
            return true;
    } while (nextLine());
    return false;
}

bool cfgGPD::Reader::opensBlock() {
    return skipToText() && cfgTake(line_, "{");
}

// Reads up to and with the brace that closes an open block, and appends what stands before it to
// `body`, which may be null. False when the file ends first.
bool cfgGPD::Reader::blockRead(cfgText* body) {
    size_t open = 1;
    bool inQuotes = false;
    while (skipToText()) {
        inQuotes = inQuotes && line_[0] == '+';
        size_t end = 0;
        for (; end < line_.size() && (inQuotes || line_.substr(end, 2) != "*%"); ++end) {
            const char c = line_[end];
            if (c == '"')
                inQuotes = !inQuotes;
            else if (inQuotes)
                end += c == '%';
            else if (c == '{')
                ++open;
            else if (c == '}' && --open == 0)
                break;
        }
        if (body)
            body->append(line_.substr(0, end)).push_back('\n');
        if (open == 0) {
            line_.remove_prefix(end + 1);
            return true;
        }
        line_ = {};
    }
    return false;
}

// --- entries ---

void cfgGPD::Reader::parse() {
    while (skipToText()) {
        if (line_[0] == '{')
            place_.fail(kParse, "%ls[%u]: Unexpected scope start");
        if (!cfgTake(line_, "}"))
            statement();
        else if (scopes_.empty())
            place_.fail(kParse, "%ls[%u]: Unexpected end of scope");
        else
            entryScopePop();
    }
    if (!scopes_.empty())
        place_.fail(kParse, "%ls[%u]: Entry scope not closed; nm: %ls", scopes_.back());
}

void cfgGPD::Reader::statement() {
    if (ignoreBlock())
        return;
    // What the mark says, that the entry is not its feature's own, is so for all that counts here.
    if (cfgTake(line_, "EXTERN_GLOBAL:"))
        skipToText();
    const std::string_view name = delimitEntryName();
    if (name == "*Macros")
        return valueMacros();
    if (name == "*BlockMacro")
        return blockMacro();
    if (name == "*InsertBlock")
        return blockInsert();

    delimitEntryValue(true);
    if (!consumer_.entry(name, value_))
        place_.fail(kParse, "%ls[%u]: Entry not accepted; nm: %s", name);
    scopes_.push_back(name);
    if (!opensBlock())
        entryScopePop();
    else if (depth_ > 0)
        sources_.spend(kKeptWeight);
}

void cfgGPD::Reader::entryScopePop() {
    consumer_.entryEnd();
    scopes_.pop_back();
}

bool cfgGPD::Reader::ignoreBlock() {
    if (!cfgTake(line_, "*IgnoreBlock"))
        return false;
    if (opensBlock())
        blockRead(nullptr);
    return true;
}

// Takes the colon, too. Only the default case of a switch needs none.
std::string_view cfgGPD::Reader::delimitEntryName() {
    const std::string_view name = takeName(line_);
    cfgSkipSpace(line_);
    if (!cfgTake(line_, ":") && name != "*Default" && name != "*default")
        place_.fail("cfgGPD::Reader::delimitEntryName",
                    line_.empty() ? "%ls[%u]: Unexpected end of line encountered parsing name"
                                  : "%ls[%u]: Invalid characters in name");
    cfgSkipSpace(line_);
    return name;
}

// --- macros ---

void cfgGPD::Reader::valueMacros() {
    takeName(line_);
    if (skipToText() && !opensBlock())
        return;
    while (!opensBlock()) {
        if (line_.empty())
            place_.fail(kParse, "%ls[%u]: Macro values block not closed");
        if (cfgTake(line_, "}"))
            return;
        if (ignoreBlock())
            continue;
        const std::string_view name = delimitEntryName();
        delimitEntryValue(false);
        macroDefine(name, cmnTrim(value_), false);
    }
    place_.fail(kParse, "%ls[%u]: Unexpected scope start");
}

void cfgGPD::Reader::blockMacro() {
    const std::string_view name = takeName(line_);
    if (skipToText() && !opensBlock())
        return;
    cfgText body;
    if (!blockRead(&body))
        place_.fail(kParse, "%ls[%u]: Macro block not closed");
    macroDefine(name, body, true);
}

void cfgGPD::Reader::macroDefine(std::string_view name, std::string_view text, bool isBlock) {
    if (depth_ > 0)
        sources_.spend(kKeptWeight + text.size());
    macros_[cfgText(name)] = {macroTexts_.emplace_back(text), isBlock};
}

void cfgGPD::Reader::blockInsert() {
    if (!cfgTake(line_, "="))
        place_.fail(kParse, "%ls[%u]: Missing macro reference character");
    const std::string_view name = takeName(line_);
    const Macro* const macro = cfgFind(macros_, name);
    if (!macro)
        place_.fail(kParse, "%ls[%u]: Reference to undefined macro; nm: %s", name);
    if (!macro->isBlock)
        place_.fail(kParse,
                    "%ls[%u]: Attempt to use a value macro in place of a block macro; nm: %s",
                    name);
    if (depth_ == cfgMaxNesting)
        place_.fail(kParse, kTooDeep, name);
    // The rest of the line is searched for its end once more.
    sources_.spend(macro->text.size() + line_.size());
    inserted_.push_back({line_, depth_});
    inserted_.push_back({macro->text, depth_ + 1});
    line_ = {};
}

void cfgGPD::Reader::macroExpand(std::string_view name, uint32_t depth) {
    const Macro* const macro = cfgFind(macros_, name);
    if (!macro)
        return;
    if (macro->isBlock)
        place_.fail(kValue, "%ls[%u]: Block macro referenced as a value macro; nm: %s", name);
    if (depth == cfgMaxNesting)
        place_.fail(kValue, kTooDeep, name);
    std::string_view text = macro->text;
    sources_.spend(text.size());
    valueScan(text, depth + 1);
}

// --- values ---

// Leaves the line at what follows the value.
void cfgGPD::Reader::delimitEntryValue(bool expands) {
    value_.clear();
    state_ = {.expands = expands};
    for (;;) {
        valueScan(line_, 0);
        if (!line_.empty() || !nextLine())
            break;
        cfgSkipSpace(line_);
        if (!cfgTake(line_, "+"))
            break;
        if (state_.braces > 0 || (!expands && !state_.inQuotes))
            value_ += ' ';
    }
    if (state_.inParameter)
        place_.fail(kValue, "%ls[%u]: Argument encoding not closed");
}

// Adds the text to the value, up to a brace that ends it.
void cfgGPD::Reader::valueScan(std::string_view& text, uint32_t depth) {
    while (!text.empty()) {
        const char c = text[0];
        if (state_.inQuotes) {
            quotedScan(text);
            continue;
        }
        if ((c == '{' && !state_.inParameter) || (c == '}' && state_.braces == 0))
            return;
        text.remove_prefix(1);
        if (c == '*' && text.starts_with('%')) {
            text = {};
        } else if (c == '=' && state_.expands) {
            macroExpand(takeName(text), depth);
        } else if (cmnIsSpace(c)) {
            // It divides the words of an expression, and the names in a macro's text.
            if (state_.braces > 0 || !state_.expands)
                value_ += ' ';
        } else if (c == '"' && state_.afterQuotes && state_.expands) {
            value_.pop_back();
            state_.inQuotes = true;
        } else {
            value_ += c;
            state_.afterQuotes = false;
            state_.inQuotes = c == '"';
            state_.braces += (c == '{') - (c == '}');
            if (c == '%' || (c == '}' && state_.braces == 0))
                state_.inParameter = c == '%';
        }
    }
}

// Up to and with the closing quote. A percent sign keeps the next character from being that.
void cfgGPD::Reader::quotedScan(std::string_view& text) {
    size_t end = 0;
    while (end < text.size() && text[end] != '"')
        end += text[end] == '%' ? 2 : 1;
    state_.afterQuotes = end < text.size();
    state_.inQuotes = !state_.afterQuotes;
    const std::string_view taken = text.substr(0, end + 1);
    value_ += taken;
    text.remove_prefix(taken.size());
}
