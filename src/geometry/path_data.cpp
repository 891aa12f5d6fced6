// Path data: letters with numbers behind them, each letter naming a kind of segment. A command
// without a letter repeats the last one. Lower case counts from the current point. Consecutive
// commands of one kind make one segment, but every arc is a segment of its own.

#include "geometry/path_data.h"

#include <cmath>

#include "foundation/xml_writer.h"
#include "geometry/memory_event.h"
#include "tree/attributes.h"
#include "tree/walkers.h"

namespace {

constexpr const char* kLocation = "xamlFigure_t::ParseAbbr";

bool isLetter(char16_t c) {
    return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z');
}

// Reads numbers off a text. All operations skip white space behind what they read.
class NumberReader {
  public:
    explicit NumberReader(std::u16string_view text) : text_(text) { skipSpace(); }

    bool atEnd() const { return at_ == text_.size(); }
    // Gives 0 at the end, so callers can compare the character without asking atEnd() first.
    char16_t next() const { return atEnd() ? u'\0' : text_[at_]; }
    // Needs a character to skip: beyond the end, at_ would no longer equal the size and atEnd()
    // would turn false.
    void skip() {
        ++at_;
        skipSpace();
    }
    bool number(float& out) { return read(xamlParseFloat, out); }
    bool integer(int32_t& out) { return read(xamlParseInt, out); }
    bool point(cmnVec2& out) { return read(xamlParseFloatSep, out); }

  private:
    // The parser sees the rest of the text and reports how much of it was used. On failure the
    // position stays where it was.
    template <class Value>
    bool read(bool (*parse)(std::u16string_view, Value&, size_t&), Value& out) {
        size_t used = 0;
        if (!parse(text_.substr(at_), out, used))
            return false;
        at_ += used;
        skipSpace();
        return true;
    }
    void skipSpace() {
        while (!atEnd() && cmnIsSpace(text_[at_]))
            ++at_;
    }

    std::u16string_view text_;
    size_t at_ = 0;
};

// Called after points have been appended, once per figure of a path text or once per Points
// attribute, so a shape may exceed the limit until then.
void checkPointCount(const xamlStParse& walker, const xamlShape& shape) {
    if (shape.points.size() > xamlShape::pointsMax) {
        walker.fail(kLocation, "%ls[%u]: Geometry has too many points; limit: %u",
                    static_cast<uint32_t>(xamlShape::pointsMax));
    }
}

// Builds a shape figure by figure: commands() finds the letters, draw() reads their numbers, and
// ParseGetSegment() and add() store the result. Points of all figures lie in one array. A segment
// begins at the last point of what came before it, so that point is stored once and counted by
// both segments.
class PathParser {
  public:
    PathParser(xamlStParse& walker, NumberReader& in, xamlShape& shape)
        : walker_(walker), in_(in), shape_(shape) {
        // The shape may be the walker's scratch shape with figures of an earlier text in it.
        shape.clear();
    }

    void parseAll() {
        while (!in_.atEnd())
            ParseAbbr();
    }

  private:
    void ParseAbbr() {
        // The figure is entered first, with no segments, because ParseGetSegment() works on the
        // last figure in the list.
        shape_.figures.push_back(
            {xamlFigureFilled, static_cast<uint32_t>(shape_.segments.size()), 0});
        // After a Z the move may be missing. In "M 1,1 L 5,1 5,5 Z L 0,9" the second figure starts
        // at 1,1, where the first was closed.
        const char16_t move = in_.next();
        if (move == u'M' || move == u'm') {
            in_.skip();
            cmnVec2 point;
            if (!in_.point(point))
                walker_.fail(kLocation, "%ls[%u]: Failed to parse point following Move command");
            // A relative move counts from the end of the figure before: "M 10,10 L 20,10 m 5,5"
            // starts the next figure at 25,15.
            current_ = move == u'M' ? point : cmnVec2Add(current_, point);
        }
        // Kept apart because current_ moves with each point that is drawn, and a Z has to return
        // here.
        const cmnVec2 start = current_;
        shape_.points.push_back(start);

        const bool closed = commands();
        xamlFigure_t& figure = shape_.figures.back();
        // A move with nothing drawn after it leaves no figure. Its start point goes as well, and
        // the writers below can rely on a first segment in each figure. The current point keeps
        // the move.
        if (figure.segmentCount == 0) {
            shape_.figures.pop_back();
            shape_.points.pop_back();
        } else if (closed) {
            figure.flags |= xamlFigureClosed;
        }
        // Closing takes the current point back to the start, from which the next relative command
        // or figure counts.
        if (closed)
            current_ = start;
        checkPointCount(walker_, shape_);
    }

