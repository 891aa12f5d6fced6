// Error diffusion to one bit. Even rows of the side run to the right, odd ones to the left. A pixel
// gets a dot when its ink and the error that it has received reach a limit: 255, less some noise in
// the middle tones, which breaks up patterns. What is left over goes on in sixteenths,
//
//         *  7
//      3  5  1
//
// and what would leave the row at its ends stays with the pixel below the end. Errors are counted
// in 1/256 of a sample's step; the fraction of a step that a pixel has received goes to the next
// one.
//
// Pixels depend on each other and channels don't, so up to four channels are the lanes of one
// vector. A row takes three passes: inks and limits, the diffusion, the packing of the dots.
#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "device/imo.h"
#include "foundation/memory.h"
#include "imaging/guard.h"
#include "imaging/planes.h"
#include "platform/module.h"

namespace {

constexpr uint32_t kLanes = 4;
constexpr uint32_t kBlock = 8;  // pixels of the first and the last pass
using Lanes = int32_t __attribute__((vector_size(kLanes * sizeof(int32_t))));

// ---- Noise

// A congruential sequence that takes every value below its period once, scaled to 0 to 128. Each
// pixel takes the next value.
struct Noise {
    static constexpr uint32_t kPeriod = 14406;

    Noise() {
        uint32_t value = 0;
        for (uint32_t i = 0; i < kPeriod; ++i) {
            value = (967 * value + 3041) % kPeriod;
            forward[i] = backward[kPeriod - 1 - i] =
                static_cast<uint8_t>(128 * value / (kPeriod - 1));
            if (value < starts.size())
                starts[value] = (i + 1) % kPeriod;
        }
        std::copy_n(forward.begin(), kBlock, forward.begin() + kPeriod);
        std::copy_n(backward.begin(), kBlock, backward.begin() + kPeriod);
    }

