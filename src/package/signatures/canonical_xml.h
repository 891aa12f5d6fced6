#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/stream.h"
#include "foundation/xml_reader.h"

// Which of the canonical forms a signature asks for.
struct dsCanonicalForm {
    bool withComments = false;
    bool exclusive = false;  // namespaces are declared where they are used, and only there

    // None for an algorithm that signatures of packages don't use.
    static std::optional<dsCanonicalForm> of(std::u16string_view algorithm);
};

// Writes a document, or one of its elements, as canonical XML: the one text that all spellings of
// the same content have in common. It consumes a reader with the flag xmlExact. When the outermost
// element has ended, and after each construct behind it, all is in the output. Fails without an
// event when the output does, and for half a surrogate pair, which has no canonical form.
class dsTransformC14n final : public xmlConsumer {
  public:
    // Output and table, which is that of the reader, must outlive it.
    dsTransformC14n(cmnStream& output, xmlNamespaceTbl& table, dsCanonicalForm form);

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes&,
                          void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;
    uint32_t elementData(std::u16string_view text, void*) override;
    uint32_t comment(std::u16string_view text, void*) override;
    uint32_t instruction(std::u16string_view target, std::u16string_view data, void*) override;

    // For callers that make tags up, or cut an element out of its document: then the first tag must
    // bring all bindings that are in scope. Of two bindings of a prefix the later one counts.
    uint32_t startTag(const xmlName_t& name, const xmlSpelling& spelling);
    uint32_t endTag(const xmlName_t& name, std::u16string_view prefix);

  private:
    enum class Escape { Nothing, Text, Value };

    void declare(const xmlName_t& name, const xmlSpelling& spelling);
    void putAttributes(std::span<const xmlSpelledAttribute> attributes);
    void putName(std::u16string_view prefix, std::u16string_view local);
    void put(std::u16string_view text, Escape escape = Escape::Nothing);
    uint32_t putAside(std::initializer_list<std::u16string_view> parts);
    uint32_t pass();
    bool isOutside() const { return declared_.scopeCount() == 1; }

    cmnStream& output_;
    dsCanonicalForm form_;
    xmlNamespaceHash declared_;  // in the output; a scope for each open element
    bool rootSeen_ = false;
    bool malformed_ = false;
    std::basic_string<char, std::char_traits<char>, cmnAllocator<char>> pending_;  // UTF-8
    // For sorting; kept to be reused.
    std::vector<xmlBinding, cmnAllocator<xmlBinding>> bindings_;
    std::vector<xmlSpelledAttribute, cmnAllocator<xmlSpelledAttribute>> attributes_;
};
