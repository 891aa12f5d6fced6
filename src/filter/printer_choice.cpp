#include "filter/printer_choice.h"

#include <algorithm>

#include "config/printer_data.h"
#include "descriptions/common.h"
#include "descriptions/gpd/gpd.h"
#include "descriptions/ppd/ppd.h"
#include "descriptions/xml.h"
#include "foundation/text.h"
#include "platform/printer.h"
#include "platform/spooler.h"

namespace {

constexpr size_t kPathRoom = 260;  // with the closing NUL

// Runs a read of a stored value that fills a buffer of `size` bytes.
template <class Read>
std::u16string storedText(Read&& read) {
    char16_t text[kPathRoom + 1] = {};  // values may come without their NUL
    uint32_t needed = 0;
    if (read(text, uint32_t{kPathRoom * sizeof(char16_t)}, needed) != ERROR_SUCCESS)
        return {};
    return text;
}

bool hasEnding(std::u16string_view path, std::u16string_view ending) {
    return path.size() > ending.size() &&
           cmnEqualNoCase(path.substr(path.size() - ending.size()), ending);
}

// The XML file that the printer names, or that its driver has.
std::u16string configurationFile(const cfgCreationBlock_t& creation) {
    std::u16string path = cmnPrinterText(creation.printer, creation.user, u"cfgConfig");
    if (!path.empty() && !platformIsPath(path))
        path = cmnDriverFileFind(creation.printer, path, cmnFileNameEquals);
    return path.empty() ? cmnDriverFileFind(creation.printer, u"CFG.XML", cmnFilePathContains)
                        : path;
}

}  // namespace

bool cmnFileNameEquals(std::u16string_view file, std::u16string_view name) {
    const size_t separator = file.find_last_of(u"\\/");
    return file.size() < kPathRoom &&
           cmnEqualNoCase(separator == file.npos ? file : file.substr(separator + 1), name);
}

bool cmnFilePathContains(std::u16string_view file, std::u16string_view part) {
    const auto same = [](char16_t a, char16_t b) { return cmnLower(a) == cmnLower(b); };
    return file.size() < kPathRoom &&
           std::search(file.begin(), file.end(), part.begin(), part.end(), same) != file.end();
}

std::u16string cmnDriverFileFind(platformPrinter* printer, std::u16string_view name,
                                 cmnFileTest test) {
    platformDriverFiles files;
    if (!printer || !printer->driverFiles(files))
        return {};
    for (const std::u16string& file : files.dependent)
        if (test(file, name))
            return file;
    return test(files.data, name) ? files.data : std::u16string();
}

std::u16string cmnDriverDataFileGet(platformPrinter* printer) {
    platformDriverFiles files;
    const bool fits = printer && printer->driverFiles(files) && files.data.size() < kPathRoom;
    return fits ? files.data : std::u16string();
}

std::u16string cmnPrinterText(platformPrinter* printer, const platformUser* user,
                              std::u16string_view name) {
    return storedText([&](void* buffer, uint32_t size, uint32_t& needed) {
        return cmnPrinterDataGet(printer, user, name, buffer, size, needed);
    });
}

std::u16string cmnPrinterOwnText(platformPrinter* printer, std::u16string_view name) {
    return storedText([&](void* buffer, uint32_t size, uint32_t& needed) {
        return platformPrinterData(printer, name, buffer, size, needed);
    });
}

std::unique_ptr<cfgBase> cfgFromFile(std::u16string_view path, const cfgCreationBlock_t& creation) {
    if (path.empty())
        return std::make_unique<cfgCommon>(creation);
    if (hasEnding(path, u".gpd"))
        return std::make_unique<cfgGPD>(path, creation);
    if (hasEnding(path, u".ppd"))
        return std::make_unique<cfgPPD>(path, creation);
    return std::make_unique<cfgUPDF2>(path, creation);
}

std::unique_ptr<cfgBase> cfgChoose(const cfgCreationBlock_t& creation,
                                   std::u16string_view mergedDataFile) {
    std::u16string path = configurationFile(creation);
    if (path.empty()) {
        const bool merged = !mergedDataFile.empty() && mergedDataFile.size() < kPathRoom;
        path = merged ? std::u16string(mergedDataFile) : cmnDriverDataFileGet(creation.printer);
        if (!hasEnding(path, u".gpd") && !hasEnding(path, u".ppd"))
            path.clear();  // some other kind of data
    }
    return cfgFromFile(path, creation);
}
