#include "markup/extent.h"

#include <algorithm>

#include "markup/brushes/visual.h"
#include "tree/element.h"

xamlExtent xamlMeasure::operator()(xamlNode& node) {
    if (!node.isShared())
        return measure(node);
    const auto known = shared_.find(&node);
    return known != shared_.end() ? known->second
                                  : shared_.emplace(&node, measure(node)).first->second;
}

xamlExtent xamlMeasure::measure(xamlNode& node) {
    xamlExtent all{0, 0, 1};
    const auto add = [&](xamlNode* used) {
        if (!used)
            return;
        const xamlExtent extent = (*this)(*used);
        all.depth = std::max(all.depth, extent.depth);
        all.brushDepth = std::max(all.brushDepth, extent.brushDepth);
        all.nodes = std::min(all.nodes + extent.nodes, uint64_t{1} << 62);
    };
    if (node.kind() == xamlKindVisualBrush) {
        add(static_cast<xamlVisualBrush&>(node).visual.get());
        ++all.brushDepth;
    } else if (node.kind() == xamlKindFixedPage || xamlIsVisual(node.kind())) {
        auto& element = static_cast<xamlElement&>(node);
        for (const xamlUse<xamlBrush>& brush : element.brushes())
            add(brush.get());
        for (xamlElement* child = element.firstChild(); child; child = child->nextSibling())
            add(child);
    }
    ++all.depth;
    return all;
}
