#include "fonts/own/packed_glyph.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "fonts/core/char_record.h"

// A compact glyph: the count of contours, a box only where it cannot be computed, the sizes of the
// contours, a flag byte a point that says how its step from the point before is coded, those steps,
// and the program, whose leading pushes stand apart as bare values. A composite glyph has its
// ordinary records, followed by such a program.
//
// Nothing is stored on the way: the points are read again for each part of the record.

namespace {

using Cursor = FzenCursor<fzenRacErrorFormat>;

class Writer {
  public:
    explicit Writer(std::uint8_t* to) : to_(to) {}

    void u8(int value) {
        if (to_)
            to_[size_] = static_cast<std::uint8_t>(value);
        ++size_;
    }
    void u16(int value) {
        u8(value >> 8);
        u8(value);
    }
    void copy(FzenRacBytes bytes) {
        if (to_)
            std::copy_n(bytes.data, bytes.size, to_ + size_);
        size_ += bytes.size;
    }
    std::uint64_t size() const { return size_; }

  private:
    std::uint8_t* to_;
    std::uint64_t size_ = 0;
};

// Small numbers take one byte; the three highest values of that byte lead larger ones.
std::uint16_t readUnsigned(Cursor& cursor) {
    const std::uint8_t code = cursor.u8();
    if (code < 253)
        return code;
    return code == 253 ? cursor.u16() : cursor.u8() + (code == 255 ? 253 : 506);
}

std::int16_t readSigned(Cursor& cursor, std::uint8_t code) {
    switch (code) {
        case 250:
            return -cursor.u8() - 1;
        case 251:
        case 252:
            throw FzenFailure{fzenRacErrorFormat};
        case 253:
            return cursor.s16();
        case 254:
            return 506 + cursor.u8();
        case 255:
            return 250 + cursor.u8();
        default:
            return code;
    }
}

// ----- The program ----------------------------------------------------------------------------

// Makes push instructions of values, 255 at a time.
class Pusher {
  public:
    explicit Pusher(Writer& writer) : writer_(writer) {}

    void add(std::int16_t value) {
        values_[count_++] = value;
        if (count_ == values_.size())
            flush();
    }

    // Bytes among words get an instruction of their own only where that is shorter.
    void flush() {
        std::size_t written = 0;
        for (std::size_t start = 0; start < count_;) {
            std::size_t end = start;
            while (end < count_ && values_[end] >= 0 && values_[end] < 256)
                ++end;
            if (end - start >= (start > written ? 3 : end == count_ ? 1 : 2)) {
                push(written, start, true);
                push(start, end, false);
                written = end;
            }
            start = end + 1;
        }
        push(written, count_, true);
        count_ = 0;
    }

  private:
    void push(std::size_t start, std::size_t end, bool words) {
        constexpr int pushBytes = 0xB0, pushWords = 0xB8, pushManyBytes = 0x40,
                      pushManyWords = 0x41;
        const int count = static_cast<int>(end - start);
        if (count > 8) {
            writer_.u8(words ? pushManyWords : pushManyBytes);
            writer_.u8(count);
        } else if (count) {
            writer_.u8((words ? pushWords : pushBytes) + count - 1);
        }
        for (std::size_t i = start; i < end; ++i)
            words ? writer_.u16(values_[i]) : writer_.u8(values_[i]);
    }

