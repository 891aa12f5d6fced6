// The way of a page: it is placed on the side, rewritten by the passes, and drawn band by band.

#include "filter/side_drawing.h"

#include "config/config.h"
#include "filter/job_output.h"
#include "foundation/failure.h"
#include "markup/band_loop.h"
#include "markup/draw_walker.h"
#include "markup/elements/fixed_page.h"
#include "markup/passes.h"
#include "raster/placement.h"
#include "ticket/settings/color.h"
#include "ticket/settings/page_image.h"
#include "ticket/ticket.h"
#include "xps/page.h"

namespace {

constexpr const char* kLocation = "rovConsumer::deliverPage";

class SideDrawing {
  public:
    // matrix_ is declared last, as placement already reads output_, page_ and ticket_. The page's
    // root is dereferenced here, so the markup must be loaded.
    SideDrawing(const rovSideContext& context, xpsPage& page, ptTicket* ticket, bool isBackSide)
        : context_(context),
          output_(context.output),
          page_(page),
          root_(*page.root()),
          ticket_(ticket),
          matrix_(placement(isBackSide)) {}

    bool run();

  private:
    cmnMatrix placement(bool isBackSide) const;
    void draw(cmnRectInt rect, bool color);

    const rovSideContext& context_;
    rovJobOut& output_;
    xpsPage& page_;
    xamlFixedPage& root_;
    ptTicket* const ticket_;
    const cmnMatrix matrix_;
};

cmnMatrix SideDrawing::placement(bool isBackSide) const {
    pntPagePlacement place;
    place.mediaSize = page_.mediaSize(ticket_, false);
    place.orientation = page_.orientation(ticket_);
    const auto* const turned = ticket_ ? ticket_->get<ptPageRotate180>() : nullptr;
    // Without a ticket or the setting in it, the page is not turned.
    place.rotate180 = turned && turned->code() == ptRotate180;
    place.backSide = isBackSide;
    if (page_.has(xpsPageFitted))
        place.fittedTo = page_.printableArea(ticket_);
    // Reads output_.media, so the media query for the sheet has to come before this object is
    // built.
    return pntPageMatrixBuild(output_.media, place);
}

bool SideDrawing::run() {
    // The passes come first: they rewrite the tree, and xamlNeedsColor reads its feature bits
    // afterwards.
    const cmnRectInt rect = xamlRunPasses(
        {output_, context_.colors, context_.configuration, context_.memory, &page_, ticket_}, root_,
        matrix_, output_.media.printable);
    // Leaving before sideBegin lets the caller emit a blank side in place of this one.
    if (cmnRectIsEmpty(rect))
        return false;
    draw(rect, rovAllowsColor(context_.configuration, ticket_) &&
                   xamlNeedsColor(root_.featureBits(), output_));
    return true;
}

void SideDrawing::draw(cmnRectInt rect, bool color) {
    // The rectangle is passed by reference and the output may change it, even to an empty one,
    // hence the second test below. The side is ended in that case as well.
    if (!output_.sideBegin(page_, ticket_, color, rect))
        throw cmnException(kLocation, "Failed to start side of sheet; err: %d", output_.status);
    // What the device makes of a colour may depend on the object.
    const bool caches = !output_.wantsObjectInfo();
    context_.colors.colors.enable(caches);
    context_.colors.textures.enable(caches);
    if (!cmnRectIsEmpty(rect)) {
        xamlStDraw walker(context_.colors, context_.memory, output_, context_.configuration, &page_,
                          ticket_);
        xamlDrawBands(root_, rect, walker, color);
    }
    if (!output_.sideEnd())
        throw cmnException(kLocation, "Failed to end side; err: %d", output_.status);
}

}  // namespace

// The object serves one side: it keeps references to the arguments, which live until run returns.
bool rovDrawSide(const rovSideContext& context, xpsPage& page, ptTicket* ticket, bool isBackSide) {
    return SideDrawing(context, page, ticket, isBackSide).run();
}

bool rovAllowsColor(const cfgBase& configuration, const ptTicket* ticket) {
    const auto* const color = ticket ? ticket->get<ptPageOutputColor>() : nullptr;
    // The configuration's flag wins over any ticket. When it is not set, a missing ticket or
    // setting allows colour, and a setting allows it only with the code ptColor.
    return !(configuration.creationContext().flags & cfgNoColor) &&
           (!color || color->code() == ptColor);
}
