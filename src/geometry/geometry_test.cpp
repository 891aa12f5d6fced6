/*
 * Checks geometries made from short path texts. Bounds are compared with numbers worked out by
 * hand, transforms by drawing one shape along two routes and counting the pixels that differ, and
 * shared transforms by the identity of the object that a copy or clone ends up with. The last case
 * covers what happens when memory runs out.
 */
#include "geometry/geometry.h"

#include <doctest/doctest.h>

#include <cmath>

#include "geometry/memory_event.h"
#include "geometry/test_shapes.h"

namespace {

bool near(const cmnRect& a, const cmnRect& b, float distance) {
    return std::fabs(a.x0 - b.x0) <= distance && std::fabs(a.y0 - b.y0) <= distance &&
           std::fabs(a.x1 - b.x1) <= distance && std::fabs(a.y1 - b.y1) <= distance;
}

// An identity matrix and an unbounded clip leave the bounds of the shape itself.
cmnRect boundsOf(std::u16string_view data) {
    return parseShape(data)->localBounds({}, cmnRectUnbounded);
}

}  // namespace

TEST_CASE("bounds hold the curve, not its control points") {
    CHECK(boundsOf(u"M 0,0 L 10,-5 3,8") == cmnRect{0, -5, 10, 8});
    // At t = 0.5 the height is 3/4 of 10, so 7.5, although both control points lie at 10.
    CHECK(boundsOf(u"M 0,0 C 0,10 10,10 10,0") == cmnRect{0, 0, 10, 7.5f});
    // Arcs have a pixel of room.
    CHECK(near(boundsOf(u"M 0,0 A 5,5 0 0 1 10,0"), {-1, -6, 11, 1}, 1e-3f));
    // The other sweep flag puts the half circle of radius 5 on the side of positive y.
    CHECK(near(boundsOf(u"M 0,0 A 5,5 0 0 0 10,0"), {-1, -1, 11, 6}, 1e-3f));
    // With a radius of zero the arc is a straight line and gets no extra pixel.
    CHECK(boundsOf(u"M 0,0 A 0,5 0 0 1 10,0") == cmnRect{0, 0, 10, 0});
    // Half a turn maps an ellipse onto itself, so 30 and 210 degrees must agree.
    CHECK(near(boundsOf(u"M 0,0 A 40,20 30 1 1 0.01,0"), boundsOf(u"M 0,0 A 40,20 210 1 1 0.01,0"),
               1e-2f));

    // The shape's own matrix doubles 10,20 to 20,40, the outer one moves that to 120,45, and the
    // clip cuts the bottom to 30.
    auto shape = parseShape(u"M 0,0 L 10,0 10,20 Z");
    shape->transform = cmnMake<xamlMatrix>(cmnMatrix(2, 0, 0, 2, 0, 0));
    const cmnRect clip{0, 0, 1000, 30};
    CHECK(shape->localBounds({1, 0, 0, 1, 100, 5}, clip) == cmnRect{100, 5, 120, 30});
    // Takes no arguments and must give what localBounds() has just worked out.
    CHECK(shape->deviceBounds() == cmnRect{100, 5, 120, 30});
    CHECK(cmnRectIsEmpty(xamlGeometry().localBounds({}, clip)));
    // A matrix that is not finite gives empty bounds.
    CHECK(cmnRectIsEmpty(shape->localBounds({INFINITY, 0, 0, 1, 0, 0}, clip)));
}

