// Data that tickets carry for the device module or the printer, and that the system only hands on.
#pragma once

#include "ticket/setting.h"

class ptDeviceData : public ptElement {
  public:
    ptDeviceData(uint32_t id, const ptNode& property);
    ptDeviceData(uint32_t id, const ptDeviceData& source, ptTicket&)
        : ptElement(id), items_(source.items_), type_(source.type_) {}

    // In the order of the ticket.
    const ptVector<cmnString>& items() const noexcept { return *items_; }
    // The items are Base64 text, else plain text.
    bool isBase64() const noexcept { return type_ == Type::Base64; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    enum class Type : uint8_t { Unknown, Text, Base64 };

    ptShared<ptVector<cmnString>> items_;  // shared with copies
    Type type_ = Type::Unknown;
};

using ptDocumentStartPJL = ptSettingOf<ptDeviceData, ptIdDocumentStartPJL>;
using ptDocumentEndPJL = ptSettingOf<ptDeviceData, ptIdDocumentEndPJL>;
using ptDocumentStartCCCmds = ptSettingOf<ptDeviceData, ptIdDocumentStartCCCmds>;
using ptDocumentPageCCCmds = ptSettingOf<ptDeviceData, ptIdDocumentPageCCCmds>;
using ptDocumentTextCCCmds = ptSettingOf<ptDeviceData, ptIdDocumentTextCCCmds>;
using ptDocumentImageCCCmds = ptSettingOf<ptDeviceData, ptIdDocumentImageCCCmds>;
using ptDocumentGraphicsCCCmds = ptSettingOf<ptDeviceData, ptIdDocumentGraphicsCCCmds>;
using ptDocumentEndOCMData = ptSettingOf<ptDeviceData, ptIdDocumentEndOCMData>;
using ptDocumentSheetOCMData = ptSettingOf<ptDeviceData, ptIdDocumentSheetOCMData>;
using ptDocumentStartOCMData = ptSettingOf<ptDeviceData, ptIdDocumentStartOCMData>;
using ptPageOCMData = ptSettingOf<ptDeviceData, ptIdPageOCMData>;
