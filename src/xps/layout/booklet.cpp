// A signature is a stack of sheets that are folded together; a book is one signature or several
// behind each other. Each sheet holds four pages: the outermost one the last and the first page of
// its signature on its front, the second and the last but one on its back, and so on inwards.
#include "xps/layout/booklet.h"

#include <algorithm>

#include "markup/elements/fixed_page.h"
#include "ticket/settings/binding.h"

namespace {

constexpr size_t pagesOfSheet = 4;
constexpr int32_t usualGutter = 800;  // micrometres

size_t wholeSheets(size_t pages) {
    return (pages + pagesOfSheet - 1) / pagesOfSheet * pagesOfSheet;
}

}  // namespace

xpsLayoutBooklet::xpsLayoutBooklet(xpsLayoutDocument& document)
    : xpsLayoutNUp(document, styleOf(document)) {}

xpsLayoutNUp::Style xpsLayoutBooklet::styleOf(const xpsLayoutDocument& document) {
    const int32_t gutter = document.booklet->gutter();
    return {
        .pages = 2, .gap = xpsFromMicrometres(gutter ? gutter : usualGutter), .singleLayout = true};
}

bool xpsLayoutBooklet::sheet(xpsSheet sheet) {
    queue_.push_back(std::move(sheet.front));
    return true;
}

bool xpsLayoutBooklet::flush() {
    pad();
    const size_t count = queue_.size();
    const int32_t asked = document_.booklet->signaturePages();
    const size_t signature = asked > 0 ? wholeSheets(static_cast<size_t>(asked)) : count;
    for (size_t begin = 0; begin < count; begin += signature) {
        const size_t end = std::min(begin + signature, count);
        for (size_t first = begin, last = end - 1; first < last; first += 2, last -= 2)
            if (!placePair(last, first) || !placePair(first + 1, last - 1))
                return false;
    }
    queue_.clear();
    return xpsLayoutNUp::flush();
}

// Both sides of a sheet belong to the same four pages, none of which decides what is a front.
bool xpsLayoutBooklet::passSide(cmnRef<xpsPage> side) {
    if (side->ticket())
        side->setTicket(backTicket(*side->ticket()).get());
    if (!document_.duplex)
        return pass({std::move(side), nullptr});
    if (front_)
        return pass({std::move(front_), std::move(side)});
    front_ = std::move(side);
    return true;
}

// The very first page placed chooses the paper, and may be one of these: they are like the last
// one.
void xpsLayoutBooklet::pad() {
    while (queue_.size() % pagesOfSheet) {
        const xpsPage& last = *queue_.back();
        queue_.push_back(createBlank({last.root()->width, last.root()->height}, last.ticket()));
    }
}

bool xpsLayoutBooklet::placePair(size_t left, size_t right) {
    if (document_.booklet->code() == ptBindJapaneseBooklet)
        std::swap(left, right);
    return add(std::move(queue_[left])) && add(std::move(queue_[right]));
}
