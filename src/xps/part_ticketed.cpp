/*
 * Keeps the print ticket as a counted reference in the first related entry and deletes the part
 * when its last reference goes.
 */
#include "xps/part_ticketed.h"

#include "foundation/attempt.h"
#include "package/package.h"

xpsPartTicketed::xpsPartTicketed(const char16_t* name, uint32_t kind, opcPackage* package)
    : opcPart(name, kind, package) {
    set(opcPartCompress, package->options().compressMarkup);
    related_.push_back(nullptr);
}

void xpsPartTicketed::setTicket(ptTicket* ticket) {
    // Counted before the former is released, so setting the same ticket again can't end it.
    if (ticket)
        ticket->addRef();
    if (opcPart* former = std::exchange(related_[0], ticket))
        former->release();
}

uint32_t xpsPartTicketed::release(uint32_t n) {
    const uint32_t left = opcPart::release(n);
    // An n of 0 deletes nothing, even before the first reference.
    if (!left && n)
        delete this;
    return left;
}

void xpsPartTicketed::relationshipsClear() {
    // Brings back the null first entry, which ticket() reads without looking.
    Related none(1);
    opcPart::relationshipsClear();
    related_.swap(none);
}

bool xpsPartTicketed::resourcesWrite(opcPackage& output, const char* location,
                                     const char* message) {
    for (opcPart* part : related_)
        if (part && !part->has(opcPartUnwritable) && !part->write(output))
            return cmnFail(cmnAboutParts, cmnNotTransferred, location, message, name(),
                           part->name());
    return true;
}
