/*
 * Runs a print job from the digested package to the consumer. Control goes from process() through
 * runJob(), processSeq(), runDocuments() and processDoc() to runPass(), which feeds the pages of
 * one document to a layout chain. On the way down the tickets are merged level by level, and the
 * copies are split into passes made here and counts told to the device. In these methods false
 * ends the whole job, while a consumer that wants a redrive makes the loops end early with true,
 * so that runJob() can start over.
 */
#include "xps/package.h"

#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/job.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"
#include "xps/consumer.h"
#include "xps/copies.h"
#include "xps/discard.h"
#include "xps/document.h"
#include "xps/layout/chain.h"
#include "xps/marks/maker.h"
#include "xps/marks/overlay.h"

namespace {

// One row for each profile that the constructor loads. `failure` is the text of the event when
// that row can't be loaded.
struct BuiltIn {
    const char16_t* name;
    const char16_t* resource;
    uint32_t space;
    uint32_t signature;
    uint32_t channels;
    const char* failure;
};

// The order matters: row i describes profiles_[i], and builtInProfile() relies on that. The table
// must have as many rows as that array has slots. The two gray rows share signature and channel
// count, so only `space` tells them apart; CMYK is found under pntSpaceNone.
constexpr BuiltIn builtIns[] = {
    {u"@icc.srgb", u"sRGB.icm", pntSpaceSrgb, xpsSignature("sRGB"), 3,
     "Failed to create sRGB profile"},
    {u"@icc.scrgb", u"scRGB.icm", pntSpaceScrgb, xpsSignature("RGBd"), 3,
     "Failed to create scRGB profile"},
    {u"@icc.cmyk", u"swop.icm", pntSpaceNone, xpsSignature("CMYK"), 4,
     "Failed to create CMYK profile"},
    {u"@icc.sgray", u"sGray.icm", pntSpaceSgray, xpsSignature("GRAY"), 1,
     "Failed to create sGray profile"},
    {u"@icc.scgray", u"scGray.icm", pntSpaceScgray, xpsSignature("GRAY"), 1,
     "Failed to create scGray profile"},
};

// Records the event and hands back the value of cmnFail(), so that a caller can fail in one
// statement: `return report(...)`.
template <class... Args>
bool report(const char* location, const char* format, const Args&... args) {
    return cmnFail(cmnAboutParts, cmnFailed, location, format, args...);
}

// A missing ticket counts as one that names no orientation.
bool namesOrientation(const ptTicket* ticket) {
    return ticket && ticket->get<ptPageOrientation>();
}

}  // namespace

xpsPackage::xpsPackage(opcArchive& archive, cfgBase& configuration, opcPartTable& parts,
                       xmlNamespaceTbl& namespaces, cmnErrorLog* log, cmnProgress* progress)
    : opcPackage(archive, &configuration, parts, namespaces, log, progress),
      marks_(std::make_unique<xpsMarkMaker>(*this)) {
    // Each profile is made through the table's part factory, like any other part, but its data
    // comes from a resource of the program and not from the archive.
    for (size_t i = 0; i < profiles_.size(); ++i) {
        const BuiltIn& wanted = builtIns[i];
        const auto data = cmnMake<cmnStreamResource>(u"", wanted.resource, u"Profiles");
        opcPartOwner<opcPart> part =
            parts.factory().createStream(wanted.name, data.get(), opcKindProfile, this);
        // The owner lets go here, and profiles_ keeps a bare pointer. The cast gives null both for
        // a part that could not be made and for one of another type.
        profiles_[i] = dynamic_cast<xpsProfile*>(part.release());
        // This throws, so a package whose constructor has finished has all its profiles, and
        // builtInProfile() needs no check for an empty slot.
        if (!profiles_[i])
            cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecordAndThrow, "xpsPackage::xpsPackage",
                             wanted.failure);
        profiles_[i]->setBuiltIn(wanted.space, wanted.signature, wanted.channels);
    }
}

