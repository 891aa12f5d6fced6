// XML names: a local name and a namespace object that carries a small number. The numbers of the
// known namespaces are fixed, so that code compares numbers, never addresses of schemas.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "foundation/memory.h"
#include "foundation/text.h"

// The host of the private namespaces below, for literals: u"" XML_PRIVATE_HOST "/xps/2006/1".
#define XML_PRIVATE_HOST "http://schemas.lumidrax.example"

enum xmlNamespaceId : uint32_t {
    xmlNsXml,               // "xml", always in scope
    xmlNsXps,               // fixed page markup
    xmlNsRelationships,     // package relationships
    xmlNsContentTypes,      // package content types
    xmlNsFramework,         // print schema framework
    xmlNsKeywords,          // print schema keywords
    xmlNsSchema,            // XML schema
    xmlNsSchemaInstance,    // XML schema instance
    xmlNsDiscardControl,    // parts that may be discarded
    xmlNsResourceKey,       // x:Key of resource dictionaries
    xmlNsCompatibility,     // markup compatibility
    xmlNsPrivateTicket,     // private print ticket words
    xmlNsPrivateXps,        // private page markup
    xmlNsOemTicket,         // print ticket words of a printer maker
    xmlNsPackageSignature,  // signatures of packages
    xmlNsSignature,         // XML signatures
    xmlNsKnownCount,
    xmlNsNone = 0xFFFFFFFF,  // a name without a namespace
};

class xmlNamespace : public cmnHeapObject {
  public:
    xmlNamespace(uint32_t id, std::u16string_view uri);

    uint32_t id() const noexcept { return id_; }
    const cmnString& uri() const noexcept { return uri_; }

  private:
    friend class xmlNamespaceTbl;

    uint32_t id_;
    uint32_t hash_;
    xmlNamespace* nextInBucket_ = nullptr;
    cmnString uri_;
};

// The namespaces of a job, in order of their numbers. Starts with the known ones and only grows;
// its objects live as long as it does. Used by one thread at a time.
class xmlNamespaceTbl {
  public:
    xmlNamespaceTbl();
    xmlNamespaceTbl(const xmlNamespaceTbl&) = delete;
    xmlNamespaceTbl& operator=(const xmlNamespaceTbl&) = delete;

    // The namespace with this URI (compared exactly), made when it is new. Never null.
    const xmlNamespace* add(std::u16string_view uri);
    // Null when there is none.
    const xmlNamespace* find(std::u16string_view uri) const noexcept;
    // From UTF-8.
    const xmlNamespace* findA(std::string_view uri) const;
    const xmlNamespace* byId(uint32_t id) const noexcept {
        return id < byId_.size() ? byId_[id].get() : nullptr;
    }
    uint32_t count() const noexcept { return static_cast<uint32_t>(byId_.size()); }

  private:
    void rehash(size_t buckets);

    using Owner = std::unique_ptr<xmlNamespace>;

    std::vector<Owner, cmnAllocator<Owner>> byId_;
    std::vector<xmlNamespace*, cmnAllocator<xmlNamespace*>> buckets_;  // a power of two
};

// A name as callbacks get it: a view. The text is followed by a NUL unless its source says
// otherwise.
struct xmlName_t {
    std::u16string_view text;
    const xmlNamespace* ns = nullptr;  // null: in no namespace

    uint32_t nsId() const noexcept { return ns ? ns->id() : uint32_t{xmlNsNone}; }
    // For messages; "<nul>" without a namespace.
    const char16_t* nsUri() const noexcept { return ns ? ns->uri().c_str() : u"<nul>"; }
    bool is(uint32_t id, std::u16string_view local) const noexcept {
        return nsId() == id && text == local;
    }
    friend bool operator==(const xmlName_t& a, const xmlName_t& b) noexcept {
        return a.ns == b.ns && a.text == b.text;
    }
};

// A text from a document, short enough for a message.
inline std::u16string_view xmlExcerpt(std::u16string_view text) noexcept {
    return text.substr(0, 200);
}

// A name that keeps its own text, for those that outlive a callback.
struct xmlNameCopy {
    cmnString text;
    const xmlNamespace* ns = nullptr;

    xmlNameCopy() = default;
    explicit xmlNameCopy(const xmlName_t& name) : text(name.text), ns(name.ns) {}
    operator xmlName_t() const noexcept { return {text.view(), ns}; }
};

