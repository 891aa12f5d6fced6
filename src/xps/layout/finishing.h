#pragma once

#include "xps/layout/pairing.h"
#include "xps/layout/stage.h"

// Stages for finished sides.

class xpsLayoutMirror final : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;
    void change(xpsPage& side) override;
};

// Moves the content away from the bound edge, which lies on the other side of a sheet's back.
class xpsLayoutBindingShift final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;

  private:
    void shift(xpsPage& side, bool isBack);
};

// Fits the printable area into the one that the document's margins leave.
class xpsLayoutDocumentMargins final : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;
    void change(xpsPage& side) override;
};

// Enlarges pages that are to run over the edges of their sheets.
class xpsLayoutOverspray final : public xpsSideLayout {
  public:
    using xpsSideLayout::xpsSideLayout;
    void change(xpsPage& side) override;
};

// Drops the sides that the document's page ranges leave out. The others move up.
class xpsLayoutSideRanges final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    uint32_t count_ = 0;
    xpsSidePairing pairing_;
};

// The last side first.
class xpsLayoutReverse final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    xpsSheetQueue sheets_;
};
