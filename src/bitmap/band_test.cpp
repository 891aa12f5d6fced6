/*
 * Pins down how bands choose their height, who owns band memory, and how managed bitmaps, run
 * masks, partial views and clearing behave. A fake output answers the band's questions from plain
 * fields and counts the band buffers in use. Several cases change one output or bitmap step by
 * step, so their checks depend on the order in which they stand.
 */
#include "bitmap/band.h"

#include <doctest/doctest.h>

#include <cstring>

#include "bitmap/output.h"
#include "bitmap/test_formats.h"
#include "config/test_configuration.h"
#include "foundation/failure.h"

namespace {

// A field left at 0 means no demand: the band ignores a height of 0 and a multiple below 2, and
// getBandSizeMax() itself reports false.
struct Output : pntOut {
    uint32_t height = 0, multiple = 0;
    uint64_t largest = 0;
    cmnRectInt alignment;
    // Band buffers not yet given back; memAlloc() doesn't count here.
    int allocated = 0;
    bool outOfMemory = false;

    bool outputBand(pntBand&) override { return true; }
    void* bandAlloc(uint64_t size, uint32_t) override {
        return outOfMemory ? nullptr : (++allocated, ImxMemAlloc(size));
    }
    void bandFree(void* memory) override {
        --allocated;
        ImxMemFree(memory);
    }
    bool profileAdd(xpsProfile&) override { return true; }
    void profileRemove(xpsProfile&) override {}
    void* memAlloc(size_t size) override { return ImxMemAlloc(size); }
    void memFree(void* memory) override { ImxMemFree(memory); }

    bool getBandHeight(uint32_t& rows) override { return rows = height, true; }
    bool getBandHeightMultiple(uint32_t& rows) override { return rows = multiple, true; }
    bool getBandSizeMax(uint64_t& bytes) override { return bytes = largest, largest != 0; }
    bool getAlignedTrimRect(cmnRectInt& rect) override { return rect = alignment, true; }
};

// Needs no band memory, since the height is settled in the constructor and nothing is resized. The
// colour rows are the larger ones and decide.
uint32_t bandHeight(Output& output, uint32_t budget, int32_t areaHeight = 5000) {
    cfgSettings settings;
    settings.bandMemorySize = budget;
    const TestConfiguration configuration(settings);
    // Rows of 300 bytes in colour, of 100 in gray.
    const pntFormat_t gray = testFormat(pntFormatBandGray, {testPlane(8, 1, pntPlaneWhiteOnes)});
    return pntBand(kRgb, gray, {0, 0, 100, areaHeight}, configuration, output).maxHeight();
}

}  // namespace

TEST_CASE("The height of bands follows budget, device and page") {
    Output output;
    // The 299 bytes left over are one too few for row 201.
    CHECK(bandHeight(output, 300 * 200 + 299) == 200);
    // One row would fit, but 8 are the minimum.
    CHECK(bandHeight(output, 300) == 8);
    CHECK(bandHeight(output, 300 * 200, 150) == 150);
    output.largest = 300 * 50;
    // The device's limit of 15000 bytes undercuts the budget of 60000.
    CHECK(bandHeight(output, 300 * 200) == 50);
    output.largest = 0;
    output.multiple = 64;
    CHECK(bandHeight(output, 300 * 200) == 192);
    CHECK(bandHeight(output, 300 * 40) == 64);
    output.alignment.y1 = 16;
    // The page grows from 150 to 160 rows, which is less than the 192 that the budget and the
    // multiple allow.
    CHECK(bandHeight(output, 300 * 200, 150) == 160);
    output.height = 33;
    // A height fixed by the device overrides the budget and also the multiple of 64, which is
    // still set.
    CHECK(bandHeight(output, 300 * 200) == 33);
    CHECK_THROWS_AS(pntBand(kRgb, kRgb, {9, 0, 9, 5}, TestConfiguration(), output), cmnException);
}

