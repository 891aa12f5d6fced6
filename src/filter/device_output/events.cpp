// Each event goes to the function with a record when the module has it, else to the older one with
// plain arguments, else nowhere; only blank sheets and sides are then made of the other events.
// Print tickets and the data that they carry for the module go along.

#include <algorithm>
#include <optional>

#include "bitmap/band.h"
#include "config/config.h"
#include "filter/device_output/output.h"
#include "filter/media_format.h"
#include "foundation/base64.h"
#include "foundation/file_streams.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/paint.h"
#include "platform/system.h"
#include "ticket/settings/device_data.h"
#include "ticket/ticket.h"
#include "xps/page.h"

namespace {

constexpr const char* kVersion = "1.0";

// UTF-8 text for a record; null when there is none.
class Text {
  public:
    // A text that is there but empty gives an empty string, not null, so the module can tell the
    // two apart.
    explicit Text(const cmnString* text) {
        if (text)
            text_.emplace().appendUtf8(text->view());
    }
    // Points into this object, which therefore has to be a named local that lives until the module
    // has returned.
    const char* get() const { return text_ ? text_->c_str() : nullptr; }

  private:
    std::optional<cmnStringA> text_;
};

// Takes a null ticket, so that callers needn't check theirs before they look for a setting.
template <class Setting>
const Setting* find(const ptTicket* ticket) {
    return ticket ? ticket->get<Setting>() : nullptr;
}

// The record only points to the bytes; `data` must stay alive and unchanged until the module's
// call is over. No bytes are always told as a null pointer with size zero.
template <class Record, class Bytes>
void addData(const Bytes& data, Record& record) {
    record.deviceDataSize = static_cast<uint32_t>(data.size());
    record.deviceData = data.empty() ? nullptr : data.data();
}

// Whether Base64 text isn't cut short. It may be broken into lines.
bool hasWholeGroups(std::u16string_view text) {
    // Four characters make three bytes, and the padding counts too. "QUJD" is whole even with a
    // line break inside, while "QUJ" is not.
    return std::count_if(text.begin(), text.end(), [](char16_t c) { return !cmnIsSpace(c); }) % 4 ==
           0;
}

IMO_RECT recordOf(const cmnRectInt& r) {
    return {r.x0, r.y0, r.x1, r.y1};
}

cmnRectInt rectOf(const IMO_RECT& r) {
    return {r.left, r.top, r.right, r.bottom};
}

}  // namespace

// ------------------------------------------------------------------------------ what tickets carry

// Texts stand one after the other, each with its closing NUL, and one more NUL behind the last.
// Base64 text that is cut short is left out.
rovOut::Bytes rovOut::collectDeviceData(const ptDeviceData* setting) {
    Bytes data;
    if (!setting)
        return data;
    for (const cmnString& item : setting->items()) {
        // An empty text would be a lone NUL, which reads as the end of the list.
        if (item.empty())
            continue;
        if (!setting->isBase64()) {
            const Text text(&item);
            // The length plus one takes the closing NUL along. The texts "AB" and "C" become A, B,
            // NUL, C, NUL and, from the step after the loop, one more NUL: six bytes.
            data.insert(data.end(), text.get(),
                        text.get() + std::char_traits<char>::length(text.get()) + 1);
        } else if (hasWholeGroups(item.view())) {
            // Decoded bytes follow each other with nothing in between, as they may contain any
            // value, NUL included.
            const auto bytes = cmnBase64Stream(item.view());
            data.insert(data.end(), bytes->data(), bytes->data() + bytes->size());
        }
    }
    // With no text at all there is no closing NUL either, so the result stays empty and sideData
    // can fall back on the sheet's.
    if (!setting->isBase64() && !data.empty())
        data.push_back(0);
    return data;
}

// The page's own data wins as a whole; the sheet's is used only when the page has none, and the
// two are never joined.
rovOut::Bytes rovOut::sideData(const ptTicket* ticket) {
    Bytes data = collectDeviceData(find<ptPageOCMData>(ticket));
    return data.empty() ? collectDeviceData(find<ptDocumentSheetOCMData>(ticket)) : data;
}

