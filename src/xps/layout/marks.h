#pragma once

#include "xps/layout/exceptions.h"
#include "xps/marks/exceptions.h"

// Stages that put watermarks and overlays on pages; never on those marked xpsPageBlank.

class xpsLayoutWatermark final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;
};

class xpsLayoutOverlay final : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool page(cmnRef<xpsPage> page) override;

  private:
    uint32_t count_ = 0;  // of all pages so far, blank ones included
};

class xpsLayoutWatermarkException final : public xpsLayoutException<ptWatermarkException> {
  public:
    using xpsLayoutException::xpsLayoutException;
    bool page(cmnRef<xpsPage> page) override;
};

class xpsLayoutOverlayException final : public xpsLayoutException<ptOverlayException> {
  public:
    using xpsLayoutException::xpsLayoutException;
    bool page(cmnRef<xpsPage> page) override;
};
