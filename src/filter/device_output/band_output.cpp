// A band's memory is never copied: the module gets the band as it was drawn, and the next one is
// drawn into other memory. That is the module's own when it offers some; it then keeps what it is
// handed. Otherwise it is the host's, which comes back after the call and goes round: one block
// while bands are handed over on the job's thread, two with the worker.

#include "filter/device_output/band_output.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "bitmap/band.h"
#include "config/config.h"
#include "filter/device_output/output.h"
#include "foundation/failure.h"
#include "foundation/trace_log.h"
#include "platform/system.h"
#include "platform/thread.h"

namespace {

// Blocks that grow with the largest band. For all threads.
class BandMemory {
  public:
    // Null when there is no memory.
    void* take(uint64_t size, uint32_t alignment);
    void giveBack(void* memory);
    // Frees what is not taken.
    void clear() {
        const std::lock_guard lock(mutex_);
        std::erase_if(blocks_, [](const Block& block) { return !block.taken; });
    }

  private:
    struct Block {
        cmnBlock<uint8_t[]> owner;
        uint8_t* memory;
        uint64_t size;
        bool taken;
    };
    std::mutex mutex_;
    std::vector<Block> blocks_;
};

void* BandMemory::take(uint64_t size, uint32_t alignment) {
    const std::lock_guard lock(mutex_);
    const uint64_t step = uint64_t{1} << std::clamp(alignment, 2u, 20u);
    const auto fits = [&](const Block& block) {
        return block.size >= size && reinterpret_cast<uintptr_t>(block.memory) % step == 0;
    };
    std::erase_if(blocks_, [&](const Block& block) { return !block.taken && !fits(block); });
    auto found =
        std::find_if(blocks_.begin(), blocks_.end(), [](const Block& b) { return !b.taken; });
    if (found == blocks_.end()) {
        if (size > SIZE_MAX - step)
            return nullptr;
        cmnBlock<uint8_t[]> owner(cmnAllocArray<uint8_t>(size + step));
        if (!owner)
            return nullptr;
        const uint64_t off = reinterpret_cast<uintptr_t>(owner.get()) % step;
        uint8_t* const memory = owner.get() + (off ? step - off : 0);
        found = blocks_.insert(blocks_.end(), {std::move(owner), memory, size, false});
    }
    found->taken = true;
    return found->memory;
}

void BandMemory::giveBack(void* memory) {
    const std::lock_guard lock(mutex_);
    for (Block& block : blocks_) {
        if (block.memory == memory)
            block.taken = false;
    }
}

// What both ways of handing over share.
class rovOutBands : public rovOut {
  public:
    using rovOut::rovOut;

    void* bandAlloc(uint64_t size, uint32_t alignment) override {
        const auto function = module().functions.bandAlloc;
        if (!function)
            return blocks_.take(size, alignment);
        void* memory = nullptr;
        return mapImoError(function(module().handle, size, alignment, &memory)) ? memory : nullptr;
    }
    void bandFree(void* memory) override {
        if (const auto function = module().functions.bandFree)
            function(module().handle, memory);
        else
            blocks_.giveBack(memory);
    }
    bool jobEnd() override {
        const bool good = rovOut::jobEnd();
        blocks_.clear();
        return good;
    }

  protected:
    // The band as the module takes it; its memory leaves it.
    struct Delivery {
        IMO_BITMAP record{};
        uint8_t* memory = nullptr;
    };
    Delivery take(pntBand& band) const;
    // Calls the module. The memory is its own afterwards, or free for the next band.
    int32_t deliver(const Delivery& delivery) {
        const int32_t result = module().call(module().functions.band, &delivery.record);
        if (!module().functions.bandFree)
            blocks_.giveBack(delivery.memory);
        return result;
    }

  private:
    BandMemory blocks_;
};

rovOutBands::Delivery rovOutBands::take(pntBand& band) const {
    Delivery delivery;
    IMO_BITMAP& record = delivery.record;
    record.format = moduleFormat(*band.format);
    record.x = band.x;
    record.y = band.y;
    record.width = band.width;
    record.height = band.height;
    record.planeCount = band.planeCount();
    for (uint32_t i = 0; i < record.planeCount; ++i) {
        pntPlane_t& plane = band.planes[i];
        const bool isBackground = plane.isWhite();
        const bool isEmpty = plane.width <= 0 || plane.height <= 0;
        if (!isEmpty)
            plane.settle(band.format->planes[i]);
        record.planes[i] = pntPlaneRecord(band.format->planes[i], plane);
        if (isBackground)
            record.planes[i].content = 0;
        if (isEmpty)
            record.planes[i].data = nullptr;
    }
    delivery.memory = band.takeMemory();
    return delivery;
}

class rovOutSyncBand final : public rovOutBands {
  public:
    using rovOutBands::rovOutBands;

    bool outputBand(pntBand& band) override {
        return module().functions.band ? mapImoError(deliver(take(band))) : succeed();
    }
};

// The worker has at most one band at a time. The two events order all that both threads touch: the
// job's thread writes while `idle_` is set, the worker after `work_`.
class rovOutAsyncBand final : public rovOutBands {
  public:
    rovOutAsyncBand(pntMemMgr& memory, imoProvider& provider, cmnStream& data,
                    cfgBase& configuration, cmnProgress& progress)
        : rovOutBands(memory, provider, data, configuration, progress) {
        if (!worker_.start([this, trace = ImxLogCurrent()] { work(trace); })) {
            throw cmnException("rovOutAsyncBand::rovOutAsyncBand",
                               "Failed to start the thread for bands");
        }
    }
    ~rovOutAsyncBand() override {
        idle_.wait();
        stops_ = true;
        work_.set();
        worker_.join();
    }

    int32_t reset() override {
        idle_.wait();
        return rovOutBands::reset();
    }
    bool outputBand(pntBand& band) override {
        if (!module().functions.band)
            return succeed();
        if (!settled())
            return false;
        delivery_ = take(band);
        idle_.reset();
        work_.set();
        return succeed();
    }
    bool sideEnd() override { return settled() && rovOutBands::sideEnd(); }

  private:
    // Waits for the band before. False when one failed: there is no other after that.
    bool settled() {
        idle_.wait();
        return mapImoError(result_);
    }
    void work(ImxLog* trace);

    platformEvent idle_{true};
    platformEvent work_{false};
    Delivery delivery_;
    int32_t result_ = IMO_ERR_SUCCESS;
    bool stops_ = false;
    platformThread worker_;
};

void rovOutAsyncBand::work(ImxLog* trace) {
    ImxLogSetCurrent(trace);
    while (result_ == IMO_ERR_SUCCESS) {
        idle_.set();
        work_.wait();
        if (stops_)
            break;
        try {
            result_ = deliver(delivery_);
        } catch (...) {  // from a module that is written in C++
            result_ = IMO_ERR_UNSPECIFIED;
        }
    }
    idle_.set();
}

}  // namespace

std::unique_ptr<rovJobOut> rovOutCreate(pntMemMgr& memory, imoProvider& provider, cmnStream& data,
                                        cfgBase& configuration, cmnProgress& progress) {
    if (configuration.rovAsyncBandingEnabled() && platformProcessorCount() > 1) {
        return std::make_unique<rovOutAsyncBand>(memory, provider, data, configuration, progress);
    }
    return std::make_unique<rovOutSyncBand>(memory, provider, data, configuration, progress);
}
