#pragma once

#include "ticket/ticket.h"

// A part with a print ticket of its own: a sequence, a document or a page. The ticket is the first
// of the related parts, whose entry is always there.
//
// These parts are held by counted references (cmnRef::share) and go with the last one. The one
// exception is the package's sequence, which nobody counts.
class xpsPartTicketed : public opcPart {
  public:
    xpsPartTicketed(const char16_t* name, uint32_t kind, opcPackage* package);

    // Null when the part has none.
    ptTicket* ticket() const noexcept { return static_cast<ptTicket*>(related_[0]); }
    void setTicket(ptTicket* ticket);

    uint32_t release(uint32_t n = 1) override;
    void relationshipsClear() override;

  protected:
    xpsPartTicketed(const xpsPartTicketed& other) = default;
    // Reads the relationships and gives the part its print ticket. Pages also become related to
    // their resources; of sequences and documents no more is read than is needed to find the
    // ticket, unless signatures count: a second one behind it is refused. Nothing that is found is
    // loaded. An archive that is still arriving is read until the
    // relationships are found, to its end when there are none; then, too, the answer is true. False
    // after an event.
    bool digestRelations();
    // Writes all related parts; false after an event in the given words.
    bool resourcesWrite(opcPackage& output, const char* location, const char* message);
};
