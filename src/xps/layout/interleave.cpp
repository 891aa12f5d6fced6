/*
 * Adds a further sheet for each one that passes, except for covers. It is either a blank one
 * behind the sheet or a copy ahead of it.
 */
#include "xps/layout/interleave.h"

#include "ticket/settings/interleaves.h"

// A copy keeps the size of its page.
xpsLayoutInterleave::xpsLayoutInterleave(xpsLayoutDocument& document)
    : xpsLayout(document),
      duplicates_(document.interleaves->code() == ptDuplicateInterleaves),
      tickets_(document.interleaves->media(), !duplicates_) {}

bool xpsLayoutInterleave::sheet(xpsSheet sheet) {
    if (sheet.front->has(xpsPageFrontCover | xpsPageBackCover))
        return pass(std::move(sheet));
    if (!duplicates_) {
        // Made before the sheet is passed, since it needs the front page.
        xpsSheet blank =
            createBlankSheet(*sheet.front, *tickets_.get(*sheet.front), xpsPageInterleaf);
        return pass(std::move(sheet)) && pass(std::move(blank));
    }
    const auto copy = [this](const xpsPage& side) {
        auto made = cmnRef<xpsPage>::share(side.clone());
        made->setTicket(tickets_.get(side).get());
        made->set(xpsPageInterleaf);
        return made;
    };
    // The copies are complete before the original is moved on. A sheet without a back gets a copy
    // without one.
    return pass({copy(*sheet.front), sheet.back ? copy(*sheet.back) : nullptr}) &&
           pass(std::move(sheet));
}
