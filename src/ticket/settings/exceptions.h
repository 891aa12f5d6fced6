// Entries for some pages of a document: other media, blank sheets. They stand in the ticket's list
// of exceptions, numbered, any number of them.
#pragma once

#include "ticket/settings/media.h"
#include "ticket/settings/option.h"

enum ptExceptionUsage : uint32_t {
    ptUseSpecifiedPages,
    ptUseNotSpecifiedPages,
    ptUseOddPages,
    ptUseEvenPages,
};
enum ptBlankPlacement : uint32_t { ptBeforeExceptionPages, ptAfterExceptionPages };

class ptDocumentException : public ptElement {
  public:
    using Pages = ptVector<uint32_t>;  // sorted, each once

    ptDocumentException(uint32_t id, const ptNode& feature, uint32_t number, ptTicket& ticket);
    ptDocumentException(const ptDocumentException& source, ptTicket& owner);

    // "2, 5 7". Throws a ptException.
    static Pages parsePages(std::u16string_view text);

    uint32_t number() const noexcept { return number_; }
    uint32_t usage() const noexcept { return usage_.code; }  // a ptExceptionUsage
    // Whether the entry is for the page of that number in its document; the first is 1.
    bool pageTest(uint32_t page) const noexcept;

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    uint32_t number_;
    ptChoice usage_;
    ptShared<Pages> pages_;  // shared with copies
};

class ptMediaException : public ptDocumentException {
  public:
    static constexpr uint32_t kind = ptIdMediaException;

    ptMediaException(const ptNode& feature, uint32_t number, ptTicket& ticket);
    ptMediaException(const ptMediaException& source, ptTicket& owner)
        : ptDocumentException(source, owner), media_(source.media_, owner) {}

    const ptSheetMedia& media() const noexcept { return media_; }  // at least one of the three

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override;
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    ptSheetMedia media_;
};

class ptBlankException : public ptDocumentException {
  public:
    static constexpr uint32_t kind = ptIdBlankException;

    ptBlankException(const ptNode& feature, uint32_t number, ptTicket& ticket);
    ptBlankException(const ptBlankException& source, ptTicket& owner)
        : ptDocumentException(source, owner),
          placement_(source.placement_, owner),
          media_(source.media_, owner) {}

    uint32_t placement() const noexcept { return placement_.code; }  // a ptBlankPlacement
    const ptSheetMedia& media() const noexcept { return media_; }    // at least one of the three

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override;
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    ptChoice placement_;
    ptSheetMedia media_;
};
