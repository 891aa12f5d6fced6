/*
 * Keeps keyed resources in a list that owns them, in document order, with an index from key to
 * node for lookup. Parsing binds a page to the dictionary of another part and counts a use of that
 * part; writing counts uses too, to tell when the part is due. Cloning and rescoping walk the
 * entries in order under a scope that grows with them. Whatever changes the list must change the
 * index in step, since it borrows both keys and nodes.
 */
#include "tree/dictionary.h"

#include "config/config.h"
#include "foundation/xml_writer.h"
#include "package/package.h"
#include "tree/walkers.h"

bool xamlResourceDictionary::add(cmnRef<xamlNode> resource) {
    // The index goes first because emplace also tests for a duplicate; a taken key leaves list and
    // index as they were. The key is a view into the node, which stays where it is when the
    // reference moves.
    if (!byKey_.emplace(resource->resourceKey(), resource.get()).second)
        return false;
    entries_.push_back(std::move(resource));
    return true;
}

xamlNode* xamlResourceDictionary::find(std::u16string_view key) const {
    const auto found = byKey_.find(key);
    return found == byKey_.end() ? nullptr : found->second;
}

void xamlResourceDictionary::ParseDictUri(xamlStParse& walker, std::u16string_view value,
                                          cmnRef<xamlResourceDictionary>& out) {
    constexpr const char* location = "xamlResourceDictionary::ParseDictUri";
    // Code after a refusal uses what was just tested, such as `part` after the null test, so it
    // relies on Add throwing and not returning.
    const auto refuse = [&](cmnEventCategory category, cmnEventCode code, const char* format,
                            auto uri) {
        cmnErrorLog::Add(category, code, cmnRecordAndThrow, location, format, walker.part.name(),
                         walker.line(), uri);
    };

    cmnString name;
    try {
        name = walker.part.resolvePartUri(value);
    } catch (const cmnException&) {
        refuse(cmnAboutParts, cmnNotFound,
               "%ls[%u]: Failed to resolve dictionary part name; uri: %ls", value);
    }
    opcPackage* package = walker.part.package();
    auto* part = dynamic_cast<xamlDictionaryPart*>(
        package->parts.partGet(name.c_str(), opcKindDictionary, package));
    if (!part)
        refuse(cmnAboutParts, cmnNotFound,
               "%ls[%u]: Failed to find referenced dictionary part; uri: %ls", name.view());
    if (!walker.pageMode) {
        refuse(cmnAboutMarkup, cmnInvalid,
               "%ls[%u]: Remote resource dictionaries cannot reference other remote resource "
               "dictionaries; uri: %ls",
               name.view());
    }
    // Tested before addUse below, which would raise the count and hide a part that the page has no
    // relation to.
    if (part->uses() == 0) {
        refuse(cmnAboutParts, cmnInvalid,
               "%ls[%u]: Referenced dictionary does not have relation to page; uri: %ls",
               std::u16string_view(part->name()));
    }
    part->addUse();
    // The page keeps the parts that its dictionaries need, so that it can be written.
    for (opcPart* needed : part->related())
        if (needed->uses() > 0)
            needed->addUse();
    if (!part->dictionary()) {
        throw cmnException(location,
                           "%ls[%u]: Referenced remote dictionary has not been parsed; uri: %ls",
                           walker.part.name(), walker.line(), part->name());
    }
    out = cmnRef<xamlResourceDictionary>::share(part->dictionary());
}

cmnRef<xamlNode> xamlResourceDictionary::copy() const {
    xamlStClone walker;
    return clone(walker);
}

cmnRef<xamlNode> xamlResourceDictionary::clone(xamlStClone& walker) const {
    auto made = cmnMake<xamlResourceDictionary>(part_);
    // The copy is in scope while it fills, so an entry's references find the clones made before
    // it, and outer scopes for the rest.
    const xamlScope scope(walker, made.get());
    for (const cmnRef<xamlNode>& entry : entries_) {
        cmnRef<xamlNode> node = entry->clone(walker);
        if (!made->add(node)) {
            throw cmnException("xamlResourceDictionary::xamlResourceDictionary",
                               "Failed to add a cloned node; key: %ls", node->resourceKey());
        }
    }
    return made;
}

