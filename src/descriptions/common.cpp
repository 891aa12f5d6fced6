#include "descriptions/common.h"

#include "config/printer_data.h"
#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "platform/file.h"
#include "platform/pipeline.h"
#include "platform/spooler.h"
#include "platform/system.h"

namespace {

using Bytes = std::vector<uint8_t, cmnAllocator<uint8_t>>;

// A value of the pipeline, cleared at the end.
struct Variant : VARIANT {
    Variant() = default;
    Variant(const Variant&) = delete;
    Variant& operator=(const Variant&) = delete;
    ~Variant() { VariantClear(*this); }
};

// What the queue says about its trays; empty when it says nothing.
cmnString formTrayList(IPrintPipelinePropertyBag* properties) {
    Variant queue;
    if (!properties || FAILED(properties->GetProperty(u"QueuePropertyBag", &queue)) ||
        queue.vt != VT_DISPATCH || !queue.pdispVal)
        return {};
    void* found = nullptr;
    if (FAILED(queue.pdispVal->QueryInterface(IPrinterPropertyBag::id, &found)) || !found)
        return {};
    IPrinterPropertyBag* const bag = static_cast<IPrinterPropertyBag*>(found);
    Variant list;
    const HRESULT result = bag->GetString(u"FormTrayTable", &list);
    bag->Release();
    return FAILED(result) || list.vt != VT_BSTR ? cmnString() : cmnString(list.bstrVal);
}

uint32_t machineMemory() {
    const uint64_t kilobytes = platformMemorySize() >> 10;
    if (kilobytes == 0)
        throw cmnException("cfgCommon::cfgCommon", "Failed to query memory status; err: %d",
                           ERROR_GEN_FAILURE);
    return uint32_t(std::min<uint64_t>(kilobytes, UINT32_MAX));
}

// Reads a value of any size; empty when there is none. The error is that of the read.
platformError readStored(const cfgBase& configuration, std::u16string_view name, Bytes& value) {
    uint32_t size = 0;
    const auto read = [&](void* buffer, uint32_t room) {
        return cmnPrinterDataGet(configuration.printerHandle(), configuration.userToken(), name,
                                 buffer, room, size);
    };
    value.clear();
    if (read(nullptr, 0) != ERROR_MORE_DATA || size == 0)
        return ERROR_SUCCESS;
    value.resize(size);
    const platformError error = read(value.data(), size);
    value.resize(error == ERROR_SUCCESS ? std::min<size_t>(size, value.size()) : 0);
    return error;
}

}  // namespace

cfgCommon::MetricsFile::MetricsFile() {
    constexpr const char* location = "cfgCommon::cfgCommon";
    char16_t path[260] = {};
    platformFile file;
    if (const platformError error = cmnTempFileCreate(path, u"kelFntMets", file))
        throw cmnException(location, "Unable to open create temp file: %ls; %hs", path,
                           platformReason(error));
    try {
        path_.appendMulti(path);
        if (file.close() != ERROR_SUCCESS)
            throw cmnException(location, "Unable to close temp file: %ls", path);
    } catch (...) {
        platformFileDelete(path);
        throw;
    }
}

cfgCommon::MetricsFile::~MetricsFile() {
    try {
        platformFileDelete(path_);
    } catch (const std::exception&) {
        // The folder of temporary files goes with the process.
    }
}

bool cfgCommon::MetricsFile::append(const void* data, size_t size) const {
    platformFile file;
    size_t written = 0;
    platformError error = ImxFileOpen(path_, IMX_FILE_WRITE | IMX_FILE_APPEND, file);
    if (!error)
        error = file.write(data, size, written);
    if (!error)
        error = file.close();
    return !error ||
           cmnFail(cmnAboutStreams, cmnNotTransferred, "cfgCommon::MetricsFile::append",
                   "Could not write a temporary file; nm: %ls, %hs", path_, platformReason(error));
}

