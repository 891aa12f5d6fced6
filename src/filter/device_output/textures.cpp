// A texture that the module makes comes as a record of planes: some in one colour, some small tiles
// that repeat without end, some with the pixels of an image. Plane memory that is not marked static
// came from ImxTextureAlloc and is the system's from then on, whether the texture can be used or
// not.

#include <algorithm>

#include "filter/device_output/output.h"
#include "foundation/failure.h"
#include "raster/color_encode.h"
#include "raster/texture.h"

namespace {

// A plane with one of these flags needs no pixel memory: take() hands out none for it, and
// isUsable() does not look at its size.
constexpr uint32_t kOneColor =
    IMO_PLANE_IMMEDIATE | IMO_PLANE_WHITENESS | IMO_PLANE_BLACKNESS | IMO_PLANE_ERASURE;

// What the module returns; frees the planes that no texture has taken.
class Received {
  public:
    explicit Received(pntOut& output) : output_(output) {}
    // Goes through all the places in the record, not just planeCount of them, so that planes
    // beyond those the format uses are freed too. Places with nothing to free pass null.
    ~Received() {
        for (uint32_t i = 0; i < IMO_PLANES_MAX; ++i)
            output_.memFree(take(i));
    }
    // A copy would hold the same plane pointers and free them a second time.
    Received(const Received&) = delete;
    Received& operator=(const Received&) = delete;

    // The plane's memory, when it is the system's.
    void* take(uint32_t plane) {
        IMO_PLANE& from = record.planes[plane];
        if (from.flags & (kOneColor | IMO_PLANE_STATIC_MEM))
            return nullptr;
        // Clearing the pointer is what hands over ownership: a second take(), or the destructor,
        // then gets null for this plane.
        return std::exchange(from.data, nullptr);
    }

    // Starts zeroed, so places that the module does not fill hold null. After a failed call it
    // must be zeroed again, or the destructor would free whatever the module left there.
    IMO_TEXTURE record{};

  private:
    pntOut& output_;
};

// Whether drawing stays inside the planes' memory.
bool isUsable(const IMO_TEXTURE& record, const pntFormat_t& format) {
    // More planes than the format needs are accepted and ignored; fewer are not. Together the two
    // tests keep the loop below inside the array.
    if (record.planeCount > IMO_PLANES_MAX || record.planeCount < format.planeCount)
        return false;
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const IMO_PLANE& plane = record.planes[i];
        const pntPlaneFormat_t& pixel = format.planes[i];
        // Packed rows are read in words of 32 bits.
        const uint64_t row = pixel.isPacked() ? pixel.strideOf(plane.width)
                                              : uint64_t{plane.width} * (pixel.storedBits() / 8);
        // Width and height are kept as int32_t in the texture, hence the upper limit. The stride
        // must hold a full row: 100 pixels stored in 24 bits each need at least 300 bytes.
        const bool hasPixels = plane.data && plane.width > 0 && plane.height > 0 &&
                               plane.width <= INT32_MAX && plane.height <= INT32_MAX &&
                               plane.stride >= row && !(pixel.isPacked() && plane.stride % 4 != 0);
        if (!(plane.flags & kOneColor) && !hasPixels)
            return false;
    }
    return true;
}

// The value of packed pixels is that of one, or a byte full of them.
void setValue(pntPlane_t& plane, const pntPlaneFormat_t& format, const IMO_PLANE& from) {
    // Works on a copy, as the record is only read here.
    uint8_t value[sizeof from.value];
    std::copy(std::begin(from.value), std::end(from.value), value);
    // A value that fits into one pixel is taken as one pixel and repeated over the byte. With 2
    // bits, 1 is shifted to 0x40, then doubled to 0x50 and 0x55. A given 0x55 is not below 4 and
    // stays as it is.
    if (format.isPacked() && value[0] < 1u << format.storedBits()) {
        value[0] = static_cast<uint8_t>(value[0] << (8 - format.storedBits()));
        // Each round doubles the filled bits, from 1 to 2 to 4 to 8. The test for zero stops a
        // format without stored bits from looping without end.
        for (uint32_t filled = format.storedBits(); filled != 0 && filled < 8; filled *= 2)
            value[0] |= static_cast<uint8_t>(value[0] >> filled);
    }
    plane.setSolid(value, sizeof value);
}

