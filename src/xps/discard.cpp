// The part is a list of elements <Discard SentinelPage="..." Target="..." />. A producer may write
// it in pieces, between the pages: one more piece is read whenever a page comes that the list has
// not named so far. An entry that arrives behind its page takes effect with the next page.
//
// The archive keeps all members, since pages that wait in the layout, or a job that is driven
// again, need them after all. So that the job doesn't grow by those either, it keeps them in a
// file.
#include "xps/discard.h"

#include "foundation/attempt.h"
#include "foundation/xml_writer.h"
#include "package/relationship_types.h"
#include "xps/package.h"
#include "xps/page.h"

namespace {

constexpr char16_t rootName[] = u"DiscardControl", entryName[] = u"Discard";
constexpr char16_t sentinelName[] = u"SentinelPage", targetName[] = u"Target";
// 4 << 20 is 4194304, thus 4 MiB. The constructor sets it as the archive's limit for members kept
// in memory.
constexpr size_t memberMemory = size_t{4} << 20;
constexpr char digestLocation[] = "xpsDiscard::digest";
constexpr char elementLocation[] = "xpsDiscard::beginElement";

}  // namespace

// What has to outlast a single write call, as the list grows from page to page. The stream is
// declared before the writer that uses it, so it is created first and destroyed last.
struct xpsDiscard::Writing {
    cmnRef<cmnStream> stream;
    xmlWriter xml;
    const xmlNamespace* ns;
};

xpsDiscard::xpsDiscard(const char16_t* name, opcPackage* package)
    : opcPartManaged(name, opcKindDiscardControl, package) {
    set(opcPartCompress, package->options().compressMarkup);
    package->archive.limitMemory(memberMemory);
}

xpsDiscard::~xpsDiscard() = default;

cmnString xpsDiscard::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/DiscardControl_%u.dc", number);
    return name;
}

const char16_t* xpsDiscard::relationshipType() const {
    return opcRelDiscardControl;
}

// --- reading ---

// A sentinel keeps its targets: when the job is driven again, so are they discarded again.
bool xpsDiscard::pageTest(const xpsPage& page) {
    // Part names are compared without regard to case, so the map is keyed by the folded name both
    // here and in beginElement.
    const std::u16string key = opcFolded(page.name());
    if (!sentinels_.contains(key) && !digest())
        return false;
    // This makes an entry even for a page that the list has not named. It is needed to remember
    // that the page has passed, and it spares another read when the same page comes again.
    Sentinel& sentinel = sentinels_[key];
    discardTargets(sentinel.targets);
    // Late targets are taken out of pending_ as they are handed over, so the page after this one
    // doesn't get them again.
    discardTargets(std::exchange(pending_, {}));
    sentinel.passed = true;
    return true;
}

void xpsDiscard::discardTargets(const Targets& targets) {
    // A target that the package's table does not know is passed over without an event, since a
    // list may name parts that nobody has asked for.
    for (const cmnString& target : targets)
        if (opcPartManaged* part = package()->parts.find(target))
            part->discard();
}

// One call reads one piece. The reader stays in reader_ between calls and goes on where the last
// piece ended; the first call opens the stream.
bool xpsDiscard::digest() try {
    if (has(opcPartLoaded))
        return true;
    if (!reader_) {
        const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward | opcOpenArrived);
        if (!stream)
            return cmnFail(cmnAboutStreams, cmnNotTransferred, digestLocation,
                           "Failed to locate DiscardControl part; uri: %ls", name());
        reader_ = std::make_unique<xmlReader>(name(), stream.get(), package()->namespaces,
                                              xmlSkipText | xmlSkipComments);
    } else if (!reader_->nextPiece()) {
        return cmnFail(cmnAboutStreams, cmnNotTransferred, digestLocation,
                       "%ls: Cannot advance to next piece in part stream", name());
    }
    const uint32_t result = reader_->parse(*this);
    // The end of a piece leaves the reader in place for the next call. Both the end of the list
    // and a failed parse finish the reading, so later calls return true at once.
    if (result != xmlParsePieceEnd) {
        set(opcPartLoaded);
        reader_.reset();
    }
    return result != xmlParseFailed;
} catch (const std::exception& failure) {
    return cmnCaught(digestLocation, failure);
}

uint32_t xpsDiscard::beginElement(const xmlName_t& element, xmlDeclarations,
                                  const xmlAttributes& attributes, void*) {
    // Other elements, the root among them, are passed by.
    if (!element.is(xmlNsDiscardControl, entryName))
        return xmlContinue;
    cmnString page, target;
    if (!readName(attributes, sentinelName, "Sentinel", page) ||
        !readName(attributes, targetName, "Target", target))
        return xmlFail;
    // The check ignores case, as part names do, and comes before anything is stored. Thus a list
    // named /list.dc is refused for the target /LIST.dc too.
    if (cmnEqualNoCase(page, name_) || cmnEqualNoCase(target, name_)) {
        cmnFail(cmnAboutContent, cmnInvalid, elementLocation,
                "%ls[%u]: DiscardControl may not reference itself [M10.6]", name(),
                reader_->line());
        return xmlFail;
    }
    // Where the target goes depends on whether its page has been through pageTest. If page 1 has
    // passed when its entry is read, the target waits in pending_ and goes with page 2; otherwise
    // it is kept with page 1.
    Sentinel& sentinel = sentinels_[opcFolded(page)];
    (sentinel.passed ? pending_ : sentinel.targets).push_back(std::move(target));
    return xmlContinue;
}

