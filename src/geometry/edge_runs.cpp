#include "geometry/edge_runs.h"

#include <limits>

namespace {

constexpr float kEndless = std::numeric_limits<float>::infinity();

// Whether the run can go on with the figure that the next one holds.
bool goesOn(const xamlEdgeRun& run, const xamlEdgeRun& next) {
    return run.count == next.count && run.uses == next.uses && run.end == run.first &&
           next.end == next.first && next.first == run.first + run.edges() &&
           run.edges() + next.edges() <= xamlEdgeRun::longest;
}

}  // namespace

// Calls visit(placed) for the runs of a shape. Small figures share one where they lie near each
// other: there may be millions.
template <class Visit>
void xamlEdgeIndex::eachPlaced(const xamlShape& shape, Visit&& visit) {
    constexpr float near = 32;  // rows; bands are seldom lower
    Placed last{kEndless, -kEndless, {}};
    xamlEachEdgeRun(shape, [&](const xamlEdgeRun& run) {
        float top = kEndless, bottom = -kEndless;
        float finite = 0;  // stays 0 while all points are
        const auto add = [&](cmnVec2 point) {
            finite += (point.x - point.x) + (point.y - point.y);
            top = std::min(top, point.y);
            bottom = std::max(bottom, point.y);
        };
        for (uint32_t i = run.first; i < run.first + run.count; ++i)
            add(shape.points[i]);
        add(shape.points[run.end]);
        // One without a place is near everything.
        if (finite != 0) {
            top = -kEndless;
            bottom = kEndless;
        }
        const float bothTop = std::min(top, last.top), bothBottom = std::max(bottom, last.bottom);
        if (bothBottom - bothTop <= near && goesOn(last.edges, run)) {
            last.top = bothTop;
            last.bottom = bothBottom;
            ++last.edges.figures;
            return;
        }
        if (last.edges.count > 0)
            visit(last);
        last = {top, bottom, run};
    });
    if (last.edges.count > 0)
        visit(last);
}

void xamlEdgeIndex::build(const xamlShape& shape) {
    constexpr size_t fewPoints = 2 * xamlEdgeRun::longest, groupSize = 64;
    clear();
    if (shape.points.size() <= fewPoints)
        return;
    // A growing array would take up to three times the room.
    size_t count = 0;
    eachPlaced(shape, [&](const Placed&) { ++count; });
    runs_.reserve(count);
    eachPlaced(shape, [&](const Placed& run) { runs_.push_back(run); });
    std::sort(runs_.begin(), runs_.end(),
              [](const Placed& a, const Placed& b) { return a.top < b.top; });
    groups_.reserve(count / groupSize + 1);
    for (size_t i = 0; i < runs_.size(); ++i) {
        if (i % groupSize == 0)
            groups_.push_back({runs_[i].top, runs_[i].bottom, 0});
        groups_.back().bottom = std::max(groups_.back().bottom, runs_[i].bottom);
        ++groups_.back().size;
    }
}
