#pragma once

#include <cstdint>
#include <string_view>

// The encodings and charsets that CFF fonts may name in place of bringing their own. Names are
// numbers of the standard strings.

enum FzenCffEncoding { fzenCffStandardEncoding, fzenCffExpertEncoding };
enum FzenCffCharset { fzenCffIsoAdobe, fzenCffExpert, fzenCffExpertSubset };

// The name for a character code; 0 when the encoding has none.
std::uint16_t fzenCffEncodedName(FzenCffEncoding encoding, std::uint32_t code);

// The glyph with the name; 0 when the charset has none.
std::uint32_t fzenCffCharsetGlyph(FzenCffCharset charset, std::uint32_t name);

// The glyph name that StandardEncoding gives a code, as text; empty when it gives none.
std::string_view fzenPsStandardName(std::int32_t code);
