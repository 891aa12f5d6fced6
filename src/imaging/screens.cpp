// Reads the screens that a module supplies; device/imo.h describes their format. Both kinds become
// the same here: a screen of one bit that is stretched to more levels gets, for each of its pixels,
// the thresholds at which those levels begin.
#include "imaging/screens.h"

#include <cstring>
#include <optional>

#include "imaging/guard.h"
#include "imaging/source.h"

namespace {

constexpr uint32_t kMostChannels = IMX_HTID_COUNT;
constexpr uint32_t kMostBits = 4;

class Resource {
  public:
    // Memory that comes without a size is as long as its content says.
    Resource(std::span<const uint8_t> bytes, bool hasSize)
        : data_(bytes.data()), size_(hasSize ? bytes.size() : UINT64_MAX) {}

    // Null when the bytes are not all there.
    const uint8_t* bytes(uint64_t offset, uint64_t count) const {
        return offset <= size_ && count <= size_ - offset ? data_ + offset : nullptr;
    }
    // The format's byte order is the processor's.
    template <class Record>
    bool read(uint64_t offset, Record& record) const {
        const uint8_t* const from = bytes(offset, sizeof record);
        if (from)
            std::memcpy(&record, from, sizeof record);
        return from != nullptr;
    }

  private:
    const uint8_t* data_;
    uint64_t size_;
};

// Requires a directory that is all there.
std::optional<ImxScreenEntry> findEntry(const Resource& resource, const ImxScreenFile& file,
                                        uint32_t htid, uint32_t bits) {
    for (uint32_t i = 0; i < file.entryCount; ++i) {
        ImxScreenEntry entry{};
        resource.read(sizeof file + i * sizeof entry, entry);
        if (entry.htid == htid && entry.bits == bits)
            return entry;
    }
    return std::nullopt;
}

// Stretched to the levels 0 to `highest`, a pixel of threshold t gives the value v the level
// floor(v * highest / 255 + (255 - t) / 256). This is the least v for a level from 1 on.
uint8_t stretchedThreshold(uint32_t t, uint32_t level, uint32_t highest) {
    const uint32_t divisor = 256 * highest;
    return static_cast<uint8_t>((255 * (256 * level - (255 - t)) + divisor - 1) / divisor);
}

// Modules see this number: the widest multiple of the screen that leaves 7 pixels of a row of whole
// 32-pixel words free.
uint32_t repeatWidthOf(uint32_t width) {
    const uint32_t rowLength = (width - 7 % width + 45) / 32 * 32;
    return (rowLength - 7) / width * width;
}

// thresholdAt(pixel, k) gives the k-th of the `count` thresholds of a pixel of the stored screen.
template <class ThresholdAt>
ImxHalftoneScreen expand(const ImxScreenHead& head, uint32_t bits, uint32_t count,
                         ThresholdAt&& thresholdAt) {
    ImxHalftoneScreen screen;
    screen.bits = bits;
    screen.height = head.height;
    screen.repeatWidth = repeatWidthOf(head.width);
    screen.period = (ImxHalftoneScreen::kGroup + head.width - 1) / head.width * head.width;
    screen.thresholdsPerPixel = count;
    screen.thresholds.resize(size_t{head.height} * count * screen.lineLength());
    uint8_t* line = screen.thresholds.data();
    for (size_t y = 0; y < head.height; ++y) {
        for (uint32_t k = 0; k < count; ++k, line += screen.lineLength()) {
            for (size_t x = 0; x < screen.lineLength(); ++x)
                line[x] =
                    x < head.width ? thresholdAt(y * head.width + x, k) : line[x - head.width];
        }
    }
    return screen;
}

int32_t buildScreen(const Resource& resource, const ImxScreenEntry& entry,
                    const ImxOutputChannel& channel, ImxHalftoneScreen& screen) {
    ImxScreenHead head;
    if (!resource.read(entry.offset, head) || head.width == 0 || head.height == 0)
        return IMX_ERR_INVALIDFORMAT;
    const uint32_t top = (1u << channel.bits) - 1, stored = head.thresholdsPerPixel;
    if (stored != top && (stored != 1 || entry.bits != 1))
        return IMX_ERR_UNSUPPORTED;
    const uint8_t* const thresholds = resource.bytes(uint64_t{entry.offset} + sizeof head,
                                                     uint64_t{head.width} * head.height * stored);
    if (!thresholds)
        return IMX_ERR_INVALIDFORMAT;
    if (stored == top) {
        screen = expand(head, channel.bits, top,
                        [&](size_t pixel, uint32_t k) { return thresholds[pixel * top + k]; });
        return IMX_ERR_SUCCESS;
    }
    const uint32_t wanted = channel.highestLevel;
    const uint32_t highest = wanted >= 1 && wanted <= top ? wanted : top;
    screen = expand(head, channel.bits, highest, [&](size_t pixel, uint32_t k) {
        return stretchedThreshold(thresholds[pixel], k + 1, highest);
    });
    return IMX_ERR_SUCCESS;
}

int32_t loadScreens(ImxHalftone& halftone, const Resource& resource,
                    std::span<const ImxScreenRequest> requests) {
    ImxScreenFile file;
    if (!resource.read(0, file) || file.magic != IMX_SCREEN_MAGIC ||
        !resource.bytes(sizeof file, file.entryCount * sizeof(ImxScreenEntry)))
        return IMX_ERR_INVALIDFORMAT;
    decltype(halftone.screens) screens(requests.size());
    for (size_t c = 0; c < requests.size(); ++c) {
        const auto [htid, bits] = requests[c];
        const bool isDepth = bits >= 1 && bits <= kMostBits;
        std::optional<ImxScreenEntry> entry = findEntry(resource, file, htid, bits);
        if (!entry && isDepth)
            entry = findEntry(resource, file, htid, 1);
        if (!entry)
            return IMX_ERR_FILENOTFOUND;
        if (htid >= IMX_HTID_COUNT || !isDepth)
            return IMX_ERR_UNSUPPORTED;
        if (const int32_t result =
                buildScreen(resource, *entry, halftone.config.channels[c], screens[c]))
            return result;
    }
    halftone.screens = std::move(screens);
    return IMX_ERR_SUCCESS;
}

bool agree(const ImxOutputConfig& config, std::span<const ImxScreenRequest> requests) {
    if (requests.empty() || requests.size() > kMostChannels ||
        requests.size() != config.channelCount)
        return false;
    for (size_t c = 0; c < requests.size(); ++c) {
        if (requests[c].bits != config.channels[c].bits)
            return false;
    }
    return true;
}

int32_t openSource(const ImxSource& source, imxSourceData& data) {
    switch (source.kind) {
        case IMX_SOURCE_MEMORY:
        case IMX_SOURCE_FILE:
            return data.open(source);
        case IMX_SOURCE_RESOURCE_ID:
        case IMX_SOURCE_RESOURCE:
            return data.open(source) == IMX_ERR_SUCCESS ? IMX_ERR_SUCCESS : IMX_ERR_READFAILURE;
        default:
            return IMX_ERR_INVALIDPARAM;
    }
}

}  // namespace

ImxHalftone* ImxHalftoneCreate() {
    return imxGuard<ImxHalftone*>(nullptr, [] { return new ImxHalftone; });
}

void ImxHalftoneDestroy(ImxHalftone* halftone) {
    delete halftone;
}

int32_t ImxHalftoneLoad(ImxHalftone* halftone, const ImxSource* source,
                        const ImxOutputConfig* config, uint32_t channelCount,
                        const ImxScreenRequest* requests) {
    if (halftone)
        halftone->screens.clear();
    if (!halftone || !source || !config || !requests || !agree(*config, {requests, channelCount}))
        return IMX_ERR_INVALIDPARAM;
    halftone->config = *config;
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY), [&]() -> int32_t {
        imxSourceData data;
        if (const int32_t result = openSource(*source, data))
            return result;
        const bool hasSize = source->kind != IMX_SOURCE_MEMORY || source->size != 0;
        return loadScreens(*halftone, {data.bytes(), hasSize}, {requests, channelCount});
    });
}
