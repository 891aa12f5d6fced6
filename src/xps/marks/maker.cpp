#include "xps/marks/maker.h"

#include <cerrno>
#include <new>

#include "xps/marks/exceptions.h"
#include "xps/package.h"

xpsMarkMaker::xpsMarkMaker(xpsPackage& package)
    : configuration_(*package.configuration), sources_(package) {}

std::unique_ptr<ptElement> xpsMarkMaker::make(uint32_t id, ptTicket& ticket, const ptNode& entry,
                                              uint32_t number) {
    const auto prepared = [this](auto setting, bool isApplied) {
        errno = 0;
        try {
            if (isApplied)
                setting->prepare(sources_);
        } catch (const ptException&) {
            // A source that cannot be read is left to the device, and the job goes on. But the
            // readers answer the same when memory has run out, and then the mark must not just be
            // missing.
            if (errno == ENOMEM)
                throw std::bad_alloc();
            throw;
        }
        return setting;
    };
    switch (id) {
        case ptIdPageWatermark:
            return prepared(ptPageWatermark::create(entry), configuration_.watermarksEnabled());
        case ptIdDocumentOverlay:
            return prepared(ptDocumentOverlay::create(entry), configuration_.overlaysEnabled());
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