    // Up to the end of the figure; true when that was a Z.
    bool commands() {
        // Stays 0 until the figure's first letter, then holds the letter that further numbers
        // repeat.
        char16_t command = 0;
        while (!in_.atEnd()) {
            if (isLetter(in_.next())) {
                command = in_.next();
                // The M is left unread, since ParseAbbr() expects to find it at the start of the
                // next figure. A Z belongs to this figure and is skipped before the return.
                if (command == u'M' || command == u'm')
                    return false;
                in_.skip();
            }
            if (command == u'Z' || command == u'z')
                return true;
            // Numbers right after a move do not count as lines: in "M 0,0 5,5" the command is
            // still 0, so draw() gets the character 5 and fails with it as the unrecognized
            // command.
            draw(command ? command : in_.next());
        }
        return false;
    }

    void draw(char16_t command) {
        const bool relative = command >= u'a';
        // Absolute commands use an origin of zero, so the code for both cases simply adds the
        // origin.
        const cmnVec2 origin = relative ? current_ : cmnVec2{0, 0};
        // Folds lower case into upper case for the choice alone: l - a + A is L. The message of
        // the default case still shows the character as it was written.
        switch (relative ? command - u'a' + u'A' : command) {
            case u'L':
                line(point(origin, "%ls[%u]: Failed to parse point following Line command"));
                break;
            case u'H':
                // From the point 3,8 an "h 4" leads to 7,8 and an "H 4" to 4,8. The other
                // coordinate is the current one in both cases.
                line({origin.x + number("%ls[%u]: Failed to parse value following Horizontal "
                                        "command"),
                      current_.y});
                break;
            case u'V':
                line({current_.x,
                      origin.y + number("%ls[%u]: Failed to parse value following Vertical "
                                        "command")});
                break;
            case u'C':
                curve<3>(xamlSegmentBezier, origin,
                         "%ls[%u]: Failed to parse points following Cubic command");
                break;
            case u'Q':
                curve<2>(xamlSegmentQuadratic, origin,
                         "%ls[%u]: Failed to parse points following Quadratic command");
                break;
            case u'S':
                smooth(origin);
                break;
            case u'A':
                arc(origin);
                break;
            default:
                walker_.fail(kLocation, "%ls[%u]: Unrecognized command; cmd: %ls",
                             std::u16string_view(&command, 1));
        }
    }

    // Relies on fail() not coming back, as there is no value to return after it. The same holds
    // for point() and flag().
    float number(const char* failure) {
        float value;
        if (!in_.number(value))
            walker_.fail(kLocation, failure);
        return value;
    }
    cmnVec2 point(cmnVec2 origin, const char* failure) {
        cmnVec2 value;
        if (!in_.point(value))
            walker_.fail(kLocation, failure);
        return cmnVec2Add(origin, value);
    }

    // The segment that a command extends, or a new one.
    xamlSegment_t& ParseGetSegment(xamlSegmentKind kind) {
        xamlFigure_t& figure = shape_.figures.back();
        // The count is tested first: with no segment in this figure, the last one in the list
        // belongs to another figure or does not exist. Arcs are kept apart because each has its
        // own angle and flags.
        if (figure.segmentCount == 0 || kind == xamlSegmentArc ||
            shape_.segments.back().kind != kind) {
            // Starts with one point, the last one stored. In "M 0,0 L 5,0 5,5 C ..." the lines
            // hold points 0 to 2 and the curve begins at point 2.
            shape_.segments.push_back(
                {kind, xamlSegmentStroked, static_cast<uint32_t>(shape_.points.size()) - 1, 1, 0});
            ++figure.segmentCount;
        }
        return shape_.segments.back();
    }
    // Expects the segment to be the last one, since its points must lie in one unbroken run.
    // Appending points does not move the segments, so the reference stays good over several calls.
    void add(xamlSegment_t& segment, cmnVec2 point) {
        shape_.points.push_back(point);
        ++segment.pointCount;
        current_ = point;
    }