TEST_CASE("A band's memory comes from the output and goes back there") {
    Output output;
    const pntFormat_t gray = testFormat(pntFormatBandGray, {testPlane(8, 1, pntPlaneWhiteOnes)});
    {
        pntBand band(kRgb, gray, {0, 0, 100, 80}, TestConfiguration(), output);
        band.resize(0, 0);
        // An empty size asks for no memory.
        CHECK(output.allocated == 0);
        band.resize(100, 50);
        band.resize(60, 20);
        CHECK(output.allocated == 1);
        // 60 pixels of 3 bytes; the stride follows the current width, not the largest.
        CHECK(band.planes[0].stride == 180);
        band.setFormat(gray);
        CHECK(band.planes[0].stride == 60);
        CHECK(band.planes[0].data == band.memory());
        CHECK_THROWS_AS(band.resize(101, 1), cmnException);

        // Black by its flags alone, until somebody wants the memory.
        band.clear();
        band.clearRect(band.rect());
        band.settle();
        // The last byte of the first gray row.
        CHECK(band.memory()[59] == 0);

        uint8_t* sent = band.takeMemory();
        band.resize(60, 20);
        // The size is the same as before, yet a second buffer is needed because the first now
        // belongs to the caller.
        CHECK(output.allocated == 2);
        output.bandFree(sent);
    }
    // One buffer was freed by hand, the other by the band's destructor.
    CHECK(output.allocated == 0);
    output.outOfMemory = true;
    pntBand band(kRgb, gray, {0, 0, 100, 80}, TestConfiguration(), output);
    CHECK_THROWS_AS(band.resize(5, 5), cmnException);
}

TEST_CASE("Managed bitmaps lose their pixels, not their place") {
    pntMemMgr manager(100000);
    struct User : pntMemUser {
        using pntMemUser::pntMemUser;
        int released = 0;
        void memoryReleased(pntMemBlk&) override { ++released; }
    } user(manager);
    {
        pntBitmapManaged empty(kRgb, 0, 0, user, 32);
        CHECK(manager.used() == 0);
        empty.resize(10, 10);
        // It had not been loaded before the resize, so it isn't loaded after it.
        CHECK_FALSE(empty.isLoaded());
        empty.lock();
        // The 300 bytes of pixels take 320 with padding.
        CHECK(manager.used() == 320);

        pntBitmapManaged bitmap(kRgb, 10, 10, user, 32);
        bitmap.setPriority(512);
        CHECK(bitmap.priority() == 544);
        CHECK(bitmap.planes[0].data == bitmap.data());
        manager.purge(100000);
        // Both blocks share this user, but the first is locked and survives the purge.
        CHECK(user.released == 1);
        CHECK(bitmap.data() == nullptr);
        bitmap.lock();
        bitmap.setFormat(kRgbAlpha);  // stays locked
        CHECK(bitmap.isLocked());
        CHECK(bitmap.planes[1].data != nullptr);

        // Solid planes need no memory; what is drawn into them has some again.
        const uint8_t value[24] = {9, 8, 7};
        bitmap.setPlane(0, value);
        CHECK(bitmap.isLocked());
        bitmap.setPlane(1, value);
        // With the second of two planes solid too, nothing needs the block any longer.
        CHECK_FALSE(bitmap.isLocked());
        manager.purge(100000);
        bitmap.clearRect({2, 2, 4, 4});
        // The pixel at 0, 0 lies outside the cleared rectangle and keeps the solid value; the next
        // check reads column 2 of row 2, at byte 2 * 3.
        CHECK(bitmap.planes[0].data[0] == 9);
        CHECK(bitmap.planes[0].data[2 * bitmap.planes[0].stride + 6] == 0);
    }
    CHECK(manager.used() == 0);
}

