// Writes an XML document as UTF-8. Declares namespaces on the element that first needs them and
// chooses their prefixes from their numbers.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/memory.h"
#include "foundation/ref.h"
#include "foundation/text.h"
#include "foundation/xml_attributes.h"
#include "foundation/xml_names.h"

class cmnStream;
class cmnTranscode;

// Operations answer false when the target refuses a write or memory is short. Only the constructor
// throws.
class xmlWriter : public cmnHeapObject {
  public:
    // Holds a reference to the target until it is closed. Formatted output puts each element on its
    // own line, indented by tabs.
    xmlWriter(cmnStream* target, xmlNamespaceTbl& table, bool formatted = false,
              bool byteOrderMark = false);
    // Closes. Who needs to know whether all was written calls close first.
    ~xmlWriter();
    xmlWriter(const xmlWriter&) = delete;
    xmlWriter& operator=(const xmlWriter&) = delete;

    // The namespace whose elements are written without a prefix; set it before the first element.
    void setDefaultNamespace(const xmlNamespace* ns) noexcept { default_ = ns; }

    // The XML declaration; nothing but the byte order mark may stand before it.
    bool declaration() noexcept;

    // Declares the namespaces of the element, of its attributes and of the list, as far as they are
    // not in scope yet. No prefix for a null namespace.
    bool beginElement(std::u16string_view name, const xmlNamespace* ns,
                      const xmlAttributes* attributes = nullptr,
                      std::span<const xmlNamespace* const> declare = {}) noexcept;
    bool elementData(std::u16string_view text) noexcept;
    // The text must not hold "--". A line feed follows the comment.
    bool comment(std::u16string_view text) noexcept;
    // Same name and namespace as the matching beginElement. An element without content is closed
    // as " />".
    bool endElement(std::u16string_view name, const xmlNamespace* ns) noexcept;

    // Hands everything written so far to the target.
    bool flush() noexcept;
    // True only when everything has arrived. True when already closed.
    bool close() noexcept;

    // The prefixes in scope, for values that hold qualified names.
    const xmlNamespaceHash& namespaces() const noexcept { return map_; }

  private:
    void declare(const xmlNamespace* ns);
    void closeStartTag(bool lineFeed);
    void indent(uint32_t tabs);
    bool writeText();

    bool formatted_;
    bool startTagOpen_ = false;
    bool hasText_ = false;  // character data was written in the current element
    cmnRef<cmnTranscode> output_;
    xmlNamespaceHash map_;
    const xmlNamespace* default_ = nullptr;
    cmnString text_;  // what the current operation writes
    cmnString declarations_;
};

// Appends text with & < > " ' replaced by references.
void xmlEscape(std::u16string_view text, cmnString* out);
