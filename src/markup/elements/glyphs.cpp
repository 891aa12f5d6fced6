#include "markup/elements/glyphs.h"

#include "tree/attributes.h"
#include "xps/parts/font.h"

xamlGlyphs::xamlGlyphs(const xamlGlyphsRun& run, cmnRef<xamlBrush> fill,
                       xamlVisualProperties properties)
    : xamlVisualOf(xamlKindGlyphs, std::move(properties)),
      font_(run.font),
      face_(run.face),
      emSize_(run.emSize),
      origin_(run.origin),
      style_(run.style),
      sideways_(run.sideways),
      text_(run.text) {
    this->fill() = std::move(fill);
    font_->addRef();
}

xamlGlyphs::xamlGlyphs(const xamlGlyphs& other)
    : xamlVisualOf(other),
      font_(other.font_),
      face_(other.face_),
      emSize_(other.emSize_),
      origin_(other.origin_),
      style_(other.style_),
      sideways_(other.sideways_),
      text_(other.text_) {
    font_->addRef();
}

xamlGlyphs::xamlGlyphs(const xamlGlyphs& other, xamlStClone& walker)
    : xamlVisualOf(other, walker, "xamlGlyphs::xamlGlyphs"),
      font_(other.font_),
      face_(other.face_),
      emSize_(other.emSize_),
      origin_(other.origin_),
      style_(other.style_),
      sideways_(other.sideways_),
      text_(other.text_) {
    font_->addRef();
}

xamlGlyphs::~xamlGlyphs() {
    font_->release();
}

cmnRef<xamlGlyphs> xamlGlyphs::Parse(xamlStParse& walker, const xmlAttributes&, bool) {
    walker.fail("xamlGlyphs::Parse", "%ls[%u]: Text cannot be read yet");
}

uint32_t xamlGlyphs::computeFeatureBits() {
    const uint32_t bits = visualFeatureBits() | xamlFeatureText;
    return has(xamlOverlay) ? bits : bits | xamlFeatureAppContent;
}

void xamlGlyphs::draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap&) {
    throw cmnException("xamlGlyphs::draw", "Text cannot be drawn yet");
}

bool xamlGlyphs::writeAttributes(xamlStWrite&) {
    return false;
}
