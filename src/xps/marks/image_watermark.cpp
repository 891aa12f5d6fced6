/*
 * Draws an image as a page's watermark. The constructor reads the options, prepare fetches the
 * image and its natural size, and draw scales, places and inserts it as a path filled with an
 * image brush. Without a successful prepare there is no image, and draw does nothing.
 */
#include "xps/marks/image_watermark.h"

#include <algorithm>
#include <cmath>

#include "markup/brushes/image.h"
#include "markup/factory.h"
#include "markup/path/path.h"
#include "xps/marks/sources.h"
#include "xps/page.h"

static constexpr ptWord fileName = ptPrivate(u"File");

const ptOptions& ptPageWatermarkImage::options() {
    static constexpr ptOptionParameter parameters[] = {
        optional(ptKeyword(u"OriginWidth")),
        optional(ptKeyword(u"OriginHeight")),
        optional(ptPrivate(u"ScaleWidth")),
        optional(ptPrivate(u"ScaleHeight")),
        optional(ptPrivate(u"Transparency")),
        {.name = fileName, .type = ptString, .read = 1, .required = 1, .written = 1},
    };
    static const ptOptions table{.names = {&option, 1}, .parameters = parameters};
    return table;
}

ptPageWatermarkImage::ptPageWatermarkImage(const ptNode& feature)
    : ptPageWatermark(options(), fileName, feature) {}

void ptPageWatermarkImage::prepare(xpsMarkSources& sources) {
    // The call to sizeInDips fills size_, which draw scales from and also uses as the brush's
    // source rectangle.
    image_ = sources.image(parameter(File).string(), embedded());
    if (!image_ || !image_->sizeInDips(size_.x, size_.y))
        throw ptException(ptNotHandled);
}

void ptPageWatermarkImage::draw(xpsPage& page, ptTicket* ticket, const cmnRect& area) const {
    // A missing percentage counts as 100, and the sign is dropped: both 50 and -50 turn a length
    // of 200 into 100.
    const auto scaled = [this](Parameter percent, float length) {
        const int32_t value = parameter(percent) ? parameter(percent).integer() : 100;
        return std::fabs(static_cast<float>(value) * 0.01f * length);
    };
    cmnVec2 size{scaled(ScaleWidth, size_.x), scaled(ScaleHeight, size_.y)};
    // This has to come before the divisions below, which need a width and height other than zero.
    if (!image_ || !xpsHasArea({0, 0, size.x, size.y}))
        return;
    const cmnVec2 media = page.mediaSize(ticket, true);
    // The smaller ratio keeps the proportions and fits both sides: 200 x 500 on media of 800 x
    // 1000 gives min(4, 2) = 2, so 400 x 1000.
    if (placement() == ptPlaceScaleToPage)
        size = cmnVec2Scale(size, std::min(media.x / size.x, media.y / size.y));
    const cmnRect viewport = place(media, area, size);
    if (!xpsHasArea(viewport))
        return;

    // When tiled, the path covers the whole media and the brush repeats the viewport across it;
    // otherwise the path is the viewport itself and the image appears once.
    const bool tiled = placement() == ptPlaceTiled;
    insert(page, xamlFactory::makeRectPathWithBrushes(
                     tiled ? cmnRect{0, 0, media.x, media.y} : viewport,
                     xamlFactory::makeImageBrush({0, 0, size_.x, size_.y}, viewport, *image_,
                                                 nullptr, tiled ? xamlTilePlain : xamlTileNone),
                     nullptr, 0, opacityOf(parameter(Transparency).integer())));
}
