/*
 * Builds small zip archives in memory and checks how parts cut into pieces are read and written.
 * Reading runs over a stream that holds everything and over ArrivingStream, and must give the same
 * text. The writing test reads its finished archive back, first member by member, then as a joined
 * part.
 */
#include "package/archive_parts.h"

#include <doctest/doctest.h>

#include "package/test_archives.h"

namespace {

// The pieces of P start at 0, 4, 4 and 8, and the last ends at 13. The empty one must be passed
// without ending the part; Q's first piece is also its last.
const Contents pieces{{"P/[0].piece", "one "},       {"P/[1].piece", ""},
                      {"P/[2].piece", "two "},       {"P/[3].last.piece", "three"},
                      {"Q/[0].last.piece", "alone"}, {"whole", "whole"}};

}  // namespace

TEST_CASE("a part in pieces reads as one") {
    TestLog log;
    const std::string bytes = makeArchive(pieces);
    for (const bool arriving : {false, true}) {
        cmnRef<cmnStream> stream;
        if (arriving)
            stream = cmnMake<ArrivingStream>(bytes);
        else
            stream = cmnMake<cmnStreamMem>(std::string_view(bytes));
        opcArchiveZip archive(stream.get(), opcOpenRead, {});
        const auto part = archive.partOpen(u"/p");
        REQUIRE(part);
        for (const uint32_t step : {1, 3, 100}) {
            CHECK(readWhole(*part, step) == "one two three");
            CHECK(part->atEnd());
            CHECK(part->seek(0, cmnFromBegin) == 0);
        }
        struct {
            int64_t offset;
            const char* rest;
        } seeks[] = {{4, "two three"}, {6, "o three"}, {8, "three"}, {13, ""}, {2, "e two three"}};
        // At 4 both the empty piece and "two " start; 13 is the end, and 2 goes back from there.
        // getSize() opens other pieces on its way, so the read after it also shows that the
        // position was restored.
        for (const auto& [offset, rest] : seeks) {
            CHECK(part->seek(offset, cmnFromBegin) == offset);
            uint64_t size;
            CHECK(part->getSize(&size));
            CHECK(size == 13);
            CHECK(readWhole(*part, 2) == rest);
        }
        CHECK(part->seek(14, cmnFromBegin) == -1);

        CHECK(readWhole(*archive.partOpen(u"/Q")) == "alone");
        CHECK(readWhole(*archive.partOpen(u"/whole")) == "whole");
        CHECK(!archive.partOpen(u"/none"));
        uint64_t compressed, uncompressed;
        CHECK(archive.partSize(u"/P", compressed, uncompressed));
        CHECK(uncompressed == 13);
    }
    CHECK(log.text() == "");
}

TEST_CASE("reading piece by piece waits for what has arrived") {
    TestLog log;
    const auto stream = cmnMake<ArrivingStream>(makeArchive(pieces), 1);
    opcArchiveZip archive(stream.get(), opcOpenRead, {});
    const auto part = archive.partOpen(u"/P", opcOpenRead | opcOpenArrived);
    CHECK(readWhole(*part) == "one ");
    CHECK(part->nextSegment());  // the empty piece
    // The read passes the end of the empty piece, then stops because "two " has not been met yet.
    CHECK(readWhole(*part) == "");
    CHECK(part->nextSegment());
    CHECK(readWhole(*part) == "two ");
    CHECK(!part->atEnd());
    CHECK(part->nextSegment());
    CHECK(readWhole(*part) == "three");
    CHECK(part->atEnd());
    CHECK(!part->nextSegment());
}

TEST_CASE("parts are written in pieces") {
    TestLog log;
    const auto out = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip target(out.get(), opcOpenWrite, {});
    const auto flushed = target.partCreate(u"/P", true, true);
    CHECK(flushed->writeAll("abc", 3));
    CHECK(flushed->flush());
    CHECK(flushed->writeAll("de", 2));
    // Ends "de" as piece 1 and adds an empty last piece 2.
    CHECK(flushed->close());
    // With nothing written, the last piece is also the first, so it takes the plain part name.
    CHECK(target.partCreate(u"/empty", true, true)->close());
    const auto last = target.partCreate(u"/last", true, true);
    CHECK(last->writeAll("f", 1));
    CHECK(last->flush());
    // In this state the next write opens its piece under the last piece's name, and close() adds
    // none behind it.
    last->setState(cmnStateClosing);
    CHECK(last->writeAll("g", 1));
    CHECK(last->close());
    CHECK(target.finish());

    const auto in = cmnMake<cmnStreamMem>(out->text());
    opcArchiveZip archive(in.get(), opcOpenRead, {});
    const std::pair<const char16_t*, const char*> members[] = {
        {u"P/[0].piece", "abc"}, {u"P/[1].piece", "de"},   {u"P/[2].last.piece", ""},
        {u"empty", ""},          {u"last/[0].piece", "f"}, {u"last/[1].last.piece", "g"}};
    for (const auto& [name, content] : members) {
        const auto member = archive.partOpen(name);
        REQUIRE(member);
        CHECK(readWhole(*member) == content);
    }
    CHECK(readWhole(*archive.partOpen(u"/P")) == "abcde");
}
