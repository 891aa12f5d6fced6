// Prefix mappings stand in one array in order of declaration, so that closing a scope cuts off its
// end. Two sets of chains run through the array, each from the latest mapping to earlier ones: by
// prefix (hash buckets) and by namespace. Since mappings go in the reverse order of their coming,
// the one that goes is always the head of its two chains.

#include "foundation/xml_names.h"

#include "foundation/attempt.h"
#include "foundation/containers.h"

namespace {

struct KnownNamespace {
    const char16_t* prefix;
    const char16_t* uri;
};

// A row's position is its namespace number, so the rows must stand in the order of xmlNamespaceId.
// The URIs must differ, or add would return an earlier object and shift the numbers behind it.
// Prefixes may repeat: both "kel" rows give the same one.
constexpr KnownNamespace known[xmlNsKnownCount] = {
    {u"xml", u"http://www.w3.org/XML/1998/namespace"},
    {u"xps", u"http://schemas.microsoft.com/xps/2005/06"},
    {u"rel", u"http://schemas.openxmlformats.org/package/2006/relationships"},
    {u"cont", u"http://schemas.openxmlformats.org/package/2006/content-types"},
    {u"psf", u"http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework"},
    {u"psk", u"http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords"},
    {u"xsd", u"http://www.w3.org/2001/XMLSchema"},
    {u"xsi", u"http://www.w3.org/2001/XMLSchema-instance"},
    {u"dc", u"http://schemas.microsoft.com/xps/2005/06/discard-control"},
    {u"x", u"http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key"},
    {u"mc", u"http://schemas.openxmlformats.org/markup-compatibility/2006"},
    {u"kel", u"" XML_PRIVATE_HOST "/ptpc/2006/1"},
    {u"kel", u"" XML_PRIVATE_HOST "/xps/2006/1"},
    {u"oem", u"" XML_PRIVATE_HOST "/ptpc/oem/2006/1"},
    {u"pds", u"http://schemas.openxmlformats.org/package/2006/digital-signature"},
    {u"ds", u"http://www.w3.org/2000/09/xmldsig#"},
};

}  // namespace

// The hash is kept so that rehash need not read the URI again and find can pass over most
// strangers without comparing text.
xmlNamespace::xmlNamespace(uint32_t id, std::u16string_view uri)
    : id_(id), hash_(cmnHashNames::hash(uri)), uri_(uri) {}

xmlNamespaceTbl::xmlNamespaceTbl() {
    // The count must be a power of two, because a bucket is picked by masking the hash with the
    // size less one.
    buckets_.resize(32);
    for (const KnownNamespace& entry : known)
        add(entry.uri);
}

const xmlNamespace* xmlNamespaceTbl::add(std::u16string_view uri) {
    if (const xmlNamespace* ns = find(uri))
        return ns;
    // Grows before the new object joins byId_, since rehash links everything it finds there and
    // would link it a second time. With 32 buckets, the 33rd namespace doubles them.
    if (byId_.size() >= buckets_.size())
        rehash(buckets_.size() * 2);
    // count() is taken before the push, so the number equals the index in byId_, on which byId
    // relies.
    byId_.push_back(std::make_unique<xmlNamespace>(count(), uri));
    xmlNamespace* const ns = byId_.back().get();
    xmlNamespace*& head = buckets_[ns->hash_ & (buckets_.size() - 1)];
    ns->nextInBucket_ = head;
    return head = ns;
}

void xmlNamespaceTbl::rehash(size_t buckets) {
    // The allocation comes before any link is changed; if it throws, the old chains are still
    // whole.
    decltype(buckets_) fresh(buckets);
    for (const Owner& ns : byId_) {
        xmlNamespace*& head = fresh[ns->hash_ & (buckets - 1)];
        ns->nextInBucket_ = head;
        head = ns.get();
    }
    buckets_ = std::move(fresh);
}

const xmlNamespace* xmlNamespaceTbl::find(std::u16string_view uri) const noexcept {
    const uint32_t hash = cmnHashNames::hash(uri);
    const xmlNamespace* ns = buckets_[hash & (buckets_.size() - 1)];
    while (ns && !(ns->hash_ == hash && ns->uri_ == uri))
        ns = ns->nextInBucket_;
    return ns;
}

const xmlNamespace* xmlNamespaceTbl::findA(std::string_view uri) const {
    // The temporary string lives until find returns, and the result points to an object of the
    // table, not into that string.
    return find(cmnString(uri).view());
}

