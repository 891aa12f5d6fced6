// A bi-level image as ITU-T T.82 has it, in one layer and one plane: a header of 20 bytes, then
// stripes of rows, each a code of its own that ends with a marker. A pixel ? is coded in the
// context of ten pixels before it, numbered here by their bits:
//
//       9 8 7 6 5 4
//     3 2 1 0 ?
//
// With typical prediction every row begins with one more decision, which tells the rows that repeat
// the row above; their pixels are left out.
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "device/imo.h"
#include "foundation/memory.h"
#include "imaging/guard.h"
#include "imaging/jbig_coder.h"

namespace {

constexpr uint8_t kOrderInterleaved = 0x03;   // ILEAVE, SMID
constexpr uint8_t kOptionTwoLines = 0x40;     // LRLTWO
constexpr uint8_t kOptionTypicalRows = 0x08;  // TPBON
constexpr uint8_t kMarker = 0xFF;
constexpr uint8_t kMarkerStripeEnd = 0x02;    // SDNORM
constexpr uint8_t kMarkerStripeReset = 0x03;  // SDRST
constexpr uint32_t kTypicalRowContext = 0x195;

size_t bytesOf(uint32_t pixels) {
    return (size_t{pixels} + 7) / 8;
}

// Pixels with white on both sides.
class Row {
  public:
    explicit Row(uint32_t mostPixels) : bytes_(kLeft + bytesOf(mostPixels) + sizeof(uint64_t)) {}

    void clear() { std::fill(bytes_.begin(), bytes_.end(), 0); }
    // Requires that no wider row was loaded since clear(). Null is a white row.
    void load(const uint8_t* pixels, uint32_t width) {
        uint8_t* const to = bytes_.data() + kLeft;
        if (!pixels) {
            std::memset(to, 0, bytesOf(width));
            return;
        }
        std::memcpy(to, pixels, bytesOf(width));
        if (width % 8 != 0)
            to[width / 8] &= static_cast<uint8_t>(0xFF00 >> width % 8);
    }
    bool equals(const Row& other, uint32_t width) const {
        return std::memcmp(bytes_.data(), other.bytes_.data(), kLeft + bytesOf(width)) == 0;
    }
    // The pixels from x - 8 to x + 55, the first in the highest bit. x is a multiple of 8.
    uint64_t window(uint32_t x) const {
        uint64_t word;
        std::memcpy(&word, bytes_.data() + x / 8, sizeof word);
        return __builtin_bswap64(word);
    }

  private:
    static constexpr size_t kLeft = 1;
    std::vector<uint8_t, cmnAllocator<uint8_t>> bytes_;
};

// Of the pixel x + i, from the windows at x.
JbigDecision decisionIn(uint64_t above, uint64_t current, uint32_t i) {
    return {static_cast<uint32_t>((above >> (49 - i) & 0x3F0) | (current >> (56 - i) & 0xF)),
            static_cast<uint32_t>(current >> (55 - i) & 1)};
}

// How many pixels from x on are white and have only white in their contexts, as far as the windows
// at x tell, in whole bytes.
uint32_t whiteRunIn(uint64_t above, uint64_t current) {
    const int aboveRun = std::countl_zero(above << 5 | 0x1F) - 5;     // from x - 3, and two ahead
    const int currentRun = std::countl_zero(current << 4 | 0xF) - 4;  // from x - 4
    return static_cast<uint32_t>(std::max(std::min(aboveRun, currentRun), 0)) / 8 * 8;
}

void codeRow(JbigCoder& coder, const Row& rowAbove, const Row& row, uint32_t width) {
    const uint32_t wholeBytes = width / 8 * 8;
    for (uint32_t x = 0; x < wholeBytes;) {
        const uint64_t above = rowAbove.window(x), current = row.window(x);
        const JbigDecision first = decisionIn(above, current, 0);
        const uint64_t toWhite = first.pixel ? ~uint64_t{0} : 0;  // black runs count as well
        const uint32_t run =
            std::min(whiteRunIn(above ^ toWhite, current ^ toWhite), wholeBytes - x);
        if (run > 0)
            coder.codeRun(first, run);
        else
            coder.codeEach<8>([&](uint32_t i) { return decisionIn(above, current, i); });
        x += std::max(run, 8u);
    }
    for (uint32_t i = 0; i < width % 8; ++i)
        coder.code(decisionIn(rowAbove.window(wholeBytes), row.window(wholeBytes), i));
}

}  // namespace

struct ImxJBIGEncoder : cmnHeapObject {
  public:
    ImxJBIGEncoder(uint32_t maximumWidth, uint32_t flags, ImxJBIGOutput output, uint64_t user)
        : maximumWidth_(maximumWidth),
          predicts_(!(flags & IMX_JBIGFLAG_DISABLE_TPBON)),
          resets_(flags & IMX_JBIGFLAG_STRIP_TERM_SDRST),
          output_(output, user),
          above_(maximumWidth),
          current_(maximumWidth) {}

    // False for a call that is out of place or beyond the limits; it has changed nothing.
    bool begin(const ImxJBIGSize& size, uint32_t stripeRows);
    bool addBand(const uint8_t* data, uint32_t rows, uint32_t stride);
    bool end();
    void flush() { output_.flush(); }

