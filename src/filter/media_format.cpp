// A sheet's size travels in 1/1000 inch, upright unless the device asks otherwise; the device
// answers how the sheet lies when it is printed, and in which pixels. Sizes come from documents and
// answers from device modules: nothing of either is used unchecked.

#include "filter/media_format.h"

#include <algorithm>
#include <cstring>

#include "bitmap/output.h"
#include "config/config.h"
#include "foundation/numbers.h"
#include "foundation/transcode.h"
#include "platform/system.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/media.h"
#include "ticket/settings/page_image.h"
#include "ticket/ticket.h"
#include "xps/page.h"

namespace {

constexpr float kInch = 0.010416667f;  // of 1/96
constexpr uint32_t kNoBin = 7;

// UTF-8, as many whole characters as fit.
void putMediaType(std::u16string_view text, char (&out)[32]) {
    uint32_t in = static_cast<uint32_t>(std::min<size_t>(text.size(), sizeof out) * 2);
    uint32_t room = sizeof out - 1;
    cmnUtf16ToUtf8(&in, text.data(), &room, out);
    out[room] = 0;
}

std::u16string_view mediaTypeOf(const ptTicket* ticket) {
    const ptMediaType* const type = ticket ? ticket->get<ptPageMediaType>() : nullptr;
    if (!type)
        return u"Plain";
    if (type->selectionString())
        return type->selectionString()->view();
    const std::u16string_view option = type->optionName(ticket->names()).text;
    return option.empty() ? u"Plain" : option;
}

bool isValid(const IMO_FORMATPLANE& plane) {
    constexpr uint16_t depths[] = {0, 1, 2, 3, 4, 8, 16, 24, 32, 48};
    return std::find(std::begin(depths), std::end(depths), plane.bitsPerPixel) !=
               std::end(depths) &&
           plane.resolution[0] >= 0 && plane.resolution[1] >= 0;
}

// A plane may be left out, with 0 bits, but not all of them.
bool isValid(const IMO_FORMAT& format, bool takes16Bit) {
    if (format.bitsPerPixel < 1 || format.bitsPerPixel > 48 || format.planeCount < 1 ||
        format.planeCount > IMO_PLANES_MAX || (format.flags & IMO_FORMAT_16BIT && !takes16Bit))
        return false;
    const auto *const begin = format.planes, *const end = begin + format.planeCount;
    return std::all_of(begin, end, [](const auto& plane) { return isValid(plane); }) &&
           std::any_of(begin, end, [](const auto& plane) { return plane.bitsPerPixel != 0; });
}

pntFormat_t formatOf(const IMO_FORMAT& format, const pntMedia& media, uint32_t id,
                     uint32_t deviceSpace) {
    pntFormat_t out;
    out.id = id;
    out.colorSpace = format.flags & (IMO_FORMAT_SRGB | IMO_FORMAT_SBGR) ? pntSpaceSrgb
                     : format.flags & IMO_FORMAT_SGRAY                  ? pntSpaceSgray
                                                                        : deviceSpace;
    out.xRes = media.xRes;
    out.yRes = media.yRes;
    return out;
}

// Colours of light have white at the top also where the device doesn't say so.
bool isWhiteHigh(const IMO_FORMAT& format) {
    return format.flags &
           (IMO_FORMAT_WHITE_HI | IMO_FORMAT_SRGB | IMO_FORMAT_SBGR | IMO_FORMAT_SGRAY);
}

// Whole pixels, in which colours are computed.
pntFormat_t compositeOf(const IMO_FORMAT& format, const pntMedia& media, uint32_t id,
                        uint32_t deviceSpace) {
    pntFormat_t out = formatOf(format, media, id, deviceSpace);
    out.planeCount = 1;
    pntPlaneFormat_t& plane = out.planes[0];
    const uint32_t sampleBits = format.flags & IMO_FORMAT_16BIT ? 16 : 8;
    plane.bits = static_cast<uint16_t>(format.bitsPerPixel);
    plane.channels = static_cast<uint8_t>(std::max(format.bitsPerPixel / sampleBits, 1u));
    plane.flags = isWhiteHigh(format) ? pntPlaneWhiteOnes : pntPlaneBlackOnes;
    if (format.flags & IMO_FORMAT_SBGR)
        plane.flags |= pntPlaneReversed;
    plane.xRes = media.xRes;
    plane.yRes = media.yRes;
    return out;
}

// The planes that the device takes.
pntFormat_t planesOf(const IMO_FORMAT& format, const pntMedia& media, uint32_t id,
                     uint32_t deviceSpace) {
    pntFormat_t out = formatOf(format, media, id, deviceSpace);
    out.planeCount = format.planeCount;
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const IMO_FORMATPLANE& from = format.planes[i];
        pntPlaneFormat_t& plane = out.planes[i];
        const bool isWhole = format.planeCount == 1 && from.bitsPerPixel == format.bitsPerPixel;
        if (isWhole) {  // the plane has the device's whole pixels
            plane = compositeOf(format, media, id, deviceSpace).planes[0];
        } else {
            plane.bits = from.bitsPerPixel;
            plane.channels = 1;
        }
        const bool whiteHigh = from.flags & IMO_FORMAT_PLANE_WHITE_HI || isWhiteHigh(format);
        plane.flags &= ~(pntPlaneWhiteOnes | pntPlaneBlackOnes);
        plane.flags |= from.flags & IMO_FORMAT_PLANE_BLACK_HI || !whiteHigh ? pntPlaneBlackOnes
                                                                            : pntPlaneWhiteOnes;
        const bool hasOwn = from.resolution[0] != 0 && from.resolution[1] != 0;
        plane.xRes = hasOwn ? static_cast<uint32_t>(from.resolution[0]) : media.xRes;
        plane.yRes = hasOwn ? static_cast<uint32_t>(from.resolution[1]) : media.yRes;
        if (plane.xRes != media.xRes || plane.yRes != media.yRes)
            out.flags |= pntFormatMixedRes;
    }
    return out;
}

