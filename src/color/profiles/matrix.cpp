// XYZ values: 127.5 is 1.0.
#include "color/profiles/matrix.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "color/profiles/icc.h"
#include "color/science/spaces.h"

namespace {

// The black of the perceptual reference medium of version 4.
constexpr std::array<float, 3> kReferenceBlack{0.4280175f, 0.4435725f, 0.3657975f};

// Reads the first three numbers of an 'XYZ ' tag.
CmmStatus readXyz(const CmmProfile& profile, uint32_t signature, std::array<float, 3>& xyz) {
    // The tag is looked up here, so callers for which it is optional ask for it first; otherwise
    // its absence would reach them as a failure.
    const CmmTagEntry* tag = CmmProfileTagFind(profile, signature);
    if (!tag)
        return CMM_TAG_MISSING;
    std::vector<uint8_t> data;
    CMM_TRY(CmmProfileTagRead(profile, *tag, data));
    // Eight bytes of type and reserve, then three numbers of four bytes.
    if (data.size() < 20)
        return CMM_READ_FAILED;
    // Signed 15.16 fixed point: 0x00010000 is 1.0 and becomes 127.5.
    for (size_t i = 0; i < 3; i++)
        xyz[i] = float(int32_t(CmmBigEndian32(&data[8 + 4 * i]))) / 65536.0f * 127.5f;
    return CMM_OK;
}

// Appends a conversion with three floats as its parameters.
void addXyzStage(CmmObjectList& pipeline, CmmStageFunction function,
                 const std::array<float, 3>& xyz) {
    pipeline.append(CmmParamStageCreate(function, 3, 3, xyz.data(), sizeof xyz));
}

// The parameter of these two is the signature of the PCS.
bool isXyz(const void* pcs) {
    return *static_cast<const uint32_t*>(pcs) == CmmSignature("XYZ ");
}

void CmmGrayToPcs(const float* in, float* out, const void* pcs) {
    const std::array<float, 3> lab = {in[0], 128.0f, 128.0f};
    // Full grey, 255, gives exactly D50, and less gives the same proportion of it. In Lab the
    // value is taken as the lightness, with a and b neutral.
    for (size_t c = 0; c < 3; c++)
        out[c] = isXyz(pcs) ? in[0] * CMM_D50[c] / 255.0f : lab[c];
}

void CmmPcsToGray(const float* in, float* out, const void* pcs) {
    // Only the luminance counts: a Y of 127.5 becomes 255. From Lab it is the lightness.
    out[0] = isXyz(pcs) ? in[1] * 255.0f / 127.5f : in[0];
}

}  // namespace

CmmStatus CmmTrcStagesAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                          CmmDirection direction, uint32_t channels) {
    static constexpr uint32_t kGray[] = {CmmSignature("kTRC")};
    static constexpr uint32_t kColors[] = {CmmSignature("rTRC"), CmmSignature("gTRC"),
                                           CmmSignature("bTRC")};
    // Channels must be 1 or 3, as there are names for no more. All curves are read before anything
    // is appended, so a bad third curve leaves the pipeline untouched.
    std::vector<CmmStagePtr> curves(channels);
    for (size_t c = 0; c < curves.size(); c++) {
        const CmmTagEntry* tag = CmmProfileTagFind(profile, channels == 1 ? kGray[c] : kColors[c]);
        if (!tag)
            return CMM_TAG_MISSING;
        std::vector<uint8_t> data;
        CMM_TRY(CmmProfileTagRead(profile, *tag, data));
        CmmMemStream stream{std::span<const uint8_t>(data)};
        CMM_TRY(CmmCurveRead(curves[c], stream, direction));
    }
    if (channels == 1) {
        pipeline.append(curves[0]);
        return CMM_OK;
    }
    // Three curves go in as one nested list, one curve to a channel; a grey curve needs no list.
    const auto set = std::make_shared<CmmObjectList>(true);
    set->append(curves);
    pipeline.append(set);
    return CMM_OK;
}