cfgCommon::cfgCommon(const cfgCreationBlock_t& creation)
    : cfgBase(creation), physicalMemory_(machineMemory()) {
    cfgSettings settings;
    settings.memoryPoolSize = cfgDefaultMemoryPool(physicalMemory_);
    adopt(settings);
    cfgReadFormTrays(formTrayList(creation.properties), formTrays_);
}

void cfgCommon::infoLoad(cfgSettings& settings) const {
    if (!printerHandle())
        return;
    uint8_t value[4];
    uint32_t size = 0;
    if (cmnPrinterDataGet(printerHandle(), userToken(), u"Memory", value, sizeof value, size) !=
            ERROR_SUCCESS ||
        size != sizeof value)
        return;
    const uint64_t megabytes = value[0] | value[1] << 8 | value[2] << 16 | uint64_t{value[3]} << 24;
    settings.rutResourceMemoryLimit = uint32_t(std::min<uint64_t>(megabytes << 20, UINT32_MAX));
}

void cfgCommon::devFontsLoad() {
    Bytes list;
    if (const platformError error = readStored(*this, u"FontSubs", list))
        throw cmnException("cfgCommon::devFontsLoad",
                           "Failed to retrieve font substitution table from registry; err: %d",
                           error);
    cfgReadFontSubstitutions(list, storedFontSubstitutions_);
}

void cfgCommon::paperOfsLoad() {
    Bytes list;
    if (const platformError error = readStored(*this, u"Margin", list))
        throw cmnException("cfgCommon::paperOfsLoad", "Failed to load offsets; err: %d", error);
    margins_.setStored(list);
}

std::u16string_view cfgCommon::fontSubstitute(std::u16string_view systemFont) const {
    const cfgNameNode* found = fontSubstitutions_.find(systemFont);
    if (!found)
        found = storedFontSubstitutions_.find(systemFont);
    return found ? found->target() : std::u16string_view();
}

uint32_t cfgCommon::fontSubstitutionCount() const {
    return std::max(fontSubstitutions_.count(), storedFontSubstitutions_.count());
}

const cfgDevFont* cfgCommon::deviceFontFind(const cfgDevFont* wanted) const {
    return wanted ? deviceFonts_.match(*wanted) : nullptr;
}

// The queue names forms by where their names come from: "PrintSchema:ISOA4", "Config:Large",
// "Letter".
std::u16string_view cfgCommon::formToTrayFind(const xmlName_t& mediaSize) const {
    const char* const own = printSchemaPrivateNamespaceUri();
    const char16_t* prefix = u"";
    if (mediaSize.nsId() == xmlNsKeywords)
        prefix = u"PrintSchema:";
    else if (own && mediaSize.ns && mediaSize.ns->uri() == cmnString(own))
        prefix = u"Config:";
    cmnString form(prefix);
    form.append(mediaSize.text);
    const std::u16string_view tray = formTrays_.target(form);
    return tray.empty() ? formTrays_.target(mediaSize.text) : tray;
}

cmnRect cfgCommon::defaultArea(const cfgSheet& sheet) const noexcept {
    return {defaultPaperOffsetLeft(), defaultPaperOffsetTop(),
            sheet.width - defaultPaperOffsetRight(), sheet.height - defaultPaperOffsetBottom()};
}

cmnRect cfgCommon::marginArea(const cfgSheet& sheet, ptTicket*) {
    if (sheet.kind == cfgAreaOverspray)
        return sheet.whole();
    return margins_.area({sheet.width, sheet.height}).value_or(defaultArea(sheet));
}

void cfgCommon::printableArea(const cmnVec2& size, uint32_t orientation, cmnRect* area,
                              ptTicket* ticket, bool rotate, int32_t kind) {
    const cfgSheet sheet{size.x, size.y, orientation == 1 || orientation == 3, kind};
    if (kind == cfgAreaBorderless)
        *area = sheet.whole();
    else if (kind == cfgAreaMargins || kind == cfgAreaOverspray || kind == cfgAreaAlternate)
        *area = marginArea(sheet, ticket);
    if (rotate && sheet.turned)
        *area = cfgTurnedArea(*area, size.x);
}
