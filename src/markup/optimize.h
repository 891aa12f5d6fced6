#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "geometry/flatten.h"
#include "tree/element.h"
#include "tree/walkers.h"

class cfgBase;
class pntColorMgr;
class pntMemMgr;
class ptTicket;
class xpsPage;

// Rewrites a page before it is drawn: runs handlers over its elements, those inside of visual
// brushes included. One serves all passes over a page; handlers are registered for one pass and
// cleared after it.
//
// Elements come before their parents. An element's visual brushes are walked right after its own
// handlers ran. They and their visuals become private copies on the way, and every visual gets a
// canvas around it, so that handlers find the same there as on the page. No other shared node may
// be changed.
class xamlStOptimize : public xamlStClone, public FlattenContext {
  public:
    // Where the walk is. Handlers that replace or remove the current element do it here.
    class iterator {
      public:
        iterator(xamlStOptimize& walker, xamlElement& root, const cmnMatrix& outer);
        ~iterator();
        iterator(const iterator&) = delete;
        iterator& operator=(const iterator&) = delete;

        // Null at the end.
        xamlElement* current() const noexcept { return current_; }
        // From the current element's units, its own transform included, to those around the root;
        // multiply by the walker's deviceMatrix for device pixels.
        const cmnMatrix& matrix() const noexcept { return levels_.back().matrix; }
        // The same without the current element's own transform.
        const cmnMatrix& outerMatrix() const noexcept { return levels_[levels_.size() - 2].matrix; }
        // Where content can be seen here: the visible area, less what the clips of the elements
        // around the current one cut away. In the units around the root.
        cmnRect visibleBounds();
        // After the current element's transform changed.
        void updateMatrix();

        // Puts another element in the current one's place, which becomes the current one, and
        // answers the old one. Not for the root, a page or a canvas: false from canReplace.
        cmnRef<xamlElement> replaceCurrent(cmnRef<xamlElement> element);
        bool canReplace() const noexcept { return current_->parent() != nullptr; }
        // Takes the current element out of the tree, off its opacity anchor's list, too, and moves
        // on. Not for the root.
        cmnRef<xamlElement> removeCurrent();
        void next();

      private:
        struct Level {
            xamlElement* element;  // null for what lies around the root
            cmnMatrix matrix;
            bool scoped;  // pushed its dictionary
            bool isAnchor;
            std::optional<cmnRect> visible = {};  // visibleBounds inside, once it was asked for
        };
        void enter(xamlElement& element);
        void leave();
        void descend(xamlElement& element);
        void follow(xamlElement* element);

        xamlStOptimize& walker_;
        xamlElement* const root_;
        xamlElement* current_;
        std::vector<Level> levels_;
    };

    // May change the current element and all below it, and insert others around it. When it
    // replaces or removes the current one, all handlers run for the new one from the first on.
    using Handler = void (*)(xamlStOptimize& walker, iterator& at, void* context);

    // Page and ticket may be null.
    xamlStOptimize(const cfgBase& configuration, pntColorMgr& colors, pntMemMgr& memory,
                   xpsPage* page, ptTicket* ticket, const cmnRectInt& pageRect);

    const cfgBase& configuration;
    pntColorMgr& colors;
    pntMemMgr& memory;
    xpsPage* const page;
    ptTicket* const ticket;
    const cmnRectInt pageRect;  // in device pixels

    bool insideMask = false;    // in the visual of an opacity mask
    bool insideAnchor = false;  // in an opacity anchor

    // Levels 0 to 4: handlers of a lower one run first, of one level in the order they came.
    void registerHandler(Handler handler, uint32_t level = 0, void* context = nullptr);
    void handlersClear();
    // Throws when a handler does.
    void walk(xamlElement& root, const cmnMatrix& outer = {});

    // Handlers.

    // Elements that can leave no mark go, and brushes that paint nothing.
    static void OptiRemoveInvisible(xamlStOptimize& walker, iterator& at, void*);
    // Marks text and strokes beyond the device's limits as xamlLargeObject.
    struct LargeObjectLimits {
        uint32_t text;  // font size in device pixels
        uint32_t stroke;
    };
    static void OptiMarkLargeObjects(xamlStOptimize& walker, iterator& at, void* limits);

  private:
    struct Entry {
        Handler handler;
        void* context;
    };
    void runHandlers(iterator& at);
    void walkBrushes(xamlElement& element, const cmnMatrix& matrix);

    std::array<std::vector<Entry>, 5> handlers_;
};

// The transform of a visual brush's visual, without the visual's own, under that of the element
// that paints with it.
cmnMatrix xamlVisualTransform(const xamlBrush& visualBrush, const cmnMatrix& element);

// Gives every element below the root copies of its own of the shared visual brushes and visuals
// that it paints with.
void xamlPrivatizeVisuals(xamlElement& root);
