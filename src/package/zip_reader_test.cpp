/*
 * Puts opcZip through archives held in memory, made by makeArchive or by python3 and zip, opened
 * through their directory, front to back, or both. Helpers open a byte string in either way, read
 * one member as text, or boil an archive down to sound or not; the tests then vary options or a
 * few bytes and compare the results. Wherever a zip is opened, a TestLog has been set up first, so
 * that events raised while opening are caught as well. Random data comes from fixed seeds, so a
 * failure can be repeated.
 */
#include "package/zip_reader.h"

#include <doctest/doctest.h>
#include <signal.h>
#include <sys/resource.h>

#include <random>

#include "foundation/meter.h"
#include "foundation/progress.h"
#include "package/test_archives.h"

namespace {

// Text that compresses, and text that doesn't.
std::string words(size_t size, unsigned seed = 1) {
    // The standard fixes the sequence of minstd_rand, so the same size and seed give the same text
    // on any platform. Tests that need several distinct members pass different seeds.
    std::minstd_rand random(seed);
    std::string text;
    while (text.size() < size)
        text += "word" + std::to_string(random() % 1000) + ' ';
    // The loop ends with a whole word and may overshoot; cutting gives exactly `size` bytes, on
    // which the tests base their offsets and budgets.
    return text.substr(0, size);
}
std::string noise(size_t size) {
    // With one fixed seed, a shorter noise is the beginning of a longer one.
    std::minstd_rand random(7);
    std::string text(size, '\0');
    for (char& c : text)
        c = static_cast<char>(random() >> 8);
    return text;
}

// Opens an archive's bytes through its directory, or front to back.
std::unique_ptr<opcZip> openZip(const std::string& bytes, bool arriving,
                                const opcOptions& options = {}) {
    // The memory stream gets a mere view of `bytes`, so callers keep the string alive for as long
    // as they use the zip.
    cmnRef<cmnStream> stream;
    if (arriving)
        stream = cmnMake<ArrivingStream>(bytes, 777);
    else
        stream = cmnMake<cmnStreamMem>(std::string_view(bytes));
    return std::make_unique<opcZip>(stream.get(), options);
}

// Gives the member's data, or "(absent)" when no such name turns up. opcNoLimit lets the search go
// on to the end of an arriving archive, so asking for a missing name makes the reader meet all its
// members.
std::string readMember(opcZip& zip, const std::string& name, bool random = false) {
    const std::u16string wide = platformWide(name);
    const std::u16string_view names[] = {wide};
    uint32_t index;
    opcZipMember* member = zip.memberFind(names, index, opcNoLimit);
    return member ? readWhole(*zip.memberOpen(*member, random)) : "(absent)";
}

// The archive with Zip64 end records, too, the locator leading to `aside` bytes behind them, and
// the first one going on with `more`.
std::string withZip64End(std::string archive, uint64_t aside = 0, const std::string& more = "") {
    // The archive must end with an end record that has no comment, since the record is found by
    // its size alone. The new records go in at `at`, behind the directory, so no offset stored in
    // the archive changes.
    const size_t at = archive.size() - zipEndSize;
    // Points into `archive` and would dangle after the insertion at the end; the numbers are
    // copied into `records` before that.
    const auto* end = reinterpret_cast<const uint8_t*>(&archive[at]);
    std::string records;
    // Writes the lowest byte first, as zip does: put(1, 4) appends 1, 0, 0, 0.
    const auto put = [&records](uint64_t value, int bytes) {
        for (; bytes--; value >>= 8)
            records += static_cast<char>(value);
    };
    put(zipEnd64, 4);
    // The size field leaves out the 4 bytes of the signature and its own 8, hence the 12.
    put(zipEnd64Size - 12 + more.size(), 8);
    // Two 16-bit versions written in one go, 45 being the one that stands for Zip64. The 8 zero
    // bytes after them are the two disk numbers.
    put(45 << 16 | 45, 4);
    put(0, 8);
    // Both member counts, the size of the directory and its offset are taken over from the plain
    // end record, widened to 64 bits. The braces give the counts the type of the other two, as a
    // list in a range-for needs a single type.
    for (const uint64_t value : {uint32_t{zipGet16(end + 8)}, uint32_t{zipGet16(end + 10)},
                                 zipGet32(end + 12), zipGet32(end + 16)})
        put(value, 8);
    records += more;
    put(zipLocator64, 4);
    put(0, 4);
    // Once inserted, the Zip64 end record starts at `at`. With `aside` 0 the locator is right;
    // with 1 it misses the signature by a byte.
    put(at + aside, 8);
    put(1, 4);
    return archive.insert(at, records);
}

// A refusal counts the same whether it comes as a cmnException or as false from checkIntegrity.
// Other exceptions pass through and fail the test.
bool isSound(const std::string& bytes, bool arriving = true) try {
    TestLog log;
    return openZip(bytes, arriving)->checkIntegrity();
} catch (const cmnException&) {
    return false;
}

// What is wrong with reading `contents` from the archive, in both ways and all settings.
std::string mismatches(const std::string& bytes, const Contents& contents) {
    // Collects one line per mismatch instead of stopping at the first, so a failure shows which
    // members and settings are affected; empty means all is well.
    std::string wrong;
    for (int setting = 0; setting < 8; ++setting) {
        // The bits of `setting` are independent switches: 5, for instance, is an arriving archive
        // with backingDistribute and the small memory limit, but without backingDecode.
        const bool arriving = setting & 1;
        opcOptions options;
        options.backingDecode = setting & 2;
        options.backingDistribute = setting & 4;
        options.backingMemory = setting & 4 ? 100000 : size_t{1} << 20;  // most goes to files
        TestLog log;
        auto zip = openZip(bytes, arriving, options);
        // Going backwards asks for the last member first. In an arriving archive the others are
        // passed on the way and must then come from what was kept. Each is read twice, so the
        // second reading meets a member that has been opened before.
        for (auto at = contents.rbegin(); at != contents.rend(); ++at)
            for (bool random : {false, true})
                if (readMember(*zip, at->first, random) != at->second)
                    wrong += at->first + " in setting " + std::to_string(setting) + "\n";
        // The name that isn't there drives an arriving archive to its end before the check.
        if (readMember(*zip, "none") != "(absent)" || !zip->checkIntegrity())
            wrong += "integrity in setting " + std::to_string(setting) + "\n";
        // An event counts as a mismatch even if all the data was right.
        wrong += log.text();
    }
    return wrong;
}

}  // namespace

