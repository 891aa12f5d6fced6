#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

// An event that threads wait for. A manual-reset event stays signalled until reset and lets every
// waiter through; an automatic one lets a single waiter through and is then reset.
class platformEvent {
  public:
    static constexpr uint32_t forever = 0xFFFFFFFF;

    explicit platformEvent(bool manualReset, bool signalled = false)
        : manualReset_(manualReset), signalled_(signalled) {}
    platformEvent(const platformEvent&) = delete;
    platformEvent& operator=(const platformEvent&) = delete;

    void set();
    void reset();
    // True when the event was signalled within the time; 0 only tests it.
    bool wait(uint32_t milliseconds = forever);

  private:
    std::mutex mutex_;
    std::condition_variable changed_;
    const bool manualReset_;
    bool signalled_;
};

// The bytes of the calling thread's stack that are not in use; SIZE_MAX when the system doesn't
// tell.
size_t platformStackLeft();

// One thread with a stack of a chosen size. The destructor waits for its end.
class platformThread {
  public:
    platformThread() = default;
    platformThread(const platformThread&) = delete;
    platformThread& operator=(const platformThread&) = delete;
    ~platformThread() { join(); }

    // Runs the function on a new thread; false when the system has none to give or one is still
    // running here. The function must not throw. A stack size of 0 is the system's default.
    bool start(std::function<void()> function, size_t stackSize = 0);
    // Waits for the end; at once when none runs.
    void join();
    // True when the thread ended within the time (or none runs); join is still needed.
    bool wait(uint32_t milliseconds);

  private:
    struct Run;
    std::shared_ptr<Run> run_;
};
