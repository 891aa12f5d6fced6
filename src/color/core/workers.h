// The context of the engine's callers: the worker threads on which large images are transformed.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "color/core/object.h"
#include "color/core/pixel_buffer.h"
#include "color/core/work.h"

// What is applied to whole images.
class CmmTransform {
  public:
    virtual ~CmmTransform() = default;
    // Transforms the rows and columns that both images have. Safe on many threads at once.
    virtual CmmStatus apply(uint32_t flags, const CmmPixelBuffer& source,
                            const CmmPixelBuffer& destination) const = 0;
};

// Processor cores that this process may use.
uint32_t CmmCoreCount();

constexpr uint32_t CMM_MAX_WORKERS = 8;
// Smaller images are not worth the hand-over.
constexpr uint64_t CMM_SPLIT_PIXELS = 51200;

struct CmmWorkerPool;

// One caller thread at a time. The workers start with the first image that is split and end with
// the context.
class CmmContext {
  public:
    explicit CmmContext(uint32_t workers = CmmCoreCount());
    ~CmmContext();
    CmmContext(const CmmContext&) = delete;
    CmmContext& operator=(const CmmContext&) = delete;

    // 1 when everything runs on the caller's thread.
    uint32_t workers() const { return workers_; }

  private:
    friend CmmStatus CmmWorkersRun(CmmContext&, const CmmTransform&, const CmmPixelBuffer&,
                                   const CmmPixelBuffer&);
    uint32_t workers_;
    std::unique_ptr<CmmWorkerPool> pool_;
};

// Applies a transform to an image, in horizontal bands on all workers when the image is large and
// the bands cannot touch each other's pixels. The result is that of one apply() for the whole
// image, byte for byte. Guarded.
CmmStatus CmmWorkersRun(CmmContext& context, const CmmTransform& transform,
                        const CmmPixelBuffer& source, const CmmPixelBuffer& destination);

// Calls work(part) for the parts 0 to count - 1, each once and in any order, on threads of its own
// where that helps. The first failure. Guarded.
CmmStatus CmmWorkersShare(uint32_t parts, const std::function<CmmStatus(uint32_t part)>& work);
// The same for work that only lack of memory or a stop can end; either is thrown again.
void CmmWorkersForEach(uint32_t parts, const std::function<void(uint32_t part)>& work);
