#include "platform/child_process.h"

#include <malloc.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <initializer_list>
#include <new>

namespace {

constexpr std::chrono::seconds longestStep{60};
constexpr int longestWait = 50;  // milliseconds without asking whether the step is still wanted

// The child's life: a byte comes in for each step, its answer goes out. It ends when the parent
// does. Whatever this process had open and whoever handled its signals is none of its business: it
// begins with all signals blocked, and is to hear its own faults only.
[[noreturn]] void serve(int socket, platformChildProcess::Step step, void* context) {
    dup2(socket, 0);
    close_range(1, ~0U, 0);
    sigset_t faults;
    sigemptyset(&faults);
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) {
        std::signal(signal, SIG_DFL);
        sigaddset(&faults, signal);
    }
    sigprocmask(SIG_UNBLOCK, &faults, nullptr);
    const rlimit none{};
    setrlimit(RLIMIT_CORE, &none);
    // What one step frees the next needs again.
    mallopt(M_TRIM_THRESHOLD, 16 << 20);
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    uint8_t request;
    while (recv(0, &request, 1, 0) == 1) {
        const int32_t answer = step(context);
        if (send(0, &answer, sizeof answer, MSG_NOSIGNAL) != sizeof answer)
            break;
    }
    _exit(0);
}

}  // namespace

platformSharedMemory::platformSharedMemory(size_t size) : size_(size) {
    void* block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED)
        throw std::bad_alloc();
    data_ = static_cast<uint8_t*>(block);
}

platformSharedMemory::~platformSharedMemory() {
    munmap(data_, size_);
}

platformError platformChildProcess::start(Step step, void* context) {
    int sockets[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets))
        return platformErrorOf(errno);
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    process_ = fork();
    if (process_ == 0)
        serve(sockets[1], step, context);
    const platformError error = process_ < 0 ? platformErrorOf(errno) : ERROR_SUCCESS;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (process_ > 0)
        handle_ = static_cast<int>(syscall(SYS_pidfd_open, process_, 0));
    close(sockets[1]);
    socket_ = sockets[0];
    return error;
}

// The host may reap children that it knows nothing of. The number of one that has crashed may then
// be another process's already; its handle is nobody else's.
platformChildProcess::~platformChildProcess() {
    if (socket_ >= 0)
        close(socket_);
    siginfo_t ending;
    if (handle_ >= 0) {
        syscall(SYS_pidfd_send_signal, handle_, SIGKILL, nullptr, 0);
        while (waitid(P_PIDFD, static_cast<id_t>(handle_), &ending, WEXITED) < 0 &&
               errno == EINTR) {
        }
        close(handle_);
    } else if (process_ > 0 && waitpid(process_, nullptr, WNOHANG) == 0) {  // a child that lives
        kill(process_, SIGKILL);
        while (waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
}

int32_t platformChildProcess::run(const std::function<bool()>& isCancelled) {
    const uint8_t request = 1;
    if (send(socket_, &request, 1, MSG_NOSIGNAL) != 1)
        return -1;
    const auto deadline = std::chrono::steady_clock::now() + longestStep;
    pollfd answered{socket_, POLLIN, 0};
    for (int ready; (ready = poll(&answered, 1, longestWait)) != 1;) {
        if ((ready < 0 && errno != EINTR) || (isCancelled && isCancelled()) ||
            std::chrono::steady_clock::now() > deadline)
            return -1;
    }
    int32_t answer;
    return recv(socket_, &answer, sizeof answer, MSG_WAITALL) == sizeof answer ? answer : -1;
}
