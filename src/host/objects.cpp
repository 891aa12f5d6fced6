#include "host/objects.h"

#include <filesystem>

#include "platform/path.h"

namespace {

constexpr HRESULT kNotFound = HRESULT(0x80070490);

// The form in which system errors travel as HRESULTs.
HRESULT resultOf(platformError error) {
    return error == ERROR_SUCCESS ? S_OK : HRESULT(0x80070000 | (error & 0xFFFF));
}

}  // namespace

HRESULT hostReader::Seek(int64_t offset, uint32_t origin, uint64_t* position) {
    if (origin > 2)
        return E_INVALIDARG;
    uint64_t result = 0;
    const platformError error = file_.seek(offset, platformSeek(origin), result);
    if (position)
        *position = result;
    return resultOf(error);
}

HRESULT hostReader::ReadBytes(void* buffer, ULONG count, ULONG* read, BOOL* endOfFile) {
    size_t got = 0;
    const platformError error = file_.read(buffer, count, got);
    *read = ULONG(got);
    *endOfFile = error == ERROR_SUCCESS && got < count;
    return resultOf(error);
}

HRESULT hostReaderFactory::GetStream(IPrintReadStream** stream) {
    *stream = nullptr;
    platformFile file;
    const platformError error = ImxFileOpen(path_, IMX_FILE_READ, file);
    if (error == ERROR_SUCCESS)
        *stream = new hostReader(std::move(file));
    return resultOf(error);
}

hostWriter::hostWriter(std::u16string path) : path_(std::move(path)) {
    // Devices and pipes stay what they are.
    std::error_code problem;
    if (std::filesystem::is_regular_file(platformNativePath(path_), problem))
        platformFileDelete(path_);
}

HRESULT hostWriter::WriteBytes(const void* buffer, ULONG count, ULONG* written) {
    *written = 0;
    platformError error = ERROR_SUCCESS;
    if (!file_.isOpen())
        error = ImxFileOpen(path_, IMX_FILE_WRITE | IMX_FILE_CREATE_ALWAYS, file_);
    size_t taken = 0;
    if (error == ERROR_SUCCESS)
        error = file_.write(buffer, count, taken);
    *written = ULONG(taken);
    written_ += taken;
    isGood_ = isGood_ && error == ERROR_SUCCESS;
    return resultOf(error);
}

void hostWriter::Close() {
    isGood_ = file_.close() == ERROR_SUCCESS && isGood_;
}

HRESULT hostCommunicator::RequestReader(void** reader) {
    return reader_.QueryInterface(IID_IUnknown, reader);
}

HRESULT hostCommunicator::RequestWriter(void** writer) {
    return writer_.QueryInterface(IID_IUnknown, writer);
}

hostProperties::~hostProperties() {
    for (auto& [name, value] : values_)
        VariantClear(value);
}

HRESULT hostProperties::AddProperty(const char16_t* name, const VARIANT* value) {
    return VariantCopy(values_[name], *value);
}

HRESULT hostProperties::GetProperty(const char16_t* name, VARIANT* value) {
    const auto found = values_.find(name);
    return found == values_.end() ? kNotFound : VariantCopy(*value, found->second);
}

BOOL hostProperties::DeleteProperty(const char16_t* name) {
    const auto found = values_.find(name);
    if (found == values_.end())
        return false;
    VariantClear(found->second);
    values_.erase(found);
    return true;
}

void hostProperties::addText(const char16_t* name, std::u16string_view text) {
    VariantSetText(values_[name], text);
}

void hostProperties::addNumber(const char16_t* name, VARTYPE type, uint64_t number) {
    VARIANT value;
    value.vt = type;
    value.ullVal = number;
    AddProperty(name, &value);
}

void hostProperties::addObject(const char16_t* name, VARTYPE type, IUnknown& object) {
    VARIANT value;
    value.vt = type;
    value.punkVal = &object;
    AddProperty(name, &value);
}

HRESULT hostControl::RequestShutdown(HRESULT reason, IUnknown*) {
    shutdownReason_ = reason;
    return S_OK;
}

HRESULT hostQueueProperties::GetString(const char16_t* name, VARIANT* value) {
    const auto found = texts_.find(name);
    return found == texts_.end() ? kNotFound : VariantSetText(*value, found->second);
}
