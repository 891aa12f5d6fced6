// Pages wait until their side is full. Then a new page is made for the side; each of them is put
// under the transform that fits it into its cell, gets its border, and gives its content away.
// Markup that is not parsed yet stays so.
//
// Grids that are not square lie on a sheet that is turned against the pages: two upright pages
// stand side by side on a wide sheet.
#include "xps/layout/nup.h"

#include <algorithm>

#include "markup/elements/fixed_page.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "ticket/settings/page_image.h"
#include "tree/color.h"
#include "xps/package.h"

struct xpsLayoutNUp::Grid {
    uint32_t across;  // cells along the sheet's short edge
    uint32_t along;   // along its long edge
};

namespace {

constexpr float cellGap = 6;
// In micrometres, where a ticket says 0.
constexpr int32_t usualBorderWidth = 160, usualCornerLength = 20000, usualDashLength = 1000;

// What the three bits of a ptPresentationDirection mean.
constexpr uint32_t byColumns = ptBottomRight, fromRight = ptLeftBottom, fromBottom = ptRightTop;

// Four open figures, one around each corner.
xamlShape cornerMarks(const cmnRect& r, float length) {
    xamlShape shape;
    for (const float x : {r.x0, r.x1})
        for (const float y : {r.y0, r.y1}) {
            // Both indices are sizes read before the matching push, so they name the entry that is
            // added next.
            shape.figures.push_back({0, static_cast<uint32_t>(shape.segments.size()), 1});
            shape.segments.push_back(
                {.firstPoint = static_cast<uint32_t>(shape.points.size()), .pointCount = 3});
            // The arms point inwards. For a box from 0, 0 to 100, 200 and length 20 the upper left
            // mark is (0, 20), (0, 0), (20, 0).
            shape.points.push_back({x, y == r.y0 ? y + length : y - length});
            shape.points.push_back({x, y});
            shape.points.push_back({x == r.x0 ? x + length : x - length, y});
        }
    return shape;
}

// In 1/96 inch, as far as it is known before the device is asked.
float pixelSize(cfgBase& configuration, ptTicket* ticket) {
    const auto* asked = ticket ? ticket->get<ptPageResolution>() : nullptr;
    // A resolution that isn't positive counts as none. At 600 dots per inch a pixel is 0.16.
    if (asked && asked->x() > 0)
        return 96.0f / static_cast<float>(asked->x());
    cfgResolution resolution;
    configuration.resolution(&resolution, ticket);
    return 96.0f / static_cast<float>(resolution.x ? resolution.x : 96);
}

}  // namespace

xpsLayoutNUp::xpsLayoutNUp(xpsLayoutDocument& document)
    : xpsLayoutNUp(document, styleOf(document)) {}

xpsLayoutNUp::xpsLayoutNUp(xpsLayoutDocument& document, const Style& style)
    : xpsLayout(document), style_(style), grid_(gridOf(style.pages)) {}

xpsLayoutNUp::Style xpsLayoutNUp::styleOf(const xpsLayoutDocument& document) {
    const ptNUp& setting = *document.nUp;
    const cfgBase& configuration = document.configuration;
    // A missing parameter gives 0, one given as 0 the usual length. So no border is drawn without
    // a width, while a width of 0 becomes 160 micrometres, about 0.6 units.
    const auto length = [&](ptNUp::Parameter which, int32_t usual) {
        const ptParameterUse& given = setting.borderParameter(which);
        return !given ? 0 : xpsFromMicrometres(given.integer() ? given.integer() : usual);
    };
    return {
        .pages = setting.pagesPerSheet(),
        .direction = setting.direction(),
        .gap = setting.borders() == ptBordersGrid ? 0 : cellGap,
        .borders = setting.borders(),
        .borderWidth = std::max(length(ptNUp::BorderWidth, usualBorderWidth), 0.0f),
        .cornerLength = length(ptNUp::BorderLength, usualCornerLength),
        .dashLength = length(ptNUp::BorderDashLength, usualDashLength),
        .ejectOnNewSize = configuration.nUpEjectOnNewSizeEnabled(),
        .wholeMedia = configuration.nUpScaleMediaEnabled(),
        .singleLayout = configuration.nUpSingleLayoutEnabled(),
    };
}

