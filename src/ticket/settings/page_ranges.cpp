// The ranges come as text, in the feature itself or in a parameter. Pages are looked up in a sorted
// list; what is written back is the text in its own order.
#include "ticket/settings/page_ranges.h"

#include <algorithm>

#include "foundation/failure.h"
#include "foundation/parse.h"
#include "ticket/ticket.h"

namespace {

// In the order of ptRangesSelection. The constructor also relies on the two selections that need a
// list coming last.
constexpr ptWord selectionNames[] = {ptPrivate(u"OddPages"), ptPrivate(u"EvenPages"),
                                     ptPrivate(u"SpecifiedPages"), ptPrivate(u"NotSpecifiedPages")};
const ptOptions selections{.names = selectionNames};

constexpr ptWord stageNames[] = {ptPrivate(u"ApplicationPage"), ptPrivate(u"PrinterImpression")};
const ptOptions stages{.names = stageNames};

constexpr ptWord stageName = ptPrivate(u"Stage"), pagesName = ptPrivate(u"Pages");

constexpr char parseLocation[] = "ptDocumentPageRanges::parseRanges";

// Takes a page number and the white space around it off the text.
uint32_t takeNumber(std::u16string_view& text, const char* message) {
    text = cmnTrim(text);
    size_t used;
    const uint32_t number = parseU32(text, 0, &used);
    // Text without a number at its start is refused. So is UINT32_MAX, which keeps last + 1 in
    // sorted() from wrapping to 0.
    if (!used || number == UINT32_MAX)
        throw cmnException(parseLocation, message, xmlExcerpt(text));
    text = cmnTrim(text.substr(used));
    return number;
}

// Sorted, with ranges that touch joined. A range that ends before it begins holds no page, but a
// list of such ranges is not an empty list, which would hold every page.
ptPageRanges::Ranges sorted(ptPageRanges::Ranges ranges) {
    using Range = ptPageRanges::Range;
    const bool given = !ranges.empty();
    std::erase_if(ranges, [](const Range& range) { return range.last < range.first; });
    std::sort(ranges.begin(), ranges.end(),
              [](const Range& a, const Range& b) { return a.first < b.first; });
    ptPageRanges::Ranges joined;
    for (const Range& range : ranges) {
        // The + 1 joins neighbours: 1-3 and 4-5 become 1-5, as 4 <= 3 + 1, while 8 then starts a
        // range of its own. The maximum keeps the end of a range that encloses the next, as with
        // 1-9 and 2-3.
        if (!joined.empty() && range.first <= joined.back().last + 1)
            joined.back().last = std::max(joined.back().last, range.last);
        else
            joined.push_back(range);
    }
    // For "5-3" alone nothing is left, and {1, 0} takes its place: it makes the list non-empty,
    // yet no page is both at least 1 and at most 0.
    if (given && joined.empty())
        joined.push_back({1, 0});
    return joined;
}

// Works on the ranges before they are sorted, so order, overlaps and backward ranges survive and
// only the spacing is lost: "1-3, 7" becomes "1-3,7".
cmnString textOf(const ptPageRanges::Ranges& ranges) {
    cmnString text;
    for (const ptPageRanges::Range& range : ranges) {
        if (!text.empty())
            text.appendChar(u',');
        text.appendUnsigned(range.first);
        if (range.last != range.first) {
            text.appendChar(u'-');
            text.appendUnsigned(range.last);
        }
    }
    return text;
}

}  // namespace

// Each turn takes one number or a pair, and takeNumber has already removed the white space, so a
// dash or comma is at the very front. For "1-3, 7" the first turn gives {1, 3} and drops the
// comma, and the second gives {7, 7} and ends. A comma must be followed by a number, so "1,"
// throws.
ptPageRanges::Ranges ptPageRanges::parseRanges(std::u16string_view text) {
    Ranges ranges;
    for (;;) {
        const uint32_t first = takeNumber(text, "Invalid page number; src: %ls");
        uint32_t last = first;
        if (text.starts_with(u'-')) {
            text.remove_prefix(1);
            last = takeNumber(text, "Invalid ending page number; src: %ls");
        }
        ranges.push_back({first, last});
        if (text.empty())
            return ranges;
        if (text[0] != u',')
            throw cmnException(parseLocation, "Invalid character encountered; src: %ls",
                               xmlExcerpt(text));
        text.remove_prefix(1);
    }
}

