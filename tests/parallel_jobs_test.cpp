// Jobs of one process don't know of each other.

#include <memory>
#include <thread>
#include <vector>

#include "test_job.h"

// Runs three different jobs alone first, keeps what each printed, then repeats them side by side
// and counts the runs that print the same again. Each thread touches only its own lane, and the
// checks wait until all threads are joined.
TEST_CASE("jobs on three threads print what each prints alone") {
    constexpr int kTimes = 3;
    struct Lane {
        std::unique_ptr<PrintJob> job;
        std::string alone;
        int same = 0;
    };
    std::vector<Lane> lanes;
    const auto add = [&](std::string document, bool withModule) {
        // This reference holds only until the next lane is added, which may move the lanes; the
        // threads start once the vector has its final size.
        Lane& lane = lanes.emplace_back();
        lane.job = std::make_unique<PrintJob>(std::move(document), withModule);
        REQUIRE(lane.job->run());
        lane.alone = lane.job->pages();
        REQUIRE(lane.alone.size() > 1000);
    };
    add(documentBy("everything.py"), false);
    add(documentBy("colors.py"), true);
    add(contentOf(SOURCE_DIR "/samples/specimen.xps"), false);

    std::vector<std::thread> threads;
    for (Lane& lane : lanes)
        threads.emplace_back([&lane] {
            for (int i = 0; i < kTimes; ++i)
                lane.same += lane.job->run() && lane.job->pages() == lane.alone;
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const Lane& lane : lanes) {
        CHECK(lane.job->events == "");
        CHECK(lane.same == kTimes);
    }
}
