#include "markup/brushes/image.h"

#include "tree/walkers.h"
#include "xps/parts/image.h"
#include "xps/parts/profile.h"

xamlImageBrush::xamlImageBrush(Properties properties, xpsImage& image, xpsProfile* profile)
    : xamlTiledBrush(xamlKindImageBrush, std::move(properties)), image_(&image), profile_(profile) {
    image_->addRef();
    if (profile_)
        profile_->addRef();
}

xamlImageBrush::xamlImageBrush(const xamlImageBrush& other)
    : xamlTiledBrush(other), image_(other.image_), profile_(other.profile_) {
    image_->addRef();
    if (profile_)
        profile_->addRef();
}

xamlImageBrush::xamlImageBrush(const xamlImageBrush& other, xamlStClone& walker)
    : xamlTiledBrush(other, walker), image_(other.image_), profile_(other.profile_) {
    image_->addRef();
    if (profile_)
        profile_->addRef();
}

xamlImageBrush::~xamlImageBrush() {
    image_->release();
    if (profile_)
        profile_->release();
}

cmnRef<xamlImageBrush> xamlImageBrush::Parse(xamlStParse& walker, const xmlAttributes&, bool) {
    walker.fail("xamlImageBrush::Parse", "%ls[%u]: Image brushes cannot be read yet");
}

uint32_t xamlImageBrush::featureBits(bool) {
    return xamlFeatureImage | xamlFeatureColor;
}

void xamlImageBrush::draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap*, float, pntBitmap&,
                          uint32_t&) {
    throw cmnException("xamlImageBrush::draw", "Brushes cannot paint yet");
}

bool xamlImageBrush::writeAttributes(xamlStWrite&) {
    return false;
}

bool xamlImageNeedsConversion(xpsImage&, const cfgBase&) {
    return false;
}
