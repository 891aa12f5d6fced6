#pragma once

#include "xps/layout/stage.h"
#include "xps/package.h"

// The first stage: loads what a page is related to, and as much of its markup as the layout needs.
class xpsPackage::PageLoad final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};

// Finds out whether a document that is to be repeated has only one sheet. Then it is not: the sheet
// gets the copies.
class xpsPackage::PageSmartCollate final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool passSheet();

    cmnRef<xpsPage> front_;
    cmnRef<xpsPage> back_;
    bool passed_ = false;  // there is more than one sheet
};

// The last stage: puts the sides of each sheet together, settles who makes the copies of it, and
// hands the pages to the consumer.
class xpsPackage::PageSink final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    bool deliver(cmnRef<xpsPage> front, cmnRef<xpsPage> back);
    void setDeviceTicket(xpsPage& page, uint32_t copies);
    cmnRef<ptTicket> getCopyCountTicket(cmnRef<ptTicket> ticket, uint32_t copies);
    bool deliverSide(cmnRef<xpsPage>& side, bool last);

    cmnRef<xpsPage> front_;  // of a two-sided sheet, waits for the back
    xpsTicketCache copyTickets_;
};