// Takes over the pointers to the job's profiles instead of loading them again. marks_ stays null,
// and so settingMaker() returns null for an overlay.
xpsPackage::xpsPackage(opcArchive& archive, opcPartTable& parts, xpsPackage& job)
    : opcPackage(archive, job.configuration, parts, job.namespaces, job.log, job.progress),
      profiles_(job.profiles_) {}

// Frees the mark maker but not the profiles, which are bare pointers here.
xpsPackage::~xpsPackage() = default;

// Finds the row by its space and returns the profile at the same index. A space without a row,
// such as pntSpaceDevice, gives null.
xpsProfile* xpsPackage::builtInProfile(uint32_t space) {
    for (size_t i = 0; i < profiles_.size(); ++i)
        if (builtIns[i].space == space)
            return profiles_[i];
    return nullptr;
}

// A false result and a standard exception end the same way: the consumer is reset, so it must cope
// with a reset at any point, even before jobBegin().
bool xpsPackage::process(xpsConsumer& consumer) {
    try {
        if (runJob(consumer))
            return true;
    } catch (const std::exception& failure) {
        cmnReport("xpsPackage::process", failure);
    }
    consumer.reset();
    // The general event is added only when nothing else was logged, for example when the consumer
    // just refused a page. Otherwise the log already has an event, and this one would add nothing.
    if (log && log->empty())
        log->addEvent(cmnAboutJob, cmnFailed, cmnRecord, "xpsPackage::process",
                      "Processing of package failed");
    return false;
}

// A ticket that came with the job, beside the package.
cmnRef<ptTicket> xpsPackage::loadTicket(const char16_t* name, cmnStream* stream) {
    // The result is null when the factory gives no ticket part or when the ticket doesn't load.
    // The caller decides whether that ends the job.
    opcPartOwner<opcPart> part = parts.factory().createStream(name, stream, opcKindTicket, this);
    auto* ticket = dynamic_cast<ptTicket*>(part.release());
    if (!ticket)
        return nullptr;
    ticket->usedAt(ptScopeJob);
    return ticket->load() ? cmnRef<ptTicket>::share(ticket) : nullptr;
}

// Loads the tickets from beside the package before it digests the package itself, then repeats the
// sequence for as long as the consumer asks for a redrive.
bool xpsPackage::runJob(xpsConsumer& consumer) {
    constexpr const char* location = "xpsPackage::process";
    const cfgCreationBlock_t& creation = configuration->creationContext();
    cmnRef<ptTicket> userTicket, debugTicket;
    if (creation.userTicket) {
        // The page of errors reads it a second time, and does without it when it is their cause.
        if (!errors || creation.userTicket->seek(0, cmnFromBegin) == 0)
            userTicket = loadTicket(u"@pt.user", creation.userTicket);
        // For the page of errors a user ticket that can't be read is just left out. A bad debug
        // ticket, below, ends the job in either case.
        if (!userTicket && !errors)
            return report(location, "Failed to digest per-user default ticket");
    }
    if (creation.debugTicket) {
        // The stream lives to the end of this block, and loadTicket() has loaded the ticket by
        // then.
        const auto file = cmnMake<cmnFileStream>(creation.debugTicket, cmnRead);
        debugTicket = loadTicket(u"@pt.debug", file.get());
        if (!debugTicket)
            return report(location, "Failed to digest debug-override ticket; nm: %ls",
                          creation.debugTicket);
    }
    if (cancelled() || !digest())
        return false;

    // A start part of another type makes this cast throw, which process() turns into a failed job.
    auto& sequence = dynamic_cast<xpsDocumentSeq&>(*root.startPart());
    // True from processSeq() means either that the job is complete or that the consumer wants it
    // again. Only a run that ends without a redrive gets to prepare().
    while (processSeq(consumer, sequence, userTicket.get(), debugTicket.get())) {
        if (!consumer.isRedrive())
            return consumer.prepare();
        // Without this the next run would go on behind the documents that were already queried.
        sequence.reread();
    }
    return false;
}

