#include "xps/marks/sources.h"

#include "foundation/base64.h"
#include "foundation/file_streams.h"
#include "xps/marks/overlay_content.h"
#include "xps/package.h"

namespace {

// A file of which only the first gigabyte is read: decoders search through any amount of rubbish,
// and a sparse file holds terabytes of it.
class ImageFile final : public cmnFileStream {
  public:
    using cmnFileStream::cmnFileStream;
    bool read(void* buffer, uint32_t n, uint32_t* got) override {
        constexpr uint64_t longest = uint64_t{1} << 30;
        *got = 0;
        return position_ < longest ? cmnFileStream::read(buffer, n, got) : fail(cmnErrorRange);
    }
};

// Names that no part of a package can have.
std::u16string partName(std::u16string_view prefix, std::u16string_view name) {
    return std::u16string(prefix).append(name);
}

}  // namespace

xpsMarkSources::xpsMarkSources(xpsPackage& package) : package_(package) {}

xpsMarkSources::~xpsMarkSources() = default;

xpsMarkSources::Font::Font(xpsFont& font)
    : part(cmnRef<xpsFont>::share(&font)),
      metrics(font.name(), font.openStream(opcOpenRead | opcOpenRandom).get()) {}

template <class File>
cmnRef<cmnStream> xpsMarkSources::open(std::u16string_view file) const {
    return cmnMake<File>(file, cmnRead, cmnOpenExisting,
                         package_.configuration->impersonationToken());
}

const xpsMarkSources::Font& xpsMarkSources::font(std::u16string_view family,
                                                 const ptEmbedded& data) {
    auto* const part = dynamic_cast<xpsFont*>(package_.parts.partFromData(
        partName(u"@wmt:", family).c_str(), data.text(), opcKindFont, &package_));
    if (!part)
        throw ptException(ptMalformed);
    return fonts_.try_emplace(part, *part).first->second;
}

xpsImage* xpsMarkSources::image(std::u16string_view file, const ptEmbedded& data) {
    opcPartTable& parts = package_.parts;
    if (!data.text().empty())
        return dynamic_cast<xpsImage*>(parts.partFromData(partName(u"@wmi:", file).c_str(),
                                                          data.text(), opcKindImage, &package_));
    xpsImage*& image = imageFiles_[std::u16string(file)];
    if (!image)
        image = dynamic_cast<xpsImage*>(
            parts.factory()
                .createStream(nullptr, open<ImageFile>(file).get(), opcKindImage, &package_)
                .release());
    return image;
}

const ovlCore* xpsMarkSources::overlay(std::u16string_view file, const ptEmbedded& data) try {
    const bool isFile = data.text().empty();
    std::unique_ptr<ovlCore>& core =
        isFile ? overlayFiles_[std::u16string(file)] : embeddedOverlays_[data];
    if (!core)
        core = std::make_unique<ovlCore>(
            *(isFile ? open<cmnFileStream>(file) : cmnBase64Stream(data.text())), package_);
    return core.get();
} catch (const cmnException&) {
    return nullptr;  // the feature stays in the ticket: the device may have that overlay
}
