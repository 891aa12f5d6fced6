#include "xps/package.h"

#include "bitmap/consumer.h"
#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "ticket/settings/job.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"
#include "xps/copies.h"
#include "xps/document.h"
#include "xps/layout/chain.h"
#include "xps/marks/maker.h"
#include "xps/marks/overlay.h"

namespace {

struct BuiltIn {
    const char16_t* name;
    const char16_t* resource;
    uint32_t space;
    uint32_t signature;
    uint32_t channels;
    const char* failure;
};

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

template <class... Args>
bool report(const char* location, const char* format, const Args&... args) {
    return cmnFail(cmnAboutParts, cmnFailed, location, format, args...);
}

}  // namespace

xpsPackage::xpsPackage(opcArchive& archive, cfgBase& configuration, opcPartTable& parts,
                       xmlNamespaceTbl& namespaces, cmnErrorLog* log, cmnProgress* progress)
    : opcPackage(archive, &configuration, parts, namespaces, log, progress),
      marks_(std::make_unique<xpsMarkMaker>(*this)) {
    for (size_t i = 0; i < profiles_.size(); ++i) {
        const BuiltIn& wanted = builtIns[i];
        const auto data = cmnMake<cmnStreamResource>(u"", wanted.resource, u"Profiles");
        opcPartOwner<opcPart> part =
            parts.factory().createStream(wanted.name, data.get(), opcKindProfile, this);
        profiles_[i] = dynamic_cast<xpsProfile*>(part.release());
        if (!profiles_[i])
            cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecordAndThrow, "xpsPackage::xpsPackage",
                             wanted.failure);
        profiles_[i]->setBuiltIn(wanted.space, wanted.signature, wanted.channels);
    }
}

xpsPackage::xpsPackage(opcArchive& archive, opcPartTable& parts, xpsPackage& job)
    : opcPackage(archive, job.configuration, parts, job.namespaces, job.log, job.progress),
      profiles_(job.profiles_) {}

xpsPackage::~xpsPackage() = default;

xpsProfile* xpsPackage::builtInProfile(uint32_t space) {
    for (size_t i = 0; i < profiles_.size(); ++i)
        if (builtIns[i].space == space)
            return profiles_[i];
    return nullptr;
}

bool xpsPackage::process(xpsConsumer& consumer) {
    try {
        if (runJob(consumer))
            return true;
    } catch (const std::exception& failure) {
        cmnReport("xpsPackage::process", failure);
    }
    consumer.reset();
    if (log && log->empty())
        log->addEvent(cmnAboutJob, cmnFailed, cmnRecord, "xpsPackage::process",
                      "Processing of package failed");
    return false;
}

// A ticket that came with the job, beside the package.
cmnRef<ptTicket> xpsPackage::loadTicket(const char16_t* name, cmnStream* stream) {
    opcPartOwner<opcPart> part = parts.factory().createStream(name, stream, opcKindTicket, this);
    auto* ticket = dynamic_cast<ptTicket*>(part.release());
    if (!ticket)
        return nullptr;
    ticket->usedAt(ptScopeJob);
    return ticket->load() ? cmnRef<ptTicket>::share(ticket) : nullptr;
}

bool xpsPackage::runJob(xpsConsumer& consumer) {
    constexpr const char* location = "xpsPackage::process";
    const cfgCreationBlock_t& creation = configuration->creationContext();
    cmnRef<ptTicket> userTicket, debugTicket;
    if (creation.userTicket) {
        // The page of errors reads it a second time, and does without it when it is their cause.
        if (!errors || creation.userTicket->seek(0, cmnFromBegin) == 0)
            userTicket = loadTicket(u"@pt.user", creation.userTicket);
        if (!userTicket && !errors)
            return report(location, "Failed to digest per-user default ticket");
    }
    if (creation.debugTicket) {
        const auto file = cmnMake<cmnFileStream>(creation.debugTicket, cmnRead);
        debugTicket = loadTicket(u"@pt.debug", file.get());
        if (!debugTicket)
            return report(location, "Failed to digest debug-override ticket; nm: %ls",
                          creation.debugTicket);
    }
    if (cancelled() || !digest())
        return false;

    auto& sequence = dynamic_cast<xpsDocumentSeq&>(*root.startPart());
    while (processSeq(consumer, sequence, userTicket.get(), debugTicket.get())) {
        if (!consumer.isRedrive())
            return consumer.prepare();
        sequence.reread();
    }
    return false;
}

bool xpsPackage::processSeq(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* userTicket,
                            ptTicket* debugTicket) {
    constexpr const char* location = "xpsPackage::processSeq";
    if (!sequence.digest())
        return false;

    bool failed = false;
    cmnRef<ptTicket> ticket = ptTicket::merge(userTicket, sequence.ticket(), &failed);
    if (failed)
        return report(location, "Failed to create a merged print ticket for defaults");
    ticket = ptTicket::merge(ticket.get(), debugTicket, &failed);
    if (failed)
        return report(location, "Failed to create a merged print ticket for seq; uri: %ls",
                      sequence.name());
    const auto* overlay = ticket ? ticket->get<ptDocumentOverlay>() : nullptr;
    if (overlay && overlay->mode() == ptOverlayCreate && configuration->overlaysEnabled() &&
        !errors)
        return processOverlay(sequence, *overlay);

    const ptOwnCopies own = xpsOwnCopies(ticket.get(), *configuration, consumer);
    xpsCopies copies = xpsCopiesOfJob(ticket.get(), own);
    cmnRef<ptTicket> deviceTicket;
    if (ticket && !(deviceTicket = ticket->filter(*configuration, own)))
        return report(location, "Failed to create a filtered print ticket for seq; uri: %ls",
                      sequence.name());

    const auto* signatures = ticket && configuration->digitalSignaturesEnabled()
                                 ? ticket->get<ptJobDigSigProcessing>()
                                 : nullptr;
    signaturesCount = signatures && signatures->code() != ptPrintInvalidSignatures;
    if (signaturesCount && !sequence.rereadRelations())
        return false;
    if (signatures && signatures->code() == ptPrintOnlyValidSignatures &&
        validateSignatures() != dsValid)
        return false;
    xpsCopies ofDocuments{.parts = copies.parts};
    // A single document repeats itself, which spares reading it again for each copy of one sheet.
    if (copies.sent > 1 && consumer.hasSmartCollate()) {
        if (!sequence.digestAll())
            return report(location, "Failed to count documents in sequence; uri: %ls",
                          sequence.name());
        if (sequence.count() < 2)
            std::swap(copies.sent, ofDocuments.sent);
    }

    if (!consumer.jobBegin(sequence.cloneWithTicket(deviceTicket.get())))
        return false;
    for (uint32_t left = copies.sent; left && !consumer.isRedrive(); --left) {
        if (!runDocuments(consumer, sequence, ticket.get(), debugTicket, ofDocuments, left == 1))
            return false;
        sequence.reread();
    }
    if (!consumer.jobEnd())
        return false;
    if (signatures && signatures->code() == ptPrintInvalidSignaturesWithErrorReport)
        validateSignatures();  // for its events
    return true;
}

bool xpsPackage::runDocuments(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* ticket,
                              ptTicket* debugTicket, const xpsCopies& copies, bool isLast) {
    const auto* order =
        ticket && configuration->pageOrderEnabled() ? ticket->get<ptJobPageOrder>() : nullptr;
    const bool reverse = order && order->code() == ptOrderReverse;
    while (!consumer.isRedrive()) {
        cmnRef<xpsDocument> document;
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
