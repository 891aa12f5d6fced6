// A page's tree is built in two steps. First it has only the FixedPage element with its sizes, and
// a node that stands for everything below it; so pages can wait in the layout by the thousand.
// Stages may put such trees together. When the page is drawn, the parts that the nodes name are
// parsed and their content takes the nodes' places.
#include "xps/page.h"

#include <cfloat>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "config/config.h"
#include "foundation/attempt.h"
#include "foundation/xml_reader.h"
#include "foundation/xml_writer.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/factory.h"
#include "package/package.h"
#include "ticket/settings/media.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/sheet.h"

namespace {

// Stands for the content of a page part that is not parsed yet.
class xamlFixedPageDeferred final : public xamlElement {
  public:
    explicit xamlFixedPageDeferred(std::u16string_view part, opcPackage* package = nullptr)
        : xamlElement(xamlKindDeferredPage), part(part), package(package) {}

    const cmnString part;
    opcPackage* const package;  // null: the page's own

    // Both ways of copying keep the package pointer, so a copied tree still takes this content
    // from the same package.
    cmnRef<xamlNode> copy() const override {
        return cmnMake<xamlFixedPageDeferred>(part.view(), package);
    }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    bool writeAttributes(xamlStWrite&) override { return false; }
    // Drawing a tree that still has such a node is an error, not an empty page: xamlLoad() without
    // `deferred` has to replace the node first.
    void draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap&) override {
        throw cmnException("xamlFixedPageDeferred::draw", "Page content is not loaded; uri: %ls",
                           part);
    }

  protected:
    uint32_t computeFeatureBits() override { return 0; }
};

// The dictionary place of a page or canvas.
xamlUse<xamlResourceDictionary>& resourcesOf(xamlParent& parent) {
    // Any kind other than a fixed page is cast to a canvas without a check, so callers may pass
    // only these two.
    return parent.kind() == xamlKindFixedPage ? static_cast<xamlFixedPage&>(parent).resources
                                              : static_cast<xamlCanvas&>(parent).resources;
}

// Children may refer to the dictionary by key, so both move together. The target's dictionary is
// overwritten: it must have none, as a new canvas does, or as completeDeferred() checks
// beforehand.
void takeContent(xamlParent& target, xamlFixedPage& source) {
    resourcesOf(target) = std::move(source.resources);
    target.takeChildren(source);
}

// A page of another package. It shares the allowance, to which it adds what its bytes pay for, but
// only once: a ticket may ask for the same page a thousand times.
cmnRef<xpsPage> loadOverlay(const cmnString& part, opcPackage& package, cmnAllowance& allowance,
                            bool pays) {
    const auto page = cmnRef<xpsPage>::share(new xpsPage(part.c_str(), &package));
    // The meter works on the shared allowance while the page loads. If the page pays, the state
    // from before is put back and the page's own allowance is added, less what a page of no bytes
    // gets. Otherwise whatever the loading did to the allowance stays.
    const cmnAllowance before = allowance;
    {
        const cmnMeter meter(allowance);
        // Both calls answer false on failure. Throwing carries it out through completeDeferred()
        // to the attempt in xamlLoad() of the page that is being completed.
        if (!page->load() || !page->xamlLoad())
            throw cmnException("xpsPage::xamlLoad", "Parse of page markup failed; uri: %ls", part);
    }
    if (pays) {
        allowance = before;
        allowance += page->root()->allowance;
        allowance -= cmnAllowance::ofPage(0);
    }
    page->root()->setBit18();
    return page;
}

}  // namespace

// Nothing is read here: the tree is null until load() and then xamlLoad() have run.
xpsPage::xpsPage(const char16_t* name, opcPackage* package, uint32_t number)
    : xpsPartTicketed(name, opcKindFixedPage, package), number_(number) {}

// An odd orientation swaps the sides: a sheet of 816 by 1056 gives a page 1056 wide and 816 high.
// There is no part to read, so both flags are set and load() and xamlLoad() return at once.
xpsPage::xpsPage(const cmnVec2& mediaSize, uint32_t orientation, ptTicket* ticket,
                 opcPackage* package)
    : xpsPartTicketed(u"@page", opcKindFixedPage, package),
      root_(orientation % 2 == 1 ? xamlFactory::makeFixedPage(mediaSize.y, mediaSize.x)
                                 : xamlFactory::makeFixedPage(mediaSize.x, mediaSize.y)) {
    setTicket(ticket);
    set(opcPartLoaded);
    set(xpsPageComplete);
}