    std::array<uint8_t, kPeriod + kBlock> forward, backward;  // a block may be read across the end
    std::array<uint32_t, IMO_PLANES_MAX> starts;              // of channel c: behind the value c
};

const Noise& noise() {
    static const Noise tables;
    return tables;
}

// ---- Rows

// Of a pixel, for each lane: 256 * the highest sum that gets no dot + its ink.
using Inputs = std::array<uint16_t, kLanes>;

__m128i widened(const void* eightBytes) {
    return _mm_unpacklo_epi8(_mm_loadl_epi64(static_cast<const __m128i*>(eightBytes)),
                             _mm_setzero_si128());
}

// For a block of one channel. With d = |ink - 128| the noise counts with the share
// clamp((112 - d) * 256 / 48, 0, 256) / 256.
__m128i inputsOf(const uint8_t* samples, const uint8_t* noises) {
    const auto all = [](int value) { return _mm_set1_epi16(static_cast<int16_t>(value)); };
    const __m128i ink = _mm_xor_si128(widened(samples), all(255));
    const __m128i inside =
        _mm_min_epi16(_mm_subs_epu16(ink, all(128 - 112)), _mm_subs_epu16(all(128 + 112), ink));
    const __m128i third = all(0x5556);  // of 65536, rounded up
    const __m128i share =
        _mm_min_epi16(_mm_mulhi_epu16(_mm_slli_epi16(inside, 4), third), all(256));
    const __m128i lowering = _mm_and_si128(_mm_mullo_epi16(widened(noises), share), all(0xFF00));
    return _mm_or_si128(_mm_sub_epi16(all(254 << 8), lowering), ink);
}

// pixels[i][lane] = lanes[lane][i]
void transpose(const __m128i (&lanes)[kLanes], Inputs* pixels) {
    auto* const to = reinterpret_cast<__m128i*>(pixels);
    const __m128i left01 = _mm_unpacklo_epi16(lanes[0], lanes[1]);
    const __m128i left23 = _mm_unpacklo_epi16(lanes[2], lanes[3]);
    const __m128i right01 = _mm_unpackhi_epi16(lanes[0], lanes[1]);
    const __m128i right23 = _mm_unpackhi_epi16(lanes[2], lanes[3]);
    _mm_storeu_si128(to, _mm_unpacklo_epi32(left01, left23));
    _mm_storeu_si128(to + 1, _mm_unpackhi_epi32(left01, left23));
    _mm_storeu_si128(to + 2, _mm_unpacklo_epi32(right01, right23));
    _mm_storeu_si128(to + 3, _mm_unpackhi_epi32(right01, right23));
}

// From pixel `first` to `last` in steps of kStep. The errors of this row are used up, those of the
// row below are made; both have a place beyond each end. Bit n of a dot is that of lane n.
template <int kStep>
void diffuse(const Inputs* inputs, int64_t first, int64_t last, Lanes* errors, Lanes* below,
             uint8_t* dots) {
    Lanes ahead{}, belowBehind = below[first - kStep], belowHere = below[first];
    for (int64_t x = first; x != last + kStep; x += kStep) {
        const auto input = Lanes(_mm_unpacklo_epi16(
            _mm_loadl_epi64(reinterpret_cast<const __m128i*>(inputs + x)), _mm_setzero_si128()));
        const Lanes sum = ahead + (errors[x] + (input & 255) * 256);
        const Lanes isDot = sum > (input | 255);
        const Lanes steps = sum >> 8;
        const Lanes sixteenth = (steps - (isDot & 255)) * 16;
        dots[x] = static_cast<uint8_t>(_mm_movemask_ps(__m128(isDot)));
        errors[x] = Lanes{};
        // (sum & 255) + sixteenth * 7, in fewer steps one after the other: the next pixel waits.
        ahead = steps * 112 + ((sum & 255) - (isDot & 255 * 112));
        below[x - kStep] = belowBehind + sixteenth * 3;
        belowBehind = belowHere + sixteenth * 5;
        belowHere = sixteenth;
    }
    below[last] = belowBehind + belowHere + ahead + errors[last + kStep];
    below[first] += below[first - kStep];
    below[first - kStep] = below[last + kStep] = errors[last + kStep] = Lanes{};
}

// Bit `lane` of eight dots as a byte, the first in its highest bit. The factor moves the lowest bit
// of byte i to bit 63 - i.
uint8_t packed(const uint8_t* dots, uint32_t lane) {
    uint64_t eight;
    std::memcpy(&eight, dots, sizeof eight);
    return static_cast<uint8_t>((eight >> lane & 0x0101010101010101) * 0x8040201008040201 >> 56);
}

// Up to four channels, and what they carry from row to row.
class ChannelGroup {
  public:
    // Throws std::bad_alloc.
    ChannelGroup(uint32_t firstChannel, uint32_t channels, uint32_t lineWidth)
        : firstChannel_(firstChannel),
          channels_(channels),
          errors_(zeroed<Lanes>(size_t{lineWidth} + 2)),
          below_(zeroed<Lanes>(size_t{lineWidth} + 2)),
          inputs_(zeroed<Inputs>(size_t{lineWidth} + kBlock)),
          dots_(zeroed<uint8_t>(size_t{lineWidth} + kBlock)) {
        std::copy_n(noise().starts.begin() + firstChannel, kLanes, positions_.begin());
    }

    // Requires 1 to lineWidth pixels, and planes that hold them.
    void addRow(const IMO_BITMAP& source, const IMO_BITMAP& destination, uint32_t y) {
        const bool isBackward = (static_cast<uint32_t>(source.y) + y) % 2 != 0;
        const int64_t right = int64_t{source.width} - 1;
        readRow(source, y, isBackward);
        if (isBackward)
            diffuse<-1>(inputs_.get(), right, 0, &errors_[1], &below_[1], dots_.get());
        else
            diffuse<1>(inputs_.get(), 0, right, &errors_[1], &below_[1], dots_.get());
        std::swap(errors_, below_);
        writeRow(destination, y, source.width);
    }

