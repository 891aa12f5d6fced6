#include "raster/color_cache.h"

#include "bitmap/output.h"
#include "config/config.h"
#include "foundation/failure.h"
#include "raster/color_encode.h"

pntColorCache::pntColorCache(pntOut& output, const cfgBase& configuration)
    : output_(output), capacity_(configuration.colorNodeCount()), enabled_(capacity_ > 0) {}

bool pntColorCache::convertColor(uint32_t sourceSpace, const pntColor_t& source,
                                 uint32_t destinationSpace, pntColor_t& destination,
                                 const cmnRect& bounds, uint32_t& hints) {
    // The output may change these.
    const uint32_t asked = hints;
    const pntColor_t wanted = destination;
    xamlColor_t from;
    from.value = source;
    const uint32_t hash = pntColorHash(source) ^ (sourceSpace << 8 | destinationSpace);

    if (enabled_) {
        // Of either order of channels; the result is turned round when need be.
        ColorMap* found = entries_.find(hash, [&](const ColorMap& entry) {
            return entry.sourceSpace == sourceSpace && entry.destinationSpace == destinationSpace &&
                   (asked & ~entry.hints) == 0 && entry.wantedChannels == wanted.channels &&
                   ((entry.wantedFlags ^ wanted.flags) & ~pntColorReversed) == 0 &&
                   xamlColor_t::equals(entry.source, from);
        });
        if (found) {
            ++hits_;
            destination = found->result;
            if ((found->wantedFlags ^ wanted.flags) & pntColorReversed)
                pntColorReverse(destination);
            return true;
        }
    }
    if (!output_.convertColor(sourceSpace, source, destinationSpace, destination, bounds, hints)) {
        cmnErrorLog::Add(cmnAboutColors, cmnFailed, cmnRecord, "pntColorCache::convertColor",
                         "Failed to convert colors; sid: %u, did: %u, err: %d", sourceSpace,
                         destinationSpace, output_.status);
        return false;
    }
    hints |= asked;
    if (!enabled_)
        return true;
    try {
        entries_.add(hash, {sourceSpace, destinationSpace, hints, wanted.flags, wanted.channels,
                            from, destination});
        if (entries_.count() > capacity_)
            entries_.dropOldest();
    } catch (const std::bad_alloc&) {
        // Converted all the same.
    }
    return true;
}
