#pragma once

#include <span>

#include "geometry/flatten.h"
#include "geometry/pen.h"

// Writes the outlines of lines that are stroked with a pen, to be filled by the non-zero rule.
class xamlStrokeFill {
  public:
    // `scale`, in device pixels per unit, decides how fine round pieces are. Empties context.path,
    // where the outlines go.
    xamlStrokeFill(FlattenContext& context, const xamlPen_t& pen, float scale);

    // At least two points; neighbours differ, in a closed line also the last one and the first.
    void open(std::span<const StrokePoint> line, xamlCap startCap, xamlCap endCap);
    void closed(std::span<const StrokePoint> line);
    // A line without length that runs in a direction (a unit vector): its caps alone.
    void dot(cmnVec2 at, cmnVec2 direction, xamlCap startCap, xamlCap endCap);

    // What was written.
    const xamlPathGen& sink() const { return sink_; }

  private:
    using Points = xamlShape::Vector<cmnVec2>;
    struct Edge {
        cmnVec2 direction;
        float room;  // its length, less what the corner at its start has taken
    };

    static Edge edge(cmnVec2 from, cmnVec2 to);
    void cap(cmnVec2 at, cmnVec2 facing, xamlCap kind);
    bool isWithinPixel(std::span<const StrokePoint> line, bool hasCaps) const;
    void coverPixel(cmnVec2 at);
    void join(const StrokePoint& vertex, const Edge& before, Edge& after);
    void outerJoin(Points& side, const StrokePoint& vertex, cmnVec2 from, cmnVec2 to, cmnVec2 tip,
                   const Edge& before, const Edge& after);
    void arc(Points& out, cmnVec2 center, cmnVec2 from, double angle);
    template <class Iterator>
    void write(Iterator begin, Iterator end);

    xamlPathGen sink_;
    Points& left_;   // of the line at hand, in its direction
    Points& right_;  // the same; written backwards
    const xamlPen_t& pen_;
    const float half_;  // of the thickness
    double arcStep_;    // the largest angle between two points of a round piece
};