    void line(cmnVec2 end) { add(ParseGetSegment(xamlSegmentLine), end); }

    template <int Count>
    void curve(xamlSegmentKind kind, cmnVec2 origin, const char* failure) {
        // The whole group is read before the shape changes. All its points count from the same
        // origin: "c 1,0 2,0 3,0" at 10,0 gives 11,0 and 12,0 and 13,0.
        cmnVec2 points[Count];
        for (cmnVec2& p : points)
            p = point(origin, failure);
        xamlSegment_t& target = ParseGetSegment(kind);
        for (const cmnVec2 p : points)
            add(target, p);
    }

    // The first control point mirrors the last one of the curve before.
    void smooth(cmnVec2 origin) {
        constexpr const char* failure =
            "%ls[%u]: Failed to parse points following Smooth Cubic command";
        // Declarators are evaluated from left to right, so the control point is read before the
        // end point, as the text has them.
        const cmnVec2 control = point(origin, failure), end = point(origin, failure);
        xamlSegment_t& target = ParseGetSegment(xamlSegmentBezier);
        cmnVec2 first = current_;
        // More than one point means that the segment was there already and ends in a curve. A new
        // one holds just its start, and then the first control point is the current point itself.
        if (target.pointCount > 1) {
            // The last point is the end of the curve before, the one in front of it its second
            // control point. With control 4,2 and end 6,0 the mirrored point is 8,-2.
            const cmnVec2 before = shape_.points[shape_.points.size() - 2];
            first = {2 * current_.x - before.x, 2 * current_.y - before.y};
        }
        for (const cmnVec2 p : {first, control, end})
            add(target, p);
    }

    // Takes two messages because a text that is no integer and an integer other than 0 or 1 are
    // reported differently.
    bool flag(const char* unreadable, const char* unrecognized) {
        int32_t value;
        if (!in_.integer(value))
            walker_.fail(kLocation, unreadable);
        if (value != 0 && value != 1)
            walker_.fail(kLocation, unrecognized, value);
        return value == 1;
    }

    void arc(cmnVec2 origin) {
        // The size is a pair of radii, not a position, so it is read from a zero origin even for a
        // lower case command.
        const cmnVec2 size = point({0, 0}, "%ls[%u]: Failed to parse Arc size point");
        // Written as a negated test so that a NaN, for which both comparisons are false, is
        // refused as well.
        if (!(size.x >= 0 && size.y >= 0)) {
            cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, kLocation,
                             "%ls[%u]: Arc size cannot be negative: sz: (%.4g,%.4g)",
                             walker_.part.name(), walker_.line(), size.x, size.y);
        }
        const float angle = number("%ls[%u]: Failed to parse Arc angle");
        const bool large = flag("%ls[%u]: Failed to parse large Arc value",
                                "%ls[%u]: Unrecognized large Arc value; val: %d");
        const bool clockwise = flag("%ls[%u]: Failed to parse Arc sweep direction",
                                    "%ls[%u]: Unrecognized Arc sweep direction; val: %d");
        const cmnVec2 end = point(origin, "%ls[%u]: Failed to parse Arc endpoint");
        // An arc gets a new segment every time, so the flags start out as stroked and nothing
        // else. It is made after all values have been read.
        xamlSegment_t& target = ParseGetSegment(xamlSegmentArc);
        target.flags |= (large ? xamlArcLarge : 0) | (clockwise ? xamlArcClockwise : 0);
        target.angle = angle;
        // The size is stored between start and end as if it were a point, and the writers look for
        // it there. It makes current_ wrong for a moment, which adding the end point puts right.
        add(target, size);
        add(target, end);
    }

