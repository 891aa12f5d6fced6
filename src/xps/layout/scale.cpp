// Every kind of scaling takes a box of the page to a target on the sheet. The box is scaled, by the
// ticket's percentages or until it just fits; the room that is left in the target is shared out
// before and behind it as the alignment says.
#include "xps/layout/scale.h"

#include <algorithm>
#include <cmath>

#include "markup/elements/fixed_page.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/scaling.h"

namespace {

constexpr float unitsPerInch = 96;

// How much of the room goes to the left of the box and above it; by ptScaleAlignment.
constexpr struct {
    float left;
    float above;
    bool wholeUnits = false;  // the target's height is rounded outwards
} alignments[] = {{0.5f, 1}, {0, 1, true}, {1, 1}, {0.5f, 0.5f}, {0, 0.5f, true},
                  {1, 0.5f}, {0.5f, 0},    {0, 0}, {1, 0}};

cmnVec2 resolutionOf(const ptTicket& ticket) {
    const auto* setting = ticket.get<ptPageResolution>();
    const auto sound = [](int32_t dots) {
        return dots > 0 ? static_cast<float>(dots) : unitsPerInch;
    };
    return {sound(setting ? setting->x() : 0), sound(setting ? setting->y() : 0)};
}

float factorOf(int32_t percent) {
    return percent > 0 ? static_cast<float>(percent) * 0.01f : 1;
}

// What the options that fit something take of the page.
cmnRect boxOf(const xpsPage& page, uint32_t option, const cmnVec2& resolution) {
    const xamlFixedPage& root = *page.root();
    switch (option) {
        case ptFitBleedToImageable:
            return xpsLayoutScale::snapRect(root.bleedBox, resolution);
        case ptFitContentToImageable:
            return xpsLayoutScale::snapRect(root.contentBox, resolution);
        case ptFitImageableToImageable:
            return xpsLayoutScale::snapRect(page.printableArea(nullptr), resolution);
        default:
            return {0, 0, root.width, root.height};
    }
}

}  // namespace

cmnRect xpsLayoutScale::snapRect(const cmnRect& rect, const cmnVec2& resolution) {
    const auto snap = [](float edge, float dots) {
        const float pixels = edge * (dots * (1 / unitsPerInch));
        return static_cast<float>(cmnRoundToInt(pixels)) * (unitsPerInch / dots);
    };
    const cmnRect snapped{snap(rect.x0, resolution.x), snap(rect.y0, resolution.y),
                          snap(rect.x1, resolution.x), snap(rect.y1, resolution.y)};
    return xpsHasArea(rect) && xpsHasArea(snapped) ? snapped : cmnRectEmpty;
}

void xpsLayoutScale::change(xpsPage& side) {
    const cmnRef<ptTicket> ticket = ticketOf(side);
    if (xpsSelected<ptPageScaling>(ticket.get()))
        scale(side, *ticket);
}

cmnRect xpsLayoutScale::targetOf(const xpsPage& page, ptTicket& ticket) const {
    if (ticket.get<ptPageScaling>()->code() == ptFitMediaToMedia) {
        const cmnVec2 media = page.mediaSize(&ticket, true);
        return {0, 0, media.x, media.y};
    }
    // Where pages share a side, the gutter is left when they are put on it.
    const cmnRect area =
        document_.booklet || document_.nUp
            ? page.printableArea(&ticket)
            : areaBesideGutter(&ticket, page.mediaSize(&ticket, false), page.orientation(&ticket));
    const cmnVec2 resolution = resolutionOf(ticket);
    const cmnRect snapped = snapRect(area, resolution);
    return ticket.get<ptPageResolution>() ? cmnRectInflate(snapped, -unitsPerInch / resolution.x)
                                          : snapped;
}

void xpsLayoutScale::scale(xpsPage& page, ptTicket& ticket) const {
    const ptScaling& setting = *ticket.get<ptPageScaling>();
    const bool custom = setting.code() == ptScaleCustom || setting.code() == ptScaleCustomSquare;
    const cmnRect target = targetOf(page, ticket);
    const cmnRect box = custom ? target : boxOf(page, setting.code(), resolutionOf(ticket));
    if (!xpsHasArea(target) || !xpsHasArea(box))
        return;

    cmnVec2 factor, offset;
    if (custom) {
        factor = {factorOf(setting.scaleWidth()), factorOf(setting.scaleHeight())};
        offset = {xpsFromMicrometres(setting.offsetWidth()),
                  xpsFromMicrometres(setting.offsetHeight())};
    } else {
        factor.x = factor.y = std::min(cmnRectWidth(target) / cmnRectWidth(box),
                                       cmnRectHeight(target) / cmnRectHeight(box));
    }
    const auto& alignment = alignments[setting.alignment()];
    const float height = alignment.wholeUnits ? static_cast<float>(cmnRectPixelHeight(target))
                                              : cmnRectHeight(target);
    const cmnVec2 room{cmnRectWidth(target) - cmnRectWidth(box) * factor.x,
                       height - cmnRectHeight(box) * factor.y};
    page.contentsWrap({factor.x, 0, 0, factor.y,
                       offset.x - box.x0 * factor.x + room.x * alignment.left + target.x0,
                       offset.y - box.y0 * factor.y + room.y * alignment.above + target.y0},
                      nullptr);
    page.setSize(page.mediaSize(&ticket, true));
    page.set(xpsPageFitted, !custom && setting.code() != ptFitMediaToMedia);
}
