#pragma once

#include "foundation/vector.h"
#include "ticket/ticket.h"
#include "xps/consumer.h"
#include "xps/page.h"

// Puts the sides of a two-sided document on sheets, one after the other. A side goes on the back of
// the one before it unless it needs other media or has to be a front.
class xpsSidePairing {
  public:
    // Answers the sheet that is ready now, without a front when there is none. `ticket` is what
    // holds for the side.
    xpsSheet add(cmnRef<xpsPage> side, cmnRef<ptTicket> ticket);
    // The last front, when no back has come for it.
    xpsSheet finish() { return {std::move(front_), nullptr}; }
    // A front waits for its back.
    bool isOpen() const noexcept { return static_cast<bool>(front_); }

  private:
    bool takesBack(const xpsPage& side, const ptTicket* ticket) const;

    cmnRef<xpsPage> front_;
    cmnRef<ptTicket> ticket_;
    cmnVec2 size_;
};