TEST_CASE("archives of other tools read the same both ways") {
    // In descriptor.bin the fake descriptor gives 5 for both sizes although 40000 bytes lie before
    // it, and a local header's signature follows. A reader that goes by signatures alone would cut
    // the stored member short there. The explicit length of 20 is needed because the literal
    // contains NULs.
    Contents contents{
        {"empty.txt", ""},
        {"small.txt", "small"},
        {"Documents/1/Pages/1.fpage", words(300000)},
        {"noise.bin", noise(150000)},
        // Looks like a member's end, but for the sizes.
        {"descriptor.bin", words(40000) +
                               std::string("PK\7\x08"
                                           "1234\5\0\0\0\5\0\0\0PK\3\4",
                                           20) +
                               words(100)},
    };
    TestFolder folder;
    std::string files;
    for (const auto& [name, content] : contents) {
        folder.write("in/" + name, content);
        files += " " + name;
    }
    // Pipe has neither tell nor seek, so zipfile takes it for unseekable and puts sizes and CRC
    // behind the data. Two kinds of output, two methods and Zip64 on or off make eight archives.
    folder.write("unseekable.py", R"(
import sys, zipfile
class Pipe:
    def __init__(self, name): self.file = open(name, 'wb')
    def write(self, data): return self.file.write(data)
    def flush(self): self.file.flush()
for method, zip64 in (0, 0), (8, 0), (0, 1), (8, 1):
    for kind in 'seekable', 'pipe':
        name = f'{kind}{method}{zip64}.zip'
        out = Pipe(name) if kind == 'pipe' else name
        with zipfile.ZipFile(out, 'w', method) as archive:
            for file in sys.argv[1:]:
                with archive.open(zipfile.ZipInfo(file), 'w', force_zip64=bool(zip64)) as member:
                    member._compress_type = method
                    member.write(open('in/' + file, 'rb').read())
# As many members as an archive without Zip64 can count.
with zipfile.ZipFile('many', 'w') as archive:
    for i in range(65535):
        archive.writestr(str(i), '')
)");
    REQUIRE(folder.run("python3 unseekable.py" + files));
    // Five more: deflated, stored, with forced descriptors (-fd), written to a pipe, and with
    // forced Zip64 (-fz). The last one runs over the folder itself and so has entries for
    // directories, too.
    REQUIRE(folder.run("cd in && zip -qX ../plain.zip" + files + " && zip -q0 ../stored.zip" +
                       files + " && zip -q -fd ../late.zip" + files + " && zip -q -" + files +
                       " | cat > ../piped.zip && zip -qr -fz ../folders.zip ."));
    int archives = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path))
        if (entry.path().extension() == ".zip") {
            ++archives;
            INFO(entry.path().filename().string());
            CHECK(mismatches(folder.read(entry.path().filename()), contents) == "");
        }
    // Eight from the script and five from zip. Without this count, a tool that wrote fewer
    // archives would go unnoticed. The archive "many" has no extension and is left out of the
    // loop.
    CHECK(archives == 13);
    // 65535 fills the 16-bit count with ones, the value that otherwise refers to the Zip64 end.
    // With no such record there, it must be taken as it is.
    for (const bool arriving : {false, true})
        CHECK(isSound(folder.read("many"), arriving));
}

