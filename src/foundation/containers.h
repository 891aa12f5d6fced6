#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "foundation/failure.h"
#include "foundation/memory.h"
#include "foundation/text.h"

// A growable array of plain data with a cursor, the buffer of every buffered stream. `fill` counts
// the valid elements from the cursor on.
template <class T>
class cmnBuffer {
  public:
    // Throws when there is no memory.
    explicit cmnBuffer(uint32_t n) : data(cmnAllocArray<T>(n ? n : 1)), cursor(data), capacity(n) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (!data)
            throw std::bad_alloc();
    }
    ~cmnBuffer() { ImxMemFree(data); }
    cmnBuffer(const cmnBuffer&) = delete;
    cmnBuffer& operator=(const cmnBuffer&) = delete;

    // Room for n elements more; keeps the content and the cursor's offset. False, and nothing
    // changed, when there is no memory or the capacity would pass 2^31 - 1 elements.
    bool grow(uint32_t n) noexcept {
        const uint64_t wanted = uint64_t{capacity} + n;
        if (wanted > INT32_MAX || wanted > SIZE_MAX / sizeof(T))
            return false;
        const size_t offset = cursor - data;
        T* block = static_cast<T*>(ImxMemRealloc(data, (wanted ? wanted : 1) * sizeof(T)));
        if (!block)
            return false;
        data = block;
        cursor = block + offset;
        capacity = static_cast<uint32_t>(wanted);
        return true;
    }

    T* data;
    T* cursor;
    uint32_t capacity;
    uint32_t fill = 0;
};

// Base of every entry of a hash table: the entries are the objects themselves, so an object is in
// at most one table for each node base it has. Keys of type std::string_view and
// std::u16string_view compare by content, pointers by address; matches() decides.
template <class K>
class cmnHashNode {
  public:
    cmnHashNode() = default;
    cmnHashNode(const cmnHashNode&) = delete;
    cmnHashNode& operator=(const cmnHashNode&) = delete;
    virtual ~cmnHashNode() = default;
    virtual bool matches(K wanted) const { return wanted == key(); }
    virtual K key() const = 0;

  private:
    template <class, class, class>
    friend class cmnHash;
    cmnHashNode* next_ = nullptr;
    cmnHashNode* previous_ = nullptr;
    uint32_t hash_ = 0;
};

// The hash rules; a table names one, or takes cmnHashDefault.
struct cmnHashDjb2 {  // bytes as signed, 32-bit arithmetic; 5381 for no text
    static uint32_t hash(std::string_view key) noexcept;
};
// For names that come with a job. Every process has values of its own, so that nobody can make a
// file of names that all fall into one bucket.
struct cmnHashNames {
    static uint32_t hash(std::u16string_view key) noexcept;
};
struct cmnHashNoCase {  // the same for keys that match by cmnEqualNoCase
    static uint32_t hash(std::string_view key) noexcept;
    static uint32_t hash(std::u16string_view key) noexcept;
};
struct cmnHashSum {  // sum of the units
    static uint32_t hash(std::u16string_view key) noexcept;
};
struct cmnHashDefault {
    static uint32_t hash(std::string_view key) noexcept { return cmnHashDjb2::hash(key); }
    static uint32_t hash(std::u16string_view key) noexcept { return cmnHashSum::hash(key); }
    static uint32_t hash(const char* key) noexcept { return cmnHashDjb2::hash(key); }
    static uint32_t hash(const char16_t* key) noexcept { return cmnHashSum::hash(key); }
    static uint32_t hash(const void* key) noexcept {
        return hash(reinterpret_cast<uintptr_t>(key));
    }
    // Spread, since the low bits of addresses and packed keys say little.
    template <class Number>
    requires(std::is_integral_v<Number> || std::is_enum_v<Number>) static uint32_t
        hash(Number key) noexcept {
        return static_cast<uint32_t>((static_cast<uint64_t>(key) * 0x9E3779B97F4A7C15u) >> 32);
    }
};