// Which prefix stands for which namespace, in nested scopes, one for each open element. Serves
// readers (prefix to namespace) and writers (namespace to prefix). Scope 0 maps "xml". An inner
// mapping of a prefix hides an outer one until its scope is popped.
class xmlNamespaceHash {
  public:
    explicit xmlNamespaceHash(xmlNamespaceTbl& table);

    xmlNamespaceTbl& table() const noexcept { return *table_; }

    void scopePush();
    // Drops the innermost scope with its mappings; false when none is open.
    bool scopePop() noexcept;
    uint32_t scopeCount() const noexcept { return static_cast<uint32_t>(scopes_.size()); }

    // Maps a prefix in the innermost scope; the empty one is the default namespace. Requires a
    // scope.
    void addMap(std::u16string_view prefix, const xmlNamespace& ns);
    // The same by URI, which joins the table when it is new. Never null.
    const xmlNamespace* addMap(std::u16string_view prefix, std::u16string_view uri);

    // The namespace that a prefix (empty: the default) stands for here, or null.
    const xmlNamespace* find(std::u16string_view prefix) const noexcept;

    // Splits "prefix:local" at the first colon and looks the prefix up; false, with an event, when
    // it is not mapped. Names without a prefix take the default namespace when asked to, else
    // none. out borrows from the given text.
    bool resolve(std::u16string_view qualified, xmlName_t* out, bool useDefault) const;
    // The same for a name already split; a prefix without data (not just without length) is none.
    bool resolve(std::u16string_view prefix, std::u16string_view local, xmlName_t* out,
                 bool useDefault) const;

    // The innermost prefix mapped to the namespace, the latest one of its scope; empty when there
    // is none or only the default mapping. Valid until the next change of the map.
    std::u16string_view findPrefix(const xmlNamespace* ns) const noexcept;

    // Whether names in this namespace can be written here: some prefix, or none for the default,
    // stands for it and is not hidden. prefix gets the latest such one.
    bool findLive(const xmlNamespace* ns, std::u16string_view* prefix) const noexcept;

    // Appends each namespace mapped in a scope but scope 0, outermost scope first, once.
    void collectInScope(std::vector<const xmlNamespace*>* out) const;

  private:
    static constexpr uint32_t none = 0xFFFFFFFF;

    struct scopeTrack {
        const xmlNamespace* ns;
        uint32_t prefixAt;  // into prefixes_
        uint32_t prefixLength;
        uint32_t hash;
        uint32_t nextInBucket;   // the mapping before it with the same bucket
        uint32_t sameNamespace;  // the mapping before it to the same namespace
    };
    struct Scope {
        uint32_t mappings;  // sizes when it was opened
        uint32_t prefixes;
    };
    template <class T>
    using Vector = std::vector<T, cmnAllocator<T>>;

    std::u16string_view prefixOf(const scopeTrack& mapping) const noexcept {
        return {prefixes_.data() + mapping.prefixAt, mapping.prefixLength};
    }
    uint32_t latestOf(const xmlNamespace* ns) const noexcept {
        return ns && ns->id() < latest_.size() ? latest_[ns->id()] : none;
    }
    uint32_t findMapping(std::u16string_view prefix) const noexcept;
    void rehash(size_t buckets);

    xmlNamespaceTbl* table_;
    Vector<scopeTrack> mappings_;  // in order of declaration
    Vector<char16_t> prefixes_;
    Vector<Scope> scopes_;
    Vector<uint32_t> buckets_;  // by prefix: the latest mapping; a power of two
    Vector<uint32_t> latest_;   // by namespace number: the latest mapping
};

// The prefix that a writer gives a namespace: the customary one of a known namespace, "ns0000" and
// on for the others.
struct xmlPrefix {
    char16_t text[16];
};
xmlPrefix xmlPrefixFor(uint32_t namespaceId) noexcept;
// "ns0012" for any number.
xmlPrefix xmlGeneratedPrefix(uint32_t number) noexcept;

// Appends "prefix:local", or "local" for a name without a namespace or in the default one. The
// name's namespace must be live in the map.
void xmlAppendQualified(const xmlName_t& name, const xmlNamespaceHash& map, cmnString* out);