  private:
    template <class T>
    static cmnBlock<T[]> zeroed(size_t count) {
        if (void* const block = ImxMemCalloc(count * sizeof(T)))
            return cmnBlock<T[]>(static_cast<T*>(block));
        throw std::bad_alloc();
    }
    void readRow(const IMO_BITMAP& source, uint32_t y, bool isBackward);
    void writeRow(const IMO_BITMAP& destination, uint32_t y, size_t width);

    uint32_t firstChannel_, channels_;
    std::array<uint32_t, kLanes> positions_;  // in the noise
    cmnBlock<Lanes[]> errors_, below_;
    cmnBlock<Inputs[]> inputs_;
    cmnBlock<uint8_t[]> dots_;
};

void ChannelGroup::readRow(const IMO_BITMAP& source, uint32_t y, bool isBackward) {
    constexpr uint32_t kPeriod = Noise::kPeriod;
    const size_t width = source.width;
    const uint32_t channels = channels_;
    const uint8_t* const noises = isBackward ? noise().backward.data() : noise().forward.data();
    const uint8_t* samples[kLanes] = {};
    uint32_t at[kLanes] = {};  // the noise of the leftmost pixel
    for (uint32_t lane = 0; lane < channels; ++lane) {
        samples[lane] = imxPlaneRow(source.planes[firstChannel_ + lane], y);
        const auto after = static_cast<uint32_t>((positions_[lane] + width) % kPeriod);
        at[lane] = isBackward ? (kPeriod - after) % kPeriod : positions_[lane];
        positions_[lane] = after;
    }
    Inputs* const inputs = inputs_.get();
    const auto readBlock = [&](size_t x, size_t count) __attribute__((always_inline)) {
        __m128i lanes[kLanes] = {};
#pragma GCC unroll 4
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
            if (lane >= channels)
                break;
            uint8_t block[kBlock] = {};
            std::memcpy(block, samples[lane] + x, count);
            lanes[lane] = inputsOf(block, noises + at[lane]);
            at[lane] =
                at[lane] + kBlock < kPeriod ? at[lane] + kBlock : at[lane] + kBlock - kPeriod;
        }
        transpose(lanes, inputs + x);
    };
    size_t x = 0;
    for (; x + kBlock <= width; x += kBlock)
        readBlock(x, kBlock);
    readBlock(x, width - x);
}

void ChannelGroup::writeRow(const IMO_BITMAP& destination, uint32_t y, size_t width) {
    uint8_t* const dots = dots_.get();
    std::memset(dots + width, 0, kBlock);
    for (uint32_t lane = 0; lane < channels_; ++lane) {
        uint8_t* const to = imxPlaneRow(destination.planes[firstChannel_ + lane], y);
        for (size_t x = 0; x < width; x += kBlock)
            to[x / kBlock] = packed(dots + x, lane);
    }
}

// ---- The built-in object

struct BuiltIn : ImxErrDiff, cmnHeapObject {
    // What was accepted last; no groups when the last configuration was refused.
    ImxErrDiffConfig config{};
    std::vector<ChannelGroup, cmnAllocator<ChannelGroup>> groups;
};

bool isSupported(const ImxOutputConfig& output) {
    const uint32_t count = output.channelCount;
    return (count == 1 || count == 3 || count == 4 || count == 6) &&
           std::all_of(output.channels, output.channels + count,
                       [](const ImxOutputChannel& channel) { return channel.bits == 1; });
}

int32_t configureBuiltIn(ImxErrDiff* object, const ImxErrDiffConfig* config) {
    BuiltIn& self = *static_cast<BuiltIn*>(object);
    self.groups.clear();
    if (!isSupported(config->output))
        return IMX_ERR_UNSUPPORTED;
    const uint32_t channels = config->output.channelCount;
    decltype(self.groups) groups;
    int32_t failure = IMX_ERR_OUTOFMEMORY;
    try {
        groups.reserve((channels + kLanes - 1) / kLanes);
        failure = IMX_ERR_UNSPECIFIED;  // the answer for lines without memory
        for (uint32_t first = 0; first < channels; first += kLanes)
            groups.emplace_back(first, std::min(kLanes, channels - first), config->lineWidth);
    } catch (const std::bad_alloc&) {
        return failure;
    }
    self.config = *config;
    self.groups = std::move(groups);
    return IMX_ERR_SUCCESS;
}

