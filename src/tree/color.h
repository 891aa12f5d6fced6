#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "bitmap/format.h"

class xamlStParse;
class xamlStWrite;
class xmlAttributes;
class xpsProfile;

// A colour of page markup: samples and the profile that gives them meaning. Copied by value; the
// profile part is not held.
struct xamlColor_t {
    xpsProfile* profile = nullptr;  // null counts as sRGB
    pntColor_t value;

    // Opaque, in the form of "#000000"; `srgb` is the package's built-in profile.
    static xamlColor_t black(xpsProfile* srgb);
    // "#RRGGBB" or "#AARRGGBB" and nothing else; the profile stays. False for any other text.
    bool parseHex(std::u16string_view text);
    // "#RRGGBB", "#AARRGGBB", "sc#..." and "ContextColor ...".
    static void ParseColor(xamlStParse& walker, std::u16string_view value, xamlColor_t& out);
    void writeAsAttribute(xamlStWrite& walker, xmlAttributes& attributes,
                          std::u16string_view name) const;

    uint32_t colorSpace() const;  // pntColorSpace

    // Profiles are not compared.
    static bool equals(const xamlColor_t& a, const xamlColor_t& b);
    // Samples, encoding and alpha of `from`; not the profile.
    void copyChannels(const xamlColor_t& from) { value = from.value; }
    // Between a (t = 0) and b (t = 1), in a's encoding and profile.
    static xamlColor_t interpolate(float t, const xamlColor_t& a, const xamlColor_t& b);
    // Multiplies the samples by alpha, once.
    void premultiply();

  private:
    using Channels = std::array<float, pntPlanesMax>;
    Channels _channelsAsFloat() const;
};
