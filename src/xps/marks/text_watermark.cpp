// The mark is as large as the ink of its text, by the boxes that the font gives for its glyphs and
// what slanting, emboldening and the outline's pen add to them. That box is turned; the box around
// the turned one is what gets placed on the page, or repeated over it.
#include "xps/marks/text_watermark.h"

#include <cmath>
#include <numbers>

#include "config/config.h"
#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "platform/utf.h"
#include "tree/vector.h"
#include "xps/package.h"
#include "xps/page.h"

namespace {

constexpr ptWord fontName = ptPrivate(u"Font");
constexpr std::u16string_view usualFamily = u"Serif";
constexpr int32_t usualPoints = 24;
constexpr float outlinePen = 1;

// What a glyph covers, in ems from the pen, y downwards. `slant` is the tangent of its angle.
cmnRect inkOf(const cmnOtf& font, uint32_t glyph, bool sideways, float slant) {
    const cmnRect upwards = font.glyphBox(glyph);
    cmnRect box{upwards.x0, -upwards.y0, upwards.x1, -upwards.y1};
    cmnMatrix placed;
    if (sideways)
        placed.set(0, -1, 1, 0, font.originY(glyph, true) / font.unitsPerEm(),
                   font.originX(glyph, true, false) / font.unitsPerEm());
    // Negative because y runs downwards: with a tangent of 0.25, a point 0.8 em above the baseline
    // has y -0.8 and moves 0.2 em to the right.
    placed.multiply({1, 0, -slant, 1, 0, 0});
    placed.transformRect(&box);
    return box;
}

}  // namespace

const ptOptions& ptPageWatermarkText::options() {
    // parameter() takes an index, so the order here must be that of the base's Parameter followed
    // by this class's own: OriginWidth is 0, FontSize 2, Italic 10.
    static constexpr ptOptionParameter parameters[] = {
        optional(ptKeyword(u"OriginWidth")),
        optional(ptKeyword(u"OriginHeight")),
        optional(ptKeyword(u"FontSize")),
        optional(ptKeyword(u"Angle")),
        optional(ptKeyword(u"FontColor"), ptString),
        optional(ptKeyword(u"Transparency")),
        optional(ptKeyword(u"Text"), ptString),
        optional(fontName, ptString),
        optional(ptPrivate(u"Outline")),
        optional(ptPrivate(u"Bold")),
        optional(ptPrivate(u"Italic")),
    };
    static_assert(std::size(parameters) <= ptChoice::maxParameters);
    static const ptOptions table{.names = {&option, 1}, .parameters = parameters};
    return table;
}

ptPageWatermarkText::ptPageWatermarkText(const ptNode& feature)
    : ptPageWatermark(options(), fontName, feature), color_(xamlColor_t::black(nullptr)) {
    if (parameter(FontColor) && !color_.parseHex(cmnTrim(parameter(FontColor).string())))
        throw ptException(ptMalformed);
}

void ptPageWatermarkText::prepare(xpsMarkSources& sources) {
    // Without font data font_ stays null and draw does nothing, so the size isn't looked at
    // either. A family name alone never gets a font.
    if (embedded().text().empty())
        return;
    if (parameter(FontSize).integer() < 0)
        throw ptException(ptMalformed);
    const std::u16string_view family = parameter(Font).string();
    font_ = &sources.font(family.empty() ? usualFamily : family, embedded());
    color_.profile = xpsBuiltInProfile(font_->part->package(), pntSpaceSrgb);
}

// Degrees, clockwise.
float ptPageWatermarkText::rotation() const noexcept {
    // The ticket counts the other way round: 90 becomes 270, and -45 becomes 45. The subtraction
    // is done in 64 bits because 360 less the lowest 32-bit integer would overflow.
    return static_cast<float>((360 - int64_t{parameter(Angle).integer()}) % 360);
}

// Both measure and addRuns start from this run, so the size and style that are measured are those
// that are drawn.
xamlGlyphsRun ptPageWatermarkText::runOf(const cfgBase& configuration) const {
    const int32_t points = parameter(FontSize).integer();
    xamlGlyphsRun run;
    run.font = font_->part.get();
    // From points to 1/96 inch: the usual 24 points make 32. Zero also means the usual size;
    // prepare has turned negative sizes away.
    run.emSize = static_cast<float>(points > 0 ? points : usualPoints) * 96 / 72;
    run.style = isOn(Bold) ? (isOn(Italic) ? xamlStyleBoldItalic : xamlStyleBold)
                           : (isOn(Italic) ? xamlStyleItalic : xamlStyleNone);
    // Families for vertical text are named so.
    run.sideways =
        configuration.splitTextWatermarksEnabled() && parameter(Font).string().starts_with(u'@');
    return run;
}

