// A job that runs out of memory, at each of many places: the process's allocations are counted and
// one of them fails. The job must end, with a false answer or good pages. Not with the sanitizers,
// which have an allocator of their own.

#include <doctest/doctest.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>

#include "package/relationship_types.h"
#include "test_job.h"
#include "xps/test_document.h"

#if defined(__SANITIZE_ADDRESS__)
constexpr bool kCounts = false;
static int64_t allocations = 0;
static void failAt(int64_t) {}
#else
constexpr bool kCounts = true;

namespace {
std::atomic<int64_t> allocations = 0;
// The count begins at 0, so -1 is reached by no allocation and nothing fails.
std::atomic<int64_t> failing = -1;

bool fails() {
    // One allocation fails, the one whose number matches; those after it succeed again, so a job
    // also has to cope with going on. The count is atomic, so two threads never get the same
    // number.
    return allocations++ == failing;
}
void failAt(int64_t number) {
    allocations = 0;
    failing = number;
}
}  // namespace

extern "C" {
// The C library's own allocator under its inner names. The definitions below take the place of
// malloc, calloc and realloc for the whole process; free stays as it is, since the blocks still
// come from the library.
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
    // When this fails the old block stays valid and still belongs to the caller, as with the real
    // realloc.
    return fails() ? (errno = ENOMEM, nullptr) : __libc_realloc(block, size);
}
}
#endif

namespace {

// A page with a bit of everything.
std::string makeDocument() {
    TestDocument document({1});
    // The entry goes in front of the first Default, which has to be there: insert throws when find
    // has found nothing.
    document.parts["[Content_Types].xml"].insert(
        document.parts["[Content_Types].xml"].find("<Default"),
        "<Default Extension='ttf' ContentType='application/vnd.ms-opentype'/>");
    document.parts["font.ttf"] = contentOf("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    document.parts["cff.ttf"] =
        contentOf("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf");
    document.parts["1/1.fpage"] = pageXml(
        // A letter so large that it is drawn as a shape.
        "<Glyphs FontUri='/font.ttf' FontRenderingEmSize='600' OriginX='-30' OriginY='330' "
        "UnicodeString='o' Fill='#DDDDDD'/>"
        "<Path Data='M 5,5 C 50,0 70,90 90,90 L 5,60 Z' Fill='#336699' Stroke='#000000' "
        "StrokeThickness='3'/>"
        "<Canvas Opacity='0.5'><Path Data='M 40,20 H 80 V 60 H 40 Z' Fill='#FF0000'/></Canvas>"
        "<Glyphs FontUri='/font.ttf' FontRenderingEmSize='20' OriginX='20' OriginY='60' "
        "UnicodeString='abc' Fill='#000000'/>"
        "<Glyphs FontUri='/cff.ttf' FontRenderingEmSize='20' OriginX='20' OriginY='40' "
        "UnicodeString='abc' Fill='#000000'/>",
        96, 96);
    document.relate("1/1.fpage", opcRelRequiredResource, "/font.ttf");
    document.relate("1/1.fpage", opcRelRequiredResource, "/cff.ttf");
    // The page is one inch square, so 200 dpi make 200 by 200 pixels. The job runs again for each
    // allocation, so it has to be short.
    document.setTicket("job.fdseq",
                       F("psk:PageResolution",
                         O("x", S("psk:ResolutionX", V(200)) + S("psk:ResolutionY", V(200)))));
    return makeArchive(document.parts);
}

struct Job : PrintJob {
    using PrintJob::PrintJob;
    // Counts also when it is quiet, since checkFailures wants at least one event from a job that
    // fails.
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        ++told;
        if (!isQuiet)
            MESSAGE(platformNarrow(text));
    }
    bool process(cmnStream& input, cmnStream& output, const cfgCreationBlock_t& block) override {
        told = 0;
        // From here to the reading of the count, allocations are numbered. What the test makes
        // before and after is left out, so it can't fail.
        failAt(failing);
        const bool printed = PrintJob::process(input, output, block);
        // Read before failAt(-1), which sets the count back to 0.
        made = allocations;
        failAt(-1);
        return printed;
    }

    int64_t failing = -1;  // the number of the allocation that gets nothing
    int64_t made = 0;
    int told = 0;  // events
    bool isQuiet = false;
};

// Allocations fail in their turn, one a job: each, or each so many.
void checkFailures(std::string document, bool withModule = false, int64_t step = 1,
                   const char16_t* printer = nullptr) {
    Job job(std::move(document), withModule);
    if (printer)
        job.printer = printer;
    REQUIRE(job.run());
    // The measure for all later runs: a job that says it has printed must give these very pages.
    const std::string good = job.pages();
    REQUIRE(good.size() > 1000);
    REQUIRE(job.run());  // the first job also made what stays for all
    const int64_t total = job.made;
    CHECK(job.pages() == good);

    // Stops the test if the allocations were hardly counted, as when the functions above are not
    // the ones in use.
    REQUIRE(total > 500);

    int64_t refused = 0;
    job.isQuiet = true;
    // With a step of 7 the allocations 0, 7, 14 and so on fail, one in each run.
    for (job.failing = 0; job.failing < total; job.failing += step) {
        CAPTURE(job.failing);
        const bool printed = job.run();
        const bool isGood = job.pages() == good;
        refused += !printed;
        // A job that reports success needs the good pages, one that reports failure needs an
        // event.
        CHECK((printed ? isGood : job.told > 0));
    }
    // Enough runs must really have failed, or the loop would prove little: with a step of 7, more
    // than 300 / 7 = 42.
    CHECK(refused > 300 / step);
}

}  // namespace

TEST_CASE("a job ends well when memory runs out") {
    if (kCounts)
        checkFailures(makeDocument());
}

TEST_CASE("so does one whose text the system draws") {
    if (kCounts)
        checkFailures(makeDocument(), false, 1, u"" SOURCE_DIR "/samples/ppd_printer/office.ppd");
}

TEST_CASE("so does one with layout, marks and a signature") {
    if (kCounts)
        checkFailures(documentBy("everything.py"));
}

TEST_CASE("no mark is left out whose image finds no memory") {
    if (kCounts)
        checkFailures(documentBy("marked.py"));
}

TEST_CASE("no image is left out when its conversion finds no memory") {
    for (const bool withModule : {false, true})
        if (kCounts)
            checkFailures(documentBy("colors.py"), withModule, 7);
}

TEST_CASE("no lack of memory lets a package pass whose signature is broken") {
    if (!kCounts)
        return;
    Job job(documentBy("everything.py changed"));
    job.isQuiet = true;
    // The package is refused with all the memory it wants; this run also sets the number of
    // allocations for the loop.
    REQUIRE(!job.run());
    // Goes down from the last allocation to the first: the test sees the number before it is
    // lowered, the body after, so 0 is still tried.
    for (job.failing = job.made; job.failing--;) {
        CAPTURE(job.failing);
        CHECK(!job.run());
        // Refusing isn't enough: no page may have come out before the refusal.
        CHECK(job.pages().empty());
    }
}
