#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "foundation/memory.h"

class cmnProgress;

// What a page may still take. Work is counted in steps of about a nanosecond (xamlCost), never by
// the clock: a page prints on every machine or on none. Pages that are put together on one side add
// their allowances up.
struct xamlAllowance {
    int64_t memory;  // bytes that it holds at a time
    int64_t work;

    // Of a page that the system makes.
    static constexpr xamlAllowance ofMadePage() { return {128 << 20, 1'000'000'000}; }
    // Of a page whose markup takes so many bytes in the archive. What is really written down pays
    // for itself, so that only what a small file multiplies meets the limit.
    static xamlAllowance ofMarkup(uint64_t storedBytes);
    // For reading a dictionary part, of which a page may name many.
    static xamlAllowance ofDictionary(uint64_t storedBytes);

    void operator+=(const xamlAllowance& other) {
        memory += other.memory;
        work += other.work;
    }
};

// While one exists, all that its thread makes for pages and does for them is taken from an
// allowance, before it is done: nodes and xamlVectors charge themselves and give their memory back,
// loops whose length a file can choose call charge(). Without one nothing is counted.
//
// Every charge may throw cmnException: with an event when the allowance is used up, and "Cancel
// detected" when the job is cancelled.
class xamlBudget {
  public:
    // The allowance outlives the budget. Progress may be null. Work counts `scale` times less, for
    // sides of more pixels or bands than the usual ones.
    xamlBudget(xamlAllowance& allowance, const cmnProgress* progress, double scale = 1);
    ~xamlBudget();
    xamlBudget(const xamlBudget&) = delete;
    xamlBudget& operator=(const xamlBudget&) = delete;

    static void charge(uint64_t steps);
    // For one block of the heap.
    static void take(uint64_t bytes);
    static void giveBack(uint64_t bytes) noexcept;
    // Memory that a later step is going to take. It counts until this budget ends.
    static void promise(uint64_t bytes);
    static uint64_t memoryLeft() noexcept;

  private:
    void spend(uint64_t steps);
    void hold(uint64_t bytes);
    [[noreturn]] void refuse(const char* message);

    xamlAllowance& allowance_;
    const cmnProgress* const progress_;
    xamlBudget* const outer_;
    const double scale_;
    int64_t work_;  // left, scaled
    int64_t promised_ = 0;
    bool refused_ = false;
};

// In steps, for one of each.
namespace xamlCost {
constexpr uint64_t visit = 20;      // a node, on a walk that does little with it
constexpr uint64_t skip = 80;       // an element of another band, which is seldom in the cache
constexpr uint64_t element = 400;   // read, rewritten by a pass, or drawn into a band
constexpr uint64_t point = 6;       // measured, or passed on the way to edges
constexpr uint64_t newPoint = 40;   // of a curve or an outline
constexpr uint64_t crossing = 6;    // of an edge and a row
constexpr uint64_t run = 30;        // of pixels, looked up and copied
constexpr uint64_t color = 150;     // converted or mixed
constexpr uint64_t glyph = 200;     // placed or drawn
constexpr uint64_t image = 5000;    // asked for, however small
constexpr uint64_t mixedPixel = 2;  // painted through a bitmap, or with an opacity
constexpr uint64_t imagePixel = 4;  // resampled
// Pixels for one step.
constexpr uint64_t solidPixels = 6;
constexpr uint64_t maskPixels = 32;
}  // namespace xamlCost

template <class T>
struct xamlAllocator : cmnAllocator<T> {
    xamlAllocator() = default;
    template <class U>
    xamlAllocator(const xamlAllocator<U>&) noexcept {}
    T* allocate(size_t count) {
        xamlBudget::take(count * sizeof(T));
        return cmnAllocator<T>::allocate(count);
    }
    void deallocate(T* block, size_t count) noexcept {
        xamlBudget::giveBack(count * sizeof(T));
        cmnAllocator<T>::deallocate(block, count);
    }
};

// For every array of a page whose length a file can choose.
template <class T>
using xamlVector = std::vector<T, xamlAllocator<T>>;

template <class T>
uint64_t xamlBytesOf(const xamlVector<T>& vector) {
    return vector.size() * sizeof(T);
}