CmmStatus CmmColorantMatrixAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                               CmmDirection direction) {
    static constexpr uint32_t kColorants[] = {CmmSignature("rXYZ"), CmmSignature("gXYZ"),
                                              CmmSignature("bXYZ")};
    std::array<std::array<float, 3>, 3> colorants;
    for (size_t c = 0; c < 3; c++)
        CMM_TRY(readXyz(profile, kColorants[c], colorants[c]));
    // Row by row, so that full colorants add up to the white in spite of the tags' rounding.
    std::array<float, 9> rows;
    // For Y, tags of 0.2225, 0.7169 and 0.0606 become 0.11125, 0.35845 and 0.0303. These add up to
    // 0.5, and 255 * 0.5 is the 127.5 of white.
    for (size_t r = 0; r < 3; r++) {
        const float sum = colorants[0][r] + colorants[1][r] + colorants[2][r];
        // The sum is the divisor below, so a component that the colorants hardly have cannot be
        // scaled.
        if (!(std::abs(sum) > 1e-3f))
            return CMM_SINGULAR;
        for (size_t c = 0; c < 3; c++)
            rows[3 * r + c] = colorants[c][r] * (CMM_D50[r] / 255.0f) / sum;
    }
    const auto matrix = std::make_shared<CmmMatrixStage>(3, 3, rows);
    // The rows lead from device values to XYZ. The inversion comes before the append, so its
    // failure adds nothing.
    if (direction == CmmDirection::FromPcs)
        CMM_TRY(CmmMatrix3Invert(*matrix));
    pipeline.append(matrix);
    return CMM_OK;
}

CmmStatus CmmMediaWhiteAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                           CmmDirection direction) {
    std::array<float, 3> white;
    // A missing white is no failure, but one that is there and cannot be read is.
    if (!CmmProfileTagFind(profile, CmmSignature("wtpt")))
        return CMM_OK;
    CMM_TRY(readXyz(profile, CmmSignature("wtpt"), white));
    // A white with a component of 0 or less cannot serve as a scale.
    if (std::any_of(white.begin(), white.end(), [](float value) { return value <= 0.0f; }))
        return CMM_OK;
    addXyzStage(pipeline,
                direction == CmmDirection::ToPcs ? CmmMediaWhiteUnscale : CmmMediaWhiteScale,
                white);
    return CMM_OK;
}

CmmStatus CmmBlackPointStageAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                                CmmDirection direction) {
    std::array<float, 3> black;
    if (!CmmProfileTagFind(profile, CmmSignature("bkpt")))
        return CMM_OK;
    CMM_TRY(readXyz(profile, CmmSignature("bkpt"), black));
    // A black as bright as white in just one component would leave no range between them.
    for (size_t c = 0; c < 3; c++) {
        if (black[c] >= CMM_D50[c])
            return CMM_OK;
    }
    addXyzStage(pipeline, direction == CmmDirection::ToPcs ? CmmBlackPointRemove : CmmBlackPointAdd,
                black);
    return CMM_OK;
}

// Uses the same two conversions as the medium's black, but with the fixed reference black instead
// of a tag.
void CmmPerceptualBlackAdd(CmmObjectList& pipeline, bool toVersion4) {
    addXyzStage(pipeline, toVersion4 ? CmmBlackPointAdd : CmmBlackPointRemove, kReferenceBlack);
}

// The signature travels as the stage's parameter, and the choice between XYZ and Lab is made at
// each evaluation.
void CmmGrayInputAdd(CmmObjectList& pipeline, uint32_t pcs) {
    pipeline.append(CmmParamStageCreate(CmmGrayToPcs, 1, 3, &pcs, sizeof pcs));
}

void CmmGrayOutputAdd(CmmObjectList& pipeline, uint32_t pcs) {
    pipeline.append(CmmParamStageCreate(CmmPcsToGray, 3, 1, &pcs, sizeof pcs));
}
