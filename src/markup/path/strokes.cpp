// Where strokes go before a page is drawn.
//
// What a stroke covers becomes a shape of its own, which the stroke's brush fills. Frames along the
// axes become four rectangles, which are the fastest shapes to draw. Thin strokes stay strokes: the
// pen gets a thickness of whole device pixels, so that lines of equal thickness look equal wherever
// they lie.
//
// When the path has a fill, too, new paths take the stroke. They have to share the path's opacity,
// masks and transform: a canvas around all of them takes these over.

#include "markup/path/strokes.h"

#include <cfloat>
#include <cmath>

#include "geometry/stroke.h"
#include "markup/elements/canvas.h"
#include "markup/factory.h"
#include "markup/path/device_pen.h"
#include "markup/path/path.h"

namespace {

class StrokeConversion {
  public:
    StrokeConversion(xamlStOptimize& walker, const cmnMatrix& matrix, xamlPath& path)
        : walker_(walker), matrix_(matrix), path_(path), toDevice_(matrix) {
        toDevice_.multiply(walker.deviceMatrix);
        scale_ = std::max(std::fabs(toDevice_.maxScale()), FLT_EPSILON);
        if (!path.pen)
            path.pen = std::make_unique<xamlPen_t>();
    }

    void pathStrokeFill() {
        if (!(path_.pen->thickness > 0) || !path_.data)
            return dropStroke();
        xamlFitPen(*path_.pen, toDevice_, walker_);
        if (path_.pen->deviceThickness)
            keepStroke();
        else if (path_.pen->nib.identity && isFrame())
            toRects();
        else
            toOutline();
        place();
    }

  private:
    void dropStroke() {
        path_.stroke().reset();
        path_.pen.reset();
    }

    // The shape for the stroke, without curves and transform: the path's own when nothing else
    // needs it.
    cmnRef<xamlGeometry> line() {
        cmnRef<xamlGeometry> line =
            path_.fill() || path_.data->isShared() ? xamlCopy(*path_.data) : path_.data;
        line->generatePath(walker_, path_.pen.get(), matrix_);
        if (line->transform)
            line->applyTransform({});
        return line;
    }

    // Another path for a part of the stroke.
    xamlPath& add(cmnRef<xamlGeometry> data) {
        cmnRef<xamlPath> path = xamlFactory::makePathFromPath(path_, false);
        path->data = std::move(data);
        path->set(xamlStrokeConverted);
        path->set(xamlOverlay, path_.has(xamlOverlay));
        path->set(xamlLargeObject, path_.has(xamlLargeObject));
        path->setDeviceBounds(path_.deviceBounds());
        added_.push_back(path);
        return *path;
    }

    // Whether the path's clip is a rectangle around all points.
    bool isClippedAround(const xamlShape& line) const {
        const xamlGeometry* clip = path_.clip();
        if (!clip || clip->shape.figures.size() != 1)
            return false;
        const xamlFigure_t& figure = clip->shape.figures[0];
        const float slack = static_cast<float>(cmnPixelSlack) / scale_;
        const std::optional<cmnRect> rect = clip->figureRect(figure, {}, slack);
        if (!rect || cmnRectIsEmpty(*rect) || !(figure.flags & xamlFigureFilled))
            return false;
        return std::ranges::all_of(line.points, [around = cmnRectInflate(*rect, slack)](cmnVec2 p) {
            return cmnRectHolds(around, {p.x, p.y, p.x, p.y});
        });
    }

    void keepStroke() {
        cmnRef<xamlGeometry> data = line();
        // The clip could only cut the line's width, and would cut all of it where the line's one
        // pixel stands beside its points.
        if (path_.pen->deviceThickness == 1 && isClippedAround(data->shape))
            path_.setClip(nullptr);
        if (!path_.fill()) {
            path_.data = std::move(data);
            return;
        }
        xamlPath& stroked = add(std::move(data));
        stroked.stroke() = std::move(path_.stroke());
        stroked.pen = std::move(path_.pen);
        dropStroke();
    }

    // The last part of the stroke takes the path's place when that has no fill.
    void fillWithStroke(cmnRef<xamlGeometry> data) {
        xamlPath& target = path_.fill() ? add(data) : path_;
        target.data = std::move(data);
        xamlUse<xamlBrush> brush = std::move(path_.stroke());
        dropStroke();
        target.fill() = std::move(brush);
    }

    void toOutline() {
        cmnRef<xamlGeometry> shape = line();
        if (xamlStrokeOutline(*shape, *path_.pen, scale_, walker_, *shape,
                              walker_.visibleUnder(toDevice_)))
            fillWithStroke(std::move(shape));
        else
            dropStroke();
    }

