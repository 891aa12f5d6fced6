#include "geometry/edge_runs.h"

#include <limits>

void xamlEdgeIndex::build(const xamlShape& shape) {
    constexpr float endless = std::numeric_limits<float>::infinity();
    constexpr size_t fewPoints = 2 * xamlEdgeRun::longest, groupSize = 64;
    clear();
    if (shape.points.size() <= fewPoints)
        return;
    xamlEachEdgeRun(shape, [&](const xamlEdgeRun& run) {
        Placed placed{endless, -endless, run};
        float finite = 0;  // stays 0 while all points are
        const auto add = [&](cmnVec2 point) {
            finite += (point.x - point.x) + (point.y - point.y);
            placed.top = std::min(placed.top, point.y);
            placed.bottom = std::max(placed.bottom, point.y);
        };
        for (uint32_t i = run.first; i < run.first + run.count; ++i)
            add(shape.points[i]);
        add(shape.points[run.end]);
        // One without a place is near everything.
        if (finite != 0)
            placed = {-endless, endless, run};
        runs_.push_back(placed);
    });
    std::sort(runs_.begin(), runs_.end(),
              [](const Placed& a, const Placed& b) { return a.top < b.top; });
    for (size_t i = 0; i < runs_.size(); ++i) {
        if (i % groupSize == 0)
            groups_.push_back({runs_[i].top, runs_[i].bottom, 0});
        groups_.back().bottom = std::max(groups_.back().bottom, runs_[i].bottom);
        ++groups_.back().size;
    }
}
