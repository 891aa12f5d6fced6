#include "xps/marks/overlay_content.h"

#include "markup/elements/fixed_page.h"
#include "xps/document.h"

static constexpr uint32_t partBuckets = 64;

ovlCore::ovlCore(cmnStream& source, xpsPackage& job)
    : archive_(&source, opcOpenRead, job.options()),
      parts_(job.parts.factory(), partBuckets),
      package_(archive_, parts_, job),
      page_(loadFirstPage()) {
    if (!page_)
        throw cmnException("ptDocumentOverlay::ovlCore::ovlCore", "Failed...");
    const cmnRect box{0, 0, page_->root()->width, page_->root()->height};
    page_->contentsWrap({}, &box);
    page_->root()->setBit18();
}

ovlCore::~ovlCore() = default;

// Null when there is none.
cmnRef<xpsPage> ovlCore::loadFirstPage() {
    auto* const sequence =
        package_.digest() ? dynamic_cast<xpsDocumentSeq*>(package_.root.startPart()) : nullptr;
    cmnRef<xpsDocument> document;
    cmnRef<xpsPage> page;
    const bool good = sequence && sequence->documentQuery(document, false) && document &&
                      document->pageQuery(page) && page && page->load() && page->xamlLoad();
    return good ? page : nullptr;
}

void ovlCore::place(xpsPage& page, bool underlay) const {
    page.contentsAddCopy(*page_, underlay);
}
