#pragma once

#include <array>
#include <optional>
#include <vector>

#include "ticket/settings/nup.h"
#include "xps/layout/stage.h"

// Puts several pages on each side, every one fitted into its cell of a grid. A page of a front
// cover has a side to itself; so have all pages when there is no grid for their number.
class xpsLayoutNUp : public xpsLayout {
  public:
    // As the document's ticket and the configuration ask.
    explicit xpsLayoutNUp(xpsLayoutDocument& document);

    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  protected:
    // Lengths are in 1/96 inch.
    struct Style {
        int32_t pages = 1;  // on a side
        uint32_t direction = ptRightBottom;
        float gap = 0;  // between cells
        uint32_t borders = ptBordersOff;
        float borderWidth = 0;
        float cornerLength = 0;
        float dashLength = 0;
        bool ejectOnNewSize = false;  // a page of another size begins a new side
        bool wholeMedia = false;      // pages are fitted with their margins
        bool singleLayout = false;    // all sides are laid out as the first one
    };
    xpsLayoutNUp(xpsLayoutDocument& document, const Style& style);

    bool add(cmnRef<xpsPage> page);  // to the side that is being filled
    virtual bool passSide(cmnRef<xpsPage> side) { return pass({std::move(side), nullptr}); }

  private:
    struct Grid;
    // What the first page of a side settles.
    struct Sheet {
        cmnVec2 mediaSize;
        uint32_t orientation;
        uint32_t pageOrientation;  // pages with another one are turned
        uint32_t rows;
        uint32_t columns;
        cmnVec2 origin;  // of the upper left cell
        cmnVec2 cellSize;
        float dashLength;  // 0 for solid borders
        cmnRef<ptTicket> ticket;
    };

    static Style styleOf(const xpsLayoutDocument& document);
    static const Grid* gridOf(int32_t pages);

    Sheet layoutSheet(const xpsPage& first);
    cmnRect cellOf(uint32_t position) const;
    bool emitSide();
    bool endLayout();
    void place(xpsPage& page, const cmnRect& cell) const;
    void drawBorder(xpsPage& page, const cmnRect& around) const;

    const Style style_;
    const Grid* const grid_;  // null when there is none for that many pages
    std::optional<Sheet> sheet_;
    std::vector<cmnRef<xpsPage>> pages_;     // of the side that is being filled
    std::array<xpsTicketCache, 4> tickets_;  // of sheets, by their orientation
};
