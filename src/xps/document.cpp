// The markup of a sequence is a list of DocumentReference elements, that of a document one of
// PageContent elements; each names a part. A producer may write the lists in pieces, between the
// parts that they name, so that printing can begin while the rest is still to come: reading goes on
// from piece to piece only when somebody wants the next child.
#include "xps/document.h"

#include "config/config.h"
#include "foundation/attempt.h"
#include "foundation/xml_reader.h"
#include "foundation/xml_writer.h"
#include "package/markup_compatibility.h"
#include "package/relationship_types.h"
#include "ticket/settings/page_ranges.h"
#include "xps/package.h"

// All that differs between a sequence and a document, so that xpsPartParent can read and write
// both with the same code. There are two constant instances, and each part keeps a reference to
// one of them.
struct xpsPartParent::Kind {
    uint32_t partKind;
    uint32_t childKind;
    // Stands in for the name of a part that is created without one.
    const char16_t* newName;
    // makeName puts the number and the extension behind this.
    const char16_t* nameBegin;
    const char16_t* extension;
    const char16_t* relationshipType;
    const char16_t* root;
    const char16_t* child;
    bool refusesSpace;  // xml:space attributes

    // Words for messages.
    const char* location;
    const char* noun;
    const char* childNoun;
    const char* childLabel;
    // Used both when the part itself is missing and when its next piece is.
    cmnEventCode missingCode;
    // The formats from here to repeated are filled by Reading::refuse, which supplies the part's
    // name and the line first. They have to begin with %ls[%u] and take one more string.
    const char* badNamespace;
    const char* badReference;
    const char* badType;
    const char* wrongType;
    const char* repeated;
    const char* flushFailed;
    const char* resourceFailed;
    cmnEventCategory emptyCategory;
    const char* empty;
};

// The initializers have to follow the order of the fields in Kind, here and below.
const xpsPartParent::Kind xpsPartParent::sequence = {
    .partKind = opcKindDocumentSequence,
    .childKind = opcKindFixedDocument,
    .newName = u"@seq",
    .nameBegin = u"/DocumentSequence_",
    .extension = u"fdseq",
    .relationshipType = opcRelFixedRepresentation,
    .root = u"FixedDocumentSequence",
    .child = u"DocumentReference",
    .refusesSpace = false,
    .location = "xpsDocumentSeq",
    .noun = "sequence",
    .childNoun = "document",
    .childLabel = "docuri",
    .missingCode = cmnNotFound,
    .badNamespace = "%ls[%u]: Invalid document sequence namespace; uri: %ls",
    .badReference = "%ls[%u]: Could not resolve the part name to document; uri: %ls",
    .badType = "%ls[%u]: Failed to resolve document part type; uri: %ls",
    .wrongType = "%ls[%u]: DocumentReference part is not a fixed document type; uri: %ls",
    .repeated = "%ls[%u]: FixedDocument referenced multiple times; uri: %ls",
    .flushFailed = "Flush of writer failed; uri: %ls",
    .resourceFailed = "Could not write resource for seq to archive; uri: %ls, rscuri: %ls",
    .emptyCategory = cmnAboutContent,
    .empty = "%ls: Document sequence must contain nonzero number of fixed documents",
};

const xpsPartParent::Kind xpsPartParent::document = {
    .partKind = opcKindFixedDocument,
    .childKind = opcKindFixedPage,
    .newName = u"@doc",
    .nameBegin = u"/FixedDocument_",
    .extension = u"fdoc",
    .relationshipType = nullptr,
    .root = u"FixedDocument",
    .child = u"PageContent",
    .refusesSpace = true,
    .location = "xpsDocument",
    .noun = "document",
    .childNoun = "page",
    .childLabel = "pguri",
    .missingCode = cmnNotTransferred,
    .badNamespace = "%ls[%u]: Invalid fixed document namespace; uri: %ls",
    .badReference = "%ls[%u]: Could not resolve page name from document name; uri: %ls",
    .badType = "%ls[%u]: Failed to resolve source part type; uri: %ls",
    .wrongType = "%ls[%u]: PageContent part is not a fixed page type; uri: %ls",
    .repeated = "%ls[%u]: FixedPage referenced multiple times; uri: %ls",
    .flushFailed = "Writer flush failed; uri: %ls",
    .resourceFailed = "Could not write resource for docto archive; uri: %ls, rscuri: %ls",
    .emptyCategory = cmnAboutParts,
    .empty = "%ls: Fixed document must contain nonzero number of fixed pages",
};

