/*
 * Reads the relationships of a package's root and holds the parts that they lead to: the start
 * part, the discard control and the signature origin. opcRoot reads on demand: digest stops once
 * the start part is known, digestAll goes on to the end, and both call readPiece, which keeps a
 * Reading alive from one piece to the next. The Reading checks each relationship and fills the
 * slots of the root. opcPackage reads content types before the root, because the root's
 * relationships part is itself looked up there.
 */
#include "package/package.h"

#include "foundation/attempt.h"
#include "foundation/progress.h"
#include "package/relationships.h"

static constexpr char digestLocation[] = "opcRoot::digest";

// Reads the package relationships, which may come in pieces. Nothing else may stand among them.
class opcRoot::Reading : public opcRelationshipReader {
  public:
    Reading(opcRoot& root, cmnStream* stream)
        : opcRelationshipReader(root, stream, "opcRoot::beginElement"), root_(root) {}

  private:
    // Follows the nesting, which is two levels deep: one Relationships element, and in it
    // Relationship elements that hold no others. Start tags move inwards, endElement moves back
    // out.
    enum class Scope { Outside, Relationships, Relationship };

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;
    uint32_t relationship(const opcRelationship& found) override;
    uint32_t startPart(const opcRelationship& found);
    uint32_t discardControl(const opcRelationship& found);
    uint32_t signatureOrigin(const opcRelationship& found);

    opcRoot& root_;
    Scope scope_ = Scope::Outside;
};

uint32_t opcRoot::Reading::beginElement(const xmlName_t& name, xmlDeclarations declarations,
                                        const xmlAttributes& attributes, void*) {
    if (name.nsId() != xmlNsRelationships)
        return refuse(cmnAboutMarkup, cmnInvalid,
                      "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", name.text,
                      name.nsUri());
    if (scope_ == Scope::Outside) {
        if (name.text != u"Relationships")
            return refuse(cmnAboutMarkup, cmnInvalid,
                          "%ls[%u]: Unexpected element encountered; nm: %ls", name.text);
        // The outer element may carry no attributes at all.
        if (!attributes.empty())
            return refuse(cmnAboutMarkup, cmnInvalid,
                          "%ls[%u]: Unexpected attribute for %ls element; nm: %ls, ns: %ls",
                          u"Relationships", name.text, name.nsUri());
        scope_ = Scope::Relationships;
        return xmlContinue;
    }
    if (scope_ == Scope::Relationship || name.text != u"Relationship")
        return refuse(cmnAboutMarkup, cmnInvalid, "%ls[%u]: Unexpected element; nm: %ls",
                      name.text);
    // Set before the attributes are read, so that the next tag must be the end of this element.
    scope_ = Scope::Relationship;
    return opcRelationshipReader::beginElement(name, declarations, attributes, nullptr);
}

// Types outside the four named here go to ignore. A thumbnail is handled by the base class and
// takes no slot of the root.
uint32_t opcRoot::Reading::relationship(const opcRelationship& found) {
    if (found.type == opcRelFixedRepresentation)
        return startPart(found);
    if (found.type == opcRelDiscardControl)
        return discardControl(found);
    if (found.type == opcRelThumbnail)
        return thumbnail(found);
    if (found.type == opcRelSignatureOrigin)
        return signatureOrigin(found);
    return ignore(found);
}

uint32_t opcRoot::Reading::startPart(const opcRelationship& found) {
    if (found.kind != opcKindDocumentSequence)
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Invalid content type for FixedDocumentSequence relationship "
                      "[M2.14a]; uri: %ls",
                      found.target);
    // A second relationship of this type is refused even if it names the same part.
    if (root_.startPart())
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Multiple fixed document sequences not allowed; uri: %ls",
                      found.target);
    // The part comes straight from the factory and the root becomes its owner, unlike the other
    // two, which come from the table of parts. A failed creation leaves the slot empty and ends
    // the parse.
    root_.setStartPart(
        package_.parts.factory().create(found.target.c_str(), found.kind, &package_));
    return root_.startPart() ? xmlContinue : xmlFail;
}

