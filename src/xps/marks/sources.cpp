/*
 * Turns what tickets name or carry into fonts, images and overlays, and keeps the results for
 * later requests. Data in the ticket goes before a file name. Fonts and images become parts made
 * by the package's factory, while an overlay becomes an ovlCore over its stream. Overlays share
 * one allowance, which payForOverlay tops up before an ovlCore is made.
 */
#include "xps/marks/sources.h"

#include <algorithm>

#include "foundation/base64.h"
#include "xps/marks/overlay_content.h"
#include "xps/package.h"

xpsMarkSources::xpsMarkSources(xpsPackage& package)
    : package_(package), openFiles_(std::make_shared<xpsSourceFile::Open>()) {}

xpsMarkSources::~xpsMarkSources() = default;

xpsMarkSources::Font::Font(xpsFont& font)
    : part(cmnRef<xpsFont>::share(&font)),
      metrics(font.name(), font.openStream(opcOpenRead | opcOpenRandom).get()) {}

cmnRef<cmnStream> xpsMarkSources::open(std::u16string_view file, const ptEmbedded& data,
                                       uint64_t readable) const {
    if (!data.text().empty())
        return cmnBase64Stream(data.text());
    return cmnMake<xpsSourceFile>(file, package_.configuration->impersonationToken(), readable,
                                  openFiles_);
}

template <class Part>
Part* xpsMarkSources::makePart(std::u16string_view label, cmnStream& data, uint32_t kind) const {
    // No part of a package has such a name.
    const std::u16string name = std::u16string(u"@").append(label);
    return dynamic_cast<Part*>(
        package_.parts.factory().createStream(name.c_str(), &data, kind, &package_).release());
}

// The first family asked for names the part; the same data under another family gives the same
// font. Map entries don't move when others are added, so a mark may keep the address of what is
// returned.
const xpsMarkSources::Font& xpsMarkSources::font(std::u16string_view family,
                                                 const ptEmbedded& data) {
    const auto known = fonts_.find(data);
    if (known != fonts_.end())
        return known->second;
    auto* const part = makePart<xpsFont>(family, *cmnBase64Stream(data.text()), opcKindFont);
    if (!part)
        throw ptException(ptMalformed);
    return fonts_.try_emplace(data, *part).first->second;
}

xpsImage* xpsMarkSources::image(std::u16string_view file, const ptEmbedded& data) {
    // Decoders search through any amount of rubbish, and a sparse file holds terabytes of it.
    constexpr uint64_t longest = uint64_t{1} << 30;
    xpsImage*& image = images_.of(file, data);
    if (!image)
        image = makePart<xpsImage>(file, *open(file, data, longest), opcKindImage);
    return image;
}

ovlCore* xpsMarkSources::overlay(std::u16string_view file, const ptEmbedded& data) try {
    std::unique_ptr<ovlCore>& core = overlays_.of(file, data);
    if (!core) {
        const cmnRef<cmnStream> stream = open(file, data);
        payForOverlay(*stream);
        const cmnMeter meter(forOverlays_);
        core = std::make_unique<ovlCore>(*stream, package_);
    }
    return core.get();
} catch (const cmnException&) {
    // An overlay that can't be read only yields null, but a spent allowance or a cancelled job has
    // to reach the caller. A std::bad_alloc from opening the file isn't caught here at all.
    if (forOverlays_.work < 0 || package_.cancelled())
        throw;
    return nullptr;  // the feature stays in the ticket: the device may have that overlay
}

// What is written down pays for itself: only what small files multiply is ever too much.
void xpsMarkSources::payForOverlay(cmnStream& data) {
    uint64_t bytes = 0;
    data.getSize(&bytes);
    // The file adds what its size earns beyond an empty page, up to the allowance of an empty
    // page. Were that 100 and the file's 130, a rest of 50 would become 80, and one of 90 would
    // become 100.
    const int64_t most = cmnAllowance::ofPage(0).work;
    forOverlays_.work = std::min(most, forOverlays_.work + cmnAllowance::ofPage(bytes).work - most);
}
