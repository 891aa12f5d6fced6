#pragma once

#include <cstdint>
#include <utility>

#include "bitmap/memory_budget.h"
#include "foundation/rect.h"
#include "raster/clip.h"
#include "raster/draw_context.h"
#include "tree/walkers.h"

class ptTicket;
class xamlParent;
class xpsPage;

// Draws a tree into bands. One serves a side; brushes draw their visuals into bitmaps of their own
// with further ones.
//
// Not reentrant, but for its content scope: elements set and restore what they change.
class xamlStDraw : public xamlSt, public pntDrawContext, public pntMemUser {
  public:
    // Page and ticket may be null where no side is drawn. The colour manager's page has begun.
    xamlStDraw(pntColorMgr& colors, pntMemMgr& memory, pntOut& output, const cfgBase& configuration,
               xpsPage* page, ptTicket* ticket);
    // For the content of a brush that draws into a bitmap: knows the same object, but no clip and
    // no group, and its origin is (0, 0).
    explicit xamlStDraw(const xamlStDraw& outer);

    xpsPage* const page;
    ptTicket* const ticket;

    // Must hold an entry before anything is drawn.
    pntClip::Stack clips;
    // What the origin of the bitmap being drawn into is on the side. Patterns of the device keep
    // their place on the side, whichever bitmap they are drawn into.
    int32_t originX = 0;
    int32_t originY = 0;
    // The part of the side that later bands will draw. Elements of the page that don't reach into
    // it are finished and may go.
    cmnRect remaining = cmnRectUnbounded;

    // 0 while elements of the page itself are drawn, more inside of brushes. Only the former set
    // objectBounds, and only they are finished.
    uint32_t contentDepth = 0;
    // Elements outside of opacity anchors take what they cover out of the coverage bitmap instead
    // of adding it.
    bool carving = false;

    // The opacity anchor whose children are drawn, or null. Meanwhile image and visual brushes add
    // their IMO_HINT_* bits to groupHints.
    xamlParent* group = nullptr;
    uint32_t groupHints = 0;
    void collectHints(uint32_t hints) {
        if (group)
            groupHints |= hints;
    }
};

// Held by a brush while it draws its content with the walker of its element.
class xamlContentScope {
  public:
    explicit xamlContentScope(xamlStDraw& walker)
        : walker_(walker), carving_(std::exchange(walker.carving, false)) {
        ++walker.contentDepth;
    }
    ~xamlContentScope() {
        --walker_.contentDepth;
        walker_.carving = carving_;
    }
    xamlContentScope(const xamlContentScope&) = delete;
    xamlContentScope& operator=(const xamlContentScope&) = delete;

  private:
    xamlStDraw& walker_;
    const bool carving_;
};
