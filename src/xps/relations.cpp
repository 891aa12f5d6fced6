// The relationships of sequences, documents and pages: one reader, and a table of what differs.
#include "config/config.h"
#include "foundation/attempt.h"
#include "package/package.h"
#include "package/relationships.h"
#include "xps/package.h"
#include "xps/part_ticketed.h"

namespace {

// The rows below fill the members by position, so a new one must be put into each row at the same
// place. After the place of the relationship, secondTicket takes two names, that of the present
// ticket and that of the new one, and noTicket takes one, the target.
struct Level {
    uint32_t kind;
    uint32_t scope;  // of its ticket
    bool resources;
    opcRelationshipReader::Messages messages;
    cmnEventCategory secondTicketCategory;
    const char* secondTicket;
    const char* noTicket;
};

constexpr Level levels[] = {
    {opcKindDocumentSequence,
     ptScopeJob,
     false,
     {"xpsDocumentSeq::digestRelations",
      "%ls: Failed to resolve FixedDocumentSequence relationship part type",
      "%ls: FixedDocumentSequence relationship part does not have relationship content type "
      "[M1.30b]."},
     cmnAboutParts,
     "%ls[%u]: Sequence has existing ticket; exist: %ls, new: %ls",
     "%ls[%u]: Cannot reference print ticket; uri: %ls"},
    {opcKindFixedDocument,
     ptScopeDocument,
     false,
     {"xpsDocument::digestRelations", "%ls: Failed to resolve FixedDocument relationship part type",
      "%ls: FixedDocument relationship part does not have relationship content type [M1.30b]."},
     cmnAboutParts,
     "%ls[%u]: Document has existing ticket; exist: %ls, new: %ls",
     "%ls[%u]: Cannot reference print ticket; uri: %ls"},
    {opcKindFixedPage,
     ptScopePage,
     true,
     {"xpsPage::digestRelations", "%ls: Failed to resolve FixedPage relationship part type",
      "%ls: FixedPage relationship part does not have relationship content type [M1.30b]."},
     cmnAboutContent,
     "%ls[%u]: Page has existing ticket; exist: %ls, new: %ls",
     "%ls[%u]: Cannot reference the print ticket; uri: %ls"},
};

// Searches the table by the kind of the part. A kind without a row throws, which the handler of
// digestRelations turns into its result. The reference stays valid, as the table is static.
const Level& levelOf(const opcPart& part) {
    for (const Level& level : levels)
        if (level.kind == part.kind())
            return level;
    throw cmnException("xpsPartTicketed::digestRelations", "Part has no relationships; uri: %ls",
                       part.name());
}

class Reading final : public opcRelationshipReader {
  public:
    Reading(xpsPartTicketed& part, const Level& level, cmnStream* stream)
        : opcRelationshipReader(part, stream, level.messages.location),
          part_(part),
          level_(level) {}

    bool run();

  private:
    uint32_t relationship(const opcRelationship& found) override;
    uint32_t ticket(const opcRelationship& found);
    uint32_t resource(const opcRelationship& found);

    xpsPartTicketed& part_;
    const Level& level_;
};

bool Reading::run() {
    // Resources may stand behind the ticket, so a page is read to its end, and so is any part of a
    // package that counts signatures. The cast needs a package that is an xpsPackage.
    const bool readsAll =
        level_.resources || static_cast<const xpsPackage&>(package_).signaturesCount;
    for (;;) {
        const uint32_t result = parse();
        // Only the end of a piece keeps the loop going. Of the other results xmlParseFailed alone
        // makes the answer false.
        if (result != xmlParsePieceEnd)
            return result != xmlParseFailed;
        // Asked between pieces, not after each relationship: a second ticket in the same piece is
        // still refused, while one in a later piece is not seen. It comes before nextPiece so that
        // no further piece is asked for once the ticket is there. If tickets are ignored, none is
        // set and the reading goes on.
        if (part_.ticket() && !readsAll)
            return true;
        if (!nextPiece())
            return cmnFail(cmnAboutMarkup, cmnNotTransferred, level_.messages.location,
                           "%ls: Cannot advance to next piece in part stream", name());
    }
}

// Types are compared without regard to case. A required resource of a sequence or a document falls
// through to ignore, because only the page's row sets resources.
uint32_t Reading::relationship(const opcRelationship& found) {
    if (cmnEqualNoCase(found.type, opcRelPrintTicket))
        return ticket(found);
    if (level_.resources && cmnEqualNoCase(found.type, opcRelRequiredResource))
        return resource(found);
    if (cmnEqualNoCase(found.type, opcRelThumbnail))
        return thumbnail(found);
    return ignore(found);
}

uint32_t Reading::ticket(const opcRelationship& found) {
    if (const opcPart* present = part_.ticket())
        return refuse(level_.secondTicketCategory, cmnDuplicate, level_.secondTicket,
                      present->name(), found.target);
    if (found.kind != opcKindTicket)
        return refuse(cmnAboutContent, cmnInvalid,
                      "%ls[%u]: Invalid content type for PrintTicket [M2.10b]");
    // Stands after the check of the kind, so a target of the wrong kind is refused even when
    // tickets are ignored.
    const cfgBase* configuration = package_.configuration;
    if (configuration && configuration->creationContext().flags & cfgIgnoreTickets)
        return xmlContinue;
    // A part that cannot be had and one that is no ptTicket both end as null here, and so in the
    // same refusal.
    auto* ticket = dynamic_cast<ptTicket*>(
        package_.parts.partGet(found.target.c_str(), opcKindTicket, &package_));
    if (!ticket)
        return refuse(cmnAboutParts, cmnNotFound, level_.noTicket, found.target);
    part_.setTicket(&ticket->usedAt(level_.scope));
    return xmlContinue;
}

uint32_t Reading::resource(const opcRelationship& found) {
    // The archive is asked first, so that partGet is not called for a name that it lacks.
    opcPart* const part = package_.archive.partExists(found.target)
                              ? package_.parts.partGet(found.target.c_str(), found.kind, &package_)
                              : nullptr;
    if (!part)
        return refuse(cmnAboutParts, cmnNotFound, "%ls[%u]: Could not reference resource; uri: %ls",
                      found.target);
    if (!part_.relate(part))
        return refuse(cmnAboutParts, cmnFailed,
                      "%ls[%u]: Failed to add relationship to part; uri: %ls", found.target);
    return xmlContinue;
}

}  // namespace

bool xpsPartTicketed::digestRelations() try {
    const Level& level = levelOf(*this);
    // The kinds opened with opcOpenArrived are those for which run may stop at the ticket; a page
    // needs its whole list. The reference keeps the stream for as long as Reading uses it. Without
    // a stream there is nothing to read and the answer is true.
    const cmnRef<cmnStream> stream = opcRelationshipReader::open(
        *this, opcOpenRead | (level.resources ? 0u : uint32_t{opcOpenArrived}), level.messages);
    return !stream || Reading(*this, level, stream.get()).run();
} catch (const std::exception& failure) {
    return cmnCaught("xpsPartTicketed::digestRelations", failure);
}