// Opens scope 0 and maps "xml" in it. This first addMap also creates the buckets, so findMapping
// can mask with their size without asking whether there are any.
xmlNamespaceHash::xmlNamespaceHash(xmlNamespaceTbl& table) : table_(&table) {
    scopePush();
    addMap(known[xmlNsXml].prefix, *table.byId(xmlNsXml));
}

void xmlNamespaceHash::scopePush() {
    scopes_.push_back(
        {static_cast<uint32_t>(mappings_.size()), static_cast<uint32_t>(prefixes_.size())});
}

// Scope 0 is popped like any other, so callers that need "xml" must keep count of their scopes.
bool xmlNamespaceHash::scopePop() noexcept {
    if (scopes_.empty())
        return false;
    const Scope scope = scopes_.back();
    scopes_.pop_back();
    // Goes from the newest mapping backwards. Each one puts its predecessors back at the head of
    // its two chains, which is right only while it is the head itself.
    while (mappings_.size() > scope.mappings) {
        const scopeTrack& last = mappings_.back();
        buckets_[last.hash & (buckets_.size() - 1)] = last.nextInBucket;
        latest_[last.ns->id()] = last.sameNamespace;
        mappings_.pop_back();
    }
    prefixes_.resize(scope.prefixes);
    return true;
}

const xmlNamespace* xmlNamespaceHash::addMap(std::u16string_view prefix, std::u16string_view uri) {
    const xmlNamespace* const ns = table_->add(uri);
    addMap(prefix, *ns);
    return ns;
}

// A prefix mapped twice in one scope gets two mappings, and the later one is found. The prefix
// must not be a view into this map, such as findPrefix returns, because its characters are
// inserted into prefixes_, which may move.
void xmlNamespaceHash::addMap(std::u16string_view prefix, const xmlNamespace& ns) {
    // All memory first, so that a failure leaves the map as it was.
    if (mappings_.size() >= buckets_.size())
        rehash(buckets_.empty() ? 32 : buckets_.size() * 2);
    // Fills up with none, meaning not mapped yet. Number 40 with 32 entries gives max(41, 64),
    // hence 64 entries.
    if (ns.id() >= latest_.size()) {
        latest_.resize(std::max<size_t>(ns.id() + 1, latest_.size() * 2), none);
    }
    const size_t prefixAt = prefixes_.size();
    // Offsets and lengths are stored in 32 bits, so a total that would not fit is refused before
    // it is cut down.
    if (prefixAt + prefix.size() >= none)
        throw std::bad_alloc();
    // Reserved here so that push_back below cannot fail after the prefix has been stored. The room
    // goes 8, 24, 56.
    if (mappings_.size() == mappings_.capacity())
        mappings_.reserve(mappings_.size() * 2 + 8);
    prefixes_.insert(prefixes_.end(), prefix.begin(), prefix.end());

    const uint32_t hash = cmnHashNames::hash(prefix);
    uint32_t& head = buckets_[hash & (buckets_.size() - 1)];
    uint32_t& latest = latest_[ns.id()];
    // The old heads go into the new mapping as its links before the next statement overwrites
    // them.
    mappings_.push_back({&ns, static_cast<uint32_t>(prefixAt), static_cast<uint32_t>(prefix.size()),
                         hash, head, latest});
    head = latest = static_cast<uint32_t>(mappings_.size() - 1);
}

void xmlNamespaceHash::rehash(size_t buckets) {
    buckets_.assign(buckets, none);
    // In order of declaration, so that each chain again starts with its latest mapping, as
    // scopePop requires. The chains by namespace do not depend on the buckets and stay.
    for (uint32_t i = 0; i < mappings_.size(); ++i) {
        uint32_t& head = buckets_[mappings_[i].hash & (buckets - 1)];
        mappings_[i].nextInBucket = head;
        head = i;
    }
}

uint32_t xmlNamespaceHash::findMapping(std::u16string_view prefix) const noexcept {
    const uint32_t hash = cmnHashNames::hash(prefix);
    uint32_t i = buckets_[hash & (buckets_.size() - 1)];
    // The chain leads from later to earlier mappings, so the first match is the innermost one.
    while (i != none && !(mappings_[i].hash == hash && prefixOf(mappings_[i]) == prefix)) {
        i = mappings_[i].nextInBucket;
    }
    return i;
}

const xmlNamespace* xmlNamespaceHash::find(std::u16string_view prefix) const noexcept {
    const uint32_t i = findMapping(prefix);
    return i == none ? nullptr : mappings_[i].ns;
}

