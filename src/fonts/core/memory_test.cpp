/*
 * Runs the allocator against the budgets of a fake engine: plain blocks, resized blocks and handle
 * tables. The cases provoke refusals on purpose and then check that nothing was lost. Each ends by
 * asking whether the engine is empty, so a block that is not given back fails its case.
 */
#include "fonts/core/memory.h"

#include <doctest/doctest.h>

#include <cstring>

#include "fonts/core/test_technology.h"

TEST_CASE("budgets refuse what they cannot hold and get everything back") {
    FakeEngine engine;
    FzenContext& context = engine.context;
    for (const auto alloc : {fzenCharAlloc, fzenCacheAlloc, fzenWorkAlloc}) {
        CHECK(alloc(context, 1024001) == nullptr);
        CHECK(alloc(context, 0xFFFFFFFF) == nullptr);
        CHECK(alloc(context, ~0ull) == nullptr);
    }
    void* first = fzenWorkAlloc(context, 200000);
    // The first block still holds its bytes and work blocks are not evicted, so this is refused.
    // The smaller request after it shows that a refusal charges nothing.
    CHECK(fzenWorkAlloc(context, 200000) == nullptr);
    void* second = fzenWorkAlloc(context, 100000);
    CHECK(first);
    CHECK(second);
    fzenBlockFree(context, first);
    fzenBlockFree(context, second);
    CHECK(engine.isEmpty());
}

TEST_CASE("resized blocks keep their contents and their budget") {
    FakeEngine engine;
    FzenContext& context = engine.context;
    auto* block = static_cast<char*>(fzenWorkAlloc(context, 6));
    std::strcpy(block, "glyph");
    // The font budget named here must be ignored: the block came from the work budget, and the
    // untouched count of budget 1 proves that it stayed there.
    block = static_cast<char*>(fzenBlockRealloc(context, block, 5000, FzenBudget::font));
    CHECK(std::strcmp(block, "glyph") == 0);
    CHECK(block[4999] == 0);
    CHECK(context.memory.budgets[1].remaining == 1024000);
    // The result is not assigned, because the old block survives the refusal and the next line
    // frees it.
    CHECK(fzenBlockRealloc(context, block, 500000, FzenBudget::font) == nullptr);
    CHECK(fzenBlockRealloc(context, block, 0, FzenBudget::font) == nullptr);
    CHECK(engine.isEmpty());
}

TEST_CASE("handle tables list, resize and free their blocks") {
    FakeEngine engine;
    FzenContext& context = engine.context;
    FzenHandleTable table{};
    // One more than the first capacity of 128, so that the last block makes the table grow.
    void* blocks[129];
    for (void*& block : blocks)
        block = fzenHandleAdd(context, table, 10, FzenBudget::work);
    CHECK(table.count == 129);
    CHECK(table.capacity == 128 + 128 + 32);

    // The block moves, so blocks[0] is stale from here on.
    CHECK(fzenHandleResize(context, table, blocks[0], 3000) != nullptr);
    CHECK(context.memory.budgets[1].remaining == 1024000);
    int unlisted = 0;
    CHECK(fzenHandleResize(context, table, &unlisted, 8) == nullptr);
    CHECK(table.error == fzenErrorResizeUnlisted);
    fzenHandleFree(context, table, &unlisted);
    CHECK(table.error == fzenErrorFreeUnlisted);
    fzenHandleFree(context, table, blocks[7]);
    CHECK(table.count == 128);

    // With 128 of 288 entries taken the table need not grow, so the error comes from the block
    // itself.
    CHECK(fzenHandleAdd(context, table, 383000, FzenBudget::work) == nullptr);
    CHECK(table.error == fzenErrorTableMemory);
    fzenTablesFree(context, table);
    CHECK(engine.isEmpty());
}
