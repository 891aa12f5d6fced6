#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>

// For libraries that damaged data can crash: they work in a process of their own, which is a copy
// of this one and has nothing but its memory. Results come back through shared memory.

// Zeros that this process and its children see alike.
class xpsSharedMemory {
  public:
    // Throws std::bad_alloc.
    explicit xpsSharedMemory(size_t size);
    ~xpsSharedMemory();
    xpsSharedMemory(const xpsSharedMemory&) = delete;
    xpsSharedMemory& operator=(const xpsSharedMemory&) = delete;

    uint8_t* data() const noexcept { return data_; }
    size_t size() const noexcept { return size_; }

  private:
    uint8_t* data_;
    size_t size_;
};

class xpsChildProcess {
  public:
    // One step of the work, run in the child. Answers a number that is not below 0, unless it
    // failed. It sees the memory as it was when the child was made, and what steps before it did.
    using Step = int32_t (*)(void* context);

    // Throws, after an event, when there is no process to be had.
    xpsChildProcess(Step step, void* context);
    ~xpsChildProcess();  // ends the child
    xpsChildProcess(const xpsChildProcess&) = delete;
    xpsChildProcess& operator=(const xpsChildProcess&) = delete;

    // Has the child do its next step; below 0 when that failed, crashed or takes too long.
    int32_t run();

  private:
    int socket_;
    pid_t process_;
};
