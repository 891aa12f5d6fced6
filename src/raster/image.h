#pragma once

#include <cstdint>

#include "bitmap/format.h"
#include "bitmap/memory_budget.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "raster/image_transformed.h"
#include "tree/color.h"
#include "xps/parts/image.h"

class pntColorMgr;

// Sides of a tile that get one more device pixel, so that tiles meet without a seam.
struct pntTileEdges {
    bool left = false;
    bool top = false;
    bool right = false;
    bool bottom = false;

    bool any() const { return left || top || right || bottom; }
    bool operator==(const pntTileEdges&) const = default;
};

// An image part that can be drawn. Whatever of it is decoded, converted or transformed stays within
// the job's memory budget.
class pntImage : public xpsImage, public pntMemUser {
  public:
    // As an xpsImage, with the job's colour manager, which outlives it.
    pntImage(const char16_t* name, uint32_t kind, opcPackage* package, pntColorMgr& colors,
             cmnStream* data = nullptr);
    ~pntImage() override;

    // Whether some pixel is partly transparent. May decode the image, once. Throws when it can't be
    // read.
    bool isAlpha() override;

    // A viewbox, given in 1/96 inch, in pixels of the image; and the part of it that the image has,
    // which may be empty. True when that is all. Throws when the image can't be read.
    bool viewboxPixels(const cmnRect& viewbox, cmnRect& pixels, cmnRect& inside);

    // The mean colour and opacity of a viewbox, in the given profile or, when null, the image's
    // own. Outside the image it is transparent. False after an event.
    bool getAvgColor(xamlColor_t& color, const cmnRect& viewbox, xpsProfile* profile);

    // What of the placed image lies in a rectangle of device pixels, at its place. Null after an
    // event.
    cmnRef<pntImageTransformed> getTransformed(const pntImagePlacement& placement,
                                               const pntFormat_t& format, const cmnRectInt& rect,
                                               uint32_t hints, pntDrawContext& context);

    // The same for a tile that is drawn in many places: `part` is counted from the tile's origin,
    // the corner of the box around the transformed viewport, wherever the transform puts that. With
    // edges the result is kept for the next who asks for the same; its pixels are premultiplied
    // when the format has alpha.
    cmnRef<pntImageTransformed> getTransformedCached(const pntImagePlacement& placement,
                                                     const pntFormat_t& format,
                                                     const cmnRectInt& part,
                                                     const pntTileEdges& edges, uint32_t hints,
                                                     pntDrawContext& context);
};