bool xmlNamespaceHash::resolve(std::u16string_view qualified, xmlName_t* out,
                               bool useDefault) const {
    const size_t colon = qualified.find(u':');
    // Without a colon the prefix has no data. With ":a" it has data but no length, and the other
    // overload then refuses it.
    if (colon == qualified.npos)
        return resolve({}, qualified, out, useDefault);
    return resolve(qualified.substr(0, colon), qualified.substr(colon + 1), out, useDefault);
}

bool xmlNamespaceHash::resolve(std::u16string_view prefix, std::u16string_view local,
                               xmlName_t* out, bool useDefault) const {
    // This succeeds without a default mapping too: the name is then in no namespace.
    if (!prefix.data()) {
        *out = {local, useDefault ? find({}) : nullptr};
        return true;
    }
    // An empty prefix that has data must not reach find, which would answer with the default
    // namespace.
    const xmlNamespace* ns = prefix.empty() ? nullptr : find(prefix);
    if (!ns) {
        return cmnFail(cmnAboutXml, cmnFailed, "xmlNamespaceHash::resolve",
                       "Failed to locate namespace in scope matching prefix; pfx: %ls",
                       xmlExcerpt(prefix));
    }
    *out = {local, ns};
    return true;
}

// Does not ask whether the prefix is hidden by an inner scope; findLive does.
std::u16string_view xmlNamespaceHash::findPrefix(const xmlNamespace* ns) const noexcept {
    for (uint32_t i = latestOf(ns); i != none; i = mappings_[i].sameNamespace) {
        if (mappings_[i].prefixLength)
            return prefixOf(mappings_[i]);
    }
    return {};
}

bool xmlNamespaceHash::findLive(const xmlNamespace* ns,
                                std::u16string_view* prefix) const noexcept {
    for (uint32_t i = latestOf(ns); i != none; i = mappings_[i].sameNamespace) {
        // Looks each prefix up again: if an inner scope has mapped "p" to something else, find
        // returns that and the mapping is passed over. The prefix found may be empty, for the
        // default namespace.
        if (find(prefixOf(mappings_[i])) == ns) {
            *prefix = prefixOf(mappings_[i]);
            return true;
        }
    }
    return false;
}

void xmlNamespaceHash::collectInScope(std::vector<const xmlNamespace*>* out) const {
    Vector<bool> taken(table_->count());
    // What the caller already has in the list is marked first and not appended again. Its entries
    // must be of this map's table, as taken is indexed by their numbers.
    for (const xmlNamespace* ns : *out)
        taken[ns->id()] = true;
    for (size_t scope = 1; scope < scopes_.size(); ++scope) {
        // A scope ends where the next one began, the last one at the end of the array. Within a
        // scope the latest mapping comes first.
        uint32_t i = static_cast<uint32_t>(scope + 1 < scopes_.size() ? scopes_[scope + 1].mappings
                                                                      : mappings_.size());
        while (i-- > scopes_[scope].mappings) {
            const xmlNamespace* ns = mappings_[i].ns;
            if (!taken[ns->id()])
                out->push_back(ns);
            taken[ns->id()] = true;
        }
    }
}

xmlPrefix xmlGeneratedPrefix(uint32_t number) noexcept {
    xmlPrefix prefix;
    // Four digits are the least, not the most: the largest number has ten, and with "ns" and the
    // NUL takes 13 of the 16 units.
    cmnFormat(prefix.text, std::size(prefix.text), "ns%04u", number);
    return prefix;
}

xmlPrefix xmlPrefixFor(uint32_t namespaceId) noexcept {
    if (namespaceId >= xmlNsKnownCount)
        return xmlGeneratedPrefix(namespaceId - xmlNsKnownCount);
    // Set to zero because copy writes no NUL; the last unit is left out of the copy.
    xmlPrefix prefix{};
    std::u16string_view(known[namespaceId].prefix).copy(prefix.text, std::size(prefix.text) - 1);
    return prefix;
}

void xmlAppendQualified(const xmlName_t& name, const xmlNamespaceHash& map, cmnString* out) {
    std::u16string_view prefix;
    // The latest live mapping decides, so a default mapping made after a prefix for the same
    // namespace yields the bare name.
    if (name.ns && map.findLive(name.ns, &prefix) && !prefix.empty()) {
        out->append(prefix);
        out->appendChar(u':');
    }
    out->append(name.text);
}
