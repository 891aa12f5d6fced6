/*
 * Binds collection fonts to the technology's table of entry functions and turns a selected
 * character into an outline. Opening loads a font into a record that the font object keeps.
 * Selecting a character fills the glyph in that record, which the width and the making then read,
 * so a selection has to come before both. Making decodes each part to points, merges close ones at
 * large sizes, finds the part's place and passes points, segments and matrix to
 * fzenCocSegmentsDecode. It frees the selected glyph's parts at its end, even when it throws.
 */
#include <algorithm>
#include <cstdlib>
#include <span>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/own/collection_contours.h"

// The entry operations of the technology, and the making of a glyph: each part's program gives its
// points, the part is placed, by anchors in a pair and by offsets in a list, and its contours are
// written. A derived font narrows or widens the glyphs of its base by fitting them to another
// scale, and slants them with the matrix.

// The technology's part of a font object.
struct FzenCocOpened {
    FzenCocFont* font;
    // Freed by the next selection, by the making and by closing, so fzenCocGlyphFree has to accept
    // a record whose parts are already gone.
    FzenCocGlyph glyph;    // the current one
    FzenCocMatrix matrix;  // what is left of the device matrix after the scales of the axes
};

namespace {

// ----- Fonts and characters -------------------------------------------------------------------

void fzenCocClose(FzenContext& context, FzenFont& font) {
    // The glyph and the font are reached through the record, so the record goes last.
    fzenCocGlyphFree(context, font.collection->glyph);
    fzenCocFontFree(context, font.collection->font);
    fzenRelease(context, font.collection);
}

void fzenCocOpen(FzenContext& context, FzenFont& font) {
    const auto* collection = reinterpret_cast<const FzenCocCollection*>(font.fontData);
    if (!collection)
        throw FzenFailure{fzenCocErrorData};
    FzenCocFont* const loaded = fzenCocFontLoad(context, *collection, font.fontNumber & 0xFFFF);
    font.collection = fzenRecords<FzenCocOpened>(context, 1, FzenBudget::font);
    if (!font.collection) {
        // Nothing owns the font yet and fzenCocClose could not reach it, so it has to be freed
        // here.
        fzenCocFontFree(context, loaded);
        throw FzenFailure{fzenCocErrorFontMemory};
    }
    font.collection->font = loaded;
    font.unitsPerEm = loaded->metrics.unitsPerEm;
    font.designEm =
        font.unitsPerEm == fzenOwnUnitsPerEm ? fzenDesignEm(2000, 2540) : font.unitsPerEm;
    font.dropoutThreshold = loaded->metrics.dropoutThreshold;
    font.fallbackStyle = loaded->metrics.style;
}

std::uint16_t fzenCocSetTransform(FzenContext&, FzenFont& font, std::int32_t m00, std::int32_t m01,
                                  std::int32_t m10, std::int32_t m11) {
    // Only stored: matrixOf reads it when a glyph is made, so a change also affects a character
    // that is already selected.
    font.collection->matrix = {m00, m01, m10, m11};
    return fzenOk;
}

void fzenCocSelectChar(FzenContext& context, FzenFont& font, std::uint32_t code) {
    FzenCocOpened& opened = *font.collection;
    fzenCocGlyphFree(context, opened.glyph);
    // Emptied before anything below can throw, so that a failed selection leaves no pointers to
    // the freed parts.
    opened.glyph = {};
    const std::uint16_t own = fzenCocCodeOf(context, *opened.font, code);
    const FzenFontRequest& request = context.selected;
    const bool unmapped = request.symbolSet >= 0xFF00 && !(request.flags & fzenFlagGlyphCodes);
    // An own code of 0 means not found, except when code 0 itself was asked for in a symbol set
    // from 0xFF00 on without fzenFlagGlyphCodes.
    if (own == 0 && !(unmapped && code == 0))
        throw FzenFailure{fzenErrorNotFound};
    font.glyphIndex = own;
    fzenCocGlyphFind(context, *opened.font, own, opened.glyph);
    if (const FzenCocSubstitution& substitution = context.substitution;
        substitution.code != fzenNoSubstitution) {
        // This has to follow the lookup, which fills the record; the substitution's values then
        // replace the glyph's.
        opened.glyph.offset = {substitution.x, substitution.y};
        opened.glyph.advance = substitution.advance;
    }
}

// An em of 8782 units is told as one of 2048 where the request asks for that, and by fallback fonts
// after the first for a font whose em is neither 1000 nor 8782.
bool isRescaled(const FzenContext& context, const FzenFont& font) {
    const FzenFallback& fallback = context.fallback;
    const bool otherPrimary = fallback.primaryUnits != 0 && fallback.primaryUnits != 1000 &&
                              fallback.primaryUnits != fzenOwnUnitsPerEm;
    return font.unitsPerEm == fzenOwnUnitsPerEm &&
           ((context.selected.typeBits & fzenTypeRescale) || (fallback.index >= 2 && otherPrimary));
}

std::uint16_t toldAdvance(const FzenContext& context, const FzenFont& font, std::int32_t advance) {
    return static_cast<std::uint16_t>(isRescaled(context, font) ? fzenRescaled(advance & 0xFFFF)
                                                                : advance);
}

void setAdvance(FzenContext& context, const FzenFont& font, std::int32_t advance) {
    FzenGlyph& glyph = context.glyph;
    glyph.escapement = toldAdvance(context, font, advance);
    // The advance and the em have to change scale together, or the width would be read in the
    // wrong units.
    glyph.unitsPerEmX = glyph.unitsPerEmY =
        isRescaled(context, font) ? fzenRescaledUnitsPerEm : font.unitsPerEm;
}

std::uint16_t fzenCocGlyphWidth(FzenContext& context, FzenFont& font) {
    return toldAdvance(context, font, font.collection->glyph.advance);
}

std::uint16_t spaceMake(FzenContext& context, FzenFont& font, std::uint32_t code) {
    // In the order of `spaceWidths`: 8194 is at index 2 and takes spaceWidths[2], the en space.
    static constexpr std::uint16_t spaces[] = {32, 8201, 8194, 8195};
    const FzenCocFont& loaded = *font.collection->font;
    const auto* space = std::ranges::find(spaces, fzenCocCodeOf(context, loaded, code));
    if (space == std::end(spaces))
        return fzenErrorNoCharacter;
    setAdvance(context, font, loaded.metrics.spaceWidths[space - spaces]);
    // The advance is set although an error number is returned; this number tells that the
    // character has a width and no outline.
    return fzenErrorBlank;
}

// ----- Scales ---------------------------------------------------------------------------------

// The axis with a pixel of `to` / `from` times as many design units.
FzenCocAxisScale fzenCocRescale(FzenCocAxisScale axis, std::int64_t from, std::int64_t to) {
    if (from == 0 || to == 0)
        throw FzenFailure{fzenNoteDivision};
    // The mantissa divided by 2^shift is the number of design units in a pixel. With mantissa
    // 20480 and shift 10 that is 20; going from an em of 1000 to one of 2000 gives 40960, which is
    // halved to 20480 with shift 9, or 40 units. The loops bring the mantissa back to 16384..32767
    // and adjust the shift so that the quotient stays the same.
    std::int64_t mantissa = axis.scale.mantissa * to / from;
    for (; mantissa > 32767; mantissa >>= 1)
        --axis.scale.shift;
    for (; mantissa != 0 && mantissa < 16384; mantissa <<= 1)
        ++axis.scale.shift;
    if (mantissa == 0 || axis.scale.shift < 0 || axis.scale.shift > 24)
        throw FzenFailure{fzenErrorAxisScale};
    axis.scale.mantissa = static_cast<std::int32_t>(mantissa);
    return axis;
}

// A slant of design space as it is on a grid whose pixels may not be square there.
std::int32_t slantOnGrid(const FzenSize& size, std::int32_t slant) {
    // Both mantissas are brought to the smaller shift so that they compare directly. With 20 units
    // to a pixel in x and 40 in y, a slant of 6554 becomes 13108, because each row of pixels
    // climbs twice as far in design space as a column is wide.
    const std::int32_t shift = std::min(size.x.shift, size.y.shift);
    const std::int32_t x = size.x.mantissa >> (size.x.shift - shift);
    const std::int32_t y = size.y.mantissa >> (size.y.shift - shift);
    return x ? slant * y / x : slant;
}

// The matrix that first slants.
FzenCocMatrix fzenCocSlantRow(FzenCocMatrix m, std::int32_t slant) {
    // Slanting adds a share of y to x before the matrix applies, so only the two factors of y
    // change. The slant is 1.15 and the product is shifted by 16, hence the doubling: 0x10000 with
    // a slant of 16384 gives 16384, doubled to 32768, which is one half in 16.16.
    const auto added = [slant](std::int64_t to, std::int32_t value) {
        return fzenRoundToLong(
            static_cast<double>(to + 2 * std::int64_t{cmnFixMul(value, slant, 16)}));
    };
    return {m.xx, m.xy, added(m.yx, m.xx), added(m.yy, m.xy)};
}

// ----- Parts ----------------------------------------------------------------------------------

// At large sizes two points that were meant to be one may come apart. The one on a level or upright
// side stays.
void fzenCocMergePoints(FzenCocPoints& points, std::int64_t tolerance) {
    std::int32_t* const x = points.x;
    std::int32_t* const y = points.y;
    const auto isAligned = [&](unsigned a, unsigned b) { return x[a] == x[b] || y[a] == y[b]; };
    for (unsigned contour = 0; contour < points.contourCount; ++contour) {
        const unsigned first = points.startOf(contour), last = points.contourEnds[contour];
        const auto before = [=](unsigned i) { return i == first ? last : i - 1; };
        for (unsigned i = first; i <= last; ++i) {
            const unsigned other = before(i);
            const std::int32_t dx = std::abs(x[other] - x[i]), dy = std::abs(y[other] - y[i]);
            // Both tests are made before either coordinate changes, since moving x could alter
            // what is aligned.
            const bool otherStays = isAligned(before(other), other);
            const bool stays = isAligned(i, i == last ? first : i + 1);
            // The distance is estimated without a root: 4 across and 2 up count as 5. Two points
            // that both hold a straight side are left apart, as moving either would tilt its side.
            if (std::max(dx, dy) + std::min(dx, dy) / 2 > tolerance || (stays && otherStays))
                continue;
            // Both points stay in the list with equal coordinates. Removing one would put the
            // segments out of step, since one is read for each point.
            for (std::int32_t* values : {x, y})
                values[i] = values[other] = stays        ? values[i]
                                            : otherStays ? values[other]
                                                         : (values[i] + values[other]) >> 1;
        }
    }
}

// Frees a glyph record's parts when it goes.
struct GlyphRelease {
    FzenContext& context;
    FzenCocGlyph& glyph;