// Walks the text with a pen that starts at 0, joins the boxes of the glyphs into the ink, and
// notes where each inked character stands, for addRuns to set them one by one. The noted pieces
// are views of the parameter's text, not copies, so the result must not outlive it.
ptPageWatermarkText::Line ptPageWatermarkText::measure(const cfgBase& configuration) const {
    const cmnOtf& font = font_->metrics;
    const xamlGlyphsRun run = runOf(configuration);
    const float degrees = isOn(Italic) ? configuration.italicSimulationShearDegrees() : 0;
    const float slant = std::tan(degrees * std::numbers::pi_v<float> / 180);
    // A percentage of the em: 2 per cent of an em of 32 is 0.64. An outlined text gets none, as
    // its pen widens the ink instead.
    const float bolder = isOn(Bold) && !isOn(Outline)
                             ? configuration.boldSimulationEmPercent() * 0.01f * run.emSize
                             : 0;
    // Characters that are set one by one keep the places that they have without emboldening.
    const float wider = configuration.splitTextWatermarksEnabled() ? 0 : bolder;

    Line line;
    const std::u16string_view text = parameter(Text).string();
    float pen = 0;
    // The loop has no step of its own: decoding moves `at` past the character, which may take two
    // UTF-16 units. From `begin` to `at` is then just that character.
    for (const char16_t *at = text.data(), *end = at + text.size(); at != end;) {
        const char16_t* const begin = at;
        const uint16_t glyph = font.charToGlyph(platformDecodeCharacter(at, end));
        if (font.hasGlyph(glyph)) {
            cmnRect box = inkOf(font, glyph, run.sideways, slant);
            cmnMatrix(run.emSize, 0, 0, run.emSize, pen, 0).transformRect(&box);
            line.ink = cmnRectUnion(line.ink, box);
            line.inked.push_back({{begin, at}, pen});
        }
        // Done for characters without a glyph box too, so that a gap in the ink keeps its width.
        pen += font.advance(glyph, false, false) / font.unitsPerEm() * run.emSize + wider;
    }
    // Only real ink grows. Inflating an empty box could give it an area, and draw relies on its
    // having none to leave such a text out.
    if (!line.inked.empty())
        line.ink = cmnRectInflate(line.ink, isOn(Outline) ? outlinePen : bolder);
    return line;
}

// The ink's upper left corner comes to 0, 0, and then under the transform.
void ptPageWatermarkText::addRuns(xamlCanvas& canvas, const cfgBase& configuration,
                                  const Line& line, const cmnMatrix& transform) const {
    const float opacity = opacityOf(parameter(Transparency).integer());
    xamlGlyphsRun run = runOf(configuration);
    const auto add = [&](std::u16string_view text, float pen) {
        run.text = text;
        // If the ink begins at x -1 and y -20, a run with its pen at 0 gets the origin 1, 20.
        run.origin = {pen - line.ink.x0, -line.ink.y0};
        canvas.appendChild(
            isOn(Outline)
                ? xamlFactory::makeGlyphsStroked(run, color_, outlinePen, opacity, transform)
                : xamlFactory::makeGlyphsWithColor(run, color_, opacity, transform));
    };
    // As one run, the text is left to the renderer's own advances. Set one by one, each inked
    // character gets the pen that measure found, and those without ink are left out.
    if (!configuration.splitTextWatermarksEnabled())
        return add(parameter(Text).string(), 0);
    for (const Line::Character& character : line.inked)
        add(character.text, character.pen);
}

void ptPageWatermarkText::draw(xpsPage& page, ptTicket* ticket, const cmnRect& area) const {
    if (!font_)
        return;
    // Charged before measure walks the text, and by UTF-16 units, so a long text counts even when
    // it turns out to have no ink.
    cmnMeter::charge(cmnCost::glyph, parameter(Text).string().size());
    const cfgBase& configuration = *page.package()->configuration;
    const Line line = measure(configuration);
    if (!xpsHasArea(line.ink))
        return;
    cmnMatrix turn;
    turn.rotate(rotation());
    // Ink of 100 by 20 turned by 90 degrees covers x from -20 to 0 and y from 0 to 100. The
    // translation by 20, 0 brings its corner back to 0, 0, and the size to be placed is 20 by 100.
    cmnRect box{0, 0, cmnRectWidth(line.ink), cmnRectHeight(line.ink)};
    turn.transformRect(&box);
    turn.translate(-box.x0, -box.y0);
    const cmnVec2 size{cmnRectWidth(box), cmnRectHeight(box)};
    const cmnVec2 media = page.mediaSize(ticket, true);
    const cmnRect target = place(media, area, size);
    if (!xpsHasArea(target))
        return;

    if (placement() != ptPlaceTiled) {
        const cmnRect printable = page.printableArea(ticket);
        // The clip is in the canvas's own coordinates, which begin at the target's corner: with
        // the printable area from x 20 and the target at x 50, it begins at -30.
        const cmnRect clip{printable.x0 - target.x0, printable.y0 - target.y0,
                           printable.x1 - target.x0, printable.y1 - target.y0};
        const cmnRef<xamlCanvas> canvas =
            xamlFactory::makeCanvas({1, 0, 0, 1, target.x0, target.y0},
                                    configuration.wmZoomClipEnabled() ? &clip : nullptr);
        addRuns(*canvas, configuration, line, turn);
        return insert(page, canvas);
    }
    const cmnRef<xamlCanvas> tile = xamlFactory::makeCanvas();
    addRuns(*tile, configuration, line, turn);
    // The view box and the target have the same size, so the tile isn't scaled. The target's
    // corner fixes where the pattern starts, and the rectangle below spreads it over the whole
    // page, not just the printable area.
    const cmnRef<xamlVisualBrush> brush =
        xamlFactory::makeVisualBrush({0, 0, size.x, size.y}, target, xamlTilePlain);
    brush->visual = cmnRef<xamlElement>(tile);
    insert(page, xamlFactory::makeRectPathWithBrushes({0, 0, media.x, media.y}, brush, nullptr, 0));
}