// Entries see the entries before them only, as when they were parsed: with the whole dictionary in
// scope, an entry that uses an outer resource of its own key would find itself.
void xamlResourceDictionary::rescope(xamlStClone& walker) {
    const cmnRef<xamlResourceDictionary> before = cmnMake<xamlResourceDictionary>(nullptr);
    const xamlScope scope(walker, before.get());
    for (const cmnRef<xamlNode>& entry : entries_) {
        entry->rescope(walker);
        // Added only after its own lookup. The keys are already distinct in entries_, so add does
        // not refuse here.
        before->add(entry);
    }
}

void xamlResourceDictionary::trackResources(xamlTrackSet& used) {
    std::erase_if(entries_, [&](const cmnRef<xamlNode>& entry) {
        // A hit also leaves the set, so an entry must be tested just once, as erase_if does.
        if (used.erase(entry.get()))
            return false;
        // The key's characters belong to the node, so the index lets go of them before the entry
        // is destroyed.
        byKey_.erase(entry->resourceKey());
        return true;
    });
}

void xamlResourceDictionary::addRefParts() {
    if (part_)
        part_->addRef();
    for (const cmnRef<xamlNode>& entry : entries_)
        entry->addRefParts();
}

void xamlResourceDictionary::releaseParts() {
    for (const cmnRef<xamlNode>& entry : entries_)
        entry->releaseParts();
    // Last, because the part owns this dictionary and with it the entries walked above.
    if (part_)
        part_->release();
}

bool xamlResourceDictionary::collectPendingParts(std::vector<opcPart*>& parts) {
    for (const cmnRef<xamlNode>& entry : entries_)
        if (!entry->collectPendingParts(parts))
            return false;
    return true;
}

void xamlResourceDictionary::collectParts(xamlStWrite& walker) {
    if (part_)
        part_->addUse();
    for (const cmnRef<xamlNode>& entry : entries_)
        entry->collectParts(walker);
}

bool xamlResourceDictionary::writeAttributes(xamlStWrite& walker) try {
    constexpr std::u16string_view name = u"ResourceDictionary";
    xmlAttributes attributes;
    if (part_ && walker.pageMode) {
        attributes.add(u"Source", nullptr, part_->name());
        collectParts(walker);
        // collectParts has just counted this use. With three references, the part joins the
        // walker's list on the write that brings its uses to 3.
        if (part_->uses() == part_->references())
            walker.addPart(part_);
        if (walker.configuration && walker.configuration->rutLastRefEnabled())
            walker.writeLastRef(attributes);
        return walker.writer.beginElement(name, walker.xps(), &attributes) &&
               walker.writer.endElement(name, walker.xps());
    }
    const xmlNamespace* const declared[] = {walker.xps(), walker.key()};
    if (!walker.writer.beginElement(name, walker.xps(), &attributes, declared))
        return false;
    for (const cmnRef<xamlNode>& entry : entries_)
        if (!entry->writeAttributes(walker))
            return false;
    return walker.writer.endElement(name, walker.xps());
} catch (const std::exception&) {
    return false;
}

std::u16string_view xamlParseStaticResource(std::u16string_view value) {
    constexpr std::u16string_view opening = u"{StaticResource";
    if (!value.starts_with(opening))
        return {};
    size_t at = opening.size();
    while (at < value.size() && cmnIsSpace(value[at]))
        ++at;
    if (at == value.size() || value.back() != u'}')
        return {};
    // For "{StaticResource Brush1}", 23 characters, `at` is 16 and the length 23 - 1 - 16 = 6. The
    // closing brace is no space, so `at` stops there at the latest and the length cannot wrap
    // below 0. The answer is a view into `value` and lives no longer than that text.
    return value.substr(at, value.size() - 1 - at);
}
