#pragma once

#include "markup/brushes/tiled.h"

class cfgBase;
class xpsImage;
class xpsProfile;

// Paints with an image part.
class xamlImageBrush : public xamlTiledBrush {
  public:
    // The profile, null for the image's own, tells what its colours mean.
    xamlImageBrush(Properties properties, xpsImage& image, xpsProfile* profile = nullptr);
    xamlImageBrush(const xamlImageBrush& other);
    xamlImageBrush(const xamlImageBrush& other, xamlStClone& walker);
    ~xamlImageBrush() override;

    static cmnRef<xamlImageBrush> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                        bool asResource);

    xpsImage& image() const noexcept { return *image_; }
    xpsProfile* profile() const noexcept { return profile_; }

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlImageBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlImageBrush>(*this, walker);
    }
    uint32_t featureBits(bool recompute = false) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAttributes(xamlStWrite& walker) override;

  private:
    xpsImage* image_;  // the brush holds one reference on each part
    xpsProfile* profile_;
};
using xamlImageBrushRsc = xamlResourceOf<xamlImageBrush>;

// Whether the configuration has images of this format converted. An element that wants to do so
// needs a brush of its own.
bool xamlImageNeedsConversion(xpsImage& image, const cfgBase& configuration);
