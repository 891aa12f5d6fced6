/*
 * Splits the copies that a ticket asks for between system and device, level by level. The decision
 * who repeats what comes first; the job's result then feeds the document's, and the document's
 * feeds the sheet's.
 */
#include "xps/copies.h"

#include <algorithm>

#include "config/config.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"
#include "xps/consumer.h"

namespace {

// Multiplied in 64 bits and capped, so 100000 times 100000 gives 2147483647 instead of wrapping.
uint32_t multiply(uint32_t a, uint32_t b) {
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{a} * b, INT32_MAX));
}

template <class Collate>
bool collates(const ptTicket* ticket) {
    // A missing ticket or setting counts as not collated.
    const Collate* const setting = ticket ? ticket->get<Collate>() : nullptr;
    return setting && setting->code() == ptCollated;
}

}  // namespace

ptOwnCopies xpsOwnCopies(const ptTicket* ticket, const cfgBase& configuration, xpsDevice& device) {
    // Only a description in XML can leave copies to a device that says nothing of them.
    const bool all = configuration.noXmlConfiguration();
    const bool documents = collates<ptDocumentCollate>(ticket)
                               ? configuration.docCollateEnabled()
                               : configuration.docCopyCountEnabled();
    // Uncollated job copies stay with the system because they turn into copies of the documents. A
    // device that repeats documents or sheets itself overrules the configuration.
    return {.jobs = !collates<ptJobCollate>(ticket) || configuration.jobCollateEnabled(),
            .documents = !device.hasRepeatDoc() && (all || documents),
            .sheets = !device.hasRepeatSheet() && (all || configuration.pageCopyCountEnabled())};
}

xpsCopies xpsCopiesOfJob(const ptTicket* ticket, const ptOwnCopies& own) {
    const uint32_t copies = ticket ? ticket->jobCopiesGet() : 1;
    if (!own.jobs)
        return {.told = copies};
    // Three collated copies send the whole job three times; uncollated, it goes out once and each
    // document owes three.
    return collates<ptJobCollate>(ticket) ? xpsCopies{.sent = copies} : xpsCopies{.parts = copies};
}

xpsCopies xpsCopiesOfDocument(const ptTicket* ticket, const ptOwnCopies& own,
                              const xpsCopies& fromJob) {
    const uint32_t copies = multiply(ticket ? ticket->documentCopiesGet() : 1, fromJob.parts);
    if (!own.documents)
        return {.sent = fromJob.sent, .told = copies};
    // Collated copies multiply the sendings: a job sent twice with three document copies makes
    // six, and the sheets owe nothing more.
    if (collates<ptDocumentCollate>(ticket))
        return {.sent = multiply(fromJob.sent, copies)};
    return {.sent = fromJob.sent, .parts = copies};
}

xpsCopies xpsCopiesOfSheet(const ptTicket* ticket, const ptOwnCopies& own,
                           const xpsCopies& document, bool isOnlySheet) {
    // For an only sheet, sending the document again equals repeating the sheet: a document sent 3
    // times with 2 page copies gives 6. With more sheets, `sent` is left out here.
    const uint32_t ofDocument = multiply(document.parts, isOnlySheet ? document.sent : 1);
    const uint32_t copies = multiply(ticket ? ticket->pageCopiesGet() : 1, ofDocument);
    return own.sheets ? xpsCopies{.sent = copies} : xpsCopies{.told = copies};
}
