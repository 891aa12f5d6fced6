#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/containers.h"
#include "foundation/text.h"
#include "foundation/xml_reader.h"

class opcPart;

// Stands between an xmlReader and the consumer of a part's markup, and takes the markup
// compatibility vocabulary out: the consumer never sees its attributes and elements, nor what the
// document allows to ignore; of each AlternateContent it sees the branch that it can understand.
//
// Violations are recorded and thrown, which ends the parse. One filter for each document read.
class opcMarkup : public xmlConsumer {
  public:
    // `understood` lists the ids of the namespaces that the consumer knows. Part and consumer must
    // outlive the filter. `context` goes to the consumer's callbacks, whatever parse is given.
    opcMarkup(const opcPart& part, std::initializer_list<uint32_t> understood, xmlConsumer& next,
              void* context = nullptr);

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void* context) override;
    uint32_t elementData(std::u16string_view text, void* context) override;
    uint32_t endElement(const xmlName_t& name, void* context) override;
    void setReader(xmlReader* reader) override;

  private:
    // What an Ignorable attribute declares, until its element ends.
    struct Scope {
        // The elements of one namespace whose content is processed although they are ignored
        // themselves. "*" stands for all, and so does a namespace without an entry.
        using Namespace = std::set<std::u16string, std::less<>>;

        cmnSet ignorable;
        std::map<uint32_t, Namespace> processed;
    };

    bool isIgnorable(const xmlName_t& name) const;
    bool isDropped(const xmlName_t& name) const;  // ignorable and not understood
    bool isContentProcessed(const xmlName_t& name) const;

    bool processAttrs(const xmlAttributes& attributes);
    void processContent(std::u16string_view names, Scope& scope) const;
    void checkAttrs(const xmlAttributes& attributes, bool compatibilityElement,
                    bool allowRequires) const;
    const xmlAttributes& filter(const xmlAttributes& attributes);
    uint32_t beginOrdinary(const xmlName_t& name, const xmlAttributes& attributes) const;
    uint32_t beginBranch(const xmlName_t& name, const xmlAttributes& attributes, uint32_t& parent);
    template <class... Args>
    [[noreturn]] void violate(const char* location, const char* format, const Args&... args) const;

    const opcPart& part_;
    xmlConsumer& next_;
    void* nextContext_;
    cmnSet understood_;
    xmlAttributes filtered_;
    std::vector<Scope> scopes_;     // the last one counts
    std::vector<uint32_t> states_;  // one for each open element
};
