/*
 * Builds archives in memory and has them judged by unzip, by Python's zipfile and by the project's
 * own reader, so the tests need those tools, and zip, on the machine. What is written lands in a
 * memory stream, whose bytes are then searched for signatures or saved to a folder where the tools
 * run. The later cases turn to refusals and to streams that fail. The order of calls matters
 * there: the stream of one member has to be closed or aborted before the next member can begin.
 */
#include "package/zip_writer.h"

#include <doctest/doctest.h>

#include "package/test_archives.h"
#include "package/zip_reader.h"

TEST_CASE("other tools accept what is written") {
    TestFolder folder;
    const Contents contents{
        {"empty", ""}, {"Documents/1/Pages/1.fpage", std::string(200000, 'x')}, {"b.txt", "b"}};
    for (const bool late : {false, true})
        for (const bool compress : {false, true}) {
            opcOptions options;
            options.lateHeaders = late;
            // Far below the 200000 bytes of the longest member, while the other two stay under it.
            options.backingMemory = 1000;
            folder.write("a.zip", makeArchive(contents, compress, options));
            CHECK(folder.run("unzip -tqq a.zip"));
            // testzip() reads the members through and compares their checksums; it gives None when
            // no member is bad.
            CHECK(
                folder.run("python3 -c \"import zipfile; z = zipfile.ZipFile('a.zip'); "
                           "assert z.testzip() is None and z.read('b.txt') == b'b'\""));
        }
}

TEST_CASE("65535 members need Zip64, 65534 don't") {
    TestFolder folder;
    for (const int count : {65534, 65535}) {
        Contents contents;
        for (int i = 0; i < count; ++i)
            contents["m" + std::to_string(i)] = "";
        const std::string bytes = makeArchive(contents, false);
        // This is the signature of the Zip64 end record. The plain end record has 16 bits for the
        // count, and 65535 in it means "look in the Zip64 record", so 65534 is the largest number
        // that it can state itself. The members are empty, so no data can contain the signature by
        // chance.
        CHECK((bytes.find("PK\6\6") != std::string::npos) == (count == 65535));
        folder.write("a.zip", bytes);
        CHECK(folder.run("unzip -tqq a.zip"));
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(bytes));
        CHECK(opcZip(stream.get(), {}).memberCount() == static_cast<uint32_t>(count));
    }
}

TEST_CASE("members are copied between archives") {
    TestFolder folder;
    TestLog log;
    const std::string content(70000, 'c');
    folder.write("c.txt", content);
    // A descriptor, a Zip64 block and a time stamp of its own, none of which may hurt.
    REQUIRE(folder.run("zip -q - - < c.txt > piped.zip && zip -q -fd c.zip c.txt"));
    // zip deflates the 70000 equal letters in both sources, so true lets the bytes be copied as
    // they are and false has them decoded.
    for (const bool compress : {false, true}) {
        opcOptions options;
        options.lateHeaders = compress;
        const auto out = cmnMake<cmnStreamMemGrow>();
        opcArchiveZip target(out.get(), opcOpenWrite, options);
        for (const char* name : {"piped.zip", "c.zip"}) {
            const auto in = cmnMake<ArrivingStream>(folder.read(name));
            opcArchiveZip source(in.get(), opcOpenRead, options);
            // zip names a member "-" when it comes from standard input, hence the part "/-".
            const bool piped = name[0] == 'p';
            CHECK(target.partCopy(source, piped ? u"/-" : u"/c.txt", piped ? u"/p" : u"/c",
                                  compress));
        }
        CHECK(target.finish());
        // A local header has the version needed to extract right after its signature, and 0x2d is
        // 45, the 4.5 of Zip64. Members this small must not ask for it, though a source may have a
        // Zip64 block.
        CHECK(out->text().find("PK\3\4\x2d") == std::string::npos);
        folder.write("copy.zip", std::string(out->text()));
        CHECK(
            folder.run("unzip -tqq copy.zip && unzip -p copy.zip p | cmp c.txt && unzip -p "
                       "copy.zip c | cmp c.txt"));
    }
    CHECK(log.text() == "");
}

TEST_CASE("what cannot be written is refused") {
    TestLog log;
    const auto out = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(out.get(), opcOpenWrite, {});
    const auto first = archive.memberCreate(u"/a", true);
    CHECK(!archive.memberCreate(u"/b", true));  // the first is still open
    CHECK(first->close());
    // Differs from the first member in case only, and names are compared in lower case.
    CHECK(!archive.memberCreate(u"/A", true));
    CHECK(!archive.setComment(std::u16string(32767, u'x'), 0));
    CHECK(archive.setComment(u"overlay", 256));
    CHECK(archive.finish());
    // Seven UTF-16 characters make 14 bytes, and 242 zeros fill them up to the 256 asked for. The
    // comment is the last thing in a zip archive, so the output ends with it.
    CHECK(out->text().ends_with(std::string("o\0v\0e\0r\0l\0a\0y\0", 14) + std::string(242, '\0')));
    // doctest runs the case anew for each subcase, so everything above is repeated with a fresh
    // log, and this count is taken before a subcase can add to it.
    CHECK(log.count() == 2);

    SUBCASE("a member that was given up is not there") {
        opcOptions early;
        early.lateHeaders = false;
        const auto target = cmnMake<cmnStreamMemGrow>();
        opcZipWriter writer(target.get(), early);
        const auto member = writer.memberCreate(u"a", true);
        CHECK(member->writeAll("text", 4));
        member->abort();
        CHECK(!member->close());
        CHECK(writer.finish());
        // Nothing but the end record: neither a header nor data of the member is left in the
        // target.
        CHECK(target->size() == zipEndSize);
    }
    SUBCASE("a full disk fails the archive") {
        // The member takes 31 bytes of header with its name, 60 of data and 16 of descriptor, 107
        // in all; its directory entry adds 47 and the end record 22, which makes 176. So 10 ends
        // within the header, 100 within the descriptor, 150 within the directory, and 175 is one
        // byte short.
        for (const uint64_t room : {10, 100, 150, 175}) {
            const auto target = cmnMake<cmnStreamMemGrow>(room);
            opcZipWriter writer(target.get(), {});
            if (const auto member = writer.memberCreate(u"a", false))
                CHECK((member->writeAll(std::string(60, 'x').data(), 60) && member->close()) ==
                      (room > 110));
            // Fails for 150 and 175 too, where the member itself went well.
            CHECK(!writer.finish());
        }
    }
    SUBCASE("an archive that goes unfinished throws nothing") {
        struct Starved : cmnStreamMemGrow {
            bool write(const void*, uint32_t, uint32_t*) override { throw std::bad_alloc(); }
        };
        const auto target = cmnMake<Starved>();
        // Only constructed and destroyed. An exception that left the destructor would end the
        // whole test program, so getting past this scope is the check.
        const opcZipWriter writer(target.get(), {});
    }
}
