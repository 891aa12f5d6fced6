// The pool is a two-level segregated-fit allocator. Free blocks stand in lists by size: the first
// level is the power of two, the second splits it into 32 steps; a bit in each level's word says
// which lists hold anything, so that finding a fit is two bit searches. Every block starts with a
// 16-byte header, and the last header in the area is a used block without payload, the fence.

#include "foundation/memory.h"

#include <sys/mman.h>

#include <atomic>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace {

constexpr uint32_t firstLevels = 24;
constexpr uint32_t secondLevels = 32;
constexpr size_t headerSize = 16;
constexpr size_t smallestPayload = 16;
constexpr size_t largestPayload = (size_t{1} << 30) - 16;  // the last class ends below 2^30
constexpr size_t smallestTail = headerSize + smallestPayload;

// Blocks for many pixels come in large pages where the system has them: to get the small ones of
// some ten megabytes takes as long as to decode an image into them.
constexpr size_t smallestHugeBlock = size_t{4} << 20;

void useLargePages(void* block, size_t size) {
    constexpr uintptr_t page = uintptr_t{2} << 20;
    const auto address = reinterpret_cast<uintptr_t>(block);
    const uintptr_t begin = (address + page - 1) / page * page;
    const uintptr_t end = (address + size) / page * page;
    madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

// No real request is larger; a size from a damaged file may be.
constexpr size_t largestHeapBlock = size_t{1} << 39;

constexpr uint64_t freeFlag = 1;
constexpr uint64_t previousFreeFlag = 2;

struct Block {
    Block* previousPhysical;  // only while that block is free
    uint64_t sizeAndFlags;
    // The payload starts here; while the block is free it holds the links of its list.
    Block* previousFree;
    Block* nextFree;

    size_t size() const { return sizeAndFlags & ~uint64_t{15}; }
    void setSize(size_t size) { sizeAndFlags = size | (sizeAndFlags & 3); }
    bool isFree() const { return sizeAndFlags & freeFlag; }
    bool previousIsFree() const { return sizeAndFlags & previousFreeFlag; }
    void* payload() { return &previousFree; }
    Block* next() { return reinterpret_cast<Block*>(static_cast<char*>(payload()) + size()); }
    static Block* of(void* payload) {
        return reinterpret_cast<Block*>(static_cast<char*>(payload) - headerSize);
    }
};

struct SizeClass {
    uint32_t first;
    uint32_t second;
};

uint32_t highestBit(size_t value) {
    return std::bit_width(value) - 1;
}

SizeClass insertClass(size_t size) {
    if (size < 128)
        return {0, static_cast<uint32_t>(size / 4)};
    const uint32_t high = highestBit(size);
    return {high - 6, static_cast<uint32_t>(size >> (high - 5)) - 32};
}

// Rounds the size up to the next class boundary, so that every block of its class is large enough.
SizeClass searchClass(size_t& size) {
    if (size >= 128) {
        const size_t below = (size_t{1} << (highestBit(size) - 5)) - 1;
        size = (size + below) & ~below;
    }
    return insertClass(size);
}

// 0 for a request that no block can serve.
size_t payloadFor(size_t size) {
    if (size > largestPayload)
        return 0;
    return size < smallestPayload ? smallestPayload : (size + 15) & ~size_t{15};
}

}  // namespace

struct ImxMemPool {
    uint32_t firstMap = 0;
    uint32_t secondMaps[firstLevels] = {};
    Block* heads[firstLevels][secondLevels] = {};
    std::mutex lock;  // taken by the front, not by the pool's own operations

    void insert(Block* block) {
        const SizeClass at = insertClass(block->size());
        Block*& head = heads[at.first][at.second];
        block->previousFree = nullptr;
        block->nextFree = head;
        if (head)
            head->previousFree = block;
        head = block;
        firstMap |= 1u << at.first;
        secondMaps[at.first] |= 1u << at.second;
    }

    void unlink(Block* block) {
        if (block->nextFree)
            block->nextFree->previousFree = block->previousFree;
        if (block->previousFree) {
            block->previousFree->nextFree = block->nextFree;
            return;
        }
        const SizeClass at = insertClass(block->size());
        heads[at.first][at.second] = block->nextFree;
        if (block->nextFree)
            return;
        secondMaps[at.first] &= ~(1u << at.second);
        if (!secondMaps[at.first])
            firstMap &= ~(1u << at.first);
    }

    // The class below the search class may hold blocks between the request and its rounded size.
    Block* findBelow(SizeClass at, size_t size) const {
        if (at.second) {
            --at.second;
        } else {
            if (!at.first)
                return nullptr;
            --at.first;
            at.second = secondLevels - 1;
        }
        Block* block = heads[at.first][at.second];
        while (block && block->size() < size)
            block = block->nextFree;
        return block;
    }

    void markFree(Block* block) {
        block->sizeAndFlags |= freeFlag;
        Block* next = block->next();
        next->previousPhysical = block;
        next->sizeAndFlags |= previousFreeFlag;
        insert(block);
    }