TEST_CASE("an arriving archive is read no further than needed, and found members stay") {
    Contents contents;
    // Ten stored members, "a" to "j", of 100000 bytes each, so positions in the archive can be
    // reckoned from the sizes.
    for (char c = 'a'; c < 'k'; ++c)
        contents[std::string(1, c)] = words(100000, static_cast<unsigned>(c));
    for (const bool late : {false, true}) {
        TestLog log;
        opcOptions options;
        options.lateHeaders = late;
        const std::string bytes = makeArchive(contents, false, options);
        const auto stream = cmnMake<ArrivingStream>(bytes, 1 << 20);  // whatever is asked for
        opcZip zip(stream.get(), {});
        // The member is called "b"; asking for "B" also shows that case doesn't matter.
        CHECK(readMember(zip, "B") == contents["b"]);
        // Only a size that follows the data must be looked for.
        CHECK(stream->arrived() <= bytes.find("PK\3\4", 200000) + (late ? zipInput::step : 0));
        // With a limit of 0 only members already met can be found. "z" is not among them, so the
        // second name matches and `index` becomes 1. The stream for "a" is opened here but read
        // only after the rest of the archive has arrived, which must not disturb it.
        const auto held = [&] {
            const std::u16string_view names[] = {u"z", u"a"};
            uint32_t index = 0;
            opcZipMember* member = zip.memberFind(names, index, 0);
            CHECK(index == 1);
            return zip.memberOpen(*member, false);
        }();
        CHECK(readMember(zip, "j") == contents["j"]);
        CHECK(readWhole(*held) == contents["a"]);
        CHECK(zip.checkIntegrity());
        CHECK(log.text() == "");
    }
}

TEST_CASE("member streams seek") {
    TestLog log;
    const std::string content = words(300000);
    for (const bool compress : {false, true})
        for (const bool random : {false, true}) {
            const std::string bytes = makeArchive({{"a", content}}, compress);
            auto zip = openZip(bytes, false);
            const std::u16string_view names[] = {u"a"};
            uint32_t index, got;
            const auto stream = zip->memberOpen(*zip->memberFind(names, index, 0), random);
            // Seeking returns the new position, so this also tells the decoded size.
            CHECK(stream->seek(0, cmnFromEnd) == 300000);
            int wrong = 0;
            std::minstd_rand generator(3);
            for (int i = 0; i < 60; ++i) {
                // Up to 39999 bytes from a place as late as 299999: some of the reads run over the
                // end.
                const uint32_t at = generator() % 300000, n = generator() % 40000;
                std::string peeked(n, '\0'), read(n, '\0');
                wrong += stream->seek(at, cmnFromBegin) != at;
                // Peeking may deliver less than was asked for and is compared only as far as it
                // got. It must not move the position, or the read that follows would start in the
                // wrong place.
                wrong += !stream->peek(peeked.data(), n, &got);
                wrong += peeked.substr(0, got) != content.substr(at, got);
                wrong += !stream->read(read.data(), n, &got);
                // Unlike peeking, reading must deliver all there is. At 290000 with n = 20000,
                // substr stops at the end, so exactly 10000 bytes are expected, and the short read
                // still counts as a success.
                wrong += read.substr(0, got) != content.substr(at, n);
            }
            CHECK(wrong == 0);
            // One byte behind the end and, below, one before the begin are refused; the end itself
            // was allowed above.
            CHECK(stream->seek(1, cmnFromEnd) == -1);
            CHECK(stream->seek(-300001, cmnFromEnd) == -1);
        }
}

