/*
 * Checks which blocks a purge takes and in what order, and that the byte sum follows loading,
 * forgetting, unloading and destruction. The helper owner lists blocks as their content goes, so
 * comparing that list checks the order of purging. The helper block counts fills and size
 * questions and opens up the protected calls.
 */
#include "bitmap/memory_budget.h"

#include <doctest/doctest.h>

#include <cstring>
#include <vector>

namespace {

struct User : pntMemUser {
    using pntMemUser::pntMemUser;
    std::vector<pntMemBlk*> released;
    void memoryReleased(pntMemBlk& block) override { released.push_back(&block); }
};

struct Block : pntMemBlk {
    Block(pntMemUser& owner, uint8_t priority, uint64_t bytes)
        : pntMemBlk(owner, priority), bytes(bytes) {}
    uint64_t bytes;
    int sizeQuestions = 0;
    int loads = 0;
    using pntMemBlk::forget;
    using pntMemBlk::setPriority;
    using pntMemBlk::setSize;

  protected:
    void loadNotify() override {
        ++loads;
        // Writing all size() bytes touches the whole allocation; the 7 is looked for later in the
        // last byte of a large block.
        std::memset(data(), 7, size());
    }
    uint64_t dataSize() override { return ++sizeQuestions, bytes; }
};

}  // namespace

TEST_CASE("The budget takes the highest priority first, of equal ones the last used") {
    pntMemMgr manager(1000);
    User user(manager);
    Block keep(user, 0, 100), low(user, 5, 100), a(user, 8, 100), b(user, 8, 100);
    Block high(user, 8, 100);
    // The constructor takes only 8 bits of priority, so 600 has to be set afterwards.
    high.setPriority(600);
    for (Block* block : {&keep, &low, &a, &b, &high})
        block->load();
    CHECK(manager.used() == 500);

    // 500 used is more than 1000 - 600 = 400; without `high` it is 400, which fits.
    manager.purge(600);  // one has to go
    CHECK(user.released == std::vector<pntMemBlk*>{&high});
    a.lock();
    a.unlock();  // now the last used
    manager.purge(700);
    CHECK(user.released == std::vector<pntMemBlk*>{&high, &a});

    b.lock();
    manager.purge(manager.limit());
    CHECK(user.released == std::vector<pntMemBlk*>{&high, &a, &low});
    CHECK(manager.used() == 200);
    CHECK(keep.data() != nullptr);
    CHECK(b.data() != nullptr);

    // A budget that cannot be met stops nothing.
    Block large(user, 1, 5000);
    large.load();
    CHECK(large.data()[4999] == 7);
    CHECK(manager.available() == 0);
}

TEST_CASE("What the last band did without goes before what it used") {
    pntMemMgr manager(500);
    User user(manager);
    Block a(user, 8, 100), b(user, 8, 100), c(user, 8, 100), d(user, 8, 100);
    // These are bands 2, 3 and 4: a and b were last used in 2, and 2 + 1 < 4 makes them idle.
    for (const auto& blocks : {std::vector{&a, &b, &c, &d}, {&c, &d}, {&c, &d}}) {
        manager.nextBand();
        for (Block* block : blocks) {
            block->lock();
            block->unlock();
        }
    }
    // 400 bytes are used, so each round has to take one block: idle a and b from the back, then d
    // from the front, as c is not idle.
    for (uint64_t room = 200; room < 500; room += 100)
        manager.purge(room);
    CHECK(user.released == std::vector<pntMemBlk*>{&a, &b, &d});
}

TEST_CASE("Blocks keep the budget's sums right through all their states") {
    pntMemMgr manager(1000);
    User user(manager);
    {
        Block block(user, 3, 64);
        block.lock();
        block.lock();
        CHECK(reinterpret_cast<uintptr_t>(block.data()) % 16 == 0);
        block.setPriority(300);  // of a locked block: it goes there when it is unlocked
        block.unlock();
        CHECK_FALSE(block.isLocked());

        block.forget();  // the content, not the memory
        CHECK(user.released.size() == 1);
        CHECK(manager.used() == 64);
        block.load();
        CHECK(block.loads == 2);
        CHECK(block.sizeQuestions == 1);

        block.lock();
        block.unload();  // unlocks it
        CHECK(manager.used() == 0);
        block.setSize(0);
        block.bytes = 128;
        block.load();
        CHECK(manager.used() == 128);
    }
    CHECK(manager.used() == 0);
    CHECK(user.released.size() == 2);  // not by the destructor
    // Walks the rings after the block's end, which relies on its destructor having unlinked it.
    manager.purge(1000);
}