    xamlStParse& walker_;
    NumberReader& in_;
    xamlShape& shape_;
    // Carried over from one figure to the next, for relative moves and for figures without a move.
    cmnVec2 current_;
};

// The names must match exactly, including their case.
void ParseFillRule(xamlStParse& walker, std::u16string_view value, xamlFillRule& out) {
    if (value == u"EvenOdd")
        out = xamlEvenOdd;
    else if (value == u"NonZero")
        out = xamlNonZero;
    else
        walker.fail("xamlGeometry::ParseFillRule", "%ls[%u]: Unrecognized fill rule; val: %ls",
                    value);
}

// The text of a Figures attribute goes through the walker's scratch shape.
void ParseAbbrGeom(xamlStParse& walker, std::u16string_view value, xamlShape& out) {
    // Stays unset unless the text begins with an F, and that case is refused here: the element has
    // a FillRule attribute of its own.
    xamlFillRule fillRule;
    if (xamlParsePathData(walker, value, walker.shape, fillRule)) {
        walker.fail("xamlGeometry::ParseAbbrGeom",
                    "%ls[%u]: Abbreviated geometry cannot specify fill rule");
    }
    out = walker.shape;
}

// Collects the attributes, since the geometry is made only after all have been read and the key
// has been checked. The values set here are those of missing attributes.
struct GeometryRecord {
    xamlFillRule fillRule = xamlEvenOdd;
    cmnRef<xamlMatrix> transform;
    xamlShape shape;
    std::u16string_view key;
};

// None of the rows is marked as required. A geometry without Figures can get its shape from child
// elements through xamlTakeFigures().
constexpr xmlAttributeRow kGeometryRows[] = {
    xamlRow<&GeometryRecord::shape, ParseAbbrGeom>(u"Figures"),
    xamlRow<&GeometryRecord::fillRule, ParseFillRule>(u"FillRule"),
    xamlRow<&GeometryRecord::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
    xamlRow<&GeometryRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
};
constexpr xamlAttributes_t kGeometrySchema(kGeometryRows);

// A figure is filled and open unless its attributes say otherwise. writeFigure() leaves out
// exactly these defaults, so both must change together.
struct FigureRecord {
    bool closed = false;
    cmnVec2 start;
    bool filled = true;
};

constexpr xmlAttributeRow kFigureRows[] = {
    xamlRow<&FigureRecord::closed, xamlAttribute_t::ParseBoolean>(u"IsClosed"),
    xamlRow<&FigureRecord::start, xamlAttribute_t::ParsePoint>(u"StartPoint", xmlNsNone,
                                                               xmlRequired),
    xamlRow<&FigureRecord::filled, xamlAttribute_t::ParseBoolean>(u"IsFilled"),
};
constexpr xamlAttributes_t kFigureSchema(kFigureRows);

// Serves all kinds of segment. Arcs fill in the end, size, angle and the two arc flags, the others
// the number of points; stroked is common to both.
struct SegmentRecord {
    cmnVec2 end;
    cmnVec2 size;
    float angle = 0;
    bool large = false;
    bool clockwise = false;
    bool stroked = true;
    uint32_t points = 0;  // appended to walker.shape
};

// The points go straight to the end of the walker's shape and the record gets just their number,
// from which xamlParseSegment() tells which of them are new.
void ParseSegPoints(xamlStParse& walker, std::u16string_view value, uint32_t& count) {
    NumberReader in(value);
    while (!in.atEnd()) {
        cmnVec2 point;
        if (!in.point(point)) {
            walker.fail("xamlSegment_t::ParseSegPoints", "%ls[%u]: Bad point format; val: %ls",
                        value);
        }
        walker.shape.points.push_back(point);
        ++count;
    }
    checkPointCount(walker, walker.shape);
}

// One row for both tables, so that the attribute means the same for arcs and for other segments.
constexpr auto kStrokedRow =
    xamlRow<&SegmentRecord::stroked, xamlAttribute_t::ParseBoolean>(u"IsStroked");