// Owns the plane memory taken from Received and gives it back through the output, which must
// therefore outlive the texture.
class rovTexture : public pntTexture {
  public:
    // Takes the planes, which are usable ones.
    rovTexture(const pntFormat_t& format, uint32_t hints, pntOut& output, Received& received,
               bool areTiles);
    ~rovTexture() override {
        for (void* memory : owned_)
            output_.memFree(memory);
    }

    // True as soon as one plane lies in static memory, even if the others are owned.
    bool isCacheExempt() const override { return isForeign_; }
    void resize(uint32_t, uint32_t) override {
        throw cmnException("rovTexture::resize", "Cannot resize an OCM-allocated bitmap");
    }

  private:
    pntOut& output_;
    // Null for planes in one colour or in static memory; the destructor passes these on to
    // memFree() as null.
    void* owned_[IMO_PLANES_MAX] = {};
    bool isForeign_ = false;
};

rovTexture::rovTexture(const pntFormat_t& format, uint32_t hints, pntOut& output,
                       Received& received, bool areTiles)
    : pntTexture(format, 1, 1, hints), output_(output) {
    const IMO_TEXTURE& record = received.record;
    x = record.x;
    y = record.y;
    // INT32_MAX means that no plane with pixels has been seen. isUsable() allows that very width,
    // so a texture with it would keep the size of 1 by 1.
    uint32_t narrowest = INT32_MAX, lowest = INT32_MAX;  // of the planes with pixels
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const IMO_PLANE& from = record.planes[i];
        pntPlane_t& plane = planes[i];
        plane = {};
        // The order decides when several flags are set: an immediate value wins over white or
        // erasure, and these over black.
        if (from.flags & IMO_PLANE_IMMEDIATE) {
            setValue(plane, format.planes[i], from);
        } else if (from.flags & (IMO_PLANE_WHITENESS | IMO_PLANE_ERASURE)) {
            plane.setWhite();
        } else if (from.flags & IMO_PLANE_BLACKNESS) {
            plane.setBlack();
        } else {
            // In a solid texture every plane with pixels repeats. In an image texture only the
            // planes marked as colour do, beside others that hold the image.
            if (areTiles || from.flags & IMO_PLANE_COLOR)
                plane.flags |= pntPlaneTile;
            if (from.flags & IMO_PLANE_STATIC_MEM)
                plane.flags |= pntPlaneForeign;
            plane.data = static_cast<uint8_t*>(from.data);
            plane.stride = from.stride;
            plane.width = static_cast<int32_t>(from.width);
            plane.height = static_cast<int32_t>(from.height);
            narrowest = std::min(narrowest, from.width);
            lowest = std::min(lowest, from.height);
            isForeign_ |= (from.flags & IMO_PLANE_STATIC_MEM) != 0;
            // Must come after the data pointer and flags have been read, because take() clears the
            // pointer in the same record that from refers to.
            owned_[i] = received.take(i);
        }
        plane.writes = from.content;
    }
    // The texture is as large as the area that its planes with pixels have in common: 64 by 64 and
    // 32 by 128 give 32 by 64. With one-colour planes alone it stays 1 by 1.
    if (narrowest != INT32_MAX) {
        width = narrowest;
        height = lowest;
    }
}

class rovTextureImage final : public rovTexture {
  public:
    rovTextureImage(const pntFormat_t& format, uint32_t hints, pntOut& output, Received& received)
        : rovTexture(format, hints, output, received, false) {}
    // A fixed figure that leaves out the plane memory, unlike the solid texture, which adds it.
    uint64_t memorySize() const override { return 480; }
};

class rovTextureSolid final : public rovTexture {
  public:
    rovTextureSolid(const pntFormat_t& format, uint32_t hints, pntOut& output, Received& received,
                    uint32_t space, const pntColor_t& color)
        : rovTexture(format, hints, output, received, true), color_(color), space_(space) {}

    // Points into the texture, so the key is valid only as long as the texture lives.
    const pntColor_t* keyColor() const override { return &color_; }
    uint32_t keyFormat() const override { return space_; }
    uint64_t memorySize() const override {
        uint64_t size = 528;
        // Planes without data add nothing to the fixed part.
        for (uint32_t i = 0; i < planeCount(); ++i)
            size += planes[i].data ? planes[i].memorySize() : 0;
        return size;
    }

  private:
    const pntColor_t color_;
    const uint32_t space_;
};

// The only format whose textures the system makes itself.
bool isPlainSrgb(const pntFormat_t& format) {
    return format.colorSpace == pntSpaceSrgb && format.planeCount == 1 &&
           format.planes[0].bits == 24;
}

}  // namespace

