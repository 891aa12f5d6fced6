#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <functional>

#include "platform/errors.h"

// For libraries that damaged data can crash: they work in a process of their own, which is a copy
// of this one and has nothing but its memory. Results come back through shared memory.

// Zeros that this process and its children see alike.
class platformSharedMemory {
  public:
    // Throws std::bad_alloc.
    explicit platformSharedMemory(size_t size);
    ~platformSharedMemory();
    platformSharedMemory(const platformSharedMemory&) = delete;
    platformSharedMemory& operator=(const platformSharedMemory&) = delete;

    uint8_t* data() const noexcept { return data_; }
    size_t size() const noexcept { return size_; }

  private:
    uint8_t* data_;
    size_t size_;
};

class platformChildProcess {
  public:
    // One step of the work, run in the child. Answers a number that is not below 0, unless it
    // failed. It sees the memory as it was when the child was made, and what steps before it did.
    using Step = int32_t (*)(void* context);

    platformChildProcess() = default;
    ~platformChildProcess();  // ends the child
    platformChildProcess(const platformChildProcess&) = delete;
    platformChildProcess& operator=(const platformChildProcess&) = delete;

    // Makes the child, once.
    platformError start(Step step, void* context);
    // Has the child do its next step; below 0 when that failed, crashed, takes too long or is no
    // longer wanted, which is asked several times a second. After that the child is of no use.
    int32_t run(const std::function<bool()>& isCancelled = {});

  private:
    int socket_ = -1;
    pid_t process_ = -1;
    int handle_ = -1;  // of the process, where the system has such
};