cmnRectInt printableOf(const rovMediaQuery& query, const pntMedia& media, ptTicket* ticket,
                       cfgBase& configuration) {
    cmnRect area{0, 0, query.size.x, query.size.y};
    configuration.printableArea(query.size, query.orientation, &area, ticket, false,
                                static_cast<int32_t>(query.areaKind));
    const bool isWide = query.size.x > query.size.y;
    if (media.landscape != isWide && query.size.x != query.size.y)
        area = {area.y0, query.size.x - area.x1, area.y1, query.size.x - area.x0};
    const auto pixels = [](uint32_t resolution, float value) {
        return cmnRoundToInt(static_cast<float>(resolution) / 96.0f * value);
    };
    return {pixels(media.xRes, area.x0), pixels(media.yRes, area.y0), pixels(media.xRes, area.x1),
            pixels(media.yRes, area.y1)};
}

}  // namespace

int32_t rovThousandths(float length) {
    return cmnTruncToInt(length * 1000.0f * kInch);
}

rovMediaQuery rovMediaAsk(xpsPage& page, const ptTicket* ticket, const uint32_t (&resolution)[2],
                          bool oriented) {
    rovMediaQuery query;
    query.size = page.mediaSize(ticket, false);
    query.orientation = page.orientation(ticket);
    const auto* const borderless = ticket ? ticket->get<ptPageBorderless>() : nullptr;
    const bool isBorderless = borderless && borderless->code() != ptBordered;
    query.areaKind = page.has(xpsPageOverspray) ? cfgAreaOverspray
                     : isBorderless             ? cfgAreaBorderless
                                                : cfgAreaMargins;

    IMO_MEDIAINFO& info = query.info;
    int32_t width = rovThousandths(query.size.x);
    int32_t height = rovThousandths(query.size.y);
    if (query.orientation % 2 == 1)
        std::swap(width, height);
    if (!oriented && width > height)
        std::swap(width, height);
    info.mediaSize[0] = static_cast<uint32_t>(std::max(width, 0));
    info.mediaSize[1] = static_cast<uint32_t>(std::max(height, 0));

    std::copy(std::begin(resolution), std::end(resolution), info.resolution);
    if (const auto* const asked = ticket ? ticket->get<ptPageResolution>() : nullptr) {
        info.resolution[0] = static_cast<uint32_t>(std::max(asked->x(), 0));
        info.resolution[1] = static_cast<uint32_t>(std::max(asked->y(), 0));
    }
    const ptDuplex* const duplex = ticket ? ptDuplex::of(*ticket) : nullptr;
    if (duplex && duplex->code() <= IMO_DUPLEX_LONG)
        info.duplex = duplex->code();
    putMediaType(mediaTypeOf(ticket), info.mediaType);
    const ptInputBin* const bin = ticket ? ptInputBin::of(*ticket) : nullptr;
    info.inputBin = bin ? static_cast<uint32_t>(bin->selectionIndex().value_or(kNoBin)) : kNoBin;
    return query;
}

