// The colour engine's XML documents in memory: one kind of record for every node.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "color/core/stream.h"

enum class CmmXmlKind : uint8_t {
    Document,
    Element,
    Text,
    CData,
    Comment,
    Instruction,
    Include,  // a conditional section
    Attribute,
};

// A node owns what is below it; a copy copies all of that. Names are kept as they are written, with
// their prefixes.
struct CmmXmlElement {
    CmmXmlKind kind = CmmXmlKind::Document;
    bool wide = false;  // read from 16-bit units, and written so
    std::string name;   // empty for text, comments and sections
    std::string text;   // their characters, or an attribute's value
    std::vector<CmmXmlElement> attributes;
    std::vector<CmmXmlElement> children;

    bool is(std::string_view element) const {
        return kind == CmmXmlKind::Element && name == element;
    }

    // The first child element of the name, or the first child of the kind; null when there is none.
    const CmmXmlElement* findChild(std::string_view element) const;
    const CmmXmlElement* findChild(CmmXmlKind wanted) const;
    const CmmXmlElement* findAttribute(std::string_view attribute) const;

    // The value of the first attribute of the name; empty when there is none.
    std::string_view value(std::string_view attribute) const;
};

// The row of a table with that name; null when there is none.
template <class Row, size_t count>
const Row* CmmFindRow(const Row (&rows)[count], std::string_view name) {
    const Row* const row = std::ranges::find(rows, name, &Row::name);
    return row == rows + count ? nullptr : row;
}

// The number with which a text begins, behind white space. Nothing when there is none, or when it
// is not finite; integers beyond their range become the nearest limit.
std::optional<float> CmmXmlFloat(std::string_view text);
std::optional<int32_t> CmmXmlInt(std::string_view text);

// Writes the node and all below it, a tag a line, without indentation and without escapes.
CmmStatus CmmXmlElementWrite(const CmmXmlElement& node, CmmStream& stream);