    ~GlyphRelease() { fzenCocGlyphFree(context, glyph); }
};

class Maker {
  public:
    Maker(FzenContext& context, const FzenCocOpened& opened, FzenOwnOutline& outline)
        : context_(context),
          opened_(opened),
          font_(*opened.font),
          glyph_(opened.glyph),
          slanting_(font_.derivation.isScaled() ? font_.derivation.base->derivation
                                                : font_.derivation),
          outline_(outline) {}

    void make() {
        FzenCocPoints points[2];  // a pair needs both
        const std::span<const FzenCocGlyph> parts =
            glyph_.kind == FzenCocGlyph::simple
                ? std::span(&glyph_, 1)
                : std::span<const FzenCocGlyph>(glyph_.parts, glyph_.partCount);
        for (const FzenCocGlyph& part : parts) {
            // In a pair, parts after the first are accents and use the second set of points, which
            // keeps the letter's anchors for them. The parts of a list are independent and reuse
            // the first set.
            const bool isAccent = glyph_.kind == FzenCocGlyph::pair && &part != parts.data();
            makePart(part, isAccent ? &points[0] : nullptr, points[isAccent]);
        }
    }

  private:
    struct Axes {
        FzenCocAxisScale x, y;
    };

    // For glyphs of a font whose em may have other units.
    Axes axesFor(const FzenCocFont& font) const {
        const FzenSize& size = context_.size;
        const auto axis = [&](const FzenAxisScale& scale) {
            // The size is given for the opened font's em, so a part from a font with twice the
            // units gets twice as many units to a pixel and comes out equally large.
            return fzenCocRescale({scale, size.gridShift}, font_.metrics.unitsPerEm,
                                  font.metrics.unitsPerEm);
        };
        Axes axes{axis(size.x), axis(size.y)};
        // A scale of 16384, one half, doubles the units to a pixel in x, which halves the width.
        if (font_.derivation.isScaled())
            axes.x = fzenCocRescale(axes.x, font_.derivation.scale, FzenCocDerivation::fullScale);
        return axes;
    }

