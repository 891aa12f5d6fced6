#pragma once

#include "foundation/xml_reader.h"
#include "ticket/nodes.h"

// Builds a ticket's tree from its XML. Fails, with an event, for what is no ticket and for what
// would take too much memory or depth.
class ptTicketReader : public xmlConsumer {
  public:
    static constexpr size_t maxDepth = 256;
    static constexpr size_t maxWeight = size_t{256} << 20;

    // Both are filled while reading: the tree, and the namespaces declared at its root.
    ptTicketReader(ptNode& root, ptVector<const xmlNamespace*>& namespaces)
        : root_(root), namespaces_(namespaces) {}

    // About the bytes that the tree takes.
    size_t weight() const noexcept { return weight_; }

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void*) override;
    uint32_t elementData(std::u16string_view text, void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;

  private:
    ptNode::Owner makeNode(const xmlName_t& element, const xmlAttributes& attributes);
    uint32_t refuse(const char* message, std::u16string_view what) const;
    bool add(size_t weight) noexcept;

    ptNode& root_;
    ptVector<const xmlNamespace*>& namespaces_;
    ptVector<ptNode*> open_;
    cmnString text_;  // of the open value
    size_t weight_ = 0;
};