const xpsLayoutNUp::Grid* xpsLayoutNUp::gridOf(int32_t pages) {
    static constexpr Grid grids[] = {{1, 2}, {2, 2}, {2, 3}, {2, 4}, {3, 3},
                                     {3, 4}, {4, 4}, {5, 5}, {4, 8}};
    // The products in the table all differ, so their order doesn't matter: 6 pages give 2 by 3, 5
    // give none.
    for (const Grid& grid : grids)
        if (int64_t{grid.across} * grid.along == pages)
            return &grid;
    return nullptr;
}

bool xpsLayoutNUp::sheet(xpsSheet sheet) {
    if (grid_ && !sheet.front->has(xpsPageFrontCover))
        return add(std::move(sheet.front));
    // The waiting pages have to leave first, or this sheet would overtake them.
    return endLayout() && pass(std::move(sheet));
}

// The next page begins a side, and lays it out anew.
bool xpsLayoutNUp::endLayout() {
    // emitSide still reads sheet_, so the reset has to come after it. With singleLayout emitSide
    // keeps the layout, and only that reset ends it.
    if (!emitSide())
        return false;
    sheet_.reset();
    return true;
}

bool xpsLayoutNUp::add(cmnRef<xpsPage> page) {
    // Compared before the page is stored, so that it can't land on the old side. With singleLayout
    // a layout may be left though no page waits; another size replaces it too.
    if (sheet_ && style_.ejectOnNewSize &&
        !cmnVec2Equal(page->mediaSize(ticketOf(*page).get(), false), sheet_->mediaSize) &&
        !endLayout())
        return false;
    if (!sheet_)
        sheet_ = layoutSheet(*page);
    pages_.push_back(std::move(page));
    return pages_.size() < sheet_->rows * sheet_->columns || emitSide();
}

bool xpsLayoutNUp::flush() {
    return emitSide() && xpsLayout::flush();
}

xpsLayoutNUp::Sheet xpsLayoutNUp::layoutSheet(const xpsPage& first) {
    const cmnRef<ptTicket> ticket = ticketOf(first);
    Sheet sheet;
    sheet.mediaSize = first.mediaSize(ticket.get(), false);
    sheet.pageOrientation = first.orientation(ticket.get());
    // Orientations come in pairs of an upright and a wide one.
    sheet.orientation = sheet.pageOrientation ^ (grid_->across != grid_->along ? 1 : 0);
    // An odd orientation turns the media. Two pages of an even orientation on 816 x 1056 media get
    // an odd one for their sheet: it lies wide, with one row and two columns.
    const bool wide = (sheet.orientation % 2 == 1) != (sheet.mediaSize.x > sheet.mediaSize.y);
    sheet.rows = wide ? grid_->across : grid_->along;
    sheet.columns = wide ? grid_->along : grid_->across;

    const cmnRect area = areaBesideGutter(ticket.get(), sheet.mediaSize, sheet.orientation);
    const float border = style_.borderWidth;
    // Between n cells lie n - 1 gaps: a length of 700 for two cells with a gap of 6 gives 347
    // each.
    const auto share = [this](float length, uint32_t cells) {
        return (length - static_cast<float>(cells - 1) * style_.gap) / static_cast<float>(cells);
    };
    // Half of a line drawn along a cell's edge lies outside the cell, so the first cell begins
    // that far inside.
    sheet.origin = {area.x0 + border / 2, area.y0 + border / 2};
    sheet.cellSize = {share(area.x1 - border - sheet.origin.x, sheet.columns),
                      share(area.y1 - border - sheet.origin.y, sheet.rows)};
    if (!(sheet.cellSize.x > 0 && sheet.cellSize.y > 0))
        cmnErrorLog::Add(cmnAboutLayout, cmnFailed, cmnRecordAndThrow, "xpsLayoutNUp::layoutSheet",
                         "Margins, gutter and borders leave no room for the pages; uri: %ls",
                         first.name());

    // A dash shorter than a device pixel would not show, so the border is solid then, as it is
    // without a dash length.
    const bool dashed = style_.borders != ptBordersCorner &&
                        style_.dashLength >= pixelSize(document_.configuration, ticket.get());
    sheet.dashLength = dashed ? style_.dashLength : 0;
    // A cache knows a ticket only by its source, hence one for each orientation, which must be
    // below 4. The source is the first page's own ticket; those of later pages don't enter it.
    sheet.ticket = tickets_[sheet.orientation].get(
        first.ticket(), document_.package,
        [&](ptTicket& own) { return own.pageOrientationSet(sheet.orientation); });
    return sheet;
}

