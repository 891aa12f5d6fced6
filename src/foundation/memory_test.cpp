/*
 * Puts pools under random load and at their limits, then the front that can serve from one. Each
 * case builds its own `Area`, so no pool state passes between cases. The random case fills blocks
 * with a mark and looks for changed bytes later, which would show overlapping blocks or lost
 * contents. The others pin down an exact fit, null for impossible sizes, and switching the front
 * to a pool and back.
 */
#include "foundation/memory.h"

#include <doctest/doctest.h>

#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

namespace {
struct Area {
    explicit Area(size_t size) : bytes(size), pool(ImxPoolCreate(bytes.data(), size)) {}
    // Stays declared before `pool`: members are initialised in this order, and the pool is laid
    // out inside these bytes.
    std::vector<char> bytes;
    ImxMemPool* pool;
};

// The largest block that the pool can serve now.
size_t largest(ImxMemPool* pool) {
    size_t low = 0, high = size_t{1} << 30;
    // Bisects between a size taken as served and one taken as refused. Each probe is freed at
    // once, so the next one meets the same pool.
    while (low + 1 < high) {
        const size_t middle = (low + high) / 2;
        void* block = ImxPoolAlloc(middle, pool);
        ImxPoolFree(block, pool);
        (block ? low : high) = middle;
    }
    return low;
}
}  // namespace

TEST_CASE("A pool keeps its blocks apart and gets all memory back") {
    Area area(1 << 20);
    REQUIRE(area.pool);
    // Measured while the pool is empty. Getting the same figure at the end takes freed neighbours
    // that have merged again.
    const size_t whole = largest(area.pool);
    struct Held {
        uint8_t* data;
        size_t size;
        uint8_t mark;
    };
    std::vector<Held> held;
    std::mt19937 random(7);
    int damaged = 0;
    const auto check = [&](const Held& block, size_t size) {
        for (size_t i = 0; i < size; ++i)
            damaged += block.data[i] != block.mark;
    };
    for (int round = 0; round < 20000; ++round) {
        // Seven draws in eight give 1 to 300 bytes, the eighth 1 to 20000.
        const size_t size = random() % (random() % 8 ? 300 : 20000) + 1;
        const uint8_t mark = static_cast<uint8_t>(round);
        const uint32_t action = random() % 4;
        const size_t chosen = held.empty() ? 0 : random() % held.size();
        // Allocating is twice as likely as freeing, so the pool runs full, and a null answer is
        // passed over.
        if (action < 2 || held.empty()) {
            if (auto* data = static_cast<uint8_t*>(ImxPoolAlloc(size, area.pool))) {
                damaged += reinterpret_cast<uintptr_t>(data) % 16 != 0;
                std::memset(data, mark, size);
                held.push_back({data, size, mark});
            }
        } else if (action == 2) {
            Held& block = held[chosen];
            if (void* moved = ImxPoolRealloc(block.data, size, area.pool)) {
                block.data = static_cast<uint8_t*>(moved);
                // Only the part common to both sizes must survive: from 300 to 100 bytes, 100 are
                // compared.
                check(block, std::min(size, block.size));
                block.size = size;
                std::memset(moved, block.mark, size);
            }
        } else {
            check(held[chosen], held[chosen].size);
            ImxPoolFree(held[chosen].data, area.pool);
            held[chosen] = held.back();
            held.pop_back();
        }
    }
    for (const Held& block : held) {
        check(block, block.size);
        ImxPoolFree(block.data, area.pool);
    }
    CHECK(damaged == 0);
    CHECK(largest(area.pool) == whole);
}

TEST_CASE("A block between the request and its size class is still found") {
    Area area(16384);
    // Leaves one free block of exactly 1040 bytes between two used ones.
    void* hole = ImxPoolAlloc(1040, area.pool);
    ImxPoolRealloc(hole, 1040, area.pool);
    void* fence = ImxPoolAlloc(16, area.pool);
    // Uses up the rest, so that the hole is all that can answer below.
    while (ImxPoolAlloc(16, area.pool)) {
    }
    ImxPoolFree(hole, area.pool);
    CHECK(ImxPoolAlloc(1041, area.pool) == nullptr);
    CHECK(ImxPoolAlloc(1040, area.pool) == hole);
    CHECK(fence != nullptr);
}

TEST_CASE("Sizes beyond the classes and near the address range answer null") {
    Area area(4096 * 4);
    // Rounding the last size up to 16 by adding 15 would wrap around to 6.
    for (const size_t size :
         {size_t{1} << 30, (size_t{1} << 30) - 15, ~size_t{0}, ~size_t{0} - 8}) {
        CHECK(ImxPoolAlloc(size, area.pool) == nullptr);
        void* block = ImxPoolAlloc(16, area.pool);
        CHECK(ImxPoolRealloc(block, size, area.pool) == nullptr);
        // A failed reallocation leaves the old block alive, so it is still to be freed.
        ImxPoolFree(block, area.pool);
    }
    CHECK(ImxMemAlloc(~size_t{0}) == nullptr);
    CHECK(ImxPoolCreate(area.bytes.data(), 100) == nullptr);
}

TEST_CASE("The front serves from an installed pool") {
    Area area(32768);
    ImxMemPool* before = ImxMemInstallPool(area.pool);
    void* block = ImxMemAlloc(100);
    const bool inside = block >= area.bytes.data() && block < area.bytes.data() + area.bytes.size();
    void* none = ImxMemCalloc(0);
    // More than the whole area: the front must answer null and not turn to the C heap.
    void* tooLarge = ImxMemAlloc(40000);
    // Freed before the pool is taken out, since a block goes back through the front that gave it.
    ImxMemFree(block);
    CHECK(ImxMemInstallPool(before) == area.pool);
    CHECK(inside);
    CHECK(none == nullptr);
    CHECK(tooLarge == nullptr);
}