// --- reading ---

class xpsPartParent::Reading final : public xmlConsumer {
  public:
    // Elements go from xml_ through filter_, which deals with markup compatibility, to
    // beginElement of this object. That is why parse is given the filter and not this object.
    Reading(xpsPartParent& part, cmnStream* stream)
        : part_(part),
          kind_(part.kind_),
          xml_(part.name(), stream, part.package()->namespaces, xmlSkipText | xmlSkipComments),
          filter_(part, {xmlNsXps, xmlNsCompatibility}, *this) {}

    bool nextPiece() { return xml_.nextPiece(); }
    uint32_t parse() { return xml_.parse(filter_); }

  private:
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t child(std::u16string_view source);

    // Puts the part's name and the current line before the other arguments, then returns the value
    // that stops the parse.
    template <class... Args>
    uint32_t refuse(cmnEventCategory category, cmnEventCode code, const char* format,
                    const Args&... args) {
        cmnErrorLog::Add(category, code, cmnRecord, kind_.location, format, xml_.name(),
                         xml_.line(), args...);
        return xmlFail;
    }

    xpsPartParent& part_;
    const Kind& kind_;
    xmlReader xml_;
    opcMarkup filter_;
};

uint32_t xpsPartParent::Reading::beginElement(const xmlName_t& name, xmlDeclarations,
                                              const xmlAttributes& attributes, void*) {
    // The namespace and xml:space are checked on each element that gets here, the root included,
    // before its name is looked at.
    if (name.nsId() != xmlNsXps)
        return refuse(cmnAboutContent, cmnInvalid, kind_.badNamespace, name.nsUri());
    if (kind_.refusesSpace && attributes.find(u"space", xmlNsXml))
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: xml:space attribute not allowed [M2.75]");
    // The root, and other elements of the XPS namespace, need no action.
    if (name.text != kind_.child)
        return xmlContinue;
    if (const xmlAttribute_t* source = attributes.find(u"Source"))
        return child(source->value);
    return refuse(cmnAboutMarkup, cmnInvalid,
                  "%ls[%u]: Could not find Source attribute in %ls element; uri: %ls", kind_.child,
                  part_.name());
}

// Turns one reference into a child part. The name is resolved, looked up among the content types
// and compared with the expected kind before it is marked, so a reference refused for its type
// leaves no mark behind. The child's own markup is not opened here.
uint32_t xpsPartParent::Reading::child(std::u16string_view source) {
    cmnString name;
    try {
        name = part_.resolvePartUri(source);
    } catch (const cmnException&) {
        return refuse(cmnAboutParts, cmnNotFound, kind_.badReference, source);
    }
    uint32_t kind;
    if (!part_.package()->contentTypes.find(name, kind))
        return refuse(cmnAboutParts, cmnInvalid, kind_.badType, name);
    if (kind != kind_.childKind)
        return refuse(cmnAboutContent, cmnInvalid, kind_.wrongType, name);
    // markChild comes first and so is called in a second reading too. There the names are marked
    // already, and xpsReread keeps that from counting as a repetition.
    if (!part_.markChild(name) && !part_.has(xpsReread))
        return refuse(cmnAboutContent, cmnInvalid, kind_.repeated, name);
    return part_.add(part_.makeChild(name.c_str())) ? xmlContinue : xmlFail;
}

// Reads one piece, and with the first one the print ticket as well. A failure sticks: later calls
// return false without another event until reread clears it.
bool xpsPartParent::digest() {
    if (has(opcPartLoaded))
        return true;
    if (failed_ || package()->cancelled())
        return false;
    // This has to be noted before readPiece, which creates reading_ and, if the first piece is
    // also the last, drops it again.
    const bool first = !reading_;
    // Set beforehand, so that it also holds if something below throws.
    failed_ = true;  // unless all goes well
    failed_ = !readPiece() || (first && !readTicket());
    return !failed_;
}

