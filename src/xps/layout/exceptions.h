#pragma once

#include <map>
#include <span>
#include <vector>

#include "ticket/settings/exceptions.h"
#include "xps/layout/stage.h"

// Stages for what tickets ask for single pages. Pages marked xpsPageBlank pass all of them
// unchanged.

// One stage serves all of the document's exceptions of one class.
template <class Exception>
class xpsLayoutException : public xpsLayout {
  public:
    explicit xpsLayoutException(xpsLayoutDocument& document) : xpsLayout(document) {
        for (const auto& entry : document.ticket->exceptions())
            if (entry->id == Exception::kind)
                entries_.push_back(static_cast<const Exception*>(entry.get()));
    }

  protected:
    // Those for the page, in the order of the ticket.
    std::vector<const Exception*> entriesFor(const xpsPage& page) const {
        std::vector<const Exception*> found;
        if (!page.has(xpsPageBlank))
            for (const Exception* entry : entries_)
                if (entry->pageTest(page.number()))
                    found.push_back(entry);
        return found;
    }

  private:
    std::vector<const Exception*> entries_;
};

// Gives pages another media type and input bin; their size stays. Later entries win.
class xpsLayoutMediaException final : public xpsLayoutException<ptMediaException> {
  public:
    using xpsLayoutException::xpsLayoutException;
    bool page(cmnRef<xpsPage> page) override;

  private:
    std::map<std::pair<const ptMediaType*, const ptInputBin*>, xpsTicketCache> tickets_;
};

// Adds blank sheets before or behind pages; that of a later entry lies nearer to its page.
class xpsLayoutBlankException final : public xpsLayoutException<ptBlankException> {
  public:
    using xpsLayoutException::xpsLayoutException;
    bool page(cmnRef<xpsPage> page) override;

  private:
    struct BlankSheet {
        cmnVec2 size;
        cmnRef<ptTicket> ticket;
    };
    // Passes the sides on, with the blank sheets of all of them around them.
    bool surround(std::span<cmnRef<xpsPage>> sides);
    BlankSheet blankFor(const xpsPage& page, const ptBlankException& entry);

    cmnRef<xpsPage> coverFront_;  // waits for its back: nothing gets between the two
    std::map<const ptBlankException*, xpsSheetTickets> tickets_;
};
