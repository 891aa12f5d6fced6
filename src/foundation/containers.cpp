/*
 * Computes the hashes for the tables and manages the storage of the bit set. The seeded rules mix
 * each unit into a 64-bit state that starts from a value drawn at run time; the others are fixed
 * sums. The set holds 32 bits in the object itself and moves to the heap when it outgrows them;
 * capacity_ tells which member of the union is valid, so both change together.
 */
#include "foundation/containers.h"

#include "platform/uuid.h"

namespace {

template <class Unit, class Fold>
uint32_t seeded(std::basic_string_view<Unit> key, Fold&& fold) noexcept {
    // Drawn once per unit type and fold, then constant: tables store the hashes of their entries
    // and would no longer find them if it changed.
    static const uint64_t seed = platformUuidCreate().Data1 * 0x9E3779B97F4A7C15u;
    uint64_t hash = seed;
    for (const Unit c : key) {
        hash = (hash ^ static_cast<std::make_unsigned_t<Unit>>(fold(c))) * 0x9E3779B97F4A7C15u;
        // Multiplying carries only upwards, and buckets are chosen by the low bits, so the high
        // half is folded down.
        hash ^= hash >> 32;
    }
    return static_cast<uint32_t>(hash);
}

}  // namespace

uint32_t cmnHashDjb2::hash(std::string_view key) noexcept {
    uint32_t hash = 5381;
    for (const char c : key)
        hash = hash * 33 + static_cast<uint32_t>(static_cast<signed char>(c));
    return hash;
}

uint32_t cmnHashNames::hash(std::u16string_view key) noexcept {
    return seeded(key, [](auto c) { return c; });
}
uint32_t cmnHashNoCase::hash(std::string_view key) noexcept {
    return seeded(key, [](auto c) { return cmnLower(c); });
}
uint32_t cmnHashNoCase::hash(std::u16string_view key) noexcept {
    return seeded(key, [](auto c) { return cmnLower(c); });
}

uint32_t cmnHashSum::hash(std::u16string_view key) noexcept {
    uint32_t hash = 0;
    for (const char16_t c : key)
        hash += c;
    return hash;
}

cmnSet::cmnSet(const cmnSet& other) {
    *this = other;
}

cmnSet& cmnSet::operator=(const cmnSet& other) {
    if (this == &other)
        return *this;
    if (other.capacity_ > capacity_)
        grow(other.capacity_);
    // The other set may be smaller: with 128 bits here and 32 there, the copy fills 4 bytes and
    // the other 12 must be zero.
    clear();
    std::memcpy(words(), other.words(), other.capacity_ / 8);
    return *this;
}

cmnSet::~cmnSet() {
    if (capacity_ > 32)
        ImxMemFree(array_);
}

void cmnSet::set(uint32_t i) {
    if (i >= capacity_)
        grow(i + 1);
    words()[i / 32] |= 1u << (i % 32);
}

void cmnSet::reset(uint32_t i) noexcept {
    if (i < capacity_)
        words()[i / 32] &= ~(1u << (i % 32));
}

void cmnSet::clear() noexcept {
    std::memset(words(), 0, capacity_ / 8);
}

void cmnSet::grow(uint32_t n) {
    if (n <= capacity_)
        return;
    // Rounds up without adding to n, which could wrap. 100 bits take 3 + 1 words.
    const uint32_t count = n / 32 + (n % 32 != 0);
    const uint32_t before = capacity_ / 32;
    // The capacity itself must stay a 32-bit number.
    uint32_t* grown = nullptr;
    if (count < UINT32_MAX / 32)
        grown = static_cast<uint32_t*>(
            ImxMemRealloc(capacity_ > 32 ? array_ : nullptr, size_t{count} * 4));
    if (!grown)
        throw std::bad_alloc();
    // The realloc started from null, so the inline word is carried over by hand, before array_
    // overwrites it in the union.
    if (capacity_ == 32)
        grown[0] = word_;
    std::memset(grown + before, 0, size_t{count - before} * 4);
    array_ = grown;
    capacity_ = count * 32;
}
