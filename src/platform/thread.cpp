/*
 * Provides events to wait for, the stack space left to a thread, and threads with a chosen stack
 * size, on top of pthreads. A started thread and its platformThread share one Run: the thread
 * calls the function and then sets the event that wait watches. join waits for the thread itself
 * and drops the Run, after which start may be called again. run_ has no lock, so start and join
 * must not overlap other calls on the same object.
 */
#include "platform/thread.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

void platformEvent::set() {
    const std::lock_guard guard(mutex_);
    signalled_ = true;
    // Under the lock: a waiter may destroy the event as soon as it has seen the signal.
    changed_.notify_all();
}

void platformEvent::reset() {
    const std::lock_guard guard(mutex_);
    signalled_ = false;
}

bool platformEvent::wait(uint32_t milliseconds) {
    std::unique_lock guard(mutex_);
    const auto isSignalled = [this] { return signalled_; };
    // The predicate is tested before sleeping and after each waking, so an earlier signal is not
    // missed and a stray waking does not count. 0 milliseconds just asks for the state.
    if (milliseconds == forever)
        changed_.wait(guard, isSignalled);
    else if (!changed_.wait_for(guard, std::chrono::milliseconds(milliseconds), isSignalled))
        return false;
    // All waiters are woken, but the first to get the lock takes the signal; the others find it
    // gone and wait on.
    if (!manualReset_)
        signalled_ = false;
    return true;
}

namespace {

struct Stack {
    Stack() {
        pthread_attr_t attributes;
        if (pthread_getattr_np(pthread_self(), &attributes) != 0)
            return;
        pthread_attr_getstack(&attributes, &lowest, &size);
        pthread_attr_destroy(&attributes);
    }

    void* lowest = nullptr;
    size_t size = 0;
};

}  // namespace

size_t platformStackLeft() {
    thread_local const Stack stack;  // for the first thread the system has to read a file
    const size_t left = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) -
                        reinterpret_cast<uintptr_t>(stack.lowest);
    // Stacks grow down: with the lowest address 0x10000 and a frame at 0x12000, 8192 bytes are
    // left. SIZE_MAX means unknown, either because the query failed and size is 0, or because the
    // code runs on some other stack.
    return left <= stack.size ? left : SIZE_MAX;
}

struct platformThread::Run {
    std::function<void()> function;
    platformEvent ended{true};
    pthread_t thread{};

    static void* main(void* argument) {
        // Shared, as the one who waits may be gone before the event's last line has run.
        const std::unique_ptr<std::shared_ptr<Run>> run(
            static_cast<std::shared_ptr<Run>*>(argument));
        (*run)->function();
        (*run)->ended.set();
        return nullptr;
    }
};

bool platformThread::start(std::function<void()> function, size_t stackSize) {
    if (run_)
        return false;
    auto run = std::make_shared<Run>();
    run->function = std::move(function);

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize > 0) {
        const size_t page = size_t(sysconf(_SC_PAGESIZE));
        // A size below the system's minimum would be refused and leave the default in force.
        // Rounding goes up to whole pages: 100000 bytes become 102400 with pages of 4096.
        const size_t size = std::max(stackSize, size_t(sysconf(_SC_THREAD_STACK_MIN)));
        pthread_attr_setstacksize(&attributes, (size + page - 1) / page * page);
    }
    auto argument = std::make_unique<std::shared_ptr<Run>>(run);
    const int error = pthread_create(&run->thread, &attributes, Run::main, argument.get());
    pthread_attr_destroy(&attributes);
    if (error != 0)
        return false;
    // From here the new thread owns and deletes the argument; when creation fails, the unique_ptr
    // still does.
    argument.release();
    run_ = std::move(run);
    return true;
}

void platformThread::join() {
    if (!run_)
        return;
    pthread_join(run_->thread, nullptr);
    run_.reset();
}

bool platformThread::wait(uint32_t milliseconds) {
    // True as well when nothing was started or it is already joined. A thread that has ended still
    // needs its join.
    return !run_ || run_->ended.wait(milliseconds);
}
