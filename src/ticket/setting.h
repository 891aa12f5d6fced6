// What every setting of a ticket has in common. A setting is an entry of the ticket that the system
// understands, held as plain values in place of markup.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "foundation/memory.h"
#include "ticket/nodes.h"

class ptTicket;

// The kinds of entries, which are also the slots that a ticket keeps its settings in.
enum ptElementId : uint32_t {
    ptIdDocumentBinding,
    ptIdDocumentCollate,
    ptIdDocumentCopiesAllPages,
    ptIdDocumentCoverBack,
    ptIdDocumentCoverFront,
    ptIdDocumentPageRanges,
    ptIdDocumentDuplex,
    ptIdDocumentNUp,
    ptIdDocumentInterleaves,
    ptIdDocumentInputBin,
    ptIdDocumentOverlay,
    ptIdDocumentOutputBin,
    ptIdDocumentMargins,
    ptIdJobBinding,
    ptIdJobCollate,
    ptIdJobCopiesAllDocuments,
    ptIdJobDuplex,
    ptIdJobInputBin,
    ptIdJobNUp,
    ptIdJobPageOrder,
    ptIdJobQdxPrinterAddress,
    ptIdJobDigSigProcessing,
    ptIdJobOutputBin,
    ptIdPageBlackText,
    ptIdPageCopies,
    ptIdPageDeviceFontSub,
    ptIdPageForceFront,
    ptIdPageInputBin,
    ptIdPageOutputBin,
    ptIdPageMediaSize,
    ptIdPageMediaType,
    ptIdPageOrientation,
    ptIdPageOutputColor,
    ptIdPagePoster,
    ptIdPageResolution,
    ptIdPageScaling,
    ptIdPageWatermark,
    ptIdPageSourceColorProfile,
    ptIdPageDeviceColorSpaceUsage,
    ptIdPageDestinationColorProfile,
    ptIdPageBlendColorSpace,
    ptIdPageBorderless,
    ptIdPageMirrorImage,
    ptIdPageRotate180,
    ptIdMediaException,  // exceptions stand in a list of their own, not in slots
    ptIdBlankException,
    ptIdWatermarkException,
    ptIdOverlayException,
    ptIdPageNegativeImage,
    ptIdPsDocFormat,
    ptIdPsDocContrast,
    ptIdPsDocBrightness,
    ptIdPsDocHalftoneFrequency,
    ptIdPsDocHalftoneAngle,
    ptIdPsDocControlD,
    ptIdPsDocErrorPage,
    ptIdDocumentStartPJL,
    ptIdDocumentEndPJL,
    ptIdDocumentStartCCCmds,
    ptIdDocumentPageCCCmds,
    ptIdDocumentTextCCCmds,
    ptIdDocumentImageCCCmds,
    ptIdDocumentGraphicsCCCmds,
    ptIdDocumentEndOCMData,
    ptIdDocumentSheetOCMData,
    ptIdDocumentStartOCMData,
    ptIdPageOCMData,
    ptIdCount,
    ptIdNone = ptIdCount + 1,  // not an entry that the system knows
};

// Whether entries of that kind stand in the list of exceptions.
constexpr bool ptIsException(uint32_t id) noexcept {
    return id >= ptIdMediaException && id <= ptIdOverlayException;
}

// Constructors read the entry's node, which they leave as it is, and throw a ptException when they
// refuse it. Copies belong to another ticket, whose parameters they use: those of the same names,
// which are copied along when that ticket has none.
class ptElement : public cmnHeapObject {
  public:
    explicit ptElement(uint32_t id) noexcept : id(id) {}
    ptElement(const ptElement&) = delete;
    ptElement& operator=(const ptElement&) = delete;
    virtual ~ptElement() = default;

    virtual std::unique_ptr<ptElement> clone(ptTicket& owner) const = 0;
    // The selected option; empty for settings that have none.
    virtual xmlName_t optionName(const xmlNamespaceTbl&) const { return {}; }
    // The setting as markup. Null when it has none of its own, because the parameter that holds it
    // stands in the ticket. Throws when it cannot be built.
    virtual ptNode::Owner buildNode(const xmlNamespaceTbl& names) const = 0;

    // The name that the entry has in tickets, without the number of an exception.
    ptWord name() const noexcept;

    const uint32_t id;  // a ptElementId; ptIdNone for settings inside others
};

// A family of settings in one of its slots. Families are constructed from (id, node) when a ticket
// is read and from (id, source, owner) when a setting of the family is copied.
template <class Family, uint32_t Id>
class ptSettingOf final : public Family {
  public:
    static constexpr uint32_t slot = Id;

    template <class... Args>
    explicit ptSettingOf(Args&&... args) : Family(Id, std::forward<Args>(args)...) {}

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override {
        return std::make_unique<ptSettingOf>(static_cast<const Family&>(*this), owner);
    }
};
