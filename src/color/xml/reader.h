// The colour engine's own reader for the XML of data documents.
#pragma once

#include <cstdint>
#include <span>

#include "color/xml/tree.h"

constexpr uint32_t CMM_XML_MAX_DEPTH = 256;
// Ten times what the largest set of measurements takes.
constexpr uint32_t CMM_XML_MAX_NODES = 1 << 20;

// Reads ASCII text, in bytes or in 16-bit units of either order, into a document node. The reader
// is lenient: it skips what it does not know, decodes no references, does not compare end tags with
// start tags, and takes the end of the data for the end of all open elements. Text is kept only as
// the first content of an element, or behind the end tag of an element without content.
// CMM_BAD_TEXT for a '<' before a character that is not printable, and beyond the limits above.
CmmStatus CmmXmlParse(CmmXmlElement& document, std::span<const uint8_t> data);
