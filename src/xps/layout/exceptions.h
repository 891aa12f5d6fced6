#pragma once

#include <map>
#include <vector>

#include "ticket/settings/exceptions.h"
#include "xps/layout/stage.h"

// Stages for what tickets ask for single pages. Pages marked xpsPageBlank pass all of them
// unchanged.

// One stage serves all of the document's exceptions of one class.
template <class Exception, class Stage = xpsSideLayout>
class xpsLayoutException : public Stage {
  public:
    explicit xpsLayoutException(xpsLayoutDocument& document) : Stage(document) {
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
    void change(xpsPage& side) override;

  private:
    std::map<std::pair<const ptMediaType*, const ptInputBin*>, xpsTicketCache> tickets_;
};

// Adds blank sheets before or behind pages; that of a later entry lies nearer to its page. Pages
// that are bound to one sheet already have the blank ones of both around them.
class xpsLayoutBlankException final : public xpsLayoutException<ptBlankException, xpsLayout> {
  public:
    using xpsLayoutException::xpsLayoutException;
    bool sheet(xpsSheet sheet) override;

  private:
    std::map<const ptBlankException*, xpsSheetTickets> tickets_;
};
