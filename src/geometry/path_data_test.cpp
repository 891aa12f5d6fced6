/*
 * Feeds abbreviated path data and figure elements to the parser and compares the geometry, written
 * back as markup, with an expected string. Valid input thus travels through parser, shape and
 * writer, and the expected text is the writer's normalized form, not the input. Malformed data
 * must throw and leave an event, while wrong attributes on a figure or segment element make the
 * call return false. Element tests share one walker, whose gathered shape carries over between
 * calls, so their order matters.
 */
#include "geometry/path_data.h"

#include <doctest/doctest.h>

#include "foundation/file_streams.h"
#include "foundation/xml_writer.h"
#include "geometry/test_shapes.h"

namespace {

// The geometry as markup, without the namespace declaration.
std::string written(xamlGeometry& geometry) {
    xmlNamespaceTbl table;
    const auto stream = cmnMake<cmnStreamMemGrow>();
    xmlWriter writer(stream.get(), table);
    writer.setDefaultNamespace(table.byId(xmlNsXps));
    xamlStWrite walker(writer, table, nullptr, true);
    REQUIRE(geometry.writeAttributes(walker));
    REQUIRE(writer.close());
    std::string text(reinterpret_cast<const char*>(stream->data()), stream->size());
    // The search for the closing quote starts 8 characters on, past the 7 of the declaration's
    // name and equals sign and the opening quote. With a one-letter value the closing quote is at
    // offset 9, and 10 characters go, leading space included.
    const size_t declaration = text.find(" xmlns=");
    return text.erase(declaration, text.find('"', declaration + 8) + 1 - declaration);
}

// Keeps just the value of the Figures attribute; the 9 skips its name, equals sign and opening
// quote. It therefore suits only geometries that are written with that attribute.
std::string rewritten(std::u16string_view data) {
    const std::string text = written(*parseShape(data));
    const size_t from = text.find("Figures=\"") + 9;
    return text.substr(from, text.find('"', from) - from);
}

// The null namespace suits plain attributes only; a Key needs its own namespace and is added by
// hand further down.
xmlAttributes attributesOf(
    std::initializer_list<std::pair<const char16_t*, const char16_t*>> list) {
    xmlAttributes attributes;
    for (const auto& [name, value] : list)
        attributes.add(name, nullptr, value);
    return attributes;
}

}  // namespace

TEST_CASE("commands, absolute and relative, repeated and joined") {
    // A null `same` means that parsing must throw: in "l-1-1" the comma between the coordinates is
    // missing. Closing a figure returns to its start, so after "M 3,3 l 1,1 z" the relative move
    // 1,1 leads to 4,4. A smooth curve mirrors the last control point: 3,2 about 4,4 gives 5,6.
    // After a line there is none to mirror, and the current point 2,2 is used.
    const struct {
        std::u16string_view data;
        const char* same;
    } cases[] = {
        {u" M 0,0 L 10,0 10,10 Z ", "M 0,0 L 10,0 10,10 Z"},
        {u"M0,0L1,1h2v3H0V0l-1-1", nullptr},
        {u"M0,0L1,1h2v3H0V0l-1,-1", "M 0,0 L 1,1 3,1 3,4 0,4 0,0 -1,-1"},
        {u"m 5,5 l 1,0 m 2,2 l 1,1", "M 5,5 L 6,5 M 8,7 L 9,8"},
        {u"M 0,0 L 1,1 Z L 2,2", "M 0,0 L 1,1 Z M 0,0 L 2,2"},
        {u"M 3,3 l 1,1 z m 1,1 l 1,1", "M 3,3 L 4,4 Z M 4,4 L 5,5"},
        {u"M 1,1 M 2,2 L 3,3 M 9,9", "M 2,2 L 3,3"},
        {u"M 1,1 c 1,0 2,1 3,3 s 1,1 2,0 S 9,9 8,8", "M 1,1 C 2,1 3,2 4,4 5,6 5,5 6,4 7,3 9,9 8,8"},
        {u"M 1,1 L 2,2 s 1,1 2,0", "M 1,1 L 2,2 C 2,2 3,3 4,2"},
        {u"M 1,1 q 1,0 1,1 Q 5,5 6,6", "M 1,1 Q 2,1 2,2 5,5 6,6"},
        {u"M 1,1 A 10,10 0 1 0 20,20 a 3,4 -45.5 0 1 1 , 1",
         "M 1,1 A 10,10 0 1 0 20,20 A 3,4 -45.5 0 1 21,21"},
    };
    for (const auto& c : cases) {
        // Narrowing each character by itself is enough because the data is plain ASCII.
        INFO(std::string(c.data.begin(), c.data.end()));
        if (c.same)
            CHECK(rewritten(c.data) == c.same);
        else
            CHECK_THROWS_AS(parseShape(c.data), cmnException);
    }
    CHECK(parseShape(u"F 1 M 0,0 L 1,0 1,1 Z")->fillRule == xamlNonZero);
    CHECK(parseShape(u"F0M 0,0 L 1,0 1,1 Z")->fillRule == xamlEvenOdd);
    // A move without segments is accepted and leaves no figure, just as a trailing move does in
    // the table.
    CHECK(parseShape(u"M 0,0")->shape.empty());
}

