// The chain is one table: which stages there are, in which order pages go through them, and when a
// document needs each.
#include "xps/layout/chain.h"

#include <algorithm>

#include "ticket/settings/binding.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/sheet.h"
#include "xps/consumer.h"
#include "xps/discard.h"
#include "xps/document.h"
#include "xps/layout/booklet.h"
#include "xps/layout/covers.h"
#include "xps/layout/delivery.h"
#include "xps/layout/duplex.h"
#include "xps/layout/exceptions.h"
#include "xps/layout/finishing.h"
#include "xps/layout/interleave.h"
#include "xps/layout/marks.h"
#include "xps/layout/poster.h"
#include "xps/layout/scale.h"
#include "xps/package.h"

namespace {

using Document = xpsLayoutDocument;
using Stage = std::unique_ptr<xpsLayout>;

// Plain function pointers, so that the table can be a constant; the lambdas in it must not capture
// anything.
struct Row {
    bool (*needed)(const Document& document);
    Stage (*make)(Document& document);
};

// Gives all stages one signature, whatever their class, so that its address fits into a row.
template <class Class>
Stage make(Document& document) {
    return std::make_unique<Class>(document);
}

// True when the document's ticket has at least one exception of that kind. Without a ticket, or
// with exceptions turned off, the stage is left out.
template <uint32_t Id>
bool hasException(const Document& document) {
    if (!document.ticket || !document.configuration.exceptionsEnabled())
        return false;
    const ptTicket::Settings& entries = document.ticket->exceptions();
    return std::any_of(entries.begin(), entries.end(),
                       [](const auto& entry) { return entry->id == Id; });
}

// Pages go through from top to bottom, so moving a row changes what a stage gets to see. The
// loading stage must stay first and the sink last; both are in every chain. Booklet and n-up
// exclude each other by their conditions, since a booklet already puts two pages on a side.
constexpr Row rows[] = {
    {[](const Document&) { return true; }, make<xpsPackage::PageLoad>},
    {hasException<ptIdMediaException>, make<xpsLayoutMediaException>},
    {[](const Document& d) {
         // The watermark has two rows with opposite conditions, around the scaling, so at most one
         // applies. With zoom it is set before the page is scaled and goes through that stage with
         // it; otherwise it is set afterwards.
         return d.configuration.watermarksEnabled() && d.configuration.wmZoomEnabled();
     },
     make<xpsLayoutWatermark>},
    {[](const Document& d) { return d.configuration.scalingEnabled(); }, make<xpsLayoutScale>},
    {[](const Document& d) {
         return d.configuration.watermarksEnabled() && !d.configuration.wmZoomEnabled();
     },
     make<xpsLayoutWatermark>},
    {hasException<ptIdWatermarkException>, make<xpsLayoutWatermarkException>},
    {[](const Document& d) { return d.booklet != nullptr; }, make<xpsLayoutBooklet>},
    {[](const Document& d) { return d.frontCover != nullptr; }, make<xpsLayoutKelCoverFront>},
    {[](const Document& d) { return !d.booklet && d.nUp; }, make<xpsLayoutNUp>},
    {[](const Document& d) { return d.configuration.overlaysEnabled(); }, make<xpsLayoutOverlay>},
    {hasException<ptIdOverlayException>, make<xpsLayoutOverlayException>},
    {hasException<ptIdBlankException>, make<xpsLayoutBlankException>},
    {[](const Document& d) { return d.duplex; }, make<xpsLayoutDuplex>},
    {[](const Document& d) { return d.backCover != nullptr; }, make<xpsLayoutKelCoverBack>},
    {[](const Document&) { return true; }, make<xpsLayoutCsmSideReorder>},
    {[](const Document& d) { return d.interleaves != nullptr; }, make<xpsLayoutInterleave>},
    {[](const Document& d) { return d.configuration.posterEnabled(); }, make<xpsLayoutPoster>},
    {[](const Document& d) { return d.ranges && d.ranges->stage() == ptPrinterImpression; },
     make<xpsLayoutSideRanges>},
    {[](const Document& d) { return d.configuration.mirrorImageEnabled(); }, make<xpsLayoutMirror>},
    {[](const Document& d) { return d.bindingShift; }, make<xpsLayoutBindingShift>},
    {[](const Document& d) { return xpsSelected<ptDocumentMargins>(d.ticket.get()) != nullptr; },
     make<xpsLayoutDocumentMargins>},
    {[](const Document&) { return true; }, make<xpsLayoutOverspray>},
    {[](const Document& d) { return d.reverse; }, make<xpsLayoutReverse>},
    {[](const Document& d) { return d.copies.sent > 1 && d.consumer.device.hasSmartCollate(); },
     make<xpsPackage::PageSmartCollate>},
    {[](const Document& d) { return d.duplex && d.consumer.device.hasManualDuplex(); },
     make<xpsLayoutManualDuplex>},
    {[](const Document&) { return true; }, make<xpsPackage::PageSink>},
};

}  // namespace

// Makes the needed stages in the order of the table and links each to the one behind it. If only
// the first, third and last rows applied, the first would lead to the third and that to the last,
// which gets no successor.
xpsLayoutChain::xpsLayoutChain(xpsLayoutDocument& document) {
    for (const Row& row : rows)
        if (row.needed(document)) {
            // A row is asked only after the stages above it have been made, so it sees the
            // document as their constructors have left it.
            stages_.push_back(row.make(document));
            // The first stage has no predecessor, and size() - 2 would wrap around. The links are
            // bare pointers; the stages themselves belong to stages_.
            if (stages_.size() > 1)
                stages_[stages_.size() - 2]->setNext(stages_.back().get());
        }
}

xpsLayoutChain::~xpsLayoutChain() = default;