    // An opaque rectangle along the axes, with square corners.
    bool isFrame() {
        const xamlPen_t& pen = *path_.pen;
        const xamlGeometry& data = *path_.data;
        return pen.lineJoin == xamlJoinMiter && pen.miterLimit >= 2 && !pen.dashes &&
               path_.stroke()->kind() == xamlKindSolidColorBrush &&
               !(path_.featureBits() & xamlFeatureTransparency) && data.isAxisAlignedRect({}) &&
               data.isAxisAlignedRect(toDevice_) &&
               (data.shape.figures[0].flags & xamlFigureClosed) &&
               (data.shape.segments[0].flags & xamlSegmentStroked);
    }

    void toRects() {
        const cmnRef<xamlGeometry> frame = line();
        cmnVec2 corners[4];
        std::copy_n(frame->shape.points.begin(), 4, corners);
        const float half = path_.pen->thickness * 0.5f;
        for (int i = 3; i >= 0; --i) {
            const cmnVec2 a = corners[i], b = corners[(i + 1) % 4];
            // Two sides across the corners, two in between.
            const float reach = i % 2 ? -half : half;
            cmnRect side{std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x),
                         std::max(a.y, b.y)};
            const bool level = a.y == b.y;
            side.x0 -= level ? reach : half;
            side.x1 += level ? reach : half;
            side.y0 -= level ? half : reach;
            side.y1 += level ? half : reach;
            if (cmnRectIsEmpty(side))
                continue;  // the sides next to it cover it
            cmnRef<xamlGeometry> data = xamlFactory::makeGeometryFromRect(side);
            if (i == 0)
                fillWithStroke(std::move(data));
            else
                add(std::move(data)).fill() = path_.stroke().copy();
        }
    }

    // The new paths stand above the path.
    void place() {
        path_.set(xamlStrokeConverted);
        if (!added_.empty() && needsCanvas())
            wrap();
        for (cmnRef<xamlPath>& path : added_)
            path_.parent()->insertChildAfter(path_, std::move(path));
        path_.forgetFeatureBits();
    }
    bool needsCanvas() const {
        return path_.opacity() != 1.0f || path_.opacityMask() || path_.clip() ||
               path_.renderTransform();
    }
    void wrap() {
        cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas({}, nullptr, path_.opacity());
        xamlCanvas& around = *canvas;
        around.setDeviceBounds(path_.deviceBounds());
        around.brushes()[xamlRoleMask] = std::move(path_.brushes()[xamlRoleMask]);
        around.setClip(cmnRef<xamlGeometry>::share(path_.clip()));
        around.setRenderTransform(cmnRef<xamlMatrix>::share(path_.renderTransform()));
        path_.setClip(nullptr);
        path_.setRenderTransform(nullptr);
        path_.setOpacity(1);
        for (const cmnRef<xamlPath>& path : added_)
            path->setOpacity(1);
        path_.parent()->insertChildBefore(path_, std::move(canvas));
        around.appendChild(path_.unlink());
    }

    xamlStOptimize& walker_;
    const cmnMatrix& matrix_;  // the path's own transform included
    xamlPath& path_;
    cmnMatrix toDevice_;
    float scale_;
    std::vector<cmnRef<xamlPath>> added_;
};

cmnRef<xamlGeometry> flattened(xamlGeometry& shape, const xamlPen_t* pen, xamlStOptimize& walker,
                               const cmnMatrix& matrix) {
    cmnRef<xamlGeometry> own =
        shape.isShared() ? xamlCopy(shape) : cmnRef<xamlGeometry>::share(&shape);
    own->generatePath(walker, pen, matrix);
    return own;
}

}  // namespace

void xamlOptiStrokeToFill(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    if (at.current()->kind() != xamlKindPath)
        return;
    auto& path = static_cast<xamlPath&>(*at.current());
    if (path.stroke() && !path.has(xamlStrokeConverted))
        StrokeConversion(walker, at.matrix(), path).pathStrokeFill();
}

void xamlOptiInstantiateShared(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    xamlElement& element = *at.current();
    if (element.kind() == xamlKindPath) {
        auto& path = static_cast<xamlPath&>(element);
        // Later passes map areas back through the transform.
        const xamlMatrix* transform = path.renderTransform();
        if (!path.stroke() && transform && std::fabs(transform->matrix.determinant()) < 0.0002f) {
            path.applyTransform({});
            at.updateMatrix();
        }
        if (path.data) {
            path.data = flattened(*path.data, path.stroke() ? &path.penInForce() : nullptr, walker,
                                  at.matrix());
        }
    }
    if (xamlGeometry* clip = element.clip())
        element.setClip(flattened(*clip, nullptr, walker, at.matrix()));
}
