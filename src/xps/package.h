#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <unordered_set>

#include "config/config.h"
#include "package/package.h"
#include "resource_parts/profile.h"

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

    // Prints the whole job to the consumer: its documents in order, each page through the layout.
    // The log must be the thread's active one. False after an event, or when the job was cancelled.
    bool process(xpsConsumer& consumer);

    xpsProfile* builtInProfile(uint32_t space) override;

    // False when the part has been marked before.
    bool markDocument(std::u16string_view uri) { return documents_.insert(xpsNameKey(uri)).second; }
    bool markPage(std::u16string_view uri) { return pages_.insert(xpsNameKey(uri)).second; }

    // The package is the page of errors that follows a failed job.
    bool isErrorPage = false;

  private:
    using Names = std::unordered_set<std::u16string>;

    cmnRef<ptTicket> loadTicket(const char16_t* name, cmnStream* stream);
    bool runJob(xpsConsumer& consumer);
    bool processSeq(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* userTicket,
                    ptTicket* debugTicket);
    bool runDocuments(xpsConsumer& consumer, xpsDocumentSeq& sequence, ptTicket* ticket,
                      ptTicket* debugTicket, const xpsCopies& copies);

    std::array<xpsProfile*, 5> profiles_{};  // in the part table's hands
    Names documents_;
    Names pages_;
};
