// An overlay is an XPS package of one document with one page. The page and its resources stay parts
// of the job's package, from which their data is copied; they only get new names.
//
// Where the file goes is said by a ticket, that is, by anybody who can send a document: so it only
// goes below one folder, and never takes the place of anything that is there.
#include <ctime>

#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "platform/printer.h"
#include "platform/user.h"
#include "xps/document.h"
#include "xps/marks/overlay.h"
#include "xps/package.h"

namespace {

constexpr char location[] = "xpsPackage::processOverlay";
constexpr uint32_t commentSize = 256;  // at least
constexpr uint32_t namesToTry = 4096;

template <class... Args>
bool report(const char* format, const Args&... args) {
    return cmnFail(cmnAboutParts, cmnFailed, location, format, args...);
}

// Creates the file and tells its path. Null after an event.
cmnRef<cmnStream> createFile(const cfgBase& configuration, const ptDocumentOverlay& setting,
                             cmnString& path) {
    platformPrinter* const printer = configuration.printerHandle();
    std::u16string directory;
    if (!printer ||
        !platformResolveInside(setting.directory(), printer->overlayFolder(), directory)) {
        report("Overlays are stored only in the printer's folder for them; dir: %ls",
               setting.directory());
        return nullptr;
    }
    const auto now = static_cast<uint32_t>(std::time(nullptr));
    const auto file = cmnMake<cmnFileStream>();
    for (uint32_t i = 0; i < namesToTry; ++i) {
        path = directory;
        path.appendFormat("%08X.%ls", now + i, setting.extension());
        if (file->open(path, cmnWrite, cmnCreateNew, 0, configuration.impersonationToken()))
            return file;
        if (!platformFileExists(path))
            break;
    }
    report("Open failed; nm: %ls", path);
    return nullptr;
}

// With all its markup. Null after an event, and when the job is cancelled.
cmnRef<xpsPage> firstPage(xpsDocumentSeq& sequence) {
    cmnRef<xpsDocument> document;
    cmnRef<xpsPage> page;
    if (!sequence.documentQuery(document, false) || !document)
        report("Failed to retrieve document from sequence; uri: %ls", sequence.name());
    else if (!document->pageQuery(page) || !page)
        report("Failed to get page from document; uri: %ls", document->name());
    return page && page->load() && page->xamlLoad() ? page : nullptr;
}

void pageNameResources(xpsPage& page) {
    // What only its dictionaries know of has to come along.
    for (const opcPart* part : opcPart::Related(page.related()))
        if (part && part->kind() == opcKindDictionary)
            page.copyRelations(*part, opcKindTicket);
    uint32_t index = 0;
    for (opcPart* part : page.related())
        if (part)
            part->setName(part->makeName(index++));
}

bool writePackage(cmnStream& file, xpsPackage& job, xpsDocumentSeq& source,
                  std::u16string_view comment) {
    opcArchiveZip archive(&file, opcOpenWrite, job.options());
    opcPartTable parts(job.parts.factory(), 1);
    xpsPackage output(archive, parts, job);
    if (!archive.setComment(comment, commentSize))
        return report("Failed to set comment in archive");
    if (!output.contentTypes.addDefaults())
        return report("Failed to setup default content types");
    const cmnRef<xpsPage> page = firstPage(source);
    if (!page || job.cancelled())
        return false;
    page->setTicket(nullptr);
    pageNameResources(*page);

    auto* const sequence = new xpsDocumentSeq(&output);
    output.root.setStartPart(opcPartOwner<opcPart>(sequence));
    const auto document = cmnRef<xpsDocument>::share(new xpsDocument(&output));
    if (!sequence->documentAdd(document) || !document->pageAdd(page))
        return false;
    const std::pair<opcPart*, const char*> listed[] = {
        {sequence, "document sequence"}, {document.get(), "document"}, {page.get(), "page"}};
    for (const auto& [part, what] : listed) {
        part->setName(part->makeName(0));
        part->complete();
    }

    if (!output.contentTypes.write(output))
        return report("Failed to write contents types");
    if (!output.root.relationshipsWrite(output))
        return report("Failed to write root relationship");
    for (const auto& [part, what] : listed)
        if (!part->write(output))
            return report("Failed to write %s; uri: %ls", what, part->name());
    return (archive.finish() && file.close()) || report("Failed to close/complete archive");
}

}  // namespace

bool xpsPackage::processOverlay(xpsDocumentSeq& sequence, const ptDocumentOverlay& setting) {
    cmnString path(setting.directory());
    if (const cmnRef<cmnStream> file = createFile(*configuration, setting, path)) {
        try {
            if (writePackage(*file, *this, sequence, setting.comment())) {
                configuration->printerHandle()->overlayStored(path);
                return true;
            }
        } catch (const std::exception& failure) {
            cmnReport(location, failure);
        }
        const platformImpersonation asUser(configuration->impersonationToken());
        platformFileDelete(path);
    }
    return !cancelled() && cmnFail(cmnAboutParts, cmnFailed, "xpsPackage::processSeq",
                                   "Failed to create overlay; dst: %ls", path);
}
