#include "foundation/failure.h"

#include <doctest/doctest.h>

#include <stdexcept>
#include <string>

#include "foundation/attempt.h"

TEST_CASE("An exception names its location") {
    const cmnException failure("opcZip::open", "Failed to load %ls; err: %u", u"\u00E9", 9);
    const cmnException copy = failure;
    CHECK(std::string(copy.what()) == "opcZip::open: Failed to load \xC3\xA9; err: 9");
    CHECK(std::string(copy.message()) == "Failed to load \xC3\xA9; err: 9");
    CHECK(std::string(cmnException("here", "%s").what()) == "here: %s");
}

TEST_CASE("A log keeps the first events and throws on demand") {
    CHECK_THROWS_WITH(cmnErrorLog::Add(cmnAboutLayout, cmnInvalid, cmnRecord, "here", "text"),
                      "cmnErrorLog::Add: No active log to add event to");
    cmnErrorLog log(3);
    log.activate();
    std::string heard;
    log.setListener(
        [](void* heard, uint32_t category, uint32_t code, const char* text) {
            *static_cast<std::string*>(heard) +=
                std::to_string(category) + "." + std::to_string(code) + " " + text + "|";
        },
        &heard);

    cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecord, "one", "a %s", "b");
    cmnErrorLog::Add(cmnAboutLayout, cmnNotFound, cmnRecord, "two", "%s", std::string(2048, 'x'));
    CHECK_THROWS_WITH(cmnErrorLog::Add(cmnAboutContent, cmnNotSupported, cmnRecordAndThrow, "three",
                                       "100%% %d", 1),
                      "three: 100% 1");
    CHECK_THROWS_WITH(
        cmnErrorLog::Add(cmnAboutContent, cmnNotSupported, cmnRecordAndThrow, "four", "late"),
        "four: late");
    REQUIRE(log.count() == 3);
    CHECK(heard == "13.1 a b|1.2 Generic Exception (Invalid Error Format)|5.4 100% 1|");
    CHECK(std::string(log[2].location) == "three");

    {
        cmnErrorLog other;
        other.addEvent(cmnAboutLayout, cmnInvalid, cmnRecord, "x", "y");
    }
    CHECK(cmnErrorLog::active() == &log);
    {
        cmnErrorLog other;
        other.activate();
    }
    CHECK(cmnErrorLog::active() == nullptr);
}

TEST_CASE("an attempt that fails leaves its cause, and leaves it once") {
    cmnErrorLog log;
    log.activate();
    const auto unrecorded = []() -> bool { throw cmnException("inner", "Reason %d", 1); };
    CHECK(!cmnAttempt("outer", unrecorded));
    CHECK(!cmnAttempt("outer", unrecorded));
    CHECK(!cmnAttempt("outer", []() -> bool { throw std::length_error("long"); }));
    REQUIRE(log.count() == 2);
    CHECK(std::string_view(log[0].text.get()) == "Reason 1");
    CHECK(std::string_view(log[1].text.get()).starts_with("Exception - "));
}

TEST_CASE("no attempt answers for a lack of memory") {
    CHECK_THROWS_AS(cmnAttempt("outer", []() -> bool { throw std::bad_alloc(); }), std::bad_alloc);
}
