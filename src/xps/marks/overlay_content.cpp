/*
 * Opens an overlay package and puts its first page on pages of a job. The constructor loads that
 * page once, to prove that it can be read and to note its name and size, and then lets it go. Each
 * call of place passes the package and that name on.
 */
#include "xps/marks/overlay_content.h"

#include "markup/elements/fixed_page.h"
#include "xps/document.h"

static constexpr uint32_t partBuckets = 64;

ovlCore::ovlCore(cmnStream& source, xpsPackage& job)
    : archive_(&source, opcOpenRead, job.options()),
      parts_(job.parts.factory(), partBuckets),
      package_(archive_, parts_, job) {
    const cmnRef<xpsPage> page = loadFirstPage();
    if (!page)
        throw cmnException("ptDocumentOverlay::ovlCore::ovlCore", "Failed...");
    part_ = page->name();
    box_ = {0, 0, page->root()->width, page->root()->height};
}

ovlCore::~ovlCore() = default;

// Null when there is none.
cmnRef<xpsPage> ovlCore::loadFirstPage() {
    auto* const sequence =
        package_.digest() ? dynamic_cast<xpsDocumentSeq*>(package_.root.startPart()) : nullptr;
    cmnRef<xpsDocument> document;
    cmnRef<xpsPage> page;
    // Each step needs the one before it, so the chain stops at the first failure and the result is
    // null, which the constructor turns into an exception.
    const bool good = sequence && sequence->documentQuery(document, false) && document &&
                      document->pageQuery(page) && page && page->load() && page->xamlLoad();
    return good ? page : nullptr;
}

void ovlCore::place(xpsPage& page, bool underlay) {
    page.contentsAddPage(package_, part_, box_, underlay);
}
