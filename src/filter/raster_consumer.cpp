// Sheets and sides. A sheet stays open after its front when a back is to come. Such a front is held
// back when it is blank: the sheet begins with a back that has content, or is a blank sheet.

#include "filter/raster_consumer.h"

#include <algorithm>
#include <array>

#include "bitmap/memory_budget.h"
#include "config/config.h"
#include "filter/side_drawing.h"
#include "foundation/attempt.h"
#include "foundation/numbers.h"
#include "foundation/progress.h"
#include "raster/color_manager.h"
#include "ticket/settings/job.h"
#include "xps/document.h"
#include "xps/package.h"
#include "xps/page_profiles.h"

namespace {

constexpr const char* kJobBegin = "rovConsumer::jobBegin";

// The cast is unchecked: a part passed here must belong to an xpsPackage.
xpsPackage& packageOf(const opcPart& part) {
    return static_cast<xpsPackage&>(*part.package());
}

// Runs an event that may throw, for the package, which wants a plain answer.
template <class Event>
bool answer(Event&& event) {
    try {
        event();
        return true;
    } catch (const std::exception& failure) {
        return cmnReport("XpsProcess", failure, cmnAboutJob);
    }
}

}  // namespace

rovConsumer::rovConsumer(rovJobOut& output, uint32_t jobId, pntColorMgr& colors,
                         cfgBase& configuration, pntMemMgr& memory, cmnProgress& progress)
    : xpsConsumer(output),
      output_(output),
      jobId_(jobId),
      colors_(colors),
      configuration_(configuration),
      memory_(memory),
      progress_(progress) {
    // The output is given the address of this object, and the destructor takes it back by passing
    // null, so the consumer must stay where it was built.
    output.setConsumer(this);
}

void rovConsumer::clear() {
    held_ = {};
    sheetOpen_ = backPending_ = duplexFlip_ = redrive_ = false;
}

int32_t rovConsumer::reset() {
    clear();
    return output_.reset();
}

bool rovConsumer::prepare() {
    clear();
    return true;
}

void rovConsumer::purgeNow() {
    // Reading and zeroing in one atomic step keeps a request that purgeCaches adds meanwhile: it
    // lands in the emptied mask and is served by the next call.
    const uint32_t mask = purge_.exchange(0);
    if (mask & IMX_CACHE_TEXTURE)
        colors_.textures.clear();
    if (mask & IMX_CACHE_COLOR)
        colors_.colors.clear();
    if (mask & IMX_CACHE_OTHER)
        memory_.purge(memory_.limit());
}

bool rovConsumer::allowRedrive(bool answer) {
    if (answer)
        return true;
    // A refusal with pntOutRedrive counts as success, but leaves redrive_ set, so that deliverPage
    // skips the pages that follow. With any other status it stays a refusal, for the caller to
    // report.
    redrive_ |= output_.status == pntOutRedrive;
    return output_.status == pntOutRedrive;
}

bool rovConsumer::tell(bool answer, const char* location, const char* message) {
    return answer || cmnFail(cmnAboutJob, cmnFailed, location, message, output_.status);
}

bool rovConsumer::notify(uint32_t code) {
    // Other codes leave the flag as it is, and so does a refused notification; it lasts until
    // documentEnd or clear.
    duplexFlip_ |= code == IMO_NOTIFY_DUPLEX_FLIP;
    return tell(output_.notify(code), "rovConsumer::notify", "Failed to notify device; err: %d");
}

// ---------------------------------------------------------------------------- jobs and documents

// A record of 600 bytes for the printer, before anything else: a mark, a version, the size, the
// address in UTF-16 and a closing mark.
bool rovConsumer::sendPrinterAddress(const ptTicket* ticket) {
    const auto* const setting = ticket ? ticket->get<ptJobQdxPrinterAddress>() : nullptr;
    if (!configuration_.qdxEnabled() || !setting || setting->address().empty())
        return true;
    // The text has 596 - 12 = 584 bytes, or 292 UTF-16 units. One unit more would run into the
    // closing mark, so 293 are refused before anything is written.
    constexpr size_t size = 600, textAt = 12, closeAt = 596;
    const std::u16string_view address = setting->address();
    if (address.size() > (closeAt - textAt) / 2) {
        return cmnFail(cmnAboutMemory, cmnNotSupported, kJobBegin,
                       "The printer's address is too long; len: %u", address.size());
    }
    std::array<uint8_t, size> block{};
    // Writes the low byte first, whatever the machine's own order: the size 600, which is 0x258,
    // becomes 58 02 00 00.
    const auto put = [&block](size_t at, uint32_t value, size_t bytes = 4) {
        for (size_t i = 0; i < bytes; ++i)
            block[at + i] = static_cast<uint8_t>(value >> 8 * i);
    };
    put(0, 0x04550440);
    put(4, 1);
    put(8, size);
    // The block starts zeroed, so a shorter address is followed by zeros. One of 292 units reaches
    // right up to the closing mark, with no zero between.
    for (size_t i = 0; i < address.size(); ++i)
        put(textAt + 2 * i, address[i], 2);
    put(closeAt, 0x04405540);
    return tell(output_.jobDataWrite(block.data(), size), kJobBegin,
                "Failed to write printer's address; err: %d");
}

