/*
 * Tries the file functions on the real file system, mostly inside the process's own temporary
 * folder. Standard streams prepare and check the content from outside platformFile, while its
 * handle is often still open. Forked children held at a pipe stand in for other users of the
 * temporary folder, living or crashed. The cases share that folder and the TMPDIR variable, so
 * each uses file names of its own, and the one that changes TMPDIR sets it back for those after
 * it.
 */
#include "platform/file.h"

#include <doctest/doctest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/path.h"

namespace {

// Asks for the folder at each call, since it may have been replaced in between. An empty name
// gives the folder itself, with its closing separator.
std::u16string temporary(std::u16string_view name) {
    std::u16string path;
    REQUIRE(platformTemporaryFolder(path) == ERROR_SUCCESS);
    return path + std::u16string(name);
}

// The stream is a temporary object, so the text is written out and the file closed when the
// statement ends.
void writeFile(std::u16string_view path, std::string_view text) {
    std::ofstream(platformNativePath(path)) << text;
}

// A file that can't be opened reads as an empty string.
std::string readFile(std::u16string_view path) {
    std::ifstream file(platformNativePath(path));
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("the reasons why files can't be written keep their words") {
    for (const int error : {EACCES, EROFS, ENOSPC, EFBIG})
        CHECK(std::string_view(platformReason(platformErrorOf(error))) == std::strerror(error));
}

TEST_CASE("Each way of opening treats present and absent files as it says") {
    constexpr uint32_t both = IMX_FILE_READ | IMX_FILE_WRITE;
    // Each row is tried twice, first without the file and then with one that holds "old".
    const struct {
        uint32_t mode;
        platformError whenAbsent, whenPresent;
        const char* left;  // of a file that held "old"
    } cases[] = {
        {both | IMX_FILE_OPEN_EXISTING, ERROR_FILE_NOT_FOUND, ERROR_SUCCESS, "old"},
        {both | IMX_FILE_OPEN_ALWAYS, ERROR_SUCCESS, ERROR_SUCCESS, "old"},
        {both | IMX_FILE_TRUNCATE_EXISTING, ERROR_FILE_NOT_FOUND, ERROR_SUCCESS, ""},
        {both | IMX_FILE_CREATE_ALWAYS, ERROR_SUCCESS, ERROR_SUCCESS, ""},
        {both | IMX_FILE_CREATE_NEW, ERROR_SUCCESS, ERROR_FILE_EXISTS, "old"},
    };
    const std::u16string path = temporary(u"opening");
    for (const auto& c : cases) {
        CAPTURE(c.mode);
        platformFile file;
        // Nothing is there in the first round, so the result doesn't matter.
        platformFileDelete(path);
        CHECK(ImxFileOpen(path, c.mode, file) == c.whenAbsent);
        writeFile(path, "old");
        // The handle may still be open from the call before. With IMX_FILE_CREATE_NEW that one
        // succeeded and this one fails, so isOpen() also shows that a failure leaves the old
        // handle closed.
        CHECK(ImxFileOpen(path, c.mode, file) == c.whenPresent);
        CHECK(file.isOpen() == (c.whenPresent == ERROR_SUCCESS));
        CHECK(readFile(path) == c.left);
    }
    platformFileDelete(path);
}

TEST_CASE("A new file is its user's alone and follows no link") {
    const std::u16string path = temporary(u"private");
    const std::u16string target = temporary(u"target");
    platformFile file;
    REQUIRE(ImxFileOpen(path, IMX_FILE_WRITE | IMX_FILE_CREATE_NEW, file) == ERROR_SUCCESS);
    struct stat status;
    REQUIRE(stat(platformNativePath(path).c_str(), &status) == 0);
    CHECK((status.st_mode & 0777) == 0600);

    platformFileDelete(path);
    // Nothing was created under target, so the link dangles.
    REQUIRE(symlink(platformNativePath(target).c_str(), platformNativePath(path).c_str()) == 0);
    CHECK(ImxFileOpen(path, IMX_FILE_WRITE | IMX_FILE_CREATE_NEW, file) == ERROR_FILE_EXISTS);
    CHECK(platformFileExists(path));
    // Had the opening followed the link, it would have created this file.
    CHECK_FALSE(platformFileExists(target));
    platformFileDelete(path);
}

TEST_CASE("Devices and pipes are refused where only files will do") {
    const std::u16string pipe = temporary(u"pipe");
    // The pipe has no writer, so an opening that waits for one would hang the test here.
    REQUIRE(mkfifo(platformNativePath(pipe).c_str(), 0600) == 0);
    platformFile file;
    for (const std::u16string& path : {pipe, std::u16string(u"/dev/zero")})
        CHECK(ImxFileOpen(path, IMX_FILE_READ | IMX_FILE_REGULAR, file) == ERROR_ACCESS_DENIED);
    CHECK(platformFileContent().open(pipe) == ERROR_ACCESS_DENIED);
    CHECK(ImxFileOpen(u"/dev/zero", IMX_FILE_READ, file) == ERROR_SUCCESS);
    platformFileDelete(pipe);
}

TEST_CASE("Reads, writes and positions") {
    const std::u16string path = temporary(u"content");
    writeFile(path, "0123");
    platformFile file;
    REQUIRE(ImxFileOpen(path, IMX_FILE_READ | IMX_FILE_WRITE | IMX_FILE_APPEND, file) ==
            ERROR_SUCCESS);
    size_t count = 0;
    uint64_t place = 0;
    CHECK(file.write("456", 3, count) == ERROR_SUCCESS);
    CHECK(count == 3);
    CHECK(file.size(place) == ERROR_SUCCESS);
    CHECK(place == 7);
    // From 7, five back is 2. This also shows that size() left the position at the end.
    CHECK(file.seek(-5, platformSeek::current, place) == ERROR_SUCCESS);
    CHECK(place == 2);
    char text[10] = {};
    CHECK(file.read(text, sizeof text, count) == ERROR_SUCCESS);
    CHECK(std::string(text, count) == "23456");
    CHECK(file.seek(-1, platformSeek::begin, place) == ERROR_NEGATIVE_SEEK);

    platformFileContent content;
    REQUIRE(content.open(path) == ERROR_SUCCESS);
    // Empties the same file in place, so the open handle still refers to it, while content keeps
    // its seven bytes.
    writeFile(path, "");  // as when someone writes the file anew
    CHECK(content.size() == 7);
    CHECK(memcmp(content.data(), "0123456", 7) == 0);
    // Moving past the end is allowed and doesn't lengthen the file; the byte written there does,
    // to 268435457 bytes, one more than mostBytes.
    CHECK(file.seek(platformFileContent::mostBytes, platformSeek::begin, place) == ERROR_SUCCESS);
    CHECK(file.write("x", 1, count) == ERROR_SUCCESS);
    CHECK(content.open(path) == ERROR_FILE_TOO_LARGE);
    CHECK(file.close() == ERROR_SUCCESS);
    platformFileDelete(path);
    CHECK(content.open(path) == ERROR_FILE_NOT_FOUND);
    CHECK(content.size() == 0);
}

TEST_CASE("A temporary file is gone with its handle, folders are no files") {
    const std::u16string path = temporary(u"passing");
    platformFile file;
    REQUIRE(ImxFileOpen(path,
                        IMX_FILE_READ | IMX_FILE_WRITE | IMX_FILE_CREATE_NEW | IMX_FILE_TEMPORARY,
                        file) == ERROR_SUCCESS);
    size_t count = 0;
    CHECK(file.write("x", 1, count) == ERROR_SUCCESS);
    file.close();
    CHECK_FALSE(platformFileExists(path));
    // POSIX lets a folder be opened for reading, so the refusal must come from ImxFileOpen itself.
    CHECK(ImxFileOpen(temporary(u""), IMX_FILE_READ, file) == ERROR_ACCESS_DENIED);
}

const std::string kTemporaryName = "lx0123ABCD-0000-4000-8000-0123456789AB.tmp";

// A process with a folder of its own below `place`, and a file in it. It ends without any clean-up
// when the object is destroyed.
class TemporaryUser {
  public:
    explicit TemporaryUser(const std::string& place) {
        int told[2], ends[2];
        REQUIRE((pipe(told) == 0 && pipe(ends) == 0));
        child_ = fork();
        if (child_ == 0) {
            // While the child holds this end itself, its read below would never see the end of the
            // pipe.
            close(ends[1]);
            setenv("TMPDIR", place.c_str(), 1);
            std::u16string folder;
            platformTemporaryFolder(folder);
            writeFile(folder + platformWide(kTemporaryName), "rest");
            const std::string name = platformNarrow(folder) + kTemporaryName;
            const bool good = write(told[1], name.data(), name.size()) > 0;
            char end;
            // Blocks until the parent's end closes. _exit then runs no destructors or exit
            // handlers, so folder and file stay behind as after a crash.
            _exit(read(ends[0], &end, 1) == 0 && good ? 0 : 1);
        }
        close(told[1]);
        close(ends[0]);
        end_ = ends[1];
        char name[4096];
        // Waits for the child's message, so folder and file exist once the constructor is done. If
        // the child dies first, read gives 0 and the name stays empty.
        const ssize_t size = read(told[0], name, sizeof name);
        close(told[0]);
        file.assign(name, size > 0 ? size_t(size) : 0);
    }
    // Children forked later inherit a copy of end_, and this child only ends when all copies are
    // closed. Objects must therefore go in reverse order of their making, as locals do, or waitpid
    // hangs.
    ~TemporaryUser() {
        close(end_);
        waitpid(child_, nullptr, 0);
    }
    std::string file;

  private:
    pid_t child_;
    int end_;
};

TEST_CASE("What a crashed process left is removed by the next one") {
    const std::string place = platformNarrow(temporary(u"place"));
    REQUIRE(mkdir(place.c_str(), 0700) == 0);
    const TemporaryUser living(place);
    // The object dies at the end of this statement, and its process with it; only the name is
    // kept.
    const std::string crashed = TemporaryUser(place).file;
    CHECK(access(crashed.c_str(), F_OK) == 0);
    const TemporaryUser next(place);
    CHECK(access(crashed.c_str(), F_OK) != 0);
    CHECK(access(living.file.c_str(), F_OK) == 0);
    CHECK(next.file != living.file);
}

TEST_CASE("The folder of temporary files may be taken away; what is not ours stays") {
    namespace fs = std::filesystem;
    const std::string mark = ".lumidrax-temporary";
    // The first folder has all that marks a leftover: the form of its name, mode 0700, the marker
    // and a file with a temporary name. Each other row differs in one of these and must stay
    // whole.
    const struct {
        std::string folder;
        unsigned mode;
        std::string marker, file;
        bool stays;
    } cases[] = {
        {"lumidrax-dead00", 0700, mark, kTemporaryName, false},
        {"lumidrax-1.0", 0700, mark, kTemporaryName, true},
        {"lumidrax-shared", 0755, mark, kTemporaryName, true},
        {"lumidrax-output", 0700, "README", kTemporaryName, true},
        {"lumidrax-marked", 0700, mark, "contract.tmp", true},
    };
    std::string parent = fs::temp_directory_path() / "file_test-XXXXXX";
    REQUIRE(mkdtemp(parent.data()));
    for (const auto& c : cases) {
        const fs::path folder = fs::path(parent) / c.folder;
        fs::create_directory(folder);
        // Set separately, because the mode at creation is subject to the umask.
        fs::permissions(folder, fs::perms(c.mode));
        writeFile((folder / c.marker).u16string(), "");
        writeFile((folder / c.file).u16string(), "");
    }

    // Must be read before TMPDIR changes, as the answer depends on it.
    const std::string usual = fs::temp_directory_path();
    // Takes away the folder in use, so the next call of temporary() has to make another, now below
    // parent, and clears leftovers there.
    fs::remove_all(temporary(u""));
    setenv("TMPDIR", parent.c_str(), 1);
    writeFile(temporary(u"again"), "again");
    // Succeeds only if the second call answers the same folder as the first.
    CHECK(readFile(temporary(u"again")) == "again");
    setenv("TMPDIR", usual.c_str(), 1);

    for (const auto& c : cases) {
        CAPTURE(c.folder);
        CHECK(fs::exists(fs::path(parent) / c.folder) == c.stays);
        CHECK(fs::exists(fs::path(parent) / c.folder / c.file) == c.stays);
    }
    // The process's present folder goes too, so the next call makes a new one in the usual place.
    fs::remove_all(parent);
}

TEST_CASE("A folder's files") {
    const std::u16string folder = temporary(u"");
    writeFile(folder + u"b.icc", "");
    writeFile(folder + u"a.icc", "");
    std::vector<std::u16string> names;
    REQUIRE(platformFolderFiles(folder, names) == ERROR_SUCCESS);
    const auto a = std::find(names.begin(), names.end(), u"a.icc");
    REQUIRE(a != names.end());
    // Written in the other order, so neighbours here mean sorted. A name between the two, such as
    // "again", would break this.
    CHECK((a[1] == u"b.icc"));
    CHECK(platformFolderFiles(folder + u"none", names) == ERROR_PATH_NOT_FOUND);
}
