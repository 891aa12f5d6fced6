// What a device module brings to the imaging services, for their tests and their benchmark.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <random>
#include <vector>

#include "bitmap/output.h"
#include "device/imo.h"
#include "foundation/memory.h"

using TestBytes = std::vector<uint8_t>;

inline TestBytes testNoise(size_t count, uint32_t seed) {
    std::mt19937 random(seed);
    TestBytes bytes(count);
    std::generate(bytes.begin(), bytes.end(), [&] { return uint8_t(random()); });
    return bytes;
}

// blocksLeft is both a limit and a balance: memAlloc takes one and throws at 0, memFree gives one
// back. A test can lower it to make a chosen allocation fail, or compare it with its earlier value
// to find blocks that didn't come back.
struct TestHost : pntOut {
    bool outputBand(pntBand&) override { return succeed(); }
    void* bandAlloc(uint64_t, uint32_t) override { return nullptr; }
    void bandFree(void*) override {}
    bool profileAdd(xpsProfile&) override { return succeed(); }
    void profileRemove(xpsProfile&) override {}
    void* memAlloc(size_t size) override {
        if (blocksLeft == 0)
            throw std::bad_alloc();
        --blocksLeft;
        return ImxMemAlloc(size);
    }
    void memFree(void* memory) override {
        ++blocksLeft;
        ImxMemFree(memory);
    }
    void release(const IMO_TEXTURE& texture) {
        for (const IMO_PLANE& plane : texture.planes)
            ImxTextureFree(this, plane.data);
    }
    int blocksLeft = 100;
};

// Planes that lie one behind the other in `bytes`, without a spare byte.
struct TestImage {
    TestImage(uint32_t width, uint32_t height, uint32_t bits, uint32_t planes = 1)
        : stride((width * bits + 7) / 8), bytes(size_t{stride} * height * planes) {
        whole = {.format = 7,
                 .x = 0,
                 .y = 0,
                 .width = width,
                 .height = height,
                 .planeCount = planes,
                 .planes = {}};
        for (uint32_t i = 0; i < planes; ++i)
            whole.planes[i].bitsPerPixel = uint8_t(bits);
    }
    uint8_t* row(uint32_t y, uint32_t plane = 0) {
        return bytes.data() + (size_t{plane} * whole.height + y) * stride;
    }
    // The record points into `bytes`, so it is valid as long as the image; top + rows must not
    // exceed whole.height. For top 5, y grows by 5 and each plane's data starts at its own row 5.
    IMO_BITMAP band(uint32_t top, uint32_t rows) {
        IMO_BITMAP record = whole;
        record.y += int32_t(top);
        record.height = rows;
        for (uint32_t i = 0; i < record.planeCount; ++i) {
            IMO_PLANE& plane = record.planes[i];
            plane.width = record.width;
            plane.height = rows;
            plane.stride = stride;
            plane.data = row(top, i);
        }
        return record;
    }
    IMO_BITMAP all() { return band(0, whole.height); }

    // Declared before `bytes`, whose size is computed from it: members are initialised in this
    // order.
    uint32_t stride;
    TestBytes bytes;
    IMO_BITMAP whole;
};

inline ImxOutputConfig testOutput(const std::vector<uint32_t>& bits) {
    ImxOutputConfig config{};
    config.format = 7;
    config.channelCount = uint32_t(bits.size());
    for (uint32_t c = 0; c < bits.size(); ++c) {
        config.channels[c].planeWord = 100 + c;
        config.channels[c].bits = uint8_t(bits[c]);
    }
    return config;
}

// ---- Screens

struct TestScreen {
    TestScreen(uint32_t htid, uint32_t bits, uint32_t width, uint32_t height)
        : htid(htid),
          bits(bits),
          width(width),
          height(height),
          perPixel((1u << bits) - 1),
          thresholds(testNoise(width * height * perPixel, htid)) {}
    // perPixel has to come before thresholds, which takes its size from it. 2 bits give 3
    // thresholds a pixel, for the levels 0 to 3.
    uint32_t htid, bits, width, height, perPixel;
    TestBytes thresholds;
};

inline TestBytes testScreenFile(const std::vector<TestScreen>& screens) {
    TestBytes file = {'t', 'H', 's', 'G'};
    // Low byte first, and no more than the lowest 16 bits; hence an offset goes in as two values.
    const auto put = [&](std::initializer_list<size_t> halfWords) {
        for (const size_t value : halfWords) {
            file.push_back(uint8_t(value));
            file.push_back(uint8_t(value >> 8));
        }
    };
    put({screens.size(), 0});
    // Offsets count from the start of the file. With two screens the first record is at 8 + 24 =
    // 32; if it has 16 thresholds, the second is at 32 + 8 + 16 = 56.
    size_t offset = 8 + 12 * screens.size();
    for (const TestScreen& screen : screens) {
        put({screen.htid, screen.bits, offset, offset >> 16, 0, 0});
        offset += 8 + screen.thresholds.size();
    }
    for (const TestScreen& screen : screens) {
        put({screen.width, screen.height, screen.perPixel, 0});
        file.insert(file.end(), screen.thresholds.begin(), screen.thresholds.end());
    }
    return file;
}

