/*
 * Holds what text and image watermarks have in common: reading the layering, placement and usage
 * from a ticket's feature, writing them back, and finding the place on the page. create picks the
 * class by the feature's first option. Once prepare has fetched the font or image, a caller asks
 * selects about the page number and then calls apply, which runs the class's draw under the page's
 * allowance. That in turn comes back here for place and insert.
 */
#include "xps/marks/watermark.h"

#include <algorithm>

#include "markup/elements/fixed_page.h"
#include "package/package.h"
#include "tree/vector.h"
#include "xps/marks/image_watermark.h"
#include "xps/marks/text_watermark.h"
#include "xps/page.h"

namespace {

enum Layer : uint32_t { Over, Under };
constexpr ptWord layerNames[] = {ptKeyword(u"Overlay"), ptKeyword(u"Underlay")};
const ptOptions layers{.names = layerNames};

// The position in this list is the code of the choice. It must follow ptWatermarkPlacement, and
// the anchors below must follow it too.
constexpr ptWord placementNames[] = {
    ptPrivate(u"Center"),   ptPrivate(u"Tiled"),       ptPrivate(u"Top"),
    ptPrivate(u"TopRight"), ptPrivate(u"Right"),       ptPrivate(u"BottomRight"),
    ptPrivate(u"Bottom"),   ptPrivate(u"BottomLeft"),  ptPrivate(u"Left"),
    ptPrivate(u"TopLeft"),  ptPrivate(u"ScaleToPage"),
};
enum Offset { OffsetWidth, OffsetHeight };
constexpr ptOptionParameter offsets[] = {
    {.name = ptPrivate(u"OffsetWidth"), .read = ~0u, .written = ~0u},
    {.name = ptPrivate(u"OffsetHeight"), .read = ~0u, .written = ~0u},
};
const ptOptions placements{.names = placementNames, .parameters = offsets, .foreign = ptMalformed};

// In the order of ptWatermarkUsage, which selects compares the code with.
constexpr ptWord usageNames[] = {ptPrivate(u"AllPages"), ptPrivate(u"FirstPageOnly"),
                                 ptPrivate(u"AllExceptFirstPage")};
const ptOptions usages{.names = usageNames, .foreign = ptMalformed};

constexpr ptWord layeringName = ptKeyword(u"Layering"), placementName = ptPrivate(u"Placement"),
                 usageName = ptPrivate(u"Usage");

// Along one axis: at an edge of the printable area, in the middle of the page, or at its origin.
enum Anchor { Begin, End, Middle, Zero };
constexpr struct {
    Anchor x, y;
} anchors[] = {{Middle, Middle}, {Zero, Zero},   {Middle, Begin}, {End, Begin},
               {End, Middle},    {End, End},     {Middle, End},   {Begin, End},
               {Begin, Middle},  {Begin, Begin}, {Middle, Middle}};
// This only catches a missing or surplus row; rows in the wrong order would still compile and put
// marks in the wrong place.
static_assert(std::size(anchors) == std::size(placementNames));

}  // namespace

std::unique_ptr<ptPageWatermark> ptPageWatermark::create(const ptNode& feature) {
    const xmlName_t option = ptFirstOption(feature).name();
    if (option == ptPageWatermarkText::option)
        return std::make_unique<ptPageWatermarkText>(feature);
    if (option == ptPageWatermarkImage::option)
        return std::make_unique<ptPageWatermarkImage>(feature);
    throw ptException(ptNotHandled);
}

// A feature that doesn't say otherwise gets a mark over the content, at the top left, on all
// pages. The embedded data is looked for within the option, not directly under the feature.
ptPageWatermark::ptPageWatermark(const ptOptions& options, const ptWord& source,
                                 const ptNode& feature)
    : ptElement(slot),
      layering_(layers, feature, layeringName, Over),
      placement_(placements, feature, placementName, ptPlaceTopLeft),
      usage_(usages, feature, usageName, ptAllPages),
      option_(options, feature),
      source_(source),
      embedded_(ptFirstOption(feature).findChild(ptKindScoredProperty, source)) {}

ptPageWatermark::ptPageWatermark(const ptPageWatermark& source, ptTicket& owner)
    : ptElement(slot),
      layering_(source.layering_, owner),
      placement_(source.placement_, owner),
      usage_(source.usage_, owner),
      option_(source.option_, owner),
      source_(source.source_),
      embedded_(source.embedded_) {}

ptNode::Owner ptPageWatermark::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = option_.buildFeature(name(), names);
    // The data goes back into the option, where the constructor looks for it. That is the first
    // child, ahead of the three features appended below.
    embedded_.build(*node->children().front(), source_, names);
    node->appendChild(layering_.buildFeature(layeringName, names));
    node->appendChild(placement_.buildFeature(placementName, names));
    node->appendChild(usage_.buildFeature(usageName, names));
    return node;
}

bool ptPageWatermark::selects(uint32_t number) const noexcept {
    // Pages count from 1, so the last case takes in page 2 and those after it.
    return usage_.code == ptAllPages || (usage_.code == ptFirstPageOnly ? number == 1 : number > 1);
}

void ptPageWatermark::apply(xpsPage& page, ptTicket* ticket, const cmnRect& area) const {
    // The charges that draw makes name no allowance, so the meter has to be in place before draw
    // starts and stay until it returns.
    const cmnMeter meter(page.root()->allowance);
    draw(page, ticket, area);
}

float ptPageWatermark::opacityOf(int32_t transparency) noexcept {
    // A transparency of 30 gives 0.7. Values out of range are clamped: 130 gives 0, and -20 gives
    // 1.
    return static_cast<float>(100 - std::clamp(transparency, 0, 100)) * 0.01f;
}

// In whole units. The placement's offsets win over the option's.
cmnVec2 ptPageWatermark::origin() const noexcept {
    const auto units = [](const ptParameterUse& offset, const ptParameterUse& origin) {
        // Each axis chooses for itself, so a width may come from the placement and a height from
        // the option. Adding a half before truncating rounds to the nearest unit: 10000
        // micrometres are about 37.8 units and become 38.
        const float length = xpsFromMicrometres((offset ? offset : origin).integer());
        return static_cast<float>(cmnTruncToInt(length + 0.5f));
    };
    return {units(placement_.parameter(OffsetWidth), parameter(OriginWidth)),
            units(placement_.parameter(OffsetHeight), parameter(OriginHeight))};
}

cmnRect ptPageWatermark::place(const cmnVec2& media, const cmnRect& area,
                               const cmnVec2& size) const {
    const auto along = [](Anchor anchor, float begin, float end, float whole, float length) {
        // In the order of Anchor, which is the index. On a page 800 wide with an area from 20 to
        // 780, a mark of 100 begins at 20, 680, 350 or 0. A mark wider than the page gets a
        // negative middle position and sticks out equally on both sides.
        const float positions[] = {begin, end - length, (whole - length) / 2, 0};
        return positions[anchor];
    };
    const cmnVec2 moved = origin();
    // The offset is added whatever the anchor, so a positive one moves a mark at the right edge
    // further right: 680 with an offset of 38 gives 718, past the area's edge.
    const float x = along(anchors[placement()].x, area.x0, area.x1, media.x, size.x) + moved.x;
    const float y = along(anchors[placement()].y, area.y0, area.y1, media.y, size.y) + moved.y;
    return {x, y, x + size.x, y + size.y};
}

void ptPageWatermark::insert(xpsPage& page, cmnRef<xamlElement> mark) const {
    page.contentsAdd(std::move(mark), layering_.code == Under);
}