    // 0 up to 600 pixels an em.
    std::int64_t mergeTolerance() const {
        const Axes axes = axesFor(font_);
        const auto emOf = [this](const FzenAxisScale& scale) {
            return (std::int64_t{font_.metrics.unitsPerEm} << scale.shift) / scale.mantissa;
        };
        const std::int64_t em = (emOf(axes.x.scale) + emOf(axes.y.scale)) >> 1;
        // Derived from the opened font, so that every part gets the same tolerance. With a grid
        // shift of 0, an em of 1000 pixels gives 72000 / 14000, or 5.
        return em > 600 ? (em * 72 << axes.x.gridShift) / 14000 : 0;
    }

    bool isDerived(const FzenCocGlyph& glyph) const {
        return slanting_.base && !slanting_.isScaled() && glyph.nested;
    }
    bool isExempt(const FzenCocGlyph& glyph) const {
        return isDerived(glyph) && slanting_.exempt.find(glyph.code) >= 0;
    }
    bool isSlanted(const FzenCocGlyph& part) const {
        // An exempt code keeps the whole glyph upright when it is the glyph's own, and just one
        // part when it is that part's.
        return slanting_.slant && isDerived(part) && !part.fallback && !isExempt(glyph_) &&
               !isExempt(part);
    }

    std::int32_t listedAdjustment(const FzenCocGlyph& glyph) const {
        const std::int32_t index = isDerived(glyph) ? slanting_.adjustments.find(glyph.code) : -1;
        return index < 0 ? 0 : slanting_.adjustments.value(index);
    }