TEST_CASE("a file shows others no archive but the one that is read") {
    using namespace std::string_literals;
    // One stored member. `more` ends its header in the directory, as comment. With the length at 30
    // it is an extra field; at 38, among the attributes, a record of its own.
    const auto archive = [](const std::string& data, const std::string& more = "", int at = 32) {
        std::string bytes = makeArchive({{"a", data}}, false);
        const size_t end = bytes.size() - zipEndSize;
        // Only the low byte of the length is set, which is enough for the short strings used here.
        // With `at` 38 the header doesn't count the added bytes as its own, and they stand behind
        // it as a separate record.
        bytes[bytes.rfind("PK\1\2") + at] = static_cast<char>(more.size());
        // The end record's size of the directory has to grow along, or the archive would be
        // refused for that and not for what a case is about.
        bytes[end + 12] += static_cast<char>(more.size());
        return bytes.insert(end, more);
    };
    // Overwrites without changing the length, at a place counted from the end. patched(plain, 2,
    // "\1") turns the final comment length from 0 to 1, with no comment there.
    const auto patched = [](std::string bytes, size_t fromEnd, const std::string& with) {
        return bytes.replace(bytes.size() - fromEnd, with.size(), with);
    };
    const std::string plain = archive(""), zip64 = withZip64End(plain), nested = archive(plain);
    const std::string end = plain.substr(plain.size() - zipEndSize), ones = "\xFF\xFF\xFF\xFF";
    // How many bytes follow the data of a stored member named "a". The cases use it to reckon,
    // from inside the data, how far the end of the file is.
    const size_t directory = plain.size() - plain.find("PK\7\x08");  // with the member's descriptor
    // With directory + 1 the comment claimed by an end record inside the data covers the rest of
    // the archive and the newline after it, so that it reaches exactly to the end of the file.
    const auto endWithComment = [&](size_t length) {
        return patched(end, 2, std::string(1, static_cast<char>(length)));
    };
    // Has a locator so far from its end, behind so many other bytes.
    const auto withLocator = [&](size_t distance, size_t filling = 0) {
        // The signature takes 4 bytes and what follows the data takes `directory`; zeros fill the
        // rest, so the signature starts exactly `distance` bytes before the end. The cases take
        // 65557, an end record of 22 bytes with the longest comment of 65535, and one more.
        const std::string locator = "PK\6\7"s + std::string(distance - directory - 4, '\0');
        return archive(std::string(filling, '\0') + locator);
    };
    const struct {
        const char* what;
        // Offsets from the end follow from the record sizes. The Zip64 end, locator and end record
        // take 56 + 20 + 22 = 98 bytes, so 86 from the end are the versions, 12 bytes into the
        // first. With the 12 bytes of "further data" they are at 98 instead. A directory header's
        // attributes start 8 bytes before its name, hence 21 for a name of 13 letters and 9 for
        // "a".
        std::string bytes;
        // What is expected front to back. An archive that is not sound must be refused through its
        // directory as well.
        bool sound;
    } cases[] = {
        {"commands and zeros behind the archive",
         zip64 + "\x1B%-12345X@PJL" + std::string(70000, '\0'), true},
        {"a comment", plain.substr(0, plain.size() - 2) + "\x11\0Told by PK\5\6, too"s, true},
        {"a cut comment", patched(plain, 2, "\1"), false},
        {"a Zip64 end record in the comment", patched(plain, 2, "\x1A") + "PK\6\6" + end, false},

        {"an archive as member", nested + "\n", true},
        {"an archive as member of one with Zip64", withZip64End(nested), true},
        {"that, with more behind it", withZip64End(nested) + "\n", false},
        {"the signature of an end record there",
         withZip64End(archive("PK\5\6" + std::string(99, '?'))) + "\n", true},
        {"an end record that seems to end the file", archive(endWithComment(directory + 1)) + "\n",
         false},
        {"a locator in a member", withLocator(65557), false},
        {"a locator too far from the end", withLocator(65558), true},
        {"a locator of another disk", archive("PK\6\7 is a locator"), true},
        {"a locator before the archive's own", withZip64End(withLocator(1000)), false},
        {"a locator of any disk right before the end",
         patched(archive("", "comment"), zipEndSize + zipLocator64Size, "PK\6\7disk"), false},

        {"any numbers as attributes",
         patched(makeArchive({{"a longer name", ""}}, false), zipEndSize + 21, "PK\5\6"), true},
        {"an end record right before the end", patched(plain, zipEndSize + 9, "PK\5\6"), false},
        {"a member's comment", archive("", "PK"), true},
        {"a signature", archive("", "PK\5\5\2\0PK"s, 38), true},
        {"an end record in the signature", archive("", "PK\5\5\4\0PK\5\6"s, 38), false},
        {"a member's name once more", archive("", "up\6\0\1CRC.a"s, 30), true},
        {"another name for a member", archive("", "up\6\0\1CRC.b"s, 30), false},
        {"a cut one", archive("", "up\7\0\1CRC.b"s, 30), false},
        {"a Zip64 block", archive("", "\1\0\0\0"s, 30), true},
        {"two of them", archive("", "\1\0\0\0\1\0\0\0"s, 30), false},
        {"further data of the Zip64 end", withZip64End(plain, 0, "PK"), true},
        {"an end record in that data", withZip64End(plain, 0, "PK\5\6"), false},
        {"any numbers as its versions", patched(zip64, 86, "PK\6\6"), true},
        {"a Zip64 end that begins with them",
         patched(withZip64End(plain, 0, "further data"), 98, "PK\6\6"), false},
        {"disks that stand in the Zip64 end", patched(zip64, 18, ones), true},
        {"disks that stand nowhere", patched(plain, 18, ones), false},
    };
    for (const auto& test : cases) {
        INFO(std::string(test.what));
        CHECK(isSound(test.bytes) == test.sound);
        // The sound ones are not tried this way, because some have bytes behind their end, which
        // opening through the directory refuses.
        if (!test.sound)
            CHECK(!isSound(test.bytes, false));
    }
    // Counts archives that were wrongly accepted; each one below must be refused.
    int missed = 0;
    for (const char* signature : {"PK\1\2", "PK\5\6", "PK\6\6", "PK\6\7"})
        missed += isSound(archive("", signature));
    // Wherever the records lie in what arrives at once.
    for (size_t gap = 0; gap < 800; ++gap)
        missed += isSound(plain + std::string(gap, '\0') + end + "\n");
    for (size_t filling = 0; filling < 400000; filling += 20000)
        missed += isSound(withLocator(65557, filling));
    CHECK(missed == 0);
}

