// Text becomes glyphs in their places once; each band then draws those that reach into it into a
// coverage mask, through which the fill paints.

#include "device/imo.h"
#include "markup/draw_walker.h"
#include "markup/elements/glyphs.h"
#include "markup/elements/paint.h"
#include "raster/glyphs/font_memory.h"

// strikeKind hands run.style to the rasterizer as a bare number, so the two enums have to agree; a
// renumbering on either side stops the build here.
static_assert(xamlStyleBold == uint32_t{pntStyleBold} &&
              xamlStyleBoldItalic == uint32_t{pntStyleBoldItalic} &&
              xamlStyleItalic == uint32_t{pntStyleItalic});

namespace {

// Odd levels run from right to left: 3 does as 1 does, 2 does not.
pntStrikeKind strikeKind(const xamlGlyphsRun& run) {
    return {run.style, run.sideways, run.bidiLevel % 2 != 0};
}

constexpr bool isFirstOfPair(char16_t c) {
    return (c & 0xFC00) == 0xD800;
}
constexpr bool isSecondOfPair(char16_t c) {
    return (c & 0xFC00) == 0xDC00;
}

// Moves a pen along the line.
class Layout {
  public:
    // The strike has no transform, so widths and boxes come in the run's own units. Its kind also
    // gives forward_, which is why strike_ is declared before it.
    Layout(const xamlGlyphsRun& run, const pntFontFace& face)
        : run_(run),
          strike_(face, {}, run.emSize, strikeKind(run)),
          hundredth_(run.emSize * 0.01f),
          forward_(strike_.kind.rightToLeft ? -1.0f : 1.0f),
          penX_(run.origin.x) {}

    // Entries come first, then the text they leave over, with a default entry per UTF-16 unit. The
    // reserved count is an estimate: a cluster of one unit and two glyphs before two more
    // characters gives 4 glyphs where 3 were reserved. The result is moved out, so a Layout serves
    // for one call.
    xamlGlyphs::PlacedGlyphs glyphs() {
        const size_t count = std::max(run_.indices.size(), size_t{run_.text.size()});
        glyphs_.reserve(count);
        for (const xamlGlyphIndex& entry : run_.indices)
            add(entry);
        while (at_ < run_.text.size())
            add({});
        return std::move(glyphs_);
    }

  private:
    void add(const xamlGlyphIndex& entry) {
        cmnMeter::charge(cmnCost::glyphPlace);
        float advance = 0;
        // The second half of a surrogate pair gets no glyph unless its entry names one; the entry
        // can still move the pen by its advance.
        if (entry.has(xamlGlyphIndex::Glyph) || !isInsidePair()) {
            last_ = glyphOf(entry);
            const pntFontStrike::Metrics metrics = strike_.glyphMetrics(last_);
            advance = metrics.advance;
            // offsetU follows the direction of the line, offsetV points up while y grows
            // downwards. With an em of 20, offsets 10 and 20 move the glyph by 2 along the line
            // and by 4 up.
            const cmnVec2 origin{
                penX_ + metrics.origin.x + hundredth_ * entry.offsetU * forward_,
                run_.origin.y + metrics.origin.y - hundredth_ * entry.offsetV,
            };
            const cmnRect box = strike_.glyphBox(last_);
            glyphs_.push_back(
                {last_,
                 origin,
                 {box.x0 + origin.x, box.y0 + origin.y, box.x1 + origin.x, box.y1 + origin.y}});
        }
        // The font's advance already has the sign of the line's direction; that of an entry has
        // not, hence forward_ for it alone.
        penX_ +=
            entry.has(xamlGlyphIndex::Advance) ? hundredth_ * entry.advance * forward_ : advance;
        at_ += entry.codeUnits;
    }

    // At the second half of a character whose glyph is in place already.
    bool isInsidePair() const {
        return at_ > 0 && at_ < run_.text.size() && isSecondOfPair(run_.text[at_]) &&
               isFirstOfPair(run_.text[at_ - 1]);
    }

    // Beyond the text: the last one again.
    uint16_t glyphOf(const xamlGlyphIndex& entry) const {
        // An index from the markup that the font lacks is an error, while a character that the
        // font maps out of range becomes glyph 0.
        const pntFontFace& face = strike_.face;
        if (entry.has(xamlGlyphIndex::Glyph)) {
            if (entry.glyph >= face.glyphCount()) {
                cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow,
                                 "xamlGlyphs::glyphsFlatten",
                                 "[M5.4]: Glyph index 0x%04X is out of range for font %ls",
                                 uint32_t{entry.glyph}, run_.font->name());
            }
            return entry.glyph;
        }
        if (at_ >= run_.text.size())
            return last_;
        char32_t c = run_.text[at_];
        // U+1D538 comes as D835 DD38: 0x35 << 10 is 0xD400, plus 0x138 and 0x10000 gives 0x1D538.
        // A half without its partner is looked up as it is.
        if (isFirstOfPair(run_.text[at_]) && at_ + 1 < run_.text.size() &&
            isSecondOfPair(run_.text[at_ + 1]))
            c = 0x10000 + ((c & 0x3FF) << 10) + (run_.text[at_ + 1] & 0x3FF);
        const uint16_t glyph = face.getGlyphID(c);
        return glyph < face.glyphCount() ? glyph : 0;
    }

