/*
 * Measures a tree by recursion: measure adds up what a node uses and calls the operator for each
 * of these, which answers from the map for shared nodes it has met.
 */
#include "markup/extent.h"

#include <algorithm>

#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"

xamlExtent xamlMeasure::operator()(xamlNode& node) {
    if (!node.isShared())
        return measure(node);
    // Results are kept by address, so the trees must not change while one measurer is in use.
    const auto known = shared_.find(&node);
    return known != shared_.end() ? known->second
                                  : shared_.emplace(&node, measure(node)).first->second;
}

xamlExtent xamlMeasure::measure(xamlNode& node) {
    constexpr uint64_t nodeBytes = 160;
    // With sums capped at 2^56, adding two of them can't overflow 64 bits.
    constexpr uint64_t most = uint64_t{1} << 56;
    xamlExtent all{0, 0, 1, nodeBytes + node.arrayBytes()};
    const auto add = [&](xamlNode* used) {
        if (!used)
            return;
        const xamlExtent extent = (*this)(*used);
        all.depth = std::max(all.depth, extent.depth);
        all.brushDepth = std::max(all.brushDepth, extent.brushDepth);
        all.nodes = std::min(all.nodes + extent.nodes, most);
        if (used->kind() != xamlKindDictionary)
            all.bytes = std::min(all.bytes + extent.bytes, most);
    };
    if (node.kind() == xamlKindVisualBrush) {
        add(static_cast<xamlVisualBrush&>(node).visual.get());
        ++all.brushDepth;
    } else if (node.kind() == xamlKindDictionary) {
        for (const cmnRef<xamlNode>& entry : static_cast<xamlResourceDictionary&>(node).entries())
            add(entry.get());
    } else if (node.kind() == xamlKindFixedPage || xamlIsVisual(node.kind())) {
        auto& element = static_cast<xamlElement&>(node);
        for (const xamlUse<xamlBrush>& brush : element.brushes())
            add(brush.get());
        for (xamlElement* child = element.firstChild(); child; child = child->nextSibling())
            add(child);
        if (node.kind() == xamlKindCanvas)
            add(static_cast<xamlCanvas&>(node).resources.get());
        // The clip adds bytes only, no node and no depth.
        if (const xamlGeometry* clip = element.clip())
            all.bytes += nodeBytes + clip->arrayBytes();
    }
    // The node itself comes on top of its deepest user chain: a solid brush is 1, its path 2, the
    // canvas around it 3.
    ++all.depth;
    return all;
}
