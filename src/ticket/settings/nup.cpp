/*
 * Turns a feature that puts several pages on a sheet side into a page count and two choices, and
 * builds that feature again. The count is an integer below the first option, while direction and
 * borders are features nested in the outer one. Those two are read, copied and written by ptChoice
 * from the tables here, and one that is absent falls back to RightBottom or to no borders.
 */
#include "ticket/settings/nup.h"

#include "ticket/ticket.h"

namespace {

// The position of a name is its code, so the order must stay that of ptPresentationDirection:
// LeftTop is at 6, as is ptLeftTop.
constexpr ptWord directionNames[] = {
    ptKeyword(u"RightBottom"), ptKeyword(u"BottomRight"), ptKeyword(u"LeftBottom"),
    ptKeyword(u"BottomLeft"),  ptKeyword(u"RightTop"),    ptKeyword(u"TopRight"),
    ptKeyword(u"LeftTop"),     ptKeyword(u"TopLeft"),
};
const ptOptions directionOptions{.names = directionNames};
constexpr ptWord directionName = ptKeyword(u"PresentationDirection");

constexpr ptWord borderNames[] = {ptPrivate(u"On"), ptPrivate(u"Off"), ptPrivate(u"Grid"),
                                  ptPrivate(u"Corner")};
// Sets of border codes as bits: Off is 1, so drawn is every bit except 1 << 1, and Corner is 3, so
// corner is 1 << 3, or 8.
constexpr uint32_t drawn = ~(1u << ptBordersOff), corner = 1u << ptBordersCorner;
// The rows stand in the order of ptNUp::Parameter. BorderLength is read with Corner alone, but is
// written with each drawn style while the setting holds it.
constexpr ptOptionParameter borderParameters[] = {
    {.name = ptPrivate(u"BorderWidth"), .read = drawn, .required = drawn, .written = drawn},
    {.name = ptPrivate(u"BorderLength"), .read = corner, .required = corner, .written = drawn},
    {.name = ptPrivate(u"BorderDashLength"), .read = drawn, .written = drawn},
};
const ptOptions borderOptions{
    .names = borderNames, .parameters = borderParameters, .foreign = ptMalformed};
constexpr ptWord bordersName = ptPrivate(u"NUpBorders");

constexpr ptWord pagesName = ptKeyword(u"PagesPerSheet");

}  // namespace

ptNUp::ptNUp(uint32_t id, const ptNode& feature)
    : ptElement(id),
      pagesPerSheet_(ptIntegerOf(ptFirstOption(feature), pagesName)),
      direction_(directionOptions, feature, directionName, ptRightBottom),
      borders_(borderOptions, feature, bordersName, ptBordersOff) {}

ptNUp::ptNUp(uint32_t id, const ptNUp& source, ptTicket& owner)
    : ptElement(id),
      pagesPerSheet_(source.pagesPerSheet_),
      direction_(source.direction_, owner),
      borders_(source.borders_, owner) {}

const ptNUp* ptNUp::of(const ptTicket& ticket) noexcept {
    if (const ptNUp* nUp = ticket.get<ptJobNUp>())
        return nUp;
    return ticket.get<ptDocumentNUp>();
}

// The parameters get 0 through the ticket's own objects, so whatever else refers to them sees it
// too. The code then keeps buildNode from writing the borders.
void ptNUp::disableBorders() {
    for (uint32_t i = 0; i < std::size(borderParameters); ++i)
        if (borders_.parameter(i))
            borders_.parameter(i)->setValue(0);
    borders_.code = ptBordersOff;
}

ptNode::Owner ptNUp::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, name().in(names));
    ptNode& option = ptAdd(*node, ptKindOption);
    ptAddValue(ptAdd(option, ptKindScoredProperty, pagesName.in(names)), pagesPerSheet_);
    node->appendChild(direction_.buildFeature(directionName, names));
    // Off is written as no feature at all, which the constructor reads back as ptBordersOff.
    if (borders_.code != ptBordersOff)
        node->appendChild(borders_.buildFeature(bordersName, names));
    return node;
}
