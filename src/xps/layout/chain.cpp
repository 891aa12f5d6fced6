// The chain is one table: which stages there are, in which order pages go through them, and when a
// document needs each.
#include "xps/layout/chain.h"

#include <algorithm>

#include "bitmap/consumer.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/sheet.h"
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

struct Row {
    bool (*needed)(const Document& document);
    Stage (*make)(Document& document);
};

template <class Class>
Stage make(Document& document) {
    return std::make_unique<Class>(document);
}

template <uint32_t Id>
bool hasException(const Document& document) {
    if (!document.ticket || !document.configuration.exceptionsEnabled())
        return false;
    const ptTicket::Settings& entries = document.ticket->exceptions();
    return std::any_of(entries.begin(), entries.end(),
                       [](const auto& entry) { return entry->id == Id; });
}

constexpr Row rows[] = {
    {[](const Document&) { return true; }, make<xpsPackage::PageLoad>},
    {hasException<ptIdMediaException>, make<xpsLayoutMediaException>},
    {[](const Document& d) {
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
    {[](const Document& d) { return d.ticket && d.configuration.mirrorImageEnabled(); },
     make<xpsLayoutMirror>},
    {[](const Document& d) { return d.bindingShift; }, make<xpsLayoutBindingShift>},
    {[](const Document& d) { return xpsSelected<ptDocumentMargins>(d.ticket.get()) != nullptr; },
     make<xpsLayoutDocumentMargins>},
    {[](const Document&) { return true; }, make<xpsLayoutOverspray>},
    {[](const Document& d) { return d.reverse; }, make<xpsLayoutReverse>},
    {[](const Document& d) { return d.copies.sent > 1 && d.consumer.hasSmartCollate(); },
     make<xpsPackage::PageSmartCollate>},
    {[](const Document& d) { return d.duplex && d.consumer.hasManualDuplex(); },
     make<xpsLayoutManualDuplex>},
    {[](const Document&) { return true; }, make<xpsPackage::PageSink>},
};

}  // namespace

xpsLayoutChain::xpsLayoutChain(xpsLayoutDocument& document) {
    for (const Row& row : rows)
        if (row.needed(document)) {
            stages_.push_back(row.make(document));
            if (stages_.size() > 1)
                stages_[stages_.size() - 2]->setNext(stages_.back().get());
        }
}

xpsLayoutChain::~xpsLayoutChain() = default;

// --- documents ---

namespace {

constexpr char location[] = "xpsPackage::processDoc";

template <class... Args>
bool report(const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecord, location, format, args...);
    return false;
}

void readTicket(Document& layout) {
    const ptTicket* ticket = layout.ticket.get();
    if (!ticket)
        return;
    const cfgBase& configuration = layout.configuration;
    layout.duplex = ticket->duplexGet();
    layout.reverse = configuration.pageOrderEnabled() && xpsSelected<ptJobPageOrder>(ticket);
    if (const ptBinding* binding = ptBinding::of(*ticket)) {
        layout.bindingShift = configuration.bindingShiftEnabled() && binding->isEdgeBinding();
        if (configuration.bookletEnabled() && binding->id == ptIdDocumentBinding &&
            binding->isBooklet())
            layout.booklet = binding;
    }
    if (configuration.kelCoversEnabled()) {
        layout.frontCover = xpsSelected<ptKelDocumentCoverFront>(ticket);
        layout.backCover = xpsSelected<ptKelDocumentCoverBack>(ticket);
    }
    if (configuration.interleavesEnabled())
        layout.interleaves = xpsSelected<ptDocumentInterleaves>(ticket);
    const ptNUp* nUp = configuration.nUpEnabled() ? ptNUp::of(*ticket) : nullptr;
    layout.nUp = nUp && nUp->pagesPerSheet() > 1 ? nUp : nullptr;
    // A user's usual choice of pages is not meant for the page of errors.
    if (configuration.pageRangesEnabled() && !layout.package.errors)
        layout.ranges = ticket->get<ptDocumentPageRanges>();
}

// Shares the copies out and makes the ticket for the device. False after an event.
bool shareCopies(Document& layout, const xpsDocument& document, const xpsCopies& fromJob) {
    ptTicket* const ticket = layout.ticket.get();
    const ptOwnCopies own = xpsOwnCopies(ticket, layout.configuration, layout.consumer);
    layout.copies = xpsCopiesOfDocument(ticket, own, fromJob);
    if (!ticket)
        return true;
    layout.deviceTicket = ticket->filter(layout.configuration, own);
    if (!layout.deviceTicket)
        return report("Failed to create a filtered ticket for doc; uri: %ls", document.name());
    const uint32_t told = layout.copies.told;
    if (!layout.configuration.printTicketFilterEnabled() ||
        layout.deviceTicket->documentCopiesGet() == told)
        return true;
    layout.deviceTicket = xpsTicketCache::copyOf(layout.deviceTicket.get(), layout.package);
    return layout.deviceTicket->documentCopiesSet(told) ||
           report("Unable to set document copies in filtered ticket");
}

// Lets go of what the package says that this page and all behind it don't need.
bool obeyDiscards(const Document& layout, const xpsPage& page) {
    auto* const discards = dynamic_cast<xpsDiscard*>(layout.package.root.discardControl());
    return !discards || layout.booklet || layout.reverse || discards->pageTest(page);
}

// Sends the pages through the layout, once. `isLast`: no copy will need them again.
bool runPass(Document& layout, xpsDocument& document, bool isLast) {
    if (layout.ranges && layout.ranges->stage() == ptApplicationPage) {
        if (!document.digestAll())
            return report("%ls: Failed to get total page count in document", document.name());
        document.pageRangesApply(*layout.ranges);
    }
    xpsLayoutChain chain(layout);
    while (!layout.consumer.isRedrive()) {
        cmnRef<xpsPage> page;
        if (!document.pageQuery(page))
            return report("%ls: Failed to retrieve page from document", document.name());
        if (!page)
            return !layout.package.cancelled() && chain.flush();
        if (layout.package.cancelled() || (isLast && !obeyDiscards(layout, *page)) ||
            !chain.page(std::move(page)))
            return false;
    }
    return true;
}

}  // namespace

bool xpsPackage::processDoc(xpsConsumer& consumer, xpsDocument& document, ptTicket* jobTicket,
                            ptTicket* debugTicket, const xpsCopies& fromJob, bool isLast) {
    if (cancelled() || !document.digest())
        return false;
    bool failed = false;
    cmnRef<ptTicket> ticket = ptTicket::merge(jobTicket, document.ticket(), &failed);
    if (failed)
        return report("Failed to create a merged print ticket for doc; uri: %ls", document.name());
    ticket = ptTicket::merge(ticket.get(), debugTicket, &failed);
    if (failed)
        return report("Failed to create a merged debug-override ticket for doc; uri: %ls",
                      document.name());

    Document layout{*this, consumer, *configuration, std::move(ticket), debugTicket};
    readTicket(layout);
    if (!shareCopies(layout, document, fromJob))
        return false;
    const xpsCopies& copies = layout.copies;  // become less when there is only one sheet
    for (uint32_t pass = 1; pass <= copies.sent && !consumer.isRedrive(); ++pass) {
        if (!consumer.documentBegin(document.cloneWithTicket(layout.deviceTicket.get()),
                                    copies.told) ||
            !runPass(layout, document, isLast && pass == copies.sent) || !consumer.documentEnd())
            return false;
        document.reread();
    }
    return true;
}
