/*
 * Turns colour text from markup into samples with a profile, and writes, compares, mixes and
 * premultiplies such colours. ParseColor picks one of three forms by its prefix: hexadecimal text
 * goes through parseHex to 8-bit samples, while "sc#" and "ContextColor" go through Components to
 * float samples. A context colour first finds its profile part, because the channel count comes
 * from there and decides how the numbers are read. The flags of a value tell which sample array
 * holds it, and the later operations branch on them.
 */
#include "tree/color.h"

#include <cfloat>
#include <cmath>
#include <cstring>

#include "bitmap/kernels/arithmetic.h"
#include "package/package.h"
#include "resource_parts/profile.h"
#include "tree/attributes.h"
#include "tree/walkers.h"

namespace {

// Hexadecimal colours keep their samples as blue, green, red.
constexpr uint16_t srgbFlags = pntColor8Bit | pntColorReversed;

// Gives -1 for a character that is no hexadecimal digit, so the sign must be tested before digits
// are combined.
int hexDigit(char16_t c) {
    if (c >= u'0' && c <= u'9')
        return c - u'0';
    const char16_t lower = cmnLower(c);
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}

// The number list behind "sc#" and behind a profile's name: one number a channel, or the alpha and
// then one a channel. Colours of a profile are cut to 0 to 1.
class Components {
  public:
    Components(xamlStParse& walker, std::u16string_view value, std::u16string_view list,
               bool context)
        : walker_(walker), value_(value), rest_(list), context_(context) {}

    // Reads up to one number more than there are channels, since only the count tells whether the
    // first is an alpha. With three channels, "0.5,1,0,0" gives alpha 0.5 and samples 1, 0, 0,
    // while "1,0,0" leaves the alpha as it was. `out.channels` must be set beforehand and be at
    // most pntPlanesMax, or `numbers` would overflow.
    void parse(pntColor_t& out) {
        float numbers[pntPlanesMax + 1];
        size_t count = 0;
        skipSpace();
        while (!rest_.empty() && count <= out.channels) {
            numbers[count] = component(count == out.channels);
            ++count;
            skipSpace();
            if (rest_.empty())
                break;
            // The alpha and every channel have been read, so whatever is left is an error, even a
            // comma.
            if (count > out.channels) {
                fail("%ls[%u]: Unexpected characters following last color component; val: %ls");
            } else if (rest_[0] != u',') {
                fail("%ls[%u]: Unexpected characters following component value; val: %ls");
            }
            rest_.remove_prefix(1);
            skipSpace();
        }
        if (count < out.channels) {
            walker_.fail(location,
                         "%ls[%u]: Could not parse expected number of color components; cnt: %u, "
                         "cmp: %u",
                         static_cast<uint32_t>(count), uint32_t{out.channels});
        }
        // True counts as 1 in the index below, which steps over the alpha.
        const bool hasAlpha = count > out.channels;
        if (hasAlpha)
            out.alpha = clamp(numbers[0]);
        for (uint32_t i = 0; i < out.channels; ++i)
            out.samplesFloat[i] = numbers[i + hasAlpha];
    }

  private:
    static constexpr const char* location = "xamlColor_t::_ParseComps";

    [[noreturn]] void fail(const char* format) { walker_.fail(location, format, value_); }
    // NaN fails both comparisons and becomes 0.
    static float clamp(float v) { return v > 1 ? 1.0f : v >= 0 ? v : 0.0f; }
    void skipSpace() {
        while (!rest_.empty() && cmnIsSpace(rest_[0]))
            rest_.remove_prefix(1);
    }
    // `isLast`: of a list that begins with the alpha.
    float component(bool isLast) {
        float number = 0;
        size_t used = 0;
        if (!xamlParseColorComponent(rest_, number, used)) {
            fail(isLast ? "%ls[%u]: Unable to parse color component; val: %ls"
                        : "%ls[%u]: Failed to parse color component; val: %ls");
        }
        rest_.remove_prefix(used);
        return context_ ? clamp(number) : number;
    }