bool rovConsumer::jobBegin(cmnRef<xpsDocumentSeq> job) {
    progress_.step(0);
    if (!sendPrinterAddress(job->ticket()))
        return false;
    xpsPackage& package = packageOf(*job);
    // The flags are put together before redrive_ is cleared, or the device would not learn that
    // this is a repeat.
    const uint32_t flags =
        (redrive_ ? IMO_JOBINFO_REDRIVE : 0) | (package.errors ? IMO_JOBINFO_ERROR_PAGE : 0);
    redrive_ = false;
    if (!tell(output_.jobBegin(job->ticket(), jobId_, flags), kJobBegin,
              "Failed to begin job; err: %d"))
        return false;
    const uint32_t spaces[] = {pntSpaceSrgb, pntSpaceScrgb, pntSpaceSgray, pntSpaceScgray};
    return std::all_of(std::begin(spaces), std::end(spaces), [&](uint32_t space) {
        return colors_.addProfile(package.builtInProfile(space)) != pntSpaceNone;
    });
}

bool rovConsumer::jobEnd() {
    return tell(allowRedrive(output_.jobEnd()), "rovConsumer::jobEnd",
                "Failed to end job; err: %d");
}

bool rovConsumer::documentBegin(cmnRef<xpsDocument> document, uint32_t copies) {
    progress_.step(1);
    documentTicket_ = cmnRef<ptTicket>::share(document->ticket());
    ptTicket* const ticket = documentTicket_.get();
    return tell(output_.documentBegin(ticket, rovAllowsColor(configuration_, ticket), copies),
                "rovConsumer::documentBegin", "Failed to begin document; err: %d");
}

bool rovConsumer::documentEnd() {
    const bool good = tell(allowRedrive(output_.documentEnd(documentTicket_.get())),
                           "rovConsumer::documentEnd", "Failed to end document; err: %d");
    documentTicket_.reset();
    duplexFlip_ = false;
    return good;
}

// ---------------------------------------------------------------------------------------- sheets

void rovConsumer::sheetBegin(const Side& side) {
    constexpr const char* location = "rovConsumer::sheetBegin";
    // The media of a held front was queried in sideBlank and is not asked for again. The sheet is
    // begun with the page and ticket of the side that has content, even when a blank front goes
    // before it.
    if (!held_ && !output_.queryMediaFormat(*side.page, side.ticket.get()))
        throw cmnException(location, "Failed to query media; err: %d", output_.status);
    if (!output_.sheetBegin(*side.page, side.ticket.get(), side.copies))
        throw cmnException(location, "Failed to begin sheet; err: %d", output_.status);
    sheetOpen_ = true;
    // The exchange empties held_, so the front is emitted once. A blank front and a back with
    // content give: query, sheet begin, blank side, drawn side. Setting backPending_ makes print
    // place that drawn side as a back.
    if (const Side front = std::exchange(held_, {})) {
        if (!output_.blankSide(*front.page, front.ticket.get()))
            throw cmnException(location, "Failed to emit blank side; err: %d", output_.status);
        backPending_ = true;
    }
}

void rovConsumer::blankSheet(const Side& side) {
    if (!allowRedrive(output_.blankSheet(*side.page, side.ticket.get(), side.copies))) {
        throw cmnException("rovConsumer::blankSheet", "Failed to emit blank sheet; err: %d",
                           output_.status);
    }
}

void rovConsumer::sheetEnd() {
    if (!allowRedrive(output_.sheetEnd()))
        throw cmnException("rovConsumer::sheetEnd", "Failed to end sheet; err: %d", output_.status);
    sheetOpen_ = backPending_ = false;
}

void rovConsumer::sideDone(const Side& side) {
    // The page itself says whether a back follows. If so, the sheet stays open and the next side
    // is placed as its back; otherwise the sheet ends here.
    backPending_ = side.page->has(xpsPageHasBack);
    if (!backPending_)
        sheetEnd();
}