// Everything but IsStroked is required, which is why writeSegment() writes the arc flags even when
// they are false.
constexpr xmlAttributeRow kArcRows[] = {
    xamlRow<&SegmentRecord::end, xamlAttribute_t::ParsePoint>(u"Point", xmlNsNone, xmlRequired),
    xamlRow<&SegmentRecord::size, xamlAttribute_t::ParsePointGEZero>(u"Size", xmlNsNone,
                                                                     xmlRequired),
    xamlRow<&SegmentRecord::angle, xamlAttribute_t::ParseDouble>(u"RotationAngle", xmlNsNone,
                                                                 xmlRequired),
    xamlRow<&SegmentRecord::large, xamlAttribute_t::ParseBoolean>(u"IsLargeArc", xmlNsNone,
                                                                  xmlRequired),
    xamlRow<&SegmentRecord::clockwise, xamlArcSegment_t::ParseSegArcSweep>(u"SweepDirection",
                                                                           xmlNsNone, xmlRequired),
    kStrokedRow,
};
constexpr xamlAttributes_t kArcSchema(kArcRows);
constexpr xmlAttributeRow kPointsRows[] = {
    xamlRow<&SegmentRecord::points, ParseSegPoints>(u"Points", xmlNsNone, xmlRequired),
    kStrokedRow,
};
constexpr xamlAttributes_t kPointsSchema(kPointsRows);

// Writing.

void writePoints(cmnString& text, const xamlSegment_t& segment, const cmnVec2* points) {
    // Point 0 is the end of what came before and has been written already. A segment with a count
    // of 4 therefore writes three points.
    for (uint32_t i = 1; i < segment.pointCount; ++i) {
        if (i > 1)
            text.appendChar(u' ');
        text.appendPoint(points[i].x, points[i].y);
    }
}

void writeAbbr(cmnString& text, const xamlShape& shape, const xamlFigure_t& figure) {
    // Needs a figure with at least one segment, because the start point is found through the first
    // one.
    const xamlSegment_t* segments = &shape.segments[figure.firstSegment];
    const cmnVec2 start = shape.points[segments->firstPoint];
    text.append(u"M ");
    text.appendPoint(start.x, start.y);
    for (uint32_t i = 0; i < figure.segmentCount; ++i) {
        const xamlSegment_t& segment = segments[i];
        const cmnVec2* points = &shape.points[segment.firstPoint];
        // The text has the size first, then the angle, the large and the sweep flag, and the end
        // last, as PathParser::arc() reads them.
        if (segment.kind == xamlSegmentArc) {
            text.append(u" A ");
            text.appendPoint(points[1].x, points[1].y);
            text.appendChar(u' ');
            text.appendFloat(segment.angle);
            text.append(segment.flags & xamlArcLarge ? u" 1 " : u" 0 ");
            text.append(segment.flags & xamlArcClockwise ? u"1 " : u"0 ");
            text.appendPoint(points[2].x, points[2].y);
        } else {
            // Coordinates are written as absolute ones, so the letters are upper case. Two
            // neighbouring segments of one kind each get a letter, but become a single segment
            // when the text is read again.
            text.append(segment.kind == xamlSegmentBezier      ? u" C "
                        : segment.kind == xamlSegmentQuadratic ? u" Q "
                                                               : u" L ");
            writePoints(text, segment, points);
        }
    }
    if (figure.flags & xamlFigureClosed)
        text.append(u" Z");
}

bool writeEmpty(xamlStWrite& walker, std::u16string_view name, const xmlAttributes& attributes) {
    return walker.writer.beginElement(name, walker.xps(), &attributes) &&
           walker.writer.endElement(name, walker.xps());
}

