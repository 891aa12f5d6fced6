/*
 * Pairs the page selection of a document exception with a mark that is read from the same feature
 * node. The base class handles the exception's entries and the mark handles its own, both when
 * reading and when building the node. As with a plain mark, prepare has to run before the mark can
 * be applied.
 */
#pragma once

#include "ticket/settings/exceptions.h"
#include "xps/marks/overlay.h"
#include "xps/marks/watermark.h"

// A watermark or an overlay for some pages of a document. What the mark's own feature would hold
// stands in that of the exception.
template <class Mark, uint32_t Id>
class ptMarkException final : public ptDocumentException {
  public:
    static constexpr uint32_t kind = Id;

    ptMarkException(const ptNode& feature, uint32_t number, ptTicket& ticket)
        : ptDocumentException(Id, feature, number, ticket), mark_(Mark::create(feature)) {}
    // The mark is cloned for the new owner, not shared. The cast relies on Mark's clone returning
    // a Mark.
    ptMarkException(const ptMarkException& source, ptTicket& owner)
        : ptDocumentException(source, owner),
          mark_(static_cast<Mark*>(source.mark_->clone(owner).release())) {}

    void prepare(xpsMarkSources& sources) { mark_->prepare(sources); }
    const Mark& mark() const noexcept { return *mark_; }

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override {
        return std::make_unique<ptMarkException>(*this, owner);
    }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override {
        ptNode::Owner node = ptDocumentException::buildNode(names);
        // Only the children move over; the feature node that the mark built around them is
        // dropped.
        node->takeChildren(*mark_->buildNode(names));
        return node;
    }

  private:
    std::unique_ptr<Mark> mark_;
};

using ptWatermarkException = ptMarkException<ptPageWatermark, ptIdWatermarkException>;
using ptOverlayException = ptMarkException<ptDocumentOverlay, ptIdOverlayException>;
