#pragma once

#include <array>

#include "xps/layout/stage.h"
#include "xps/package.h"

// The first stage: loads what a page is related to, and as much of its markup as the layout needs.
// A user's usual orientation is no choice for this document: it holds for pages of that form, and
// all others lie as they would without it.
class xpsPackage::PageLoad final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;

  private:
    void orient(xpsPage& page);

    std::array<xpsTicketCache, 2> tickets_;  // of turned pages: upright and wide ones
};

// Finds out whether a document that is to be repeated has only one sheet. Then it is not: the sheet
// gets the copies.
class xpsPackage::PageSmartCollate final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    xpsSheet first_;
    bool passed_ = false;  // there is more than one sheet
};

// The last stage: settles who makes the copies of each sheet, and hands its sides to the consumer.
class xpsPackage::PageSink final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override { return true; }

  private:
    void setDeviceTicket(xpsPage& page, const ptOwnCopies& own, uint32_t copies);
    cmnRef<ptTicket> getCopyCountTicket(cmnRef<ptTicket> ticket, uint32_t copies);
    bool deliverSide(cmnRef<xpsPage>& side, uint32_t copies, bool last);

    xpsTicketCache copyTickets_;  // all ask for the same copies:
    uint32_t copyTicketsAsk_ = 0;
};
