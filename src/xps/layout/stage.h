#pragma once

#include <cstdint>
#include <unordered_map>

#include "config/config.h"
#include "foundation/failure.h"
#include "foundation/ref.h"
#include "ticket/ticket.h"
#include "xps/consumer.h"
#include "xps/copies.h"
#include "xps/page.h"

class ptBinding;
class ptInterleaves;
class ptKelCover;
class ptNUp;
class ptPageRanges;
struct ptSheetMedia;
class xpsPackage;

// The document that runs through a chain of stages, as all of them see it. Lives longer than they.
struct xpsLayoutDocument {
    xpsPackage& package;
    xpsConsumer& consumer;
    cfgBase& configuration;
    cmnRef<ptTicket> ticket;  // the document's, merged with all above it; may be null
    ptTicket* debugTicket;    // wins over every other; may be null

    bool duplex = false;            // sheets have two sides
    bool reverse = false;           // the last page comes first
    bool bindingShift = false;      // sides are moved away from their bound edge
    bool usualOrientation = false;  // only the user's own ticket names one

    // Settings of the ticket; null unless they ask for something that the system does.
    const ptBinding* booklet = nullptr;
    const ptNUp* nUp = nullptr;
    const ptKelCover* frontCover = nullptr;
    const ptKelCover* backCover = nullptr;
    const ptInterleaves* interleaves = nullptr;
    const ptPageRanges* ranges = nullptr;

    xpsCopies copies = {};
    bool isOneSheet = false;                  // found out on the way: the sheet gets the copies
    cmnRef<ptTicket> deviceTicket = nullptr;  // `ticket` as the device is to see it
};

// Tickets that a stage derives from those of its pages: the same source gives the same derived one
// as long as it is remembered.
class xpsTicketCache {
  public:
    // `change` gets a copy of the source, or an empty ticket for null, and answers whether it could
    // change it. Throws when it could not.
    template <class Change>
    cmnRef<ptTicket> get(const ptTicket* source, opcPackage& package, Change&& change) {
        const uint32_t key = source ? source->sequence() : 0;
        if (const auto found = derived_.find(key); found != derived_.end())
            return found->second;
        cmnRef<ptTicket> copy = copyOf(source, package);
        if (!change(*copy))
            throw cmnException("xpsTicketCache::get", "Failed to change a print ticket; uri: %ls",
                               copy->name());
        keep(key, copy);
        return copy;
    }

    // A ticket of its own, which goes with its last reference.
    static cmnRef<ptTicket> copyOf(const ptTicket* source, opcPackage& package);

  private:
    void keep(uint32_t key, const cmnRef<ptTicket>& ticket);

    std::unordered_map<uint32_t, cmnRef<ptTicket>> derived_;  // by the source's number
};

// Tickets for sheets of the media that a cover, an interleave or an exception names.
class xpsSheetTickets {
  public:
    // The media must outlive this. Without `withSize` only their type and bin count.
    explicit xpsSheetTickets(const ptSheetMedia& media, bool withSize = true)
        : media_(media), withSize_(withSize) {}
    // The page's own ticket, changed to ask for the front of such a sheet. Throws.
    cmnRef<ptTicket> get(const xpsPage& page);

  private:
    const ptSheetMedia& media_;
    const bool withSize_;
    xpsTicketCache cache_;
};

// One step on the way to the device. A page enters as a sheet without back. From the stage that
// puts a side on its back, the two stay together, but these may part them: a back cover, the
// device's own order, posters, ranges of sides, and sheets turned by hand. A stage passes a sheet
// on, changed or not, keeps it, drops it, or makes new ones. At the end of the document each stage
// gives up what it holds before the next one is flushed. A false answer, or an exception, ends the
// document.
class xpsLayout : public cmnHeapObject {
  public:
    explicit xpsLayout(xpsLayoutDocument& document) noexcept : document_(document) {}
    virtual ~xpsLayout() = default;
    xpsLayout(const xpsLayout&) = delete;
    xpsLayout& operator=(const xpsLayout&) = delete;

    // The sheet has a front.
    virtual bool sheet(xpsSheet sheet) = 0;
    virtual bool flush() { return next_->flush(); }

    // Every stage but the last has a next one, which must outlive it.
    void setNext(xpsLayout* next) noexcept { next_ = next; }

  protected:
    // What holds for the page: its own ticket over the document's, and the debug ticket over both.
    // Null when there is none at all.
    cmnRef<ptTicket> ticketOf(const xpsPage& page) const;
    // What a side of that media offers to content that is fitted to it: the printable area less the
    // binding's gutter. Where a later stage moves the sides away from the binding, it begins at the
    // corner of the printable area. The ticket may be null.
    cmnRect areaBesideGutter(ptTicket* ticket, const cmnVec2& mediaSize,
                             uint32_t orientation) const;
    // What later stages leave of the page's printable area.
    cmnRect areaKept(const xpsPage& page, ptTicket* ticket) const;

    // To the next stage. The ticket of a back doesn't ask for a front any more.
    bool pass(xpsSheet sheet);
    // On a sheet of its own, whose back stays blank where the document is two-sided.
    bool passAlone(cmnRef<xpsPage> side);
    // What a pairing has ready, if anything. A front without back is passed alone, unless it is
    // marked xpsPageSingleSide.
    bool passPaired(xpsSheet sheet);
    // A page without content, marked xpsPageBlank.
    cmnRef<xpsPage> createBlank(const cmnVec2& mediaSize, ptTicket* ticket) const;
    // Takes the place of the page's sheet in size, unless the ticket has one of its own. `marks`
    // are further xpsPageFlag bits for the sides.
    xpsSheet createBlankSheet(const xpsPage& page, ptTicket& ticket, uint32_t marks = 0) const;
    // A blank side of the same media.
    cmnRef<xpsPage> createBlankBack(const xpsPage& front) const;
    // The same ticket, but not asking for the front of a sheet.
    cmnRef<ptTicket> backTicket(const ptTicket& front);

    xpsLayoutDocument& document_;

  private:
    xpsLayout* next_ = nullptr;
    xpsTicketCache backTickets_;
};

// A stage that changes each side for itself, whichever sheet it is on.
class xpsSideLayout : public xpsLayout {
  public:
    using xpsLayout::xpsLayout;
    bool sheet(xpsSheet sheet) final;
    virtual void change(xpsPage& side) = 0;
};

// The ticket's setting when it has another option than its first, which asks for nothing; else
// null. The ticket may be null.
template <class Setting>
const Setting* xpsSelected(const ptTicket* ticket) noexcept {
    const Setting* setting = ticket ? ticket->get<Setting>() : nullptr;
    return setting && setting->code() != 0 ? setting : nullptr;
}
