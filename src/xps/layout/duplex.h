#pragma once

#include "bitmap/consumer.h"
#include "xps/layout/stage.h"

// Puts two sides on each sheet. A side that doesn't go on the back of the one before it, because it
// needs other media or has to be a front, makes that one get a blank back.
class xpsLayoutDuplex final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool flushHeld();

    cmnRef<xpsPage> held_;  // a front that waits for its back
    cmnRef<ptTicket> heldTicket_;
    cmnVec2 heldSize_;
    bool passed_ = false;  // a sheet has left
};

// For printers whose sheets are turned by hand: first all fronts, then all backs.
class xpsLayoutManualDuplex final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool isBack_ = false;  // the next page
    xpsSideQueue fronts_;
    xpsSideQueue backs_;
    xpsTicketCache binTickets_;
};

// Lets the device choose the order of the sides.
class xpsLayoutCsmSideReorder final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    xpsSideQueue sides_;
};

// Takes the next side out of a queue, from its end when told so.
cmnRef<xpsPage> xpsTakeSide(xpsSideQueue& sides, bool last);
