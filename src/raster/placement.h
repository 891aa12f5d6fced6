#pragma once

#include <cstdint>
#include <optional>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "foundation/vector.h"

struct pntMedia;

// A page as it is to be laid onto a side of a sheet.
struct pntPagePlacement {
    cmnVec2 mediaSize;         // 1/96 inch, upright as the page is defined
    uint32_t orientation = 0;  // a ptOrientation: even upright, 2 and 3 upside down
    bool rotate180 = false;    // as the ticket asks for
    bool backSide = false;     // backs may have to be turned
    // The printable area as the layout saw it, when it has fitted the content into that. A turn can
    // take it off the device's, where margins are unequal: it is moved back.
    std::optional<cmnRect> fittedTo = {};
};

// From the page's units to the pixels of the side.
cmnMatrix pntPageMatrixBuild(const pntMedia& media, const pntPagePlacement& page);
