// The colour engine's edge filter behind the records and results of the device module's interface.
#include <algorithm>
#include <optional>

#include "color/transform/edge_filter.h"
#include "foundation/memory.h"
#include "imaging/callbacks.h"
#include "imaging/color.h"
#include "imaging/guard.h"

// The sampler is set up once and serves image after image, while the run keeps what one image
// carries from band to band. One transform can therefore work on only one image at a time.
struct ImxCmmTransform : cmnHeapObject {
    CmmChannelSampler sampler;
    std::optional<CmmEdgeRun> running;  // none between images
};

namespace {

// For work in place whose rows would reach into those still to be read. Requires a row.
void copyAside(CmmPixelBuffer& image) {
    // The last row counts its pixels without padding, since the caller's memory may end there.
    // Three rows of 128 bytes with 120 bytes of pixels take 2 * 128 + 120 = 376 bytes.
    const size_t bytes = (image.height - 1) * image.rowBytes() + image.width * image.pixelBytes();
    image.storage = std::make_shared<uint8_t[]>(bytes);
    std::copy_n(image.data, bytes, image.storage.get());
    image.data = image.storage.get();
}

// The two bitmaps may be one record.
int32_t applyBand(ImxCmmTransform& transform, const IMO_BITMAP& source, IMO_BITMAP& destination,
                  uint32_t band) {
    std::optional<CmmEdgeRun>& run = transform.running;
    const bool isFirst = band & IMX_CMMBAND_FIRST, isLast = band & IMX_CMMBAND_LAST;
    // A first band drops the run of an image that never got its last band, even if this band is
    // then refused.
    if (isFirst)
        run.reset();
    CmmPixelBuffer from, to;
    if (!imxDescribeImage(source, from) || !imxDescribeImage(destination, to))
        return IMX_ERR_CMMIMAGE;
    if (isFirst)
        run.emplace(transform.sampler, source.width);
    if (!run)
        return IMX_ERR_CMMAPPLY;

    // Read before apply moves the run on. Rows held back from earlier bands come out first, so
    // they decide where this band's result begins.
    const uint32_t withheld = run->withheld();
    const uint64_t rows = run->rowsFor(source.height, isLast);
    if (!run->accepts(from) || !run->accepts(to)) {
        // A refused first band leaves no run behind. A refused later band keeps it, so the caller
        // can go on with a band that fits.
        if (isFirst)
            run.reset();
        return IMX_ERR_CMMIMAGE;
    }
    // An empty closing band has no height to measure by and counts as having room for the withheld
    // rows. The check stands before apply, so the same band can be given again with more room.
    if (rows > (destination.height != 0 ? destination.height : withheld))
        return IMX_ERR_BUFTOOSMALL;

    // Compared before copyAside, which points from.data at other memory.
    const bool isInPlace = from.data == to.data;
    if (isInPlace && to.rowStep > from.rowStep && from.height > 0)
        copyAside(from);
    const CmmStatus status = run->apply(from, to, isLast);
    if (isLast || status != CMM_OK)
        run.reset();
    if (status != CMM_OK)
        return IMX_ERR_CMMAPPLY;
    if (isInPlace) {
        // The result starts above its source by the rows withheld: y 10 with 3 withheld becomes 7.
        // The unsigned subtraction wraps where a signed one could overflow.
        destination.y = static_cast<int32_t>(static_cast<uint32_t>(destination.y) - withheld);
        destination.height = static_cast<uint32_t>(rows);
    }
    return IMX_ERR_SUCCESS;
}

}  // namespace

ImxCmmTransform* ImxCmmTransformCreate(const ImxSource* source) {
    return imxGuard<ImxCmmTransform*>(nullptr, [&]() -> ImxCmmTransform* {
        const CmmWork work(imxMeter());
        CmmProfilePtr profile;
        // IMX_SOURCE_NONE loads successfully but gives no profile, so the pointer needs its own
        // test.
        if (!source || ImxCmmProfileSourceLoad(*source, profile) != IMX_ERR_SUCCESS || !profile)
            return nullptr;
        auto transform = std::make_unique<ImxCmmTransform>();
        // Ownership passes to the caller only once the sampler stands; otherwise the unique_ptr
        // deletes the transform.
        return CmmSamplerCreate(transform->sampler, profile) == CMM_OK ? transform.release()
                                                                       : nullptr;
    });
}

void ImxCmmTransformDestroy(ImxCmmTransform* transform) {
    delete transform;
}

int32_t ImxCmmTransformApplyImage(ImxCmmTransform* transform, const IMO_BITMAP* source,
                                  IMO_BITMAP* destination, uint32_t band) {
    if (!transform || !source || !destination)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_CMMIMAGE),
                    [&] { return applyBand(*transform, *source, *destination, band); });
}