// `number_` is left out and so starts at 0 again. The tree is copied, not shared, so changes to
// the clone's content leave this page alone.
xpsPage::xpsPage(const xpsPage& other)
    : xpsPartTicketed(other), root_(other.root_ ? xamlCopy(*other.root_) : nullptr) {
    name_ = other.name_;
}

xpsPage::~xpsPage() = default;

xpsPage* xpsPage::clone() const {
    return new xpsPage(*this);
}

bool xpsPage::load() {
    if (has(opcPartLoaded))
        return true;
    // The loaded flag is set only after the last related part has loaded. A call that fails leaves
    // it unset, and the next call tries again.
    if (package()->cancelled() || !digestRelations())
        return false;
    for (opcPart* part : related_)
        if (part && !part->load())
            return false;
    set(opcPartLoaded);
    return true;
}

// --- markup ---

bool xpsPage::xamlLoad(bool deferred) {
    // A deferred request is met by either state, a full one only by the complete tree. So
    // xamlLoad(true) builds the short tree, xamlLoad() then fills it, and a further call does
    // nothing.
    if (has(xpsPageComplete) || (deferred && has(xpsPageDeferred)))
        return true;
    return cmnAttempt("xpsPage::xamlLoad", [&] {
        if (!has(opcPartLoaded))
            cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecordAndThrow, "xpsPage::xamlLoad",
                             "Page relationships must be digested before contents can be loaded; "
                             "uri: %ls",
                             name());
        // The related parts are left alone here: no content has been read that could use them, so
        // releaseUnused() would drop parts that are needed later. The tree is stored only once it
        // has its node, so a failure leaves `root_` as it was.
        if (deferred) {
            cmnRef<xamlFixedPage> root = parse(name_, true);
            root->appendChild(cmnMake<xamlFixedPageDeferred>(name_.view()));
            root_ = std::move(root);
            set(xpsPageDeferred);
            return true;
        }
        // The order matters from here. Uses are counted from one before parsing adds to them,
        // unused parts go after all markup is parsed, and only those left are paid for. The
        // relations of overlays come last: their uses were not counted on this page, so
        // releaseUnused() would drop them.
        countRelated();
        std::vector<cmnRef<xpsPage>> overlays;
        if (has(xpsPageDeferred))
            overlays = completeDeferred();
        else
            root_ = parse(name_, false);
        releaseUnused();
        payForResources();
        for (const auto& overlay : overlays)
            copyRelations(*overlay, opcKindTicket);
        set(xpsPageComplete);
        set(xpsPageDeferred, false);
        return true;
    });
}

// The part need not be the page's own: after contentsMerge() the tree may have nodes for the parts
// of other pages. Failure throws, so callers need not test the result for null.
cmnRef<xamlFixedPage> xpsPage::parse(std::u16string_view part, bool headerOnly) {
    const cmnRef<cmnStream> stream =
        package()->archive.partOpen(part, opcOpenRead | opcOpenForward);
    if (!stream)
        cmnErrorLog::Add(cmnAboutParts, cmnNotTransferred, cmnRecordAndThrow, "xpsPage::xamlLoad",
                         "Could not open page markup part; uri: %ls", part);
    xmlReader reader(part, stream.get(), package()->namespaces, xmlSkipText | xmlSkipComments);

    // References in the markup are relative to the part that it stands in.
    struct NameScope {
        // The page bears the part's name while it is parsed. The destructor swaps the old one
        // back, also when the parser throws. The exception below is made inside this scope, so its
        // name() is that of the part that failed.
        NameScope(cmnString& name, std::u16string_view part) : name(name), former(part) {
            std::swap(name, former);
        }
        ~NameScope() { std::swap(name, former); }
        cmnString& name;
        cmnString former;
    };
    const NameScope scope(name_, part);
    cmnRef<xamlFixedPage> page = xamlFactory::parseFixedPage(reader, *this, headerOnly);
    if (!page)
        throw cmnException("xpsPage::xamlLoad",
                           has(xpsPageDeferred) ? "Parse of page markup failed; uri: %ls"
                                                : "Factory failed to parse page markup; uri: %ls",
                           name())
            .recorded();  // the parser's event says what is wrong
    return page;
}

