#pragma once

#include <vector>

#include "xps/layout/pairing.h"
#include "xps/layout/stage.h"

// Puts two sides on each sheet. A front for which there is no back gets a blank one. Sheets that an
// earlier stage has made stay as they are.
class xpsLayoutDuplex final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    bool passReady(xpsSheet sheet);

    xpsSidePairing pairing_;
    bool passed_ = false;  // a sheet has left
};

// For printers whose sheets are turned by hand: first all fronts, then all backs, each as a sheet
// of one side. As many backs as fronts come, so that each gets behind its own front.
class xpsLayoutManualDuplex final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    void matchCopies(const xpsPage& front, xpsPage& back);
    bool passSides(std::vector<cmnRef<xpsPage>>& sides, bool lastFirst);

    std::vector<cmnRef<xpsPage>> fronts_;  // only those that come last first
    std::vector<cmnRef<xpsPage>> backs_;
};

// Lets the device choose the order of the sides.
class xpsLayoutCsmSideReorder final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    xpsSheetQueue sheets_;
};
