// The module gets a list of all sides with their media and answers another list, whose entries name
// sides of the first. It may leave sides out, repeat them, ask for blank ones and change the media.
// Where it puts a side on the wrong face of a sheet, a blank one comes in between.

#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

#include "filter/device_output/output.h"
#include "filter/media_format.h"
#include "foundation/failure.h"
#include "ticket/settings/media.h"
#include "ticket/settings/sheet.h"
#include "xps/layout/stage.h"
#include "xps/package.h"

namespace {

// An event and an exception.
template <class... Args>
void refuse(const char* reason, const Args&... args) {
    // Callers rely on this call throwing: arrange() indexes with entry.index right after the check
    // that ends here, so a return would let a bad index through.
    cmnErrorLog::Add(cmnAboutStreams, cmnFailed, cmnRecordAndThrow, "rovOut::querySideOrder",
                     reason, args...);
}

using Entries = std::vector<IMO_SIDEENTRY>;

// A list as it stands in memory for the module.
class Record {
  public:
    // Rounds the byte size up to whole 32-bit words, so 10 bytes take 3 words and size() then says
    // 12. The words start as zero, which makes a record that the module left untouched read as an
    // empty list.
    explicit Record(size_t size) : words_((size + 3) / 4) {}
    Record(const Entries& entries, uint32_t sheets)
        : Record(sizeof(IMO_SIDEORDER) + entries.size() * sizeof(IMO_SIDEENTRY)) {
        const IMO_SIDEORDER head{static_cast<uint32_t>(entries.size()), sheets};
        std::memcpy(data(), &head, sizeof head);
        std::memcpy(data() + sizeof head, entries.data(), entries.size() * sizeof entries[0]);
    }

    uint8_t* data() { return reinterpret_cast<uint8_t*>(words_.data()); }
    uint32_t size() const { return static_cast<uint32_t>(words_.size() * 4); }
    // False when there are more entries than the record has room for.
    bool read(Entries& entries) {
        IMO_SIDEORDER head;
        std::memcpy(&head, data(), sizeof head);
        // The sum is done in 64 bits, so a huge entryCount cannot wrap round and pass. On false,
        // entries keeps what it held.
        if (sizeof head + uint64_t{head.entryCount} * sizeof(IMO_SIDEENTRY) > size())
            return false;
        entries.resize(head.entryCount);
        if (head.entryCount)
            std::memcpy(entries.data(), data() + sizeof head, head.entryCount * sizeof entries[0]);
        return true;
    }

  private:
    std::vector<uint32_t> words_;
};

// The view points into the entry, which must outlive it. Text that fills the array without a
// terminator is cut at the last byte instead of being read past the end.
std::string_view mediaTypeOf(const IMO_SIDEENTRY& entry) {
    return {entry.mediaType, strnlen(entry.mediaType, sizeof entry.mediaType - 1)};
}

// Side and index are left out on purpose: moving a side does not change its media. Bytes behind
// the end of the media type do not count either.
bool sameMedia(const IMO_SIDEENTRY& a, const IMO_SIDEENTRY& b) {
    return a.inputBin == b.inputBin && a.copies == b.copies && a.mediaSize[0] == b.mediaSize[0] &&
           a.mediaSize[1] == b.mediaSize[1] && mediaTypeOf(a) == mediaTypeOf(b);
}

// A ticket and the media that the module wants in it.
struct rovModTicketKey_t {
    uint32_t sequence;  // 0: no ticket
    uint16_t inputBin;
    uint32_t copies, width, height;
    // Views the text of an entry in the module's answer, so that list must stay in place and
    // unchanged while arrange() searches the map.
    std::string_view mediaType;

    auto operator<=>(const rovModTicketKey_t&) const = default;
};
using rovModTicketMap = std::map<rovModTicketKey_t, cmnRef<ptTicket>>;

// Used once, in this order: collect() fills entries_ and pages_ in step, the module answers
// entries(), and arrange() builds the new sheets in order_ and hands them out.
class SideOrder {
  public:
    // Without a job ticket the job counts as one-sided. The tickets of single pages have no say in
    // this.
    SideOrder(xpsPackage& package, ptTicket* ticket)
        : package_(package), ticket_(ticket), isTwoSided_(ticket && ticket->duplexGet()) {}

    // The list for the module. A blank back that only fills its sheet is left out: the module makes
    // the sheets.
    void collect(const xpsSheetQueue& sheets);
    const Entries& entries() const { return entries_; }
    xpsSheetQueue arrange(const Entries& answer);

