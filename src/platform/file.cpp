// Files by their paths, over the system's own calls.
//
// Temporary files live in one folder of this process, which holds a lock on it as long as it lives.
// The first use in a process clears the folders of others whose lock is free: theirs died. Users
// keep things in the same directory, so only what is provably ours goes: temporary files by their
// names, in a private folder that has our name and our mark.

#include "platform/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/path.h"

namespace {

int openFlags(uint32_t mode) {
    const bool reads = mode & IMX_FILE_READ;
    const bool writes = mode & IMX_FILE_WRITE;
    int flags = O_CLOEXEC | O_NOCTTY | (writes ? (reads ? O_RDWR : O_WRONLY) : O_RDONLY);
    if (mode & IMX_FILE_REGULAR)
        flags |= O_NONBLOCK;  // no effect on the files that are let through
    switch (mode & IMX_FILE_CREATION) {
        case IMX_FILE_OPEN_EXISTING:
            return flags;
        case IMX_FILE_OPEN_ALWAYS:
            return flags | O_CREAT;
        case IMX_FILE_TRUNCATE_EXISTING:
            return flags | O_TRUNC;
        case IMX_FILE_CREATE_ALWAYS:
            return flags | O_CREAT | O_TRUNC;
        case IMX_FILE_CREATE_NEW:
            return flags | O_CREAT | O_EXCL | O_NOFOLLOW;
        default:
            return -1;
    }
}

bool isWanted(int descriptor, uint32_t mode) {
    struct stat status;
    if (fstat(descriptor, &status) != 0)
        return false;
    return mode & IMX_FILE_REGULAR ? S_ISREG(status.st_mode) : !S_ISDIR(status.st_mode);
}

}  // namespace

platformFile::platformFile(platformFile&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)) {}

