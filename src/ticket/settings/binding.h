// Binding, stitching, folding and booklets.
#pragma once

#include "foundation/rect.h"
#include "foundation/vector.h"
#include "ticket/settings/option.h"

class cfgBase;

enum ptBindingOption : uint32_t {
    ptBindNone,
    ptBindBale,
    ptBindBottom,
    ptBindLeft,
    ptBindRight,
    ptBindTop,
    ptBindBooklet,
    ptBindEdgeStitchBottom,
    ptBindEdgeStitchLeft,
    ptBindEdgeStitchRight,
    ptBindEdgeStitchTop,
    ptBindFold,
    ptBindJogOffset,
    ptBindTrim,
    ptBindJapaneseBooklet,
};

class ptBinding : public ptOptionSetting {
  public:
    ptBinding(uint32_t id, const ptNode& feature);
    ptBinding(uint32_t id, const ptBinding& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner) {}

    enum Parameter { Gutter, SignaturePages };

    // The document's, else the job's; null when the ticket has neither.
    static const ptBinding* of(const ptTicket& ticket) noexcept;

    bool isBooklet() const noexcept {
        return code() == ptBindBooklet || code() == ptBindJapaneseBooklet;
    }
    // One of the Bind options.
    bool isBind() const noexcept { return code() >= ptBindBottom && code() <= ptBindTop; }
    // Bound or stitched at an edge.
    bool isEdgeBinding() const noexcept {
        return isBind() || (code() >= ptBindEdgeStitchBottom && code() <= ptBindEdgeStitchTop);
    }
    int32_t gutter() const noexcept { return parameter(Gutter).integer(); }  // micrometres
    // Pages of one booklet signature; 0 when the ticket doesn't say.
    int32_t signaturePages() const noexcept { return parameter(SignaturePages).integer(); }

    // The printable area of a side as it is read, moved in by the gutter at the bound edge, which
    // is the opposite one on a sheet's back. Sizes are in 1/96 inch; the ticket is the one that the
    // configuration is asked with.
    cmnRect applyGutter(cfgBase& configuration, ptTicket* ticket, const cmnVec2& pageSize,
                        uint32_t orientation, bool backSide, bool borderless) const;

    // For the device's ticket, once the system binds itself.
    void disableGutter();
    void disable();
};

using ptDocumentBinding = ptSettingOf<ptBinding, ptIdDocumentBinding>;
using ptJobBinding = ptSettingOf<ptBinding, ptIdJobBinding>;
