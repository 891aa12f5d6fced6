/*
 * Chooses the class of a part by its kind and by whether its content is at hand as a stream. A
 * ticket with data becomes a ptTicketLocal, while other kinds with data go to the base factory.
 * The richer classes of the switch are therefore made only without data, and kinds it doesn't list
 * also fall to the base.
 */
#include "xps/factory.h"

#include "xps/dictionary_part.h"
#include "xps/discard.h"
#include "xps/document.h"

opcPartOwner<opcPart> xpsDocumentFactory::make(const char16_t* name, uint32_t kind,
                                               opcPackage* package, cmnStream* data) {
    if (kind == opcKindTicket && data)
        return opcPartOwner<opcPart>(new ptTicketLocal(name, data, package));
    if (data)
        return xpsPartFactory::make(name, kind, package, data);
    switch (kind) {
        case opcKindTicket:
            return opcPartOwner<opcPart>(new ptTicket(name, package));
        case opcKindDocumentSequence:
            return opcPartOwner<opcPart>(new xpsDocumentSeq(name, package));
        case opcKindDictionary:
            return opcPartOwner<opcPart>(new xpsResourceDict(name, package));
        case opcKindDiscardControl:
            return opcPartOwner<opcPart>(new xpsDiscard(name, package));
        default:
            return xpsPartFactory::make(name, kind, package, nullptr);
    }
}
