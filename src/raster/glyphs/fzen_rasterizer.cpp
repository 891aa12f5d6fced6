#include "raster/glyphs/fzen_rasterizer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "bitmap/output.h"
#include "config/config.h"
#include "fonts/core/technology.h"
#include "fonts/postscript/technology.h"
#include "fonts/truetype/errors.h"
#include "fonts/truetype/technology.h"
#include "foundation/failure.h"
#include "foundation/meter.h"
#include "foundation/numbers.h"
#include "raster/glyphs/font_memory.h"

// The engine reads fonts in place, so it has to forget one whose memory goes. It draws small glyphs
// as bitmaps and keeps them; large ones it gives as outlines, which are filled like any shape.

namespace {

constexpr char activating[] = "pntFontRipFzen::activate";

void check(uint16_t error, const char* location, const char* format) {
    if (error)
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, location, format, error);
}

// Number as a fixed-point one with `bits` fraction bits.
int32_t fixed(float value, int bits) {
    return cmnRoundToInt(std::ldexp(static_cast<double>(value), bits));
}

// The engine counts in fractions of a pixel. Outlines, which are still going to be transformed, are
// asked for at a size of 2048 pixels or more.
constexpr int outlineExponent = 11;

// By which power of two a strike's characters are made larger than it says.
int magnificationOf(const pntFontStrike& strike) {
    return strike.kind.outlines ? outlineExponent - std::ilogb(strike.size) : 0;
}

// Letters several times as high as wide, or as wide as high. What the programs of fonts do for the
// few pixels of the one side tears the other.
bool isSqueezed(const cmnMatrix& m) {
    const float along = std::hypot(m.m11, m.m12), up = std::hypot(m.m21, m.m22);
    return !m.identity && std::max(along, up) > 3 * std::min(along, up);
}

// Size and transform. The engine only sees their product; the matrix's largest number is brought
// near 1 so that neither loses precision.
void setTransform(FzenFontRequest& request, const pntFontStrike& strike) {
    const cmnMatrix& m = strike.matrix();
    // y points upwards in the engine.
    const float numbers[4] = {m.identity ? 1 : m.m11, m.identity ? 0 : -m.m12,
                              m.identity ? 0 : -m.m21, m.identity ? 1 : m.m22};
    float largest = 0;
    for (const float number : numbers)
        largest = std::max(largest, std::fabs(number));
    const int exponent = std::ilogb(largest);
    for (int i = 0; i < 4; ++i)
        request.matrix[i] = fixed(numbers[i], 16 - exponent);
    request.matrixFractionBits = 16;

    const float size = std::ldexp(strike.size, exponent + magnificationOf(strike));
    // Beyond 16384 pixels there are fewer fraction bits than 16.
    const int bits = std::clamp(30 - std::ilogb(size) - 1, 0, 16);
    request.sizeX = request.sizeY = fixed(size, bits);
    request.sizeFractionBits = static_cast<uint16_t>(bits);
}

FzenFontRequest fzenRequest(const pntFontStrike& strike) {
    const cmnOtf& otf = strike.face.otf;
    const pntFont& font = strike.face.font;
    FzenFontRequest request{};
    request.fontData = font.data();
    request.fontDataSize = font.size();
    request.transformForm = 2;
    setTransform(request, strike);
    request.scaleX = request.scaleY = 0x10000;
    if (strike.isBold())
        request.outlineParam =
            static_cast<uint16_t>((strike.simulation.embolden * 32767 + 1) * 0.5f);
    request.symbolSet = fzenSymbolSetGlyphs;
    const bool large = strike.isLarge();
    request.typeBits =
        static_cast<uint16_t>(fzenTrueType | fzenTypeInMemory | fzenTypeNonZero | fzenTypeRescale |
                              (strike.kind.outlines ? fzenKindCubic
                               : large              ? fzenKindPolyline
                                                    : fzenKindBitmap));
    // Emboldening moves edges outwards, and so has to know which side is out.
    if (strike.isBold() || (otf.mayTurnContours() && !large))
        request.flags |= fzenFlagContourSense;
    if (strike.kind.outlines || isSqueezed(strike.matrix()))
        request.flags |= fzenFlagUnhinted;
    request.faceIndex = static_cast<uint16_t>(otf.isCollection() ? otf.faceIndex() : 0);
    return request;
}

}  // namespace

pntFontRipFzen::pntFontRipFzen(pntMemMgr& manager, const cfgBase& configuration, pntOut* output)
    : pntFontRip(manager, configuration),
      output_(output),
      usualEmbolden_(configuration.boldSimulationEmPercent()) {}

pntFontRip::Simulation pntFontRipFzen::simulation() const {
    float percent = usualEmbolden_;
    if (output_)
        output_->getOverstrike(percent);
    Simulation simulation = simulation_;
    simulation.embolden = percent > 0 ? std::min(percent, 100.0f) * 0.01f : 0;
    simulation.emboldenOffsetX = -0.5f * simulation.embolden;
    simulation.emboldenOffsetY = 0.5f * simulation.embolden;
    return simulation;
}

