#pragma once

#include <cstdint>

struct FzenContext;
struct FzenPsFont;

enum class FzenT1Mode { whole, width };

// Records the font's current glyph, a Type 1 charstring, in the context's outline, or stops as soon
// as its width is known. That width in font units, 16.16. Fails by throwing.
std::int32_t fzenT1Run(FzenContext& context, FzenPsFont& font, FzenT1Mode mode);
