// Each pixel is compared with the 5 x 5 pixels around it. One of those is dark when it has, in
// every channel, at least the colorant of the pixel's lightened colour, so that small differences
// don't count; else it is light. The dark ones among the eight neighbours may form one of nine
// patterns, in any of eight orientations. When the twelve pixels of the ring around them agree, and
// all light pixels lack the same colorants, the pixel lies on an edge: each of its channels then
// becomes at least a weighted mean of the 3 x 3 pixels. There is no colorant outside the image.
#include "color/transform/edge_filter.h"

#include <algorithm>
#include <utility>

#include "color/core/numbers.h"

namespace {

// ---- Lightening

constexpr float kLighterBy = 26;
constexpr int kBisections = 16;
constexpr uint32_t kWorldQuality = 2, kLighteningQuality = 5;

using Color = std::array<float, CMM_MAX_TABLE_INPUTS>;

float lightnessOf(const CmmWorld& toLab, const Color& color) {
    std::array<float, 3> lab;
    toLab.pipeline->eval(0, {color.data(), toLab.inputs}, lab);
    return lab[0];
}

// For each channel the value with which it alone makes the colour lighter by kLighterBy.
void CmmLightenEval(const CmmWorld& toLab, std::span<const float> in, std::span<float> out) {
    Color color{};
    std::copy_n(in.begin(), std::min<size_t>(in.size(), toLab.inputs), color.begin());
    std::fill(out.begin(), out.end(), 0.0f);
    const float lightness = lightnessOf(toLab, color);
    if (lightness > 255 - kLighterBy)
        return;
    for (size_t c = 0; c < std::min<size_t>(out.size(), toLab.inputs); ++c) {
        const float given = color[c];
        float low = 0, high = given;
        for (int step = 0; step < kBisections && given != 0; ++step) {
            color[c] = (low + high) / 2;
            (lightnessOf(toLab, color) > lightness + kLighterBy ? low : high) = color[c];
        }
        out[c] = std::exchange(color[c], given);
    }
}

// ---- Patterns

struct Place {
    int x, y;  // from the pixel
};

constexpr Place kNeighbours[8] = {{-1, -1}, {0, -1}, {1, -1}, {-1, 0},
                                  {1, 0},   {-1, 1}, {0, 1},  {1, 1}};
constexpr Place kRing[12] = {{-1, -2}, {0, -2}, {1, -2}, {2, -1}, {2, 0},  {2, 1},
                             {1, 2},   {0, 2},  {-1, 2}, {-2, 1}, {-2, 0}, {-2, -1}};

Place oriented(Place place, uint32_t orientation) {
    const auto [x, y] = place;
    const Place places[8] = {{x, y}, {-x, y}, {-y, -x}, {x, -y},
                             {y, x}, {-y, x}, {-x, -y}, {y, -x}};
    return places[orientation];
}

constexpr uint8_t kMayBeLight = 1, kMayBeDark = 2;

struct Pattern {
    // How the weights of the neighbours and of the pixel itself grow with a colorant's lightness.
    int8_t slopes[9];
    uint8_t ring[12];  // kMayBe...; 0: not looked at
};

constexpr Pattern kPatterns[10] = {
    {},  // no edge
    {{-9, -3, 3, -3, 6, 3, 6, 6, -9}, {2, 2, 3, 1, 1, 0, 0, 1, 1, 3, 2, 2}},
    {{-9, -3, 3, -3, 6, 3, 6, 6, -9}, {2, 2, 2, 3, 1, 1, 0, 1, 1, 3, 2, 2}},
    {{-9, -9, -9, 0, 0, 12, 12, 12, -9}, {2, 2, 2, 3, 3, 3, 1, 1, 1, 3, 3, 3}},
    {{-9, -3, 0, -3, 9, 0, 9, 12, -9}, {2, 2, 2, 3, 1, 0, 0, 1, 3, 2, 2, 2}},
    {{-9, -3, -1, -3, -1, -1, 12, 12, -6}, {2, 2, 3, 3, 3, 1, 1, 1, 3, 3, 2, 2}},
    {{-3, -1, -3, -1, -1, 0, 18, 0, -9}, {2, 2, 2, 2, 2, 2, 3, 1, 3, 2, 2, 2}},
    {{-3, -1, -1, -1, -1, -1, 18, -1, -9}, {2, 2, 2, 2, 3, 1, 1, 3, 2, 2, 2, 2}},
    {{-3, -9, -3, 6, 6, 3, 6, 3, -9}, {2, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 3}},
    {{-9, -9, 3, 6, 6, 3, 6, 3, -9}, {}},
};
// At a lightness of 0. Nine weights are 65535 together, whatever the lightness.
constexpr int32_t kNeighbourWeight = 7281, kOwnWeight = 7287;

struct Edge {
    uint8_t dark;  // bit i: neighbour i is
    uint8_t orientation;
    uint8_t pattern;
};

constexpr Edge kEdges[48] = {
    {3, 0, 9},   {6, 1, 9},   {7, 0, 8},   {9, 4, 9},   {11, 0, 1},  {15, 0, 2},  {20, 7, 9},
    {22, 1, 1},  {23, 1, 2},  {31, 0, 3},  {40, 5, 9},  {41, 4, 8},  {43, 4, 2},  {47, 0, 4},
    {63, 0, 5},  {96, 3, 9},  {104, 3, 1}, {105, 7, 2}, {107, 7, 3}, {111, 4, 5}, {127, 0, 7},
    {144, 2, 9}, {148, 2, 8}, {150, 5, 2}, {151, 5, 4}, {159, 1, 5}, {191, 0, 6}, {192, 6, 9},
    {208, 2, 1}, {212, 2, 2}, {214, 2, 3}, {215, 5, 5}, {223, 1, 7}, {224, 3, 8}, {232, 3, 2},
    {233, 7, 4}, {235, 7, 5}, {239, 7, 6}, {240, 6, 2}, {244, 6, 4}, {246, 2, 5}, {247, 5, 6},
    {248, 3, 3}, {249, 3, 5}, {251, 7, 7}, {252, 6, 5}, {253, 6, 6}, {254, 2, 7}};

constexpr std::array<Edge, 256> kEdgeByDark = [] {
    std::array<Edge, 256> table{};
    for (const Edge& edge : kEdges)
        table[edge.dark] = edge;
    return table;
}();

// ---- Pixels

constexpr int kReach = 2;

struct Window {
    const uint8_t* at(Place place) const { return rows[place.y + kReach] + place.x * channels; }
    // A bit for each channel that falls short of the lightened colour; 0 for a dark pixel.
    uint32_t lacks(Place place) const {
        const uint8_t* const pixel = at(place);
        uint32_t bits = 0;
        for (int c = 0; c < channels; ++c)
            bits |= uint32_t{pixel[c] < lightened[c]} << c;
        return bits;
    }

