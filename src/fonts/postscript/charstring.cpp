/*
 * Starts a glyph in the context's shared outline and opens byte strings for reading, charging
 * their work first.
 */
#include "fonts/postscript/charstring.h"

#include "fonts/core/context.h"
#include "fonts/postscript/font.h"

FzenPsRun::FzenPsRun(FzenContext& context, FzenPsFont& font)
    : context(context), font(font), outline(context.postscript->outline) {
    fzenPsBeginGlyph(context, outline);
}

FzenPsCode FzenPsRun::open(const FzenPsBytes& bytes, std::uint16_t error) {
    charge(fzenCost::charString +
           bytes.size *
               (font.values.isEncrypted ? fzenCost::encryptedByte : fzenCost::charStringByte));
    FzenPsCode code(bytes, error);
    // Uses up the lenIV leading bytes at once, so a string shorter than that fails here already.
    if (font.values.isEncrypted)
        code.decrypt(font.values.lenIV);
    return code;
}