// Settles all that holds for the whole job before jobBegin(): the merged ticket, overlay, copies
// and signatures. A failure up to there means that the consumer has not seen any of the job.
bool xpsPackage::processSeq(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* userTicket,
                            ptTicket* debugTicket) {
    constexpr const char* location = "xpsPackage::processSeq";
    if (!sequence.digest())
        return false;

    bool failed = false;
    // The second ticket wins where both have a setting: 7 page copies from the user and 2 from the
    // sequence give 2. A null result without `failed` is no error; there is just no ticket, so the
    // code below tests for it.
    cmnRef<ptTicket> ticket = ptTicket::merge(userTicket, sequence.ticket(), &failed);
    if (failed)
        return report(location, "Failed to create a merged print ticket for defaults");
    // The debug ticket goes last, so that it overrides both others.
    ticket = ptTicket::merge(ticket.get(), debugTicket, &failed);
    if (failed)
        return report(location, "Failed to create a merged print ticket for seq; uri: %ls",
                      sequence.name());
    // Must look at the three tickets one by one, since the merged one no longer tells where its
    // orientation came from.
    usualOrientation_ = namesOrientation(userTicket) && !namesOrientation(sequence.ticket()) &&
                        !namesOrientation(debugTicket);
    // Creating an overlay replaces printing. It returns before jobBegin(), so the consumer gets no
    // pages, and the page of errors never becomes an overlay.
    const auto* overlay = ticket ? ticket->get<ptDocumentOverlay>() : nullptr;
    if (overlay && overlay->mode() == ptOverlayCreate && configuration->overlaysEnabled() &&
        !errors)
        return processOverlay(sequence, *overlay);

    // The same `own` goes into the split of the copies and into the filter for the device's
    // ticket, so both follow one decision about who makes them.
    const ptOwnCopies own = xpsOwnCopies(ticket.get(), *configuration, consumer.device);
    xpsCopies copies = xpsCopiesOfJob(ticket.get(), own);
    cmnRef<ptTicket> deviceTicket;
    if (ticket && !(deviceTicket = ticket->filter(*configuration, own)))
        return report(location, "Failed to create a filtered print ticket for seq; uri: %ls",
                      sequence.name());

    const auto* signatures = ticket && configuration->digitalSignaturesEnabled()
                                 ? ticket->get<ptJobDigSigProcessing>()
                                 : nullptr;
    // Can be set only now that the ticket is merged. The sequence was digested before that, so its
    // relations are read once more with the flag in place.
    signaturesCount = signatures && signatures->code() != ptPrintInvalidSignatures;
    if (signaturesCount && !sequence.rereadRelations())
        return false;
    // Must stay ahead of jobBegin(): a job with a bad signature may not send a single page under
    // this option.
    if (signatures && signatures->code() == ptPrintOnlyValidSignatures &&
        validateSignatures() != dsValid)
        return false;
    xpsCopies ofDocuments{.parts = copies.parts};
    // A single document repeats itself, which spares reading it again for each copy of one sheet.
    if (copies.sent > 1 && consumer.device.hasSmartCollate()) {
        // The number of documents is known only after the whole sequence has been read.
        if (!sequence.digestAll())
            return report(location, "Failed to count documents in sequence; uri: %ls",
                          sequence.name());
        // Moves the repetition from the job to its document. With 2 collated job copies of one
        // document, the job is then sent once and the document twice; if it proves to be one
        // sheet, processDoc() can leave even that to the device.
        if (sequence.count() < 2)
            std::swap(copies.sent, ofDocuments.sent);
    }

    // The ticket goes into a clone, so the sequence keeps its own one for a further run.
    if (!consumer.jobBegin(sequence.cloneWithTicket(deviceTicket.get())))
        return false;
    // `left` counts down so that the value 1 marks the last copy, behind which nothing of the
    // package is needed again.
    for (uint32_t left = copies.sent; left && !consumer.isRedrive(); --left) {
        if (!runDocuments(consumer, sequence, ticket.get(), debugTicket, ofDocuments, left == 1))
            return false;
        sequence.reread();
    }
    // Reached after a redrive too, so the consumer sees a closed job before it gets the next one.
    if (!consumer.jobEnd())
        return false;
    if (signatures && signatures->code() == ptPrintInvalidSignaturesWithErrorReport)
        validateSignatures();  // for its events
    return true;
}

