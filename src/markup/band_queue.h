#pragma once

#include <cstdint>
#include <map>

#include "tree/element.h"

// Keeps the elements of a page out of its tree until the bands have come down to them. Since
// drawing removes those that are finished, a band then walks only what reaches into its rows,
// however much else the page holds.
class xamlBandQueue {
  public:
    // Takes out all that begins below the first band, by its device bounds. Bands begin at `top`
    // and have `rows` rows each. Parents keep their bounds and feature bits; until all is back,
    // elements may leave the tree, but none may join it. What never comes back goes with the queue.
    xamlBandQueue(xamlParent& page, int32_t top, int32_t rows);

    // Puts those that begin above a row back where they stood.
    void admit(int32_t bottom);

  private:
    struct Waiting {
        cmnRef<xamlParent> parent;  // which may have been finished meanwhile
        cmnRef<xamlElement> element;
    };

    void takeFrom(xamlParent& parent, int64_t ownBand);

    const int64_t top_;
    const int64_t rows_;
    // By the top of their first band. Siblings stand together, in their order.
    std::map<int64_t, xamlVector<Waiting>> waiting_;
};
