/*
 * Exercises the streams through their public calls, on real temporary files and on blocks in
 * memory. Two helpers turn content into strings, with the word "failed" standing for an error, so
 * that a comparison shows what went wrong. Within a case the checks build on each other, since
 * each read, write or seek moves the position the next one relies on.
 */
#include "foundation/file_streams.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "foundation/test_text.h"

namespace {

std::string contentOf(cmnStream& stream) {
    // The copy begins at the current position, so the stream is rewound first.
    stream.seek(0, cmnFromBegin);
    cmnStreamMemGrow all;
    return all.copyAll(&stream) ? std::string(all.text()) : "failed";
}

std::string readText(cmnStream& stream, uint32_t n) {
    std::string text(n, '\0');
    uint32_t got = 0;
    if (!stream.read(text.data(), n, &got))
        return "failed";
    // Cut to what arrived, so a read at the end gives an empty string and not zero bytes.
    text.resize(got);
    return text;
}

}  // namespace

TEST_CASE("A temporary file is private, rests without a handle and vanishes") {
    std::u16string path;
    {
        cmnFileTempStream file;
        path = file.name();
        REQUIRE(file.writeAll("0123456789", 10));
        REQUIRE(file.seek(4, cmnFromBegin) == 4);
        struct stat status;
        REQUIRE(stat(platformNativePath(path).c_str(), &status) == 0);
        CHECK((status.st_mode & 0777) == 0600);

        CHECK(file.deactivate());
        char c;
        uint32_t got;
        // This failure must stay soft, or the activate below would be refused.
        CHECK_FALSE(file.read(&c, 1, &got));
        // The count is already 0, so there is no activation left to give back.
        CHECK_FALSE(file.deactivate());
        CHECK(file.activate());
        // Four was the position before the rest, so the reopened handle has to continue there.
        CHECK(readText(file, 3) == "456");
        CHECK(file.peek(&c, 1, &got));
        CHECK(c == '7');
        CHECK(file.tell() == 7);
        uint64_t size;
        CHECK(file.getSize(&size));
        CHECK(size == 10);

        cmnFileStream again(path, cmnRead);
        CHECK(contentOf(again) == "0123456789");
        CHECK_FALSE(again.writeAll("x", 1));
        CHECK(again.error() == cmnErrorAccess);

        cmnFileStream more;
        REQUIRE(more.open(path, cmnReadWrite, cmnOpenExisting, IMX_FILE_APPEND, nullptr));
        CHECK(more.tell() == 10);
        REQUIRE(more.writeAll("x", 1));
        CHECK(contentOf(more) == "0123456789x");
    }
    CHECK_FALSE(platformFileExists(path));
    CHECK_THROWS_AS(cmnFileStream(path, cmnRead), cmnException);
}

TEST_CASE("A file that fails to close tells why") {
    // POSIX hands out the lowest free descriptor, so the number freed here is the one the stream
    // gets. Closing it behind the stream's back makes the stream's own close fail.
    const int free = dup(STDERR_FILENO);
    close(free);
    cmnFileTempStream file;  // gets the same number
    REQUIRE(close(free) == 0);
    CHECK_FALSE(file.close());
    CHECK(file.systemError() != ERROR_SUCCESS);
}

TEST_CASE("Memory streams keep to their bounds") {
    cmnStreamMem text("0123456789");
    CHECK(text.seek(9, cmnFromBegin) == 9);
    CHECK(readText(text, 5) == "9");
    CHECK(readText(text, 5) == "");
    // Position 10 minus 11 would lie before the beginning.
    CHECK(text.seek(-11, cmnFromCurrent) == -1);
    CHECK(text.seek(1, cmnFromEnd) == -1);
    CHECK(text.seek(INT64_MIN, cmnFromEnd) == -1);
    CHECK(text.error() == cmnErrorRange);
    // Shows that the refused seeks neither moved the stream nor made it unusable.
    CHECK(text.seek(0, cmnFromCurrent) == 10);

    cmnStreamMem source("abc");
    source.seek(1, cmnFromBegin);
    cmnStreamMem whole(&source);
    CHECK(whole.text() == "bc");

    cmnStreamMemGrow limited(3);
    CHECK(limited.writeAll("abc", 3));
    CHECK_FALSE(limited.writeAll("d", 1));
}

TEST_CASE("A resource that isn't there fails at the first use") {
    cmnStreamResource resource(u"", u"no such name", u"no such type");
    char c;
    uint32_t got;
    CHECK_FALSE(resource.read(&c, 1, &got));
    CHECK(resource.error() == cmnErrorIo);
    CHECK(resource.failed());
}

TEST_CASE("An atomic write reaches its target whole or not at all") {
    cmnStreamMemGrow target;
    target.writeAll("head ", 5);
    {
        cmnStreamAtomicWrite writer(&target);
        CHECK(writer.writeAll("body", 4));
        // The target stood at 5 and four bytes were added, so 9 - 3 is 6; the "e" then replaces
        // the "o" of "body".
        CHECK(writer.seek(-3, cmnFromCurrent) == 6);
        CHECK(writer.writeAll("e", 1));
        CHECK(writer.seek(0, cmnFromEnd) == 9);
        // Nothing has reached the target before the close.
        CHECK(target.size() == 5);
        CHECK(writer.close());
    }
    CHECK(target.text() == "head bedy");
    {
        cmnStreamAtomicWrite writer(&target);
        writer.writeAll("lost", 4);
        writer.abort();
        CHECK_FALSE(writer.close());
    }
    CHECK(target.text() == "head bedy");

    // A buffered stream on top passes the result on, and drops the data when it could not flush.
    cmnStreamMemGrow full(2);
    cmnRef<cmnStreamAtomicWrite> atomic = cmnMake<cmnStreamAtomicWrite>(&full);
    cmnStreamBuffered buffered(atomic.get(), cmnWrite);
    // From here on the buffered stream alone keeps the atomic one alive.
    atomic.reset();
    // Succeeds although the target holds only 2 bytes; the third is refused when closing passes
    // the data on.
    CHECK(buffered.writeAll("abc", 3));
    CHECK_FALSE(buffered.close());
}

TEST_CASE("Shadows of one stream keep their own positions") {
    cmnStreamMem shared("0123456789");
    cmnStreamShadow one(&shared), two(&shared);
    CHECK(readText(one, 3) == "012");
    CHECK(readText(two, 2) == "01");
    CHECK(readText(one, 3) == "345");
    // Counts from this shadow's own 2, although the other one left the shared stream at 6.
    CHECK(two.seek(1, cmnFromCurrent) == 3);
    CHECK(readText(two, 1) == "3");
}