TEST_CASE("damaged archives fail with an event") {
    opcOptions early;
    early.lateHeaders = false;
    const Contents contents{{"a/one", words(3000)}, {"two", words(500)}};
    // With sizes in the headers, and with descriptors; stored, and deflated.
    const std::string stored = makeArchive(contents, false, early);
    const std::string late = makeArchive(contents, false);
    const std::string deflated = makeArchive(contents, true, early);
    const std::string lateDeflated = makeArchive(contents, true);
    auto findLast = [](const std::string& in, const char* what) {
        return in.rfind(what, std::string::npos, 4);
    };
    // Counts from the front, unlike the helper of the same name in the test before. The view
    // carries its length, so NULs can be written.
    auto patched = [](std::string bytes, size_t at, std::string_view with) {
        return bytes.replace(at, with.size(), with);
    };
    // Everything is read; the first event, or "" for success.
    auto outcome = [&](const std::string& bytes, bool arriving) {
        // Reading stops at the first member that fails, so the log holds the events up to there.
        // Texts in parentheses stand for failures without an event, which keeps them apart from
        // success.
        TestLog log;
        try {
            auto zip = openZip(bytes, arriving);
            for (const auto& [name, content] : contents)
                if (readMember(*zip, name) == "(failed)")
                    return log.text();
            if (zip->checkIntegrity())
                return std::string();
            if (log.empty())
                return std::string("(refused by the check)");
        } catch (const std::exception&) {
        }
        return log.text().empty() ? std::string("(no event)") : log.text();
    };

    // Cut anywhere, nothing is taken for whole.
    int accepted = 0;
    for (const std::string& whole : {stored, late, deflated, lateDeflated}) {
        CHECK(outcome(whole, false) == "");
        CHECK(outcome(whole, true) == "");
        // Steps of 7 through headers and data, then each single length in the last 300 bytes,
        // where the directory and the end record lie.
        for (size_t length = 0; length < whole.size();
             length += length < whole.size() - 300 ? 7 : 1)
            for (const bool arriving : {false, true}) {
                const std::string event = outcome(whole.substr(0, length), arriving);
                // Being refused is not enough: a failure that leaves no event counts as well.
                accepted += event.empty() || event == "(no event)";
            }
    }
    CHECK(accepted == 0);

    using namespace std::string_literals;
    // Field positions below are counted from these signatures. In a directory header, 12 is the
    // time, 16 the CRC, 22 the upper half of the packed size, 42 the local header's offset and 46
    // the name.
    const size_t central = stored.find("PK\1\2"), second = findLast(stored, "PK\1\2");
    const size_t end = findLast(stored, "PK\5\6");
    const std::string zip64 = withZip64End(stored);
    // Size 0 leaves the archive as it is. Size 8 fills the directory's size and offset with ones,
    // so both have to come from the Zip64 end.
    for (const size_t size : {0, 8})  // from the end's size of the directory on
        for (const bool arriving : {false, true})
            CHECK(outcome(patched(zip64, zip64.size() - 10, std::string(size, '\xFF')), arriving) ==
                  "");
    // The last "b2" stands in the directory. Changed to "A1" it equals "a1" but for case and must
    // count as the same name.
    const std::string twins = makeArchive({{"a1", ""}, {"b2", ""}});
    struct Case {
        const char* what;
        std::string bytes;
        bool arriving;
        // Has to occur somewhere in what outcome() returns. Numbers in it can be traced: the
        // locator without its record holds zeros and leads to offset 0, where the first local
        // header's signature 0x04034B50 stands. For the corrupt data, byte 35 follows a header of
        // 30 and the 5 letters of "a/one"; the value 7 there announces a last block of the
        // reserved type 3, which can't be inflated.
        const char* event;
    } cases[] = {
        {"no record behind a member", patched(stored, stored.find("PK\3\4", 4), "?"), true,
         "Invalid archive data encountered"},
        {"cut inside a member", stored.substr(0, 1000), true, "Invalid archive data encountered"},
        {"cut inside the directory", stored.substr(0, second + 9), true, "(refused by the check)"},
        {"no local header", patched(stored, 3, "\5"), false,
         "Archive local header signature invalid; sig: 0x05034B50"},
        {"one name twice", patched(twins, twins.rfind("b2"), "A1"), false,
         "Duplicate archive members not allowed; nm: A1"},
        {"locator without its record",
         patched(stored, end + 16, "\xff\xff\xff\xff")
             .insert(end, "PK\6\7"s + std::string(16, '\0')),
         false, "Signature mismatch on Zip64End; sig: 0x04034B50"},
        {"unknown method", patched(stored, 8, "\x0c"), true,
         "Unsupported archive compression method; mth: 12"},
        {"encrypted", patched(stored, 6, "\1"), true, "Archive encryption is unsupported"},
        {"NUL in a name", patched(stored, 31, "\0"s), true, "Malformed archive header"},
        {"NUL in a name", patched(stored, central + 47, "\0"s), false, "Failed to load central"},
        {"stray bytes behind the end", stored + "x", false, "Failed to load central"},
        {"wrong count", patched(stored, end + 10, "\1"), false, "Failed to load central"},
        {"wrong size of the directory", patched(stored, end + 12, "\1"), true,
         "(refused by the check)"},
        {"an end that leads elsewhere", patched(zip64, zip64.size() - 6, "\1"), true,
         "(refused by the check)"},
        {"a locator that leads elsewhere", withZip64End(stored, 1), true, "(refused by the check)"},
        {"directory offset beyond the end", patched(stored, end + 18, "\x7f"), false,
         "Failed to load central"},
        {"size beyond the directory", patched(stored, second + 22, "\x7f"), false,
         "Failed to load central"},
        {"overlap", patched(stored, second + 42, "\0\0"s), false, "Failed to load central"},
        {"CRC in the directory", patched(stored, second + 16, "?"), true,
         "Archive member CRC mismatch; nm: two"},
        {"time in the directory", patched(stored, second + 12, "??"), true,
         "mismatched time stamps"},
        {"corrupt data", patched(deflated, 35, "\7"), false, "a/one: Failed to decompress"},
        {"corrupt data", patched(lateDeflated, 35, "\7"), true, "a/one: Failed to decompress"},
    };
    for (const Case& test : cases) {
        INFO(std::string(test.what), std::string(test.arriving ? ", arriving" : ""));
        CHECK(outcome(test.bytes, test.arriving).find(test.event) != std::string::npos);
    }
    TestLog log;
    // "a" would have to be both a file and the folder of "a/b". This doesn't throw; the check
    // returns false and the event names the deeper member.
    const std::string leaf = makeArchive({{"a", "1"}, {"a/b", "2"}});
    CHECK(!openZip(leaf, true)->checkIntegrity());
    CHECK(log.text() == "Interior leaf not allowed in member path; nm: a/b\n");
}