// True when the documents have run out or the consumer wants a redrive, false when the job must
// stop. `reverse` turns only the order of the documents; that of the pages is turned in the
// layout.
bool xpsPackage::runDocuments(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* ticket,
                              ptTicket* debugTicket, const xpsCopies& copies, bool isLast) {
    const auto* order =
        ticket && configuration->pageOrderEnabled() ? ticket->get<ptJobPageOrder>() : nullptr;
    const bool reverse = order && order->code() == ptOrderReverse;
    while (!consumer.isRedrive()) {
        cmnRef<xpsDocument> document;
        // False is a failure. The end of the sequence is true with a null document.
        if (!sequence.documentQuery(document, reverse))
            return report("xpsPackage::processSeq",
                          "Failed to query document in sequence; uri: %ls", sequence.name());
        if (!document)
            return true;
        if (!processDoc(consumer, *document, ticket, debugTicket, copies, isLast))
            return false;
    }
    return true;
}

// ------------------------------------------------------------------------------ one document

namespace {

using Document = xpsLayoutDocument;

constexpr char kDocument[] = "xpsPackage::processDoc";

// Copies into the layout what the ticket asks for, nearly all of it only where the configuration
// lets this system do it. Without a ticket the layout keeps its defaults.
void readTicket(Document& layout) {
    const ptTicket* ticket = layout.ticket.get();
    if (!ticket)
        return;
    const cfgBase& configuration = layout.configuration;
    layout.duplex = ticket->duplexGet();
    layout.reverse = configuration.pageOrderEnabled() && xpsSelected<ptJobPageOrder>(ticket);
    if (const ptBinding* binding = ptBinding::of(*ticket)) {
        layout.bindingShift = configuration.bindingShiftEnabled() && binding->isEdgeBinding();
        // A booklet counts only when the binding is the document's own setting. The shift for an
        // edge binding has no such condition.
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
    // One page on a sheet is no N-up at all, so it is treated like a missing setting.
    layout.nUp = nUp && nUp->pagesPerSheet() > 1 ? nUp : nullptr;
    // A user's usual choice of pages is not meant for the page of errors.
    if (configuration.pageRangesEnabled() && !layout.package.errors)
        layout.ranges = ticket->get<ptDocumentPageRanges>();
}

// Shares the copies out and makes the ticket for the device. False after an event.
bool shareCopies(Document& layout, const xpsDocument& document, const xpsCopies& fromJob) {
    ptTicket* const ticket = layout.ticket.get();
    // Worked out anew for each document, because its own ticket may change the copies or the
    // collation.
    const ptOwnCopies own = xpsOwnCopies(ticket, layout.configuration, layout.consumer.device);
    layout.copies = xpsCopiesOfDocument(ticket, own, fromJob);
    if (!ticket)
        return true;
    layout.deviceTicket = ticket->filter(layout.configuration, own);
    if (!layout.deviceTicket)
        return report(kDocument, "Failed to create a filtered ticket for doc; uri: %ls",
                      document.name());
    // The number that documentBegin() is told. The filtered ticket must not name another one, or
    // the device would get two answers.
    const uint32_t told = layout.copies.told;
    if (!layout.configuration.printTicketFilterEnabled() ||
        layout.deviceTicket->documentCopiesGet() == told)
        return true;
    // The count is set on a copy, which leaves the ticket that filter() returned as it was.
    layout.deviceTicket = xpsTicketCache::copyOf(layout.deviceTicket.get(), layout.package);
    return layout.deviceTicket->documentCopiesSet(told) ||
           report(kDocument, "Unable to set document copies in filtered ticket");
}

// Lets go of what the package says that this page and all behind it don't need.
bool obeyDiscards(const Document& layout, const xpsPage& page) {
    // Booklets and reversed documents don't print in reading order, so a page that comes in may
    // still need what the package says can go. Discards are then left alone.
    auto* const discards = dynamic_cast<xpsDiscard*>(layout.package.root.discardControl());
    return !discards || layout.booklet || layout.reverse || discards->pageTest(page);
}

// Sends the pages through the layout, once. `isLast`: no copy will need them again.
bool runPass(Document& layout, xpsDocument& document, bool isLast) {
    // Ranges of this stage are applied to the document before the first page is queried, which
    // takes the full page count. Those of another stage stay in the layout's `ranges`.
    if (layout.ranges && layout.ranges->stage() == ptApplicationPage) {
        if (!document.digestAll())
            return report(kDocument, "%ls: Failed to get total page count in document",
                          document.name());
        document.pageRangesApply(*layout.ranges);
    }
    // Each pass has a chain of its own, so no page that one copy left waiting can slip into the
    // next.
    xpsLayoutChain chain(layout);
    while (!layout.consumer.isRedrive()) {
        cmnRef<xpsPage> page;
        if (!document.pageQuery(page))
            return report(kDocument, "%ls: Failed to retrieve page from document", document.name());
        // The end of the document: flush() sends what the chain still holds, unless the job was
        // cancelled meanwhile.
        if (!page)
            return !layout.package.cancelled() && chain.flush();
        // The order counts: chain.page() takes the page away, so the discards must look at it
        // first.
        if (layout.package.cancelled() || (isLast && !obeyDiscards(layout, *page)) ||
            !chain.page(std::move(page)))
            return false;
    }
    // A redrive leaves without a flush, since all pages will come again.
    return true;
}

}  // namespace

// Merges the document's ticket, fills the layout from it and sends the document as often as
// shareCopies() found.
bool xpsPackage::processDoc(xpsConsumer& consumer, xpsDocument& document, ptTicket* jobTicket,
                            ptTicket* debugTicket, const xpsCopies& fromJob, bool isLast) {
    if (cancelled() || !document.digest())
        return false;
    bool failed = false;
    // The document wins over the job: with 3 copies from the job and 1 from the document, it is
    // printed once.
    cmnRef<ptTicket> ticket = ptTicket::merge(jobTicket, document.ticket(), &failed);
    if (failed)
        return report(kDocument, "Failed to create a merged print ticket for doc; uri: %ls",
                      document.name());
    // The job's ticket already contains the debug settings, but the document's ticket has just
    // been laid over them. A second merge puts them back on top.
    ticket = ptTicket::merge(ticket.get(), debugTicket, &failed);
    if (failed)
        return report(kDocument,
                      "Failed to create a merged debug-override ticket for doc; uri: %ls",
                      document.name());

    // One layout serves all passes, so isOneSheet, once found, also ends the loop below. `ticket`
    // is empty from here on; use layout.ticket.
    Document layout{*this, consumer, *configuration, std::move(ticket), debugTicket};
    readTicket(layout);
    layout.usualOrientation = usualOrientation_ && !namesOrientation(document.ticket());
    if (!shareCopies(layout, document, fromJob))
        return false;
    // What turns out to be one sheet is sent once: the sheet gets the copies.
    for (uint32_t left = layout.copies.sent; left && !layout.isOneSheet && !consumer.isRedrive();
         --left) {
        // With 3 copies to send and a page that turns out to be a single sheet, the first pass
        // gives that sheet all 3 and the loop ends. Discards are obeyed only in the last pass of
        // the last job copy.
        if (!consumer.documentBegin(document.cloneWithTicket(layout.deviceTicket.get()),
                                    layout.copies.told) ||
            !runPass(layout, document, isLast && left == 1) || !consumer.documentEnd())
            return false;
        document.reread();
    }
    return true;
}
