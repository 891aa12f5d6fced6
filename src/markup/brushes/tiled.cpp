#include "markup/brushes/tiled.h"

#include <cmath>

#include "markup/brushes/tile_paint.h"
#include "tree/attributes.h"

namespace {

constexpr std::u16string_view kModes[] = {u"None", u"Tile", u"FlipX", u"FlipY", u"FlipXY"};

cmnRef<xamlMatrix> resolved(const cmnRef<xamlMatrix>& transform, xamlStClone& walker,
                            const char* location) {
    return xamlResolveAgain(transform.get(), walker, xamlResourceClass::Matrix, location,
                            "Failed to resolve transform");
}

}  // namespace

xamlTiledBrush::xamlTiledBrush(xamlKind kind, Properties properties)
    : xamlBrush(kind),
      transform_(std::move(properties.transform)),
      viewbox_(properties.viewbox),
      viewport_(properties.viewport),
      opacity_(properties.opacity),
      tileMode_(properties.tileMode) {}

xamlTiledBrush::xamlTiledBrush(const xamlTiledBrush& other)
    : xamlBrush(other),
      transform_(other.transform_ ? xamlCopy(*other.transform_) : nullptr),
      bounds_(other.bounds_),
      viewbox_(other.viewbox_),
      viewport_(other.viewport_),
      opacity_(other.opacity_),
      tileMode_(other.tileMode_) {}

xamlTiledBrush::xamlTiledBrush(const xamlTiledBrush& other, xamlStClone& walker)
    : xamlBrush(other),
      transform_(resolved(other.transform_, walker, "xamlTiledBrush::xamlTiledBrush")),
      bounds_(other.bounds_),
      viewbox_(other.viewbox_),
      viewport_(other.viewport_),
      opacity_(other.opacity_),
      tileMode_(other.tileMode_) {}

xamlTiledBrush::~xamlTiledBrush() = default;

void xamlTiledBrush::ParseTileMode(xamlStParse& walker, std::u16string_view value,
                                   xamlTileMode& out) {
    for (uint32_t i = 0; i < std::size(kModes); ++i) {
        if (value == kModes[i]) {
            out = static_cast<xamlTileMode>(i);
            return;
        }
    }
    cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xamlTiledBrush::ParseTileMode",
                     "%ls[%u]: Unrecognized tile mode; val: %ls", walker.part.name(), walker.line(),
                     value);
}

void xamlTiledBrush::ParseViewUnits(xamlStParse& walker, std::u16string_view value) {
    if (value != u"Absolute") {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xamlTiledBrush::ParseViewUnits",
                         "%ls[%u]: Unrecognized view units; val: %ls", walker.part.name(),
                         walker.line(), value);
    }
}

cmnRect xamlTiledBrush::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    cmnRect all = cmnRectUnbounded;
    if (tileMode_ == xamlTileNone) {
        all = viewport_;
        transformUnder(transform).transformRect(&all);
    }
    return bounds_ = cmnRectIntersectTo(all, clip);
}

void xamlTiledBrush::applyTransform(const cmnMatrix& matrix) {
    transform_ = cmnMake<xamlMatrix>(transformUnder(matrix));
}

bool xamlTiledBrush::isTinyTile(const cmnMatrix& matrix, cmnVec2 thresholds, bool allEdges) const {
    const cmnRect& v = viewport_;
    const cmnVec2 p0 = matrix.transformPoint({v.x0, v.y0}),
                  p1 = matrix.transformPoint({v.x1, v.y0}),
                  p2 = matrix.transformPoint({v.x1, v.y1}),
                  p3 = matrix.transformPoint({v.x0, v.y1});
    const cmnVec2 lines[4][2] = {{p0, p1}, {p1, p2}, {p0, p2}, {p1, p3}};
    // Its area, by its longer edge.
    const double width = cmnRectWidth(v), height = cmnRectHeight(v);
    const double area =
        width * height * std::fabs(cmnDet2(matrix.m11, matrix.m22, matrix.m12, matrix.m21));
    if (!(area >= std::max(width * std::hypot(matrix.m11, matrix.m12),
                           height * std::hypot(matrix.m21, matrix.m22))))
        return true;
    bool isShort[4];
    for (int i = 0; i < 4; ++i) {
        const auto [a, b] = lines[i];
        const float length = cmnVec2Distance(a, b);
        if (length < 1)
            return true;
        const bool isLevel = std::fabs(b.x - a.x) > std::fabs(b.y - a.y);
        isShort[i] = length < (isLevel ? thresholds.x : thresholds.y);
    }
    if (allEdges)
        return (isShort[0] && isShort[1]) || (isShort[2] && isShort[3]);
    return isShort[0] || isShort[1] || isShort[2] || isShort[3];
}

void xamlTiledBrush::rescope(xamlStClone& walker) {
    if (transform_ && transform_->isShared())
        transform_ = resolved(transform_, walker, "xamlTiledBrush::rescope");
}

void xamlTiledBrush::instantiateShared(uint32_t mask) {
    if (mask == xamlFeatureAll && transform_ && transform_->isShared())
        transform_ = xamlCopy(*transform_);
}

void xamlTiledBrush::trackResources(xamlTrackSet& used) {
    if (transform_ && transform_->isShared())
        used.insert(transform_.get());
}

bool xamlTiledBrush::writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                                  std::u16string_view name) {
    if (!isShared())
        return false;
    xamlAttribute_t::writeRscRef(attributes, name, *this);
    if (walker.pageMode)
        collectParts(walker);
    return true;
}

void xamlTiledBrush::writeTileAttributes(xamlStWrite& walker, xmlAttributes& attributes) const {
    if (transform_)
        transform_->writeAsAttribute(walker, attributes, u"Transform");
    xamlAttribute_t::writeBox(attributes, u"Viewbox", viewbox_);
    attributes.add(u"ViewboxUnits", nullptr, u"Absolute");
    xamlAttribute_t::writeBox(attributes, u"Viewport", viewport_);
    attributes.add(u"ViewportUnits", nullptr, u"Absolute");
    if (tileMode_ != xamlTileNone)
        attributes.add(u"TileMode", nullptr, kModes[tileMode_]);
    if (opacity_ != 1.0f)
        xamlAttribute_t::writeFloat(attributes, u"Opacity", opacity_);
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
}
