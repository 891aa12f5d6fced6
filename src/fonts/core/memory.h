#pragma once

#include <cstdint>
#include <type_traits>

struct FzenChar;
struct FzenContext;
struct FzenFont;
struct FzenInstance;

// The engine's memory comes from three budgets, each a plain count of bytes. Blocks arrive zeroed
// and aligned to 8 bytes; each remembers its budget and always goes back to it.
//
//   characters  cached characters and instances; evicts the least recently used characters
//   font        font objects with their tables; evicts fonts that are not in use
//   work        buffers that live for one operation or one entering of the engine; no eviction

enum class FzenBudget : std::uint32_t { characters, font, work };

struct FzenBudgetCount {
    std::uint32_t remaining;
    std::uint32_t maxRequest;  // the largest single request
};

// Records linked through their `next` and `prev`, the most recently used first.
template <class Record>
struct FzenList {
    Record* first;
    Record* last;

    void addFirst(Record& record) {
        record.prev = nullptr;
        record.next = first;
        (first ? first->prev : last) = &record;
        first = &record;
    }
    void remove(Record& record) {
        (record.prev ? record.prev->next : first) = record.next;
        (record.next ? record.next->prev : last) = record.prev;
        record.next = record.prev = nullptr;
    }
    void moveFirst(Record& record) {
        if (first == &record)
            return;
        remove(record);
        addFirst(record);
    }
};

struct FzenMemory {
    FzenBudgetCount budgets[3];
    FzenList<FzenFont> fonts;
    FzenList<FzenInstance> instances;
    FzenInstance* instancesByHash[1024];
    FzenList<FzenChar> chars;
    FzenChar* largeChar;  // freed before the next character is allocated
    // The process itself refused memory while the last character was made. Without it an error
    // about memory means that the font asked for more than the budgets hold.
    bool refused;
};

// Null when the budget or the process refuses. `size` may be any number; 0 counts as 1.
void* fzenCharAlloc(FzenContext& context, std::uint64_t size);
void* fzenCacheAlloc(FzenContext& context, std::uint64_t size);
void* fzenWorkAlloc(FzenContext& context, std::uint64_t size);

// The same with the budget as an argument.
void* fzenBlockAlloc(FzenContext& context, std::uint64_t size, FzenBudget budget);

// A block of the new size with the old contents, in the old block's budget. Null when refused: the
// old block stays. A null block is allocated from `budget`; size 0 frees and gives null.
void* fzenBlockRealloc(FzenContext& context, void* block, std::uint64_t size, FzenBudget budget);

// Gives any block back to its budget; null does nothing.
void fzenBlockFree(FzenContext& context, void* block);

// `count` zeroed records; null when refused, whatever the count.
template <class Record>
Record* fzenRecords(FzenContext& context, std::uint64_t count, FzenBudget budget) {
    static_assert(std::is_trivially_destructible_v<Record> && alignof(Record) <= 8);
    if (count > 0xFFFFFFFF)
        return nullptr;
    return static_cast<Record*>(fzenBlockAlloc(context, count * sizeof(Record), budget));
}

// Holds a block for as long as it lives.
class FzenHeldBlock {
  public:
    FzenHeldBlock(FzenContext& context, void* block) : context_(context), block_(block) {}
    ~FzenHeldBlock() { fzenBlockFree(context_, block_); }

    FzenHeldBlock(const FzenHeldBlock&) = delete;
    FzenHeldBlock& operator=(const FzenHeldBlock&) = delete;

    std::uint8_t* data() const { return static_cast<std::uint8_t*>(block_); }

  private:
    FzenContext& context_;
    void* block_;
};

// Frees what `pointer` holds and clears it.
template <class Record>
void fzenRelease(FzenContext& context, Record*& pointer) {
    fzenBlockFree(context, const_cast<std::remove_const_t<Record>*>(pointer));
    pointer = nullptr;
}

// A buffer of the work budget that grows when a character needs more. Its contents are kept while
// it grows and mean nothing after the character.
struct FzenWorkBuffer {
    std::uint8_t* data;
    std::uint32_t size;
};

struct FzenWorkBuffers {
    FzenWorkBuffer points, contours, segments;  // outline being recorded
    FzenWorkBuffer runs, crossings, active;     // edges being filled
    FzenWorkBuffer outline;                     // glyph of an own format
    FzenWorkBuffer trail;                       // drop-out pixels
};

// Makes room for `size` bytes; false when the budget refuses.
bool fzenBufferRoom(FzenContext& context, FzenWorkBuffer& buffer, std::uint64_t size);

// Frees the buffers larger than `keep` bytes.
void fzenBuffersTrim(FzenContext& context, std::uint32_t keep);

// Blocks that belong together and are freed together.
struct FzenHandleTable {
    void** blocks;
    std::int32_t capacity, count;
    std::uint32_t error;  // of the last operation that failed
};

void* fzenHandleAdd(FzenContext& context, FzenHandleTable& table, std::uint64_t size,
                    FzenBudget budget);
// A null block is added to the font budget; size 0 frees.
void* fzenHandleResize(FzenContext& context, FzenHandleTable& table, void* block,
                       std::uint64_t size);
void fzenHandleFree(FzenContext& context, FzenHandleTable& table, void* block);
void fzenTablesFree(FzenContext& context, FzenHandleTable& table);
