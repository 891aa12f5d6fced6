#pragma once

#include "foundation/rect.h"
#include "foundation/ref.h"
#include "foundation/vector.h"
#include "ticket/settings/option.h"
#include "xps/marks/embedded.h"

class xamlElement;
class xpsMarkSources;
class xpsPage;

enum ptWatermarkPlacement : uint32_t {
    ptPlaceCenter,
    ptPlaceTiled,
    ptPlaceTop,
    ptPlaceTopRight,
    ptPlaceRight,
    ptPlaceBottomRight,
    ptPlaceBottom,
    ptPlaceBottomLeft,
    ptPlaceLeft,
    ptPlaceTopLeft,
    ptPlaceScaleToPage,  // an image is fitted to the page; a text is only centred
};
enum ptWatermarkUsage : uint32_t { ptAllPages, ptFirstPageOnly, ptAllExceptFirstPage };

// A text or an image over or under the content of pages: where it goes, and on which of them.
class ptPageWatermark : public ptElement {
  public:
    static constexpr uint32_t slot = ptIdPageWatermark;

    // Of the class that the feature's option names. Throws a ptException.
    static std::unique_ptr<ptPageWatermark> create(const ptNode& feature);

    // Gets the font or the image, without which nothing is drawn. Throws when it can't be had.
    virtual void prepare(xpsMarkSources& sources) = 0;
    // Whether the usage takes in the page of that number in its document.
    bool selects(uint32_t number) const noexcept;
    // Draws on the page, for which the ticket holds; nothing when the mark has no ink or no finite
    // size. A mark at an edge lies at that of the area. Throws, after an event, when that is more
    // than the page may take.
    void apply(xpsPage& page, ptTicket* ticket, const cmnRect& area) const;

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  protected:
    // The parameters of both classes' options begin with these.
    enum Parameter { OriginWidth, OriginHeight, OwnParameters };
    static constexpr ptOptionParameter optional(const ptWord& name, ptValueType type = ptInteger) {
        return {.name = name, .type = type, .read = 1, .written = 1};
    }
    // `options` has the class's one option; `source` is its scored property that may carry a file.
    ptPageWatermark(const ptOptions& options, const ptWord& source, const ptNode& feature);
    ptPageWatermark(const ptPageWatermark& source, ptTicket& owner);

    const ptParameterUse& parameter(uint32_t i) const noexcept { return option_.parameter(i); }
    const ptEmbedded& embedded() const noexcept { return embedded_; }
    uint32_t placement() const noexcept { return placement_.code; }  // a ptWatermarkPlacement
    // For a transparency in per cent.
    static float opacityOf(int32_t transparency) noexcept;
    // Where content of that size lies on a page of the size `media`; of tiles, one of them.
    cmnRect place(const cmnVec2& media, const cmnRect& area, const cmnVec2& size) const;
    void insert(xpsPage& page, cmnRef<xamlElement> mark) const;

  private:
    virtual void draw(xpsPage& page, ptTicket* ticket, const cmnRect& area) const = 0;
    cmnVec2 origin() const noexcept;

    ptChoice layering_;
    ptChoice placement_;
    ptChoice usage_;
    ptChoice option_;
    ptWord source_;
    ptEmbedded embedded_;
};
