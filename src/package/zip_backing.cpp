/*
 * Collects bytes through a sink and hands them out as data that can be read at random. A sink
 * starts in a memory block that grows within the store's budget; when it can't grow, the bytes
 * move to a temporary file and the block becomes a buffer for the next ones. Callers repeat room
 * and commit, or use append, and then call finish once, which passes the block or the file range
 * on to the returned data.
 */
#include "package/zip_backing.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "foundation/attempt.h"
#include "foundation/file_streams.h"

namespace {

class RangeData : public zipData {
  public:
    RangeData(cmnStream* stream, uint64_t start, uint64_t size)
        : zipData(size), stream_(cmnRef<cmnStream>::share(stream)), start_(start) {}

    bool read(uint64_t offset, void* to, size_t n) override {
        const auto at = static_cast<int64_t>(start_ + offset);
        return stream_->seek(at, cmnFromBegin) == at && stream_->readAll(to, n);
    }
    bool open() override { return stream_->activate(); }
    void close() override { stream_->deactivate(); }

  private:
    cmnRef<cmnStream> stream_;
    uint64_t start_;
};

class MemoryData : public zipData {
  public:
    // The size counts against the budget for as long as this object lives. The body must use the
    // member, since the parameter has been moved from.
    MemoryData(cmnBlock<uint8_t[]> block, uint64_t size, std::shared_ptr<size_t> used)
        : zipData(size), block_(std::move(block)), used_(std::move(used)) {
        *used_ += size;
    }
    ~MemoryData() override { *used_ -= size; }

    bool read(uint64_t offset, void* to, size_t n) override {
        std::memcpy(to, block_.get() + offset, n);
        return true;
    }
    const uint8_t* memory() const override { return block_.get(); }

  private:
    cmnBlock<uint8_t[]> block_;
    std::shared_ptr<size_t> used_;
};

}  // namespace

bool zipData::eachBlock(const std::function<bool(const uint8_t*, size_t)>& visit) {
    if (const uint8_t* all = memory())
        return visit(all, size);
    // Allocated before open, so that a failure here leaves nothing open. 600 KiB are shown as 256,
    // 256 and 88 KiB; with size 0 the loop never runs and the answer is true.
    std::vector<uint8_t, cmnAllocator<uint8_t>> buffer(std::min<uint64_t>(size, size_t{256} << 10));
    if (!open())
        return false;
    bool good = true;
    for (uint64_t at = 0; good && at < size; at += buffer.size()) {
        const size_t n = std::min<uint64_t>(size - at, buffer.size());
        good = read(at, buffer.data(), n) && visit(buffer.data(), n);
    }
    close();
    return good;
}

zipDataRef zipRange(cmnStream* stream, uint64_t start, uint64_t size) {
    return std::make_shared<RangeData>(stream, start, size);
}

zipBacking::zipBacking(size_t budget, bool distribute)
    : used_(std::make_shared<size_t>(0)), budget_(budget), distribute_(distribute) {}

size_t zipBacking::freeMemory() const {
    // A lowered budget may lie below what is used, and the plain difference would then wrap around
    // to a huge number.
    return budget_ > *used_ ? budget_ - *used_ : 0;
}

void zipBacking::limitMemory(size_t bytes) {
    budget_ = std::min(budget_, bytes);
}

zipBacking::Sink::Sink(zipBacking& store, uint64_t expected) : store_(store), expected_(expected) {}

uint8_t* zipBacking::Sink::room(size_t& n) {
    const size_t used = file_ ? 0 : static_cast<size_t>(size_);
    if (used == capacity_ && !grow(n))
        return nullptr;
    // Computed anew because grow may have spilled: the data is then in the file, and the room
    // starts at the front of the block.
    const size_t start = file_ ? 0 : static_cast<size_t>(size_);
    n = std::min(n, capacity_ - start);
    return block_.get() + start;
}

