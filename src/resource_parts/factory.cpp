/*
 * Turns a part name and kind into a font, profile or image object, over the package's data or over
 * a given stream. Both public calls run the virtual make() inside guarded(), so an exception from
 * a constructor, such as a font refusing its name, ends as a logged event and a null part.
 */
#include "resource_parts/factory.h"

#include "foundation/attempt.h"
#include "package/package.h"
#include "resource_parts/font.h"
#include "resource_parts/image.h"
#include "resource_parts/profile.h"

namespace {

constexpr char location[] = "xpsPartFactory::create";

// Runs one making operation.
template <class Make>
opcPartOwner<opcPart> guarded(cmnEventCategory category, Make&& make) {
    // Only exceptions derived from std::exception are turned into null; others pass through to the
    // caller.
    try {
        return make();
    } catch (const std::exception& failure) {
        cmnCaught(location, failure, category);
        return nullptr;
    }
}

}  // namespace

opcPartOwner<opcPart> xpsPartFactory::create(const char16_t* name, uint32_t kind,
                                             opcPackage* package) {
    return guarded(cmnAboutJob, [&] {
        // A null from make() means the kind is not known here, and the base factory gets its turn.
        // A throw skips that fallback and gives null at once.
        opcPartOwner<opcPart> part = make(name, kind, package, nullptr);
        return part ? std::move(part) : opcPartFactory::create(name, kind, package);
    });
}

opcPartOwner<opcPart> xpsPartFactory::createStream(const char16_t* name, cmnStream* stream,
                                                   uint32_t kind, opcPackage* package) {
    return guarded(cmnAboutParts, [&]() -> opcPartOwner<opcPart> {
        if (kind == opcKindImage) {
            // The generic image kind is replaced by the one the data shows, since make() has no
            // case for it. If it comes back unchanged, the type was not recognised.
            kind = xpsImage::TypeDetect(*stream);
            if (kind == opcKindImage) {
                cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecord, location,
                                 "Unable to determine image type from stream; uri: %ls",
                                 name ? name : u"<nul>");
                return nullptr;
            }
        }
        // Obfuscated data is only met in packages.
        return kind == opcKindObfuscatedFont ? nullptr : make(name, kind, package, stream);
    });
}

opcPartOwner<opcPart> xpsPartFactory::make(const char16_t* name, uint32_t kind, opcPackage* package,
                                           cmnStream* data) {
    // A derived factory that overrides this should pass the kinds it does not handle on to this
    // one, or they are no longer made.
    switch (kind) {
        case opcKindFont:
        case opcKindObfuscatedFont:
            return opcPartOwner<opcPart>(new xpsFont(name, kind, package, data));
        case opcKindProfile:
            return opcPartOwner<opcPart>(new xpsProfile(name, package, data));
        case opcKindJpeg:
        case opcKindPng:
        case opcKindTiff:
        case opcKindJpegXr:
            return opcPartOwner<opcPart>(new xpsImage(name, kind, package, data));
        default:
            return nullptr;
    }
}
