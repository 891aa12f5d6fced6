#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "bitmap/format.h"
#include "foundation/rect.h"
#include "resource_parts/resource.h"

// What the pixels of a decoded image are.
enum xpsPixelFlag : uint32_t {
    xpsPixelIndexed = 0x1,
    xpsPixelAlpha = 0x2,
    xpsPixelBilevel = 0x4,  // one bit, black and white
    xpsPixelRgb = 0x8,
    xpsPixelBgr = 0x10,
    xpsPixelSharedExponent = 0x20,
    xpsPixelCmyk = 0x40,
    xpsPixelGray = 0x80,
    xpsPixelHalf = 0x100,
    xpsPixelFloat = 0x200,
    xpsPixelFixed = 0x400,
    xpsPixelTenBit = 0x800,
    xpsPixelChannels = 0x1000,  // any number of colour channels
    xpsPixelPremultiplied = 0x2000,
    xpsPixelAlphaPlane = 0x4000,  // alpha comes apart from the pixels
    xpsPixelAlphaMask = 0x8000,   // and is a mask of one bit
    xpsPixelMinIsWhite = 0x10000,
    xpsPixelFiveBit = 0x20000,
    xpsPixelInterlaced = 0x40000,
    xpsPixelCompressed = 0x80000,
};

struct xpsPixelFormat {
    uint32_t flags = 0;     // xpsPixelFlag
    uint32_t channels = 0;  // with alpha, unless that has a plane of its own
    uint32_t bitsPerPixel = 0;
    uint32_t bitsPerChannel = 0;
    uint32_t paletteEntries = 0;

    bool has(uint32_t flag) const noexcept { return flags & flag; }
    uint64_t rowBytes(uint64_t width) const noexcept { return (width * bitsPerPixel + 7) / 8; }
    bool operator==(const xpsPixelFormat&) const = default;
};

// What an image's header tells. Resolutions are dots per inch and always above 0.
struct xpsImageInfo {
    uint32_t width = 0;
    uint32_t height = 0;
    float xRes = 96;
    float yRes = 96;
    xpsPixelFormat format;
    // Of indexed images with an alpha plane: 1 or 8.
    uint32_t transparencyDepth = 0;
    // Behind an alpha plane: the alpha of the first palette entries, or the one transparent pixel
    // value, as it is decoded.
    std::vector<uint8_t, cmnAllocator<uint8_t>> transparency;
    std::vector<pntColor_t, cmnAllocator<pntColor_t>> palette;
    std::vector<uint8_t, cmnAllocator<uint8_t>> profile;  // until the part has embeddedProfile()
};

// Memory for rows of pixels, or of alpha.
struct xpsImageRows {
    uint8_t* data = nullptr;
    uint64_t size = 0;
    uint64_t stride = 0;  // 0: rows without gaps
};

// Looks at the rows of an image for transparency, row by row from the top.
class xpsAlphaCheck {
  public:
    // Row y stands in the given memory as decode() leaves it; false when no more are needed.
    virtual bool row(uint32_t y) = 0;

    bool twoLevel = true;  // every alpha value is 0 or the highest
    bool opaque = true;    // every one is the highest

  protected:
    ~xpsAlphaCheck() = default;
};

class xpsImageCore;
class xpsImageReader;
class xpsProfile;

// An image of a package: JPEG, PNG, TIFF or JPEG XR. The header is read when something first asks
// for it. Whatever answers false has left an event in the job's log.
class xpsImage : public opcPartManagedShell {
  public:
    // Throws for a kind that is none of the four.
    xpsImage(const char16_t* name, uint32_t kind, opcPackage* package, cmnStream* data = nullptr);
    ~xpsImage() override;

    // The kind of image that the stream holds, or opcKindImage after an event. Moves the stream.
    static uint32_t TypeDetect(cmnStream& stream);

    // Null when the header can't be read. Valid as long as the part.
    const xpsImageInfo* info();
    bool dimensions(uint32_t& width, uint32_t& height);
    bool pixelFormat(xpsPixelFormat& format);
    bool resolution(float& x, float& y);
    bool sizeInDips(float& width, float& height);  // in 1/96 inch
    bool imageSize(uint64_t& bytes);               // all rows, each filled up to 32 bits
    // The ICC profile in the image's file, or null. The package keeps it, and other images may have
    // the same.
    xpsProfile* embeddedProfile();
    uint32_t paletteCount();
    // `count` is the room in `colors` and gets the number of entries.
    bool getPalette(pntColor_t* colors, uint32_t& count);
    uint32_t transparencyDepth();

    // Throws when the header can't be read.
    virtual bool isAlpha();
    bool isBilevel();
    bool isGray();
    bool isIndexedOrLowDepth();

    // Decodes a rectangle of the image; `alpha` is for images with an alpha plane, else left alone.
    // Rows begin with the rectangle's first column in the highest bits of their first byte.
    //
    // The decoder stays open for the rows below, so that an image drawn in bands from top to bottom
    // is decoded once. It closes behind the last row, after a failure and when the part is
    // released.
    bool decode(const cmnRectInt& rectangle, const xpsImageRows& pixels,
                const xpsImageRows& alpha = {});
    // What the open decoder holds, roughly; 0 when there is none.
    uint64_t decoderMemory() const;
    void closeDecoder() noexcept;
    // Hands row after row to `check`, until that has seen enough. `row` has room for one, `alpha`
    // for one of the alpha plane.
    bool decodeForAlphaCheck(const xpsImageRows& row, xpsAlphaCheck& check,
                             const xpsImageRows& alpha = {});

    // Writes an image into the part's stream: PNG or TIFF, gray or colour, with or without alpha.
    // Palette and profile are not written.
    bool encode(const xpsImageInfo& info, const xpsImageRows& pixels,
                const xpsImageRows& alpha = {});

    cmnString makeName(uint32_t number) const override;
    uint32_t release(uint32_t n = 1) override;

    // For the codec: keeps alive what it shares among the images of a job.
    std::shared_ptr<void> codecState;

  private:
    void readRows(const cmnRectInt& rectangle, const xpsImageRows& pixels,
                  const xpsImageRows& alpha);

    const xpsImageCore& core_;
    xpsImageInfo info_;
    xpsProfile* embeddedProfile_ = nullptr;
    bool queried_ = false;  // whether info_ counts
    bool valid_ = false;
    std::unique_ptr<xpsImageReader> reader_;
};