inline ImxSource testMemory(const TestBytes& bytes) {
    ImxSource source{};
    source.location = bytes.data();
    source.size = uint32_t(bytes.size());
    return source;
}

// Channel c asks for the screen with the id c.
inline int32_t testLoad(ImxHalftone* halftone, const ImxSource& source,
                        const ImxOutputConfig& config) {
    ImxScreenRequest requests[IMO_PLANES_MAX];
    for (uint32_t c = 0; c < IMO_PLANES_MAX; ++c)
        requests[c] = {c, config.channels[c].bits};
    return ImxHalftoneLoad(halftone, &source, &config, config.channelCount, requests);
}

// ---- JBIG

// An encoder whose every buffer is a new block, so that the sanitizer sees a late write.
struct TestEncoder {
    // The encoder gets the address of this object, which must therefore not be moved or copied.
    // `encoder` is the last member, so the others are ready should take() be called at once.
    TestEncoder(uint32_t width, uint32_t flags, uint32_t room)
        : room(room), encoder(ImxJBIGEncoderInit(width, flags, take, uintptr_t(this))) {}
    ~TestEncoder() { ImxJBIGEncoderDeinit(encoder); }

    static void take(uint64_t user, uint8_t** buffer, uint32_t* size) {
        TestEncoder& self = *reinterpret_cast<TestEncoder*>(user);
        // Saved first, because assigning the new block frees the one that *buffer lies in.
        self.bytes.insert(self.bytes.end(), *buffer, *buffer + *size);
        // Each answer lowers refusals, even below 0, so a test has to set it rather than add to
        // it: with 2, the next two answers have no room.
        self.block = TestBytes(self.refusals-- > 0 ? 0 : self.room);
        *buffer = self.block.data();
        *size = uint32_t(self.block.size());
    }

    uint32_t room;
    int refusals = 0;  // answers without room that are to come
    TestBytes block, bytes;
    ImxJBIGEncoder* const encoder;
};

// ---- Error diffusion

// The plain form, a pixel at a time, for one channel.
class TestDiffusion {
  public:
    TestDiffusion(uint32_t channel, uint32_t lineWidth)
        : position_(std::array{0, 4877, 1774, 9507, 7790, 9265}[channel]),
          lines_{std::vector<int>(lineWidth + 2), std::vector<int>(lineWidth + 2)} {
        // Runs through each number from 0 to 14405 once and scales it to 0 to 128; the first,
        // 3041, gives 27.
        for (int i = 0, value = 3041; i < 14406; ++i, value = (967 * value + 3041) % 14406)
            noise_[i] = 128 * value / 14405;
        // Noise counts in full for ink from 64 to 192 and fades to nothing at 16 and 240: ink 40
        // gets 24 * 256 / 48 = 128, one half.
        for (int v = 0; v < 256; ++v)
            amplitude_[v] = std::clamp((112 - std::abs(v - 128)) * 256 / 48, 0, 256);
    }

    // Even rows run to the right, odd ones to the left. position_ and the error lines carry over
    // from call to call, so rows have to come in order and with the same width, at least 1 and at
    // most lineWidth.
    void addRow(const uint8_t* samples, int width, int y, uint8_t* dots) {
        // Shifted by one so that the indices -1 and width exist and an edge pixel's neighbours
        // need no test.
        int *const current = &lines_[0][1], *const next = &lines_[1][1];
        const int step = y % 2 == 0 ? 1 : -1;
        const int first = step > 0 ? 0 : width - 1, last = width - 1 - first;
        std::memset(dots, 0, (width + 7) / 8);
        for (int i = first; i != last + step; i += step) {
            // Errors are in 1/256 of a step of ink. The whole part, rounded down, joins this
            // pixel; the rest, 0 to 255, moves on to the next, so a negative error loses nothing
            // either.
            const int ink = 255 - samples[i], error = current[i];
            int u = (error >> 8) + ink;
            if ((noise_[position_] * amplitude_[ink] >> 8) + u >= 255) {
                dots[i / 8] |= uint8_t(0x80 >> i % 8);
                u -= 255;
            }
            position_ = position_ == 14405 ? 0 : position_ + 1;
            // The weights 112, 16, 80 and 48 add up to 256, so the whole of u is passed on. Ink
            // 128 without a dot or earlier error leaves u = 128 and shares out 128 * 256.
            current[i + step] += (error & 255) + 112 * u;
            next[i + step] = 16 * u;
            next[i] += 80 * u;
            next[i - step] += 48 * u;
            current[i] = 0;
        }
        // What went past either edge returns to the edge pixel of the next row; then the spare
        // places are cleared, as the two lines change roles.
        next[last] += next[last + step] + current[last + step];
        next[first] += next[first - step];
        next[last + step] = current[last + step] = next[first - step] = 0;
        std::swap(lines_[0], lines_[1]);
    }

  private:
    int position_;
    std::vector<int> lines_[2];
    std::array<int, 14406> noise_;
    std::array<int, 256> amplitude_;
};