    // How far right a derived font moves a part: a glyph of the base stands in the middle of its
    // new advance.
    std::int16_t adjustmentOf(const FzenCocGlyph& part) const {
        // A simple glyph is its own part, and its adjustment must not count twice.
        std::int64_t sum =
            listedAdjustment(glyph_) + (&part == &glyph_ ? 0 : listedAdjustment(part));
        if (isDerived(glyph_) && !font_.derivation.isScaled()) {
            const std::int64_t own = font_.metrics.unitsPerEm,
                               base = slanting_.base->metrics.unitsPerEm;
            // The advance is converted to the base's units with rounding, and half the difference
            // goes to the left. With ems of 1000 and 2000, an advance of 600 becomes 1200; against
            // a base advance of 1100 the glyph moves by 50. axesFor has already refused an em of 0
            // by now.
            sum += ((own / 2 + base * glyph_.advance) / own - glyph_.baseAdvance) >> 1;
        }
        // Listed values are read unsigned, and this narrowing restores their sign: 65531 acts as
        // -5.
        return static_cast<std::int16_t>(sum + (isSlanted(part) ? slanting_.xOffset : 0));
    }

    FzenCocMatrix matrixOf(const FzenCocGlyph& part) const {
        if (!isSlanted(part))
            return opened_.matrix;
        std::int32_t slant = slantOnGrid(context_.size, slanting_.slant);
        // The size knows nothing of the font's own scale in x, so the slant is reduced here: 8192
        // at a scale of 16384 becomes 4096.
        if (font_.derivation.isScaled())
            slant = static_cast<std::int16_t>(slant) * font_.derivation.scale >> 15;
        return fzenCocSlantRow(opened_.matrix, slant);
    }

