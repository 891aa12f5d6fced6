// An image is cut into more bands than there are workers; each worker, the caller among them, takes
// the next band until none is left, so that a thread that the system holds up delays little.
#include "color/core/workers.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

// Counts the cores in the affinity mask, so a process confined to 2 of 16 gets 2. When that call
// fails, hardware_concurrency() is asked; it may return 0, hence the floor of 1.
uint32_t CmmCoreCount() {
    cpu_set_t cores;
    if (sched_getaffinity(0, sizeof cores, &cores) == 0)
        return std::max(uint32_t(CPU_COUNT(&cores)), 1u);
    return std::max(std::thread::hardware_concurrency(), 1u);
}

namespace {

constexpr uint32_t kBandsPerWorker = 4;

// Something that is done in parts, each by the thread that takes it first.
struct Job {
    uint32_t parts;
    const std::function<CmmStatus(uint32_t part)>& work;
    // Taken while the caller builds the Job, so it is the caller's work; the workers' steps are
    // counted for it through CmmWork::Share.
    CmmWork* const countedFor = CmmWork::current();
    std::atomic<uint32_t> next{0};
    std::atomic<uint32_t> status{CMM_OK};  // the first failure

    void run() {
        for (;;) {
            // The atomic add alone gives each part to one thread. The Job itself is handed over
            // under the pool's mutex, so relaxed order is enough.
            const uint32_t part = next.fetch_add(1, std::memory_order_relaxed);
            // Only a stop skips the parts that are left; after another failure they are still
            // done.
            if (part >= parts || status == CMM_STOPPED)
                return;
            const CmmStatus result = CmmGuard([&] { return work(part); });
            // The exchange succeeds only while the status is CMM_OK, so a later failure does not
            // replace the first.
            uint32_t none = CMM_OK;
            if (result != CMM_OK)
                status.compare_exchange_strong(none, result);
        }
    }
};

CmmPixelBuffer rowsOf(const CmmPixelBuffer& image, uint32_t first, uint32_t end) {
    CmmPixelBuffer rows = image;
    rows.data = image.row(first);
    rows.height = end - first;
    return rows;
}

// The bytes from the first to the last one of an image's pixels.
std::pair<uintptr_t, uintptr_t> extent(const CmmPixelBuffer& buffer) {
    const auto offsets = std::minmax_element(buffer.channelOffsets.begin(),
                                             buffer.channelOffsets.begin() + buffer.channels);
    const int64_t sample = buffer.sampleBytes;
    // Rows can run upwards in memory, with negative rowBytes(); then the last row begins the
    // extent. For 512 x 100 one-byte pixels without gaps, down is 99 * 512 = 50688 and across 511,
    // so the end is 51200, one past the last byte. Width and height must not be 0, which splits()
    // has ruled out.
    const int64_t down = int64_t(buffer.height - 1) * buffer.rowBytes();
    const int64_t across = int64_t(buffer.width - 1) * int64_t(buffer.pixelBytes());
    const uintptr_t start = uintptr_t(buffer.data);
    return {
        start + uintptr_t(std::min<int64_t>(down, 0) + *offsets.first * sample),
        start + uintptr_t(std::max<int64_t>(down, 0) + across + (*offsets.second + 1) * sample)};
}

// Whether bands of an image can be transformed at the same time.
bool splits(const CmmPixelBuffer& source, const CmmPixelBuffer& destination) {
    if (source.packed() || destination.packed() || !source.data || !destination.data ||
        uint64_t(source.width) * source.height < CMM_SPLIT_PIXELS ||
        std::min(source.height, destination.height) < 2 || destination.width == 0)
        return false;
    // Equal pixel and row sizes make a band read and write the same rows. With other sizes it
    // could write over rows that another band has still to read.
    if (source.data == destination.data)
        return source.pixelBytes() == destination.pixelBytes() &&
               source.rowBytes() == destination.rowBytes();
    const auto from = extent(source), to = extent(destination);
    return from.second <= to.first || to.second <= from.first;
}

}  // namespace

// The mutex guards job, jobNumber, busy and quit. A Job lives in the frame of run(), which returns
// only when busy is 0, so that no worker is left with a pointer to a dead one.
struct CmmWorkerPool {
    std::mutex mutex;
    std::condition_variable wake, done;
    std::vector<std::thread> threads;
    Job* job = nullptr;
    uint64_t jobNumber = 0;
    size_t busy = 0;
    bool quit = false;

    // False, with no thread left, when one cannot be started.
    bool CmmWorkersStart(uint32_t count) {
        try {
            threads.reserve(count);
            for (uint32_t i = 0; i < count; i++)
                threads.emplace_back([this] { CmmWorkerMain(); });
            return true;
        } catch (const std::system_error&) {
        } catch (const std::bad_alloc&) {
        }
        // Joins the threads that did start: a std::thread destroyed while joinable ends the
        // program.
        CmmWorkersStop();
        return false;
    }