// Valid until the next one is asked for.
const cmnStringA* rovOut::ticketXml(ptTicket& ticket) {
    constexpr uint32_t kKept = 8;  // job, document and the last sheets' and pages'
    // The sequence number alone decides. A ticket whose content changes must therefore get a new
    // number, or the module would be sent the old text.
    const auto same = [](const cmnStringA&) { return true; };
    if (const cmnStringA* known = tickets_.find(ticket.sequence(), same))
        return known;
    const auto xml = cmnMake<cmnStreamMemGrow>();
    if (!ticket.serialize(xml.get()))
        return nullptr;
    // Room is made before the new text is added, so no more than kKept are held. Texts that could
    // not be written were turned away above and are not kept.
    if (tickets_.count() == kKept)
        tickets_.dropOldest();
    tickets_.add(ticket.sequence(), cmnStringA(xml->text()));
    return tickets_.find(ticket.sequence(), same);
}

// False only when the ticket can't be written as XML; no ticket, or a module that doesn't want
// them, is fine. The record then points into the kept texts, so the module has to be called before
// another ticket is looked up. Callers do this only for functions that take a record.
template <class Record>
bool rovOut::addTicket(ptTicket* ticket, Record& record) {
    if (!ticket || !wantsPrintTickets())
        return true;
    const cmnStringA* const xml = ticketXml(*ticket);
    if (!xml)
        return fail(pntOutUnspecified);
    record.ticket = xml->c_str();
    record.ticketSize = xml->size();
    record.ticketSequence = ticket->sequence();
    return true;
}

// ---------------------------------------------------------------------------- jobs and documents

bool rovOut::jobBegin(ptTicket* ticket, uint32_t jobId, uint32_t flags) {
    const ImoFunctionTable& functions = module_.functions;
    // The record borrows from these two, so they stay until the end of the method.
    const Text name(ticket ? ticket->jobNameGet() : nullptr);
    const Text comment(ticket ? ticket->jobCommentGet() : nullptr);
    IMO_JOBINFO info{};
    info.flags = flags;
    info.jobId = jobId;
    info.name = name.get();
    info.comment = comment.get();
    info.userToken = const_cast<platformUser*>(configuration_.impersonationToken());
    if (functions.jobBeginEx && !addTicket(ticket, info))
        return false;
    // A module with the plain function learns the job's number and nothing else.
    if (!mapImoError(functions.jobBeginEx ? module_.call(functions.jobBeginEx, &info)
                                          : module_.call(functions.jobBegin, jobId)))
        return false;
    // Asked once the module has begun the job. The answers steer what comes later, such as how
    // sides and bands are trimmed, but they don't decide the result here, which is a success in
    // any case.
    capsQuery();
    return succeed();
}

bool rovOut::jobEnd() {
    return mapImoError(module_.call(module_.functions.jobEnd));
}

bool rovOut::notify(uint32_t code) {
    return mapImoError(module_.call(module_.functions.notify, code));
}

// The status belongs to the job's thread; all others have the answer alone.
bool rovOut::jobDataWrite(const void* data, uint32_t size) {
    // Data may come from several threads, so the lock keeps each piece in one run and guards the
    // stream's state.
    const std::lock_guard lock(dataMutex_);
    // No data or a size of zero is a request to flush.
    const bool good = data && size ? data_.writeAll(data, size) : data_.flush();
    if (std::this_thread::get_id() == jobThread_)
        status = good ? pntOutSuccess : pntOutWriteFailure;
    return good;
}

bool rovOut::documentBegin(ptTicket* ticket, bool color, uint32_t copies) {
    const ImoFunctionTable& functions = module_.functions;
    const Bytes data = collectDeviceData(find<ptDocumentStartOCMData>(ticket));
    const Text name(ticket ? ticket->documentNameGet() : nullptr);
    cmnStringA comment;
    // A comment in the ticket is used even when it is empty. Otherwise it is made of the printer's
    // name and the version, as in "<Unknown> 1.0" when there is no name.
    if (const cmnString* own = ticket ? ticket->documentCommentGet() : nullptr) {
        comment.appendUtf8(own->view());
    } else {
        const char16_t* const printer = configuration_.creationString();
        comment.appendFormat("%s %s", printer ? printer : u"<Unknown>", kVersion);
    }
    IMO_DOCINFO info{};
    info.name = name.get();
    info.comment = comment.c_str();
    info.color = color;
    // The caller's number counts unless the output is unfiltered and has a ticket; then the
    // ticket's does.
    info.copies = isUnfiltered_ && ticket ? ticket->documentCopiesGet() : copies;
    addData(data, info);
    if (functions.documentBeginEx && !addTicket(ticket, info))
        return false;
    // The plain function gets neither the name nor the ticket. The question for the document
    // follows only once the module has accepted its beginning, and its failure fails the document
    // too.
    return mapImoError(functions.documentBeginEx
                           ? module_.call(functions.documentBeginEx, &info)
                           : module_.call(functions.documentBegin, comment.c_str(), color, 0,
                                          info.copies, info.deviceDataSize, info.deviceData)) &&
           askForDocument();
}

