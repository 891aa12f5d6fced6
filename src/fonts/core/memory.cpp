/*
 * Hands out zeroed blocks against three byte budgets and takes them back. Allocation first checks
 * the request and the bytes remaining, then asks the process, and after either kind of shortage
 * evicts cached objects until the block fits or nothing can be spared. Resizing, work buffers and
 * handle tables are all built on that one path, so a refusal anywhere comes back as null or false
 * with the budgets still in balance. The header in front of a block decides which budget is
 * credited when it is freed.
 */
#include "fonts/core/memory.h"

#include <cstring>

#include "fonts/core/cache.h"
#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "foundation/memory.h"

// Every block is one allocation of the process: an 8-byte header with the size charged and the
// budget, then the caller's bytes.

namespace {

struct BlockHeader {
    std::uint32_t charged;
    std::uint32_t budget;
};

BlockHeader* headerOf(void* block) {
    return static_cast<BlockHeader*>(block) - 1;
}

// The bytes the caller may use, which can be up to 7 more than he asked for: a request of 6 is
// charged (6 + 8 + 7) & ~7 = 16, which leaves 8.
std::uint32_t payloadOf(void* block) {
    return headerOf(block)->charged - static_cast<std::uint32_t>(sizeof(BlockHeader));
}

// Takes back the least recently used object of the budget; false when there is none to spare.
bool evict(FzenContext& context, FzenBudget budget) {
    FzenMemory& memory = context.memory;
    if (budget == FzenBudget::characters && memory.chars.last) {
        fzenCharFree(context, *memory.chars.last);
        return true;
    }
    // Only the end of the list is looked at: a last font in use ends the eviction. The work budget
    // matches neither case, so its allocations get a single try.
    if (budget == FzenBudget::font && memory.fonts.last && !memory.fonts.last->inUse) {
        fzenFontClose(context, *memory.fonts.last);
        return true;
    }
    return false;
}

}  // namespace

void* fzenBlockAlloc(FzenContext& context, std::uint64_t size, FzenBudget budget) {
    FzenBudgetCount& count = context.memory.budgets[static_cast<int>(budget)];
    // This comes before the rounding below, where a size of ~0 would wrap round to a charge of 8
    // bytes.
    if (size > count.maxRequest)
        return nullptr;
    if (budget == FzenBudget::characters && context.memory.largeChar)
        fzenCharFree(context, *context.memory.largeChar);

    const auto charged = static_cast<std::uint32_t>((size + sizeof(BlockHeader) + 7) & ~7ull);
    // Counted once, however many evictions follow. The meter's add cannot refuse, so the
    // allocation does not fail for want of steps.
    context.meter.add(fzenCost::block + charged / fzenCost::blockBytes);
    do {
        // In a do-while loop this jumps to the condition, so a short budget leads to an eviction
        // and another try, not straight back to the top.
        if (charged > count.remaining)
            continue;
        if (auto* header = static_cast<BlockHeader*>(ImxMemCalloc(charged))) {
            *header = {charged, static_cast<std::uint32_t>(budget)};
            count.remaining -= charged;
            return header + 1;
        }
        // Reached only when the budget had room but the process did not. The flag stays set even
        // if a later round succeeds.
        context.memory.refused = true;
    } while (evict(context, budget));
    return nullptr;
}

void* fzenCharAlloc(FzenContext& context, std::uint64_t size) {
    return fzenBlockAlloc(context, size, FzenBudget::characters);
}

void* fzenCacheAlloc(FzenContext& context, std::uint64_t size) {
    return fzenBlockAlloc(context, size, FzenBudget::font);
}

void* fzenWorkAlloc(FzenContext& context, std::uint64_t size) {
    return fzenBlockAlloc(context, size, FzenBudget::work);
}

void fzenBlockFree(FzenContext& context, void* block) {
    if (!block)
        return;
    BlockHeader* header = headerOf(block);
    context.memory.budgets[header->budget].remaining += header->charged;
    ImxMemFree(header);
}

// Always moves the block, even to make it smaller. Old and new are both charged until the copy is
// done, so the budget must have room for the two together. The allocation may evict, so the block
// must not belong to an object that can be evicted meanwhile.
void* fzenBlockRealloc(FzenContext& context, void* block, std::uint64_t size, FzenBudget budget) {
    if (size == 0) {
        fzenBlockFree(context, block);
        return nullptr;
    }
    if (!block)
        return fzenBlockAlloc(context, size, budget);
    void* larger = fzenBlockAlloc(context, size, FzenBudget{headerOf(block)->budget});
    if (!larger)
        return nullptr;
    std::memcpy(larger, block, size < payloadOf(block) ? size : payloadOf(block));
    fzenBlockFree(context, block);
    return larger;
}