TEST_CASE("each mistake has its message") {
    // A move takes a single point, so in "M 0,0 10,10" the next character, 1, is read as a
    // command.
    const struct {
        std::u16string_view data;
        const char* message;
    } cases[] = {
        {u"", "First figure in geometry must begin with a move command"},
        {u"L 1,1", "First figure in geometry must begin with a move command"},
        {u"F 2 M 0,0 L 1,1", "Unrecognized fill rule; val: 2"},
        {u"F M 0,0", "Unrecognized integer format for fill rule"},
        {u"M 0 0 L 1 1", "Failed to parse point following Move command"},
        {u"M 0,0 10,10", "Unrecognized command; cmd: 1"},
        {u"M 0,0 X 1", "Unrecognized command; cmd: X"},
        {u"M 0,0 L 1", "Failed to parse point following Line command"},
        {u"M 0,0 C 1,1 2,2", "Failed to parse points following Cubic command"},
        {u"M 0,0 A 10,-1 0 0 1 5,5", "Arc size cannot be negative: sz: (10,-1)"},
        {u"M 0,0 A 10,10 0 2 1 5,5", "Unrecognized large Arc value; val: 2"},
        {u"M 0,0 A 10,10 0 1 x 5,5", "Failed to parse Arc sweep direction"},
        {u"{StaticResource None}", "Failed to resolve named geometry; nm: None"},
    };
    for (const auto& c : cases) {
        // A new parse for each case keeps the event of one from standing in for that of another.
        xamlTestParse parse;
        cmnRef<xamlGeometry> geometry;
        CHECK_THROWS_AS(xamlGeometry::ParseRscRefAbbrGeomF(parse.walker, c.data, geometry),
                        cmnException);
        CHECK(parse.event() == "/page[1]: " + std::string(c.message));
    }
}

