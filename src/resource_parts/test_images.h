/*
 * Makes, reads and compares pictures for image tests. Tests build a Pixmap, let TestImages open
 * encoded data as an xpsImage, and compare what colorsOf gets out of it with the Pixmap they
 * expect. Decoding goes through decode, which supplies the buffers; checkRectangles and colorsOf
 * then pick out pixels with bitsAt. checkDamage opens changed and cut copies of a file and looks
 * at the log of each. Random numbers have fixed seeds, so a failure can be repeated.
 */
#pragma once

#include <doctest/doctest.h>

#include <cctype>
#include <random>

#include "package/test_package.h"
#include "resource_parts/image.h"
#include "resource_parts/profile.h"

// Helpers for tests of images: parts over data in memory, and the pixmaps (PBM, PGM, PPM) that
// other tools read and write.

struct Pixmap {
    // Samples lie row by row from the top, the channels of a pixel side by side, from 0 to
    // `highest`.
    uint32_t width = 0, height = 0, channels = 1, highest = 255;
    std::vector<uint16_t> samples;

    bool operator==(const Pixmap&) const = default;
};

// Smooth areas, edges and noise. Few colours when `steps` is small.
inline Pixmap testPixmap(uint32_t width, uint32_t height, uint32_t channels, uint32_t highest,
                         uint32_t steps = 65536) {
    // `steps` must be at least 2 and `highest` at least 1, or `last` becomes 0 and is divided by.
    Pixmap map{width, height, channels, highest, {}};
    // The seed comes from the arguments, so the same call gives the same picture.
    std::minstd_rand random(width + channels);
    // No more steps than there are values: with 4 steps and a highest of 255, `last` is 3 and the
    // samples are 0, 85, 170 and 255.
    const uint32_t last = std::min(steps, highest + 1) - 1;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (uint32_t c = 0; c < channels; ++c) {
                // Blocks of 32 by 16 pixels, every third one noisy along a row as well as down a
                // column; the edges come from their borders.
                const bool noisy = (x / 32 + y / 16) % 3 == 0;
                // Noise differs from sample to sample. Elsewhere odd channels rise towards the
                // lower right and even ones fall from 1.0 in the top row.
                const double value = noisy   ? random() % 1000 / 1000.0
                                     : c % 2 ? 0.5 * x / width + 0.5 * y / height
                                             : 1.0 - double(y) / height;
                // A value of 1.0, as in the top row, would give last + 1, hence the limit.
                const uint32_t step = std::min(last, uint32_t(value * (last + 1)));
                map.samples.push_back(static_cast<uint16_t>(uint64_t{step} * highest / last));
            }
    return map;
}

// Three channels become P6, anything else P5. Above 255 a sample takes two bytes, the high one
// first.
inline std::string writePixmap(const Pixmap& map) {
    std::string text = (map.channels == 3 ? "P6\n" : "P5\n") + std::to_string(map.width) + " " +
                       std::to_string(map.height) + "\n" + std::to_string(map.highest) + "\n";
    for (const uint16_t sample : map.samples) {
        if (map.highest > 255)
            text += static_cast<char>(sample >> 8);
        text += static_cast<char>(sample);
    }
    return text;
}