    void CmmWorkersStop() {
        {
            const std::lock_guard lock(mutex);
            quit = true;
        }
        wake.notify_all();
        for (std::thread& thread : threads)
            thread.join();
        threads.clear();
    }

    void CmmWorkerMain() {
        // jobNumber starts at 0 too, so a thread that comes up after the first job was posted
        // still sees 1 and takes part; run() has counted it in busy.
        uint64_t seen = 0;
        std::unique_lock lock(mutex);
        for (;;) {
            wake.wait(lock, [&] { return quit || jobNumber != seen; });
            if (quit)
                return;
            seen = jobNumber;
            Job* const mine = job;
            lock.unlock();
            {
                // The inner block ends the share before busy falls, as the caller's work may be
                // gone once run() returns.
                const CmmWork::Share share(mine->countedFor);
                mine->run();
            }
            lock.lock();
            if (--busy == 0)
                done.notify_one();
        }
    }

    // On the threads and the caller's.
    CmmStatus run(uint32_t parts, const std::function<CmmStatus(uint32_t)>& work) {
        Job next{parts, work};
        {
            const std::lock_guard lock(mutex);
            job = &next;
            jobNumber++;
            busy = threads.size();
        }
        wake.notify_all();
        next.run();
        // The others hear from here when they are to stop.
        constexpr std::chrono::milliseconds kPatience(20);
        std::unique_lock lock(mutex);
        while (!done.wait_for(lock, kPatience, [&] { return busy == 0; }))
            CmmWork::goesOn();
        // A stop outranks whatever the parts returned.
        return CmmWork::goesOn() ? CmmStatus(next.status.load()) : CMM_STOPPED;
    }
};

CmmContext::CmmContext(uint32_t workers) : workers_(std::clamp(workers, 1u, CMM_MAX_WORKERS)) {}

CmmContext::~CmmContext() {
    if (pool_)
        pool_->CmmWorkersStop();
}

CmmStatus CmmWorkersRun(CmmContext& context, const CmmTransform& transform,
                        const CmmPixelBuffer& source, const CmmPixelBuffer& destination) {
    return CmmGuard([&] {
        if (context.workers_ > 1 && splits(source, destination)) {
            if (!context.pool_) {
                // The pool is kept only when all its threads started. Otherwise workers_ falls to
                // 1, so later images do not try again, and this one is done below in one piece.
                auto pool = std::make_unique<CmmWorkerPool>();
                if (pool->CmmWorkersStart(context.workers_ - 1))
                    context.pool_ = std::move(pool);
                else
                    context.workers_ = 1;
            }
            if (context.pool_) {
                const uint32_t rows = std::min(source.height, destination.height);
                const uint32_t bands = std::min(rows, context.workers_ * kBandsPerWorker);
                const auto apply = [&](uint32_t band) {
                    // With 100 rows and 4 workers there are 16 bands: band 0 takes rows 0 to 5,
                    // band 3 rows 18 to 24. As bands is at most rows, none is empty. The product
                    // needs 64 bits.
                    const uint32_t first = uint32_t(uint64_t(rows) * band / bands);
                    const uint32_t end = uint32_t(uint64_t(rows) * (band + 1) / bands);
                    return transform.apply(0, rowsOf(source, first, end),
                                           rowsOf(destination, first, end));
                };
                return context.pool_->run(bands, apply);
            }
        }
        return transform.apply(0, source, destination);
    });
}

CmmStatus CmmWorkersShare(uint32_t parts, const std::function<CmmStatus(uint32_t part)>& work) {
    return CmmGuard([&] {
        CmmWorkerPool pool;
        // Without threads the caller's does it all.
        const uint32_t threads = std::min({parts, CmmCoreCount(), CMM_MAX_WORKERS});
        if (threads > 1)
            (void)pool.CmmWorkersStart(threads - 1);
        const CmmStatus status = pool.run(parts, work);
        pool.CmmWorkersStop();
        return status;
    });
}

void CmmWorkersForEach(uint32_t parts, const std::function<void(uint32_t part)>& work) {
    const auto succeed = [&](uint32_t part) {
        work(part);
        return CMM_OK;
    };
    // An exception cannot leave a worker thread, so a part's comes back as a status and is thrown
    // anew on the caller's thread.
    const CmmStatus status = CmmWorkersShare(parts, succeed);
    if (status == CMM_STOPPED)
        throw CmmStopped();
    if (status != CMM_OK)
        throw std::bad_alloc();
}