// The ticket is used just for the data that it carries and is not sent itself.
bool rovOut::documentEnd(ptTicket* ticket) {
    const ImoFunctionTable& functions = module_.functions;
    const Bytes data = collectDeviceData(find<ptDocumentEndOCMData>(ticket));
    IMO_DOCINFO info{};
    addData(data, info);
    return mapImoError(
        functions.documentEndEx
            ? module_.call(functions.documentEndEx, &info)
            : module_.call(functions.documentEnd, info.deviceDataSize, info.deviceData));
}

// ----------------------------------------------------------------------------------------- media

bool rovOut::queryMediaFormat(xpsPage& page, ptTicket* ticket) {
    return askMedia(IMO_QUERY_MEDIA_FORMAT, page, ticket);
}

bool rovOut::querySideMediaOverride(xpsPage& page, ptTicket* ticket) {
    // A module that doesn't want to be asked leaves the sheet's media as it is, which counts as
    // success.
    return !wantsSideMediaOverride() || askMedia(IMO_QUERY_SIDE_MEDIA_OVERRIDE, page, ticket);
}

// Puts the page's wishes into a record, lets the module answer, and has the answer checked and
// taken into `media`. The colour and image conversions and the side's edges build on that, so the
// question for the format must come before them.
bool rovOut::askMedia(uint32_t code, xpsPage& page, ptTicket* ticket) {
    const ImoFunctionTable& functions = module_.functions;
    rovMediaQuery query = rovMediaAsk(page, ticket, {96, 96}, can(IMO_CAPS_ORIENTED_MEDIA));
    IMO_MEDIAINFO& info = query.info;
    if (code == IMO_QUERY_SIDE_MEDIA_OVERRIDE) {  // all but the size is the sheet's
        info.duplex = media.duplex;
        info.inputBin = media.inputBin;
        info.resolution[0] = media.xRes;
        info.resolution[1] = media.yRes;
        std::copy(std::begin(media.mediaType), std::end(media.mediaType), info.mediaType);
    }
    const Bytes data = collectDeviceData(find<ptDocumentSheetOCMData>(ticket));
    addData(data, info);
    if (!addTicket(ticket, info))
        return false;

    // Input bin and resolution begin as they were asked for, so a module that doesn't touch them
    // accepts them.
    IMO_MEDIAFORMAT answer{};
    answer.inputBin = static_cast<uint16_t>(info.inputBin);
    std::copy(std::begin(info.resolution), std::end(info.resolution), answer.resolution);
    int32_t result = ask(code, answer, info);
    // A module that doesn't know the question for the format gets a built-in answer to it. There
    // is none for the override, where the same result is passed on like any other.
    if (result == IMO_ERR_BADQUERY && code == IMO_QUERY_MEDIA_FORMAT) {
        answer = rovMediaBuiltIn(info);
        result = IMO_ERR_SUCCESS;
    }
    if (!mapImoError(result))
        return false;
    // Colours, solid textures and image textures must all have the newer functions, since the
    // older colour conversion yields 8-bit samples only.
    const bool takes16Bit =
        functions.convertColorEx && functions.solidTextureEx && functions.imageTextureEx;
    if (!rovMediaAccept(query, answer, ticket, configuration_, takes16Bit, media))
        return fail(pntOutUnspecified);
    const bool hasColor = answer.flags & IMO_MEDIA_FORMAT_COLOR;
    const bool hasGray = answer.flags & IMO_MEDIA_FORMAT_GRAY;
    // Taken over only after the answer was accepted. A module that names just one of the two
    // formats has it used for both: with grey alone, both ids are the grey one's. moduleFormat
    // chooses between them.
    colorFormat_ = (hasColor ? answer.colorFormat : answer.grayFormat).id;
    grayFormat_ = (hasGray ? answer.grayFormat : answer.colorFormat).id;
    return succeed();
}

// ---------------------------------------------------------------------------------------- sheets