    const xamlGlyphsRun& run_;
    const pntFontStrike strike_;
    const float hundredth_;  // of the em
    const float forward_;    // sign of advances
    float penX_;
    uint32_t at_ = 0;  // in the text
    uint16_t last_ = 0;
    xamlGlyphs::PlacedGlyphs glyphs_;
};

}  // namespace

// placed_ is set last, so a run whose layout throws counts as not placed. An em size of 0 gives no
// glyphs but counts as placed. After applyTransform boxes mean pixels, so a first placement is
// refused then.
void xamlGlyphs::glyphsFlatten() {
    if (placed_)
        return;
    if (toDevice_)
        throw cmnException("xamlGlyphs::glyphsFlatten", "Cannot flatten after transforming!");
    if (run_.emSize != 0) {
        const pntFontFaceUse face = pntFont::of(*font_).refFace(run_.face);
        glyphs_ = Layout(run_, *face).glyphs();
    }
    placed_ = true;
}

cmnRect xamlGlyphs::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    glyphsFlatten();
    const cmnMatrix own = xamlTransformUnder(renderTransform(), transform);
    cmnMeter::charge(cmnCost::point, glyphs_.size());
    cmnRect all = cmnRectEmpty;
    for (const Placed& glyph : glyphs_)
        if (!cmnRectIsEmpty(glyph.box))
            all = cmnRectUnion(all, glyph.box);
    if (cmnRectIsEmpty(all))
        return bounds_ = cmnRectEmpty;
    if (!toDevice_)
        all = cmnRectInflate(all, run_.emSize / 2);  // fonts state some boxes too small
    own.transformRect(&all);
    cmnRectIntersect(&all, clippedBounds(own, clip));
    if (fill() && !cmnRectIsEmpty(all))
        all = fill()->localBounds(own, all);
    return bounds_ = cmnRectIsEmpty(all) ? cmnRectEmpty : all;
}

void xamlGlyphs::applyTransform(const cmnMatrix& matrix) {
    if (toDevice_)
        return;
    // The order matters: toDevice_ takes in the render transform before that is dropped, lest it
    // count twice, and findPixels reads toDevice_.
    toDevice_ = xamlTransformUnder(renderTransform(), matrix);
    setRenderTransform(nullptr);
    findPixels();
    transformVisual(*toDevice_);
}

// Only the rasterizer knows where hints have moved a letter's edges.
void xamlGlyphs::findPixels() {
    if (glyphs_.empty())
        return;
    const pntFontFaceUse face = pntFont::of(*font_).refFace(run_.face);
    const pntFontStrike strike(*face, *toDevice_, run_.emSize, strikeKind(run_));
    cmnMeter::charge(cmnCost::glyphPlace, glyphs_.size());
    for (Placed& placed : glyphs_) {
        pntFontGlyph* const glyph = strike.getGlyph(placed.glyph);
        placed.box = glyph ? glyph->bounds(*toDevice_, placed.origin) : cmnRectEmpty;
    }
}

void xamlGlyphs::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                      pntBitmap& target) {
    // Set before the early returns below, so it also holds for bands that the run does not reach.
    if (walker.contentDepth == 0)
        walker.objectBounds = deviceBounds();
    const cmnRectInt wanted = cmnRectIntersectTo(cmnRectRoundOut(deviceBounds()), rect);
    if (!fill() || cmnRectIsEmpty(wanted))
        return;
    const xamlClipScope clip(*this, walker, target, wanted);
    if (cmnRectIsEmpty(clip.rect()))
        return;
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(clip.rect()));
    pntBitmapFeral mask(*walker.maskFormat, xamlAlignLeft(clip.rect(), target));
    mask.alloc();
    drawGlyphs(clip.rect(), walker, mask);
    xamlPaint(*this, *fill(), mask, clip.rect(), walker, coverage, target,
              IMO_HINT_TYPE_TEXT | xamlInfoHints(*this));
}

void xamlGlyphs::drawGlyphs(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap& mask) const {
    const pntFontFaceUse face = pntFont::of(*font_).refFace(run_.face);
    // findPixels builds its strike from the same values, so placed.box fits what render covers
    // here. With other values, the overlap test below could drop a glyph that reaches into the
    // band.
    const pntFontStrike strike(*face, *toDevice_, run_.emSize, strikeKind(run_));
    cmnMeter::charge(cmnCost::visit, glyphs_.size());
    for (const Placed& placed : glyphs_) {
        if (!cmnRectRoundOutOverlaps(placed.box, rect))
            continue;
        cmnMeter::charge(cmnCost::glyph);
        cmnMeter::charge(cmnCost::glyphPixels,
                         cmnRectArea(cmnRectIntersectTo(cmnRectRoundOut(placed.box), rect)));
        if (pntFontGlyph* glyph = strike.getGlyph(placed.glyph))
            glyph->render(mask, rect, walker, *toDevice_, placed.origin);
    }
}