// Reads P4, P5 and P6. Text that is too short or does not start with P gives an empty Pixmap.
inline Pixmap readPixmap(const std::string& text) {
    size_t at = 2;
    // Skips white space and comments, which run from # to the end of the line, then reads digits.
    // A comment without a line end moves `at` past the text, and the number is 0.
    const auto number = [&] {
        while (at < text.size() && (std::isspace(text[at]) || text[at] == '#'))
            at = text[at] == '#' ? text.find('\n', at) : at + 1;
        uint32_t value = 0;
        while (at < text.size() && std::isdigit(text[at]))
            value = value * 10 + text[at++] - '0';
        return value;
    };
    Pixmap map;
    if (text.size() < 8 || text[0] != 'P')
        return map;
    map.width = number();
    map.height = number();
    // P4 has one bit per pixel and no highest value in its header, so none may be read for it.
    const bool packed = text[1] == '4';
    map.highest = packed ? 1 : number();
    map.channels = text[1] == '6' ? 3 : 1;
    // Exactly one white space character ends the header. Skipping more could swallow samples that
    // look like spaces.
    ++at;
    // Bytes past the end count as 0, so cut data still gives all samples.
    const auto byte = [&](size_t i) { return i < text.size() ? uint8_t(text[i]) : 0; };
    for (uint32_t y = 0; y < map.height; ++y) {
        for (uint32_t x = 0; x < map.width * map.channels; ++x) {
            if (packed) {  // 1 is black
                // The shift brings the pixel's bit to the top: pixel 10 is in the second byte,
                // shifted by 2. The negation turns 1 for black into sample 0.
                map.samples.push_back(!(byte(at + x / 8) << x % 8 & 0x80));
            } else {
                uint32_t value = byte(at++);
                if (map.highest > 255)
                    value = value << 8 | byte(at++);
                map.samples.push_back(static_cast<uint16_t>(value));
            }
        }
        // Rows of P4 fill whole bytes, so 10 pixels take 2. `at` stays at the row's start until
        // here.
        if (packed)
            at += (map.width + 7) / 8;
    }
    return map;
}

// A package that holds nothing, for parts over data in memory.
struct TestImages : TestPackage {
    TestImages() : TestPackage(Contents{{"a", "b"}}) {}

    // The image refers to this object's package and must go before it. The data is copied into the
    // stream.
    std::unique_ptr<xpsImage> open(uint32_t kind, const std::string& data) {
        const auto stream = cmnMake<cmnStreamMemGrow>();
        stream->writeAll(data.data(), data.size());
        return std::make_unique<xpsImage>(u"/image", kind, &package, stream.get());
    }
};

// `count` bits, at most 32, from anywhere in a row.
inline uint32_t bitsAt(const uint8_t* row, uint64_t bit, uint32_t count) {
    // Whole 16-bit samples are in the machine's little-endian order: the bytes 34 12 give 0x1234.
    // The loop below would read them the other way round.
    if (count == 16 && bit % 8 == 0)
        return row[bit / 8] | row[bit / 8 + 1] << 8;
    // Bits count from the top of each byte: 4 bits from bit 4 of 0xA7 give 7.
    uint32_t value = 0;
    for (uint32_t i = 0; i < count; ++i, ++bit)
        value = value << 1 | (row[bit / 8] >> (7 - bit % 8) & 1);
    return value;
}

// The bytes of the embedded profile.
inline std::string profileOf(xpsImage& image) {
    // "none" stands for an image without a profile, so that tests can compare strings in either
    // case.
    xpsProfile* const profile = image.embeddedProfile();
    return profile ? readWhole(*profile->openStream(opcOpenRead)) : "none";
}

// Strides are in bytes. `alpha` is filled even for images without an alpha plane.
struct Decoded {
    std::vector<uint8_t> pixels, alpha;
    uint64_t stride = 0, alphaStride = 0;
};

// The rectangle in rows of a few bytes more than needed.
inline bool decode(xpsImage& image, const cmnRectInt& r, Decoded& out) {
    const xpsImageInfo* info = image.info();
    if (!info)
        return false;
    const uint32_t width = r.x1 - r.x0, height = r.y1 - r.y0;
    // The extra bytes make the stride differ from the row's length, so that code which mixes up
    // the two shows.
    out.stride = info->format.rowBytes(width) + 3;
    // A pixel that the decoder leaves out keeps 0xA5 and does not pass for a black 0.
    out.pixels.assign(out.stride * height, 0xA5);
    // Enough for a byte of alpha per pixel, and one more; masks of one bit need less.
    out.alphaStride = width + 1;
    out.alpha.assign(out.alphaStride * height, 0xA5);
    return image.decode(r, {out.pixels.data(), out.pixels.size(), out.stride},
                        {out.alpha.data(), out.alpha.size(), out.alphaStride});
}

