// What a path answers to the passes over a page, and how it is written.

#include <cmath>

#include "foundation/xml_writer.h"
#include "markup/path/path.h"
#include "tree/attributes.h"

namespace {

bool paintsNothing(const xamlUse<xamlBrush>& brush) {
    return !brush || brush->isClear();
}

// Whether some line turns into another one, so that the pen makes a join there.
bool hasCorners(const xamlShape& shape) {
    // Up to this many points a segment is a single piece without a join inside. The order has to
    // be that of the enum. UINT32_MAX means that such a segment never counts as a corner by
    // itself.
    constexpr uint32_t straight[] = {0, UINT32_MAX, 4, 2, 3};  // points, by xamlSegmentKind
    for (const xamlFigure_t& figure : shape.figures)
        if ((figure.flags & xamlFigureClosed) || figure.segmentCount > 1)
            return true;
    // Closed figures and those of several segments have been answered above, so only joins within
    // a segment are left to find.
    for (const xamlSegment_t& segment : shape.segments)
        if (segment.pointCount > straight[segment.kind])
            return true;
    return false;
}

// A flat cap is what a missing attribute means, so it is left out and its place in the table stays
// empty. The other names have to stand in the order that ParseLineCap uses, or a cap would be read
// back as another one.
void writeCap(xmlAttributes& attributes, std::u16string_view name, xamlCap cap) {
    constexpr std::u16string_view names[] = {{}, u"Round", u"Square", u"Triangle"};
    if (cap != xamlCapFlat)
        attributes.add(name, nullptr, names[cap]);
}

// Writes only what differs from a default pen, so that reading the attributes gives the same
// stroke again. The usual values here therefore have to match the defaults of xamlPen_t.
void writePen(xmlAttributes& attributes, const xamlPen_t& pen) {
    const auto number = [&](std::u16string_view name, float value, float usual) {
        if (value != usual)
            xamlAttribute_t::writeFloat(attributes, name, value);
    };
    number(u"StrokeThickness", pen.thickness, 1);
    writeCap(attributes, u"StrokeStartLineCap", pen.startCap);
    writeCap(attributes, u"StrokeEndLineCap", pen.endCap);
    // The limit has no effect on other joins, so it is not written for them.
    if (pen.lineJoin == xamlJoinMiter)
        number(u"StrokeMiterLimit", pen.miterLimit, 10);
    else
        attributes.add(u"StrokeLineJoin", nullptr,
                       pen.lineJoin == xamlJoinRound ? u"Round" : u"Bevel");
    if (!pen.isDashed())
        return;
    number(u"StrokeDashOffset", pen.dashOffset, 0);
    writeCap(attributes, u"StrokeDashCap", pen.dashCap);
    cmnString dashes;
    for (const float length : *pen.dashes) {
        if (!dashes.empty())
            dashes.appendChar(u' ');
        dashes.appendFloat(length);
    }
    attributes.add(u"StrokeDashArray", nullptr, dashes.view(), true);
}

}  // namespace

uint64_t xamlPath::arrayBytes() const {
    return (data ? sizeof *data + data->arrayBytes() : 0) +
           (pen && pen->dashes ? xamlBytesOf(*pen->dashes) : 0);
}

void xamlPath::instantiateShared(uint32_t mask) {
    xamlVisualOf::instantiateShared(mask);
    if (!data)
        return;
    // A copy lets later passes change the geometry without changing it for its other users. One
    // that has none of the wanted features stays shared.
    if (data->isShared() && (mask == xamlFeatureAll || data->featureBits() & mask))
        data = xamlCopy(*data);
    else if (!data->isShared())
        data->instantiateShared(mask);
}

void xamlPath::trackResources(xamlTrackSet& used) {
    xamlVisualOf::trackResources(used);
    // The set lets a shared geometry report its resources once, however many paths use it. One
    // that is not shared needs no entry.
    if (data && (!data->isShared() || used.insert(data.get()).second))
        data->trackResources(used);
}

// The bits follow from the brushes and the geometry, so whoever exchanges these has to call
// forgetFeatureBits afterwards, as the conversion of strokes does.
uint32_t xamlPath::computeFeatureBits() {
    uint32_t bits = visualFeatureBits() | (data ? data->featureBits() : 0);
    // A gradient's own bit goes when it becomes strips.
    if (fill() && (fill()->kind() == xamlKindSolidColorBrush || xamlIsGradient(fill()->kind())))
        bits |= xamlFeatureSolidFill;
    if (stroke())
        bits |= xamlFeatureStroke;
    return has(xamlOverlay) ? bits : bits | xamlFeatureAppContent;
}

