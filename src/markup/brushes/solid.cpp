/*
 * Paints areas in one colour and moves that colour between markup and memory. Parse makes a brush
 * from an element, ParseRscRefColor from the text of an attribute. To draw, the colour becomes an
 * opaque texture in the target's format, which is laid on through a coverage mask while alpha is
 * applied apart. The brush holds its colour's profile for as long as it lives. When written as a
 * value, a shared brush becomes a reference and an unshared one the colour itself.
 */
#include "markup/brushes/solid.h"

#include <cfloat>
#include <cmath>
#include <memory>

#include "foundation/xml_writer.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/profile_use.h"
#include "markup/draw_walker.h"
#include "raster/color_encode.h"
#include "tree/attributes.h"

namespace {

// An opacity of 1 leaves the colour's alpha as it is. The key is only a view, so the text behind
// it must last until the brush is made.
struct xamlSolidColorBrushAttrs_t {
    xamlColor_t color;
    float opacity = 1;
    std::u16string_view key;
};
// Ties each attribute to its field and its parser. A new attribute needs a field above and a row
// here.
constexpr xmlAttributeRow kRows[] = {
    xamlRow<&xamlSolidColorBrushAttrs_t::color, xamlColor_t::ParseColor>(u"Color", xmlNsNone,
                                                                         xmlRequired),
    xamlRow<&xamlSolidColorBrushAttrs_t::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&xamlSolidColorBrushAttrs_t::key, xamlAttribute_t::ParseString>(u"Key",
                                                                            xmlNsResourceKey),
};
constexpr xamlAttributes_t kSchema(kRows);

}  // namespace

xamlSolidColorBrush::xamlSolidColorBrush(const xamlColor_t& color, float opacity)
    : xamlBrush(xamlKindSolidColorBrush), color_(color) {
    // Folded into alpha, as the brush keeps no opacity of its own: alpha 0.5 with opacity 0.5 is
    // held as 0.25.
    if (opacity != 1.0f)
        color_.value.alpha *= opacity;
    xamlHoldProfile(color_.profile);
}

xamlSolidColorBrush::xamlSolidColorBrush(const xamlSolidColorBrush& other)
    : xamlBrush(other), color_(other.color_) {
    // Each copy takes a hold of its own, because each destructor drops one.
    xamlHoldProfile(color_.profile);
}

xamlSolidColorBrush::~xamlSolidColorBrush() {
    xamlDropProfile(color_.profile);
}

cmnRef<xamlSolidColorBrush> xamlSolidColorBrush::Parse(xamlStParse& walker,
                                                       const xmlAttributes& attributes,
                                                       bool asResource) {
    constexpr const char* location = "xamlSolidColorBrush::Parse";
    xamlSolidColorBrushAttrs_t record;
    kSchema.read(walker, attributes, &record, location);
    xamlCheckKey(walker, location, u"SolidColorBrush", asResource, record.key, false, "");
    // Only the resource type takes the key along. The opacity goes into the alpha in both cases.
    if (asResource)
        return cmnMake<xamlSolidColorBrushRsc>(record.key, record.color, record.opacity);
    return cmnMake<xamlSolidColorBrush>(record.color, record.opacity);
}

void xamlSolidColorBrush::ParseRscRefColor(xamlStParse& walker, std::u16string_view value,
                                           cmnRef<xamlBrush>& out) {
    // Trimmed first, or a space before the brace would make a reference look like a colour.
    const std::u16string_view text = cmnTrim(value);
    if (text.starts_with(u'{')) {
        constexpr xamlUnresolved event{"xamlSolidColorBrush::ParseRscRefColor",
                                       "%ls[%u]: Failed to resolve named brush; nm: %ls"};
        out = xamlAs<xamlBrush>(xamlFindRscRef(walker, text, xamlResourceClass::Brush, event));
        return;
    }
    xamlColor_t color;
    xamlColor_t::ParseColor(walker, text, color);
    out = cmnMake<xamlSolidColorBrush>(color);
}

uint32_t xamlSolidColorBrush::featureBits(bool) {
    // Differences below FLT_EPSILON count as opaque, so that rounding in the product of alphas
    // doesn't report transparency.
    const uint32_t transparency =
        std::fabs(color_.value.alpha - 1.0f) >= FLT_EPSILON ? uint32_t{xamlFeatureTransparency} : 0;
    pntColor_t rgb;
    rgb.channels = 3;
    rgb.flags = pntColor8Bit;
    // Grey is judged on 8-bit samples, so differences too small to show there don't count as
    // colour.
    rovColorEncode(color_.value, rgb);
    const uint8_t* samples = rgb.samples;
    // A colour outside sRGB counts as colour even if its samples are equal. Of the others, 255, 0,
    // 0 is colour, 128 three times is grey, and 0 or 255 three times is black and white.
    if (color_.colorSpace() != pntSpaceSrgb || samples[0] != samples[1] || samples[1] != samples[2])
        return transparency | xamlFeatureColor;
    return transparency | (samples[0] == 0 || samples[0] == 255 ? xamlFeatureBw : xamlFeatureGray);
}

