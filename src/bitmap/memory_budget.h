#pragma once

#include <cstdint>

class pntMemBlk;

// The list links of a block; also the head of a list, which is a ring.
struct pntMemLink {
    pntMemLink* prev = this;
    pntMemLink* next = this;

    pntMemLink() = default;
    pntMemLink(const pntMemLink&) = delete;
    pntMemLink& operator=(const pntMemLink&) = delete;

    bool isAlone() const { return next == this; }
    void unlink();
    void pushFront(pntMemLink& link);  // which is taken from the list that holds it
};

// Keeps the large objects of a job within a number of bytes, by taking the memory of those that
// nobody uses at the moment. The limit is a target: what is locked stays, and new data is allocated
// even when not enough could be freed. One thread; outlives its blocks.
class pntMemMgr {
  public:
    // Blocks of this priority and above belong to what no page uses.
    static constexpr uint32_t kUnusedPriority = 512;

    explicit pntMemMgr(uint64_t limit) : limit_(limit) {}

    uint64_t limit() const { return limit_; }
    uint64_t used() const { return used_; }
    // What is left of the limit.
    uint64_t available() const { return used_ < limit_ ? limit_ - used_ : 0; }
    // The same once all that no page uses has gone.
    uint64_t obtainable() const;

    // Frees until `request` bytes more fit, or nothing more can go: the highest priority number
    // first, of equal ones what the last band did without, then the block used last; never
    // priority 0. A request of the limit frees all.
    void purge(uint64_t request);
    // A band begins. It is going to use the blocks of the last one in the same order: the block
    // used last is then the one that is needed again last.
    void nextBand() { ++band_; }

  private:
    friend class pntMemBlk;
    static constexpr uint32_t kPriorities = 768;

    uint64_t limit_;
    uint64_t used_ = 0;
    uint32_t band_ = 1;
    pntMemLink buckets_[kPriorities];  // blocks with data that are not locked
    pntMemLink locked_;
    pntMemLink unloaded_;
    pntMemBlk* aside_ = nullptr;
};

// Whoever has blocks.
class pntMemUser {
  public:
    explicit pntMemUser(pntMemMgr& manager) : manager(manager) {}
    pntMemUser(const pntMemUser&) = delete;
    pntMemUser& operator=(const pntMemUser&) = delete;
    virtual ~pntMemUser() = default;

    // The content of one of the user's blocks is about to go. No time to destroy the block.
    virtual void memoryReleased(pntMemBlk& /*block*/) {}

    pntMemMgr& manager;
};

// Memory that can be taken away while it is not locked, and is filled anew when it is needed again.
class pntMemBlk : private pntMemLink {
  public:
    // Priority 0 is never taken. The owner outlives the block.
    pntMemBlk(pntMemUser& owner, uint8_t priority);
    pntMemBlk(const pntMemBlk&) = delete;
    pntMemBlk& operator=(const pntMemBlk&) = delete;
    // Tells nobody: a derived class whose owner or unloadNotify() must hear of it calls unload() in
    // its own destructor.
    virtual ~pntMemBlk();

    // Allocates and fills the data, unless it is there; throws without memory.
    void load();
    // Drops the data, locked or not.
    void unload();
    // Loads, and keeps the data until unlock(). One unlock() undoes any number of locks.
    void lock();
    void unlock();
    // Loads, and puts the block beside the budget, where it neither counts nor is taken. There is
    // room for one: the block that stood there counts again, which may free it or others. For a
    // decoder, whose memory may be more than the limit and is dear to fill.
    void setAside();

    // 16-byte aligned; null while there is none.
    uint8_t* data() const { return data_; }
    uint64_t size() const { return size_; }
    bool isLoaded() const { return loaded_; }
    bool isLocked() const { return locked_; }
    uint32_t priority() const { return priority_; }
    pntMemUser& owner() const { return owner_; }

  protected:
    // Get and give back the data. A block that stands for memory which another holds replaces both.
    virtual void allocateNotify();
    virtual void freeData();
    // Fills data() after an allocation, and again after forget().
    virtual void loadNotify() {}
    // Releases whatever refers to data().
    virtual void unloadNotify() {}
    // The bytes needed; asked for at the first load and after setSize(0).
    virtual uint64_t dataSize() = 0;

    // The content is void, the memory stays: the next load only fills it.
    void forget();
    void setSize(uint64_t size) { size_ = size; }  // while there is no data, or it is aside
    void setPriority(uint32_t priority);           // 0 to 767

  private:
    friend class pntMemMgr;
    void allocate();
    void release();
    void place();  // into the list of its state
    // No band has used it since the one before this began.
    bool isIdle() const { return lastBand_ + 1 < owner_.manager.band_; }
    bool isAside() const { return owner_.manager.aside_ == this; }

    pntMemUser& owner_;
    uint8_t* data_ = nullptr;
    uint64_t size_ = 0;
    uint32_t lastBand_ = 0;
    uint16_t priority_;
    bool resident_ = false;  // it has data
    bool loaded_ = false;
    bool locked_ = false;
};