uint32_t opcRoot::Reading::discardControl(const opcRelationship& found) {
    if (found.kind != opcKindDiscardControl)
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Invalid content type for DiscardControl; uri: %ls", found.target);
    if (const opcPart* present = root_.discardControl())
        return refuse(cmnAboutParts, cmnInvalid,
                      "%ls[%u]: Package has existing discard control; uri: %ls", present->name());
    // The content type is checked even when discards are not obeyed. In that case the slot stays
    // empty, so a second discard control is not noticed either.
    if (!package_.options().obeyDiscards)
        return xmlContinue;
    root_.setDiscardControl(package_.parts.partGet(found.target.c_str(), found.kind, &package_));
    return root_.discardControl()
               ? xmlContinue
               : refuse(cmnAboutParts, cmnNotFound,
                        "%ls[%u]: Cannot reference discard control part; uri: %ls", found.target);
}

uint32_t opcRoot::Reading::signatureOrigin(const opcRelationship& found) {
    if (root_.signatureOrigin())
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Multiple Digital Signature Origin relationships not allowed");
    // The kind makes sure that the part is an origin, whatever the package calls one.
    opcPart* origin = found.kind == opcKindSignatureOrigin
                          ? package_.parts.partGet(found.target.c_str(), found.kind, &package_)
                          : nullptr;
    // The cast of a null pointer gives null, so a wrong content type, a part that could not be had
    // and a part of another class all end in the event below.
    root_.setSignatureOrigin(dynamic_cast<dsOrigin*>(origin));
    return root_.signatureOrigin()
               ? xmlContinue
               : refuse(cmnAboutParts, cmnNotFound,
                        "%ls[%u]: Cannot reference Digital Signature Origin part; uri: %ls",
                        found.target);
}

uint32_t opcRoot::Reading::endElement(const xmlName_t& name, void*) {
    static constexpr char location[] = "opcRoot::endElement";
    if (name.nsId() != xmlNsRelationships) {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, location,
                         "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", reader_->name(),
                         reader_->line(), name.text, name.nsUri());
        return xmlFail;
    }
    // Behind the last end tag there is nothing left to match.
    if (scope_ == Scope::Outside)
        return xmlContinue;
    // Within a Relationship its own end tag is due, otherwise that of Relationships. Each moves
    // the scope one level out.
    const bool inner = scope_ == Scope::Relationship;
    const char16_t* expected = inner ? u"Relationship" : u"Relationships";
    if (name.text != expected) {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, location,
                         "%ls[%u]: Expecting closse for %ls element but encountered %ls",
                         reader_->name(), reader_->line(), expected, name.text);
        return xmlFail;
    }
    scope_ = inner ? Scope::Relationships : Scope::Outside;
    return xmlContinue;
}

opcRoot::opcRoot(opcPackage* package) : opcPart(u"/", opcKindRoot, package) {
    // Slot 0 owns the start part; slots 1 and 2 hold counted references. All begin empty, and the
    // setters index them without a check, so they must exist first.
    related_.resize(3);
}

opcRoot::~opcRoot() {
    // The slots are plain pointers, which the vector would drop without releasing the parts.
    relationshipsClear();
}

void opcRoot::setStartPart(opcPartOwner<opcPart> part) {
    // The new part is in its slot before the former one is destroyed at the end of the function.
    const opcPartOwner<opcPart> former(std::exchange(related_[0], part.release()));
}

void opcRoot::setManaged(uint32_t index, opcPartManaged* part) {
    // Counted up before the former part is released: if both are the same, the count cannot fall
    // to zero in between.
    if (part)
        part->addRef();
    if (opcPart* former = std::exchange(related_[index], part))
        former->release();
}

// Can be called again, since empty slots are passed over. It is: by the package's destructor and
// then by that of the root.
void opcRoot::relationshipsClear() {
    setStartPart(nullptr);
    setManaged(1, nullptr);
    setManaged(2, nullptr);
}

