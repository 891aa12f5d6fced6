/*
 * Checks the texts of exceptions, what a log keeps and tells, and how attempts and the log work
 * together. A listener that appends to a string shows what is told and in which order, to be
 * compared with what the log holds. Each log made active here is cleared from the thread by its
 * destructor, so a test starts without one.
 */
#include "foundation/failure.h"

#include <doctest/doctest.h>

#include <stdexcept>
#include <string>

#include "foundation/attempt.h"

TEST_CASE("An exception names its location") {
    // The UTF-16 argument has to arrive as UTF-8: U+00E9 becomes the bytes C3 A9.
    const cmnException failure("opcZip::open", "Failed to load %ls; err: %u", u"\u00E9", 9);
    const cmnException copy = failure;
    CHECK(std::string(copy.what()) == "opcZip::open: Failed to load \xC3\xA9; err: 9");
    CHECK(std::string(copy.message()) == "Failed to load \xC3\xA9; err: 9");
    // The argument for "%s" is missing, so formatting fails and the format itself serves as the
    // message.
    CHECK(std::string(cmnException("here", "%s").what()) == "here: %s");
}

TEST_CASE("A log keeps the first events and throws on demand") {
    // Needs a thread without an active log, hence its place before the log is made.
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
    // 2048 letters and a null are one byte more than the buffer holds, so the generic text takes
    // their place.
    cmnErrorLog::Add(cmnAboutLayout, cmnNotFound, cmnRecord, "two", "%s", std::string(2048, 'x'));
    CHECK_THROWS_WITH(cmnErrorLog::Add(cmnAboutContent, cmnNotSupported, cmnRecordAndThrow, "three",
                                       "100%% %d", 1),
                      "three: 100% 1");
    // The log is full with three events. The fourth goes to the ring, so neither the count nor the
    // listener shows it, yet the exception carries its text.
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
    // The destroyed log was never active, so it must leave this one in place.
    CHECK(cmnErrorLog::active() == &log);
    {
        cmnErrorLog other;
        other.activate();
    }
    // Activating replaces the earlier log for good; the destructor sets none instead of bringing
    // it back.
    CHECK(cmnErrorLog::active() == nullptr);
}

TEST_CASE("an attempt that fails leaves its cause once, whatever came before") {
    cmnErrorLog log;
    log.activate();
    cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, "before", "Harmless");
    CHECK(!cmnAttempt("outer", []() -> bool { throw cmnException("inner", "Reason %d", 1); }));
    // Add has recorded this one before throwing, so the attempt must not add it a second time.
    CHECK(!cmnAttempt("outer", []() -> bool {
        cmnErrorLog::Add(cmnAboutXml, cmnInvalid, cmnRecordAndThrow, "inner", "Reason 2");
        return true;
    }));
    CHECK(!cmnAttempt("outer", []() -> bool { throw std::length_error("long"); }));
    // The harmless event and one for each of the three failures.
    REQUIRE(log.count() == 4);
    CHECK(std::string_view(log[1].text.get()) == "Reason 1");
    CHECK(std::string_view(log[2].text.get()) == "Reason 2");
    CHECK(std::string_view(log[3].text.get()).starts_with("Exception - "));
}

TEST_CASE("the newest events of a job that fails find room in a full log") {
    // With a capacity of 2 and a ring of 8 these leave room, bring one late event, bring three,
    // and wrap the ring.
    for (const uint32_t events : {1, 3, 5, 30}) {
        CAPTURE(events);
        cmnErrorLog log(2);
        log.activate();
        std::string heard, wanted;
        log.setListener([](void* heard, uint32_t, uint32_t,
                           const char* text) { *static_cast<std::string*>(heard) += text; },
                        &heard);
        for (uint32_t i = 1; i <= events; ++i) {
            cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecord, "here", "%u,", i);
            // Of 30 events, 1 and 2 and then 23 to 30 are expected.
            if (i <= 2 || i + 8 > events)
                wanted += std::to_string(i) + ",";
        }
        // Late events don't count until the failure is reported.
        CHECK(log.count() == std::min(events, 2u));
        log.tellNewest();
        CHECK(heard == wanted);
        std::string kept;
        for (const cmnErrorLog::Event& event : log)
            kept += event.text.get();
        CHECK(kept == wanted);
    }
}

// Running out of memory is not turned into a failed attempt but passes through to the caller.
TEST_CASE("no attempt answers for a lack of memory") {
    CHECK_THROWS_AS(cmnAttempt("outer", []() -> bool { throw std::bad_alloc(); }), std::bad_alloc);
}
