// Documents are small, so that every search is a walk along the children.
#include "color/xml/tree.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace {

// The result points into the vector and is valid only as long as that is not changed.
template <class Test>
const CmmXmlElement* firstOf(const std::vector<CmmXmlElement>& nodes, Test test) {
    const auto found = std::find_if(nodes.begin(), nodes.end(), test);
    return found == nodes.end() ? nullptr : &*found;
}

// Without what from_chars does not take in front of a number.
std::string_view numberOf(std::string_view text) {
    // For a text of blanks alone the search gives npos; the minimum limits it to the size, as
    // remove_prefix may not go beyond the end.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    // The plus of "+-1" stays, so that from_chars refuses the text instead of reading -1.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    return text;
}

void append(std::string& out, const CmmXmlElement& node);

// Leaves the tag open, since the caller decides between ">", "/>" and "?>".
void appendTag(std::string& out, std::string_view opening, const CmmXmlElement& node) {
    out.append(opening).append(node.name);
    for (const CmmXmlElement& attribute : node.attributes)
        append(out += ' ', attribute);
}

// Calls itself for children and attributes, so the stack grows with the depth of the tree. Text
// gets no line end of its own, because one would become part of the content when read again.
void append(std::string& out, const CmmXmlElement& node) {
    switch (node.kind) {
        case CmmXmlKind::Document:
            for (const CmmXmlElement& child : node.children)
                append(out, child);
            break;
        case CmmXmlKind::Element:
            appendTag(out, "<", node);
            if (node.children.empty()) {
                out += "/>\n";
                break;
            }
            // Text that is the only child stays on the line of its tags, as in "<b>one</b>". With
            // other children a line end follows the start tag, even if text comes first.
            out += node.children.size() == 1 && node.findChild(CmmXmlKind::Text) ? ">" : ">\n";
            for (const CmmXmlElement& child : node.children)
                append(out, child);
            out += "</" + node.name + ">\n";
            break;
        case CmmXmlKind::Text:
            out += node.text;
            break;
        case CmmXmlKind::CData:
            out += "<![CDATA[" + node.text + "]]>\n";
            break;
        case CmmXmlKind::Comment:
            out += "<!--" + node.text + "-->\n";
            break;
        case CmmXmlKind::Instruction:
            appendTag(out, "<?", node);
            out += "?>\n";
            break;
        case CmmXmlKind::Attribute:
            // An attribute with an empty value is written as its bare name, so x="" comes out as
            // x. Quotes within a value are not escaped.
            out += node.text.empty() ? node.name : node.name + "=\"" + node.text + '"';
            break;
        case CmmXmlKind::Include:
            break;
    }
}

}  // namespace

const CmmXmlElement* CmmXmlElement::findChild(std::string_view element) const {
    return firstOf(children, [&](const CmmXmlElement& child) { return child.is(element); });
}

const CmmXmlElement* CmmXmlElement::findChild(CmmXmlKind wanted) const {
    return firstOf(children, [&](const CmmXmlElement& child) { return child.kind == wanted; });
}

const CmmXmlElement* CmmXmlElement::findAttribute(std::string_view attribute) const {
    return firstOf(attributes, [&](const CmmXmlElement& node) { return node.name == attribute; });
}

std::string_view CmmXmlElement::value(std::string_view attribute) const {
    const CmmXmlElement* found = findAttribute(attribute);
    // An attribute with an empty value looks like a missing one here; findAttribute tells them
    // apart. The view refers to the node's own text.
    return found ? found->text : std::string_view();
}

std::optional<float> CmmXmlFloat(std::string_view text) {
    text = numberOf(text);
    // In double precision, so that what is too small for a float becomes 0.
    double value = 0;
    // from_chars also reads "nan" and "inf". The negated comparison refuses both, as no comparison
    // with NaN is true, and 1e39 too, which fits a double but not a float.
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc() ||
        !(std::abs(value) <= std::numeric_limits<float>::max()))
        return std::nullopt;
    return float(value);
}

std::optional<int32_t> CmmXmlInt(std::string_view text) {
    text = numberOf(text);
    int32_t value = 0;
    const std::errc error = std::from_chars(text.data(), text.data() + text.size(), value).ec;
    // from_chars leaves the value untouched when it is out of range, so the sign in the text picks
    // the limit.
    if (error == std::errc::result_out_of_range)
        return text.starts_with('-') ? INT32_MIN : INT32_MAX;
    return error == std::errc() ? std::optional(value) : std::nullopt;
}

CmmStatus CmmXmlElementWrite(const CmmXmlElement& node, CmmStream& stream) {
    std::string text;
    append(text, node);
    // The flag of the node passed in decides for the whole output; those of the nodes below it are
    // not looked at.
    if (!node.wide)
        return stream.writeAll(text.data(), text.size());
    std::vector<int16_t> units;
    for (const char c : text)
        units.push_back(int8_t(c));
    return CmmStreamWriteValues(stream, units.data(), CMM_VALUE_S16, units.size());
}
