/*
 * Reads and writes the scaling of a page: an option with its parameters, and an alignment feature
 * nested beside it. The tables tell the shared option code which parameters an option reads, must
 * have and writes. Their order matters, since the enums of scaling.h are positions in them.
 */
#include "ticket/settings/scaling.h"

namespace {

constexpr ptWord optionNames[] = {
    ptKeyword(u"None"),
    ptKeyword(u"Custom"),
    ptKeyword(u"CustomSquare"),
    ptKeyword(u"FitApplicationBleedSizeToPageImageableSize"),
    ptKeyword(u"FitApplicationContentSizeToPageImageableSize"),
    ptKeyword(u"FitApplicationMediaSizeToPageImageableSize"),
    ptKeyword(u"FitApplicationMediaSizeToPageMediaSize"),
    ptPrivate(u"FitApplicationImageableSizeToPageImageableSize"),
};
// One bit for each option code: custom is 2 and square is 4.
constexpr uint32_t custom = 1u << ptScaleCustom, square = 1u << ptScaleCustomSquare, any = ~0u;

// In the order of ptScaling::Parameter. An offset may be absent, a scale may not: Custom with a
// ScaleWidth but no ScaleHeight is malformed.
constexpr ptOptionParameter parameters[] = {
    {.name = ptKeyword(u"OffsetWidth"), .read = custom | square, .written = any},
    {.name = ptKeyword(u"OffsetHeight"), .read = custom | square, .written = any},
    {.name = ptKeyword(u"ScaleWidth"), .read = custom, .required = custom, .written = custom},
    {.name = ptKeyword(u"ScaleHeight"), .read = custom, .required = custom, .written = custom},
    {.name = ptKeyword(u"Scale"), .read = square, .required = square, .written = square},
};
const ptOptions options{.names = optionNames, .parameters = parameters};

constexpr ptWord alignmentNames[] = {
    ptKeyword(u"BottomCenter"), ptKeyword(u"BottomLeft"), ptKeyword(u"BottomRight"),
    ptKeyword(u"Center"),       ptKeyword(u"LeftCenter"), ptKeyword(u"RightCenter"),
    ptKeyword(u"TopCenter"),    ptKeyword(u"TopLeft"),    ptKeyword(u"TopRight"),
};
const ptOptions alignmentOptions{.names = alignmentNames};
constexpr ptWord alignmentName = ptKeyword(u"ScaleOffsetAlignment");

}  // namespace

// A ticket that names no alignment gets TopLeft.
ptScaling::ptScaling(uint32_t id, const ptNode& feature)
    : ptOptionSetting(options, id, feature),
      alignment_(alignmentOptions, feature, alignmentName, ptAlignTopLeft) {}

int32_t ptScaling::scaleWidth() const noexcept {
    return parameter(code() == ptScaleCustomSquare ? Scale : ScaleWidth).integer();
}

int32_t ptScaling::scaleHeight() const noexcept {
    return parameter(code() == ptScaleCustomSquare ? Scale : ScaleHeight).integer();
}

// Offsets are written with any option, None too, so they are set to zero along with the scales. A
// parameter that the ticket did not give is skipped.
void ptScaling::disable() {
    for (uint32_t i = 0; i < std::size(parameters); ++i)
        if (parameter(i))
            parameter(i)->setValue(0);
    setCode(ptScaleNone);
}

ptNode::Owner ptScaling::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptOptionSetting::buildNode(names);
    node->appendChild(alignment_.buildFeature(alignmentName, names));
    return node;
}
