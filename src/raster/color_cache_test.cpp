#include "raster/color_cache.h"

#include <doctest/doctest.h>

#include "config/test_configuration.h"
#include "raster/test_output.h"

namespace {

struct Cache {
    explicit Cache(uint32_t capacity) : configuration(settings(capacity)) { log.activate(); }
    static cfgSettings settings(uint32_t capacity) {
        cfgSettings settings;
        settings.colorNodeCount = capacity;
        return settings;
    }

    pntColor_t convert(const pntColor_t& color, uint32_t hints = 0, uint32_t flags = pntColor8Bit) {
        pntColor_t out = testColor({0, 0, 0}, flags);
        uint32_t wanted = hints;
        CHECK(cache.convertColor(1, color, 5, out, {}, wanted));
        CHECK((hints & ~wanted) == 0);
        return out;
    }

    cmnErrorLog log;
    TestOutput output;
    TestConfiguration configuration;
    pntColorCache cache{output, configuration};
};

}  // namespace

TEST_CASE("the colours used last are converted once") {
    const pntColor_t a = testColor({1, 2, 3}), b = testColor({4, 5, 6}), c = testColor({7, 8, 9});
    Cache two(2);
    two.convert(a), two.convert(b), two.convert(a), two.convert(c);  // b goes
    CHECK(two.output.colors == 3);
    CHECK(two.convert(a).samples[0] == 254);
    CHECK(two.output.colors == 3);
    CHECK(two.cache.hits() == 2);
    two.convert(b);
    CHECK(two.output.colors == 4);
    CHECK(two.cache.count() == 2);

    two.cache.enable(false);
    two.convert(b);
    CHECK(two.output.colors == 5);
    Cache none(0);
    none.cache.enable(true);
    none.convert(a), none.convert(a);
    CHECK(none.output.colors == 2);
}

TEST_CASE("a kept colour serves only for what it was converted to") {
    Cache cache(100);
    const pntColor_t color = testColor({10, 20, 30});
    cache.convert(color, 5);
    cache.convert(color, 1);
    CHECK(cache.output.colors == 1);
    cache.convert(color, 2);
    CHECK(cache.output.colors == 2);

    const pntColor_t reversed = cache.convert(color, 1, pntColor8Bit | pntColorReversed);
    CHECK(cache.output.colors == 2);
    CHECK(reversed.samples[0] == 225);
    CHECK(reversed.flags == (pntColor8Bit | pntColorReversed));
    CHECK(cache.convert(color, 1).samples[0] == 245);

    CHECK(cache.convert(color, 1, pntColor16Bit).samples16[0] == 65535 - 10 * 257);
    CHECK(cache.output.colors == 3);

    cache.output.refuses = true;
    pntColor_t out = testColor({0, 0, 0});
    uint32_t hints = 0;
    CHECK_FALSE(cache.cache.convertColor(2, color, 5, out, {}, hints));
    CHECK(std::string_view(cache.log[0].text.get()) ==
          "Failed to convert colors; sid: 2, did: 5, err: 13");
}
