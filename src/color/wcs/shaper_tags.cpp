// Fractions are cut off, and what is out of a tag's range becomes the nearest value in it.
#include "color/wcs/shaper_tags.h"

#include "color/core/numbers.h"
#include "color/profiles/icc.h"

// 1.0 becomes 65536, and 0.01, which is 655.36, becomes 655.
int32_t CmmFixedOf(double value) {
    return CmmToInteger<int32_t>(value * 65536);
}

CmmCurveTag CmmCurveTagOf(const std::function<double(double)>& curve) {
    constexpr int kSteps = 1024;
    CmmCurveTag tag;
    // Both ends are included, hence one entry more than steps, and entry 512 is exactly the value
    // at 0.5.
    for (int i = 0; i <= kSteps; i++)
        tag.entries.push_back(CmmToInteger<uint16_t>(curve(double(i) / kSteps) * 65535));
    return tag;
}

CmmStatus CmmShaperTagsSet(CmmProfile& profile, size_t channel, const CmmTriple& colorant,
                           const CmmTagType& curve) {
    constexpr uint32_t kColorants[] = {CmmSignature("rXYZ"), CmmSignature("gXYZ"),
                                       CmmSignature("bXYZ")};
    constexpr uint32_t kCurves[] = {CmmSignature("rTRC"), CmmSignature("gTRC"),
                                    CmmSignature("bTRC")};
    CmmXyzTag tag;
    // 127.5 in the encoding stands for 1.0, so 63.75 is stored as 0.5, or 32768.
    for (size_t c = 0; c < 3; c++)
        tag.xyz[c] = CmmFixedOf(colorant[c] / 127.5);
    // The channel indexes both arrays unchecked and must be 0 to 2. If the curve fails, the
    // colorant stays set.
    CMM_TRY(CmmProfileTagSet(profile, kColorants[channel], CmmTagTypeWrite(tag)));
    return CmmProfileTagSet(profile, kCurves[channel], CmmTagTypeWrite(curve));
}
