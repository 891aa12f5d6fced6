// The fonts that live in the printer are resources of the driver's libraries. Each is either a bare
// record of metrics (IFI), or a font metrics file (UFM) that has such a record and the command that
// selects the font: sixteen bytes of the printer's name for it, one more, and its symbol set.
#include <optional>

#include "descriptions/gpd/evaluation.h"
#include "descriptions/gpd/resource_library.h"
#include "descriptions/sources.h"
#include "foundation/failure.h"
#include "foundation/parse.h"
#include "opentype/font_file.h"

namespace {

constexpr const char* kLocation = "cfgGPD::deviceFontsLoad";
constexpr uint32_t kIfiResource = 258;
constexpr uint32_t kUfmResource = 260;
constexpr uint32_t kLongestFaceName = 255;
constexpr platformError kNoLibrary = 193;  // the system's number for a malformed executable file

// Nothing for a malformed record.
std::optional<cfgDevFont> deviceFontLoadIFI(gpdBytes metrics) {
    constexpr uint32_t faceOffset = 16, characterSet = 44, style = 52;
    constexpr uint8_t italic = 0x01, bold = 0x20;
    if (!metrics.holds(style + 1))
        return std::nullopt;
    cfgDevFont font;
    gpdBytes name = metrics.from(metrics.u32(faceOffset));
    for (; name.u16(0) && font.faceName.size() < kLongestFaceName; name = name.from(2))
        font.faceName.appendChar(name.u16(0));
    if (!name.holds(2) || name.u16(0))
        return std::nullopt;
    font.flags = cfgIgnoreFontName | cfgIgnoreSymbolSet;
    font.deviceId = font.faceName;
    font.characterSet = cmnString(cmnCharsetEncodingName(metrics.u8(characterSet)));
    font.bold = metrics.u8(style) & bold;
    font.italic = metrics.u8(style) & italic;
    return font;
}

std::optional<cfgDevFont> deviceFontLoadUFM(gpdBytes file) {
    constexpr uint32_t driverOffset = 16, metricsOffset = 20;  // of the file
    constexpr uint32_t selectLength = 24, selectOffset = 28;   // of the driver's record
    constexpr uint32_t idLength = 16, longestSelect = 30;
    const gpdBytes driver = file.from(file.u32(driverOffset));
    std::optional<cfgDevFont> font = deviceFontLoadIFI(file.from(file.u32(metricsOffset)));
    if (!font || !driver.holds(selectOffset + 4))
        return std::nullopt;
    const uint32_t length = driver.u32(selectLength);
    if (length < idLength || length > longestSelect)
        return font;
    const gpdBytes bytes = driver.part(driver.u32(selectOffset), length);
    if (!bytes.holds(length))
        return std::nullopt;

    cfgText command;
    for (uint32_t i = 0; i < length; ++i)
        command += char(bytes.u8(i));
    size_t used = 0;
    font->symbolSet = uint16_t(parseU32(command.substr(std::min(idLength + 1, length)), 0, &used));
    if (used == 0)
        throw cmnException("cfgGPD::deviceFontLoadUFM",
                           "Unable to parse symbol set from font selection name; nm: %s", command);
    font->deviceId = cfgWiden(command.substr(0, idLength));
    font->flags = cfgIgnoreFontName;
    return font;
}

// The name of the file that a font's list element means.
const cfgText& libraryName(const cfgGPD::Root& root, const gpdResourceId& id) {
    if (id.library.empty()) {
        if (const cfgText* const name = root.get<cfgText>("*ResourceDLL"))
            return *name;
        throw cmnException(kLocation, "ResourceDLL not specified, but referenced from DeviceFonts");
    }
    const cfgGPD::Feature* const libraries = cfgFind(root.features, "RESDLL");
    const cfgGPD::Option* const option =
        libraries ? cfgFind(libraries->options, id.library) : nullptr;
    if (const cfgText* const name = option ? option->get<cfgText>("*Name") : nullptr)
        return *name;
    throw cmnException(
        kLocation, "Failed to locate referenced resource DLL from option name; nm: %s", id.library);
}

// Without regard to case, and the main library last.
bool libraryBefore(const gpdResourceId* a, const gpdResourceId* b) {
    if (a->library.empty() || b->library.empty())
        return b->library.empty() && !a->library.empty();
    return std::lexicographical_compare(a->library.begin(), a->library.end(), b->library.begin(),
                                        b->library.end(),
                                        [](char x, char y) { return cmnLower(x) < cmnLower(y); });
}

// Where a library's fonts come from, one library at a time.
class FontSource {
  public:
    explicit FontSource(const cfgSources& sources) : sources_(sources) {}

    // Nothing when the library is absent: jobs print without the printer's own fonts.
    std::optional<cfgDevFont> load(const cfgText& library, int32_t number) {
        if (name_ != &library)
            open(library);
        if (!library_)
            return std::nullopt;
        const gpdBytes ufm = library_->find(kUfmResource, number);
        std::optional<cfgDevFont> font =
            ufm.size() ? deviceFontLoadUFM(ufm)
                       : deviceFontLoadIFI(library_->find(kIfiResource, number));
        if (!font)
            throw cmnException(kLocation,
                               "Failed to locate font metrics in resource DLL; nm: %s, id: %d",
                               library, number);
        return font;
    }

  private:
    void open(const cfgText& name) {
        name_ = &name;
        library_.reset();
        const cmnString path = sources_.locateFile(cmnString(std::string_view(name)));
        if (path.empty())
            return;
        platformError error = file_.open(path);
        if (error == ERROR_SUCCESS &&
            !library_.emplace(gpdBytes(file_.data(), file_.size())).isLibrary())
            error = kNoLibrary;
        if (error != ERROR_SUCCESS)
            throw cmnException(kLocation, "Failed to load library; nm: %ls, err: %d", path, error);
    }

    const cfgSources& sources_;
    const cfgText* name_ = nullptr;
    platformFileContent file_;
    std::optional<gpdResourceLibrary> library_;
};

}  // namespace

void cfgGPD::deviceFontsLoad(const Evaluation& evaluation, const cfgSources& sources) {
    cfgVector<const gpdResourceId*> fonts = evaluation.deviceFonts();
    std::stable_sort(fonts.begin(), fonts.end(), libraryBefore);
    FontSource source(sources);
    for (const gpdResourceId* const id : fonts)
        if (std::optional<cfgDevFont> font = source.load(libraryName(*root_, *id), id->number))
            deviceFonts_.add(std::move(*font));
}
