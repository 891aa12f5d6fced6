/*
 * Fills blocks of memory on demand and unloads others to make room under a byte limit. load()
 * makes room through purge(), allocates, then has the derived class fill the data; unload() first
 * tells the owner, then frees. A change of residence, lock or place aside ends in place(), which
 * picks the ring from the flags, so those must be set before it is called.
 */
#include "bitmap/memory_budget.h"

#include <algorithm>
#include <utility>

#include "foundation/failure.h"
#include "foundation/memory.h"

// Every block stands in one ring of the manager: that of its priority while it has data, the one of
// locked blocks, or the one of blocks without data. New entries go to the front, and purging takes
// from the front, or from the back what is idle. `used_` counts the bytes of all blocks with data,
// but for the one that is aside, which stands among the locked ones.

void pntMemLink::unlink() {
    prev->next = next;
    next->prev = prev;
    prev = next = this;
}

// The link leaves its old ring before `next` is read, because it may itself be the front of this
// one.
void pntMemLink::pushFront(pntMemLink& link) {
    link.unlink();
    link.next = next;
    link.prev = this;
    next->prev = &link;
    next = &link;
}

void pntMemMgr::purge(uint64_t request) {
    // The first test keeps `limit_ - request` from wrapping below zero; a request above the limit
    // never fits and so empties the rings down to priority 1.
    const auto fits = [&] { return request <= limit_ && used_ <= limit_ - request; };
    for (uint32_t priority = kPriorities - 1; priority > 0; --priority) {
        pntMemLink& bucket = buckets_[priority];
        // unload() moves the block to the ring of those without data, which is what ends this
        // loop.
        while (!bucket.isAlone()) {
            if (fits())
                return;
            auto* const oldest = static_cast<pntMemBlk*>(bucket.prev);
            (oldest->isIdle() ? oldest : static_cast<pntMemBlk*>(bucket.next))->unload();
        }
    }
}

uint64_t pntMemMgr::obtainable() const {
    uint64_t inUse = used_;
    for (uint32_t priority = kUnusedPriority; priority < kPriorities; ++priority) {
        const pntMemLink& bucket = buckets_[priority];
        for (const pntMemLink* link = bucket.next; link != &bucket; link = link->next)
            inUse -= static_cast<const pntMemBlk*>(link)->size();
    }
    return inUse < limit_ ? limit_ - inUse : 0;
}

pntMemBlk::pntMemBlk(pntMemUser& owner, uint8_t priority) : owner_(owner), priority_(priority) {
    place();
}

pntMemBlk::~pntMemBlk() {
    // The derived part is already gone, so this reaches the base freeData() even where a subclass
    // overrides it.
    release();
    unlink();
}

void pntMemBlk::place() {
    pntMemMgr& manager = owner_.manager;
    pntMemLink& ring = !resident_             ? manager.unloaded_
                       : locked_ || isAside() ? manager.locked_
                                              : manager.buckets_[priority_];
    ring.pushFront(*this);
    lastBand_ = manager.band_;
}

void pntMemBlk::allocateNotify() {
    data_ = static_cast<uint8_t*>(ImxMemAlloc(std::max<uint64_t>(size_, 1)));
    if (!data_) {
        cmnErrorLog::Add(cmnAboutMemory, cmnNoMemory, cmnRecord, "pntMemBlk::allocateNotify",
                         "Unable to allocate memory for data block");
        throw std::bad_alloc();
    }
}

void pntMemBlk::freeData() {
    ImxMemFree(data_);
    data_ = nullptr;
}

void pntMemBlk::allocate() {
    if (size_ == 0)
        size_ = dataSize();
    owner_.manager.purge(size_);
    // The sum grows only after this returns: when it throws, the block stays without data and
    // uncounted.
    allocateNotify();
    resident_ = true;
    owner_.manager.used_ += size_;
    place();
}

void pntMemBlk::load() {
    if (loaded_)
        return;
    if (!resident_)
        allocate();
    loadNotify();
    loaded_ = true;
}

void pntMemBlk::forget() {
    if (!loaded_)
        return;
    owner_.memoryReleased(*this);
    unloadNotify();
    loaded_ = false;
}

void pntMemBlk::release() {
    if (!resident_)
        return;
    freeData();
    resident_ = loaded_ = locked_ = false;
    if (isAside())
        owner_.manager.aside_ = nullptr;
    else
        owner_.manager.used_ -= size_;
    place();
}

void pntMemBlk::unload() {
    forget();
    release();
}

void pntMemBlk::lock() {
    if (locked_)
        return;
    load();
    locked_ = true;
    place();
}

void pntMemBlk::unlock() {
    if (!locked_)
        return;
    locked_ = false;
    // Going to the front with the current band's number records the use; load() on loaded data
    // moves nothing.
    place();
}

void pntMemBlk::setAside() {
    if (isAside())
        return;
    load();
    pntMemMgr& manager = owner_.manager;
    // `aside_` changes before either place(), since isAside() compares with it; the former block
    // then joins the locked ring or its bucket.
    pntMemBlk* const former = std::exchange(manager.aside_, this);
    manager.used_ -= size_;
    place();
    if (!former)
        return;
    manager.used_ += former->size_;
    former->place();
    manager.purge(0);
}

void pntMemBlk::setPriority(uint32_t priority) {
    if (priority == priority_)
        return;
    priority_ = static_cast<uint16_t>(std::min(priority, pntMemMgr::kPriorities - 1));
    if (resident_ && !locked_)
        place();
}
