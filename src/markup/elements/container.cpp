#include "markup/elements/container.h"

#include "markup/draw_walker.h"

namespace {

void finish(xamlElement& element, xamlStDraw& walker) {
    if (walker.group) {
        for (xamlIterator at(element); at.current(); at.next())
            if (at.current()->isAnchored())
                walker.group->removeMember(*at.current());
    }
    element.unlink();
}

}  // namespace

void xamlDrawChildren(xamlParent& parent, const cmnRectInt& rect, xamlStDraw& walker,
                      pntBitmap* coverage, pntBitmap& target) {
    for (xamlElement *child = parent.firstChild(), *next; child; child = next) {
        next = child->nextSibling();
        const cmnRectInt part = cmnRectIntersectTo(cmnRectRoundOut(child->deviceBounds()), rect);
        cmnMeter::charge(cmnRectIsEmpty(part) ? cmnCost::skip : cmnCost::element);
        if (!cmnRectIsEmpty(part))
            child->draw(part, walker, coverage, target);
        if (walker.contentDepth == 0 && !cmnRectMeets(child->deviceBounds(), walker.remaining))
            finish(*child, walker);
    }
}

xamlUse<xamlResourceDictionary> xamlCloneDictionary(const xamlUse<xamlResourceDictionary>& from,
                                                    xamlStClone& walker) {
    if (!from || from->isShared())
        return from.again();
    return xamlClone(*from, walker);
}

void xamlCollectDictionary(const xamlUse<xamlResourceDictionary>& dictionary,
                           std::vector<opcPart*>& parts) {
    if (dictionary && dictionary->isShared() && dictionary->part()->addUse() < 2)
        parts.push_back(dictionary->part());
}