    // The accent's first anchor meets its partner in the letter. Without the two it is not moved.
    static FzenPoint anchorOffset(const FzenCocPoints& letter, const FzenCocPoints& accent,
                                  const Axes& axes) {
        for (unsigned anchor = 0; anchor < 4; ++anchor) {
            // Anchors are stored behind the points, and partners differ in the lowest bit: 0 goes
            // with 1, and 2 with 3. The first anchor the accent has decides, even when the letter
            // lacks its partner; later ones are not tried.
            const unsigned own = accent.count + anchor, partner = letter.count + (anchor ^ 1);
            if (accent.x[own] == FzenCocPoints::unset)
                continue;
            const auto distance = [](const FzenCocAxisScale& axis, std::int32_t from,
                                     std::int32_t to) {
                const bool known = from != FzenCocPoints::unset && to != FzenCocPoints::unset;
                return static_cast<std::int32_t>(known ? axis.grid(to - from) : 0);
            };
            return {distance(axes.x, accent.x[own], letter.x[partner]),
                    distance(axes.y, accent.y[own], letter.y[partner])};
        }
        return {};
    }

    // Where the part's origin goes, before it is turned.
    FzenPoint placeOf(const FzenCocGlyph& part, const FzenCocPoints* letter,
                      const FzenCocPoints& points, const Axes& axes) const {
        constexpr unsigned byOwnHeight = 8;
        const auto pixels = [](const FzenCocAxisScale& axis, std::int32_t design) {
            return static_cast<std::int32_t>(
                std::clamp<std::int64_t>(axis.toPixels(static_cast<std::int16_t>(design)),
                                         -FzenCocPoints::limit, FzenCocPoints::limit));
        };
        FzenPoint place =
            letter ? anchorOffset(*letter, points, axes)
                   : FzenPoint{pixels(axes.x, part.offset.x), pixels(axes.y, part.offset.y)};
        place.x += pixels(axes.x, adjustmentOf(part));
        // A part turned upside down about its origin is lifted back to the heights it had. With
        // the origin at 0, heights 100 to 700 become -700 to -100, and a move by 800 restores the
        // range. Without contours there would be no lowest or highest point to read.
        if ((part.partFlags & byOwnHeight) && points.contourCount) {
            const auto [bottom, top] = std::minmax_element(
                points.y + FzenCocPoints::firstOfContours, points.y + points.count);
            place.y = *bottom + *top - 2 * points.y[0];
        }
        // The inverse of a turn or a reflection is its transpose.
        const FzenCocMatrix turn =
            fzenCocOrientMatrix(part.partFlags & 7, {0x10000, 0, 0, 0x10000});
        // The contour writer moves first and turns afterwards, so the place is turned back here.
        // If the turn takes (x, y) to (-y, x), a place of (30, 0) becomes (0, -30), and the turn
        // returns it to (30, 0).
        return fzenCocMatrixApply({turn.xx, turn.yx, turn.xy, turn.yy}, place);
    }

