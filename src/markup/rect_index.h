#pragma once

#include <cstdint>
#include <vector>

#include "foundation/rect.h"

// Finds those of many rectangles that overlap a given one. They are numbered as they were given and
// can be taken out and put back. Touching edges don't overlap.
class RectIndex {
  public:
    explicit RectIndex(std::vector<cmnRect> rects);

    // Takes out all that overlap the rectangle and appends their numbers.
    void take(const cmnRect& rect, std::vector<uint32_t>& found);
    void remove(uint32_t number);   // if it is in
    void restore(uint32_t number);  // which must be out
    bool has(uint32_t number) const { return present_[number]; }
    // Whether one of them, in or out, holds the whole rectangle.
    bool anyHolds(const cmnRect& rect) const;

  private:
    // A tree over the rectangles, split in halves by their left or upper edges.
    struct Node {
        cmnRect bounds;
        uint32_t begin;  // into order_
        uint32_t end;
        uint32_t parent;
        uint32_t right;    // of two children; 0 for a leaf. The left one follows its parent.
        uint32_t present;  // rectangles that are in
    };
    void build(uint32_t begin, uint32_t end, uint32_t parent);
    void count(uint32_t leaf, int32_t change);

    std::vector<cmnRect> rects_;
    std::vector<uint32_t> order_;
    std::vector<uint32_t> leafOf_;
    std::vector<bool> present_;
    std::vector<Node> nodes_;
};
