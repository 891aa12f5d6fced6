/*
 * Calls the table as a device module would, with a host that records what arrives and can be made
 * to fail. It checks that results, refusals and exceptions all come back as plain codes or null.
 */
#include "imaging/callbacks.h"

#include <doctest/doctest.h>

#include <new>
#include <string>

#include "imaging/test_module.h"

namespace {

struct Consumer : pntConsumer {
    void purgeCaches(uint32_t mask) override { purged |= mask; }
    void purgeNow() override {}
    uint32_t purged = 0;
};

struct Host : TestHost {
    bool jobDataWrite(const void* data, uint32_t size) override {
        // Throws before anything is recorded, so a write of more than ten bytes leaves the text as
        // it was.
        if (size > 10)
            throw std::bad_alloc();
        written += data ? std::string(static_cast<const char*>(data), size) : "|";
        // The text is kept even when the answer is failure. "data" makes 4 characters, the bar 5
        // and "more" 9, so the third write is recorded and still reported as failed.
        return written.size() < 8;
    }
    std::string written;
};

}  // namespace

TEST_CASE("what a device module calls reaches its host, and no exception comes back") {
    // Reads the table as 8-byte words, so an entry added to it without a function is found with no
    // change here.
    const auto* words = reinterpret_cast<void* const*>(&imxCallbacks);
    for (uint64_t i = 0; i < imxCallbacks.size / 8; ++i)
        CHECK(words[i] != nullptr);

    Host host;
    Consumer consumer;
    CHECK(imxCallbacks.cacheFlush(&host, IMX_CACHE_COLOR) == 0);
    host.setConsumer(&consumer);
    CHECK(imxCallbacks.cacheFlush(&host, IMX_CACHE_COLOR | IMX_CACHE_OTHER) == 0);
    CHECK(consumer.purged == 6);

    CHECK(imxCallbacks.jobDataWrite(&host, "data", 4) == 0);
    CHECK(imxCallbacks.jobDataWrite(&host, nullptr, 0) == 0);
    CHECK(imxCallbacks.jobDataWrite(&host, "more", 4) == IMX_ERR_WRITEFAILURE);
    CHECK(imxCallbacks.jobDataWrite(&host, "and far too much", 16) == IMX_ERR_WRITEFAILURE);
    CHECK(host.written == "data|more");

    void* block = imxCallbacks.textureAlloc(&host, 100);
    CHECK(block);
    imxCallbacks.textureFree(&host, block);
    imxCallbacks.textureFree(&host, nullptr);
    host.blocksLeft = 0;
    CHECK(!imxCallbacks.textureAlloc(&host, 100));
}
