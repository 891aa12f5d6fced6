#include "xps/relations.h"

#include "config/config.h"
#include "foundation/failure.h"
#include "foundation/xml_reader.h"
#include "package/markup_compatibility.h"
#include "package/package.h"
#include "package/relationships.h"
#include "xps/part_ticketed.h"

namespace {

struct Level {
    uint32_t kind;
    uint32_t scope;  // of its ticket
    const char* name;
    const char* shortName;
    uint32_t duplicateCategory;
    bool resources;
};

constexpr Level levels[] = {
    {opcKindDocumentSequence, ptScopeJob, "FixedDocumentSequence", "Sequence", 0, false},
    {opcKindFixedDocument, ptScopeDocument, "FixedDocument", "Document", 0, false},
    {opcKindFixedPage, ptScopePage, "FixedPage", "Page", 5, true},
};

const Level& levelOf(const opcPart& part) {
    for (const Level& level : levels)
        if (level.kind == part.kind())
            return level;
    throw cmnException("xpsReadRelations", "Part has no relationships; uri: %ls", part.name());
}

class Reading final : public xmlConsumer {
  public:
    Reading(xpsPartTicketed& part, const Level& level, const cmnString& name, cmnStream* stream)
        : part_(part),
          package_(*part.package()),
          level_(level),
          xml_(name, stream, package_.namespaces, xmlSkipText | xmlSkipComments),
          relationships_(part),
          filter_(part, {xmlNsRelationships, xmlNsCompatibility}, *this) {}

    bool run();

  private:
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t ticket(const opcRelationship& found);
    uint32_t resource(const opcRelationship& found);

    // Records a message that begins with document and line, and fails the parse.
    template <class... Args>
    uint32_t refuse(uint32_t category, uint32_t code, const char* format, const Args&... args) {
        cmnErrorLog::Add(category, code, cmnRecord, "xpsReadRelations", format, xml_.name(),
                         xml_.line(), args...);
        return xmlFail;
    }

    xpsPartTicketed& part_;
    opcPackage& package_;
    const Level& level_;
    xmlReader xml_;
    opcRelationships relationships_;
    opcMarkup filter_;
};

bool Reading::run() {
    for (;;) {
        const uint32_t result = xml_.parse(filter_);
        if (result != xmlParsePieceEnd)
            return result != xmlParseFailed;
        if (part_.ticket() && !level_.resources)
            return true;
        if (!xml_.nextPiece()) {
            cmnErrorLog::Add(2, 9, cmnRecord, "xpsReadRelations",
                             "%ls: Cannot advance to next piece in part stream", xml_.name());
            return false;
        }
    }
}

uint32_t Reading::beginElement(const xmlName_t& name, xmlDeclarations,
                               const xmlAttributes& attributes, void*) {
    if (name.nsId() != xmlNsRelationships || name.text != u"Relationship")
        return xmlContinue;
    opcRelationship found;
    if (!relationships_.parse(xml_, attributes, found))
        return xmlFail;
    if (cmnEqualNoCase(found.type, opcRelPrintTicket))
        return ticket(found);
    if (level_.resources && cmnEqualNoCase(found.type, opcRelRequiredResource))
        return resource(found);
    if (cmnEqualNoCase(found.type, opcRelThumbnail))
        return relationships_.thumbnail(xml_, found, "xpsReadRelations") ? xmlContinue : xmlFail;
    if (found.kind == opcKindRelationships)
        return refuse(5, 1,
                      "%ls[%u]: Relationship parts may not have relationships [M1.25a]; uri: %ls",
                      found.target);
    return xmlContinue;
}

uint32_t Reading::ticket(const opcRelationship& found) {
    if (const opcPart* present = part_.ticket())
        return refuse(level_.duplicateCategory, 3,
                      "%ls[%u]: %hs has existing ticket; exist: %ls, new: %ls", level_.shortName,
                      present->name(), found.target);
    if (found.kind != opcKindTicket)
        return refuse(5, 1, "%ls[%u]: Invalid content type for PrintTicket [M2.10b]");
    const cfgBase* configuration = package_.configuration;
    if (configuration && configuration->creationContext().flags & cfgIgnoreTickets)
        return xmlContinue;
    auto* ticket = dynamic_cast<ptTicket*>(
        package_.parts.partGet(found.target.c_str(), opcKindTicket, &package_));
    if (!ticket)
        return refuse(0, 2, "%ls[%u]: Cannot reference print ticket; uri: %ls", found.target);
    ticket->lowerScope(level_.scope);
    part_.setTicket(ticket);
    return xmlContinue;
}

uint32_t Reading::resource(const opcRelationship& found) {
    opcPart* const part = package_.archive.partExists(found.target)
                              ? package_.parts.partGet(found.target.c_str(), found.kind, &package_)
                              : nullptr;
    if (!part)
        return refuse(0, 2, "%ls[%u]: Could not reference resource; uri: %ls", found.target);
    if (!part_.relate(part))
        return refuse(0, 6, "%ls[%u]: Failed to add relationship to part; uri: %ls", found.target);
    return xmlContinue;
}

}  // namespace

bool xpsReadRelations(xpsPartTicketed& part) try {
    const Level& level = levelOf(part);
    opcPackage& package = *part.package();
    const cmnString name = part.relationshipsUri();
    // An archive that is still arriving is searched for a document's relationships only so far:
    // most documents have none, and printing starts before the archive's end. Pages need theirs.
    const bool limited = !level.resources && package.configuration;
    const cmnRef<cmnStream> stream = package.archive.partOpen(
        name, opcOpenRead | opcOpenRandom | (level.resources ? 0u : uint32_t{opcOpenArrived}),
        limited ? package.configuration->documentRelationSearchDistance() : opcNoLimit);
    if (!stream)
        return true;

    uint32_t kind;
    if (!package.contentTypes.find(name, kind))
        cmnErrorLog::Add(0, 1, cmnRecordAndThrow, "xpsReadRelations",
                         "%ls: Failed to resolve %hs relationship part type", name, level.name);
    if (kind != opcKindRelationships)
        cmnErrorLog::Add(5, 1, cmnRecordAndThrow, "xpsReadRelations",
                         "%ls: %hs relationship part does not have relationship content type "
                         "[M1.30b].",
                         name, level.name);
    return Reading(part, level, name, stream.get()).run();
} catch (const std::exception&) {
    return false;  // recorded where it was thrown
}
