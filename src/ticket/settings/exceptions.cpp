#include "ticket/settings/exceptions.h"

#include <algorithm>

#include "foundation/parse.h"
#include "ticket/ticket.h"

namespace {

constexpr ptWord usageNames[] = {ptPrivate(u"SpecifiedPages"), ptPrivate(u"NotSpecifiedPages"),
                                 ptPrivate(u"OddPages"), ptPrivate(u"EvenPages")};
constexpr uint32_t listed = 1u << ptUseSpecifiedPages | 1u << ptUseNotSpecifiedPages;
enum UsageParameter { PageList };
constexpr ptOptionParameter usageParameters[] = {{.name = ptPrivate(u"Pages"),
                                                  .type = ptString,
                                                  .read = listed,
                                                  .required = listed,
                                                  .written = listed}};
const ptOptions usages{.names = usageNames, .parameters = usageParameters};
constexpr ptWord usageFeature = ptPrivate(u"ExceptionUsage");

constexpr ptWord placementNames[] = {ptPrivate(u"BeforeExceptionPages"),
                                     ptPrivate(u"AfterExceptionPages")};
const ptOptions placements{.names = placementNames};

const ptNode& usageOf(const ptNode& feature) {
    const ptNode* usage = feature.findChild(ptKindFeature, usageFeature);
    if (!usage)
        throw ptException(ptMalformed);
    return *usage;
}

void requireMedia(const ptSheetMedia& media) {
    if (!media.size && !media.type && !media.bin)
        throw ptException(ptMalformed);
}

}  // namespace

ptDocumentException::ptDocumentException(uint32_t id, const ptNode& feature, uint32_t number,
                                         ptTicket& ticket)
    : ptElement(id), number_(number), usage_(usages, usageOf(feature)) {
    const std::u16string_view text = usage_.parameter(PageList).string();
    ticket.spend(text.size());
    pages_ = ptShare(parsePages(text));
}

ptDocumentException::ptDocumentException(const ptDocumentException& source, ptTicket& owner)
    : ptElement(source.id),
      number_(source.number_),
      usage_(source.usage_, owner),
      pages_(source.pages_) {}

ptDocumentException::Pages ptDocumentException::parsePages(std::u16string_view text) {
    Pages pages;
    for (text = cmnTrim(text); !text.empty(); text = cmnTrim(text)) {
        size_t used;
        const uint32_t page = parseU32(text, 10, &used);
        if (!used || page == UINT32_MAX)
            throw ptException(ptMalformed);
        pages.push_back(page);
        text = cmnTrim(text.substr(used));
        if (text.starts_with(u','))
            text.remove_prefix(1);
    }
    std::sort(pages.begin(), pages.end());
    pages.erase(std::unique(pages.begin(), pages.end()), pages.end());
    return pages;
}

bool ptDocumentException::pageTest(uint32_t page) const noexcept {
    switch (usage()) {
        case ptUseOddPages:
            return page % 2 == 1;
        case ptUseEvenPages:
            return page % 2 == 0;
        default:
            return std::binary_search(pages_->begin(), pages_->end(), page) ==
                   (usage() == ptUseSpecifiedPages);
    }
}

ptNode::Owner ptDocumentException::buildNode(const xmlNamespaceTbl& names) const {
    cmnString numbered(name().text);
    numbered.appendUnsigned(number_);
    auto node = std::make_unique<ptNode>(ptKindFeature, xmlName_t{numbered, names.byId(name().ns)});
    node->appendChild(usage_.buildFeature(usageFeature, names));
    return node;
}

ptMediaException::ptMediaException(const ptNode& feature, uint32_t number, ptTicket& ticket)
    : ptDocumentException(ptIdMediaException, feature, number, ticket), media_(feature) {
    requireMedia(media_);
}

std::unique_ptr<ptElement> ptMediaException::clone(ptTicket& owner) const {
    return std::make_unique<ptMediaException>(*this, owner);
}

ptNode::Owner ptMediaException::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptDocumentException::buildNode(names);
    media_.build(*node, names);
    return node;
}

ptBlankException::ptBlankException(const ptNode& feature, uint32_t number, ptTicket& ticket)
    : ptDocumentException(ptIdBlankException, feature, number, ticket),
      placement_(placements, feature),
      media_(feature) {
    requireMedia(media_);
}

std::unique_ptr<ptElement> ptBlankException::clone(ptTicket& owner) const {
    return std::make_unique<ptBlankException>(*this, owner);
}

ptNode::Owner ptBlankException::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptDocumentException::buildNode(names);
    node->prependChild(std::make_unique<ptNode>(ptKindOption, placement_.name(names)));
    media_.build(*node, names);
    return node;
}
