// Halftones, error diffusion, JBIG images and transforms by bands: not available. No object can be
// made, and whatever else is asked fails as unsupported.
#include "imaging/callbacks.h"

// Null is the answer that a caller has to test for; the arguments aren't looked at, so even a
// valid configuration gives it.
ImxErrDiff* ImxErrDiffCreate(uint32_t, void*, const ImxErrDiffConfig*) {
    return nullptr;
}
// Nothing is there to release, as creation gives null.
void ImxErrDiffDestroy(ImxErrDiff*) {}
int32_t ImxErrDiffConfigure(ImxErrDiff*, const ImxErrDiffConfig*) {
    return IMX_ERR_UNSUPPORTED;
}
// The output bitmap isn't written and keeps what it held.
int32_t ImxErrDiffImage(ImxErrDiff*, const IMO_BITMAP*, IMO_BITMAP*, void*) {
    return IMX_ERR_UNSUPPORTED;
}
int32_t ImxErrDiffLoadConfig(ImxErrDiff*, void*, void*) {
    return IMX_ERR_UNSUPPORTED;
}

ImxHalftone* ImxHalftoneCreate() {
    return nullptr;
}
void ImxHalftoneDestroy(ImxHalftone*) {}
int32_t ImxHalftoneLoad(ImxHalftone*, const ImxSource*, const ImxOutputConfig*, uint32_t,
                        const ImxScreenRequest*) {
    return IMX_ERR_UNSUPPORTED;
}
// The texture isn't written, so it gets no memory here that the caller would have to free.
int32_t ImxHalftoneTextureImage(ImxHalftone*, void*, const IMO_BITMAP*, IMO_TEXTURE*) {
    return IMX_ERR_UNSUPPORTED;
}
int32_t ImxHalftoneTextureColor(ImxHalftone*, void*, const uint8_t*, IMO_TEXTURE*) {
    return IMX_ERR_UNSUPPORTED;
}

// The output function is never called: neither this nor the calls below ask for a buffer or
// deliver a byte.
ImxJBIGEncoder* ImxJBIGEncoderInit(uint32_t, uint32_t, ImxJBIGOutput, uint64_t) {
    return nullptr;
}
void ImxJBIGEncoderDeinit(ImxJBIGEncoder*) {}
int32_t ImxJBIGImageBandAdd(ImxJBIGEncoder*, const uint8_t*, uint32_t, uint32_t) {
    return IMX_ERR_UNSUPPORTED;
}
int32_t ImxJBIGImageBegin(ImxJBIGEncoder*, const ImxJBIGSize*, uint32_t) {
    return IMX_ERR_UNSUPPORTED;
}
int32_t ImxJBIGImageEnd(ImxJBIGEncoder*) {
    return IMX_ERR_UNSUPPORTED;
}
int32_t ImxJBIGImageFlush(ImxJBIGEncoder*) {
    return IMX_ERR_UNSUPPORTED;
}

// The source isn't opened, so a bad one gives the same null as a good one.
ImxCmmTransform* ImxCmmTransformCreate(const ImxSource*) {
    return nullptr;
}
void ImxCmmTransformDestroy(ImxCmmTransform*) {}
int32_t ImxCmmTransformApplyImage(ImxCmmTransform*, const IMO_BITMAP*, IMO_BITMAP*, uint32_t) {
    return IMX_ERR_UNSUPPORTED;
}
