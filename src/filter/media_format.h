#pragma once

#include <cstdint>

#include "device/imo.h"
#include "foundation/vector.h"

class cfgBase;
class ptTicket;
class xpsPage;
struct pntMedia;

// What a sheet is asked to be: the question to the device, and what its answer is understood with.
struct rovMediaQuery {
    IMO_MEDIAINFO info{};  // without device data and ticket
    cmnVec2 size;          // of the media in 1/96 inch, as the page is oriented
    uint32_t orientation = 0;
    uint32_t areaKind = 0;  // a cfgAreaKind
};

// `resolution` is that of pages whose ticket names none. Unless the device takes media as they are
// oriented, it is asked for the upright one.
rovMediaQuery rovMediaAsk(xpsPage& page, const ptTicket* ticket, const uint32_t (&resolution)[2],
                          bool oriented);

// The answer in place of a device that has none: 24 bits a pixel in blue, green and red.
IMO_MEDIAFORMAT rovMediaBuiltIn(const IMO_MEDIAINFO& info);

// A length in 1/96 inch as devices take it, in 1/1000 inch.
int32_t rovThousandths(float length);

// Makes the media state from an answer. False, and the state as it was, when the answer can't be
// used. 16-bit formats are for devices that take them everywhere.
bool rovMediaAccept(const rovMediaQuery& query, const IMO_MEDIAFORMAT& answer, ptTicket* ticket,
                    cfgBase& configuration, bool takes16Bit, pntMedia& media);