IMO_SHEETINFO rovOut::sheetInfo(const xpsPage& page, const ptTicket* ticket,
                                uint32_t copies) const {
    // MulDiv multiplies in 64 bits and rounds to the nearest: 4960 pixels at a resolution of 600
    // give 8267. The resolution must not be zero.
    const auto thousandths = [](int32_t pixels, uint32_t resolution) {
        return static_cast<uint32_t>(MulDiv(pixels, 1000, static_cast<int32_t>(resolution)));
    };
    IMO_SHEETINFO info{};
    info.resolution[0] = media.xRes;
    info.resolution[1] = media.yRes;
    info.mediaSize[0] = thousandths(media.width, media.xRes);
    info.mediaSize[1] = thousandths(media.height, media.yRes);
    info.inputBin = media.inputBin;
    // Points into `media`, so the record must not be used after the media has changed.
    info.mediaType = media.mediaType;
    // A page for a single side turns duplex off, whatever the sheet's media says.
    info.duplex = page.has(xpsPageSingleSide) ? uint32_t{IMO_DUPLEX_NONE} : media.duplex;
    info.copies = isUnfiltered_ && ticket ? ticket->pageCopiesGet() : copies;
    return info;
}

bool rovOut::sheetBegin(xpsPage& page, ptTicket* ticket, uint32_t copies) {
    const ImoFunctionTable& functions = module_.functions;
    IMO_SHEETINFO info = sheetInfo(page, ticket, copies);
    // The ticket goes only to the function with a record, as the plain one has no place for it.
    if (functions.sheetBeginEx && !addTicket(ticket, info))
        return false;
    return mapImoError(functions.sheetBeginEx
                           ? module_.call(functions.sheetBeginEx, &info)
                           : module_.call(functions.sheetBegin, info.resolution, info.mediaSize,
                                          info.inputBin, info.mediaType, info.duplex, info.copies));
}

bool rovOut::blankSheet(xpsPage& page, ptTicket* ticket, uint32_t copies) {
    const ImoFunctionTable& functions = module_.functions;
    const IMO_SHEETINFO info = sheetInfo(page, ticket, copies);
    if (functions.blankSheetEx || functions.blankSheet) {
        return mapImoError(functions.blankSheetEx
                               ? module_.call(functions.blankSheetEx, &info)
                               : module_.call(functions.blankSheet, info.resolution, info.mediaSize,
                                              info.inputBin, info.mediaType, info.duplex,
                                              info.copies));
    }
    // Without a function of its own the blank sheet is made of ordinary events, with a second side
    // only when the page has a back. The first failure ends the chain, so after one sheetEnd isn't
    // called.
    return sheetBegin(page, ticket, copies) && blankSide(page, ticket) &&
           (!page.has(xpsPageHasBack) || blankSide(page, ticket)) && sheetEnd();
}

bool rovOut::sheetEnd() {
    return mapImoError(module_.call(module_.functions.sheetEnd));
}

// ----------------------------------------------------------------------------------------- sides

// What of the side is drawn: its content, the printable area or the whole media, each edge for
// itself.
cmnRectInt rovOut::sideRect(const cmnRectInt& wanted) {
    // Every kind of empty rectangle becomes the one with four zeros, so that the edges taken from
    // it below are plain numbers.
    const cmnRectInt content = cmnRectIsEmpty(wanted) ? cmnRectInt{} : wanted;
    if (can(IMO_CAPS_TRIM_SIDE_TO_CONTENT))
        return content;
    const cmnRectInt& area = media.printable;
    // Here the printable area is the rule, and each edge with its own capability goes in further,
    // to the content. With TRIM_LEFT alone, the left edge is the content's and the other three are
    // the area's.
    if (can(IMO_CAPS_TRIM_SIDE_TO_PRINTABLE)) {
        return {can(IMO_CAPS_TRIM_LEFT) ? content.x0 : area.x0,
                can(IMO_CAPS_TRIM_TOP) ? content.y0 : area.y0,
                can(IMO_CAPS_TRIM_RIGHT) ? content.x1 : area.x1,
                can(IMO_CAPS_TRIM_BOTTOM) ? content.y1 : area.y1};
    }
    // The whole media is the rule here, and a single capability brings its edge in to the
    // printable area, not to the content. The area may reach beyond the media: a left edge of 50
    // gives 0, but one of -10 stays -10.
    return {can(IMO_CAPS_TRIM_LEFT) ? area.x0 : std::min(area.x0, 0),
            can(IMO_CAPS_TRIM_TOP) ? area.y0 : std::min(area.y0, 0),
            can(IMO_CAPS_TRIM_RIGHT) ? area.x1 : std::max(area.x1, media.width),
            can(IMO_CAPS_TRIM_BOTTOM) ? area.y1 : std::max(area.y1, media.height)};
}