bool writeSegment(xamlStWrite& walker, const xamlSegment_t& segment, const cmnVec2* points) {
    xmlAttributes attributes;
    cmnString text;
    // Both points of an arc go through the same text, so it has to be emptied before each.
    const auto addPoint = [&](std::u16string_view name, cmnVec2 point) {
        text.clear();
        text.appendPoint(point.x, point.y);
        attributes.add(name, nullptr, text, true);
    };
    // Written only when it differs from what a missing attribute means.
    if (!(segment.flags & xamlSegmentStroked))
        attributes.add(u"IsStroked", nullptr, u"false");
    if (segment.kind != xamlSegmentArc) {
        writePoints(text, segment, points);
        attributes.add(u"Points", nullptr, text);
        return writeEmpty(walker,
                          segment.kind == xamlSegmentBezier      ? u"PolyBezierSegment"
                          : segment.kind == xamlSegmentQuadratic ? u"PolyQuadraticBezierSegment"
                                                                 : u"PolyLineSegment",
                          attributes);
    }
    addPoint(u"Point", points[2]);
    addPoint(u"Size", points[1]);
    xamlAttribute_t::writeFloat(attributes, u"RotationAngle", segment.angle);
    attributes.add(u"IsLargeArc", nullptr, segment.flags & xamlArcLarge ? u"true" : u"false");
    attributes.add(u"SweepDirection", nullptr,
                   segment.flags & xamlArcClockwise ? u"Clockwise" : u"Counterclockwise");
    return writeEmpty(walker, u"ArcSegment", attributes);
}

// Writes the long form, which can also say that a figure is not filled or a segment not stroked.
// Returns false as soon as the writer fails, leaving the element open.
bool writeFigure(xamlStWrite& walker, const xamlShape& shape, const xamlFigure_t& figure) {
    xmlAttributes attributes;
    if (figure.flags & xamlFigureClosed)
        attributes.add(u"IsClosed", nullptr, u"true");
    if (!(figure.flags & xamlFigureFilled))
        attributes.add(u"IsFilled", nullptr, u"false");
    const xamlSegment_t* segments = &shape.segments[figure.firstSegment];
    const cmnVec2 start = shape.points[segments->firstPoint];
    cmnString text;
    text.appendPoint(start.x, start.y);
    attributes.add(u"StartPoint", nullptr, text);
    if (!walker.writer.beginElement(u"PathFigure", walker.xps(), &attributes))
        return false;
    for (uint32_t i = 0; i < figure.segmentCount; ++i)
        if (!writeSegment(walker, segments[i], &shape.points[segments[i].firstPoint]))
            return false;
    return walker.writer.endElement(u"PathFigure", walker.xps());
}

void appendFigures(cmnString& text, const xamlShape& shape) {
    for (const xamlFigure_t& figure : shape.figures) {
        // Compares addresses to find the first figure, which gets no space in front.
        if (&figure != shape.figures.data())
            text.appendChar(u' ');
        writeAbbr(text, shape, figure);
    }
}

// The short form has no sign for a figure without fill or a segment without stroke, so one of
// either calls for the long form. True for an empty shape, which callers test for themselves.
bool allFilledAndStroked(const xamlShape& shape) {
    for (const xamlFigure_t& figure : shape.figures)
        if (!(figure.flags & xamlFigureFilled))
            return false;
    for (const xamlSegment_t& segment : shape.segments)
        if (!(segment.flags & xamlSegmentStroked))
            return false;
    return true;
}

}  // namespace

void xamlArcSegment_t::ParseSegArcSweep(xamlStParse& walker, std::u16string_view value,
                                        bool& clockwise) {
    clockwise = value == u"Clockwise";
    if (!clockwise && value != u"Counterclockwise")
        walker.fail("xamlArcSegment_t::ParseSegArcSweep",
                    "%ls[%u]: Unrecognized sweep direction; val: %ls", value);
}

// Returns whether the text names a fill rule, and sets fillRule only then. A caller that goes on
// to use the rule must give it a value beforehand.
bool xamlParsePathData(xamlStParse& walker, std::u16string_view text, xamlShape& shape,
                       xamlFillRule& fillRule) {
    constexpr const char* location = "xamlGeometry::_ParseAbbrGeomF";
    return xamlWithMemory(location, [&] {
        NumberReader in(text);
        // Only an upper case F counts; a lower case one fails below as a missing move.
        const bool hasRule = in.next() == u'F';
        if (hasRule) {
            in.skip();
            int32_t rule;
            if (!in.integer(rule))
                walker.fail(location, "%ls[%u]: Unrecognized integer format for fill rule");
            if (rule != 0 && rule != 1)
                walker.fail(location, "%ls[%u]: Unrecognized fill rule; val: %u",
                            static_cast<uint32_t>(rule));
            fillRule = rule == 1 ? xamlNonZero : xamlEvenOdd;
        }
        // An empty text, or one that ends after the fill rule, fails here too because next() gives
        // 0. Later figures may do without a move, but the first has no point to start from.
        if (in.next() != u'M' && in.next() != u'm') {
            walker.fail(location,
                        "%ls[%u]: First figure in geometry must begin with a move command");
        }
        PathParser(walker, in, shape).parseAll();
        return hasRule;
    });
}