void rovConsumer::sideBlank(Side side) {
    constexpr const char* location = "rovConsumer::sideBlank";
    ptTicket* const ticket = side.ticket.get();
    if (!sheetOpen_) {
        // This side is the back of the held front, and both are blank: one blank sheet with the
        // front's page, ticket and copies stands for the two, and this side is dropped.
        if (const Side front = std::exchange(held_, {}))
            return blankSheet(front);  // for both sides
        // Asked before the side is held or emitted, because neither sheetBegin with a held front
        // nor blankSheet asks for it.
        if (!output_.queryMediaFormat(*side.page, ticket))
            throw cmnException(location, "Failed to query media; err: %d", output_.status);
        if (side.page->has(xpsPageHasBack))
            held_ = std::move(side);
        else
            blankSheet(side);
        return;
    }
    // The sheet is open: this is a blank back, or a page of which rovDrawSide found nothing to
    // draw.
    if (output_.wantsSideMediaOverride() && !output_.querySideMediaOverride(*side.page, ticket))
        throw cmnException(location, "Failed to override media for side; err: %d", output_.status);
    if (!xpsSetDeviceProfile(packageOf(*side.page), colors_, ticket)) {
        throw cmnException(location, "Unable to setup device color space for blank; uri: %ls",
                           side.page->name());
    }
    if (!output_.blankSide(*side.page, ticket)) {
        throw cmnException(location, "Failed to emit a blank side; uri: %ls, err: %d",
                           side.page->name(), output_.status);
    }
    sideDone(side);
}

// ----------------------------------------------------------------------------------------- pages

bool rovConsumer::deliverPage(cmnRef<xpsPage> page, uint32_t copies) {
    // Pages after a request for a redrive are answered as done, without being loaded, until
    // jobBegin clears the flag.
    if (redrive_)
        return true;
    return answer([&] {
        constexpr const char* location = "rovConsumer::deliverPage";
        progress_.step(2);
        if (!page->load() || !page->xamlLoad())
            throw cmnException(location, "Failed to load page contents; uri: %ls", page->name());
        // The merged ticket may be null without an error, so a failure is told through the flag.
        bool failed = false;
        cmnRef<ptTicket> ticket = ptTicket::merge(documentTicket_.get(), page->ticket(), &failed);
        if (failed) {
            throw cmnException(location, "Failed to merge page and document tickets; uri: %ls",
                               page->name());
        }
        print({std::move(page), std::move(ticket), copies});
    });
}

void rovConsumer::print(Side side) {
    const ptTicket* const ticket = side.ticket.get();
    const cmnVec2 size = side.page->mediaSize(ticket, true);
    configuration_.setEvaluationContext(side.page->number(), cmnRoundToInt(size.x),
                                        cmnRoundToInt(size.y));
    // A page marked blank does not open a sheet by itself. One without the mark opens it first; if
    // nothing of it turns out to be visible, it falls through to sideBlank, which puts a blank
    // side on the open sheet.
    if (!side.page->has(xpsPageBlank)) {
        if (!sheetOpen_)
            sheetBegin(side);
        setUpColors(side);
        purgeNow();  // the passes convert colours, too
        const rovSideContext context{output_, colors_, configuration_, memory_};
        // The side counts as a back when the sheet's front is done, or when the stack was turned
        // by hand.
        if (rovDrawSide(context, *side.page, side.ticket.get(), backPending_ || duplexFlip_))
            return sideDone(side);
    }
    sideBlank(std::move(side));
}

void rovConsumer::setUpColors(const Side& side) {
    const char16_t* const name = side.page->name();
    ptTicket* const ticket = side.ticket.get();
    // The arguments are evaluated first, so a step has run when its result is checked. The first
    // failure throws, and the later steps are not tried. The message must have a place for the
    // page's name.
    const auto require = [name](bool done, const char* message) {
        if (!done)
            throw cmnException("rovConsumer::deliverPage", message, name);
    };
    output_.pageSetup();
    if (output_.wantsSideMediaOverride()) {
        require(output_.querySideMediaOverride(*side.page, ticket),
                "Failed to override side media for page; uri: %ls");
    }
    xpsPackage& package = packageOf(*side.page);
    require(xpsSetDefaultProfiles(package, colors_, ticket),
            "Unable to set default profiles for untagged data for page; uri: %ls");
    require(xpsSetBlendProfile(package, colors_, ticket),
            "Unable to setup blend format for page; uri: %ls");
    require(xpsSetDeviceProfile(package, colors_, ticket),
            "Unable to setup device color space for page; uri: %ls");
}
