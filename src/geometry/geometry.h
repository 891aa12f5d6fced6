#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "foundation/rect.h"
#include "geometry/edge_runs.h"
#include "tree/node.h"
#include "tree/resource.h"
#include "tree/shape.h"
#include "tree/transform.h"

class pntBitmap;
class pntBitmapFeral;
class xamlStParse;
class xmlAttributes;
struct FlattenContext;
struct ScanContext;
struct xamlPen_t;

enum xamlFillRule : uint8_t {
    xamlEvenOdd = 1,
    xamlNonZero = 2,
};

// What a geometry is to those that fill it.
enum class xamlFillClass {
    Nothing,
    Rect,  // one filled rectangle along the axes
    Any,
};

// A shape: the Data of a path, any element's Clip, the outline of a glyph.
//
// While a page is drawn its geometries are polylines in device pixels. Before, curves are made into
// polylines by generatePath, and applyTransform moves transforms into the points.
class xamlGeometry : public xamlNode {
  public:
    // Without figures.
    xamlGeometry() : xamlNode(xamlKindGeometry) {}
    explicit xamlGeometry(xamlShape shape, xamlFillRule fillRule = xamlEvenOdd)
        : xamlNode(xamlKindGeometry), shape(std::move(shape)), fillRule(fillRule) {}
    // One closed, filled figure a rectangle.
    explicit xamlGeometry(const cmnRect& rect) : xamlGeometry(std::span(&rect, 1)) {}
    explicit xamlGeometry(std::span<const cmnRect> rects, xamlFillRule fillRule = xamlEvenOdd);
    xamlGeometry(const xamlGeometry& other);
    xamlGeometry(const xamlGeometry& other, xamlStClone& walker);

    xamlShape shape;
    cmnRef<xamlMatrix> transform;
    xamlFillRule fillRule = xamlEvenOdd;

    // Markup, see path_data.h.
    static cmnRef<xamlGeometry> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                      bool asResource);
    static void ParseRscRefAbbrGeomF(xamlStParse& walker, std::u16string_view value,
                                     cmnRef<xamlGeometry>& out);
    bool writeAttributes(xamlStWrite& walker) override;
    // Adds the geometry to an element's attributes: as a reference or in the abbreviated syntax.
    // False when only an element can tell what it has, or that it has no figures.
    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) const;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlGeometry>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlGeometry>(*this, walker);
    }
    uint64_t arrayBytes() const override { return shape.bytes(); }
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    // xamlFeatureBezier and xamlFeatureArc.
    uint32_t featureBits(bool recompute = false) override;
    cmnRect localBounds(const cmnMatrix& matrix, const cmnRect& clip) override;
    const cmnRect& deviceBounds() const override { return bounds_; }
    xamlMatrix* renderTransform() const override { return transform.get(); }
    // The geometry has no transform of its own afterwards.
    void applyTransform(const cmnMatrix& matrix) override;

    // The rectangle along the axes that a figure is under the geometry's own transform and then the
    // matrix: one polyline of four corners, of which the first may be repeated at the end. Without
    // width or height it is empty. Its sides may slant by `slack`.
    std::optional<cmnRect> figureRect(const xamlFigure_t& figure, const cmnMatrix& matrix = {},
                                      float slack = 0) const;
    // The only figure is such a rectangle, and not empty.
    bool isAxisAlignedRect(const cmnMatrix& matrix) const;

    // Makes curves and arcs into polylines, fine enough for the device under the matrix. The points
    // stay in the geometry's units. A pen: the geometry is going to be stroked with it.
    void generatePath(FlattenContext& context, const xamlPen_t* pen, const cmnMatrix& matrix);

    // Filling. All of the following take polylines in device pixels and throw, with an event, when
    // memory runs out or a mask would be wider than 65535 pixels. Coordinates that are not finite
    // draw nothing.

    xamlFillClass classify() const;
    // Of a shape of class Rect: its edges rounded to nearest.
    cmnRectInt rectBounds() const;
    // Adds the covered pixels inside the rectangle to a mask.
    void fillMask(const cmnRectInt& rect, ScanContext& context, pntBitmap& mask) const;
    // Finds the covered runs of a rectangle and leaves them in the context; columns of the
    // rectangle before leftLimit stay uncovered. Returns the number of positions, 0 when nothing
    // can be covered.
    uint32_t scanConvert(const cmnRectInt& rect, ScanContext& context, int32_t leftLimit = 0) const;
    // The same as a mask of runs over the rectangle (include bitmap/band.h); null when nothing can
    // be covered. While the context has a thin pen, it is a mask of bits that holds the pen's
    // lines, begins a multiple of 32 pixels from the rectangle and is only as large as they need.
    std::unique_ptr<pntBitmapFeral> coverageMask(const cmnRectInt& rect, ScanContext& context,
                                                 int32_t leftLimit = 0) const;

  private:
    bool collectEdges(const cmnRectInt& rect, ScanContext& context) const;
    cmnRectInt collectLines(const cmnRectInt& rect, uint32_t width, float reach,
                            ScanContext& context) const;
    std::unique_ptr<pntBitmapFeral> lineMask(const cmnRectInt& rect, ScanContext& context,
                                             int32_t leftLimit) const;

    cmnRect bounds_{0, 0, 0, 0};
    xamlEdgeIndex edges_;  // made with the bounds in device pixels
};
using xamlGeometryRsc = xamlResourceOf<xamlGeometry>;

// An arc about its centre. Angles are in radians and run from start to end; `rotation` is that of
// the ellipse's axes, in degrees.
struct xamlArcCenter {
    cmnVec2 center;
    cmnVec2 radii;
    float start;
    float end;
    float rotation;
};
// What only segments of the kind xamlSegmentArc have.
struct xamlArcSegment_t {
    // `points`: start, radii and end. The radii must not be 0; they grow when they can't reach.
    static xamlArcCenter centerParams(const xamlSegment_t& arc, const cmnVec2* points);
    static void ParseSegArcSweep(xamlStParse& walker, std::u16string_view value, bool& clockwise);
};

// The cubic curve equal to a quadratic one.
void xamlQuadToCubic(const cmnVec2 (&quadratic)[3], cmnVec2 (&cubic)[4]);