cmnRef<xamlGeometry> xamlGeometry::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                         bool asResource) {
    constexpr const char* location = "xamlGeometry::Parse";
    GeometryRecord record;
    kGeometrySchema.read(walker, attributes, &record, location);
    // Comes before the geometry is made, so a bad key leaves no half-made object.
    xamlCheckKey(walker, location, u"PathGeometry", asResource, record.key, false, "");
    cmnRef<xamlGeometry> geometry;
    if (asResource)
        geometry = cmnMake<xamlGeometryRsc>(record.key, std::move(record.shape), record.fillRule);
    else
        geometry = cmnMake<xamlGeometry>(std::move(record.shape), record.fillRule);
    geometry->transform = std::move(record.transform);
    // A Figures attribute has left its figures in the scratch shape. Child elements append to the
    // same shape, so without this they would come on top of the old ones.
    walker.shape.clear();
    return geometry;
}

void xamlGeometry::ParseRscRefAbbrGeomF(xamlStParse& walker, std::u16string_view value,
                                        cmnRef<xamlGeometry>& out) {
    // Trimmed first, so that white space in front of a brace does not make a reference look like
    // path data.
    const std::u16string_view text = cmnTrim(value);
    if (text.starts_with(u'{')) {
        constexpr xamlUnresolved event{"xamlGeometry::ParseRscRefAbbrGeomF",
                                       "%ls[%u]: Failed to resolve named geometry; nm: %ls",
                                       cmnAboutContent, cmnNotFound};
        out =
            xamlAs<xamlGeometry>(xamlFindRscRef(walker, text, xamlResourceClass::Geometry, event));
        return;
    }
    // Stands when the text has no F, so the result of the call below need not be looked at.
    xamlFillRule fillRule = xamlEvenOdd;
    xamlParsePathData(walker, text, walker.shape, fillRule);
    // The geometry takes a copy of the scratch shape, which can also run out of memory.
    xamlWithMemory("xamlGeometry::ParseRscRefAbbrGeomF",
                   [&] { out = cmnMake<xamlGeometry>(walker.shape, fillRule); });
    walker.shape.clear();
}

bool xamlGeometry::writeAsValue(xamlStWrite&, xmlAttributes& attributes,
                                std::u16string_view name) const {
    // Tested before anything else: a reference works for a shared geometry even when its shape has
    // no short form. Where false is returned below, no attribute has been added, and the geometry
    // still has to be written as an element.
    if (isShared()) {
        xamlAttribute_t::writeRscRef(attributes, name, *this);
        return true;
    }
    // An empty one has no short form but must not go missing: as a clip it hides everything.
    if (transform || shape.empty() || !allFilledAndStroked(shape))
        return false;
    cmnString text;
    // Even-odd is what reading assumes without a prefix, so non-zero alone needs one.
    if (fillRule != xamlEvenOdd)
        text.append(u"F1 ");
    appendFigures(text, shape);
    attributes.add(name, nullptr, text, true);
    return true;
}

// Writes the whole element, not just its attributes. Unlike in writeAsValue(), a transform does
// not rule out the short form, as it has an attribute of its own.
bool xamlGeometry::writeAttributes(xamlStWrite& walker) {
    xmlAttributes attributes;
    cmnString figures;
    const bool abbreviated = !shape.empty() && allFilledAndStroked(shape);
    if (abbreviated) {
        appendFigures(figures, shape);
        attributes.add(u"Figures", nullptr, figures);
    }
    // Must not go into Figures as a prefix, because ParseAbbrGeom() refuses a fill rule there.
    if (fillRule != xamlEvenOdd)
        attributes.add(u"FillRule", nullptr, u"NonZero");
    if (transform)
        transform->writeAsAttribute(walker, attributes, u"Transform");
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
    if (!walker.writer.beginElement(u"PathGeometry", walker.xps(), &attributes))
        return false;
    // An empty shape also comes this way and ends up as an element without figures.
    if (!abbreviated)
        for (const xamlFigure_t& figure : shape.figures)
            if (!writeFigure(walker, shape, figure))
                return false;
    return walker.writer.endElement(u"PathGeometry", walker.xps());
}