    // `used` bytes of the part's data were its program's.
    void fzenCocPartOutline(const FzenCocGlyph& part, const FzenCocPoints& points,
                            std::uint64_t used, std::int32_t slant, const FzenCocOrient& orient) {
        // The segments follow the program directly in the same data.
        if (part.source == FzenCocGlyph::ownData)
            return fzenCocSegmentsDecode(points, part.data.from(used), *part.font, slant, orient,
                                         outline_);
        if (part.source != FzenCocGlyph::fromCompanion || !part.font->companion)
            throw FzenFailure{fzenCocErrorOutline};
        FzenCocGlyph lent{};
        // Declared before the lookup, so that the lent glyph is freed on each way out, including a
        // throw.
        const GlyphRelease release{context_, lent};
        fzenCocGlyphFind(context_, *part.font->companion, part.code, lent);
        if (lent.kind != FzenCocGlyph::simple)
            throw FzenFailure{fzenCocErrorOutline};
        // The lent data are segments from their first byte, and their indexes belong to the tables
        // of the font they came from, so `lent.font` is passed and not the part's.
        fzenCocSegmentsDecode(points, lent.data, *lent.font, slant, orient, outline_);
    }

    // `letter` has the points of the first part of a pair when this is the second.
    void makePart(const FzenCocGlyph& part, const FzenCocPoints* letter, FzenCocPoints& points) {
        if (part.kind != FzenCocGlyph::simple)
            throw FzenFailure{fzenCocErrorGlyph};
        const Axes axes = axesFor(*part.font);
        const std::int32_t slant = slantOnGrid(context_.size, part.font->zones.slant);
        const std::uint64_t used = fzenCocGlyphDecode(part, axes.x, axes.y, slant, points);
        // Merging comes before placing, because the place may depend on the lowest and highest
        // points.
        if (const std::int64_t tolerance = mergeTolerance())
            fzenCocMergePoints(points, tolerance);

        const unsigned orientation = part.partFlags & 7;
        const FzenPoint place = placeOf(part, letter, points, axes);
        // Point 0 is the part's origin: subtracting it puts the origin at `place` and makes turns
        // go about it.
        const FzenCocOrient orient{{place.x - points.x[0], place.y - points.y[0]},
                                   fzenCocOrientMatrix(orientation, matrixOf(part)),
                                   orientation >= 2 && orientation <= 5};
        if (part.font->collection->classCount != 0)
            fzenCocPartOutline(part, points, used, slant, orient);
        // The outline grows with each part, so this limits the whole glyph and stops at the first
        // part that exceeds it.
        if (outline_.pointCount() > font_.collection->maxPoints)
            throw FzenFailure{fzenCocErrorOutline};
    }

    FzenContext& context_;
    const FzenCocOpened& opened_;
    const FzenCocFont& font_;
    const FzenCocGlyph& glyph_;
    const FzenCocDerivation& slanting_;  // of the font, or of the base that it only scales
    FzenOwnOutline& outline_;
};

void fzenCocMakeGlyph(FzenContext& context, FzenFont& font, FzenGlyph& glyph) {
    FzenCocOpened& opened = *font.collection;
    // Declared before the outline and so destroyed after it; the advance is still read from the
    // glyph below.
    const GlyphRelease release{context, opened.glyph};
    FzenOwnOutline outline(context, glyph);
    Maker(context, opened, outline).make();
    setAdvance(context, font, opened.glyph.advance);
}

}  // namespace

// The entries that throw FzenFailure themselves return nothing and go through fzenGuarded, whose
// further template arguments are the parameters after the context and the font.
const FzenTechTable fzenCollectionTechnology = {
    .technology = fzenCollection,
    .enter = nullptr,
    .leave = nullptr,
    .open = fzenGuarded<fzenCocOpen>,
    .close = fzenCocClose,
    .setTransform = fzenCocSetTransform,
    .selectChar = fzenGuarded<fzenCocSelectChar, std::uint32_t>,
    .makeGlyph = fzenGuarded<fzenCocMakeGlyph, FzenGlyph&>,
    .glyphOutline = fzenOwnGlyphOutline,
    .glyphWidth = fzenCocGlyphWidth,
    .nameMatch = nullptr,
    .reselect = nullptr,
    .strikeFind = nullptr,
    .strikeDraw = nullptr,
    .spaceMake = spaceMake,
};