IMO_MEDIAFORMAT rovMediaBuiltIn(const IMO_MEDIAINFO& info) {
    IMO_MEDIAFORMAT answer{};
    answer.orientation = 1;
    answer.inputBin = static_cast<uint16_t>(info.inputBin);
    answer.flags = IMO_MEDIA_FORMAT_COLOR;
    std::copy(std::begin(info.resolution), std::end(info.resolution), answer.resolution);
    IMO_FORMAT& format = answer.colorFormat;
    format.id = 1;
    format.flags = IMO_FORMAT_SBGR;
    format.bitsPerPixel = 24;
    format.planeCount = 1;
    format.planes[0].flags = IMO_FORMAT_PLANE_WHITE_HI;
    format.planes[0].bitsPerPixel = 24;
    return answer;
}

bool rovMediaAccept(const rovMediaQuery& query, const IMO_MEDIAFORMAT& answer, ptTicket* ticket,
                    cfgBase& configuration, bool takes16Bit, pntMedia& media) {
    const bool hasColor = answer.flags & IMO_MEDIA_FORMAT_COLOR;
    const bool hasGray = answer.flags & IMO_MEDIA_FORMAT_GRAY;
    if ((!hasColor && !hasGray) || (hasColor && !isValid(answer.colorFormat, takes16Bit)) ||
        (hasGray && !isValid(answer.grayFormat, takes16Bit)))
        return false;

    pntMedia next;
    next.xRes = answer.resolution[0];
    next.yRes = answer.resolution[1];
    auto width = static_cast<int32_t>(query.info.mediaSize[0]);
    auto height = static_cast<int32_t>(query.info.mediaSize[1]);
    next.landscape = answer.orientation == 2 || (answer.orientation != 1 && width > height);
    if (next.landscape != (width > height))
        std::swap(width, height);
    if (next.xRes > INT32_MAX || next.yRes > INT32_MAX)
        return false;
    next.width = MulDiv(width, static_cast<int32_t>(next.xRes), 1000);
    next.height = MulDiv(height, static_cast<int32_t>(next.yRes), 1000);
    if (next.width < 1 || next.height < 1)
        return false;
    next.printable = printableOf(query, next, ticket, configuration);

    next.duplex = query.info.duplex;
    next.mirrored = answer.flags & IMO_MEDIA_MIRRORED;
    next.rotate180 = answer.flags & IMO_MEDIA_ROTATE180;
    next.rotateArea = answer.flags & IMO_MEDIA_ROTATE_AREA;
    next.backSideFlip = answer.sheetFlag != 0;
    next.inputBin = answer.inputBin;
    std::memcpy(next.mediaType, query.info.mediaType, sizeof next.mediaType);

    if (hasColor) {
        next.colorDevice =
            compositeOf(answer.colorFormat, next, pntFormatDeviceColor, pntSpaceDevice);
        next.colorBand = planesOf(answer.colorFormat, next, pntFormatBandColor, pntSpaceDevice);
    }
    if (hasGray) {
        next.grayDevice =
            compositeOf(answer.grayFormat, next, pntFormatDeviceGray, pntSpaceDeviceGray);
        next.grayBand = planesOf(answer.grayFormat, next, pntFormatBandGray, pntSpaceDeviceGray);
    }
    if (!hasGray) {
        next.grayDevice = next.colorDevice;
        next.grayBand = next.colorBand;
    }
    if (!hasColor) {
        next.colorDevice = next.grayDevice;
        next.colorBand = next.grayBand;
    }
    media = next;
    return true;
}