TEST_CASE("figures and segments given as elements") {
    xamlTestParse parse;
    xamlStParse& walker = parse.walker;
    // Parsing the geometry first clears the walker's shape, in which the figures below gather.
    const auto geometry =
        xamlGeometry::Parse(walker, attributesOf({{u"FillRule", u"NonZero"}}), false);
    REQUIRE(xamlParseFigure(walker, attributesOf({{u"StartPoint", u"7,7"}})));
    // The figure at 7,7 is dropped here, which is why the expected markup begins with the one at
    // 1,2.
    xamlEndFigure(walker);  // without segments
    REQUIRE(
        xamlParseFigure(walker, attributesOf({{u"StartPoint", u"1,2"}, {u"IsClosed", u"true"}})));
    // Cubic curves take points in threes, so the fourth point is dropped without failing the call.
    REQUIRE(xamlParseSegment(walker, xamlSegmentBezier,
                             attributesOf({{u"Points", u"1,1 2,2 3,3 4,4"}})));  // one too many
    REQUIRE(
        xamlParseSegment(walker, xamlSegmentLine,
                         attributesOf({{u"Points", u" 5 , 5 6,6 "}, {u"IsStroked", u"false"}})));
    REQUIRE(xamlParseSegment(walker, xamlSegmentArc,
                             attributesOf({{u"Point", u"9,9"},
                                           {u"Size", u"4,3"},
                                           {u"RotationAngle", u"30"},
                                           {u"IsLargeArc", u"true"},
                                           {u"SweepDirection", u"Counterclockwise"}})));
    xamlEndFigure(walker);
    xamlTakeFigures(walker, *geometry);
    CHECK(written(*geometry) ==
          "<PathGeometry FillRule=\"NonZero\"><PathFigure IsClosed=\"true\" StartPoint=\"1,2\">"
          "<PolyBezierSegment Points=\"1,1 2,2 3,3\" />"
          "<PolyLineSegment IsStroked=\"false\" Points=\"5,5 6,6\" />"
          "<ArcSegment Point=\"9,9\" Size=\"4,3\" RotationAngle=\"30\" IsLargeArc=\"true\" "
          "SweepDirection=\"Counterclockwise\" /></PathFigure></PathGeometry>");
    // The curve keeps points 0 to 2, so the line must begin at 3. It would be 4 if the surplus
    // point had stayed in the shared list.
    CHECK(geometry->shape.segments[1].firstPoint == 3);

    // A figure needs its StartPoint, and the second coordinate of a point may not be missing.
    CHECK(!xamlParseFigure(walker, attributesOf({{u"IsClosed", u"true"}})));
    CHECK(!xamlParseSegment(walker, xamlSegmentLine, attributesOf({{u"Points", u"1,1 2"}})));
}

TEST_CASE("geometries with attributes, in a dictionary and out of it") {
    xamlTestParse parse;
    const auto figures =
        attributesOf({{u"Figures", u"M 0,0 L 1,1 2,0"}, {u"Transform", u"2,0,0,2,5,5"}});
    const auto geometry = xamlGeometry::Parse(parse.walker, figures, false);
    // No figures were gathered as elements, so those from the attribute must survive this call.
    xamlTakeFigures(parse.walker, *geometry);
    CHECK(written(*geometry) ==
          "<PathGeometry Figures=\"M 0,0 L 1,1 2,0\" Transform=\"2,0,0,2,5,5\" />");
    // The same attributes that passed outside a dictionary throw inside one; they carry no Key.
    CHECK_THROWS_AS(xamlGeometry::Parse(parse.walker, figures, true), cmnException);
    // A fill rule may lead abbreviated data elsewhere, but not in the Figures attribute.
    CHECK_THROWS_AS(
        xamlGeometry::Parse(parse.walker, attributesOf({{u"Figures", u"F1 M 0,0 L 1,1"}}), false),
        cmnException);

    xmlAttributes keyed;
    keyed.add(u"Figures", nullptr, u"M 0,0 L 1,1 2,0");
    keyed.add(u"Key", parse.namespaces.byId(xmlNsResourceKey), u"G");
    const auto resource = xamlGeometry::Parse(parse.walker, keyed, true);
    REQUIRE(resource->isShared());
    const auto dictionary = cmnMake<xamlResourceDictionary>(nullptr);
    dictionary->add(resource);
    // The lookup goes through the walker's scopes, so the dictionary must be pushed before the
    // reference is parsed.
    parse.walker.pushScope(*dictionary);
    cmnRef<xamlGeometry> found;
    xamlGeometry::ParseRscRefAbbrGeomF(parse.walker, u" {StaticResource G} ", found);
    // The reference, spaces around it allowed, yields the very object in the dictionary and not an
    // equal copy.
    CHECK(found.get() == resource.get());
}