    Writer& writer_;
    std::array<std::int16_t, 255> values_;
    std::size_t count_ = 0;
};

// Code 251 stands for A x A and 252 for A x A y A, where A is the last value but one.
void expandPushes(Cursor& cursor, Writer& writer) {
    Pusher pusher(writer);
    std::int16_t latest[2] = {};
    unsigned done = 0;
    const auto add = [&](std::int16_t value) {
        pusher.add(value);
        latest[0] = latest[1];
        latest[1] = value;
        ++done;
    };
    for (const unsigned count = readUnsigned(cursor); done < count;) {
        const std::uint8_t code = cursor.u8();
        if (code != 251 && code != 252) {
            add(readSigned(cursor, code));
            continue;
        }
        const unsigned between = code - 250u;
        if (done < 2)
            throw FzenFailure{fzenRacErrorFormat};
        if (done + 2 * between + 1 > count)
            break;
        const std::int16_t repeated = latest[0];
        add(repeated);
        for (unsigned i = 0; i < between; ++i) {
            add(readSigned(cursor, cursor.u8()));
            add(repeated);
        }
    }
    pusher.flush();
}

void expandCode(Cursor cursor, Writer& writer) {
    expandPushes(cursor, writer);
    writer.copy(cursor.take(readUnsigned(cursor)));
}

void expandProgram(const Cursor& cursor, Writer& writer) {
    Writer measure(nullptr);
    expandCode(cursor, measure);
    if (measure.size() > 0xFFFF)
        throw FzenFailure{fzenRacErrorFormat};
    writer.u16(static_cast<int>(measure.size()));
    expandCode(cursor, writer);
}

// ----- The points -----------------------------------------------------------------------------

// How a step is coded: so many bits for x, then for y, each added to a base.
struct Triplet {
    std::uint8_t xBits, yBits;
    std::uint16_t xBase, yBase;
    std::int8_t xSign, ySign;
};

using FzenTripletTable = std::array<Triplet, 128>;

constexpr FzenTripletTable makeTriplets() {
    FzenTripletTable table{};
    std::size_t count = 0;
    const auto add = [&](std::uint8_t xBits, std::uint8_t yBits, int xBase, int yBase) {
        for (const std::int8_t ySign : {-1, 1})
            for (const std::int8_t xSign : {-1, 1})
                if ((xBits || xSign > 0) && (yBits || ySign > 0))
                    table[count++] = {xBits,
                                      yBits,
                                      static_cast<std::uint16_t>(xBase),
                                      static_cast<std::uint16_t>(yBase),
                                      xSign,
                                      ySign};
    };
    for (int i = 0; i < 5; ++i)
        add(0, 8, 0, 256 * i);
    for (int i = 0; i < 5; ++i)
        add(8, 0, 256 * i, 0);
    for (int i = 0; i < 16; ++i)
        add(4, 4, 1 + 16 * (i / 4), 1 + 16 * (i % 4));
    for (int i = 0; i < 9; ++i)
        add(8, 8, 1 + 256 * (i / 3), 1 + 256 * (i % 3));
    add(12, 12, 0, 0);
    add(16, 16, 0, 0);
    return table;
}

constexpr FzenTripletTable triplets = makeTriplets();

// Calls `visit` with the step to each point and whether it is on the curve; gives what follows.
template <class Visit>
Cursor walkPoints(Cursor cursor, std::uint32_t count, Visit visit) {
    const FzenRacBytes flags = cursor.take(count);
    for (std::uint32_t i = 0; i < count; ++i) {
        const Triplet& code = triplets[flags.data[i] & 127];
        const FzenRacBytes bytes = cursor.take((code.xBits + code.yBits) / 8);
        const auto x = static_cast<std::int32_t>(bytes.bits(0, code.xBits) + code.xBase);
        const auto y = static_cast<std::int32_t>(bytes.bits(code.xBits, code.yBits) + code.yBase);
        visit(FzenPoint{x * code.xSign, y * code.ySign}, flags.data[i] < 128);
    }
    return cursor;
}

bool isShort(std::int32_t step) {
    return step != 0 && std::abs(step) <= 255;
}

// The bits of x in a point's flags; those of y lie one further left.
int stepFlags(std::int32_t step) {
    constexpr int oneByte = 2, sameOrPositive = 16;
    return isShort(step) ? oneByte | (step > 0 ? sameOrPositive : 0)
           : step == 0   ? sameOrPositive
                         : 0;
}

void writeFlags(const Cursor& points, std::uint32_t count, Writer& writer) {
    constexpr int repeats = 8;
    int flags = 0;
    int run = 0;
    const auto flush = [&] {
        if (run >= 3) {
            writer.u8(flags | repeats);
            writer.u8(run - 1);
            run = 0;
        }
        for (; run > 0; --run)
            writer.u8(flags);
    };
    walkPoints(points, count, [&](FzenPoint step, bool onCurve) {
        const int next = onCurve | stepFlags(step.x) | stepFlags(step.y) << 1;
        if (next != flags || run == 256)
            flush();
        flags = next;
        ++run;
    });
    flush();
}

// `box` is empty when it is to be computed.
void expandSimple(Cursor cursor, int contours, FzenRacBytes box, Writer& writer) {
    Cursor sizes = cursor;
    std::uint32_t count = 1;
    for (int i = 0; i < contours; ++i)
        count += readUnsigned(cursor);
    if (count > 0x10000)
        throw FzenFailure{fzenRacErrorFormat};

    FzenBox extent{INT16_MAX, INT16_MIN, INT16_MAX, INT16_MIN};
    FzenPoint at{};
    const Cursor program = walkPoints(cursor, count, [&](FzenPoint step, bool) {
        at = {static_cast<std::int16_t>(at.x + step.x), static_cast<std::int16_t>(at.y + step.y)};
        extent = {std::min(extent.xMin, at.x), std::max(extent.xMax, at.x),
                  std::min(extent.yMin, at.y), std::max(extent.yMax, at.y)};
    });
    if (box) {
        writer.copy(box);
    } else {
        for (const std::int32_t edge : {extent.xMin, extent.yMin, extent.xMax, extent.yMax})
            writer.u16(edge);
    }
    for (int i = 0, end = 0; i < contours; ++i)
        writer.u16(end += readUnsigned(sizes));
    expandProgram(program, writer);
    writeFlags(cursor, count, writer);
    for (const auto axis : {&FzenPoint::x, &FzenPoint::y}) {
        walkPoints(cursor, count, [&](FzenPoint step, bool) {
            if (isShort(step.*axis))
                writer.u8(std::abs(step.*axis));
            else if (step.*axis)
                writer.u16(step.*axis);
        });
    }
}

void expandComposite(Cursor cursor, Writer& writer) {
    enum { wordArguments = 1, scale = 8, more = 32, twoScales = 64, matrix = 128, program = 256 };
    std::uint16_t flags;
    do {
        flags = cursor.bytes.u16(cursor.offset);
        const int scales = flags & scale ? 1 : flags & twoScales ? 2 : flags & matrix ? 4 : 0;
        writer.copy(cursor.take(2 * ((flags & wordArguments ? 4 : 3) + scales)));
    } while (flags & more);
    if (flags & program)
        expandProgram(cursor, writer);
}

}  // namespace

std::uint64_t fzenRacGlyphExpand(FzenRacBytes compact, std::uint8_t* to) {
    Cursor cursor{compact};
    int contours = cursor.s16();
    const bool boxFollows = contours == 0x7FFF;
    if (boxFollows)
        contours = cursor.s16();
    if (contours == 0)
        return 0;
    const FzenRacBytes box = boxFollows || contours < 0 ? cursor.take(8) : FzenRacBytes{};
    Writer writer(to);
    writer.u16(contours);
    if (contours > 0) {
        expandSimple(cursor, contours, box, writer);
    } else {
        writer.copy(box);
        expandComposite(cursor, writer);
    }
    return writer.size();
}
