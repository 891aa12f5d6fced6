#pragma once

#include <cstddef>
#include <memory>
#include <new>

// The allocation front: every heap block of the class layers, the codecs and the device module
// comes from these four operations. They serve from the C heap, or from a pool while one is
// installed. None of them throws; a null result means that memory ran out. A block is freed and
// reallocated through the same front that allocated it.
void* ImxMemAlloc(size_t size) noexcept;
void* ImxMemCalloc(size_t count) noexcept;
void* ImxMemRealloc(void* block, size_t size) noexcept;
void ImxMemFree(void* block) noexcept;

struct ImxMemPool;

// A two-level segregated-fit pool inside `area`, which stays the caller's and must outlive the
// pool. Null when the area is too small to hold a single block. Payloads are 16-byte aligned.
ImxMemPool* ImxPoolCreate(void* area, size_t size) noexcept;
void* ImxPoolAlloc(size_t size, ImxMemPool* pool) noexcept;
void* ImxPoolRealloc(void* block, size_t size, ImxMemPool* pool) noexcept;
void ImxPoolFree(void* block, ImxMemPool* pool) noexcept;

// Makes the front serve from `pool` (null: from the C heap again) and returns the pool before it.
// Only while no block of the front is alive that is still to be freed or reallocated.
ImxMemPool* ImxMemInstallPool(ImxMemPool* pool) noexcept;

struct ImxMemDeleter {
    void operator()(void* block) const noexcept { ImxMemFree(block); }
};

// An owned block of plain data: cmnBlock<uint8_t[]> bytes(cmnAllocArray<uint8_t>(n)).
template <class T>
using cmnBlock = std::unique_ptr<T, ImxMemDeleter>;

// Room for `count` elements of plain data, or null: also when the size passes the address range.
template <class T>
T* cmnAllocArray(size_t count) noexcept {
    if (count > static_cast<size_t>(-1) / 2 / sizeof(T))
        return nullptr;
    return static_cast<T*>(ImxMemAlloc(count * sizeof(T)));
}

// Base of classes whose objects live in blocks of the front. `new` throws std::bad_alloc.
struct cmnHeapObject {
    static void* operator new(size_t size) {
        if (void* block = ImxMemAlloc(size))
            return block;
        throw std::bad_alloc();
    }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* block) noexcept { ImxMemFree(block); }
};

// Lets standard containers take their memory from the front.
template <class T>
struct cmnAllocator {
    using value_type = T;
    cmnAllocator() = default;
    template <class U>
    cmnAllocator(const cmnAllocator<U>&) noexcept {}
    T* allocate(size_t count) {
        if (T* block = cmnAllocArray<T>(count))
            return block;
        throw std::bad_alloc();
    }
    void deallocate(T* block, size_t) noexcept { ImxMemFree(block); }
    template <class U>
    bool operator==(const cmnAllocator<U>&) const noexcept {
        return true;
    }
};
