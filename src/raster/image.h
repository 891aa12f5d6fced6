#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "bitmap/format.h"
#include "bitmap/memory_budget.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "raster/image_transformed.h"
#include "raster/recent.h"
#include "resource_parts/image.h"
#include "tree/color.h"

class pntColorMgr;
class pntImageClrCnvrted;
class pntImageTransformedCached;
class pntImageWindow;
class pntPalette;
enum class pntFilter;

// A bitmap in memory. It is unlocked when this goes.
struct pntBitmapUnlock {
    void operator()(pntBitmap* bitmap) const { bitmap->unlock(); }
};
using pntLockedBitmap = std::unique_ptr<pntBitmap, pntBitmapUnlock>;

// What gives samples their colours.
struct pntImageSpace {
    xpsProfile* profile;  // null: only the space is known
    uint32_t id;          // pntColorSpace
};

// An image part that can be drawn. Whatever of it is decoded, converted or transformed stays within
// the job's memory budget. Operations that answer a value or a reference throw when the image can't
// be read, unless they say otherwise.
class pntImage : public xpsImage, public pntMemUser {
  public:
    // As an xpsImage, with the job's colour manager, which outlives it.
    pntImage(const char16_t* name, uint32_t kind, opcPackage* package, pntColorMgr& colors,
             cmnStream* data = nullptr);
    ~pntImage() override;

    // Whether some pixel is partly transparent. May decode the image, once.
    bool isAlpha() override;
    // Whether some are transparent, but none partly.
    bool hasHoles() { return !isAlpha() && !isOpaque_; }

    // A viewbox, given in 1/96 inch, in pixels of the image; and the part of it that the image has,
    // which may be empty. True when that is all.
    bool viewboxPixels(const cmnRect& viewbox, cmnRect& pixels, cmnRect& inside);
    // How pixels are taken when that part fills a box on the device.
    pntFilter filterFor(const cmnRect& viewbox, const cmnRect& box);
    // The same part in whole pixels: edges to the nearest, but at least one pixel. With a step, in
    // those of the coarser image.
    cmnRectInt wholePixels(const cmnRect& inside, uint32_t step = 1);

    // The mean colour and opacity of a viewbox, in the given profile or, when null, the image's
    // own. Outside the image it is transparent. False after an event.
    bool getAvgColor(xamlColor_t& color, const cmnRect& viewbox, xpsProfile* profile);

    // What of the placed image lies in a rectangle of device pixels, at its place.
    cmnRef<pntImageTransformed> getTransformed(const pntImagePlacement& placement,
                                               const pntFormat_t& format, const cmnRectInt& rect,
                                               uint32_t hints, pntDrawContext& context);

    // The same for a tile that is drawn in many places: `part` is counted from the tile's origin,
    // the corner of the box around the transformed viewport, wherever the transform puts that. With
    // edges the result is kept for the next who asks for the same; its pixels are premultiplied
    // when the format has alpha.
    cmnRef<pntImageTransformed> getTransformedCached(const pntImagePlacement& placement,
                                                     const pntFormat_t& format,
                                                     const cmnRectInt& part,
                                                     const pntTileEdges& edges, uint32_t hints,
                                                     pntDrawContext& context);

    // For those who transform the image.

    pntColorMgr& colors() const { return colors_; }
    // Of the decoded pixels. Its colour space follows the page's default profiles.
    const pntFormat_t& nativeFormat();
    // The one answer to what colours the pixels have, for a brush that names a profile or none
    // (null). A profile that doesn't fit the pixels counts as none.
    pntImageSpace spaceFor(xpsProfile* named);
    // The same when neither the brush nor the file names a profile that is of use.
    pntImageSpace defaultSpace() const;
    bool isPremultiplied();
    // A large image is not kept whole where the device shows fewer pixels: then it is drawn from a
    // coarser one, which has one pixel of each `step` across and down. The matrix takes distances
    // in the image to the device. 1: all pixels.
    uint32_t stepFor(const cmnMatrix& matrix);
    cmnRectInt allPixels(uint32_t step = 1);
    // Decoded pixels: at least those of the region, each at its place in the image. Valid until the
    // next call.
    pntLockedBitmap loadNative(const cmnRectInt& region, uint32_t step = 1);
    // The same in another format, with colours read in the given profile or, when null, the image's
    // own. Premultiplied where it has alpha, if wanted.
    pntImageClrCnvrted& getClrCnvrted(const pntFormat_t& format, xpsProfile* profile, uint32_t step,
                                      bool isPremultiplied);

    uint32_t addRef(uint32_t n = 1) override;
    uint32_t release(uint32_t n = 1) override;

  private:
    // Which profile an image has whose file names none.
    enum class Default { PageRgb, PageCmyk, Scrgb, Sgray, Scgray };

    void discardNow() override;
    const xpsImageInfo& readInfo();
    void deriveFormat();
    Default chooseLayout(const xpsImageInfo& info);
    void loadEmbedded();
    void refreshDefaultProfile();
    bool fits(xpsProfile& profile) const;
    void makePalette(const xpsImageInfo& info);

    pntImageWindow& window(uint32_t step = 1);
    void testAlpha();
    void averageOf(const cmnRectInt& rect, pntColor_t& color);
    void setUsed(bool used);
    void dropTiles(uint32_t most);

    pntColorMgr& colors_;
    pntFormat_t nativeFormat_;  // counts once it has planes
    Default default_ = Default::PageRgb;
    xpsProfile* embedded_ = nullptr;  // belongs to the package, as the next one
    xpsProfile* profile_ = nullptr;   // the embedded one when it fits the pixels
    std::unique_ptr<pntPalette> palette_;

    std::map<uint32_t, std::unique_ptr<pntImageWindow>> windows_;  // by step
    bool isAlphaTested_ = false;                                   // the next two are known
    bool isPartlyTransparent_ = false;
    bool isOpaque_ = true;

    std::vector<std::unique_ptr<pntImageClrCnvrted>> converted_;
    pntRecent<std::unique_ptr<pntImageTransformedCached>> tiles_;
};
