/*
 * Opens, reads and writes files and pipes in such a way that another thread can end the waits.
 * read() and write() first wait in hostStop::waitFor for the descriptor or the stop event, then
 * make one system call, and repeat until the count is reached. Nothing reads the event back, so
 * after one request each later wait of files sharing that hostStop ends with ECANCELED.
 */
#include "host/file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>

#include "platform/path.h"

namespace {

// A pipe that is ready takes so many bytes without a wait.
constexpr size_t kPipeStep = PIPE_BUF;

}  // namespace

hostStop::hostStop() : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

hostStop::~hostStop() {
    ::close(event_);
}

void hostStop::request() {
    eventfd_write(event_, 1);
}

bool hostStop::isRequested() const {
    pollfd event{event_, POLLIN, 0};
    return poll(&event, 1, 0) > 0;
}

bool hostStop::waitFor(int descriptor, short events) const {
    pollfd files[] = {{event_, POLLIN, 0}, {descriptor, events, 0}};
    while (poll(files, 2, -1) < 0 && errno == EINTR) {
    }
    // The stop wins when both are ready. A hangup or error of the descriptor also ends the wait
    // with true, and the next read or write tells what it was.
    return files[0].revents == 0;
}

// A pipe without a reader cannot be opened yet: it is tried again until there is one.
int hostFile::open(const std::string& name, int flags) {
    constexpr int patience = 50;  // milliseconds
    struct stat status;
    while ((descriptor_ = ::open(name.c_str(), flags | O_NONBLOCK | O_CLOEXEC | O_NOCTTY, 0666)) <
           0) {
        const int error = errno;
        // ENXIO has other causes too, so stat() confirms that this is a pipe. It may change errno,
        // hence the copy.
        if (error != ENXIO || stat(name.c_str(), &status) != 0 || !S_ISFIFO(status.st_mode))
            return error;
        if (stop_->isRequested())
            return ECANCELED;
        poll(nullptr, 0, patience);
    }
    if (fstat(descriptor_, &status) == 0 && S_ISDIR(status.st_mode)) {
        close();
        return EISDIR;
    }
    return 0;
}

int hostFile::openToRead(const std::string& name) {
    return open(name, O_RDONLY);
}

int hostFile::openToWrite(const std::string& name) {
    if (!hostIsStandardOutput(name))
        return open(name, O_WRONLY | O_CREAT | O_TRUNC);
    // The duplicate shares the offset of the standard output, so writing goes on where that
    // stands, and close() leaves the original open.
    descriptor_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
    return isOpen() ? 0 : errno;
}

int hostFile::read(void* data, size_t count, size_t& got) {
    got = 0;
    while (got < count) {
        // The wait must come before the read: on a pipe that no writer has opened yet, a read
        // answers 0 at once, which would pass for the end.
        if (!stop_->waitFor(descriptor_, POLLIN))
            return ECANCELED;
        const ssize_t step = ::read(descriptor_, static_cast<char*>(data) + got, count - got);
        if (step == 0)
            break;
        if (step > 0)
            got += static_cast<size_t>(step);
        else if (errno != EINTR && errno != EAGAIN)
            return errno;
    }
    return 0;
}

int hostFile::write(const void* data, size_t count, size_t& written) {
    written = 0;
    struct stat status;
    const bool isFile = fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode);
    while (written < count) {
        if (!stop_->waitFor(descriptor_, POLLOUT))
            return ECANCELED;
        // The duplicate of the standard output may be a blocking pipe, where a larger write could
        // hang beyond the reach of a stop. With a PIPE_BUF of 4096, 10000 bytes go as 4096, 4096
        // and 1808.
        const size_t most = isFile ? count - written : std::min(count - written, kPipeStep);
        const ssize_t step = ::write(descriptor_, static_cast<const char*>(data) + written, most);
        if (step > 0)
            written += static_cast<size_t>(step);
        else if (step == 0)
            return ENOSPC;
        else if (errno != EINTR && errno != EAGAIN)
            return errno;
    }
    return 0;
}

int hostFile::seek(int64_t offset, int origin, uint64_t& position) {
    const off_t result = lseek(descriptor_, offset, origin);
    if (result < 0)
        return errno;
    position = static_cast<uint64_t>(result);
    return 0;
}

int hostFile::close() {
    // The descriptor is forgotten before the result is known, so a second close, as by the
    // destructor, cannot hit a number that was given out again.
    return !isOpen() || ::close(std::exchange(descriptor_, -1)) == 0 ? 0 : errno;
}

std::u16string hostPathOf(const std::string& folder) {
    const std::u16string path = platformWide(folder);
    if (platformNativePath(path) == folder)
        return path;
    const int descriptor = ::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    return platformWide("/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(descriptor));
}

std::string hostNameOf(std::u16string_view path) {
    std::error_code problem;
    const std::string native = platformNativePath(path);
    // Links are resolved, so a /proc path made by hostPathOf turns back into the folder's real
    // name. Parts that do not exist are kept as they are.
    const std::filesystem::path name = std::filesystem::weakly_canonical(native, problem);
    return problem ? native : name.native();
}

bool hostIsStandardOutput(const std::string& name) {
    struct stat file, standard;
    return stat(name.c_str(), &file) == 0 && fstat(STDOUT_FILENO, &standard) == 0 &&
           file.st_dev == standard.st_dev && file.st_ino == standard.st_ino;
}

std::string hostFailure(const char* verb, const std::string& name, int error) {
    return std::string("cannot ") + verb + " " + name + ": " + std::strerror(error);
}
