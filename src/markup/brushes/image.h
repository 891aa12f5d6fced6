#pragma once

#include "markup/brushes/tiled.h"

class cfgBase;
class pntImage;
class xamlStOptimize;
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
    struct Source {
        xpsImage* image = nullptr;
        xpsProfile* profile = nullptr;
    };
    // The name of an image part, or "{ColorConvertedBitmap image profile}". Counts a use of each.
    static void ParseImageUri(xamlStParse& walker, std::u16string_view value, Source& out);

    xpsImage& image() const noexcept { return *image_; }
    xpsProfile* profile() const noexcept { return profile_; }
    // The image as one that can be drawn; throws when it is none.
    pntImage& drawable() const;
    // A brush of the mean colour, where the tiles are too small to be seen under the matrix, which
    // leads from the element to the device; otherwise null.
    cmnRef<xamlBrush> flattenIfTiny(const xamlStOptimize& walker, const cmnMatrix& matrix) const;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlImageBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlImageBrush>(*this, walker);
    }
    uint32_t featureBits(bool recompute = false) override;
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;

    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    void renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt* block,
                    const cmnRectInt& part, pntBitmap& pixels, pntBitmap& coverage) override;

  private:
    cmnRect contentShare() const;
    void drawOnce(const xamlBrushJob& job, const cmnRect& viewport, const cmnMatrix& transform);
    void drawHugeTiles(const xamlBrushJob& job, const xamlTiler& tiler);

    xpsImage* image_;  // the brush holds one reference on each part
    xpsProfile* profile_;
    bool isMixed_ = false;  // pixels with their neighbours, where it was measured last
};
using xamlImageBrushRsc = xamlResourceOf<xamlImageBrush>;

// Whether the configuration has images of this format converted. An element that wants to do so
// needs a brush of its own.
bool xamlImageNeedsConversion(xpsImage& image, const cfgBase& configuration);
