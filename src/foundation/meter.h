#pragma once

#include <cstdint>

class cmnProgress;

// What a page may still take: bytes that it holds at a time, and work in steps of about a
// nanosecond. Work is counted, never timed: a page prints on every machine or on none. Pages that
// are put together on one side add their allowances up.
struct cmnAllowance {
    int64_t memory;
    int64_t work;

    // Of a page that the system makes.
    static constexpr cmnAllowance ofMadePage() { return {128 << 20, 10'000'000'000}; }
    // Of a page that takes so many bytes in the archive. What is really written down pays for
    // itself, so that only what a small file multiplies meets the limit.
    static cmnAllowance ofPage(uint64_t storedBytes);
    // What the stored fonts, images and so on that it uses bring in addition.
    static cmnAllowance ofResources(uint64_t storedBytes);
    // For reading a dictionary part, of which a page may name many.
    static cmnAllowance ofDictionary(uint64_t storedBytes);
    // What paper larger than A3 brings in addition.
    static cmnAllowance ofPaper(uint64_t squareInches);

    void operator+=(const cmnAllowance& other) {
        memory += other.memory;
        work += other.work;
    }
    void operator-=(const cmnAllowance& other) {
        memory -= other.memory;
        work -= other.work;
    }
};

// What one kind of work costs.
struct cmnWork {
    uint32_t steps;
    uint32_t units = 1;  // that take so many steps together

    constexpr uint64_t of(uint64_t count) const {
        constexpr uint64_t most = uint64_t{1} << 40;  // sums of a few charges stay in range
        return (count < most ? count : most) * steps / units;
    }
};

// Counts what a thread does for a page, before it is done, and hears the cancel of its job: loops
// whose length a file can choose charge what they are going to do, and what a page holds is taken
// and given back. The newest meter of a thread is in force; when it ends, what it counted counts in
// the one before. Without a meter nothing is counted.
class cmnMeter {
  public:
    // A job's: hears the cancel, and has no limit but that of an outer meter.
    explicit cmnMeter(const cmnProgress& progress);
    // A page's. The allowance outlives the meter, and is what is left of it from then on.
    explicit cmnMeter(cmnAllowance& allowance);
    ~cmnMeter();
    cmnMeter(const cmnMeter&) = delete;
    cmnMeter& operator=(const cmnMeter&) = delete;

    // Throws cmnException: with an event when the allowance is used up, and "Cancel detected" when
    // the job is cancelled. From then on every charge throws.
    static void charge(const cmnWork& kind, uint64_t count = 1) { charge(kind.of(count)); }
    static void charge(uint64_t steps);
    // The same for engines and for callbacks of C libraries, through which nothing may be thrown.
    // False: end the work; the next charge() throws the reason.
    static bool spend(uint64_t steps) noexcept;
    // Whether this thread has one.
    static bool isInForce() noexcept;

    // One block of the heap: its memory, and the work of getting it. Throws like charge().
    static void take(uint64_t bytes);
    // Memory alone.
    static void hold(uint64_t bytes);
    static void giveBack(uint64_t bytes) noexcept;
    // Throws where hold() would, for memory that is budgeted elsewhere.
    static void require(uint64_t bytes) {
        hold(bytes);
        giveBack(bytes);
    }
    // Memory that a later step is going to take. It counts until this meter ends.
    static void promise(uint64_t bytes);
    static uint64_t memoryLeft() noexcept;

  private:
    cmnMeter(cmnAllowance* allowance, const cmnProgress* progress);
    bool isStopped(uint64_t steps) noexcept;
    void need(uint64_t bytes);
    [[noreturn]] void refuse(const char* message);

    cmnMeter* const outer_;
    const cmnProgress* const progress_;
    cmnAllowance* const allowance_;  // null: a job's
    const cmnAllowance given_;
    cmnAllowance left_;
    int64_t promised_ = 0;
    bool refused_ = false;
};

// One of each, or as many as the second number says.
namespace cmnCost {
// The archive.
constexpr cmnWork inflatedByte{2};
// The tree.
constexpr cmnWork visit{20};         // a node, on a walk that does little with it
constexpr cmnWork indexNode{15};     // passed in search of those in a place
constexpr cmnWork enter{40};         // a node, with the scopes that it opens
constexpr cmnWork skip{80};          // an element of another band, which is seldom in the cache
constexpr cmnWork measure{80};       // an element's place
constexpr cmnWork use{80};           // a node of a resource, for each of its users
constexpr cmnWork handle{200};       // an element, by the handlers of a pass
constexpr cmnWork element{400};      // read, rewritten, or drawn into a band
constexpr cmnWork compare{1};        // a character, or a link
constexpr cmnWork block{40};         // of the heap
constexpr cmnWork freshBytes{1, 2};  // of memory written for the first time
// Shapes.
constexpr cmnWork point{6};      // measured, or passed on the way to edges
constexpr cmnWork newPoint{40};  // of a curve or an outline
constexpr cmnWork arcPoint{160};
constexpr cmnWork arc{400};     // measured
constexpr cmnWork dash{1};      // passed over at a figure's begin
constexpr cmnWork crossing{9};  // of an edge and a row
constexpr cmnWork line{100};    // a thin one that meets the area being drawn
constexpr cmnWork lineRun{6};   // of its pixels in a row or column
// Colours and text.
constexpr cmnWork color{150};     // converted or mixed
constexpr cmnWork rampColor{75};  // looked up in a gradient
constexpr cmnWork stop{300};      // of a gradient
constexpr cmnWork glyphPlace{60};
constexpr cmnWork glyph{120};         // drawn, or made an outline
constexpr cmnWork fontBytes{1, 4};    // read from a part, or summed up for a face
constexpr cmnWork charStringByte{2};  // followed to the top of a glyph
constexpr cmnWork outlineByte{8};     // that the system's rasterizer reads for a glyph
// Pixels; bitmap/paint_cost.cpp has what painting takes.
constexpr cmnWork filledBytes{1, 32};  // of a bitmap
constexpr cmnWork maskPixels{1, 32};   // of a mask of bits
constexpr cmnWork glyphPixels{1, 12};  // of the box around a glyph
constexpr cmnWork convertedPixel{4};   // into another colour space
constexpr cmnWork encodedPixel{1};     // into other planes of the same one
constexpr cmnWork averagedPixel{2};    // on the way to one colour
constexpr cmnWork tile{60};            // placed
constexpr cmnWork tileRow{20};         // copied
constexpr cmnWork tilePixels{1, 8};
// Images drawn; raster/resample.cpp has what its filters take.
constexpr cmnWork image{2500};            // asked for, however small
constexpr cmnWork stretchedPixels{1, 2};  // of rows that lie straight
constexpr cmnWork turnedBytes{1, 4};
constexpr cmnWork devicePixel{4};  // drawn by the device module
// Images decoded, by the bytes of their pixels.
constexpr cmnWork jpegByte{1};
constexpr cmnWork jpegBlock{30};  // of 64 coefficients, in each of several scans
constexpr cmnWork jpegXrByte{8};
constexpr cmnWork pngByte{2};
constexpr cmnWork tiffByte{5};          // compressed
constexpr cmnWork tiffPlainByte{1, 8};  // as it is
}  // namespace cmnCost