platformFile& platformFile::operator=(platformFile&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

platformFile::~platformFile() {
    close();
}

platformError ImxFileOpen(std::u16string_view path, uint32_t mode, platformFile& file) {
    file.close();
    const std::string native = platformNativePath(path);
    if (native.empty())
        return ERROR_INVALID_NAME;
    const int flags = openFlags(mode);
    if (flags < 0)
        return ERROR_INVALID_PARAMETER;
    const mode_t rights = (mode & IMX_FILE_CREATION) == IMX_FILE_CREATE_NEW ? 0600 : 0666;
    const int descriptor = ::open(native.c_str(), flags, rights);
    if (descriptor < 0)
        return platformErrorOf(errno);
    if (!isWanted(descriptor, mode)) {
        ::close(descriptor);
        return ERROR_ACCESS_DENIED;
    }
    if (mode & IMX_FILE_TEMPORARY)
        ::unlink(native.c_str());
    if (mode & IMX_FILE_APPEND && ::lseek(descriptor, 0, SEEK_END) < 0) {
        const platformError error = platformErrorOf(errno);
        ::close(descriptor);
        return error;
    }
    file.descriptor_ = descriptor;
    return ERROR_SUCCESS;
}

platformError platformFile::read(void* data, size_t count, size_t& got) {
    got = 0;
    while (got < count) {
        const ssize_t step = ::read(descriptor_, static_cast<char*>(data) + got, count - got);
        if (step == 0)
            break;
        if (step > 0)
            got += size_t(step);
        else if (errno != EINTR)
            return platformErrorOf(errno);
    }
    return ERROR_SUCCESS;
}

platformError platformFile::write(const void* data, size_t count, size_t& written) {
    written = 0;
    while (written < count) {
        const ssize_t step =
            ::write(descriptor_, static_cast<const char*>(data) + written, count - written);
        if (step > 0)
            written += size_t(step);
        else if (step == 0)
            return ERROR_DISK_FULL;
        else if (errno != EINTR)
            return platformErrorOf(errno);
    }
    return ERROR_SUCCESS;
}

platformError platformFile::seek(int64_t offset, platformSeek origin, uint64_t& position) {
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const off_t result = ::lseek(descriptor_, offset, origins[int(origin)]);
    if (result < 0)
        return errno == EINVAL ? ERROR_NEGATIVE_SEEK : platformErrorOf(errno);
    position = uint64_t(result);
    return ERROR_SUCCESS;
}

platformError platformFile::size(uint64_t& bytes) const {
    struct stat status;
    if (fstat(descriptor_, &status) != 0)
        return platformErrorOf(errno);
    bytes = uint64_t(status.st_size);
    return ERROR_SUCCESS;
}

platformError platformFile::close() {
    if (!isOpen())
        return ERROR_SUCCESS;
    return ::close(std::exchange(descriptor_, -1)) == 0 ? ERROR_SUCCESS : platformErrorOf(errno);
}

platformError platformFileContent::open(std::u16string_view path) {
    close();
    platformFile file;
    uint64_t size = 0;
    platformError error = ImxFileOpen(path, IMX_FILE_READ | IMX_FILE_REGULAR, file);
    if (error == ERROR_SUCCESS)
        error = file.size(size);
    if (error == ERROR_SUCCESS && size > mostBytes)
        error = ERROR_FILE_TOO_LARGE;
    if (error != ERROR_SUCCESS)
        return error;
    bytes_.resize(size);
    size_t got = 0;
    error = file.read(bytes_.data(), size, got);
    bytes_.resize(error == ERROR_SUCCESS ? got : 0);
    return error;
}

bool platformFileExists(std::u16string_view path) {
    struct stat status;
    const std::string native = platformNativePath(path);
    return !native.empty() && lstat(native.c_str(), &status) == 0;
}

bool platformResolveInside(std::u16string_view path, std::u16string_view folder,
                           std::u16string& resolved) {
    // Ends in a separator; empty when there is no such path.
    const auto real = [](std::u16string_view given) {
        char buffer[PATH_MAX];
        std::string name = realpath(platformNativePath(given).c_str(), buffer) ? buffer : "";
        return name.empty() || name.ends_with('/') ? name : name + '/';
    };
    const std::string inner = real(path), outer = real(folder);
    resolved = platformWide(inner);
    // A name with a backslash, or one that is no text, would lead elsewhere when it is used.
    return !outer.empty() && inner.starts_with(outer) && platformNativePath(resolved) == inner;
}

platformError platformFileDelete(std::u16string_view path) {
    const std::string native = platformNativePath(path);
    if (native.empty())
        return ERROR_INVALID_NAME;
    return ::unlink(native.c_str()) == 0 ? ERROR_SUCCESS : platformErrorOf(errno);
}

namespace {

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};
using Folder = std::unique_ptr<DIR, CloseFolder>;

// Calls visit(name) for everything in the folder but "." and "..".
template <class Visit>
void forEachName(DIR* folder, Visit visit) {
    while (const dirent* entry = readdir(folder)) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            visit(entry->d_name);
    }
}

constexpr char kFolderName[] = "lumidrax-XXXXXX";
constexpr char kFolderPattern[] = "lumidrax-??????";
constexpr char kMark[] = ".lumidrax-temporary";

// A prefix, then an identifier.
bool isTemporaryName(std::string_view name) {
    constexpr std::string_view ending = "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX.tmp";
    return name.size() >= ending.size() &&
           std::equal(ending.rbegin(), ending.rend(), name.rbegin(), [](char form, char letter) {
               return form == 'X' ? isxdigit(uint8_t(letter)) != 0 : letter == form;
           });
}

// Null when it is no folder, or another process holds it. The lock ends with the handle.
Folder lockFolder(const std::string& path) {
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    Folder folder{descriptor < 0 ? nullptr : fdopendir(descriptor)};
    if (descriptor >= 0 && !folder)
        ::close(descriptor);
    if (folder && flock(descriptor, LOCK_EX | LOCK_NB) != 0)
        folder.reset();
    return folder;
}