// Answers the pages of other packages that have given their content.
std::vector<cmnRef<xpsPage>> xpsPage::completeDeferred() {
    // The nodes are collected before any is replaced, since changing the tree would disturb the
    // iterator. The references keep them alive once they are unlinked.
    std::vector<cmnRef<xamlFixedPageDeferred>> waiting;
    for (xamlIterator i(*root_); i.current(); i.next())
        if (i.current()->kind() == xamlKindDeferredPage)
            waiting.push_back(cmnRef<xamlFixedPageDeferred>::share(
                static_cast<xamlFixedPageDeferred*>(i.current())));
    std::vector<cmnRef<xpsPage>> overlays;
    std::unordered_set<const opcPackage*> paid;
    for (const auto& node : waiting) {
        cmnRef<xamlFixedPage> content;
        if (!node->package) {
            content = parse(node->part, false);
            root_->allowance += content->allowance;
        } else {
            // insert() answers true only when the package is new to the set. With three overlays
            // from one package, the first adds its allowance and the other two add none. The page
            // is kept in the list because xamlLoad() still needs its relations.
            overlays.push_back(loadOverlay(node->part, *node->package, root_->allowance,
                                           paid.insert(node->package).second));
            content = overlays.back()->root_;
        }
        xamlParent& parent = *node->parent();
        // An only child under a parent without a dictionary needs no wrapper, which is the case
        // for a page completed by itself. Otherwise the content gets its own canvas, so that its
        // dictionary does not replace the parent's, and goes in at the node's place, which keeps
        // the drawing order.
        if (!node->prevSibling() && !node->nextSibling() && !resourcesOf(parent)) {
            takeContent(parent, *content);
        } else {
            const cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas();
            takeContent(*canvas, *content);
            parent.insertChildBefore(*node, canvas);
        }
        // The node goes last, as until then it marks the place and leads to the parent.
        node->unlink();
    }
    return overlays;
}

// The parser counts the uses of related parts, and refuses some that have none: each starts with
// one use.
void xpsPage::countRelated() {
    for (opcPart* part : related_)
        if (part) {
            // Earlier counts are dropped, so that exactly one is the base that releaseUnused()
            // compares with.
            part->resetUses();
            part->addUse();
        }
}

// Dictionaries go first: they refer to other parts. The ticket's place stays.
void xpsPage::releaseUnused() {
    for (const bool dictionaries : {true, false})
        for (size_t i = 1; i < related_.size(); ++i) {
            opcPart* part = related_[i];
            if (!part || (part->kind() == opcKindDictionary) != dictionaries)
                continue;
            // One use is that of countRelated() itself: a part that the markup uses once has two
            // and stays.
            if (part->uses() < 2) {
                related_[i] = nullptr;
                part->release();
            }
            part->resetUses();
        }
}

// Each counts once, however often it is used.
void xpsPage::payForResources() {
    for (size_t i = 1; i < related_.size(); ++i)
        if (related_[i])
            root_->allowance += cmnAllowance::ofResources(related_[i]->storedSize());
}

void xpsPage::contentsMerge(xpsPage& source) {
    copyRelations(source, opcKindTicket);
    // A page that is still to be parsed brings its allowance then.
    if (!source.has(xpsPageDeferred))
        root_->allowance += source.root_->allowance;
    // The same key may stand in both dictionaries, so a source that has one brings it along in a
    // canvas. A deferred node that moves over keeps the name of its part, so completing this page
    // later parses the source's markup.
    if (source.root_->resources) {
        const cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas();
        takeContent(*canvas, *source.root_);
        root_->appendChild(canvas);
    } else {
        root_->takeChildren(*source.root_);
    }
    if (source.has(xpsPageDeferred)) {
        set(xpsPageDeferred);
        set(xpsPageComplete, false);
    }
}

void xpsPage::contentsWrap(const cmnMatrix& transform, const cmnRect* clip) {
    const cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas(transform, clip);
    // The children move before the canvas is appended, else it would be among the children it
    // takes. The page's dictionary stays at the root, above the canvas.
    canvas->takeChildren(*root_);
    root_->appendChild(canvas);
}

