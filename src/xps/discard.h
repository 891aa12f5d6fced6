#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "foundation/xml_reader.h"
#include "package/part.h"

class xpsPage;

// The package's discard control: a list that says from which page on, the sentinel, a part is not
// needed any more. Obeying it only saves memory: a part that is asked for after all is loaded
// again.
class xpsDiscard final : public opcPartManaged, private xmlConsumer {
  public:
    xpsDiscard(const char16_t* name, opcPackage* package);
    ~xpsDiscard() override;

    // The page enters the layout: discards the parts whose sentinel it is. False after an event.
    bool pageTest(const xpsPage& page);
    // Reads the next piece of the list; true at once at its end. False after an event.
    bool digest();
    bool load() override { return digest(); }

    // The next write names the related parts as discarded at this page, and lets go of them.
    void setSentinel(const xpsPage& page);
    // May be called again and again; the part ends with complete.
    bool write(opcPackage& output) override;
    bool complete() override;

    cmnString makeName(uint32_t number) const override;
    const char16_t* relationshipType() const override;

  private:
    using Targets = std::vector<cmnString>;
    struct Sentinel {
        Targets targets;
        bool passed = false;
    };
    struct Writing;

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    bool readName(const xmlAttributes& attributes, const char16_t* attribute, const char* role,
                  cmnString& part) const;
    void discardTargets(const Targets& targets);
    bool beginWriting(opcPackage& output);
    bool sentinelWrite();

    std::unordered_map<std::u16string, Sentinel> sentinels_;  // by opcFolded
    Targets pending_;                                         // their sentinel came before they did
    std::unique_ptr<xmlReader> reader_;                       // an unfinished read
    cmnString sentinel_;                                      // for writing; empty for none
    std::unique_ptr<Writing> writing_;
};
