// Print tickets: what a job, one of its documents or one of its pages asks for.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "foundation/ref.h"
#include "package/part.h"
#include "ticket/setting.h"

class cfgBase;
class ptInputBin;
class ptMediaSize;
class ptMediaType;
class xmlWriter;

// Whose copies the system makes itself; the device makes all others.
struct ptOwnCopies {
    bool jobs = false;
    bool documents = false;
    bool sheets = false;
    bool operator==(const ptOwnCopies&) const = default;
};

// The level at which a ticket is used; it counts for nothing what belongs to a higher one.
enum ptScope : uint32_t { ptScopeJob, ptScopeDocument, ptScopePage, ptScopeUnknown };

// A ticket as a part of its package. Entries that the system understands are settings; all others
// stay in a tree of nodes and are written back as they came.
//
// Tickets are held by counted references (cmnRef<ptTicket>::share). Those that merge and filter
// make go with their last reference, all others with their package. None is used after its package
// is gone.
class ptTicket : public opcPartManaged {
  public:
    // Over a part of the package; load reads it.
    ptTicket(const char16_t* name, opcPackage* package);
    // New and empty.
    explicit ptTicket(opcPackage* package);
    // A copy of a loaded ticket; one that is not entered in the part table belongs to whoever made
    // it.
    ptTicket(const ptTicket& other, bool enter);
    ~ptTicket() override;

    // No other ticket of the process has this number: the key for what is remembered about one.
    uint32_t sequence() const noexcept { return sequence_; }
    // Counts the settings that were put in, replaced or removed since the ticket was made.
    uint32_t revision() const noexcept { return revision_; }
    uint32_t scope() const noexcept { return scope_; }
    // The ticket as it reads at that level, to be asked before load by everything that refers to
    // it. At each level it is a ticket of its own: what it means at one doesn't depend on the
    // others.
    ptTicket& usedAt(uint32_t scope);

    // The setting in its slot: get<ptPageOrientation>(). Null when the ticket has none. Valid until
    // the slot is set anew.
    template <class Setting>
    const Setting* get() const noexcept {
        return static_cast<const Setting*>(settings_[Setting::slot].get());
    }
    const ptElement* slot(uint32_t id) const noexcept { return settings_[id].get(); }
    // The entries for single pages, in the order of the ticket. Their ids tell their classes.
    using Settings = ptVector<std::unique_ptr<ptElement>>;
    const Settings& exceptions() const noexcept { return exceptions_; }
    // What no setting stands for.
    const ptNode& tree() const noexcept { return root_; }
    // The job's namespaces, for optionName and the like.
    xmlNamespaceTbl& names() const noexcept;

    // Copies are 1 when the ticket says nothing, or less than 1.
    uint32_t documentCopiesGet() const noexcept;
    uint32_t jobCopiesGet() const noexcept;
    uint32_t pageCopiesGet() const noexcept;
    bool duplexGet() const noexcept;
    // Null when the ticket has no such text.
    const cmnString* jobNameGet() const noexcept;
    const cmnString* jobCommentGet() const noexcept;
    const cmnString* documentNameGet() const noexcept;
    const cmnString* documentCommentGet() const noexcept;
    // The option that the ticket selects for a feature, known or not. False, and an empty name,
    // when it has no such feature, and for a known one that has not become a setting. The name is
    // valid as long as the ticket is not changed.
    bool featureOptionNameGet(const xmlName_t& feature, xmlName_t* option) const noexcept;

    // All answer false when memory is short. A null setting removes the page's own.
    bool documentCopiesSet(uint32_t copies) noexcept;
    bool jobCopiesSet(uint32_t copies) noexcept;
    bool pageCopiesSet(uint32_t copies) noexcept;
    bool pageMediaSizeSet(const ptMediaSize* setting) noexcept;
    bool pageMediaSizeSetValue(uint32_t width, uint32_t height) noexcept;  // in 1/1000 inch
    bool pageMediaTypeSet(const ptMediaType* setting) noexcept;
    bool pageMediaTypeSetValue(std::u16string_view type) noexcept;
    bool pageInputBinSet(const ptInputBin* setting) noexcept;
    bool pageInputBinSetValue(uint32_t bin) noexcept;
    bool pageForceFrontSet(bool force) noexcept;
    bool pageOrientationSet(uint32_t code) noexcept;  // a ptOrientation