    // Makes a used block of `size` bytes out of one that is in no list; what is left over behind it
    // becomes free when it can hold a block.
    void use(Block* block, size_t size) {
        block->sizeAndFlags &= ~freeFlag;
        block->next()->sizeAndFlags &= ~previousFreeFlag;
        if (block->size() < size + smallestTail)
            return;
        const size_t rest = block->size() - size - headerSize;
        block->setSize(size);
        Block* tail = block->next();
        tail->sizeAndFlags = rest;
        markFree(tail);
    }

    void absorbNext(Block* block) {
        Block* next = block->next();
        if (!next->isFree())
            return;
        unlink(next);
        block->setSize(block->size() + next->size() + headerSize);
    }
};

ImxMemPool* ImxPoolCreate(void* area, size_t size) noexcept {
    void* start = area;
    if (!std::align(alignof(std::max_align_t), sizeof(ImxMemPool), start, size))
        return nullptr;
    constexpr size_t control = (sizeof(ImxMemPool) + 15) & ~size_t{15};
    if (size < control + 2 * headerSize + smallestPayload)
        return nullptr;
    ImxMemPool* pool = new (start) ImxMemPool;
    size_t payload = (size - control - 2 * headerSize) & ~size_t{15};
    if (payload > largestPayload)
        payload = largestPayload;
    Block* first = reinterpret_cast<Block*>(static_cast<char*>(start) + control);
    first->sizeAndFlags = payload;
    first->next()->sizeAndFlags = 0;
    pool->markFree(first);
    return pool;
}

// The first block of the given class or the next one above it that holds any.
static Block* ImxPoolFindList(const ImxMemPool& pool, SizeClass at) {
    if (at.first >= firstLevels)
        return nullptr;
    uint32_t second = pool.secondMaps[at.first] & (~0u << at.second);
    if (!second) {
        const uint32_t first = pool.firstMap & (~1u << at.first);
        if (!first)
            return nullptr;
        at.first = std::countr_zero(first);
        second = pool.secondMaps[at.first];
    }
    return pool.heads[at.first][std::countr_zero(second)];
}

void* ImxPoolAlloc(size_t size, ImxMemPool* pool) noexcept {
    size_t payload = payloadFor(size);
    if (!payload)
        return nullptr;
    size_t rounded = payload;
    const SizeClass at = searchClass(rounded);
    Block* block = ImxPoolFindList(*pool, at);
    if (block)
        payload = rounded;
    else
        block = pool->findBelow(at, payload);
    if (!block) {
        errno = ENOMEM;  // as from the C heap
        return nullptr;
    }
    pool->unlink(block);
    pool->use(block, payload);
    return block->payload();
}

void ImxPoolFree(void* payload, ImxMemPool* pool) noexcept {
    if (!payload)
        return;
    Block* block = Block::of(payload);
    pool->absorbNext(block);
    if (block->previousIsFree()) {
        Block* previous = block->previousPhysical;
        pool->unlink(previous);
        previous->setSize(previous->size() + block->size() + headerSize);
        block = previous;
    }
    pool->markFree(block);
}

void* ImxPoolRealloc(void* payload, size_t size, ImxMemPool* pool) noexcept {
    if (!payload)
        return size ? ImxPoolAlloc(size, pool) : nullptr;
    if (!size) {
        ImxPoolFree(payload, pool);
        return nullptr;
    }
    const size_t wanted = payloadFor(size);
    if (!wanted)
        return nullptr;
    Block* block = Block::of(payload);
    const size_t current = block->size();
    Block* next = block->next();
    const size_t reach = current + (next->isFree() ? next->size() + headerSize : 0);
    if (wanted <= reach) {
        pool->absorbNext(block);
        pool->use(block, wanted);
        return payload;
    }
    void* moved = ImxPoolAlloc(size, pool);
    if (!moved)
        return nullptr;
    std::memcpy(moved, payload, current);
    ImxPoolFree(payload, pool);
    return moved;
}

namespace {
std::atomic<ImxMemPool*> installedPool{nullptr};
}

ImxMemPool* ImxMemInstallPool(ImxMemPool* pool) noexcept {
    return installedPool.exchange(pool);
}

void* ImxMemAlloc(size_t size) noexcept {
    if (ImxMemPool* pool = installedPool.load(std::memory_order_acquire)) {
        std::lock_guard guard(pool->lock);
        return ImxPoolAlloc(size, pool);
    }
    if (size > largestHeapBlock)
        return nullptr;
    void* block = std::malloc(size);
    if (block && size >= smallestHugeBlock)
        useLargePages(block, size);
    return block;
}

void* ImxMemCalloc(size_t count) noexcept {
    if (installedPool.load(std::memory_order_acquire)) {
        void* block = count ? ImxMemAlloc(count) : nullptr;
        return block ? std::memset(block, 0, count) : nullptr;
    }
    return count > largestHeapBlock ? nullptr : std::calloc(count, 1);
}

void* ImxMemRealloc(void* block, size_t size) noexcept {
    if (ImxMemPool* pool = installedPool.load(std::memory_order_acquire)) {
        std::lock_guard guard(pool->lock);
        return ImxPoolRealloc(block, size, pool);
    }
    return size > largestHeapBlock ? nullptr : std::realloc(block, size);
}

void ImxMemFree(void* block) noexcept {
    if (ImxMemPool* pool = installedPool.load(std::memory_order_acquire)) {
        std::lock_guard guard(pool->lock);
        ImxPoolFree(block, pool);
        return;
    }
    std::free(block);
}
