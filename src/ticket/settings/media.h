// What a page is printed on: the size and type of its sheet, and the bin that it comes from. All
// three stand in tickets as settings of their own and inside covers, interleaves and exceptions.
#pragma once

#include <array>
#include <optional>

#include "ticket/setting.h"

class ptMediaSize : public ptElement {
  public:
    ptMediaSize(uint32_t id, const ptNode& feature);
    ptMediaSize(uint32_t id, ptTicket& owner, int32_t width, int32_t height);
    ptMediaSize(uint32_t id, const ptMediaSize& source, ptTicket& owner);

    enum Parameter { Width, Height, WidthOffset, HeightOffset, Orientation, ParameterCount };

    // In micrometres, as they stand now.
    int32_t width() const noexcept { return extent(Width); }
    int32_t height() const noexcept { return extent(Height); }
    // The size is that of the page; nothing else is known here. Only inside other settings.
    bool usesPageMediaSize() const noexcept { return form_ == Form::Page; }
    // A custom size of a PostScript printer, which may have offsets and an orientation.
    bool isPsCustom() const noexcept { return form_ == Form::PsCustom; }
    const ptParameterUse& parameter(Parameter i) const noexcept { return parameters_[i]; }

    xmlName_t optionName(const xmlNamespaceTbl&) const override { return option_; }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    enum class Form : uint8_t { Size, Page, PsCustom };

    int32_t extent(Parameter i) const noexcept {
        return parameters_[i] ? parameters_[i].integer() : size_[i];
    }
    void readPsCustom(const ptNode& option, uint32_t ns);
    void readExtent(const ptNode& option, const ptWord& name, Parameter i, bool optional);

    Form form_ = Form::Size;
    xmlNameCopy option_;
    std::array<ptParameterUse, ParameterCount> parameters_;
    std::array<int32_t, 2> size_{};  // where there is no parameter
};

class ptInputBin : public ptElement {
  public:
    ptInputBin(uint32_t id, const ptNode& feature);
    ptInputBin(uint32_t id, ptTicket& owner, int32_t bin);
    ptInputBin(uint32_t id, const ptInputBin& source, ptTicket& owner);

    // The page's, else the document's, else the job's; null when the ticket has none.
    static const ptInputBin* of(const ptTicket& ticket) noexcept;

    // The bin's number for the device, when the ticket has one.
    const std::optional<int32_t>& selectionIndex() const noexcept { return selectionIndex_; }

    xmlName_t optionName(const xmlNamespaceTbl&) const override { return option_; }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

    friend bool operator==(const ptInputBin& a, const ptInputBin& b) noexcept;

  private:
    xmlNameCopy option_;
    std::optional<int32_t> selectionIndex_;
};

class ptMediaType : public ptElement {
  public:
    ptMediaType(uint32_t id, const ptNode& feature);
    ptMediaType(uint32_t id, ptTicket& owner, std::u16string_view type);
    ptMediaType(uint32_t id, const ptMediaType& source, ptTicket& owner);

    // The type's name for the device, when the ticket has one.
    const std::optional<cmnString>& selectionString() const noexcept { return selectionString_; }

    xmlName_t optionName(const xmlNamespaceTbl&) const override { return option_; }
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

    friend bool operator==(const ptMediaType& a, const ptMediaType& b) noexcept;

  private:
    xmlNameCopy option_;
    std::optional<cmnString> selectionString_;
};

using ptPageMediaSize = ptSettingOf<ptMediaSize, ptIdPageMediaSize>;
using ptPageMediaType = ptSettingOf<ptMediaType, ptIdPageMediaType>;
using ptJobInputBin = ptSettingOf<ptInputBin, ptIdJobInputBin>;
using ptDocumentInputBin = ptSettingOf<ptInputBin, ptIdDocumentInputBin>;
using ptPageInputBin = ptSettingOf<ptInputBin, ptIdPageInputBin>;

// The media that a cover, an interleave or an exception names for its sheets.
struct ptSheetMedia {
    std::optional<ptSettingOf<ptMediaSize, ptIdNone>> size;
    std::optional<ptSettingOf<ptMediaType, ptIdNone>> type;
    std::optional<ptSettingOf<ptInputBin, ptIdNone>> bin;

    ptSheetMedia() = default;
    // From the features below the given one.
    explicit ptSheetMedia(const ptNode& feature);
    ptSheetMedia(const ptSheetMedia& source, ptTicket& owner);
    void build(ptNode& feature, const xmlNamespaceTbl& names) const;
};
