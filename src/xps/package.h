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

class ptTicket;
class xpsConsumer;
class xpsDocument;
class xpsDocumentSeq;
struct xpsCopies;

// Part names are equal without regard to case; so are their keys.
std::u16string xpsNameKey(std::u16string_view uri);

// An XPS document in an archive. The part factory of the table must be an xpsDocumentFactory.
class xpsPackage final : public opcPackage, public xpsProfileSource {
  public:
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
    bool markDocument(std::u16string_view uri) { return documents_.insert(xpsNameKey(uri)).second; }
    bool markPage(std::u16string_view uri) { return pages_.insert(xpsNameKey(uri)).second; }

    // With these the package is the template of the page that lists them, behind their job.
    std::optional<xpsErrorLog> errors;

  private:
    using Names = std::unordered_set<std::u16string>;

    cmnRef<ptTicket> loadTicket(const char16_t* name, cmnStream* stream);
    bool runJob(xpsConsumer& consumer);
    bool processSeq(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* userTicket,
                    ptTicket* debugTicket);
    bool runDocuments(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* ticket,
                      ptTicket* debugTicket, const xpsCopies& copies);

    std::array<xpsProfile*, 5> profiles_{};  // in the part table's hands
    std::unique_ptr<ptSettingMaker> marks_;
    Names documents_;
    Names pages_;
};