// The first call opens the part, later ones move the reader on to the next piece. True means that
// the piece was good, not that it held a child, so callers who want one have to loop.
bool xpsPartParent::readPiece() try {
    if (!reading_) {
        const cmnRef<cmnStream> stream =
            package()->archive.partOpen(name_, opcOpenRead | opcOpenForward | opcOpenArrived);
        if (!stream)
            return cmnFail(cmnAboutParts, kind_.missingCode, kind_.location,
                           "Failed to locate %ls part; uri: %ls", kind_.root, name());
        reading_ = std::make_unique<Reading>(*this, stream.get());
    } else if (!reading_->nextPiece()) {
        return cmnFail(cmnAboutParts, kind_.missingCode, kind_.location,
                       "%ls: Cannot advance to next piece in part stream", name());
    }
    const uint32_t result = reading_->parse();
    // What is neither done nor failed is the end of a piece: the reader stays for the next call.
    if (result != xmlParseDone)
        return result != xmlParseFailed;
    set(opcPartLoaded);
    reading_.reset();
    // Asked of the flag and not of children_, since the children read so far may have been fetched
    // from the list already. Emptiness is judged at the end of the whole list; a piece without
    // children is allowed.
    if (has(xpsHasChild))
        return true;
    return cmnFail(kind_.emptyCategory, cmnInvalid, kind_.location, kind_.empty, name());
} catch (const std::exception& failure) {
    return cmnCaught(kind_.location, failure);
}

// A part without a ticket is fine, but one that is named and can't be loaded is a failure. With
// cfgIgnoreTickets not even the relationships are read here; without a configuration they are.
bool xpsPartParent::readTicket() {
    const cfgBase* configuration = package()->configuration;
    if (configuration && configuration->creationContext().flags & cfgIgnoreTickets)
        return true;
    if (!digestRelations())
        return false;
    if (!ticket() || ticket()->load())
        return true;
    return cmnFail(cmnAboutParts, cmnNotFound, kind_.location,
                   "%ls: Failed to digest print ticket; uri: %ls", relationshipsUri(),
                   ticket()->name());
}

// Each round reads one piece, until the last one sets the loaded flag or one fails.
bool xpsPartParent::digestAll() {
    while (!has(opcPartLoaded))
        if (!digest())
            return false;
    return true;
}

bool xpsPartParent::rereadRelations() {
    relationshipsClear();
    return digestRelations();
}

// Puts the part back to where nothing has been read. The names of the children stay marked in the
// package, and xpsReread lets them come a second time.
void xpsPartParent::reread() {
    children_.clear();
    relationshipsClear();
    reading_.reset();
    failed_ = false;
    set(opcPartLoaded, false);
    set(xpsReread);
}

// --- writing ---

struct xpsPartParent::Writing {
    cmnRef<cmnStream> stream;
    xmlWriter xml;

    Writing(cmnRef<cmnStream> to, opcPackage& output)
        : stream(std::move(to)),
          xml(stream.get(), output.namespaces, output.options().formattedXml),
          ns(output.namespaces.byId(xmlNsXps)) {
        xml.setDefaultNamespace(ns);
    }
    const xmlNamespace* ns;
};

// Every format ends with the part's name.
template <class... Args>
bool xpsPartParent::writeFailed(const char* format, const Args&... args) const {
    // The name goes behind the caller's arguments, so the last placeholder of a format belongs to
    // it.
    return cmnFail(cmnAboutParts, cmnNotTransferred, kind_.location, format, args..., name());
}

bool xpsPartParent::writeChild(const xpsPartTicketed& child) {
    xmlAttributes attributes(1);
    attributes.add(u"Source", nullptr, child.name());
    if (writing_->xml.beginElement(kind_.child, writing_->ns, &attributes) &&
        writing_->xml.endElement(kind_.child, writing_->ns))
        return true;
    return cmnFail(cmnAboutParts, cmnNotTransferred, kind_.location,
                   "Failed to write %ls element; uri: %ls, %s: %ls", kind_.child, name(),
                   kind_.childLabel, child.name());
}

// Takes a child from the reader or from a caller who builds the list. If the part is being
// written, the element goes out and is flushed at once, so that the output keeps pace; otherwise
// it waits in children_ for writeQueued. A child that can't be written is not queued.
bool xpsPartParent::add(cmnRef<xpsPartTicketed> child) {
    set(xpsHasChild);
    if (has(opcPartOpen)) {
        if (!writeChild(*child))
            return writeFailed("Failed to write %s element to %s stream; uri: %ls", kind_.childNoun,
                               kind_.noun);
        if (!writing_->xml.flush())
            return writeFailed(kind_.flushFailed);
    }
    children_.push_back(std::move(child));
    return true;
}