    bool hasFailed() const { return output_.hasFailed(); }

  private:
    void writeHeader(const ImxJBIGSize& size);
    void forget();
    void addRow(const uint8_t* pixels);
    void endStripe();

    const uint32_t maximumWidth_;
    const bool predicts_;
    const bool resets_;
    JbigOutput output_;
    JbigCoder coder_{output_};
    Row above_, current_;
    bool wasTypical_ = false;  // the row above

    bool isOpen_ = false;  // between begin() and end()
    uint32_t width_ = 0;
    uint32_t rowsDue_ = 0;
    uint32_t stripeRows_ = 0;
    uint32_t rowsInStripe_ = 0;
};

bool ImxJBIGEncoder::begin(const ImxJBIGSize& size, uint32_t stripeRows) {
    if (size.width == 0 || size.width > maximumWidth_ || size.height == 0 || stripeRows == 0)
        return false;
    isOpen_ = true;
    width_ = size.width;
    rowsDue_ = size.height;
    stripeRows_ = stripeRows;
    rowsInStripe_ = 0;
    current_.clear();
    forget();
    output_.dropBuffer();
    writeHeader(size);
    return true;
}

void ImxJBIGEncoder::writeHeader(const ImxJBIGSize& size) {
    uint8_t header[20] = {0, 0, 1, 0};  // first and last layer, planes
    uint8_t* to = header + 4;
    for (const uint32_t number : {size.width, size.height, stripeRows_}) {
        for (int shift = 24; shift >= 0; shift -= 8)
            *to++ = static_cast<uint8_t>(number >> shift);
    }
    header[18] = kOrderInterleaved;
    header[19] = kOptionTwoLines | (predicts_ ? kOptionTypicalRows : 0);
    output_.write(header);
}

// What follows is coded as if it were the top of the image.
void ImxJBIGEncoder::forget() {
    above_.clear();
    wasTypical_ = false;
    coder_.forget();
}

bool ImxJBIGEncoder::addBand(const uint8_t* data, uint32_t rows, uint32_t stride) {
    if (!isOpen_ || rows > rowsDue_)
        return false;
    rowsDue_ -= rows;
    for (uint32_t y = 0; y < rows && !hasFailed(); ++y)
        addRow(data ? data + size_t{y} * stride : nullptr);
    return true;
}

void ImxJBIGEncoder::addRow(const uint8_t* pixels) {
    if (rowsInStripe_ == 0)
        coder_.begin();
    current_.load(pixels, width_);
    const bool isTypical = predicts_ && current_.equals(above_, width_);
    if (predicts_)
        coder_.code({kTypicalRowContext, isTypical == wasTypical_});
    if (!isTypical)
        codeRow(coder_, above_, current_, width_);
    wasTypical_ = isTypical;
    std::swap(above_, current_);
    if (++rowsInStripe_ == stripeRows_)
        endStripe();
}

void ImxJBIGEncoder::endStripe() {
    coder_.end();
    output_.put(kMarker);
    output_.put(resets_ ? kMarkerStripeReset : kMarkerStripeEnd);
    rowsInStripe_ = 0;
    if (resets_)
        forget();
}

bool ImxJBIGEncoder::end() {
    if (!isOpen_ || rowsDue_ > 0)
        return false;
    isOpen_ = false;
    if (rowsInStripe_ > 0)
        endStripe();
    flush();
    return true;
}

namespace {

template <class Step>
int32_t resultOf(ImxJBIGEncoder* encoder, Step&& step) {
    if (!encoder || (!encoder->hasFailed() && !step()))
        return IMX_ERR_INVALIDPARAM;
    return encoder->hasFailed() ? IMX_ERR_WRITEFAILURE : IMX_ERR_SUCCESS;
}

}  // namespace

ImxJBIGEncoder* ImxJBIGEncoderInit(uint32_t maximumWidth, uint32_t flags, ImxJBIGOutput output,
                                   uint64_t user) {
    return imxGuard<ImxJBIGEncoder*>(nullptr, [&] {
        return output ? new ImxJBIGEncoder(maximumWidth, flags, output, user) : nullptr;
    });
}

void ImxJBIGEncoderDeinit(ImxJBIGEncoder* encoder) {
    delete encoder;
}

int32_t ImxJBIGImageBegin(ImxJBIGEncoder* encoder, const ImxJBIGSize* size,
                          uint32_t linesPerStripe) {
    return resultOf(encoder, [&] { return size && encoder->begin(*size, linesPerStripe); });
}

int32_t ImxJBIGImageBandAdd(ImxJBIGEncoder* encoder, const uint8_t* data, uint32_t rows,
                            uint32_t stride) {
    return resultOf(encoder, [&] { return encoder->addBand(data, rows, stride); });
}

int32_t ImxJBIGImageEnd(ImxJBIGEncoder* encoder) {
    return resultOf(encoder, [&] { return encoder->end(); });
}

int32_t ImxJBIGImageFlush(ImxJBIGEncoder* encoder) {
    return resultOf(encoder, [&] {
        encoder->flush();
        return true;
    });
}