void xpsPage::contentsTransform(cmnRect& target, ptTicket* ticket, float angle, bool useMedia) {
    cmnRect box = printableArea(ticket);
    if (useMedia || !xpsHasArea(box)) {
        const cmnVec2 size = mediaSize(ticket, true);
        box = {0, 0, size.x, size.y};
    }
    // For example, a box of 816 by 1056 turned by 90 degrees is 1056 by 816. In a target of 528 by
    // 528 at the origin the scale is 0.5, and the target becomes 528 by 408, starting 60 down. If
    // nothing can be fitted, target and tree stay as they are. The clip is the box before turning,
    // since the canvas applies it in its content's coordinates.
    cmnMatrix transform, fit;
    if (angle != 0)
        transform.rotate(angle);
    cmnRect turned = box;
    transform.transformRect(&turned);
    if (!xpsFitTransform(turned, target, fit))
        return;
    fit.transformRect(&turned);
    target = turned;
    transform.multiply(fit);
    contentsWrap(transform, &box);
}

void xpsPage::contentsAdd(cmnRef<xamlElement> element, bool under) {
    element->setBit18();
    // Children are drawn in order, so the first lies under all others.
    if (under)
        root_->prependChild(std::move(element));
    else
        root_->appendChild(std::move(element));
}

void xpsPage::contentsAddPage(opcPackage& package, std::u16string_view part, const cmnRect& box,
                              bool under) {
    // The node is alone in a canvas without a dictionary, so completeDeferred() moves the content
    // straight into this clipped canvas. Clearing the complete flag lets the next xamlLoad() do
    // so.
    const cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas({}, &box);
    canvas->appendChild(cmnMake<xamlFixedPageDeferred>(part, &package));
    contentsAdd(canvas, under);
    set(xpsPageDeferred);
    set(xpsPageComplete, false);
}

void xpsPage::setSize(const cmnVec2& size) {
    // The content is neither scaled nor moved.
    root_->width = size.x;
    root_->height = size.y;
    root_->contentBox = root_->bleedBox = {0, 0, size.x, size.y};
}

bool xpsHasArea(const cmnRect& rect) noexcept {
    // A rectangle without end is not empty, so its sides are tested too: xpsFitTransform() divides
    // by them.
    return !cmnRectIsEmpty(rect) && std::isfinite(cmnRectWidth(rect)) &&
           std::isfinite(cmnRectHeight(rect));
}

bool xpsFitTransform(const cmnRect& from, const cmnRect& to, cmnMatrix& out) {
    if (!xpsHasArea(from) || !xpsHasArea(to))
        return false;
    // The smaller ratio makes both sides fit, and the rest is halved into margins. From 100 by 200
    // at x 10 into 400 by 400 at 0, the scale is min(4, 2) = 2 and the side margin 100. The x
    // offset is 100 - 20 + 0 = 80, so 10 lands on 100 and 110 on 300.
    const float scale =
        std::min(cmnRectWidth(to) / cmnRectWidth(from), cmnRectHeight(to) / cmnRectHeight(from));
    const float x = (cmnRectWidth(to) - cmnRectWidth(from) * scale) * 0.5f;
    const float y = (cmnRectHeight(to) - cmnRectHeight(from) * scale) * 0.5f;
    out.set(scale, 0, 0, scale, x - from.x0 * scale + to.x0, y - from.y0 * scale + to.y0);
    return true;
}

// --- the sheet ---

cmnVec2 xpsPage::mediaSize(const ptTicket* ticket, bool oriented) const {
    cmnVec2 size;
    if (const ptPageMediaSize* media = ticket ? ticket->get<ptPageMediaSize>() : nullptr)
        size = {xpsFromMicrometres(media->width()), xpsFromMicrometres(media->height())};
    // One side that is zero or negative discards the ticket's size altogether. The page's shorter
    // side then becomes the width, so the sheet is upright.
    if (!(size.x > FLT_EPSILON && size.y > FLT_EPSILON))
        size = {std::min(root_->width, root_->height), std::max(root_->width, root_->height)};
    // orientation() may come back here through orientationAlongSheet(), which asks with `oriented`
    // false. That is what ends the recursion.
    if (oriented && orientation(ticket) % 2 == 1)
        std::swap(size.x, size.y);
    return size;
}