TEST_CASE("Masks of runs") {
    // Covered: row 0 columns 3 to 9, row 1 nothing, row 2 from 5 to the end, without a closing
    // position.
    const uint32_t rowEnds[] = {3, 4, 6};
    const uint16_t runs[] = {3, 10, 40, 40, 5, 40};
    const cmnRectInt area{100, 50, 140, 53};
    const pntBitmapFeral mask(kMaskFormat, area, rowEnds, runs, 6);
    CHECK(mask.isDirty());
    // The runs span columns 3 to 40, which is 103 to 140 on the page, cut off at 120 by the wanted
    // rectangle.
    CHECK(mask.contentBounds({0, 0, 120, 500}) == cmnRectInt{103, 50, 120, 53});

    pntBitmapFeral bits(kMaskFormat, area);
    bits.alloc();
    // Fresh masks are white by their flags, which counts more than the write counter.
    CHECK_FALSE(bits.isDirty());
    bits.clear();
    bits.copyRect(mask, area, area, pntRopCopy);
    // Columns 3 to 7 fill the low five bits of the first byte, 8 and 9 the top two of the second.
    CHECK(std::memcmp(bits.planes[0].data, "\x1F\xC0\0\0\0\0\0\0", 8) == 0);
    CHECK(bits.planes[0].data[16] == 0x07);
    bits.copyRect(mask, area, area, pntRopInvert);
    // The inverse of 0x1F replaces what was there; it isn't combined with it.
    CHECK(bits.planes[0].data[0] == 0xE0);
    CHECK(bits.planes[0].data[16] == 0xF8);
    bits.copyRect(mask, area, area, pntRopOr);
    CHECK(bits.planes[0].data[0] == 0xFF);

    // Each row has just its closing position, so no row has a pair.
    const uint32_t emptyRows[] = {1, 2, 3};
    const uint16_t ends[] = {40, 40, 40};
    const pntBitmapFeral empty(kMaskFormat, area, emptyRows, ends, 3);
    CHECK(cmnRectIsEmpty(empty.contentBounds(area)));
    CHECK_THROWS_AS(pntBitmapFeral(kMaskFormat, {0, 0, 65536, 1}, rowEnds, runs, 1), cmnException);
}

TEST_CASE("Views of a part of a bitmap") {
    const cmnRectInt page{10, 10, 74, 30};
    pntBitmapFeral bitmap(kCmyk, page);
    bitmap.alloc();
    bitmap.clear();
    bitmap.clearRect({21, 12, 30, 13});
    const pntBitmapStatic view(bitmap, {20, 11, 40, 99});
    CHECK(view.rect() == cmnRectInt{20, 11, 40, 30});
    // Page row 12 is row 1 of the view, and column 21 is its bit 1. The view begins 10 bits into
    // the source's row, so this is a copy.
    CHECK(view.planes[3].data[view.planes[3].stride] == 0x7F);
    const pntBitmapStatic bytewise(bitmap, {18, 12, 40, 20});
    // This one begins 8 bits in and reads the source's memory directly; column 21 is bit 3.
    CHECK(bytewise.planes[0].data[0] == 0x1F);
}

TEST_CASE("Clearing") {
    const cmnRectInt page{0, 0, 8, 2};
    pntBitmapFeral bitmap(kScrgbAlpha, page);
    bitmap.alloc();
    const auto sample = [&](uint32_t plane) {
        // Sample 7 is the last pixel's alpha in plane 1, but belongs to the third pixel in plane
        // 0, which has three samples per pixel.
        return reinterpret_cast<const uint16_t*>(bitmap.planes[plane].data)[7];
    };
    CHECK(sample(0) == 4096);  // never leftover memory below transparent pixels
    bitmap.clear(true);
    CHECK(sample(0) == 12288);
    CHECK(sample(1) == 65535);
    bitmap.clear();
    CHECK(sample(0) == 4096);
    CHECK(sample(1) == 0);
    bitmap.clearRect({0, 0, 8, 2});
    bitmap.clearOutside({0, 0, 7, 2});  // of alpha alone
    // Pixel 7 lies outside and turns transparent, while pixel 6 stays opaque.
    CHECK(sample(1) == 0);
    CHECK(reinterpret_cast<const uint16_t*>(bitmap.planes[1].data)[6] == 65535);

    // A device that tells no resolution, and planes too large for 32 bits.
    pntFormat_t format = kRgb;
    format.xRes = format.yRes = 0;
    // A resolution of 0 leaves planes at the bitmap's size instead of dividing by it.
    CHECK(pntBitmapStatic(format, 7, 3).planes[0].width == 7);
    CHECK(pntBitmapStatic(kRgb, 2000000000, 3).planes[0].stride == 6000000000);
}