TEST_CASE("a transform moved into the points draws the same as one applied to the lines") {
    const std::u16string_view data =
        u"M 40,60 A 30,12 25 0 1 90,70 A 15,15 0 1 0 60,100 L 45,90 Z M 50,20 A 9,4 0 1 1 49,20 Z";
    const cmnMatrix matrices[] = {
        {1, 0, 0, 1, 20, 10},
        {-1, 0, 0, 1, 200, 0},
        {0, 1, 1, 0, 0, 0},
        {0, 1, -1, 0, 150, 0},
        {1.5f, 0, 0, 0.7f, 0, 0},
        {0.8f, 0.6f, -0.6f, 0.8f, 60, 0},
        {0.8f, 0.6f, 0.6f, -0.8f, 0, 90},
        {1, 0.3f, 0.2f, 1.2f, 0, -30},
    };
    for (const cmnMatrix& matrix : matrices) {
        FlattenContext context;
        const auto before = parseShape(data), after = parseShape(data);
        before->applyTransform(matrix);
        before->generatePath(context, nullptr, {});
        after->generatePath(context, nullptr, matrix);
        after->applyTransform(matrix);
        const Pixels picture = scanned(*after, 200, 200);
        // Two blank pictures would match as well, so the shape must really cover pixels.
        REQUIRE(picture.count() > 500);
        CHECK(differing(scanned(*before, 200, 200), picture) == 0);
    }
}

TEST_CASE("only one figure of one polyline is a rectangle") {
    const cmnMatrix quarterTurn(0, 1, -1, 0, 0, 0), shear(1, 0.5f, 0, 1, 0, 0);
    CHECK(parseShape(u"M 0,0 L 5,0 5,3 0,3")->isAxisAlignedRect(quarterTurn));
    // A fifth point is fine where it repeats the start; 1,1 below does not.
    CHECK(parseShape(u"M 0,0 L 0,3 5,3 5,0 0,0 Z")->isAxisAlignedRect({}));
    CHECK(!parseShape(u"M 0,0 L 5,0 5,3 0,3")->isAxisAlignedRect(shear));
    CHECK(!parseShape(u"M 0,0 L 5,0 5,3 0,3 1,1")->isAxisAlignedRect({}));
    CHECK(!parseShape(u"M 0,0 L 5,0 A 5,3 0 0 0 0,3")->isAxisAlignedRect({}));
    // Four corners without any height enclose nothing.
    CHECK(!parseShape(u"M 0,0 L 5,0 5,0 0,0")->isAxisAlignedRect({}));
}

TEST_CASE("copies own their transform, clones look shared ones up") {
    const cmnMatrix matrix(2, 0, 0, 2, 0, 0);
    xamlGeometry geometry(cmnRect{0, 0, 4, 4});
    geometry.transform = cmnMake<xamlMatrixRsc>(u"M", matrix);
    xamlTrackSet used;
    geometry.trackResources(used);
    CHECK(used.count(geometry.transform.get()) == 1);
    CHECK(!xamlCopy(geometry)->transform->isShared());

    xamlStClone walker;
    // No scope has been pushed yet, so the name M cannot be found.
    CHECK_THROWS_WITH(xamlClone(geometry, walker),
                      "xamlGeometry::xamlGeometry: Unable to resolve transform resource; nm: M");
    const auto dictionary = cmnMake<xamlResourceDictionary>(nullptr);
    const auto other = cmnMake<xamlMatrixRsc>(u"M", cmnMatrix(3, 0, 0, 3, 0, 0));
    dictionary->add(other);
    walker.pushScope(*dictionary);
    // The clone gets the dictionary's M, which scales by 3, not the one it was cloned from, which
    // scales by 2.
    CHECK(xamlClone(geometry, walker)->transform.get() == other.get());

    // Asking for the stroke feature alone leaves the shared transform in place.
    geometry.instantiateShared(xamlFeatureStroke);
    CHECK(geometry.transform->isShared());
    geometry.instantiateShared(xamlFeatureAll);
    CHECK(!geometry.transform->isShared());
}

TEST_CASE("running out of memory is an event and ends the page") {
    cmnErrorLog log;
    log.activate();
    CHECK_THROWS_AS(xamlWithMemory("here", [] { throw std::bad_alloc(); }), std::bad_alloc);
    CHECK(log.count() == 1);
}
