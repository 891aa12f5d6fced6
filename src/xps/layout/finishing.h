#pragma once

#include "bitmap/consumer.h"
#include "xps/layout/stage.h"

// Stages for finished sides.

class xpsLayoutMirror final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};

// Moves the content away from the bound edge, which lies on the other side of a sheet's back.
class xpsLayoutBindingShift final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;

  private:
    bool isBack_ = false;  // the next side
};

// Fits the printable area into the one that the document's margins leave.
class xpsLayoutDocumentMargins final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};

// Enlarges pages that are to run over the edges of their sheets.
class xpsLayoutOverspray final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};

// Drops the sides that the document's page ranges leave out.
class xpsLayoutSideRanges final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;

  private:
    uint32_t count_ = 0;
};

// The last side first.
class xpsLayoutReverse final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
    bool flush() override;

  private:
    xpsSideQueue sides_;
};
