/*
 * Supplies what a brush paints with, a single colour or a view of an image, in the format of the
 * bitmap drawn into. Page formats get plain objects built here from plane records, while band
 * formats go to the output, which makes the texture and may change the caller's hints. Band
 * textures have their packed words reversed before anyone sees them, and solid ones may then enter
 * the cache. The cache holds one counted reference for each entry, so dropping an entry frees the
 * texture only when no painter still holds it.
 */
#include "raster/texture.h"

#include <algorithm>

#include "bitmap/fill.h"
#include "bitmap/output.h"
#include "bitmap/paint_cost.h"
#include "config/config.h"
#include "foundation/failure.h"
#include "foundation/meter.h"
#include "raster/color_encode.h"
#include "tree/color.h"

namespace {

// Planes of textures are looked at, never written.
void setTags(pntTexture& texture) {
    // Alpha must be set before this runs, since the tag fill is handed the alpha plane record as
    // well.
    const int tag = texture.tagPlaneIndex();
    const int alpha = texture.alphaPlaneIndex();
    if (tag < 0)
        return;
    const pntPlaneFormat_t* formats = texture.format->planes;
    pntTagFillInit(texture.hints, formats[tag], texture.planes[tag],
                   alpha < 0 ? nullptr : &formats[alpha],
                   alpha < 0 ? nullptr : &texture.planes[alpha]);
}

void setAlpha(pntPlane_t& plane, const pntPlaneFormat_t& format, float alpha) {
    const bool wide = format.storedBits() == 16;
    const int32_t largest = wide ? 65535 : 255;
    // Rounds to nearest and clamps, so alpha outside 0 to 1 gives the nearest end. For alpha 0.5,
    // 8 bits give 127.5 + 0.5 = 128, and 16 bits give 32768. The 8-bit case passes just the first
    // byte of the value, which relies on the low byte coming first in memory.
    const auto value = static_cast<uint16_t>(
        std::clamp(cmnTruncToInt(alpha * static_cast<float>(largest) + 0.5f), 0, largest));
    plane.setSolid(&value, wide ? 2 : 1);
}

// Goes by the id alone. Two different layouts may share an id, which is why insert() compares the
// whole format too.
bool isBandFormat(const pntFormat_t& format) {
    return format.id == pntFormatBandColor || format.id == pntFormatBandGray;
}

}  // namespace

// The bitmap given to keepLocked() has to outlive the texture, since it is unlocked here, when the
// last reference goes.
pntTexture::~pntTexture() {
    if (viewed_)
        viewed_->unlock();
}

void pntTexture::swapPackedWords() {
    for (uint32_t i = 0; i < planeCount(); ++i) {
        pntPlane_t& plane = planes[i];
        // Reversing twice restores the device order, so this must run exactly once for each
        // texture, before it is shared.
        if (!(plane.flags & pntPlaneTile) || plane.flags & pntPlaneForeign || !plane.data ||
            !format->planes[i].isPacked())
            continue;
        for (int32_t y = 0; y < plane.height; ++y) {
            uint8_t* row = plane.data + y * plane.stride;
            // Bytes 1 2 3 4 become 4 3 2 1. A remainder of less than four bytes at the end of the
            // stride is left alone.
            for (uint64_t word = 0; word + 4 <= plane.stride; word += 4)
                std::reverse(row + word, row + word + 4);
        }
    }
}

pntTextureStaticSolid::pntTextureStaticSolid(const pntFormat_t& format, const pntColor_t& color,
                                             uint32_t hints)
    : pntTexture(format, 1, 1, hints) {
    const int alpha = alphaPlaneIndex();
    // In a format whose plane 0 is the alpha plane there is no place for colour, and the samples
    // are ignored.
    if (alpha != 0)
        planes[0].setSolid(color.samples, format.planes[0].storedBits() / 8);
    if (alpha >= 0)
        setAlpha(planes[alpha], format.planes[alpha], color.alpha);
    setTags(*this);
}

pntTextureStaticImage::pntTextureStaticImage(const pntFormat_t& format, const pntBitmap& image,
                                             uint32_t hints)
    : pntTexture(format, image.width, image.height, hints) {
    x = image.x;
    y = image.y;
    setPlaneRecord(0, image.planes[0]);
    // An alpha plane at index 0 was already taken over with plane 0. Otherwise an image without
    // alpha gets a black alpha plane, which paints it fully opaque.
    if (const int alpha = alphaPlaneIndex(); alpha > 0) {
        if (const int from = image.alphaPlaneIndex(); from >= 0)
            setPlaneRecord(alpha, image.planes[from]);
        else
            planes[alpha].setBlack();
    }
    // The image's own tags win over the hints, but only when both formats have a tag plane.
    if (const int from = image.tagPlaneIndex(); from >= 0 && tagPlaneIndex() >= 0)
        setPlaneRecord(tagPlaneIndex(), image.planes[from]);
    else
        setTags(*this);
}

