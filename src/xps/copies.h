// Who makes which copies: the one place that decides it.
//
// A ticket may ask for copies of the job, of its documents and of their sheets. The system makes
// copies by sending the same once more, the device makes those that it is told. Copies of a job or
// a document that are not collated are copies of its parts.
#pragma once

#include <cstdint>

class cfgBase;
class ptTicket;
class xpsDevice;
struct ptOwnCopies;

// Of one job, document or sheet.
struct xpsCopies {
    uint32_t sent = 1;   // so often the system sends it
    uint32_t told = 1;   // so many the device makes of it
    uint32_t parts = 1;  // so many there are to be of each of its parts
};

// What the system makes of the copies that the ticket asks for: all that the device doesn't repeat
// and the printer's description doesn't leave to it. The device may change its mind with the begin
// of the job and of each document. Here and below the ticket is the one that holds for the job, the
// document or the sheet; it may be null.
ptOwnCopies xpsOwnCopies(const ptTicket* ticket, const cfgBase& configuration, xpsDevice& device);

xpsCopies xpsCopiesOfJob(const ptTicket* ticket, const ptOwnCopies& own);
// `fromJob`: what the document makes of the job's copies, sent or as copies of its parts.
xpsCopies xpsCopiesOfDocument(const ptTicket* ticket, const ptOwnCopies& own,
                              const xpsCopies& fromJob);
// A document's only sheet gets the copies that the document would have been sent for.
xpsCopies xpsCopiesOfSheet(const ptTicket* ticket, const ptOwnCopies& own,
                           const xpsCopies& document, bool isOnlySheet);