TEST_CASE("a flipped bit in the data is found, also behind the place where the reader stops") {
    // Deflating leaves noise as it is, so that only the CRC can tell.
    const std::string content = noise(100000);
    // Five bits for five switches, so all 32 combinations are run.
    for (int setting = 0; setting < 32; ++setting) {
        const bool compress = setting & 1, arriving = setting & 2, whole = setting & 4;
        opcOptions options;
        options.backingDecode = setting & 8;
        options.checkCrc = setting & 16;
        std::string bytes = makeArchive({{"a", content}}, compress);
        // Deflate stores noise unpacked, so the 16 bytes can be found in the compressed archive,
        // too. The flip hits byte 1000 of the content.
        bytes[bytes.find(content.substr(1000, 16))] ^= 4;
        TestLog log;
        bool read = false, sound = false;
        try {
            auto zip = openZip(bytes, arriving, options);
            const std::u16string_view names[] = {u"a"};
            uint32_t index;
            // The short read of 2000 bytes takes in the flipped byte but stops long before the
            // end, and a CRC is settled only with the last byte.
            std::string got(whole ? content.size() : 2000, '\0');
            read = zip->memberOpen(*zip->memberFind(names, index, opcNoLimit), false)
                       ->readAll(got.data(), got.size());
            sound = zip->checkIntegrity();
        } catch (const cmnException&) {
        }
        CAPTURE(setting);
        // Without checkCrc the flip goes unnoticed and the archive passes; with it, the check
        // fails even if the reader stopped early. An exception leaves both flags false.
        CHECK(sound == !options.checkCrc);
        CHECK(log.text().starts_with("Archive member CRC mismatch; nm: a,") == options.checkCrc);
        // Reading to the end must itself fail when CRCs are compared. A short read may end either
        // way.
        if (whole)
            CHECK(read == sound);
    }
}

