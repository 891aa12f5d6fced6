/*
 * Runs the buffered stream between a caller and streams kept in memory, and compares what comes
 * out with a plain string of the same content. Besides results and byte counts, the tests look at
 * the stream underneath: its position shows when the buffer went to it, its reference count who
 * still holds it. Writing is tested against a destination that takes only part of what it is
 * offered, so that short writes and a failing close have to reach the caller. Copying between
 * streams and the rules for linking them close the file.
 */
#include "foundation/stream.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>

#include "foundation/file_streams.h"

namespace {

// The term i / 256 keeps neighbouring blocks of 256 bytes apart: i * 7 alone repeats after 256,
// but here byte 0 is 0 and byte 256 is 1. Data taken from the wrong window therefore compares
// unequal.
std::string bytesUpTo(size_t n) {
    std::string bytes(n, '\0');
    for (size_t i = 0; i < n; ++i)
        bytes[i] = static_cast<char>(i * 7 + i / 256);
    return bytes;
}

// A destination that takes `step` bytes at a time and nothing more after `room` bytes.
struct Printer : cmnStream {
    Printer(uint32_t step, size_t room) : cmnStream(cmnWrite), step(step), room(room) {}
    bool peek(void*, uint32_t, uint32_t*) override { return false; }
    bool read(void*, uint32_t, uint32_t*) override { return false; }
    int64_t seek(int64_t, uint32_t) override { return -1; }
    bool write(const void* buffer, uint32_t n, uint32_t* put) override {
        *put = static_cast<uint32_t>(std::min<size_t>({n, step, room - taken.size()}));
        taken.append(static_cast<const char*>(buffer), *put);
        return true;
    }
    bool close() override { return closes; }
    uint32_t step;
    size_t room;
    std::string taken;
    bool closes = true;
};

}  // namespace

TEST_CASE("A buffered reader peeks, reads and seeks within its window") {
    const std::string bytes = bytesUpTo(3000);
    cmnStreamMem source(bytes);
    cmnStreamBuffered reader(&source, cmnRead, 512);
    char first[10], second[10];
    uint32_t got;
    REQUIRE(reader.peek(first, 10, &got));
    REQUIRE(reader.read(second, 10, &got));
    CHECK(!std::memcmp(first, second, 10));
    // Ten bytes were asked for, but the reader filled its whole window, so the source is already
    // at 512 while the reader is at 10.
    CHECK(source.tell() == 512);
    // From 10 back to 7 stays inside the window: the source must not move.
    CHECK(reader.seek(-3, cmnFromCurrent) == 7);
    CHECK(source.tell() == 512);
    REQUIRE(reader.read(first, 3, &got));
    CHECK(!std::memcmp(first, bytes.data() + 7, 3));
    CHECK(reader.seek(-10, cmnFromEnd) == 2990);
    REQUIRE(reader.read(first, 10, &got));
    CHECK(got == 10);
    // Reading at the end succeeds with 0 bytes; it is not an error.
    REQUIRE(reader.read(first, 10, &got));
    CHECK(got == 0);
    CHECK(reader.atEnd());
}

