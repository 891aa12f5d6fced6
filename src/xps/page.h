#pragma once

#include <cstdint>
#include <vector>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "foundation/vector.h"
#include "xps/part_ticketed.h"

class xamlElement;
class xamlFixedPage;

// Bits of a page's flag word beside those of opcPartFlag.
enum xpsPageFlag : uint32_t {
    xpsPageComplete = 0x1000,   // all markup is in the tree
    xpsPageDeferred = 0x20000,  // the tree holds the page's own element, the content comes later

    // Marks that the layout stages leave for each other and for the consumer.
    xpsPageBlank = 0x2000,       // made by a stage, without content of its own
    xpsPageFrontCover = 0x4000,  // or another page that sits alone on its sheet
    xpsPageBackCover = 0x8000,
    xpsPageInterleaf = 0x10000,
    xpsPageSingleSide = 0x40000,  // the only side of a two-sided document, without a blank back
    xpsPageOverspray = 0x80000,   // scaled to run over the sheet's edges
    xpsPageFitted = 0x100000,     // to the printable area: its place is there, not on the sheet
    xpsPageHasBack = 0x200000,    // the next side lies on the back of this one's sheet
};

// A fixed page: a part of the package, and what travels through the layout to the device. Sizes and
// rectangles are in 1/96 inch.
class xpsPage final : public xpsPartTicketed {
  public:
    // Over a part of the package. `number` is its position in the document; the first is 1.
    xpsPage(const char16_t* name, opcPackage* package, uint32_t number = 0);
    // New and without content, loaded. The size is that of the upright sheet: it is turned for the
    // ptOrientation given. The ticket may be null.
    xpsPage(const cmnVec2& mediaSize, uint32_t orientation, ptTicket* ticket, opcPackage* package);
    ~xpsPage() override;

    uint32_t number() const noexcept { return number_; }
    void setNumber(uint32_t number) noexcept { number_ = number; }
    // The markup; null before xamlLoad.
    xamlFixedPage* root() const noexcept { return root_.get(); }

    // The same content as a page of its own, without a number.
    xpsPage* clone() const override;
    // Reads the relationships and loads what the page is related to, once. False after an event.
    bool load() override;
    // Reads the markup; the page must be loaded. Deferred: only the page's own element, so that a
    // page that waits takes next to no memory; calling it again without completes the tree, which
    // must happen before it is drawn or written. Related parts that the markup does not use are let
    // go then. False after an event.
    bool xamlLoad(bool deferred = false);

    // Takes over the source's content and what it is related to. Both are loaded.
    void contentsMerge(xpsPage& source);
    // Turns the content by an angle in degrees and fits it into the middle of the target, which
    // becomes the place it takes. What is fitted is the page's printable area, or its whole media.
    void contentsTransform(cmnRect& target, ptTicket* ticket, float angle, bool useMedia);
    // Puts all content under a transform and inside a clip (null: none).
    void contentsWrap(const cmnMatrix& transform, const cmnRect* clip);

    // Adds content of the system's own, over or under all that is there.
    void contentsAdd(cmnRef<xamlElement> element, bool under);
    // The same for a page of another package, which outlives this one: what it shows of the box. It
    // is parsed when this tree is completed.
    void contentsAddPage(opcPackage& package, std::u16string_view part, const cmnRect& box,
                         bool under);
    // The page's element gets that size, and boxes that are the whole of it.
    void setSize(const cmnVec2& size);

    // Of the sheet: upright, or turned as the page is. Taken from the ticket, which may be null,
    // else from the page.
    cmnVec2 mediaSize(const ptTicket* ticket, bool oriented) const;
    // A ptOrientation; without the ticket's the page lies along its sheet.
    uint32_t orientation(const ptTicket* ticket) const;
    uint32_t orientationAlongSheet(const ptTicket* ticket) const;
    // Turned as the page is; `kind` is a cfgAreaKind. Without one it is the whole sheet when the
    // ticket asks for a borderless page, else what the margins leave.
    cmnRect printableArea(ptTicket* ticket, int32_t kind) const;
    cmnRect printableArea(ptTicket* ticket) const;
    // Whether the page under its ticket comes on the sheet that `other` asks for: the size given,
    // the same input bin and the same media type.
    bool sameMedia(const ptTicket* ticket, const cmnVec2& size, const ptTicket* other) const;

    cmnString makeName(uint32_t number) const override;
    // Relationships, resources and markup; the tree must be complete.
    bool write(opcPackage& output) override;

  private:
    xpsPage(const xpsPage& other);
    cmnRef<xamlFixedPage> parse(std::u16string_view part, bool headerOnly);
    std::vector<cmnRef<xpsPage>> completeDeferred();
    void countRelated();
    void releaseUnused();
    void payForResources();
    bool xamlWrite(opcPackage& output);

    uint32_t number_ = 0;
    cmnRef<xamlFixedPage> root_;
};

// Whether the ticket, which may be null, asks for pages without margins.
bool xpsIsBorderless(const ptTicket* ticket) noexcept;

// Neither empty nor without end.
bool xpsHasArea(const cmnRect& rect) noexcept;

// The uniform scale that fits `from` into the middle of `to`. False when either is empty or not
// finite: the page then stays as it is.
bool xpsFitTransform(const cmnRect& from, const cmnRect& to, cmnMatrix& out);

// Lengths of tickets in 1/96 inch.
inline float xpsFromMicrometres(int32_t length) {
    const float millimetres = static_cast<float>(length) * 0.001f;
    return static_cast<float>(millimetres * 0.03937007874015748 * 96.0);
}
