#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "foundation/text.h"
#include "markup/elements/visual.h"
#include "markup/optimize.h"

class opcPartManaged;
class pntFontStrike;
class xamlPath;
class xmlAttributes;
class xpsFont;

// Numbers are those of pntFontStyle.
enum xamlStyleSimulation : uint32_t {
    xamlStyleNone = 0,
    xamlStyleBold = 1,
    xamlStyleBoldItalic = 2,
    xamlStyleItalic = 3,
};

// An entry of "Indices": how the next characters of the text become a glyph. Fields that are not
// given hold what counts then.
struct xamlGlyphIndex {
    enum Given : uint16_t {
        Cluster = 0x8000,  // codeUnits; the entries of a cluster's other glyphs have 0 of them
        GlyphCount = 0x4000,
        Glyph = 0x2000,  // otherwise the font maps the character
        Advance = 0x0800,
        OffsetU = 0x0400,
        OffsetV = 0x0200,
    };
    uint16_t given = 0;
    uint16_t codeUnits = 1;  // UTF-16 units that the glyph stands for
    uint16_t glyphCount = 1;
    uint16_t glyph = 0;
    // In hundredths of the em: to the next glyph, and from the pen to this one, v upwards.
    float advance = 0;
    float offsetU = 0;
    float offsetV = 0;

    bool has(uint16_t what) const noexcept { return (given & what) != 0; }
};
using xamlGlyphIndices = xamlVector<xamlGlyphIndex>;

// What a run of text is made from.
struct xamlGlyphsRun {
    cmnString text;
    xpsFont* font = nullptr;
    uint32_t face = 0;
    float emSize = 0;  // page units per em
    cmnVec2 origin;
    uint32_t style = xamlStyleNone;
    bool sideways = false;
    int32_t bidiLevel = 0;     // odd: from right to left
    xamlGlyphIndices indices;  // text beyond their end is mapped by the font
};

// A run of text.
//
// Its glyphs get their places once, with the first localBounds, and before applyTransform: that
// finds their pixels, the places stay in the run's units. Drawing needs fonts of class pntFont.
class xamlGlyphs : public xamlVisualOf<xamlElement> {
  public:
    xamlGlyphs(xamlGlyphsRun run, cmnRef<xamlBrush> fill, xamlVisualProperties properties = {});
    xamlGlyphs(const xamlGlyphs& other);
    xamlGlyphs(const xamlGlyphs& other, xamlStClone& walker);
    ~xamlGlyphs() override;

    static cmnRef<xamlGlyphs> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                    bool asResource);
    // A part name, and after a "#" the number of a face. Sets font and face.
    static void ParseFontUri(xamlStParse& walker, std::u16string_view value, xamlGlyphsRun& out);
    static void ParseIndices(xamlStParse& walker, std::u16string_view value, xamlGlyphIndices& out);
    static void ParseStyleSimulations(xamlStParse& walker, std::u16string_view value,
                                      uint32_t& out);

    const xamlGlyphsRun& run() const noexcept { return run_; }
    // May be null.
    xamlUse<xamlBrush>& fill() noexcept { return brushes_[xamlRoleFill]; }
    const xamlUse<xamlBrush>& fill() const noexcept { return brushes_[xamlRoleFill]; }

    // Glyphs in their places.
    struct Placed {
        uint16_t glyph;
        cmnVec2 origin;  // in the run's units
        // What the font says that it covers, in the same units; after applyTransform the device
        // pixels that it does cover.
        cmnRect box;
    };
    using PlacedGlyphs = xamlVector<Placed>;
    // Empty before glyphsFlatten.
    const PlacedGlyphs& glyphs() const noexcept { return glyphs_; }
    void glyphsFlatten();

    // The larger side of the em square in device pixels. The matrix holds the run's own transform.
    float deviceEmSize(const cmnMatrix& toDevice) const {
        cmnRect em{0, 0, run_.emSize, run_.emSize};
        toDevice.transformRect(&em);
        return std::max(cmnRectWidth(em), cmnRectHeight(em));
    }
    // Paths that can take the run's place: a rectangle for each glyph, or the glyphs' outlines.
    cmnRef<xamlPath> greek();
    cmnRef<xamlPath> vectorize();

    // Handlers, in the order in which they have to run, before the page's transform is applied.
    // All text becomes black, but for that in opacity masks.
    static void OptiBlackText(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
    // Text up to a size that the configuration tells becomes a rectangle for each glyph, text from
    // another size on becomes paths.
    static void OptiGreekVectorize(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlGlyphs>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlGlyphs>(*this, walker);
    }
    // With the places that the glyphs are going to get.
    uint64_t arrayBytes() const override {
        return run_.text.size() * sizeof(char16_t) + xamlBytesOf(run_.indices) +
               std::max<uint64_t>(run_.text.size(), run_.indices.size()) * sizeof(Placed);
    }
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    void applyTransform(const cmnMatrix& matrix) override;
    bool isInvisible(const cmnMatrix& transform) const override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override;

  private:
    void useDeviceFont(xamlStParse& walker);
    bool _deviceFontMatches() const;
    opcPartManaged& writtenFont() const;
    void findPixels();
    void drawGlyphs(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap& mask) const;
    cmnRef<xamlPath> pathOf(cmnRef<xamlGeometry> data) const;

    xamlGlyphsRun run_;
    cmnRef<xpsFont> font_;  // run_.font
    // The part that written pages name instead of the font: one that the printer has built in.
    cmnRef<opcPartManaged> deviceFont_;
    PlacedGlyphs glyphs_;
    bool placed_ = false;
    // From the run's units to device pixels, where applyTransform has moved all else.
    std::optional<cmnMatrix> toDevice_;
};
using xamlGlyphsRsc = xamlResourceOf<xamlGlyphs>;

// A run whose outlines are drawn with a pen of a given thickness instead of being filled.
class xamlGlyphsStroked final : public xamlGlyphs {
  public:
    xamlGlyphsStroked(xamlGlyphsRun run, cmnRef<xamlBrush> fill, float thickness,
                      xamlVisualProperties properties = {})
        : xamlGlyphs(std::move(run), std::move(fill), std::move(properties)),
          thickness(thickness) {}
    xamlGlyphsStroked(const xamlGlyphsStroked&) = default;
    xamlGlyphsStroked(const xamlGlyphsStroked& other, xamlStClone& walker)
        : xamlGlyphs(other, walker), thickness(other.thickness) {}

    const float thickness;

    // The handler that makes stroked paths of them. It runs before those of other text.
    static void OptiConvertStrokedGlyphs(xamlStOptimize& walker, xamlStOptimize::iterator& at,
                                         void*);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlGlyphsStroked>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlGlyphsStroked>(*this, walker);
    }

  protected:
    uint32_t computeFeatureBits() override {
        return xamlGlyphs::computeFeatureBits() | xamlFeatureStroke;
    }
};