    std::array<const uint8_t*, 2 * kReach + 1> rows;  // at the pixel's column
    const uint8_t* lightened;
    int channels;
};

// Pattern 0 when there is no edge.
Edge CmmEdgePatternMatch(const Window& window) {
    uint32_t dark = 0, reference = 0;  // what the first light neighbour lacks
    const auto isAlike = [&](uint32_t lacks) { return (lacks & reference) == reference; };
    for (uint32_t i = 0; i < std::size(kNeighbours); ++i) {
        const uint32_t lacks = window.lacks(kNeighbours[i]);
        if (lacks == 0)
            dark |= 1u << i;
        else if (reference == 0)
            reference = lacks;
        else if (!isAlike(lacks))
            return {};
    }
    const Edge edge = kEdgeByDark[dark];
    for (uint32_t i = 0; edge.pattern != 0 && i < std::size(kRing); ++i) {
        const uint8_t condition = kPatterns[edge.pattern].ring[i];
        if (condition == 0)
            continue;
        const uint32_t lacks = window.lacks(oriented(kRing[i], edge.orientation));
        if (!(lacks == 0 ? condition & kMayBeDark : condition & kMayBeLight && isAlike(lacks)))
            return {};
    }
    return edge;
}

uint8_t smoothed(const Window& window, const Edge& edge, int channel, int32_t lightness) {
    const int8_t* const slopes = kPatterns[edge.pattern].slopes;
    const uint8_t own = window.at({0, 0})[channel];
    int64_t sum = (int64_t{lightness} * slopes[8] + kOwnWeight) * own;
    for (uint32_t i = 0; i < std::size(kNeighbours); ++i) {
        sum += (int64_t{lightness} * slopes[i] + kNeighbourWeight) *
               window.at(oriented(kNeighbours[i], edge.orientation))[channel];
    }
    return static_cast<uint8_t>(std::clamp<int64_t>(sum >> 16, own, 255));
}

}  // namespace