inline Decoded decodeWhole(xpsImage& image) {
    Decoded out;
    uint32_t width = 0, height = 0;
    const bool good = image.dimensions(width, height) &&
                      decode(image, {0, 0, int32_t(width), int32_t(height)}, out);
    // A failure is noted and the test goes on, so callers may get empty vectors and have to ask
    // for info() themselves.
    CHECK(good);
    return out;
}

// The image's colours without alpha, as a tool would write them.
inline Pixmap colorsOf(xpsImage& image) {
    const Decoded decoded = decodeWhole(image);
    if (!image.info())
        return {};
    const xpsImageInfo& info = *image.info();
    const uint32_t bits = info.format.bitsPerChannel;
    const bool indexed = info.format.has(xpsPixelIndexed);
    // Colours from a palette come out with 8 bits whatever the size of the index. Otherwise the
    // highest value follows from the bits: 4 give 15, 16 give 65535.
    Pixmap map{info.width,
               info.height,
               info.format.has(xpsPixelRgb | xpsPixelBgr) ? 3u : 1u,
               indexed ? 255 : (1u << bits) - 1,
               {}};
    for (uint32_t y = 0; y < info.height; ++y)
        for (uint32_t x = 0; x < info.width; ++x) {
            const uint8_t* row = &decoded.pixels[y * decoded.stride];
            const uint64_t at = uint64_t{x} * info.format.bitsPerPixel;
            for (uint32_t c = 0; c < map.channels; ++c) {
                // The Pixmap wants red first; in a BGR pixel red is channel 2, so c = 0 reads from
                // there.
                const uint32_t channel = info.format.has(xpsPixelBgr) ? 2 - c : c;
                // An indexed pixel is a single number, so each of its channels reads the same bits
                // and takes its share from the palette.
                uint32_t value = bitsAt(row, at + (indexed ? 0 : channel * bits), bits);
                if (indexed) {
                    const pntColor_t& color = info.palette.at(value);
                    // The 8-bit samples of a palette colour have blue first, the 16-bit ones red
                    // first; of the latter the high byte is kept.
                    value =
                        color.flags & pntColor8Bit ? color.samples[2 - c] : color.samples16[c] >> 8;
                } else if (info.format.has(xpsPixelMinIsWhite) && bits < 8) {
                    // Below 8 bits the decoded values still have 0 for white: with 4 bits, 0
                    // becomes 15 and 15 becomes 0.
                    value = map.highest - value;
                }
                map.samples.push_back(static_cast<uint16_t>(value));
            }
        }
    return map;
}