    // This ticket's settings below those of a ticket of a lower level, which win. The same pair
    // gives the same ticket as long as someone holds it. Null on failure. Later changes to either
    // ticket don't reach the merged one.
    cmnRef<ptTicket> merge(const ptTicket& lower) noexcept;
    // What holds when either may be missing, or both the same; null only when both are missing.
    // `failed` becomes true when they can't be merged.
    static cmnRef<ptTicket> merge(ptTicket* higher, ptTicket* lower, bool* failed) noexcept;
    // The ticket for the device, without all that the system does itself. The same copies give the
    // same ticket, which is not to be changed. Null on failure.
    cmnRef<ptTicket> filter(const cfgBase& configuration, const ptOwnCopies& own) noexcept;

    // Writes the ticket as an XML document.
    bool serialize(cmnStream* stream) const noexcept;

    opcPart* clone() const override { return new ptTicket(*this, true); }
    bool load() override;  // a failure is remembered
    cmnString makeName(uint32_t number) const override;
    const char16_t* relationshipType() const override;
    void relationshipsClear() override;
    uint32_t release(uint32_t n = 1) override;
    bool write(opcPackage& output) override;
    uint64_t getSize() override { return 0; }

    // For settings that move in: uses the own parameter of the same name as another ticket's, which
    // is copied when there is none.
    ptParameterUse use(const ptParameterUse& other);
    ptParameterInit* findParameter(const xmlName_t& name) const noexcept {
        return static_cast<ptParameterInit*>(findEntry(ptKindParameterInit, name));
    }
    ptParameterInit& addParameter(std::unique_ptr<ptParameterInit> parameter);
    // To be called for each text that settings take apart. A small ticket may refer to a long text
    // many times; throws when that would go too far.
    void spend(size_t length);

  private:
    template <class Key, class Value, class Hash = std::hash<Key>>
    using Map = std::unordered_map<Key, Value, Hash, std::equal_to<Key>,
                                   cmnAllocator<std::pair<const Key, Value>>>;
    struct EntryKey {
        ptNodeKind kind;
        xmlName_t name;
        bool operator==(const EntryKey&) const = default;
    };
    struct EntryHash {
        size_t operator()(const EntryKey& key) const noexcept {
            return std::hash<std::u16string_view>()(key.name.text) + key.name.nsId() * 8 + key.kind;
        }
    };

    bool parseElements(cmnStream* stream);
    void scopeFilter();
    void indexEntries();
    ptNode* findEntry(ptNodeKind kind, const xmlName_t& name) const noexcept;
    bool resolve(ptNode& node);
    bool buildSettings();
    bool buildSetting(ptNode::Owner& entry, ptNode::Children& taken);
    void relateProfiles();
    void dropUnusedParameters();

    const cmnString* textOf(ptNodeKind kind, const ptWord& name) const noexcept;
    template <class Setting>
    uint32_t copies() const noexcept;
    template <class Setting>
    bool setCopies(uint32_t copies) noexcept;
    template <class Setting, class... Args>
    bool replace(Args&&... args) noexcept;
    template <class Setting>
    bool remove() noexcept;
    template <class Setting>
    Setting* edit() noexcept {
        return static_cast<Setting*>(settings_[Setting::slot].get());
    }

    void completeFrom(const ptTicket& higher);
    void removeFor(const cfgBase& configuration, const ptOwnCopies& own);

    uint32_t sequence_;
    uint32_t revision_ = 0;
    uint32_t scope_ = ptScopeUnknown;
    std::array<ptTicket*, ptScopeUnknown> atOtherLevels_{};  // in the part table's hands
    bool failed_ = false;
    size_t weight_ = 0;  // about the bytes that the content takes
    size_t spent_ = 0;
    ptVector<const xmlNamespace*> namespaces_;  // that the ticket declares at its root
    ptNode root_{ptKindRoot};
    // The top level of the tree: the first entry of each kind and name.
    Map<EntryKey, ptNode*, EntryHash> entries_;
    std::array<std::unique_ptr<ptElement>, ptIdCount> settings_;
    Settings exceptions_;
    cmnRef<ptTicket> filtered_;
    ptOwnCopies filteredFor_;
    Map<uint32_t, cmnRef<ptTicket>> merged_;  // by the other ticket's number
    size_t mergedWeight_ = 0;
};

// A ticket that comes as a stream of its own.
class ptTicketLocal : public ptTicket {
  public:
    ptTicketLocal(const char16_t* name, cmnStream* source, opcPackage* package);
    cmnRef<cmnStream> openStream(uint32_t mode) override;

  private:
    cmnRef<cmnStream> source_;
};