TEST_CASE("Reads, writes and seeks in any order give the same bytes as a plain array") {
    std::string model = bytesUpTo(5000);
    cmnStreamMemGrow store;
    REQUIRE(store.writeAll(model.data(), model.size()));
    REQUIRE(store.seek(0, cmnFromBegin) == 0);
    cmnStreamBuffered stream(&store, cmnReadWrite, 512);
    // The fixed seed gives the same sequence in each run, so a failure can be repeated.
    std::mt19937 random(3);
    size_t at = 0;
    int wrong = 0;
    for (int i = 0; i < 20000; ++i) {
        char buffer[1500];
        // About three sizes in four are below 60 and stay mostly within a window; the others reach
        // 1499 and span several. Zero occurs too.
        const uint32_t n = random() % (random() % 4 ? 60 : sizeof buffer);
        uint32_t done = 0;
        switch (random() % 4) {
            case 0: {
                std::generate(buffer, buffer + n, [&] { return static_cast<char>(random()); });
                wrong += !stream.write(buffer, n, &done) || done != n;
                if (model.size() < at + n)
                    model.resize(at + n);
                std::copy(buffer, buffer + n, model.begin() + at);
                at += n;
                break;
            }
            case 1:
                // The + 1 lets a seek land exactly at the end, where writes extend the content and
                // reads give nothing.
                at = random() % (model.size() + 1);
                wrong += stream.seek(at, cmnFromBegin) != static_cast<int64_t>(at);
                break;
            case 2:
                // A peek is kept to 500 bytes, which fit the window of 512, and leaves the
                // position alone, so `at` is not advanced.
                wrong += !stream.peek(buffer, std::min(n, 500u), &done);
                wrong += done != std::min<size_t>({n, 500u, model.size() - at});
                wrong += std::memcmp(buffer, model.data() + at, done) != 0;
                break;
            default:
                wrong += !stream.read(buffer, n, &done);
                wrong += done != std::min<size_t>(n, model.size() - at);
                wrong += std::memcmp(buffer, model.data() + at, done) != 0;
                at += done;
        }
        wrong += stream.tell() != static_cast<int64_t>(at);
    }
    // Closing comes before the comparison, because written bytes may wait in the buffer until
    // then.
    CHECK(stream.close());
    CHECK(wrong == 0);
    CHECK(store.text() == model);
}

TEST_CASE("A buffered writer reports what its destination did not take") {
    const std::string bytes = bytesUpTo(2000);
    const auto print = [&](cmnRef<Printer> printer) {
        cmnStreamBuffered writer(printer.get(), cmnWrite, 512);
        const bool written =
            writer.writeAll(bytes.data(), 700) && writer.writeAll(&bytes[700], 1300);
        printer.reset();  // the writer is the last who holds it, and closes it
        // close() stands first so that it also runs after a failed write.
        return writer.close() && written;
    };
    CHECK(print(cmnMake<Printer>(100, 5000)));         // partial writes are repeated
    CHECK_FALSE(print(cmnMake<Printer>(5000, 1990)));  // the last bytes find no room
    cmnRef<Printer> failing = cmnMake<Printer>(5000, 5000);
    failing->closes = false;
    // Moved, so that print gets the only reference. All 2000 bytes fit here; the false comes from
    // close alone.
    CHECK_FALSE(print(std::move(failing)));
}

TEST_CASE("Copying ends with the source or after exactly n bytes") {
    const std::string bytes = bytesUpTo(60);
    struct {
        bool all;
        uint64_t n;
        bool good;
        size_t copied;
    } const cases[] = {
        {true, 0, true, 60}, {false, 0, true, 0}, {false, 30, true, 30}, {false, 100, false, 60}};
    // The last case asks for 100 of 60 bytes: the copy fails, yet the 60 that exist have arrived
    // in the target.
    for (const auto& c : cases) {
        cmnStreamMem source(bytes);
        cmnStreamMemGrow target;
        CHECK((c.all ? target.copyAll(&source, 0) : target.copyExactly(&source, c.n, 0)) == c.good);
        CHECK(target.text() == bytes.substr(0, c.copied));
    }
}

TEST_CASE("Links need an access mode in common and hold a reference") {
    cmnStreamMem source("text");
    CHECK_THROWS_WITH(cmnStreamBuffered(&source, cmnWrite),
                      "cmnStreamLinked::_setLink: Incompatible access modes; lam: 1, acm: 2");
    // The constructor that threw must not leave its reference behind.
    CHECK(source.references() == 1);
    {
        cmnStreamBuffered reader(&source, cmnRead);
        CHECK(source.references() == 2);
        // Closing gives up the link while the reader itself lives on, hence the error of the read
        // that follows.
        CHECK(reader.close());
        char c;
        uint32_t got;
        CHECK_FALSE(reader.read(&c, 1, &got));
        CHECK(reader.error() == cmnErrorNoLink);
    }
    CHECK(source.references() == 1);
    CHECK_FALSE(source.writeAll("x", 1));
    CHECK(source.error() == cmnErrorAccess);
}
