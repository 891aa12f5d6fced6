// The answers of the common configuration that depend on a print ticket.
#include "descriptions/common.h"
#include "package/package.h"
#include "ticket/settings/color.h"
#include "ticket/settings/media.h"
#include "ticket/ticket.h"

// Answers 0 for monochrome, 1 for grayscale and 2 for everything else, also without a ticket or
// without a colour setting in it. `chosen` may be null.
uint32_t cfgCommon::colorMode(ptTicket* ticket, uint8_t* chosen) {
    if (chosen)
        *chosen = 0;
    const ptOutputColor* const color = ticket ? ticket->get<ptPageOutputColor>() : nullptr;
    if (!color)
        return 2;
    return color->code() == ptMonochrome ? 0 : color->code() == ptGrayscale ? 1 : 2;
}

std::u16string_view cfgCommon::formToTrayFind(ptTicket* ticket) const {
    const ptMediaSize* const size = ticket ? ticket->get<ptPageMediaSize>() : nullptr;
    if (!size)
        return {};
    // The option's name is spelled with the namespaces of the ticket's package before the other
    // overload looks it up.
    return formToTrayFind(size->optionName(ticket->package()->namespaces));
}
