#include "markup/brushes/tiled.h"

#include "tree/attributes.h"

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
      bounds_(other.bounds_),
      viewbox_(other.viewbox_),
      viewport_(other.viewport_),
      opacity_(other.opacity_),
      tileMode_(other.tileMode_) {
    if (other.transform_)
        transform_ = cmnRef<xamlMatrix>::adopt(static_cast<xamlMatrix*>(
            xamlResolveAgain(*other.transform_, walker, xamlResourceClass::Matrix,
                             "xamlTiledBrush::xamlTiledBrush", "Failed to resolve transform")
                .detach()));
}

void xamlTiledBrush::ParseTileMode(xamlStParse& walker, std::u16string_view value,
                                   xamlTileMode& out) {
    constexpr std::u16string_view names[] = {u"None", u"Tile", u"FlipX", u"FlipY", u"FlipXY"};
    for (uint32_t i = 0; i < std::size(names); ++i) {
        if (value == names[i]) {
            out = static_cast<xamlTileMode>(i);
            return;
        }
    }
    walker.fail("xamlTiledBrush::ParseTileMode", "%ls[%u]: Unrecognized tile mode; val: %ls",
                value);
}

void xamlTiledBrush::ParseViewUnits(xamlStParse& walker, std::u16string_view value) {
    if (value != u"Absolute") {
        walker.fail("xamlTiledBrush::ParseViewUnits", "%ls[%u]: Unrecognized view units; val: %ls",
                    value);
    }
}

cmnRect xamlTiledBrush::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    cmnRect all = cmnRectUnbounded;
    if (tileMode_ == xamlTileNone) {
        all = viewport_;
        xamlTransformUnder(transform_.get(), transform).transformRect(&all);
    }
    return bounds_ = cmnRectIntersectTo(all, clip);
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