    xamlStParse& walker_;
    // The whole text, kept for messages, while `rest_` shrinks as the list is read. Both are
    // views, so the text must outlive this object.
    std::u16string_view value_;
    std::u16string_view rest_;
    bool context_;
};

constexpr const char* parseLocation = "xamlColor_t::ParseColor";

// The profile part that a context colour names.
xpsProfile& findProfile(xamlStParse& walker, std::u16string_view uri) {
    cmnString name;
    try {
        name = walker.part.resolvePartUri(uri);
    } catch (const cmnException&) {
        // Replaces the resolver's exception with an event that cites the URI as the markup has it.
        walker.fail(parseLocation, "%ls[%u]: Failed to resolve profile part name; uri: %ls", uri);
    }
    opcPackage* package = walker.part.package();
    auto* profile =
        dynamic_cast<xpsProfile*>(package->parts.partGet(name.c_str(), opcKindProfile, package));
    // Null here also means a part that was found but is no xpsProfile, because the cast fails.
    if (!profile) {
        walker.fail(parseLocation, "%ls[%u]: Failed to find referenced profile part; uri: %ls",
                    name.view());
    }
    return *profile;
}

// A page must be related to the profile; a dictionary becomes so.
void countUse(xamlStParse& walker, xpsProfile& profile) {
    // Only the first use has to settle the relation. The count is raised last, so a failed
    // relation leaves it at 0 and the next colour meets the same check.
    if (profile.uses() == 0) {
        if (walker.pageMode) {
            walker.fail(parseLocation,
                        "%ls[%u]: Referenced profile does not have relation to page; uri: %ls",
                        profile.name());
        }
        if (!walker.part.relate(&profile)) {
            walker.fail(parseLocation,
                        "%ls[%u]: Failed to add profile relationship to dictionary; uri: %ls",
                        profile.name());
        }
    }
    profile.addUse();
}

void parseContext(xamlStParse& walker, std::u16string_view value, xamlColor_t& out) {
    // Steps over the 12 characters of "ContextColor", which ParseColor has already matched.
    std::u16string_view rest = value.substr(12);
    while (!rest.empty() && cmnIsSpace(rest[0]))
        rest.remove_prefix(1);
    size_t length = 0;
    // The URI ends at the first white space, and the number list is what follows.
    while (length < rest.size() && !cmnIsSpace(rest[length]))
        ++length;
    const std::u16string_view uri = rest.substr(0, length);
    if (uri.empty())
        walker.fail(parseLocation, "%ls[%u]: Missing profile part URI; val: %ls", value);

    xpsProfile& profile = findProfile(walker, uri);
    uint32_t channels = 0;
    if (!profile.componentCount(channels) || channels == 0) {
        walker.fail(parseLocation,
                    "%ls[%u]: Failed to retrieve component count for colorspace; uri: %ls", uri);
    }
    // Has to come before the numbers are read, as Components has room for pntPlanesMax channels
    // and one alpha.
    if (channels > pntPlanesMax) {
        walker.fail(parseLocation,
                    "%ls[%u]: Profile describes more color channels than supported; cnt: %u, "
                    "max: %u",
                    channels, pntPlanesMax);
    }
    // Follows the checks of the channel count, so a profile refused there gains neither a use nor
    // a relation to the dictionary.
    countUse(walker, profile);
    out.profile = &profile;
    out.value.flags = pntColorFloat;
    out.value.channels = static_cast<uint8_t>(channels);
    Components(walker, value, rest.substr(length), true).parse(out.value);
}

// A colour with neither the float nor the 16-bit flag has samples of one byte.
uint32_t sampleBytes(const pntColor_t& color) {
    return color.flags & pntColorFloat ? 4 : color.flags & pntColor16Bit ? 2 : 1;
}

}  // namespace

// Samples and alpha stay as a new xamlColor_t has them.
xamlColor_t xamlColor_t::black(xpsProfile* srgb) {
    xamlColor_t color;
    color.profile = srgb;
    color.value.channels = 3;
    color.value.flags = srgbFlags;
    return color;
}