bool fits(const ImxErrDiffConfig& config, const IMO_BITMAP& source, const IMO_BITMAP& destination) {
    const uint32_t channels = config.output.channelCount;
    const uint32_t width = source.width, height = source.height;
    if (source.planeCount != channels || destination.planeCount != channels ||
        destination.format != config.output.format || width > config.lineWidth ||
        destination.width < width || destination.height < height)
        return false;
    for (uint32_t c = 0; c < channels && width > 0; ++c) {
        if (!imxPlaneHolds(source.planes[c], 8, width, height) ||
            !imxPlaneHolds(destination.planes[c], 1, width, height))
            return false;
    }
    return true;
}

int32_t diffuseBuiltIn(ImxErrDiff* object, const IMO_BITMAP* source, IMO_BITMAP* destination,
                       void*) {
    BuiltIn& self = *static_cast<BuiltIn*>(object);
    if (self.groups.empty())
        return IMX_ERR_UNSUPPORTED;
    if (!source || !destination)
        return IMX_ERR_INVALIDPARAM;
    if (!fits(self.config, *source, *destination))
        return IMX_ERR_BADFORMAT;
    for (ChannelGroup& group : self.groups) {
        for (uint32_t y = 0; y < source->height && source->width > 0; ++y)
            group.addRow(*source, *destination, y);
    }
    return IMX_ERR_SUCCESS;
}

ImxErrDiff* createBuiltIn(uint32_t) {
    return imxGuard<ImxErrDiff*>(nullptr, [] {
        BuiltIn* const self = new BuiltIn();
        self->configure = configureBuiltIn;
        self->create = createBuiltIn;
        self->destroy = [](ImxErrDiff* object) { delete static_cast<BuiltIn*>(object); };
        self->image = diffuseBuiltIn;
        return self;
    });
}

}  // namespace

// ---- Any object

ImxErrDiff* ImxErrDiffCreate(uint32_t type, void* module, const ImxErrDiffConfig* config) {
    using Create = ImxErrDiff* (*)(uint32_t);
    Create create = nullptr;
    if (type == IMX_ERRDIFF_BUILTIN)
        create = createBuiltIn;
    else if (type == IMX_ERRDIFF_EXTERNAL)
        create = reinterpret_cast<Create>(platformLibraryEntry(module, "ImxErrDiffQMBCreate"));
    ImxErrDiff* const object = create ? create(0) : nullptr;
    if (object && config && ImxErrDiffConfigure(object, config) != IMX_ERR_SUCCESS) {
        ImxErrDiffDestroy(object);
        return nullptr;
    }
    return object;
}

void ImxErrDiffDestroy(ImxErrDiff* object) {
    if (object && object->destroy)
        object->destroy(object);
}

int32_t ImxErrDiffConfigure(ImxErrDiff* object, const ImxErrDiffConfig* config) {
    if (!object || !config)
        return IMX_ERR_INVALIDPARAM;
    object->output = config->output;
    return object->configure ? object->configure(object, config) : IMX_ERR_UNSUPPORTED;
}

int32_t ImxErrDiffImage(ImxErrDiff* object, const IMO_BITMAP* source, IMO_BITMAP* destination,
                        void* argument) {
    if (!object)
        return IMX_ERR_INVALIDPARAM;
    return object->image ? object->image(object, source, destination, argument)
                         : IMX_ERR_UNSUPPORTED;
}

int32_t ImxErrDiffLoadConfig(ImxErrDiff* object, void* first, void* second) {
    if (!object)
        return IMX_ERR_INVALIDPARAM;
    return object->loadConfig ? object->loadConfig(first, second) : IMX_ERR_UNSUPPORTED;
}
