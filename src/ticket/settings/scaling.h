// How a page is fitted to its sheet.
#pragma once

#include "ticket/settings/option.h"

enum ptScalingOption : uint32_t {
    ptScaleNone,
    ptScaleCustom,
    ptScaleCustomSquare,
    ptFitBleedToImageable,
    ptFitContentToImageable,
    ptFitMediaToImageable,
    ptFitMediaToMedia,
    ptFitImageableToImageable,
};
enum ptScaleAlignment : uint32_t {
    ptAlignBottomCenter,
    ptAlignBottomLeft,
    ptAlignBottomRight,
    ptAlignCenter,
    ptAlignLeftCenter,
    ptAlignRightCenter,
    ptAlignTopCenter,
    ptAlignTopLeft,
    ptAlignTopRight,
};

class ptScaling : public ptOptionSetting {
  public:
    ptScaling(uint32_t id, const ptNode& feature);
    ptScaling(uint32_t id, const ptScaling& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner), alignment_(source.alignment_, owner) {}

    enum Parameter { OffsetWidth, OffsetHeight, ScaleWidth, ScaleHeight, Scale };

    uint32_t alignment() const noexcept { return alignment_.code; }  // a ptScaleAlignment
    // Per cent; for ptScaleCustomSquare both are the same. Any number.
    int32_t scaleWidth() const noexcept;
    int32_t scaleHeight() const noexcept;
    // Micrometres.
    int32_t offsetWidth() const noexcept { return parameter(OffsetWidth).integer(); }
    int32_t offsetHeight() const noexcept { return parameter(OffsetHeight).integer(); }

    // For the device's ticket, once the system scales itself.
    void disable();

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    ptChoice alignment_;
};

using ptPageScaling = ptSettingOf<ptScaling, ptIdPageScaling>;
