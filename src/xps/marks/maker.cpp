/*
 * Turns a ticket entry into the watermark, overlay or exception setting that its id stands for.
 * Each setting is read from the entry in any case, so malformed content is refused even where the
 * system doesn't apply the mark. Only when the configuration enables that kind are its sources
 * opened as well.
 */
#include "xps/marks/maker.h"

#include "xps/marks/exceptions.h"
#include "xps/package.h"

xpsMarkMaker::xpsMarkMaker(xpsPackage& package)
    : configuration_(*package.configuration), sources_(package) {}

std::unique_ptr<ptElement> xpsMarkMaker::make(uint32_t id, ptTicket& ticket, const ptNode& entry,
                                              uint32_t number) {
    // When prepare throws, the setting is freed and the exception leaves make.
    const auto prepared = [this](auto setting, bool isApplied) {
        if (isApplied)
            setting->prepare(sources_);
        return setting;
    };
    switch (id) {
        case ptIdPageWatermark:
            return prepared(ptPageWatermark::create(entry), configuration_.watermarksEnabled());
        case ptIdDocumentOverlay:
            return prepared(ptDocumentOverlay::create(entry), configuration_.overlaysEnabled());
        // Both kinds of exception depend on the switch for exceptions, not on those for watermarks
        // or overlays.
        case ptIdWatermarkException:
            return prepared(std::make_unique<ptWatermarkException>(entry, number, ticket),
                            configuration_.exceptionsEnabled());
        case ptIdOverlayException:
            return prepared(std::make_unique<ptOverlayException>(entry, number, ticket),
                            configuration_.exceptionsEnabled());
        default:
            throw ptException(ptNotHandled);
    }
}