// Takes a hold on top of the constructor's. releaseParts gives back one, so the two must be called
// in pairs.
void xamlSolidColorBrush::addRefParts() {
    xamlHoldProfile(color_.profile);
}

void xamlSolidColorBrush::releaseParts() {
    xamlDropProfile(color_.profile);
}

bool xamlSolidColorBrush::collectPendingParts(std::vector<opcPart*>& parts) {
    xamlCollectPending(color_.profile, parts);
    return true;
}

void xamlSolidColorBrush::collectParts(xamlStWrite& walker) {
    xamlCountProfile(color_.profile, walker);
}

cmnRef<pntTexture> xamlSolidColorBrush::texture(xamlStDraw& walker, const pntFormat_t& format,
                                                uint32_t& hints) const {
    constexpr const char* location = "xamlSolidColorBrush::draw";
    // The colour goes in opaque: many opacities then share one conversion and one texture.
    const bool alphaAlone = (format.planes[0].flags & pntPlaneAlpha) != 0;
    // A target with nothing but alpha needs no colour: a default one will do, and the brush's
    // profile isn't looked up.
    pntColor_t opaque = alphaAlone ? pntColor_t() : color_.value;
    opaque.alpha = 1;
    const uint32_t space =
        alphaAlone ? format.colorSpace : walker.colors.addProfile(color_.profile);
    if (space == pntSpaceNone)
        throw cmnException(location, "Failed to convert color");
    cmnRef<pntTexture> texture =
        walker.colors._textureColor(space, opaque, format, walker.objectBounds, hints);
    if (!texture)
        throw cmnException(location, "Failed to texture color");
    return texture;
}

void xamlSolidColorBrush::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                               pntBitmap* opacityMask, float opacity, pntBitmap& target,
                               uint32_t& hints) {
    walker.collectHints(hints);
    std::unique_ptr<pntBitmapFeral> whole;
    if (!coverage) {
        // Without coverage all of rect is painted. `whole` owns this mask and has to last until
        // fillTexture has used it.
        whole = std::make_unique<pntBitmapFeral>(*walker.maskFormat, rect);
        whole->planes[0].setBlack();
        coverage = whole.get();
    }
    const cmnRef<pntTexture> texture = this->texture(walker, *target.format, hints);
    // Patterns of the device keep their place on the side.
    texture->x = rect.x0 - target.x + walker.originX;
    // The texture's place follows from that of rect. With target.y at 80 and originY at 500, rects
    // that begin at 100 and 108 get 520 and 528, so a pattern runs on across the seam between
    // them.
    texture->y = rect.y0 - target.y + walker.originY;
    // The texture is opaque, so the colour's alpha comes in only here: 0.5 with an opacity of 0.5
    // paints at 0.25.
    target.fillTexture(*coverage, *texture, rect, color_.value.alpha * opacity, opacityMask);
}

bool xamlSolidColorBrush::writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                                       std::u16string_view name) {
    // A brush that nobody else refers to needs no key and is written in place.
    if (!isShared()) {
        color_.writeAsAttribute(walker, attributes, name);
        return true;
    }
    xamlAttribute_t::writeRscRef(attributes, name, *this);
    // The reference says nothing of the profile, so it is counted for the page here.
    if (walker.pageMode)
        collectParts(walker);
    return true;
}

// Writes no opacity, since it is part of the colour's alpha. The key is added only for a shared
// brush, and the element is closed only if it could be opened.
bool xamlSolidColorBrush::writeAttributes(xamlStWrite& walker) {
    xmlAttributes attributes;
    color_.writeAsAttribute(walker, attributes, u"Color");
    if (isShared())
        attributes.add(u"Key", walker.key(), resourceKey());
    return walker.writer.beginElement(u"SolidColorBrush", walker.xps(), &attributes) &&
           walker.writer.endElement(u"SolidColorBrush", walker.xps());
}

// A mask of one colour weakens every pixel alike, so its alpha can go into the element's opacity:
// 0.5 with a mask of alpha 0.4 becomes 0.2. Masks of other kinds stay.
void xamlOptiSolidMaskToOpacity(xamlStOptimize&, xamlStOptimize::iterator& at, void*) {
    xamlElement& element = *at.current();
    const xamlBrush* mask = element.opacityMask();
    if (!mask || mask->kind() != xamlKindSolidColorBrush)
        return;
    const xamlColor_t& color = static_cast<const xamlSolidColorBrush*>(mask)->color();
    // Must come before the mask is removed, as `color` refers into the mask's brush, which may go
    // away with it.
    element.setOpacity(element.opacity() * color.value.alpha);
    element.setOpacityMask(nullptr);
}
