#include "filter/part_factory.h"

#include "raster/glyphs/font_memory.h"
#include "raster/image.h"

opcPartOwner<opcPart> rovPartFactory::make(const char16_t* name, uint32_t kind, opcPackage* package,
                                           cmnStream* data) {
    switch (kind) {
        case opcKindFont:
        case opcKindObfuscatedFont:
            return opcPartOwner<opcPart>(new pntFont(glyphs_, name, kind, package, data));
        case opcKindJpeg:
        case opcKindPng:
        case opcKindTiff:
        case opcKindJpegXr:
            return opcPartOwner<opcPart>(new pntImage(name, kind, package, colors_, data));
        default:
            return xpsDocumentFactory::make(name, kind, package, data);
    }
}
