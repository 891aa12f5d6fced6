// Children are numbered before any of them leaves. Those that come back for a band are in the order
// of these numbers, and so are those that the parent still has: one walk merges the two.

#include "markup/band_queue.h"

#include <algorithm>

xamlBandQueue::xamlBandQueue(xamlParent& page, int32_t top, int32_t rows) : top_(top), rows_(rows) {
    takeFrom(page, top);
}

// `ownBand`: the top of the first band that sees the parent.
void xamlBandQueue::takeFrom(xamlParent& parent, int64_t ownBand) {
    parent.featureBits();                               // cached from now on
    xamlVector<std::pair<xamlParent*, int64_t>> inner;  // later, so that siblings stay together
    uint32_t place = 0;
    for (xamlElement *child = parent.firstChild(), *next; child; child = next) {
        next = child->nextSibling();
        cmnMeter::charge(cmnCost::skip);
        child->place_ = place++;
        const int64_t below = cmnRectRoundOut(child->deviceBounds()).y0 - top_;
        const int64_t band = std::max(top_ + below / rows_ * rows_, ownBand);
        if (child->firstChild())
            inner.emplace_back(static_cast<xamlParent*>(child), band);
        if (band > ownBand)
            waiting_[band].push_back({cmnRef<xamlParent>::share(&parent), child->unlink()});
    }
    for (const auto& [child, band] : inner)
        takeFrom(*child, band);
}

void xamlBandQueue::admit(int32_t bottom) {
    for (auto band = waiting_.begin(); band != waiting_.end() && band->first < bottom;
         band = waiting_.erase(band)) {
        const xamlParent* parent = nullptr;
        xamlElement* behind = nullptr;
        for (Waiting& each : band->second) {
            if (each.parent.get() != parent) {
                parent = each.parent.get();
                behind = parent->firstChild();
            }
            while (behind && behind->place_ < each.element->place_)
                behind = behind->nextSibling();
            if (behind)
                each.parent->insertChildBefore(*behind, std::move(each.element));
            else
                each.parent->appendChild(std::move(each.element));
        }
    }
}
