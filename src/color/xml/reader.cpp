// One loop goes from '<' to '<' and decides by the next characters what stands there. Open elements
// are on a stack of our own, so that nothing recurses. Text in 16-bit units is narrowed first.
#include "color/xml/reader.h"

#include <algorithm>

#include "color/core/work.h"

namespace {

bool isNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
           c == ':' || c == '-' || c == '.';
}

bool isWhite(char c) {
    return c >= 1 && c <= ' ';
}

// The low bytes of the units from the one at `first` on; '?' for a unit that has a high byte, too.
std::string narrowed(std::string_view bytes, size_t first) {
    const bool highFirst = first % 2 != 0;
    std::string text;
    for (size_t low = first; low < bytes.size(); low += 2) {
        const size_t high = highFirst ? low - 1 : low + 1;
        text += high < bytes.size() && bytes[high] != 0 ? '?' : bytes[low];
    }
    return text;
}

class Reader {
  public:
    Reader(std::string_view text, CmmXmlElement& document)
        : rest_(text), wide_(document.wide), open_{&document} {}

    CmmStatus read() {
        for (takeUntil("<"); !rest_.empty(); takeUntil("<")) {
            if (peek() < ' ' || peek() > '~')
                return CMM_BAD_TEXT;
            readMarkup();
            if (tooLarge_)
                return CMM_BAD_TEXT;
        }
        return CMM_OK;
    }

  private:
    // ---- Characters

    char peek() const { return rest_.empty() ? '\0' : rest_.front(); }

    bool skip(std::string_view expected) {
        const bool there = rest_.starts_with(expected);
        rest_.remove_prefix(there ? expected.size() : 0);
        return there;
    }

    std::string_view take(size_t count) {
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(taken.size());
        return taken;
    }

    std::string_view takeWhile(bool (*test)(char)) {
        return take(size_t(std::find_if_not(rest_.begin(), rest_.end(), test) - rest_.begin()));
    }

    // What stands before the end mark, which is skipped.
    std::string_view takeUntil(std::string_view end) {
        const std::string_view taken = take(rest_.find(end));
        skip(end);
        return taken;
    }

    // ---- The tree

    // Null once more elements were closed than opened.
    CmmXmlElement* add(CmmXmlKind kind, std::string_view name, std::string_view text) {
        CmmSpend(CmmCost::xmlNode);
        tooLarge_ |= ++nodes_ > CMM_XML_MAX_NODES;
        if (open_.empty() || tooLarge_)
            return nullptr;
        CmmXmlElement& parent = *open_.back();
        auto& nodes = kind == CmmXmlKind::Attribute ? parent.attributes : parent.children;
        nodes.push_back({kind, wide_, std::string(name), std::string(text), {}, {}});
        return &nodes.back();
    }

    void open(CmmXmlKind kind, std::string_view name) {
        tooLarge_ |= open_.size() > CMM_XML_MAX_DEPTH;
        if (CmmXmlElement* node = add(kind, name, {}))
            open_.push_back(node);
    }

    void close() {
        if (!open_.empty())
            open_.pop_back();
    }

    // ---- Markup

    void readMarkup() {
        if (skip("!--")) {
            add(CmmXmlKind::Comment, {}, takeUntil("-->"));
        } else if (skip("!-")) {
            takeUntil("->");
        } else if (skip("![CDATA[")) {
            add(CmmXmlKind::CData, {}, takeUntil("]]>"));
        } else if (skip("![INCLUDE[")) {
            add(CmmXmlKind::Include, {}, takeUntil("]]>"));
        } else if (skip("![")) {
            takeUntil("]]>");
        } else if (skip("!")) {
            if (isNameCharacter(peek()))
                skipDeclaration();
        } else if (skip("/")) {
            readEndTag();
        } else if (skip("?")) {
            if (isNameCharacter(peek()))
                readStartTag(CmmXmlKind::Instruction);
            else
                takeUntil(">");
        } else if (isNameCharacter(peek())) {
            readStartTag(CmmXmlKind::Element);
        }
    }

    // Up to the '>' outside quotes and, in a document type, outside its subset in brackets.
    void skipDeclaration() {
        const bool hasSubset = skip("DOCTYPE");
        size_t brackets = 0;
        while (!rest_.empty()) {
            const std::string_view c = take(1);
            if (c == "\"" || c == "'")
                takeUntil(c);
            else if (c == "<" && brackets > 0 && skip("!--"))
                takeUntil("-->");
            else if (c == "[" && hasSubset)
                brackets++;
            else if (c == "]" && brackets > 0)
                brackets--;
            else if (c == ">" && brackets == 0)
                return;
        }
    }

    void readEndTag() {
        takeUntil(">");
        close();
    }

    void readStartTag(CmmXmlKind kind) {
        const bool instruction = kind == CmmXmlKind::Instruction;
        open(kind, takeWhile(isNameCharacter));
        for (takeWhile(isWhite); isNameCharacter(peek()); takeWhile(isWhite)) {
            readAttribute();
            if (instruction && skip(">"))
                return close();
        }
        if (skip("/") || (instruction && skip("?")))
            close();
        else if (skip(">"))
            readContent();
    }

    // A value without quotes is left for the name of the next attribute.
    void readAttribute() {
        const std::string_view name = takeWhile(isNameCharacter);
        std::string_view value;
        takeWhile(isWhite);
        if (skip("=")) {
            takeWhile(isWhite);
            if (peek() == '"' || peek() == '\'')
                value = takeUntil(take(1));
        }
        add(CmmXmlKind::Attribute, name, value);
    }

    // Behind a start tag; behind an end tag that follows it at once, the same for the parent.
    void readContent() {
        for (;;) {
            const std::string_view text = take(rest_.find('<'));
            if (rest_.empty())
                return;
            if (!std::all_of(text.begin(), text.end(), isWhite)) {
                add(CmmXmlKind::Text, {}, text);
                return;
            }
            if (!skip("</"))
                return;
            readEndTag();
        }
    }

    std::string_view rest_;
    bool wide_;
    std::vector<CmmXmlElement*> open_;  // only the last one grows, so that none of them moves
    size_t nodes_ = 0;
    bool tooLarge_ = false;
};

}  // namespace

CmmStatus CmmXmlParse(CmmXmlElement& document, std::span<const uint8_t> data) {
    CmmSpend(data.size() * CmmCost::xmlByte);
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size());
    const size_t first = bytes.find('<');
    document = {};
    document.wide = first != bytes.npos && first + 1 < bytes.size() && bytes[first + 1] == 0;
    if (!document.wide)
        return Reader(bytes, document).read();
    return Reader(narrowed(bytes, first), document).read();
}