// Relationships and resources go out before the part itself. If the list is whole, it is written
// and closed in this call. Otherwise the part stays open: add writes the children that still come,
// and complete ends it.
bool xpsPartParent::write(opcPackage& output) try {
    if (!relationshipsWrite(output))
        return writeFailed("Failed to write relationships; uri: %ls");
    if (!resourcesWrite(output, kind_.location, kind_.resourceFailed))
        return writeFailed("Failed to write %s resources; uri: %ls", kind_.noun);
    const bool whole = has(opcPartLoaded);
    cmnRef<cmnStream> stream = output.archive.partCreate(name_, !whole, has(opcPartCompress));
    if (!stream)
        return writeFailed("Archive part creation failed; uri: %ls");
    // While writeQueued runs, opcPartOpen is not yet set by this call. The flag marks the change
    // of hands: children queued before it are written there, later ones by add, so each gets one
    // element.
    writing_ = std::make_unique<Writing>(std::move(stream), output);
    set(opcPartOpen, writeQueued());
    if (has(opcPartOpen)) {
        // complete takes writing_ and clears the open flag itself, so its failure needs none of
        // the clean-up below.
        if (whole)
            return complete() || writeFailed("Failed to complete %s write; uri: %ls", kind_.noun);
        if (writing_->xml.flush())
            return true;
        cmnFail(cmnAboutParts, cmnFailed, kind_.location,
                "Could not flush writer on incomplete %s; uri: %ls", kind_.noun, name());
    }
    set(opcPartOpen, false);
    // Reached when the start or the flush has failed. The stream is aborted before the state that
    // holds it goes.
    writing_->stream->abort();
    writing_.reset();
    return false;
} catch (const std::exception& failure) {
    writing_.reset();
    set(opcPartOpen, false);
    return cmnCaught(kind_.location, failure);
}

// The root's start tag and the children that are there.
bool xpsPartParent::writeQueued() {
    if (!writing_->xml.declaration() || !writing_->xml.beginElement(kind_.root, writing_->ns))
        return writeFailed("Could not start %ls element; uri: %ls", kind_.root);
    for (const auto& child : children_)
        if (!writeChild(*child))
            return cmnFail(cmnAboutParts, cmnNotTransferred, kind_.location,
                           "Failed to write %s element to %s; uri: %ls, %s: %ls", kind_.childNoun,
                           kind_.noun, name(), kind_.childLabel, child->name());
    return true;
}

// Says that no more children will come. If nothing is open, the loaded flag alone remains, and a
// later write then treats the list as whole and closes it at once.
bool xpsPartParent::complete() {
    set(opcPartLoaded);
    if (!has(opcPartOpen))
        return true;
    set(opcPartOpen, false);
    // The state now belongs to this call and goes with it, whether the closing succeeds or not.
    const std::unique_ptr<Writing> writing = std::move(writing_);
    const bool ended = writing->xml.endElement(kind_.root, writing->ns) ||
                       writeFailed("Could not write closing root element; uri: %ls");
    // An abort is still followed by close, whose result decides about success.
    if (!writing->xml.close() || !ended)
        writing->stream->abort();
    if (!writing->stream->close())
        return writeFailed("Failed to finish %s stream; uri: %ls", kind_.noun);
    set(opcPartWritten);
    return true;
}

// --- the part ---

xpsPartParent::xpsPartParent(const char16_t* name, const Kind& kind, opcPackage* package)
    : xpsPartTicketed(name ? name : kind.newName, kind.partKind, package), kind_(kind) {}

// Makes a part of the same name and kind with another ticket. Queued children and a reading or
// writing under way are not taken over, and the copied flags that speak of them are cleared.
xpsPartParent::xpsPartParent(const xpsPartParent& other, ptTicket* ticket)
    : xpsPartTicketed(other), kind_(other.kind_) {
    name_ = other.name_;
    set(opcPartWritten | opcPartLoaded | opcPartOpen, false);
    setTicket(ticket);
}

xpsPartParent::~xpsPartParent() = default;

// Number 2 gives /FixedDocument_2.fdoc for a document and /DocumentSequence_2.fdseq for a
// sequence.
cmnString xpsPartParent::makeName(uint32_t number) const {
    cmnString name(kind_.nameBegin);
    name.appendFormat("%u.%ls", number, kind_.extension);
    return name;
}

const char16_t* xpsPartParent::relationshipType() const {
    return kind_.relationshipType;
}

// --- documents ---