// The cell of the page that comes at that position on its side, from 0.
cmnRect xpsLayoutNUp::cellOf(uint32_t position) const {
    const uint32_t rows = sheet_->rows, columns = sheet_->columns;
    // Filled by columns, the position runs down before it moves on. With 2 rows and 3 columns,
    // position 3 is row 1, column 1 by columns, but row 1, column 0 by rows; from the right that
    // becomes column 2.
    uint32_t row = style_.direction & byColumns ? position % rows : position / columns;
    uint32_t column = style_.direction & byColumns ? position / rows : position % columns;
    if (style_.direction & fromRight)
        column = columns - 1 - column;
    if (style_.direction & fromBottom)
        row = rows - 1 - row;
    const cmnVec2 size = sheet_->cellSize;
    const float x = sheet_->origin.x + static_cast<float>(column) * (size.x + style_.gap);
    const float y = sheet_->origin.y + static_cast<float>(row) * (size.y + style_.gap);
    return {x, y, x + size.x, y + size.y};
}

bool xpsLayoutNUp::emitSide() {
    // Keeps a flush after a full side from making an empty one, and guards sheet_, which may be
    // unset when no page waits.
    if (pages_.empty())
        return true;
    auto side = cmnRef<xpsPage>::share(new xpsPage(sheet_->mediaSize, sheet_->orientation,
                                                   sheet_->ticket.get(), &document_.package));
    side->set(xpsPageFitted);
    // Follows from the first page's number, not from a count of sides: with 4 cells, page 1 gives
    // side 1 and page 5 gives side 2.
    side->setNumber(pages_.front()->number() / (sheet_->rows * sheet_->columns) + 1);
    for (uint32_t position = 0; position < pages_.size(); ++position) {
        xpsPage& page = *pages_[position];
        // A blank page still uses up its cell, which stays without a border.
        if (page.has(xpsPageBlank))
            continue;
        place(page, cellOf(position));
        side->contentsMerge(page);
    }
    pages_.clear();
    if (!style_.singleLayout)
        sheet_.reset();
    return passSide(std::move(side));
}

void xpsLayoutNUp::place(xpsPage& page, const cmnRect& cell) const {
    const cmnRef<ptTicket> ticket = ticketOf(page);
    const bool matches = page.orientation(ticket.get()) == sheet_->pageOrientation;
    const int32_t angle = matches ? 0 : document_.configuration.nUpMismatchRotateAngle();
    // The transform gets a copy, so the cell itself is still at hand: grid borders go around the
    // cell, others around the copy.
    cmnRect placed = cell;
    page.contentsTransform(placed, ticket.get(), static_cast<float>(angle), style_.wholeMedia);
    // drawBorder divides by the width, so it must not be called with 0.
    if (style_.borderWidth > 0)
        drawBorder(page, style_.borders == ptBordersGrid ? cell : placed);
}

void xpsLayoutNUp::drawBorder(xpsPage& page, const cmnRect& around) const {
    const xamlColor_t black = xamlColor_t::black(document_.package.builtInProfile(pntSpaceSrgb));
    // A path counts its dashes in widths of its pen.
    const float dash = sheet_->dashLength / style_.borderWidth;
    // Dash and gap are equally long: 1000 micrometres with a pen of 160 give 6.25 each. For 0 the
    // span below is empty and the line solid.
    const float dashes[] = {dash, dash};
    cmnRef<xamlGeometry> line = style_.borders == ptBordersCorner
                                    ? xamlFactory::makeGeometryFromPoints(
                                          cornerMarks(around, style_.cornerLength), xamlEvenOdd)
                                    : xamlFactory::makeGeometryFromRect(around);
    page.contentsAdd(
        xamlFactory::makePathWithColors(std::move(line), nullptr, &black, style_.borderWidth, 1, {},
                                        0, std::span(dashes, dash > 0 ? 2 : 0)),
        false);
}
