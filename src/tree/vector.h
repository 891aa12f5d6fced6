#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "foundation/memory.h"
#include "foundation/meter.h"

template <class T>
struct xamlAllocator : cmnAllocator<T> {
    xamlAllocator() = default;
    template <class U>
    xamlAllocator(const xamlAllocator<U>&) noexcept {}
    T* allocate(size_t count) {
        cmnMeter::take(count * sizeof(T));
        return cmnAllocator<T>::allocate(count);
    }
    void deallocate(T* block, size_t count) noexcept {
        cmnMeter::giveBack(count * sizeof(T));
        cmnAllocator<T>::deallocate(block, count);
    }
};

// For every array of a page whose length a file can choose: it counts in the page's allowance.
template <class T>
using xamlVector = std::vector<T, xamlAllocator<T>>;

template <class T>
uint64_t xamlBytesOf(const xamlVector<T>& vector) {
    return vector.size() * sizeof(T);
}
