#pragma once

#include <cstdint>

#include "bitmap/output.h"
#include "foundation/rect.h"
#include "geometry/scan_context.h"
#include "raster/color_manager.h"

// What images and glyphs need to know of the drawing that they are made for. The drawing walker
// derives from this.
struct pntDrawContext : ScanContext {
    pntDrawContext(pntColorMgr& colors, pntOut& output, const cfgBase& configuration)
        : ScanContext(colors.maskFormat, output.media.xRes, output.media.yRes),
          colors(colors),
          output(output),
          configuration(configuration) {}

    pntColorMgr& colors;  // with the page formats
    pntOut& output;
    const cfgBase& configuration;
    // Of the object being drawn, in device pixels; conversions hand them to the device.
    cmnRect objectBounds{0, 0, 0, 0};
};
