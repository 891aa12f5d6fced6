// A job that runs out of memory, at each of many places: the process's allocations are counted and
// one of them fails. The job must end, with a false answer or good pages. Not with the sanitizers,
// which have an allocator of their own.

#include <doctest/doctest.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>

#include "descriptions/test_printer.h"
#include "filter/job.h"
#include "foundation/file_streams.h"
#include "foundation/progress.h"
#include "package/relationship_types.h"
#include "platform/file.h"
#include "xps/test_document.h"

#if defined(__SANITIZE_ADDRESS__)
constexpr bool kCounts = false;
static int64_t allocations = 0;
static void failAt(int64_t) {}
#else
constexpr bool kCounts = true;

namespace {
std::atomic<int64_t> allocations = 0;
std::atomic<int64_t> failing = -1;

bool fails() {
    return allocations++ == failing;
}
void failAt(int64_t number) {
    allocations = 0;
    failing = number;
}
}  // namespace

extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);

void* malloc(size_t size) {
    return fails() ? (errno = ENOMEM, nullptr) : __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
    return fails() ? (errno = ENOMEM, nullptr) : __libc_calloc(count, size);
}
void* realloc(void* block, size_t size) {
    return fails() ? (errno = ENOMEM, nullptr) : __libc_realloc(block, size);
}
}
#endif

namespace {

std::string contentOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A page with a bit of everything.
std::string makeDocument() {
    TestDocument document({1});
    document.parts["[Content_Types].xml"].insert(
        document.parts["[Content_Types].xml"].find("<Default"),
        "<Default Extension='ttf' ContentType='application/vnd.ms-opentype'/>");
    document.parts["font.ttf"] = contentOf("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    document.parts["1/1.fpage"] = pageXml(
        "<Path Data='M 5,5 C 50,0 70,90 90,90 L 5,60 Z' Fill='#336699' Stroke='#000000' "
        "StrokeThickness='3'/>"
        "<Canvas Opacity='0.5'><Path Data='M 40,20 H 80 V 60 H 40 Z' Fill='#FF0000'/></Canvas>"
        "<Glyphs FontUri='/font.ttf' FontRenderingEmSize='20' OriginX='5' OriginY='80' "
        "UnicodeString='abc' Fill='#000000'/>",
        96, 96);
    document.relate("1/1.fpage", opcRelRequiredResource, "/font.ttf");
    document.setTicket("job.fdseq",
                       F("psk:PageResolution",
                         O("x", S("psk:ResolutionX", V(200)) + S("psk:ResolutionY", V(200)))));
    return makeArchive(document.parts);
}

// Signed, with two pages a side on both sides of a sheet, watermarks and an overlay.
std::string makeSignedDocument(const std::string& argument = "") {
    const std::string command =
        "/usr/bin/python3 -B '" SOURCE_DIR "/tests/jobs/test_everything.py' " + argument;
    FILE* const script = popen(command.c_str(), "r");
    REQUIRE(script);
    std::string bytes;
    for (int c; (c = fgetc(script)) != EOF;)
        bytes += static_cast<char>(c);
    REQUIRE(pclose(script) == 0);
    return bytes;
}

// Glyphs may have been drawn another way, which changes some pixels at their edges.
bool looksLike(const std::string& page, const std::string& good) {
    if (page.size() != good.size())
        return false;
    int differing = 0;
    for (size_t i = 0; i < page.size(); ++i)
        differing += page[i] != good[i];
    return differing < 200;
}

// Prints the document; the pages are what is in the folder afterwards.
struct Job : TestPrinter {
    explicit Job(std::string bytes) : document(std::move(bytes)) {
        REQUIRE(platformTemporaryFolder(folder) == ERROR_SUCCESS);
        folder.pop_back();
    }
    std::u16string bitmapFolder() override { return folder; }
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        if (!isQuiet)
            MESSAGE(platformNarrow(text));
    }

    // `failing`: the number of the allocation that gets nothing.
    bool run(int64_t failing = -1) {
        const auto input = cmnMake<cmnStreamMem>(std::string_view(document));
        cmnProgress progress;
        const char16_t* const printer = u"" SOURCE_DIR "/samples/printer/bitmap_cfg.xml";
        failAt(failing);
        const bool printed =
            XpsTestProcess(input.get(), nullptr, 1, printer, &block, nullptr, &progress);
        const int64_t made = allocations;
        failAt(-1);
        allocations = made;
        return printed;
    }
    // One behind the other.
    std::string pages() const {
        std::set<std::filesystem::path> files;
        for (const auto& entry : std::filesystem::directory_iterator(platformNativePath(folder)))
            if (entry.path().extension() == ".bmp")
                files.insert(entry.path());
        std::string bytes;
        for (const std::filesystem::path& file : files) {
            bytes += contentOf(file);
            std::filesystem::remove(file);
        }
        return bytes;
    }

    const std::string document;
    std::u16string folder;
    bool isQuiet = false;
    const cfgCreationBlock_t block = creation();
};

// Each allocation fails in its turn.
void checkFailures(std::string document) {
    Job job(std::move(document));
    REQUIRE(job.run());
    const std::string good = job.pages();
    REQUIRE(good.size() > 1000);
    REQUIRE(job.run(INT64_MAX));  // the first job also made what stays for all
    const int64_t total = allocations;
    CHECK(job.pages() == good);

    REQUIRE(total > 500);

    int64_t refused = 0;
    job.isQuiet = true;
    for (int64_t place = 0; place < total; ++place) {
        CAPTURE(place);
        const bool printed = job.run(place);
        const bool isGood = looksLike(job.pages(), good);
        refused += !printed;
        CHECK((isGood || !printed));
    }
    CHECK(refused > 300);
}

}  // namespace

TEST_CASE("a job ends well when memory runs out") {
    if (kCounts)
        checkFailures(makeDocument());
}

TEST_CASE("so does one with layout, marks and a signature") {
    if (kCounts)
        checkFailures(makeSignedDocument());
}

TEST_CASE("no lack of memory lets a package pass whose signature is broken") {
    if (!kCounts)
        return;
    Job job(makeSignedDocument("changed"));
    job.isQuiet = true;
    REQUIRE(!job.run(INT64_MAX));
    for (int64_t place = allocations; place--;) {
        CAPTURE(place);
        CHECK(!job.run(place));
        CHECK(job.pages().empty());
    }
}
