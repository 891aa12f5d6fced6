#include "package/package.h"

#include "foundation/failure.h"
#include "foundation/progress.h"
#include "foundation/xml_reader.h"
#include "package/markup_compatibility.h"
#include "package/relationships.h"

namespace {

constexpr char digestLocation[] = "opcRoot::digest";

template <class... Args>
bool report(uint32_t category, uint32_t code, const char* format, const Args&... args) {
    cmnErrorLog::Add(category, code, cmnRecord, digestLocation, format, args...);
    return false;
}

}  // namespace

// Reads the package relationships, which may come in pieces.
class opcRoot::Reading : public xmlConsumer {
  public:
    Reading(opcRoot& root, const cmnString& part, cmnRef<cmnStream> stream)
        : root_(root),
          package_(*root.package()),
          stream_(std::move(stream)),
          xml_(part, stream_.get(), package_.namespaces, xmlSkipText | xmlSkipComments),
          relationships_(root),
          filter_(root, {xmlNsRelationships, xmlNsCompatibility}, *this) {}

    bool nextPiece() { return stream_->nextSegment(); }
    uint32_t parse() { return xml_.parse(filter_); }
    const char16_t* name() const { return xml_.name(); }

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;

  private:
    enum class Scope { Outside, Relationships, Relationship };

    // Records a message that begins with document and line, and fails the parse.
    template <class... Args>
    uint32_t refuse(uint32_t category, uint32_t code, const char* format, const Args&... args) {
        cmnErrorLog::Add(category, code, cmnRecord, "opcRoot::beginElement", format, xml_.name(),
                         xml_.line(), args...);
        return xmlFail;
    }
    uint32_t startPart(const opcRelationship& found);
    uint32_t discardControl(const opcRelationship& found);
    uint32_t signatureOrigin(const opcRelationship& found);

    opcRoot& root_;
    opcPackage& package_;
    cmnRef<cmnStream> stream_;
    xmlReader xml_;
    opcRelationships relationships_;
    opcMarkup filter_;
    Scope scope_ = Scope::Outside;
};

uint32_t opcRoot::Reading::beginElement(const xmlName_t& name, xmlDeclarations,
                                        const xmlAttributes& attributes, void*) {
    if (name.nsId() != xmlNsRelationships)
        return refuse(2, 1, "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", name.text,
                      name.nsUri());
    if (scope_ == Scope::Outside) {
        if (name.text != u"Relationships")
            return refuse(2, 1, "%ls[%u]: Unexpected element encountered; nm: %ls", name.text);
        if (!attributes.empty())
            return refuse(2, 1, "%ls[%u]: Unexpected attribute for %ls element; nm: %ls, ns: %ls",
                          u"Relationships", name.text, name.nsUri());
        scope_ = Scope::Relationships;
        return xmlContinue;
    }
    if (scope_ == Scope::Relationship || name.text != u"Relationship")
        return refuse(2, 1, "%ls[%u]: Unexpected element; nm: %ls", name.text);

    opcRelationship found;
    if (!relationships_.parse(xml_, attributes, found))
        return xmlFail;
    scope_ = Scope::Relationship;
    if (found.type == opcRelFixedRepresentation)
        return startPart(found);
    if (found.type == opcRelDiscardControl)
        return discardControl(found);
    if (found.type == opcRelThumbnail)
        return relationships_.thumbnail(xml_, found, "opcRoot::beginElement") ? xmlContinue
                                                                              : xmlFail;
    if (found.type == opcRelSignatureOrigin)
        return signatureOrigin(found);
    if (found.kind == opcKindRelationships)
        return refuse(5, 1,
                      "%ls[%u]: Relationship parts may not have relationships [M1.25a]; uri: %ls",
                      found.target);
    return xmlContinue;
}

uint32_t opcRoot::Reading::startPart(const opcRelationship& found) {
    if (found.kind != opcKindDocumentSequence)
        return refuse(5, 1,
                      "%ls[%u]: Invalid content type for FixedDocumentSequence relationship "
                      "[M2.14a]; uri: %ls",
                      found.target);
    if (root_.startPart())
        return refuse(5, 3, "%ls[%u]: Multiple fixed document sequences not allowed; uri: %ls",
                      found.target);
    root_.setStartPart(
        package_.parts.factory().create(found.target.c_str(), found.kind, &package_));
    return root_.startPart() ? xmlContinue : xmlFail;
}

uint32_t opcRoot::Reading::discardControl(const opcRelationship& found) {
    if (found.kind != opcKindDiscardControl)
        return refuse(5, 1, "%ls[%u]: Invalid content type for DiscardControl; uri: %ls",
                      found.target);
    if (const opcPart* present = root_.discardControl())
        return refuse(0, 3, "%ls[%u]: Package has existing discard control; uri: %ls",
                      present->name());
    if (!package_.options().obeyDiscards)
        return xmlContinue;
    root_.setDiscardControl(package_.parts.partGet(found.target.c_str(), found.kind, &package_));
    return root_.discardControl()
               ? xmlContinue
               : refuse(0, 2, "%ls[%u]: Cannot reference discard control part; uri: %ls",
                        found.target);
}