// Checks all digits before it touches `value`, so a false answer leaves the colour unchanged.
// "#80FF0000" gives the bytes 128, 255, 0, 0: the alpha becomes 128/255, about 0.502, and the
// samples are stored as 0, 0, 255.
bool xamlColor_t::parseHex(std::u16string_view text) {
    if ((text.size() != 7 && text.size() != 9) || text[0] != u'#')
        return false;
    uint8_t bytes[4] = {};
    const size_t count = text.size() / 2;
    for (size_t i = 0; i < count; ++i) {
        const int high = hexDigit(text[1 + 2 * i]);
        const int low = hexDigit(text[2 + 2 * i]);
        if (high < 0 || low < 0)
            return false;
        bytes[i] = static_cast<uint8_t>(high * 16 + low);
    }
    // Steps over the alpha byte if there is one: the offset is 1 for four bytes and 0 for three.
    // With three, the alpha keeps its earlier value.
    const uint8_t* rgb = bytes + (count - 3);
    if (count == 4)
        value.alpha = static_cast<float>(bytes[0] * (1.0 / 255));
    value.samples[0] = rgb[2];
    value.samples[1] = rgb[1];
    value.samples[2] = rgb[0];
    value.channels = 3;
    value.flags = srgbFlags;
    return true;
}

// Fills a local colour and assigns it at the end, so a throw leaves `out` untouched.
void xamlColor_t::ParseColor(xamlStParse& walker, std::u16string_view value, xamlColor_t& out) {
    const std::u16string_view text = cmnTrim(value);
    xamlColor_t color;
    if (text.starts_with(u'#')) {
        if (!color.parseHex(text)) {
            walker.fail(parseLocation, "%ls[%u]: Unable to parse sRGB color from value; val: %ls",
                        value);
        }
        color.profile = xpsBuiltInProfile(walker.part.package(), pntSpaceSrgb);
    } else if (text.starts_with(u"sc#")) {
        // Flags and channel count come first, because Components takes the count from the value it
        // fills.
        color.value.flags = pntColorFloat;
        color.value.channels = 3;
        color.profile = xpsBuiltInProfile(walker.part.package(), pntSpaceScrgb);
        Components(walker, value, text.substr(3), false).parse(color.value);
    } else if (text.starts_with(u"ContextColor")) {
        parseContext(walker, text, color);
    } else {
        walker.fail(parseLocation, "%ls[%u]: Unrecognized color format; val: %ls", value);
    }
    out = color;
}

// A colour without a profile counts as sRGB.
uint32_t xamlColor_t::colorSpace() const {
    return profile ? profile->colorSpace() : uint32_t{pntSpaceSrgb};
}

// Channels beyond the colour's own stay 0. The order is that of the samples, so a colour flagged
// pntColorReversed comes out blue first.
xamlColor_t::Channels xamlColor_t::_channelsAsFloat() const {
    // Biased 16-bit samples have 0 at 4096 and 1 at 12288, which leaves room on both sides: sample
    // 0 means -0.5.
    const bool biased = (value.flags & pntColorBiased) || colorSpace() == pntSpaceScrgb;
    Channels channels{};
    for (uint32_t i = 0; i < value.channels; ++i) {
        if (value.flags & pntColorFloat)
            channels[i] = value.samplesFloat[i];
        else if (!(value.flags & pntColor16Bit))
            channels[i] = static_cast<float>(value.samples[i]) / 255.0f;
        else if (biased)
            channels[i] = (static_cast<float>(value.samples16[i]) - 4096.0f) / 8192.0f;
        else
            channels[i] = static_cast<float>(value.samples16[i]) / 65535.0f;
    }
    return channels;
}

// The colour space picks the form: 8-bit sRGB becomes hexadecimal, scRGB becomes "sc#", and the
// rest becomes "ContextColor". The decimal forms keep four places, so finer differences are lost.
void xamlColor_t::writeAsAttribute(xamlStWrite& walker, xmlAttributes& attributes,
                                   std::u16string_view name) const {
    if (walker.pageMode && profile)
        walker.countUse(profile);
    const Channels channels = _channelsAsFloat();
    // An alpha this close to 1 is left out of the first two forms; "ContextColor" has it in every
    // case.
    const bool opaque = std::fabs(value.alpha - 1.0f) < FLT_EPSILON;
    cmnString text;
    if (colorSpace() == pntSpaceSrgb && (value.flags & pntColor8Bit)) {
        const uint8_t* s = value.samples;
        const bool reversed = (value.flags & pntColorReversed) != 0;
        text.appendChar(u'#');
        if (!opaque)
            text.appendFormat("%02X", static_cast<uint32_t>(value.alpha * 255 + 0.5f));
        // Red goes first in the text, and reversed samples hold it at index 2.
        text.appendFormat("%02X%02X%02X", s[reversed ? 2 : 0], s[1], s[reversed ? 0 : 2]);
    } else if (colorSpace() == pntSpaceScrgb) {
        text.append(u"sc#");
        if (!opaque)
            text.appendFormat("%.4f,", value.alpha);
        text.appendFormat("%.4f,%.4f,%.4f", channels[0], channels[1], channels[2]);
    } else {
        text.appendFormat("ContextColor %ls %.4f", profile ? profile->name() : u"", value.alpha);
        for (uint32_t i = 0; i < value.channels; ++i)
            text.appendFormat(",%.4f", channels[i]);
    }
    attributes.add(name, nullptr, text, true);
}

