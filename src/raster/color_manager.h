#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/band.h"
#include "bitmap/memory_budget.h"
#include "foundation/rect.h"
#include "raster/color_cache.h"
#include "raster/texture.h"
#include "resource_parts/profile.h"

class cfgBase;
class pntOut;
class pntPalette;

// The pixel formats in which a page is drawn; set by pntColorMgr::pageBegin. Those called tagged
// have a plane more, for the kind of object of each pixel, when the output wants one; otherwise
// they are copies.
struct pntPageFormats {
    pntFormat_t maskFormat;  // coverage
    pntFormat_t workFormat;  // colours in the blend space
    pntFormat_t workFormatTagged;
    pntFormat_t workAlphaFormat;
    pntFormat_t workAlphaFormatTagged;
    pntFormat_t alphaFormat;   // opacity alone, in the depth of the blend space
    pntFormat_t deviceFormat;  // whole pixels in the device's colours
    pntFormat_t deviceFormatTagged;
    pntFormat_t deviceGrayFormat;
    pntFormat_t deviceGrayFormatTagged;
    pntFormat_t bandFormat;  // the planes that the output gets
    pntFormat_t bandGrayFormat;
};

// Turns the colours and images of pages into those of the device: numbers the job's profiles,
// chooses the page formats, and stands with its caches before the output's conversions. One for a
// job, on its thread.
//
// `bounds` are those of the object being drawn, in device pixels; `hints` are IMO_HINT_* bits and
// may come back changed. Whatever fails is an event, and a false, zero or null answer.
class pntColorMgr : public pntMemUser, public xpsProfileOwner, public pntPageFormats {
  public:
    pntColorMgr(const cfgBase& configuration, pntOut& output, pntMemMgr& memory);
    // The output keeps the profiles, which are free for another manager.
    ~pntColorMgr() override;

    // Gives a profile an id and the output its data, both once; answers the id (pntColorSpace).
    // Null stands for sRGB.
    uint32_t addProfile(xpsProfile* profile);
    void profileGone(xpsProfile& profile) override;

    // The space in which colours are composited; null: as the configuration says.
    bool setProfileBlend(xpsProfile* profile);
    // Null counts as sRGB, as in xamlColor_t.
    xpsProfile* profileBlend() const { return blend_; }
    // The profile that takes the place of the device's own; null: none. One that doesn't suit the
    // device counts as none. An unregistered one is not handed to the output.
    bool setProfileDev(xpsProfile* profile, bool unregistered);
    xpsProfile* profileDev() const { return device_; }

    // Those of images and colours that name none; null: none.
    bool setProfileCmyk(xpsProfile* profile);
    bool setProfileRgb(xpsProfile* profile);
    xpsProfile* profileCmyk() const { return defaultCmyk_; }
    xpsProfile* profileRgb() const { return defaultRgb_; }
    // pntSpaceSrgb to pntSpaceScgray; null until it was added.
    xpsProfile* profileBuiltIn(uint32_t space) const { return builtIn_[space - pntSpaceSrgb]; }

    // Sets the page formats, from the output's media and the blend space. No texture may be in use.
    void pageBegin();
    // For a format that was made up elsewhere.
    uint32_t newFormatId() { return nextFormatId_++; }

    // The destination's encoding and channel count say what is wanted.
    bool convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                      pntColor_t& destination, const cmnRect& bounds, uint32_t& hints);
    // Both bitmaps have the same size and are locked.
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                      uint32_t& hints);
    // The destination has as many entries; encoding and channel count of its first one say what is
    // wanted.
    bool convertPalette(const pntPalette& source, pntPalette& destination, const cmnRect& bounds,
                        uint32_t& hints);

    // What the page draws a colour or an image with. A texture of an image views the image, or the
    // manager's one scratch bitmap: it goes before the next one is made.
    cmnRef<pntTexture> _textureColor(uint32_t space, const pntColor_t& color,
                                     const pntFormat_t& format, const cmnRect& bounds,
                                     uint32_t& hints);
    cmnRef<pntTexture> textureImage(const pntBitmap& image, const pntFormat_t& format,
                                    const cmnRect& bounds, uint32_t& hints);

    const cfgBase& configuration;
    pntOut& output;
    pntColorCache colors;
    pntTextureCache textures;

  private:
    bool registerProfile(xpsProfile& profile, uint32_t id, bool withOutput = true);
    void forget(xpsProfile& profile);
    void dropDevice();
    void makeWorkFormats(uint32_t space);
    void addTagPlanes(uint32_t bits);
    const pntFormat_t* conversionTarget(const pntFormat_t& image, const pntFormat_t& wanted);
    bool convertToScratch(const pntBitmap& image, const pntFormat_t& target, const cmnRect& bounds,
                          uint32_t& hints);

    uint32_t nextProfileId_ = pntSpaceFirstFree;
    uint32_t nextFormatId_ = pntFormatFirstFree;
    std::vector<xpsProfile*> profiles_;  // those that call this their owner
    xpsProfile* builtIn_[4] = {};        // by id, from pntSpaceSrgb on
    xpsProfile* blend_ = nullptr;
    xpsProfile* device_ = nullptr;
    xpsProfile* defaultCmyk_ = nullptr;
    xpsProfile* defaultRgb_ = nullptr;
    bool deviceUnregistered_ = false;
    pntFormat_t requestFormat_;  // of the last image that went into none of the page formats
    pntBitmapManaged scratch_;   // of image conversions
};