TEST_CASE("no room for temporary files is not a fault of the archive") {
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // SIGXFSZ would end the process by default. Ignored, it lets the write fail with an error that
    // can be reported, so this must come before the limit is lowered.
    const auto ignored = signal(SIGXFSZ, SIG_IGN);
    // Lowers only the soft limit. The hard one stays, as an ordinary process could not raise it
    // again afterwards.
    const rlimit none = {10000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    TestLog log;
    opcOptions options;
    options.backingMemory = 1000;
    // "b" is asked for, but "a" arrives first and has to be kept. Its 300000 bytes exceed the 1000
    // allowed in memory and then the 10000 a file may have.
    CHECK_THROWS_AS(
        readMember(*openZip(makeArchive({{"a", noise(300000)}, {"b", "b"}}), true, options), "b"),
        cmnException);
    CHECK(log.text().starts_with("Could not write a temporary file; nm: /"));
    CHECK(log.text().find("File too large") != std::string::npos);
    // Limit and signal belong to the whole process and would affect later tests. The checks above
    // don't end the test when they fail, so this is still reached.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, ignored);
}

TEST_CASE("decoded data fills temporary files only up to the archive's budget") {
    TestLog log;
    const Contents contents{{"a", words(40000)}, {"b", words(40000, 2)}, {"c", words(40000, 3)}};
    const std::string bytes = makeArchive(contents);
    opcOptions options;
    options.backingMemory = 1000;
    // Room for two members of 40000 bytes; the third would make it 120000. It can still be read in
    // full, but isn't held decoded, which `plain` shows.
    options.backingDecoded = 100000;
    auto zip = openZip(bytes, false, options);
    for (const auto& [name, content] : contents) {
        CHECK(readMember(*zip, name, true) == content);
        const std::u16string wide = platformWide(name);
        const std::u16string_view names[] = {wide};
        uint32_t index;
        CHECK(zip->memberFind(names, index, 0)->plain == (name != "c"));
    }
}

TEST_CASE("data is inflated again a few times, and no more than the archive may") {
    TestLog log;
    const std::string content = words(100000);
    const std::string bytes = makeArchive({{"a", content}, {"b", content}});
    opcOptions options;
    // Enough to inflate one member five more times, shared by the whole archive.
    options.inflatedAgain = 5 * content.size();
    auto zip = openZip(bytes, false, options);
    // How often a new reader can go back from the end to the begin.
    const auto returns = [&](std::u16string_view name) {
        uint32_t index;
        const auto stream = zip->memberOpen(*zip->memberFind({&name, 1}, index, 0), false);
        // Starts at -1 because the first reading of the begin is no return. Each round reads the
        // last byte, which takes inflating everything, and goes back; the limit of 100 ends the
        // loop if no refusal comes.
        int count = -1;
        for (char c; stream->readAll(&c, 1) && count < 100; ++count) {
            CHECK(c == content[0]);
            stream->seek(-1, cmnFromEnd);
            stream->readAll(&c, 1);
            stream->seek(0, cmnFromBegin);
        }
        return count;
    };
    // Eight returns are free for a member, and five more use up the archive's budget. "b" below
    // still has its own eight but nothing beyond them.
    CHECK(returns(u"a") == 8 + 5);
    CHECK(log.text() == "a: Archive data would have to be inflated too often\n");
    CHECK(returns(u"b") == 8);

    cmnProgress progress;
    const cmnMeter meter(progress);
    progress.cancel();
    // A cancelled progress ends the work with an exception, not with a failed read that would look
    // like damage.
    CHECK_THROWS_WITH(returns(u"b"), "cmnMeter::charge: Cancel detected");
}

TEST_CASE("random damage never does harm") {
    opcOptions early;
    early.lateHeaders = false;
    std::minstd_rand random(11);
    for (const bool late : {false, true}) {
        const Contents contents{{"one", words(300)}, {"two", words(100)}};
        const std::string whole = makeArchive(contents, true, late ? opcOptions() : early);
        // One to three bytes are overwritten, depending on i % 3, and the low bits of i run
        // through the four combinations of `random` for the two reads.
        for (int i = 0; i < 1500; ++i) {
            std::string bytes = whole;
            for (int n = 0; n <= i % 3; ++n)
                bytes[random() % bytes.size()] = static_cast<char>(random() >> 5);
            TestLog log;
            for (const bool arriving : {false, true}) {
                // No result is checked, as damage may hit a byte that doesn't matter. Only a
                // cmnException is accepted; any other exception or a crash fails the test.
                try {
                    auto zip = openZip(bytes, arriving);
                    readMember(*zip, "two", i & 1);
                    readMember(*zip, "one", i & 2);
                    zip->checkIntegrity();
                } catch (const cmnException&) {
                }
            }
        }
    }
}
