/*
 * Describes binding features by a table of option names and parameters, from which the base class
 * reads them. The code here picks the binding of a ticket that counts, switches bindings off by
 * writing into the ticket's parameters, and moves in the printable area at the bound edge.
 */
#include "ticket/settings/binding.h"

#include "config/config.h"
#include "ticket/ticket.h"

// In the order of ptBindingOption, whose ranges isBind and isEdgeBinding test.
static constexpr ptWord names[] = {
    ptKeyword(u"None"),
    ptKeyword(u"Bale"),
    ptKeyword(u"BindBottom"),
    ptKeyword(u"BindLeft"),
    ptKeyword(u"BindRight"),
    ptKeyword(u"BindTop"),
    ptKeyword(u"Booklet"),
    ptKeyword(u"EdgeStitchBottom"),
    ptKeyword(u"EdgeStitchLeft"),
    ptKeyword(u"EdgeStitchRight"),
    ptKeyword(u"EdgeStitchTop"),
    ptKeyword(u"Fold"),
    ptKeyword(u"JogOffset"),
    ptKeyword(u"Trim"),
    ptPrivate(u"JapaneseBooklet"),
};
// Bit n stands for option n; only bit 0, None, is clear.
static constexpr uint32_t allButNone = ~1u;
static constexpr ptOptionParameter parameters[] = {
    {.name = ptKeyword(u"BindingGutter"), .read = allButNone, .written = allButNone},
    {.name = ptPrivate(u"SignaturePages"), .read = allButNone, .written = allButNone},
};
static const ptOptions options{.names = names, .parameters = parameters};

ptBinding::ptBinding(uint32_t id, const ptNode& feature) : ptOptionSetting(options, id, feature) {}

const ptBinding* ptBinding::of(const ptTicket& ticket) noexcept {
    if (const ptBinding* binding = ticket.get<ptDocumentBinding>())
        return binding;
    return ticket.get<ptJobBinding>();
}

void ptBinding::disableGutter() {
    // Changes the parameter itself, so whatever else refers to it reads 0 too.
    if (parameter(Gutter))
        parameter(Gutter)->setValue(0);
}

void ptBinding::disable() {
    disableGutter();
    if (parameter(SignaturePages))
        parameter(SignaturePages)->setValue(1);
    setCode(ptBindNone);
}

cmnRect ptBinding::applyGutter(cfgBase& configuration, ptTicket* ticket, const cmnVec2& pageSize,
                               uint32_t orientation, bool backSide, bool borderless) const {
    cmnRect area;
    configuration.printableArea(pageSize, orientation, &area, ticket, true,
                                borderless ? cfgAreaBorderless : cfgAreaMargins);
    const float millimetres = static_cast<float>(gutter()) * 0.001f;
    // 25400 micrometres are 25.4 mm, one inch, and give a shift of 96.
    const float shift = static_cast<float>(millimetres * (1 / 25.4) * 96.0);
    const auto isAt = [&](uint32_t front, uint32_t back) {
        return code() == (backSide ? back : front);
    };
    // On a back side BindLeft fails this test, which then looks for BindRight, and meets the
    // third: x1 moves in, not x0. Stitched edges, booklets and the other options leave the area as
    // it is.
    if (isAt(ptBindLeft, ptBindRight))
        area.x0 += shift;
    else if (isAt(ptBindTop, ptBindBottom))
        area.y0 += shift;
    else if (isAt(ptBindRight, ptBindLeft))
        area.x1 -= shift;
    else if (isAt(ptBindBottom, ptBindTop))
        area.y1 -= shift;
    return area;
}
