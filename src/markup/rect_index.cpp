/*
 * Builds a binary tree over the rectangles, in which a node stands for a range of order_ and keeps
 * the union of the rectangles in it. The nodes lie parent first in one vector, so a left child is
 * at index + 1 and only the right one has to be stored. Both queries walk down from node 0 with a
 * stack of their own. Taking out and putting back leave the tree as it is and change only present_
 * and the counts from a leaf up to the root.
 */
#include "markup/rect_index.h"

#include <algorithm>
#include <numeric>

#include "foundation/meter.h"

namespace {

constexpr uint32_t kLeafSize = 8;

}  // namespace

RectIndex::RectIndex(std::vector<cmnRect> rects)
    : rects_(std::move(rects)),
      order_(rects_.size()),
      leafOf_(rects_.size()),
      present_(rects_.size(), true) {
    std::iota(order_.begin(), order_.end(), 0);
    if (!order_.empty())
        build(0, static_cast<uint32_t>(order_.size()), 0);
}

// Reorders order_ only between begin and end, so the ranges of the nodes above keep their
// rectangles.
void RectIndex::build(uint32_t begin, uint32_t end, uint32_t parent) {
    const uint32_t index = static_cast<uint32_t>(nodes_.size());
    cmnRect bounds = cmnRectEmpty;
    for (uint32_t i = begin; i < end; ++i)
        bounds = cmnRectUnion(bounds, rects_[order_[i]]);
    nodes_.push_back({bounds, begin, end, parent, 0, end - begin});
    if (end - begin <= kLeafSize) {
        for (uint32_t i = begin; i < end; ++i)
            leafOf_[order_[i]] = index;
        return;
    }
    // Split by position and not by value, so both halves get some even when all edges are equal,
    // and the recursion ends. Nine rectangles make leaves of 4 and 5.
    const uint32_t middle = begin + (end - begin) / 2;
    const bool wide = cmnRectWidth(bounds) > cmnRectHeight(bounds);
    std::nth_element(order_.begin() + begin, order_.begin() + middle, order_.begin() + end,
                     [&](uint32_t a, uint32_t b) {
                         return wide ? rects_[a].x0 < rects_[b].x0 : rects_[a].y0 < rects_[b].y0;
                     });
    build(begin, middle, index);
    // The next node to be added is the right child. It is reached by index, since a reference
    // would not survive the growth of nodes_ in the call above.
    nodes_[index].right = static_cast<uint32_t>(nodes_.size());
    build(middle, end, index);
}

void RectIndex::count(uint32_t node, int32_t change) {
    for (;; node = nodes_[node].parent) {
        // A change of -1 becomes 0xFFFFFFFF, and adding that wraps around to one less.
        nodes_[node].present += static_cast<uint32_t>(change);
        if (node == 0)
            return;
    }
}

void RectIndex::take(const cmnRect& rect, std::vector<uint32_t>& found) {
    if (nodes_.empty())
        return;
    std::vector<uint32_t> open{0};
    uint64_t visited = 0;
    for (; !open.empty(); ++visited) {
        const uint32_t index = open.back();
        open.pop_back();
        const Node& node = nodes_[index];
        // Counts of 0 let whole emptied subtrees be passed over.
        if (node.present == 0 || !cmnRectMeets(node.bounds, rect))
            continue;
        if (node.right) {
            open.push_back(node.right);
            open.push_back(index + 1);
            continue;
        }
        for (uint32_t i = node.begin; i < node.end; ++i) {
            const uint32_t number = order_[i];
            if (present_[number] && cmnRectMeets(rects_[number], rect)) {
                // Changes counts and flags but neither order_ nor the number of nodes, so the loop
                // and the reference stay valid.
                remove(number);
                found.push_back(number);
            }
        }
    }
    cmnMeter::charge(cmnCost::indexNode, visited);
}

void RectIndex::remove(uint32_t number) {
    // A second removal would lower the counts twice, and take() would then miss rectangles that
    // are still in.
    if (!present_[number])
        return;
    present_[number] = false;
    count(leafOf_[number], -1);
}

void RectIndex::restore(uint32_t number) {
    present_[number] = true;
    count(leafOf_[number], 1);
}

bool RectIndex::anyHolds(const cmnRect& rect) const {
    if (nodes_.empty())
        return false;
    std::vector<uint32_t> open{0};
    uint64_t visited = 0;
    bool found = false;
    for (; !open.empty() && !found; ++visited) {
        const uint32_t index = open.back();
        open.pop_back();
        const Node& node = nodes_[index];
        // A rectangle can't hold what the union around it doesn't. The count isn't looked at here,
        // as those taken out matter too.
        if (!cmnRectHolds(node.bounds, rect))
            continue;
        if (node.right) {
            open.push_back(node.right);
            open.push_back(index + 1);
            continue;
        }
        found = std::any_of(order_.begin() + node.begin, order_.begin() + node.end,
                            [&](uint32_t number) { return cmnRectHolds(rects_[number], rect); });
    }
    cmnMeter::charge(cmnCost::indexNode, visited);
    return found;
}