uint32_t xpsPage::orientation(const ptTicket* ticket) const {
    if (const ptPageOrientation* setting = ticket ? ticket->get<ptPageOrientation>() : nullptr)
        return setting->code();
    return orientationAlongSheet(ticket);
}

uint32_t xpsPage::orientationAlongSheet(const ptTicket* ticket) const {
    const cmnVec2 media = mediaSize(ticket, false);
    // The page is turned when its longer side does not run along the sheet's. A page of 1056 by
    // 816 on upright media gives ptLandscape; a square page never turns.
    const bool turns =
        media.x > media.y ? root_->width < root_->height : root_->width > root_->height;
    return turns ? ptLandscape : ptPortrait;
}

bool xpsIsBorderless(const ptTicket* ticket) noexcept {
    const ptPageBorderless* setting = ticket ? ticket->get<ptPageBorderless>() : nullptr;
    return setting && setting->code() != ptBordered;
}

cmnRect xpsPage::printableArea(ptTicket* ticket, int32_t kind) const {
    cmnRect area;
    package()->configuration->printableArea(mediaSize(ticket, false), orientation(ticket), &area,
                                            ticket, true, kind);
    return area;
}

cmnRect xpsPage::printableArea(ptTicket* ticket) const {
    return printableArea(ticket, xpsIsBorderless(ticket) ? cfgAreaBorderless : cfgAreaMargins);
}

bool xpsPage::sameMedia(const ptTicket* ticket, const cmnVec2& size, const ptTicket* other) const {
    // Sizes are compared upright, so `size` must be upright too, whatever the orientation of the
    // pages.
    if (!cmnVec2Equal(mediaSize(ticket, false), size))
        return false;
    // Two missing settings are the same, but a missing one differs from any that is set.
    auto isSame = [](const auto* a, const auto* b) { return a && b ? *a == *b : a == b; };
    auto binOf = [](const ptTicket* from) { return from ? ptInputBin::of(*from) : nullptr; };
    auto typeOf = [](const ptTicket* from) -> const ptMediaType* {
        return from ? from->get<ptPageMediaType>() : nullptr;
    };
    return isSame(binOf(ticket), binOf(other)) && isSame(typeOf(ticket), typeOf(other));
}

// --- writing ---

cmnString xpsPage::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/FixedPage_%u.fpage", number);
    return name;
}

bool xpsPage::write(opcPackage& output) {
    constexpr const char* location = "xpsPage::write";
    auto fail = [this](const char* message) {
        return cmnFail(cmnAboutParts, cmnNotTransferred, location, message, name());
    };
    if (!relationshipsWrite(output))
        return fail("Failed to write page relations part; uri: %ls");
    // Resources stand before the markup (0), behind it (1), or elsewhere.
    const uint32_t order = output.configuration ? output.configuration->rutInterleaveOrder() : 0;
    // With order 0 the resources go out in step 0 and the markup in step 2. With order 1 the
    // markup comes first and the resources follow. Any other order matches no resource step, so
    // only the markup is written here.
    for (const uint32_t step : {0u, 2u, 1u}) {
        if (step == 2) {
            if (!cmnAttempt(location, [&] { return xamlWrite(output); }))
                return fail("Failed to write page markup; uri: %ls");
        } else if (step == order &&
                   !resourcesWrite(output, location,
                                   "Could not write resource for page to archive; uri: %ls, "
                                   "rscuri: %ls")) {
            return fail("Failed to write resources for page; uri: %ls");
        }
    }
    set(opcPartWritten);
    return true;
}

bool xpsPage::xamlWrite(opcPackage& output) {
    const cmnRef<cmnStream> stream = output.archive.partCreate(name_, false, has(opcPartCompress));
    if (!stream)
        return cmnFail(cmnAboutParts, cmnNotTransferred, "xpsPage::xamlWrite",
                       "Could not create pieced page part; uri: %ls", name());
    xmlWriter writer(stream.get(), output.namespaces, output.options().formattedXml);
    // Elements find the last use of a part by its references, of which the page has one itself.
    countRelated();
    const bool good =
        root_ && writer.declaration() &&
        xamlStWrite::writePage(*root_, writer, output.namespaces, output.configuration);
    // The counts served this writing only.
    for (opcPart* part : related_)
        if (part)
            part->resetUses();
    if (!writer.close() || !good)
        stream->abort();
    return stream->close() && good;
}