xpsDocument::xpsDocument(const char16_t* name, opcPackage* package)
    : xpsPartParent(name, document, package) {}
xpsDocument::xpsDocument(opcPackage* package) : xpsDocument(nullptr, package) {}

cmnRef<xpsDocument> xpsDocument::cloneWithTicket(ptTicket* ticket) const {
    return cmnRef<xpsDocument>::share(new xpsDocument(*this, ticket));
}

// Pages are numbered from the order of their references as they are read. The number stays with
// the page, whatever is later removed from the list.
cmnRef<xpsPartTicketed> xpsDocument::makeChild(const char16_t* name) {
    return cmnRef<xpsPartTicketed>::share(new xpsPage(name, package(), nextPage_++));
}

bool xpsDocument::markChild(std::u16string_view name) {
    // The marks are kept in the package, not in the document, so a page that two documents name is
    // noticed too. The cast requires that documents live in an xpsPackage.
    return static_cast<xpsPackage*>(package())->markPage(name);
}

void xpsDocument::reread() {
    xpsPartParent::reread();
    // Otherwise the pages of a second reading would go on counting: after four pages, the first
    // would be number 5.
    nextPage_ = 1;
}

// Hands out the next page and takes it off the list. It reads only as far as needed, and pieces
// without a page are skipped. True with an empty page means that the document has ended; false
// means that reading failed.
bool xpsDocument::pageQuery(cmnRef<xpsPage>& page) {
    page.reset();
    while (children_.empty() && !has(opcPartLoaded))
        if (!digest())
            return cmnFail(cmnAboutParts, cmnNotFound, "xpsDocument::pageQuery",
                           "%ls: Failed to digest next document piece", name());
    if (!children_.empty()) {
        // The list's reference passes to the caller, and the entry left empty is removed next.
        page = cmnRef<xpsPage>::adopt(static_cast<xpsPage*>(children_.front().detach()));
        children_.pop_front();
    }
    return true;
}

void xpsDocument::pageRangesApply(const ptPageRanges& ranges) {
    // Works on the pages that are queued now: of pages 1 to 4, the range 2-3 leaves two. Pages
    // that a later piece brings are not tested.
    std::erase_if(children_, [&](const cmnRef<xpsPartTicketed>& child) {
        return !ranges.pageTest(static_cast<const xpsPage&>(*child).number());
    });
}

// --- the sequence ---

xpsDocumentSeq::xpsDocumentSeq(const char16_t* name, opcPackage* package)
    : xpsPartParent(name, sequence, package) {}
xpsDocumentSeq::xpsDocumentSeq(opcPackage* package) : xpsDocumentSeq(nullptr, package) {}

cmnRef<xpsDocumentSeq> xpsDocumentSeq::cloneWithTicket(ptTicket* ticket) const {
    return cmnRef<xpsDocumentSeq>::share(new xpsDocumentSeq(*this, ticket));
}

cmnRef<xpsPartTicketed> xpsDocumentSeq::makeChild(const char16_t* name) {
    const auto document = cmnRef<xpsDocument>::share(new xpsDocument(name, package()));
    // In a second reading of the sequence its documents are new objects, but their pages are
    // marked already. The document has to know this as well, or it would refuse them as repeated.
    if (has(xpsReread))
        document->reread();
    return document;
}

bool xpsDocumentSeq::markChild(std::u16string_view name) {
    return static_cast<xpsPackage*>(package())->markDocument(name);
}

// Like pageQuery, but it can also take from the end. The last document is known only when the
// whole sequence has been read, so last reads on even if children are waiting; without it, one
// waiting child is enough. True with an empty document means that none is left.
bool xpsDocumentSeq::documentQuery(cmnRef<xpsDocument>& document, bool last) {
    document.reset();
    while ((last || children_.empty()) && !has(opcPartLoaded))
        if (!digest())
            return cmnFail(cmnAboutParts, cmnNotFound, "xpsDocumentSeq::documentQuery",
                           "%ls: Failed to digest next sequence piece", name());
    if (!children_.empty()) {
        cmnRef<xpsPartTicketed>& child = last ? children_.back() : children_.front();
        document = cmnRef<xpsDocument>::adopt(static_cast<xpsDocument*>(child.detach()));
        // The entry emptied by detach has to go from the same end that it was taken from.
        if (last)
            children_.pop_back();
        else
            children_.pop_front();
    }
    return true;
}