// The part that an attribute names. False after an event.
bool xpsDiscard::readName(const xmlAttributes& attributes, const char16_t* attribute,
                          const char* role, cmnString& part) const {
    const xmlAttribute_t* found = attributes.find(attribute);
    if (!found)
        return cmnFail(cmnAboutMarkup, cmnFailed, elementLocation,
                       "%ls[%u]: Could not find %ls attribute in Discard element", name(),
                       reader_->line(), attribute);
    // A name that can't be resolved is thrown as an exception. It becomes an event with the line
    // and the attribute's role here, and the parse stops through xmlFail.
    try {
        part = resolvePartUri(found->value);
        return true;
    } catch (const cmnException&) {
        return cmnFail(cmnAboutMarkup, cmnFailed, elementLocation,
                       "%ls[%u]: Could not resolve %s part name from referencing part; uri: %ls",
                       name(), reader_->line(), role, found->value);
    }
}

// --- writing ---

void xpsDiscard::setSentinel(const xpsPage& page) {
    // Nothing is written yet. The name is kept until the next write, which pairs it with the parts
    // related by then.
    sentinel_ = page.name();
}

// The first call creates the part and starts the root element. Each call then adds the entries of
// the sentinel that is set, if there is one, and either closes the list, when it is marked as
// loaded, or flushes it and leaves it open for more pages.
bool xpsDiscard::write(opcPackage& output) {
    constexpr const char* location = "xpsDiscard::write";
    const bool good = cmnAttempt(location, [&] {
        if (!writing_ && !beginWriting(output))
            return false;
        if (!sentinel_.empty() && !sentinelWrite())
            return cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                           "Failed to write pending resource references; uri: %ls", name());
        if (has(opcPartLoaded))
            return complete() || cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                                         "Failed to complete discard write; uri: %ls", name());
        return writing_->xml.flush() ||
               cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                       "Could not flush writer on incomplete discard; uri: %ls", name());
    });
    // Gives up the unfinished part. If complete has failed, it has already taken writing_ and
    // there is nothing left to abort here.
    if (!good && writing_)
        std::exchange(writing_, nullptr)->stream->abort();
    return good;
}

bool xpsDiscard::beginWriting(opcPackage& output) {
    constexpr const char* location = "xpsDiscard::write";
    // The second argument is true while more entries may follow, and false if the list is already
    // known to be whole.
    const cmnRef<cmnStream> stream =
        output.archive.partCreate(name(), !has(opcPartLoaded), has(opcPartCompress));
    if (!stream)
        return cmnFail(cmnAboutParts, cmnFailed, location, "Archive part creation failed; uri: %ls",
                       name());
    writing_.reset(new Writing{
        stream, xmlWriter(stream.get(), output.namespaces, output.options().formattedXml),
        output.namespaces.byId(xmlNsDiscardControl)});
    writing_->xml.setDefaultNamespace(writing_->ns);
    return (writing_->xml.declaration() && writing_->xml.beginElement(rootName, writing_->ns)) ||
           cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                   "Could not start DiscardControl element; uri: %ls", name());
}

bool xpsDiscard::sentinelWrite() {
    // One element for each related part, all with the same sentinel: two parts related before page
    // /2 give two entries that name /2.
    for (const opcPart* target : related_) {
        xmlAttributes attributes(2);
        attributes.add(sentinelName, nullptr, sentinel_);
        attributes.add(targetName, nullptr, target->name());
        if (!writing_->xml.beginElement(entryName, writing_->ns, &attributes) ||
            !writing_->xml.endElement(entryName, writing_->ns))
            return cmnFail(cmnAboutStreams, cmnNotTransferred, "xpsDiscard::sentinelWrite",
                           "Failed to write Discard element to part; uri: %ls", name());
    }
    // The names are in the markup now, so the parts can be let go. With the sentinel cleared too,
    // another write without setSentinel adds no entry twice.
    relationshipsClear();
    sentinel_.clear();
    return true;
}

bool xpsDiscard::complete() {
    constexpr const char* location = "xpsDiscard::complete";
    set(opcPartLoaded);
    // Taking the state out of the member ends the writing whichever way this returns. A list that
    // was never begun, or is already closed, has nothing to end and counts as success.
    const std::unique_ptr<Writing> writing = std::move(writing_);
    if (!writing)
        return true;
    const bool ended = writing->xml.endElement(rootName, writing->ns) ||
                       cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                               "Could not write closing root element; uri: %ls", name());
    // The stream is closed even after an abort, and it is the result of that close that decides
    // whether the part counts as written.
    if (!writing->xml.close() || !ended)
        writing->stream->abort();
    set(opcPartWritten, writing->stream->close());
    return has(opcPartWritten) || cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                                          "Failed to finish discard stream; uri: %ls", name());
}