// Whether the path still leads to the open folder.
bool isAt(DIR* folder, const std::string& path) {
    struct stat open, named;
    return fstat(dirfd(folder), &open) == 0 && lstat(path.c_str(), &named) == 0 &&
           open.st_dev == named.st_dev && open.st_ino == named.st_ino;
}

// Removes the chosen files, and the folder when nothing else is in it.
template <class Choose>
void clearFolder(DIR* folder, const std::string& path, Choose choose) {
    bool isEmpty = true;
    forEachName(folder, [&](const char* name) {
        if (std::string_view(name) != kMark)
            isEmpty &= choose(name) && unlinkat(dirfd(folder), name, 0) == 0;
    });
    if (isEmpty && isAt(folder, path)) {
        unlinkat(dirfd(folder), kMark, 0);
        rmdir(path.c_str());
    }
}

bool isMarkedAsOurs(const std::string& path) {
    struct stat folder, mark;
    return lstat(path.c_str(), &folder) == 0 && folder.st_uid == geteuid() &&
           (folder.st_mode & 0777) == 0700 && lstat((path + "/" + kMark).c_str(), &mark) == 0 &&
           S_ISREG(mark.st_mode);
}

void removeAbandonedFolders(const std::string& parent) {
    const Folder folders{opendir(parent.c_str())};
    if (!folders)
        return;
    forEachName(folders.get(), [&](const char* name) {
        const std::string path = parent + "/" + name;
        if (fnmatch(kFolderPattern, name, 0) != 0 || !isMarkedAsOurs(path))
            return;
        if (const Folder folder = lockFolder(path))
            clearFolder(folder.get(), path, isTemporaryName);
    });
}

class TemporaryFolder {
  public:
    ~TemporaryFolder() {
        if (folder_ && owner_ == getpid())
            clearFolder(folder_.get(), path_, [](const char*) { return true; });
    }

    // The path, or the folder in which there is none to be had. A cleaner of temporary files may
    // have taken the last one.
    platformError get(std::string& path) {
        const std::lock_guard guard(mutex_);
        platformError error = ERROR_SUCCESS;
        if (!folder_ || owner_ != getpid() || !isAt(folder_.get(), path_))
            error = make();
        path = error ? parent() : path_;
        return error;
    }

  private:
    static std::string parent() {
        const char* variable = getenv("TMPDIR");
        return variable && *variable ? variable : "/tmp";
    }
    platformError make() {
        folder_.reset();  // a parent process keeps its lock
        removeAbandonedFolders(parent());
        path_ = parent() + "/" + kFolderName;
        if (!mkdtemp(path_.data()))
            return platformErrorOf(errno);
        owner_ = getpid();
        // The mark comes after the lock: until then no other process looks at the folder.
        folder_ = lockFolder(path_);
        if (!folder_) {
            const platformError error = platformErrorOf(errno);
            rmdir(path_.c_str());
            return error;
        }
        const int mark = openat(dirfd(folder_.get()), kMark, O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
        if (mark >= 0)
            ::close(mark);
        return ERROR_SUCCESS;
    }

    std::mutex mutex_;
    std::string path_;
    Folder folder_;  // holds the lock
    pid_t owner_ = 0;
};

TemporaryFolder temporaryFolder;

}  // namespace

platformError platformFolderFiles(std::u16string_view path, std::vector<std::u16string>& names) {
    names.clear();
    const std::string native = platformNativePath(path);
    const Folder folder{opendir(native.c_str())};
    if (!folder)
        return errno == ENOENT ? ERROR_PATH_NOT_FOUND : platformErrorOf(errno);
    forEachName(folder.get(), [&](const char* name) {
        struct stat status;
        if (fstatat(dirfd(folder.get()), name, &status, 0) == 0 && S_ISREG(status.st_mode))
            names.push_back(platformWide(name));
    });
    std::sort(names.begin(), names.end());
    return ERROR_SUCCESS;
}

platformError platformTemporaryFolder(std::u16string& folder) {
    std::string path;
    const platformError error = temporaryFolder.get(path);
    folder = platformWide(path) + u'/';
    return error;
}