CmmStatus CmmSamplerCreate(CmmChannelSampler& sampler, const CmmProfilePtr& device) {
    return CmmGuard([&] {
        const CmmWork work;
        auto lab = std::make_shared<CmmProfile>();
        CMM_TRY(CmmSpaceProfileCreate(*lab, CmmSignature("Lab ")));
        const CmmProfilePtr profiles[] = {device, std::move(lab)};
        CmmWorldPtr toLab;
        CMM_TRY(CmmWorldCreate(
            toLab, profiles, {&CMM_INTENT_RELATIVE, 1},
            kWorldQuality << 12 | CMM_FLAG_KEEP_PIPELINE | CMM_FLAG_RELATIVEBLACKCOLORIMETRIC));
        const uint32_t channels = toLab->inputs;
        CMM_TRY(CmmTablePairCreate(sampler.lightening, channels, channels, kLighteningQuality));
        CMM_TRY(CmmTablePairFill(sampler.lightening,
                                 CmmFunctionStageCreate(channels, channels, [&](auto in, auto out) {
                                     CmmLightenEval(*toLab, in, out);
                                 })));
        sampler.lightness.resize(channels);
        for (uint32_t c = 0; c < channels; ++c) {
            Color alone{};
            alone[c] = 255;
            sampler.lightness[c] =
                CmmToInteger<int32_t>((double{lightnessOf(*toLab, alone)} - 128) * 2 + 0.5);
        }
        return CMM_OK;
    });
}

CmmEdgeRun::CmmEdgeRun(const CmmChannelSampler& sampler, uint32_t width)
    : sampler_(sampler), width_(width) {
    const std::vector<uint8_t> blank((size_t{width} + 2 * kReach) * sampler.channels());
    rows_.fill({blank, blank});
}

bool CmmEdgeRun::accepts(const CmmPixelBuffer& image) const {
    return !image.packed() && image.sampleBytes == 1 && image.channels == sampler_.channels() &&
           image.width == width_;
}

uint64_t CmmEdgeRun::rowsFor(uint32_t rows, bool isLast) const {
    const uint64_t due = uint64_t{withheld_} + rows;
    return isLast ? due : due - std::min<uint64_t>(due, kLag);
}

CmmStatus CmmEdgeRun::apply(const CmmPixelBuffer& source, const CmmPixelBuffer& destination,
                            bool isLast) {
    uint32_t written = 0;
    for (uint32_t y = 0; y < source.height; ++y) {
        CMM_TRY(advance(&source, y));
        if (withheld_ < kLag)
            ++withheld_;
        else
            filterRow(destination, written++);
    }
    // Blank rows push out the rest, which in a low image has not yet reached its place.
    for (uint32_t behind = kLag; isLast && behind > 0; --behind) {
        CMM_TRY(advance(nullptr, 0));
        if (behind == withheld_) {
            --withheld_;
            filterRow(destination, written++);
        }
    }
    return CMM_OK;
}

CmmStatus CmmEdgeRun::advance(const CmmPixelBuffer* source, uint32_t y) {
    std::rotate(rows_.begin(), rows_.begin() + 1, rows_.end());
    Row& row = rows_.back();
    if (!source) {
        std::fill(row.pixels.begin(), row.pixels.end(), 0);
        return CMM_OK;
    }
    const uint32_t channels = sampler_.channels();
    uint8_t* const pixels = row.pixels.data() + kReach * channels;
    for (uint32_t c = 0; c < channels; ++c) {
        const uint8_t* const samples = source->row(y) + source->channelOffsets[c];
        for (size_t x = 0; x < width_; ++x)
            pixels[x * channels + c] = samples[x * source->pixelStep];
    }
    const CmmPixelLayout layout{
        .channels = channels, .width = width_, .height = 1, .sampleBytes = 1};
    CmmPixelBuffer from, to;
    CMM_TRY(CmmPixelBufferCreate(from, layout, pixels));
    CMM_TRY(CmmPixelBufferCreate(to, layout, row.lightened.data() + kReach * channels));
    return sampler_.lightening.apply(0, from, to);
}

void CmmEdgeRun::filterRow(const CmmPixelBuffer& destination, uint32_t y) const {
    Window window;
    window.channels = static_cast<int>(sampler_.channels());
    uint8_t* to = destination.row(y);
    for (size_t x = 0; x < width_; ++x, to += destination.pixelStep) {
        const size_t offset = (x + kReach) * sampler_.channels();
        for (size_t i = 0; i < window.rows.size(); ++i)
            window.rows[i] = rows_[i].pixels.data() + offset;
        window.lightened = rows_[kReach].lightened.data() + offset;
        const Edge edge = CmmEdgePatternMatch(window);
        for (int c = 0; c < window.channels; ++c) {
            to[destination.channelOffsets[c]] =
                edge.pattern != 0 ? smoothed(window, edge, c, sampler_.lightness[c])
                                  : window.at({0, 0})[c];
        }
    }
}