// Bands from top to bottom and random rectangles give the pixels of the whole image.
inline void checkRectangles(xpsImage& image, int count = 40) {
    // The decoded whole is the reference for every rectangle, so errors that both share don't show
    // here; colorsOf is for those.
    const Decoded whole = decodeWhole(image);
    REQUIRE(image.info());
    const xpsImageInfo& info = *image.info();
    const uint32_t bits = info.format.bitsPerPixel;
    // A mask has one bit per pixel, other alpha planes a byte; 0 skips the comparison.
    const uint32_t alphaBits = !info.format.has(xpsPixelAlphaPlane) ? 0
                               : info.format.has(xpsPixelAlphaMask) ? 1
                                                                    : 8;
    const auto width = static_cast<int32_t>(info.width), height = static_cast<int32_t>(info.height);
    // Counted here and checked once at the end, as a check per pixel would be slow and flood the
    // output.
    int failed = 0, different = 0;
    const auto compare = [&](const cmnRectInt& r) {
        Decoded part;
        // Even if decoding fails, the buffers have their full size, since info() is known to be
        // there. The comparison stays within them.
        failed += !decode(image, r, part);
        for (int32_t y = r.y0; y < r.y1; ++y)
            for (int32_t x = r.x0; x < r.x1; ++x) {
                const uint8_t* from = &whole.pixels[y * whole.stride];
                const uint8_t* to = &part.pixels[(y - r.y0) * part.stride];
                // Takes a pixel in pieces of up to 8 bits, as it may be wider than the 32 that
                // bitsAt can return: 24 bits take three rounds, 1 bit takes one.
                for (uint32_t b = 0; b < bits; b += 8) {
                    const uint32_t n = std::min(bits - b, 8u);
                    different += bitsAt(from, uint64_t{bits} * x + b, n) !=
                                 bitsAt(to, uint64_t{bits} * (x - r.x0) + b, n);
                }
                if (alphaBits)
                    different +=
                        bitsAt(&whole.alpha[y * whole.alphaStride], alphaBits * x, alphaBits) !=
                        bitsAt(&part.alpha[(y - r.y0) * part.alphaStride], alphaBits * (x - r.x0),
                               alphaBits);
            }
    };
    // The last band is cut to the image: a height of 20 gives rows 0 to 7, 7 to 14 and 14 to 20.
    for (int32_t y = 0; y < height; y += 7)
        compare({0, y, width, std::min(y + 7, height)});
    std::minstd_rand random(7);
    for (int i = 0; i < count; ++i) {
        // The corner lies inside the image and the size is at least 1: with a width of 100 and x0
        // = 90, the right edge falls between 91 and 100. Heights stop at 30 rows to save time.
        const int32_t x0 = random() % width, y0 = random() % height;
        compare({x0, y0, x0 + 1 + int32_t(random() % (width - x0)),
                 y0 + 1 + int32_t(random() % std::min(height - y0, 30))});
    }
    CHECK(failed == 0);
    CHECK(different == 0);
}

// Cut files fail with an event, altered ones leave an event when they fail. The number of altered
// files that were read. The last bytes may be needless for reading.
inline int checkDamage(uint32_t kind, const std::string& data, int count = 200,
                       size_t needless = 20) {
    // `data` must be longer than `needless`, and longer than 377 bytes, or some of the cuts below
    // would leave it whole.
    TestImages images;
    std::minstd_rand random(3);
    int silent = 0, read = 0;
    const auto open = [&](const std::string& damaged) {
        // A log for each file, so that an event of one can't hide the silence of another.
        TestLog log;
        const auto image = images.open(kind, damaged);
        uint32_t width = 0, height = 0;
        bool good = image->dimensions(width, height);
        if (good) {
            // Altered headers may state enormous widths; the buffer stops at 64 MiB.
            std::vector<uint8_t> row(
                std::min<uint64_t>(image->info()->format.rowBytes(width), uint64_t{64} << 20));
            struct All : xpsAlphaCheck {
                bool row(uint32_t) override { return true; }
            } all;
            good = image->decodeForAlphaCheck({row.data(), row.size(), 0}, all);
        }
        // A failure without an event is what must not happen; a success is merely counted.
        silent += !good && log.empty();
        read += good;
    };
    for (int i = 0; i < count; ++i) {
        // Even rounds hit the first 400 bytes, odd ones any place.
        std::string damaged = data;
        // Headers matter most.
        const size_t at = random() % (i % 2 ? data.size() : std::min<size_t>(data.size(), 400));
        // Two rounds of four flip a single bit, the other two change the byte by 1 to 255. Neither
        // can be 0, so the file does differ.
        damaged[at] ^= static_cast<char>(i % 4 < 2 ? 1 << random() % 8 : 1 + random() % 255);
        open(damaged);
    }
    // Takes the count of altered files and starts again from 0 for the cut ones.
    const int altered = std::exchange(read, 0);
    // First 30 cuts within the headers, at 0, 13 and so on to 377, then 30 at random, each taking
    // off more than `needless` bytes.
    for (size_t i = 0; i < 60; ++i)
        open(data.substr(0, i < 30 ? i * 13 : random() % (data.size() - needless)));
    CHECK(silent == 0);
    // Holds for the cut files alone. An altered file may well be readable, so that number goes to
    // the caller.
    CHECK(read == 0);
    images.log.activate();
    return altered;
}
