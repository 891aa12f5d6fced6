// Settings of the whole job.
#pragma once

#include "ticket/settings/option.h"

enum ptSignaturePolicy : uint32_t {
    ptPrintInvalidSignatures,
    ptPrintInvalidSignaturesWithErrorReport,
    ptPrintOnlyValidSignatures,
};

extern const ptOptions ptSignatureOptions;

using ptJobDigSigProcessing = ptSettingOf<ptOptionOf<ptSignatureOptions>, ptIdJobDigSigProcessing>;

class ptPrinterAddress : public ptElement {
  public:
    ptPrinterAddress(uint32_t id, const ptNode& property);
    ptPrinterAddress(uint32_t id, const ptPrinterAddress& source, ptTicket&)
        : ptElement(id), address_(source.address_) {}

    const cmnString& address() const noexcept { return address_; }  // may be empty

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    cmnString address_;
};

using ptJobQdxPrinterAddress = ptSettingOf<ptPrinterAddress, ptIdJobQdxPrinterAddress>;
