/*
 * Defines the option tables behind five page and document settings, and a resolution setting that
 * has no table. The tables are all that ptOptionOf needs to read and write a feature, and the
 * order of their names gives the codes of the enums in the header. A resolution is two integers
 * below its option, so it reads and builds its feature itself.
 */
#include "ticket/settings/page_image.h"

static constexpr ptWord borderless[] = {ptKeyword(u"None"), ptKeyword(u"Borderless"),
                                        ptPrivate(u"BorderlessOverspray")};
// The table only views the array of names, which must therefore have static storage. The extern
// declaration in the header gives this const object external linkage.
const ptOptions ptBorderlessOptions{.names = borderless};

static constexpr ptWord mirror[] = {ptKeyword(u"None"), ptKeyword(u"MirrorImageWidth"),
                                    ptKeyword(u"MirrorImageHeight")};
const ptOptions ptMirrorOptions{.names = mirror};

static constexpr ptWord negative[] = {ptKeyword(u"None"), ptKeyword(u"Negative")};
const ptOptions ptNegativeOptions{.names = negative};

static constexpr ptWord rotate180[] = {ptPrivate(u"NoRotation"), ptPrivate(u"Rotate180")};
const ptOptions ptRotate180Options{.names = rotate180};

static constexpr ptWord margins[] = {ptPrivate(u"Standard"), ptPrivate(u"ScaleToAlternate")};
const ptOptions ptMarginsOptions{.names = margins};

static constexpr ptWord resolutionX = ptKeyword(u"ResolutionX"),
                        resolutionY = ptKeyword(u"ResolutionY");

ptResolution::ptResolution(uint32_t id, const ptNode& feature) : ptElement(id) {
    const ptNode& option = ptFirstOption(feature);
    x_ = ptIntegerOf(option, resolutionX);
    y_ = ptIntegerOf(option, resolutionY);
    option_ = xmlNameCopy(option.name());
}

// The ticket goes unused, since a resolution holds plain numbers and no parameters.
ptResolution::ptResolution(uint32_t id, const ptResolution& source, ptTicket&)
    : ptElement(id), x_(source.x_), y_(source.y_), option_(source.option_) {}

ptNode::Owner ptResolution::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, name().in(names));
    ptNode& option = ptAdd(*node, ptKindOption);  // the values say it all
    ptAddValue(ptAdd(option, ptKindScoredProperty, resolutionX.in(names)), x_);
    ptAddValue(ptAdd(option, ptKindScoredProperty, resolutionY.in(names)), y_);
    return node;
}