// Opens a figure in the walker's shape. Its segments must follow through xamlParseSegment(), and
// xamlEndFigure() must come after them. When the attributes cannot be parsed, the shape stays as
// it was.
bool xamlParseFigure(xamlStParse& walker, const xmlAttributes& attributes) {
    FigureRecord record;
    if (!kFigureSchema.parse(walker, attributes, &record))
        return false;
    xamlShape& shape = walker.shape;
    xamlWithMemory("xamlParseFigure", [&] {
        // The figure's segments will begin at the present end of the list, and their count grows
        // as they are read.
        shape.figures.push_back({static_cast<uint8_t>((record.closed ? xamlFigureClosed : 0) |
                                                      (record.filled ? xamlFigureFilled : 0)),
                                 static_cast<uint32_t>(shape.segments.size()), 0});
        shape.points.push_back(record.start);
    });
    return true;
}

bool xamlParseSegment(xamlStParse& walker, xamlSegmentKind kind, const xmlAttributes& attributes) {
    xamlShape& shape = walker.shape;
    // Taken before the attributes are parsed, since ParseSegPoints() appends to the same array.
    // Needs a figure begun by xamlParseFigure(), whose start point is the least that must be
    // there.
    const uint32_t start = static_cast<uint32_t>(shape.points.size()) - 1;
    SegmentRecord record;
    const xamlAttributes_t& schema = kind == xamlSegmentArc ? kArcSchema : kPointsSchema;
    if (!schema.parse(walker, attributes, &record))
        return false;
    // Curves take whole groups of points; what is left over is no part of the shape.
    const uint32_t group = kind == xamlSegmentBezier ? 3 : kind == xamlSegmentQuadratic ? 2 : 1;
    // With 7 points a cubic segment uses 6, and the resize drops the seventh. Otherwise the next
    // segment would start at that point. Arcs have no Points attribute, so for them the size stays
    // the same.
    const uint32_t used = record.points - record.points % group;
    shape.points.resize(start + 1 + used);

    // The count includes the start point, as it does for segments from path data.
    xamlSegment_t segment{kind, 0, start, 1 + used, record.angle};
    if (record.stroked)
        segment.flags |= xamlSegmentStroked;
    if (record.large)
        segment.flags |= xamlArcLarge;
    if (record.clockwise)
        segment.flags |= xamlArcClockwise;
    xamlWithMemory("xamlParseSegment", [&] {
        if (kind == xamlSegmentArc) {
            // Size before end, in the same places as PathParser::arc() puts them, so arcs from
            // either source are read alike.
            shape.points.insert(shape.points.end(), {record.size, record.end});
            segment.pointCount = 3;
        }
        shape.segments.push_back(segment);
    });
    // Counted last, when the segment is in the list.
    ++shape.figures.back().segmentCount;
    return true;
}

// Removes a figure that got no segments, together with its start point, as ParseAbbr() does for a
// lone move. Does nothing when there is no figure at all.
void xamlEndFigure(xamlStParse& walker) {
    xamlShape& shape = walker.shape;
    if (!shape.figures.empty() && shape.figures.back().segmentCount == 0) {
        shape.figures.pop_back();
        shape.points.pop_back();
    }
}

// Figures from the attribute win: those of child elements are used only when the geometry has none
// yet. The scratch shape is emptied in either case, ready for the next geometry.
void xamlTakeFigures(xamlStParse& walker, xamlGeometry& geometry) {
    if (geometry.shape.empty())
        geometry.shape = walker.shape;
    walker.shape.clear();
}