uint32_t opcRoot::Reading::signatureOrigin(const opcRelationship& found) {
    if (root_.signatureOrigin())
        return refuse(5, 1, "%ls[%u]: Multiple Digital Signature Origin relationships not allowed");
    // The kind makes sure that the part is an origin, whatever the package calls one.
    opcPart* origin = found.kind == opcKindSignatureOrigin
                          ? package_.parts.partGet(found.target.c_str(), found.kind, &package_)
                          : nullptr;
    root_.setSignatureOrigin(dynamic_cast<dsOrigin*>(origin));
    return root_.signatureOrigin()
               ? xmlContinue
               : refuse(0, 2, "%ls[%u]: Cannot reference Digital Signature Origin part; uri: %ls",
                        found.target);
}

uint32_t opcRoot::Reading::endElement(const xmlName_t& name, void*) {
    static constexpr char location[] = "opcRoot::endElement";
    if (name.nsId() != xmlNsRelationships) {
        cmnErrorLog::Add(2, 1, cmnRecord, location,
                         "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", xml_.name(),
                         xml_.line(), name.text, name.nsUri());
        return xmlFail;
    }
    if (scope_ == Scope::Outside)
        return xmlContinue;
    const bool inner = scope_ == Scope::Relationship;
    const char16_t* expected = inner ? u"Relationship" : u"Relationships";
    if (name.text != expected) {
        cmnErrorLog::Add(2, 1, cmnRecord, location,
                         "%ls[%u]: Expecting closse for %ls element but encountered %ls",
                         xml_.name(), xml_.line(), expected, name.text);
        return xmlFail;
    }
    scope_ = inner ? Scope::Relationships : Scope::Outside;
    return xmlContinue;
}

opcRoot::opcRoot(opcPackage* package) : opcPart(u"/", opcKindRoot, package) {
    related_.resize(3);
}

opcRoot::~opcRoot() {
    relationshipsClear();
}

void opcRoot::setStartPart(opcPartOwner<opcPart> part) {
    const opcPartOwner<opcPart> former(std::exchange(related_[0], part.release()));
}

void opcRoot::setManaged(uint32_t index, opcPartManaged* part) {
    if (part)
        part->addRef();
    if (opcPart* former = std::exchange(related_[index], part))
        former->release();
}

void opcRoot::relationshipsClear() {
    setStartPart(nullptr);
    setManaged(1, nullptr);
    setManaged(2, nullptr);
}

bool opcRoot::digest() {
    while (!startPart()) {
        if (has(opcPartLoaded))
            return report(0, 2, "%ls: Failed to retrieve a FixedDocument sequence relationship",
                          relationshipsUri());
        if (!readPiece())
            return false;
    }
    return true;
}

bool opcRoot::digestAll() {
    while (!has(opcPartLoaded))
        if (!readPiece())
            return false;
    return true;
}

bool opcRoot::readPiece() try {
    if (failed_)
        return false;
    failed_ = true;  // unless all goes well
    if (!reading_) {
        const cmnString part = relationshipsUri();
        uint32_t kind;
        if (!package()->contentTypes.find(part, kind))
            return report(5, 1, "Failed to determine relationship type of root part; uri: %ls",
                          name());
        if (kind != opcKindRelationships)
            return report(5, 1, "Content type of root part is not relation type; uri: %ls", name());
        cmnRef<cmnStream> stream = package()->archive.partOpen(part, opcOpenRead | opcOpenArrived);
        if (!stream)
            return report(0, 2, "Root part cannot be located; uri: %ls", name());
        reading_ = std::make_unique<Reading>(*this, part, std::move(stream));
    } else if (!reading_->nextPiece()) {
        return report(0, 2, "%ls: Cannot advance to next piece in part stream; ", reading_->name());
    }
    const uint32_t result = reading_->parse();
    failed_ = result == xmlParseFailed;
    set(opcPartLoaded, result == xmlParseDone);
    if (result != xmlParsePieceEnd)
        reading_.reset();
    return !failed_;
} catch (const std::exception&) {
    reading_.reset();
    return false;  // recorded where it was thrown
}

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
    try {
        root.relationshipsClear();
    } catch (const std::exception&) {
        // Recorded by the part that could not be dropped.
    }
    parts.purgePackage(this);
}

bool opcPackage::digest() {
    return contentTypes.digest() && root.digest();
}

dsResult opcPackage::validateSignatures() {
    if (!root.digestAll())
        return dsNotValidated;
    return root.signatureOrigin() ? root.signatureOrigin()->validate() : dsValid;
}

bool opcPackage::cancelled() const noexcept {
    return progress && progress->cancelled();
}
