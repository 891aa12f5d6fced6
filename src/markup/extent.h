#pragma once

#include <cstdint>
#include <unordered_map>

class xamlNode;

// How large a tree is when every user of a resource counts it anew. Sums stop far above any limit.
struct xamlExtent {
    uint32_t depth = 0;       // nodes inside each other, visuals of brushes included
    uint32_t brushDepth = 0;  // visual brushes inside each other
    uint64_t nodes = 0;       // those in the dictionaries of canvases included
    uint64_t bytes = 0;       // about what a copy takes, which has no dictionaries
};

// Measures trees. Shared nodes are measured once, so that the time grows with the trees as they are
// written; the recursion is as deep as the tree without those that are known.
class xamlMeasure {
  public:
    xamlExtent operator()(xamlNode& node);

  private:
    xamlExtent measure(xamlNode& node);
    std::unordered_map<const xamlNode*, xamlExtent> shared_;
};
