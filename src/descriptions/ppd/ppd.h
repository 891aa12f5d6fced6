#pragma once

#include <array>
#include <cfloat>
#include <cstdint>
#include <optional>
#include <string_view>

#include "descriptions/described.h"

// The configuration of a printer that a PostScript Printer Description tells about: its features
// with the code that selects each option, its papers with their imageable areas, and the "*LD"
// keywords, which set this system's own values.
class cfgPPD : public cfgDescribed {
  public:
    // Throws cmnException when the file, or one that it includes, can't be read or is malformed.
    explicit cfgPPD(std::u16string_view path, const cfgCreationBlock_t& creation = {});

    void resolution(cfgResolution* out, ptTicket* ticket) override;
    // Sections: 0 prolog, 1 job control, 2 document setup, 3 page setup; the others are empty.
    // Always true.
    bool sectionCommands(uint32_t section, cmnStringA& commands, ptTicket* ticket) override;
    bool jclString(uint32_t kind, cmnStringA& text) override;
    const char* printSchemaPrivateNamespaceUri() const override;

  protected:
    cmnRect describedArea(const cfgSheet& sheet, ptTicket* ticket) const override;

  private:
    struct Entry;
    struct Keyword;
    class Parser;
    class Emitter;

    // Where in a job a feature's code belongs.
    enum Section : uint8_t { ExitServer, Prolog, DocumentSetup, PageSetup, JCLSetup, AnySetup };

    // Texts are held by pointer: that of a symbol may be defined after its uses. Null is none.
    using Text = const cfgText*;
    struct Symbol {
        cfgText text;
        bool defined = false;
    };
    struct Option {
        std::string_view name;
        Text code = nullptr;
    };
    struct Feature {
        std::string_view keyword;  // with its asterisk
        cfgMap<Option> options;
        const Option* newest = nullptr;
        cfgText defaultName;  // empty when the file names none
        Section section = AnySetup;
        float order = FLT_MAX;
    };
    struct Paper {
        // In points: width and height. Some files give one name to papers of several sizes.
        cfgVector<Text> dimensions;
        Text area = nullptr;  // left, bottom, right and top, from the lower left corner

        // The dimension nearest to a size, all in 1/96 inch; nothing when there is none.
        std::optional<cmnVec2> sizeFor(const cmnVec2& wanted) const;
    };
    struct CustomParameter {
        uint32_t which;  // a ptMediaSize::Parameter; ParameterCount when its name is not known
        uint32_t order;
        uint32_t minimum;
        uint32_t maximum;
    };
    // What tickets call a feature, and some of its options.
    struct SchemaMap {
        cfgText feature;
        cfgMap<cfgText> options;  // by the tickets' names
    };

    // Reading: keywords.cpp. False for an entry that fails the load; others that can't be used are
    // dropped.
    bool keywordAdd(const Entry& entry);
    static const Keyword* keywordFind(std::string_view name);
    bool optionAdd(const Entry& entry);
    Text textOf(const Entry& entry);
    void featureOpen(const Entry& entry);
    void featureClose(const Entry& entry);
    void orderSet(const Entry& entry);
    void symbolDefine(const Entry& entry);
    void fontAdd(const Entry& entry);
    void paperDimensionAdd(const Entry& entry);
    void imageableAreaAdd(const Entry& entry);
    void customParameterAdd(const Entry& entry);
    void pageRegionRuleAdd(const Entry& entry);
    void schemaMapAdd(const Entry& entry);

    // The name that tickets have for the feature; false when this job's tickets cannot name it.
    bool printSchemaName(const Feature& feature, const ptTicket& ticket, xmlNameCopy& name) const;
    // The file's name for an option of a ticket, where a map has one; else empty.
    std::string_view invocationMap(std::string_view keyword, std::u16string_view option) const;
    // Of the things in `named`, the one that a ticket's option for that keyword stands for.
    template <class T>
    const T* find(const cfgMap<T>& named, std::string_view keyword,
                  std::u16string_view option) const;
    // The option that the ticket selects; null when it selects none that the feature has.
    const Option* selected(const Feature& feature, const ptTicket* ticket) const;
    // The name of the first paper of that size in 1/96 inch; empty when there is none.
    std::string_view paperFind(float width, float height) const;

    cfgList<cfgText> texts_;
    cfgMap<Symbol> symbols_;
    cfgMap<Feature> features_;
    cfgVector<const Feature*> featureOrder_;
    cfgMap<Paper> papers_;
    cfgVector<std::string_view> paperOrder_;  // of those with a dimension
    cfgVector<CustomParameter> customParameters_;
    cfgMap<bool> requiresPageRegion_;  // by input slot
    cfgMap<SchemaMap> schemaMaps_;     // by keyword
    cfgText defaultImageableArea_;
    cfgText defaultResolution_;  // as given outside the feature's own group
    Text jclBegin_ = nullptr;
    Text jclToPSInterpreter_ = nullptr;
    Text jclEnd_ = nullptr;
    Text customPageSize_ = nullptr;
    Text privateNamespace_ = nullptr;

    // While the file is read.
    cfgSettings read_;
    Feature* open_ = nullptr;
};

template <class T>
const T* cfgPPD::find(const cfgMap<T>& named, std::string_view keyword,
                      std::u16string_view option) const {
    if (const std::string_view mapped = invocationMap(keyword, option); !mapped.empty())
        return cfgFind(named, mapped);
    for (const auto& [name, thing] : named)
        if (cfgNamesOption(option, name))
            return &thing;
    return nullptr;
}