// --------------------------------------------------------------------------------------- cache

pntTextureCache::pntTextureCache(pntOut& output, const cfgBase& configuration)
    : output_(output),
      byteLimit_(configuration.texturePoolSize()),
      countLimit_(configuration.textureNodeCount()),
      enabled_(byteLimit_ > 0) {}

cmnRef<pntTexture> pntTextureCache::solidTexture(uint32_t space, const pntColor_t& color,
                                                 const pntFormat_t& format, const cmnRect& bounds,
                                                 uint32_t& hints) {
    if (!isBandFormat(format))
        return cmnMake<pntTextureStaticSolid>(format, color, hints);

    // Saved because the output receives the hints by reference and may change them, while the
    // cache key needs those the caller asked for.
    const uint32_t asked = hints;
    const uint32_t hash = pntColorHash(color) ^ space;
    if (enabled_) {
        xamlColor_t wanted;
        wanted.value = color;
        const auto matches = [&](const cmnRef<pntTexture>& texture) {
            xamlColor_t own;
            own.value = *texture->keyColor();
            // A texture serves any subset of the hints it was made for: one for text and image is
            // found for text, but not for graphics. The hash only narrows the search, so space,
            // format and colour are compared as well.
            return texture->keyFormat() == space && texture->format->id == format.id &&
                   (asked & ~texture->hints) == 0 && xamlColor_t::equals(own, wanted);
        };
        if (const cmnRef<pntTexture>* found = textures_.find(hash, matches)) {
            ++hits_;
            return *found;
        }
    }
    std::unique_ptr<pntTexture> made;
    if (!output_.solidTexture(space, color, hints, format, bounds, made) || !made)
        return {};
    hints |= asked;
    const auto texture = cmnRef<pntTexture>::adopt(made.release());
    // Done before insert(), so that a later hit returns words already in drawing order.
    texture->swapPackedWords();
    if (enabled_ && !texture->isCacheExempt() && texture->keyColor())
        insert(hash, texture);
    return texture;
}

cmnRef<pntTexture> pntTextureCache::imageTexture(const pntBitmap& image, const pntFormat_t& format,
                                                 const cmnRect& bounds, uint32_t& hints) {
    if (!isBandFormat(format))
        return cmnMake<pntTextureStaticImage>(format, image, hints);
    // Image textures are never cached, so each band request is charged by its area.
    cmnMeter::charge(pntPaintCost::ofTexture(format, cmnRectArea(image.rect())));
    std::unique_ptr<pntTexture> made;
    if (!output_.imageTexture(image, hints, format, bounds, made) || !made)
        return {};
    made->swapPackedWords();
    return cmnRef<pntTexture>::adopt(made.release());
}

void pntTextureCache::insert(uint32_t hash, cmnRef<pntTexture> texture) {
    const pntFormat_t* format =
        std::find_if(formats_, std::end(formats_), [&](const pntFormat_t& each) {
            return each.id == texture->format->id && pntFormatEquals(each, *texture->format);
        });
    if (format == std::end(formats_) || !makeRoom(texture->memorySize()))
        return;
    // Failing to keep a texture is no error, because the caller has its own reference. The bytes
    // are counted only after the entry is in.
    try {
        textures_.add(hash, texture);
    } catch (const std::bad_alloc&) {
        return;
    }
    texture->setFormat(*format);  // which stays, unlike the caller's
    bytesUsed_ += texture->memorySize();
}

// Drops the least recently used entries until the new one fits. With a limit of 250 and textures
// of 100 bytes, a third finds 50 left, so one goes and 150 is enough. The subtraction cannot wrap
// as long as bytesUsed_ stays within the limit. A texture larger than the whole limit empties the
// cache and is then refused.
bool pntTextureCache::makeRoom(uint64_t bytes) {
    const auto fits = [&] {
        return byteLimit_ - bytesUsed_ >= bytes &&
               (countLimit_ == 0 || textures_.count() < countLimit_);
    };
    while (textures_.count() && !fits()) {
        bytesUsed_ -= textures_.oldest()->memorySize();
        textures_.dropOldest();
    }
    return fits();
}

bool pntTextureCache::setFormats(const pntFormat_t& color, const pntFormat_t& gray) {
    const bool same = pntFormatEquals(color, formats_[0]) && pntFormatEquals(gray, formats_[1]);
    // Kept textures refer to formats_ itself, so they have to go before it is overwritten.
    if (!same)
        clear();
    formats_[0] = color;
    formats_[1] = gray;
    return !same;
}

// The hit count goes on, and textures still held elsewhere live on.
void pntTextureCache::clear() {
    textures_.clear();
    bytesUsed_ = 0;
}