void pntFontRipFzen::fzenEnter() {
    static constexpr char location[] = "pntFontRipFzen::fzenEnter";
    check(fzenInit(context_), location, "fonts initialization failed; err: %d");
    // Each letter is asked for when the page is measured and again for every band.
    context_.memory.budgets[static_cast<int>(FzenBudget::characters)].remaining = 4 << 20;
    context_.meter.spend = [](void*, uint64_t steps) { return cmnMeter::spend(steps); };
    fzenTechnologyAdd(context_, fzenTrueTypeTechnology);
    fzenTechnologyAdd(context_, fzenPostScriptTechnology);
    check(::fzenEnter(context_), location, "fonts enter failed; err: %d");
    entered_ = true;
}

void pntFontRipFzen::exit() {
    if (!entered_)
        return;
    fzenCachePurge(context_);
    fzenScratchRelease(context_);
    fzenFontsRelease(context_);
    fzenFontListRelease(context_);
    entered_ = false;
}

void pntFontRipFzen::memoryReleased(pntMemBlk& block) {
    deactivate();
    if (!entered_)
        return;
    FzenFontRequest request{};
    request.fontData = block.data();
    fzenFontForget(context_, request);
}

void pntFontRipFzen::activate(const pntFontStrike& strike) {
    request_ = fzenRequest(strike);
    if (!entered_)
        fzenEnter();
    outlineGlyph_.magnification = magnificationOf(strike);
    selected_ = false;
    check(fzenFontSelect(context_, request_), activating, "font select failed; err: %d");
    selected_ = true;
}

// What can't be had as a bitmap is asked for as an outline, and what a broken program of the font
// spoils without the programs.
uint16_t pntFontRipFzen::makeCharacter(FzenFontRequest& request, uint16_t glyph,
                                       FzenChar*& character) {
    for (;;) {
        if (!selected_) {
            if (const uint16_t error = fzenFontSelect(context_, request))
                return error;
        }
        const uint16_t error = fzenCharGet(context_, glyph, character, 0);
        if (context_.memory.refused)
            return error;  // another way would only hide the shortage
        const bool limit = error == fzenErrorNoBitmapMemory || error == fzenErrorTooLarge ||
                           error == fzenErrorScale;
        if (limit && fzenOutputKind(request) == fzenKindBitmap)
            request.typeBits |= fzenKindPolyline;
        else if (error == fzenTtErrorProgram && !(request.flags & fzenFlagUnhinted))
            request.flags |= fzenFlagUnhinted;
        else
            return error;
        selected_ = false;
    }
}

pntFontGlyph* pntFontRipFzen::makeGlyph(const pntFontStrike& strike, uint16_t glyph) {
    const cmnOtf& otf = strike.face.otf;
    // Where TrueType fonts have no outline, they may have a bitmap.
    if (otf.hasTrueTypeOutlines() ? glyph >= otf.glyphCount() : !otf.hasGlyph(glyph))
        return nullptr;
    FzenFontRequest request = request_;
    FzenChar* character = nullptr;
    const uint16_t error = makeCharacter(request, glyph, character);
    if (error == fzenErrorBlank)
        return nullptr;
    if (error == fzenErrorStopped)
        cmnMeter::charge(0);  // throws the reason
    if (error || !character) {
        // Not damaged, nor too large for the engine: the page would lose what is good.
        if (context_.memory.refused)
            throw std::bad_alloc();
        return leaveOut(strike, "pntFontRipFzen::getGlyph", error);
    }
    if (fzenOutputKind(request) == fzenKindBitmap) {
        bitmapGlyph_.left = character->originX / 16.0;
        bitmapGlyph_.top = -character->originY / 16.0;
        bitmapGlyph_.width = character->width;
        bitmapGlyph_.height = character->rows;
        bitmapGlyph_.bits = character->data();
        bitmapGlyph_.bytesPerRow = character->bytesPerRow;
        return &bitmapGlyph_;
    }
    outlineGlyph_.character = character;
    return &outlineGlyph_;
}

bool pntFontGlyphFzenOtl::writeGeom(cmnVec2 origin, xamlShape& shape) {
    const FzenPoint* points = character->points();
    const uint8_t* segments = character->segments();
    const float unit = std::ldexp(1.0f, character->unitExponent - magnification);
    const auto next = [&] {
        const FzenPoint point = *points++;
        return cmnVec2{static_cast<float>(point.x) * unit, static_cast<float>(point.y) * -unit};
    };
    pntContourWriter writer(shape, origin);
    for (uint32_t i = 0; i < character->segmentCount; ++i) {
        const cmnVec2 first = next();
        switch (segments[i]) {
            case fzenSegmentMove:
                writer.begin(first);
                break;
            case fzenSegmentLine:
                writer.add(xamlSegmentLine, {first});
                break;
            case fzenSegmentQuad:
                writer.add(xamlSegmentQuadratic, {first, next()});
                break;
            case fzenSegmentCubic: {
                const cmnVec2 second = next();
                writer.add(xamlSegmentBezier, {first, second, next()});
                break;
            }
        }
    }
    return true;
}
