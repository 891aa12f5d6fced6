#pragma once

#include <span>

#include "geometry/outliner.h"

// A pen's dash pattern, and the place in it that a line has come to.
struct xamlDashState {
    // Requires a pen with dashes. A negative piece leaves a total that is not a number.
    void init(const xamlPen_t& pen);
    // To the place where lines begin.
    void restart();
    void nextPiece();
    bool inDash() const { return (piece & 1) == 0; }

    xamlVector<double> pieces;  // dash, gap, dash ... in the line's units
    double total = 0;
    double offset = 0;
    size_t piece = 0;
    double left = 0;        // of that piece
    uint32_t switches = 0;  // between dash and gap, since the restart
};

// Strokes lines with a pen, solid or in dashes. Lines are in the units in which the pen is round.
class xamlStroker {
  public:
    // Dashes that cannot reach into `visible`, in the units of the lines, are left out. `scale` is
    // that of the pattern's units.
    xamlStroker(FlattenContext& context, const xamlPen_t& pen, float scale, const cmnRect& visible);

    // As xamlStrokeFill. The pattern begins anew with each line. A pattern that cannot be drawn (no
    // length, negative or endless pieces, far finer than a pixel, finer than the coordinates, or
    // over a million dashes) is drawn solid.
    void open(std::span<const StrokePoint> line, xamlCap startCap, xamlCap endCap);
    void closed(std::span<const StrokePoint> line);
    xamlStrokeFill& outliner() { return outliner_; }

  private:
    bool isDrawable(std::span<const StrokePoint> line, bool closed) const;
    double lengthOf(cmnVec2 from, cmnVec2 to) const;  // in the pattern's units
    // Takes the pattern along a line, or only as far as its next switch between dash and gap.
    void follow(const StrokePoint& from, const StrokePoint& to, bool stopAtSwitch = false);
    void begin(cmnVec2 at, xamlCap startCap);
    void add(const StrokePoint& point);
    void end(xamlCap endCap);

    xamlStrokeFill outliner_;
    const xamlPen_t& pen_;
    const float scale_;
    const cmnRect near_;                    // nothing on a line outside of it can be seen
    xamlShape::Vector<StrokePoint>& dash_;  // the one being drawn, or empty
    xamlCap startCap_ = xamlCapFlat;        // of that
    cmnVec2 direction_;                     // of the line being followed

    xamlDashState pattern_;
};
