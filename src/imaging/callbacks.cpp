// The device module's way back into the system. The functions here hand its calls on to the output
// object of its job, or to the allocation front.
#include "imaging/callbacks.h"

#include "bitmap/output.h"
#include "foundation/memory.h"
#include "imaging/guard.h"

// The initialisers must keep the order of the table's declaration, and an entry left out would
// silently become null; the test looks through the whole table for that.
const ImxCallbackTable imxCallbacks = {
    .size = sizeof(ImxCallbackTable),
    .alloc = ImxAlloc,
    .free = ImxFree,
    .cacheFlush = ImxCacheFlush,
    .cmmInit = ImxCmmInit,
    .cmmDeinit = ImxCmmDeinit,
    .cmmProfileDestroy = ImxCmmProfileDestroy,
    .cmmProfileLoad = ImxCmmProfileLoad,
    .cmmProfileQuery = ImxCmmProfileQuery,
    .cmmWorldApplyColor = ImxCmmWorldApplyColor,
    .cmmWorldApplyColorEx = ImxCmmWorldApplyColorEx,
    .cmmWorldApplyImage = ImxCmmWorldApplyImage,
    .cmmWorldApplyImageEx = ImxCmmWorldApplyImageEx,
    .cmmWorldCreate = ImxCmmWorldCreate,
    .cmmWorldCreateEx = ImxCmmWorldCreateEx,
    .cmmWorldDestroy = ImxCmmWorldDestroy,
    .cmmWorldLoad = ImxCmmWorldLoad,
    .cpuCapsGet = ImxCpuCapsGet,
    .errDiffConfigure = ImxErrDiffConfigure,
    .errDiffCreate = ImxErrDiffCreate,
    .errDiffDestroy = ImxErrDiffDestroy,
    .errDiffImage = ImxErrDiffImage,
    .errDiffLoadConfig = ImxErrDiffLoadConfig,
    .halftoneCreate = ImxHalftoneCreate,
    .halftoneDestroy = ImxHalftoneDestroy,
    .halftoneLoad = ImxHalftoneLoad,
    .halftoneTextureImage = ImxHalftoneTextureImage,
    .halftoneTextureColor = ImxHalftoneTextureColor,
    .jbigEncoderDeinit = ImxJBIGEncoderDeinit,
    .jbigEncoderInit = ImxJBIGEncoderInit,
    .jbigImageBandAdd = ImxJBIGImageBandAdd,
    .jbigImageBegin = ImxJBIGImageBegin,
    .jbigImageEnd = ImxJBIGImageEnd,
    .jbigImageFlush = ImxJBIGImageFlush,
    .jobDataWrite = ImxJobDataWrite,
    .logEvent = ImxLogEvent,
    .textureAlloc = ImxTextureAlloc,
    .textureFree = ImxTextureFree,
    .cmmTransformCreate = ImxCmmTransformCreate,
    .cmmTransformDestroy = ImxCmmTransformDestroy,
    .cmmTransformApplyImage = ImxCmmTransformApplyImage,
};

// The host is not used: these blocks come from the common allocator and go back through ImxFree.
// Blocks from ImxTextureAlloc belong to the host instead, so the two pairs must not be mixed.
void* ImxAlloc(void*, uint32_t size) {
    return ImxMemAlloc(size);
}

void ImxFree(void*, void* block) {
    ImxMemFree(block);
}

// On the thread of the call. A consumer whose device may call from the band worker puts the purge
// off until it draws no more.
int32_t ImxCacheFlush(void* host, uint32_t caches) {
    // The host is cast from a plain pointer, so it must be the address of the job's pntOut.
    if (!host)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_UNSPECIFIED), [&]() -> int32_t {
        // A job without a consumer has nothing to purge, and that counts as success.
        if (pntConsumer* const consumer = static_cast<pntOut*>(host)->getConsumer())
            consumer->purgeCaches(caches);
        return IMX_ERR_SUCCESS;
    });
}

int32_t ImxJobDataWrite(void* host, const void* data, uint32_t size) {
    if (!host)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_WRITEFAILURE), [&]() -> int32_t {
        // A write that the host turns down and one that throws give the module the same answer.
        // Data and size go on unchanged, also a null pointer with size 0.
        return static_cast<pntOut*>(host)->jobDataWrite(data, size) ? IMX_ERR_SUCCESS
                                                                    : IMX_ERR_WRITEFAILURE;
    });
}

void* ImxTextureAlloc(void* host, uint32_t size) {
    // A missing host and an exception during the allocation both come out as null, the one sign of
    // failure the module gets. The block must go back to the same host.
    return imxGuard<void*>(
        nullptr, [&] { return host ? static_cast<pntOut*>(host)->memAlloc(size) : nullptr; });
}

void ImxTextureFree(void* host, void* block) {
    // The guard has to return a value, so the 0 here means nothing. A null block is dropped before
    // it gets to the host.
    imxGuard(0, [&] {
        if (host && block)
            static_cast<pntOut*>(host)->memFree(block);
        return 0;
    });
}

// Modules choose no code by the processor.
uint32_t ImxCpuCapsGet() {
    return IMX_CPUCAPS_NONE;
}

// Drops the message and its arguments unread. The function exists because the table is to have no
// null entry.
void ImxLogEvent(uint32_t, uint32_t, const char*, ...) {}
