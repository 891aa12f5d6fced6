/*
 * Checks the hash table, the bit set and the growing buffer. The table test counts living entries
 * through a shared counter, which shows that removing hands an entry back to the caller while
 * destroying the table deletes the rest. The other two look for content that must survive a move
 * to larger storage.
 */
#include "foundation/containers.h"

#include <doctest/doctest.h>

#include <string>

namespace {
struct Entry : cmnHashNode<std::string_view> {
    Entry(std::string name, int* alive) : name(std::move(name)), alive(alive) { ++*alive; }
    ~Entry() override { --*alive; }
    std::string_view key() const override { return name; }
    bool matches(std::string_view other) const override { return cmnEqualNoCase(name, other); }
    std::string name;
    int* alive;
};
}  // namespace

TEST_CASE("A hash table finds, removes and deletes its entries") {
    int alive = 0;
    {
        // Four buckets for 22 entries force long chains, so that unlinking is tried within a chain
        // and not only at its head.
        cmnHash<Entry, std::string_view, cmnHashNoCase> table(4);
        Entry* first = new Entry("Name", &alive);
        table.add(first);
        for (int i = 0; i < 20; ++i)
            table.add(new Entry("entry" + std::to_string(i), &alive));
        Entry* second = new Entry("NAME", &alive);
        table.add(second);
        CHECK(table.count() == 22);
        CHECK(table.find("name") == second);
        table.remove(second);
        // The entry has no predecessor and heads no bucket, so the call returns before it touches
        // the count.
        table.remove(second);  // no longer in the table
        delete second;
        CHECK(table.find("name") == first);
        int missing = 0;
        for (int i = 0; i < 20; ++i)
            missing += !table.find("ENTRY" + std::to_string(i));
        CHECK(missing == 0);
        table.forEach([&](Entry& entry) {
            if (entry.name.back() == '3') {
                table.remove(&entry);
                delete &entry;
            }
        });
        // 22 entries, less the second name, "entry3" and "entry13".
        CHECK(table.count() == 19);
        CHECK(table.find("entry13") == nullptr);
        CHECK(alive == 19);
    }
    CHECK(alive == 0);
    CHECK(cmnHashDjb2::hash("") == 5381);
    CHECK(cmnHashDjb2::hash("\xFF") == 5381 * 33 - 1);
    // Many names can be made of pairs that simple rules don't tell apart.
    CHECK(cmnHashNoCase::hash("ba") != cmnHashNoCase::hash("c@"));
    // With a factor of 33 both would give the same: 98 * 33 + 97 = 99 * 33 + 64 = 3331.
    CHECK(cmnHashNames::hash(u"ba") != cmnHashNames::hash(u"c@"));
}

TEST_CASE("A set keeps its bits when it grows") {
    cmnSet set;
    set.set(10);
    CHECK_FALSE(set.test(40));
    // Grows from 32 to 128 bits, so bit 10 has to move from the object to the heap.
    set.set(99);
    cmnSet copy = set;
    set.reset(10);
    int wrong = 0;
    for (uint32_t i = 0; i < 200; ++i)
        wrong += copy.test(i) != (i == 10 || i == 99);
    CHECK(wrong == 0);
    CHECK_FALSE(set.test(10));
    copy = cmnSet();
    CHECK_FALSE(copy.test(99));
    // This asks for 134217728 words, one more than UINT32_MAX / 32, and is refused before any
    // allocation.
    CHECK_THROWS_AS(set.set(UINT32_MAX - 1), std::bad_alloc);
}

TEST_CASE("A buffer keeps its cursor when it grows") {
    cmnBuffer<char16_t> buffer(4);
    buffer.cursor += 3;
    *buffer.cursor = u'x';
    REQUIRE(buffer.grow(100000));
    CHECK(*buffer.cursor == u'x');
    CHECK(buffer.capacity == 100004);
    // The sum is taken in 64 bits; in 32 it would wrap to 100003 and look like a modest request.
    CHECK_FALSE(buffer.grow(UINT32_MAX));
}
