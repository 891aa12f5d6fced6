#pragma once

#include <array>

#include "ticket/settings/option.h"
#include "xps/marks/embedded.h"

class ovlCore;
class xpsMarkSources;
class xpsPage;

enum ptOverlayMode : uint32_t {
    ptOverlayNone,
    ptOverlayCreate,  // the job is not printed: its first page becomes an overlay
    ptOverlayInclude,
    ptOverlayIncludeOddEven,
};

// The page of another package, laid over or under the pages of a document.
class ptDocumentOverlay final : public ptElement {
  public:
    static constexpr uint32_t slot = ptIdDocumentOverlay;

    static std::unique_ptr<ptDocumentOverlay> create(const ptNode& feature) {
        return std::make_unique<ptDocumentOverlay>(feature);
    }
    explicit ptDocumentOverlay(const ptNode& feature);
    ptDocumentOverlay(const ptDocumentOverlay& source, ptTicket& owner);

    // Opens the packages, without which nothing is applied. Throws a ptException when it can't.
    void prepare(xpsMarkSources& sources);
    // `number` tells odd pages from even ones.
    void apply(xpsPage& page, uint32_t number) const;

    uint32_t mode() const noexcept { return mode_.code; }  // a ptOverlayMode
    // For ptOverlayCreate. The extension names no other folder; the name is the package's comment.
    std::u16string_view directory() const noexcept { return files_->directory; }
    std::u16string_view extension() const noexcept { return files_->extension; }
    std::u16string_view comment() const noexcept { return mode_.parameter(0).string(); }

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override;
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    struct Package {
        cmnString file;
        ptEmbedded data;  // wins over the file
    };
    struct Files {
        cmnString directory;
        cmnString extension;
        ptVector<Package> packages;  // for all pages, or for the odd and the even ones
    };
    Files readFiles(const ptNode& feature) const;

    ptChoice mode_;
    ptShared<Files> files_;
    ptChoice layering_;
    std::array<ovlCore*, 2> cores_{};  // of the packages
};
