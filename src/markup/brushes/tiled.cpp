/*
 * Keeps the state that brushes with a viewbox and a viewport have in common, and carries it
 * through copying, parsing, transforming and writing. The matrix may be a shared resource, so
 * applyTransform puts a new object in its place instead of changing the old one, and the resource
 * methods act on it when it is shared. localBounds stores its result, which is what deviceBounds()
 * hands out afterwards. isTinyTile tells the code that simplifies brushes when tiles are too small
 * to be drawn one by one.
 */
#include "markup/brushes/tiled.h"

#include <cmath>

#include "markup/brushes/tile_paint.h"
#include "tree/attributes.h"

namespace {

// Indexed by xamlTileMode for reading and for writing, so the order must follow that enum: "FlipY"
// is at 3, as xamlTileFlipY is.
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

// The copy gets a matrix of its own. Kept tiles are not taken over: tiles_ starts empty.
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

// Defined here because tiles_ owns xamlTile objects through std::unique_ptr, and that class is
// complete here but merely declared in the header.
xamlTiledBrush::~xamlTiledBrush() = default;

// An unknown value leaves `out` as the caller set it. The comparison is exact, upper and lower
// case included.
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

// Repeated tiles fill whatever the clip lets through; a single one is bounded by its transformed
// viewport.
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

// Works on the tile's two edges as vectors, so the place of the tile doesn't matter. Area divided
// by the longer edge is the narrowest width across. Edges of (99, 99) and (198.099, 197.901) span
// an area of 19.6, and the longer is 280: that leaves 0.07 pixels, which is tiny however long the
// edges are.
bool xamlTiledBrush::isTinyTile(const cmnMatrix& matrix, cmnVec2 thresholds, bool allEdges) const {
    const double width = cmnRectWidth(viewport_), height = cmnRectHeight(viewport_);
    const double right[] = {width * matrix.m11, width * matrix.m12},
                 below[] = {height * matrix.m21, height * matrix.m22};
    const double area = std::fabs(right[0] * below[1] - right[1] * below[0]);
    const double longer = std::max(std::hypot(right[0], right[1]), std::hypot(below[0], below[1]));
    if (!cmnIsAsLongAs(area / longer, 1))
        return true;
    const auto isShort = [&](double x, double y) {
        return !cmnIsAsLongAs(std::hypot(x, y),
                              std::fabs(x) > std::fabs(y) ? thresholds.x : thresholds.y);
    };
    const bool edges[] = {isShort(right[0], right[1]), isShort(below[0], below[1])},
               diagonals[] = {isShort(right[0] + below[0], right[1] + below[1]),
                              isShort(right[0] - below[0], right[1] - below[1])};
    // With thresholds of 2, an upright tile of 50 by 1.5 pixels is tiny without allEdges but not
    // with it: one edge is short, and both diagonals are about 50.
    if (allEdges)
        return (edges[0] && edges[1]) || (diagonals[0] && diagonals[1]);
    return edges[0] || edges[1] || diagonals[0] || diagonals[1];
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

// False means that nothing was written: a brush that isn't shared can't be referred to.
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
    // None and an opacity of 1 are the defaults in Properties, so they are left out.
    if (tileMode_ != xamlTileNone)
        attributes.add(u"TileMode", nullptr, kModes[tileMode_]);
    if (opacity_ != 1.0f)
        xamlAttribute_t::writeFloat(attributes, u"Opacity", opacity_);
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
}