// Moves the edges of `rect` to the content's, all of them or only those with a capability, and
// then lets the module adjust the result even if none has moved.
void rovOut::trimRect(const cmnRectInt& content, cmnRectInt& rect) {
    const bool all = can(IMO_CAPS_TRIM_BAND_TO_CONTENT);
    if (all || can(IMO_CAPS_TRIM_LEFT))
        rect.x0 = content.x0;
    if (all || can(IMO_CAPS_TRIM_TOP))
        rect.y0 = content.y0;
    if (all || can(IMO_CAPS_TRIM_RIGHT))
        rect.x1 = content.x1;
    if (all || can(IMO_CAPS_TRIM_BOTTOM))
        rect.y1 = content.y1;
    adjustRect(rect);
}

// Lets the module move the edges. They stay where they are when its answer is of no use.
void rovOut::adjustRect(cmnRectInt& rect) {
    const IMO_TRIMINFO info{
        recordOf(rect), {static_cast<uint32_t>(media.width), static_cast<uint32_t>(media.height)}};
    // Alignment goes first; a module that has both capabilities is not asked for its own
    // rectangle.
    if (can(IMO_CAPS_TRIM_ALIGN)) {
        IMO_RECT steps;
        if (!askOr(IMO_RECT{1, 1, 1, 1}, IMO_QUERY_TRIM_ALIGNMENT, steps, info))
            return;
        // A step below one can't be used, and zero would even be a division by zero below. The
        // answer is noted as an invalid parameter and the edges stay.
        if (std::min({steps.left, steps.top, steps.right, steps.bottom}) < 1) {
            mapImoError(IMO_ERR_INVALIDPARAM);
            return;
        }
        trimSteps_ = steps;
        const auto up = [](int32_t edge, int32_t step) {
            // The outer remainder keeps an edge that is already aligned: with a step of 32, 100
            // goes to 128 but 96 stays 96. The sum is made in 64 bits and saturated, since an edge
            // near the limit would overflow.
            return cmnSaturate<int32_t>(edge + (int64_t{step} - edge % step) % step);
        };
        // Left and top go down to a multiple while right and bottom go up, so the content stays
        // inside: from 100 to 200 with steps of 32 becomes 96 to 224.
        rect = {rect.x0 - rect.x0 % steps.left, rect.y0 - rect.y0 % steps.top,
                up(rect.x1, steps.right), up(rect.y1, steps.bottom)};
    } else if (can(IMO_CAPS_TRIM_OVERRIDE)) {
        IMO_RECT answer;
        if (!askOr(info.rect, IMO_QUERY_TRIM_OVERRIDE, answer, info))
            return;
        // Only a rectangle with some area is taken over; an empty or reversed one is noted as an
        // invalid parameter.
        if (answer.left < answer.right && answer.top < answer.bottom)
            rect = rectOf(answer);
        else
            mapImoError(IMO_ERR_INVALIDPARAM);
    }
}

namespace {

// What there is on the side, for the module.
uint32_t hintsOf(xamlFixedPage& root, bool withLargeObjects) {
    const uint32_t features = xamlPrintedFeatures(root.featureBits());
    uint32_t hints = xamlTypeHints(features) | xamlInfoHints(features);
    // Large objects need a walk through all elements, so the loop ends at once when the module
    // doesn't want to know of them.
    for (xamlIterator i(root); withLargeObjects && i.current(); i.next())
        hints |= i.current()->has(xamlLargeObject) ? IMO_HINT_INFO_LARGEOBJ : 0;
    return hints;
}

}  // namespace

// Shapes and texts in the order in which they are drawn.
rovOut::Objects rovOut::createObjectInfo(xamlFixedPage& root) {
    Objects objects;
    for (xamlIterator i(root); i.current(); i.next()) {
        xamlElement& element = *i.current();
        // Other elements are only passed through; what they contain is still visited by the
        // iterator.
        if (element.kind() != xamlKindPath && element.kind() != xamlKindGlyphs)
            continue;
        const uint32_t features = element.featureBits();
        IMO_OBJECT object{};
        object.size = sizeof object;
        // An image wins over text, and whatever has neither counts as graphics.
        object.type = features & xamlFeatureImage  ? IMO_OBJTYPE_IMAGE
                      : features & xamlFeatureText ? IMO_OBJTYPE_TEXT
                                                   : IMO_OBJTYPE_GRAPHICS;
        // Objects without bounds stay in the list with a rectangle of zeros.
        if (!cmnRectIsEmpty(element.deviceBounds()))
            object.bounds = recordOf(cmnRectRoundNearest(element.deviceBounds()));
        // The richest feature decides: 4 with colour, else 2 with grey, else 1.
        object.colorClass = features & xamlFeatureColor ? 4 : features & xamlFeatureGray ? 2 : 1;
        objects.push_back(object);
    }
    // Linked only when the list is complete, because growing it can move the objects and leave
    // earlier pointers behind. For the same reason nothing may be added afterwards.
    for (size_t i = 1; i < objects.size(); ++i)
        objects[i - 1].next = &objects[i];
    return objects;
}