  private:
    void collectSide(const cmnRef<xpsPage>& side, uint32_t face);
    cmnRef<ptTicket> ticketFor(const IMO_SIDEENTRY& entry, const xpsPage* page);
    // The state of the open sheet is read from order_ alone: its last sheet has a front and no
    // back yet. In a one-sided job this is false throughout, so every page starts a sheet.
    bool backIsNext() const { return isTwoSided_ && !order_.empty() && !order_.back().back; }
    void append(cmnRef<xpsPage> page);
    void appendBlank(const cmnVec2& size, ptTicket* ticket);
    // Needs backIsNext() to be true, as it reads the last sheet and append() must find the back
    // free. The blank takes its size and ticket from the front, so both faces ask for the same
    // media.
    void appendBack() {
        const xpsPage& front = *order_.back().front;
        appendBlank(front.mediaSize(front.ticket(), false), front.ticket());
    }

    xpsPackage& package_;
    ptTicket* const ticket_;
    const bool isTwoSided_;

    Entries entries_;
    std::vector<cmnRef<xpsPage>> pages_;  // of the entries

    xpsSheetQueue order_;
    rovModTicketMap changed_;
};

void SideOrder::collect(const xpsSheetQueue& sheets) {
    for (const auto& [front, back] : sheets) {
        collectSide(front, IMO_SIDE_FRONT);
        // A sheet with a printed front and a plain blank back gives one entry; a sheet that is
        // blank on both faces gives two. A blank back marked as a cover is listed too. The front
        // is used unchecked, so a sheet must have one.
        const bool isAsked = back && (!back->has(xpsPageBlank) || front->has(xpsPageBlank) ||
                                      back->has(xpsPageFrontCover | xpsPageBackCover));
        if (isAsked)
            collectSide(back, IMO_SIDE_BACK);
    }
}

void SideOrder::collectSide(const cmnRef<xpsPage>& side, uint32_t face) {
    xpsPage& page = *side;
    bool failed = false;
    const cmnRef<ptTicket> merged = ptTicket::merge(ticket_, page.ticket(), &failed);
    if (failed)
        refuse("Failed to merge print tickets; uri: %ls", page.name());

    const rovMediaQuery media = rovMediaAsk(page, merged.get(), {96, 96}, false);
    IMO_SIDEENTRY entry{};
    entry.side = face;
    // A negative size is raised to zero first, as the cast to unsigned would turn it into a huge
    // one.
    entry.mediaSize[0] = static_cast<uint32_t>(std::max(rovThousandths(media.size.x), 0));
    entry.mediaSize[1] = static_cast<uint32_t>(std::max(rovThousandths(media.size.y), 0));
    entry.inputBin = static_cast<uint16_t>(media.info.inputBin);
    entry.copies = merged ? merged->pageCopiesGet() : 1;
    std::copy(std::begin(media.info.mediaType), std::end(media.info.mediaType), entry.mediaType);
    // The position in entries_ is also that in pages_, because both lists grow together here. The
    // module names a side by this number, and arrange() finds the page with it.
    entry.index = static_cast<uint32_t>(entries_.size());
    entries_.push_back(entry);
    pages_.push_back(side);
}

// Equal changes to the same ticket share a ticket.
cmnRef<ptTicket> SideOrder::ticketFor(const IMO_SIDEENTRY& entry, const xpsPage* page) {
    // A blank side has no page and so no source ticket. All blanks with equal media share the key
    // with sequence 0.
    const ptTicket* const source = page ? page->ticket() : nullptr;
    // The lookup adds an empty reference for a new key. Holding on to it is fine, as a std::map
    // does not move its elements.
    cmnRef<ptTicket>& ticket =
        changed_[{source ? source->sequence() : 0, entry.inputBin, entry.copies, entry.mediaSize[0],
                  entry.mediaSize[1], mediaTypeOf(entry)}];
    if (ticket)
        return ticket;
    // Changes go into a copy, since other pages may still use the source with its old media.
    cmnRef<ptTicket> made = xpsTicketCache::copyOf(source, package_);
    const cmnString type(mediaTypeOf(entry));
    if (!made->pageMediaTypeSetValue(type.view()) || !made->pageInputBinSetValue(entry.inputBin) ||
        !made->pageMediaSizeSetValue(entry.mediaSize[0], entry.mediaSize[1]) ||
        !made->pageCopiesSet(entry.copies)) {
        refuse("Failed to change a print ticket; uri: %ls", made->name());
    }
    // Stored only after all the setters have succeeded, so a half-changed ticket is not found by a
    // later lookup.
    return ticket = std::move(made);
}

void SideOrder::append(cmnRef<xpsPage> page) {
    if (backIsNext())
        order_.back().back = std::move(page);
    else
        order_.push_back({std::move(page), nullptr});
}

void SideOrder::appendBlank(const cmnVec2& size, ptTicket* ticket) {
    auto page = cmnRef<xpsPage>::share(new xpsPage(size, ptPortrait, ticket, &package_));
    page->set(xpsPageBlank);
    append(std::move(page));
}

xpsSheetQueue SideOrder::arrange(const Entries& answer) {
    // How often each side is still to be placed. This first loop also checks the indices before
    // any page is given a new ticket.
    std::vector<uint32_t> uses(entries_.size());
    for (const IMO_SIDEENTRY& entry : answer) {
        if (entry.side & IMO_SIDE_BLANK)
            continue;
        if (entry.index >= entries_.size()) {
            refuse("The device module named a side that there is not; i: %u", entry.index);
        }
        ++uses[entry.index];
    }
    for (const IMO_SIDEENTRY& entry : answer) {
        const bool isBlank = entry.side & IMO_SIDE_BLANK;
        cmnRef<xpsPage> page = isBlank ? nullptr : pages_[entry.index];
        cmnRef<ptTicket> ticket;
        // An entry whose media the module left alone keeps the page's own ticket. The comparison
        // is with the entry as collected, not with the ticket.
        if (page && sameMedia(entry, entries_[entry.index]))
            ticket = cmnRef<ptTicket>::share(page->ticket());
        else
            ticket = ticketFor(entry, page.get());
        // Thousandths of an inch become units of 1/96 inch, so 8500 gives 816. Only blank pages
        // use this size.
        cmnVec2 size{static_cast<float>(entry.mediaSize[0]) * 0.096f,
                     static_cast<float>(entry.mediaSize[1]) * 0.096f};

        const uint32_t face = entry.side & IMO_SIDE_FACE;
        // In a two-sided job, two fronts in a row get a blank back between them, and a back that
        // comes first gets a blank front with its own media. A face that is neither front nor back
        // takes the next free place.
        if (backIsNext() && face == IMO_SIDE_FRONT)
            appendBack();
        else if (isTwoSided_ && !backIsNext() && face == IMO_SIDE_BACK)
            appendBlank(size, ticket.get());

        if (isBlank) {
            appendBlank(size, ticket.get());
            continue;
        }
        // A side named three times is cloned twice, and the last use takes the page itself. The
        // original must go last: until then its ticket is still read for the comparison above, and
        // setTicket() below would change it.
        if (--uses[entry.index] > 0)
            page = cmnRef<xpsPage>::share(page->clone());
        page->setTicket(ticket.get());
        append(std::move(page));
    }
    // A last front without a back gets a blank one, unless the whole job is one sheet whose front
    // is marked single-sided. The size test comes first, so an empty answer does not reach
    // front().
    const bool isAlone = order_.size() == 1 && order_.front().front->has(xpsPageSingleSide);
    if (backIsNext() && !isAlone)
        appendBack();
    // order_ is a member, so it is moved only when told to. The object is spent afterwards.
    return std::move(order_);
}

}  // namespace