// How far the stroke reaches beyond the geometry, in device pixels.
float xamlPath::strokeExtent(const cmnMatrix& toDevice) const {
    // Data must not be null here, since the miter case looks at the shape. localBounds has
    // returned by then if it is.
    const xamlPen_t& pen = penInForce();
    if (pen.deviceThickness)
        return static_cast<float>(pen.deviceThickness) * pen.pixelAspect * 0.5f;
    // The pen's tip is a circle, which becomes an ellipse.
    const cmnMatrix& m = toDevice;
    // The ellipse reaches hypot(m11, m21) to the side and hypot(m12, m22) up and down, for a
    // radius of 1. A scale of 2 by 3 gives 3, and a pen of thickness 4 then reaches 4 * 3 / 2 = 6
    // pixels.
    const float stretch =
        m.identity ? 1 : std::max(std::hypot(m.m11, m.m21), std::hypot(m.m12, m.m22));
    const float half = pen.thickness * stretch * 0.5f;
    float extent = half;
    // The corners of an upright rectangle stick out no further along either axis than its sides
    // do. Without this exception a limit of 10 would make its bounds reach ten times as far as
    // needed.
    if (pen.lineJoin == xamlJoinMiter && hasCorners(data->shape) &&
        !data->isAxisAlignedRect(toDevice))
        extent = std::max(extent, pen.miterLimit * half);
    // The corner of a square cap is half the thickness ahead and half aside, thus the root of 2
    // times that half away from the line's end.
    if (pen.startCap == xamlCapSquare || pen.endCap == xamlCapSquare ||
        (pen.isDashed() && pen.dashCap == xamlCapSquare))
        extent = std::max(extent, half * 1.4142135f);
    return extent;
}

cmnRect xamlPath::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    const cmnMatrix own = xamlTransformUnder(renderTransform(), transform);
    bounds_ = cmnRectEmpty;
    if (!data)
        return bounds_;
    // Not clipped yet: a line just outside the clip may still reach into it once the pen's width
    // is added.
    cmnRect shape = data->localBounds(own, cmnRectUnbounded);
    const bool isThin = stroke() && penInForce().deviceThickness != 0;
    if (stroke())
        shape = cmnRectInflate(shape, strokeExtent(own));
    // A thin line at v takes the pixel that begins at v, rounded.
    if (isThin)
        shape = {shape.x0, shape.y0, shape.x1 + 1, shape.y1 + 1};
    cmnRectIntersect(&shape, clippedBounds(own, clip));
    if (cmnRectIsEmpty(shape))
        return bounds_;
    if (!fill() && !stroke())
        return bounds_ = shape;
    // A brush may paint less than the whole shape, so the bounds are only what the brushes report
    // for it.
    for (const xamlUse<xamlBrush>* brush : {&fill(), &stroke()}) {
        if (!*brush)
            continue;
        const cmnRect painted = (*brush)->localBounds(own, shape);
        if (!cmnRectIsEmpty(painted))
            bounds_ = cmnRectUnion(bounds_, painted);
    }
    // A stroke that is still to be converted may become a thin one.
    if (stroke() && !isThin && !cmnRectIsEmpty(bounds_)) {
        // Each axis is judged alone: bounds of 40 by 0.5 pixels become 40 by 1.5.
        if (cmnRectHeight(bounds_) <= 3)
            bounds_.y1 += 1;
        if (cmnRectWidth(bounds_) <= 3)
            bounds_.x1 += 1;
    }
    return bounds_;
}

void xamlPath::applyTransform(const cmnMatrix& matrix) {
    const cmnMatrix own = xamlTransformUnder(renderTransform(), matrix);
    if (data) {
        // Other users of a shared geometry must not move along with this path.
        if (data->isShared())
            data = xamlCopy(*data);
        data->applyTransform(own);
    }
    transformVisual(own);
    // The geometry and the visual's parts now contain this transform. If it stayed, it would be
    // applied twice.
    setRenderTransform(nullptr);
}

bool xamlPath::isInvisible(const cmnMatrix& transform) const {
    if (xamlElement::isInvisible(transform) || !data)
        return true;
    // A shape squeezed to a line has no inside, but may have an outline.
    const bool flat = xamlTransformUnder(data->renderTransform(), transform).determinant() == 0;
    // A determinant of 0 rules out the fill only, so a path with a visible stroke brush is kept.
    return (flat || paintsNothing(fill())) && paintsNothing(stroke());
}

bool xamlPath::writeAttributes(xamlStWrite& walker) try {
    // It leaves no mark. A brush needs its visual, though, and a dictionary its resources.
    if (parent() && (!data || data->shape.empty()))
        return true;
    xmlAttributes attributes;
    xamlPropertyWriter out(walker, attributes);
    addVisual(out);
    out.add(u"Fill", fill().get());
    if (stroke()) {
        out.add(u"Stroke", stroke().get());
        if (pen)
            writePen(attributes, *pen);
    }
    out.add(u"Data", data.get());
    if (snapsToDevicePixels)
        attributes.add(u"SnapsToDevicePixels", nullptr, u"true");
    return out.begin(u"Path") && walker.writer.endElement(u"Path", walker.xps());
} catch (const std::exception&) {
    // Whatever is thrown on the way, such as for want of memory, reaches the caller as a plain
    // failure.
    return false;
}