// `rect` comes in as the content's bounds and goes out as what is to be drawn. The caller has to
// make its bands from the new value, which is also the one that the module is told.
bool rovOut::sideBegin(xpsPage& page, ptTicket* ticket, bool color, cmnRectInt& rect) {
    const ImoFunctionTable& functions = module_.functions;
    rect = sideRect(rect);
    adjustRect(rect);

    IMO_SIDEINFO info{};
    const Bytes data = sideData(ticket);
    addData(data, info);
    info.color = color;
    info.rect = recordOf(rect);
    // The printable area is told only for a page with overspray; otherwise it stays zero in the
    // record.
    if (page.has(xpsPageOverspray)) {
        info.flags = IMO_SIDEINFO_OVERSPRAY;
        info.printable = recordOf(media.printable);
    }
    // Declared outside the condition because the record points into the list until the module has
    // returned.
    Objects objects;
    if (wantsObjectInfo() && page.root())
        objects = createObjectInfo(*page.root());
    info.objects = objects.empty() ? nullptr : objects.data();
    // A page without a root has no hints at all.
    if (page.root())
        info.hints = hintsOf(*page.root(), wants(IMO_OPTION_LARGEOBJ_HINTS));
    filterHints(info.hints);
    if (functions.sideBeginEx && !addTicket(ticket, info))
        return false;
    // The plain function gets the hints squeezed into a byte, and neither the objects nor the
    // ticket.
    return mapImoError(functions.sideBeginEx ? module_.call(functions.sideBeginEx, &info)
                                             : module_.call(functions.sideBegin, color, &info.rect,
                                                            rovHintsToColorHints(info.hints),
                                                            info.deviceDataSize, info.deviceData));
}

bool rovOut::blankSide(xpsPage& page, ptTicket* ticket) {
    const ImoFunctionTable& functions = module_.functions;
    // Without a function for blank sides the side is drawn as a real one with empty bands.
    if (!functions.blankSideEx && !functions.blankSide)
        return drawBlankSide(page, ticket);
    IMO_SIDEINFO info{};
    const Bytes data = sideData(ticket);
    addData(data, info);
    return mapImoError(functions.blankSideEx ? module_.call(functions.blankSideEx, &info)
                                             : module_.call(functions.blankSide,
                                                            info.deviceDataSize, info.deviceData));
}

bool rovOut::drawBlankSide(xpsPage& page, ptTicket* ticket) {
    // Empty content lets sideBegin choose the edges: a module that trims to the content gets an
    // empty side and so no bands.
    cmnRectInt rect = cmnRectIntEmpty;
    if (!sideBegin(page, ticket, false, rect))
        return false;
    // No bands are needed when the side is empty or when the module lets them be skipped.
    if (!cmnRectIsEmpty(rect) && !hasBandSkip()) {
        pntBand band(media.colorBand, media.grayBand, rect, configuration_, *this);
        band.setFormat(media.grayBand);
        // Kept in 64 bits so that the step past the last band can't overflow near the limit of a
        // coordinate.
        const int64_t rows = band.maxHeight();
        for (int64_t top = rect.y0; top < rect.y1; top += rows) {
            // The last band is cut to what is left: 1000 rows with bands of 300 give 300, 300, 300
            // and 100.
            band.resize(band.maxWidth(), static_cast<uint32_t>(std::min(rows, rect.y1 - top)));
            band.x = rect.x0;
            band.y = static_cast<int32_t>(top);
            // The one band is used again for every part of the side, so it is cleared after it has
            // got its new size and place.
            band.clear();
            if (!outputBand(band))
                return false;
        }
    }
    // Reached only when every band went out; a failed band leaves the side without its end.
    return sideEnd();
}

bool rovOut::sideEnd() {
    return mapImoError(module_.call(module_.functions.sideEnd));
}