// The expected size may be a lie: memory grows with what has really come.
bool zipBacking::Sink::grow(size_t wanted) {
    constexpr size_t firstStep = size_t{1} << 20;
    constexpr size_t smallest = 4096;
    size_t step = std::max(wanted, std::max(capacity_, smallest));
    // With a hint, 3 MiB expected are reached in three steps of 1 MiB, without excess. Without
    // one, or once it is exceeded, the capacity at least doubles.
    if (expected_ > size_)
        step = static_cast<size_t>(
            std::min<uint64_t>(expected_ - size_, std::max(capacity_, firstStep)));
    // The open block isn't yet part of the used memory, so its capacity is taken off here. With
    // 1.5 MiB free and 1 MiB held, at most 0.5 MiB is added; the next call gets 0 and spills.
    step = std::min(step, std::max(store_.freeMemory(), capacity_) - capacity_);
    if (!step)
        return spill();
    // If this fails, the old block is still whole, and spill can write it out.
    void* larger = ImxMemRealloc(block_.get(), capacity_ + step);
    if (!larger)
        return spill();
    (void)block_.release();
    block_.reset(static_cast<uint8_t*>(larger));
    capacity_ += step;
    return true;
}

// From memory into a file. The block becomes the room for what follows.
bool zipBacking::Sink::spill() try {
    constexpr size_t roomSize = size_t{128} << 10;
    if (store_.distribute_) {
        file_ = cmnMake<cmnFileTempStream>();
    } else {
        if (!store_.file_)
            store_.file_ = cmnMake<cmnFileTempStream>();
        file_ = store_.file_;
        // The end moves only in finish, so what an unfinished sink wrote is overwritten by the
        // next one.
        fileStart_ = store_.fileEnd_;
    }
    if (!write(0, static_cast<size_t>(size_)))
        return false;
    capacity_ = 0;
    block_.reset(cmnAllocArray<uint8_t>(roomSize));
    if (!block_)
        throw std::bad_alloc();
    capacity_ = roomSize;
    return true;
} catch (const std::exception& failure) {
    return cmnCaught("zipBacking::Sink::spill", failure, cmnAboutArchive);
}

// Others may have read from the shared file since the last time.
bool zipBacking::Sink::write(uint64_t offset, size_t n) {
    const auto at = static_cast<int64_t>(fileStart_ + offset);
    if (file_->seek(at, cmnFromBegin) == at && file_->writeAll(block_.get(), n))
        return true;
    return cmnFail(cmnAboutArchive, cmnNotTransferred, "zipBacking::Sink::write",
                   "Could not write a temporary file; nm: %ls, %hs", file_->name(),
                   platformReason(file_->systemError()));
}

bool zipBacking::Sink::commit(size_t n) {
    // The size is also the offset in the file, so it may grow only after the write.
    if (file_ && !write(size_, n))
        return false;
    size_ += n;
    return true;
}

bool zipBacking::Sink::append(const void* data, size_t n) {
    const auto* from = static_cast<const uint8_t*>(data);
    while (n) {
        size_t fits = n;
        uint8_t* to = room(fits);
        if (!to)
            return false;
        std::memcpy(to, from, fits);
        if (!commit(fits))
            return false;
        from += fits;
        n -= fits;
    }
    return true;
}

zipDataRef zipBacking::Sink::finish() {
    if (file_) {
        if (!store_.distribute_)
            store_.fileEnd_ = fileStart_ + size_;
        zipDataRef data = zipRange(file_.get(), fileStart_, size_);
        // The range holds its own reference to the file and activates it again when it is opened.
        if (store_.distribute_)
            file_->deactivate();
        return data;
    }
    if (capacity_ > size_) {
        // Gives unused capacity back. It asks for at least 1 byte, since a size of 0 may free the
        // block; if shrinking fails, the larger block is kept.
        if (void* fitting = ImxMemRealloc(block_.get(), size_ ? size_ : 1)) {
            (void)block_.release();
            block_.reset(static_cast<uint8_t*>(fitting));
        }
    }
    return std::make_shared<MemoryData>(std::move(block_), size_, store_.used_);
}
