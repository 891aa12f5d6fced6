#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_set>

#include "config/config.h"
#include "package/package.h"
#include "resource_parts/profile.h"
#include "xps/error_page.h"

class ptDocumentOverlay;
class ptTicket;
class xpsConsumer;
class xpsDocument;
class xpsDocumentSeq;
struct xpsCopies;

// An XPS document in an archive. The part factory of the table must be an xpsDocumentFactory.
class xpsPackage final : public opcPackage, public xpsProfileSource {
  public:
    // The stages at both ends of the layout (xps/layout/delivery.h).
    class PageLoad;
    class PageSmartCollate;
    class PageSink;

    // As opcPackage; the configuration is required. Throws cmnException.
    xpsPackage(opcArchive& archive, cfgBase& configuration, opcPartTable& parts,
               xmlNamespaceTbl& namespaces, cmnErrorLog* log, cmnProgress* progress);
    // An overlay of the job's package, which outlives it and shares all else with it. Its tickets
    // have no marks.
    xpsPackage(opcArchive& archive, opcPartTable& parts, xpsPackage& job);
    ~xpsPackage() override;

    // Prints the whole job to the consumer: its documents in order, each page through the layout.
    // The log must be the thread's active one. False after an event, or when the job was cancelled.
    bool process(xpsConsumer& consumer);

    xpsProfile* builtInProfile(uint32_t space) override;
    ptSettingMaker* settingMaker() override { return marks_.get(); }

    // False when the part has been marked before.
    bool markDocument(std::u16string_view uri) { return documents_.insert(opcFolded(uri)).second; }
    bool markPage(std::u16string_view uri) { return pages_.insert(opcFolded(uri)).second; }

    // The ticket asks for valid signatures, or for a report about them. What is signed is then read
    // whole, even where less would do for printing.
    bool signaturesCount = false;
    // With these the package is the template of the page that lists them, behind their job.
    std::optional<xpsErrorLog> errors;

  private:
    using Names = std::unordered_set<std::u16string>;

    cmnRef<ptTicket> loadTicket(const char16_t* name, cmnStream* stream);
    bool runJob(xpsConsumer& consumer);
    bool processSeq(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* userTicket,
                    ptTicket* debugTicket);
    // `fromJob`: what each document makes of the job's copies. `isLast`: the job is not sent again.
    bool runDocuments(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* ticket,
                      ptTicket* debugTicket, const xpsCopies& fromJob, bool isLast);
    // Sends all copies of one document through the layout to the consumer. The tickets may be null.
    // False when the job is over: after an event, or because it was cancelled or the consumer
    // refused.
    bool processDoc(xpsConsumer& consumer, xpsDocument& document, ptTicket* jobTicket,
                    ptTicket* debugTicket, const xpsCopies& fromJob, bool isLast);
    // Stores the job's first page, with its resources and without its ticket, as an overlay
    // package: a new file in the setting's directory, named by the time. The directory must lie in
    // the folder that the printer's host has for overlays. False after an event; then no file is
    // left.
    bool processOverlay(xpsDocumentSeq& sequence, const ptDocumentOverlay& setting);

    bool usualOrientation_ = false;          // the user's ticket names one, that of the job none
    std::array<xpsProfile*, 5> profiles_{};  // in the part table's hands
    std::unique_ptr<ptSettingMaker> marks_;
    Names documents_;
    Names pages_;
};