// After growth the data lies elsewhere, so pointers into the buffer must be taken again. On
// failure the buffer is unchanged.
bool fzenBufferRoom(FzenContext& context, FzenWorkBuffer& buffer, std::uint64_t size) {
    if (size <= buffer.size)
        return true;
    // Doubling keeps the copying small; near the end of the budget smaller steps may still fit.
    for (const std::uint64_t wanted : {size * 2, size + 16384, size}) {
        // For 100000 bytes the tries are 200000, 116384 and 100000. A refused try leaves the old
        // block alone, so the next can still copy from it.
        void* data = fzenBlockRealloc(context, buffer.data, wanted, FzenBudget::work);
        if (!data)
            continue;
        buffer = {static_cast<std::uint8_t*>(data), static_cast<std::uint32_t>(wanted)};
        return true;
    }
    return false;
}

void fzenBuffersTrim(FzenContext& context, std::uint32_t keep) {
    FzenWorkBuffers& all = context.buffers;
    // A buffer missing from this list would never be trimmed. Clearing the size as well makes the
    // next fzenBufferRoom allocate afresh.
    for (FzenWorkBuffer* buffer : {&all.points, &all.contours, &all.segments, &all.runs,
                                   &all.crossings, &all.active, &all.outline, &all.trail}) {
        if (buffer->size <= keep)
            continue;
        fzenBlockFree(context, buffer->data);
        *buffer = {};
    }
}

namespace {

// The entry that holds `block`; for null a free entry. Null when there is none.
void** findEntry(FzenHandleTable& table, const void* block) {
    for (std::int32_t i = 0; i < table.capacity; ++i)
        if (table.blocks[i] == block)
            return &table.blocks[i];
    return nullptr;
}

bool growTable(FzenContext& context, FzenHandleTable& table, FzenBudget budget) {
    const std::int32_t capacity = table.capacity + 128 + table.capacity / 4;
    // Capacity goes from 0 to 128, then to 128 + 128 + 32 = 288. The added entries arrive zeroed,
    // which is what marks them as free for findEntry.
    void* blocks = fzenBlockRealloc(context, table.blocks, capacity * sizeof(void*), budget);
    if (!blocks)
        return false;
    table.blocks = static_cast<void**>(blocks);
    table.capacity = capacity;
    return true;
}

}  // namespace

void* fzenHandleAdd(FzenContext& context, FzenHandleTable& table, std::uint64_t size,
                    FzenBudget budget) {
    if (size == 0)
        return nullptr;
    void* block = fzenBlockAlloc(context, size, budget);
    // A failed growth must give back the new block, which no entry holds yet.
    if (!block || (table.count >= table.capacity && !growTable(context, table, budget))) {
        fzenBlockFree(context, block);
        table.error = fzenErrorTableMemory;
        return nullptr;
    }
    // Looked up only after the growth, which moves the array.
    void** entry = findEntry(table, nullptr);
    if (!entry) {
        fzenBlockFree(context, block);
        table.error = fzenErrorTableFull;
        return nullptr;
    }
    *entry = block;
    ++table.count;
    return block;
}

void* fzenHandleResize(FzenContext& context, FzenHandleTable& table, void* block,
                       std::uint64_t size) {
    if (!block)
        return fzenHandleAdd(context, table, size, FzenBudget::font);
    if (size == 0) {
        fzenHandleFree(context, table, block);
        return nullptr;
    }
    // The lookup comes before the block is touched, since a pointer from elsewhere has no header
    // to read.
    void** entry = findEntry(table, block);
    if (!entry) {
        table.error = fzenErrorResizeUnlisted;
        return nullptr;
    }
    // The block stays in its own budget; the one named here would count only for a null block.
    void* resized = fzenBlockRealloc(context, block, size, FzenBudget::font);
    if (!resized) {
        table.error = fzenErrorResizeMemory;
        return nullptr;
    }
    return *entry = resized;
}

void fzenHandleFree(FzenContext& context, FzenHandleTable& table, void* block) {
    if (!block)
        return;
    void** entry = findEntry(table, block);
    if (!entry) {
        table.error = fzenErrorFreeUnlisted;
        return;
    }
    fzenBlockFree(context, block);
    *entry = nullptr;
    // The capacity stays, and a later fzenHandleAdd fills the first gap.
    --table.count;
}

void fzenTablesFree(FzenContext& context, FzenHandleTable& table) {
    for (std::int32_t i = 0; i < table.capacity; ++i)
        fzenBlockFree(context, table.blocks[i]);
    // The array goes last because the loop reads the blocks from it.
    fzenBlockFree(context, table.blocks);
    table = {};
}
