#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

// The command line's names are the system's own: a backslash, a colon or a byte that is no text is
// as good as any other.

// Ends the waits of a job: for a pipe that nobody opens, that gives no data or takes none.
class hostStop {
  public:
    hostStop();
    ~hostStop();
    hostStop(const hostStop&) = delete;
    hostStop& operator=(const hostStop&) = delete;

    void request();  // from any thread
    bool isRequested() const;
    // Until the file is ready for the events of poll(). False once the job is stopped.
    bool waitFor(int descriptor, short events) const;

  private:
    const int event_;
};

// A file by the system's own name, as the command line gives it; also a pipe or a device.
// Operations answer errno's number, 0 when they succeed, and ECANCELED when the job is stopped.
class hostFile {
  public:
    // The stop outlives the file.
    explicit hostFile(const hostStop& stop) : stop_(&stop) {}
    hostFile(hostFile&& other) noexcept
        : stop_(other.stop_), descriptor_(std::exchange(other.descriptor_, -1)) {}
    ~hostFile() { close(); }

    bool isOpen() const { return descriptor_ >= 0; }
    int openToRead(const std::string& name);
    // What a file held goes; links are followed, and the standard output is continued.
    int openToWrite(const std::string& name);
    // Fewer bytes than asked for come only at the end.
    int read(void* data, size_t count, size_t& got);
    int write(const void* data, size_t count, size_t& written);
    int seek(int64_t offset, int origin, uint64_t& position);
    int close();

  private:
    int open(const std::string& name, int flags);

    const hostStop* stop_;
    int descriptor_ = -1;
};

// The folder as the filter names it. Where its form of paths cannot say the name, by another way to
// the same folder, which stays open.
std::u16string hostPathOf(const std::string& folder);
// The system's own name for what the filter names so.
std::string hostNameOf(std::u16string_view path);
// True when the name leads to where the standard output goes.
bool hostIsStandardOutput(const std::string& name);
// "cannot VERB NAME: REASON", for a number of errno.
std::string hostFailure(const char* verb, const std::string& name, int error);
