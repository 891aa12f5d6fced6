#pragma once

#include <cstdint>
#include <list>
#include <unordered_map>
#include <utility>

#include "foundation/memory.h"

// Entries in the order of their last use, found by a hash and a test. Finding allocates nothing.
template <class Entry>
class pntRecent {
  public:
    // The entry of that hash which passes the test; it becomes the most recent one.
    template <class Test>
    Entry* find(uint32_t hash, const Test& test) {
        const auto [begin, end] = index_.equal_range(hash);
        for (auto each = begin; each != end; ++each) {
            if (test(each->second->entry)) {
                entries_.splice(entries_.begin(), entries_, each->second);
                return &each->second->entry;
            }
        }
        return nullptr;
    }
    // As the most recent one. Throws without memory; then nothing is added.
    void add(uint32_t hash, Entry entry) {
        entries_.push_front({std::move(entry), hash});
        try {
            index_.emplace(hash, entries_.begin());
        } catch (...) {
            entries_.pop_front();
            throw;
        }
    }

    uint32_t count() const { return static_cast<uint32_t>(entries_.size()); }
    // The least recently used entry; there must be one.
    const Entry& oldest() const { return entries_.back().entry; }
    void dropOldest() {
        const auto last = std::prev(entries_.end());
        auto each = index_.find(last->hash);
        while (each->second != last)
            ++each;
        index_.erase(each);
        entries_.pop_back();
    }
    void clear() {
        index_.clear();
        entries_.clear();
    }

  private:
    struct Node {
        Entry entry;
        uint32_t hash;
    };
    using List = std::list<Node, cmnAllocator<Node>>;
    using Place = std::pair<const uint32_t, typename List::iterator>;

    List entries_;  // the most recently used one first
    std::unordered_multimap<uint32_t, typename List::iterator, std::hash<uint32_t>,
                            std::equal_to<uint32_t>, cmnAllocator<Place>>
        index_;
};
