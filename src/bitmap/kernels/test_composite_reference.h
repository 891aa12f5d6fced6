#pragma once

// For the compositing tests: random planes that end exactly where an area ends, and the pixel rule
// written out step by step, apart from the code under test.

#include <cstdint>
#include <random>
#include <vector>

#include "bitmap/kernels/surface.h"

template <class Sample>
struct Rule {
    static constexpr uint32_t M = sizeof(Sample) == 1 ? 255 : 65535;
    static constexpr uint32_t Z = sizeof(Sample) == 1 ? 0 : 4096;
    static uint32_t R(uint32_t x) {
        return sizeof(Sample) == 1 ? (x + 128 + (x >> 8)) >> 8 : (x + 32768 + (x >> 16)) >> 16;
    }
    static uint32_t R3(uint32_t x) { return (x + 32768 + (x >> 7)) >> 16; }
    static uint32_t T(uint32_t v, uint32_t f) { return R((v - Z) * f); }
};

// How one pixel is composited: its colour factor and effective alpha.
struct PixelCase {
    uint32_t f = 0;
    uint32_t t = 0;
    bool unweighted = false;  // the colour as it is, without a product
    bool untouched = false;
};

template <class Sample>
class TestPlane {
  public:
    TestPlane(int32_t width, int32_t height, int32_t samplesPerPixel = 1)
        : width_(width), per_(samplesPerPixel), samples_(size_t(width) * height * per_) {}

    Sample* at(int32_t x, int32_t y) { return &samples_[(size_t(y) * width_ + x) * per_]; }
    const Sample* at(int32_t x, int32_t y) const {
        return &samples_[(size_t(y) * width_ + x) * per_];
    }
    pntRows_t<Sample> rows() { return {samples_.data(), stride()}; }
    pntRows_t<const Sample> source() const { return {samples_.data(), stride()}; }
    std::vector<Sample>& samples() { return samples_; }

    // A third edge values, a third random ones; and zeros, half of them in stretches.
    void fill(std::mt19937& random) {
        constexpr uint32_t M = Rule<Sample>::M;
        const uint32_t edges[] = {0, 1, M / 2, M / 2 + 1, M - 1, M, M / 16, M / 16 + 1};
        uint32_t zeros = 0;
        for (Sample& s : samples_) {
            const uint32_t kind = random() % 64;
            if (kind == 0)
                zeros = 3 + random() % 12;
            if (zeros > 0) {
                --zeros;
                s = 0;
            } else {
                s = Sample(kind < 24 ? edges[random() % 8] : kind < 32 ? 0 : random());
            }
        }
    }

  private:
    int64_t stride() const { return int64_t(width_) * per_ * sizeof(Sample); }
    int32_t width_;
    int32_t per_;
    std::vector<Sample> samples_;
};

// A 1-bit mask whose rows end with the area.
class TestCoverage {
  public:
    TestCoverage(int32_t width, int32_t height, std::mt19937& random)
        : stride_((width + 7) / 8), bytes_(size_t(stride_) * height) {
        for (size_t i = 0; i < bytes_.size(); ++i) {
            const uint32_t kind = random() % 4;
            const bool empty = i / 24 % 3 == 1;  // long empty stretches as well
            bytes_[i] = empty || kind == 0 ? 0 : kind == 1 ? 255 : uint8_t(random());
        }
    }
    bool covers(int32_t x, int32_t y) const {
        return bytes_[size_t(y) * stride_ + x / 8] >> (7 - x % 8) & 1;
    }
    void clear(int32_t x, int32_t y) {
        bytes_[size_t(y) * stride_ + x / 8] &= uint8_t(~(0x80u >> x % 8));
    }
    pntRows_t<const uint8_t> rows() const { return {bytes_.data(), stride_}; }

  private:
    int32_t stride_;
    std::vector<uint8_t> bytes_;
};

// The destination, and what it should become.
template <class Sample>
struct TestTarget {
    TestPlane<Sample> colour, alpha;
    TestPlane<Sample> expectedColour, expectedAlpha;
    bool keepsAlpha;

    TestTarget(const pntRect_t& rect, bool withAlpha, std::mt19937& random)
        : colour(rect.x1, rect.y1, 3),
          alpha(rect.x1, rect.y1),
          expectedColour(colour),
          expectedAlpha(alpha),
          keepsAlpha(withAlpha) {
        colour.fill(random);
        alpha.fill(random);
        expectedColour = colour;
        expectedAlpha = alpha;
    }

    pntRows_t<Sample> alphaRows() { return keepsAlpha ? alpha.rows() : pntRows_t<Sample>{}; }

    void expect(int32_t x, int32_t y, const Sample* source, PixelCase p) {
        using K = Rule<Sample>;
        if (p.untouched)
            return;
        const uint32_t inv = K::M - p.t;
        Sample* d = expectedColour.at(x, y);
        Sample& dA = *expectedAlpha.at(x, y);
        const bool replaces = keepsAlpha && dA == 0;
        for (int c = 0; c < 3; ++c) {
            const uint32_t S = p.unweighted ? source[c] - K::Z : K::T(source[c], p.f);
            d[c] = Sample(replaces ? S + K::Z : S + K::T(d[c], inv) + K::Z);
        }
        if (keepsAlpha)
            dA = Sample(replaces ? p.t : p.t + K::R(inv * dA));
    }

    // Samples that differ from what was expected, outside the area as well.
    int faults() {
        int count = 0;
        for (size_t i = 0; i < colour.samples().size(); ++i) {
            count += colour.samples()[i] != expectedColour.samples()[i];
        }
        for (size_t i = 0; i < alpha.samples().size(); ++i) {
            count += alpha.samples()[i] != expectedAlpha.samples()[i];
        }
        return count;
    }
};

// An area of up to `most` columns and a few rows; a third of them narrow.
inline pntRect_t randomArea(std::mt19937& random, uint32_t most) {
    const int32_t x0 = int32_t(random() % 70);
    const int32_t y0 = int32_t(random() % 3);
    const int32_t width = 1 + int32_t(random() % (random() % 3 == 0 ? 9 : most));
    return {x0, y0, x0 + width, y0 + 1 + int32_t(random() % 3)};
}

// An opacity of the largest value, or one below it.
template <class Sample>
Sample randomOpacity(std::mt19937& random, bool full) {
    constexpr uint32_t M = Rule<Sample>::M;
    if (full)
        return Sample(M);
    const uint32_t edges[] = {0, 1, M / 2, M / 2 + 1, M - 1};
    return Sample(random() % 3 == 0 ? edges[random() % 5] : random() % M);
}
