#include "fonts/postscript/charstring.h"

#include "fonts/core/context.h"
#include "fonts/postscript/font.h"

namespace {

// A glyph of the largest fonts takes a few thousand.
constexpr std::int32_t usualOperators = 50'000;

}  // namespace

FzenPsRun::FzenPsRun(FzenContext& context, FzenPsFont& font)
    : context(context),
      font(font),
      outline(context.postscript->outline),
      allowance(font.work, usualOperators, workLeft) {
    fzenPsBeginGlyph(context, outline);
}

FzenPsCode FzenPsRun::open(const FzenPsBytes& bytes, std::uint16_t error) {
    FzenPsCode code(bytes, error);
    if (font.values.isEncrypted) {
        charge(font.values.lenIV / 8);
        code.decrypt(font.values.lenIV);
    }
    return code;
}