bool rovOut::querySideOrder(xpsPackage& package, ptTicket* ticket, xpsSheetQueue& sheets) {
    if (sheets.empty())
        return succeed();
    SideOrder order(package, ticket);
    order.collect(sheets);

    Record input(order.entries(), static_cast<uint32_t>(sheets.size()));
    // Room for two sides per sheet: 3 sheets give 6 entries, as many as collect() can list.
    uint32_t size =
        static_cast<uint32_t>(sizeof(IMO_SIDEORDER) + 2 * sheets.size() * sizeof(IMO_SIDEENTRY));
    // The collected list stands in when there is no query function or the query fails. arrange()
    // still runs on it and puts back the blank backs that collect() left out.
    Entries answer = order.entries();
    // A module that adds sides says how much room it needs.
    const auto function = module_.functions.query;
    // Four attempts bound a module that keeps asking for more; after the fourth the collected
    // order is used.
    for (int attempt = 0; function && attempt < 4; ++attempt) {
        Record output(size);
        uint32_t needed = size;
        const int32_t result = function(module_.handle, IMO_QUERY_SIDE_ORDER, input.size(),
                                        input.data(), &needed, output.data());
        // Only a larger size is worth another call. A module that reports too little room without
        // asking for more falls through to the break.
        if (result == IMO_ERR_BUFTOOSMALL && needed > size) {
            size = needed;
            continue;
        }
        if (result == IMO_ERR_SUCCESS && !output.read(answer)) {
            refuse("The device module's order is longer than its answer");
        }
        // Cancelling leaves before sheets is assigned, so the caller keeps its queue.
        if (result == IMO_ERR_CANCEL)
            return mapImoError(result);
        break;  // after any other failure the order stays
    }
    sheets = order.arrange(answer);
    return succeed();
}