// An intrusive chained hash table of T, which derives from cmnHashNode<K>. It owns its entries:
// clearing and destroying delete them.
template <class T, class K, class Rule = cmnHashDefault>
class cmnHash {
  public:
    // `buckets` is a power of two. Throws without memory.
    explicit cmnHash(uint32_t buckets)
        : buckets_(static_cast<Node**>(ImxMemCalloc(size_t{buckets} * sizeof(Node*)))),
          bucketCount_(buckets) {
        if (!buckets_)
            throw std::bad_alloc();
    }
    ~cmnHash() { clear(); }
    cmnHash(const cmnHash&) = delete;
    cmnHash& operator=(const cmnHash&) = delete;

    uint32_t count() const noexcept { return count_; }
    uint32_t bucketCount() const noexcept { return bucketCount_; }

    // Puts the entry in front of its bucket and takes it over. Equal keys may coexist: find answers
    // the one added last.
    void add(T* entry) noexcept {
        Node* node = entry;
        node->hash_ = Rule::hash(node->key());
        Node*& head = bucket(node->hash_);
        node->previous_ = nullptr;
        node->next_ = head;
        if (head)
            head->previous_ = node;
        head = node;
        ++count_;
    }

    T* find(K key) const noexcept {
        const uint32_t hash = Rule::hash(key);
        for (Node* node = bucket(hash); node; node = node->next_)
            if (node->hash_ == hash && node->matches(key))
                return static_cast<T*>(node);
        return nullptr;
    }

    // Takes the entry out without deleting it. An entry that is in no table changes nothing.
    void remove(T* entry) noexcept {
        Node* node = entry;
        Node*& head = bucket(node->hash_);
        if (node->previous_)
            node->previous_->next_ = node->next_;
        else if (head == node)
            head = node->next_;
        else
            return;
        if (node->next_)
            node->next_->previous_ = node->previous_;
        node->next_ = node->previous_ = nullptr;
        --count_;
    }

    // Deletes all entries.
    void clear() noexcept {
        for (uint32_t i = 0; count_ && i < bucketCount_; ++i)
            while (Node* node = buckets_[i]) {
                remove(static_cast<T*>(node));
                delete static_cast<T*>(node);
            }
    }

    // Calls visit(T&) for every entry, bucket by bucket, the last added first. The call may remove
    // (and delete) the entry that it is given, no other.
    template <class Visit>
    void forEach(Visit&& visit) const {
        for (uint32_t i = 0; i < bucketCount_; ++i)
            for (Node *node = buckets_[i], *next; node; node = next) {
                next = node->next_;
                visit(*static_cast<T*>(node));
            }
    }

  private:
    using Node = cmnHashNode<K>;
    Node*& bucket(uint32_t hash) const noexcept { return buckets_[hash & (bucketCount_ - 1)]; }

    cmnBlock<Node*[]> buckets_;
    uint32_t bucketCount_;
    uint32_t count_ = 0;
};

// A set of small integers; grows as needed.
class cmnSet {
  public:
    cmnSet() noexcept = default;
    cmnSet(const cmnSet& other);
    cmnSet& operator=(const cmnSet& other);
    ~cmnSet();

    void set(uint32_t i);  // throws when it has to grow and there is no memory
    void reset(uint32_t i) noexcept;
    void clear() noexcept;
    bool test(uint32_t i) const noexcept {
        return i < capacity_ && (words()[i / 32] >> (i % 32) & 1);
    }
    void grow(uint32_t n);  // to at least n bits
    uint32_t capacity() const noexcept { return capacity_; }

  private:
    const uint32_t* words() const noexcept { return capacity_ > 32 ? array_ : &word_; }
    uint32_t* words() noexcept { return capacity_ > 32 ? array_ : &word_; }

    uint32_t capacity_ = 32;  // a multiple of 32
    union {
        uint32_t word_ = 0;  // while the capacity is 32
        uint32_t* array_;
    };
};