// The initialiser of selection_ reads isParameter_, which must therefore stay declared before it.
// A parameter has no option to read and counts as SpecifiedPages.
ptPageRanges::ptPageRanges(uint32_t id, ptNode& entry, ptTicket& ticket)
    : ptElement(id),
      isParameter_(entry.kind() == ptKindParameterInit),
      selection_(isParameter_ ? ptChoice(selections, ptRangesSpecifiedPages)
                              : ptChoice(selections, entry)),
      stage_(stages, entry, stageName, ptApplicationPage) {
    const ptNode* holder = &entry;
    if (isParameter_) {
        parameter_ = ptParameterUse(&static_cast<ptParameterInit&>(entry));
    } else {
        holder = ptFirstOption(entry).findChild(ptKindScoredProperty, pagesName);
        // Odd and even pages can do without a list, and then apply to the whole document. The
        // other two selections mean nothing without one.
        if (!holder && selection() >= ptRangesSpecifiedPages)
            throw ptException(ptMalformed);
        if (holder && holder->firstParameterRef())
            parameter_ = ptParameterUse(&ptParameterOf(*holder, ptString));
    }
    Ranges ranges;
    if (holder) {
        const ptValue* value = parameter_ ? parameter_->valueChild() : holder->valueChild();
        if (!value || !value->string())
            throw ptException(ptMalformed);
        // The length is charged to the ticket before the parsing, which takes work in proportion
        // to it.
        ticket.spend(value->string()->size());
        ranges = parseRanges(*value->string());
        // With a parameter the text stays there alone, and buildNode writes a reference to it
        // instead.
        if (!parameter_)
            text_ = textOf(ranges);
    }
    ranges_ = ptShare(sorted(std::move(ranges)));
}

// Copies can share ranges_ because the list is never changed in place; deviceReset puts a new one
// there for its own setting.
ptPageRanges::ptPageRanges(uint32_t id, const ptPageRanges& source, ptTicket& owner)
    : ptElement(id),
      isParameter_(source.isParameter_),
      selection_(source.selection_, owner),
      stage_(source.stage_, owner),
      parameter_(owner.use(source.parameter_)),
      text_(source.text_),
      ranges_(source.ranges_) {}

bool ptPageRanges::pageTest(uint32_t page) const noexcept {
    // Finds the first range that begins after the page. As the ranges are sorted and apart, only
    // the one before it can hold the page: with 1-5 and 8, page 7 finds 8, and 7 <= 5 fails.
    const auto behind =
        std::upper_bound(ranges_->begin(), ranges_->end(), page,
                         [](uint32_t number, const Range& range) { return number < range.first; });
    // An empty list holds every page, so NotSpecifiedPages with an empty list selects none.
    const bool inRange =
        ranges_->empty() || (behind != ranges_->begin() && page <= std::prev(behind)->last);
    switch (selection()) {
        case ptRangesOddPages:
            return inRange && page % 2 == 1;
        case ptRangesEvenPages:
            return inRange && page % 2 == 0;
        case ptRangesNotSpecifiedPages:
            return !inRange;
        default:
            return inRange;
    }
}

void ptPageRanges::deviceReset() {
    if (parameter_)
        parameter_->setValue(cmnString());
    ranges_ = ptShare(Ranges());
    text_.clear();
    // From here on the setting is written as a feature, even if it came from a parameter, for
    // which buildNode returns null.
    isParameter_ = false;
    selection_.code = ptRangesSpecifiedPages;
    stage_.code = ptApplicationPage;
}

xmlName_t ptPageRanges::optionName(const xmlNamespaceTbl& names) const {
    return isParameter_ ? xmlName_t() : selection_.name(names);
}

ptNode::Owner ptPageRanges::buildNode(const xmlNamespaceTbl& names) const {
    if (isParameter_)
        return nullptr;
    ptNode::Owner node = selection_.buildFeature(name(), names);
    // The list kept for "5-3" isn't empty, so that text is still written.
    if (!ranges_->empty()) {
        // The first child is the option that buildFeature has just added. The stage goes below the
        // feature itself, where the constructor looks for it.
        ptNode& property =
            ptAdd(*node->children().front(), ptKindScoredProperty, pagesName.in(names));
        if (parameter_)
            ptAddReference(property, parameter_);
        else
            ptAddValue(property, text_);
    }
    node->appendChild(stage_.buildFeature(stageName, names));
    return node;
}