// Flags and channel counts must agree first, since they decide how the samples are read. The same
// colour in 8 bits and in float is therefore unequal. The profiles are not compared.
bool xamlColor_t::equals(const xamlColor_t& a, const xamlColor_t& b) {
    const pntColor_t& x = a.value;
    const pntColor_t& y = b.value;
    if (x.channels != y.channels || x.flags != y.flags ||
        !(std::fabs(x.alpha - y.alpha) <= FLT_EPSILON)) {
        return false;
    }
    // Integer samples must match exactly; three channels of 16 bits are 6 bytes.
    if (!(x.flags & pntColorFloat))
        return std::memcmp(x.samples, y.samples, x.channels * sampleBytes(x)) == 0;
    // The negated test makes a NaN sample unequal to everything, itself included.
    for (uint32_t i = 0; i < x.channels; ++i)
        if (!(std::fabs(x.samplesFloat[i] - y.samplesFloat[i]) <= FLT_EPSILON))
            return false;
    return true;
}

// Profile, flags and channel count come from `a`, and the samples of `b` are read by those flags,
// so both colours must have the same format.
xamlColor_t xamlColor_t::interpolate(float t, const xamlColor_t& a, const xamlColor_t& b) {
    xamlColor_t out = a;
    pntColor_t& v = out.value;
    // The difference is signed, so falling values work too, and its scaled part is cut toward
    // `from`: at t = 0.25, 10 to 20 gives 12 and 20 to 10 gives 18.
    const auto between = [t](auto from, auto to) {
        return static_cast<decltype(from)>(
            from + static_cast<int32_t>(static_cast<float>(int32_t{to} - int32_t{from}) * t));
    };
    v.alpha = a.value.alpha + (b.value.alpha - a.value.alpha) * t;
    for (uint32_t i = 0; i < v.channels; ++i) {
        if (v.flags & pntColorFloat) {
            const float from = a.value.samplesFloat[i];
            v.samplesFloat[i] = from + (b.value.samplesFloat[i] - from) * t;
        } else if (v.flags & pntColor16Bit) {
            v.samples16[i] = between(a.value.samples16[i], b.value.samples16[i]);
        } else {
            v.samples[i] = between(a.value.samples[i], b.value.samples[i]);
        }
    }
    return out;
}

void xamlColor_t::premultiply() {
    pntColor_t& v = value;
    // The flag keeps a second call from multiplying the samples again. The alpha itself is not
    // changed.
    if (v.flags & pntColorPremultiplied)
        return;
    v.flags |= pntColorPremultiplied;
    const uint32_t alpha8 = static_cast<uint32_t>(v.alpha * 255 + 0.5f);
    // Unsigned 32 bits are needed here: 65535 * 65535 still fits them but would overflow a signed
    // int.
    const uint32_t alpha16 = static_cast<uint32_t>(v.alpha * 65535 + 0.5f);
    const bool biased = (v.flags & pntColorBiased) || colorSpace() == pntSpaceScrgb;
    for (uint32_t i = 0; i < v.channels; ++i) {
        if (v.flags & pntColorFloat) {
            v.samplesFloat[i] *= v.alpha;
        } else if (v.flags & pntColor16Bit) {
            // A biased sample must lose its offset before scaling and get it back after, or its
            // zero would move. With alpha 0.5, 12288 gives 8192 * 0.5 + 4096.5, cut to 8192, which
            // means 0.5.
            v.samples16[i] =
                biased ? static_cast<uint16_t>(
                             (static_cast<float>(v.samples16[i]) - 4096.0f) * v.alpha + 4096.5f)
                       : static_cast<uint16_t>(div65535(v.samples16[i] * alpha16));
        } else {
            v.samples[i] = static_cast<uint8_t>(div255(v.samples[i] * alpha8));
        }
    }
}