bool opcRoot::digest() {
    // Stops with the piece that brings the start part, so relationships in later pieces may still
    // be unread when this returns true. Reaching the end without one is a failure.
    while (!startPart()) {
        if (has(opcPartLoaded))
            return cmnFail(cmnAboutParts, cmnNotFound, digestLocation,
                           "%ls: Failed to retrieve a FixedDocument sequence relationship",
                           relationshipsUri());
        if (!readPiece())
            return false;
    }
    return true;
}

// Goes on where digest stopped, and returns true at once when everything has been read.
bool opcRoot::digestAll() {
    while (!has(opcPartLoaded))
        if (!readPiece())
            return false;
    return true;
}

bool opcRoot::readPiece() try {
    // A failure is final: later calls answer false without reading again or adding another event.
    if (failed_)
        return false;
    // Set in advance so that each early return and each exception below leaves it set; only the
    // result of a parse clears it.
    failed_ = true;  // unless all goes well
    // The first call looks up the content type and opens the stream. Later ones find the
    // unfinished reading and move it to its next piece.
    if (!reading_) {
        const cmnString part = relationshipsUri();
        uint32_t kind;
        if (!package()->contentTypes.find(part, kind))
            return cmnFail(cmnAboutContent, cmnInvalid, digestLocation,
                           "Failed to determine relationship type of root part; uri: %ls", name());
        if (kind != opcKindRelationships)
            return cmnFail(cmnAboutContent, cmnInvalid, digestLocation,
                           "Content type of root part is not relation type; uri: %ls", name());
        cmnRef<cmnStream> stream = package()->archive.partOpen(part, opcOpenRead | opcOpenArrived);
        if (!stream)
            return cmnFail(cmnAboutParts, cmnNotFound, digestLocation,
                           "Root part cannot be located; uri: %ls", name());
        reading_ = std::make_unique<Reading>(*this, stream.get());
    } else if (!reading_->nextPiece()) {
        return cmnFail(cmnAboutParts, cmnNotFound, digestLocation,
                       "%ls: Cannot advance to next piece in part stream; ", reading_->name());
    }
    const uint32_t result = reading_->parse();
    // Of the three results, a failure keeps the flag and drops the reading, the end of the
    // document sets opcPartLoaded and drops it, and the end of a piece keeps it for the next call.
    failed_ = result == xmlParseFailed;
    set(opcPartLoaded, result == xmlParseDone);
    if (result != xmlParsePieceEnd)
        reading_.reset();
    return !failed_;
} catch (const std::exception& failure) {
    // failed_ is still set here if the exception came from the reading, so an interrupted parse is
    // not taken up again.
    reading_.reset();
    return cmnCaught(digestLocation, failure);
}

// contentTypes and root get the address of a package that is still being built; the root's
// constructor only hands it to its base.
opcPackage::opcPackage(opcArchive& archive, cfgBase* configuration, opcPartTable& parts,
                       xmlNamespaceTbl& namespaces, cmnErrorLog* log, cmnProgress* progress)
    : archive(archive),
      parts(parts),
      namespaces(namespaces),
      configuration(configuration),
      log(log),
      progress(progress),
      contentTypes(this),
      root(this) {}

opcPackage::~opcPackage() {
    // Members are destroyed after this body has run. The root therefore lets go of its parts here,
    // before the table drops those of this package.
    root.relationshipsClear();
    parts.purgePackage(this);
}

bool opcPackage::digest() {
    return contentTypes.digest() && root.digest();
}

dsResult opcPackage::validateSignatures() {
    // The signature origin may stand in a piece behind the one with the start part, so digest
    // would not be enough.
    if (!root.digestAll())
        return dsNotValidated;
    // A package without a signature origin counts as valid, not as unvalidated.
    if (!root.signatureOrigin())
        return dsValid;
    // A part's type is signed, and a later piece may override it.
    while (!contentTypes.has(opcPartLoaded))
        if (!contentTypes.digest())
            return dsNotValidated;
    return root.signatureOrigin()->validate();
}

bool opcPackage::cancelled() const noexcept {
    // Without a progress object nothing can be cancelled.
    return progress && progress->cancelled();
}