bool rovOut::solidTexture(uint32_t space, const pntColor_t& color, uint32_t& hints,
                          const pntFormat_t& format, const cmnRect& bounds,
                          std::unique_ptr<pntTexture>& texture) {
    const ImoFunctionTable& functions = module_.functions;
    // The texture is made with the hints as asked for, while the caller gets back those that the
    // module changed.
    const uint32_t asked = hints;
    IMO_COLOR record;
    if (!pntColorRecord(color, record))
        return fail(pntOutInvalidParam);
    Received received(*this);
    int32_t result = IMO_ERR_SUCCESS;
    // The extended function is preferred. The older one knows only colour hints, so they are
    // converted on the way in and out. With neither, only plain sRGB can be served.
    if (functions.solidTextureEx) {
        IMO_OBJINFO info = objectInfo(hints, bounds);
        result = functions.solidTextureEx(module_.handle, moduleFormat(format), &record,
                                          &received.record, &info);
        hints = info.hints;
    } else if (functions.solidTexture) {
        uint8_t colorHints = rovHintsToColorHints(hints);
        result = functions.solidTexture(module_.handle, moduleFormat(format), &colorHints,
                                        record.samples, &received.record);
        hints = rovColorHintsToHints(colorHints);
    } else if (isPlainSrgb(format)) {
        // Fills the record as a module would, with one immediate plane of three samples, so that
        // the checks and the construction below serve this case too.
        IMO_PLANE& plane = received.record.planes[0];
        received.record.planeCount = 1;
        plane.flags = IMO_PLANE_IMMEDIATE;
        plane.content = 1;
        std::copy_n(color.samples, 3, plane.value);
    } else {
        return fail(pntOutUnsupported);
    }
    if (!mapImoError(result)) {
        // Must precede the return: received is destroyed on leaving and would otherwise free the
        // pointers in the record.
        received.record = {};  // nothing was handed over
        return false;
    }
    // The call succeeded, so the planes were handed over; received frees them when this return
    // leaves.
    if (!isUsable(received.record, format))
        return fail(pntOutUnspecified);
    texture = std::make_unique<rovTextureSolid>(format, asked, *this, received, space, color);
    return succeed();
}

bool rovOut::imageTexture(const pntBitmap& image, uint32_t& hints, const pntFormat_t& format,
                          const cmnRect& bounds, std::unique_ptr<pntTexture>& texture) {
    const ImoFunctionTable& functions = module_.functions;
    if (!functions.imageTextureEx && !functions.imageTexture) {
        if (!isPlainSrgb(format))
            return fail(pntOutUnsupported);
        // Without a module function the texture is built on the image itself, and hints stays
        // unchanged.
        texture = std::make_unique<pntTextureStaticImage>(format, image, hints);
        return succeed();
    }
    const uint32_t asked = hints;
    // Kept in a local for the whole call, because the record that the module reads is built from
    // it.
    const rovSettledImage settled(image);
    const bool tagged = functions.imageTextureEx && image.format->hasTag();
    const IMO_BITMAP record = rovImageRecord(settled.get(), moduleFormat(*image.format), tagged);
    Received received(*this);
    int32_t result;
    if (functions.imageTextureEx) {
        // The tag bit is meant for the module alone. It is added for this call and removed from
        // the hints that go back to the caller.
        IMO_OBJINFO info = objectInfo(hints | (tagged ? IMO_HINT_INFO_TAGS : 0), bounds);
        result = functions.imageTextureEx(module_.handle, &record, &received.record, &info);
        hints = info.hints & ~IMO_HINT_INFO_TAGS;
    } else {
        // The hints go in by value here, so the older function cannot change them for the caller.
        result = functions.imageTexture(module_.handle, rovHintsToColorHints(hints), &record,
                                        &received.record);
    }
    if (!mapImoError(result)) {
        received.record = {};  // nothing was handed over
        return false;
    }
    if (!isUsable(received.record, format))
        return fail(pntOutUnspecified);
    texture = std::make_unique<rovTextureImage>(format, asked, *this, received);
    return succeed();
}

bool rovOut::drawImage(const IMO_DRAWMATRIX& matrix, const IMO_DRAWPIXEL& pixel,
                       const IMO_DRAWSOURCE& source, const IMO_DRAWTARGET& target,
                       const IMO_DRAWSIZE& size) {
    const auto function = module_.functions.drawImage;
    // A module without this function gives a plain false, without a call to fail() or
    // mapImoError().
    return function &&
           mapImoError(function(module_.handle, &matrix, &pixel, &source, &target, &size));
}
