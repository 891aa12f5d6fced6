// Resources are those of a device module's table or, without one, of this library. Where a type or
// name may be a number instead of a text, the number n stands for the text "#n".
#include "imaging/source.h"

#include <string>

#include "platform/path.h"
#include "platform/resources.h"

namespace {

std::u16string numberText(uint64_t number) {
    return platformWide("#" + std::to_string(number));
}

// The pointer's value is tested before anything is read through it: below 0x10000 it is a number,
// so 6 gives "#6" and null gives "#0". From there on it has to point to a terminated text, and
// `wide` decides the type of its characters.
std::u16string resourceText(const void* text, bool wide) {
    const uintptr_t number = reinterpret_cast<uintptr_t>(text);
    if (number < 0x10000)
        return numberText(number);
    return wide ? static_cast<const char16_t*>(text) : platformWide(static_cast<const char*>(text));
}

// `wide` is false for IMX_SOURCE_RESOURCE_ID, so a type given as text is then read as narrow
// characters, while the name comes from nameId and source.name isn't looked at.
bool findResource(const ImxSource& source, std::span<const uint8_t>& data) {
    const bool wide = source.kind == IMX_SOURCE_RESOURCE_WIDE;
    const std::u16string name = source.kind == IMX_SOURCE_RESOURCE_ID
                                    ? numberText(source.nameId)
                                    : resourceText(source.name, wide);
    static_assert(sizeof(platformResource) == sizeof(ImxResource));  // the same record
    return ImxResourceLoad(resourceText(source.type, wide), name, data,
                           static_cast<const platformResource*>(source.location)) == ERROR_SUCCESS;
}

}  // namespace

int32_t imxSourceData::open(const ImxSource& source) {
    // bytes_ may still view what file_ holds, so the two are reset together. If the file can't be
    // opened or the kind is unknown, bytes() is thus empty and doesn't show the previous source.
    file_.close();
    bytes_ = {};
    switch (source.kind) {
        case IMX_SOURCE_MEMORY:
            if (!source.location)
                return IMX_ERR_INVALIDPARAM;
            // A view of the caller's memory, not a copy; a size of 0 succeeds with no bytes.
            bytes_ = {static_cast<const uint8_t*>(source.location), source.size};
            return IMX_ERR_SUCCESS;
        case IMX_SOURCE_RESOURCE_ID:
        case IMX_SOURCE_RESOURCE:
        case IMX_SOURCE_RESOURCE_WIDE:
            return findResource(source, bytes_) ? IMX_ERR_SUCCESS : IMX_ERR_UNSPECIFIED;
        case IMX_SOURCE_FILE: {
            if (!source.location)
                return IMX_ERR_INVALIDPARAM;
            const platformError error =
                file_.open(platformWide(static_cast<const char*>(source.location)));
            if (error != ERROR_SUCCESS)
                return int32_t(error);
            bytes_ = {file_.data(), file_.size()};
            return IMX_ERR_SUCCESS;
        }
        case IMX_SOURCE_NONE:
            return IMX_ERR_SUCCESS;
        default:
            return IMX_ERR_UNSUPPORTED;
    }
}
