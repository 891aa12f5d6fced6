// The answers of the common configuration that depend on a print ticket.
#include "config/readers/common.h"

uint32_t cfgCommon::colorMode(ptTicket* ticket, uint8_t* chosen) {
    if (chosen)
        *chosen = 0;
    if (ticket)
        throw cmnException("cfgCommon::colorMode", "Print tickets can't be read yet");
    return 2;
}

std::u16string_view cfgCommon::formToTrayFind(ptTicket* ticket) const {
    if (ticket)
        throw cmnException("cfgCommon::formToTrayFind", "Print tickets can't be read yet");
    return {};
}
